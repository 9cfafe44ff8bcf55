// The collection's settings in the document.

#include <algorithm>
#include <cmath>

#include "document/qor_udm.h"
#include "src/collection/DataCollection.h"
#include "src/collection/photogate.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/GateConstants.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using Settings = UdmRecord<_QorUdmMBLBrainInfo, qor_udm_mbl_brain_info_destroy>;
using SubMode = PhotogateTimingParams::SubMode;

// The modes as documents number them.
enum class StoredMode : uint32_t {
  // These numbers are written to and read from documents, so an existing one must not change.
  // There is no entry for 5; LoadSettings treats it like any unknown number.
  kTimeBased = 0,
  kEventsWithEntry = 1,
  kSelectedEvents = 2,
  kPhotogate = 3,
  kFullSpectrum = 4,
  kDropCounting = 6,
  kMatrix = 7,
};

// The index is the document's number.
constexpr const char* kMotionUnits[] = {"m", "rad", "rev", "°"};

uint32_t StoredMotionUnit(const PhotogateTimingParams::TrivialString& unit) {
  // The position in the table is the number: "rad" gives 1. A unit that is not in the table, such
  // as "cm", is stored as 0, the number of "m"; TakeFromGateColumns can recover the real one from
  // a column.
  const auto found = std::ranges::find(kMotionUnits, std::string_view(unit.data()));
  return found != std::end(kMotionUnits) ? static_cast<uint32_t>(found - kMotionUnits) : 0;
}

PhotogateTimingParams::TrivialString MotionUnitFromStored(uint32_t number) {
  const char* unit = "???";
  if (number < std::size(kMotionUnits)) {
    unit = kMotionUnits[number];
  } else {
    Log(LogLevel::kError, "Unknown motion unit type: %d", static_cast<int>(number));
  }
  // The array starts zeroed and at most size - 1 characters are copied, so the text always ends in
  // a null, which StoredMotionUnit needs when it reads it back.
  PhotogateTimingParams::TrivialString text{};
  std::string_view(unit).copy(text.data(), text.size() - 1);
  return text;
}

// Projectiles share the number of pendulums, which no document gives back.
uint32_t StoredSubMode(int32_t subMode) {
  switch (subMode) {
    case SubMode::kMotion:
    case SubMode::kGate:
    case SubMode::kPulse:
      return static_cast<uint32_t>(subMode);
    case SubMode::kPendulum:
    case SubMode::kProjectile:
      return SubMode::kPendulum;
    default:
      // Any other value is stored as no sub-mode, which leaves the choice to the columns on
      // loading.
      return SubMode::kNone;
  }
}

void Describe(const TimeGraphParams& params, _QorUdmMBLBrainInfo& settings) {
  settings.collection_mode = static_cast<uint32_t>(StoredMode::kTimeBased);
  settings.delta_t = params.delta;
  settings.max_duration = params.duration;
  settings.time_unit = params.units;
  settings.repeat = params.continuous;
  settings.trigger_enabled = params.triggering.enabled;
  // A falling slope is stored as 1, any other as 0. TakeTimeBasedSettings turns 1 back into -1 and
  // 0 into 1.
  settings.trigger_type = params.triggering.slope < 0;
  settings.trigger_value = params.triggering.threshold;
  settings.pre_trigger_data = static_cast<uint32_t>(params.triggering.prestore);
  // The mask names the groups of fields filled above, so a field from another group needs its flag
  // added here.
  settings.mask = kQorUdmBrainMode | kQorUdmBrainTiming | kQorUdmBrainTrigger;
}

void Describe(const PhotogateTimingParams& params, _QorUdmMBLBrainInfo& settings) {
  settings.collection_mode = static_cast<uint32_t>(StoredMode::kPhotogate);
  settings.delta_t = params.delta;
  settings.collect_sub_mode = StoredSubMode(params.subMode);
  settings.digital_event_count = static_cast<uint32_t>(params.numEvents);  // -1 stays -1
  // These two fields belong to motion alone, and TakePhotogateSettings reads them back only for
  // that sub-mode.
  if (params.subMode == SubMode::kMotion) {
    settings.digital_device_type = static_cast<uint32_t>(params.objectId);
    settings.end_digital_after_number = params.endAfterTrial;
  }
  settings.bar_width = params.barWidth;
  settings.flag_width = params.flagWidth;
  settings.gate_separation = params.gateSeparation;
  settings.motion_unit = StoredMotionUnit(params.barWidthUnits);
  settings.mask = kQorUdmBrainMode | kQorUdmBrainDigital;
}

