/*
 * Keeps two lists of device records, one wireless and one USB, and passes changes to them on to
 * the current experiment's observer. A change edits the record under mMutex, copies it, releases
 * the lock and only then hands the copy to the observer, which may therefore call back into the
 * manager. Lookups by id, unique id or device go through FindRecord, and the getters give out
 * copies. Connecting and disconnecting first write an interim state, then the final one when the
 * device calls back, finding the record again by its id because it may be gone by then.
 */
#include "src/collection/DeviceManager.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "document/qor_udm_data.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceChild.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

using Key = DeviceManager::Key;

// These two overloads let FindRecord serve both kinds of record: AddUsbDevice stores the unique id
// in deviceName, AddBluetoothDevice stores it in address.
const std::string& UniqueIdOf(const BluetoothDeviceDesc& record) {
  return record.address;
}
const std::string& UniqueIdOf(const UsbDeviceDesc& record) {
  return record.deviceName;
}

// The result is an iterator into the list that was passed in, so for the member lists it holds
// only while mMutex is held.
template <class Records>
auto FindRecord(Records& records, const Key& key) {
  return std::ranges::find_if(records, [&](const auto& record) {
    if (const auto* id = std::get_if<int32_t>(&key)) return record.id == *id;
    if (const auto* uniqueId = std::get_if<std::string>(&key))
      return UniqueIdOf(record) == *uniqueId;
    // Compares the pointers, not the unique ids: another Device object with the same unique id
    // doesn't match.
    return record.device == std::get<std::shared_ptr<Device>>(key);
  });
}

template <class Record>
bool CopyRecord(const std::vector<Record>& records, const Key& key, Record& copy) {
  const auto found = FindRecord(records, key);
  if (found != records.end()) copy = *found;
  return found != records.end();
}

// The record is moved out before the erase, so the caller decides when its reference to the device
// is dropped; RemoveDevice does that after unlocking.
template <class Record>
std::optional<Record> TakeRecord(std::vector<Record>& records, const Key& key) {
  const auto found = FindRecord(records, key);
  if (found == records.end()) return std::nullopt;
  Record record = std::move(*found);
  records.erase(found);
  return record;
}

// "deviceId=3", or the address behind its own label.
std::string Describe(const Key& key, const std::string& addressLabel) {
  if (const auto* id = std::get_if<int32_t>(&key)) return "deviceId=" + std::to_string(*id);
  const auto* device = std::get_if<std::shared_ptr<Device>>(&key);
  return addressLabel + "=" + (device ? (*device)->GetUniqueId() : std::get<std::string>(key));
}

const char* StateText(bool isConnected) {
  return isConnected ? "connected" : "disconnected";
}

}  // namespace

// Needs a record that has a device, which a default one lacks. The record's fields are set last,
// so they replace equal keys from the device's own dictionary.
pp::VarDictionary BluetoothDeviceDesc::GetDictionary() const {
  pp::VarDictionary result = device->GetDictionary();
  result.Set("id", id);
  result.Set("deviceName", deviceName);
  result.Set("state", state);
  result.Set("address", address);
  result.Set("rssi", rssi);
  result.Set("connectable", connectable);
  return result;
}

pp::VarDictionary UsbDeviceDesc::GetDictionary() const {
  pp::VarDictionary result = device->GetDictionary();
  result.Set("id", id);
  // Name and state are asked of the device at the time of the call: the record's deviceName is the
  // unique id, and a USB record stores no state.
  result.Set("deviceName", device->GetDeviceName());
  result.Set("state", StateText(device->IsConnected()));
  return result;
}

DeviceManager* DeviceManager::Instance() {
  // Never deleted, so the callbacks below that capture `this` can't outlive the manager.
  static DeviceManager* const manager = new DeviceManager();
  return manager;
}

// mLastId keeps its value, so a late callback with an old id can't hit a record that was added
// after the reset.
void DeviceManager::Reset() {
  std::vector<BluetoothDeviceDesc> bluetoothDevices;  // released after the lock
  std::vector<UsbDeviceDesc> usbDevices;
  MutexLock lock(mMutex);
  bluetoothDevices.swap(mBluetoothDevices);
  usbDevices.swap(mUsbDevices);
}

std::shared_ptr<DeviceManagerDelegate> DeviceManager::GetDelegate() {
  const auto experiment = ExperimentFactory::FindDeviceExperiment();
  return experiment ? experiment->GetDeviceObserver() : nullptr;
}

// ---- the records

