// Devices as the sources of the document, and the channels that the document wants of them.

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "src/collection/DeviceControl.h"
#include "src/collection/DeviceManager.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// Each row is for the device types up to and including its own.
constexpr struct {
  DeviceType lastType;
  QorUdmSourceType source;
} kSourceTypes[] = {
    {DeviceType::DRAVIK_STREAM_RFCOMM, kQorUdmSourceDravik},
    {DeviceType::FEN_TEMP, kQorUdmSourceUSBDirectTemp},
    {DeviceType::FEN_MOTION, kQorUdmSourceMorrow},
    {DeviceType::FEN_LINK, kQorUdmSourceVantle},
    {DeviceType::BLE, kQorUdmSourceGenericBLE},
    {DeviceType::FEN_DIRECT, kQorUdmSourceFenDirect},
    {DeviceType::FEN_DIRECT_BLE, kQorUdmSourceFenDirectBLE},
    {DeviceType::FEN_DIRECT_INSTRUMENT, kQorUdmSourceFenDirect},
    {DeviceType::FEN_DIRECT_INSTRUMENT_BLE, kQorUdmSourceFenDirectBLE},
    {DeviceType::SPEC_BLE, kQorUdmSourceOceanOptics},
    {DeviceType::GC_BLE, kQorUdmSourceOrvelGC},
    {DeviceType::HXL_CVS_BLE, kQorUdmSourceCVS},
    {DeviceType::SOFT, kQorUdmSourceSoft},
};

QorUdmSourceType SourceTypeOf(const Device& device) {
  for (const auto& row : kSourceTypes)
    if (device.GetType() <= row.lastType) return row.source;
  return kQorUdmSourceUnknown;
}

// The others have no name in a document.
bool IsNamedByOrderCode(QorUdmSourceType type) {
  return type == kQorUdmSourceGenericBLE || type == kQorUdmSourceFenDirect ||
         type == kQorUdmSourceFenDirectBLE;
}

std::string SourceNameOf(const Device& device) {
  return IsNamedByOrderCode(SourceTypeOf(device)) ? device.GetOrderCode() : "";
}

// 0 when the document refuses.
uint32_t AddSource(uint32_t documentId, const Device& device) {
  const DeviceInfo info = device.GetInfo();
  _QorUdmSourceInfo source;  // owns nothing
  source.type = SourceTypeOf(device);
  if (IsNamedByOrderCode(source.type)) {
    source.name = info.orderCode.c_str();
    source.full_name = info.productName.c_str();
  }
  return qor_udm_source_add(documentId, &source);
}

using SensorRecord = UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy>;

// The records of the sensors that have a column in the document.
std::vector<SensorRecord> SensorsInUse(uint32_t documentId) {
  std::vector<SensorRecord> sensors;
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
  const uint32_t count = qor_udm_sensor_count(documentId);
  for (uint32_t n = 0; n < count; ++n) {
    SensorRecord sensor;
    if (qor_udm_sensor_get_info(documentId, qor_udm_sensor_get_nth(documentId, n), &*sensor) &&
        !sensor->offline &&
        qor_udm_datacolumn_get_info(documentId, sensor->column_id, column.Clear()))
      sensors.push_back(std::move(sensor));
  }
  return sensors;
}

// The numbers of the channels on a source whose sensors have a column in the document.
std::set<int> ChannelsInUse(uint32_t documentId, uint32_t sourceId) {
  std::set<int> channels;
  for (const SensorRecord& sensor : SensorsInUse(documentId)) {
    if (sensor->source_id != sourceId) continue;
    const int channel = static_cast<int>(sensor->channel);
    Log("%s, %d: active channel %d, selectedWavelength %f", "SetupDeviceChannelsFromUDM", __LINE__,
        channel, sensor->ocean_optics_wavelength);
    channels.insert(channel);
  }
  return channels;
}

