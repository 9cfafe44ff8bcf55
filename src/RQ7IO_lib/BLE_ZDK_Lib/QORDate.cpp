/*
 * Converts between seconds since the epoch and local calendar fields, and does date arithmetic on
 * top of that. Align and Increment work on the fields where lengths vary, such as months, and go
 * back through OSLocaleAssignFromComponents, where mktime carries overflowing fields over. Finer
 * fractions and fixed lengths are handled directly on mSeconds.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORDate.h"

#include <cmath>
#include <iterator>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/Clock.h"
#include "src/platform/LogOutput.h"
#include "src/platform/Numbers.h"
#include "src/platform/TimeZone.h"

namespace RQ7IO_sdk {
namespace {

using Components = QORDateComponents;

// The fields from the finest to the coarsest, each with the value that it starts from.
struct Field {
  int32_t Components::*member;
  int32_t first;
};
constexpr Field kFields[] = {{&Components::second, 0}, {&Components::minute, 0},
                             {&Components::hour, 0},   {&Components::day, 1},
                             {&Components::month, 1},  {&Components::year, 0}};

// The boundaries that go by the calendar, in the order of ETimeAlignmentType.
struct Boundary {
  int32_t Components::*member;
  int32_t step;
};
constexpr Boundary kBoundaries[] = {
    {&Components::year, 1},    {&Components::month, 1},   {&Components::day, 7},
    {&Components::day, 1},     {&Components::hour, 1},    {&Components::minute, 30},
    {&Components::minute, 15}, {&Components::minute, 5},  {&Components::minute, 1},
    {&Components::second, 30}, {&Components::second, 15}, {&Components::second, 5}};

// Resets the fields that are finer than `member`; false when that changed nothing.
bool ResetFinerFields(Components& components, int32_t Components::*member) {
  bool changed = false;
  // The loop has no other end, so `member` must be in kFields. The |= doesn't short-circuit as ||
  // would, so each finer field is reset even after one has changed.
  for (const Field* field = kFields; field->member != member; ++field)
    changed |= std::exchange(components.*field->member, field->first) != field->first;
  return changed;
}

int32_t Add(int32_t value, double amount) {
  return qor::SaturateCast<int32_t>(value + std::trunc(amount));
}

}  // namespace

double AlignFractionsOfSeconds(double seconds, unsigned digits) {
  const double step = 1 / std::pow(10.0, digits);
  const double remainder = std::fmod(seconds, step);
  // A remainder below a tenth of the step counts as rounding noise and leaves the value as it is.
  // With one digit, 2.34 has a remainder of 0.04 and goes up to 2.4.
  return remainder < step / 10 ? seconds : seconds + (step - remainder);
}

double QORDate::OSGetCurrentEpochSeconds() {
  return qor::Clock::SecondsSinceEpoch();
}

QORDateComponents QORDate::OSLocaleGetComponents() const {
  // Rounding down keeps the milliseconds positive before the epoch too: -0.25 becomes second -1
  // and 750 ms.
  const double whole = std::floor(mSeconds);
  const auto zoned = qor::ToZonedTime(qor::SaturateCast<int64_t>(whole));
  if (!zoned || std::isnan(mSeconds)) return {};
  const std::tm& t = zoned->fields;
  return {Add(t.tm_year, 1900),      t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec,
          (mSeconds - whole) * 1000, t.tm_wday + 1};
}

void QORDate::OSLocaleAssignFromComponents(const QORDateComponents& components) {
  std::tm fields{};
  fields.tm_year = Add(components.year, -1900);
  fields.tm_mon = Add(components.month, -1);
  fields.tm_mday = components.day;
  fields.tm_hour = components.hour;
  fields.tm_min = components.minute;
  fields.tm_sec = components.second;
  // Lets mktime find out whether daylight saving applies at that local time.
  fields.tm_isdst = -1;
  fields.tm_wday = -1;  // stays so only when mktime fails; its result -1 is also a time
  const std::time_t time = std::mktime(&fields);
  const bool failed = fields.tm_wday < 0;
  if (failed) {
    std::string line = "*** Got nil date from -[NSCalendar dateFromComponents:], components =";
    for (auto field = std::rbegin(kFields); field != std::rend(kFields); ++field)
      line += " " + std::to_string(components.*field->member);
    qor::WriteLogLine(line + ", calendar = gregorian");
  }
  mSeconds = (failed ? 0 : static_cast<double>(time)) + components.milliseconds / 1000;
}

void QORDate::Align(ETimeAlignmentType type) {
  using enum ETimeAlignmentType;
  if (!GUtils::Assert(type >= kYear && type <= kMicrosecond)) return;
  const auto index = static_cast<unsigned>(type);
  if (type >= kSecond) {
    const unsigned digits = index - static_cast<unsigned>(kSecond);
    mSeconds = digits == 0 ? std::floor(mSeconds) : AlignFractionsOfSeconds(mSeconds, digits);
    return;
  }
  const auto [member, step] = kBoundaries[index];
  Components components = OSLocaleGetComponents();
  // The weekday counts from 1 for Sunday, so weeks begin there. On Wednesday the 14th, 3 days are
  // past and 4 are added, which gives Sunday the 18th.
  const int32_t past = type == kWeek ? components.weekday - 1 : components.*member % step;
  // The reset must stand first, as it has to run even when `past` isn't 0. A time of 10:47:20
  // aligned to 30 minutes becomes minute 60, second 0, which mktime turns into 11:00.
  if (!ResetFinerFields(components, member) && past == 0) return;
  components.*member = Add(components.*member, step - past);
  components.milliseconds = 0;
  OSLocaleAssignFromComponents(components);
}

void QORDate::Increment(ETimeComponentID component, double amount) {
  using enum ETimeComponentID;
  constexpr double kSecondsFromWeekOn[] = {604800, 86400, 3600, 60, 1, 0.001};
  if (!GUtils::Assert(component >= kYear && component <= kMillisecond)) return;
  if (component >= kWeek) {
    // From the week down, units have a fixed length, so a day is 86400 seconds even across a clock
    // change, and fractions of an amount count.
    mSeconds += amount * kSecondsFromWeekOn[static_cast<int>(component) - static_cast<int>(kWeek)];
    return;
  }
  Components components = OSLocaleGetComponents();
  int32_t& field = component == kYear ? components.year : components.month;
  // Only whole years or months are added: 1.9 counts as 1. A day that the new month lacks runs
  // over, so January 31 plus one month lands in early March.
  field = Add(field, amount);
  OSLocaleAssignFromComponents(components);
}

double QORDate::OSGetCurrentTimezoneOffsetFromGMTSeconds(bool includeDaylightSaving) {
  const auto now = qor::ToZonedTime(qor::Clock::WholeSecondsSinceEpoch());
  if (!now) return 0;
  // The offset includes daylight saving when it is in force: 7200 in summer becomes 3600 without
  // it.
  return now->offset - (!includeDaylightSaving && now->fields.tm_isdst > 0 ? 3600 : 0);
}

std::string QORDate::OSGetCurrentTimezoneID() {
  return qor::TimeZoneName();
}

}  // namespace RQ7IO_sdk
