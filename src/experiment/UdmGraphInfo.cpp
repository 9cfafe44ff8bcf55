/*
 * Translates graphs and their traces between the client's dictionaries and the records of the UDM
 * library, and applies changes to a document. The constructor fills a record from a dictionary and
 * collects mask bits for what it found; Add(), Change() or AddAux() then pass the record on. In
 * the other direction FetchNth() or FetchDictionary() loads the record and GetDictionary() writes
 * it out, with traces and other objects when the experiment is found. Tables of key, member and
 * mask bit drive both directions for the simple fields. Auxiliary graphs hang on their parent's
 * list of associated ids, which AddAux() and RemoveAux() update.
 */
#include "src/experiment/UdmGraphInfo.h"

#include <cmath>
#include <exception>
#include <span>
#include <stdexcept>
#include <vector>

#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmFields.h"
#include "src/experiment/UdmGraphObject.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The fields that the client reads and writes as they are, with the bit that a change sets. One bit
// may stand for several fields, which are then written together.
template <class Value>
struct Field {
  const char* key;
  Value _QorUdmGraphInfo::*value;
  // A change writes whatever shares the bit, sent or not. With "xMin" alone,
  // kQorUdmGraphMaskXRange is set and Change() also writes x_max as the record holds it, so a
  // client should send both ends of a range.
  uint32_t mask;  // 0: the client can't change it
};
constexpr Field<bool> kFlags[] = {
    {"visible", &_QorUdmGraphInfo::visible, kQorUdmGraphMaskVisible},
    {"lines", &_QorUdmGraphInfo::connect_lines, kQorUdmGraphMaskConnectLines},
    {"points", &_QorUdmGraphInfo::show_point_protectors, kQorUdmGraphMaskShowPoints},
    {"rainbow", &_QorUdmGraphInfo::draw_rainbow, 0},
    {"tangent", &_QorUdmGraphInfo::show_tangent, kQorUdmGraphMaskShowTangent},
    {"legend", &_QorUdmGraphInfo::show_legend, kQorUdmGraphMaskShowLegend},
    {"interpolate", &_QorUdmGraphInfo::interpolate, kQorUdmGraphMaskInterpolate},
    {"rightAxisEnabled", &_QorUdmGraphInfo::right_y_enabled, kQorUdmGraphMaskRightYEnabled},
};
constexpr Field<double> kLimits[] = {
    {"xMin", &_QorUdmGraphInfo::x_min, kQorUdmGraphMaskXRange},
    {"xMax", &_QorUdmGraphInfo::x_max, kQorUdmGraphMaskXRange},
    {"yMin", &_QorUdmGraphInfo::y_min, kQorUdmGraphMaskYRange},
    {"yMax", &_QorUdmGraphInfo::y_max, kQorUdmGraphMaskYRange},
    {"rightYMin", &_QorUdmGraphInfo::right_y_min, kQorUdmGraphMaskRightYRange},
    {"rightYMax", &_QorUdmGraphInfo::right_y_max, kQorUdmGraphMaskRightYRange},
};
constexpr Field<uint32_t> kNumbers[] = {
    {"baseColumnId", &_QorUdmGraphInfo::base_column_id, kQorUdmGraphMaskBaseColumn},
    {"index", &_QorUdmGraphInfo::graph_index, kQorUdmGraphMaskIndex},
};
// The three modes share one bit, so naming one of them writes the other two from the record as
// well.
constexpr Field<uint32_t> kScalingModes[] = {
    {"baseScalingMode", &_QorUdmGraphInfo::x_autoscale, kQorUdmGraphMaskAutoscale},
    {"leftScalingMode", &_QorUdmGraphInfo::y_autoscale, kQorUdmGraphMaskAutoscale},
    {"rightScalingMode", &_QorUdmGraphInfo::right_y_autoscale, kQorUdmGraphMaskAutoscale},
};