// The document's sources of that name, or without a name and of that kind.
std::vector<uint32_t> FindSources(const Udm& udm, const std::string& name, QorUdmSourceType kind) {
  std::vector<uint32_t> sources;
  for (const Udm::RequiredDevice& source : udm.GetRequiredDevices())
    if (source.name == name && (!name.empty() || source.kind == kind))
      sources.push_back(source.sourceId);
  return sources;
}

// One of them that isn't taken, or 0. Files may have several from one device: the one with the most
// channels in use is the one that it was used with.
uint32_t FindSourceLeft(const Udm& udm, const std::string& name, QorUdmSourceType kind,
                        const std::vector<uint32_t>& taken) {
  uint32_t best = 0;
  size_t mostChannels = 0;
  for (const uint32_t id : FindSources(udm, name, kind)) {
    if (std::ranges::count(taken, id) > 0) continue;
    const size_t channels = ChannelsInUse(udm.GetDocumentId(), id).size();
    if (best != 0 && channels <= mostChannels) continue;
    best = id;
    mostChannels = channels;
  }
  return best;
}

// Older files have the sensors of several like devices under one source. Those that are one too
// many for it, and that nobody has, are for a device that is to get the source `sourceId`.
std::vector<uint32_t> FindSensorsToTake(const Udm& udm, const Device& device, uint32_t sourceId) {
  const uint32_t documentId = udm.GetDocumentId();
  const std::vector<uint32_t> sources =
      FindSources(udm, SourceNameOf(device), SourceTypeOf(device));
  std::map<std::tuple<uint32_t, uint32_t, std::string>, std::vector<uint32_t>> places;
  for (const SensorRecord& sensor : SensorsInUse(documentId))
    if (sensor->source_id != sourceId && std::ranges::count(sources, sensor->source_id) > 0)
      places[{sensor->source_id, sensor->channel, UdmText(sensor->id_name)}].push_back(
          sensor->sensor_id);
  std::vector<uint32_t> found;
  for (const auto& [place, sensors] : places) {
    const auto isFree = [&](uint32_t id) {
      return !SensorWorld::Instance()->GetOwner(documentId, id);
    };
    const auto last = std::find_if(sensors.rbegin(), sensors.rend(), isFree);
    if (sensors.size() > 1 && last != sensors.rend()) found.push_back(*last);
  }
  return found;
}

// Switches the channels as `isWanted` says of each. The client hears of the device once.
template <class IsWanted>
void SetupDeviceChannels(const std::shared_ptr<Device>& device, const IsWanted& isWanted) {
  DeviceManager& manager = *DeviceManager::Instance();
  const int32_t deviceId = manager.GetIdForDevice(device);
  device->FreezeNotifications();
  for (const DeviceChild* channel : device->GetChildren()) {
    const bool enabled = isWanted(*channel);
    Log("%s, %d: deviceId %d, channelId %d, enabled %d", __func__, __LINE__, deviceId,
        channel->GetChannel(), enabled);
    manager.EnableChannel(deviceId, channel->GetChannel(), enabled);
  }
  device->UnfreezeNotifications();
}

}  // namespace

// The source that the document has for such a device; 0 when it has none left. Two devices of one
// kind never share one, and one that was unplugged goes on with its own. A wireless one that has
// gone leaves its source to another, unless there is one that nobody has had.
uint32_t DeviceControl::ClaimSource(const Device& device) const {
  std::vector<uint32_t> known, inUse;
  for (const KnownDevice& other : mDevices) {
    known.push_back(other.sourceId);
    if (other.device->GetState() != DeviceState::DISCONNECTED) inUse.push_back(other.sourceId);
  }
  const Udm& udm = mExperiment.GetUdm();
  const QorUdmSourceType kind = SourceTypeOf(device);
  const bool isSpectrometer = IsXJ() || kind == kQorUdmSourceOceanOptics;
  const std::string name = isSpectrometer ? "SPEC" : device.GetOrderCode();
  for (const auto& taken : {known, inUse}) {
    if (const uint32_t id = FindSourceLeft(udm, SourceNameOf(device), kind, taken)) return id;
    // A file may call its devices otherwise than we do.
    if (!mExperiment.IsImported()) continue;
    if (const uint32_t id = udm.ClaimRequiredDevice(name, taken)) return id;
    if (const uint32_t id = FindSourceLeft(udm, "", kind, taken)) return id;
  }
  return 0;
}

