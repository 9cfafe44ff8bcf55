#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "document/qor_udm.h"
#include "src/collection/DataCollection.h"
#include "src/collection/DataCollectionDelegate.h"
#include "src/collection/DeviceManagerDelegate.h"
#include "src/collection/ReplayEngine.h"
#include "src/collection/RowRanges.h"
#include "src/dataworld/DataWorldDelegate.h"
#include "src/dataworld/RowReporter.h"
#include "src/devices/DeviceDelegate.h"
#include "src/host/MessageLoop.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"
#include "src/sensors/SensorDelegate.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"

namespace qor {

class CVSProfile;
class DataStore;
class Experiment;
class SensorStore;
class StoreCollection;
class TimeStore;
class UdmGraphInfo;
struct GCHeatProfile;
struct SpecSettings;

// Runs the work on the loop: at once when the caller is on it, posted otherwise. Posted work must
// own what it uses; an exception that leaves it is logged.
void PostWork(const pp::MessageLoop& loop, std::function<void()> work);

// The hub of one experiment's data: hears what sensors, devices, the collection, the data model and
// the replay do, changes the data model accordingly, and tells the client. The experiment owns it;
// everything that it observes holds it weakly.
//
// Operations run on the experiment's loop unless they say otherwise; events arrive on the thread
// where they happen. Each group of operations has a source file of its own.
class DataCollectionController final : public SensorWorldDelegate,
                                       public DataCollectionDelegate,
                                       public DataWorldDelegate,
                                       public RowReporter,
                                       public DeviceManagerDelegate,
                                       public DeviceDelegate,
                                       public SensorDelegate,
                                       public ReplayEngineDelegate {
 public:
  // A run of rows that were added to a data set.
  struct AddedRow {
    unsigned dataSetId;
    int rowIndex;
    int count;
  };

  // The row-report thread runs when this returns; events arrive only after Init().
  static std::shared_ptr<DataCollectionController> Create(const pp::MessageLoop& loop,
                                                          Experiment& experiment);
  DataCollectionController(const pp::MessageLoop& loop, Experiment& experiment);
  ~DataCollectionController();

  // A reference to this controller that keeps its experiment alive, and with it everything that an
  // event may touch. Hand these to observed objects and to work on the loop, never the pointer that
  // Create returns: that one is the experiment's own. Only from Init() on; null once the last user
  // has let go of the experiment.
  std::shared_ptr<DataCollectionController> shared_from_this();
  std::weak_ptr<DataCollectionController> weak_from_this() { return shared_from_this(); }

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
  // Devices and sensors serve the newest experiment. The one before ends its run and does without
  // them until it is the newest again.
  void SuspendDevices();
  void ResumeDevices();
  void SetInExperiment(bool inExperiment) { mInExperiment = inExperiment; }

  // ---- what changed in the data, for the client. Any thread.

  // Rows are queued and sent together, about ten times a second.
  void UpdateDataSetRowAdded(unsigned dataSetId, int row, int count) override {
    QueueRowAdded(dataSetId, row, count);
  }
  void QueueRowAdded(unsigned dataSetId, int row, int count = 1) EXCLUDES(mRowQueueMutex);

  // Row -1 with count 0 asks for the whole column.
  void UpdateDataForColumn(std::shared_ptr<DataStore> store, int row, unsigned count) override
      EXCLUDES(mRowQueueMutex);

  // Sends what is queued now, on the calling thread.
  void FlushRows() EXCLUDES(mFlushMutex, mRowQueueMutex);

  // Rows follow by themselves; only until an import has been taken over they are sent at once.
  // Update caching goes on, or a recalculation would make each sample of a pass a notification.
  void FlushDirtyRows() override;
  void UnitChangedFinishedForColumn(int columnId) override;

  // In between, OnColumnUpdated only notes the column; it is reported once, at the end.
  void EnableUpdateCaching() override EXCLUDES(mCacheMutex);
  void FlushUpdateCaches() override EXCLUDES(mCacheMutex);

  // ---- events of the data world

  void OnDataSetAdded(unsigned dataSetId) override;
  void OnDataSetReady(unsigned dataSetId) override;
  void OnDataSetRemoved(unsigned dataSetId) override;
  void OnDataSetUpdated(unsigned dataSetId) override;
  void OnColumnAdded(unsigned columnId, unsigned siblingId, bool beforeSibling) override;
  void OnColumnRemoved(unsigned columnId) override;
  void OnColumnUpdated(unsigned columnId) override;
  void OnLiveReadoutChanged(std::shared_ptr<DataStore> store) override;
  void OnStrikethroughChanged(unsigned dataSetId, unsigned columnId,
                              pp::VarArray struckRows) override;
  void OnGraphUpdated(unsigned graphId, unsigned index) override;
  void OnVideoUpdated(unsigned videoId, unsigned index) override;
  void OnGroupAdded(std::shared_ptr<DataGroup> group, std::shared_ptr<DataGroup> sibling,
                    bool beforeSibling) override;
  void OnGroupRemoved(std::shared_ptr<DataGroup> group) override;
  void OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) override;
  void OnReplayEnabled(bool enabled, unsigned dataSetId, unsigned videoId,
                       double timestamp) override;
  void OnEnabledChange(ReplayEngine& engine, bool enabled) override;

