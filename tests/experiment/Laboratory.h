#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/dataworld/DataWorld.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/NaClJSON.h"
#include "src/host/RPCMessageChannel.h"
#include "src/platform/Mutex.h"

namespace qor {

inline pp::VarDictionary Json(const std::string& text) {
  return pp::VarDictionary(NaClJSON::ToVar(text));
}
// The value as JSON without any white space.
inline std::string Text(const pp::Var& value) {
  std::string text = NaClJSON::ToJSON(value);
  std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
  return text;
}

// A factory whose experiments run on the test's own thread, and the notifications that they send.
// Their row threads send until the destructor has closed them, so what hears them belongs here and
// not in a derived class, whose members are gone by then.
class Laboratory {
 public:
  struct Message {
    std::string method;
    pp::Var params;
  };

  Laboratory() {
    Logger::Instance().SetGlobalLevel(LogLevel::kNever);
    qor_udm_log_set_func(native_modules_log_func);
    SetApplicationTypeByName("KB");
    SetApplicationPlatform(kQorUdmOsLinux);
    SetApplicationVersion("7.0.1-2");
    mLoop.AttachToCurrentThread();
    ExperimentFactory::Init(mLoop);
    g_messageChannel.Set(std::make_shared<RPCMessageChannel>(
        std::make_shared<pp::Outlet>(
            [this](const pp::Var& message, const pp::Receipt& receipt) { Hear(message, receipt); }),
        [](uint32_t id) { return ExperimentFactory::Instance()->GetExperiment(id); }));
  }
  ~Laboratory() {
    ExperimentFactory::Release();
    mLoop.Close();
    g_messageChannel.Set(nullptr);
  }

  ExperimentFactory& Factory() const { return *ExperimentFactory::Instance(); }

  // Runs what the experiments have posted.
  void RunWork() const {
    mLoop.PostQuit();
    mLoop.Run();
  }

  // While the client is busy, notifications arrive, but their senders see that none is taken.
  void SetBusy(bool isBusy) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mIsBusy = isBusy;
    if (!isBusy) mReceipts.clear();
  }

  // Takes all notifications, in the order in which they came.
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

  // Takes the first notification with that name; undefined when none comes in ten seconds.
  pp::Var WaitFor(const std::string& method) EXCLUDES(mMutex) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    MutexLock lock(mMutex);
    do {
      const auto message = std::ranges::find(mMessages, method, &Message::method);
      if (message == mMessages.end()) continue;
      const pp::Var params = message->params;
      mMessages.erase(message);
      return params;
    } while (mArrived.WaitUntil(lock, limit) == std::cv_status::no_timeout);
    return pp::Var();
  }

  // Looks at each notification when it is sent. Another thread may still be in an observer that
  // has been replaced.
  void OnNotification(std::function<void(const pp::VarDictionary& params)> observer)
      EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mObserver = std::move(observer);
  }

  std::shared_ptr<Experiment> Import(const std::string& content, const std::string& more = "") {
    pp::VarDictionary params = Json("{\"subset\": null" + more + "}");
    params.Set("path", "imported.xmbl");
    params.Set("content", content);
    return Factory().NewImportedExperiment(params);
  }

 private:
  void Hear(const pp::Var& message, const pp::Receipt& receipt) EXCLUDES(mMutex) {
    const pp::VarDictionary notification(message);
    const pp::Var params = notification.Get("params");
    std::function<void(const pp::VarDictionary&)> observer;
    {
      MutexLock lock(mMutex);
      mMessages.push_back({notification.Get("method").AsString(), params});
      if (mIsBusy) mReceipts.push_back(receipt);
      mArrived.NotifyAll();
      observer = mObserver;
    }
    if (observer) observer(pp::VarDictionary(params));
  }

  const pp::MessageLoop mLoop;
  Mutex mMutex;
  Condition mArrived;
  std::vector<Message> mMessages GUARDED_BY(mMutex);
  bool mIsBusy GUARDED_BY(mMutex) = false;
  std::vector<pp::Receipt> mReceipts GUARDED_BY(mMutex);
  std::function<void(const pp::VarDictionary&)> mObserver GUARDED_BY(mMutex);
};

// The experiment's document as text.
inline std::string Export(Experiment& experiment, const std::string& params = "{}") {
  unsigned age = 0;
  const UdmOwnedText text = experiment.Serialize(Json(params), age);
  return text ? text.get() : "(no text)";
}

// Two columns of the experiment's latest data set, and a graph that plots them.
struct Plot {
  explicit Plot(Experiment& owner) : experiment(owner), id(static_cast<int>(owner.GetId())) {
    dataSet = owner.GetDataWorld().CreateStoreCollection(nullptr, nullptr);
    base = AddColumn("t", {0, 1, 2, 3});
    trace = AddColumn("y", {10, 20, 30, 40});
  }

  unsigned AddColumn(const std::string& name, const std::vector<double>& values) {
    const auto store = dataSet->CreateManualStore(name, "", false, true);
    qor_udm_datacell_set_doubles(experiment.GetId(), store->GetColumnId(), 0, values.data(),
                                 static_cast<uint32_t>(values.size()), true);
    return store->GetColumnId();
  }

  // Replaces $E, $X, $Y and $G by the ids of the experiment, the columns and the graph.
  pp::VarDictionary With(std::string text) const {
    const std::pair<const char*, unsigned> names[] = {
        {"$E", experiment.GetId()}, {"$X", base}, {"$Y", trace}, {"$G", graph}};
    for (const auto& [name, number] : names)
      for (size_t at; (at = text.find(name)) != text.npos;)
        text.replace(at, 2, std::to_string(number));
    return Json(text);
  }

  Experiment& experiment;
  const int id;
  std::shared_ptr<StoreCollection> dataSet;
  unsigned base = 0;
  unsigned trace = 0;
  unsigned graph = 0;
};

}  // namespace qor
