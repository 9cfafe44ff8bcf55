#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/collection/ClientReports.h"
#include "src/collection/DataCollection.h"
#include "src/collection/DeviceManagerDelegate.h"
#include "src/devices/DeviceDelegate.h"
#include "src/host/MessageLoop.h"
#include "src/host/Var.h"
#include "src/platform/Clock.h"
#include "src/sensors/SensorDelegate.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"

namespace qor {

class CVSProfile;
struct GCHeatProfile;
struct SpecSettings;

// Runs the work on the loop: at once when the caller is on it, posted otherwise. Posted work must
// own what it uses; an exception that leaves it is logged.
void PostWork(const pp::MessageLoop& loop, std::function<void()> work);

// An experiment's hand on the devices: which are known, which are connected and why, their sources
// in the document, and the client's commands to them and to their sensors. The middle storey of
// DataCollectionController.
//
// Operations run on the experiment's loop unless they say otherwise; events arrive on the thread
// where they happen.
class DeviceControl : public ClientReports,
                      public SensorWorldDelegate,
                      public DeviceManagerDelegate,
                      public DeviceDelegate,
                      public SensorDelegate {
 public:
  // ---- events of devices

  // These two do their work on the loop.
  void OnDeviceAdded(std::shared_ptr<Device> device) override;
  void OnDeviceRemoved(std::shared_ptr<Device> device) override;

  void OnDeviceInfoChanged(std::shared_ptr<Device> device) override;
  void OnChildEnumerationComplete(std::shared_ptr<Device> device) override;
  void OnCalibrationStepResult(std::shared_ptr<Device> device,
                               std::shared_ptr<CalibrationStep> step) override;
  void OnSpecSettingsUpdated(std::shared_ptr<Device> device) override;
  // A wireless device is disconnected, unless the error has only cost measurements. One on USB that
  // doesn't answer any more is connected again, but not twice in a short time.
  void OnDeviceError(Device& device, DeviceError error) override;

  void OnBluetoothAvailable(bool available) override;
  void OnBluetoothDeviceAdded(const BluetoothDeviceDesc& record) override;
  void OnBluetoothDeviceRemoved(const BluetoothDeviceDesc& record) override;
  void OnBluetoothDeviceUpdated(const BluetoothDeviceDesc& record) override;
  void OnUsbDeviceAdded(const UsbDeviceDesc& record) override;
  void OnUsbDeviceRemoved(const UsbDeviceDesc& record) override;
  void OnUsbDeviceUpdated(const UsbDeviceDesc& record) override;

  // ---- devices. A device id is that of the device manager, here and below; an unknown one gives
  // false.

  void SearchForDevices();

  // Connects the known devices that the application takes without being asked, one after the other.
  // Unless forced, only while that is allowed; in Ramsett it always is. One that fails is passed by
  // from then on, until it is plugged in again, searched for by force, or another experiment gets
  // the devices. The loop doesn't wait: the function is called on it in the end.
  void ReconfigDeviceAutoConnect(bool force, std::function<void()> whenDone = {});
  void CanConfigure(bool allowed);
  void DisableDeviceAutoConnect() { CanConfigure(false); }

  // Give connected devices their sources in the document, and switch their channels to match it.
  void LoadSources();
  void UpdateDocumentSourceID(std::shared_ptr<Device> device);

  // An active device was connected for this experiment; it isn't connected automatically again.
  bool IsActive(std::shared_ptr<Device> device) const;
  // Hears on the loop, once, whether the device is connected now, or disconnected. The loop works
  // on meanwhile.
  using WhenDone = std::function<void(bool isDone)>;
  void ConnectDevice(std::shared_ptr<Device> device, WhenDone whenDone);
  // Wireless devices, at the user's wish.
  void ConnectBluetoothDevice(int deviceId, WhenDone whenDone);
  void ConnectBluetoothDevice(const std::string& address, WhenDone whenDone);
  void DisconnectDevice(int deviceId, WhenDone whenDone);
  void DisconnectDevice(const std::string& address, WhenDone whenDone);
  // For a USB device that is gone or has failed, which doesn't take long: the loop waits.
  bool DisconnectDevice(std::shared_ptr<Device> device);

  // Tell the client.
  void DeviceAttributesChanged(std::shared_ptr<Device> device);
  void DeviceConnectionChanged(std::shared_ptr<Device> device);

  // The text of the device's map; empty without one.
  std::string GetHXLMap(int deviceId);
  bool WriteDeviceAttributeValues(int deviceId, const std::vector<std::pair<int, double>>& values);

  // ---- the simple simulated device

  void EnableSoftDevice();
  void DisableSoftDevice();
  // Put the sensor with this auto id on the first free channel of each such device, or take it off.
  void EnableSoftSineWaveSensor(int sensorTypeId);
  void DisableSoftSineWaveSensor(int sensorTypeId);
  // The same from "sensorTypeId", "frequency", "amplitude" and "offset"; false without the first.
  bool EnableAndConfigureSoftSineWaveSensor(const pp::VarDictionary& params);
  // The chromatograph's sensor, in Lowdry.
  void EnableSoftSensor();

  // ---- instruments

  // A profile goes into the document whatever the device says; when that takes it, a time-based run
  // lasts as long as the profile.
  bool SetGCHeatProfile(int deviceId, const GCHeatProfile& profile);
  bool SetCVSProfile(int deviceId, const CVSProfile& profile);
  bool ClearGCHeatProfile(int deviceId);
  bool IsGCReadyToCollect(int deviceId, bool& ready, double& temperature, double& pressure);
  // "internal" or "external". True without an instrument: one that comes tells which it has.
  bool SetCVSElectrodeType(int deviceId, const std::string& type);
  // Sets "ranges", "defaults" and "persisted". Always true.
  bool GetInstrumentProfiles(int deviceId, pp::VarDictionary& profiles);

  // A spectrometer is named by one of its sensors.
  bool SetSensorSelectedWavelength(int sensorId, double wavelength);

  // ---- calibration, and the settings of a sensor

  // These commands on a device's own procedures wait for it. Any thread.
  static bool StartCalibrationProcess(int deviceId, int processId);
  static bool StopCalibrationProcess(int deviceId, int processId, bool keep);
  static bool ResetFactoryCalibration(int deviceId);
  static bool UsingFactoryCalibration(int deviceId);
  static bool StartCalibrationStep(int deviceId, int processId, int stepId, double inputValue);
  static bool UpdateCalibrationStep(int deviceId, int processId, int stepId, double inputValue);
  static bool StopCalibrationStep(int deviceId, int processId, int stepId, bool keep);

  bool CalculateCoeffsFromPoints(int sensorId, const std::vector<double>& voltages,
                                 const std::vector<double>& references,
                                 std::vector<double>& coefficients);
  bool SetSensorCalibration(int sensorId, const std::vector<double>& coefficients);
  bool SaveSensorCalibrationToDDS(int sensorId, const std::string& units, int page,
                                  bool makeDefault);
  pp::VarDictionary GetSensorCalibrationSaveParams(int sensorId);
  bool SetSensorZero(int sensorId, double value);
  bool SetSensorReverse(int sensorId);
  bool SetSensorModeX4(int sensorId, bool on);
  bool SetSensorZeroOnCollect(int sensorId, bool on);

  void OnSensorCalibrationChanged(std::shared_ptr<Sensor> sensor) override;
  void OnPropertiesChanged(Sensor& sensor) override;
  void SensorPropertiesChanged(std::shared_ptr<Sensor> sensor) { OnPropertiesChanged(*sensor); }

  // ---- offered, but not called here

  void SpecTakeDarkReference2(int sensorId);
  // The driver's result; 2 when it couldn't be asked.
  int SpecCalibrate(int sensorId, int& out);
  bool SpecSetSettings(int sensorId, const SpecSettings& settings);

  void SetSpectrumDataMode(SpectrumDataMode mode);

 protected:
  DeviceControl(const pp::MessageLoop& loop, Experiment& experiment)
      : ClientReports(experiment), mDataCollection(experiment), mMessageLoop(loop) {}
  ~DeviceControl() = default;

  // A reference to this object that keeps its experiment alive, and with it everything that an
  // event may touch. Hand these to observed objects and to work on the loop, never the pointer that
  // DataCollectionController::Create returns: that one is the experiment's own. Only from Init()
  // on; null once the last user has let go of the experiment.
  std::shared_ptr<DeviceControl> shared_from_this();
  std::weak_ptr<DeviceControl> weak_from_this() { return shared_from_this(); }

  // Work for the loop that calls an operation with copies of the arguments, unless the experiment
  // has begun to close by then.
  template <class Class, class... Parameters, class... Arguments>
  std::function<void()> Task(void (Class::*operation)(Parameters...), Arguments... arguments) {
    return [control = weak_from_this(), operation, arguments...] {
      if (const auto self = control.lock(); self && !self->mClosing)
        (static_cast<Class&>(*self).*operation)(arguments...);
    };
  }
  // At once when the caller is on the loop.
  template <class Operation, class... Arguments>
  void RunOnLoop(Operation operation, Arguments... arguments) {
    PostWork(mMessageLoop, Task(operation, std::move(arguments)...));
  }
  // The same for an answer that somebody waits for: called on any thread, it has the loop do the
  // work in any case, without `self` once the experiment has begun to close.
  std::function<void()> Continuation(std::function<void(DeviceControl* self)> work);
  // From now on no task runs any more.
  void BeginClosing() { mClosing = true; }
  bool IsClosing() const { return mClosing; }

  // Whether this experiment has the devices; the factory says so.
  bool HasDevices() const;
  std::vector<std::shared_ptr<Device>> GetDevices() const;
  std::vector<std::shared_ptr<Device>> GetActiveDevices() const;
  // Those that went while no experiment listened, or another one.
  void RemoveLostDevices();
  void ForgetDevices() { mDevices.clear(); }

  DataCollection mDataCollection;

 private:
  struct KnownDevice {
    std::shared_ptr<Device> device;
    bool isActive = false;
    bool isPassedBy = false;  // it has failed to connect
    bool comesBack = false;   // to be connected again as soon as it is disconnected
    std::shared_ptr<std::vector<WhenDone>> whenConnected = nullptr;  // while it is connecting
    uint32_t sourceId = 0;  // in this document; the device itself knows only the newest one's
    Deadline nextRescue = Deadline::At(0);  // before that it isn't connected again after an error
  };

  void AddDevice(std::shared_ptr<Device> device);
  void RemoveDevice(std::shared_ptr<Device> device);
  void DisconnectAfterError(std::shared_ptr<Device> device);
  void ReportEnumeration(std::shared_ptr<Device> device);
  // Null for an unknown device.
  const KnownDevice* Find(const std::shared_ptr<Device>& device) const;
  uint32_t GetSourceId(const std::shared_ptr<Device>& device) const;
  // The device is known from now on.
  KnownDevice& Know(const std::shared_ptr<Device>& device);
  void QueueReconfigureDevices();
  void RunQueuedReconfiguration();
  void ConnectNextDevice(bool force, std::function<void()> whenDone);
  void ConnectWireless(const std::shared_ptr<Device>& device, WhenDone whenDone);
  // What is to be called, on any thread, when the device is connected or has failed to. Empty when
  // that is awaited already.
  std::function<void()> BeginConnecting(const std::shared_ptr<Device>& device, WhenDone whenDone);
  bool FinishConnecting(const std::shared_ptr<Device>& device);
  // `name` and `notWireless` word the warnings.
  void DisconnectWireless(const std::shared_ptr<Device>& device, const std::string& name,
                          const char* notWireless, WhenDone whenDone);
  void FinishDisconnecting(const std::shared_ptr<Device>& device);
  uint32_t ClaimSource(const Device& device) const;
  // In student mode only a device that the document has something for.
  bool IsRequired(const std::shared_ptr<Device>& device) const;
  void SetSourceId(const std::shared_ptr<Device>& device, uint32_t sourceId);
  void BindToSource(const std::shared_ptr<Device>& device, uint32_t sourceId);
  // Null for a sensor of another experiment, whose document may have given it the same id.
  std::shared_ptr<Sensor> FindSensor(int sensorId) const;
  std::shared_ptr<Device> FindSpectrometer(int sensorId) const;

  const pp::MessageLoop mMessageLoop;
  std::atomic<bool> mClosing{false};
  std::atomic<bool> mDeviceAutoConnect{true};
  bool mIsReconfigurationQueued = false;
  std::vector<KnownDevice> mDevices;  // the loop's own, in the order in which they were found
};

}  // namespace qor
