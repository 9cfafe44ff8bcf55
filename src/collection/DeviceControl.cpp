/*
 * Keeps an experiment's list of known devices in step with the device manager, connects and
 * disconnects them, and turns what devices and the manager report into notifications. Work that
 * ends later returns to the message loop through Continuation, which hands over null once the
 * control is gone or closing. Connecting runs from BeginConnecting, which gathers everybody
 * waiting for the same device, to FinishConnecting, which records the outcome in mDevices.
 * Automatic connecting goes through the same path, one device after another. Wireless devices are
 * reached by id or address through the manager and need not be active here to be disconnected.
 */
#include "src/collection/DeviceControl.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "src/collection/DeviceManager.h"
#include "src/collection/Notification.h"
#include "src/devices/CalibrationStep.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceInterface.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/experiment/Udm.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

DeviceManager& Manager() {
  return *DeviceManager::Instance();
}

bool IsOnUsb(const Device& device) {
  return device.GetTransport() == DeviceTransport::USB;
}

bool IsSpectrometer(const Device& device) {
  return device.GetType() == DeviceType::SPEC || device.GetType() == DeviceType::SPEC_BLE;
}

// Its driver has lost it, or has been shut down.
bool IsLost(const std::shared_ptr<Device>& device) {
  return std::ranges::count(device->GetInterface().GetDevices(), device) == 0;
}

// Whether the application connects the device without being asked.
bool IsTakenAutomatically(const Device& device) {
  const DeviceType type = device.GetType();
  if (IsKB()) return IsOnUsb(device) && type != DeviceType::SPEC;
  if (IsXJ()) return type == DeviceType::SPEC || type == DeviceType::SOFT;
  // A wireless instrument device is therefore left for the user of this class to connect, while
  // the same kind of device on USB is taken.
  return IsQZ() && (type == DeviceType::SOFT || (device.IsInstrumentDevice() && IsOnUsb(device)));
}

// Whether the application works with one such device at a time.
bool ExcludesOthers(const std::shared_ptr<Device>& device) {
  return device->IsConnected() &&
         (IsXJ() ? IsSpectrometer(*device) : IsQZ() && device->IsInstrumentDevice());
}

const char* OkOrFailed(bool ok) {
  return ok ? "ok" : "failed";
}

void UpdateUsbRecord(const std::shared_ptr<Device>& device) {
  if (IsOnUsb(*device))
    Log("USB Device Updated: %s", Manager().UpdateDevice(device) ? "SUCCESS" : "FAILED");
}

}  // namespace

// ---- the loop

void PostWork(const pp::MessageLoop& loop, std::function<void()> work) {
  // On the loop itself the work is done before PostWork returns, and an exception from it reaches
  // the caller. Posted work has no caller left to catch anything, so its exceptions are logged
  // instead.
  if (pp::MessageLoop::GetCurrent() == loop) {
    work();
    return;
  }
  loop.PostWork([work = std::move(work)] {
    try {
      work();
    } catch (const std::exception& error) {
      Log(LogLevel::kError, "PostWork task threw an exception: %s", error.what());
    }
  });
}

// The control has no reference count of its own. The pointer shares ownership of the experiment
// while pointing at this object, so holding it keeps the whole experiment alive. It is null when
// no shared owner of the experiment is left.
std::shared_ptr<DeviceControl> DeviceControl::shared_from_this() {
  auto owner = mExperiment.weak_from_this().lock();
  return owner ? std::shared_ptr<DeviceControl>(std::move(owner), this) : nullptr;
}

// Wraps work so that calling the result posts it to the loop, even when the call is made on the
// loop. The work thus never runs inside the call that triggers it. It runs with null when the
// control has gone or is closing, so that those who wait can still be answered; it must test self
// before using it.
std::function<void()> DeviceControl::Continuation(std::function<void(DeviceControl* self)> work) {
  return [loop = mMessageLoop, control = weak_from_this(), work = std::move(work)] {
    loop.PostWork([control, work] {
      const auto self = control.lock();
      work(self && !self->mClosing ? self.get() : nullptr);
    });
  };
}

