#pragma once

#include "src/host/Logger.h"
#include "src/host/Var.h"

namespace qor {

// The start and the end of everything that deals with devices. All of it works on process-wide
// objects and belongs on the data-collection loop.
class NativeModules {
 public:
  // Takes over the application's identity and the feature flags, then starts the sensor world,
  // which depends on both. False when there is no valid flag or the sensor world fails; no device
  // is left running then.
  static bool Init(const pp::VarDictionary& sensorMap, const pp::VarDictionary& featureFlags,
                   const pp::VarDictionary& appInfo);
  static void Uninit();

  // Takes over "platform", "version" and "shortName", each where given.
  static void GetPlatform(const pp::VarDictionary& appInfo);

  // Logs what was built and how, also while the logger is off. Any thread.
  static void LogKilnBuildInfo(LogLevel level);
};

}  // namespace qor
