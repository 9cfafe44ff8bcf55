#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm.h"
#include "src/collection/DataCollectionDelegate.h"
#include "src/collection/DeviceControl.h"
#include "src/platform/Mutex.h"

namespace qor {

class SensorStore;
class StoreCollection;
class TimeStore;
class UdmGraphInfo;

// The hub of one experiment's data: hears what sensors, devices, the collection, the data model and
// the replay do, changes the data model accordingly, and tells the client. The experiment owns it;
// everything that it observes holds it weakly.
//
// It has three storeys, and no call goes up: ClientReports tells the client of the data,
// DeviceControl looks after the devices, and this class brings sensors, columns and runs together.
// Operations run on the experiment's loop unless they say otherwise; events arrive on the thread
// where they happen. Each group of operations has a source file of its own.
class DataCollectionController final : public DeviceControl, public DataCollectionDelegate {
 public:
  // The row-report thread runs when this returns; events arrive only after Init().
  static std::shared_ptr<DataCollectionController> Create(const pp::MessageLoop& loop,
                                                          Experiment& experiment);
  DataCollectionController(const pp::MessageLoop& loop, Experiment& experiment);
  ~DataCollectionController();

  // Begins to listen to sensors, devices and the data model. The experiment calls this once, when
  // it is whole. Always true.
  bool Init();
  // Listens to nobody any more.
  void Uninit();

  // ---- the life of an experiment

  // Around the set-up of a new document. From the first on no sensor is attached until one of the
  // others. Both are always true; finishing throws std::runtime_error when it fails.
  bool PrepareNewExperiment(pp::VarDictionary params);
  bool FinishNewExperiment(unsigned documentId, QorUdmSessionType type, pp::VarDictionary params);
  void AbandonNewExperiment() { mAttachmentLock.reset(); }

  // Around the loading of a document. In between, rows are only queued. Both are always true.
  bool PrepareForImportingExperiment(const pp::VarDictionary& params);
  bool FinishImportingExperiment();

  // The client has taken over an imported experiment.
  void ExperimentRestored();

  // Ends the run and the threads, stops the devices unless another experiment has them, and empties
  // the data model. Uninit follows.
  void ExperimentClosing();
  // For the factory, which has just given the devices to another experiment, or back to this one.
  // Suspending ends the run. `forGood`: this experiment is about to close.
  void SuspendDevices(bool forGood);
  void ResumeDevices();

  // ---- events of sensors. The client hears of them at once; the data model follows on the loop.

  void OnSensorAdded(std::shared_ptr<Sensor> sensor) override;
  void OnSensorRemoved(std::shared_ptr<Sensor> sensor) override;
  void OnSensorIdChanged(std::shared_ptr<Sensor> sensor, unsigned oldId) override;
  void OnSensorOnline(std::shared_ptr<Sensor> sensor) override;
  void OnSensorOffline(std::shared_ptr<Sensor> sensor) override;
  // Of the values that come while the loop is busy, only a sensor's newest reaches its column.
  void OnSensorLiveValue(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> data) override
      EXCLUDES(mLiveValuesMutex);
  void OnSensorLiveVoltageValue(std::shared_ptr<Sensor> sensor,
                                std::shared_ptr<Data> data) override;
  void SensorLiveSpectrum(std::shared_ptr<Sensor> sensor,
                          const std::vector<std::pair<double, double>>& points);

  // ---- events of devices

  void OnLoggingEnded(Device& device) override;

  // ---- events of a run. Measurements go into the current data set while the experiment is set up.