bool DeviceControl::IsRequired(const std::shared_ptr<Device>& device) const {
  return !mExperiment.IsStudentMode() || GetSourceId(device) != 0 || ClaimSource(*device) != 0 ||
         !FindSensorsToTake(mExperiment.GetUdm(), *device, 0).empty();
}

void DeviceControl::SetSourceId(const std::shared_ptr<Device>& device, uint32_t sourceId) {
  for (KnownDevice& other : mDevices) {
    if (sourceId == 0 || other.sourceId != sourceId || other.device == device) continue;
    other.sourceId = 0;
    other.device->SetSourceId(0);
  }
  Know(device).sourceId = sourceId;
  device->SetSourceId(sourceId);
}

// The device gets the channels that the document has for the source, or else its usual ones.
void DeviceControl::BindToSource(const std::shared_ptr<Device>& device, uint32_t sourceId) {
  // Read first: with the id the device begins to enter its present sensors, one by one.
  std::set<int> inUse = ChannelsInUse(mExperiment.GetId(), sourceId);
  if (inUse.empty()) {
    for (const uint32_t id : FindSensorsToTake(mExperiment.GetUdm(), *device, sourceId))
      qor_udm_sensor_set_source(mExperiment.GetId(), id, sourceId);
    inUse = ChannelsInUse(mExperiment.GetId(), sourceId);
  }
  SetSourceId(device, sourceId);
  if (!IsXJ() && !device->HasUserConfigurableChannels()) return;
  SetupDeviceChannels(device, [&](const DeviceChild& channel) {
    const int number = channel.GetChannel();
    return inUse.empty() ? (device->GetDefaultChannelMask() >> (number & 31) & 1) != 0
                         : inUse.contains(number);
  });
}

void DeviceControl::UpdateDocumentSourceID(std::shared_ptr<Device> device) {
  // One that comes back has its source already.
  uint32_t sourceId = GetSourceId(device);
  if (sourceId == 0) sourceId = ClaimSource(*device);
  if (sourceId != 0) {
    Log("%s, %d: claiming source id %u", __func__, __LINE__, sourceId);
  } else {
    if (!IsRequired(device)) {
      // It rests until another experiment wakes it. What it logs may be somebody's measurement.
      if (device->GetRunState() == DeviceRunState::REMOTE_MEASURING) return;
      device->StopEverything(false);
      device->DetachAllSensors();
      return;
    }
    sourceId = AddSource(mExperiment.GetId(), *device);
    if (sourceId == 0) Log(LogLevel::kWarning, "Failed to add source to UDM");
    Log("%s, %d: source adde, id %u", __func__, __LINE__, sourceId);
  }
  BindToSource(device, sourceId);
}

void DeviceControl::LoadSources() {
  for (const auto& device : GetDevices()) {
    const QorUdmSourceType type = SourceTypeOf(*device);
    if (!device->IsConnected() || type == kQorUdmSourceUnknown || GetSourceId(device) != 0)
      continue;
    uint32_t sourceId = ClaimSource(*device);
    if (sourceId != 0) {
      Log("%s, %d: claimed source sourceId %u", __func__, __LINE__, sourceId);
      BindToSource(device, sourceId);
      continue;
    }
    sourceId = AddSource(mExperiment.GetId(), *device);
    Log("%s, %d: added source id %u", __func__, __LINE__, sourceId);
    SetSourceId(device, sourceId);
    SetupDeviceChannels(device, [](const DeviceChild& channel) { return channel.IsEnabled(); });
  }
}

}  // namespace qor
