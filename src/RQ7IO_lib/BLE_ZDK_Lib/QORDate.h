#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace RQ7IO_sdk {

// A date in the machine's time zone. Month, day and weekday count from 1; the week starts on
// Sunday.
struct QORDateComponents {
  int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
  double milliseconds = 0;
  int32_t weekday = 0;
};

enum class ETimeComponentID { kYear, kMonth, kWeek, kDay, kHour, kMinute, kSecond, kMillisecond };
enum class ETimeFormatStyle { kNone, kShort, kMedium, kLong, kFull };
enum class ETimeComponentStyle { kFull, kShort, kShortest };

// clang-format off
enum class ETimeAlignmentType {
  kYear, kMonth, kWeek, kDay, kHour,
  k30Minutes, k15Minutes, k5Minutes, kMinute,
  k30Seconds, k15Seconds, k5Seconds, kSecond,
  kTenth, kHundredth, kMillisecond, k100Microseconds, k10Microseconds, kMicrosecond,
};
// clang-format on

// Moves `seconds` up to the next multiple of 10^-digits, unless it lies less than a tenth of that
// step past one.
double AlignFractionsOfSeconds(double seconds, unsigned digits);

// A date format as a template of named tokens, such as "day_l, month_l day year_4".
class QORDateFormat {
 public:
  explicit QORDateFormat(std::string tokens) : mTemplate(std::move(tokens)) {}

  // The template as a pattern of Unicode's date field symbols: "EEEE, MMMM dd yyyy".
  std::string OSGetLocaleFormat() const;

  // The present time in this format.
  std::string GetUserDisplayableExample() const;

 private:
  std::string mTemplate;
};

// A point in time. Its texts are American English whatever the user's locale is, so the locale's
// forms and the canonical ones are the same. Where the calendar fails, a text is empty.
class QORDate {
 public:
  explicit QORDate(double epochSeconds = 0) : mSeconds(epochSeconds) {}

  // Seconds since 1970-01-01 00:00 UTC.
  static double OSGetCurrentEpochSeconds();
  double EpochSeconds() const { return mSeconds; }

  // ---- offered, but not called here

  // All 0 when the calendar doesn't reach the date.
  QORDateComponents OSLocaleGetComponents() const;

  // Fields out of their range carry over: minute 60 is the next hour.
  void OSLocaleAssignFromComponents(const QORDateComponents& components);

  // Moves forward to the next boundary of that kind, unless the date lies on one; kSecond cuts the
  // fraction off instead. Boundaries above the second don't look at the fraction.
  void Align(ETimeAlignmentType type);

  // Years and months go by the calendar, and only whole ones count; the rest are fixed lengths.
  void Increment(ETimeComponentID component, double amount);

  std::string OSLocaleGetDateString(ETimeFormatStyle date, ETimeFormatStyle time) const;
  std::string OSCanonicalGetDateString(ETimeFormatStyle date, ETimeFormatStyle time) const {
    return OSLocaleGetDateString(date, time);
  }
  std::string OSLocaleGetDateStringWithFormat(const QORDateFormat& format) const;
  std::string OSCanonicalGetDateStringWithFormat(const QORDateFormat& format) const {
    return OSLocaleGetDateStringWithFormat(format);
  }
  std::string OSLocaleGetDayOfWeekString(ETimeComponentStyle style) const;
  std::string OSLocaleGetMonthString(ETimeComponentStyle style) const;

  // Read a date in one of the styles or as 2001-02-03, with or without a time. On failure the date
  // is 0, and the pointers that are given receive the range at fault: the whole text for the first,
  // what follows the part that could be read for the second.
  bool OSLocaleAssignFromString(const std::string& text, size_t* errorStart, size_t* errorLength);
  bool OSCanonicalAssignFromString(const std::string& text, size_t* errorStart,
                                   size_t* errorLength);

  // East of Greenwich is positive.
  static double OSGetCurrentTimezoneOffsetFromGMTSeconds(bool includeDaylightSaving);
  static std::string OSGetCurrentTimezoneID();

 private:
  double mSeconds;
};

}  // namespace RQ7IO_sdk
