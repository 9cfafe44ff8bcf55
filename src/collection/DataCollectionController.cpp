#include "src/collection/DataCollectionController.h"

#include <exception>
#include <stdexcept>
#include <utility>

#include "src/calc/Expression_App.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// Records in the document where shared data come from.
void AddDataSharingSource(unsigned documentId, const pp::VarDictionary& params) {
  const std::string name = params.Get("sourceName").AsString();
  const std::string address = params.Get("sourceURI").AsString();
  _QorUdmSourceInfo source;  // owns nothing
  source.type = kQorUdmSourceDataRelay;
  source.relay_name = name.c_str();
  source.relay_address = address.c_str();
  if (!qor_udm_source_add(documentId, &source)) Log("WARNING: failed to add DataRelay source");
}

}  // namespace

void PostWork(const pp::MessageLoop& loop, std::function<void()> work) {
  if (pp::MessageLoop::GetCurrent() == loop) {
    work();
    return;
  }
  loop.PostWork([work = std::move(work)] {
    try {
      work();
    } catch (const std::exception& error) {
      Log(LogLevel::kError, "PostWork task threw an exception: %s", error.what());
    }
  });
}

std::shared_ptr<DataCollectionController> DataCollectionController::Create(
    const pp::MessageLoop& loop, Experiment& experiment) {
  return std::make_shared<DataCollectionController>(loop, experiment);
}

DataCollectionController::DataCollectionController(const pp::MessageLoop& loop,
                                                   Experiment& experiment)
    : mExperiment(experiment),
      mMessageLoop(loop),
      mDataCollection(experiment),
      mReplayEngine(experiment) {
  mRowThread = std::thread(&DataCollectionController::UpdatedRowsThreadFunc, this);
}

DataCollectionController::~DataCollectionController() {
  Log(LogLevel::kNote, "~DataCollectionController()");
  StopRowThread();
}

std::shared_ptr<DataCollectionController> DataCollectionController::shared_from_this() {
  auto owner = mExperiment.weak_from_this().lock();
  return owner ? std::shared_ptr<DataCollectionController>(std::move(owner), this) : nullptr;
}

bool DataCollectionController::Init() {
  const auto self = shared_from_this();
  SensorWorld::Instance()->SetDelegate(mExperiment.GetId(), self);
  mDataCollection.SetDelegate(self);
  DataWorld& world = mExperiment.GetDataWorld();
  world.SetDelegate(self);
  world.SetRowReporter(self);
  world.SetSensorFinder([](uint32_t id) { return SensorWorld::Instance()->GetSensorById(id); });
  DeviceManager::Instance()->AddDelegate(self);
  mReplayEngine.SetDelegate(self);
  return true;
}

void DataCollectionController::Uninit() {
  SensorWorld::Instance()->SetDelegate(mExperiment.GetId(), nullptr);
  mDataCollection.SetDelegate({});
  mExperiment.GetDataWorld().SetDelegate({});
  mExperiment.GetDataWorld().SetRowReporter({});
  DeviceManager::Instance()->RemoveDelegate(*this);
  mReplayEngine.SetDelegate({});
}

// ---- the life of an experiment

bool DataCollectionController::PrepareNewExperiment(pp::VarDictionary params) {
  const std::string mode = params.Get("collectionMode").AsString();
  if (!mode.empty()) mDataCollection.SetMode(CollectionModeFromString(mode), false);
  SensorWorld::Instance()->PopulateExperiment(mExperiment.GetId());
  AbandonNewExperiment();  // or it would wait for itself
  mAttachmentLock = SensorWorld::Instance()->LockAttachment();
  return true;
}

bool DataCollectionController::FinishNewExperiment(unsigned documentId, QorUdmSessionType type,
                                                   pp::VarDictionary params) {
  Log(LogLevel::kNote, "%s, %d: doc %u", __func__, __LINE__, documentId);
  mInExperiment = true;
  mHasCollected = false;
  const std::string spectrumMode = params.Get("spectrumMode").AsString();
  if (!spectrumMode.empty())
    SensorWorld::Instance()->SetSpectrumDataMode(SpectrumDataModeFromString(spectrumMode), true);
  SetupSensors(documentId, type);

  const bool isEmpty = params.Get("empty").AsBool();
  if (!isEmpty) {
    PrepareStoreCollection(params.Get("datasetName").AsString());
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
  mLoadingExperiment = false;
  return true;
}

// Releases the attachment lock, also when it throws.
void DataCollectionController::SetupSensors(unsigned documentId, QorUdmSessionType type) {
  const auto attachment = std::move(mAttachmentLock);
  SensorWorld& sensorWorld = *SensorWorld::Instance();
  const bool hasSensors = type != kQorUdmSessionDataSharing && type != kQorUdmSessionManualEntry;
  if (!hasSensors) mSensorAutoConnectDisabled = true;
  sensorWorld.SetSensorAutoConnectDisabled(mSensorAutoConnectDisabled);
  if (!hasSensors) return;
  mDeviceAutoConnect = true;
  sensorWorld.SearchForDevices();
  if (!sensorWorld.SetupDocument(documentId))
    throw std::runtime_error("Failed to setup SensorWorld");
}

bool DataCollectionController::PrepareForImportingExperiment(const pp::VarDictionary& params) {
  mImportingCsv = params.Get("format").AsString() == "csv";
  mLoadingExperiment = true;
  mImportPause.emplace(*this);
  return true;
}

bool DataCollectionController::FinishImportingExperiment() {
  mImportPause.reset();
  mDataCollection.LoadSettings();
  mImportingCsv = false;
  return true;
}

void DataCollectionController::ExperimentRestored() {
  Log("DataCollectionController::ExperimentRestored");
  mInExperiment = true;
  mHasCollected = false;
  SensorWorld::Instance()->SetSensorAutoConnectDisabled(mSensorAutoConnectDisabled ||
                                                        mImportingCsv);
  mDeviceAutoConnect = true;
  SensorWorld::Instance()->SearchForDevices();
  mLoadingExperiment = false;
}

void DataCollectionController::ExperimentClosing() {
  StopRowThread();
  mInExperiment = false;
  const unsigned experimentId = mExperiment.GetId();
  Log("DataCollectionController::ExperimentClosing: BEGIN (experiment Id %u)", experimentId);
  AbandonNewExperiment();
  SensorWorld::Instance()->SetSensorAutoConnectDisabled(true);
  mReplayEngine.Disable(false);
  mDeviceAutoConnect = false;
  mDataCollection.Reset();
  SetStoreCollection(nullptr);
  mExperiment.GetDataWorld().ClearAll();
  ExpressionHelpers::ClearFunctionCaches(experimentId);
  Log("DataCollectionController::ExperimentClosing: END");
}

void DataCollectionController::SearchForDevices() {
  SensorWorld::Instance()->SearchForDevices();
}

// The driver of simulated devices will answer the search, once there is one.
void DataCollectionController::EnableSoftDevice() {
  SearchForDevices();
}

void DataCollectionController::SetSensorAutoConnectDisabled(bool disabled) {
  mSensorAutoConnectDisabled = disabled;
  if (mInExperiment) SensorWorld::Instance()->SetSensorAutoConnectDisabled(disabled);
}

}  // namespace qor