bool DeviceManager::AddDevice(std::shared_ptr<Device> device) {
  if (!device) return false;
  // The condition is evaluated before either move, so the device is still there to be asked. Every
  // transport other than USB goes to the wireless list.
  return device->GetTransport() == DeviceTransport::USB ? AddUsbDevice(std::move(device))
                                                        : AddBluetoothDevice(std::move(device));
}

bool DeviceManager::AddBluetoothDevice(std::shared_ptr<Device> device) {
  BluetoothDeviceDesc record;
  record.address = device->GetUniqueId();
  // "7;Probe" gives "Probe". Without a ';' rfind returns npos, and adding 1 wraps it to 0, the
  // start of the string. A ';' at the end gives an empty name.
  record.deviceName = record.address.substr(record.address.rfind(';') + 1);  // all without a ';'
  record.rssi = device->GetRSSI();
  record.connectable = true;
  record.device = std::move(device);
  {
    MutexLock lock(mMutex);
    // Both kinds of record draw from this one counter, so an id names at most one record. It
    // starts at 1 and is raised first, which leaves 0 free to mean "no record" in GetIdForDevice.
    record.id = ++mLastId;
    // The test and the insertion share one locked section; otherwise two threads could both add
    // the same address.
    if (FindRecord(mBluetoothDevices, record.address) != mBluetoothDevices.end()) return false;
    mBluetoothDevices.push_back(record);
  }
  if (const auto delegate = GetDelegate()) delegate->OnBluetoothDeviceAdded(record);
  return true;
}

bool DeviceManager::AddUsbDevice(std::shared_ptr<Device> device) {
  UsbDeviceDesc record{.deviceName = device->GetUniqueId(), .device = device};
  {
    MutexLock lock(mMutex);
    if (FindRecord(mUsbDevices, record.deviceName) != mUsbDevices.end()) return false;
    record.id = ++mLastId;
    mUsbDevices.push_back(record);
  }
  if (const auto delegate = GetDelegate()) delegate->OnUsbDeviceAdded(record);
  return true;
}

bool DeviceManager::RemoveDevice(const Key& key) {
  MutexLock lock(mMutex);
  // Both lists are searched. An id matches in one at most, but a unique id could be in both, and
  // then both records go and both are reported.
  const auto usb = TakeRecord(mUsbDevices, key);
  const auto wireless = TakeRecord(mBluetoothDevices, key);
  lock.Unlock();
  const auto delegate = GetDelegate();
  if (delegate && usb) delegate->OnUsbDeviceRemoved(*usb);
  if (delegate && wireless) delegate->OnBluetoothDeviceRemoved(*wireless);
  return usb || wireless;
}

// `change` runs with mMutex held, so it must not call the manager or a device; callers read what
// they need beforehand and capture it. While the device's notifications are frozen the record
// still changes and the result is still true, only the report is left out.
template <class Change>
bool DeviceManager::UpdateBluetoothDevice(const Key& key, const Change& change) {
  BluetoothDeviceDesc record;
  {
    MutexLock lock(mMutex);
    const auto found = FindRecord(mBluetoothDevices, key);
    if (found == mBluetoothDevices.end()) return false;
    change(*found);
    record = *found;
  }
  const auto delegate = GetDelegate();
  if (delegate && !record.device->AreNotificationsFrozen())
    delegate->OnBluetoothDeviceUpdated(record);
  return true;
}

bool DeviceManager::UpdateDevice(std::shared_ptr<Device> device) {
  // Leaving here keeps the record as it was, whereas UpdateBluetoothDevice alone would change it
  // silently.
  if (!device || device->AreNotificationsFrozen()) return false;
  // A USB record has no field to refresh, since its state is read live, so the report alone is
  // enough.
  if (UsbDeviceDesc record; GetUsbDevice(device, record)) {
    if (const auto delegate = GetDelegate()) delegate->OnUsbDeviceUpdated(record);
    return true;
  }
  return UpdateBluetoothDevice(
      device, [rssi = device->GetRSSI(), isConnected = device->IsConnected()](auto& record) {
        record.rssi = rssi;
        record.state = StateText(isConnected);
      });
}

// Changes the state only; connectable and rssi stay as they were.
bool DeviceManager::SetBluetoothDeviceDisconnected(std::shared_ptr<Device> device) {
  return UpdateBluetoothDevice(device, [](auto& record) { record.state = StateText(false); });
}

bool DeviceManager::BluetoothDeviceExists(const Key& key) const {
  MutexLock lock(mMutex);
  return FindRecord(mBluetoothDevices, key) != mBluetoothDevices.end();
}

bool DeviceManager::UsbDeviceExists(const Key& key) const {
  MutexLock lock(mMutex);
  return FindRecord(mUsbDevices, key) != mUsbDevices.end();
}