  void OnSensorData(std::shared_ptr<Sensor> sensor, const std::shared_ptr<Data>* data,
                    int count) override;
  void OnSensorFastData(std::shared_ptr<Sensor> sensor,
                        std::vector<std::shared_ptr<Data>> data) override;
  void OnDropCountingData(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> drop,
                          const std::vector<SensorData>& others) override;
  void OnDigitalEventData(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> event,
                          const std::vector<SensorData>& others) override;
  void OnFullSpectrumData(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> spectrum) override;
  void OnKeepDataReady(const std::map<int, std::shared_ptr<Data>>& kept) override;
  void OnPrestoreReached() override;
  void OnTriggerReached() override;
  void OnCompleteCollection() override;
  // Every measured value reaches the client before the end does.
  void OnCollectionEnded() override;
  void EnableUpdateCaching() override { ClientReports::EnableUpdateCaching(); }
  void FlushUpdateCaches() override { ClientReports::FlushUpdateCaches(); }

  // ---- data sets and columns

  // The data set that collection writes into: the latest one. It may be null. Any thread.
  std::shared_ptr<StoreCollection> GetStoreCollection() const;

  // The data set to collect into, made when there is none, with the columns that it needs now.
  // Columns that hold data in any data set stay, and during a run all do.
  std::shared_ptr<StoreCollection> PrepareStoreCollection(const std::string& name);

  // These take the client's description and return the new id, 0 on failure. A column goes into the
  // data set that "dataSetId" or "foreignSetId" names, or into the current one.
  unsigned CreateNewDataSet(const pp::VarDictionary& params);
  unsigned CreateNewDataColumn(const pp::VarDictionary& params);

  // The latest data set is emptied instead; 0 means that one.
  bool RemoveOrClearDataSet(unsigned dataSetId);
  bool ForceSetLatestDataSet(unsigned dataSetId);

  // A frozen column keeps its cells through the next collection. False for an unknown column.
  bool FreezeColumn(unsigned columnId, bool freeze);

  // Makes the calculated columns that a sensor brings, as soon as all that they need is there.
  void CheckAutoCalcColumns(std::shared_ptr<SensorStore> sensorStore,
                            std::shared_ptr<DataStore> newStore);
  void CheckAutoCalcColumns(std::shared_ptr<TimeStore> timeStore);
  void RemoveDigitalEventsCalcColumns();
  // Gives the latest data set the columns of photogate timing that the settings ask for, for these
  // gates. Once gates have measured something, the columns only take the present measures.
  void RefreshDigitalEventsState(const std::vector<std::shared_ptr<SensorStore>>& gates);
  // The latest data set's first column of a sensor with this catalogue id.
  std::shared_ptr<SensorStore> FindSensorStore(const std::string& key) const;

  // Previews of columns as {"columns": [{"values", "color"}]}, the base column first. Empty when
  // there is nothing to show.
  pp::VarDictionary CalculateSparkLine(unsigned baseColumnId, unsigned traceColumnId,
                                       unsigned maxPoints) const;

  // ---- graphs and layout

  // FFTs and histograms of another graph; see UdmGraphInfo::AddAux.
  unsigned AddAuxGraph(const UdmGraphInfo& graph);
  bool UpdateAuxGraph(unsigned graphId, const pp::Var& settings);
  bool DeleteAuxGraph(unsigned graphId);

  // Which panes a document shows that says nothing about it, as the client's layout flags.
  pp::Var ComputeLegacyLayout();

  // ---- collection

  // No sensor is attached and no device connected until the run ends.
  bool StartCollection();
  // Ends the run, here or on the devices that log. One that waits for its first spectrum ends when
  // that has come.
  void StopCollection();

