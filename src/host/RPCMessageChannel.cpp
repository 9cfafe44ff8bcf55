/*
 * Exchanges JSON-RPC messages between the module and its host. An incoming body with a "method"
 * key is looked up by name and run through its handler; any other is matched by id with a request
 * sent earlier. What a handler needs is checked before it runs, and a refusal or exception becomes
 * an error reply in one place. Replies, requests and notifications of a channel leave through one
 * outlet. Code without a channel at hand notifies through a global slot.
 */
#include "src/host/RPCMessageChannel.h"

#include <atomic>
#include <stdexcept>
#include <utility>

#include "src/host/Logger.h"

namespace {

// One counter serves every client in the process, so the client of a new channel carries on from
// the last id instead of starting again at 10000.
std::atomic<int32_t> sNextRequestId = 10000;

template <class Handler, class... Arguments>
bool Call(const Handler& handler, const char* kind, Arguments&&... arguments) {
  // Calling an empty std::function would throw std::bad_function_call, which ProcessRequest
  // answers as an internal error. This type makes it a parameter error whose text names the kind.
  if (!handler) throw std::invalid_argument(std::string("Missing ") + kind + " lambda.");
  return handler(std::forward<Arguments>(arguments)...);
}

std::shared_ptr<qor::Experiment> ExperimentOf(const RPCMessageServer& server,
                                              const RPCRequest& request,
                                              const pp::VarDictionary& params) {
  const pp::Var id = params.Get("experimentId");
  // A missing key reads as undefined, so it fails here just as a wrong type does, and the text
  // then shows Var(UNDEFINED). A double passes: 2.7 looks for experiment 2.
  if (!id.is_number()) {
    throw std::invalid_argument("Params missing `experimentId` (" + id.DebugString() +
                                "). This is a required property for this RPC.");
  }
  try {
    return server.FindExperiment(static_cast<uint32_t>(id.AsInt()));
  } catch (const std::exception& e) {
    qor::Log(qor::LogLevel::kError, "Method '%s' threw an exception: %s",
             request.GetMethod().c_str(), e.what());
    // The change of type lets ProcessRequest send the finder's reason to the client; other
    // exceptions get a generic reply.
    throw std::invalid_argument(e.what());
  }
}

}  // namespace

bool RPCMethodLambda::Invoke(RPCMessageServer& server, RPCRequest& request) const {
  // This kind comes before the dictionary check because it reads the request itself, so its params
  // may have any type.
  if (const auto* handler = std::get_if<Request>(&mHandler))
    return Call(*handler, "_legacy", server, request);

  if (!request.GetParams().is_dictionary())
    throw std::invalid_argument("Expecting params to be a dictionary.");
  const pp::VarDictionary params(request.GetParams());
  const int64_t id = request.GetId();
  if (const auto* handler = std::get_if<Params>(&mHandler))
    return Call(*handler, "_cb1", params, id);

  // Only the two kinds left need an experiment. Looking it up earlier would make Params handlers
  // fail without an "experimentId".
  auto experiment = ExperimentOf(server, request, params);
  if (const auto* handler = std::get_if<InExperiment>(&mHandler))
    return Call(*handler, "_cb2", params, id, std::move(experiment));
  return Call(std::get<ServerInExperiment>(mHandler), "_cb3", server, params, id,
              std::move(experiment));
}

std::vector<std::string> RPCMessageServer::GetMethodNames() const {
  std::vector<std::string> names;
  // The map is unordered, so the names come in no particular order.
  for (const auto& [name, method] : mMethods) names.push_back(name);
  return names;
}

