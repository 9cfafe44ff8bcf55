/*
 * Tells the time from the real clocks or, while a test has set it, from one shared setting.
 * Readers look at the atomic flag first and take the mutex only when it is true. Set() brings the
 * setting up to the present before altering it, and waits run in bounded naps, since a set time
 * may jump meanwhile.
 */
#include "src/platform/Clock.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <thread>

#include "src/platform/Mutex.h"

namespace qor {
namespace {

template <class Source>
double Real() {
  return std::chrono::duration<double>(Source::now().time_since_epoch()).count();
}

// What a test has made of the clocks: they showed these times at the real moment `since`.
struct Setting {
  double since = 0;
  double steady = 0;
  double epoch = 0;
  double rate = 1;
};

std::atomic<bool> sIsSet{false};
Mutex sMutex;
Setting sSetting GUARDED_BY(sMutex);

// The setting, counted from this moment.
Setting Present() REQUIRES(sMutex) {
  const double now = Real<std::chrono::steady_clock>();
  if (!sIsSet) return {now, now, Real<std::chrono::system_clock>(), 1};
  // At rate 2, a setting of steady 50 since 100 reads 56 when the real clock shows 103.
  const double passed = (now - sSetting.since) * sSetting.rate;
  return {now, sSetting.steady + passed, sSetting.epoch + passed, sSetting.rate};
}

Setting Read() {
  MutexLock lock(sMutex);
  return Present();
}

template <class Change>
void Set(const Change& change) {
  MutexLock lock(sMutex);
  // Without this a new rate would also apply to the time that passed before the change.
  sSetting = Present();
  change(sSetting);
  sIsSet = true;
}

}  // namespace

double Clock::Seconds() {
  return sIsSet ? Read().steady : Real<std::chrono::steady_clock>();
}

double Clock::SecondsSinceEpoch() {
  return sIsSet ? Read().epoch : Real<std::chrono::system_clock>();
}

int64_t Clock::WholeSecondsSinceEpoch() {
  return sIsSet.load(std::memory_order_relaxed) ? static_cast<int64_t>(Read().epoch)
                                                : std::time(nullptr);
}

void Clock::Sleep(double seconds) {
  for (const auto end = Deadline::In(seconds); !end.HasPassed();)
    std::this_thread::sleep_for(end.Nap());
}

void Clock::Hold(double seconds) {
  Set([seconds](Setting& setting) { setting = {setting.since, seconds, seconds, 0}; });
}

void Clock::Hurry(double factor) {
  Set([factor](Setting& setting) { setting.rate = factor; });
}

void Clock::Advance(double seconds) {
  Set([seconds](Setting& setting) {
    setting.steady += seconds;
    setting.epoch += seconds;
  });
}

void Clock::SetDate(double secondsSinceEpoch) {
  Set([secondsSinceEpoch](Setting& setting) { setting.epoch = secondsSinceEpoch; });
}

void Clock::Release() {
  // The old setting stays but is not read: Present() goes by the flag, so the next Set() starts
  // from the real clocks.
  sIsSet = false;
}

std::chrono::nanoseconds Deadline::Nap() const {
  constexpr double kLongest = 3600;    // keeps "never" within the range of the system's waits
  constexpr double kWhileSet = 0.001;  // a test may move the clock at any moment
  double seconds = std::max(0.0, SecondsLeft());
  if (sIsSet) {
    const double rate = Read().rate;
    // With 5 seconds left at rate 10 the real wait is 0.5, cut to 0.001; rate 0 must not divide.
    seconds = rate > 0 ? std::min(seconds / rate, kWhileSet) : kWhileSet;
  }
  // Rounded up, so that a remainder below one nanosecond doesn't become a nap of zero.
  return std::chrono::ceil<std::chrono::nanoseconds>(
      std::chrono::duration<double>(std::min(seconds, kLongest)));
}

}  // namespace qor