// ---- the known devices

const DeviceControl::KnownDevice* DeviceControl::Find(const std::shared_ptr<Device>& device) const {
  // The returned pointer leads into mDevices, so don't keep it across anything that adds or
  // removes a known device.
  const auto found = std::ranges::find(mDevices, device, &KnownDevice::device);
  return found != mDevices.end() ? &*found : nullptr;
}

// Unlike Find, this adds an entry for a device that is not known yet. Calling it for a device that
// has just been removed would bring the entry back. The reference is as short-lived as the pointer
// from Find.
DeviceControl::KnownDevice& DeviceControl::Know(const std::shared_ptr<Device>& device) {
  const auto found = std::ranges::find(mDevices, device, &KnownDevice::device);
  return found != mDevices.end() ? *found : mDevices.emplace_back(KnownDevice{device});
}

bool DeviceControl::HasDevices() const {
  // Compares with the experiment that the factory currently names for devices, so the answer can
  // change while a connection is under way.
  return ExperimentFactory::FindDeviceExperiment().get() == &mExperiment;
}

std::vector<std::shared_ptr<Device>> DeviceControl::GetDevices() const {
  std::vector<std::shared_ptr<Device>> devices;
  for (const KnownDevice& known : mDevices) devices.push_back(known.device);
  return devices;
}

std::vector<std::shared_ptr<Device>> DeviceControl::GetActiveDevices() const {
  auto devices = GetDevices();
  std::erase_if(devices, [this](const auto& device) { return !IsActive(device); });
  return devices;
}

bool DeviceControl::IsActive(std::shared_ptr<Device> device) const {
  const KnownDevice* const known = Find(device);
  return known && known->isActive;
}

uint32_t DeviceControl::GetSourceId(const std::shared_ptr<Device>& device) const {
  const KnownDevice* const known = Find(device);
  return known ? known->sourceId : 0;
}

void DeviceControl::OnDeviceAdded(std::shared_ptr<Device> device) {
  RunOnLoop(&DeviceControl::AddDevice, device);
}

// Files a device that has appeared, connected or not. One that is connected already becomes active
// only if it is required; one that is not connected counts as required, so that the automatic
// connecting gets to look at it.
void DeviceControl::AddDevice(std::shared_ptr<Device> device) {
  const bool isConnected = device->IsConnected();
  Log(LogLevel::kNote, "%s, %d: device '%s', connected %d, sourceId %u", "OnDeviceAdded", __LINE__,
      device->GetUniqueId().c_str(), isConnected, device->GetSourceId());
  const auto namesake = Manager().GetDeviceForAddress(device->GetUniqueId());
  // Another object with the same unique id, which its driver no longer lists, gives way before the
  // new one is added to the manager. One that the driver still lists stays.
  if (namesake && namesake != device && IsLost(namesake)) RemoveDevice(namesake);

  // A device that failed to connect earlier gets another chance when it is added again.
  Know(device).isPassedBy = false;
  device->SetSourceId(Know(device).sourceId);
  const bool isRequired = !isConnected || IsRequired(device);
  if (isConnected) {
    device->SetDelegate(weak_from_this());
    if (isRequired) Know(device).isActive = true;
  }
  Manager().AddDevice(device);
  if (isConnected && mExperiment.IsImported()) UpdateDocumentSourceID(device);
  Log("%s, %d: required %d, canConfigure %d", "OnDeviceAdded", __LINE__, isRequired,
      mDeviceAutoConnect.load());
  // An earlier experiment had begun to connect it.
  if (!isConnected && device->GetState() != DeviceState::DISCONNECTED)
    ConnectDevice(device, [](bool) {});
  if (isRequired && mDeviceAutoConnect) QueueReconfigureDevices();
}