  // ---- events of sensors. The client hears of them at once; the data model follows on the loop.

  void OnSensorAdded(std::shared_ptr<Sensor> sensor) override;
  void OnSensorRemoved(std::shared_ptr<Sensor> sensor) override;
  void OnSensorIdChanged(std::shared_ptr<Sensor> sensor, unsigned oldId) override;
  void OnSensorOnline(std::shared_ptr<Sensor> sensor) override;
  void OnSensorOffline(std::shared_ptr<Sensor> sensor) override;
  void OnSensorCalibrationChanged(std::shared_ptr<Sensor> sensor) override;
  void OnPropertiesChanged(Sensor& sensor) override;
  void SensorPropertiesChanged(std::shared_ptr<Sensor> sensor) { OnPropertiesChanged(*sensor); }

  // Of the values that come while the loop is busy, only a sensor's newest reaches its column.
  void OnSensorLiveValue(std::shared_ptr<Sensor> sensor, std::shared_ptr<Data> data) override
      EXCLUDES(mLiveValuesMutex);
  void OnSensorLiveVoltageValue(std::shared_ptr<Sensor> sensor,
                                std::shared_ptr<Data> data) override;
  void SensorLiveSpectrum(std::shared_ptr<Sensor> sensor,
                          const std::vector<std::pair<double, double>>& points);

  // ---- events of devices

  // These two do their work on the loop.
  void OnDeviceAdded(std::shared_ptr<Device> device) override;
  void OnDeviceRemoved(std::shared_ptr<Device> device) override;

  void OnDeviceInfoChanged(std::shared_ptr<Device> device) override;
  void OnChildEnumerationComplete(std::shared_ptr<Device> device) override;
  void OnCalibrationStepResult(std::shared_ptr<Device> device,
                               std::shared_ptr<CalibrationStep> step) override;
  void OnSpecSettingsUpdated(std::shared_ptr<Device> device) override;
  // A wireless device is disconnected, unless the error has only cost measurements.
  void OnDeviceError(Device& device, DeviceError error) override;

  void OnBluetoothAvailable(bool available) override;
  void OnBluetoothDeviceAdded(const BluetoothDeviceDesc& record) override;
  void OnBluetoothDeviceRemoved(const BluetoothDeviceDesc& record) override;
  void OnBluetoothDeviceUpdated(const BluetoothDeviceDesc& record) override;
  void OnUsbDeviceAdded(const UsbDeviceDesc& record) override;
  void OnUsbDeviceRemoved(const UsbDeviceDesc& record) override;
  void OnUsbDeviceUpdated(const UsbDeviceDesc& record) override;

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

  // ---- data sets and columns

  // The data set that collection writes into; it may be null. Any thread.
  std::shared_ptr<StoreCollection> GetStoreCollection() const EXCLUDES(mStoreCollectionMutex);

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
  // Builds the columns of photogate timing anew for these gates. Once there are data the columns
  // stay and only take the present measures.
  void RefreshDigitalEventsState(const std::vector<std::shared_ptr<SensorStore>>& gates);
  // The latest data set's first column of a sensor with this catalogue id.
  std::shared_ptr<SensorStore> FindSensorStore(const std::string& key) const;

  // Previews of columns as {"columns": [{"values", "color"}]}, the base column first. Empty when
  // there is nothing to show.
  pp::VarDictionary CalculateSparkLine(unsigned baseColumnId, unsigned traceColumnId,
                                       unsigned maxPoints) const;
  // All traces of a document's first graph, with its "style".
  pp::VarDictionary GetSparkLines(unsigned documentId) const;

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
  void SetParams_dev(double delta, double duration, bool continuous);
  void SetCollectionMode(CollectionMode mode);
  // Also for the run that is going on. Only a time-based one with an end, collected here.
  bool ExtendCollectionDuration(double factor);
  // Chooses the mode and the parameters that suit the sensors; during a run, when it has ended.
  void RecomputeCollectionParams(const std::vector<std::shared_ptr<Sensor>>& sensors);
  bool HasCollectedData() const;
  DataCollection& GetDataCollection() { return mDataCollection; }

