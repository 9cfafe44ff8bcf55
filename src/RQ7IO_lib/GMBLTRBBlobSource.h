#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <map>

#include "src/RQ7IO_lib/Blob.h"
#include "src/RQ7IO_lib/GMBLBufferedMeasurementSource.h"
#include "src/RQ7IO_lib/RQ7IO_records.h"

namespace RQ7IO_sdk {

// The source of a newer device: it speaks the packets of Blob.h over USB or Bluetooth LE.
// GMBLTRBBlobSource.cpp has what comes in, GMBLTRBBlobSource_Commands.cpp the exchanges.
class GMBLTRBBlobSource : public GMBLBufferedMeasurementSource {
 public:
  static constexpr size_t kMaxPayload = 10000;

  // Gets a notification of the device, at least one byte, on the reader thread and under no lock.
  using NotificationCallback = std::function<void(std::span<const uint8_t>)>;
  using ChildCallback = int (*)(unsigned char* bytes, unsigned count, void* context);

  // What became of the last command, and of the last one that the device refused.
  struct CommandStatus {
    uint8_t command = 0;
    uint8_t status = 0;  // 0, RQ7IO_STATUS_NOT_COMPLETED or the device's code
    uint8_t errorCommand = 0;
    uint8_t errorCode = 0;
  };

  GMBLTRBBlobSource(uint32_t deviceType, SourceContext* context);
  ~GMBLTRBBlobSource() override;

  // Makes no channels: measurements are dropped until SetNumChannels has been called.
  int InitDevice(GPortRef* port) override;

  // Before the transport is opened.
  void RegisterCallbackForDeviceNotifications(NotificationCallback callback);

  // Takes the next bytes of the stream: the transport's read callback. One thread at a time.
  void Receive(std::span<const uint8_t> bytes) EXCLUDES(mMutex);

  // Start, stop and the start of a retrieval get their usual payload when they come without one.
  // A start empties the channels that it names. The init command takes no payload, and makes the
  // source deaf to all but its answer.
  int SendCmd(uint8_t command, std::span<const uint8_t> payload, uint32_t timeoutMs,
              uint8_t* signature) override;

  // Sends a command and waits for its response. When that stays away, the device is asked for its
  // status. With that the command seems to be lost, and is sent once more. But a device that is
  // busy has until the time limit, and so has one that mustn't carry the command out again: it may
  // answer questions while it is at work. Then the command has failed with
  // RQ7IO_STATUS_NOT_COMPLETED. The init command has the whole time for each of three tries. Empty
  // without any answer, or on `abort`.
  std::optional<CommandResponse> Exchange(uint8_t command, std::span<const uint8_t> payload,
                                          uint32_t timeoutMs, const std::stop_token& abort);

  // The answer to a new period sets that of its channels, and so does a channel's when it is asked.
  std::optional<CommandResponse> GetNextResponse(std::optional<uint8_t> signature,
                                                 std::stop_token abort) override;
  int SendCmdAndGetResponse(uint8_t command, std::span<const uint8_t> payload,
                            std::span<uint8_t> response, size_t* length, uint32_t timeoutMs,
                            std::stop_token abort) override;
  CommandStatus GetLastCmdResponseStatus() const { return mLastStatus; }
  int ClearCmdRespQueue() override EXCLUDES(mMutex);
  void StartSearchingForInitCmdResponse(uint8_t signature) EXCLUDES(mMutex);

  // Throws away all that has come in and wasn't read.
  int ClearIO() override;

  int CopyLatestRawMeasurement(int channel, int32_t* value, int64_t* time) const override;
  int CopyLatestMeasurement(int channel, double* value, int64_t* time) const override;
  int32_t GetLatestRawMeasurementAndFlushBuffer(int channel) override;

  int SetMeasurementPeriod(double seconds, int channel) override;
  double GetMeasurementPeriod(int channel) const override;
  double GetMeasurementTickInSeconds() const override { return 1e-6; }
  double GetMinimumMeasurementPeriodInSeconds(int) const override { return 1e-5; }
  double GetMaximumMeasurementPeriodInSeconds(int) const override { return 800; }
  double GetActualDeltaTUsed() override { return GetMeasurementPeriod(1); }

