#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "Node/Method.h"
#include "src/host/Instance.h"
#include "src/host/LoopThread.h"
#include "src/host/MessageLoop.h"
#include "src/host/RPCMessageChannel.h"
#include "src/platform/Mutex.h"

class QORAnalysis;

// How a work function's result reads: a dictionary with "___error" is a failure.
struct MIError {
  explicit MIError(const pp::Var& result);

  std::string message;
  RPCErrorCode code = RPCErrorCode::kNone;  // kNone: no error
};

// The module as the host talks to it: the methods, and the loops that do their work. There can
// be one at a time in the process. It is made, called and destroyed on the host's thread.
//
// Each topic registers its methods in a file of its own (MI_<topic>.cpp). A method checks and
// copies its parameters on the host's thread and leaves the rest to a work function:
//
//   server.AddMethod("add-one", [this](const pp::VarDictionary& params, int64_t id) {
//     const int value = remote::Integer("value")(params);  // or answers "Invalid Parameter(s)"
//     return Answer(id, [value] { return pp::Var(value + 1); });
//   });
class Module_Instance : public pp::Instance {
 public:
  // `receiver` gets everything that the module says, from any thread. Throws std::runtime_error
  // when there is another instance, std::system_error when there are no threads left.
  explicit Module_Instance(pp::Outlet::Receiver receiver);

  // Waits for the work that is running. Requests that still wait are never answered. Devices go on
  // until "uninit" or the next instance.
  ~Module_Instance() override;

  void HandleMessage(const pp::Var& message) override;

  // Waits until every request taken so far is answered.
  void WaitForAnswers();

  // Runs `work` on the loop and answers request `id` with what it returns, or with an error when it
  // returns ErrorVar() or throws. With `needsInit` the work is refused until "init" has succeeded.
  // The work must own everything that it uses. Returns 0.
  int32_t AsyncRequest(const pp::MessageLoop& loop, int64_t id, std::function<pp::Var()> work,
                       bool needsInit);
  // The same for work that replies itself, and may do so later.
  int32_t AsyncRequest(const pp::MessageLoop& loop, int64_t id, remote::Method::Work work,
                       bool needsInit);

  // AsyncRequest on the data-collection loop, as the last line of a handler. Always true.
  bool Answer(int64_t id, std::function<pp::Var()> work, bool needsInit = true);
  bool Answer(int64_t id, remote::Method::Work work, bool needsInit);

  // What a work function returns to answer with an error.
  static pp::Var ErrorVar(const std::string& message,
                          RPCErrorCode code = RPCErrorCode::kCallFailed);
  static pp::Var ErrorDcNotInitialized();

  // ---- offered, but not called here

  // Whether the id names an open experiment; if not, the log says so.
  static bool CheckExperimentId(uint32_t id);

 private:
  // Counts the instances, and refuses the second.
  class OnlyOne {
   public:
    OnlyOne();
    ~OnlyOne();
  };

  // Every method on experiments, their data and their documents comes in through here.
  void AddMethods(RPCMessageServer& server, const remote::Methods& methods);

  // The method tables. The constructor calls them in this order, and a name that is given twice
  // keeps its first handler.
  void InitExperimentMethods(RPCMessageServer& server);
  void InitAnalysisMethods(RPCMessageServer& server);
  void InitDataCollectionMethods(RPCMessageServer& server);
  void InitDataWorldMethods(RPCMessageServer& server);
  void InitDeviceMethods(RPCMessageServer& server);
  void InitSensorMethods(RPCMessageServer& server);
  void InitUdmMethods(RPCMessageServer& server);
  void InitBuiltInMethods(RPCMessageServer& server);

  void Stop();

  // How many requests on the loops still wait for their answer.
  struct Unanswered {
    qor::Mutex mutex;
    qor::Condition changed;
    int count GUARDED_BY(mutex) = 0;

    void Add(int requests) {
      qor::MutexLock lock(mutex);
      count += requests;
      changed.NotifyAll();
    }
  };

  const OnlyOne mOnlyOne;

  // True from a successful "init" to "uninit". Written on the data-collection loop only. Work that
  // needs it holds a share.
  const std::shared_ptr<std::atomic<bool>> mInitialized;
  const std::shared_ptr<RPCMessageChannel> mChannel;
  const std::shared_ptr<Unanswered> mUnanswered = std::make_shared<Unanswered>();
  const std::shared_ptr<QORAnalysis> mQORAnalysis;  // used on the analysis loop only

  pp::LoopThread mDataCollection;
  pp::LoopThread mAnalysis;
  pp::LoopThread mCalibration;  // commands on the calibrations that devices run
};
