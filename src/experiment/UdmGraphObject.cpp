/*
 * Reads, writes and changes the objects that belong to a graph: curve fits, integrals, peak
 * integrals and statistics. A shared template does the loading, adding, changing and removing
 * through a table of library functions for each record type, while the classes for the four kinds
 * convert between records and dictionaries. Their constructors first call ReadPlace() for the ids,
 * columns and range and then read what is particular to the kind. GetDictionary() needs an id
 * other than 0, which comes from a dictionary or from FetchNth().
 */
#include "src/experiment/UdmGraphObject.h"

#include <optional>
#include <span>
#include <stdexcept>
#include <vector>

#include "src/experiment/DHelper.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The caller passes its own name and __LINE__, so the message points to the place that refused the
// value and not to this helper.
[[noreturn]] void ThrowInvalid(const char* where, int line, const char* what) {
  throw std::invalid_argument(std::string(where) + ", " + std::to_string(line) + ": Invalid " +
                              what + " configuration");
}

pp::VarDictionary RequireDictionary(const pp::Var& value, const char* where, int line,
                                    const char* what) {
  if (!value.is_dictionary()) ThrowInvalid(where, line, what);
  return pp::VarDictionary(value);
}

// A dictionary with what the client gets of every kind.
template <class Record>
pp::VarDictionary WritePlace(const Record& record, unsigned id, const char* idKey,
                             const char* minKey = "min", const char* maxKey = "max") {
  pp::VarDictionary dictionary;
  dictionary.Set(idKey, static_cast<int32_t>(id));
  dictionary.Set("baseColumnId", static_cast<int32_t>(record.base_column_id));
  dictionary.Set("traceColumnId", static_cast<int32_t>(record.trace_column_id));
  // The range is nested here, whereas ReadPlace() takes "xMin" and "xMax" from the top level. A
  // dictionary sent to the client therefore can't be read back as it is.
  pp::VarDictionary range;
  range.Set(minKey, record.range_min);
  range.Set(maxKey, record.range_max);
  dictionary.Set("range", range);
  return dictionary;
}

// ---- curve fits

constexpr uint32_t kInverseSquared = 12;
// The record keeps the exponent as a second coefficient, but the client's model has it fixed and
// knows just the first. SetCoefficients() adds it and GetDictionary() takes it off again.
constexpr double kInversePower = 2.0;

// The client's models. Any other name is that of a custom fit.
constexpr struct {
  // Stored as equation_type and compared with QorUdmEqType on the way back, so these numbers must
  // agree with the library's.
  uint32_t type;
  const char* name;
} kModels[] = {
    {3, "PROPORTIONAL"},    {5, "INVERSE"},
    {6, "LINEAR"},          {7, "QUADRATIC"},
    {10, "POWER"},          {kInverseSquared, "INVERSE_SQUARED"},
    {20, "NATURAL_LOG"},    {24, "NATURAL_EXPONENT"},
    {32, "SINE"},           {33, "COSINE"},
    {34, "COSINE_SQUARED"},
};

// The expression that the document's user has stored under the name.
std::optional<std::string> FindCustomFit(QorUdmDocumentId documentId, const std::string& name) {
  // The record is released on return, so the expression is handed out as a string of its own. If a
  // name occurs twice, the first one counts.
  UdmRecord<_QorUdmCustomFits, qor_udm_custom_fits_destroy> fits;
  if (!qor_udm_get_custom_curve_fits(documentId, &*fits)) return std::nullopt;
  for (size_t i = 0; i < fits->count; ++i)
    if (name == UdmText(fits->names[i])) return UdmText(fits->expressions[i]);
  return std::nullopt;
}

void SetFitType(const std::string& name, QorUdmDocumentId documentId, _QorUdmFunctionInfo& info) {
  // The client's models come first, so a custom fit called "LINEAR" can't be reached by that name.
  for (const auto& model : kModels) {
    if (name == model.name) {
      info.equation_type = model.type;
      return;
    }
  }
  // The type is custom even if the document has no fit of that name; name and equation are then
  // left as they were.
  info.equation_type = kQorUdmEqCustom;
  if (const auto expression = FindCustomFit(documentId, name)) {
    SetUdmText(info.name, name);
    SetUdmText(info.equation, *expression);
  }
}