void DeviceControl::OnDeviceRemoved(std::shared_ptr<Device> device) {
  RunOnLoop(&DeviceControl::RemoveDevice, device);
}

// The entry in mDevices is erased last, because DisconnectDevice looks there for the active flag
// and FinishDisconnecting would add the entry again if it were gone. The device is passed by
// value, so it outlives its removal from both lists.
void DeviceControl::RemoveDevice(std::shared_ptr<Device> device) {
  Manager().RemoveDevice(device);
  if (IsActive(device)) {
    const bool isDisconnected = DisconnectDevice(device);
    Log("Device Disconnected: %s [%s]", OkOrFailed(isDisconnected), toString(*device).c_str());
  } else if (device->GetState() != DeviceState::DISCONNECTED) {
    // An earlier experiment has connected it, or it is still connecting. On the radio that may
    // last; a USB device ends at once, and must be closed before it can be opened again.
    IsOnUsb(*device) ? device->Disconnect(true) : device->BeginDisconnecting([device] {});
  }
  std::erase_if(mDevices, [&](const KnownDevice& known) { return known.device == device; });
  if (mDeviceAutoConnect) QueueReconfigureDevices();
}

void DeviceControl::RemoveLostDevices() {
  // Both lists are copies made before the first removal, since RemoveDevice changes mDevices while
  // the loops are going.
  for (const auto& devices : {GetDevices(), Manager().GetAllDevices()})
    for (const auto& device : devices)
      if (IsLost(device)) RemoveDevice(device);
}

// ---- connecting

void DeviceControl::SearchForDevices() {
  SensorWorld::Instance()->SearchForDevices();
}

void DeviceControl::CanConfigure(bool allowed) {
  // With IsXJ the permission cannot be withdrawn: passing false still leaves automatic connecting
  // on.
  mDeviceAutoConnect = allowed || IsXJ();
  ReconfigDeviceAutoConnect(false);
}

void DeviceControl::QueueReconfigureDevices() {
  // Several requests before the loop gets round to them make one pass. If three devices are added
  // in a row, the first request posts the task and the other two return here.
  if (std::exchange(mIsReconfigurationQueued, true)) return;
  mMessageLoop.PostWork(Task(&DeviceControl::RunQueuedReconfiguration));
}

void DeviceControl::RunQueuedReconfiguration() {
  // Cleared before the pass, so that a request made during it queues another one instead of being
  // lost.
  mIsReconfigurationQueued = false;
  ReconfigDeviceAutoConnect(false);
}

// With force, devices that failed before are tried again, and the search goes ahead even when
// automatic connecting is off. Without it, a failed device stays passed by until it is added again
// or a forced pass comes.
void DeviceControl::ReconfigDeviceAutoConnect(bool force, std::function<void()> whenDone) {
  if (force)
    for (KnownDevice& known : mDevices) known.isPassedBy = false;
  ConnectNextDevice(force, std::move(whenDone));
}

// Connects one device and goes on from the callback, so no two attempts of one chain overlap.
// FinishConnecting marks the tried device as active or passed by, which is what keeps the chain
// from choosing it again. whenDone, if given, is called when the chain stops, also when nothing
// was tried.
void DeviceControl::ConnectNextDevice(bool force, std::function<void()> whenDone) {
  const auto isNext = [](const KnownDevice& known) {
    return !known.isActive && !known.isPassedBy && !known.device->IsConnected() &&
           IsTakenAutomatically(*known.device);
  };
  const auto next = std::ranges::find_if(mDevices, isNext);
  if (!HasDevices() || (!force && !mDeviceAutoConnect) || next == mDevices.end() ||
      std::ranges::any_of(GetActiveDevices(), ExcludesOthers)) {
    if (whenDone) whenDone();
    return;
  }
  Log("Attempting to connect: " + toString(*next->device) + "\n");
  ConnectDevice(next->device, [control = weak_from_this(), force, whenDone](bool isConnected) {
    const auto self = control.lock();
    // With IsKB the chain goes through all candidates. Otherwise it stops at the first success: if
    // the first of three devices fails and the second connects, the third is not tried.
    if (self && !self->mClosing && (IsKB() || !isConnected)) {
      self->ConnectNextDevice(force, whenDone);
    } else if (whenDone) {
      whenDone();
    }
  });
}

