#pragma once

#include <chrono>
#include <cstdint>

namespace qor {

// The time that everything uses which waits, times out or samples. Any thread.
//
// Tests set it, before they start the threads that wait by it, and release it after those have
// ended: a wait that began on the real clock lasts its real time.
class Clock {
 public:
  // Seconds of a steady clock with an arbitrary start.
  static double Seconds();

  // Seconds since 1970-01-01 00:00 UTC.
  static double SecondsSinceEpoch();

  // The same in whole seconds, many times quicker: for marks that are set with every value.
  static int64_t WholeSecondsSinceEpoch();

  // Returns when that much time has passed. A pause that somebody must be able to end is a
  // Condition's wait for a Deadline instead.
  static void Sleep(double seconds);

  // ---- for tests

  // Both clocks stand still at `seconds`.
  static void Hold(double seconds);
  // Both go on from where they are, `factor` times as fast as the real ones; 0 stops them there.
  static void Hurry(double factor);
  // Both jump forward, and then stand or run as before.
  static void Advance(double seconds);
  // Only the second clock jumps, as when somebody sets the machine's date.
  static void SetDate(double secondsSinceEpoch);
  // Both are the real ones again.
  static void Release();
};

// A moment of the steady Clock up to which somebody waits: see Condition::WaitUntil.
class Deadline {
 public:
  static Deadline In(double seconds) { return Deadline(Clock::Seconds() + seconds); }
  static Deadline InMilliseconds(double milliseconds) { return In(milliseconds / 1000); }
  static Deadline At(double clockSeconds) { return Deadline(clockSeconds); }

  double SecondsLeft() const { return mSeconds - Clock::Seconds(); }
  bool HasPassed() const { return !(SecondsLeft() > 0); }

  // How long a thread may really sleep before it has to look at the Clock again.
  std::chrono::nanoseconds Nap() const;

  auto operator<=>(const Deadline&) const = default;

 private:
  explicit Deadline(double seconds) : mSeconds(seconds) {}

  double mSeconds;
};

}  // namespace qor
