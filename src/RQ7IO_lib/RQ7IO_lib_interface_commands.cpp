// The flat functions that talk to an open device, and those that read its measurements.

#include <algorithm>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/QWTempInterface.h"
#include "src/RQ7IO_lib/RQ7IO_lib_instance.h"
#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/platform/Numbers.h"

using namespace RQ7IO_sdk;
using RQ7IO_wire::BytesOf;

namespace {

// RQ7IOPeriod counts in microseconds, and RQ7IO_Device_SetMeasurementPeriod divides by this same
// tick, so it can't change without the record.
constexpr double kTickSeconds = 1e-6;

// A null pointer gives an empty span whatever size came with it, so the calls below needn't test
// optional buffers themselves. Byte is named at the call and Void is deduced, which lets const and
// writable buffers share this.
template <class Byte, class Void>
std::span<Byte> SpanOf(Void* bytes, uint32_t size) {
  return {static_cast<Byte*>(bytes), bytes ? size : 0};
}

// Channel fields on the wire are one signed byte, so the low eight bits are kept. -1 stays -1,
// which RQ7IOPeriod takes as all channels.
int8_t ChannelNumber(int32_t channel) {
  return static_cast<int8_t>(channel);
}

// No channel holds more.
int CountLimit(uint32_t maxCount) {
  // The minimum is taken while the numbers are still unsigned. Cast first, a request for
  // 0xFFFFFFFF would turn into -1.
  return static_cast<int>(std::min<uint32_t>(maxCount, MeasurementChannel::kDepth));
}

// One whole round trip: send, wait, fetch. The caller holds its LockedDevice throughout. The
// result is -1 when a step fails or the device answers with an error. `size` is written once a
// response has been fetched, so a caller that reads it after a failure must have set it first.
int32_t Exchange(CRQ7IODevice& device, uint8_t command, std::span<const uint8_t> payload,
                 uint32_t timeoutMs, std::span<uint8_t> response = {}, uint32_t* size = nullptr) {
  if (device.SendCmd(command, payload, timeoutMs) != 0 || device.WaitForNextResponse() != 0) {
    return -1;
  }
  uint32_t copied = 0;
  bool isError = false;
  // `command` is this function's own copy, so the response's command may overwrite it.
  const int result = device.GetNextResponse(response, &copied, &command, &isError);
  // Set for an error response too, so the size alone doesn't mean success.
  if (size) *size = copied;
  return isError ? -1 : result;
}

// A temperature probe sends 128ths of a degree.
int32_t ReadTemperatures(GMBLSource& source, double* values, int64_t* times, int maxCount) {
  // Null is accepted just for a request of no values, where the loop below has nothing to write.
  if (!values && maxCount > 0) return -1;
  // Sized by what is waiting, so a generous maxCount doesn't allocate for measurements that aren't
  // there.
  std::vector<int32_t> raw(std::min(maxCount, source.MeasurementsAvailable(0)));
  int count = 0;
  // The times go straight to the caller. The values need a detour through `raw`, because they are
  // integers until they are scaled.
  if (source.ReadRawMeasurements(0, raw.data(), times, static_cast<int>(raw.size()), &count) != 0) {
    return -1;
  }
  for (int i = 0; i < count; ++i) values[i] = raw[i] * ZDK::QWTempInterface::kDegreesPerCount;
  return count;
}

// The checks run in this order because the identity's memory size counts only after a successful
// open. The sum is 64 bits wide: in 32 bits, address 0xFFFFFFFF plus 2 would wrap to 1 and pass.
// Passing also means that later 32-bit sums within the range can't wrap, and that PieceTimeout
// doesn't divide by zero.
bool MayTransfer(const CRQ7IODevice& device, const void* bytes, uint32_t address, uint32_t count) {
  return bytes && count != 0 && device.GetOpenStatus() == RQ7IO_DEVICE_OPEN_STATUS_SUCCESS &&
         uint64_t{address} + count <= device.GetIdentity()->info.memorySize;
}

// Each piece, however short, gets the share of a full one: a single time-out ends the device.
uint32_t PieceTimeout(uint32_t timeoutMs, uint32_t fullPiece, uint32_t count) {
  // With 1000 ms for 2470 bytes in pieces of 247, each gets 1000 * 247 / 2470 + 1 = 101 ms. For
  // 100 bytes the share would be 2471 ms, so it is held to 1000. The added 1 keeps a small share
  // from rounding down to no time at all.
  return static_cast<uint32_t>(
      std::min<uint64_t>(uint64_t{timeoutMs} * fullPiece / count + 1, timeoutMs));
}

}  // namespace

