#pragma once

// The four older devices, and where each departs from the common protocol.

#include <optional>

#include "src/FenIO_cpp/GVantleBaseDevice.h"
#include "src/sdk_shared/ByteOrder.h"

namespace fenio_sdk {

// The device of the port's product, not yet open; null for a product of another family.
std::unique_ptr<GVantleBaseDevice> MakeDevice(const GPortRef& port);

bool IsKnownProduct(int vendorId, int productId);

// The temperature probe. It keeps its record in its own memory.
class GUSBDirectTempDevice : public GVantleBaseDevice {
 public:
  explicit GUSBDirectTempDevice(const GPortRef& port);

  double ConvertToVoltage(int32_t raw, EProbeType, bool) const override;
  int ReadSensorDDSMemory(std::span<uint8_t> bytes, int address, TimeLimit limit) override {
    return ReadNonVolatileMemory(true, bytes, address, limit);
  }
  int WriteSensorDDSMemory(Parameters bytes, int address, TimeLimit limit) override {
    return WriteNonVolatileMemory(true, bytes, address, limit);
  }
};

// The motion detector. Its raw values are micrometres, and it makes its record up.
class GMorrowDevice : public GVantleBaseDevice {
 public:
  explicit GMorrowDevice(const GPortRef& port);

  int Initialize() override;
  int SendCmdAndGetResponse(uint8_t command, Parameters parameters, Response& response,
                            TimeLimit limit) override;
  double ConvertToVoltage(int32_t raw, EProbeType, bool) const override { return raw * 0.000001; }
  // Only the whole record can be read.
  int ReadSensorDDSMemory(std::span<uint8_t> bytes, int address, TimeLimit) override;
  int WriteSensorDDSMemory(Parameters, int, TimeLimit) override { return -1; }

 private:
  std::vector<int32_t> DecodeMeasurements(const Packet& packet) const override {
    return {sdk_shared::LoadLittleEndian<int32_t>(&packet[2])};
  }
};

// What the factory found out about an interface's two inputs: true raw = (raw + offset) * gain.
// In the interface's memory its numbers are big-endian.
struct GVantleFlashMemoryRecord {
  static constexpr uint8_t kValidSignature = 0x9C;

  uint8_t unused0;
  uint8_t signature;
  uint8_t unused2[2];
  int16_t offset10V;
  int16_t offset5V;
  float gain10V;
  float gain5V;
  uint8_t unused16[4];
};

// The interface with a port for one analog sensor, whose record is in the sensor's memory.
class GVantleDevice : public GVantleBaseDevice {
 public:
  explicit GVantleDevice(const GPortRef& port);

  int Initialize() override;

  // The number of the sensor that is plugged in; 0 for none. Empty when the exchange failed.
  std::optional<uint8_t> ReadSensorNumber(TimeLimit limit);

  int ReadVantleFlashRecord(GVantleFlashMemoryRecord& record, TimeLimit limit);

  // Reads the flash record into the copy by which ConvertToVoltage corrects.
  int LoadFlashRecord(TimeLimit limit) { return ReadVantleFlashRecord(mFlashRecord, limit); }

  double ConvertToVoltage(int32_t raw, EProbeType type, bool calibrate) const override;

  int ReadSensorDDSMemory(std::span<uint8_t> bytes, int address, TimeLimit limit) override {
    return ReadNonVolatileMemory(false, bytes, address, limit);
  }
  int WriteSensorDDSMemory(Parameters bytes, int address, TimeLimit limit) override {
    return WriteNonVolatileMemory(false, bytes, address, limit);
  }

  // ---- offered, but not called here

  int WriteVantleFlashRecord(const GVantleFlashMemoryRecord& record, TimeLimit limit);
  // Without correction.
  static int32_t ConvertVoltageToRaw(double volts, EProbeType type);

 private:
  // An interface that has just been plugged in takes a while: this asks again every 400 ms.
  int SendInitCmdAndGetResponse(Parameters parameters, Response& response,
                                TimeLimit limit) override;

  GVantleFlashMemoryRecord mFlashRecord = {};
};

// The gas chromatograph: an interface with its sensor built in.
class GOrvelGCDevice : public GVantleDevice {
 public:
  using GVantleDevice::GVantleDevice;
};

}  // namespace fenio_sdk
