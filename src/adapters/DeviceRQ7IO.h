#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/devices/Device.h"
#include "src/platform/Clock.h"
#include "src/platform/Mutex.h"

namespace qor {

class HXLMapParser;
class RQ7IOChannel;
class SensorInfo;
struct RunSetup;

// The time limit of every command, and of the wait for a device's lock.
inline constexpr uint32_t KBW_RQ7IO_TIMEOUT_MS_DEFAULT = 8000;

// A device of the newer family: its way to the library, the map in which it describes its channels,
// and what it last said about the runs that it records by itself. All its channels are
// RQ7IOChannels. Any thread, unless an operation says otherwise.
//
// Offline logging has source files of its own.
class DeviceRQ7IO final : public Device {
 public:
  DeviceRQ7IO(DeviceType type, const std::string& name, DeviceInterface& driver);
  ~DeviceRQ7IO() override;

  // Null unless the device is one of these, and open.
  static DeviceRQ7IO* IfOpen(Device& device);

  // ---- talking to it; for the thread that has the device

  // One exchange, with the library's result. A response that is short leaves the rest of the record
  // as it was; a failure leaves its reason in the first byte.
  int Exchange(RQ7IOCommand command, std::span<const uint8_t> payload = {},
               std::span<uint8_t> response = {}, uint32_t* responseSize = nullptr);
  bool Ask(RQ7IOCommand command, std::span<const uint8_t> payload = {},
           std::span<uint8_t> response = {}) {
    return Exchange(command, payload, response) == 0;
  }

  // The time between the samples of a channel, in seconds.
  static constexpr int kAllChannels = -1;
  bool SetPeriod(int channel, double period);
  // RQ7IOChannel::BeginRunAtDevicesPeriod, on each channel that has a sensor.
  void BeginRunOnSensors(double askedFor);
  void DiscardWaitingSamples();

  // False once it has left a command unanswered, or its link is lost.
  bool IsResponsive();
  // Whether somebody waits for its thread to close it: long waits give up then.
  bool IsLeaving() const { return GetState() == DeviceState::DISCONNECTING; }

  // The library's notification callback, with the device's address as its context.
  static int32_t OnNotification(const uint8_t* payload, uint32_t length, RQ7IO_DEVICE_HANDLE,
                                void* context);

  // Whether it has refused to run a calibration's step, and needs no restart to be asked again.
  bool IsAtStep() const { return mIsAtStep; }
  void SetIsAtStep(bool is) { mIsAtStep = is; }

  // ---- channels

  bool HasUserConfigurableChannels() const override { return true; }
  uint32_t GetDefaultChannelMask() const override { return mDefaultChannelMask; }
  void SetDefaultChannelMask(uint32_t mask) { mDefaultChannelMask = mask; }
  uint32_t GetEnabledChannelMask() const;

  // ---- its map

  // Replaces the map. A text that is none leaves the defaults of one that says nothing.
  void SetHXLMap(const std::string& text) EXCLUDES(mMapMutex);
  std::string SensorMap() const override EXCLUDES(mMapMutex);
  double SensorMapVersion() const override EXCLUDES(mMapMutex);
  bool StoresChannelMask() const EXCLUDES(mMapMutex);
  bool SamplesAtZero() const EXCLUDES(mMapMutex);

  // A new entry, never null. Where the map is silent, the channel's own texts and period count.
  std::shared_ptr<SensorInfo> ParseHXLMapForChannel(const RQ7IOChannel& channel) const
      EXCLUDES(mMapMutex);

  // ---- finite collections

  int GetNumberOfLoggedRuns() const override EXCLUDES(mCacheMutex);
  void ClearFiniteCaches() override { CacheFiniteStatus({}); }
  void CacheFiniteStatus(const RQ7IOFiniteStatus& status) EXCLUDES(mCacheMutex);
  RQ7IOFiniteStatus GetCachedFiniteStatus() const EXCLUDES(mCacheMutex);
  void CacheFiniteParams(const RQ7IOFiniteParams& params) EXCLUDES(mCacheMutex);
  void ResetLoggedMeasurementCount() EXCLUDES(mCacheMutex);
  // Makes the status idle, also that of a device which was to be sent away.
  void EndFiniteCollection();
  // Whether the experiment has the run that the device holds.
  bool IsFiniteRunRetrieved() const { return mIsFiniteRunRetrieved; }
  void NoteFiniteRetrieval() { mIsFiniteRunRetrieved = true; }
  bool EndRecording() override EXCLUDES(mCacheMutex);

  // ---- for the device's thread, while a fast run is recorded and read

  void BeginRecording() {
    mRecording = Recording::kGoesOn;
    mHasHandedOver = false;
  }
  // For each read, when all that was read before it is with the sensors.
  void NoteHandOver() { mHasHandedOver = !OwesSamples(); }
  // Answers once that the device is to end it.
  bool MustEndRecording();
  bool HasEndedRecording() const { return mRecording == Recording::kEnded; }
  // How many samples there are, if that is less than there should be.
  void LimitRun(uint32_t samples) EXCLUDES(mCacheMutex);
  // The next samples should come within that many seconds, and a few more.
  void ExpectSamples(double seconds = 0);
  // Whether the device still owes some, and nothing has come for too long.
  bool IsMissingSamples() const EXCLUDES(mCacheMutex) {
    return OwesSamples() && mSamplesDue.load().HasPassed();
  }

  // ---- offline logging: what is known of it

