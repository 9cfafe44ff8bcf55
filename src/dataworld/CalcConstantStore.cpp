/*
 * Finds the numbers behind the names in formulas and lets clients edit the constants of the
 * document. A lookup goes from the internal map to a cache of user constants and then to the
 * document, whose answer fills the cache. Edits go to the document first and reach the cache once
 * the document has accepted them. Setting the sampling interval of a data set also derives its
 * number of derivative points, which is stored as another internal constant. One mutex guards both
 * maps and is held just while a map is in use, not during calls into the document.
 */
#include "src/dataworld/CalcConstantStore.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "document/qor_udm_page.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/GateConstants.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr char kSamplingInterval[] = "$__dcDelta";
constexpr char kRateBasedPoints[] = "$__rateBasedDerivativePts";

bool IsInternal(const std::string& name) {
  return name.starts_with("$__");
}

// Calls `visit` with the id and the record of each of the document's constants until it gives true.
template <class Visit>
void VisitConstants(uint32_t documentId, const Visit& visit) {
  // The count is read once, before the loop. A record that can't be read is skipped with a warning
  // and doesn't end the walk.
  const uint32_t count = qor_udm_math_constant_count(documentId);
  bool done = false;
  for (uint32_t i = 0; i < count && !done; ++i) {
    const uint32_t id = qor_udm_math_constant_get_nth(documentId, i);
    // The record lives for one pass of the loop, so a visitor must copy the texts that it wants to
    // keep.
    UdmRecord<_QorUdmMathConstant, qor_udm_math_constant_destroy> constant;
    if (!qor_udm_math_constant_get_info(documentId, id, &*constant)) {
      Log(LogLevel::kWarning, "Unable to query math constant %u", id);
      continue;
    }
    done = visit(id, *constant);
  }
}

// A constant without a name reads as an empty string, since a std::string can't be made from a
// null pointer.
std::string NameOf(const _QorUdmMathConstant& constant) {
  return constant.name ? constant.name : "";
}

// Says so in the log when a constant has the name.
bool IsNameTaken(uint32_t documentId, const std::string& name) {
  bool taken = false;
  VisitConstants(documentId, [&](uint32_t, const _QorUdmMathConstant& other) {
    // The assignment is meant: it keeps the answer for the caller, and returning it ends the walk
    // at the first match.
    return taken = NameOf(other) == name;
  });
  if (taken) Log(LogLevel::kWarning, "Duplicate constant name '%s'", name.c_str());
  return taken;
}

// The rest has defaults. A null, which is how JSON sends NaN, is no value, and not 0 either.
bool HasNameAndValue(const pp::VarDictionary& dictionary) {
  return !dictionary.Get("name").AsStringView().empty() && dictionary.Get("value").is_number();
}

// A document record that the client's dictionary describes; it keeps the texts.
class ConstantRecord {
 public:
  explicit ConstantRecord(const pp::VarDictionary& dictionary)
      : mName(dictionary.Get("name").AsString()), mUnits(dictionary.Get("units").AsString()) {
    record.value = dictionary.Get("value").AsDouble();
    const pp::Var increment = dictionary.Get("increment");
    // Without a number the increment is 1; further down, the digits fall back to 3 and the
    // constant to being editable.
    record.increment = increment.is_number() ? increment.AsDouble() : 1.0;
    const pp::Var digits = dictionary.Get("digits");
    record.num_places = digits.is_number() ? digits.AsInt() : 3;
    const pp::Var editable = dictionary.Get("editable");
    record.editable = editable.is_bool() ? editable.AsBool() : true;
    // The strings are initialized before this body runs, and the record merely points into them.
    // It is valid for as long as this object exists.
    record.name = mName.c_str();
    record.units = mUnits.c_str();
  }
  // A copy would point into the strings of the object it was copied from.
  ConstantRecord(const ConstantRecord&) = delete;
  ConstantRecord& operator=(const ConstantRecord&) = delete;

  _QorUdmMathConstant record;

 private:
  const std::string mName;
  const std::string mUnits;
};

}  // namespace

// ---- user constants

pp::Var CalcConstantStore::GetUserConstants() const {
  pp::VarArray constants;
  VisitConstants(mWorld.GetExperimentId(), [&](uint32_t id, const _QorUdmMathConstant& constant) {
    const std::string name = NameOf(constant);
    // Constants without a name and those with the internal prefix are left out of the list. The
    // visitor gives false on both paths, so the walk goes through the whole document.
    if (name.empty() || IsInternal(name)) return false;
    pp::VarDictionary entry;
    entry.Set("constantId", static_cast<int32_t>(id));
    entry.Set("value", constant.value);
    entry.Set("increment", constant.increment);
    entry.Set("digits", constant.num_places);
    entry.Set("editable", constant.editable);
    entry.Set("name", name);
    entry.Set("units", constant.units ? constant.units : "");
    constants.Append(entry);
    return false;
  });
  return constants;
}

