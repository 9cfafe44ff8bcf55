/*
 * Local time comes from the C library, the zone's name from TZ or else from the target of the
 * /etc/localtime link.
 */
#include "src/platform/TimeZone.h"

#include <cstdlib>
#include <filesystem>
#include <string_view>

namespace qor {

std::optional<ZonedTime> ToZonedTime(int64_t seconds) {
  const std::time_t time = seconds;
  ZonedTime zoned;
  if (!localtime_r(&time, &zoned.fields)) return std::nullopt;
  zoned.offset = static_cast<int32_t>(zoned.fields.tm_gmtoff);
  zoned.abbreviation = zoned.fields.tm_zone;
  return zoned;
}

std::string TimeZoneName() {
  // A leading colon is skipped: ":Europe/Berlin" gives "Europe/Berlin".
  if (const char* name = std::getenv("TZ"); name && *name) return name + (*name == ':');
  std::error_code error;
  const std::string path = std::filesystem::read_symlink("/etc/localtime", error).string();
  constexpr std::string_view kFolder = "zoneinfo/";
  const size_t folder = path.find(kFolder);
  // A link that can't be read leaves the path empty, which ends here as "UTC" too.
  return folder == path.npos ? "UTC" : path.substr(folder + kFolder.size());
}

}  // namespace qor
