#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <tuple>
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

  explicit DataCollection(Experiment& experiment) : mExperiment(experiment) {}
  DataCollection(const DataCollection&) = delete;
  DataCollection& operator=(const DataCollection&) = delete;

  void SetDelegate(std::weak_ptr<DataCollectionDelegate> delegate) { mDelegate.Set(delegate); }

  // With `save` a change goes into the document's collection settings.
  void SetMode(CollectionMode mode, bool save);
  CollectionMode GetMode() const { return mMode; }

  // Each parameter record belongs to its modes: it can be read and written only while one of them
  // is the current one. False, and nothing happens, otherwise, or when the settings can't be saved.
  // Any thread may read.
  template <class Params>
  bool SetModeParams(const Params& params, bool save) EXCLUDES(mParamsMutex);
  template <class Params>
  bool GetModeParams(Params& params) const EXCLUDES(mParamsMutex);

  bool AddSensor(std::shared_ptr<Sensor> sensor);
  bool RemoveSensor(std::shared_ptr<Sensor> sensor);
  std::shared_ptr<Sensor> GetSensorById(unsigned id) const;
  std::vector<std::shared_ptr<Sensor>> GetSensors() const;
  void ResetSensors();
  bool HasSensors() const;
  std::vector<std::shared_ptr<Device>> GetCollectionDevices() const;
  void EnableLiveVoltages(bool on);

  // Back to time-based collection with the default parameters. The sensors stay.
  void Reset() EXCLUDES(mParamsMutex);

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

  // Writes the mode and its parameters into the document's settings, or into those of the latest
  // data set. Modes without parameters of their own have nothing to write.
  bool SaveSettings(bool forDocument) const;
  // Takes mode and parameters from the document; false when it has none.
  bool LoadSettings();
  // The sensor that starts a run; 0 when there is none.
  unsigned GetTriggerSensor() const;
  void SetTriggerSensor(unsigned sensorId) const;

 private:
  using AllParams =
      std::tuple<TimeGraphParams, EventsModeParams, DropCountingParams, PhotogateTimingParams>;

  bool DescribeSettings(_QorUdmMBLBrainInfo& settings) const;
  void TakeTimeBasedSettings(const _QorUdmMBLBrainInfo& settings);
  void TakePhotogateSettings(const _QorUdmMBLBrainInfo& settings);
  void SetConstant(const char* name, double value, unsigned dataSetId = 0) const;

  Experiment& mExperiment;
  DelegateSlot<DataCollectionDelegate> mDelegate;
  std::atomic<CollectionMode> mMode{CollectionMode::kTimeBased};

  mutable Mutex mParamsMutex;
  AllParams mParams GUARDED_BY(mParamsMutex);

  mutable Mutex mSensorsMutex;
  std::vector<std::shared_ptr<Sensor>> mSensors GUARDED_BY(mSensorsMutex);
};

}  // namespace qor