uint32_t CalcConstantStore::AddUserConstant(const pp::VarDictionary& dictionary) {
  if (!HasNameAndValue(dictionary)) {
    Log(LogLevel::kWarning,
        "User constant dictionary missing required properties (value and/or name)");
    return 0;
  }
  const std::string name = dictionary.Get("name").AsString();
  const ConstantRecord constant(dictionary);
  if (IsInternal(name)) {
    // Ids 0 and 0 make the value count for all data sets and columns. The result is 0 even when
    // this works, because an internal constant has no id in the document.
    if (!SetInternalConstant(name, 0, 0, constant.record.value))
      Log(LogLevel::kWarning, "Unable to set internal constant '%s'", name.c_str());
    return 0;
  }

  const uint32_t documentId = mWorld.GetExperimentId();
  // The name is the key of the cache, so two constants of one name would share an entry there.
  if (IsNameTaken(documentId, name)) return 0;
  const uint32_t id = qor_udm_math_constant_add(documentId, &constant.record);
  if (!id) {
    Log(LogLevel::kWarning, "could not add constant '%s' to udm for experiment %u", name.c_str(),
        documentId);
    return 0;
  }
  // The cache is filled after the document has taken the constant, so a refused one leaves no
  // value behind.
  MutexLock lock(mMutex);
  mUserConstants[name] = constant.record.value;
  return id;
}

bool CalcConstantStore::ChangeUserConstant(const pp::VarDictionary& dictionary) {
  if (!HasNameAndValue(dictionary) || !dictionary.HasKey("constantId")) {
    Log(LogLevel::kWarning,
        "User constant dictionary missing required properties (constantId, value and/or name)");
    return false;
  }
  const auto id = static_cast<uint32_t>(dictionary.Get("constantId").AsInt());
  const ConstantRecord constant(dictionary);
  // Read before the record is overwritten: afterwards the document no longer knows the old name,
  // which the cache and the check of formulas need.
  const std::string oldName = GetUserConstantName(id);
  const std::string name = constant.record.name;
  // A name that stays the same isn't checked, as the walk would find this very constant and call
  // it a duplicate.
  if (name != oldName && (IsInternal(name) || IsNameTaken(mWorld.GetExperimentId(), name)))
    return false;
  if (!qor_udm_math_constant_set_info(mWorld.GetExperimentId(), id, &constant.record)) return false;
  {
    MutexLock lock(mMutex);
    // Both steps happen under one lock, so that no reader finds the old entry gone and the new one
    // still absent. With an unchanged name they just replace the value.
    mUserConstants.erase(oldName);
    mUserConstants[name] = constant.record.value;
  }
  // Formulas that still use the old name have lost their value; who asked for the change sees to
  // the new one.
  if (oldName != name) mWorld.CheckCalcColumnsForConstant(oldName);
  return true;
}

bool CalcConstantStore::DeleteUserConstant(uint32_t constantId) {
  // The name has to be fetched while the document still has the constant; it is the key for the
  // cache below.
  const std::string name = GetUserConstantName(constantId);
  if (!qor_udm_math_constant_remove(mWorld.GetExperimentId(), constantId)) return false;
  MutexLock lock(mMutex);
  // Otherwise GetUserConstant would go on answering from the cache.
  mUserConstants.erase(name);
  return true;
}

double CalcConstantStore::GetUserConstant(const std::string& name) const {
  {
    MutexLock lock(mMutex);
    const auto known = mUserConstants.find(name);
    if (known != mUserConstants.end()) return known->second;
  }
  double value = kNaN;
  bool found = false;
  VisitConstants(mWorld.GetExperimentId(), [&](uint32_t, const _QorUdmMathConstant& constant) {
    found = NameOf(constant) == name;
    if (found) value = constant.value;
    return found;
  });
  // A miss isn't cached. Such a name is looked up in the document again next time, and is found
  // once it has been added.
  if (!found) return kNaN;
  MutexLock lock(mMutex);
  // Somebody may have changed the constant meanwhile, and then knows better.
  return mUserConstants.try_emplace(name, value).first->second;
}

std::string CalcConstantStore::GetUserConstantName(uint32_t constantId) const {
  _QorUdmMathConstant constant;
  if (!qor_udm_math_constant_get_info(mWorld.GetExperimentId(), constantId, &constant)) return "";
  const std::string name = NameOf(constant);
  // The name was copied above, before the record that owns the text is destroyed.
  qor_udm_math_constant_destroy(&constant);
  return name;
}

void CalcConstantStore::ClearUserConstantCache() {
  MutexLock lock(mMutex);
  mUserConstants.clear();
}

// ---- internal constants

