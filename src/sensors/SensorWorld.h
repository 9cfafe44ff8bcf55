#pragma once

#include <cstdint>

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

  // Finds the sensors that a loaded document names among the connected ones. False for document 0.
  bool LoadDocument(uint32_t documentId);

  // Brings an older document's names of sensors up to date before it is saved. False when there was
  // nothing to do, or a sensor is missing.
  bool UpdateDocument(uint32_t documentId);

  // Takes the devices away from an experiment that closes.
  void UntagDevices(uint32_t experimentId);
};

}  // namespace qor
