// Runs that devices log on their own.

#include <algorithm>
#include <ctime>
#include <exception>
#include <map>
#include <string>

#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/RemoteLog.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/host/UdmRecord.h"
#include "src/platform/TimeZone.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

// Names a logged run by its device and its start, in milliseconds since 1970, unless that is 0.
std::string RunLabel(const std::string& deviceName, const std::string& deviceId, int64_t start) {
  if (start == 0) return deviceName + " " + deviceId;
  // ToZonedTime gets whole seconds here, so a start of 1700000000123 is passed as 1700000000.
  const auto local = ToZonedTime(start / 1000);
  char stamp[100];
  // Without a local time, or with a text that doesn't fit the buffer, the length is 0, so the
  // string below is empty and nothing is read from the unset buffer.
  const size_t length = local ? std::strftime(stamp, sizeof stamp, "%x %X", &local->fields) : 0;
  return deviceName + " " + deviceId + ", " + std::string(stamp, length);
}

// Adds to the data set's name where it was logged, if all of it was logged by one device.
void LabelWithOrigin(DataWorld& world, const StoreCollection& dataSet) {
  constexpr char kOperation[] = "RetrieveRemoteData";
  const uint32_t document = dataSet.GetDocumentId();
  std::map<std::string, std::string> labels;  // by the device's id
  for (const auto& store : dataSet.GetDataStores<SensorStore>()) {
    UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
    if (!qor_udm_datacolumn_get_info(document, store->GetColumnId(), column.Clear())) {
      Log(LogLevel::kWarning, "%s, %d: failed to get info for colId %d", kOperation, __LINE__,
          static_cast<int>(store->GetColumnId()));
    } else if (column->origin_timestamp != 0) {
      const std::string id = UdmText(column->origin_id);
      // The first label of an id stays, so several columns from one device count as one origin,
      // with the time of the first of them.
      labels.emplace(id, RunLabel(UdmText(column->origin_name), id,
                                  static_cast<int64_t>(column->origin_timestamp)));
    }
  }
  if (labels.size() > 1)
    Log("%s, %d: dataset contains data from multiple remote sesssion", kOperation, __LINE__);
  // No label means that no column has an origin time; two or more leave no single origin to name.
  if (labels.size() != 1) return;

  UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy> info;
  qor_udm_dataset_get_info(document, dataSet.GetId(), info.Clear());
  const std::string name = UdmText(info->name);
  const std::string& label = labels.begin()->second;
  const std::string suffix = "[" + label + "]";
  if (name.ends_with(suffix)) return;  // it was made for this run
  // With the label "A 7", a data set called "Run 1" becomes "Run 1 [A 7]", and one without a name
  // becomes "A 7", without brackets.
  if (!world.ChangeDataSetName(dataSet.GetId(), name.empty() ? label : name + " " + suffix))
    Log(LogLevel::kWarning, "%s, %d: failed to update dataset name in UDM", kOperation, __LINE__);
}

// Passes the device's progress on to the client while it exists.
class ProgressReports {
 public:
  explicit ProgressReports(Device& device) : mDevice(device) {
    mDevice.SetRetrievalProgressCallback(
        [](int progress) { SendNotification("devmgr:retrieval-progress", progress); });
  }
  // Clearing the callback here ends the reports on each way out of the scope, an exception
  // included.
  ~ProgressReports() { mDevice.SetRetrievalProgressCallback({}); }
  // A copy would clear the callback at its own end, while the original still needs it.
  ProgressReports(const ProgressReports&) = delete;
  ProgressReports& operator=(const ProgressReports&) = delete;

 private:
  Device& mDevice;
};

}  // namespace

