// The methods on graphs, their traces, and what the user computes on them: fits, integrals and
// statistics.

#include <exception>
#include <memory>
#include <string>
#include <vector>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "document/qor_udm.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/experiment/UdmGraphObject.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

// Ids are unsigned in the document but go out as int32_t, so one above 2147483647 reaches the
// client as a negative number: 4294967295 becomes -1.
pp::VarDictionary Id(const char* key, unsigned id) {
  pp::VarDictionary result;
  result.Set(key, static_cast<int32_t>(id));
  return result;
}

// ---- graphs
// They find their document themselves, by the integer "experimentId".

using Graph = std::shared_ptr<qor::UdmGraphInfo>;

// An exception from the parser becomes a RefusedParameters that keeps its reason, so a malformed
// graph is turned down before a handler sees it.
Graph ReadGraph(const pp::VarDictionary& params) {
  try {
    return std::make_shared<qor::UdmGraphInfo>(params);
  } catch (const std::exception& error) {
    throw RefusedParameters(std::string("Failed to parse graph info: ") + error.what());
  }
}

Graph ReadExistingGraph(const pp::VarDictionary& params) {
  Graph graph = ReadGraph(params);
  // An id of 0 names no graph. Adding does not need the id, so this check is kept out of
  // ReadGraph, which both methods use.
  if (graph->graphId == 0) throw RefusedParameters("Missing graphId");
  return graph;
}

pp::Var AddGraph(const Graph& graph) {
  return Id("graphId", graph->Add());
}

pp::Var ChangeGraph(const Graph& graph) {
  if (graph->Change()) return Id("graphId", graph->graphId);
  return Module_Instance::ErrorVar("Graph " + std::to_string(graph->graphId) +
                                   " could not be changed.");
}

// ---- traces

using Traces = std::vector<qor::UdmPlotInfo>;

// All traces or, when one of them is wrong, none.
Traces ReadTraces(const pp::VarDictionary& params) {
  const pp::VarArray array = Array("traces")(params);
  // Without this check an empty list would pass through ForEachTrace without a single call and be
  // reported as success.
  if (array.GetLength() == 0) throw RefusedParameters("\"traces\" must not be empty");
  Traces traces;
  // The traces are built in a local vector, so a throw at the third element drops the two already
  // parsed and nothing has been changed in the document.
  try {
    for (const pp::Var& element : array.Elements()) traces.emplace_back(element);
  } catch (const std::exception& error) {
    throw RefusedParameters(std::string("Failed to parse graph trace: ") + error.what());
  }
  // Both columns must be named by the client. The document and graph ids are not checked, because
  // ForEachTrace fills them in later.
  for (const auto& trace : traces)
    if (trace.info.base_column_id == 0 || trace.info.trace_column_id == 0)
      throw RefusedParameters("the columns of \"traces\" must not be 0");
  return traces;
}

// Stops at the first trace that fails.
pp::Var ForEachTrace(const InExperiment& in, int graphId, Traces& traces,
                     bool (qor::UdmPlotInfo::*change)() const, const char* error) {
  // The loop variable is a non-const reference because the ids are written into each trace before
  // the call. They replace whatever the trace carried, so the graph named in the request wins.
  // Traces handled before a failure are not rolled back: if the second of three fails, the first
  // stays changed and the third is not tried.
  for (qor::UdmPlotInfo& trace : traces) {
    trace.documentId = in.experiment->GetId();
    trace.graphId = static_cast<unsigned>(graphId);
    if (!(trace.*change)()) return Module_Instance::ErrorVar(error);
  }
  // Null is the reply for success; it carries no data.
  return pp::Var::kNull;
}

pp::Var AddTraces(const InExperiment& in, int graphId, Traces& traces) {
  return ForEachTrace(in, graphId, traces, &qor::UdmPlotInfo::Add, "Failed to add graph trace");
}

pp::Var RemoveTraces(const InExperiment& in, int graphId, Traces& traces) {
  return ForEachTrace(in, graphId, traces, &qor::UdmPlotInfo::Remove, "Failed to remove traces.");
}

// ---- fits, integrals and statistics
// They are read when their work runs: a custom fit may use a formula that a request before it
// stores. Like graphs, they find their document themselves.

// "#" in the errors stands for the object's id.
struct ObjectKind {
  // The key under which the reply returns the object's id. AddOrChange and Remove find out from
  // the parsed object itself which id is meant.
  const char* idKey;
  const char* changeError;
  // There is no id yet when an add fails, so ObjectError gets 0 for this text and a "#" in it
  // would come out as "0", as it does for peak integrals.
  const char* addError;
  const char* removeError;
};
// The kinds are constants at namespace scope because they serve as reference template arguments,
// which need static storage; a local variable would not compile there.
constexpr ObjectKind kFit = {"fitId", "Curve fit # could not be changed.",
                             "Curve fit could not be added.", "Curve fit # could not be removed."};
constexpr ObjectKind kIntegral = {"integralId", "Failed to add graph integral.",
                                  "Failed to add graph integral.",
                                  "Integral # could not be removed."};
constexpr ObjectKind kPeakIntegral = {"integralId", "Peak integral # could not be changed.",
                                      "Peak integral # could not be added.",
                                      "Peak integral # could not be removed."};
constexpr ObjectKind kStatistics = {"statsId", "Stats # could not be changed.",
                                    "Stats could not be added", "Stats # could not be removed."};

// Takes the text by value, as it edits its own copy. Only the first "#" is replaced: id 7 turns
// "Curve fit # could not be changed." into "Curve fit 7 could not be changed." A text without "#"
// passes unchanged.
pp::Var ObjectError(std::string text, unsigned id) {
  if (const size_t place = text.find('#'); place != std::string::npos)
    text.replace(place, 1, std::to_string(id));
  return Module_Instance::ErrorVar(text);
}

