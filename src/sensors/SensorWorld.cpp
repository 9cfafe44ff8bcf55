#include "src/sensors/SensorWorld.h"

namespace qor {

SensorWorld* SensorWorld::Instance() {
  static SensorWorld* const world = new SensorWorld();
  return world;
}

bool SensorWorld::Init(const pp::VarDictionary&) {
  return true;
}

void SensorWorld::Uninit() {}

}  // namespace qor
