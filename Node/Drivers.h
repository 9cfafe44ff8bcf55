#pragma once

#include "src/sensors/SensorWorld.h"

namespace qor {

// The device drivers that this application starts with "init", new ones each time, in their order.
// The application's type and its feature flags must be known.
SensorWorld::Drivers CreateDrivers();

}  // namespace qor
