/*
 * Turns a point in time into text and text back into a point in time. For writing, a style or a
 * token template becomes a pattern of field symbols, which Format walks run by run with the fields
 * of the local calendar. Reading tries each known date format with each known time format and
 * keeps the pair that gets furthest into the text. The two directions meet at the zone
 * abbreviation, which a reading accepts at its end only if Format gives the same one for that
 * moment.
 */
#include <algorithm>
#include <cmath>
#include <iomanip>
#include <optional>
#include <sstream>
#include <string_view>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORDate.h"
#include "src/platform/Numbers.h"
#include "src/platform/TimeZone.h"

namespace RQ7IO_sdk {
namespace {

// By ETimeFormatStyle.
constexpr const char* kDatePatterns[] = {"", "M/d/yy", "MMM d, y", "MMMM d, y", "EEEE, MMMM d, y"};
// Must be as long as kDatePatterns: OSLocaleGetDateString checks both styles against the size of
// that table alone.
constexpr const char* kTimePatterns[] = {"", "h:mm a", "h:mm:ss a", "h:mm:ss a z", "h:mm:ss a z"};

// A token stands before the shorter ones that it contains.
constexpr std::pair<const char*, const char*> kTokens[] = {
    {"date_s", kDatePatterns[1]},
    {"date_m", kDatePatterns[2]},
    {"date_l", kDatePatterns[3]},
    {"date_f", kDatePatterns[4]},
    {"time_s", kTimePatterns[2]},
    {"time_l", kTimePatterns[3]},
    {"time24_s", "HH:mm"},
    {"time24_l", "HH:mm:ss"},
    {"year_2", "yy"},
    {"year_4", "yyyy"},
    {"month_s", "MMMMM"},
    {"month_m", "MMM"},
    {"month_l", "MMMM"},
    {"day_s", "EEEEE"},
    {"day_m", "EEE"},
    {"day_l", "EEEE"},
    {"day", "dd"},
    {"hour_24", "HH"},
    {"hour", "hh"},
    {"ampm", "a"},
    {"min", "mm"},
    {"sec_f1", "S"},
    {"sec_f2", "SS"},
    {"sec_f3", "SSS"},
    {"sec_f4", "SSSS"},
    {"sec_f5", "SSSSS"},
    {"sec_f6", "SSSSSS"},
    {"sec", "ss"},
};

// What is read, in the notation of std::get_time: any of the dates, followed by any of the times.
constexpr const char* kReadDates[] = {"%Y-%m-%d", "%m/%d/%y", "%m/%d/%Y", "%b %d, %Y",
                                      "%a, %b %d, %Y"};
constexpr const char* kReadTimes[] = {"", " %H:%M", " %H:%M:%S", " %I:%M %p", " %I:%M:%S %p"};

// A number wider than `width` stays whole; without the min the unsigned subtraction would wrap
// around. 7 in width 2 gives "07".
std::string Padded(int64_t number, size_t width) {
  const std::string digits = std::to_string(number);
  return std::string(width - std::min(width, digits.size()), '0') + digits;
}

// Three letters give the short name, four the full one, five its initial.
std::string Name(const std::tm& fields, const char* conversion, size_t letters) {
  std::ostringstream out;
  out.imbue(std::locale::classic());
  out << std::put_time(&fields, conversion);
  return out.str().substr(0, letters <= 3 ? 3 : letters == 4 ? std::string::npos : 1);
}

std::string FormatField(const qor::ZonedTime& time, double fraction, char symbol, size_t count) {
  const std::tm& t = time.fields;
  const int64_t year = int64_t{t.tm_year} + 1900;
  switch (symbol) {
    case 'y':
      return Padded(count == 2 ? year % 100 : year, count);
    case 'M':
      return count <= 2 ? Padded(t.tm_mon + 1, count) : Name(t, "%B", count);
    case 'E':
      return Name(t, "%A", count);
    case 'd':
      return Padded(t.tm_mday, count);
    case 'H':
      return Padded(t.tm_hour, count);
    case 'h':
      // Hours 0 and 12 both show as 12: (0 + 11) % 12 + 1 = 12, while 13 gives 24 % 12 + 1 = 1.
      return Padded((t.tm_hour + 11) % 12 + 1, count);
    case 'a':
      return t.tm_hour < 12 ? "AM" : "PM";
    case 'm':
      return Padded(t.tm_min, count);
    case 's':
      return Padded(t.tm_sec, count);
    case 'S':
      // Rounding to microseconds hides the binary error of the double; the digits are then cut,
      // not rounded: 0.25 with two symbols gives "250000" and then "25". The cap keeps 0.9999999
      // from becoming 1000000, which would read as a tenth.
      return Padded(std::min(std::llround(fraction * 1e6), 999999LL), 6).substr(0, count);
    case 'z':
      return time.abbreviation;
    default:
      return std::string(count, symbol);
  }
}

std::string Format(double seconds, std::string_view pattern) {
  // Rounding down keeps the fraction positive before 1970 as well: -0.5 is second -1 plus 0.5.
  const double whole = std::floor(seconds);
  const auto time = qor::ToZonedTime(qor::SaturateCast<int64_t>(whole));
  if (!time || std::isnan(seconds)) return {};
  std::string text;
  while (!pattern.empty()) {
    const size_t count = std::min(pattern.find_first_not_of(pattern[0]), pattern.size());
    text += FormatField(*time, seconds - whole, pattern[0], count);
    pattern.remove_prefix(count);
  }
  return text;
}

const char* NamePattern(ETimeComponentStyle style, const char* full, const char* brief) {
  using enum ETimeComponentStyle;
  return style == kFull ? full : style == kShort || style == kShortest ? brief : "";
}

struct Reading {
  std::tm fields{};
  size_t length = 0;
};

// The reading that explains most of the text.
Reading ReadLongestDate(const std::string& text) {
  Reading best;
  for (const std::string date : kReadDates) {
    for (const char* time : kReadTimes) {
      std::istringstream in(text + '$');  // at the end of its input get_time takes half a format
      in.imbue(std::locale::classic());
      std::tm fields{};
      in >> std::get_time(&fields, (date + time).c_str()) >> std::ws;
      // Only a longer reading replaces the best, so a tie stays with the format listed first. In
      // "01/02/2024" %y stops at 8, after "20", and %Y wins with 10. The '$' is never consumed, so
      // a length of text.size() means that all was read.
      if (in && static_cast<size_t>(in.tellg()) > best.length)
        best = {fields, static_cast<size_t>(in.tellg())};
    }
  }
  return best;
}

}  // namespace

std::string QORDateFormat::OSGetLocaleFormat() const {
  std::string pattern = mTemplate;
  // Later searches also see the symbols already put in, so no pattern in the table may contain a
  // token. "hour:min ampm" becomes "hh:mm a".
  for (const auto& [token, symbols] : kTokens)
    pattern = GTextUtils::StringReplace(pattern, token, symbols);
  return pattern;
}

std::string QORDateFormat::GetUserDisplayableExample() const {
  return QORDate(QORDate::OSGetCurrentEpochSeconds()).OSLocaleGetDateStringWithFormat(*this);
}

std::string QORDate::OSLocaleGetDateString(ETimeFormatStyle date, ETimeFormatStyle time) const {
  const auto dateStyle = static_cast<size_t>(date), timeStyle = static_cast<size_t>(time);
  if (std::max(dateStyle, timeStyle) >= std::size(kDatePatterns)) return {};
  // The space comes only between two parts: both short give "M/d/yy h:mm a", such as "9/5/24 2:07
  // PM". kNone for both gives an empty text.
  return Format(mSeconds, std::string(kDatePatterns[dateStyle]) +
                              (dateStyle && timeStyle ? " " : "") + kTimePatterns[timeStyle]);
}

std::string QORDate::OSLocaleGetDateStringWithFormat(const QORDateFormat& format) const {
  return Format(mSeconds, format.OSGetLocaleFormat());
}

std::string QORDate::OSLocaleGetDayOfWeekString(ETimeComponentStyle style) const {
  return Format(mSeconds, NamePattern(style, "EEEE", "EEE"));
}

std::string QORDate::OSLocaleGetMonthString(ETimeComponentStyle style) const {
  return Format(mSeconds, NamePattern(style, "MMMM", "MMM"));
}

bool QORDate::OSLocaleAssignFromString(const std::string& text, size_t* errorStart,
                                       size_t* errorLength) {
  if (OSCanonicalAssignFromString(text, nullptr, nullptr)) return true;
  if (errorStart) *errorStart = 0;
  if (errorLength) *errorLength = text.size();
  return false;
}

bool QORDate::OSCanonicalAssignFromString(const std::string& text, size_t* errorStart,
                                          size_t* errorLength) {
  const auto [t, length] = ReadLongestDate(text);
  if (length > 0) {
    // The date is set before the rest of the text is checked, because the zone abbreviation
    // depends on the moment: where clocks change, the winter one doesn't match a summer date.
    OSLocaleAssignFromComponents(
        {t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec});
    if (length == text.size() || text.substr(length) == Format(mSeconds, "z")) return true;
  }
  mSeconds = 0;
  if (errorStart) *errorStart = length;
  if (errorLength) *errorLength = text.size() - length;
  return false;
}

}  // namespace RQ7IO_sdk