  // Stores the parameters of the current mode and tells the client. False for those of another
  // mode, and for photogate parameters that don't fit the data collected with others.
  template <class Params>
  bool SetParams(const Params& params);
  void SetCollectionMode(CollectionMode mode);
  // Both at once. Parameters that are refused leave the mode as it was.
  template <class Params>
  bool SetModeAndParams(CollectionMode mode, const Params& params);
  // Also for the run that is going on. Only a time-based one with an end, collected here.
  bool ExtendCollectionDuration(double factor);
  // A trigger on the sensor follows, and the client hears of its new threshold.
  void OnSensorUnitChanged(unsigned sensorId, const Conversion* from,
                           const Conversion& to) override;
  // Chooses the mode and the parameters that suit the sensors; during a run, when it has ended.
  // `changed` are those that have come or gone, if only some have: unless there is a gate among
  // them, gates go on as they are set.
  using Sensors = std::vector<std::shared_ptr<Sensor>>;
  void RecomputeCollectionParams(const Sensors& sensors,
                                 const std::optional<Sensors>& changed = std::nullopt);
  bool HasCollectedData() const;
  // Whether the run that is going on writes numbers into the column.
  bool IsFilling(uint32_t columnId) const;
  DataCollection& GetDataCollection() { return mDataCollection; }

  // Any thread.
  bool KeepValues(uint64_t timestamp, std::pair<int, bool> accumulateAndAverage) const;
  bool CancelKeep() const;

  // Tells the client the settings; they also start the experiment's own dictionary.
  void SettingsChanged();
  pp::VarDictionary GetDCParamsDict() const;

  // ---- logging on devices. An unknown device id gives false.

  // Freezes the columns of the devices that are about to log.
  void PrepareSensorColumnsForRemoteLogging();
  bool PrepareRemoteLogging(const DataCollection::TimeGraphParams& config, int deviceId);
  // Fetches a run into the current data set, or into a new one when that holds data: it is the
  // current one afterwards. The driver may call SetParams meanwhile.
  bool RetrieveRemoteData(int deviceId, int runNumber, bool deleteAfterwards);
  // Moves what was fetched from the channels into the latest data set. Always true.
  bool DistributeRemoteData();
  // See DeviceHost.
  bool TakeLoggedRun();
  bool DeleteRemoteData(int deviceId);
  // Whether a device can't take part in a run because of one that it has logged, or is to log.
  bool HasLoggedRunInTheWay() const;
  // Leaves the devices that log to themselves. Not done when there are none.
  void DetachRemoteDevices(WhenDone whenDone);

  // ---- sensors

  // True at first. A new session of typed or shared data and an imported CSV make it true once
  // more: they take no sensors unless they are asked to after their start. The sensor world hears
  // of it while the experiment is set up and no run is going on.
  void SetSensorAutoConnectDisabled(bool disabled);
  // Gives the time column the decimal places that an instrument's times need. Subtype 0 means the
  // document's own.
  void AdjustTimeColumnForInstrumentation(QorUdmSessionSubtype subtype);

  // ---- offered, but not called here

  void SetInExperiment(bool inExperiment) { mInExperiment = inExperiment; }

  // All traces of a document's first graph, with its "style".
  pp::VarDictionary GetSparkLines(unsigned documentId) const;

  void SetParams_dev(double delta, double duration, bool continuous);

  // Removes the document's records of sensors whose columns are gone.
  void PurgeOrphanedSensorRecords();

 private:
  void BeginSession();
  void SetupSensors(unsigned documentId);
  bool UsesSensors() const;
  bool TakesSensors() const;
  void ApplySensorAutoConnect();
  void StartDevices();
  void ReleaseDevices();

  void TellOfNewSensor(const Sensor& sensor);
  void TellOfReadySensor(const std::shared_ptr<Sensor>& sensor);
  void AddSensor(std::shared_ptr<Sensor> sensor);
  void RemoveSensor(std::shared_ptr<Sensor> sensor, std::shared_ptr<Device> device);
  bool IsEnlisted(const std::shared_ptr<Sensor>& sensor) const;
  void Enlist(const std::shared_ptr<Sensor>& sensor);
  void EnlistAttachedSensors();
  void DismissSensors();
  void LendSensors();
  SensorWorld::Sensors TakeBackSensors();
  void Announce(const SensorWorld::Sensors& sensors, bool areBack);
  void AnnounceNewcomers();
  void RemoveColumnsLeftEmpty();
  void RemoveOfflineSensor(std::shared_ptr<Sensor> sensor);
  void ShowLiveValue(std::shared_ptr<Sensor> sensor) EXCLUDES(mLiveValuesMutex);

