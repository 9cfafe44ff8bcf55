#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "src/devices/CollectionParams.h"
#include "src/devices/DeviceTypes.h"
#include "src/devices/InstrumentProfile.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalibrationProcess;
class CalibrationStep;
class Data;
class Device;
class DeviceAttribute;
class DeviceChild;
class SensorInfo;

// A device that a search has found.
struct DeviceDesc {
  DeviceType type = DeviceType::SOFT;
  std::string name;  // unique within its driver
  int32_t rssi = 0;
};

// What the user sets on a spectrometer.
struct SpecSettings {
  int32_t customRangeMin = 0;
  int32_t customRangeMax = 0;
};

// A driver: finds the devices of one family, lists them and does everything that touches their
// hardware. Where it lacks a feature it keeps the answer given here.
//
// Hold it by a shared pointer: its devices then keep it alive. The list holds the devices in turn,
// so whoever is done with a driver calls Shutdown.
//
// Operations on a device come from the device's own thread, or from the thread that has it inside a
// configuring section or a retrieval. The operations on the list are for any thread.
class DeviceInterface : public std::enable_shared_from_this<DeviceInterface> {
 public:
  using Devices = std::vector<std::shared_ptr<Device>>;

  explicit DeviceInterface(DeviceInterfaceType type) : mInterfaceType(type) {}
  virtual ~DeviceInterface();

  // ---- life

  virtual bool Init() = 0;
  virtual void Uninit() = 0;
  virtual void Reset() {}
  // Disconnects all devices, calls Uninit and empties the list. No thread of a device is left.
  void Shutdown() EXCLUDES(mDeviceListMutex);

  // Switches the trace of the library below the driver.
  virtual void EnableLogging(bool on);
  // Switches the driver's own trace: debug lines that begin with its family's name.
  void EnableTrace(bool on) { mTraceEnabled = on; }
  bool IsTraceEnabled() const { return mTraceEnabled; }
  void TraceLog(const std::string& text) const;
  void TraceLog(const char* format, ...) const __attribute__((format(printf, 2, 3)));

  // ---- the list of devices

  // Hands all that it finds to UpdateDeviceList.
  virtual void SearchForDevices() = 0;
  // A new device from Device::Create, not connected; null when there can be none.
  virtual std::shared_ptr<Device> CreateDevice(DeviceDesc description) = 0;

  // Creates the devices whose names are new, removes those that are missing (but no wireless
  // spectrometer), and tells the sensor world of both.
  void UpdateDeviceList(const std::vector<DeviceDesc>& found) EXCLUDES(mDeviceListMutex);
  Devices GetDevices() const EXCLUDES(mDeviceListMutex);
  // Calls the function with the list locked: it must call nothing that waits or reports. Who adds
  // or removes a device this way tells the sensor world afterwards.
  void AccessDeviceList(const std::function<void(Devices&)>& function) EXCLUDES(mDeviceListMutex);
  void DeviceAdded(std::shared_ptr<Device> device);
  void DeviceRemoved(std::shared_ptr<Device> device);

  // Announces the devices to a new experiment.
  void PopulateExperiment(unsigned experimentId) EXCLUDES(mDeviceListMutex);
  // Also those that have left the list while somebody still holds them.
  void DisconnectAllDevices();

  // ---- connection

  // Opens the device, locked for the calling thread, and describes it: channels, info, attributes,
  // calibration processes. Each call that succeeds is followed by one of DisconnectDevice.
  virtual bool ConnectDevice(Device&) = 0;
  virtual bool DisconnectDevice(Device&) = 0;
  // Take and give back the exclusive hold of the calling thread.
  virtual bool LockDevice(Device&) = 0;
  virtual bool UnlockDevice(Device&) = 0;

  virtual bool SavePreferences(Device&) { return true; }
  // Reports with Device::SetBattery.
  virtual void CheckBattery(Device&) {}
  virtual bool Identify(Device&) { return false; }
  virtual bool CanIdentify(Device&) { return false; }

  // ---- sensors

  virtual bool IsSensorSupported(const DeviceChild&, std::shared_ptr<const SensorInfo>) const = 0;
  // The auto id of what is plugged in; 0 for nothing.
  virtual int QuerySensorId(DeviceChild&) = 0;
  virtual bool ResetChannel(DeviceChild&) { return true; }

  // ---- collecting

