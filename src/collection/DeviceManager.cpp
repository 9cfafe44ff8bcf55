#include "src/collection/DeviceManager.h"

namespace qor {

DeviceManager* DeviceManager::Instance() {
  static DeviceManager* const manager = new DeviceManager();
  return manager;
}

void DeviceManager::Reset() {}

bool DeviceManager::SetupBluetoothAdapter() {
  if (const auto delegate = mDelegate.Lock()) delegate->OnBluetoothAvailable(true);
  return true;
}

}  // namespace qor