// The first of three steps; RQ7IO_Device_WaitForNextResponse and RQ7IO_Device_GetNextResponse
// follow. Each takes the device anew, while RQ7IO_Device_SendCmdAndGetResponse holds it across all
// three. The unnamed pointer is ignored.
int32_t RQ7IO_Device_SendCmd(RQ7IO_DEVICE_HANDLE handle, uint8_t command, const void* payload,
                             uint32_t payloadSize, void*, uint32_t timeoutMs) {
  const LockedDevice device(handle);
  if (!device) return -1;
  return device->SendCmd(command, SpanOf<const uint8_t>(payload, payloadSize), timeoutMs);
}

int32_t RQ7IO_Device_WaitForNextResponse(RQ7IO_DEVICE_HANDLE handle) {
  const LockedDevice device(handle);
  return device ? device->WaitForNextResponse() : -1;
}

// `responseSize` is the room on entry and the bytes copied on return. A device's error is told
// through `isError`, apart from the result, whereas Exchange folds the two into -1.
int32_t RQ7IO_Device_GetNextResponse(RQ7IO_DEVICE_HANDLE handle, void* response,
                                     uint32_t* responseSize, uint8_t* command, uint8_t* isError) {
  // The room must be read before the next line clears it.
  const auto buffer = SpanOf<uint8_t>(response, responseSize ? *responseSize : 0);
  if (responseSize) *responseSize = 0;
  if (!command || !isError) return -1;
  *command = 0;
  uint32_t copied = 0;
  // GetNextResponse wants a bool, but the caller's flag is a uint8_t.
  bool failed = false;
  const LockedDevice device(handle);
  const int result = device ? device->GetNextResponse(buffer, &copied, command, &failed) : -1;
  if (responseSize) *responseSize = copied;
  *isError = failed;
  return result;
}

int32_t RQ7IO_Device_SendCmdAndGetResponse(RQ7IO_DEVICE_HANDLE handle, uint8_t command,
                                           const void* payload, uint32_t payloadSize,
                                           void* response, uint32_t* responseSize,
                                           uint32_t timeoutMs) {
  const auto buffer = SpanOf<uint8_t>(response, responseSize ? *responseSize : 0);
  // Exchange leaves the size alone when sending or waiting fails, so this zero is what the caller
  // then sees.
  if (responseSize) *responseSize = 0;
  const LockedDevice device(handle);
  if (!device) return -1;
  return Exchange(*device, command, SpanOf<const uint8_t>(payload, payloadSize), timeoutMs, buffer,
                  responseSize);
}

int32_t RQ7IO_SetMeasurementChannelDefaultActivationMask(RQ7IO_DEVICE_HANDLE handle, uint32_t mask,
                                                         uint32_t timeoutMs) {
  const LockedDevice device(handle);
  if (!device || device->GetOpenStatus() != RQ7IO_DEVICE_OPEN_STATUS_SUCCESS) return -1;
  // Works on a copy, since others may hold the current identity through a shared pointer. They
  // keep their old one when the new one takes its place.
  DeviceIdentity identity = *device->GetIdentity();
  // Channels that the device lacks are dropped without an error: mask 7 with channels 5 available
  // sends 5.
  const RQ7IO_wire::U32 payload = mask & identity.availableChannelMask;
  if (Exchange(*device, RQ7IO_CMD_ID_SET_DEFAULT_CHANNELS, BytesOf(payload), timeoutMs) != 0) {
    return -1;
  }
  // Recorded after the device has accepted it, so a refused mask doesn't show up in
  // RQ7IO_GetMeasurementChannelDefaultActivationMask.
  identity.defaultActivationMask = payload;
  device->SetIdentity(std::move(identity));
  return 0;
}

double RQ7IO_Device_GetMeasurementTick() {
  return kTickSeconds;
}

int32_t RQ7IO_Device_SetMeasurementPeriod(RQ7IO_DEVICE_HANDLE handle, int32_t channel,
                                          uint32_t timeoutMs, double seconds) {
  const LockedDevice device(handle);
  // Written as a negation so that NaN is refused too; `seconds < 0` would let it through.
  if (!device || !(seconds >= 0)) return -1;
  if (device->deviceType == RQ7IO_DEVTYPE_HEART_RATE) return 0;  // it keeps its own pace
  // The added half rounds to the nearest tick: 0.0000016 s gives 2.1 and so 2, where truncating
  // alone gives 1. A plain cast of a double too large for int64_t would be undefined, hence
  // SaturateCast.
  const auto ticks = qor::SaturateCast<int64_t>(seconds / kTickSeconds + 0.5);
  const RQ7IOPeriod period{.channel = ChannelNumber(channel),
                           .microseconds = static_cast<uint64_t>(ticks)};
  return Exchange(*device, RQ7IO_CMD_ID_SET_MEASUREMENT_PERIOD, BytesOf(period), timeoutMs);
}