  // Any thread.
  bool KeepValues(uint64_t timestamp, std::pair<int, bool> accumulateAndAverage) const;
  bool CancelKeep() const;

  // Tells the client the settings; they also start the experiment's own dictionary.
  void SettingsChanged();
  pp::VarDictionary GetDCParamsDict() const;

  // ---- logging on devices. A device id is that of the device manager, here and below; an unknown
  // one gives false.

  // Freezes the columns of the devices that are about to log.
  void PrepareSensorColumnsForRemoteLogging();
  bool PrepareRemoteLogging(const DataCollection::TimeGraphParams& config, int deviceId);
  // Fetches a run into the current data set, or into a new one when that holds data: it is the
  // current one afterwards. The driver may call SetParams meanwhile.
  bool RetrieveRemoteData(int deviceId, int runNumber, bool deleteAfterwards);
  // Moves what was fetched from the channels into the latest data set. Always true.
  bool DistributeRemoteData();
  bool DeleteRemoteData(int deviceId);
  // Leaves the devices that log to themselves. False when there are none.
  bool DetachRemoteDevices();

  // ---- devices

  void SearchForDevices();
  // The sensor world hears of it while the experiment is set up and no run is going on.
  void SetSensorAutoConnectDisabled(bool disabled);

  // Connects the known devices that the application takes without being asked. Unless forced, only
  // while that is allowed; in Ramsett it always is.
  void ReconfigDeviceAutoConnect(bool force);
  void QueueReconfigureDevices();
  void CanConfigure(bool allowed);
  void DisableDeviceAutoConnect() { CanConfigure(false); }

  // Give connected devices their sources in the document, and switch their channels to match it.
  void LoadSources();
  void UpdateDocumentSourceID(std::shared_ptr<Device> device);

  // An active device was connected for this experiment; it isn't connected automatically again.
  // All of these wait until the device has answered.
  bool IsActive(std::shared_ptr<Device> device) const;
  bool ConnectDevice(std::shared_ptr<Device> device);
  bool DisconnectDevice(std::shared_ptr<Device> device);
  // Wireless devices, at the user's wish.
  bool ConnectBluetoothDevice(int deviceId);
  bool ConnectBluetoothDevice(const std::string& address);
  bool DisconnectDevice(int deviceId);
  bool DisconnectDevice(const std::string& address);

  // Tell the client.
  void DeviceAttributesChanged(std::shared_ptr<Device> device);
  void DeviceConnectionChanged(std::shared_ptr<Device> device);

  // The text of the device's map; empty without one.
  std::string GetHXLMap(int deviceId);

  // ---- the simple simulated device

  void EnableSoftDevice();
  void DisableSoftDevice();
  // Put the sensor with this auto id on the first free channel of each such device, or take it off.
  void EnableSoftSineWaveSensor(int sensorTypeId);
  void DisableSoftSineWaveSensor(int sensorTypeId);
  // The same from "sensorTypeId", "frequency", "amplitude" and "offset"; false without the first.
  bool EnableAndConfigureSoftSineWaveSensor(const pp::VarDictionary& params);
  // The chromatograph's sensor, in Lowdry.
  void EnableSoftSensor();

  // ---- instruments

  // A profile goes into the document whatever the device says; when that takes it, a time-based run
  // lasts as long as the profile.
  bool SetGCHeatProfile(int deviceId, const GCHeatProfile& profile);
  bool SetCVSProfile(int deviceId, const CVSProfile& profile);
  bool ClearGCHeatProfile(int deviceId);
  bool IsGCReadyToCollect(int deviceId, bool& ready, double& temperature, double& pressure);
  // "internal" or "external". True without an instrument.
  bool SetCVSElectrodeType(int deviceId, const std::string& type);
  // Sets "ranges", "defaults" and "persisted". Always true.
  bool GetInstrumentProfiles(int deviceId, pp::VarDictionary& profiles);
  // Gives the time column the decimal places that an instrument's times need. Subtype 0 means the
  // document's own.
  void AdjustTimeColumnForInstrumentation(QorUdmSessionSubtype subtype);

  // A spectrometer is named by one of its sensors.
  void SpecTakeDarkReference2(int sensorId);
  // The driver's result; 2 when it couldn't be asked.
  int SpecCalibrate(int sensorId, int& out);
  bool SpecSetSettings(int sensorId, const SpecSettings& settings);
  bool SetSensorSelectedWavelength(int sensorId, double wavelength);
  void SetSpectrumDataMode(SpectrumDataMode mode);