// One handler serves both adding and changing, and the id in the request decides which. With fitId
// 5 the fit 5 is changed and the reply is {"fitId": 5}; with id 0 a new fit is added and the reply
// holds the id it was given.
template <class Object, const ObjectKind& kKind>
pp::Var AddOrChange(const InExperiment&, const pp::VarDictionary& params) {
  const Object object(params);
  // Only curve fits have an equation type to check. The constexpr branch is dropped for the other
  // types, so they need no such field.
  if constexpr (std::is_same_v<Object, qor::UdmFunctionInfo>) {
    if (object.info->equation_type == kQorUdmEqNone)
      return Module_Instance::ErrorVar("Could not add graph curve fit: Missing 'fitType'.");
  }
  if (object.id != 0)
    return object.Change() ? Id(kKind.idKey, object.id) : ObjectError(kKind.changeError, object.id);
  const unsigned id = object.Add();
  return id != 0 ? Id(kKind.idKey, id) : ObjectError(kKind.addError, 0);
}

template <class Object, const ObjectKind& kKind>
pp::Var Remove(const InExperiment&, const pp::VarDictionary& params) {
  // The object is parsed from the whole request just as for adding, and its own id then goes into
  // the reply or into the error text.
  Object object(params);
  return object.Remove() ? Id(kKind.idKey, object.id) : ObjectError(kKind.removeError, object.id);
}

pp::Var SetInfoBox(const InExperiment& in, const pp::VarDictionary& params) {
  const pp::Var id = params.Get("id");
  // The type is checked before the value, so a missing id and an id of 0 get different messages.
  if (!id.is_number()) return Module_Instance::ErrorVar("set-infobox-info missing `id` param.");
  if (id.AsInt() == 0) {
    return Module_Instance::ErrorVar(
        "set-infobox-info 0 is an invalid `id` for helper (integral, stats, curve fit etc.)");
  }
  return DoneOr(qor::Udm::SetInfoboxInfo(in.experiment->GetId(), id.AsInt(), params),
                "set-infobox-info could not set info.");
}

// ---- formulas for custom fits

pp::Var AddCustomFit(const InExperiment& in, const std::string& name,
                     const std::string& expression) {
  return DoneOr(
      qor_udm_add_custom_curve_fit(in.experiment->GetId(), name.c_str(), expression.c_str()),
      "Failed to set custom curve fit");
}

// Of two formulas with one name the client gets the later one.
pp::Var GetCustomFits(const InExperiment& in) {
  // The record is declared with its destroy function, so neither the error return nor the normal
  // one frees the lists by hand.
  qor::UdmRecord<_QorUdmCustomFits, qor_udm_custom_fits_destroy> fits;
  if (!qor_udm_get_custom_curve_fits(in.experiment->GetId(), &*fits))
    return Module_Instance::ErrorVar("Failed to get custom curve fit");
  pp::VarDictionary result;
  // Names and expressions are parallel arrays: entry i of one belongs to entry i of the other.
  // Without stored formulas the reply is an empty dictionary and not an error.
  for (size_t i = 0; i < fits->count; ++i)
    result.Set(qor::UdmText(fits->names[i]), fits->expressions[i]);
  return result;
}

}  // namespace

// Graphs and traces are checked by readers before their handlers run. Fits, integrals and
// statistics take Everything, because their handlers parse the request themselves.
Methods GraphMethods() {
  const auto graphId = Integer("graphId").NotEmpty();
  return {
      {"add-graph", BeforeInit::kFails, Takes(ReadGraph), AddGraph},
      {"change-graph", BeforeInit::kWorks, Takes(ReadExistingGraph), ChangeGraph},
      {"add-graph-traces", BeforeInit::kFails, Takes(graphId, ReadTraces), AddTraces},
      {"remove-graph-traces", BeforeInit::kFails, Takes(graphId, ReadTraces), RemoveTraces},

      {"set-custom-curve-fit", BeforeInit::kFails, Takes(Text("name"), Text("expression")),
       AddCustomFit},
      {"get-custom-curve-fits", BeforeInit::kFails, Takes(), GetCustomFits},
      {"add-graph-curve-fit", BeforeInit::kFails, Takes(Everything),
       AddOrChange<qor::UdmFunctionInfo, kFit>},
      {"remove-graph-curve-fit", BeforeInit::kFails, Takes(Everything),
       Remove<qor::UdmFunctionInfo, kFit>},
      {"add-graph-integral", BeforeInit::kFails, Takes(Everything),
       AddOrChange<qor::UdmIntegralInfo, kIntegral>},
      {"remove-graph-integral", BeforeInit::kFails, Takes(Everything),
       Remove<qor::UdmIntegralInfo, kIntegral>},
      {"add-or-change-graph-peak-integral", BeforeInit::kFails, Takes(Everything),
       AddOrChange<qor::UdmGCIntegralInfo, kPeakIntegral>},
      {"remove-graph-peak-integral", BeforeInit::kFails, Takes(Everything),
       Remove<qor::UdmGCIntegralInfo, kPeakIntegral>},
      {"add-graph-stats", BeforeInit::kFails, Takes(Everything),
       AddOrChange<qor::UdmStatisticsInfo, kStatistics>},
      {"remove-graph-stats", BeforeInit::kFails, Takes(Everything),
       Remove<qor::UdmStatisticsInfo, kStatistics>},
      {"set-infoxbox-info", BeforeInit::kWorks, Takes(Everything), SetInfoBox},
  };
}

}  // namespace remote
