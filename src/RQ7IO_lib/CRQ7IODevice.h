#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSource.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GPortRef.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORThread.h"
#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk {

// What a device tells about itself when it is opened.
struct DeviceIdentity {
  RQ7IODeviceInfo info;
  std::vector<RQ7IOChannelInfo> channels;  // by channel number
  uint32_t availableChannelMask = 0;
  uint32_t defaultActivationMask = 0;
};

// A device from RQ7IO_Device_Open to RQ7IO_Device_Close: the meeting place of its caller and its
// manager thread. The manager thread alone talks to the hardware. It opens and identifies the
// device, then takes the commands that the caller leaves here, one at a time, and leaves their
// responses. Measurements don't pass here: they wait in the source.
class CRQ7IODevice final : public GPortRef, public SourceContext {
 public:
  // The body of a manager thread. When it returns, the transport is deleted and the open status is
  // settled: "closed" after a stop request, else "timeout" or "error".
  using Manager = void (*)(CRQ7IODevice& device);

  struct Options {
    uint32_t deviceId = 0;
    uint32_t openTimeoutMs = 0;
    bool readNVCacheAtOpen = false;
    bool checkFiniteDataAtOpen = false;
    RQ7IONotificationCallback callback = nullptr;
    void* callbackContext = nullptr;
  };

  struct Command {
    static constexpr size_t kMaxPayload = 2000;
    static constexpr size_t kMaxResponse = 5000;
    uint8_t id = 0;
    std::vector<uint8_t> payload;
    uint32_t timeoutMs = 0;
  };

  // Makes the source that suits the port. The calling thread holds the device lock from now on.
  CRQ7IODevice(const GPortRef& port, const Options& options);
  ~CRQ7IODevice();

  // ---- Any thread

  const Options& GetOptions() const { return mOptions; }
  GMBLSource& Source() const { return *mSource; }
  RQ7IOOpenStatus GetOpenStatus() const EXCLUDES(mMutex);

  // All zeros, and no channels, until the manager thread has set it.
  std::shared_ptr<const DeviceIdentity> GetIdentity() const EXCLUDES(mMutex);
  void SetIdentity(DeviceIdentity identity) EXCLUDES(mMutex);

  // The open status will become "error" at the manager thread's next report.
  void HandleCommunicationError() override EXCLUDES(mMutex);
  void Wake() override EXCLUDES(mMutex);

  // ---- The library

  // Says whose turn it is to call the device's functions. The manager thread never takes it.
  OwnedLock& DeviceLock() { return mDeviceLock; }

  bool Start(Manager manager);

  // Stops and joins the manager thread. True for the first caller; a second waits for the first.
  bool Stop() EXCLUDES(mThreadMutex, mMutex);

  // Calls the notification callback, if there is one.
  void Notify(std::span<const uint8_t> payload) EXCLUDES(mMutex);

  // ---- The holder of the device lock; the results are those of the flat functions

  int SendCmd(uint8_t id, std::span<const uint8_t> payload, uint32_t timeoutMs) EXCLUDES(mMutex);
  int WaitForNextResponse() EXCLUDES(mMutex);
  int GetNextResponse(std::span<uint8_t> buffer, uint32_t* copied, uint8_t* id, bool* isError)
      EXCLUDES(mMutex);

  // The copy of a part of the device's memory. Reading fails unless it holds the whole range.
  void SetNVCache(uint32_t address, std::vector<uint8_t> bytes) EXCLUDES(mMutex);
  bool ReadNVCache(uint32_t address, std::span<uint8_t> bytes) const EXCLUDES(mMutex);

  // ---- The manager thread, whose sdk_shared::PauseUnlessStopped ends on closing

  // Requested when the device is being closed.
  std::stop_token AbortToken() const { return mAbort.get_token(); }
  bool AbortRequested() const { return mAbort.stop_requested(); }

  // Requested when waiting for the device has lost its sense: on closing, or a lost connection.
  std::stop_token InterruptToken() const { return mInterrupt.get_token(); }

  // Returns when somebody has called Wake since the last return (a new command, a lost connection
  // and a stop request do), or at the deadline. False in the second case.
  bool WaitForWake(std::optional<qor::Deadline> deadline = {}) EXCLUDES(mMutex);

  // Any status but "in progress" and "success" ends a caller's wait for a response.
  void SetOpenStatus(RQ7IOOpenStatus status) EXCLUDES(mMutex);

  // Takes a lost connection into the open status, and tells the callback if that has changed.
  void ReportOpenStatus() EXCLUDES(mMutex);

  // The command that waits, while the open status is "success". The thread must end it with one of
  // the next two, or give up the device.
  std::optional<Command> TakeCommand() EXCLUDES(mMutex);
  void FinishCommand(std::span<const uint8_t> response) EXCLUDES(mMutex);
  // A status of 0 becomes RQ7IO_STATUS_CMD_FAILED. With `endsDevice` the open status is "error" by
  // the time that the caller sees the failure.
  void FailCommand(uint8_t status, bool endsDevice = false) EXCLUDES(mMutex);

 private:
  enum class CmdState { kIdle, kRequested, kRunning, kAnswered, kFailed };

  void RunManager(Manager manager);
  bool ExchangeIsRunning() const REQUIRES(mMutex);
  bool ExchangeHasEnded() const REQUIRES(mMutex);

  const Options mOptions;
  OwnedLock mDeviceLock;
  std::stop_source mAbort;
  std::stop_source mInterrupt;

  mutable qor::Mutex mMutex;
  qor::Condition mManagerWakes;
  qor::Condition mCallerWakes;
  bool mWakePending GUARDED_BY(mMutex) = false;
  bool mCommunicationError GUARDED_BY(mMutex) = false;
  RQ7IOOpenStatus mOpenStatus GUARDED_BY(mMutex) = RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS;
  RQ7IOOpenStatus mReportedOpenStatus GUARDED_BY(mMutex) = RQ7IO_DEVICE_OPEN_STATUS_IN_PROGRESS;
  CmdState mCmdState GUARDED_BY(mMutex) = CmdState::kIdle;
  Command mCommand GUARDED_BY(mMutex);
  std::vector<uint8_t> mResponse GUARDED_BY(mMutex);
  std::shared_ptr<const DeviceIdentity> mIdentity GUARDED_BY(mMutex);
  uint32_t mNVCacheAddress GUARDED_BY(mMutex) = 0;
  std::vector<uint8_t> mNVCache GUARDED_BY(mMutex);

  const std::unique_ptr<GMBLSource> mSource;

  qor::Mutex mThreadMutex;
  std::unique_ptr<GQORLiteThread> mThread GUARDED_BY(mThreadMutex);
  bool mStopped GUARDED_BY(mThreadMutex) = false;
};

}  // namespace RQ7IO_sdk