bool CalcConstantStore::SetInternalConstant(const std::string& name, uint32_t dataSetId,
                                            uint32_t columnId, double value) {
  if (!IsInternal(name)) {
    Log(LogLevel::kWarning, "internal constants must start with '$__', got '%s'", name.c_str());
    return false;
  }
  {
    MutexLock lock(mMutex);
    mInternalConstants[{name, dataSetId, columnId}] = value;
  }
  // The lock has ended by now, because this call comes back to SetInternalConstant, which takes it
  // again. It comes back with another name, so it doesn't go round a second time.
  if (name == kSamplingInterval) AdjustRateBasedDerivativePoints(dataSetId, value);
  return true;
}

bool CalcConstantStore::GetInternalConstant(const std::string& name, uint32_t dataSetId,
                                            uint32_t columnId, double& value) const {
  // From the most particular to the most general.
  const std::pair<Key, const char*> attempts[] = {{{name, dataSetId, columnId}, "dataset-specific"},
                                                  {{name, dataSetId, 0}, "column-agnostic"},
                                                  {{name, 0, 0}, "dataset-agnostic"}};
  const char* found = nullptr;
  {
    MutexLock lock(mMutex);
    // For data set 5 and column 7 the keys are (5, 7), (5, 0) and (0, 0); the first that exists
    // wins.
    for (const auto& [key, scope] : attempts) {
      const auto entry = mInternalConstants.find(key);
      if (entry != mInternalConstants.end()) {
        value = entry->second;
        found = scope;
        break;
      }
      // Without a data set there is nothing more general to fall back to, so just the first key is
      // tried.
      if (!dataSetId) break;
    }
  }
  if (found) {
    Log("%s, %d: found %s '%s': %f", __func__, __LINE__, found, name.c_str(), value);
    return true;
  }
  value = kNaN;
  if (dataSetId) {
    Log("%s, %d: constant '%s' not found", __func__, __LINE__, name.c_str());
  } else {
    Log("%s, %d: dataset-agnostic '%s' requested but not found", __func__, __LINE__, name.c_str());
  }
  return false;
}

void CalcConstantStore::ClearInternalConstants() {
  MutexLock lock(mMutex);
  mInternalConstants.clear();
}

// The values are read through member pointers from a default-constructed PhotogateTimingParams, so
// its initial values are the defaults here.
void CalcConstantStore::SetGateDefaults() {
  for (const GateConstant& gate : kGateConstants)
    SetInternalConstant(gate.name, 0, 0, PhotogateTimingParams().*gate.measure);
}

// SetInternalConstant refuses names without the prefix, so for an ordinary name the first step
// finds nothing and the user constants decide.
double CalcConstantStore::GetConstant(const std::string& name, uint32_t dataSetId,
                                      uint32_t columnId) const {
  double value;
  Log("%s, %d: trying '%s' against internal constants", __func__, __LINE__, name.c_str());
  if (GetInternalConstant(name, dataSetId, columnId, value)) {
    Log("%s, %d: found internal constant '%s': %f", __func__, __LINE__, name.c_str(), value);
    return value;
  }
  Log("%s, %d: trying '%s' against user constants", __func__, __LINE__, name.c_str());
  value = GetUserConstant(name);
  Log("%s, %d: found user constant '%s': %f", __func__, __LINE__, name.c_str(), value);
  return value;
}

void CalcConstantStore::AdjustRateBasedDerivativePoints(uint32_t dataSetId, double interval) {
  // The interval is a divisor below. The number of points stays as it was.
  if (interval == 0.0) {
    Log(LogLevel::kWarning, "illegal 0 collection delta");
    return;
  }
  // The document's number is meant for 25 samples a second. The window needs an odd number.
  const double points = mWorld.GetHost().GetDerivativePoints() / (25.0 * interval);
  // With 7 points in the document, an interval of 0.02 gives 7 / 0.5 = 14, and setting the lowest
  // bit makes that 15. An interval of 0.1 gives 2.8, which rounds to 3, and one of 1 gives 0.28,
  // which becomes 1.
  const int32_t odd = SaturateCast<int32_t>(std::round(points)) | 1;
  Log("setting $__rateBasedDerivativePts to %d for dataset %u; delta %f", odd, dataSetId, interval);
  SetInternalConstant(kRateBasedPoints, dataSetId, 0, odd);
}

void CalcConstantStore::UpdateRateBasedDerivativePoints() {
  // The ids are collected first, since adjusting writes to the map that is being walked here and
  // takes the mutex itself.
  std::vector<uint32_t> dataSetIds;
  {
    MutexLock lock(mMutex);
    for (const auto& entry : mInternalConstants)
      if (std::get<0>(entry.first) == kRateBasedPoints)
        dataSetIds.push_back(std::get<1>(entry.first));
  }
  for (const uint32_t dataSetId : dataSetIds) {
    double interval;
    // A data set without an interval of its own gets the one stored for all data sets, if there is
    // one.
    if (GetInternalConstant(kSamplingInterval, dataSetId, 0, interval)) {
      AdjustRateBasedDerivativePoints(dataSetId, interval);
    } else {
      Log(LogLevel::kWarning, "Unable to fetch $__dcDelta");
    }
  }
}

}  // namespace qor
