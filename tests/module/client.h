#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Mutex.h"
#include "tests/module/Requests.h"

// A client of an initialised module that counts the answers to its requests.
class Client {
 public:
  Client() {
    Send("init", kInit);
    mInstance->WaitForAnswers();
  }

  // Returns the request's id.
  int Send(const std::string& method, const pp::Var& params) {
    pp::VarDictionary message;
    message.Set("jsonrpc", "2.0");
    message.Set("id", ++mLastRequest);
    message.Set("method", method);
    message.Set("params", params);
    mSent.push_back(method);
    mInstance->HandleMessage(message);
    return mLastRequest;
  }
  int Send(const std::string& method, const char* params) {
    return Send(method, NaClJSON::ToVar(params));
  }

  // Opens an experiment, which is then the active one.
  void Open() {
    Send("create-experiment", "{}");
    mInstance->WaitForAnswers();
    Send("experiment-starting", R"({"experimentId": 0, "sessionType": "ManualEntry"})");
    mInstance->WaitForAnswers();
  }

  // The newest number that was answered: as a rule the id of what was made last.
  int GetLastId() const { return mLastId; }

  // What "#device", "#address" or "#sensor" stands for.
  pp::Var GetNewest(const std::string& name) const EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    return mNewest.contains(name) ? mNewest.at(name) : 1;
  }

  int CountOf(const std::string& notification) EXCLUDES(mMutex) {
    qor::MutexLock lock(mMutex);
    return mHeard[notification];
  }

  void WaitForAnswers() { mInstance->WaitForAnswers(); }

  // Ends the module, whatever it is doing.
  void Shutdown() { mInstance.reset(); }

  // Forgets the requests so far and returns the method of each, with the number of its answers. The
  // three logging methods answer success by silence.
  std::vector<std::pair<std::string, int>> TakeCounts() EXCLUDES(mMutex) {
    const int first = mLastRequest + 1 - static_cast<int>(mSent.size());
    std::vector<std::pair<std::string, int>> counts;
    for (std::string& method : std::exchange(mSent, {})) counts.emplace_back(std::move(method), 0);
    qor::MutexLock lock(mMutex);
    for (const int id : std::exchange(mAnswered, {})) ++counts.at(id - first).second;
    for (auto& [method, count] : counts) {
      const bool mayBeSilent = method == "-enable-logging" || method == "logging-set-config" ||
                               method == "logging-print-build-info";
      if (mayBeSilent && count == 0) count = 1;
    }
    return counts;
  }

 private:
  void Receive(const pp::Var& message) EXCLUDES(mMutex) {
    const pp::VarDictionary body(message);
    if (body.HasKey("method")) return Hear(body.Get("method").AsString(), body.Get("params"));
    pp::Var result = body.Get("result");
    if (const pp::VarDictionary named(result); named.Entries().size() == 1)
      result = named.Entries().begin()->second;
    if (result.is_int()) mLastId = result.AsInt();
    qor::MutexLock lock(mMutex);
    if (const pp::Var address = pp::VarDictionary(body.Get("result")).Get("deviceId");
        address.is_string())
      mNewest["#address"] = address.AsString();
    mAnswered.push_back(body.Get("id").AsInt());
  }

  void Hear(const std::string& method, const pp::Var& params) EXCLUDES(mMutex) {
    const int id = pp::VarDictionary(params).Get("id").AsInt();
    qor::MutexLock lock(mMutex);
    ++mHeard[method];
    if (method == "devmgr:usb-device-added") mNewest["#device"] = id;
    if (method == "sensor-added") mNewest["#sensor"] = id;
  }

  mutable qor::Mutex mMutex;
  std::map<std::string, int> mHeard GUARDED_BY(mMutex);
  std::map<std::string, pp::Var> mNewest GUARDED_BY(mMutex);
  std::vector<int> mAnswered GUARDED_BY(mMutex);
  std::atomic<int> mLastId = 0;
  int mLastRequest = 0;
  std::vector<std::string> mSent;  // since the last TakeCounts
  std::optional<Module_Instance> mInstance{
      std::in_place, [this](const pp::Var& message, const pp::Receipt&) { Receive(message); }};
};
