// The "qora:" methods: curve fits, typed equations, spectra and histograms. They run on a loop of
// their own, so that a long fit never holds up data collection.

#include <utility>

#include "Node/Module_Instance.h"
#include "Node/QORAnalysis.h"

void Module_Instance::InitAnalysisMethods(RPCMessageServer& server) {
  const auto answer = [this](int64_t id, std::function<pp::Var()> work) {
    AsyncRequest(
        mAnalysis.GetLoop(), id,
        [initialized = mInitialized, work = std::move(work)] {
          return *initialized ? work() : ErrorVar("Module is uninitialized.");
        },
        false);
    return true;
  };

  using Compute = pp::Var (QORAnalysis::*)(const pp::VarDictionary& params) const;
  const std::pair<const char*, Compute> computations[] = {
      {"qora:compute-curve-fit", &QORAnalysis::ComputeCurveFit},
      {"qora:calc-fit-values", &QORAnalysis::CalcFitValues},
      {"qora:compute-fft", &QORAnalysis::ComputeFFT},
      {"qora:compute-histogram", &QORAnalysis::ComputeHistogram},
  };
  for (const auto& [name, compute] : computations)
    server.AddMethod(name, [analysis = mQORAnalysis, answer, compute = compute](
                               const pp::VarDictionary& params, int64_t id) {
      return answer(id, [analysis, compute, params] { return ((*analysis).*compute)(params); });
    });

  // These take a plain value of any type as their "params".
  using Change = pp::Var (QORAnalysis::*)(const pp::Var& value);
  const std::pair<const char*, Change> changes[] = {
      {"qora:parse-equation", &QORAnalysis::ParseEquation},
      {"qora:release-handle", &QORAnalysis::ReleaseHandle},
      {"qora:set-use-radians", &QORAnalysis::SetUseRadians},
      {"qora:enable-logging", &QORAnalysis::EnableLogging},
  };
  for (const auto& [name, change] : changes)
    server.AddMethod(name, [analysis = mQORAnalysis, answer, change = change](RPCMessageServer&,
                                                                              RPCRequest& request) {
      return answer(request.GetId(), [analysis, change, value = request.GetParams()] {
        return ((*analysis).*change)(value);
      });
    });
}
