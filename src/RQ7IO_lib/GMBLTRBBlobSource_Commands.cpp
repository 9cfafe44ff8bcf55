#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "src/RQ7IO_lib/TraceFormat.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk {
namespace {

using RQ7IO_wire::BytesOf;
using RQ7IO_wire::RecordFrom;

constexpr uint8_t kStartAll[14] = {0xFF, 0x01, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr uint8_t kStopAll[] = {0xFF, 0x00, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr uint8_t kRetrieveAll[] = {0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF};

// A device mustn't carry these out twice.
bool IsOnlySentOnce(uint8_t command) {
  switch (command) {
    case RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL:
    case RQ7IO_CMD_ID_PROCEDURE_SEQUENCE_CONTROL:
    case RQ7IO_CMD_ID_PROCEDURE_STEP_RUN:
    case RQ7IO_CMD_ID_PROCEDURE_STORAGE_CONTROL:
    case RQ7IO_CMD_ID_SET_ATTRIBUTE:
    case RQ7IO_CMD_ID_START_OFFLINE_LOGGING:
    case RQ7IO_CMD_ID_PLAY_BACK_OFFLINE_RUN:
      return true;
    default:
      return false;
  }
}

bool StartsMeasurements(uint8_t command) {
  return command == RQ7IO_CMD_ID_START_MEASUREMENTS ||
         command == RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL ||
         command == RQ7IO_CMD_ID_PLAY_BACK_OFFLINE_RUN;
}

// How often the device is sent something, and how long each time is waited, in eighths of the time
// limit. A calibration step may take long, and isn't disturbed before it should have ended.
std::span<const uint32_t> WaitsFor(uint8_t command) {
  static constexpr uint32_t kAgain[] = {1, 1, 1, 1, 4}, kPatiently[] = {7, 1};
  static constexpr uint32_t kHandshake[] = {8, 8, 8};
  if (command == RQ7IO_CMD_ID_INIT) return kHandshake;
  return command == RQ7IO_CMD_ID_PROCEDURE_STEP_RUN ? std::span<const uint32_t>(kPatiently)
                                                    : kAgain;
}

bool SaysBusy(const CommandResponse& response) {
  return response.isError && !response.payload.empty() && response.payload[0] == RQ7IO_STATUS_BUSY;
}

// Whether a packet belongs to the response to an earlier command.
bool IsStale(const Blob& blob, std::span<const uint8_t> signatures, bool responseHasBegun) {
  const bool goesOn = responseHasBegun && !blob.Has(Blob::kFirst) && !blob.Has(Blob::kError);
  if (goesOn || signatures.empty() || std::ranges::count(signatures, blob.Signature()) > 0) {
    return false;
  }
  RQ7IO_TRACE(1,
              "Blob cmd response signature did not match: expected signature = %xh "
              "; received signature = %xh ",
              signatures.back(), blob.Signature());
  return true;
}

}  // namespace

int GMBLTRBBlobSource::SendCmd(uint8_t command, std::span<const uint8_t> payload,
                               uint32_t timeoutMs, uint8_t* signature) {
  if (!mDeviceIO || payload.size() > kMaxPayload) return -1;
  mResponseTimeoutMs = timeoutMs;
  mLastStatus.command = command;
  mLastStatus.status = 0;
  if (signature) *signature = mRollingCounter;
  {
    qor::MutexLock lock(mMutex);
    mWriteFailed = mHasLoss = false;
  }
  const int result = WriteCommand(command, PrepareCommand(command, payload));
  if (result == 0 && command == RQ7IO_CMD_ID_INIT) SetPeriodInTicks(-1, 0);
  return result;
}

// Does what a command means for the source itself, and returns the payload to send.
std::span<const uint8_t> GMBLTRBBlobSource::PrepareCommand(uint8_t command,
                                                           std::span<const uint8_t> payload) {
  // The answer to a new period may be late.
  if (command != RQ7IO_CMD_ID_GET_STATUS) mPeriodAskedFor.reset();
  if (StartsMeasurements(command)) mIsMeasuring = false;
  switch (command) {
    case RQ7IO_CMD_ID_INIT:
      GUtils::Assert(payload.empty());
      mCollecting = false;
      StartSearchingForInitCmdResponse(mRollingCounter);
      return sdk_shared::kInitCommandPayload;
    case RQ7IO_CMD_ID_START_MEASUREMENTS: {
      if (mHasUsualPayloads && payload.size() < sizeof(RQ7IOStart)) payload = kStartAll;
      const auto start = mHasUsualPayloads ? RecordFrom<RQ7IOStart>(payload) : RQ7IOStart();
      ClearMeasurementBuffer(start.channel, start.channelMask);
      mCollecting = true;
      return payload;
    }
    case RQ7IO_CMD_ID_STOP_MEASUREMENTS:
      if (mHasUsualPayloads && !payload.empty()) return payload;  // it may leave channels running
      mCollecting = false;
      return mHasUsualPayloads ? kStopAll : payload;
    case RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL:
      return mHasUsualPayloads && payload.empty() ? kRetrieveAll : payload;
    case RQ7IO_CMD_ID_SET_MEASUREMENT_PERIOD:
    case RQ7IO_CMD_ID_GET_MEASUREMENT_PERIOD:
      mPeriodAskedFor = RecordFrom<RQ7IOPeriod>(payload);
      return payload;
    default:
      return payload;
  }
}

int GMBLTRBBlobSource::WriteCommand(uint8_t command, std::span<const uint8_t> payload) {
  for (bool first = true; first || !payload.empty(); first = false) {
    const auto piece = payload.first(std::min(payload.size(), Blob::kMaxCommandPiece));
    payload = payload.subspan(piece.size());
    const uint8_t counter = mRollingCounter--;
    const auto packet = MakeCommandBlob(command, piece, counter, first, payload.empty());
    int length = static_cast<int>(packet.size());
    if (const int result = mDeviceIO->Write(packet.data(), &length); result != 0) {
      if (first) RQ7IO_TRACE(1, "Error writing %xh cmd blob to device.", command);
      return result;
    }
    if (first && command != RQ7IO_CMD_ID_GET_STATUS) {
      RQ7IO_TRACE(7, "Blob cmd sent: %xh ; length = %zxh ; rolling counter = %xh ", command,
                  packet.size(), counter);
    }
  }
  return 0;
}

std::optional<CommandResponse> GMBLTRBBlobSource::GetNextResponse(std::optional<uint8_t> signature,
                                                                  std::stop_token abort) {
  return AwaitResponse(signature ? std::span(&*signature, 1) : std::span<uint8_t>(), abort);
}

std::optional<CommandResponse> GMBLTRBBlobSource::AwaitResponse(std::span<const uint8_t> signatures,
                                                                const std::stop_token& abort) {
  const uint32_t start = GUtils::OSGetTimeStamp();
  std::optional<CommandResponse> response = AssembleResponse(signatures, abort);
  if (!response) return response;
  LearnFrom(*response);
  if (mLastStatus.command != RQ7IO_CMD_ID_GET_STATUS) {
    RQ7IO_TRACE(7, "GetNextResponse returns %xh cmd blob after %xh milliseconds.",
                response->command, GUtils::OSGetTimeStamp() - start);
  }
  return response;
}

std::optional<CommandResponse> GMBLTRBBlobSource::AssembleResponse(
    std::span<const uint8_t> signatures, const std::stop_token& abort) {
  const auto deadline = qor::Deadline::InMilliseconds(mResponseTimeoutMs);
  const std::stop_callback wake(abort, [this] {
    qor::MutexLock lock(mMutex);
    mResponseQueued.NotifyAll();
  });
  std::optional<CommandResponse> response;
  // What came in time still counts, but a device that keeps the queue filled can't prolong the
  // wait.
  for (size_t late = 0; late < kMaxQueuedResponsePackets;) {
    if (deadline.HasPassed() || abort.stop_requested()) ++late;
    const std::vector<uint8_t> packet = NextResponsePacket(deadline, abort);
    if (packet.empty()) break;
    const Blob blob(packet);
    if (IsStale(blob, signatures, response.has_value())) continue;
    const auto payload = blob.ResponsePayload();
    if (blob.Has(Blob::kError)) {
      return CommandResponse{blob.Command(), true, {payload.begin(), payload.end()}};
    }
    if (blob.Has(Blob::kFirst) == response.has_value()) return std::nullopt;  // none, or a second
    if (!response) response = CommandResponse{blob.Command(), false, {}};
    if (response->payload.size() < kMaxPayload) {
      response->payload.insert(response->payload.end(), payload.begin(), payload.end());
    }
    if (!blob.Has(Blob::kLast)) continue;
    // What was lost may have been a piece out of the middle.
    qor::MutexLock lock(mMutex);
    if (mHasLoss && !blob.Has(Blob::kFirst)) return std::nullopt;
    return response;
  }
  if (!abort.stop_requested()) GUtils::Trace(1, "Timed out waiting for blob command response.");
  return std::nullopt;
}

std::vector<uint8_t> GMBLTRBBlobSource::NextResponsePacket(const qor::Deadline& deadline,
                                                           const std::stop_token& abort) {
  qor::MutexLock lock(mMutex);
  while (mResponses.empty()) {
    if (std::exchange(mWriteFailed, false) || abort.stop_requested()) return {};
    if (!mResponseQueued.WaitUntil(lock, deadline)) return {};
  }
  std::vector<uint8_t> packet = std::move(mResponses.front());
  mResponses.pop_front();
  return packet;
}

void GMBLTRBBlobSource::LearnFrom(const CommandResponse& response) {
  if (response.command == RQ7IO_CMD_ID_STOP_MEASUREMENTS) mIsMeasuring = false;
  if (response.isError) {
    mLastStatus.errorCommand = response.command;
    mLastStatus.status = mLastStatus.errorCode = response.payload.empty() ? 0 : response.payload[0];
    RQ7IO_TRACE(7, "Error reported over the wire is 0x%x", mLastStatus.errorCode);
  }
  if (mPeriodAskedFor && (response.command == RQ7IO_CMD_ID_SET_MEASUREMENT_PERIOD ||
                          response.command == RQ7IO_CMD_ID_GET_MEASUREMENT_PERIOD)) {
    LearnPeriodFrom(response);
  }
}

void GMBLTRBBlobSource::LearnPeriodFrom(const CommandResponse& response) {
  const int asked = mPeriodAskedFor->channel;
  // A device that refuses a period keeps its own. Where nobody knows that, the one that it should
  // have taken is the likeliest.
  if (response.isError && (asked == RQ7IOPeriod().channel || GetMeasurementPeriod(asked) > 0))
    return;
  const bool isWhole = !response.isError && response.payload.size() >= sizeof(RQ7IOPeriod);
  RQ7IOPeriod period = isWhole ? RecordFrom<RQ7IOPeriod>(response.payload) : *mPeriodAskedFor;
  constexpr uint64_t kLongest = std::numeric_limits<int64_t>::max();
  const auto ticks = static_cast<int64_t>(std::min(period.microseconds.Get(), kLongest));
  if (response.command == RQ7IO_CMD_ID_GET_MEASUREMENT_PERIOD) {
    // One channel may be slower than the period that was set for all. The answer needn't name it.
    period.channel = mPeriodAskedFor->channel;
    if (!isWhole || ticks == 0 || period.channel == RQ7IOPeriod().channel) return;
  }
  SetPeriodInTicks(period.channel, ticks);
}

std::optional<CommandResponse> GMBLTRBBlobSource::Exchange(uint8_t command,
                                                           std::span<const uint8_t> payload,
                                                           uint32_t timeoutMs,
                                                           const std::stop_token& abort) {
  const auto deadline = qor::Deadline::InMilliseconds(timeoutMs);
  const bool isRepeatedAtOnce = command == RQ7IO_CMD_ID_INIT || command == RQ7IO_CMD_ID_GET_STATUS;
  std::vector<uint8_t> signatures;  // an answer may be late
  size_t timesSent = 0;
  bool asksForStatus = false;
  for (std::span waits = WaitsFor(command); !waits.empty() && !abort.stop_requested();
       waits = waits.subspan(1)) {
    const bool isLast = waits.size() == 1;
    // A device that is merely slow answers its status when it is done, and gets no more to do.
    if (!asksForStatus) signatures.resize(timesSent++);  // a late status would pass for the answer
    signatures.push_back(mRollingCounter);
    const auto shareMs = static_cast<uint32_t>(uint64_t{timeoutMs} * waits.front() / 8);
    const auto leftMs = qor::SaturateCast<uint32_t>(deadline.SecondsLeft() * 1000);
    const uint32_t waitMs = isLast && command != RQ7IO_CMD_ID_INIT ? leftMs : shareMs;
    const int result = asksForStatus ? SendCmd(RQ7IO_CMD_ID_GET_STATUS, {}, waitMs, nullptr)
                                     : SendCmd(command, payload, waitMs, nullptr);
    if (result != 0) continue;
    auto response = AwaitResponse(signatures, abort);
    const bool isStatus = response && asksForStatus && response->command == RQ7IO_CMD_ID_GET_STATUS;
    if (isStatus || (timesSent > 1 && response && SaysBusy(*response))) {
      response = AwaitLateAnswer(command, *response, signatures, deadline, abort);
      if (response) return response;
      asksForStatus = false;
      continue;
    }
    if (response || abort.stop_requested()) return response;
    RQ7IO_TRACE(1, "Error waiting for response to %xh blob cmd.", command);
    // Whatever became of its answer, a device that measures has started.
    if (StartsMeasurements(command) && mIsMeasuring) return CommandResponse{command, false, {}};
    // One that answers no question either gets the command once more in the end.
    const bool isNextLast = waits.size() == 2;
    asksForStatus = IsOnlySentOnce(command) || (!isRepeatedAtOnce && !isNextLast);
  }
  return std::nullopt;
}

std::optional<CommandResponse> GMBLTRBBlobSource::AwaitLateAnswer(
    uint8_t command, const CommandResponse& other, std::span<const uint8_t> signatures,
    const qor::Deadline& deadline, const std::stop_token& abort) {
  const bool mayRepeat = !SaysBusy(other) && !IsOnlySentOnce(command);
  if (mayRepeat && !other.isError) return std::nullopt;
  // One that refuses the question may be busy, or may know no status.
  const auto end = mayRepeat ? qor::Deadline::In(deadline.SecondsLeft() / 2) : deadline;
  constexpr double kLongestLook = 1;  // seconds; measurements may come in place of the answer
  while (!end.HasPassed() && !abort.stop_requested()) {
    const double seconds = std::min(end.SecondsLeft(), kLongestLook);
    mResponseTimeoutMs = qor::SaturateCast<uint32_t>(std::ceil(seconds * 1000));
    auto response = AwaitResponse(signatures, abort);
    const bool isLateStatus = response && response->command == RQ7IO_CMD_ID_GET_STATUS &&
                              command != RQ7IO_CMD_ID_GET_STATUS;
    if (response && !isLateStatus) return response;
    if (StartsMeasurements(command) && mIsMeasuring) return CommandResponse{command, false, {}};
  }
  if (mayRepeat || abort.stop_requested()) return std::nullopt;
  return other.command == command ? other
                                  : CommandResponse{command, true, {RQ7IO_STATUS_NOT_COMPLETED}};
}

int GMBLTRBBlobSource::SendCmdAndGetResponse(uint8_t command, std::span<const uint8_t> payload,
                                             std::span<uint8_t> response, size_t* length,
                                             uint32_t timeoutMs, std::stop_token abort) {
  const auto notCompleted = [&] {
    mLastStatus.command = command;
    mLastStatus.status = RQ7IO_STATUS_NOT_COMPLETED;
    return -1;
  };
  if (length) *length = 0;
  const auto answer = Exchange(command, payload, timeoutMs, abort);
  if (!answer) return notCompleted();
  if (!answer->isError && answer->command != command) {
    RQ7IO_TRACE(1,
                "Blob device reported cmd response mismatch. cmd sent = %xh. cmd returned = %xh.",
                command, answer->command);
    return notCompleted();
  }
  const size_t count = std::min(answer->payload.size(), response.size());
  std::copy_n(answer->payload.begin(), count, response.begin());
  if (length) *length = count;
  if (!answer->isError) return 0;
  RQ7IO_TRACE(1, "Blob device reported an error over the wire. cmd sent = %xh. cmd returned = %xh.",
              command, answer->command);
  return -1;
}

int GMBLTRBBlobSource::ReadNonVolatileMemory(int channel, uint32_t address,
                                             std::span<uint8_t> bytes, uint32_t timeoutMs,
                                             std::stop_token abort) {
  GUtils::Assert(address + bytes.size() <= GetMaxNonVolatileMemAddr(channel) + 1);
  if (bytes.size() > 255) return -1;
  const RQ7IOMemoryRange range{static_cast<int8_t>(channel), address,
                               static_cast<uint8_t>(bytes.size())};
  size_t length = 0;
  const int result = SendCmdAndGetResponse(RQ7IO_CMD_ID_READ_NV_MEMORY, BytesOf(range), bytes,
                                           &length, timeoutMs, std::move(abort));
  return result == 0 && length == bytes.size() ? 0 : -1;
}

int GMBLTRBBlobSource::WriteNonVolatileMemory(int channel, uint32_t address,
                                              std::span<const uint8_t> bytes, uint32_t timeoutMs,
                                              std::stop_token abort) {
  GUtils::Assert(address + bytes.size() <= GetMaxNonVolatileMemAddr(channel) + 1);
  const uint32_t start = GUtils::OSGetTimeStamp();
  const auto deadline = qor::Deadline::InMilliseconds(timeoutMs);
  for (size_t done = 0; done < bytes.size(); done += RQ7IOMemoryRange::kMaxWrite) {
    if (deadline.HasPassed()) return -1;
    const RQ7IOMemoryWrite piece(static_cast<int8_t>(channel), address + done, bytes.subspan(done));
    const auto left = qor::SaturateCast<uint32_t>(deadline.SecondsLeft() * 1000);
    const int result = SendCmdAndGetResponse(RQ7IO_CMD_ID_WRITE_NV_MEMORY, piece.Payload(), {},
                                             nullptr, left, abort);
    if (result != 0) return result;
  }
  RQ7IO_TRACE(7, "WriteNonVolatileMemory wrote %zu bytes in %u milliseconds.", bytes.size(),
              GUtils::OSGetTimeStamp() - start);
  return 0;
}

}  // namespace RQ7IO_sdk