  uint32_t GetMaxNonVolatileMemAddr(int channel) const override;
  // At most 255 bytes.
  int ReadNonVolatileMemory(int channel, uint32_t address, std::span<uint8_t> bytes,
                            uint32_t timeoutMs, std::stop_token abort) override;
  int WriteNonVolatileMemory(int channel, uint32_t address, std::span<const uint8_t> bytes,
                             uint32_t timeoutMs, std::stop_token abort) override;

  // ---- offered, but not called here

  // Sources behind this one. They are registered, but no packet is carried to or from them.
  int AddChildSource(uint32_t id, ChildCallback callback, void* context) EXCLUDES(mMutex);
  int RemoveChildSource(uint32_t id) EXCLUDES(mMutex);
  int WriteToChild(uint32_t /*id*/, const void* /*bytes*/, int* /*length*/) { return -1; }

 private:
  // Far more than the longest response has. Only a device that answers unasked gets there.
  static constexpr size_t kMaxQueuedResponsePackets = 256;

  // What the assembler is to do before it takes more bytes: one of these, or a signature to seek.
  static constexpr int kCarryOn = -1, kDropPacket = -2;

  void TakeTrouble(GDeviceIO::Trouble trouble) EXCLUDES(mMutex);
  void Dispatch(const Blob& blob) EXCLUDES(mMutex);
  void TakeLoss(const Blob* damaged) EXCLUDES(mMutex);
  void ReportDroppedMeasurement(int64_t time);
  void ProcessMeasurementBlob(const Blob& blob) EXCLUDES(mMutex);
  void QueueResponse(const Blob& blob) EXCLUDES(mMutex);
  void Notify(std::span<const uint8_t> notification);

  template <MeasurementValue T>
  int CopyLatest(int channel, T* value, int64_t* time) const EXCLUDES(mMutex);
  int SetPeriodInTicks(int channel, int64_t ticks) EXCLUDES(mMutex);

  std::span<const uint8_t> PrepareCommand(uint8_t command, std::span<const uint8_t> payload);
  int WriteCommand(uint8_t command, std::span<const uint8_t> payload);
  // Empty at the deadline, when the command didn't go out, or on `abort`.
  std::vector<uint8_t> NextResponsePacket(const qor::Deadline& deadline,
                                          const std::stop_token& abort) EXCLUDES(mMutex);
  // Any response will do when there are no signatures.
  std::optional<CommandResponse> AwaitResponse(std::span<const uint8_t> signatures,
                                               const std::stop_token& abort);
  std::optional<CommandResponse> AssembleResponse(std::span<const uint8_t> signatures,
                                                  const std::stop_token& abort);
  // For a device that has answered something else, or refused a repetition: it may be at work on
  // the command, and answer when it is done. Empty when it should get the command again, or on
  // `abort`.
  std::optional<CommandResponse> AwaitLateAnswer(uint8_t command, const CommandResponse& other,
                                                 std::span<const uint8_t> signatures,
                                                 const qor::Deadline& deadline,
                                                 const std::stop_token& abort);
  void LearnFrom(const CommandResponse& response);
  void LearnPeriodFrom(const CommandResponse& response);

  const bool mHasUsualPayloads;
  NotificationCallback mNotificationCallback;

  // These two are the reader thread's.
  BlobAssembler mAssembler;
  BlobCounting mCounting;
  std::atomic<int> mAssemblerOrder = kCarryOn;
  std::atomic<bool> mIsMeasuring = false;  // measurements have come since the last start or stop

  qor::Condition mResponseQueued;
  std::deque<std::vector<uint8_t>> mResponses GUARDED_BY(mMutex);
  bool mWriteFailed GUARDED_BY(mMutex) = false;  // of the last command
  bool mHasLoss GUARDED_BY(mMutex) = false;      // since the last command
  std::map<uint32_t, std::pair<ChildCallback, void*>> mChildren GUARDED_BY(mMutex);

  // These are the commanding thread's.
  uint8_t mRollingCounter = 0xFF;
  uint32_t mResponseTimeoutMs = 0;
  std::optional<RQ7IOPeriod> mPeriodAskedFor;  // by the last command, if it was about periods
  CommandStatus mLastStatus;
};

}  // namespace RQ7IO_sdk
