/*
 * Translates a meter between the client's nested dictionary and the flat record of the library.
 * Tables describe the plain fields, those of the sensor and the two visibilities, and reading and
 * writing walk the same tables. ApplyDictionary() and the setters mark in the mask what they
 * change, and Store() hands the record on if a bit is set. GetAllMeters() builds its wrappers
 * straight from the listed records, without a fetch for each.
 */
#include "src/experiment/UdmMeterInfo.h"

#include "document/qor_udm_lists.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/UdmFields.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Record = _QorUdmMeterInfo;
constexpr std::tuple kFields{
    UdmField{"columnId", &Record::column_id, kQorUdmMeterMaskColumn},
    UdmField{"position", &Record::index, kQorUdmMeterMaskIndex},
};
constexpr std::tuple kSensorFields{
    UdmField{"id", &Record::sensor_id, kQorUdmMeterMaskSensor},
    UdmField{"autoId", &Record::match_auto_id, kQorUdmMeterMaskMatch},
    UdmField{"name", &Record::match_name, kQorUdmMeterMaskMatch},
};

// What is shown by default, and what the user has chosen instead.
struct Visibility {
  const char* key;
  UdmField<Record, bool> byDefault;
  // Has no mask of its own: the bit in byDefault stands for both halves.
  uint32_t Record::*chosen;
};
constexpr Visibility kVisibilities[] = {
    {"meterVisibility",
     {"default", &Record::meter_visibility, kQorUdmMeterMaskMeterVisibility},
     &Record::meter_visibility_override},
    {"barVisibility",
     {"default", &Record::bar_visibility, kQorUdmMeterMaskBarVisibility},
     &Record::bar_visibility_override},
};

// Order matters here and in kSizes, as the place of a name in the list gives its value in the
// record.
constexpr const char* kChoices[] = {"none", "hidden", "shown"};
constexpr const char* kSizes[] = {"medium", "large"};

}  // namespace

std::vector<UdmMeterInfo> UdmMeterInfo::GetAllMeters(unsigned docId) {
  std::vector<UdmMeterInfo> meters;
  const auto experiment = ExperimentFactory::FindExperiment(docId);
  if (!experiment) {
    Log(LogLevel::kError, "%s, %d: no experiment for documentId %u", __func__, __LINE__, docId);
    return meters;
  }
  if (!experiment->GetSubset().Includes(ExperimentSubset::kMeters)) return meters;
  // What a record owns goes over to its wrapper, which destroys it later.
  for (const auto& [id, record] : udm::AllMeters(docId)) meters.emplace_back(id, record);
  return meters;
}

bool UdmMeterInfo::ApplyDictionary(const pp::VarDictionary& dictionary) {
  // A manual fit keeps its id when the key is missing. Here it becomes 0, and a Store() after that
  // would no longer name the meter.
  id = static_cast<unsigned>(dictionary.Get("id").AsInt());
  info->mask = ReadFields(dictionary, *info, kFields);
  // The "id" in here is the sensor's, not the meter's, so these fields need a table and a
  // dictionary of their own.
  info->mask |= ReadFields(pp::VarDictionary(dictionary.Get("sensorInfo")), *info, kSensorFields);
  for (const Visibility& visibility : kVisibilities) {
    const pp::VarDictionary values(dictionary.Get(visibility.key));
    info->mask |= ReadFields(values, *info, std::tuple{visibility.byDefault});
    // An unknown name counts as 0, not as an error, and is still marked for writing.
    if (const pp::Var name = values.Get("override"); name.is_string()) {
      (*info).*visibility.chosen = ValueOfName(name.AsStringView(), kChoices).value_or(0);
      info->mask |= visibility.byDefault.mask;
    }
  }
  if (const pp::Var name = dictionary.Get("size"); name.is_string()) {
    info->size = ValueOfName(name.AsStringView(), kSizes).value_or(0);
    info->mask |= kQorUdmMeterMaskSize;
  }
  return true;
}

pp::VarDictionary UdmMeterInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("id", static_cast<int32_t>(id));
  WriteFields(dictionary, *info, kFields);
  pp::VarDictionary sensor;
  WriteFields(sensor, *info, kSensorFields);
  dictionary.Set("sensorInfo", sensor);
  for (const Visibility& visibility : kVisibilities) {
    pp::VarDictionary values;
    WriteFields(values, *info, std::tuple{visibility.byDefault});
    values.Set("override", NameOfValue((*info).*visibility.chosen, kChoices, "none"));
    dictionary.Set(visibility.key, values);
  }
  dictionary.Set("size", NameOfValue(info->size, kSizes, ""));
  return dictionary;
}

// The mask is not cleared after a write, so a second Store() writes the same fields again.
bool UdmMeterInfo::Store(unsigned docId) {
  // The document would take an empty mask for the whole record.
  return info->mask == 0 || UdmWrapperTemplate::Store(docId);
}

void UdmMeterInfo::Assign(const UdmMeterInfo& other) {
  // A plain copy shares the other's text. It gets its own before Clear() empties this record, so
  // that no text is freed twice and a meter can even be assigned to itself.
  Record copy = *other.info;
  OwnUdmText(copy.match_name);
  *info.Clear() = copy;
  id = other.id;
}

void UdmMeterInfo::SetSensorMatchName(const std::string& name) {
  SetUdmText(info->match_name, name);
  info->mask |= kQorUdmMeterMaskMatch;
}

// One row for each other field: how it is set, where it stands, and its bit.
#define FIELD(setter, type, field, bit)   \
  void UdmMeterInfo::setter(type value) { \
    info->field = value;                  \
    info->mask |= kQorUdmMeterMask##bit;  \
  }
// SetColumnId(5), for one, puts 5 into column_id and adds kQorUdmMeterMaskColumn to the mask. Bits
// of earlier setters stay, so several changes go out with one Store().
FIELD(SetColumnId, unsigned, column_id, Column)
FIELD(SetSensorId, unsigned, sensor_id, Sensor)
FIELD(SetSensorMatchAutoId, unsigned, match_auto_id, Match)
FIELD(SetMeterVisibility, bool, meter_visibility, MeterVisibility)
FIELD(SetMeterUserVisibility, QorUdmMeterUserVisibility, meter_visibility_override, MeterVisibility)
FIELD(SetBarVisibility, bool, bar_visibility, BarVisibility)
FIELD(SetBarUserVisibility, QorUdmMeterUserVisibility, bar_visibility_override, BarVisibility)
FIELD(SetSize, QorUdmMeterSize, size, Size)
FIELD(SetIndex, unsigned, index, Index)
#undef FIELD

}  // namespace qor
