#pragma once

#include "Node/Method.h"

namespace remote {

// The part of the devices' table that sets up simulated ones.
Methods SimulatedDeviceMethods();

}  // namespace remote
