// The methods on what formulas are made of, and on graphs that show an FFT or a histogram of
// others.

#include <stdexcept>
#include <string>

#include "Node/MI_DataWorld.h"
#include "Node/Module_Instance.h"
#include "src/calc/Expression_App.h"
#include "src/collection/DataCollectionController.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

using qor::UdmGraphInfo;

pp::Var GetFunctions(const InExperiment& in) {
  return qor::ExpressionHelpers::GetAvailableFunctionDescriptions(in.experiment->GetId());
}

// ---- constants

pp::Var GetConstants(const InExperiment& in) {
  return in.experiment->GetUserConstants();
}

// The reply is the bare new id, such as 5, and not a dictionary around it. An id of 0 means that
// the experiment did not add the constant.
pp::Var AddConstant(const InExperiment& in, const pp::VarDictionary& constant) {
  const unsigned id = in.experiment->AddUserConstant(constant);
  return id ? pp::Var(static_cast<int32_t>(id))
            : Module_Instance::ErrorVar("Could not add user constant.");
}

pp::Var ChangeConstant(const InExperiment& in, const pp::VarDictionary& constant) {
  return DoneOr(in.experiment->ChangeUserConstant(constant), "Could not change user constant.");
}

pp::Var DeleteConstant(const InExperiment& in, const pp::VarDictionary& constant) {
  return DoneOr(in.experiment->DeleteUserConstant(constant), "Could not change user constant.");
}

// ---- auxiliary graphs

void ReadSettings(const pp::Var& settings, _QorUdmGraphInfo& graph) {
  // Whatever is not an FFT is read as a histogram. That holds because ReadAuxGraph refuses other
  // types and stores the type before it calls this; a third type needs a branch of its own here.
  if (graph.graph_type == kQorUdmGraphFft) {
    if (!qor::Udm::ConvertDictToFFTInfo(settings, graph.fft))
      throw RefusedParameters("invalid fft config");
  } else if (!qor::Udm::ConvertDictToHistogramInfo(settings, graph.histogram)) {
    throw RefusedParameters("invalid histogram config");
  }
}

// The new graph, with the id of its parent.
std::shared_ptr<UdmGraphInfo> ReadAuxGraph(const pp::VarDictionary& params) {
  const int parentId = Integer("parentGraphId")(params);
  const pp::Var typeName = params.Get("auxGraphType");
  const int type = UdmGraphInfo::GraphTypeToUdm(typeName);
  // The type is checked before the graph and its settings are read, so an unknown type is refused
  // under its own name and not as a faulty histogram.
  if (type != kQorUdmGraphHistogram && type != kQorUdmGraphFft)
    throw RefusedParameters("Unknown graph type: " + typeName.AsString());
  auto graph = std::make_shared<UdmGraphInfo>(Record<UdmGraphInfo>("graphInfo")(params));
  // Set after graphInfo has been read, so auxGraphType wins over a type given there. ReadSettings
  // depends on this line having run.
  graph->info->graph_type = type;
  // Until the graph is added, graphId holds the parent's id. With parentGraphId 12 the controller
  // receives a graph whose graphId is 12, and the id it returns is that of the new graph.
  graph->graphId = parentId;
  ReadSettings(params.Get("auxInfo"), *graph->info);
  return graph;
}

pp::Var AddAuxGraph(const InExperiment& in, const std::shared_ptr<UdmGraphInfo>& graph) {
  // A document id of 0 means that the request named none, so the current experiment is used. The
  // pointer is const but the graph behind it is not, which is why it can be filled in here.
  if (!graph->documentId) graph->documentId = in.experiment->GetId();
  // Without a controller the id stays 0 and the client gets the same error as for a failed add.
  const unsigned id = in.controller ? in.controller->AddAuxGraph(*graph) : 0;
  return id ? pp::Var(static_cast<int32_t>(id))
            : Module_Instance::ErrorVar("Could not add aux graph.");
}

// The settings arrive unread, and as an undefined value when the request has no auxInfo. Unlike
// for a new graph, they are not converted here but handed to the controller as they came.
pp::Var UpdateAuxGraph(const InExperiment& in, int id, const pp::Var& settings) {
  return DoneOr(in.controller && in.controller->UpdateAuxGraph(id, settings),
                "Aux graph " + UnsignedText(id) + " could not be updated.");
}

pp::Var DeleteAuxGraph(const InExperiment& in, int id) {
  return DoneOr(in.controller && in.controller->DeleteAuxGraph(id),
                "Aux graph " + UnsignedText(id) + " could not be removed.");
}

}  // namespace

// ReadAuxGraph runs as a reader, so its refusals come before AddAuxGraph is entered. The constant
// methods take the whole request and leave its checks to the experiment.
Methods FormulaMethods() {
  return {
      {"get-calc-column-functions", BeforeInit::kWorks, Takes(), GetFunctions},
      {"get-user-constants", BeforeInit::kWorks, Takes(), GetConstants},
      {"add-user-constant", BeforeInit::kWorks, Takes(Everything), AddConstant},
      {"change-user-constant", BeforeInit::kWorks, Takes(Everything), ChangeConstant},
      {"delete-user-constant", BeforeInit::kWorks, Takes(Everything), DeleteConstant},
      {"add-aux-graph", BeforeInit::kWorks, Takes(ReadAuxGraph), AddAuxGraph},
      {"update-aux-graph", BeforeInit::kWorks,
       Takes(Integer("auxGraphId"), Any("auxInfo").Or(pp::Var())), UpdateAuxGraph},
      {"delete-aux-graph", BeforeInit::kWorks, Takes(Integer("auxGraphId")), DeleteAuxGraph},
  };
}

}  // namespace remote
