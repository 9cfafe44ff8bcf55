#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/adapters/UsbDepartures.h"
#include "src/devices/DeviceInterface.h"
#include "src/sdk_shared/SensorRecord.h"

namespace qor {

class DeviceFenIO;

// The record of a gas chromatograph, which gives some of its fields a meaning of its own.
using tagGOrvelGCDDSRec = tagGSensorDDSRec;

// The driver of the older USB devices: the temperature probe, the one-port interface and the motion
// detector in the graphing application, the gas chromatograph in the instrument application.
class DeviceInterfaceFenIO : public DeviceInterface {
 public:
  DeviceInterfaceFenIO() : DeviceInterface(DeviceInterfaceType::FENIO) {}

  bool Init() override;
  void Uninit() override;
  void EnableLogging(bool on) override;

  // A device that was unplugged since the last search is removed, also if it is back already: then
  // a new one takes its place.
  void SearchForDevices() override;
  // Appends the attached devices of one type.
  void SearchForDevices(DeviceType type, std::vector<DeviceDesc>& found);
  std::shared_ptr<Device> CreateDevice(DeviceDesc description) override;

  bool ConnectDevice(Device& device) override;
  bool DisconnectDevice(Device& device) override;
  bool LockDevice(Device& device) override;
  bool UnlockDevice(Device& device) override;

  bool IsSensorSupported(const DeviceChild& channel,
                         std::shared_ptr<const SensorInfo> info) const override;
  // The channel's manual id while nothing identifies itself; -1 when the device didn't answer.
  int QuerySensorId(DeviceChild& channel) override;

  // Times count in the period that was asked for, unless the device's own is more than 0.1 % off.
  bool PrepareCollection(Device& device) override;
  bool IsAnswering(Device& device) override;
  bool StartCollection(Device& device) override;
  bool StopCollection(Device& device) override;
  // Their raw values are volts, or metres.
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records, int max) override;

  // ---- The gas chromatograph (DeviceInterfaceFenIO_GC.cpp). It has no commands of its own: the
  // host writes what it wants into its record, and reads there how it is doing.

  bool GetGCDeviceInfo(Device& device, GCDeviceInfo& info) override;

  // These open a configuring section, so they fail while the device measures.
  bool CheckGCReady(Device& device, bool& ready, double& temperature, double& pressure) override;
  bool SetGCHeatProfile(Device& device, const GCHeatProfile& profile) override;
  bool ClearGCHeatProfile(Device& device) override { return StopGCCollection(device); }
  bool StopGCCollection(Device& device);

  // ---- offered, but not called here

  bool StartGCCollection(Device& device);

 private:
  void ReadIdentity(Device& device, void* handle) const;

  void IdentifyGC(DeviceFenIO& device) const;
  std::optional<tagGOrvelGCDDSRec> GetGCSensorDDS(Device& device) const;
  bool WriteGCSensorDDS(Device& device, const tagGOrvelGCDDSRec& record) const;
  bool WriteGCCommand(Device& device, std::string_view command) const;

  UsbDepartures mDepartures;
};

}  // namespace qor