// StartCollection calls this before a logged run starts and once more as it is announced.
// RemoveColumnsLeftEmpty passes over frozen stores, so a column that waits for its logged values
// isn't removed for being empty.
void DataCollectionController::PrepareSensorColumnsForRemoteLogging() {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return;
  for (const auto& sensor : mDataCollection.GetSensors()) {
    const auto device = sensor->GetDevice();
    const auto store = dataSet->GetSensorStore(*sensor);
    if (!store || !IsActive(device)) continue;
    const OfflineLoggingStatus status = device->GetOfflineLoggingStatus();
    if (status == OfflineLoggingStatus::READY || status == OfflineLoggingStatus::WAITING)
      FreezeColumn(store->GetColumnId(), true);
  }
}

bool DataCollectionController::HasLoggedRunInTheWay() const {
  TimeGraphParams params;
  // The settings count only if GetModeParams returns true, so it has to be asked before
  // remoteLogging is read.
  const bool isLogged = mDataCollection.GetModeParams(params) && params.remoteLogging;
  const auto hasOneInTheWay = [&](const auto& device) {
    // A reserved device is in the way in any mode, an offline run only if the current settings ask
    // for remote logging.
    return device->IsReservedForLoggedRun() || (isLogged && device->IsOfflineRunInTheWay());
  };
  return std::ranges::any_of(mDataCollection.GetCollectionDevices(), hasOneInTheWay);
}

bool DataCollectionController::PrepareRemoteLogging(const TimeGraphParams& config, int deviceId) {
  return HasDevices() && mDataCollection.PrepareRemoteLogging(config, deviceId);
}

bool DataCollectionController::DeleteRemoteData(int deviceId) {
  return HasDevices() && mDataCollection.DeleteRemoteData(deviceId);
}

// Brings a logged run in two steps: the collection fetches it from the device, then TakeLoggedRun
// moves it into the columns. The result is true only if both succeed. Everything that can refuse
// the run is checked before a data set is made.
bool DataCollectionController::RetrieveRemoteData(int deviceId, int runNumber,
                                                  bool deleteAfterwards) {
  const auto device = DeviceManager::Instance()->GetDeviceForId(deviceId);
  if (!device) {
    Log(LogLevel::kError,
        "DataCollectionController::RetrieveRemoteData(): could not find device %d", deviceId);
    return false;
  }
  if (mDataCollection.IsRunning()) {
    Log(LogLevel::kError, "%s, %d: two runs would fill one data set", __func__, __LINE__);
    return false;
  }
  if (!HasDevices()) return false;  // the sensors that would bring the run are another experiment's
  // An empty log makes no data set. A device that still logs is stopped, and then has a run.
  const auto hasRun = [&] {
    // This is evaluated anew at each call, because fetching the status below may change the
    // answer.
    return device->GetNumberOfLoggedRuns() > 0 || device->GetNumberOfOfflineRuns() > 0 ||
           device->GetOfflineLoggingStatus() == OfflineLoggingStatus::WAITING;
  };
  if (!hasRun() && device->GetOfflineLoggingStatus() != OfflineLoggingStatus::NOT_SUPPORTED) {
    // The status is fetched only if the section could be entered; otherwise the check below
    // decides by what is known already.
    const ConfiguringSection section(*device);
    if (section) device->FetchOfflineCollectionStatus();  // it may have gone missing before
  }
  if (!hasRun()) return false;
  const auto dataSet = GetStoreCollection();
  // An empty data set is filled as it is. One with data first gets its own origin added to its
  // name, then a new one takes the run.
  if (!dataSet || dataSet->HasData()) {
    if (dataSet) LabelWithOrigin(mExperiment.GetDataWorld(), *dataSet);
    const auto start = static_cast<int64_t>(device->GetOfflineStartTime());
    pp::VarDictionary description;
    // The brackets match the suffix that LabelWithOrigin looks for, so a later call doesn't add
    // the same label again.
    description.Set("name",
                    "[" + RunLabel(device->GetOrderCode(), device->GetSerialNumber(), start) + "]");
    CreateNewDataSet(description);
  }
  const ProgressReports progress(*device);
  const bool isDone = mDataCollection.RetrieveRemoteData(deviceId, runNumber, deleteAfterwards);
  const bool isTaken =
      std::ranges::none_of(device->GetChildren(), &DeviceChild::HasRemoteData) || TakeLoggedRun();
  return isDone && isTaken;
}