bool DeviceManager::GetBluetoothDevice(const Key& key, BluetoothDeviceDesc& record) const {
  // Searches a copy of the whole list, so the lock is already released when the record is compared
  // and copied out.
  return CopyRecord(GetBluetoothDevices(), key, record);
}

bool DeviceManager::GetUsbDevice(const Key& key, UsbDeviceDesc& record) const {
  return CopyRecord(GetUsbDevices(), key, record);
}

std::vector<BluetoothDeviceDesc> DeviceManager::GetBluetoothDevices() const {
  MutexLock lock(mMutex);
  return mBluetoothDevices;
}

std::vector<UsbDeviceDesc> DeviceManager::GetUsbDevices() const {
  MutexLock lock(mMutex);
  return mUsbDevices;
}

std::vector<std::shared_ptr<Device>> DeviceManager::GetAllDevices() const {
  std::vector<std::shared_ptr<Device>> devices;
  // One lock spans both loops, so the result shows both lists at the same moment.
  MutexLock lock(mMutex);
  for (const auto& record : mBluetoothDevices) devices.push_back(record.device);
  for (const auto& record : mUsbDevices) devices.push_back(record.device);
  return devices;
}

int32_t DeviceManager::GetIdForDevice(std::shared_ptr<Device> device) const {
  if (UsbDeviceDesc record; GetUsbDevice(device, record)) return record.id;
  if (BluetoothDeviceDesc record; GetBluetoothDevice(device, record)) return record.id;
  return 0;
}

std::shared_ptr<Device> DeviceManager::Find(const Key& key) const {
  // A unique id that is in both lists gives the wireless device.
  if (BluetoothDeviceDesc record; GetBluetoothDevice(key, record)) return record.device;
  if (UsbDeviceDesc record; GetUsbDevice(key, record)) return record.device;
  return nullptr;
}

// ---- wireless devices

bool DeviceManager::SetupBluetoothAdapter() {
  SetBluetoothAvailable(true);
  return true;
}

// The value isn't stored: without an observer at this moment it is lost.
void DeviceManager::SetBluetoothAvailable(bool available) {
  if (const auto delegate = GetDelegate()) delegate->OnBluetoothAvailable(available);
}

bool DeviceManager::StartBluetoothDiscovery() {
  return SensorWorld::Instance()->StartBluetoothDiscovery();
}

bool DeviceManager::StopBluetoothDiscovery() {
  return SensorWorld::Instance()->StopBluetoothDiscovery();
}

bool DeviceManager::ConnectBluetoothDevice(const Key& key, std::function<void()> whenDone) {
  const std::string call = "BLE ConnectBluetoothDevice ";
  // Built now and captured by value, because `key` is a reference that may be gone when the
  // callback runs.
  const std::string failure = call + Describe(key, "deviceId") + " - failed to connect";
  Log(call + Describe(key, "deviceaddress"));
  BluetoothDeviceDesc found;
  // A second request must not make the record of a connected device say that it isn't.
  if (!GetBluetoothDevice(key, found) || found.device->GetState() != DeviceState::DISCONNECTED) {
    Log(failure);
    return false;
  }
  // From here on the record is addressed by id, so if the device is removed and added again, a
  // late callback leaves the new record alone.
  UpdateBluetoothDevice(found.id, [](auto& record) { record.state = "connecting"; });
  // Holds the device by plain pointer: the device is handed this callback, and a shared pointer in
  // it could make the device keep itself alive.
  const auto report = [this, failure, id = found.id, device = found.device.get()] {
    // Asked before UpdateBluetoothDevice takes the lock. The two fields are then set as a pair:
    // connected means not connectable, and a failed attempt makes the device connectable again.
    const bool isConnected = device->IsConnected();
    if (!isConnected) Log(failure);
    UpdateBluetoothDevice(id, [&](auto& record) {
      record.state = StateText(isConnected);
      record.connectable = !isConnected;
    });
  };
  // The record is brought up to date before whenDone runs, so the caller's function finds the
  // final state there. whenDone must hold a function, as calling an empty std::function throws.
  const bool hasBegun = found.device->BeginConnecting([report, whenDone = std::move(whenDone)] {
    report();
    whenDone();
  });
  // Nothing was begun, so the record is taken out of "connecting" here; whenDone isn't called and
  // false tells the caller.
  if (!hasBegun) report();
  return hasBegun;
}

