// What belongs to a graph's record: its auxiliary graphs, and the info boxes on it.

#include <algorithm>
#include <span>
#include <vector>

#include "src/experiment/DHelper.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmFields.h"
#include "src/experiment/UdmGraphObject.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// Both FFT converters use this table, ValueOfName for reading and NameOfValue for writing, so a
// changed name changes what is accepted and what is written alike.
constexpr const char* kWindows[] = {"NONE", "WINDOW_HANN", "WINDOW_BARTLET", "WINDOW_WELCH"};

// Ties a dictionary key to the member that holds its id. ReadBindings and WriteBindings take the
// same table, so the keys of the two directions can't drift apart.
template <class Binding>
struct BindingField {
  const char* key;
  uint32_t Binding::*id;
};
constexpr BindingField<_QorUdmFFTColumnBinding> kFFTBinding[] = {
    {"inputBaseId", &_QorUdmFFTColumnBinding::input_base_column_id},
    {"inputTraceId", &_QorUdmFFTColumnBinding::input_trace_column_id},
    {"outputBaseId", &_QorUdmFFTColumnBinding::output_base_column_id},
    {"outputTraceId", &_QorUdmFFTColumnBinding::output_trace_column_id},
};
constexpr BindingField<_QorUdmHistogramColumnBinding> kHistogramBinding[] = {
    {"inputColumn", &_QorUdmHistogramColumnBinding::input_column_id},
    {"outputBaseId", &_QorUdmHistogramColumnBinding::output_base_column_id},
    {"outputTraceId", &_QorUdmHistogramColumnBinding::output_trace_column_id},
};

// Replaces the record's bindings. Anything but an array leaves them as they are.
template <class Info, class Binding, size_t kFields>
void ReadBindings(const DHelper& settings, Info& info,
                  const BindingField<Binding> (&fields)[kFields]) {
  const pp::Var value = settings.Get("columnBindings", true);
  if (!value.is_array()) return;
  const pp::VarArray array(value);
  // Gathered aside first: if an element throws a DHelper::Error, info still has its old array and
  // the count that goes with it.
  std::vector<Binding> bindings;
  for (uint32_t i = 0; i < array.GetLength(); ++i) {
    const DHelper element(array.Get(i));
    // The new element is value-initialised, so in a plain struct a member that the table doesn't
    // list is 0 rather than garbage.
    Binding& binding = bindings.emplace_back();
    for (const auto& field : fields)
      binding.*field.id = static_cast<uint32_t>(element.GetInt(field.key, true));
  }
  // Array and count belong together, since WriteBindings builds its span from both. Changing one
  // without the other would make it read past the end or lose bindings.
  SetUdmArray(info.bindings, std::span<const Binding>(bindings));
  info.binding_count = static_cast<uint32_t>(bindings.size());
}

template <class Info, class Binding, size_t kFields>
pp::VarArray WriteBindings(const Info& info, const BindingField<Binding> (&fields)[kFields]) {
  pp::VarArray array;
  for (const Binding& binding : std::span<const Binding>(info.bindings, info.binding_count)) {
    pp::VarDictionary element;
    // Ids are unsigned in the record but signed in the dictionary. The casts undo each other:
    // 4294967295 goes out as -1, and the cast in ReadBindings turns -1 into 4294967295 again.
    for (const auto& field : fields)
      element.Set(field.key, static_cast<int32_t>(binding.*field.id));
    array.Append(element);
  }
  return array;
}

// Runs a converter. What is missing or wrong ends it, with a line in the log.
template <class Read>
bool TryRead(const pp::Var& dictionary, const Read& read) {
  // Values that `read` assigned before the error stay in the record, so a result of false doesn't
  // mean that the record is unchanged. Exceptions of other types pass through to the caller.
  try {
    read(DHelper(dictionary));
    return true;
  } catch (const DHelper::Error& error) {
    Log(error.Description());
    return false;
  }
}