bool DataCollectionController::TakeLoggedRun() {
  // The run's own settings may have changed the columns.
  if (const auto target = GetStoreCollection();
      target && mDataCollection.GetMode() == CollectionMode::kTimeBased) {
    // The columns have to exist and be numeric before the import writes to them.
    AddMissingColumns(*target);
    MakeFilledColumnsNumeric(*target);
  }
  const bool isImported = ImportRemoteData();
  const auto isLeftOver = [](const auto& sensor) {
    const auto log = sensor->GetRemoteLog();
    return log && !log->GetRemoteData().empty();
  };
  // What a sensor that is there couldn't bring is on the device only.
  if (std::ranges::any_of(mDataCollection.GetSensors(), isLeftOver)) return false;
  // Having imported nothing is still a success while sensors may connect by themselves: AddSensor
  // distributes the data again when one comes.
  return isImported || !mSensorAutoConnectDisabled;
}

// Returns true whatever the import achieved; a caller that needs the outcome uses
// ImportRemoteData.
bool DataCollectionController::DistributeRemoteData() {
  ImportRemoteData();
  return true;
}

bool DataCollectionController::ImportRemoteData() {
  bool isImported = false;
  try {
    // The pause ends with the try block, also after an exception, so the changes queued below can
    // be reported at once.
    const RowReportPause pause(*this);
    isImported = mDataCollection.DistributeRemoteData();
    if (isImported) mHasCollected = true;
  } catch (const std::exception& error) {
    Log(LogLevel::kError, "%s", error.what());
  }
  // This also runs after a failed import, as some columns may have been filled before it. A store
  // with no rows passes a count of 0, which UpdateDataForColumn ignores.
  if (const auto dataSet = GetStoreCollection())
    for (const auto& store : dataSet->GetStores()) UpdateDataForColumn(store, 0, store->GetCount());
  return isImported;
}

void DataCollectionController::OnLoggingEnded(Device&) {
  // The work is left to the loop rather than done in the device's call.
  RunOnLoop(&DataCollectionController::EndLoggedRunIfOver);
}

void DataCollectionController::EndLoggedRunIfOver() {
  mDataCollection.EndLoggedRunIfOver();
}

// Each path calls whenDone: with false if there is nothing to detach, with true once the last
// disconnection has been counted.
void DataCollectionController::DetachRemoteDevices(WhenDone whenDone) {
  if (!HasDevices()) return whenDone(false);
  auto devices = SensorWorld::Instance()->GetRemoteLoggingDevices();
  if (devices.empty()) {
    Log(LogLevel::kWarning, "%s, %d: no remote collecting devices present", __func__, __LINE__);
    return whenDone(false);
  }
  // Those on USB stay connected.
  std::erase_if(devices,
                [](const auto& device) { return device->GetTransport() == DeviceTransport::USB; });
  // The extra 1 belongs to this method. Two devices give 3, so even if both finish at once, the
  // count can't reach 0 inside the loop. If only USB devices were found, it is 1 and the last call
  // below finishes.
  const auto left = std::make_shared<size_t>(devices.size() + 1);
  const auto finishOne = Continuation([left, whenDone](DeviceControl* self) {
    if (--*left > 0) return;
    // Without a controller the run can't be ended, but whoever waits is still told.
    if (self) static_cast<DataCollectionController*>(self)->mDataCollection.EndLoggedRun();
    whenDone(true);
  });
  for (const auto& device : devices) {
    device->SetDelegate({});
    // A disconnection that could not be begun is counted here, or the count would never reach 0.
    if (!DeviceManager::Instance()->DisconnectDevice(device, finishOne)) finishOne();
  }
  finishOne();
}

}  // namespace qor
