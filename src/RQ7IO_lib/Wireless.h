#pragma once

// The Bluetooth LE framework as the library's flat functions use it.

namespace RQ7IO_sdk {

// Starts the central and the connection manager, and teaches that the four kinds of sensor.
void StartWireless();

// Ends the scan, every link and the radio's queue. The wireless devices must have been closed.
void StopWireless();

}  // namespace RQ7IO_sdk
