#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "src/host/Instance.h"
#include "src/host/RPCMessage.h"
#include "src/platform/Mutex.h"

namespace qor {
class Experiment;
}

class RPCMessageServer;

// Thrown by a handler for parameters that are not acceptable. The client is only told that; the
// text, which says what was expected, goes to the log.
class RefusedParameters : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// One method's handler. It returns true when it takes charge of the answer, which it gives itself,
// at once or later, and false when the parameters are not acceptable. It may also throw
// RefusedParameters, or std::invalid_argument, whose text then goes into the error reply.
class RPCMethodLambda {
 public:
  using Request = std::function<bool(RPCMessageServer&, RPCRequest&)>;
  using Params = std::function<bool(const pp::VarDictionary& params, int64_t id)>;
  using InExperiment = std::function<bool(const pp::VarDictionary& params, int64_t id,
                                          std::shared_ptr<qor::Experiment>)>;
  using ServerInExperiment = std::function<bool(RPCMessageServer&, const pp::VarDictionary& params,
                                                int64_t id, std::shared_ptr<qor::Experiment>)>;
  using Handler = std::variant<Request, Params, InExperiment, ServerInExperiment>;

  explicit RPCMethodLambda(Handler handler) : mHandler(std::move(handler)) {}

  // Checks what the kind of handler needs and calls it. Throws std::invalid_argument when "params"
  // is no dictionary or "experimentId" names no open experiment.
  bool Invoke(RPCMessageServer& server, RPCRequest& request) const;

 private:
  Handler mHandler;
};

// The methods that the host may call, and the way for their answers.
class RPCMessageServer {
 public:
  // Finds an open experiment by its id, 0 being the active one, or throws with the reason.
  using ExperimentFinder = std::function<std::shared_ptr<qor::Experiment>(uint32_t id)>;

  RPCMessageServer(std::shared_ptr<pp::Outlet> outlet, ExperimentFinder findExperiment)
      : mOutlet(std::move(outlet)), mFindExperiment(std::move(findExperiment)) {}

  // A lambda's parameters say which kind of handler it is. A name keeps its first handler. Methods
  // are added before the first message arrives.
  void AddMethod(const std::string& name, RPCMethodLambda::Handler handler) {
    mMethods.emplace(name, RPCMethodLambda(std::move(handler)));
  }

  std::vector<std::string> GetMethodNames() const;

  // Calls the request's method and answers whatever goes wrong, exceptions included.
  void ProcessRequest(RPCRequest& request);

  // Any thread may answer.
  void SendResponse(int64_t id, const pp::Var& result) const;
  void SendErrorResponse(int64_t id, RPCErrorCode code, const std::string& message) const;
  void SendErrorResponse(int64_t id, RPCErrorCode code) const;

  std::shared_ptr<qor::Experiment> FindExperiment(uint32_t id) const;

 private:
  const std::shared_ptr<pp::Outlet> mOutlet;
  const ExperimentFinder mFindExperiment;
  std::unordered_map<std::string, RPCMethodLambda> mMethods;
};

// Notifications to the host and, should the module ever ask the host something, its requests.
// Any thread may send.
class RPCMessageClient {
 public:
  using Callback = std::function<void(RPCResponse&)>;

  explicit RPCMessageClient(std::shared_ptr<pp::Outlet> outlet) : mOutlet(std::move(outlet)) {}

  void SendNotification(const std::string& method, const pp::Var& params = pp::Var(),
                        const pp::Receipt& receipt = nullptr) const;

  // The callback runs on the host's thread when the answer arrives.
  void SendRequest(const std::string& method, const pp::Var& params, Callback callback)
      EXCLUDES(mMutex);
  void SendRequest(const std::string& method, Callback callback) {
    SendRequest(method, pp::Var(), std::move(callback));
  }

  // Hands the answer to the request that waits for it; others are dropped.
  void ProcessResponse(RPCResponse& response) EXCLUDES(mMutex);

 private:
  const std::shared_ptr<pp::Outlet> mOutlet;
  qor::Mutex mMutex;
  std::map<int64_t, Callback> mPending GUARDED_BY(mMutex);
};

// The module's end of the JSON-RPC 2.0 conversation.
class RPCMessageChannel {
 public:
  RPCMessageChannel(std::shared_ptr<pp::Outlet> outlet,
                    RPCMessageServer::ExperimentFinder findExperiment)
      : mClient(outlet), mServer(outlet, std::move(findExperiment)) {}

  // Routes a received message: a call to the server, anything else to the client.
  void ProcessMessage(RPCMessage& message);

  RPCMessageClient& GetClient() { return mClient; }
  RPCMessageServer& GetServer() { return mServer; }

 private:
  RPCMessageClient mClient;
  RPCMessageServer mServer;
};

// Holds the channel of the living module instance. Who sends keeps the channel while it sends, so
// the instance may go at any moment.
class MessageChannelSlot {
 public:
  // Null while there is no instance.
  std::shared_ptr<RPCMessageChannel> Get() const EXCLUDES(mMutex);
  void Set(std::shared_ptr<RPCMessageChannel> channel) EXCLUDES(mMutex);

 private:
  mutable qor::Mutex mMutex;
  std::shared_ptr<RPCMessageChannel> mChannel GUARDED_BY(mMutex);
};

extern MessageChannelSlot& g_messageChannel;

// Tells the host something, from any thread; nobody hears it while there is no module instance.
void SendNotification(const std::string& method, const pp::Var& params = pp::Var(),
                      const pp::Receipt& receipt = nullptr);
