/*
 * Maps equation names to types and back, and builds the formula text of a calculated column. Names
 * are looked up in two constant tables, one for equations that sensors bring and one for general
 * forms; the caller decides whether the first is searched too. GetExpressionStr renames the
 * function where formulas need it, then puts quoted group ids in place of the placeholders. A
 * missing column becomes an empty pair of quotes and a log entry.
 */
#include "src/sensors/CalcColumnInfo.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "src/host/Logger.h"

namespace qor {
namespace {

struct Equation {
  std::string_view name;
  uint32_t type;
};

// Every type has one name; some names have a type in both tables.

constexpr Equation AUTO_CALC_COLUMN_MAP[] = {
    // equations of columns that sensors bring
    {"centerofmass", 50},
    {"log100divX", 54},
    {"derivative", 55},
    {"secondDerivative", 56},
    {"beatsPerMinute", 57},
    {"-integral", 58},
    {"systolic", 59},
    {"diastolic", 60},
    {"pulse", 61},
    {"meanArterialPressure", 62},
    {"resistance", 63},
    {"power", 64},
    {"energy", 65},
    {"lowPassFilter", 66},
    {"BlockedToBlocked", 69},
    {"BlockedToUnblocked", 70},
    {"PendulumPeriod", 71},
    {"AdivX", 72},
    {"stepColumnBased", 73},
    {"derivativeTimeShift", 74},
    {"secondDerivativeTimeShift", 75},
    {"XsubY", 77},
    {"XdivYsubZ", 78},
    {"DEPLPulseTime", 79},
    {"DEVelocity", 80},
    {"DEPLGateTime", 81},
    {"DEPLTimeOfFlight", 82},
};

constexpr Equation CALC_COLUMN_MAP[] = {
    // general forms
    {"XaddA", 1},
    {"XsubA", 2},
    {"AdivX", 5},
    {"AdotXaddB", 6},
    {"AdotXpowB", 10},
    {"AdivXpowB", 12},
    {"AdivBaddX", 13},
    {"XaddY", 14},
    {"XsubY", 15},
    {"XdotY", 16},
    {"sqrtXXaddYYaddZZ", 18},
    {"AabsX", 19},
    {"AlnX", 20},
    {"AlogX", 21},
    {"log100divX", 22},
    {"derivative", 35},
    {"secondDerivative", 36},
    {"derivativeTimeShift", 37},
    {"secondDerivativeTimeShift", 38},
    {"integralStandard", 39},
    {"delta", 40},
    {"rms", 41},
    {"rate", 42},
    {"lowPassFilter", 43},
    {"sqrtXXaddYY", 48},
    {"arctan2YX", 49},
    {"polarRadius", 51},
    {"polarTheta", 52},
    {"AsubX", 84},
    {"AsublogX", 85},
    {"AdotXpowBdotYpowC", 86},
    {"AdotXaddBdotY", 87},
    {"BaddAexpsubCdotX", 88},
    {"custom", 1000},
};

// Names must match exactly, including case. GetEqTypeFromFunctionName tests the result in an `if`,
// so kQorUdmEqNone has to count as false for the second table to be tried.
QorUdmEqType TypeIn(std::span<const Equation> table, std::string_view name) {
  const auto found = std::ranges::find(table, name, &Equation::name);
  return found != table.end() ? static_cast<QorUdmEqType>(found->type) : kQorUdmEqNone;
}

constexpr std::string_view kPlaceholders[] = {"%T", "%sID", "%cc1"};

// The first placeholder from `start` on; empty, at the end of the text, when there is none.
std::string_view FindPlaceholder(std::string_view text, size_t start) {
  // A '%' that starts no placeholder is passed over and stays in the formula as text.
  for (size_t at = text.find('%', start); at != text.npos; at = text.find('%', at + 1))
    for (const std::string_view placeholder : kPlaceholders)
      if (text.substr(at).starts_with(placeholder)) return text.substr(at, placeholder.size());
  return text.substr(text.size());
}

std::string QuotedColumn(const std::vector<uint32_t>& groupIds, size_t index) {
  // Happens when a formula has more placeholders than there are ids. The caller has already
  // returned for an empty list, so size() - 1 does not wrap around.
  if (index >= groupIds.size()) {
    Log(LogLevel::kWarning, "%s, %d: index %zu is out of range (max %zu)", "GetColumnId", __LINE__,
        index, groupIds.size() - 1);
    return "\"\"";
  }
  if (groupIds[index] != 0) return '"' + std::to_string(groupIds[index]) + '"';
  Log(LogLevel::kError, "%s, %d: store not in group!", "GetColumnId", __LINE__);
  return "\"\"";
}

template <class T>
void SetAt(std::vector<T>& list, int index, T value) {
  if (index < 0) return;
  const auto position = static_cast<size_t>(index);
  if (list.size() <= position) list.resize(position + 1);
  list[position] = std::move(value);
}

}  // namespace

void CalcColumnInfo::SetCoeff(int index, double value) {
  SetAt(coefficients, index, value);
}

void CalcColumnInfo::SetColumnId(int index, const std::string& columnId) {
  SetAt(dependents, index, columnId);
}

// Formulas know the first derivative by a longer name than sensor maps.
std::string CalcColumnInfo::EquationFunctionName() const {
  // Dropping the first letter and adding "firstD" turns "derivative" into "firstDerivative" and
  // "derivativeTimeShift" into "firstDerivativeTimeShift". The new names are in neither table, so
  // they must not be used to look up a type.
  return functionName.starts_with("derivative") ? "firstD" + functionName.substr(1) : functionName;
}

std::string CalcColumnInfo::GetExpressionStr(const std::vector<uint32_t>& groupIds) const {
  const std::string function = EquationFunctionName();
  if (groupIds.empty()) return function;

  std::string result;
  // A plain name gets all ids as arguments: "XsubY" with groups 3 and 4 becomes XsubY("3","4").
  if (function.find('(') == function.npos) {
    for (size_t i = 0; i < groupIds.size(); ++i)
      result += (i ? "," : "") + QuotedColumn(groupIds, i);
    return function + '(' + result + ')';
  }
  // Placeholders are filled by position, whatever their kind. For "log(100/%sID)" and group 7, the
  // text up to offset 8 is copied, "7" is added in quotes, and copying goes on at offset 12, which
  // gives log(100/"7"). Ids left over are ignored.
  size_t copied = 0;
  for (size_t index = 0;; ++index) {
    const std::string_view placeholder = FindPlaceholder(function, copied);
    // The placeholder is a view into `function`, so the pointers differ by its offset. The empty
    // view at the end yields the full length, and the rest of the text is copied before returning.
    const auto at = static_cast<size_t>(placeholder.data() - function.data());
    result.append(function, copied, at - copied);
    if (placeholder.empty()) return result;
    result += QuotedColumn(groupIds, index);
    copied = at + placeholder.size();
  }
}

QorUdmEqType GetEqTypeFromFunctionName(const std::string& name, bool useAutoTable) {
  if (name == "custom") return kQorUdmEqCustom;
  // Arguments are cut off, so "derivative(%sID)" is looked up as "derivative". The logarithm needs
  // its own case because cutting would leave "log", which is in neither table.
  const std::string_view key =
      name == "log(100/%sID)" ? "log100divX" : std::string_view(name).substr(0, name.find('('));
  // "derivative" is 55 with the sensor table and 35 without; "XaddY" is only in the general table
  // and is 14 either way.
  if (useAutoTable)
    if (const QorUdmEqType type = TypeIn(AUTO_CALC_COLUMN_MAP, key)) return type;
  return TypeIn(CALC_COLUMN_MAP, key);
}

std::string GetFunctionNameFromEqType(QorUdmEqType type) {
  // No type number occurs in both tables, so the order of the search does not matter here. Type 77
  // gives "XsubY", which leads back to 77 only with useAutoTable; without it the result is 15.
  for (const std::span<const Equation> table : {std::span<const Equation>(AUTO_CALC_COLUMN_MAP),
                                                std::span<const Equation>(CALC_COLUMN_MAP)}) {
    const auto found = std::ranges::find(table, static_cast<uint32_t>(type), &Equation::type);
    if (found != table.end()) return std::string(found->name);
  }
  return "";
}

}  // namespace qor
