#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "src/collection/DataCollectionDelegate.h"
#include "src/collection/passes/PendingKeep.h"
#include "src/devices/CollectionParams.h"
#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class Conversion;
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
  // Ends a local run. Devices that log on their own go on.
  ~DataCollection();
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

  // A record, whatever the mode. Any thread.
  template <class Params>
  Params ParamsOf() const EXCLUDES(mParamsMutex) {
    MutexLock lock(mParamsMutex);
    return std::get<Params>(mParams);
  }

  // The sensor is shown in another unit from now on: a trigger goes on at the same reading. True
  // when that has changed the parameters of the current mode.
  bool ConvertTrigger(unsigned sensorId, const Conversion* from, const Conversion& to);

  // The sensors that take part, in the order in which they came. The list may change during a run.
  // Any thread may read it.
  bool AddSensor(std::shared_ptr<Sensor> sensor) EXCLUDES(mSensorsMutex);
  bool RemoveSensor(std::shared_ptr<Sensor> sensor) EXCLUDES(mSensorsMutex);
  std::shared_ptr<Sensor> GetSensorById(unsigned id) const;
  std::vector<std::shared_ptr<Sensor>> GetSensors() const { return *Sensors(); }
  // Whether there is one that isn't on a device which has lost its connection.
  bool HasSensors() const;
  // The sensors' devices, each once.
  std::vector<std::shared_ptr<Device>> GetCollectionDevices() const;

  // Gives each sensor the calibration, unit and options of its catalogue entry back.
  void ResetSensors();
  void EnableLiveVoltages(bool on);

  // Back to time-based collection with the default parameters. The sensors stay, and are reset.
  void Reset() EXCLUDES(mParamsMutex);

  // Gets sensors and devices ready for a run in the current mode. True, and nothing happens, while
  // a run is going on.
  bool Prepare();

  // Starts what was prepared. `whenStarted` is called when the devices measure, before the delegate
  // hears anything of the run. True as well, without a call, when a run is going on already. The
  // delegate hears OnCollectionEnded even of a run whose devices didn't start. With "remoteLogging"
  // in time-based mode the devices log on their own and there is no local run.
  bool Start(const std::function<void()>& whenStarted = [] {});

  // StopLocalRun; without a local run, ends the logging of all devices. Whether there was something
  // to stop. The delegate has heard of the end of a run that was started here, unless IsEnding.
  bool Stop();

  // Ends the local run and waits for its thread. True also for a run that has ended by itself and
  // wasn't stopped yet; false when there is none. From inside a call to the delegate it doesn't
  // wait: the run ends after that pass, and is then one that has ended by itself.
  bool StopLocalRun();

  // Whether a local run is going on. Any thread.
  bool IsRunning() const { return mRunning; }
  // Whether it was stopped and goes on until a device has handed over what it has recorded.
  bool IsEnding() const { return mIsEnding; }

  // Whether devices log a run that was started here. It ends for the client when none of them logs
  // any more: it is complete or stopped, or has gone away with its device.
  bool IsLogging() const { return mLogging; }
  // Ends it without stopping the devices. The delegate hears OnCollectionEnded, unless there is
  // none.
  bool EndLoggedRun();
  bool EndLoggedRunIfOver();

  // Asks for each sensor's value at `timestamp` (milliseconds since 1970), or for the sum or the
  // average of that many seconds from then on; OnKeepDataReady brings them. Ignored while another
  // keep is pending. False when no run is going on. Any thread.
  bool KeepValues(uint64_t timestamp, std::pair<int, bool> accumulateAndAverage) const;
  // Whether a keep was pending. Any thread.
  bool CancelKeep() const;

  // Runs that a device logs on its own. False for an id that the device manager doesn't know.
  bool PrepareRemoteLogging(const TimeGraphParams& params, int deviceId);
  bool RetrieveRemoteData(int deviceId, int runNumber, bool deleteAfterwards);
  bool DeleteRemoteData(int deviceId);
  // Puts what was retrieved into the latest data set; false when no sensor had anything.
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

  using SensorList = std::vector<std::shared_ptr<Sensor>>;
  struct Run;

  std::shared_ptr<const SensorList> Sensors() const EXCLUDES(mSensorsMutex);

  void CollectionThreadFunc() EXCLUDES(mWakeMutex);
  void RunPass(Run& run);
  void FinishRows(Run& run);
  void EndRun(Run& run);
  void AskRunToEnd() EXCLUDES(mWakeMutex);
  void Pause(double seconds) EXCLUDES(mWakeMutex);

  // Sets a record, whatever the mode.
  template <class Params>
  void KeepParams(const Params& params) EXCLUDES(mParamsMutex);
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
  std::shared_ptr<const SensorList> mSensors GUARDED_BY(mSensorsMutex);

  mutable PendingKeep mKeep;

  std::thread mThread;  // joinable from a start until the run was stopped on the loop
  std::atomic<bool> mRunning{false};
  std::atomic<bool> mIsEnding{false};
  bool mLogging = false;

  // Start waits here for the thread's word, the thread until Start has taken it, and the thread
  // between two passes.
  Mutex mWakeMutex;
  Condition mWake;
  std::optional<bool> mThreadStartOk GUARDED_BY(mWakeMutex);
};

}  // namespace qor
