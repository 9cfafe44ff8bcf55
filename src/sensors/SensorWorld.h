#pragma once

#include "src/host/Var.h"

namespace qor {

// The owner of the device drivers and the sensors. The module has no drivers yet, so there is
// nothing to find.
class SensorWorld {
 public:
  static SensorWorld* Instance();

  // Starts the drivers; false when one of them fails.
  bool Init(const pp::VarDictionary& sensorMap);

  // Disconnects all devices and stops the drivers. Harmless when nothing was started.
  void Uninit();
};

}  // namespace qor
