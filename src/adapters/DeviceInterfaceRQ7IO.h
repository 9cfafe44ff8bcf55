#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <typeinfo>
#include <vector>

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/adapters/UsbDepartures.h"
#include "src/devices/DeviceInterface.h"
#include "src/sensors/DriverRoles.h"

namespace qor {

class DeviceRQ7IO;
struct Playback;
struct PlaybackResult;

// The driver of the newer family, on USB and Bluetooth LE, and of heart-rate monitors. It has no
// thread, and knows the library only by its flat functions and records. Operations on a device that
// is closed, or isn't a DeviceRQ7IO, fail.
//
// It has a source file for each theme.
class DeviceInterfaceRQ7IO final : public DeviceInterface, public BluetoothScanner {
 public:
  DeviceInterfaceRQ7IO() : DeviceInterface(DeviceInterfaceType::RQ7IO) {}

  // ---- life and search

  bool Init() override;
  void Uninit() override;
  void EnableLogging(bool on) override;

  // A USB device that was unplugged since the last search is replaced, also if it is back.
  void SearchForDevices() override;
  std::shared_ptr<Device> CreateDevice(DeviceDesc description) override;

  bool StartBluetoothDiscovery() override;
  bool StopBluetoothDiscovery() override;
  int NumScannedBleDevices() override;
  std::vector<std::string> ScannedBleDevices() override;

  // ---- connection; opening and closing are in _Connect.cpp

  // What a device refuses to tell is left out, but one that falls silent isn't connected.
  bool ConnectDevice(Device& device) override;
  bool DisconnectDevice(Device& device) override;
  bool LockDevice(Device& device) override;
  bool UnlockDevice(Device& device) override;

  bool Identify(Device& device) override;
  bool CanIdentify(Device&) override { return true; }
  void CheckBattery(Device& device) override;
  // Stores the enabled channels in a connected device whose map asks for that.
  bool SavePreferences(Device& device) override;

  // A failure of remote logging closes the device, and is reported as one of communication.
  void SignalError(Device& device, DeviceError error);

  // ---- collecting: _Collection.cpp

  bool IsSensorSupported(const DeviceChild&, std::shared_ptr<const SensorInfo>) const override {
    return true;
  }
  int QuerySensorId(DeviceChild& channel) override;

  // A run that is too fast to be sent as it goes is recorded by a device that can, and read
  // afterwards. One that is reserved for a logged run is left alone: no run can be prepared, and
  // for live readouts these three succeed and send nothing. Only a fast run that was cut off makes
  // room for the next one, where the client offers no logging.
  bool PrepareCollection(Device& device) override;
  bool IsAnswering(Device& device) override;
  bool StartCollection(Device& device) override;
  bool StopCollection(Device& device) override;

  // At most 10,000 at a time.
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override;
  // -1 when none is waiting.
  int GetRawMeasurements(DeviceChild& channel, int* counts, long long* times, int max) override;

  // ---- runs that a device records by itself: _Finite.cpp

  // Arms the device. False when it has no room for the run; one that fails to arm is closed.
  bool PrepareFiniteCollection(Device& device, const CollectionParams& params, bool remote);
  // True also when there is nothing to clear.
  bool ClearFiniteCollection(Device& device);

  bool CanLog(Device& device, const CollectionParams& params) override;
  // By offline logging, or else as a finite collection, which starts at once.
  bool PrepareRemoteLogging(Device& device, const CollectionParams& params, bool remote) override;
  // A run is deleted only when it has arrived whole. Of a finite one, a part counts as success.
  bool RetrieveRemoteData(Device& device, int run, bool deleteAfter) override;
  bool DeleteRemoteData(Device& device) override;

  // ---- attributes: _Attributes.cpp

  bool ReadDeviceAttributeValue(Device& device,
                                std::shared_ptr<DeviceAttribute> attribute) override;
  // False when the device refuses the value. An attribute that it doesn't have, or that can't be
  // written, is passed over.
  bool WriteDeviceAttributeValue(Device& device, std::shared_ptr<DeviceAttribute> attribute,
                                 double& value, bool force) override;

  // ---- calibration: _Calibration.cpp

  bool StartCalibrationProcess(Device& device,
                               std::shared_ptr<CalibrationProcess> process) override;
  bool ExecuteCalibrationStep(Device& device, std::shared_ptr<CalibrationProcess> process,
                              std::shared_ptr<CalibrationStep> step) override;
  bool RestartCalibrationStep(Device& device, std::shared_ptr<CalibrationProcess> process,
                              std::shared_ptr<CalibrationStep> step) override;
  // A calibration that the device hasn't finished after two minutes is discarded.
  bool StopCalibrationProcess(Device& device, std::shared_ptr<CalibrationProcess> process,
                              bool save) override;
  bool ResetFactoryCalibration(Device& device) override;

  // ---- instruments: _Profiles.cpp. Any thread; what is read is what the attributes hold

