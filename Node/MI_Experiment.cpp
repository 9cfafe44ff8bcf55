// The methods that open, close, import and export experiments.

#include <string>

#include "Node/Method.h"
#include "Node/Module_Instance.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"

namespace remote {

namespace {

pp::VarDictionary IdOf(const qor::Experiment& experiment) {
  pp::VarDictionary result;
  result.Set("experimentId", static_cast<int32_t>(experiment.GetId()));
  return result;
}

pp::VarDictionary Age(unsigned age) {
  pp::VarDictionary result;
  result.Set("age", static_cast<int32_t>(age));
  return result;
}

// Takes neither an InExperiment nor parameters, so Method marks it as taking nothing, and the
// request's "params" may be of any kind.
pp::Var Create() {
  qor::Log("DataCollection: new experiment");
  return IdOf(*qor::ExperimentFactory::Instance()->NewExperiment());
}

pp::Var Start(const InExperiment& in, const pp::VarDictionary& params) {
  qor::Log("DataCollection: Experiment Starting");
  in.experiment->Configure(params);
  return IdOf(*in.experiment);
}

// Returns nothing, so the client gets null, the same answer that kIgnores gives before "init". The
// InExperiment shares ownership of the experiment and its controller, so both last at least until
// this work is done.
void Close(const InExperiment& in) {
  qor::Log("DataCollection: Experiment Closing");
  qor::ExperimentFactory::Instance()->CloseExperiment(in.experiment);
}

void Restore(const InExperiment& in) {
  in.experiment->Restored();
}

pp::Var Export(const InExperiment& in, const pp::VarDictionary& options, int knownAge) {
  // Formulas follow changes a moment later; a document saved in between would keep old results.
  in.dataWorld.FinishCalculations();
  unsigned age = knownAge;
  const qor::UdmOwnedText text = in.experiment->Serialize(options, age);
  // No text is a failure only when the age is 0 too. With age 7 and no text the answer is {"age":
  // 7} without "fileString", so a client must be ready for that key to be missing.
  if (!text && !age) return Module_Instance::ErrorVar("Export Failed", RPCErrorCode{1});
  pp::VarDictionary result = Age(age);
  if (text) result.Set("fileString", text.get());
  return result;
}

// Works in no experiment, as it makes one. The answer joins the new id, which later requests name
// as "experimentId", with the dictionary that the experiment gives after the import.
pp::Var Import(const pp::VarDictionary& params) {
  const auto experiment = qor::ExperimentFactory::Instance()->NewImportedExperiment(params);
  pp::VarDictionary result = IdOf(*experiment);
  result.Set("params", experiment->GetDictionary());
  return result;
}

pp::Var GetAge(const InExperiment& in) {
  // Stays 0 when the call below sets nothing; the client then gets {"age": 0}, where
  // "udm:get-document-age" answers an error.
  unsigned age = 0;
  in.udm.GetDocumentAge(age);
  qor::Log("Document: %d Age: %d", in.experiment->GetId(), age);
  return Age(age);
}

pp::Var GetMetaData(const pp::VarDictionary& params) {
  return qor::ExperimentFactory::ImportMetaData(params);
}

pp::Var SetName(const InExperiment& in, const std::string& name) {
  return DoneOr(in.experiment->SetExperimentName(name), "Could not set experiment name.");
}

pp::Var SetSubtype(const InExperiment& in, const std::string& subtype) {
  return DoneOr(in.experiment->SetSubtype(subtype), "Experiment subtype could not be set.");
}

// The table reads "enabled" with kAnything, so a value of any type gets here, but a missing key
// still refuses the request.
void EnableAgeNotifications(const InExperiment& in, bool enabled) {
  if (enabled)
    in.experiment->StartAgeNotifications();
  else
    in.experiment->StopAgeNotifications();
}

// All parameters, when those with the given keys are texts.
template <class... Keys>
auto EverythingWithTexts(Keys... keys) {
  return [keys...](const pp::VarDictionary& params) {
    // Looked at in place: a document's text is long.
    for (const char* key : {keys...}) {
      // A missing key and a value that isn't a string are refused alike, and the first bad key is
      // named: with "format" set to 5 the log says that "format" must be a text.
      const auto entry = params.Entries().find(key);
      if (entry == params.Entries().end() || !entry->second.is_string())
        throw RefusedParameters(std::string("\"") + key + "\" must be a text");
    }
    // Keys that weren't checked go along too; Export, for one, gets the request's "age" among its
    // options.
    return params;
  };
}

Methods ExperimentMethods() {
  constexpr Strength kAnything = Strength::kAnything;
  // Shared by "import" and "document-meta-data", so both ask for the same three texts.
  const auto document = EverythingWithTexts("path", "format", "content");
  return {
      {"create-experiment", BeforeInit::kFails, Takes(), Create},
      {"experiment-starting", BeforeInit::kFails, Takes(Everything), Start},
      {"experiment-closing", BeforeInit::kIgnores, Takes(), Close},
      {"experiment-restoring", BeforeInit::kIgnores, Takes(), Restore},
      {"export", BeforeInit::kFails,
       Takes(EverythingWithTexts("name", "format"), Integer("age", kAnything).Or(0)), Export},
      {"import", BeforeInit::kFails, Takes(document), Import},
      {"document-age", BeforeInit::kFails, Takes(), GetAge},
      {"document-meta-data", BeforeInit::kFails, Takes(document), GetMetaData},
      {"set-experiment-name", BeforeInit::kFails, Takes(Text("name")), SetName},
      {"set-experiment-subtype", BeforeInit::kFails, Takes(Text("subtype")), SetSubtype},
      {"experiment-enable-age-notifications", BeforeInit::kFails,
       Takes(Boolean("enabled", kAnything)), EnableAgeNotifications},
  };
}

}  // namespace

}  // namespace remote

void Module_Instance::InitExperimentMethods(RPCMessageServer& server) {
  AddMethods(server, remote::ExperimentMethods());
}
