#pragma once

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "src/platform/Mutex.h"

namespace qor::testing {

using Bytes = std::vector<uint8_t>;

// "1a 01" as bytes, filled up with zeros to `size`.
inline Bytes Hex(const std::string& text, size_t size = 0) {
  Bytes bytes;
  std::istringstream words(text);
  for (unsigned byte; words >> std::hex >> byte;) bytes.push_back(static_cast<uint8_t>(byte));
  if (bytes.size() < size) bytes.resize(size);
  return bytes;
}

// The firmware of a device in a test: bytes in, bytes out. It knows nothing of what carries them,
// so the same one serves behind the scripted USB host, a scripted radio or a rig.
class ScriptedDevice {
 public:
  using Wire = std::function<void(const Bytes&)>;

  virtual ~ScriptedDevice() = default;

  // The next bytes from the host, without the carrier's framing, on the thread that wrote them.
  virtual void Receive(const Bytes& bytes) = 0;

  // Sends to the host, from any thread and under any lock of the device's own. What is sent while
  // no host listens is lost.
  void Send(const Bytes& bytes) EXCLUDES(mWireMutex) {
    MutexLock lock(mWireMutex);
    if (mWire) mWire(bytes);
  }

  // For the carrier: where sent bytes go from now on. The wire must not call the device.
  void Attach(Wire wire) EXCLUDES(mWireMutex) {
    MutexLock lock(mWireMutex);
    mWire = std::move(wire);
  }

 private:
  Mutex mWireMutex;
  Wire mWire GUARDED_BY(mWireMutex);
};

}  // namespace qor::testing
