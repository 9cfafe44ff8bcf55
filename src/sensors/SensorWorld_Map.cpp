// The sensor map: the catalogue of sensors that the client sends with "init".

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/SensorInfo.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// One dictionary of the map. Nearly all its values come as texts. A Read leaves its target alone,
// and gives false, when the key is missing or has a form that the format doesn't know for it.
class Fields {
 public:
  explicit Fields(const pp::Var& value) : mFields(value) {}

  pp::Var Get(const std::string& key) const { return mFields.Get(key); }

  bool Read(const std::string& key, std::string& text) const {
    const pp::Var value = Get(key);
    if (value.is_string()) text = value.AsString();
    return value.is_string();
  }

  // A whole JSON number, such as 0, counts as missing; "0" doesn't.
  bool Read(const std::string& key, double& number) const {
    const pp::Var value = Get(key);
    if (!value.is_string() && !value.is_double()) return false;
    number = value.is_string() ? ParseDouble(value.AsStringView()) : value.AsDouble();
    return true;
  }

  bool Read(const std::string& key, int32_t& integer) const {
    const pp::Var value = Get(key);
    if (!value.is_string() && !value.is_int()) return false;
    integer = value.is_int()
                  ? value.AsInt()
                  : SaturateCast<int32_t>(std::strtoll(value.AsString().c_str(), nullptr, 10));
    return true;
  }

  bool Read(const std::string& key, bool& flag) const {
    const pp::Var value = Get(key);
    if (!value.is_string() && !value.is_bool()) return false;
    const std::string text = value.AsString();
    flag = value.AsBool() || strcasecmp(text.c_str(), "y") == 0 ||
           strcasecmp(text.c_str(), "yes") == 0;
    return true;
  }

  bool Read(Range& range) const {
    return Read("min-range", range.min) && Read("max-range", range.max);
  }

  bool Is(const std::string& key, std::string_view text) const {
    return Get(key).AsStringView() == text;
  }

  // The dictionaries of an array, or a single one.
  std::vector<Fields> List(const std::string& key) const {
    std::vector<Fields> list;
    for (const pp::Var& element : Elements(key))
      if (element.is_dictionary()) list.emplace_back(element);
    return list;
  }

  std::vector<pp::Var> Elements(const std::string& key) const {
    const pp::Var value = Get(key);
    if (value.is_undefined()) return {};
    if (!value.is_array()) return {value};
    const pp::VarArray array(value);
    return array.Elements();
  }

  // The values of "k0", "k1" and so on, up to the first that is missing.
  template <class T>
  std::vector<T> Series(const std::string& prefix) const {
    std::vector<T> values;
    for (T value{}; Read(prefix + std::to_string(values.size()), value);) values.push_back(value);
    return values;
  }

 private:
  pp::VarDictionary mFields;
};

std::optional<int> ParseAutoId(const std::string& text) {
  char* end = nullptr;
  const long long value = std::strtoll(text.c_str(), &end, 10);
  if (end == text.c_str() || !std::in_range<int>(value)) return std::nullopt;
  return static_cast<int>(value);
}

// Null when something essential is missing.
std::shared_ptr<SensorInfo> ParseSensor(const Fields& fields) {
  std::string id, name, autoIdText, type;
  if (!fields.Read("id", id) || !fields.Read("_name", name) ||
      !fields.Read("auto-id", autoIdText) || !fields.Read("type", type)) {
    return nullptr;
  }
  if (type != "analog" && type != "digital")
    Log("SensorWorld::ParseSensorMap - unknown sensor type " + type + ", forcing ANALOG");
  const auto autoId = ParseAutoId(autoIdText);
  if (!autoId) return nullptr;

  auto info = SensorInfo::Create(id, type == "digital" ? SensorType::kDigital : SensorType::kAnalog,
                                 name, *autoId);
  fields.Read("minimum-delta", info->minimumDelta);
  fields.Read("typical-delta", info->typicalDelta);
  fields.Read("typical-duration", info->typicalDuration);
  fields.Read("voltage-decimals", info->voltageDecimals);
  fields.Read("_family", info->family);
  fields.Read("x4", info->x4);
  fields.Read("zoc", info->zeroOnCollect);
  return info;
}

// A model is known only together with the number of coefficients that the map gives for it.
constexpr struct {
  std::string_view name;
  size_t given;
  CalibrationType type;
} kModels[] = {
    {"thermistor", 3, CalibrationType::kThermistor},
    {"quadratic", 3, CalibrationType::kQuadratic},
    {"rotary", 3, CalibrationType::kRotary},
    {"linear", 2, CalibrationType::kLinear},
    {"power", 2, CalibrationType::kPower},
    {"modifiedpower", 2, CalibrationType::kModifiedPower},
    {"linearposition", 1, CalibrationType::kLinearPosition},
    {"radiation", 0, CalibrationType::kOffset},
};

