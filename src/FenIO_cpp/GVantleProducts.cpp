#include "src/FenIO_cpp/GVantleProducts.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "src/FenIO_cpp/GUtils.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"
#include "src/sdk_shared/Identifiers.h"

namespace fenio_sdk {
namespace {

using sdk_shared::kProbeTypeAnalog10V;
using sdk_shared::LoadLittleEndian;

// clang-format off
//                               class                   tick      shortest  longest     local remote
constexpr Product kProbe     = {"GUSBDirectTempDevice", 0.000128, 0.499968, 2147.48352, 127,  0};
constexpr Product kInterface = {"GVantleDevice",        0.001,    0.005,    65.535,     19,   127};
constexpr Product kMotion    = {"GMorrowDevice",        0.001,    0.02,     180.0,      0,    0};
// clang-format on

template <class Device>
std::unique_ptr<GVantleBaseDevice> Make(const GPortRef& port) {
  return std::make_unique<Device>(port);
}

struct Maker {
  int productId;
  std::unique_ptr<GVantleBaseDevice> (*make)(const GPortRef&);
};

constexpr Maker kMakers[] = {
    {sdk_shared::kTemperatureProbeProductId, Make<GUSBDirectTempDevice>},
    {sdk_shared::kSensorInterfaceProductId, Make<GVantleDevice>},
    {sdk_shared::kMotionDetectorProductId, Make<GMorrowDevice>},
    {sdk_shared::kChromatographProductId, Make<GOrvelGCDevice>},
};

const Maker* FindMaker(int vendorId, int productId) {
  const Maker* maker = std::ranges::find(kMakers, productId, &Maker::productId);
  return vendorId == sdk_shared::kUsbVendorId && maker != std::end(kMakers) ? maker : nullptr;
}

struct InputRange {
  double voltsPerBit;
  double voltsAtZero;

