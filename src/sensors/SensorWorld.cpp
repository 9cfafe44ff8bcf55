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

bool SensorWorld::LoadDocument(uint32_t documentId) {
  return documentId != 0;
}

bool SensorWorld::UpdateDocument(uint32_t) {
  return false;
}

void SensorWorld::UntagDevices(uint32_t) {}

}  // namespace qor
