/*
 * Carries each request from the host to its answer, and starts and stops what that needs.
 * HandleMessage() gives a JSON-RPC message to the channel's server; the handlers that AddMethods()
 * makes check the parameters on the host's thread and leave the rest to AsyncRequest(). That runs
 * the work on a loop thread and posts the reply to the same loop, where SendResult() sends a
 * response or an error. Work and replies hold shares of the channel, the init flag and the count
 * of open requests. Stop() takes everything down in a fixed order.
 */
#include "Node/Module_Instance.h"

#include <exception>
#include <stdexcept>
#include <utility>

#include "Node/QORAnalysis.h"
#include "document/qor_udm_core.h"
#include "src/FenIO_DLL/FenIO_DLL_interface.h"
#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/collection/DeviceManager.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"
#include "src/sensors/SensorWorld.h"

namespace {

constexpr char kErrorKey[] = "___error";

std::atomic<int> sInstanceCount = 0;

// The last net under a work function: whatever leaves it becomes an error reply.
pp::Var RunWork(const std::function<pp::Var()>& work) {
  try {
    return work();
  } catch (const std::exception& e) {
    qor::Log(qor::LogLevel::kError, "The work of a request threw an exception: %s", e.what());
  } catch (...) {
    qor::Log(qor::LogLevel::kError, "The work of a request threw an exception");
  }
  return Module_Instance::ErrorVar(to_string(RPCErrorCode::kInternalError),
                                   RPCErrorCode::kInternalError);
}

// An exception that left the destructor would end the whole application.
void RunEndingStep(void (*step)()) {
  // Each step has its own net, so one that throws doesn't keep the later steps of Stop() from
  // running. A plain function pointer can't capture, so steps reach process-wide objects only.
  try {
    step();
  } catch (const std::exception& e) {
    qor::Log(qor::LogLevel::kError, "Got exception in ~ModuleInstance(): %s", e.what());
  } catch (...) {
    qor::Log(qor::LogLevel::kError, "Got unspecified exception in ~Module_Instance()");
  }
}

// A failure is part of the result, and MIError finds it there. An error with the code kNone would
// go out as a plain response, so ErrorVar() must not be given that code.
void SendResult(const RPCMessageServer& server, int64_t id, const pp::Var& result) {
  const MIError error(result);
  if (error.code == RPCErrorCode::kNone) {
    server.SendResponse(id, result);
  } else {
    server.SendErrorResponse(id, error.code, error.message);
  }
}

}  // namespace

// Reads both forms of failure: {"___error": "No device"} gives that text with kCallFailed, while
// the dictionary that ErrorVar() nests brings its own message and code. With neither, the code
// stays kNone.
MIError::MIError(const pp::Var& result) {
  const pp::Var error = pp::VarDictionary(result).Get(kErrorKey);
  if (error.is_string()) {
    message = error.AsString();
    code = RPCErrorCode::kCallFailed;
  } else if (error.is_dictionary()) {
    const pp::VarDictionary details(error);
    message = details.Get("message").AsString();
    code = static_cast<RPCErrorCode>(details.Get("code").AsInt());
  }
}

// A refused instance gives its number back before it throws, as no destructor runs for an object
// whose constructor failed: with one alive, the count goes 1, 2, 1. This is the first member of
// Module_Instance, so the second instance is refused before it has a channel or a loop.
Module_Instance::OnlyOne::OnlyOne() {
  const int count = ++sInstanceCount;
  qor::Log("Creating Module_Instance no. " + std::to_string(count));
  if (count > 1) {
    --sInstanceCount;
    throw std::runtime_error(
        "Multiple module instances detected -- there can be only one module at a time");
  }
}

Module_Instance::OnlyOne::~OnlyOne() {
  --sInstanceCount;
}