void SetCoefficients(const pp::VarArray& array, _QorUdmFunctionInfo& info) {
  std::vector<double> coefficients;
  for (uint32_t i = 0; i < array.GetLength(); ++i) coefficients.push_back(array.Get(i).AsDouble());
  // For an inverse square fit the client sends one value: 5 becomes the pair 5, 2 with a count of
  // 2. If two values come, they are kept as they are. The type must have been set by now.
  if (info.equation_type == kInverseSquared && coefficients.size() == 1)
    coefficients.push_back(kInversePower);
  info.coefficient_count = static_cast<uint32_t>(coefficients.size());
  SetUdmArray(info.coefficients, std::span<const double>(coefficients));
  // The client's uncertainties aren't read. The array is filled with zeros to the same length as
  // the coefficients, because one count serves for both.
  SetUdmArray(info.uncertainties,
              std::span<const double>(std::vector<double>(coefficients.size(), 0.0)));
}

pp::VarArray ToArray(const double* values, uint32_t count) {
  pp::VarArray array;
  // A missing array gives zeros, so the result has the length the caller asked for either way.
  for (uint32_t i = 0; i < count; ++i) array.Append(values ? values[i] : 0.0);
  return array;
}

}  // namespace

// ---- what all kinds do alike

#define FUNCTIONS(family)                                                              \
  family##_add, family##_set_info, family##_remove, family##_get_info, family##_count, \
      family##_get_nth

// These specializations must stand before the first use of kCalls in the methods below. The macro
// fills the entries by position (add, change, remove, fetch, count, nth), so its order must follow
// the fields of UdmGraphObjectCalls. The name in front appears in log messages.
template <>
constinit const UdmGraphObjectCalls<_QorUdmFunctionInfo>
    UdmGraphObject<_QorUdmFunctionInfo, qor_udm_function_info_destroy>::kCalls = {
        "fitId", FUNCTIONS(qor_udm_page_graph_function_model)};
template <>
constinit const UdmGraphObjectCalls<_QorUdmIntegralInfo>
    UdmGraphObject<_QorUdmIntegralInfo, qor_udm_integral_info_destroy>::kCalls = {
        "integralId", FUNCTIONS(qor_udm_page_graph_integral)};
template <>
constinit const UdmGraphObjectCalls<_QorUdmGCIntegralInfo>
    UdmGraphObject<_QorUdmGCIntegralInfo, qor_udm_gc_integral_info_destroy>::kCalls = {
        "integralId", FUNCTIONS(qor_udm_page_graph_gc_integral)};
template <>
constinit const UdmGraphObjectCalls<_QorUdmStatisticsInfo>
    UdmGraphObject<_QorUdmStatisticsInfo, qor_udm_statistics_info_destroy>::kCalls = {
        "statisticsId", FUNCTIONS(qor_udm_page_graph_statistics)};

#undef FUNCTIONS

template <class Record, void (*Destroy)(Record*)>
bool UdmGraphObject<Record, Destroy>::Fetch() {
  // The object is found by document and id alone; graphId plays no part. What the record held
  // before is replaced.
  if (kCalls.fetch(documentId, id, info.Clear())) return true;
  Log("%s: failed to get info for %s %u", "FetchDictionary", kCalls.idName, id);
  return false;
}

template <class Record, void (*Destroy)(Record*)>
pp::VarDictionary UdmGraphObject<Record, Destroy>::FetchDictionary() {
  return Fetch() ? GetDictionary() : pp::VarDictionary();
}

template <class Record, void (*Destroy)(Record*)>
bool UdmGraphObject<Record, Destroy>::FetchNth(unsigned n) {
  // Sets id even on failure; 0 means that the graph has no such object, and nothing is fetched
  // then.
  id = kCalls.nth(documentId, graphId, n);
  return id != 0 && Fetch();
}

template <class Record, void (*Destroy)(Record*)>
unsigned UdmGraphObject<Record, Destroy>::Count(QorUdmDocumentId documentId, unsigned graphId) {
  return kCalls.count(documentId, graphId);
}

template <class Record, void (*Destroy)(Record*)>
unsigned UdmGraphObject<Record, Destroy>::Add() const {
  // The new id is only returned. This object's own id doesn't change, so a caller who goes on
  // using it must store the id there.
  return kCalls.add(documentId, graphId, &*info);
}

template <class Record, void (*Destroy)(Record*)>
bool UdmGraphObject<Record, Destroy>::Change() const {
  return kCalls.change(documentId, id, &*info);
}

template <class Record, void (*Destroy)(Record*)>
bool UdmGraphObject<Record, Destroy>::Remove() {
  if (!kCalls.remove(documentId, id)) {
    Log("Failed to modify graph %d", static_cast<int>(id));
    return false;
  }
  // With id 0 a later GetDictionary() throws instead of describing an object that is gone.
  id = 0;
  return true;
}

