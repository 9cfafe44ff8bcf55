// The door between the JavaScript host and the module: startup(callback), postMessage(text) and
// shutdown(callback).

#include <napi.h>

#include <exception>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/host/Logger.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Mutex.h"

namespace qor::electron {
namespace {

// Clears the pending exception. The text is its stack, which begins with its message, or what was
// thrown instead of an error; empty when nothing can be read any more.
std::string TakeException(napi_env env) {
  napi_value exception = nullptr;
  napi_value stack = nullptr;
  char text[4096] = "";
  if (napi_get_and_clear_last_exception(env, &exception) == napi_ok) {
    napi_valuetype type = napi_undefined;
    if (napi_get_named_property(env, exception, "stack", &stack) != napi_ok ||
        napi_typeof(env, stack, &type) != napi_ok || type != napi_string)
      napi_coerce_to_string(env, exception, &stack);
    napi_get_value_string_utf8(env, stack, text, sizeof text, nullptr);
  }
  napi_get_and_clear_last_exception(env, &exception);  // reading it may throw, too
  return text;
}

// What the application's callback throws goes no further, so only the log can tell its author. A
// worker that is being ended has nothing to tell.
void LogException(const std::string& text) {
  if (text.empty()) Log("Napi::Error (jsCallback.Call)");
  std::istringstream lines(text);
  const char* begin = "Napi::Error (jsCallback.Call) ";
  for (std::string line; std::getline(lines, line); begin = "")
    Log(LogLevel::kError, "%s%.900s", begin, line.c_str());
}

struct Parcel {
  std::string text;
  pp::Receipt receipt;
};

// Runs on the host's thread for each text, in the order of sending. Without an environment the host
// is going away, and the text with it. These are the plain calls: in a worker that is being ended
// every call fails, and the C++ wrappers abort the process when they can't even make their error.
void Deliver(Napi::Env env, Napi::Function callback, std::nullptr_t*, Parcel* parcel) {
  const std::unique_ptr<Parcel> owned(parcel);  // the text is taken when the callback has returned
  if (env == nullptr) return;
  napi_value receiver = nullptr;
  napi_value argument = nullptr;
  if (napi_get_undefined(env, &receiver) != napi_ok ||
      napi_create_string_utf8(env, parcel->text.data(), parcel->text.size(), &argument) !=
          napi_ok ||
      napi_call_function(env, receiver, callback, 1, &argument, nullptr) != napi_ok) {
    LogException(TakeException(env));
  }
}

// Brings texts from any thread to one JavaScript callback. Senders share it, and the last one lets
// Node have it back.
class HostCallback {
 public:
  HostCallback(Napi::Env env, const Napi::Function& callback)
      : mFunction(Function::New(env, callback, "ModuleCB", 0, 1)) {}
  ~HostCallback() { Close(); }
  HostCallback(const HostCallback&) = delete;
  HostCallback& operator=(const HostCallback&) = delete;

  // Never waits for JavaScript. After Close() the text is dropped.
  void Send(std::string text, const pp::Receipt& receipt) EXCLUDES(mMutex) {
    auto owned = std::make_unique<Parcel>(Parcel{std::move(text), receipt});
    MutexLock lock(mMutex);
    if (mOpen && mFunction.NonBlockingCall(owned.get()) == napi_ok) owned.release();
  }

  // Node frees the function when its environment ends, whoever still uses it. So nobody may send
  // once this has returned.
  void Close() EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    if (std::exchange(mOpen, false)) mFunction.Release();
  }

 private:
  using Function = Napi::TypedThreadSafeFunction<std::nullptr_t, Parcel, Deliver>;

  Mutex mMutex;
  bool mOpen GUARDED_BY(mMutex) = true;
  Function mFunction GUARDED_BY(mMutex);
};

}  // namespace

// One for each JavaScript environment that loads the module.
class Module : public Napi::Addon<Module> {
 public:
  Module(Napi::Env env, Napi::Object exports) : mEnv(env) {
    DefineAddon(exports, {InstanceMethod("startup", &Module::startup),
                          InstanceMethod("postMessage", &Module::postMessage),
                          InstanceMethod("shutdown", &Module::shutdown)});
  }
  ~Module() { Shutdown(); }

 private:
  Napi::Value startup(const Napi::CallbackInfo& info) {
    if (info.Length() == 0) throw Napi::TypeError::New(mEnv, "Wrong number of arguments");
    const auto callback = std::make_shared<HostCallback>(mEnv, FunctionArgument(info));
    try {
      Setup([callback](const pp::Var& message, const pp::Receipt& receipt) {
        callback->Send(NaClJSON::ToJSON(message), receipt);
      });
    } catch (const std::exception& e) {
      throw Napi::Error::New(mEnv, e.what());
    }
    std::erase_if(mCallbacks, [](const auto& earlier) { return earlier.expired(); });
    mCallbacks.push_back(callback);
    // Hooks run in reverse order, and ours must come before that of the newest function.
    napi_remove_env_cleanup_hook(mEnv, OnEnvironmentEnds, this);
    napi_add_env_cleanup_hook(mEnv, OnEnvironmentEnds, this);
    return mEnv.Null();
  }

  Napi::Value postMessage(const Napi::CallbackInfo& info) {
    if (info.Length() == 0) throw Napi::TypeError::New(mEnv, "Wrong number of arguments");
    if (!info[0].IsString()) throw Napi::TypeError::New(mEnv, "Wrong arguments");
    if (mInstance)
      mInstance->HandleMessage(NaClJSON::ToVar(info[0].As<Napi::String>().Utf8Value()));
    return mEnv.Null();
  }

  Napi::Value shutdown(const Napi::CallbackInfo& info) {
    Shutdown();
    if (info.Length() != 1) throw Napi::TypeError::New(mEnv, "Wrong number of arguments");
    FunctionArgument(info).Call({});
    return mEnv.Null();
  }

  static Napi::Function FunctionArgument(const Napi::CallbackInfo& info) {
    if (!info[0].IsFunction()) throw Napi::TypeError::New(info.Env(), "Wrong arguments");
    return info[0].As<Napi::Function>();
  }

  // Makes sure that there is an instance, and that `receiver` hears it from now on.
  void Setup(pp::Outlet::Receiver receiver) {
    if (mInstance) {
      mInstance->GetOutlet()->Connect(std::move(receiver));
    } else {
      mInstance = std::make_unique<Module_Instance>(std::move(receiver));
    }
  }

  void Shutdown() {
    mInstance.reset();
    for (const auto& callback : mCallbacks)
      if (const auto alive = callback.lock()) alive->Close();
    mCallbacks.clear();
    napi_remove_env_cleanup_hook(mEnv, OnEnvironmentEnds, this);
  }

  static void OnEnvironmentEnds(void* module) { static_cast<Module*>(module)->Shutdown(); }

  const Napi::Env mEnv;
  std::unique_ptr<Module_Instance> mInstance;
  // Of every startup since the last shutdown: a thread may still be sending through an earlier one.
  std::vector<std::weak_ptr<HostCallback>> mCallbacks;
};

NODE_API_ADDON(Module)

}  // namespace qor::electron
