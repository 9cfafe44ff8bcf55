#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Mutex.h"

// A client of an initialised module that counts the answers to its requests.
class Client {
 public:
  Client() {
    Send("init", R"({"sensorMap": {}, "appInfo": {"shortName": "KB"}, "featureFlags":
                     {"feature": [{"name": "a", "description": "", "enabled": true}]}})");
    mInstance->WaitForAnswers();
  }

  // Returns the request's id.
  int Send(const std::string& method, const pp::Var& params) {
    pp::VarDictionary message;
    message.Set("jsonrpc", "2.0");
    message.Set("id", ++mLastRequest);
    message.Set("method", method);
    message.Set("params", params);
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

  void WaitForAnswers() { mInstance->WaitForAnswers(); }

  // Ends the module, whatever it is doing.
  void Shutdown() { mInstance.reset(); }

  // Forgets the answers so far and returns how many there were to each request.
  std::vector<int> TakeCounts() EXCLUDES(mMutex) {
    const int before = std::exchange(mCounted, mLastRequest);
    std::vector<int> counts(mLastRequest - before);
    qor::MutexLock lock(mMutex);
    for (const int id : std::exchange(mAnswered, {})) ++counts.at(id - before - 1);
    return counts;
  }

 private:
  void Receive(const pp::Var& message) EXCLUDES(mMutex) {
    const pp::VarDictionary body(message);
    if (!body.HasKey("result") && !body.HasKey("error")) return;
    pp::Var result = body.Get("result");
    if (const pp::VarDictionary named(result); named.Entries().size() == 1)
      result = named.Entries().begin()->second;
    if (result.is_int()) mLastId = result.AsInt();
    qor::MutexLock lock(mMutex);
    mAnswered.push_back(body.Get("id").AsInt());
  }

  qor::Mutex mMutex;
  std::vector<int> mAnswered GUARDED_BY(mMutex);
  std::atomic<int> mLastId = 0;
  int mLastRequest = 0;
  int mCounted = 0;  // the last request that TakeCounts told of
  std::optional<Module_Instance> mInstance{std::in_place,
                                           [this](const pp::Var& message) { Receive(message); }};
};