// Names by value.
constexpr const char* kScalingModeNames[] = {"automatic_scaling", "show_zero_scaling",
                                             "manual_scaling", "larger_scaling",
                                             "autoscale_strip_chart"};
// As with the scaling modes, the position in the table is the value in the record: "fft" is 2.
// Reordering or inserting a name would change what existing graphs are reported as.
constexpr const char* kGraphTypeNames[] = {"normal", "histogram", "fft", "bar-chart"};

void LogFailedChange(unsigned graphId) {
  Log(LogLevel::kWarning, "Failed to modify graph %d", static_cast<int>(graphId));
}

unsigned AddGraph(QorUdmDocumentId documentId, const _QorUdmGraphInfo& info) {
  // An id of 0 means failure, which is why 0 can stand for "no graph" in the rest of the class.
  const unsigned id = qor_udm_page_graph_add(documentId, &info);
  if (id != 0) {
    Log("Added graph %d", static_cast<int>(id));
  } else {
    Log("Failed to add graph to UDM");
  }
  return id;
}

// One kind of a graph's objects.
struct ObjectGroup {
  const char* key;
  ExperimentSubset::Part part;
  const char* plural;  // in the log, as the next two
  const char* single;
  const char* model;
};
constexpr ObjectGroup kFits = {"curveFits", ExperimentSubset::kFunctions, "functions", "fit",
                               "function model"};
constexpr ObjectGroup kIntegrals = {"integrals", ExperimentSubset::kIntegrals, "integrals", "fit",
                                    "function model"};
constexpr ObjectGroup kPeakIntegrals = {"peakIntegrals", ExperimentSubset::kGCIntegrals,
                                        "gc integrals", "fit", "function model"};
constexpr ObjectGroup kStatistics = {"statistics", ExperimentSubset::kStatistics, "statistics",
                                     "statistics", "statistics"};

// Adds the graph's objects of one kind, as far as they can be read and shown.
template <class Object>
void AddObjects(pp::VarDictionary& dictionary, const ObjectGroup& group, ExperimentSubset subset,
                QorUdmDocumentId documentId, unsigned graphId) {
  // A kind that the subset leaves out gets no key, and neither does one with a count of 0, so the
  // client must treat a missing key as an empty list.
  if (!subset.Includes(group.part)) return;
  const unsigned count = Object::Count(documentId, graphId);
  if (count == 0) return;
  // The name is spelled out because __func__ would give AddObjects here.
  Log("%s, %d: including graph %s", "GetDictionary", __LINE__, group.plural);
  pp::VarArray array;
  for (unsigned i = 0; i < count; ++i) {
    Object object(documentId, graphId, 0);
    // FetchNth() sets the object's id, so the 0 passed to the constructor is just a placeholder.
    // An object that can't be read is skipped, and the array may end up shorter than count.
    if (!object.FetchNth(i)) {
      Log("Could not get %u-th %s from graph %u", i, group.single, graphId);
      continue;
    }
    // GetDictionary() can throw, for instance for a curve fit with an exponent the client has no
    // model for. Catching it inside the loop costs the client that one object and not the whole
    // graph.
    try {
      array.Append(object.GetDictionary());
    } catch (const std::exception& error) {
      Log("Failed to parse %s: %s", group.model, error.what());
    }
  }
  dictionary.Set(group.key, array);
}

// Traces whose columns the data model has; the others are on their way out.
void AddTraces(pp::VarDictionary& dictionary, const DataWorld& world, QorUdmDocumentId documentId,
               unsigned graphId) {
  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  // On failure "traces" is left out; on success it is set even if no trace passes the column check
  // below.
  if (!qor_udm_page_graph_get_plots(documentId, graphId, &count, &plots)) return;
  pp::VarArray traces;
  // One object serves for the whole loop: its record is replaced for each trace, and it is there
  // for its GetDictionary().
  UdmPlotInfo plot(documentId, graphId);
  for (const _QorUdmPlotInfo& info : std::span(plots, count)) {
    // Both columns must be found. A trace with just one of them left is passed over too.
    if (!world.FindStoreForColumn(info.base_column_id) ||
        !world.FindStoreForColumn(info.trace_column_id)) {
      continue;
    }
    plot.info = info;
    traces.Append(plot.GetDictionary());
  }
  dictionary.Set("traces", traces);
}

}  // namespace

