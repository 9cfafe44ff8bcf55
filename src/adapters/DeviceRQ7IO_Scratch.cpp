// The settings of an offline run, which travel with it in the device's scratch area.

#include <algorithm>
#include <exception>
#include <vector>

#include "src/adapters/DeviceRQ7IO.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceNVMStorage.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"

namespace qor {
namespace {

using RQ7IO_wire::BytesOf;

constexpr size_t kBlockSize = sizeof RQ7IOScratchBlock::data;
// Caps what ReadNVMScratch asks for: a scratch area of 300 blocks is read only up to block 255.
constexpr size_t kMostBlocks = 256;  // a block's number is one byte
// Together with kBusyPause this lets a busy device hold up one block for about a second (10 pauses
// of 0.1 s), besides the time that the requests take.
constexpr int kAttempts = 10;
constexpr double kBusyPause = 0.1;

// The two failures are kept apart because WriteScratch goes on after kFailed but gives up on
// kStillBusy. ReadScratch gives up on either.
enum class Transfer { kDone, kFailed, kStillBusy };

// Repeats a request only while the device answers that it is busy; any other failure ends it at
// once. The response must have at least one byte, since its first byte doubles as the status of a
// failed request.
Transfer TransferBlock(DeviceRQ7IO& device, RQ7IOCommand command, std::span<const uint8_t> payload,
                       std::span<uint8_t> response) {
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    // Clears what the previous attempt left. Otherwise a request that fails without an answer
    // would show the old busy status and be repeated for the wrong reason.
    response[0] = 0;
    if (device.Ask(command, payload, response)) return Transfer::kDone;
    if (response[0] != RQ7IO_STATUS_BUSY) return Transfer::kFailed;
    Clock::Sleep(kBusyPause);
  }
  return Transfer::kStillBusy;
}

// A failure costs only the settings, so it is only logged.
void WriteScratch(DeviceRQ7IO& device, const std::vector<unsigned char>& bytes) {
  constexpr char kOperation[] = "StartOfflineCollection";
  Log("%s, %d: writing NVM storage", kOperation, __LINE__);
  for (size_t at = 0; at < bytes.size(); at += kBlockSize) {
    // The offset is always a multiple of kBlockSize, so the division is exact: the third pass, at
    // 2 * kBlockSize, writes block 2.
    RQ7IOScratchBlock block{.header = {.block = static_cast<uint8_t>(at / kBlockSize)}};
    // The last block may be only partly filled. Taking the smaller size keeps the copy from
    // reading past the end of the bytes, and the rest of the block stays as it was initialised.
    std::copy_n(&bytes[at], std::min(kBlockSize, bytes.size() - at), block.data);
    uint8_t status = 0;
    const Transfer result =
        TransferBlock(device, RQ7IO_CMD_ID_WRITE_SCRATCH_BLOCK, BytesOf(block), BytesOf(status));
    // Ends the whole write, since each further block could cost another full round of attempts.
    if (result == Transfer::kStillBusy) {
      return Log(LogLevel::kWarning, "%s, %d: write failed (too many attempts)", kOperation,
                 __LINE__);
    }
    if (result == Transfer::kFailed) {
      Log(LogLevel::kWarning, "%s, %d: write failed for block %d", kOperation, __LINE__,
          block.header.block);
    }
  }
}

// The blocks that a record takes, or the first if it begins none.
std::optional<std::vector<unsigned char>> ReadScratch(DeviceRQ7IO& device, size_t blocks) {
  constexpr char kOperation[] = "ReadNVMScratch";
  Log("%s, %d: reading NVM storage", kOperation, __LINE__);
  Log("%s, %d: reading upto %lu blocks", kOperation, __LINE__, blocks);
  std::vector<unsigned char> bytes;
  // When the device is leaving, or there are no blocks to read, the caller gets the bytes so far,
  // perhaps none, and not an empty optional. That is kept for a transfer that went wrong.
  for (size_t number = 0; number < blocks && !device.IsLeaving(); ++number) {
    const RQ7IOScratchHeader header{.block = static_cast<uint8_t>(number)};
    RQ7IOScratchBlock block;
    const Transfer result =
        TransferBlock(device, RQ7IO_CMD_ID_READ_SCRATCH_BLOCK, BytesOf(header), BytesOf(block));
    if (result == Transfer::kStillBusy) {
      Log(LogLevel::kWarning, "%s, %d: read failed (too many attempts)", kOperation, __LINE__);
    } else if (result == Transfer::kFailed) {
      Log(LogLevel::kWarning, "%s, %d: read failed for block %d", kOperation, __LINE__,
          header.block);
    }
    if (result != Transfer::kDone) return std::nullopt;
    bytes.insert(bytes.end(), std::begin(block.data), std::end(block.data));
    // Asked of all bytes so far, after each block, so that a short record doesn't cost a read of
    // the whole area.
    if (!DeviceNVMStorage::NeedsMoreData(bytes)) break;
  }
  return bytes;
}

// What the experiment has kept for a device without a scratch area.
std::optional<std::vector<unsigned char>> ReadCache(const std::shared_ptr<Device>& device) {
  const auto cache = std::dynamic_pointer_cast<DeviceNVMStorageCache>(
      DeviceHost::Get()->GetCache(DeviceNVMStorageCache::MakeId(device)));
  if (!cache) return std::nullopt;
  return cache->GetStorage().NvmData();
}

// Says that the experiment has a device's run, which is known by its start.
class RetrievedRun : public ExperimentCache {
 public:
  // The key is fixed here, so the entry still stands for this run after the device reports another
  // one.
  explicit RetrievedRun(const DeviceRQ7IO& device) : mId(MakeId(device)) {}

