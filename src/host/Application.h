#pragma once

#include <cstdint>
#include <string>

#include "document/qor_udm_core.h"

namespace qor {

// Which of the host applications has loaded the module, as "init" tells it. The values stay until
// they are set again. Any thread may ask and set.
enum class ApplicationType : int32_t {
  kNone = -1,
  kKelbrin = 4,
  kRamsett = 5,
  kTennor = 6,
  kLowdry = 7,
};

constexpr QorUdmOsType kNoPlatform = static_cast<QorUdmOsType>(-1);

ApplicationType GetApplicationType();
void SetApplicationType(ApplicationType type);
// Takes the full name or its abbreviation, such as "Kelbrin" or "KB"; none for any other.
ApplicationType ApplicationTypeOfName(const std::string& name);
// An unknown name is logged, changes nothing and gives false.
bool SetApplicationTypeByName(const std::string& name);
// The full name; empty while there is no known type.
std::string GetApplicationName();

bool IsKB();
bool IsXJ();
bool IsYV();
bool IsQZ();

QorUdmOsType GetApplicationPlatform();
void SetApplicationPlatform(QorUdmOsType platform);
// Looks for the name of an operating system in the text; without one it is logged and nothing
// changes.
void SetApplicationPlatformByName(const std::string& name);

std::string GetApplicationVersion();
void SetApplicationVersion(const std::string& version);

}  // namespace qor
