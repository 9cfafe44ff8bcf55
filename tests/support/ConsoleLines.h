#pragma once

#include <string>
#include <utility>
#include <vector>

#include "src/platform/LogOutput.h"
#include "src/platform/Mutex.h"

namespace qor::testing {

// Keeps what any thread writes to the console, for as long as it lives.
class ConsoleLines {
 public:
  ConsoleLines() {
    SetLogOutputSink([this](std::string_view line) {
      MutexLock lock(mMutex);
      mLines.emplace_back(line);
    });
  }
  ~ConsoleLines() { SetLogOutputSink(nullptr); }

  std::vector<std::string> Take() {
    MutexLock lock(mMutex);
    return std::exchange(mLines, {});
  }

 private:
  Mutex mMutex;
  std::vector<std::string> mLines GUARDED_BY(mMutex);
};

}  // namespace qor::testing
