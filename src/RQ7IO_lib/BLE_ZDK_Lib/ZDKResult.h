#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace RQ7IO_sdk::ZDK {

enum class ZDKErrorCode : int32_t {
  kNone = 0,
  kSequenceTimedOut = 1,
  kConnectFailed = 2,
  kDisconnectedWhileConnecting = 3,
  kWriteFailed = 5,
  kReadFailed = 6,
  kLinkLost = 7,
  kNoInterface = 8,
  kPeripheralInUse = 9,
};

// How an operation of the Bluetooth LE framework ended.
struct ZDKResult {
  ZDKErrorCode code = ZDKErrorCode::kNone;
  std::string message = "No error";

  bool Failed() const { return code != ZDKErrorCode::kNone; }

  // Writes it to the trace.
  void Log(const std::string& prefix) const;
};

using ZDKCompletion = std::function<void(const ZDKResult&)>;

}  // namespace RQ7IO_sdk::ZDK
