/*
 * Leads one experiment through its life and decides when it may use the sensors and devices, which
 * it shares with other experiments through SensorWorld. Init connects it as delegate; then either
 * PrepareNewExperiment and FinishNewExperiment, or the import steps and ExperimentRestored, bring
 * the session up, and ExperimentClosing takes it down. Both ways in pass through BeginSession and
 * StartDevices and finish with EndLoading. SuspendDevices and ResumeDevices hand the devices over
 * and take them back in between. HasDevices, mInExperiment and mSensorAutoConnectDisabled together
 * decide whether a step touches the devices at all.
 */
#include "src/collection/DataCollectionController.h"

#include <stdexcept>
#include <utility>

#include "src/calc/Expression_App.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Device.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"

namespace qor {
namespace {

// Records in the document where shared data come from.
void AddDataSharingSource(unsigned documentId, const pp::VarDictionary& params) {
  // Kept in locals because `source` holds only pointers into them, which must stay valid until
  // qor_udm_source_add returns.
  const std::string name = params.Get("sourceName").AsString();
  const std::string address = params.Get("sourceURI").AsString();
  _QorUdmSourceInfo source;  // owns nothing
  source.type = kQorUdmSourceDataRelay;
  source.relay_name = name.c_str();
  source.relay_address = address.c_str();
  if (!qor_udm_source_add(documentId, &source)) Log("WARNING: failed to add DataRelay source");
}

}  // namespace

std::shared_ptr<DataCollectionController> DataCollectionController::Create(
    const pp::MessageLoop& loop, Experiment& experiment) {
  return std::make_shared<DataCollectionController>(loop, experiment);
}

DataCollectionController::DataCollectionController(const pp::MessageLoop& loop,
                                                   Experiment& experiment)
    : DeviceControl(loop, experiment) {}

DataCollectionController::~DataCollectionController() {
  Log(LogLevel::kNote, "~DataCollectionController()");
  // The row thread works on this object and must be gone before its members are. After
  // ExperimentClosing there is nothing left to join.
  StopRowThread();
}

bool DataCollectionController::Init() {
  // shared_from_this needs a shared_ptr that already owns the object, so this can't be done in the
  // constructor; Create provides that owner.
  const auto self = std::static_pointer_cast<DataCollectionController>(shared_from_this());
  SensorWorld::Instance()->SetDelegate(mExperiment.GetId(), self);
  mDataCollection.SetDelegate(self);
  // Captures the document id and not `this`, so the finder doesn't depend on the controller's
  // lifetime. Uninit can leave it in place.
  mExperiment.GetDataWorld().SetSensorFinder([document = mExperiment.GetId()](uint32_t id) {
    return SensorWorld::Instance()->GetOwner(document, id);
  });
  Observe(self);
  return true;
}

void DataCollectionController::Uninit() {
  SensorWorld::Instance()->SetDelegate(mExperiment.GetId(), nullptr);
  mDataCollection.SetDelegate({});
  EndReports();
}

// ---- the life of an experiment

bool DataCollectionController::PrepareNewExperiment(pp::VarDictionary params) {
  const std::string mode = params.Get("collectionMode").AsString();
  // Not saved yet: FinishNewExperiment writes the settings once the sensors are set up. An empty
  // string leaves the mode as it is.
  if (!mode.empty()) mDataCollection.SetMode(CollectionModeFromString(mode), false);
  if (HasDevices()) SensorWorld::Instance()->PopulateExperiment(mExperiment.GetId());
  AbandonNewExperiment();  // or it would wait for itself
  // Held across both halves of the start, until SetupSensors moves it into a local.
  mAttachmentLock = SensorWorld::Instance()->LockAttachment();
  return true;
}

bool DataCollectionController::FinishNewExperiment(unsigned documentId, QorUdmSessionType type,
                                                   pp::VarDictionary params) {
  Log(LogLevel::kNote, "%s, %d: doc %u", __func__, __LINE__, documentId);
  // Must come before BeginSession, which passes the flag on to SensorWorld.
  if (!UsesSensors()) mSensorAutoConnectDisabled = true;
  BeginSession();
  const std::string spectrumMode = params.Get("spectrumMode").AsString();
  if (!spectrumMode.empty() && HasDevices())
    SensorWorld::Instance()->SetSpectrumDataMode(SpectrumDataModeFromString(spectrumMode), true);
  SetupSensors(documentId);

  const bool isEmpty = params.Get("empty").AsBool();
  // An empty experiment gets neither a data set nor sensor columns, and its settings aren't
  // announced. Only then is a data sharing source recorded.
  if (!isEmpty) {
    const auto dataSet = PrepareStoreCollection(params.Get("datasetName").AsString());
    if (dataSet && !mSensorAutoConnectDisabled) {
      RecomputeCollectionParams(mDataCollection.GetSensors());
      AddMissingSensorColumns(*dataSet);
    }
  } else if (type == kQorUdmSessionDataSharing) {
    AddDataSharingSource(documentId, params);
  }
  // Before the client hears of the settings: some of them are read from the document.
  mDataCollection.SaveSettings(true);
  if (!isEmpty) {
    Log(LogLevel::kNote, "SettingsChange from %s, %d", __func__, __LINE__);
    SettingsChanged();
  }
  Log("DataCollectionController::ExperimentStarting: END%s", isEmpty ? " (empty)" : "");
  EndLoading();
  return true;
}

void DataCollectionController::BeginSession() {
  // Set first, since ApplySensorAutoConnect does nothing outside an experiment.
  mInExperiment = true;
  mHasCollected = false;
  ApplySensorAutoConnect();
}

// Releases the attachment lock, also when it throws.
void DataCollectionController::SetupSensors(unsigned documentId) {
  // As a local it is released on the early return below as well.
  const auto attachment = std::move(mAttachmentLock);
  // While a newer experiment has the sensors, their records must stay those of its document.
  if (!HasDevices()) return;
  Log(LogLevel::kNote, "%s, %d: autoconnect disabled %d", __func__, __LINE__,
      mSensorAutoConnectDisabled.load());
  StartDevices();
  LoadSources();
  if (!SensorWorld::Instance()->SetupDocument(documentId))
    throw std::runtime_error("Failed to setup SensorWorld");
}

bool DataCollectionController::PrepareForImportingExperiment(const pp::VarDictionary& params) {
  // Remembered beyond the import: ExperimentRestored switches automatic connection off for such a
  // document.
  mIsImportedCsv = params.Get("format").AsString() == "csv";
  BeginImport(mIsImportedCsv);
  return true;
}

bool DataCollectionController::FinishImportingExperiment() {
  EndImport();
  // Takes the mode and parameters from the imported document. One that has none leaves them as
  // they are, and the import still succeeds.
  mDataCollection.LoadSettings();
  return true;
}

void DataCollectionController::ExperimentRestored() {
  Log("DataCollectionController::ExperimentRestored");
  if (mIsImportedCsv) mSensorAutoConnectDisabled = true;
  BeginSession();
  if (HasDevices()) AnnounceNewcomers();
  StartDevices();
  const auto dataSet = GetStoreCollection();
  if (dataSet && !mSensorAutoConnectDisabled) {
    // The sensors that are there end the typing, as those do that come later.
    const bool endsTyping =
        mDataCollection.GetMode() == CollectionMode::kManual && mDataCollection.HasSensors();
    // Unlike the mode of a new experiment this is saved at once, as the document already holds the
    // manual mode.
    if (endsTyping) mDataCollection.SetMode(CollectionMode::kTimeBased, true);
    const Sensors others = AddMissingSensorColumns(*dataSet);
    // The parameters that came with the document stand unless a sensor has joined or the mode was
    // switched just now.
    if (!others.empty() || endsTyping)
      RecomputeCollectionParams(mDataCollection.GetSensors(), others);
  }
  EndLoading();
}

void DataCollectionController::ExperimentClosing() {
  BeginClosing();
  mDataCollection.StopLocalRun();
  mDataCollection.EndLoggedRun();
  // Waits for a report under way, which may be reading cells from the data world that ClearAll
  // empties below. The runs have ended before this.
  StopRowThread();
  // From here on, changing the automatic connection only sets the flag and no longer adds sensors.
  mInExperiment = false;
  const unsigned experimentId = mExperiment.GetId();
  Log("DataCollectionController::ExperimentClosing: BEGIN (experiment Id %u)", experimentId);
  AbandonNewExperiment();
  EndReplay();
  // If another experiment has the devices by now, stopping and resetting them would disturb its
  // work.
  if (HasDevices()) ReleaseDevices();
  DismissSensors();
  mRestoreSensors = {};
  mUnheardSensors = {};
  mLentSensors = {};
  ForgetDevices();
  mExperiment.GetDataWorld().ClearAll();
  ExpressionHelpers::ClearFunctionCaches(experimentId);
  Log("DataCollectionController::ExperimentClosing: END");
}

// ---- whose the devices are

bool DataCollectionController::UsesSensors() const {
  const QorUdmSessionType type = mExperiment.GetUdm().GetSessionType();
  return type != kQorUdmSessionDataSharing && type != kQorUdmSessionManualEntry;
}

// A device may still have been attaching a sensor for the experiment before.
bool DataCollectionController::TakesSensors() const {
  // A manual entry session starts with automatic connection disabled, so it takes sensors only
  // after that has been enabled again during the session.
  return UsesSensors() || (mInExperiment && !mSensorAutoConnectDisabled);
}

void DataCollectionController::SetSensorAutoConnectDisabled(bool disabled) {
  // Kept even when it can't be applied now; BeginSession and ResumeDevices apply it later.
  mSensorAutoConnectDisabled = disabled;
  ApplySensorAutoConnect();
  // What follows catches up on sensors that came while connection was disabled, which must not
  // happen in the middle of a run.
  if (disabled || !mInExperiment || !HasDevices() || mDataCollection.IsRunning()) return;
  // The list is emptied before the announcement, so none of its sensors is announced twice.
  Announce(std::exchange(mUnheardSensors, {}), false);
  // Sensors that are attached but neither announced nor enlisted so far; the check keeps out those
  // already taking part.
  for (const auto& sensor : SensorWorld::Instance()->GetSensors())
    if (!IsEnlisted(sensor)) AddSensor(sensor);
}

void DataCollectionController::ApplySensorAutoConnect() {
  // SensorWorld has one switch for all experiments, so one without the devices must leave it
  // alone.
  if (mInExperiment && HasDevices() && !mDataCollection.IsRunning())
    SensorWorld::Instance()->SetSensorAutoConnectDisabled(mSensorAutoConnectDisabled);
}

// Wakes the devices that rest, and connects those that are new.
void DataCollectionController::StartDevices() {
  if (!HasDevices()) return;
  RemoveLostDevices();
  EnlistAttachedSensors();
  for (const auto& device : GetDevices()) {
    // ReleaseDevices leaves a source id of 0 behind. In student mode such a device isn't woken
    // here.
    if (mExperiment.IsStudentMode() && device->GetSourceId() == 0) continue;
    Log(LogLevel::kNote, "%s, %d: StartQuerying for '%s', connected %d", __func__, __LINE__,
        device->GetUniqueId().c_str(), device->IsConnected());
    device->StartQuerying(true);
  }
  CanConfigure(true);
  SearchForDevices();
}

// They stay connected, and rest until the next experiment wakes them.
void DataCollectionController::ReleaseDevices() {
  // Disabled first, so that no sensor is connected while the devices are being stopped and
  // detached.
  SensorWorld::Instance()->SetSensorAutoConnectDisabled(true);
  // A copy, from which logging devices are removed. Both loops below pass them by, and they keep
  // their run, their sensors and their source id.
  auto devices = GetDevices();
  // What is being logged may be the user's only measurement.
  std::erase_if(devices, [](const auto& device) {
    return device->GetRunState() == DeviceRunState::REMOTE_MEASURING;
  });
  for (const auto& device : devices) device->StopEverything(true);
  // Comes after all devices have stopped and before any sensor is detached, because it also resets
  // the sensors and reports the calibration of those that have a channel.
  mDataCollection.Reset();
  for (const auto& device : devices) {
    device->Reset();
    device->DetachAllSensors();
    device->SetSourceId(0);
  }
}

void DataCollectionController::SuspendDevices(bool forGood) {
  // Runs end before the sensors are lent. In contrast to ReleaseDevices, the collection's mode and
  // parameters are kept for a later return.
  EndLocalRun();
  mDataCollection.EndLoggedRun();
  SensorWorld::Instance()->SetSensorAutoConnectDisabled(true);
  LendSensors();
  // When the devices are only lent for a while, the entries stay in mLentSensors and the client
  // isn't told here that the sensors are gone.
  if (!forGood) return;
  // Now, as the next experiment may announce them by the same ids.
  for (auto& [params, sensor] : std::exchange(mLentSensors, {})) {
    params.Set("haveSensors", false);
    Notify("sensor-removed", params);
  }
}

void DataCollectionController::ResumeDevices() {
  const auto present = TakeBackSensors();
  SensorWorld::Instance()->PopulateExperiment(mExperiment.GetId());
  ApplySensorAutoConnect();
  // Before the session has begun there is nobody to announce to; FinishNewExperiment or
  // ExperimentRestored then starts the devices.
  if (!mInExperiment) return;
  for (const auto& device : GetDevices())
    if (device->IsConnected()) UpdateDocumentSourceID(device);
  // The sensors that come back go first, then those that are new, and only then are the devices
  // woken.
  Announce(present, true);
  AnnounceNewcomers();
  StartDevices();
}

// The controller is not used: the client gets the timestamp alone.
void RolligCounterError(std::shared_ptr<DataCollectionController>, double timestamp) {
  pp::VarDictionary params;
  params.Set("timestamp", timestamp);
  SendNotification("rolling-counter-error", params);
}

}  // namespace qor