void DeviceControl::ConnectDevice(std::shared_ptr<Device> device, WhenDone whenDone) {
  const auto finish = BeginConnecting(device, std::move(whenDone));
  // An empty finish means that an attempt is already running and whenDone has joined it. If the
  // device refuses to begin, finish is called here, so whenDone still gets its answer, by way of
  // the loop.
  if (finish && !device->BeginConnecting(finish)) finish();
}

// Registers whenDone and returns the function to call when the attempt is over, or an empty one if
// an attempt was already under way. A non-null whenConnected is the sign of a running attempt.
// Whoever receives a non-empty function must see that it gets called, or later requests for this
// device would wait with it.
std::function<void()> DeviceControl::BeginConnecting(const std::shared_ptr<Device>& device,
                                                     WhenDone whenDone) {
  auto& waiting = Know(device).whenConnected;
  const bool hasBegun = waiting != nullptr;
  if (!hasBegun) waiting = std::make_shared<std::vector<WhenDone>>();
  waiting->push_back(std::move(whenDone));
  if (hasBegun) return {};

  Log("Attempting to connnect to: " + device->GetLabel());
  device->SetDelegate(weak_from_this());
  // The function holds its own share of the list, so those waiting are told even if the device's
  // entry is removed or the control goes away in the meantime.
  return Continuation([device, waiting = waiting](DeviceControl* self) {
    const bool isConnected = self ? self->FinishConnecting(device) : device->IsConnected();
    // FinishConnecting has already let go of the list. A callback that asks for the same device
    // again thus starts a new list rather than adding to the one being walked.
    for (const WhenDone& tell : *waiting) tell(isConnected);
  });
}

// Records the outcome and returns what the waiting callers are told. That can be false for a
// device that is connected, when it is no longer known here.
bool DeviceControl::FinishConnecting(const std::shared_ptr<Device>& device) {
  const bool isConnected = device->IsConnected();
  Log("Connected %s", OkOrFailed(isConnected));
  const auto known = std::ranges::find(mDevices, device, &KnownDevice::device);
  if (known != mDevices.end()) known->whenConnected = nullptr;
  // Whoever has the devices by now has joined in, or will find it connected.
  if (!HasDevices()) return isConnected;
  if (known == mDevices.end()) return false;  // it was unplugged meanwhile
  known->isActive = isConnected;
  // Keeps ConnectNextDevice from trying a failing device over and over.
  known->isPassedBy = !isConnected;
  if (!isConnected) {
    device->SetDelegate({});
    return false;
  }
  if (IsOnUsb(*device)) {
    DeviceConnectionChanged(device);
    UpdateUsbRecord(device);
  }
  UpdateDocumentSourceID(device);
  return true;
}

// Works at once, and only for active devices. If the device fails to disconnect it stays active,
// so the call can be repeated.
bool DeviceControl::DisconnectDevice(std::shared_ptr<Device> device) {
  if (!IsActive(device)) return false;
  Log("Attempting to disconnect: " + device->GetLabel());
  const bool isDisconnected = device->Disconnect(true);
  Log("Disconnected %s", OkOrFailed(isDisconnected));
  if (isDisconnected) FinishDisconnecting(device);
  return isDisconnected;
}

void DeviceControl::FinishDisconnecting(const std::shared_ptr<Device>& device) {
  Know(device).isActive = false;
  DeviceConnectionChanged(device);
  UpdateUsbRecord(device);
}