  bool GetGCDeviceInfo(Device& device, GCDeviceInfo& info) override;
  // From then on the oven is watched, until it is found ready or the profile is cleared.
  bool SetGCHeatProfile(Device& device, const GCHeatProfile& profile) override;
  bool CheckGCReady(Device& device, bool& ready, double& temperature, double& pressure) override;
  bool ClearGCHeatProfile(Device& device) override;

  bool GetCVSProfileRanges(Device& device, CVSProfileRanges& ranges) override;
  // Always true. The profile stays as it is when the device's mode isn't known.
  bool GetCVSProfile(Device& device, CVSProfile& profile) override;
  bool SetCVSProfile(Device& device, const CVSProfile& profile) override;
  bool GetCVSElectrodeType(Device& device, CVSElectrodeType& type) override;
  bool SetCVSElectrodeType(Device& device, CVSElectrodeType type) override;

  // ---- offered, but not called here

  bool IsBluetoothSupported() const { return true; }
  // Told by the serial number.
  static bool DeviceHasSTMicro(const Device& device);

 private:
  static constexpr int kElectrodeType = 15;  // an attribute of a voltammetry instrument

  struct Listing {
    std::string name;
    std::string friendlyName;
    int32_t signal = 0;
  };

  std::vector<Listing> List(std::span<const uint32_t> libraryTypes, uint32_t transport);

  bool Open(DeviceRQ7IO& device);
  void ReadIdentity(DeviceRQ7IO& device);
  // Returns the flags of the status; 0 when the device doesn't tell it.
  uint8_t ReadStatusAndChannels(DeviceRQ7IO& device);
  // Returns the channels of a run that the device logs or holds; else 0.
  uint32_t ReadOfflineState(DeviceRQ7IO& device, uint8_t statusFlags);
  void SetUpChannel(DeviceRQ7IO& device, int number, uint32_t availableMask);
  void ReadHXLMap(DeviceRQ7IO& device);

  // Sends a command every 20 ms for as long as `goOn` says so of its response. Answers 0, the
  // failure of an exchange, or -1 when the time is up (0: never) or the device is to disconnect.
  template <class Response>
  int BusyWait(DeviceRQ7IO& device, RQ7IOCommand command, int timeoutMs,
               const std::function<bool(const Response&)>& goOn) {
    TraceLog("RQ7IO BusyWait: command = 0x%x, response type = %s", command,
             typeid(Response).name());
    Response response;
    return BusyWait(
        device, command, {}, RQ7IO_wire::BytesOf(response), timeoutMs,
        [&] { return goOn(response); }, 20);
  }
  int BusyWait(DeviceRQ7IO& device, RQ7IOCommand command, std::span<const uint8_t> payload,
               std::span<uint8_t> response, int timeoutMs, const std::function<bool()>& goOn,
               int intervalMs);

  bool StartMeasurements(DeviceRQ7IO& device, uint32_t channelMask);
  // For a device that is armed: it records as soon as it is disconnected.
  bool StartFiniteLogging(DeviceRQ7IO& device);

  // False when the device was lost over it.
  bool ReadFiniteState(DeviceRQ7IO& device);
  // Lets a run that the device is recording come to its end, or ends it, and updates the status.
  void AwaitFastRun(DeviceRQ7IO& device, RQ7IOFiniteStatus& status);
  // For a device that records a run: whether its samples may be on their way.
  bool FetchFiniteRunIfComplete(DeviceRQ7IO& device);
  // Reports a fast run whose samples have stopped coming, and keeps it on the device.
  void EndFastRun(DeviceRQ7IO& device);
  // Also one that the device is to be sent away for.
  bool EraseFiniteRun(DeviceRQ7IO& device);
  bool WaitUntilArmed(DeviceRQ7IO& device);
  bool FetchCachedFiniteCollectionParams(DeviceRQ7IO& device);
  bool RetrieveFiniteRun(DeviceRQ7IO& device, bool deleteAfter);
  // Empty when nothing arrived, or the device didn't start or stop the playback.
  std::optional<PlaybackResult> RetrieveFiniteData(DeviceRQ7IO& device, const Playback& playback);

  bool DiscoverDeviceAttributes(DeviceRQ7IO& device);

  bool GetCalibrationInfo(DeviceRQ7IO& device);
  void DiscoverCalibrationSteps(DeviceRQ7IO& device);
  void DiscoverCalibrationStepInfo(DeviceRQ7IO& device, CalibrationProcess& process, int index,
                                   std::shared_ptr<CalibrationStep>& current);
  // Runs the rest of the device's procedure. False when that doesn't end.
  bool CalibrationTurnCrank(DeviceRQ7IO& device);
  void AdoptStoredCalibration(DeviceRQ7IO& device);

  std::atomic<RQ7IO_LIBRARY_HANDLE> mLibrary{nullptr};
  UsbDepartures mDepartures;
};

}  // namespace qor