int32_t RQ7IO_Device_GetMeasurementPeriod(RQ7IO_DEVICE_HANDLE handle, int32_t channel,
                                          double* seconds, uint32_t timeoutMs) {
  if (!seconds) return -1;
  *seconds = 1;
  const LockedDevice device(handle);
  if (!device) return -1;
  // Succeeds without asking the device, and leaves the 1 second set above.
  if (device->deviceType == RQ7IO_DEVTYPE_HEART_RATE) return 0;
  const int8_t number = ChannelNumber(channel);
  RQ7IOPeriod period;
  uint32_t size = 0;
  const int32_t result = Exchange(*device, RQ7IO_CMD_ID_GET_MEASUREMENT_PERIOD, BytesOf(number),
                                  timeoutMs, BytesOf(period), &size);
  // A short response would leave some bytes of the period as they were made, so just a full record
  // of 10 bytes counts. 500000 microseconds then reads as 0.5, and a failure as 1000000.
  const bool told = result == 0 && size == sizeof period;
  *seconds = told ? static_cast<double>(period.microseconds.Get()) / 1e6 : 1000000;
  return told ? 0 : -1;
}

int32_t RQ7IO_Device_SetCurrentTime() {
  return -1;
}

int32_t RQ7IO_Device_GetCurrentTime() {
  return -1;
}

int32_t RQ7IO_Device_ClearIO(RQ7IO_DEVICE_HANDLE handle, int32_t) {
  const LockedDevice device(handle);
  // Channel -1 with every mask bit set is the pair that RQ7IOStart also has by default. The second
  // parameter of this function is ignored.
  return device ? device->Source().ClearMeasurementBuffer(-1, ~0u) : -1;
}

int32_t RQ7IO_Device_GetNumMeasurementsAvailable(RQ7IO_DEVICE_HANDLE handle, int32_t channel) {
  const LockedDevice device(handle);
  return device ? device->Source().MeasurementsAvailable(ChannelNumber(channel)) : -1;
}

int32_t RQ7IO_Device_GetNumMeasurementsAvailableInTimeRange(RQ7IO_DEVICE_HANDLE handle,
                                                            int32_t channel, int64_t start,
                                                            int64_t end) {
  const LockedDevice device(handle);
  return device ? device->Source().MeasurementsAvailable(ChannelNumber(channel), start, end) : -1;
}

// Returns how many were read, so 0 is a success with nothing to give, and -1 a failure.
int32_t RQ7IO_Device_ReadMeasurements(RQ7IO_DEVICE_HANDLE handle, int32_t channel, double* values,
                                      int64_t* times, uint32_t maxCount) {
  const LockedDevice device(handle);
  if (!device) return -1;
  GMBLSource& source = device->Source();
  const int number = ChannelNumber(channel);
  // A temperature probe's values need scaling, which ReadTemperatures does, and it reads channel
  // 0, so another channel is refused.
  if (device->deviceType == RQ7IO_DEVTYPE_WIRELESS_TEMP) {
    return number == 0 ? ReadTemperatures(source, values, times, CountLimit(maxCount)) : -1;
  }
  int count = 0;
  return source.ReadMeasurements(number, values, times, CountLimit(maxCount), &count) ? -1 : count;
}

// Values come unscaled: for a temperature probe they are the counts that ReadTemperatures would
// convert.
int32_t RQ7IO_Device_ReadRawMeasurements(RQ7IO_DEVICE_HANDLE handle, int32_t channel,
                                         int32_t* values, int64_t* times, uint32_t maxCount) {
  const LockedDevice device(handle);
  int count = 0;
  const bool read =
      device && device->Source().ReadRawMeasurements(ChannelNumber(channel), values, times,
                                                     CountLimit(maxCount), &count) == 0;
  return read ? count : -1;
}

