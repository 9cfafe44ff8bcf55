#pragma once

// The numbers by which the devices are recognised. All but the older product ids are INVENTED:
// real devices need their maker's values here. The vendor id is in no public list of USB vendors,
// so that nobody's device is claimed.

#include <array>
#include <cstdint>

namespace sdk_shared {

inline constexpr uint16_t kUsbVendorId = 0xF5D3;

// The older devices, all of them HID.
inline constexpr uint16_t kTemperatureProbeProductId = 2;
inline constexpr uint16_t kSensorInterfaceProductId = 3;
inline constexpr uint16_t kMotionDetectorProductId = 4;
inline constexpr uint16_t kChromatographProductId = 7;

// The newer devices.
inline constexpr uint16_t kGenericProductId = 0x0110;     // device type 0x1E
inline constexpr uint16_t kInstrumentProductId = 0x0111;  // device type 0x1F

// Whether a newer device speaks through HID reports; the others use bulk pipes.
constexpr bool IsHidProduct(uint32_t productId) {
  return productId == kGenericProductId;
}

// The payload of a newer device's init command, and of its answer.
inline constexpr std::array<uint8_t, 20> kInitCommandPayload = {
    0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88, 0x99, 0xAA,
    0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0A};
inline constexpr std::array<uint8_t, 20> kInitResponsePayload = {
    0xEE, 0xDD, 0xCC, 0xBB, 0xAA, 0x99, 0x88, 0x77, 0x66, 0x55,
    0xF1, 0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA};

}  // namespace sdk_shared