void DeviceControl::ConnectBluetoothDevice(int deviceId, WhenDone whenDone) {
  ConnectWireless(Manager().GetDeviceForId(deviceId), std::move(whenDone));
}

void DeviceControl::ConnectBluetoothDevice(const std::string& address, WhenDone whenDone) {
  ConnectWireless(Manager().GetDeviceForAddress(address), std::move(whenDone));
}

// Connects a device that the manager knows. A device that is missing, connected or connecting
// gives false at once; one that is disconnecting is connected after that has ended.
void DeviceControl::ConnectWireless(const std::shared_ptr<Device>& device, WhenDone whenDone) {
  // One that is just being sent away comes back after that, unless it is sent away again.
  const auto connectThen = Continuation([device, whenDone](DeviceControl* self) {
    const bool comesBack = self && std::exchange(self->Know(device).comesBack, false);
    comesBack ? self->ConnectWireless(device, whenDone) : whenDone(false);
  });
  if (device && device->GetState() == DeviceState::DISCONNECTING &&
      device->BeginDisconnecting(connectThen)) {
    // This comes after BeginDisconnecting and is still in time: connectThen is posted to the loop,
    // so while this runs on the loop it cannot read the flag before it is set.
    Know(device).comesBack = true;
    return;
  }
  // One that is connected, or about to be, keeps its observer.
  if (!device || device->GetState() != DeviceState::DISCONNECTED) return whenDone(false);
  const auto finish = BeginConnecting(device, std::move(whenDone));
  const int32_t id = Manager().GetIdForDevice(device);
  // The manager connects by id here, but the rule is that of ConnectDevice: if it does not begin,
  // finish is called on the spot to answer everybody waiting.
  if (finish && !Manager().ConnectBluetoothDevice(id, finish)) finish();
}

void DeviceControl::DisconnectDevice(int deviceId, WhenDone whenDone) {
  DisconnectWireless(Manager().GetDeviceForId(deviceId), "id " + std::to_string(deviceId),
                     "is not a BT device", std::move(whenDone));
}

void DeviceControl::DisconnectDevice(const std::string& address, WhenDone whenDone) {
  DisconnectWireless(Manager().GetDeviceForAddress(address), "address '" + address + "'",
                     "is not BT device", std::move(whenDone));
}

// Takes any wireless device the manager knows, active or not, and refuses USB devices, which have
// their own overload. The name and the text are used only for the warning.
void DeviceControl::DisconnectWireless(const std::shared_ptr<Device>& device,
                                       const std::string& name, const char* notWireless,
                                       WhenDone whenDone) {
  if (!device || IsOnUsb(*device)) {
    Log(LogLevel::kWarning, "%s, %d: device for %s %s", "DisconnectDevice", __LINE__, name.c_str(),
        device ? notWireless : "not found");
    return whenDone(false);
  }
  device->SetDelegate({});
  const auto known = std::ranges::find(mDevices, device, &KnownDevice::device);
  // Calls off a reconnection that ConnectWireless has planned for the end of a disconnection; its
  // caller is then told false.
  if (known != mDevices.end()) known->comesBack = false;
  const auto finish = Continuation([whenDone](DeviceControl* self) {
    // The device could tell nobody of the end of its run.
    if (self) self->mDataCollection.EndLoggedRunIfOver();
    // Told even when the control has gone, since the disconnection itself is over.
    whenDone(true);
  });
  if (!Manager().DisconnectDevice(device, finish)) whenDone(false);
}

// ---- commands

std::string DeviceControl::GetHXLMap(int deviceId) {
  const auto device = Manager().GetDeviceForId(deviceId);
  return device ? device->SensorMap() : "";
}