// Moves the info box of an object, if it is one of this kind; `done` says whether that was stored.
template <class Object, class Adjust>
bool MoveInfoBox(QorUdmDocumentId documentId, unsigned id, const pp::VarDictionary& params,
                 bool& done, const Adjust& adjust) {
  Object object(documentId, 0, id);
  // False tells the caller to try the next kind of object. Once the fetch has worked the result is
  // true, even if Change fails; that failure shows in `done` alone.
  if (!object.Fetch()) return false;
  // The result is ignored on purpose of the flow below: without an "infoBox" the position stays,
  // but `adjust` and Change still run, so params that hold just "showUncertainty" take effect.
  Udm::ImportInfoBoxFromDictionary(params, object.info->info_box);
  adjust(*object.info);
  done = object.Change();
  return true;
}

}  // namespace

bool Udm::AddAssociationToGraph(unsigned graphId, _QorUdmGraphInfo& graph) {
  const std::span<const uint32_t> present(graph.assoc_graph_ids, graph.assoc_graph_count);
  // An id is held once at most. With 4 and 7 present, adding 7 returns false and leaves the record
  // alone; adding 9 gives 4, 7, 9 and a count of 3.
  if (std::ranges::find(present, graphId) != present.end()) return false;
  // `present` looks into the record's own array, so the ids are copied out before SetUdmArray
  // gives the record a new one.
  std::vector<uint32_t> ids(present.begin(), present.end());
  ids.push_back(graphId);
  SetUdmArray(graph.assoc_graph_ids, std::span<const uint32_t>(ids));
  graph.assoc_graph_count = static_cast<uint32_t>(ids.size());
  return true;
}

bool Udm::RemoveAssociationFromGraph(unsigned graphId, _QorUdmGraphInfo& graph) {
  const std::span<const uint32_t> present(graph.assoc_graph_ids, graph.assoc_graph_count);
  std::vector<uint32_t> ids(present.begin(), present.end());
  const auto found = std::ranges::find(ids, graphId);
  if (found == ids.end()) return false;
  // Erases a single entry, which is enough because AddAssociationToGraph lets no duplicates in.
  // The others keep their order: 4, 7, 9 without 7 is 4, 9. Removing the last id stores an empty
  // span and a count of 0.
  ids.erase(found);
  SetUdmArray(graph.assoc_graph_ids, std::span<const uint32_t>(ids));
  graph.assoc_graph_count = static_cast<uint32_t>(ids.size());
  return true;
}

bool Udm::ConvertDictToFFTInfo(const pp::Var& dictionary, _QorUdmFFTInfo& info) {
  return TryRead(dictionary, [&](const DHelper& settings) {
    info.remove_linear_trend = settings.GetBoolean("removeLinearTrend", true);
    settings.EvalString("windowType", [&](const std::string& name) {
      // An unknown name leaves window_type as it was, and the callback reports it to EvalString by
      // returning false.
      const auto type = ValueOfName(name, kWindows);
      if (type) info.window_type = *type;
      return type.has_value();
    });
    info.restrict_range = settings.GetBoolean("restrictRange", true);
    info.range_min = settings.GetDouble("rangeMin", true);
    info.range_max = settings.GetDouble("rangeMax", true);
    // Read last, so an error in one of the settings above leaves the bindings untouched.
    ReadBindings(settings, info, kFFTBinding);
  });
}

pp::Var Udm::ConvertFFTInfoToDict(const _QorUdmFFTInfo& info) {
  pp::VarDictionary dictionary;
  dictionary.Set("removeLinearTrend", info.remove_linear_trend);
  dictionary.Set("windowType", NameOfValue(info.window_type, kWindows, "none"));
  dictionary.Set("restrictRange", info.restrict_range);
  dictionary.Set("rangeMin", info.range_min);
  dictionary.Set("rangeMax", info.range_max);
  dictionary.Set("columnBindings", WriteBindings(info, kFFTBinding));
  return dictionary;
}

