// The floor for a round trip through Node: parses the text with the bare library and sends it back
// as it came, through a thread-safe function like the module's.

#include <json/json.h>
#include <napi.h>

#include <memory>
#include <string>

namespace {

void Deliver(Napi::Env env, Napi::Function callback, std::nullptr_t*, std::string* text) {
  const std::unique_ptr<std::string> owned(text);
  if (env != nullptr) callback.Call({Napi::String::New(env, *text)});
}

using Function = Napi::TypedThreadSafeFunction<std::nullptr_t, std::string, Deliver>;

class Bare : public Napi::Addon<Bare> {
 public:
  Bare(Napi::Env, Napi::Object exports) {
    DefineAddon(exports, {InstanceMethod("startup", &Bare::startup),
                          InstanceMethod("postMessage", &Bare::postMessage),
                          InstanceMethod("shutdown", &Bare::shutdown)});
  }

 private:
  void startup(const Napi::CallbackInfo& info) {
    mFunction = Function::New(info.Env(), info[0].As<Napi::Function>(), "bare", 0, 1);
  }

  void postMessage(const Napi::CallbackInfo& info) {
    auto text = std::make_unique<std::string>(info[0].As<Napi::String>().Utf8Value());
    Json::Value root;
    if (mReader->parse(text->data(), text->data() + text->size(), &root, nullptr))
      mFunction.NonBlockingCall(text.release());
  }

  void shutdown(const Napi::CallbackInfo&) { mFunction.Release(); }

  const std::unique_ptr<Json::CharReader> mReader{Json::CharReaderBuilder().newCharReader()};
  Function mFunction;
};

NODE_API_ADDON(Bare)

}  // namespace
