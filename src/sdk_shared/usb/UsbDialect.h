#pragma once

#include <cstdint>

namespace sdk_shared::usb {

// All that differs between the USB layers of the two libraries.
struct Dialect {
  const char* prefix;  // of the functions' names, which the console lines quote
  // A HID report starts with the length of its payload, which goes to the data callback. Without
  // this, reports always go to the queues.
  bool reportsHaveLengthByte;
  uint8_t reportSize;  // reports of another size are dropped; 0 takes any
  // The answers to "stop" and "init" reset the count of measurements in the last packet.
  bool answersResetCount;
  bool bigEndianMessageLength;
  bool hasInterruptPipe;  // and with it the GPS mode
  // Whether a bulk device whose interface is of no use still gives a record.
  bool keepsUnusableDevice;
  // The HID element that carries the reports.
  uint16_t usagePage;
  uint16_t usage;
  uint32_t fewestBits;
  uint32_t mostBits;
};

inline constexpr Dialect kNewerDialect = {
    .prefix = "RQ7IO_QOR_",
    .reportsHaveLengthByte = true,
    .reportSize = 0,
    .answersResetCount = true,
    .bigEndianMessageLength = false,
    .hasInterruptPipe = false,
    .keepsUnusableDevice = false,
    .usagePage = 0x81,
    .usage = 0x84,
    .fewestBits = 9,
    .mostBits = UINT32_MAX,
};

inline constexpr Dialect kOlderDialect = {
    .prefix = "FENIO_QOR_",
    .reportsHaveLengthByte = false,
    .reportSize = 8,
    .answersResetCount = false,
    .bigEndianMessageLength = true,
    .hasInterruptPipe = true,
    .keepsUnusableDevice = true,
    .usagePage = 1,
    .usage = 0x46,
    .fewestBits = 64,
    .mostBits = 64,
};

}  // namespace sdk_shared::usb
