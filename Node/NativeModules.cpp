/*
 * Brings up the process-wide parts that devices need, and takes them down again. Init() sets the
 * application's identity and the feature flags before it starts the sensor world with the drivers,
 * because the sensor world reads both; Uninit() goes the opposite way. The build settings are
 * fixed by the preprocessor and logged at each start.
 */
#include "Node/NativeModules.h"

#include <string>

#include "Node/Drivers.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

#if defined(__aarch64__)
#define QOR_ARCHITECTURE "armv8"
#else
#define QOR_ARCHITECTURE "x86_64"
#endif

#if defined(__APPLE__)
#define QOR_SYSTEM "Macos"
#else
#define QOR_SYSTEM "Linux"
#endif

#if defined(NDEBUG)
#define QOR_BUILD_TYPE "Release"
#else
#define QOR_BUILD_TYPE "Debug"
#endif

#if defined(__apple_build_version__)
// Apple's compiler defines __clang__ as well, so it has to be tested first.
#define QOR_COMPILER "apple-clang"
#elif defined(__clang__)
#define QOR_COMPILER "clang"
#else
#define QOR_COMPILER "gcc"
#endif

#if defined(_LIBCPP_VERSION)
#define QOR_STANDARD_LIBRARY "libc++"
#else
#define QOR_STANDARD_LIBRARY "libstdc++11"
#endif

// The macros must be string literals, as the compiler joins each with the text before it.
constexpr const char* kBuildInfo[] = {
    "== Native Modules Configuration ==",
    "  KILN_PACKAGE_NAME        : qor-native-modules",
    "  KILN_PACKAGE_VERSION     : 24.3.0",
    "  KILN_SETTINGS_ARCH       : " QOR_ARCHITECTURE,
    "  KILN_SETTINGS_BUILD_TYPE : " QOR_BUILD_TYPE,
    "  KILN_SETTINGS_OS         : " QOR_SYSTEM,
    "  KILN_DEPENDENCIES        : libxml2;qorudm;qoranalysis;jsoncpp;rq7io_sdk;fenio_sdk",
    "  KILN_SETTINGS_COMPILER   : " QOR_COMPILER,
    "  KILN_SETTINGS_COMPILER_LIBCXX : " QOR_STANDARD_LIBRARY,
    "  KILN_SETTINGS_COMPILER_VERSION: " __VERSION__,
};

}  // namespace

bool NativeModules::Init(const pp::VarDictionary& sensorMap, const pp::VarDictionary& featureFlags,
                         const pp::VarDictionary& appInfo) {
  LogKilnBuildInfo(LogLevel::kDebug);
  GetPlatform(appInfo);
  // A failure here is only remembered: the sensor world is still started, then stopped again
  // below, and the result is false.
  const bool flagsOk = FeatureFlags::Instance()->Init(featureFlags);

  SensorWorld* const world = SensorWorld::Instance();
  world->Uninit();  // a repeated start must not run the drivers twice
  if (world->Init(sensorMap, CreateDrivers()) && flagsOk) return true;
  world->Uninit();
  return false;
}

void NativeModules::Uninit() {
  Log("NativeModules::Uninit started");
  // The sensor world goes first, as it depends on the flags.
  SensorWorld::Instance()->Uninit();
  FeatureFlags::Instance()->Uninit();
  Log("NativeModules::Uninit done.");
}

void NativeModules::GetPlatform(const pp::VarDictionary& appInfo) {
  if (appInfo.HasKey("platform")) SetApplicationPlatformByName(appInfo.Get("platform").AsString());
  if (appInfo.HasKey("version")) SetApplicationVersion(appInfo.Get("version").AsString());
  if (appInfo.HasKey("shortName")) SetApplicationTypeByName(appInfo.Get("shortName").AsString());
  Log(LogLevel::kNote, "Version info: '%s' : '%s'", GetApplicationName().c_str(),
      GetApplicationVersion().c_str());
}

void NativeModules::LogKilnBuildInfo(LogLevel level) {
  for (const char* line : kBuildInfo) Logger::Instance().LogAlways(level, line);
}

}  // namespace qor