template <class Record, void (*Destroy)(Record*)>
void UdmGraphObject<Record, Destroy>::ReadPlace(const pp::VarDictionary& dictionary,
                                                const char* idKey) {
  const DHelper values(dictionary);
  // Ids are unsigned in the library but travel as signed integers in the dictionary; the cast
  // turns them back.
  const auto readId = [&](const char* key) {
    return static_cast<uint32_t>(values.GetInt(key, false));
  };
  // documentId has to be set here, before the rest of a constructor runs: a curve fit looks up
  // custom fits in that document.
  documentId = readId("experimentId");
  graphId = readId("graphId");
  id = readId(idKey);
  info->base_column_id = readId("baseColumnId");
  info->trace_column_id = readId("traceColumnId");
  info->range_min = values.GetDouble("xMin", false);
  info->range_max = values.GetDouble("xMax", false);
}

// The method bodies are in this file, so the four instantiations are made here for the code
// elsewhere that uses them.
template class UdmGraphObject<_QorUdmFunctionInfo, qor_udm_function_info_destroy>;
template class UdmGraphObject<_QorUdmIntegralInfo, qor_udm_integral_info_destroy>;
template class UdmGraphObject<_QorUdmGCIntegralInfo, qor_udm_gc_integral_info_destroy>;
template class UdmGraphObject<_QorUdmStatisticsInfo, qor_udm_statistics_info_destroy>;

// ---- curve fits

UdmFunctionInfo::UdmFunctionInfo(const pp::Var& value) {
  const auto dictionary = RequireDictionary(value, "UdmFunctionInfo", __LINE__, "function");
  ReadPlace(dictionary, "fitId");
  const DHelper values(dictionary);
  info->curve_fit_method = true;
  info->rmse = values.GetDouble("rmse", false);
  info->correlation = values.GetDouble("correlation", false);
  info->show_uncertainty = values.GetBoolean("showUncertainty", false);
  Udm::ImportInfoBoxFromDictionary(dictionary, info->info_box);
  // Must come before the coefficients, since SetCoefficients() looks at the equation type. Without
  // a name the type stays as it is.
  if (const pp::Var name = dictionary.Get("fitType"); name.is_string())
    SetFitType(name.AsString(), documentId, *info);
  SetCoefficients(values.GetArray("coeffs", false), *info);
}

pp::VarDictionary UdmFunctionInfo::GetDictionary() const {
  if (id == 0) ThrowInvalid(__func__, __LINE__, "function model");
  uint32_t count = info->coefficient_count;
  // The library's equation allows any exponent, the client's model only 2. Coefficients 5, 2 go
  // out as 5 alone, while 5, 3 throws, which AddObjects() logs before going on with the next fit.
  if (info->equation_type == kInverseSquared) {
    if (count >= 2 && info->coefficients[1] != kInversePower) {
      throw std::domain_error(
          "Generic equation QOR_UDM_EQ_AdivXpowB is not supported, only inverse power of two");
    }
    // Leaves 1 if there is a coefficient and 0 if there is none, which drops the exponent and its
    // uncertainty.
    count = count != 0;
  }
  std::string type = TranslateUdmFitType(static_cast<QorUdmEqType>(info->equation_type));
  // The fit's own name is given only while the document still has a custom fit of that name.
  // Otherwise the client gets "CUSTOM", as it couldn't look the name up.
  if (info->equation_type == kQorUdmEqCustom && FindCustomFit(documentId, UdmText(info->name)))
    type = UdmText(info->name);
  pp::VarDictionary dictionary = WritePlace(*info, id, "fitId");
  dictionary.Set("fitType", type);
  dictionary.Set("rmse", info->rmse);
  dictionary.Set("correlation", info->correlation);
  dictionary.Set("showUncertainty", info->show_uncertainty);
  // A fit without coefficients gets neither of the two keys, rather than empty arrays.
  if (count != 0) {
    dictionary.Set("coeffs", ToArray(info->coefficients, count));
    dictionary.Set("uncertanties", ToArray(info->uncertainties, count));
  }
  Udm::ExportInfoBoxToDictionary(dictionary, info->info_box);
  return dictionary;
}

std::string UdmFunctionInfo::TranslateUdmFitType(QorUdmEqType type) {
  for (const auto& model : kModels)
    if (type == model.type) return model.name;
  if (type == kQorUdmEqCustom) return "CUSTOM";
  // Both cases end as "NONE", but a fit without an equation is normal and isn't logged.
  if (type != kQorUdmEqNone) Log("unsupported udm fit type %u", type);
  return "NONE";
}

