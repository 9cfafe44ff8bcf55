/*
 * Keeps what the module knows about the program that runs it: its type, its platform and its
 * version text, one of each for the whole process. The type and platform are atomics that can be
 * read without a lock, while the version is a string and so has a mutex. Names are turned into
 * values by going through small constant tables from the top. A name that isn't found is logged
 * and leaves the stored value alone.
 */
#include "src/host/Application.h"

#include <atomic>

#include "src/host/Logger.h"
#include "src/platform/Mutex.h"

namespace qor {
namespace {

struct ApplicationName {
  ApplicationType type;
  const char* name;
  const char* abbreviation;
};

// Searched by name and by type, so each type and each text should stand here once; the first match
// wins.
constexpr ApplicationName kApplications[] = {
    {ApplicationType::kKelbrin, "Kelbrin", "KB"},
    {ApplicationType::kRamsett, "Ramsett", "XJ"},
    {ApplicationType::kTennor, "Tennor", "YV"},
    {ApplicationType::kLowdry, "Lowdry", "QZ"},
};

// The first text that a platform's name contains decides.
constexpr struct {
  const char* text;
  QorUdmOsType platform;
} kPlatforms[] = {
    {"Win", kQorUdmOsWindows},
    {"Macintosh", kQorUdmOsMacintosh},
    {"Mac", kQorUdmOsMac},
    {"Linux", kQorUdmOsLinux},
};

std::atomic<ApplicationType> sType = ApplicationType::kNone;
std::atomic<QorUdmOsType> sPlatform = kNoPlatform;

struct Version {
  Mutex mutex;
  std::string text GUARDED_BY(mutex);
};

// Made on first use and never destroyed, so threads that still run while the process ends can use
// the mutex and the text.
Version& GetVersion() {
  static Version* const version = new Version();
  return *version;
}

}  // namespace

ApplicationType GetApplicationType() {
  return sType;
}

void SetApplicationType(ApplicationType type) {
  sType = type;
}

// Compares the whole text and its case: "KB" is found, "kb" is not.
ApplicationType ApplicationTypeOfName(const std::string& name) {
  for (const ApplicationName& application : kApplications)
    if (name == application.name || name == application.abbreviation) return application.type;
  return ApplicationType::kNone;
}

// The lookup comes before the store, so an unknown name can't wipe out a type that was set
// earlier.
bool SetApplicationTypeByName(const std::string& name) {
  const ApplicationType type = ApplicationTypeOfName(name);
  if (type == ApplicationType::kNone) {
    Log(LogLevel::kError, "Unhandled Application name '%s'", name.c_str());
    return false;
  }
  SetApplicationType(type);
  Log(LogLevel::kNote, "Runtime application type set to %d ('%s')", static_cast<int>(type),
      name.c_str());
  return true;
}

std::string GetApplicationName() {
  // Read once, so that a change by another thread can't fall into the middle of the search.
  const ApplicationType type = GetApplicationType();
  for (const ApplicationName& application : kApplications)
    if (application.type == type) return application.name;
  return std::string();
}

// While no type is set, this and the three questions below all give false.
bool IsKB() {
  return GetApplicationType() == ApplicationType::kKelbrin;
}
bool IsXJ() {
  return GetApplicationType() == ApplicationType::kRamsett;
}
bool IsYV() {
  return GetApplicationType() == ApplicationType::kTennor;
}
bool IsQZ() {
  return GetApplicationType() == ApplicationType::kLowdry;
}

QorUdmOsType GetApplicationPlatform() {
  return sPlatform;
}

void SetApplicationPlatform(QorUdmOsType platform) {
  sPlatform = platform;
}

void SetApplicationPlatformByName(const std::string& name) {
  for (const auto& [text, platform] : kPlatforms) {
    // Case counts and the text may stand anywhere: "MacOS" fits "Mac", but "windows" fits nothing.
    if (name.find(text) == name.npos) continue;
    SetApplicationPlatform(platform);
    return;
  }
  Log(LogLevel::kError, "Unable to parse platform %s", name.c_str());
}

std::string GetApplicationVersion() {
  Version& version = GetVersion();
  MutexLock lock(version.mutex);
  // The copy is made before the lock is released, so the caller's string is independent of later
  // changes.
  return version.text;
}

void SetApplicationVersion(const std::string& text) {
  Version& version = GetVersion();
  MutexLock lock(version.mutex);
  version.text = text;
}

}  // namespace qor
