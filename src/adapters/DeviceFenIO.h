#pragma once

#include <atomic>
#include <string>

#include "src/devices/Device.h"
#include "src/devices/USBDeviceList.h"

namespace qor {

class FenIOChannel;

// A device of the older USB family. It has one channel. Any thread.
class DeviceFenIO : public Device {
 public:
  DeviceFenIO(DeviceType type, const std::string& name, USBVidPid ids, DeviceInterface& driver);

  USBVidPid GetUSBIds() const { return mIds; }
  FenIOChannel& GetChannel() const { return *mChannel; }

  // Whether it is the chromatograph with the hotter oven; known once it has been connected.
  bool IsPlusModel() const { return mIsPlusModel; }
  void SetPlusModel(bool isPlus) { mIsPlusModel = isPlus; }

  // Adds what is known of the sensor on the channel.
  pp::VarDictionary GetDictionary() override;

  // Only the interface takes one, and only the auto id of a sensor in the catalogue.
  bool SetManualSensorId(int channelNumber, int sensorId) override;

 private:
  const USBVidPid mIds;
  FenIOChannel* mChannel = nullptr;
  std::atomic<bool> mIsPlusModel = false;
};

}  // namespace qor