  static std::string MakeId(const DeviceRQ7IO& device) {
    return "RetrievedRun:" + device.GetSerialNumber() + "/" +
           std::to_string(device.GetCachedOfflineStatus().runId) + "/" +
           std::to_string(device.GetOfflineStartTime());
  }
  std::string Id() const override { return mId; }

 private:
  const std::string mId;
};

}  // namespace

// The flag serves this connection, and the cache entry lets ReadNVMScratch set it again in a later
// one. The entry's key is made from the device's present status, so this has to be called while
// that still describes the retrieved run.
void DeviceRQ7IO::NoteRetrieval() {
  mIsRunRetrieved = true;
  DeviceHost::Get()->SetCache(std::make_shared<RetrievedRun>(*this));
}

void DeviceRQ7IO::KeepRunSettings() {
  try {
    const auto cache = std::make_shared<DeviceNVMStorageCache>(shared_from_this(),
                                                               DeviceNVMStorage::kRemoteLogging);
    // A reference into the cache entry, which is why the device gets a copy of its own below.
    const DeviceNVMStorage& settings = cache->GetStorage();
    settings.DebugInfo();
    // For a retrieval in this very connection, which would get those of the run before.
    SetNVMStorage(std::make_shared<DeviceNVMStorage>(settings));
    if (mScratchSize != 0) {
      WriteScratch(*this, settings.NvmData());
    } else {
      DeviceHost::Get()->SetCache(cache);
    }
  } catch (const std::exception& error) {
    // The exception ends here, so a problem with the settings doesn't reach whoever starts the
    // run.
    Log("%s: %s", "StartOfflineCollection", error.what());
  }
}

bool DeviceRQ7IO::ReadNVMScratch() {
  try {
    const size_t blocks = std::min(mScratchSize / kBlockSize, kMostBlocks);
    const auto bytes =
        mScratchSize != 0 ? ReadScratch(*this, blocks) : ReadCache(shared_from_this());
    // Without a scratch area, an empty cache just means that nothing was kept, which is no
    // failure. With one, it means that a block couldn't be read.
    if (!bytes) return mScratchSize == 0;
    const auto settings = std::make_shared<DeviceNVMStorage>(shared_from_this(), *bytes);
    SetNVMStorage(settings);
    settings->DebugInfo();
    // Without a run on the device there is nothing to look up, and the flag stays as it is.
    if (GetNumberOfOfflineRuns() > 0)
      mIsRunRetrieved = DeviceHost::Get()->GetCache(RetrievedRun::MakeId(*this)) != nullptr;
    return true;
  } catch (const std::exception& error) {
    Log("%s: %s", __func__, error.what());
    return false;
  }
}

}  // namespace qor