// ---- integrals

UdmIntegralInfo::UdmIntegralInfo(const pp::Var& value) {
  const auto dictionary = RequireDictionary(value, "UdmIntegralInfo", __LINE__, "integral");
  ReadPlace(dictionary, "integralId");
  Udm::ImportInfoBoxFromDictionary(dictionary, info->info_box);
}

pp::VarDictionary UdmIntegralInfo::GetDictionary() const {
  // An id of 0 means that the integral isn't in the document, so there is nothing the client could
  // refer to.
  if (id == 0) ThrowInvalid(__func__, __LINE__, "integral");
  pp::VarDictionary dictionary = WritePlace(*info, id, "integralId");
  Udm::ExportInfoBoxToDictionary(dictionary, info->info_box);
  return dictionary;
}

// ---- peak integrals

UdmGCIntegralInfo::UdmGCIntegralInfo(const pp::Var& value) {
  const auto dictionary = RequireDictionary(value, "UdmGCIntegralInfo", __LINE__, "gc integral");
  ReadPlace(dictionary, "integralId");
  const DHelper values(dictionary);
  // Without a name compound_name isn't set here. Change() relies on that to tell a name that
  // wasn't sent from an empty one.
  if (const pp::Var name = dictionary.Get("name"); name.is_string())
    SetUdmText(info->compound_name, name.AsStringView());
  info->peak_number = values.GetInt("peakNumber", false);
  info->group_leftmost_id = static_cast<uint32_t>(values.GetInt("leftmostId", false));
  info->group_rightmost_id = static_cast<uint32_t>(values.GetInt("rightmostId", false));
  info->baseline_intercept = values.GetDouble("baselineIntercept", false);
  info->baseline_slope = values.GetDouble("baselineSlope", false);
}

pp::VarDictionary UdmGCIntegralInfo::GetDictionary() const {
  if (id == 0) ThrowInvalid(__func__, __LINE__, "integral");
  // The range is nested as for the other kinds, but its keys are "xMin" and "xMax" instead of
  // "min" and "max".
  pp::VarDictionary dictionary = WritePlace(*info, id, "integralId", "xMin", "xMax");
  dictionary.Set("graphId", static_cast<int32_t>(graphId));
  dictionary.Set("peakNumber", info->peak_number);
  dictionary.Set("peakName", UdmText(info->compound_name));
  dictionary.Set("leftmostId", static_cast<int32_t>(info->group_leftmost_id));
  dictionary.Set("rightmostId", static_cast<int32_t>(info->group_rightmost_id));
  dictionary.Set("baselineIntercept", info->baseline_intercept);
  dictionary.Set("baselineSlope", info->baseline_slope);
  return dictionary;
}

bool UdmGCIntegralInfo::Change() const {
  // With a name in the record the shared version will do. Without one, the stored name is fetched
  // first, so that changing the baseline, say, doesn't lose it.
  if (info->compound_name) return UdmGraphObject::Change();
  UdmGCIntegralInfo stored(documentId, graphId, id);
  if (!stored.Fetch()) return false;
  // A plain copy that borrows its pointers from info and stored. It must not be destroyed as a
  // record, and stored has to live until the call below is done.
  _QorUdmGCIntegralInfo record = *info;
  // An empty text stands in if the document has no name either, so the library gets a valid
  // pointer in both cases.
  record.compound_name = stored.info->compound_name ? stored.info->compound_name : "";
  return qor_udm_page_graph_gc_integral_set_info(documentId, id, &record);
}

// ---- statistics

UdmStatisticsInfo::UdmStatisticsInfo(const pp::Var& value) {
  const auto dictionary = RequireDictionary(value, "UdmStatisticsInfo", __LINE__, "statistics");
  ReadPlace(dictionary, "statsId");
  // Place and info box are what a client can set; no computed figures are read from the
  // dictionary.
  Udm::ImportInfoBoxFromDictionary(dictionary, info->info_box);
}

pp::VarDictionary UdmStatisticsInfo::GetDictionary() const {
  if (id == 0) ThrowInvalid(__func__, __LINE__, "statistics");
  pp::VarDictionary dictionary = WritePlace(*info, id, "statisticId");
  Udm::ExportInfoBoxToDictionary(dictionary, info->info_box);
  return dictionary;
}

}  // namespace qor