// ---- graphs

UdmGraphInfo::UdmGraphInfo(const pp::Var& value) {
  if (!value.is_dictionary()) {
    throw std::invalid_argument("UdmGraphInfo, " + std::to_string(__LINE__) +
                                ": Invalid graph configuration");
  }
  const pp::VarDictionary dictionary(value);
  // Stores a value of the right type and notes that it was there.
  const auto read = [&](const char* key, bool (pp::Var::*isWanted)() const, uint32_t mask,
                        const auto& store) {
    // A missing key takes the same path as one of the wrong type: the check fails, and neither the
    // record nor the mask changes.
    const pp::Var entry = dictionary.Get(key);
    if (!(entry.*isWanted)()) return;
    store(entry);
    // The bit is set after the value is stored. If store throws, as for an unknown scaling mode,
    // the exception leaves the constructor and no graph object comes into being.
    info->mask |= mask;
  };

  // The two ids go into this object and not into the record, so they have no mask bit.
  read("experimentId", &pp::Var::is_int, 0, [&](const pp::Var& id) { documentId = id.AsInt(); });
  read("graphId", &pp::Var::is_int, 0, [&](const pp::Var& id) { graphId = id.AsInt(); });
  for (const auto& field : kNumbers)
    read(field.key, &pp::Var::is_int, field.mask,
         [&](const pp::Var& number) { (*info).*field.value = number.AsInt(); });
  // Fields with mask 0, such as "rainbow", are reported by GetDictionary() but passed over here.
  for (const auto& field : kFlags)
    if (field.mask != 0)
      read(field.key, &pp::Var::is_bool, field.mask,
           [&](const pp::Var& flag) { (*info).*field.value = flag.AsBool(); });
  for (const auto& field : kLimits)
    read(field.key, &pp::Var::is_number, field.mask,
         [&](const pp::Var& limit) { (*info).*field.value = limit.AsDouble(); });
  // Text that names no scaling mode throws here, while an entry that isn't a string is passed over
  // like a missing one.
  for (const auto& field : kScalingModes)
    read(field.key, &pp::Var::is_string, field.mask,
         [&](const pp::Var& name) { (*info).*field.value = ScalingModeToUdm(name); });
  // A NaN is turned away before the type check and sets no bit. GetDictionary() likewise leaves
  // the key out when the record holds NaN.
  if (!std::isnan(dictionary.Get("examinePoint").AsDouble()))
    read("examinePoint", &pp::Var::is_number, kQorUdmGraphMaskExaminePoint,
         [&](const pp::Var& point) { info->examine_point = point.AsDouble(); });
  read("title", &pp::Var::is_string, kQorUdmGraphMaskTitle,
       [&](const pp::Var& title) { SetUdmText(info->title, title.AsStringView()); });
  read("type", &pp::Var::is_string, kQorUdmGraphMaskType,
       [&](const pp::Var& name) { info->graph_type = GraphTypeToUdm(name); });
  // The list and its count must be set together, as GetDictionary() uses the count as the length
  // of the list. An empty array is a valid value: it sets the bit with a count of 0 and so clears
  // the list in the document.
  read("auxGraphIds", &pp::Var::is_array, kQorUdmGraphMaskAssociatedGraphs,
       [&](const pp::Var& list) {
         const pp::VarArray array(list);
         std::vector<uint32_t> ids;
         for (uint32_t i = 0; i < array.GetLength(); ++i)
           ids.push_back(static_cast<uint32_t>(array.Get(i).AsInt()));
         SetUdmArray(info->assoc_graph_ids, std::span<const uint32_t>(ids));
         info->assoc_graph_count = static_cast<uint32_t>(ids.size());
       });
  // Shares its bit with the list above, so sending one of the two writes both.
  read("currentGraphAuxId", &pp::Var::is_int, kQorUdmGraphMaskAssociatedGraphs,
       [&](const pp::Var& id) { info->current_assoc_graph_id = id.AsInt(); });
}

