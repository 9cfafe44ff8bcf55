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

void RPCResponse::SetError(RPCErrorCode code, const std::string& message) {
  pp::VarDictionary error;
  error.Set("code", static_cast<int32_t>(code));
  error.Set("message", message);
  GetBody().Set("error", error);
}
