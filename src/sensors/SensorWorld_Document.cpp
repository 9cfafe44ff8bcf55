// Keeps the sensors' records in the documents in step with the attached sensors.

#include <strings.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <set>
#include <stdexcept>

#include "document/qor_udm_core.h"
#include "document/qor_udm_data.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceInterface.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/HXLMapParser.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"

namespace qor {
namespace {

using SensorRecord = UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy>;

// The creator of the handheld logger's documents.
constexpr uint32_t kDravikApp = 3;

// Major, minor, patch and build. From these on, documents name a sensor by its catalogue id.
using Version = std::array<int, 4>;
// Versions compare part by part from the left, as std::array does, so 4.3.0-804 is older than this
// one and 4.3.0-805 is not.
constexpr Version kFirstRamsettWithIds = {4, 3, 0, 805};
constexpr Version kFirstKelbrinWithIds = {4, 3, 1, 802};

// "4.3.1-802" or "4.3.1.802"; what is missing is 0.
Version ParseVersion(std::string text) {
  // Zeroed first, so "4.3" gives {4, 3, 0, 0} and sorts before every 4.3.0 that has a build
  // number.
  Version version{};
  for (size_t i = 0; i < version.size(); ++i) {
    version[i] = std::atoi(text.c_str());
    size_t end = i == 2 ? text.find('-') : std::string::npos;
    if (end == std::string::npos) end = text.find('.');
    if (end == std::string::npos) break;
    text.erase(0, end + 1);
  }
  return version;
}

// The document to which the news of devices go; 0 while no experiment is open.
uint32_t CurrentDocument() {
  try {
    return DeviceHost::Get()->GetExperimentId();
  } catch (const std::runtime_error&) {
    return 0;
  }
}

// The ids are copied out before anybody works on them, because a position in the document is no
// lasting name for a record once others are removed.
std::vector<uint32_t> GetRecordIds(uint32_t documentId) {
  std::vector<uint32_t> ids(qor_udm_sensor_count(documentId));
  for (uint32_t i = 0; i < ids.size(); ++i) ids[i] = qor_udm_sensor_get_nth(documentId, i);
  return ids;
}

// The column is read just to learn whether it exists; its contents are dropped on return.
bool HasColumn(uint32_t documentId, const _QorUdmSensorInfo& record) {
  UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy> column;
  return qor_udm_datacolumn_get_info(documentId, record.column_id, &*column);
}

// Those that can be read, in the document's order.
std::vector<SensorRecord> ReadRecords(uint32_t documentId) {
  std::vector<SensorRecord> records;
  for (const uint32_t id : GetRecordIds(documentId)) {
    SensorRecord record;
    // An unreadable record is left out, so positions here needn't agree with those in
    // GetRecordIds().
    if (qor_udm_sensor_get_info(documentId, id, &*record)) records.push_back(std::move(record));
  }
  return records;
}

// Both linear models share one equation. A type without an entry is logged and gives kNone, and
// AddSensorToUdm() still writes the record with that.
EquationType RecordedEquation(CalibrationType type) {
  constexpr std::pair<CalibrationType, EquationType> kEquations[] = {
      {CalibrationType::kLinear, EquationType::kLinear},
      {CalibrationType::kLinearPosition, EquationType::kLinear},
      {CalibrationType::kThermistor, EquationType::kSteinhartHart},
      {CalibrationType::kQuadratic, EquationType::kQuadratic},
      {CalibrationType::kPower, EquationType::kPower},
      {CalibrationType::kModifiedPower, EquationType::kModifiedPower},
      {CalibrationType::kRotary, EquationType::kRotary},
  };
  for (const auto& [model, equation] : kEquations)
    if (model == type) return equation;
  Log("Unhandled calibration type %d", static_cast<int>(type));
  return EquationType::kNone;
}

// A device of the newer family has several sensors with one catalogue id, or with none if it has no
// map. So where the record comes from such a device as this, the channel decides.
bool MatchesById(const Sensor& sensor, uint32_t documentId, const _QorUdmSensorInfo& record) {
  const auto channel = sensor.GetChannel();
  UdmRecord<_QorUdmSourceInfo, qor_udm_source_info_destroy> source;
  // The source's name must equal the order code of this sensor's own device. A record from any
  // other kind of device falls through to the comparison of ids below.
  if (channel && channel->IsHXL() &&
      qor_udm_source_get_info(documentId, record.source_id, &*source) && source->name &&
      source->name == channel->GetDevice().GetOrderCode()) {
    // The channel is unsigned in the record and may be signed in the device. With cmp_equal a
    // channel of -1 can't equal 4294967295, as it would after a plain conversion.
    return std::cmp_equal(record.channel, channel->GetChannel()) &&
           record.auto_id == static_cast<uint32_t>(sensor.GetInfo()->autoId);
  }
  // An empty id matches nothing. Otherwise a sensor without a catalogue id would fit every record
  // that has none.
  const std::string id = UdmText(record.id_name);
  return !id.empty() && sensor.GetInfo()->id == id;
}

// The kind of a sensor that is built into a device of the newer family; null for an unknown device.
std::shared_ptr<const SensorInfo> FindBuiltInSensor(uint32_t documentId,
                                                    const _QorUdmSensorInfo& record) {
  UdmRecord<_QorUdmSourceInfo, qor_udm_source_info_destroy> source;
  if (!qor_udm_source_get_info(documentId, record.source_id, &*source)) return nullptr;
  const std::string orderCode = UdmText(source->name);
  // The order code is looked up among the known maps first, so the parser is only made for a
  // device that has one.
  if (!std::ranges::count(HXLMapParser::SensorMaps(), orderCode,
                          &HXLMapParser::SensorMapEntry::orderCode))
    return nullptr;
  const HXLMapParser map(orderCode);
  auto entry = map.ParseHXLMapForChannel(static_cast<int>(record.channel), "", "");
  // The map tells what sits on the channel, and the record must name the same kind; if the two
  // disagree, the record isn't explained by this map.
  return entry->id == UdmText(record.id_name) ? entry : nullptr;
}

// Only the sensor in a socket may turn up on another device.
bool HasBuiltInSensor(const DeviceChild& channel) {
  // A channel that doesn't identify its sensor automatically counts as built in. The two FEN types
  // count as such whatever their channels say.
  const DeviceType type = channel.GetDevice().GetType();
  return !channel.IsAutoId() || type == DeviceType::FEN_TEMP || type == DeviceType::FEN_MOTION;
}

void Adopt(Sensor& sensor, uint32_t documentId, const _QorUdmSensorInfo& record) {
  sensor.SetRecord({documentId, record.sensor_id});
  sensor.SetModeX4(record.x4_mode);
  sensor.SetZeroOnCollect(record.reset_on_collect);
  // SetReverse() takes no value, so it is called only where sensor and record differ.
  if (sensor.GetReversed() != record.reverse) sensor.SetReverse();
  // A record without units leaves the sensor's present conversion alone.
  if (const std::string units = UdmText(record.conversion_base_unit); !units.empty())
    sensor.SetActiveConversion(units);
  // A wavelength of 0, or within 1e-9 of it, counts as not recorded, and the sensor keeps the one
  // it has selected.
  if (sensor.IsSpectrumDataMode() && std::abs(record.ocean_optics_wavelength) >= 1e-9)
    sensor.SetSelectedWavelength(record.ocean_optics_wavelength);
}

}  // namespace

// ---- what a document calls its sensors

SensorWorld::Naming SensorWorld::DetectNaming(uint32_t documentId) {
  const _QorUdmDocumentInfo* const header = qor_udm_document_get_info(documentId);
  // Without a header, or where none of the three checks holds, the document is taken to use
  // catalogue ids. That is also the answer for every case below that isn't recognised as older.
  if (!header || !(IsXJ() || IsKB() || IsQZ())) return Naming::kCatalogueId;
  if (header->creator_app == kDravikApp) {
    Log(LogLevel::kNote, "Detected Dravik document");
    return Naming::kOrderCode;
  }
  const bool isOurs =
      header->creator_app == kQorUdmAppKelbrin || header->creator_app == kQorUdmAppRamsett;
  if (!isOurs || UdmText(header->app_version).empty()) return Naming::kCatalogueId;

  const Version version = ParseVersion(header->app_version);
  Log("Document app version %d.%d.%d-%d", version[0], version[1], version[2], version[3]);
  // The limit depends on which check holds, so a document of 4.3.0-900 uses catalogue ids under
  // IsXJ() but display names under IsKB(). Where neither holds, the version doesn't matter.
  const bool isOld =
      (IsXJ() && version < kFirstRamsettWithIds) || (IsKB() && version < kFirstKelbrinWithIds);
  return isOld ? Naming::kDisplayName : Naming::kCatalogueId;
}

// Only documents with an older naming have an entry, so an unknown document is one with catalogue
// ids.
SensorWorld::Naming SensorWorld::GetNaming(uint32_t documentId) const {
  MutexLock lock(mMutex);
  const auto found = mOlderDocuments.find(documentId);
  return found != mOlderDocuments.end() ? found->second : Naming::kCatalogueId;
}

void SensorWorld::SetNaming(uint32_t documentId, Naming naming) {
  MutexLock lock(mMutex);
  // Erased first because emplace() leaves an existing entry as it is. For catalogue ids the
  // erasing is all there is to do.
  mOlderDocuments.erase(documentId);
  if (naming != Naming::kCatalogueId) mOlderDocuments.emplace(documentId, naming);
}

// Drops the entry of the experiment, if there is one, so that its id carries no older naming any
// more.
void SensorWorld::UntagDevices(uint32_t experimentId) {
  SetNaming(experimentId, Naming::kCatalogueId);
}

bool SensorWorld::MatchSensor(const Sensor& sensor, uint32_t documentId,
                              const _QorUdmSensorInfo& record) const {
  const Naming naming = GetNaming(documentId);
  if (naming == Naming::kCatalogueId) return MatchesById(sensor, documentId, record);

  // In older documents a spectrum calibration decides before the name does, so such a record may
  // match even if its name is empty.
  const std::string calibration = UdmText(record.calibration_id_name);
  for (const char* const spectrum : {"spec_transmittance", "spec_absorbance"})
    if (strcasecmp(calibration.c_str(), spectrum) == 0)
      return sensor.GetCalibration()->id == calibration;

  const std::string name = UdmText(record.id_name);
  if (name.empty()) return false;
  if (naming == Naming::kDisplayName) return sensor.GetName() == name;
  // An order code belongs to the device, so every sensor on that device matches the record.
  // FitOf() then tells them apart by channel.
  const auto device = sensor.GetDevice();
  return device && device->GetOrderCode() == name;
}

// The callers take the lowest value as the best, so the order of the Fit enumerators carries
// meaning, and kNone has to come after all the others.
SensorWorld::Fit SensorWorld::FitOf(const Sensor& sensor, uint32_t documentId,
                                    const _QorUdmSensorInfo& record) const {
  if (!MatchSensor(sensor, documentId, record)) return Fit::kNone;
  const auto channel = sensor.GetChannel();
  const bool isLikeChannel = channel && std::cmp_equal(record.channel, channel->GetChannel());
  // In place means the same channel of the same source. Take a record for channel 2 of source 7: a
  // matching sensor on channel 2 of source 9 is only on a like channel, and one on channel 1 of
  // source 7 is elsewhere.
  const bool isInPlace = isLikeChannel && record.source_id == channel->GetSourceId();
  // A record without a data column is graded apart, as no measured data hang on it.
  if (!HasColumn(documentId, record))
    return isInPlace ? Fit::kInPlaceWithoutColumn : Fit::kWithoutColumn;
  if (isInPlace) return Fit::kInPlace;
  return isLikeChannel ? Fit::kOnLikeChannel : Fit::kElsewhere;
}

// ---- one sensor's record

std::shared_ptr<Sensor> SensorWorld::GetOwner(uint32_t documentId, uint32_t recordId) const {
  // An id counts only together with its document, since two documents may use the same one. The
  // result is null if no attached sensor holds the record.
  const Sensor::Record record{documentId, recordId};
  return FindSensor([&](const Sensor& sensor) { return sensor.GetRecord() == record; });
}

// Tells whether the record should be kept for another device that is connected but hasn't filled
// the channel yet. Without this, a matching sensor that is entered earlier on a second device
// would take the record away from its rightful place.
bool SensorWorld::IsAwaited(const Sensor& sensor, uint32_t documentId,
                            const _QorUdmSensorInfo& record) const {
  const auto isForIt = [&](const DeviceChild* channel) {
    if (!std::cmp_equal(record.channel, channel->GetChannel()) || !HasBuiltInSensor(*channel) ||
        !channel->IsEnabled())
      return false;
    // A sensor that is already there but has no record in this document still has a claim to this
    // one.
    const auto present = channel->GetSensor();
    return !present || present->GetRecord().documentId != documentId;
  };
  const auto own = sensor.GetDevice();
  for (const auto& driver : GetDrivers())
    for (const auto& device : driver->GetDevices())
      if (device != own && device->IsConnected() && record.source_id != 0 &&
          device->GetSourceId() == record.source_id &&
          std::ranges::any_of(device->GetChildren(), isForIt))
        return true;
  return false;
}

void SensorWorld::SetSensorId(Sensor& sensor) {
  const uint32_t documentId = CurrentDocument();
  const std::vector<SensorRecord> records = ReadRecords(documentId);
  // Records that have an owner or are awaited elsewhere are graded kNone, so they can never win
  // against a usable one.
  const auto fit = [&](const SensorRecord& record) {
    const Fit found =
        GetOwner(documentId, record->sensor_id) ? Fit::kNone : FitOf(sensor, documentId, *record);
    return found != Fit::kNone && IsAwaited(sensor, documentId, *record) ? Fit::kNone : found;
  };
  // Of several equal fits min_element returns the first, so the document's order decides.
  const auto best = std::ranges::min_element(records, {}, fit);
  // Covers an empty document as well as one where nothing fits; the sensor then gets a record of
  // its own.
  if (best == records.end() || fit(*best) == Fit::kNone) return AddSensorToUdm(sensor, documentId);

  const _QorUdmSensorInfo& record = **best;
  Adopt(sensor, documentId, record);
  // The record may be from a twin of this sensor's device.
  const auto channel = sensor.GetChannel();
  // A source id of 0 means that the device has none yet, and the record keeps the source it names.
  // OnSourceIdChanged() can correct it later.
  const uint32_t sourceId = channel ? channel->GetSourceId() : 0;
  if (sourceId != 0 && sourceId != record.source_id)
    qor_udm_sensor_set_source(documentId, record.sensor_id, sourceId);
}

void SensorWorld::AddSensorToUdm(Sensor& sensor, uint32_t documentId) const {
  const SensorInfo& entry = *sensor.GetInfo();
  Log("adding sensor with id_name %s", entry.name.c_str());
  // Must live until the record has been added, as info only points to these numbers.
  const std::vector<double> coeffs = entry.GetCalibration()->GetCoeffs();

  _QorUdmSensorInfo info;  // owns nothing
  if (const auto channel = sensor.GetChannel()) {
    info.source_id = channel->GetSourceId();
    info.channel = static_cast<uint32_t>(channel->GetChannel());
  }
  // Both choices are members of the catalogue entry, so the expression makes no temporary string
  // and the pointer stays good. A choice that returned a string by value would leave it dangling.
  info.id_name = (GetNaming(documentId) == Naming::kCatalogueId ? entry.id : entry.name).c_str();
  info.auto_id = static_cast<uint32_t>(entry.autoId);
  info.reverse = sensor.GetReversed();
  info.x4_mode = sensor.GetModeX4();
  info.reset_on_collect = sensor.GetZeroOnCollect();
  info.calibration_storage = 1;
  sensor.DescribeUnits(info);
  info.calibration_equation_type =
      static_cast<uint32_t>(RecordedEquation(entry.GetCalibration()->GetType()));
  info.coefficient_count = static_cast<uint32_t>(coeffs.size());
  info.coefficients = coeffs.data();
  info.ocean_optics_wavelength = sensor.GetSelectedWavelength();

  const uint32_t id = qor_udm_sensor_add(documentId, &info);
  if (id == 0) Log("Failed to add sensor with orinal id %u", sensor.GetId());
  // After a failure the sensor holds {0, 0} and belongs to no document, so EnterNewcomers() will
  // pick it up again while an experiment is open.
  sensor.SetRecord({id != 0 ? documentId : 0, id});
}

// Makes a sensor from the record alone, for one that needn't be attached. It isn't entered among
// the world's sensors but belongs to the caller. Null means that the record can't be read or its
// kind is unknown.
std::shared_ptr<Sensor> SensorWorld::MakeStandIn(uint32_t documentId, uint32_t recordId) const {
  SensorRecord record;
  if (!qor_udm_sensor_get_info(documentId, recordId, &*record)) return nullptr;
  const Catalogue catalogue = GetSensorMap();
  const auto name =
      GetNaming(documentId) == Naming::kCatalogueId ? &SensorInfo::id : &SensorInfo::name;
  const auto found = std::ranges::find(catalogue, UdmText(record->id_name),
                                       [&](const auto& entry) { return (*entry).*name; });
  // Sensors that the catalogue doesn't list under the recorded name may still be found in the map
  // of the device they are built into.
  const auto entry = found != catalogue.end() ? *found : FindBuiltInSensor(documentId, *record);
  if (!entry) return nullptr;
  const auto sensor = std::make_shared<Sensor>(SensorInfo::CopyOf(entry), entry->autoId);
  Adopt(*sensor, documentId, *record);
  return sensor;
}

void SensorWorld::OnSourceIdChanged(const Device& device) {
  const uint32_t documentId = CurrentDocument();  // the only one in which the id means something
  const uint32_t sourceId = device.GetSourceId();
  if (documentId == 0 || sourceId == 0) return;
  for (const SensorRecord& record : ReadRecords(documentId)) {
    const auto sensor = GetOwner(documentId, record->sensor_id);
    // Touches only records held by this very device's sensors, and only those that name another
    // source.
    if (sensor && sensor->GetDevice().get() == &device && record->source_id != sourceId)
      qor_udm_sensor_set_source(documentId, record->sensor_id, sourceId);
  }
}

// The sensor carries its new id by now, so the caller has to have kept the old one.
void SensorWorld::TellOfNewId(const char* operation, const std::shared_ptr<Sensor>& sensor,
                              uint32_t previousId) const {
  Tell(operation, [&](auto& delegate) { delegate.OnSensorIdChanged(sensor, previousId); });
}

// ---- whole documents

bool SensorWorld::SetupDocument(uint32_t documentId) {
  if (documentId == 0) return false;
  for (const auto& sensor : GetSensors()) {
    Log(LogLevel::kNote, "%s, %d: %s", __func__, __LINE__, sensor->GetName().c_str());
    // Read before the new record is assigned, since the observers are told the old id.
    const uint32_t previousId = sensor->GetId();
    // Each sensor gets a new record, without a search for one that fits; LoadDocument() is the way
    // for documents that already have records.
    AddSensorToUdm(*sensor, documentId);
    TellOfNewId(__func__, sensor, previousId);
  }
  return true;
}

bool SensorWorld::LoadDocument(uint32_t documentId) {
  if (documentId == 0) return false;
  // Has to come before any matching, because MatchSensor() reads the records according to this
  // naming.
  SetNaming(documentId, DetectNaming(documentId));
  PopulateExperiment(documentId);

  // Held until the observers have been told. EnterNewcomers() takes the same lock, so the two
  // don't hand out records at the same time.
  AttachmentLock attachment = LockAttachment();
  const Sensors sensors = GetSensors();
  std::vector<Sensor::Record> previous;
  // Runs parallel to sensors by index. HandOutRecords() works on its own copy of the list, so the
  // order here stays intact for the comparison below.
  for (const auto& sensor : sensors) previous.push_back(sensor->GetRecord());

  // What comes back are the sensors for which the document had no record left.
  for (const auto& sensor : HandOutRecords(documentId, sensors))
    AddSensorToUdm(*sensor, documentId);
  // Also where the id is the same in both documents: this experiment hasn't heard of the sensor
  // yet.
  for (size_t i = 0; i < sensors.size(); ++i)
    if (sensors[i]->GetRecord() != previous[i])
      TellOfNewId(__func__, sensors[i], previous[i].sensorId);
  attachment.reset();

  ApplySpectrumDataMode();
  return true;
}

// Grades all pairs of record and sensor and deals them out from the best down, each record and
// each sensor once. Returns the sensors that got nothing.
SensorWorld::Sensors SensorWorld::HandOutRecords(uint32_t documentId, Sensors sensors) {
  struct Match {
    Fit fit;
    // Points into the list of records below, which therefore mustn't change while matches are in
    // use.
    const SensorRecord* record;
    std::shared_ptr<Sensor> sensor;
  };
  const std::vector<SensorRecord> records = ReadRecords(documentId);
  std::vector<Match> matches;
  for (const SensorRecord& record : records) {
    for (const auto& sensor : sensors) {
      Log(LogLevel::kNote, "sensorId %u", sensor->GetId());
      const Fit fit = FitOf(*sensor, documentId, *record);
      if (fit != Fit::kNone) matches.push_back({fit, &record, sensor});
    }
  }
  // Stable, so equal fits keep the order of the document, then that of the sensors. Say A fits
  // record 1 elsewhere and record 2 in place, and B fits record 1 elsewhere: A gets 2 first, and 1
  // is left for B. Going record by record could have given 1 to A and nothing to B.
  std::ranges::stable_sort(matches, {}, &Match::fit);

  std::set<const SensorRecord*> taken;
  for (const auto& [fit, record, sensor] : matches) {
    // The order of the two tests matters: erase() takes the sensor off the list, which mustn't
    // happen for a record that is already taken. It returns 0 for a sensor that was served before.
    if (taken.contains(record) || std::erase(sensors, sensor) == 0) continue;
    taken.insert(record);
    Adopt(*sensor, documentId, **record);
  }

  std::string spectrumCalibration;
  for (const SensorRecord& record : records) {
    if (!taken.contains(&record)) Log("Did not find sensor");
    // The last record that has both a calibration and a column decides the mode; one without data
    // has no say.
    if (record->calibration_id_name && HasColumn(documentId, *record))
      spectrumCalibration = record->calibration_id_name;
  }
  if (!spectrumCalibration.empty()) {
    Log("LoadDocument setting SpecDataMode to %s", spectrumCalibration.c_str());
    QueueSpectrumDataModeFromCalibration(spectrumCalibration.c_str());
  }
  return sensors;
}

// Returns a function that puts everything back. It holds the sensors and devices by shared
// pointers, so they live as long as it does, but the world only by a plain pointer, so it mustn't
// be called after the world is gone.
std::function<void()> SensorWorld::RememberSensors() {
  std::map<std::shared_ptr<Sensor>, Sensor::Settings> settings;
  for (const auto& sensor : GetSensors()) settings.emplace(sensor, sensor->GetSettings());
  std::map<std::shared_ptr<Device>, uint32_t> sourceIds;
  for (const auto& driver : GetDrivers())
    for (const auto& device : driver->GetDevices())
      sourceIds.emplace(device, device->GetSourceId());

  // The mode is read now, when the function is made, and not when it is called.
  return [this, settings, sourceIds, mode = GetSpectrumDataMode()] {
    SetSpectrumDataMode(mode, false);
    const AttachmentLock attachment = LockAttachment();
    // Comes after the mode, so the remembered settings have the last word. Sensors attached since
    // then aren't in the list and stay as they are.
    for (const auto& [sensor, before] : settings) sensor->RestoreSettings(before);
    for (const auto& [device, sourceId] : sourceIds) device->SetSourceId(sourceId);
  };
}

SensorWorld::Sensors SensorWorld::EnterNewcomers() {
  const AttachmentLock attachment = LockAttachment();
  Sensors newcomers = GetSensors();
  // The document is looked up once for the whole list. A sensor whose record is in another
  // document counts as a newcomer too.
  std::erase_if(newcomers, [document = CurrentDocument()](const auto& sensor) {
    return sensor->GetRecord().documentId == document;
  });
  for (const auto& sensor : newcomers) SetSensorId(*sensor);
  // No observer is told here; the caller gets the list of those that were entered.
  return newcomers;
}

bool SensorWorld::UpdateDocument(uint32_t documentId) {
  // False also means that there was nothing to update.
  if (GetNaming(documentId) == Naming::kCatalogueId) return false;
  Log("Attempting to update sensor ids in document.");

  Sensors owners;
  std::vector<uint32_t> unused;
  // This pass only collects. As long as it can still give up, the document stays unchanged.
  for (const uint32_t id : GetRecordIds(documentId)) {
    Log("Looking for sensorId %u", id);
    SensorRecord record;
    // An owned record is kept even if it has no column. Without an owner, a record is dispensable
    // only if it can be read and has no column.
    if (const auto owner = GetOwner(documentId, id)) {
      owners.push_back(owner);
    } else if (qor_udm_sensor_get_info(documentId, id, &*record) &&
               !HasColumn(documentId, *record)) {
      unused.push_back(id);
    } else {
      Log("Not all required sensors are connected, cannot update sensor ids.");
      return false;
    }
  }
  for (const uint32_t id : unused) qor_udm_sensor_remove(documentId, id);

  bool complete = true;
  for (const auto& sensor : owners) {
    _QorUdmSensorInfo info;
    info.id_name = sensor->GetInfo()->id.c_str();
    // Limits the write to the name, so the other fields of info, which were never filled in, don't
    // replace what is recorded.
    info.mask = kQorUdmSensorIdName;
    // One failure doesn't end the loop; the remaining sensors are still written.
    if (sensor->WriteRecord(info)) continue;
    Log("Failed to fix up id_name for sensor %u", sensor->GetId());
    complete = false;
  }
  // The naming changes only once every name is written. Otherwise the document keeps its older
  // one, and a later call gets past the first check and tries again.
  if (complete) {
    SetNaming(documentId, Naming::kCatalogueId);
  } else {
    Log(LogLevel::kWarning,
        "Not all sensors could be updated, document left in inconsisten state!");
  }
  return complete;
}

}  // namespace qor
