#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace qor {

class Data;

// What a device has logged on its own for one channel, and which device that was. Any thread.
class RemoteLog {
 public:
  virtual ~RemoteLog() = default;

  // In time order; empty when nothing was retrieved.
  virtual std::vector<std::shared_ptr<Data>> GetRemoteData() const = 0;
  virtual void ClearRemoteData() = 0;

  virtual std::string GetOrderCode() const = 0;
  virtual std::string GetSerialNumber() const = 0;

  // Milliseconds since 1970; 0 when the device logged nothing.
  virtual uint64_t GetLoggingStartTime() const = 0;
};

}  // namespace qor
