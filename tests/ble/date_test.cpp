/*
 * Checks how dates are aligned, moved by calendar parts, written as text and read back, in a fixed
 * zone with summer time. The fixture sets that zone before each test and afterwards undoes it and
 * releases the clock. Expected moments are mostly written as local time and parsed by the date
 * class itself, so a broken parser shows up in nearly all the tests.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORDate.h"
#include "src/platform/Clock.h"

namespace RQ7IO_sdk {
namespace {

// In a zone one hour east of Greenwich, with summer time.
class Dates : public testing::Test {
 protected:
  Dates() {
    // The sign is that of POSIX, so -1 lies east. Summer time runs from the last Sunday of March
    // to the last Sunday of October. The C library takes up a changed TZ at tzset.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
  }
  ~Dates() override {
    unsetenv("TZ");
    tzset();
    qor::Clock::Release();
  }

  static QORDate At(const std::string& text) {
    QORDate date;
    EXPECT_TRUE(date.OSCanonicalAssignFromString(text, nullptr, nullptr)) << text;
    return date;
  }
};

TEST_F(Dates, AlignForwardUnlessTheyLieOnTheBoundary) {
  using enum ETimeAlignmentType;
  // The start is a Wednesday, so kWeek leads to Sunday the 19th. The half second added below is
  // dropped, not rounded up: kSecond gives :31, not :32.
  const std::pair<ETimeAlignmentType, const char*> cases[] = {{kYear, "2022-01-01"},
                                                              {kMonth, "2022-01-01"},
                                                              {kWeek, "2021-12-19"},
                                                              {kDay, "2021-12-16"},
                                                              {kHour, "2021-12-15 11:00"},
                                                              {k30Minutes, "2021-12-15 10:30"},
                                                              {k15Minutes, "2021-12-15 10:15"},
                                                              {k5Minutes, "2021-12-15 10:10"},
                                                              {kMinute, "2021-12-15 10:08"},
                                                              {k30Seconds, "2021-12-15 10:08"},
                                                              {k15Seconds, "2021-12-15 10:07:45"},
                                                              {k5Seconds, "2021-12-15 10:07:35"},
                                                              {kSecond, "2021-12-15 10:07:31"}};
  for (const auto& [type, expected] : cases) {
    QORDate date(At("2021-12-15 10:07:31").EpochSeconds() + 0.5);
    // The second pass starts on the boundary and must not move to the next one.
    for (int pass = 0; pass < 2; ++pass) {
      date.Align(type);
      EXPECT_EQ(date.EpochSeconds(), At(expected).EpochSeconds()) << expected;
    }
  }
  // With two digits, 12.3401 is close enough to 12.34 to be returned untouched, while 12.345 goes
  // up.
  EXPECT_EQ(AlignFractionsOfSeconds(12.3401, 2), 12.3401);
  EXPECT_NEAR(AlignFractionsOfSeconds(12.345, 2), 12.35, 1e-12);
}

TEST_F(Dates, CountMonthsByTheCalendarAndDaysInSeconds) {
  QORDate date = At("2021-02-27 12:00");
  date.Increment(ETimeComponentID::kMonth, 1.7);
  EXPECT_EQ(date.EpochSeconds(), At("2021-03-27 12:00").EpochSeconds());
  // The 1.7 months above counted as one. Days are 86400 seconds each, so 36 hours from noon end at
  // 01:00, not midnight, because the night of the 28th is an hour short.
  date.Increment(ETimeComponentID::kDay, 1.5);  // summer time begins
  EXPECT_EQ(date.EpochSeconds(), At("2021-03-29 01:00").EpochSeconds());

  qor::Clock::Hold(date.EpochSeconds());
  EXPECT_EQ(QORDate::OSGetCurrentTimezoneOffsetFromGMTSeconds(true), 7200);
  EXPECT_EQ(QORDate::OSGetCurrentTimezoneOffsetFromGMTSeconds(false), 3600);
}

TEST_F(Dates, AreWrittenByTemplatesAndStylesAndReadBack) {
  const QORDate date(981209106.25);  // 2001-02-03 14:05:06.25 at Greenwich
  const QORDateFormat format("day_l, month_l day year_4 hour_24:min:sec.sec_f3 hour ampm");
  EXPECT_EQ(format.OSGetLocaleFormat(), "EEEE, MMMM dd yyyy HH:mm:ss.SSS hh a");
  EXPECT_EQ(date.OSLocaleGetDateStringWithFormat(format),
            "Saturday, February 03 2001 15:05:06.250 03 PM");
  EXPECT_EQ(date.OSLocaleGetMonthString(ETimeComponentStyle::kShort), "Feb");

  using enum ETimeFormatStyle;
  EXPECT_EQ(date.OSLocaleGetDateString(kShort, kShort), "2/3/01 3:05 PM");
  // The long time style carries seconds but no fraction, so the .25 is lost on the way back.
  for (const auto style : {kShort, kMedium, kLong, kFull})
    EXPECT_EQ(At(date.OSLocaleGetDateString(style, kLong)).EpochSeconds(), 981209106);
  EXPECT_EQ(QORDate(1e300).OSLocaleGetDateString(kShort, kShort), "");
}

TEST_F(Dates, SayWhereATextIsAtFault) {
  QORDate date(5);
  size_t start = 99, length = 99;
  // The fault is the word at offset 11, four characters long. The locale's parser below blames the
  // whole text of 15.
  EXPECT_FALSE(date.OSCanonicalAssignFromString("2001-02-03 soon", &start, &length));
  EXPECT_EQ(std::pair(start, length), (std::pair<size_t, size_t>(11, 4)));
  EXPECT_FALSE(date.OSLocaleAssignFromString("2001-02-03 soon", &start, &length));
  EXPECT_EQ(std::pair(start, length), (std::pair<size_t, size_t>(0, 15)));
  // A failed assignment doesn't keep the old value, which was 5.
  EXPECT_EQ(date.EpochSeconds(), 0);
}

}  // namespace
}  // namespace RQ7IO_sdk
