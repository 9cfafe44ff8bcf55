// The module's own methods: its start and end, logging, and two that send back what they get.

#include <string>
#include <utility>

#include "Node/Module_Instance.h"
#include "Node/NativeModules.h"
#include "src/collection/DeviceManager.h"
#include "src/devices/DeviceTypes.h"
#include "src/host/Logger.h"

namespace {

using Entries = pp::Var::Dictionary;

// Takes the entries by value, so that the nested lists in InitReply can be written in place and
// moved on.
pp::Var Dictionary(Entries entries) {
  return pp::VarDictionary(std::move(entries));
}

// What the client needs to know before it calls anything else.
pp::Var InitReply() {
  Entries deviceErrors;
  // The counter also moves past names without a clientName, so that an error's number stays its
  // position in the full list. With the names A, none and C the client gets A = 0 and C = 2.
  for (int32_t number = 0; const qor::DeviceErrorName& name : qor::GetDeviceErrorNames()) {
    if (name.clientName) deviceErrors.emplace(name.clientName, number);
    ++number;
  }
  const pp::Var triggering = Dictionary(
      {{"enabled", false}, {"prestore", 0}, {"sensor", 0}, {"slope", 0}, {"threshold", 0.0}});
  const pp::Var timeBased = Dictionary({{"delta", 0.5},
                                        {"duration", 10.0},
                                        {"continuous", false},
                                        {"remoteLogging", false},
                                        {"triggering", triggering}});
  const pp::Var events = Dictionary({{"delta", 0.25}});
  return Dictionary({{"enums", Dictionary({{"DeviceError", Dictionary(std::move(deviceErrors))}})},
                     {"defaults", Dictionary({{"defaultTimeBasedParams", timeBased},
                                              {"defaultEventsModeParams", events}})}});
}

// The flag takes over the result of Init directly, so a failed start also clears what an earlier
// successful one had set.
pp::Var Start(const pp::VarDictionary& params, std::atomic<bool>& initialized) {
  initialized = qor::NativeModules::Init(pp::VarDictionary(params.Get("sensorMap")),
                                         pp::VarDictionary(params.Get("featureFlags")),
                                         pp::VarDictionary(params.Get("appInfo")));
  if (!initialized) return Module_Instance::ErrorVar("NativeModules initialization failed");
  // Comes after the check, so a failed Init sets up no Bluetooth adapter.
  qor::DeviceManager::Instance()->SetupBluetoothAdapter();
  return InitReply();
}

}  // namespace

void Module_Instance::InitBuiltInMethods(RPCMessageServer& server) {
  // Replies from within the handler, whereas "echomsg" hands its reply to Answer as work.
  server.AddMethod("echo", [](RPCMessageServer& server, RPCRequest& request) {
    server.SendResponse(request.GetId(), request.GetParams());
    return true;
  });

  server.AddMethod("echomsg", [this](RPCMessageServer&, RPCRequest& request) {
    qor::Log("ECHO: Before Message Loop...");
    // The parameters are copied into the work, because the request is only a reference and may be
    // gone when the work runs.
    return Answer(
        request.GetId(),
        [params = request.GetParams()] {
          qor::Log("ECHO: Inside Message Loop.");
          return params;
        },
        false);
  });

  server.AddMethod("init", [this](RPCMessageServer&, RPCRequest& request) {
    qor::Log("DataCollection: init");
    const pp::VarDictionary params(request.GetParams());
    // The readers are called for their checks and their results dropped. This happens before
    // Answer is called, so Start can convert the three entries without looking at them again.
    for (const char* key : {"sensorMap", "featureFlags", "appInfo"})
      remote::Dictionary(key)(params);
    // The work captures a copy of the pointer mInitialized instead of the module itself, and
    // passes on the flag behind it for Start to set.
    return Answer(
        request.GetId(),
        [params, initialized = mInitialized] { return Start(params, *initialized); }, false);
  });

  server.AddMethod("uninit", [this](RPCMessageServer&, RPCRequest& request) {
    qor::Log("DataCollection: uninit");
    return Answer(
        request.GetId(),
        [initialized = mInitialized] {
          // A second "uninit", or one without a successful "init", skips Uninit and still gets the
          // empty dictionary. The flag falls only after Uninit has returned.
          if (*initialized) qor::NativeModules::Uninit();
          *initialized = false;
          return pp::VarDictionary();
        },
        false);
  });

  // These three say nothing when they succeed.
  server.AddMethod("-enable-logging", [](RPCMessageServer&, RPCRequest& request) {
    const pp::Var on = request.GetParams();
    // Whatever isn't a boolean counts as true: a call without a value turns logging on, and only
    // an explicit false turns it off.
    qor::EnableLogging(!on.is_bool() || on.AsBool());
    return true;
  });
  server.AddMethod("logging-set-config", [](RPCMessageServer&, RPCRequest& request) {
    if (qor::Logger::Instance().SetConfig(request.GetParams())) return true;
    throw RefusedParameters("\"params\" must be an object");
  });
  server.AddMethod("logging-print-build-info", [](RPCMessageServer&, RPCRequest& request) {
    const pp::Var level = pp::VarDictionary(request.GetParams()).Get("level");
    // A level that is missing or not an integer means kNote.
    qor::NativeModules::LogKilnBuildInfo(level.is_int() ? static_cast<qor::LogLevel>(level.AsInt())
                                                        : qor::LogLevel::kNote);
    return true;
  });

  server.AddMethod("logging-get-config", [this](RPCMessageServer&, RPCRequest& request) {
    return Answer(
        request.GetId(), [] { return qor::Logger::Instance().GetConfig(); }, false);
  });

  server.AddMethod("open-external-link", [this](const pp::VarDictionary&, int64_t id) {
    // The error goes out through Answer like a normal result, so the client gets a reply to its
    // id.
    return Answer(
        id,
        [] {
          return ErrorVar(
              "open-external-link not supported on this platform. Use `window.open()` instead.");
        },
        false);
  });
}
