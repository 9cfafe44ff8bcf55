#pragma once

#include <cstdint>
#include <string>

#include "src/host/Var.h"
#include "src/platform/Numbers.h"

// The codes that the module names; a reply may carry any other.
enum class RPCErrorCode : int32_t {
  kNone = 0,
  kParseError = -32700,
  kInvalidRequest = -32600,
  kMethodNotFound = -32601,
  kInvalidParameters = -32602,
  kInternalError = -32603,
  kCallFailed = -32000,
  kNotInitialized = -32001,
};

// The text for a code when a reply has none of its own.
std::string to_string(RPCErrorCode code);

// A JSON-RPC 2.0 message around its dictionary, which it shares with whoever made it.
class RPCMessage {
 public:
  RPCMessage();
  explicit RPCMessage(const pp::VarDictionary& body) : mBody(body) {}
  virtual ~RPCMessage() = default;

  const pp::VarDictionary& GetBody() const { return mBody; }
  pp::VarDictionary& GetBody() { return mBody; }
  std::string GetVersion() const { return mBody.Get("jsonrpc").AsString(); }
  // 0 when there is no number. A fraction is cut off.
  int64_t GetId() const { return qor::SaturateCast<int64_t>(mBody.Get("id").AsDouble()); }

 private:
  pp::VarDictionary mBody;
};

// A call or, without "id", a notification.
class RPCRequest : public RPCMessage {
 public:
  explicit RPCRequest(const pp::VarDictionary& body) : RPCMessage(body) {}
  RPCRequest(const std::string& method, const pp::Var& params);

  void SetMethod(const std::string& method) { GetBody().Set("method", method); }
  std::string GetMethod() const { return GetBody().Get("method").AsString(); }
  pp::Var GetParams() const { return GetBody().Get("params"); }
};

class RPCResponse : public RPCMessage {
 public:
  explicit RPCResponse(const pp::VarDictionary& body) : RPCMessage(body) {}
  explicit RPCResponse(int64_t id);

  void SetResult(const pp::Var& result) { GetBody().Set("result", result); }
  void SetError(RPCErrorCode code, const std::string& message);
};