Module_Instance::Module_Instance(pp::Outlet::Receiver receiver)
    : pp::Instance(std::move(receiver)),
      mInitialized(std::make_shared<std::atomic<bool>>(false)),
      mChannel(std::make_shared<RPCMessageChannel>(
          GetOutlet(),
          [](uint32_t id) { return qor::ExperimentFactory::Instance()->GetExperiment(id); })),
      mQORAnalysis(std::make_shared<QORAnalysis>()),
      mDataCollection("Module_Instance: message-loop datacollection"),
      mAnalysis("Module_Instance: message-loop qoranalysis"),
      mCalibration("Module_Instance: message-loop calibration") {
  qor_udm_log_set_func(native_modules_log_func);
  FENIO_Log_SetFunc(native_modules_log_func);
  FENIO_Log_SetFilter(native_modules_log_filter);
  RQ7IO_Log_SetFunc(native_modules_log_func);
  RQ7IO_Log_SetFilter(native_modules_log_filter);
  try {
    qor::SensorWorld::Instance()->Uninit();  // devices that an earlier instance left running
    qor::DeviceManager::Instance()->Reset();
    qor::ExperimentFactory::Init(mDataCollection.GetLoop());
    g_messageChannel.Set(mChannel);
    mDataCollection.Start();
    mAnalysis.Start();
    mCalibration.Start();

    // The loops run already, but no request can come in before the constructor has returned, as
    // HandleMessage() is called on this same thread.
    RPCMessageServer& server = mChannel->GetServer();
    InitExperimentMethods(server);
    InitAnalysisMethods(server);
    InitDataCollectionMethods(server);
    InitDataWorldMethods(server);
    InitDeviceMethods(server);
    InitSensorMethods(server);
    InitUdmMethods(server);
    InitBuiltInMethods(server);
  } catch (...) {
    Stop();
    throw;
  }
}

Module_Instance::~Module_Instance() {
  qor::Log(qor::LogLevel::kNote, "Destroying Module_Instance no. %d", sInstanceCount.load());
  Stop();
}

// Called by the destructor, or by the constructor when it fails, since no destructor runs then. In
// that case some loops may never have started.
void Module_Instance::Stop() {
  mAnalysis.GetLoop().PostQuit();  // so that the loops finish at the same time
  mCalibration.GetLoop().PostQuit();
  mDataCollection.Stop();
  mAnalysis.Stop();
  // The devices' threads report to the experiments.
  RunEndingStep([] { qor::SensorWorld::Instance()->Uninit(); });
  mCalibration.Stop();  // whoever waited there for a device has been told that it is gone
  // Only now, as running work uses the experiments. They may still send while they close.
  RunEndingStep([] { qor::ExperimentFactory::Release(); });
  qor::FeatureFlags::Instance()->Uninit();  // the next start brings its own
  g_messageChannel.Set(nullptr);
  GetOutlet()->Connect(nullptr);
}

// What is no dictionary has no id to answer to, so a plain text goes back. A message of another
// version gets no answer here, only warnings on the console.
void Module_Instance::HandleMessage(const pp::Var& message) {
  if (!message.is_dictionary()) {
    PostMessage("Invalid message type");
    return;
  }
  const pp::VarDictionary body(message);
  RPCMessage rpcMessage(body);
  if (rpcMessage.GetVersion() == "2.0") {
    mChannel->ProcessMessage(rpcMessage);
  } else {
    LogToConsole(pp::PP_LOGLEVEL_WARNING,
                 "Received non-compliant JSON-RPC 2.0 message from client");
    pp::VarDictionary envelope;  // "params" may hold a whole document
    for (const char* key : {"id", "jsonrpc", "method"}) envelope.Set(key, body.Get(key));
    LogToConsole(pp::PP_LOGLEVEL_WARNING, envelope.DebugString());
  }
}

void Module_Instance::WaitForAnswers() {
  {
    // An answer is counted off after it has been sent, so at zero all are out. The condition is
    // notified of additions too, hence the loop.
    qor::MutexLock lock(mUnanswered->mutex);
    while (mUnanswered->count > 0) mUnanswered->changed.Wait(lock);
  }
  for (const pp::LoopThread* thread : {&mDataCollection, &mAnalysis}) {
    thread->WaitForPostedWork();
    thread->WaitForPostedWork();  // and for what that has posted
  }
}

