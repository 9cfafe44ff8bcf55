#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "src/collection/DeviceManagerDelegate.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class Device;
class Sensor;

// A wireless device that the client can see. Its address names it.
struct BluetoothDeviceDesc {
  // What the device says of itself, and the record's fields. It may ask the driver.
  pp::VarDictionary GetDictionary() const;

  int32_t id = 0;
  std::string deviceName;
  std::string address;
  int32_t rssi = 0;
  bool connectable = false;
  std::string state = "disconnected";  // or "connecting", "connected", "disconnecting"
  std::shared_ptr<Device> device;
};

// The same for a device on a cable; its name names it.
struct UsbDeviceDesc {
  pp::VarDictionary GetDictionary() const;

  int32_t id = 0;
  std::string deviceName;
  std::shared_ptr<Device> device;
};

// The register of the devices that the client can see, one for the process. It gives each an id
// that no other gets, from 2 on, and tells the experiment that has the devices of every change.
//
// Any thread. The observer and the devices are called on that thread, with no lock held. For a
// device without a record the operations give false, null or the id 0.
class DeviceManager {
 public:
  // Names a record by its id, by the device's unique id or by the device.
  using Key = std::variant<int32_t, std::string, std::shared_ptr<Device>>;

  static DeviceManager* Instance();

  // Forgets all known devices without a word.
  void Reset() EXCLUDES(mMutex);

  // The observer of the experiment that has the devices; null when there is none.
  static std::shared_ptr<DeviceManagerDelegate> GetDelegate();

  // ---- the records

  // The transport decides which kind of record it is. False when the unique id is known already.
  bool AddDevice(std::shared_ptr<Device> device);
  bool RemoveDevice(const Key& key) EXCLUDES(mMutex);

  // Reports the device as it is now. False, and no word, while its notifications are frozen.
  bool UpdateDevice(std::shared_ptr<Device> device);

  // Copies; `record` is written only when there is one.
  bool GetBluetoothDevice(const Key& key, BluetoothDeviceDesc& record) const EXCLUDES(mMutex);
  bool GetUsbDevice(const Key& key, UsbDeviceDesc& record) const EXCLUDES(mMutex);
  std::vector<BluetoothDeviceDesc> GetBluetoothDevices() const EXCLUDES(mMutex);
  std::vector<UsbDeviceDesc> GetUsbDevices() const EXCLUDES(mMutex);

  // The wireless ones first.
  std::vector<std::shared_ptr<Device>> GetAllDevices() const;
  int32_t GetIdForDevice(std::shared_ptr<Device> device) const;
  std::shared_ptr<Device> GetDeviceForId(int32_t id) const { return Find(id); }
  std::shared_ptr<Device> GetDeviceForAddress(const std::string& address) const {
    return Find(address);
  }

  // ---- wireless devices

  // Both only tell the observer. The first is always true.
  bool SetupBluetoothAdapter();
  void SetBluetoothAvailable(bool available);

  // False without a driver that can.
  bool StartBluetoothDiscovery();
  bool StopBluetoothDiscovery();

  // Both report the record before and after, and call the function once when the device is
  // connected or has failed to, or when it is disconnected: on the device's thread as a rule, at
  // once for one that is disconnected already. False, and no call, without a record, and for a
  // device that is to be connected unless it is disconnected.
  bool ConnectBluetoothDevice(const Key& key, std::function<void()> whenDone);
  bool DisconnectDevice(const Key& key, std::function<void()> whenDone);

  // Whether the channel with this number has a sensor; empty while one may still come.
  std::optional<bool> HasChildSensor(const std::string& address, int channel) const;

  // ---- all devices

  bool Identify(int32_t deviceId);
  bool SavePreferences(int32_t deviceId);

  // Switches the channels with this id, and notes that in their sensors' documents. False when
  // there is none.
  bool EnableChannel(int32_t deviceId, int channelId, bool enabled);
  static void UpdateChannelUDM(const std::shared_ptr<Sensor>& sensor, bool enabled);

  // ---- offered, but not called here

  bool SetBluetoothDeviceDisconnected(std::shared_ptr<Device> device);

  bool BluetoothDeviceExists(const Key& key) const EXCLUDES(mMutex);
  bool UsbDeviceExists(const Key& key) const EXCLUDES(mMutex);

  // The id of the sensor on that channel; -1 without one.
  int GetSensorIdForScienceJournal(const std::string& address, int channel) const;

 private:
  bool AddBluetoothDevice(std::shared_ptr<Device> device) EXCLUDES(mMutex);
  bool AddUsbDevice(std::shared_ptr<Device> device) EXCLUDES(mMutex);
  std::shared_ptr<Device> Find(const Key& key) const;

  // Changes the record, and reports it unless its device is frozen. False without the record.
  template <class Change>
  bool UpdateBluetoothDevice(const Key& key, const Change& change) EXCLUDES(mMutex);

  mutable Mutex mMutex;
  std::vector<BluetoothDeviceDesc> mBluetoothDevices GUARDED_BY(mMutex);
  std::vector<UsbDeviceDesc> mUsbDevices GUARDED_BY(mMutex);
  int32_t mLastId GUARDED_BY(mMutex) = 1;
};

}  // namespace qor
