#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <utility>

#include "tests/rigs/Rig.h"
#include "tests/support/Eventually.h"

namespace qor::testing {

// Tests of the system's own hosts, in a program that a rig has started.
class BehindRig : public ::testing::Test {
 protected:
  BehindRig() {
    if (std::getenv("QOR_RIG")) unsetenv("QOR_NO_HARDWARE");
  }

  // The numbers of this process's threads and file descriptors.
  static std::pair<long, long> Resources() {
    const auto count = [](const char* folder) {
      return std::distance(std::filesystem::directory_iterator(folder), {});
    };
    return {count("/proc/self/task"), count("/proc/self/fd")};
  }
};

}  // namespace qor::testing