int32_t Module_Instance::AsyncRequest(const pp::MessageLoop& loop, int64_t id,
                                      std::function<pp::Var()> work, bool needsInit) {
  // RunWork() turns an exception into an error reply, so that the request is still answered and
  // counted off.
  const auto run = [work = std::move(work)](const remote::Reply& reply) { reply(RunWork(work)); };
  return AsyncRequest(loop, id, remote::Method::Work(run), needsInit);
}

// Work may keep the reply and call it later, but exactly once: each call sends an answer and takes
// one off the count. A single request takes the count from 0 to 1 here, and back to 0 after
// SendResult().
int32_t Module_Instance::AsyncRequest(const pp::MessageLoop& loop, int64_t id,
                                      remote::Method::Work work, bool needsInit) {
  // The answer follows whatever the work has posted for at once.
  const remote::Reply reply = [loop, id, channel = mChannel,
                               unanswered = mUnanswered](const pp::Var& result) {
    loop.PostWork([id, result, channel, unanswered] {
      SendResult(channel->GetServer(), id, result);
      unanswered->Add(-1);
    });
  };
  // Counted before posting, or the loop could answer first and WaitForAnswers() would miss the
  // request.
  mUnanswered->Add(1);
  // The flag is read when the work runs, not when the request arrives, so work queued behind an
  // "init" on the data-collection loop can see what that has set.
  return loop.PostWork([work = std::move(work), reply, needsInit, initialized = mInitialized] {
    if (needsInit && !*initialized) {
      reply(ErrorDcNotInitialized());
    } else {
      work(reply);
    }
  });
}

void Module_Instance::AddMethods(RPCMessageServer& server, const remote::Methods& methods) {
  using remote::BeforeInit;
  for (const remote::Method& method : methods) {
    const auto handle = [this, method](const pp::VarDictionary& params, int64_t id,
                                       std::shared_ptr<qor::Experiment> experiment) {
      // Before "init", kRefuses throws here at once, even before the parameters are looked at. The
      // other two are decided later, on the loop: kIgnores answers null, and kFails answers with
      // an error.
      const BeforeInit beforeInit = method.WhatBeforeInit();
      if (beforeInit == BeforeInit::kRefuses && !*mInitialized)
        throw RefusedParameters("DataCollection not initialized");
      remote::Method::Work work = method.Prepare(params, std::move(experiment));
      if (beforeInit == BeforeInit::kIgnores) {
        work = [initialized = mInitialized, work = std::move(work)](const remote::Reply& reply) {
          *initialized ? work(reply) : reply(pp::Var::kNull);
        };
      }
      return Answer(id, std::move(work), beforeInit == BeforeInit::kFails);
    };
    // Only a method in an experiment is handed one. The other two forms pass nullptr, so their
    // Prepare() can't count on it.
    if (method.IsInExperiment()) {
      server.AddMethod(method.Name(), handle);
    } else if (method.TakesNothing()) {
      server.AddMethod(method.Name(), [handle](RPCMessageServer&, RPCRequest& request) {
        return handle({}, request.GetId(), nullptr);
      });
    } else {
      server.AddMethod(method.Name(), [handle](const pp::VarDictionary& params, int64_t id) {
        return handle(params, id, nullptr);
      });
    }
  }
}

bool Module_Instance::Answer(int64_t id, std::function<pp::Var()> work, bool needsInit) {
  AsyncRequest(mDataCollection.GetLoop(), id, std::move(work), needsInit);
  return true;
}

bool Module_Instance::Answer(int64_t id, remote::Method::Work work, bool needsInit) {
  AsyncRequest(mDataCollection.GetLoop(), id, std::move(work), needsInit);
  return true;
}

pp::Var Module_Instance::ErrorVar(const std::string& message, RPCErrorCode code) {
  pp::VarDictionary error;
  error.Set("message", message);
  error.Set("code", static_cast<int32_t>(code));
  pp::VarDictionary result;
  result.Set(kErrorKey, error);
  return result;
}

pp::Var Module_Instance::ErrorDcNotInitialized() {
  return ErrorVar("DataCollection not initialized", RPCErrorCode::kNotInitialized);
}

bool Module_Instance::CheckExperimentId(uint32_t id) {
  return qor::ExperimentFactory::Instance()->CheckExperimentId(id);
}