bool DeviceControl::WriteDeviceAttributeValues(int deviceId,
                                               const std::vector<std::pair<int, double>>& values) {
  const auto device = Manager().GetDeviceForId(deviceId);
  if (!device) return false;
  Log("WriteAllDeviceAttributeValues: Executing on device %d", deviceId);
  // The change is announced only after a successful write; a failed one returns false without a
  // notification.
  if (!device->WriteDeviceAttributeValues(values, false)) return false;
  DeviceAttributesChanged(device);
  return true;
}

// ---- what devices report

void DeviceControl::OnDeviceInfoChanged(std::shared_ptr<Device> device) {
  Manager().UpdateDevice(device);
}

void DeviceControl::OnSpecSettingsUpdated(std::shared_ptr<Device> device) {
  // Each record that the manager has for the device is announced by the same method that handles
  // the manager's own updates, so listeners get one format for both.
  if (UsbDeviceDesc record; Manager().GetUsbDevice(device, record)) OnUsbDeviceUpdated(record);
  if (BluetoothDeviceDesc record; Manager().GetBluetoothDevice(device, record))
    OnBluetoothDeviceUpdated(record);
}

// On the loop, to come after the "sensor-ready" of the device's sensors.
void DeviceControl::OnChildEnumerationComplete(std::shared_ptr<Device> device) {
  RunOnLoop(&DeviceControl::ReportEnumeration, device);
}

void DeviceControl::ReportEnumeration(std::shared_ptr<Device> device) {
  pp::VarDictionary params;
  params.Set("id", Manager().GetIdForDevice(device));
  SendNotification("device-sensor-enum-completed", params);
}

void DeviceControl::OnCalibrationStepResult(std::shared_ptr<Device> device,
                                            std::shared_ptr<CalibrationStep> step) {
  // The result, like the input value below, leaves as a 32-bit integer, so a listener sees no
  // fraction.
  const auto value = SaturateCast<int32_t>(step->GetResultValue());
  pp::VarDictionary result;
  result.Set("value", value);
  result.Set("success", step->GetResultSuccess());
  if (const auto input = std::dynamic_pointer_cast<InputCalibrationStep>(step))
    result.Set("inputValue", SaturateCast<int32_t>(input->GetInputValue()));
  pp::VarDictionary params;
  params.Set("id", Manager().GetIdForDevice(device));
  params.Set("result", result);
  Log("step result %d, value %d", step->GetResultSuccess(), value);
  Notify("devmgr:calibration-step-result", params);
}

// Announces the error and then decides whether the device may stay connected. The text is set
// before two errors are mapped to more general ones, so errorStr keeps the detail that errorCode
// loses: CONNECT_DENIED is reported with its own text but with the code of CONNECT_FAILED.
void DeviceControl::OnDeviceError(Device& device, DeviceError error) {
  pp::VarDictionary params;
  params.Set("deviceType", toString(device.GetType()));
  params.Set("deviceName", device.GetUniqueId());
  params.Set("errorStr", toString(error));
  if (error == DeviceError::CONNECT_DENIED) error = DeviceError::CONNECT_FAILED;
  if (error == DeviceError::RUN_REFUSED) error = DeviceError::DROPPED_MEASUREMENT;
  params.Set("errorCode", static_cast<int32_t>(error));
  Notify("device-error", params);

  // RUN_REFUSED has become DROPPED_MEASUREMENT by now and so also leaves the device connected. Of
  // the remaining errors, a wireless device is disconnected after each, a USB device only after
  // COMMUNICATION_FAILED.
  if (error == DeviceError::BUFFER_OVERFLOW || error == DeviceError::DROPPED_MEASUREMENT ||
      error == DeviceError::REMOTE_LOGGING_RETRIEVAL_FAILED) {
    Log("Don't disconnect just because of an communication error.");
    device.SetError(DeviceError::NONE);
  } else if (const auto owned = device.weak_from_this().lock();
             owned && (!IsOnUsb(device) || error == DeviceError::COMMUNICATION_FAILED)) {
    // Never at once: the caller is in the middle of something with the device.
    mMessageLoop.PostWork(Task(&DeviceControl::DisconnectAfterError, owned));
  }
}