pp::VarDictionary UdmGraphInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("graphId", static_cast<int32_t>(graphId));
  dictionary.Set("type",
                 NameOfValue(static_cast<uint32_t>(info->graph_type), kGraphTypeNames, "normal"));
  for (const auto& field : kNumbers)
    dictionary.Set(field.key, static_cast<int32_t>((*info).*field.value));
  for (const auto& field : kFlags) dictionary.Set(field.key, (*info).*field.value);
  for (const auto& field : kLimits) dictionary.Set(field.key, (*info).*field.value);
  for (const auto& field : kScalingModes)
    dictionary.Set(field.key,
                   ScalingModeFromUdm(static_cast<QorUdmAutoscale>((*info).*field.value)));
  if (!std::isnan(info->examine_point)) dictionary.Set("examinePoint", info->examine_point);
  if (info->title) dictionary.Set("title", info->title);

  // What follows needs the data model and the subset of the open experiment. The settings are
  // already in the dictionary by now, so they are returned even if there is none.
  const std::shared_ptr<Experiment> experiment = ExperimentFactory::FindExperiment(documentId);
  if (!experiment) {
    Log(LogLevel::kError, "%s, %d: no experiment for documentId %u", __func__, __LINE__,
        documentId);
    return dictionary;
  }
  AddTraces(dictionary, experiment->GetDataWorld(), documentId, graphId);

  const ExperimentSubset subset = experiment->GetSubset();
  AddObjects<UdmFunctionInfo>(dictionary, kFits, subset, documentId, graphId);
  AddObjects<UdmIntegralInfo>(dictionary, kIntegrals, subset, documentId, graphId);
  AddObjects<UdmGCIntegralInfo>(dictionary, kPeakIntegrals, subset, documentId, graphId);
  AddObjects<UdmStatisticsInfo>(dictionary, kStatistics, subset, documentId, graphId);

  const bool hasFFT = subset.Includes(ExperimentSubset::kFFT);
  const bool hasHistogram = subset.Includes(ExperimentSubset::kHistogram);
  if (hasFFT) dictionary.Set("fftInfo", Udm::ConvertFFTInfoToDict(info->fft));
  if (hasHistogram)
    dictionary.Set("histogramInfo", Udm::ConvertHistogramInfoToDict(info->histogram));
  // The ids of auxiliary graphs are of use only with an FFT or a histogram, so a subset with
  // neither leaves them out.
  if (hasFFT || hasHistogram) {
    pp::VarArray ids;
    for (const uint32_t id : std::span(info->assoc_graph_ids, info->assoc_graph_count))
      ids.Append(static_cast<int32_t>(id));
    dictionary.Set("auxGraphIds", ids);
    dictionary.Set("currentAuxGraphId", static_cast<int32_t>(info->current_assoc_graph_id));
  }
  return dictionary;
}

pp::VarDictionary UdmGraphInfo::FetchDictionary() {
  // Loading overwrites the record, so settings read earlier from a client's dictionary are lost.
  // Call Change() first if they are to be kept.
  if (qor_udm_page_graph_get_info(documentId, graphId, info.Clear())) return GetDictionary();
  Log("%s: failed to get info for graphId %u", __func__, graphId);
  return {};
}

unsigned UdmGraphInfo::Count() const {
  return qor_udm_page_graph_count(documentId);
}

