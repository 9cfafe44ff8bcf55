/*
 * Builds the readers for single parameters and does what surrounds the work of a request: it
 * gathers what the work may use, turns its outcome into an answer and its exceptions into errors.
 * Guard is the frame for this. GuardWhen puts itself back on the current loop, each time inside a
 * new Guard, until the work may run.
 */
#include "Node/Method.h"

#include <exception>
#include <stdexcept>

#include "Node/Module_Instance.h"
#include "src/experiment/DHelper.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/MessageLoop.h"

namespace remote {

namespace {

template <class T>
Parameter<T> Make(const char* key, const char* expected, typename Parameter<T>::Accepts sameType,
                  Strength strength) {
  // Without an accepting function the key must merely be there, hence the words: "age" must be
  // given.
  if (strength == Strength::kAnything) return {key, "given", nullptr};
  if (strength == Strength::kNumbers) return {key, "a number", &pp::Var::is_number};
  return {key, expected, sameType};
}

}  // namespace

Parameter<int> Integer(const char* key, Strength strength) {
  return Make<int>(key, "a whole number", &pp::Var::is_int, strength);
}

Parameter<double> Number(const char* key, Strength strength) {
  return Make<double>(key, "a number with a fraction", &pp::Var::is_double, strength);
}

Parameter<bool> Boolean(const char* key, Strength strength) {
  return Make<bool>(key, "a bool", &pp::Var::is_bool, strength);
}

Parameter<std::string> Text(const char* key, Strength strength) {
  return Make<std::string>(key, "a text", &pp::Var::is_string, strength);
}

void WarnOfPosition(const pp::VarDictionary& params, const char* method) {
  if (params.HasKey("position")) qor::Log("WARNING: unexpected parameter position (%s)", method);
}

// The other members are read through this->, because the parameter of the same name is empty once
// moved from.
InExperiment::InExperiment(std::shared_ptr<qor::Experiment> experiment)
    : experiment(std::move(experiment)),
      controller(this->experiment->GetController()),
      dataWorld(this->experiment->GetDataWorld()),
      udm(this->experiment->GetUdm()) {}

qor::DataCollectionController& InExperiment::Controller() const {
  if (!controller) throw std::runtime_error("DataCollectionController not setup.");
  return *controller;
}

pp::Var DoneOr(bool done, const std::string& error) {
  return done ? pp::Var(pp::Var::kNull) : Module_Instance::ErrorVar(error);
}

void Guard(const Reply& reply, const std::function<void()>& work) {
  std::string text = "Unknown error";
  try {
    // Leaves on success, so the lines after the handlers run only when something was thrown.
    return work();
  } catch (const std::exception& e) {
    text = e.what();
  } catch (const qor::DHelper::Error& e) {
    text = e.Description();
  } catch (...) {
  }
  qor::Log(qor::LogLevel::kError, "The work of a request failed: %s", text.c_str());
  reply(Module_Instance::ErrorVar(text));
}

void GuardWhen(const Reply& reply, const std::function<bool()>& isTime,
               const std::function<void()>& work) {
  constexpr uint64_t kPauseMs = 100;
  Guard(reply, [&] {
    if (isTime()) return work();
    // Copies all three, since the references end with this call. If isTime throws, Guard answers
    // and the waiting ends.
    pp::MessageLoop::GetCurrent().PostWork([=] { GuardWhen(reply, isTime, work); }, kPauseMs);
  });
}

}  // namespace remote