// A wireless device is only disconnected. A USB device is closed and, if its last rescue is long
// enough ago, opened again.
void DeviceControl::DisconnectAfterError(std::shared_ptr<Device> device) {
  if (!IsOnUsb(*device)) {
    DisconnectDevice(Manager().GetIdForDevice(device), [](bool) {});
    return;
  }
  SearchForDevices();  // a plug that was pulled may look the same
  // Goes on only with a device that its driver still lists after the search and that was active
  // and could be closed.
  if (IsLost(device) || !DisconnectDevice(device)) return;
  // One that fails again and again must not keep everybody waiting while it connects.
  constexpr double kRestSeconds = 30;
  // The limit belongs to the device, not to the control. After a rescue at 0 s, an error at 12 s
  // leaves the device disconnected by this method, while one at 31 s has it connected again.
  Deadline& nextRescue = Know(device).nextRescue;
  if (!nextRescue.HasPassed()) return;
  nextRescue = Deadline::In(kRestSeconds);
  ConnectDevice(device, [](bool) {});
}

void DeviceControl::DeviceAttributesChanged(std::shared_ptr<Device> device) {
  // The manager's record is brought up to date first, so that whoever reacts to the notification
  // finds the new state there.
  Manager().UpdateDevice(device);
  pp::VarDictionary params;
  SetUnlessEmpty(params, "deviceAttributes", device->GetDeviceAttributesArray());
  params.Set("deviceId", Manager().GetIdForDevice(device));
  Notify("devmgr:device-attributes-changed", params);
}

// Sends the manager's record of the device. A Bluetooth record replaces a USB one if there are
// both, and with neither the notification still goes out, with an empty dictionary.
void DeviceControl::DeviceConnectionChanged(std::shared_ptr<Device> device) {
  pp::VarDictionary params;
  if (UsbDeviceDesc record; Manager().GetUsbDevice(device, record)) params = record.GetDictionary();
  if (BluetoothDeviceDesc record; Manager().GetBluetoothDevice(device, record))
    params = record.GetDictionary();
  Notify("device-connection-changed", params);
}

// ---- what the device manager reports

void DeviceControl::OnBluetoothAvailable(bool available) {
  pp::VarDictionary params;
  params.Set("available", available);
  Notify("devmgr:bluetooth-available", params);
}

void DeviceControl::OnBluetoothDeviceAdded(const BluetoothDeviceDesc& record) {
  Notify("devmgr:bluetooth-device-discovered", record.GetDictionary());
}

void DeviceControl::OnBluetoothDeviceUpdated(const BluetoothDeviceDesc& record) {
  Notify("devmgr:bluetooth-device-updated", record.GetDictionary());
}

// Sends just enough to identify the device, not the full dictionary used when it is discovered or
// updated.
void DeviceControl::OnBluetoothDeviceRemoved(const BluetoothDeviceDesc& record) {
  pp::VarDictionary params;
  params.Set("id", record.id);
  params.Set("_name", record.deviceName);
  params.Set("_address", record.address);
  Notify("devmgr:bluetooth-device-removed", params);
}

void DeviceControl::OnUsbDeviceAdded(const UsbDeviceDesc& record) {
  Notify("devmgr:usb-device-added", record.GetDictionary());
}

void DeviceControl::OnUsbDeviceUpdated(const UsbDeviceDesc& record) {
  Notify("devmgr:usb-device-updated", record.GetDictionary());
}

// Listeners get the id alone, so they must have kept whatever else they need from the earlier
// notifications.
void DeviceControl::OnUsbDeviceRemoved(const UsbDeviceDesc& record) {
  pp::VarDictionary params;
  params.Set("id", record.id);
  Notify("devmgr:usb-device-removed", params);
}

}  // namespace qor
