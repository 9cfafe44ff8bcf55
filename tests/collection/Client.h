#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/collection/DataCollectionController.h"
#include "tests/experiment/Laboratory.h"

namespace qor {

// A laboratory whose client remembers every notification in the order in which it came.
class Client : public Laboratory {
 public:
  struct Message {
    std::string method;
    pp::Var params;
  };

  Client() {
    g_messageChannel.Set(std::make_shared<RPCMessageChannel>(
        std::make_shared<pp::Outlet>([this](const pp::Var& message) { Hear(message); }),
        [](uint32_t id) { return ExperimentFactory::Instance()->GetExperiment(id); }));
  }
  ~Client() { g_messageChannel.Set(nullptr); }

  // An experiment that the user fills by hand, set up as "experiment-starting" does it.
  std::shared_ptr<Experiment> StartExperiment(
      const std::string& params = R"({"sessionType": "ManualEntry"})") {
    const auto experiment = Factory().NewExperiment();
    experiment->Configure(Json(params));
    return experiment;
  }

  std::vector<Message> Take() EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    return std::exchange(mMessages, {});
  }

  // The parameters of the notifications with that name; all others are forgotten.
  std::vector<pp::Var> Take(const std::string& method) {
    std::vector<pp::Var> found;
    for (const Message& message : Take())
      if (message.method == method) found.push_back(message.params);
    return found;
  }

  // Waits for a notification with that name; undefined when none comes in ten seconds.
  pp::Var WaitFor(const std::string& method) EXCLUDES(mMutex) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    MutexLock lock(mMutex);
    do {
      for (auto message = mMessages.begin(); message != mMessages.end(); ++message) {
        if (message->method != method) continue;
        const pp::Var params = message->params;
        mMessages.erase(message);
        return params;
      }
    } while (mArrived.WaitUntil(lock, limit) == std::cv_status::no_timeout);
    return pp::Var();
  }

 private:
  void Hear(const pp::Var& value) EXCLUDES(mMutex) {
    const pp::VarDictionary message(value);
    MutexLock lock(mMutex);
    mMessages.push_back({message.Get("method").AsString(), message.Get("params")});
    mArrived.NotifyAll();
  }

  Mutex mMutex;
  Condition mArrived;
  std::vector<Message> mMessages GUARDED_BY(mMutex);
};

}  // namespace qor
