#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/devices/Device.h"
#include "src/sensors/HXLMapParser.h"

namespace qor {

class Data;
class Soft2Channel;
class Soft2ChannelTRBO;
class Soft2Funcs;

// A configurable simulated device: all its channels are Soft2Channels. It delivers as many samples
// as a real one would have measured since its start. Any thread.
class DeviceSoft2 : public Device {
 public:
  // The driver's number for it, as text.
  std::string GetUniqueId() const override { return std::to_string(mNumber); }

  // {"channels": [...]}, with an entry of Soft2Funcs for each channel. Setting passes over what has
  // another form.
  pp::VarDictionary GetDeviceConfig() const;
  void SetDeviceConfig(const pp::VarDictionary& config);

  // See Soft2Channel.
  void Freeze(int index);
  void Unfreeze();

  // With remoteLogging a device that is ready for it logs instead of measuring live; false when it
  // isn't ready. Stopping completes the log.
  bool StartCollecting();
  bool StopCollecting();
  int GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* out, int max);

  // ---- logging on the device. What is logged stays until it is deleted, or the next run prepared.

  // False for a device that can't log, or has started to, and for a run with a trigger.
  bool PrepareOfflineCollection(const CollectionParams& params);
  int GetNumberOfOfflineRuns() const override;
  // Gives each channel its log as remote data. False when nothing is logged.
  bool RetrieveOfflineData(bool deleteAfter);
  // The same with `count` samples at most for the channels of the mask, and none for the others.
  bool RetrieveOfflineData(uint32_t channelMask, size_t count);
  bool DeleteOfflineData();
  pp::Var GetOfflineCollectionStatusDictionary() const override;

 protected:
  DeviceSoft2(DeviceType type, const std::string& orderCode, const std::string& name, int number,
              DeviceInterface& driver);

 private:
  std::vector<Soft2Channel*> Channels() const;
  bool MoveTo(OfflineLoggingStatus status);

  const int mNumber;
  std::atomic<double> mStartTime{0};  // by the Clock
  std::atomic<double> mLoggingPeriod{0.5};
};

// A single probe: one channel, with the sensor that has this auto id in the sensor map.
class DeviceSoft2Simple : public DeviceSoft2 {
 public:
  DeviceSoft2Simple(DeviceType type, const std::string& orderCode, const std::string& name,
                    int number, DeviceInterface& driver, int autoId, const Soft2Funcs& waveform);
};

// A device of the newer family, after the built-in map of its order code. Only these can log.
class DeviceSoft2HXL : public DeviceSoft2 {
 public:
  // Throws std::out_of_range when there is no such map.
  DeviceSoft2HXL(DeviceType type, const std::string& orderCode, const std::string& name, int number,
                 DeviceInterface& driver);

  bool HasUserConfigurableChannels() const override { return true; }
  uint32_t GetDefaultChannelMask() const override { return mMap.GetDefaultChannelMask(); }
  std::string SensorMap() const override { return mMap.GetSoftSensorMap(); }
  double SensorMapVersion() const override { return mMap.GetMapVersion(); }

 private:
  void InitChannels();

  const HXLMapParser mMap;
};

// The handheld logger, into whose five sockets the client plugs sensors of the sensor map.
class DeviceSoft2TRBO : public DeviceSoft2 {
 public:
  DeviceSoft2TRBO(DeviceType type, const std::string& orderCode, int number,
                  DeviceInterface& driver);

  static bool ChannelIsAnalog(int channel);

  // False for a channel that there isn't, and for a sensor that is unknown or doesn't fit it.
  bool SetChannel(int channel, int autoId);
  bool ClearChannel(int channel);

 private:
  Soft2ChannelTRBO* FindSocket(int channel) const;
};

}  // namespace qor
