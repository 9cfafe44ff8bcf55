#pragma once

#include <gmock/gmock.h>

#include <cstdlib>

#include "tests/rigs/Rig.h"
#include "tests/support/Eventually.h"

namespace qor::testing {

// Tests of the system's own hosts, in a program that a rig has started.
class BehindRig : public ::testing::Test {
 protected:
  BehindRig() {
    if (std::getenv("QOR_RIG")) unsetenv("QOR_NO_HARDWARE");
  }
};

}  // namespace qor::testing