bool UdmGraphInfo::FetchNth(unsigned n) {
  // The id is replaced even when the call fails, and becomes 0 if there is no such graph. A loop
  // can reuse one object, but must not rely on its old id after a failure.
  graphId = qor_udm_page_graph_get_nth(documentId, n);
  return graphId != 0 && qor_udm_page_graph_get_info(documentId, graphId, info.Clear());
}

unsigned UdmGraphInfo::Add() {
  // On failure the 0 also replaces any id the object had before.
  return graphId = AddGraph(documentId, *info);
}

bool UdmGraphInfo::Change() const {
  // The document and graph ids pick the graph; the record's mask decides which of its fields are
  // written.
  if (qor_udm_page_graph_set_info(documentId, graphId, &*info)) return true;
  LogFailedChange(graphId);
  return false;
}

bool UdmGraphInfo::Remove() {
  if (!qor_udm_page_graph_remove(documentId, graphId)) {
    LogFailedChange(graphId);
    return false;
  }
  // Clearing the id keeps the object from naming a graph that is gone. After a failure it stays,
  // so the call can be repeated.
  graphId = 0;
  return true;
}

QorUdmAutoscale UdmGraphInfo::ScalingModeToUdm(const pp::Var& name) {
  if (const auto mode = ValueOfName(name.AsStringView(), kScalingModeNames))
    return static_cast<QorUdmAutoscale>(*mode);
  throw std::invalid_argument("ScalingModeToUdm, " + std::to_string(__LINE__) +
                              ": Invalid scaling mode '" + name.AsString() + "'");
}

std::string UdmGraphInfo::ScalingModeFromUdm(QorUdmAutoscale mode) {
  return NameOfValue(mode, kScalingModeNames, kScalingModeNames[0]);
}

int UdmGraphInfo::GraphTypeToUdm(const pp::Var& name) {
  // Unlike a scaling mode, an unknown type is no error: value_or(0) picks the first entry,
  // "normal".
  return static_cast<int>(ValueOfName(name.AsStringView(), kGraphTypeNames).value_or(0));
}

// ---- auxiliary graphs

unsigned UdmGraphInfo::AddAux() const {
  if (graphId == 0) {
    Log("%s: missing parent graph id", __func__);
    return 0;
  }
  // The parent gets an object of its own, because this object's record describes the new graph. It
  // is loaded before anything is added, so an unknown parent id leaves the document unchanged.
  UdmGraphInfo parent(documentId, graphId);
  if (!qor_udm_page_graph_get_info(documentId, graphId, &*parent.info)) {
    Log("%s: Specified parent graph ID %d not found.", __func__, static_cast<int>(graphId));
    return 0;
  }
  const unsigned id = AddGraph(documentId, *info);
  if (id == 0) {
    Log("%s: Failed to add auxiliary graph.", __func__);
    return 0;
  }
  // The new graph joins the parent's list and becomes its current one. Both changes are made to
  // the loaded record and reach the document with parent.Change().
  Udm::AddAssociationToGraph(id, *parent.info);
  parent.info->current_assoc_graph_id = id;
  // The record was loaded whole, but just the association is to be written back; the mask is
  // assigned and not extended for that reason.
  parent.info->mask = kQorUdmGraphMaskAssociatedGraphs;
  // The new graph exists by now. If linking fails it stays in the document without a parent, and
  // its id is still returned.
  if (!parent.Change()) {
    Log("Could not establish a proper association between the parent graph id and the new "
        "auxiliary graph. Proceeding anyways.");
  }
  return id;
}

