#include <algorithm>
#include <cmath>

#include "src/FenIO_cpp/GUtils.h"
#include "src/FenIO_cpp/GVantleBaseDevice.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"

namespace fenio_sdk {
namespace {

using sdk_shared::LoadLittleEndian;

constexpr uint8_t kValueCountMask = 0x07;
constexpr int kValuesPerPacket = 3;
constexpr size_t kBytesPerWrite = 6;

// For a caller that keeps counting and never reads. Beyond it, packets stay in their queue.
constexpr size_t kMostDecodedValues = 100000;

int32_t NearestTicks(double period, double tick) {
  return qor::SaturateCast<int32_t>(std::floor(period / tick + 0.5));
}

}  // namespace

std::vector<int32_t> GVantleBaseDevice::DecodeMeasurements(const Packet& packet) const {
  std::vector<int32_t> values(std::min(packet[0] & kValueCountMask, kValuesPerPacket));
  for (size_t i = 0; i < values.size(); ++i) {
    values[i] = LoadLittleEndian<int16_t>(&packet[2 + 2 * i]);
  }
  return values;
}

// Packets hold different numbers of values, so only unpacking them tells how many there are.
int GVantleBaseDevice::MeasurementsAvailable() {
  if (mMeasurements.size() < kMostDecodedValues) {
    for (const Packet& packet : OSReadMeasurementPackets()) {
      if (mInputTrace) mInputTrace->AddBytes(packet.data(), packet.size());
      const std::vector<int32_t> values = DecodeMeasurements(packet);
      std::optional<int32_t> number = mPacketOrder.Place(packet, values.size());
      if (!number) continue;
      for (const int32_t raw : values) mMeasurements.push_back({raw, (*number)++});
    }
  }
  return mMeasurements.size();
}

std::vector<GVantleBaseDevice::Measurement> GVantleBaseDevice::ReadRawMeasurements(int maximum) {
  const int available = MeasurementsAvailable();
  const auto end = mMeasurements.begin() + (maximum < 0 ? available : std::min(maximum, available));
  std::vector<Measurement> values(mMeasurements.begin(), end);
  mMeasurements.erase(mMeasurements.begin(), end);
  if (!values.empty()) mLastRawMeasurement = values.back().raw;
  return values;
}

int32_t GVantleBaseDevice::GetLatestRawMeasurement() {
  ReadRawMeasurements(-1);
  return mLastRawMeasurement;
}

void GVantleBaseDevice::ClearMeasurements() {
  MeasurementsAvailable();  // the order goes by the last packet that came
  OSClearMeasurementPacketQueue();
  mMeasurements.clear();
  mPacketOrder.BeginRun();
}

void GVantleBaseDevice::AssertInMemory(bool local, int address, size_t count) const {
  const int highest = local ? mProduct.highestLocalAddress : mProduct.highestRemoteAddress;
  GUtils::Assert(address + static_cast<int64_t>(count) - 1 <= highest);
}

int GVantleBaseDevice::ReadNonVolatileMemory(bool local, std::span<uint8_t> bytes, int address,
                                             TimeLimit limit) {
  AssertInMemory(local, address, bytes.size());
  const uint8_t command = local ? VANTLE_CMD_ID_LOCAL_NVMEM_READ : VANTLE_CMD_ID_REMOTE_NVMEM_READ;
  const uint8_t parameters[] = {static_cast<uint8_t>(address), static_cast<uint8_t>(bytes.size())};
  // A packet out of the middle of the answer may have been lost, or have come twice; and what is
  // refused may have been damaged on its way.
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    Response response = {bytes};
    const int result = SendCmdAndGetResponse(command, parameters, response, limit);
    if (result == 0 && response.length == bytes.size() && !response.isCut) return 0;
    if (result != 0 && !response.isStatus) return -1;
  }
  return -1;
}

int GVantleBaseDevice::WriteNonVolatileMemory(bool local, Parameters bytes, int address,
                                              TimeLimit limit) {
  AssertInMemory(local, address, bytes.size());
  const uint8_t writeOne =
      local ? VANTLE_CMD_ID_LOCAL_NVMEM_WRITE_1 : VANTLE_CMD_ID_REMOTE_NVMEM_WRITE_1;
  for (size_t done = 0; done < bytes.size(); done += kBytesPerWrite) {
    if (limit.HasPassed() || limit.IsCutShort()) return -1;
    const size_t count = std::min(bytes.size() - done, kBytesPerWrite);
    uint8_t parameters[1 + kBytesPerWrite] = {static_cast<uint8_t>(address + done)};
    std::copy_n(&bytes[done], count, &parameters[1]);
    // One that has to be sent again leaves time for the rest.
    const int share = std::min(limit.MillisecondsLeft() * 3 / 4, VANTLE_TIMEOUT_MS_DEFAULT);
    if (Exchange(writeOne + count - 1, parameters, limit.Renewed(share)) != 0) return -1;
  }
  return 0;
}

int GVantleBaseDevice::SetMeasurementPeriod(double period, TimeLimit limit) {
  GUtils::Assert(period >= 0);
  if (std::isnan(period)) return -1;
  period = std::clamp(period, mProduct.minimumPeriod, mProduct.maximumPeriod);
  uint8_t ticks[4];
  sdk_shared::StoreLittleEndian(ticks, NearestTicks(period, mProduct.tick));
  return Exchange(VANTLE_CMD_ID_PERIOD_WRITE, ticks, limit);
}

double GVantleBaseDevice::GetMeasurementPeriod(TimeLimit limit) {
  uint8_t ticks[4] = {};
  Response response = {ticks};
  if (SendCmdAndGetResponse(VANTLE_CMD_ID_PERIOD_READ, {}, response, limit) != 0 ||
      response.length != sizeof ticks) {
    return kUnknownPeriod;
  }
  return LoadLittleEndian<int32_t>(ticks) * mProduct.tick;
}

double GVantleBaseDevice::CalculateNearestLegalMeasurementPeriod(double period) const {
  GUtils::Assert(period >= 0);
  return std::clamp(NearestTicks(period, mProduct.tick) * mProduct.tick, mProduct.minimumPeriod,
                    mProduct.maximumPeriod);
}

}  // namespace fenio_sdk