  // Whether it logs that way at all; otherwise as a finite collection, if it can.
  bool LogsOffline() const {
    return GetOfflineLoggingStatus() != OfflineLoggingStatus::NOT_SUPPORTED;
  }
  int GetNumberOfOfflineRuns() const override;
  bool IsOfflineRunInTheWay() const override { return mIsRunInTheWay; }
  pp::Var GetOfflineCollectionStatusDictionary() const override;
  // To be read as unsigned: all ones when no channel needs room.
  int GetMaxNumberOfSamples() const override;
  bool SupportsOfflineTriggering() const override { return mOfflineFeatureVersion >= 2; }
  RQ7IOOfflineStatus GetCachedOfflineStatus() const EXCLUDES(mCacheMutex);
  // Keeps what describes the device's memory.
  void ClearOfflineCaches() override EXCLUDES(mCacheMutex);
  void SetHasNVM(bool has) { mHasNVM = has; }
  void SetScratchSize(uint32_t bytes) { mScratchSize = bytes; }

  // ---- offline logging, for the thread that has the device

  // At each connection. True when the device has told its status.
  bool InitOfflineCollection(bool supported);
  // Gets the settings of the last run back: from the scratch area, or for a device without one from
  // the experiment. False when the scratch area holds none.
  bool ReadNVMScratch();
  void FetchOfflineCollectionStatus() override;
  // Only a run that is prepared. It starts also when its settings can't be kept.
  bool StartOfflineCollection();
  // Whether it has stopped; empty when offline logging isn't set up, and nothing was sent.
  std::optional<bool> StopOfflineCollection();
  // True also when there is nothing to delete.
  bool DeleteOfflineData();
  // Whether the device takes the settings of such a run. A run that it holds stays, unless the
  // device itself replaces it.
  bool AgreesToLogOffline(const CollectionParams& params);

  // ---- offline logging; these get hold of the device themselves

  // For one that has agreed. Deletes the run that the device holds.
  bool PrepareOfflineCollection(const CollectionParams& params);
  // A device that holds a run is left alone: the parameters are that run's.
  bool UpdateOfflineChannelMask() override;
  // Ends whatever the device does, gives the experiment the run's settings, and leaves the run with
  // the channels: whole, or not at all. False also when there is none. On the experiment's loop.
  bool RetrieveOfflineData(int run, bool deleteAfter);

 private:
  enum class Recording { kGoesOn, kIsToEnd, kEnded };

  bool OwesSamples() const EXCLUDES(mCacheMutex);

  void HandleNotification(std::span<const uint8_t> payload);
  void HandleOfflineNotification(std::span<const uint8_t> record);

  bool OfflineCollectionStatus(RQ7IOOfflineStatus& status);
  // With `update`, whether the offline status has followed.
  bool CacheOfflineCollectionStatus(const RQ7IOOfflineStatus& status, bool update)
      EXCLUDES(mCacheMutex);
  bool MoveOfflineStatus(OfflineLoggingStatus to);

  bool FetchCachedOfflineCollectionParams();
  void CacheOfflineCollectionParams(const RQ7IOGetOfflineParams& params) EXCLUDES(mCacheMutex);
  void CacheOfflineCollectionParams(const RQ7IOSetOfflineParams& params);
  RQ7IOGetOfflineParams GetCachedOfflineParams() const EXCLUDES(mCacheMutex);

  void KeepRunSettings();
  // The device's copy of its run isn't the only one any more, also when it is connected again.
  void NoteRetrieval();
  // False unless there is an experiment in time-based mode to take the run.
  bool RestoreRunSettings(uint32_t mask, double period, uint32_t samples,
                          const RQ7IOOfflineTrigger& trigger);
  bool RetrieveOfflineData(uint32_t mask, uint32_t start, uint32_t length, int timeoutMs);

  // How many samples such a run has; empty when the device can't log it.
  std::optional<uint32_t> CountOfflineSamples(const CollectionParams& params,
                                              const RunSetup& setup) const;
  // Sends the cached ones, which the device had before it was asked for others.
  void ReturnOfflineParams();
  // Sends them, and answers what the device has taken; empty when that isn't all.
  std::optional<RQ7IOSetOfflineParams> SetOfflineParams(const CollectionParams& params,
                                                        const RunSetup& setup);

  std::atomic<bool> mIsAtStep{false};
  std::atomic<uint32_t> mDefaultChannelMask{0};
  std::atomic<bool> mHasNVM{false};
  std::atomic<uint32_t> mScratchSize{0};  // bytes
  std::atomic<bool> mIgnoreOfflineNotifications{true};
  // The first status of a connection settles it.
  std::atomic<uint8_t> mOfflineFeatureVersion{0};
  std::atomic<bool> mKnowsOfflineFeatureVersion{false};
  std::atomic<int> mOfflineReports{0};  // how many have come
  // Of the run that the device holds:
  std::atomic<bool> mIsRunRetrieved{false};
  std::atomic<bool> mIsRunInTheWay{false};

  std::atomic<bool> mIsFiniteRunRetrieved{false};
  std::atomic<Recording> mRecording{Recording::kGoesOn};
  std::atomic<bool> mHasHandedOver{false};
  std::atomic<Deadline> mSamplesDue{Deadline::At(0)};

  mutable Mutex mMapMutex;
  std::string mMapText GUARDED_BY(mMapMutex);
  std::unique_ptr<const HXLMapParser> mMap GUARDED_BY(mMapMutex);  // never null

  mutable Mutex mCacheMutex;
  RQ7IOFiniteStatus mFiniteStatus GUARDED_BY(mCacheMutex);
  RQ7IOFiniteParams mFiniteParams GUARDED_BY(mCacheMutex);
  RQ7IOOfflineStatus mOfflineStatus GUARDED_BY(mCacheMutex);
  RQ7IOGetOfflineParams mOfflineParams GUARDED_BY(mCacheMutex);
};

}  // namespace qor