// Documents don't hold every setting; NaN stands for those that are missing.
double StoredOr(double usual, double stored) {
  // Only NaN means missing. A stored 0 is a real value and is kept.
  return std::isnan(stored) ? usual : stored;
}

// What only the columns tell: a projectile's measure, the sub-modes of projectiles and pendulums,
// and all of it once another mode has followed.
void TakeFromGateColumns(const DataWorld& world, PhotogateTimingParams& params) {
  for (const auto& group : world.GetGroups().GetGroups()) {
    const auto column = group->GetParams();
    // A sub-mode from the settings is never replaced. If there is none, the first column that
    // yields one decides for the columns after it.
    if (!params.subMode) params.subMode = photogate::SubModeOf(column->sensorMapId);
    if (column->sensorMapId.starts_with("CC_QPL_GATE")) params.projectileUsesGateSeparation = false;
    const GateConstant* gate = FindGateConstant(column->sensorMapId, column->calcCustomEquation);
    // Skips columns that hold no gate measure, and those with too few coefficients to contain it,
    // so the index used below stays in range.
    if (!gate || gate->coefficient >= column->calcCoefficients.size()) continue;
    // The settings know but four units, and those only for motion.
    if (const std::string unit = column->units.substr(0, column->units.find('/')); !unit.empty()) {
      // The part before the slash is the unit of length or angle: "cm/s" gives "cm", and a unit
      // without a slash is taken whole. The gate constant holds member pointers that say which
      // field of the params receives it.
      auto& known = params.*gate->units;
      // Cleared first, so that a shorter unit leaves no characters of the longer one behind it.
      known = {};
      unit.copy(known.data(), known.size() - 1);
    }
    // Old documents round coefficients, but not the settings. Some have the usual measure in
    // columns that were made anew, and only in the settings the one that the user has set.
    const double measure = column->calcCoefficients[gate->coefficient];
    const double usual = PhotogateTimingParams().*gate->measure;
    double& known = params.*gate->measure;
    // With 0.05 in the column and 0.0500004 in the settings, the difference of 4e-7 is below the
    // limit of 5e-7, so the finer value from the settings stays. With 0.051 in the settings the
    // column wins, unless 0.05 is the default measure.
    if (measure != usual && std::abs(known - measure) > 1e-5 * std::abs(measure)) known = measure;
  }
}

}  // namespace

// False in a mode that documents don't know.
bool DataCollection::DescribeSettings(_QorUdmMBLBrainInfo& settings) const {
  // Read once, so that the whole description is made for a single mode even if mMode changes
  // meanwhile.
  const CollectionMode mode = mMode;
  // Held until the return, because the branches below read mParams in place instead of through a
  // copy.
  MutexLock lock(mParamsMutex);
  switch (mode) {
    case CollectionMode::kTimeBased:
      Describe(std::get<TimeGraphParams>(mParams), settings);
      return true;
    case CollectionMode::kEventsWithEntry:
    case CollectionMode::kSelectedEvents: {
      const auto& params = std::get<EventsModeParams>(mParams);
      settings.collection_mode = static_cast<uint32_t>(mode);
      settings.delta_t = params.delta;
      settings.average_data = params.average;
      settings.mask = kQorUdmBrainMode | kQorUdmBrainEventsWithEntry;
      return true;
    }
    case CollectionMode::kDropCounting:
      settings.collection_mode = static_cast<uint32_t>(StoredMode::kDropCounting);
      settings.delta_t = std::get<DropCountingParams>(mParams).delta;
      settings.mask = kQorUdmBrainMode | kQorUdmBrainDigital;
      return true;
    case CollectionMode::kPhotogateTiming:
      Describe(std::get<PhotogateTimingParams>(mParams), settings);
      return true;
    case CollectionMode::kFullSpectrum:
      settings.collection_mode = static_cast<uint32_t>(StoredMode::kFullSpectrum);
      settings.mask = kQorUdmBrainMode;
      return true;
    default:
      return false;
  }
}

