#include "src/RQ7IO_lib/BLE_ZDK_Lib/GDeviceIO.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORThread.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/sdk_shared/GCircularBuffer.h"

namespace RQ7IO_sdk {

// The bytes that wait to be written, and the thread that writes them.
class GDeviceIO::WriteQueue {
 public:
  explicit WriteQueue(GDeviceIO& io) : mIO(io) {}

  bool Start(WriteMode mode) {
    constexpr EThreadPriority kPriority = 3;
    if (mode == WriteMode::kPolled) {
      mService.emplace("RQ7IO service", GQORThread::Procedures{[this] { return Serve(); }, {}, {}});
      return mService->OSStartThread(kPriority);
    }
    mWriter.emplace(
        "RQ7IO writer", [this] { WriteWhenSignalled(); }, [this] { AskToStop(); });
    return mWriter->OSStartThread(kPriority);
  }

  void Add(const void* bytes, int count) EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    mBytes.AddBytes(bytes, count);
    mChanged.NotifyOne();
  }

  void Clear() EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    mBytes.Clear();
  }

 private:
  void WriteWhenSignalled() {
    while (WaitForBytes()) WriteSome(5000);
  }

  int Serve() {
    mIO.OSTestConnection();
    if (mIO.mConnected) WriteSome(10000);
    return 0;
  }

  bool WaitForBytes() EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    while (!mStopping && mBytes.NumBytesAvailable() == 0) mChanged.Wait(lock);
    return !mStopping;
  }

  void WriteSome(int most) EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    std::vector<uint8_t> piece(std::min(most, mBytes.NumBytesAvailable()));
    if (piece.empty()) return;
    int count = mBytes.RetrieveBytes(piece.data(), static_cast<int>(piece.size()));
    lock.Unlock();
    if (mIO.OSTunneledWriteFromFifo(piece.data(), &count) != 0) mIO.Report(Trouble::kWriteFailed);
  }

  void AskToStop() EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    mStopping = true;
    mChanged.NotifyOne();
  }

  GDeviceIO& mIO;
  qor::Mutex mMutex;
  qor::Condition mChanged;
  sdk_shared::GCircularBuffer mBytes GUARDED_BY(mMutex){50000};
  bool mStopping GUARDED_BY(mMutex) = false;
  // Last, so that they are joined first.
  std::optional<GQORLiteThread> mWriter;
  std::optional<GQORThread> mService;
};

GDeviceIO::GDeviceIO(const GPortRef& port) : mPortRef(port) {}

GDeviceIO::~GDeviceIO() = default;

int GDeviceIO::OSRegisterReadCallback(ReadCallback callback, void* context) {
  mReadCallback = callback;
  mReadContext = context;
  return 0;
}

int GDeviceIO::Open(GPortRef* port) {
  if (!OnOwnThread()) return -1;
  if (const int result = OSOpen(port); result != 0) return result;
  mOpen = true;
  if (mWriteMode == WriteMode::kDirect || mWriteQueue) return 0;
  mWriteQueue = std::make_unique<WriteQueue>(*this);
  if (mWriteQueue->Start(mWriteMode)) return 0;
  StopWriterAndClose();
  return -1;
}

int GDeviceIO::Close() {
  return OnOwnThread() ? StopWriterAndClose() : -1;
}

void GDeviceIO::CloseIfOpen() {
  if (mOpen) StopWriterAndClose();
}

int GDeviceIO::StopWriterAndClose() {
  mWriteQueue.reset();
  const int result = OSClose();
  if (result == 0) mOpen = false;
  return result;
}

int GDeviceIO::Read(void* buffer, int* length, int timeoutMs) {
  return OnOwnThread() ? OSRead(buffer, length, timeoutMs) : -1;
}

int GDeviceIO::Write(const void* bytes, int* length) {
  if (!OnOwnThread()) return -1;
  if (!mWriteQueue) return OSWrite(bytes, length);
  mWriteQueue->Add(bytes, *length);
  return 0;
}

int GDeviceIO::Write(const char* text) {
  int length = static_cast<int>(std::strlen(text));
  return Write(text, &length);
}

int GDeviceIO::TunneledWriteToFifo(const void* bytes, int* length) {
  if (mWriteMode == WriteMode::kDirect) return Write(bytes, length);
  if (!mWriteQueue) return -1;
  mWriteQueue->Add(bytes, *length);
  return 0;
}

int GDeviceIO::ClearIO() {
  if (!OnOwnThread()) return -1;
  if (mWriteQueue) mWriteQueue->Clear();
  return OSClearIO();
}

int GDeviceIO::BytesAvailable() {
  return OnOwnThread() ? OSBytesAvailable() : -1;
}

int GDeviceIO::OSTestConnection() {
  mConnected = mOpen.load();
  return 0;
}

bool GDeviceIO::OnOwnThread() const {
  return GUtils::Assert(std::this_thread::get_id() == mOwner);
}

}  // namespace RQ7IO_sdk
