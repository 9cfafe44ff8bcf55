#pragma once

// The Bluetooth LE framework as the library's flat functions use it.

#include <cstdint>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/DeviceNames.h"

namespace RQ7IO_sdk {

// Starts the central and the connection manager, and teaches that the four kinds of sensor.
void StartWireless();

// Ends the scan, every link and the radio's queue. The wireless devices must have been closed.
void StopWireless();

// Outside those two there is no scan and no peripheral, and switching the scan answers -1.
// Otherwise it answers 0, or -300 when it is to start and the radio is off; it then starts with the
// radio.
int32_t SwitchWirelessScan(bool on);
bool IsWirelessScanOn();

// The devices of a kind that are in reach or in use, in the order in which they were first heard.
std::vector<GPortRef> WirelessPorts(const DeviceKind& kind);

bool IsKnownPeripheral(const std::string& identifier);

// In dBm, rounded down; 0 unless the peripheral was heard in the last three seconds.
int32_t WirelessSignal(const std::string& identifier);

}  // namespace RQ7IO_sdk