  // Sets the device up from Device::GetCollectionParams.
  virtual bool PrepareCollection(Device&) = 0;
  // Whether the device answers just now, and isn't busy. Asked after a preparation that failed.
  virtual bool IsAnswering(Device&) { return true; }
  virtual bool StartCollection(Device&) = 0;
  virtual bool StopCollection(Device&) = 0;
  // Both deliver up to `max` measurements and answer how many: new records, or, for a device that
  // uses raw measurements, readings for the channel's ProcessMeasurements.
  virtual int GetMeasurements(DeviceChild&, std::shared_ptr<Data>* /*records*/, int /*max*/) {
    return 0;
  }
  virtual int GetRawMeasurements(DeviceChild&, int* /*counts*/, long long* /*times*/, int /*max*/) {
    return 0;
  }

  // ---- logging on the device; called on the loop, and all but the first outside any section

  // Whether the device agrees to record such a run. The one that it holds stays.
  virtual bool CanLog(Device&, const CollectionParams&) { return false; }
  virtual bool PrepareRemoteLogging(Device&, const CollectionParams&, bool) { return false; }
  // Leaves the run with each channel (DeviceChild::SetRemoteData), and deletes the device's copy
  // only when DeviceHost::TakeLoggedRun has taken it from there.
  virtual bool RetrieveRemoteData(Device&, int /*run*/, bool /*deleteAfter*/) { return false; }
  virtual bool DeleteRemoteData(Device&) { return false; }

  // ---- attributes

  virtual bool ReadDeviceAttributeValue(Device&, std::shared_ptr<DeviceAttribute>) { return false; }
  // The attribute is null when the device has none with the id that was asked for. With `force` a
  // value is sent even if it hasn't changed.
  virtual bool WriteDeviceAttributeValue(Device&, std::shared_ptr<DeviceAttribute>,
                                         double& /*value*/, bool /*force*/) {
    return false;
  }

  // ---- calibration processes

  virtual bool StartCalibrationProcess(Device&, std::shared_ptr<CalibrationProcess>) {
    return false;
  }
  // Reports with CalibrationStep::SetResultValue. A step that fails is tried again.
  virtual bool ExecuteCalibrationStep(Device&, std::shared_ptr<CalibrationProcess>,
                                      std::shared_ptr<CalibrationStep>) {
    return false;
  }
  // Whether an executed step is to be run once more.
  virtual bool RestartCalibrationStep(Device&, std::shared_ptr<CalibrationProcess>,
                                      std::shared_ptr<CalibrationStep>) {
    return false;
  }
  virtual bool StopCalibrationProcess(Device&, std::shared_ptr<CalibrationProcess>, bool /*save*/) {
    return false;
  }
  virtual bool ResetFactoryCalibration(Device&) { return false; }

  // ---- spectrometers

  static constexpr int kCannotCalibrate = 2;
  virtual int Calibrate(Device&, int&) { return kCannotCalibrate; }

  // ---- instruments

  virtual bool GetGCDeviceInfo(Device&, GCDeviceInfo&) { return false; }
  virtual bool CheckGCReady(Device&, bool& /*ready*/, double& /*temperature*/,
                            double& /*pressure*/) {
    return false;
  }
  virtual bool SetGCHeatProfile(Device&, const GCHeatProfile&) { return false; }
  virtual bool ClearGCHeatProfile(Device&) { return false; }
  virtual bool GetCVSProfileRanges(Device&, CVSProfileRanges&) { return false; }
  virtual bool GetCVSProfile(Device&, CVSProfile&) { return false; }
  virtual bool GetCVSElectrodeType(Device&, CVSElectrodeType&) { return false; }
  virtual bool SetCVSProfile(Device&, const CVSProfile&) { return false; }
  virtual bool SetCVSElectrodeType(Device&, CVSElectrodeType) { return false; }

  // ---- offered, but not called here

  virtual void DeviceUpdated(std::shared_ptr<Device>) {}

  void ClearUnconnectedBLEDevicesFromList() EXCLUDES(mDeviceListMutex);

  virtual void TakeDarkReference(Device&) {}
  virtual void PrepareForCalibrate(Device&) {}
  virtual bool SetSpecSettings(Device&, SpecSettings) { return false; }
  virtual bool SetSpectrumMode(Device&, SpectrumDataMode) { return false; }

 private:
  // Takes the devices that the function picks off the list, and answers them.
  Devices TakeDevices(const std::function<bool(const Device&)>& pick) EXCLUDES(mDeviceListMutex);

  const DeviceInterfaceType mInterfaceType;
  std::atomic<bool> mTraceEnabled{false};

  mutable Mutex mDeviceListMutex;
  Devices mDevices GUARDED_BY(mDeviceListMutex);  // in the order in which they were found
};

}  // namespace qor
