#pragma once

#include <cstdint>

namespace sdk_shared::usb {

// What the functions of the USB layer answer.
using Status = int32_t;

inline constexpr Status kSuccess = 0;
inline constexpr Status kBadParameter = -50;  // a pointer is null
inline constexpr Status kStepFailed = 10001;
inline constexpr Status kNoDevice = 10002;  // or no pipe, no buffer, or nothing was asked for
inline constexpr Status kOverflow = 10005;  // input was dropped; it stays set
inline constexpr Status kBadSubPackets = 10008;
inline constexpr Status kIOReturnError = static_cast<Status>(0xE00002BC);
inline constexpr Status kIOReturnNoDevice = static_cast<Status>(0xE00002C0);
inline constexpr Status kIOReturnExclusiveAccess = static_cast<Status>(0xE00002C5);
inline constexpr Status kIOReturnNotPermitted = static_cast<Status>(0xE00002E2);
inline constexpr Status kIOReturnAborted = static_cast<Status>(0xE00002EB);
inline constexpr Status kIOReturnNotResponding = static_cast<Status>(0xE00002ED);  // it stays set
inline constexpr Status kIOUSBPipeStalled = static_cast<Status>(0xE000404F);
inline constexpr Status kIOUSBTransactionTimeout = static_cast<Status>(0xE0004051);

// The input queues of a HID device. A bulk device has one, which either number names.
inline constexpr uint32_t kMeasurementQueue = 1;
inline constexpr uint32_t kResponseQueue = 2;

// In place of the queue, a direct read takes a pipe: 1 for the first endpoint, and so on, or this.
inline constexpr uint32_t kBulkInPipe = 0xFFFFFFFF;

// How a bulk device is read.
enum ReadMode : int32_t {
  kReadPackets = 0,
  kReadMessages = 1,  // each has a header of 8 bytes that starts with its length
  kReadDirect = 2,    // no reader thread: the caller reads the pipe
  kReadGps = 3,       // the interrupt pipe announces data on the bulk pipe
};

// Takes what a device sent, on its reader thread; the bytes are the callback's for the call. A null
// pointer says that the device is gone. It answers 0 for success, and must not close the device or
// change its callback.
using DataCallback = int (*)(unsigned char* bytes, unsigned int count, void* context);

}  // namespace sdk_shared::usb
