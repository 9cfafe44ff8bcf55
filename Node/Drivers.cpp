/*
 * Builds the list of device drivers from a table that pairs a factory with an optional condition.
 * The conditions are asked anew in each call, and the drivers keep the order of their rows.
 */
#include "Node/Drivers.h"

#include <memory>
#include <vector>

#include "src/adapters/DeviceInterfaceFenIO.h"
#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/host/Application.h"
#include "src/host/FeatureFlags.h"
#include "src/simulated/DeviceInterfaceSoft.h"

namespace qor {
namespace {

struct Driver {
  std::shared_ptr<DeviceInterface> (*create)();
  bool (*isWanted)() = nullptr;  // null: always
};

template <class T>
std::shared_ptr<DeviceInterface> Create() {
  return std::make_shared<T>();
}

}  // namespace

SensorWorld::Drivers CreateDrivers() {
  // Hardware comes first, the newer family before the older; then what is simulated.
  const std::vector<Driver> table = {
      {Create<DeviceInterfaceRQ7IO>},
      {Create<DeviceInterfaceFenIO>},
      {Create<DeviceInterfaceSoft>,
       [] { return !IsQZ() || FeatureFlags::Instance()->IsFeatureEnabled("ff-soft-gc-enabled"); }},
  };

  SensorWorld::Drivers drivers;
  // Null is tested before the call. With IsQZ() true and the flag off the list has two drivers,
  // otherwise three.
  for (const Driver& driver : table)
    if (!driver.isWanted || driver.isWanted()) drivers.push_back(driver.create());
  return drivers;
}

}  // namespace qor