  // ---- sensors and their calibration

  bool StartCalibrationProcess(int deviceId, int processId);
  bool StopCalibrationProcess(int deviceId, int processId, bool keep);
  bool ResetFactoryCalibration(int deviceId);
  bool UsingFactoryCalibration(int deviceId);
  bool StartCalibrationStep(int deviceId, int processId, int stepId, double inputValue);
  bool UpdateCalibrationStep(int deviceId, int processId, int stepId, double inputValue);
  bool StopCalibrationStep(int deviceId, int processId, int stepId, bool keep);
  bool WriteDeviceAttributeValues(int deviceId, const std::vector<std::pair<int, double>>& values);
  bool CalculateCoeffsFromPoints(int sensorId, const std::vector<double>& voltages,
                                 const std::vector<double>& references,
                                 std::vector<double>& coefficients);
  bool SetSensorCalibration(int sensorId, const std::vector<double>& coefficients);
  bool SaveSensorCalibrationToDDS(int sensorId, const std::string& units, int page,
                                  bool makeDefault);
  pp::VarDictionary GetSensorCalibrationSaveParams(int sensorId);
  bool SetSensorZero(int sensorId, double value);
  bool SetSensorReverse(int sensorId);
  bool SetSensorModeX4(int sensorId, bool on);
  bool SetSensorZeroOnCollect(int sensorId, bool on);
  // Removes the document's records of sensors whose columns are gone.
  void PurgeOrphanedSensorRecords();

 private:
  // Holds the reports of the row thread back while it exists.
  class RowReportPause {
   public:
    explicit RowReportPause(DataCollectionController& controller);
    ~RowReportPause();
    RowReportPause(const RowReportPause&) = delete;
    RowReportPause& operator=(const RowReportPause&) = delete;

   private:
    DataCollectionController& mController;
  };

  struct ColumnChange {
    std::shared_ptr<DataStore> store;
    RowRanges rows;
  };

  struct KnownDevice {
    std::shared_ptr<Device> device;
    bool isActive = false;
    uint32_t sourceId = 0;  // in this document; the device itself knows only the newest one's
  };

  // Work for the loop that calls an operation with copies of the arguments, unless the experiment
  // has begun to close by then.
  template <class Operation, class... Arguments>
  std::function<void()> Task(Operation operation, Arguments... arguments) {
    return [controller = weak_from_this(), operation, arguments...] {
      if (const auto self = controller.lock(); self && !self->mClosing)
        (*self.*operation)(arguments...);
    };
  }
  // At once when the caller is on the loop.
  template <class Operation, class... Arguments>
  void RunOnLoop(Operation operation, Arguments... arguments) {
    PostWork(mMessageLoop, Task(operation, std::move(arguments)...));
  }
  // Adds "experimentId" and sends, unless the experiment has closed. Any thread.
  void Notify(const char* method, pp::VarDictionary params = {}) const;

  void SetupSensors(unsigned documentId, QorUdmSessionType type);
  bool UsesSensors() const;
  void ApplySensorAutoConnect();
  void StartDevices();
  void ReleaseDevices();

  void AddDevice(std::shared_ptr<Device> device);
  void RemoveDevice(std::shared_ptr<Device> device);
  void RemoveLostDevices();
  void DisconnectAfterError(std::shared_ptr<Device> device);
  void ReportEnumeration(std::shared_ptr<Device> device);
  KnownDevice& Know(const std::shared_ptr<Device>& device);
  std::vector<std::shared_ptr<Device>> GetDevices() const;
  std::vector<std::shared_ptr<Device>> GetActiveDevices() const;
  bool ConnectWireless(const std::shared_ptr<Device>& device);
  uint32_t ClaimSource(const std::string& name) const;
  uint32_t ClaimSource(const Device& device) const;
  void SetSourceId(const std::shared_ptr<Device>& device, uint32_t sourceId);
  void BindToSource(const std::shared_ptr<Device>& device, uint32_t sourceId);

  void AddSensor(std::shared_ptr<Sensor> sensor);
  void RemoveSensor(std::shared_ptr<Sensor> sensor, std::shared_ptr<Device> device);
  void Enlist(const std::shared_ptr<Sensor>& sensor);
  void EnlistAttachedSensors();
  void DismissSensors();
  void RemoveOfflineSensor(std::shared_ptr<Sensor> sensor);
  void ShowLiveValue(std::shared_ptr<Sensor> sensor) EXCLUDES(mLiveValuesMutex);