bool Udm::ConvertDictToHistogramInfo(const pp::Var& dictionary, _QorUdmHistogramInfo& info) {
  return TryRead(dictionary, [&](const DHelper& settings) {
    info.bin_width = settings.GetDouble("binWidth", true);
    info.bin_start = settings.GetDouble("binStart", true);
    info.range_min = settings.GetDouble("rangeMin", true);
    info.range_max = settings.GetDouble("rangeMax", true);
    ReadBindings(settings, info, kHistogramBinding);
  });
}

// The keys must stay those that ConvertDictToHistogramInfo reads, or a record written here can't
// be read back.
pp::Var Udm::ConvertHistogramInfoToDict(const _QorUdmHistogramInfo& info) {
  pp::VarDictionary dictionary;
  dictionary.Set("binWidth", info.bin_width);
  dictionary.Set("binStart", info.bin_start);
  dictionary.Set("rangeMin", info.range_min);
  dictionary.Set("rangeMax", info.range_max);
  dictionary.Set("columnBindings", WriteBindings(info, kHistogramBinding));
  return dictionary;
}

void Udm::ExportInfoBoxToDictionary(pp::VarDictionary& target, const _QorUdmInfoBoxInfo& info) {
  pp::VarDictionary box;
  box.Set("x", info.position_x);
  box.Set("y", info.position_y);
  box.Set("isCollapsed", info.collapsed);
  // The box has a dictionary of its own, so that "x" and "y" can't clash with other keys of
  // `target`. An "infoBox" that is already there is replaced.
  target.Set("infoBox", box);
}

bool Udm::ImportInfoBoxFromDictionary(const pp::VarDictionary& source, _QorUdmInfoBoxInfo& info) {
  const pp::Var value = source.Get("infoBox");
  if (!value.is_dictionary()) {
    Log("UdmInfoBox: could not find 'infoBox' dictionary in params.");
    return false;
  }
  const DHelper box(value);
  // The present value serves as the fallback, so a partial box works: one with just "x" moves the
  // box sideways and keeps its height and collapsed state.
  info.position_x = box.GetDouble("x", false, info.position_x);
  info.position_y = box.GetDouble("y", false, info.position_y);
  info.collapsed = box.GetBoolean("isCollapsed", false, info.collapsed);
  return true;
}

bool Udm::SetInfoboxInfo(QorUdmDocumentId documentId, unsigned objectId,
                         const pp::VarDictionary& params) {
  bool done = false;
  const auto nothing = [](auto&) {};
  // "showUncertainty" is looked up in the params themselves, next to "infoBox" and not inside it.
  const auto setUncertainty = [&params](_QorUdmFunctionInfo& info) {
    info.show_uncertainty =
        DHelper(params).GetBoolean("showUncertainty", false, info.show_uncertainty);
  };
  // The id doesn't tell the kind of object, so the kinds are tried in turn. The first that can be
  // fetched ends the search, and `done` then holds whether its change was stored.
  if (MoveInfoBox<UdmFunctionInfo>(documentId, objectId, params, done, setUncertainty) ||
      MoveInfoBox<UdmIntegralInfo>(documentId, objectId, params, done, nothing) ||
      MoveInfoBox<UdmStatisticsInfo>(documentId, objectId, params, done, nothing)) {
    return done;
  }
  // Manual fits are tried last and through the page functions, as they have no object class in the
  // list above.
  UdmRecord<_QorUdmManualFitInfo, qor_udm_manual_fit_destroy> fit;
  if (!qor_udm_page_manual_fit_get(documentId, objectId, &*fit)) {
    Log(LogLevel::kError, "Could not find an infobox instance that matches the id %d.",
        static_cast<int>(objectId));
    return false;
  }
  ImportInfoBoxFromDictionary(params, fit->info_box);
  // Names the info box as the part to store, which is the one part changed here.
  fit->mask = kQorUdmManualFitMaskInfoBox;
  return qor_udm_page_manual_fit_set(documentId, objectId, &*fit);
}

}  // namespace qor
