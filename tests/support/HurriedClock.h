#pragma once

#include "src/platform/Clock.h"

// While it lives the Clock runs that many times as fast, and may be moved. It must outlive the
// threads that wait by the Clock.
struct HurriedClock {
  explicit HurriedClock(double factor) { qor::Clock::Hurry(factor); }
  ~HurriedClock() { qor::Clock::Release(); }
};
