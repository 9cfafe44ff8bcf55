#pragma once

#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <system_error>
#include <thread>

#include "src/platform/Clock.h"

namespace qor::testing {

// While it lives, a Clock that stands still moves on whenever every thread of this process waits,
// and then it flies. So what has to answer in time does, on any machine and at any load.
class IdleTime {
 public:
  // Calls `afterEachStep` on a thread of its own.
  explicit IdleTime(std::function<void()> afterEachStep = [] {})
      : mThread([afterEachStep](std::stop_token stop) {
          while (!stop.stop_requested()) {
            // So long may a thread sleep before it looks at the Clock again.
            std::this_thread::sleep_for(std::chrono::microseconds(1100));
            if (!IsAnybodyBusy()) Clock::Advance(0.02);
            afterEachStep();
          }
        }) {}

 private:
  static bool IsAnybodyBusy() {
    const std::string own = std::to_string(gettid());
    std::error_code error;  // of a thread that has just ended
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task", error)) {
      std::ifstream file(thread.path() / "stat");
      std::string line;
      std::getline(file, line);
      const size_t name = line.rfind(')');
      const bool isAsleep = name == std::string::npos || line.compare(name, 3, ") S") == 0;
      if (!isAsleep && thread.path().filename() != own) return true;
    }
    return false;
  }

  std::jthread mThread;
};

}  // namespace qor::testing
