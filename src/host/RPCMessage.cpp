#include "src/host/RPCMessage.h"

std::string to_string(RPCErrorCode code) {
  switch (code) {
    case RPCErrorCode::kParseError:
      return "Parse error";
    case RPCErrorCode::kInvalidRequest:
      return "Invalid Request";
    case RPCErrorCode::kMethodNotFound:
      return "Method not found";
    case RPCErrorCode::kInvalidParameters:
      return "Invalid Parameter(s)";
    case RPCErrorCode::kInternalError:
      return "Internal Error";
    case RPCErrorCode::kCallFailed:
      return "Call Failed";
    default:
      return "Server Error: code=" + std::to_string(static_cast<int32_t>(code));
  }
}

RPCMessage::RPCMessage() {
  mBody.Set("jsonrpc", "2.0");
}

RPCRequest::RPCRequest(const std::string& method, const pp::Var& params) {
  SetMethod(method);
  GetBody().Set("params", params);
}

// Clients number their requests as they like, and take the time for it, too.
RPCResponse::RPCResponse(int64_t id) {
  const bool fits = id == static_cast<int32_t>(id);
  GetBody().Set("id", fits ? pp::Var(static_cast<int32_t>(id)) : pp::Var(static_cast<double>(id)));
}

void RPCResponse::SetError(RPCErrorCode code, const std::string& message) {
  pp::VarDictionary error;
  error.Set("code", static_cast<int32_t>(code));
  error.Set("message", message);
  GetBody().Set("error", error);
}
