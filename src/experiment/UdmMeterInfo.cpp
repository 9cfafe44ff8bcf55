#include "src/experiment/UdmMeterInfo.h"

#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

std::string NameOf(uint32_t visibility) {
  if (visibility == kQorUdmMeterUserVisibilityHidden) return "hidden";
  return visibility == kQorUdmMeterUserVisibilityShown ? "shown" : "none";
}

QorUdmMeterUserVisibility VisibilityOf(const std::string& name) {
  if (name == "hidden") return kQorUdmMeterUserVisibilityHidden;
  return name == "shown" ? kQorUdmMeterUserVisibilityShown : kQorUdmMeterUserVisibilityNone;
}

pp::VarDictionary VisibilityDictionary(bool isShown, uint32_t chosen) {
  pp::VarDictionary dictionary;
  dictionary.Set("default", isShown);
  dictionary.Set("override", NameOf(chosen));
  return dictionary;
}

// Calls `use` with the value of a key that has the wanted type.
template <class Use>
void UseNumber(const pp::VarDictionary& dictionary, const char* key, const Use& use) {
  if (const pp::Var value = dictionary.Get(key); value.is_number()) use(value.AsInt());
}
template <class Use>
void UseText(const pp::VarDictionary& dictionary, const char* key, const Use& use) {
  if (const pp::Var value = dictionary.Get(key); value.is_string()) use(value.AsString());
}
template <class Use>
void UseDictionary(const pp::VarDictionary& dictionary, const char* key, const Use& use) {
  if (const pp::Var value = dictionary.Get(key); value.is_dictionary())
    use(pp::VarDictionary(value));
}

}  // namespace

std::vector<UdmMeterInfo> UdmMeterInfo::GetAllMeters(unsigned docId) {
  std::vector<UdmMeterInfo> meters;
  const auto experiment = ExperimentFactory::FindExperiment(docId);
  if (!experiment) {
    Logger::Instance().Log("NM", LogLevel::kError, "%s, %d: no experiment for documentId %u",
                           __func__, __LINE__, docId);
    return meters;
  }
  if (!experiment->GetSubset().Includes(ExperimentSubset::kMeters)) return meters;

  const uint32_t count = qor_udm_page_meter_count(docId);
  for (uint32_t i = 0; i < count; ++i) {
    UdmMeterInfo meter;
    meter.id = qor_udm_page_meter_get_nth(docId, i);
    if (meter.id && meter.Fetch(docId)) meters.push_back(meter);
  }
  return meters;
}

bool UdmMeterInfo::ApplyDictionary(const pp::VarDictionary& dictionary) {
  info->mask = 0;
  mKnown = 0;
  id = static_cast<unsigned>(dictionary.Get("id").AsInt());
  UseNumber(dictionary, "columnId", [&](int value) { SetColumnId(static_cast<unsigned>(value)); });
  UseDictionary(dictionary, "sensorInfo", [&](const pp::VarDictionary& sensor) {
    UseNumber(sensor, "id", [&](int value) { SetSensorId(static_cast<unsigned>(value)); });
    UseNumber(sensor, "autoId",
              [&](int value) { SetSensorMatchAutoId(static_cast<unsigned>(value)); });
    UseText(sensor, "name", [&](const std::string& name) { SetSensorMatchName(name); });
  });
  UseDictionary(dictionary, "meterVisibility", [&](const pp::VarDictionary& visibility) {
    if (const pp::Var value = visibility.Get("default"); value.is_bool())
      SetMeterVisibility(value.AsBool());
    UseText(visibility, "override",
            [&](const std::string& name) { SetMeterUserVisibility(VisibilityOf(name)); });
  });
  UseDictionary(dictionary, "barVisibility", [&](const pp::VarDictionary& visibility) {
    if (const pp::Var value = visibility.Get("default"); value.is_bool())
      SetBarVisibility(value.AsBool());
    UseText(visibility, "override",
            [&](const std::string& name) { SetBarUserVisibility(VisibilityOf(name)); });
  });
  UseText(dictionary, "size", [&](const std::string& size) {
    SetSize(size == "large" ? kQorUdmMeterSizeLarge : kQorUdmMeterSizeMedium);
  });
  UseNumber(dictionary, "position", [&](int value) { SetIndex(value); });
  return true;
}

pp::VarDictionary UdmMeterInfo::GetDictionary() const {
  pp::VarDictionary sensor;
  sensor.Set("autoId", static_cast<int32_t>(info->match_auto_id));
  sensor.Set("name", UdmText(info->match_name));
  sensor.Set("id", static_cast<int32_t>(info->sensor_id));

  pp::VarDictionary dictionary;
  dictionary.Set("id", static_cast<int32_t>(id));
  dictionary.Set("columnId", static_cast<int32_t>(info->column_id));
  dictionary.Set("position", static_cast<int32_t>(info->index));
  dictionary.Set("sensorInfo", sensor);
  dictionary.Set("meterVisibility",
                 VisibilityDictionary(info->meter_visibility, info->meter_visibility_override));
  dictionary.Set("barVisibility",
                 VisibilityDictionary(info->bar_visibility, info->bar_visibility_override));
  const char* size = "";
  if (info->size == kQorUdmMeterSizeMedium) size = "medium";
  if (info->size == kQorUdmMeterSizeLarge) size = "large";
  dictionary.Set("size", size);
  return dictionary;
}

unsigned UdmMeterInfo::Add(unsigned docId) {
  id = qor_udm_page_meter_add(docId, &*info);
  return id;
}

bool UdmMeterInfo::Remove(unsigned docId) const {
  return qor_udm_page_meter_remove(docId, id);
}

bool UdmMeterInfo::Fetch(unsigned docId) {
  const bool done = qor_udm_page_meter_get_info(docId, id, info.Clear());
  info->mask = 0;
  mKnown = kWhole;
  return done;
}

bool UdmMeterInfo::Store(unsigned docId) const {
  if (mKnown == kWhole) return qor_udm_page_meter_set_info(docId, id, &*info);

  UdmMeterInfo stored;
  stored.id = id;
  if (!stored.Fetch(docId)) return false;
  if (!info->mask) return true;  // the document would take this for the whole record
  Record record = *info;         // its texts stay with `info`
  const auto complete = [&](uint32_t half, auto field) {
    if (!(mKnown & half)) record.*field = (*stored.info).*field;
  };
  complete(kAutoId, &Record::match_auto_id);
  complete(kMeterDefault, &Record::meter_visibility);
  complete(kMeterChosen, &Record::meter_visibility_override);
  complete(kBarDefault, &Record::bar_visibility);
  complete(kBarChosen, &Record::bar_visibility_override);
  return qor_udm_page_meter_set_info(docId, id, &record);
}

void UdmMeterInfo::Assign(const UdmMeterInfo& other) {
  *info.Clear() = *other.info;
  info->match_name = nullptr;
  SetUdmText(info->match_name, UdmText(other.info->match_name));
  id = other.id;
  mKnown = other.mKnown;
}

void UdmMeterInfo::SetSensorMatchName(const std::string& name) {
  SetUdmText(info->match_name, name);
  info->mask |= kQorUdmMeterMaskMatch;
}

}  // namespace qor
