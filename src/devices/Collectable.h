#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "src/devices/DeviceTypes.h"
#include "src/host/Var.h"

namespace qor {

class Device;

// The two ways in which a device collects without the host, as bases of Device. Drivers move each
// status as the device reports; a move that makes no sense is logged and refused, so that a stale
// report can't lead to an impossible state. Both outlast a disconnect. Any thread.

class FiniteCollectable {
 public:
  virtual int GetNumberOfLoggedRuns() const { return 0; }
  // Called whenever the status becomes FINITE_IDLE.
  virtual void ClearFiniteCaches() {}

  FiniteCollectionStatus GetFiniteCollectionStatus() const { return mFiniteCollectionStatus; }
  // Whether it holds a finite run, or is about to be sent away for one: measuring would cost it.
  bool IsReservedForLoggedRun() const {
    return GetNumberOfLoggedRuns() > 0 ||
           mFiniteCollectionStatus == FiniteCollectionStatus::FINITE_REMOTE_LOGGING;
  }
  // Whether it records the present run by itself, or hands it over: the length is settled.
  bool IsRecordingFiniteRun() const {
    const FiniteCollectionStatus status = mFiniteCollectionStatus;
    return status == FiniteCollectionStatus::FINITE_COLLECTING ||
           status == FiniteCollectionStatus::FINITE_RETRIEVING;
  }
  // Has the device end the present run now, if it records that, and hand over what it has. Answers
  // whether some of it is still to come.
  virtual bool EndRecording() { return false; }
  // Only the first call counts; the others answer false.
  bool EnableFiniteCollections(bool supported);
  bool UpdateFiniteCollectionStatus(FiniteCollectionStatus to);

 protected:
  ~FiniteCollectable() = default;

  std::atomic<FiniteCollectionStatus> mFiniteCollectionStatus{};
};

class OfflineCollectable {
 public:
  virtual int GetNumberOfOfflineRuns() const { return 0; }
  // Whether the device has refused the settings of the next run while it holds one.
  virtual bool IsOfflineRunInTheWay() const { return false; }
  // A dictionary that describes the run to the client, or null.
  virtual pp::Var GetOfflineCollectionStatusDictionary() const { return pp::Var::kNull; }
  // Asks the device, and moves the status accordingly.
  virtual void FetchOfflineCollectionStatus() {}
  virtual int GetMaxNumberOfSamples() const { return 0; }
  // Tells the device which channels have sensors now.
  virtual bool UpdateOfflineChannelMask() { return true; }
  virtual bool SupportsOfflineTriggering() const { return false; }
  // Called whenever the status becomes NOT_SETUP.
  virtual void ClearOfflineCaches() {}

  OfflineLoggingStatus GetOfflineLoggingStatus() const { return mOfflineLoggingStatus; }
  // Only the first call counts; the others answer false.
  bool EnableOfflineCollections(bool supported);
  // The client hears of `device`, this very one, after every legal move, also one on the spot.
  bool UpdateOfflineCollectionStatus(std::shared_ptr<Device> device, OfflineLoggingStatus to);

  // When the logged run began, in milliseconds since 1970; 0 when that isn't known.
  uint64_t GetOfflineStartTime() const { return mOfflineStartTime; }
  void SetOfflineStartTime(uint64_t time) { mOfflineStartTime = time; }

 protected:
  ~OfflineCollectable() = default;

  std::atomic<OfflineLoggingStatus> mOfflineLoggingStatus{};
  std::atomic<uint64_t> mOfflineStartTime{0};
};

}  // namespace qor