bool DataCollection::SaveSettings(bool forDocument) const {
  _QorUdmMBLBrainInfo settings;  // owns nothing
  // A mode without a place in documents has nothing to save, and that counts as success.
  if (!DescribeSettings(settings)) return true;
  TimeGraphParams timeBased;
  // The settings record has no field for the trigger's sensor. It is kept as a flag on the
  // sensors, so it is written separately, for the document and for a data set alike.
  if (GetModeParams(timeBased)) SetTriggerSensor(timeBased.triggering.sensor);

  if (forDocument) {
    if (settings.delta_t != 0) SetConstant("$__dcDelta", settings.delta_t);
    // The document's own settings are what LoadSettings reads back. The code below writes the same
    // description to the latest data set instead.
    return qor_udm_mbl_brain_set_info(mExperiment.GetId(), &settings);
  }
  const auto dataSet = mExperiment.GetDataWorld().GetLatestStoreCollection();
  if (!dataSet) {
    Log(LogLevel::kWarning, "Latest dataset not set!?");
    return false;
  }
  if (settings.delta_t != 0) SetConstant("$__dcDelta", settings.delta_t, dataSet->GetId());
  if (qor_udm_dataset_mbl_brain_set_info(mExperiment.GetId(), dataSet->GetId(), &settings))
    return true;
  Log(LogLevel::kWarning, "Dataset brain info save failed");
  return false;
}

bool DataCollection::LoadSettings() {
  // A session of typed data takes no settings from the record; only the mode is set.
  if (mExperiment.GetUdm().GetSessionType() == kQorUdmSessionManualEntry) {
    mMode = CollectionMode::kManual;
    return true;
  }
  Settings settings;
  // When the record can't be read, the mode and all params stay as they were.
  if (!qor_udm_mbl_brain_get_info(mExperiment.GetId(), settings.Clear())) return false;

  // Any number may come out of a document. One that matches no case ends in the default branch.
  const auto mode = static_cast<StoredMode>(settings->collection_mode);
  switch (mode) {
    case StoredMode::kTimeBased:
      TakeTimeBasedSettings(*settings);
      break;
    case StoredMode::kMatrix:
      Log("WARNING: unsupported Matrix mode -- treating as EWE");
      [[fallthrough]];
    case StoredMode::kEventsWithEntry:
    case StoredMode::kSelectedEvents: {
      // Matrix arrives here too and, not being kSelectedEvents, becomes events with entry.
      mMode = mode == StoredMode::kSelectedEvents ? CollectionMode::kSelectedEvents
                                                  : CollectionMode::kEventsWithEntry;
      EventsModeParams params;
      params.delta = StoredOr(params.delta, settings->delta_t);
      params.average = settings->average_data;
      SetModeParams(params, false);
      break;
    }
    case StoredMode::kPhotogate:
      TakePhotogateSettings(*settings);
      break;
    case StoredMode::kFullSpectrum:
      mMode = CollectionMode::kFullSpectrum;
      break;
    case StoredMode::kDropCounting: {
      mMode = CollectionMode::kDropCounting;
      DropCountingParams params;
      params.delta = StoredOr(params.delta, settings->delta_t);
      SetModeParams(params, false);
      break;
    }
    default:
      // The mode stays as it was, but the steps after the switch still run and the result is true.
      Log("Unhandled collection mode %u", settings->collection_mode);
  }
  // The comparison is false for NaN as well, so a missing delta doesn't reach the constant.
  if (settings->delta_t > 0) SetConstant("$__dcDelta", settings->delta_t);

  // Times under a name that is no unit are in the document's, whatever the mode.
  auto timeBased = ParamsOf<TimeGraphParams>();
  // Only the unit is replaced in the params that are already held, so what TakeTimeBasedSettings
  // has just taken is preserved.
  timeBased.units = settings->time_unit;
  KeepParams(timeBased);
  auto gates = ParamsOf<PhotogateTimingParams>();
  // Has to follow the switch: it compares the columns with the measures and the sub-mode that
  // TakePhotogateSettings took from the record. It runs in every mode, so gate settings are also
  // found when the document was last used in another one.
  TakeFromGateColumns(mExperiment.GetDataWorld(), gates);
  KeepParams(gates);
  return true;
}