  double Volts(int32_t raw) const { return raw * voltsPerBit + voltsAtZero; }
};

constexpr InputRange kRange5V = {5.0 / 65536, 2.5};
constexpr InputRange kRange10V = {20.0 / 65536, 0};

const InputRange& RangeOf(EProbeType type) {
  return type == kProbeTypeAnalog10V ? kRange10V : kRange5V;
}

constexpr int kInterfaceInitTimeoutMs = 6000;
constexpr int kInitAttemptMs = 400;

// With these an interface says that it is still starting up.
bool IsNotReadyYet(uint8_t initResult) {
  return initResult == 0x40 || initResult == 0x41;
}

using FlashBytes = std::array<uint8_t, 20>;

// Turns the record's numbers from one byte order into the other.
FlashBytes SwapFlashBytes(FlashBytes bytes) {
  for (const auto& [at, size] : {std::pair{4, 2}, {6, 2}, {8, 4}, {12, 4}}) {
    std::reverse(&bytes[at], &bytes[at + size]);
  }
  return bytes;
}

tagGSensorDDSRec MotionDetectorRecord() {
  tagGSensorDDSRec record = {};
  record.SensorNumber = sdk_shared::kMotionDetectorSensorNumber;
  std::strcpy(record.LongName, "Position");
  std::strcpy(record.ShortName, "x");
  record.MinSamplePeriod = 0.02f;
  record.TypSamplePeriod = 0.1f;
  record.OperationType = 14;
  record.CalibrationEquation = sdk_shared::kEquationLinear;
  record.YmaxValue = 1000;
  record.HighestValidCalPageIndex = 1;
  record.CalPage[0] = {0, 1, 0, "(m)"};
  record.CalPage[1] = {0, 3.2808399f, 0, "(ft)"};
  record.Checksum = sdk_shared::SensorRecord::CalculateDDSDataChecksum(record);
  return record;
}

}  // namespace

std::unique_ptr<GVantleBaseDevice> MakeDevice(const GPortRef& port) {
  const Maker* maker = FindMaker(port.vendorId, port.productId);
  return maker ? maker->make(port) : nullptr;
}

bool IsKnownProduct(int vendorId, int productId) {
  return FindMaker(vendorId, productId) != nullptr;
}

GUSBDirectTempDevice::GUSBDirectTempDevice(const GPortRef& port)
    : GVantleBaseDevice(port, kProbe) {}

double GUSBDirectTempDevice::ConvertToVoltage(int32_t raw, EProbeType, bool) const {
  return kRange5V.Volts(raw);
}

GMorrowDevice::GMorrowDevice(const GPortRef& port) : GVantleBaseDevice(port, kMotion) {}

int GMorrowDevice::Initialize() {
  constexpr uint8_t kParameters[] = {0x02, 0x00};
  return Exchange(VANTLE_CMD_ID_INIT, kParameters, VANTLE_TIMEOUT_MS_DEFAULT);
}

int GMorrowDevice::SendCmdAndGetResponse(uint8_t command, Parameters parameters, Response& response,
                                         TimeLimit limit) {
  const int result = GVantleBaseDevice::SendCmdAndGetResponse(command, parameters, response, limit);
  if (result == 0 && command == VANTLE_CMD_ID_START_MEASUREMENTS && !parameters.empty()) {
    GUtils::Assert(parameters.size() == 6);
    // A start with a number in its second and third byte needs no stop and no restart.
    for (size_t i = 1; i < std::min<size_t>(parameters.size(), 3); ++i) {
      if (parameters[i] != 0) mMeasurementsRunning = false;
    }
  }
  return result;
}

int GMorrowDevice::ReadSensorDDSMemory(std::span<uint8_t> bytes, int address, TimeLimit) {
  const tagGSensorDDSRec record = MotionDetectorRecord();
  if (address != 0 || bytes.size() != sizeof record) return -1;
  std::memcpy(bytes.data(), &record, sizeof record);
  return 0;
}

GVantleDevice::GVantleDevice(const GPortRef& port) : GVantleBaseDevice(port, kInterface) {}

int GVantleDevice::Initialize() {
  return Exchange(VANTLE_CMD_ID_INIT, {}, kInterfaceInitTimeoutMs);
}

int GVantleDevice::SendInitCmdAndGetResponse(Parameters parameters, Response& response,
                                             TimeLimit limit) {
  constexpr uint8_t kUsualParameters[] = {0x01};
  if (parameters.empty()) parameters = kUsualParameters;
  GUtils::Assert(parameters.size() == 1);

  uint8_t initResult[1] = {};
  Response answer = {initResult};
  int result = -1;
  for (int left = limit.MillisecondsLeft(); left > 0 && !limit.IsCutShort();
       left -= kInitAttemptMs) {
    answer.length = 0;
    if (SendCmd(VANTLE_CMD_ID_INIT, parameters) != 0) break;
    const TimeLimit attempt = limit.Renewed(std::min(left, kInitAttemptMs));
    result = GetInitCmdResponse(answer, attempt);
    if (result == 0) break;
    if (answer.length == 1 && IsNotReadyYet(initResult[0])) {
      qor::Clock::Sleep(attempt.MillisecondsLeft() / 1000.0);
    }
  }
  if (result != 0) mCommunicationFailed = true;
  response.length = std::min(answer.length, response.buffer.size());
  if (response.length == 1) response.buffer[0] = initResult[0];
  return result;
}

std::optional<uint8_t> GVantleDevice::ReadSensorNumber(TimeLimit limit) {
  uint8_t bytes[4] = {};
  Response response = {bytes};
  if (SendCmdAndGetResponse(VANTLE_CMD_ID_SENSOR_NUMBER_READ, {}, response, limit) != 0 ||
      response.length == 0) {
    return std::nullopt;
  }
  return LoadLittleEndian<uint32_t>(bytes) <= UINT8_MAX ? bytes[0] : 0;
}

int GVantleDevice::ReadVantleFlashRecord(GVantleFlashMemoryRecord& record, TimeLimit limit) {
  FlashBytes bytes;
  if (ReadNonVolatileMemory(true, bytes, 0, limit) != 0) {
    record.signature = 0;
    return -1;
  }
  const bool isValid = bytes[1] == GVantleFlashMemoryRecord::kValidSignature;
  record = std::bit_cast<GVantleFlashMemoryRecord>(isValid ? SwapFlashBytes(bytes) : bytes);
  return 0;
}

int GVantleDevice::WriteVantleFlashRecord(const GVantleFlashMemoryRecord& record, TimeLimit limit) {
  return WriteNonVolatileMemory(true, SwapFlashBytes(std::bit_cast<FlashBytes>(record)), 0, limit);
}

double GVantleDevice::ConvertToVoltage(int32_t raw, EProbeType type, bool calibrate) const {
  const bool is10V = type == kProbeTypeAnalog10V;
  const int64_t offset = is10V ? mFlashRecord.offset10V : mFlashRecord.offset5V;
  const float gain = is10V ? mFlashRecord.gain10V : mFlashRecord.gain5V;
  if (calibrate && mFlashRecord.signature == GVantleFlashMemoryRecord::kValidSignature &&
      std::isfinite(gain)) {
    const float corrected = static_cast<float>(raw + offset) * gain;
    raw = qor::SaturateCast<int32_t>(std::floor(corrected + 0.5));
  }
  return RangeOf(type).Volts(raw);
}

int32_t GVantleDevice::ConvertVoltageToRaw(double volts, EProbeType type) {
  const InputRange& range = RangeOf(type);
  return qor::SaturateCast<int32_t>((volts - range.voltsAtZero) / range.voltsPerBit);
}

}  // namespace fenio_sdk