void RPCMessageServer::ProcessRequest(RPCRequest& request) {
  // The id and name are taken before the handler gets the request by mutable reference, so an
  // error reply still fits the call if the handler changes it.
  const int64_t id = request.GetId();
  const std::string name = request.GetMethod();
  const auto refuse = [&](RPCErrorCode code, const std::string& reason) {
    SendErrorResponse(id, code, reason + " [method:'" + name + "']");
  };
  const auto refuseParameters = [&] {
    refuse(RPCErrorCode::kInvalidParameters, to_string(RPCErrorCode::kInvalidParameters));
  };
  const auto method = mMethods.find(name);
  if (method == mMethods.end()) {
    refuse(RPCErrorCode::kMethodNotFound, to_string(RPCErrorCode::kMethodNotFound));
    return;
  }
  try {
    // After true nothing is sent here, because the handler answers itself; a reply from here would
    // be a second one.
    if (!method->second.Invoke(*this, request)) refuseParameters();
  } catch (const RefusedParameters& e) {
    // This clause must stand before the one for std::exception, a base of RefusedParameters, or
    // the client would be told of an internal error.
    qor::Log(qor::LogLevel::kError, "Invalid Parameter(s) [method:'%s']: %s", name.c_str(),
             e.what());
    refuseParameters();
  } catch (const std::invalid_argument& e) {
    refuse(RPCErrorCode::kInvalidParameters, e.what());
  } catch (const std::exception& e) {
    qor::Log(qor::LogLevel::kError, "Method '%s' threw an exception: %s", name.c_str(), e.what());
    // The exception's text stays in the log; the client gets only the standard text of the code.
    SendErrorResponse(id, RPCErrorCode::kInternalError);
  } catch (...) {
    qor::Log(qor::LogLevel::kError, "Method '%s' threw an exception", name.c_str());
    SendErrorResponse(id, RPCErrorCode::kInternalError);
  }
}

void RPCMessageServer::SendResponse(int64_t id, const pp::Var& result) const {
  RPCResponse response(id);
  response.SetResult(result);
  mOutlet->Send(response.GetBody());
}

void RPCMessageServer::SendErrorResponse(int64_t id, RPCErrorCode code,
                                         const std::string& message) const {
  RPCResponse response(id);
  response.SetError(code, message);
  mOutlet->Send(response.GetBody());
}

void RPCMessageServer::SendErrorResponse(int64_t id, RPCErrorCode code) const {
  SendErrorResponse(id, code, to_string(code));
}

std::shared_ptr<qor::Experiment> RPCMessageServer::FindExperiment(uint32_t id) const {
  return mFindExperiment(id);
}

void RPCMessageClient::SendNotification(const std::string& method, const pp::Var& params,
                                        const pp::Receipt& receipt) const {
  mOutlet->Send(RPCRequest(method, params).GetBody(), receipt);
}

void RPCMessageClient::SendRequest(const std::string& method, const pp::Var& params,
                                   Callback callback) {
  const int32_t id = sNextRequestId++;
  {
    qor::MutexLock lock(mMutex);
    // The callback is stored before the request goes out. An answer that came back before Send
    // returned would otherwise find no entry and be dropped.
    mPending.emplace(id, std::move(callback));
  }
  RPCRequest request(method, params);
  // SendNotification builds its message the same way but without an id. The id is what leads the
  // answer back to its callback.
  request.GetBody().Set("id", id);
  mOutlet->Send(request.GetBody());
}

void RPCMessageClient::ProcessResponse(RPCResponse& response) {
  Callback callback;
  {
    qor::MutexLock lock(mMutex);
    const auto pending = mPending.find(response.GetId());
    if (pending == mPending.end()) return;
    callback = std::move(pending->second);
    // Removing the entry makes each callback run at most once: a second answer with the same id
    // finds nothing.
    mPending.erase(pending);
  }
  // The lock is released by now, so the callback may call SendRequest, which takes the same mutex.
  if (callback) callback(response);
}

void RPCMessageChannel::ProcessMessage(RPCMessage& message) {
  if (message.GetBody().HasKey("method")) {
    RPCRequest request(message.GetBody());
    mServer.ProcessRequest(request);
  } else {
    RPCResponse response(message.GetBody());
    mClient.ProcessResponse(response);
  }
}

std::shared_ptr<RPCMessageChannel> MessageChannelSlot::Get() const {
  qor::MutexLock lock(mMutex);
  return mChannel;
}

void MessageChannelSlot::Set(std::shared_ptr<RPCMessageChannel> channel) {
  qor::MutexLock lock(mMutex);
  mChannel.swap(channel);  // the old channel goes after the lock
}

// Never destroyed: a device's thread may still send while the process ends.
MessageChannelSlot& g_messageChannel = *new MessageChannelSlot();

void SendNotification(const std::string& method, const pp::Var& params,
                      const pp::Receipt& receipt) {
  // Get is called once, so the channel that is tested is also the one that sends, even if Set
  // replaces it in between.
  if (const auto channel = g_messageChannel.Get())
    channel->GetClient().SendNotification(method, params, receipt);
}