bool DeviceManager::DisconnectDevice(const Key& key, std::function<void()> whenDone) {
  BluetoothDeviceDesc found;
  if (!GetBluetoothDevice(key, found)) {
    if (const auto* id = std::get_if<int32_t>(&key))
      Log(LogLevel::kWarning, "%s, %d: deviceId %d is not a BT device", __func__, __LINE__, *id);
    if (const auto* address = std::get_if<std::string>(&key))
      Log(LogLevel::kWarning, "%s, %d: with address '%s' is not a BT device", __func__, __LINE__,
          address->c_str());
    return false;
  }
  Log("BLE DisconnectDevice " + Describe(key, "address"));
  UpdateBluetoothDevice(found.id, [](auto& record) { record.state = "disconnecting"; });
  // After disconnecting, only a BLE device is offered for connecting again; one with another
  // transport stays in the list with connectable false.
  const bool isConnectable = found.device->GetTransport() == DeviceTransport::BLE;
  const auto finish = [this, id = found.id, isConnectable, whenDone = std::move(whenDone)] {
    UpdateBluetoothDevice(id, [&](auto& record) {
      record.state = StateText(false);
      record.connectable = isConnectable;
    });
    whenDone();
  };
  // If there is nothing to wait for, finish runs at once, so the record doesn't stay at
  // "disconnecting" and whenDone is still called. Unlike a failed connect, this counts as success.
  if (!found.device->BeginDisconnecting(finish)) finish();
  return true;
}

std::optional<bool> DeviceManager::HasChildSensor(const std::string& address, int channel) const {
  BluetoothDeviceDesc record;
  // An unknown address gives a definite false, not the empty value that means a sensor may still
  // come.
  return GetBluetoothDevice(address, record) ? record.device->HasChildSensor(channel) : false;
}

int DeviceManager::GetSensorIdForScienceJournal(const std::string& address, int channel) const {
  BluetoothDeviceDesc record;
  // `record` holds the device for as long as the plain child pointer is in use. An unknown
  // address, channel or sensor all end in -1.
  const DeviceChild* const child =
      GetBluetoothDevice(address, record) ? record.device->FindChannel(channel) : nullptr;
  const auto sensor = child ? child->GetSensor() : nullptr;
  return sensor ? static_cast<int>(sensor->GetId()) : -1;
}

// ---- all devices

bool DeviceManager::Identify(int32_t deviceId) {
  const auto device = Find(deviceId);
  return device && device->Identify();
}

bool DeviceManager::SavePreferences(int32_t deviceId) {
  const auto device = Find(deviceId);
  return device && device->SavePreferences();
}

bool DeviceManager::EnableChannel(int32_t deviceId, int channelId, bool enabled) {
  Log("EnableChannel deviceId=%d channelId=%d Enabled=%d", deviceId, channelId, enabled);
  const auto device = Find(deviceId);
  Log(!device                                          ? "EnableChannel: No device found"
      : device->GetTransport() == DeviceTransport::USB ? "EnableChannel: found USB device"
                                                       : "EnableChannel: found BLE device");
  // First: a disabled channel soon loses its sensor.
  std::vector<std::pair<DeviceChild*, std::shared_ptr<Sensor>>> before;
  // Without a device the list is empty, so the loops below do nothing and the result is false.
  for (DeviceChild* channel : device ? device->GetChildren() : std::vector<DeviceChild*>())
    before.emplace_back(channel, channel->GetSensor());

  bool isFound = false;
  for (const auto& [channel, sensor] : before) {
    if (channel->GetSensorNumber() != channelId) continue;
    isFound = true;
    channel->SetChannelEnabled(enabled);
    // Uses the sensor saved above, not the channel's current one, which may be gone after the
    // switch.
    UpdateChannelUDM(sensor, enabled);
    // Those that can't run beside it are off now, and mustn't come back with the document.
    for (const auto& [other, itsSensor] : before)
      if (other != channel && !other->IsEnabled()) UpdateChannelUDM(itsSensor, false);
    UpdateDevice(device);
  }
  if (!isFound)
    Log("DeviceManager::EnableChannel: unable to update channel for deviceId=%d", deviceId);
  return isFound;
}

// The flag is inverted: enabling writes offline = false. Without a sensor, or when its record
// belongs to another document than the owner's, nothing is written.
void DeviceManager::UpdateChannelUDM(const std::shared_ptr<Sensor>& sensor, bool enabled) {
  _QorUdmSensorInfo info;
  info.mask = kQorUdmSensorOffline;
  info.offline = !enabled;
  // While a newer experiment sets the devices up, the record may still be the older one's.
  const auto owner = ExperimentFactory::FindDeviceExperiment();
  if (sensor && owner && sensor->GetRecord().documentId == owner->GetId())
    sensor->WriteRecord(info);
}

}  // namespace qor
