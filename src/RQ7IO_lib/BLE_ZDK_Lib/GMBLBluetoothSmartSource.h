#pragma once

#include <string>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSource.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterface.h"

namespace RQ7IO_sdk {

// The source of an older wireless sensor or a heart-rate monitor. It reads no packets: the device's
// manager adds the measurements. What is declared here belongs to the thread of the transport.
class GMBLBluetoothSmartSource final : public GMBLSource {
 public:
  using GMBLSource::GMBLSource;
  ~GMBLBluetoothSmartSource() override { DeleteDevice(); }

  // A port without a type or a location leaves it without a transport.
  int InitDevice(GPortRef* port) override;

  // Null unless the transport is open.
  ZDK::InterfacePtr Interface() const;

  double GetFastestPossibleDeltaT(double wanted, bool realTime, bool remote) override;
  double GetActualDeltaTUsed() override { return 0.001; }
  // The sensor's record of 128 bytes. Only that of channel 1 can be read, where the interface
  // offers it.
  int MBLReadSensorDDSMemoryBlock(unsigned long channel, unsigned char* record,
                                  int length) override;

  // ---- offered, but not called here

  std::string GetPortDescription() const;

  bool IsChannelBuiltIn(unsigned long /*channel*/) const { return false; }
  bool IsIdentifyPossible() const { return true; }

  // Nobody learns of a write that failed.
  int MBLWriteSensorDDSMemoryBlock(unsigned long channel, const unsigned char* record, int length);
};

}  // namespace RQ7IO_sdk