// Passes the caller's times to the overload of ReadMeasurements that takes a start and an end. The
// result is a count, or -1.
int32_t RQ7IO_Device_CopyMeasurements(RQ7IO_DEVICE_HANDLE handle, int32_t channel, int64_t start,
                                      int64_t end, double* values, int64_t* times,
                                      uint32_t maxCount) {
  const LockedDevice device(handle);
  int count = 0;
  const bool copied =
      device && device->Source().ReadMeasurements(ChannelNumber(channel), start, end, values, times,
                                                  CountLimit(maxCount), &count) == 0;
  return copied ? count : -1;
}

int32_t RQ7IO_Device_CopyRawMeasurements(RQ7IO_DEVICE_HANDLE handle, int32_t channel, int64_t start,
                                         int64_t end, int32_t* values, int64_t* times,
                                         uint32_t maxCount) {
  const LockedDevice device(handle);
  int count = 0;
  const bool copied =
      device && device->Source().ReadRawMeasurements(ChannelNumber(channel), start, end, values,
                                                     times, CountLimit(maxCount), &count) == 0;
  return copied ? count : -1;
}

// The result is a status, not a count as in the functions above.
int32_t RQ7IO_Device_CopyLatestMeasurement(RQ7IO_DEVICE_HANDLE handle, int32_t channel,
                                           double* value, int64_t* time) {
  const LockedDevice device(handle);
  return device ? device->Source().CopyLatestMeasurement(ChannelNumber(channel), value, time) : -1;
}

int32_t RQ7IO_Device_CopyLatestRawMeasurement(RQ7IO_DEVICE_HANDLE handle, int32_t channel,
                                              int32_t* value, int64_t* time) {
  const LockedDevice device(handle);
  if (!device) return -1;
  return device->Source().CopyLatestRawMeasurement(ChannelNumber(channel), value, time);
}

int32_t RQ7IO_Device_NVMemBlk_Read(RQ7IO_DEVICE_HANDLE handle, void* bytes, uint32_t address,
                                   uint32_t count, uint32_t timeoutMs) {
  const LockedDevice device(handle);
  if (!device || !MayTransfer(*device, bytes, address, count)) return -1;
  const auto all = SpanOf<uint8_t>(bytes, count);
  // When the cache can serve the request, nothing is sent to the device.
  if (device->ReadNVCache(address, all)) return 0;
  constexpr uint32_t kPiece = RQ7IOMemoryRange::kMaxRead;
  // 600 bytes go as 247, 247 and 106. Each step advances by what arrived, which the check at the
  // end holds to what was asked.
  for (uint32_t done = 0, size = 0; done < count; done += size) {
    const RQ7IOMemoryRange range{.address = address + done,
                                 .count = static_cast<uint8_t>(std::min(count - done, kPiece))};
    // The response's room is exactly this piece, so an answer can't run into the next one.
    const int32_t result =
        Exchange(*device, RQ7IO_CMD_ID_READ_NV_MEMORY, BytesOf(range),
                 PieceTimeout(timeoutMs, kPiece, count), all.subspan(done, range.count), &size);
    // Pieces that came before the failure stay in the caller's buffer.
    if (result != 0 || size != range.count) return -1;
  }
  return 0;
}

int32_t RQ7IO_Device_NVMemBlk_Write(RQ7IO_DEVICE_HANDLE handle, const void* bytes, uint32_t address,
                                    uint32_t count, uint32_t timeoutMs) {
  const LockedDevice device(handle);
  if (!device || !MayTransfer(*device, bytes, address, count)) return -1;
  // Emptied before the first piece goes out, because a write that fails halfway has already
  // changed the memory, and the old cache would no longer match it.
  device->SetNVCache(0, {});
  const auto all = SpanOf<const uint8_t>(bytes, count);
  constexpr uint32_t kPiece = RQ7IOMemoryRange::kMaxWrite;
  // `done` steps by full pieces and may pass `count`: 500 bytes go as 242, 242 and 16, ending at
  // 726. It is a size_t so that this overshoot can't wrap near the top of 32 bits.
  for (size_t done = 0; done < count; done += kPiece) {
    // The piece takes what fits from the rest, and its payload is cut to match: the last one of
    // 500 bytes is 6 bytes of range and 16 of data.
    const RQ7IOMemoryWrite piece(RQ7IOMemoryRange::kDevicesOwn, address + done, all.subspan(done));
    const int32_t result = Exchange(*device, RQ7IO_CMD_ID_WRITE_NV_MEMORY, piece.Payload(),
                                    PieceTimeout(timeoutMs, kPiece, count));
    if (result != 0) return -1;
  }
  return 0;
}
