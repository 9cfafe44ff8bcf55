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

// The maker's own Bluetooth LE services and characteristics.
namespace uuid {
inline constexpr char kProbeMeasurementService[] = "f5d30100-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kProbeControlService[] = "f5d30101-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kMeasurementService[] = "f5d30102-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kControlService[] = "f5d30103-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kBlobService[] = "f5d30104-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kTimeSyncService[] = "f5d30105-7c1e-4b6a-9d42-0e8a5c3b71f6";

inline constexpr char kReading[] = "f5d30200-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kEnable[] = "f5d30201-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kPeriod[] = "f5d30202-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kLed1[] = "f5d30203-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kLed2[] = "f5d30204-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kPhCalibration[] = "f5d30205-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kStatus[] = "f5d30206-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kSensorId[] = "f5d30207-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kRecordSeek[] = "f5d30208-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kRecordData[] = "f5d30209-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kBlobInput[] = "f5d3020a-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kBlobOutput[] = "f5d3020b-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kGetTime[] = "f5d3020c-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kAdjustTime[] = "f5d3020d-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kSetTime[] = "f5d3020e-7c1e-4b6a-9d42-0e8a5c3b71f6";
inline constexpr char kGetInterval[] = "f5d3020f-7c1e-4b6a-9d42-0e8a5c3b71f6";
}  // namespace uuid

}  // namespace sdk_shared