// Without its units and calculated columns. Null for an unknown model.
std::shared_ptr<Calibration> ParseCalibration(const Fields& fields, const std::string& sensorName) {
  std::string id, type;
  if (fields.Read("id", id)) fields.Read("type", type);
  std::vector<double> coeffs = fields.Series<double>("k");
  const size_t given = std::min<size_t>(coeffs.size(), 3);
  const auto model = std::ranges::find_if(
      kModels, [&](const auto& known) { return known.name == type && known.given == given; });
  if (model == std::end(kModels)) {
    Log("ParseSensorMap: Unknown calibration type '" + type + "' for sensor: " + sensorName);
    return nullptr;
  }
  coeffs.resize(std::max<size_t>(given, 1));

  auto calibration = std::make_shared<Calibration>(model->type, std::move(coeffs));
  calibration->id = id;
  calibration->metered = fields.Is("meter", "analog") || fields.Is("meter", "digital");
  calibration->userCalibration = fields.Is("calibrate", "yes");
  calibration->singlePoint = fields.Is("single-point", "yes");
  calibration->zero = fields.Is("zero", "yes");
  calibration->reverse = fields.Is("reverse", "yes");
  fields.Read("plot", calibration->plotted);
  fields.Read("smaxy", calibration->SMAXY);
  return calibration;
}

void AddCalcColumn(const Fields& fields, Calibration& calibration) {
  auto column = std::make_shared<CalcColumnInfo>();
  const bool complete =
      fields.Read("id", column->id) && fields.Read("_column-name", column->name) &&
      fields.Read("units", column->units) && fields.Read("equation-id", column->functionName) &&
      fields.Read(column->range) && fields.Read("plot", column->plotted) &&
      fields.Read("meter", column->metered) &&
      fields.Read("replace-dependent", column->replaceDependent) &&
      fields.Read("decimal-places", column->precision.precision);
  column->eqType = GetEqTypeFromFunctionName(column->functionName, true);
  if (!complete || column->eqType == kQorUdmEqNone) {
    Log("SensorMap: Failed to parse calc column for sensor for calibration " + calibration.id);
    return;
  }
  if (fields.Is("scale-mode", "autoscale_from_zero"))
    column->scaleMode = ScaleModeType::kAutoscaleFromZero;
  fields.Read("smaxy", column->SMAXY);
  column->coefficients = fields.Series<double>("k");
  column->dependents = fields.Series<std::string>("column");
  calibration.AddCalcColumnInfo(std::move(column));
}

// False when something essential is missing.
bool AddUnit(const Fields& fields, const std::string& sensorName, Calibration& calibration) {
  auto unit = std::make_shared<Conversion>();
  if (!fields.Read("id", unit->id) || !fields.Read("_column-name", unit->columnName) ||
      !fields.Read("internal-units", unit->internalUnits) || !fields.Read("units", unit->units) ||
      !fields.Read(unit->range)) {
    return false;
  }
  if (std::string type; fields.Read("type", type) && type != "linear") {
    Log("ParseSensorMap: Unknown conversion type '" + type + "'' for sensor: " + sensorName);
    return true;
  }
  unit->decimalPlaces = 3;
  fields.Read("decimal-places", unit->decimalPlaces);
  fields.Read("intercept", unit->intercept);
  fields.Read("slope", unit->slope);
  fields.Read("smaxy", unit->SMAXY);
  calibration.AddConversion(std::move(unit));
  return true;
}

// Adds the entry if it can be used. False when it is faulty, which one that is used can be too.
bool AddEntry(const Fields& fields, SensorWorld::Catalogue& catalogue) {
  const auto info = ParseSensor(fields);
  if (!info || !fields.Get("calibration").is_dictionary()) return false;
  const Fields description(fields.Get("calibration"));
  const auto calibration = ParseCalibration(description, info->name);
  if (!calibration) return false;
  for (const Fields& column : description.List("calccolumn")) AddCalcColumn(column, *calibration);

  std::vector<Fields> units = description.List("unit");
  if (const pp::Var base = description.Get("baseunit"); base.is_dictionary())
    units.emplace_back(base);
  if (units.empty() && !description.Get("unit").is_array()) return true;

  bool sound = true;
  for (const Fields& unit : units) sound &= AddUnit(unit, info->name, *calibration);
  info->SetCalibration(calibration);
  catalogue.push_back(info);
  return sound;
}

}  // namespace

bool SensorWorld::ParseSensorMap(const pp::VarDictionary& sensorMap) {
  const std::vector<pp::Var> elements = Fields(sensorMap).Elements("sensor");
  Catalogue entries;
  bool sound = !elements.empty();
  for (const pp::Var& element : elements) sound &= AddEntry(Fields(element), entries);

  MutexLock lock(mMutex);
  mSensorMap.insert(mSensorMap.end(), entries.begin(), entries.end());
  return sound;
}

SensorWorld::Catalogue SensorWorld::GetSensorMap() const {
  MutexLock lock(mMutex);
  return mSensorMap;
}

std::shared_ptr<const SensorInfo> SensorWorld::FindSensorInfo(int autoId) const {
  MutexLock lock(mMutex);
  for (const auto& entry : mSensorMap)
    if (entry->autoId == autoId) return entry;
  return nullptr;
}

}  // namespace qor