bool UdmGraphInfo::ChangeAux(const pp::Var& settings) const {
  UdmGraphInfo graph(documentId, graphId);
  if (!qor_udm_page_graph_get_info(documentId, graphId, &*graph.info)) return false;
  _QorUdmGraphInfo& record = *graph.info;
  // The stored graph's type decides how the settings are read, not anything in the settings. If
  // the conversion fails, the histogram test fails on the type as well, and control ends in the
  // last branch without a write.
  if (record.graph_type == kQorUdmGraphFft && Udm::ConvertDictToFFTInfo(settings, record.fft)) {
    record.mask = kQorUdmGraphMaskFft;
  } else if (record.graph_type == kQorUdmGraphHistogram &&
             Udm::ConvertDictToHistogramInfo(settings, record.histogram)) {
    record.mask = kQorUdmGraphMaskHistogram;
  } else {
    Log("Could not parse incoming auxInfo for the auxiliary graph.");
    return false;
  }
  return graph.Change();
}

bool UdmGraphInfo::RemoveAux() const {
  // Nothing is removed until the loop is over, so the count and the positions stay valid
  // throughout.
  const unsigned count = Count();
  UdmGraphInfo other(documentId);
  for (unsigned i = 0; i < count; ++i) {
    if (!other.FetchNth(i)) continue;
    // Noted before the record is changed, since the test below needs to know it.
    const bool wasCurrent = other.info->current_assoc_graph_id == graphId;
    if (wasCurrent) other.info->current_assoc_graph_id = 0;
    // The removal stands first so that it runs for a current graph too. A graph is skipped only if
    // it neither listed this one nor had it as current. When graph 7 goes, a parent with the list
    // 5, 7 and current 7 is written back, and so is one that merely had 7 as current.
    if (!Udm::RemoveAssociationFromGraph(graphId, *other.info) && !wasCurrent) continue;
    other.info->mask = kQorUdmGraphMaskAssociatedGraphs;
    other.Change();
  }
  // The graph goes last, after the references to it. A failed update of another graph is logged by
  // Change() and doesn't stop the removal.
  return qor_udm_page_graph_remove(documentId, graphId);
}

// ---- traces

UdmPlotInfo::UdmPlotInfo(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  const pp::Var base = dictionary.Get("baseColumnId");
  const pp::Var trace = dictionary.Get("traceColumnId");
  const pp::Var isRight = dictionary.Get("isRightAxisTrace");
  // Checked together before anything is stored, so a trace is either complete or not built at all.
  if (!base.is_int() || !trace.is_int() || !isRight.is_bool()) {
    throw std::invalid_argument("UdmPlotInfo, " + std::to_string(__LINE__) +
                                ": Invalid plot configuration");
  }
  // Optional, unlike the three entries above: without it documentId stays 0 and the caller has to
  // set it.
  if (const pp::Var id = dictionary.Get("experimentId"); id.is_int()) documentId = id.AsInt();
  // The values go in by position: base column, trace column, right axis.
  info = {static_cast<uint32_t>(base.AsInt()), static_cast<uint32_t>(trace.AsInt()),
          isRight.AsBool()};
}

pp::VarDictionary UdmPlotInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("baseColumnId", static_cast<int32_t>(info.base_column_id));
  dictionary.Set("traceColumnId", static_cast<int32_t>(info.trace_column_id));
  dictionary.Set("isRightAxisTrace", info.right_axis);
  return dictionary;
}

bool UdmPlotInfo::FetchNth(unsigned n) {
  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  // The order matters: count is filled by the call, so n can be compared with it only afterwards.
  if (!qor_udm_page_graph_get_plots(documentId, graphId, &count, &plots) || n >= count) {
    Log("%s: failed to get info for plot %u/%u", __func__, graphId, n);
    return false;
  }
  // Copies the entry, so the object doesn't depend on the library's array later.
  info = plots[n];
  return true;
}

bool UdmPlotInfo::Add() const {
  // A trace built from a dictionary has graphId 0 until the caller sets it, and is refused here
  // instead of being sent to the library.
  return graphId != 0 && qor_udm_page_graph_plot_add(documentId, graphId, &info);
}

bool UdmPlotInfo::Remove() const {
  // A trace has no id of its own, so it is named by its record: the two columns and the axis.
  return qor_udm_page_graph_plot_remove(documentId, graphId, &info);
}

}  // namespace qor
