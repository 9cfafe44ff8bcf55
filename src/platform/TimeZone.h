#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

namespace qor {

// A moment as the machine's time zone names it.
struct ZonedTime {
  std::tm fields{};
  int32_t offset = 0;        // seconds east of Greenwich
  std::string abbreviation;  // such as "CET"
};

// For seconds since 1970-01-01 00:00 UTC; nothing when the calendar doesn't reach that far.
std::optional<ZonedTime> ToZonedTime(int64_t seconds);

// Such as "Europe/Berlin"; "UTC" where the machine doesn't say.
std::string TimeZoneName();

}  // namespace qor
