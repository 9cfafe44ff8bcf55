#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "src/collection/CollectionParams.h"
#include "src/collection/DataCollectionDelegate.h"
#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class Device;
class Experiment;

// The collection engine of one experiment: the mode, its parameters, the sensors that take part,
// and the thread that takes their measurements while a collection runs. It reports to its delegate
// and never talks to the client.
//
// Operations run on the experiment's loop unless they say otherwise.
class DataCollection {
 public:
  using TimeGraphParams = qor::TimeGraphParams;
  using EventsModeParams = qor::EventsModeParams;
  using DropCountingParams = qor::DropCountingParams;
  using PhotogateTimingParams = qor::PhotogateTimingParams;

  explicit DataCollection(Experiment& experiment);
  ~DataCollection();
  DataCollection(const DataCollection&) = delete;
  DataCollection& operator=(const DataCollection&) = delete;

  void SetDelegate(std::weak_ptr<DataCollectionDelegate> delegate) { mDelegate.Set(delegate); }

  // With `save` a change goes into the document's collection settings.
  void SetMode(CollectionMode mode, bool save);
  CollectionMode GetMode() const { return mMode; }

  // A parameter set can be read and written only while its mode is the current one. Any thread
  // may read.
  bool SetModeParams(const TimeGraphParams& params, bool save);
  bool SetModeParams(const EventsModeParams& params, bool save);
  bool SetModeParams(const DropCountingParams& params, bool save);
  bool SetModeParams(const PhotogateTimingParams& params, bool save);
  bool GetModeParams(TimeGraphParams& params) const;
  bool GetModeParams(EventsModeParams& params) const;
  bool GetModeParams(DropCountingParams& params) const;
  bool GetModeParams(PhotogateTimingParams& params) const;

  bool AddSensor(std::shared_ptr<Sensor> sensor);
  bool RemoveSensor(std::shared_ptr<Sensor> sensor);
  std::shared_ptr<Sensor> GetSensorById(unsigned id) const;
  std::vector<std::shared_ptr<Sensor>> GetSensors() const;
  void ResetSensors();
  bool HasSensors() const;
  std::vector<std::shared_ptr<Device>> GetCollectionDevices() const;
  void EnableLiveVoltages(bool on);

  // Back to time-based collection with the default parameters.
  void Reset();

  bool Prepare();
  bool Start();
  bool Stop();

  // Keeps the values of one event. Any thread.
  bool KeepValues(uint64_t timestamp, std::pair<int, bool> accumulateAndAverage) const;
  bool CancelKeep() const;

  bool PrepareRemoteLogging(const TimeGraphParams& params, int deviceId);
  bool RetrieveRemoteData(int deviceId, int runNumber, bool deleteAfterwards);
  bool DeleteRemoteData(int deviceId);
  bool DistributeRemoteData();

  // The settings in the document: its own, or those of the latest data set.
  bool SaveSettings(bool forDocument) const;
  bool LoadSettings();
  unsigned GetTriggerSensor() const;
  void SetTriggerSensor(unsigned sensorId) const;

 private:
  Experiment& mExperiment;
  DelegateSlot<DataCollectionDelegate> mDelegate;
  std::atomic<CollectionMode> mMode{CollectionMode::TimeBased};

  mutable Mutex mParamsMutex;
  TimeGraphParams mTimeGraphParams GUARDED_BY(mParamsMutex);
  EventsModeParams mEventsModeParams GUARDED_BY(mParamsMutex);
  DropCountingParams mDropCountingParams GUARDED_BY(mParamsMutex);
  PhotogateTimingParams mPhotogateTimingParams GUARDED_BY(mParamsMutex);

  mutable Mutex mSensorsMutex;
  std::vector<std::shared_ptr<Sensor>> mSensors GUARDED_BY(mSensorsMutex);
};

}  // namespace qor
