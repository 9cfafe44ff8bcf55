#include "src/platform/Clock.h"

#include <cmath>
#include <ctime>
#include <limits>

namespace qor {
namespace {

template <class Source>
double Now() {
  return std::chrono::duration<double>(Source::now().time_since_epoch()).count();
}

}  // namespace

std::atomic<double> Clock::sHeld{std::numeric_limits<double>::quiet_NaN()};

double Clock::Seconds() {
  const double held = sHeld;
  return std::isnan(held) ? Now<std::chrono::steady_clock>() : held;
}

double Clock::SecondsSinceEpoch() {
  const double held = sHeld;
  return std::isnan(held) ? Now<std::chrono::system_clock>() : held;
}

int64_t Clock::WholeSecondsSinceEpoch() {
  const double held = sHeld.load(std::memory_order_relaxed);
  return std::isnan(held) ? std::time(nullptr) : static_cast<int64_t>(held);
}

void Clock::Hold(double seconds) {
  sHeld = seconds;
}

void Clock::Release() {
  sHeld = std::numeric_limits<double>::quiet_NaN();
}

}  // namespace qor
