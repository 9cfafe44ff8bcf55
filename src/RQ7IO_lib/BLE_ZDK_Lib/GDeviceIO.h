#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GPortRef.h"

namespace RQ7IO_sdk {

// The byte transport of one device: it opens the device that a port reference names, writes bytes
// to it, and hands whatever the device sends to a read callback. A kind of transport fills in the
// hooks whose names begin with OS, and closes in its own destructor what is still open.
//
// A transport is used by the thread that made it; on any other, an operation fails an assertion and
// answers -1. Only the destructor and TunneledWriteToFifo may run elsewhere.
class GDeviceIO {
 public:
  // Runs on the transport's reader thread, with pieces of any size.
  using ReadCallback = int (*)(unsigned char* bytes, unsigned count, void* context);

  enum class WriteMode {
    kDirect,     // Write returns when the bytes have gone out
    kSignalled,  // Write queues them and wakes a writer thread
    kPolled,     // the same with a service thread that looks now and then, while connected
  };

  enum class Trouble {
    kWriteFailed,  // of bytes that were queued
    kLost,         // the device is gone, or the link to it
  };
  // Runs on any thread, until the transport is closed.
  using TroubleCallback = std::function<void(Trouble)>;

  explicit GDeviceIO(const GPortRef& port);
  virtual ~GDeviceIO();
  GDeviceIO(const GDeviceIO&) = delete;
  GDeviceIO& operator=(const GDeviceIO&) = delete;

  // These before Open.
  void SetWriteMode(WriteMode mode) { mWriteMode = mode; }
  int OSRegisterReadCallback(ReadCallback callback, void* context);
  void SetTroubleCallback(TroubleCallback callback) { mTroubleCallback = std::move(callback); }

  // All of these answer 0, or the failure of their hook.
  int Open(GPortRef* port);
  int Close();  // stops the writer first; what is still queued is lost
  int Read(void* buffer, int* length, int timeoutMs);
  int Write(const void* bytes, int* length);
  int Write(const char* text);
  int ClearIO();

  int BytesAvailable();
  bool IsOpen() const { return mOpen; }

  // ---- offered, but not called here

  int TunneledWriteToFifo(const void* bytes, int* length);
  virtual int OSNegotiateReadCallbackPriority(int priority) { return priority; }
  virtual bool OSIsUSBDevice() const { return true; }

 protected:
  // For the constructor and the destructor of a kind of transport to call.
  virtual bool OSInitialize() { return true; }
  virtual void OSDestroy() {}

  virtual int OSOpen(GPortRef* /*port*/) { return 0; }
  // When this returns, the read callback isn't running and won't run again.
  virtual int OSClose() { return 0; }
  virtual int OSBytesAvailable() { return 0; }
  virtual int OSRead(void* /*buffer*/, int* /*length*/, int /*timeoutMs*/) { return 0; }
  virtual int OSWrite(const void* /*bytes*/, int* /*length*/) { return 0; }
  virtual int OSClearIO() { return -1; }
  // Brings mConnected up to date. This and the next run on the writer or service thread.
  virtual int OSTestConnection();
  virtual int OSTunneledWriteFromFifo(const void* /*bytes*/, int* /*length*/) { return -1; }

  void Report(Trouble trouble) const {
    if (mTroubleCallback) mTroubleCallback(trouble);
  }

  // What the destructor of a kind of transport calls, on whichever thread it runs.
  void CloseIfOpen();

  const GPortRef mPortRef;
  ReadCallback mReadCallback = nullptr;
  void* mReadContext = nullptr;
  std::atomic<bool> mConnected = false;

 private:
  class WriteQueue;

  bool OnOwnThread() const;
  int StopWriterAndClose();

  const std::thread::id mOwner = std::this_thread::get_id();
  WriteMode mWriteMode = WriteMode::kDirect;
  TroubleCallback mTroubleCallback;
  std::unique_ptr<WriteQueue> mWriteQueue;  // while open, in the two modes that queue
  std::atomic<bool> mOpen = false;
};

}  // namespace RQ7IO_sdk