  // Null unless measurements are wanted. Any thread.
  std::shared_ptr<StoreCollection> GetDataSetToFill();
  bool CanSpectrumStillCome() const;
  void StopIfPending();
  void EndLocalRun();
  void AfterRun();

  void FitColumnsToMode(StoreCollection& dataSet);
  void AddBaseColumn(StoreCollection& dataSet);
  bool AddMissingSensorColumns(StoreCollection& dataSet);
  void ReturnToManualColumns(StoreCollection& dataSet);
  bool MustKeepPhotogateColumns() const;
  void AddAutoCalcColumns(StoreCollection& dataSet, const std::shared_ptr<SensorStore>& sensorStore,
                          const std::shared_ptr<DataStore>& newStore);
  void SetTimeUnit(StoreCollection& dataSet, QorUdmTimeUnit unit);
  void FitToLoggingDevices(TimeGraphParams& params);
  void SetStoreCollection(std::shared_ptr<StoreCollection> dataSet) EXCLUDES(mStoreCollectionMutex);
  // The same as GetStoreCollection, which becomes the latest data set when there is none. Any
  // thread.
  std::shared_ptr<StoreCollection> GetCurrentDataSet() EXCLUDES(mStoreCollectionMutex);
  void PrepareForSettings();
  bool FitsCollectedData(const PhotogateTimingParams& params) const;

  // The thread that tells the client about rows. It must never hold the experiment: its end waits
  // for the thread.
  void UpdatedRowsThreadFunc() EXCLUDES(mRowQueueMutex);
  void StopRowThread() EXCLUDES(mRowQueueMutex);
  bool HasQueuedRows() const REQUIRES(mRowQueueMutex);
  bool AreRowReportsPaused() const EXCLUDES(mRowQueueMutex);
  void SendAddedRows() EXCLUDES(mRowQueueMutex);
  void SendChangedCells() EXCLUDES(mRowQueueMutex);

  void SendDataSet(const char* method, unsigned dataSetId) const;

  Experiment& mExperiment;
  const pp::MessageLoop mMessageLoop;
  DataCollection mDataCollection;
  ReplayEngine mReplayEngine;

  std::atomic<bool> mInExperiment{false};
  std::atomic<bool> mHasCollected{false};
  std::atomic<bool> mDeviceAutoConnect{true};
  std::atomic<bool> mSensorAutoConnectDisabled{true};
  std::atomic<bool> mImportingCsv{false};
  std::atomic<bool> mLoadingExperiment{false};  // until the client has taken an import over
  std::atomic<bool> mClosing{false};
  std::atomic<bool> mClosed{false};
  mutable std::atomic<int> mSenders{0};  // threads inside Notify
  SensorWorld::AttachmentLock mAttachmentLock;

  // The loop's own.
  std::vector<KnownDevice> mDevices;  // in the order in which they were found
  bool mSuspended = false;
  bool mStopAfterSpectrum = false;
  bool mRecomputeAfterRun = false;
  bool mPrepareAfterRun = false;

  std::atomic<bool> mWaitingForSpectrum{false};

  Mutex mLiveValuesMutex;
  // The newest value of each sensor for which work waits on the loop.
  std::map<const Sensor*, std::shared_ptr<Data>> mLiveValues GUARDED_BY(mLiveValuesMutex);

  mutable Mutex mStoreCollectionMutex;
  std::shared_ptr<StoreCollection> mStoreCollection GUARDED_BY(mStoreCollectionMutex);

  mutable Mutex mRowQueueMutex;
  Condition mRowQueueCondition;
  bool mStopRowThread GUARDED_BY(mRowQueueMutex) = false;
  int mRowReportPauses GUARDED_BY(mRowQueueMutex) = 0;
  std::vector<AddedRow> mAddedRows GUARDED_BY(mRowQueueMutex);
  std::map<unsigned, ColumnChange> mUpdatedColumns GUARDED_BY(mRowQueueMutex);  // by column id
  Mutex mFlushMutex;  // one flush at a time, so that the newest values arrive last
  std::thread mRowThread;
  std::optional<RowReportPause> mImportPause;  // after what it uses when it ends

  Mutex mCacheMutex;
  // Columns whose report waits; none while caching is off.
  std::optional<std::set<unsigned>> mCachedColumnIds GUARDED_BY(mCacheMutex);
};

// Tells the client that a device's packets came out of their order at that time. No driver does so.
void RolligCounterError(std::shared_ptr<DataCollectionController> controller, double timestamp);

}  // namespace qor
