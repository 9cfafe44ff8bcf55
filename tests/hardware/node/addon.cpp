// The USB tests as an addon: inside Node its threads, signals and descriptors are there
// beside ours.

#include <gtest/gtest.h>
#include <napi.h>

namespace {

Napi::Value Run(const Napi::CallbackInfo& info) {
  testing::InitGoogleTest();
  GTEST_FLAG_SET(filter, info[0].As<Napi::String>().Utf8Value());
  return Napi::Number::New(info.Env(), RUN_ALL_TESTS());
}

Napi::Object Init(Napi::Env env, Napi::Object) {
  return Napi::Function::New(env, Run);
}

}  // namespace

NODE_API_MODULE(hardware_in_node, Init)