void DataCollection::TakeTimeBasedSettings(const _QorUdmMBLBrainInfo& settings) {
  mMode = CollectionMode::kTimeBased;
  TimeGraphParams params;
  // The params start with their defaults, and StoredOr keeps the default wherever the document has
  // no number.
  params.delta = StoredOr(params.delta, settings.delta_t);
  params.continuous = settings.repeat;
  params.duration = StoredOr(params.duration, settings.max_duration);
  params.units = settings.time_unit;
  params.triggering.enabled = settings.trigger_enabled != 0;
  // The cast undoes the one made on saving, so a negative prestore comes back with its sign.
  params.triggering.prestore = static_cast<int32_t>(settings.pre_trigger_data);
  params.triggering.sensor = GetTriggerSensor();
  params.triggering.slope = settings.trigger_type == 0 ? 1 : settings.trigger_type == 1 ? -1 : 0;
  params.triggering.threshold = settings.trigger_value;
  SetModeParams(params, false);
}

void DataCollection::TakePhotogateSettings(const _QorUdmMBLBrainInfo& settings) {
  mMode = CollectionMode::kPhotogateTiming;
  PhotogateTimingParams params;
  params.delta = StoredOr(params.delta, settings.delta_t);
  params.barWidth = StoredOr(params.barWidth, settings.bar_width);
  params.flagWidth = StoredOr(params.flagWidth, settings.flag_width);
  params.gateSeparation = StoredOr(params.gateSeparation, settings.gate_separation);
  // The count was saved as unsigned: 4294967295 becomes -1 again.
  params.numEvents = static_cast<int32_t>(settings.digital_event_count);
  params.barWidthUnits = MotionUnitFromStored(settings.motion_unit);
  switch (settings.collect_sub_mode) {
    case SubMode::kMotion:
      params.objectId = static_cast<QorUdmMotionDevice>(settings.digital_device_type);
      params.endAfterTrial = settings.end_digital_after_number;
      // Motion has two more fields to read and then takes its sub-mode in the same way as the
      // others.
      [[fallthrough]];
    case SubMode::kNone:
    case SubMode::kGate:
    case SubMode::kPulse:
      params.subMode = static_cast<int32_t>(settings.collect_sub_mode);
      break;
    default:
      // The shared number of pendulums and projectiles ends here. The sub-mode keeps its default,
      // and if that is 0, TakeFromGateColumns looks for the real one in the columns.
      Log("Unsupported digital mode %d", static_cast<int>(settings.collect_sub_mode));
  }
  SetModeParams(params, false);
}

unsigned DataCollection::GetTriggerSensor() const {
  const QorUdmDocumentId document = mExperiment.GetId();
  UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy> sensor;
  const uint32_t count = qor_udm_sensor_count(document);
  for (uint32_t n = 0; n < count; ++n) {
    const uint32_t id = qor_udm_sensor_get_nth(document, n);
    // Also a sensor without a calibration, which can't be read whole, can be the trigger.
    qor_udm_sensor_get_info(document, id, sensor.Clear());
    // The first flagged sensor in the document's order is the answer; 0 means that none is
    // flagged.
    if (sensor->trigger) return id;
  }
  return 0;
}

void DataCollection::SetTriggerSensor(unsigned sensorId) const {
  // Every sensor is written, not just the chosen one, because the flag of the former trigger has
  // to go. Otherwise GetTriggerSensor could find the old one first. An id that matches no sensor
  // clears all the flags.
  for (const auto& sensor : GetSensors()) {
    _QorUdmSensorInfo info;  // owns nothing
    info.trigger = sensor->GetId() == sensorId;
    // Limits the write to the trigger flag, so the other fields of this otherwise unfilled record
    // don't count.
    info.mask = kQorUdmSensorTrigger;
    qor_udm_sensor_set_info(mExperiment.GetId(), sensor->GetId(), &info);
  }
}

void DataCollection::SetConstant(const char* name, double value, unsigned dataSetId) const {
  // SaveSettings names a data set when the value belongs to that set alone; for the document's own
  // settings it passes no id.
  mExperiment.GetDataWorld().GetConstants().SetInternalConstant(name, dataSetId, 0, value);
}

}  // namespace qor