  // Null when it has been removed: the rest of the run goes nowhere else. Any thread.
  std::shared_ptr<StoreCollection> GetDataSetOfRun() const;
  // Null unless measurements are wanted. Any thread.
  std::shared_ptr<StoreCollection> GetDataSetToFill();
  bool CanSpectrumStillCome() const;
  void StopIfPending();
  void EndLocalRun();
  void EndLoggedRunIfOver();
  bool ImportRemoteData();
  void AfterRun();

  void FitColumnsToMode(StoreCollection& dataSet);
  void AddBaseColumn(StoreCollection& dataSet);
  void AddMissingColumns(StoreCollection& dataSet);
  void AddColumnsOfRun(StoreCollection& dataSet);
  void MakeFilledColumnsNumeric(const StoreCollection& dataSet);
  // In the present mode and with the present sensors.
  bool IsFilledByRun(const StoreCollection& dataSet, const std::shared_ptr<DataStore>& store) const;
  bool AddSensorColumn(StoreCollection& dataSet, const std::shared_ptr<Sensor>& sensor);
  Sensors AddMissingSensorColumns(StoreCollection& dataSet);
  void ReturnToManualColumns(StoreCollection& dataSet);
  bool IsReadByUser(const std::shared_ptr<DataStore>& store) const;
  bool HasGateData() const;
  bool MustKeepPhotogateColumns() const;
  void AddAutoCalcColumns(StoreCollection& dataSet, const std::shared_ptr<SensorStore>& sensorStore,
                          const std::shared_ptr<DataStore>& newStore);
  void SetTimeUnit(StoreCollection& dataSet, QorUdmTimeUnit unit);
  void NameUnitOfTimes(QorUdmTimeUnit next);
  void FitToLoggingDevices(TimeGraphParams& params);
  void PrepareForSettings();
  template <class Params>
  bool FitsCollectedData(const Params& params) const;
  template <class Params>
  bool StoreParams(const Params& params);
  void LeaveModeWithoutItsSensor();
  bool AwaitsSensor() const;

  std::atomic<bool> mInExperiment{false};
  std::atomic<bool> mHasCollected{false};
  std::atomic<bool> mSensorAutoConnectDisabled{true};
  std::atomic<bool> mWaitingForSpectrum{false};
  // The id of the data set that a run fills, whatever becomes the latest, until all of the run is
  // there. 0 without a run, or without a data set at its start: then the latest.
  std::atomic<uint32_t> mDataSetOfRun{0};
  SensorWorld::AttachmentLock mAttachmentLock;

  // The loop's own.
  // With the names by which this experiment's client knows them.
  std::vector<std::pair<pp::VarDictionary, std::shared_ptr<Sensor>>> mLentSensors;
  std::function<void()> mRestoreSensors;  // while another experiment has them
  SensorWorld::Sensors mUnheardSensors;   // attached, but the client ignores sensors
  std::vector<std::shared_ptr<Sensor>> mSensorsThatLeft;  // whose columns are yet to be judged
  bool mIsImportedCsv = false;
  bool mStopAfterSpectrum = false;
  std::optional<Sensors> mChangedDuringRun;  // then the settings are chosen anew after it
  bool mPrepareAfterRun = false;
  std::set<uint32_t> mTimesChosenFor;  // the sensors, unless the client has set the times since

  Mutex mLiveValuesMutex;
  // The newest value of each sensor for which work waits on the loop.
  std::map<const Sensor*, std::shared_ptr<Data>> mLiveValues GUARDED_BY(mLiveValuesMutex);
};

// Tells the client that a device's packets came out of their order at that time. No driver does so.
void RolligCounterError(std::shared_ptr<DataCollectionController> controller, double timestamp);

}  // namespace qor
