#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GMBLSource.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk {

struct CommandResponse {
  uint8_t command = 0;
  bool isError = false;  // then the payload begins with the device's code
  std::vector<uint8_t> payload;
};

// A source whose device takes commands and measures by a period. Commands belong to the thread that
// owns the transport; a wait ends early, as a failure, when `abort` is requested.
class GMBLBufferedMeasurementSource : public GMBLSource {
 public:
  using GMBLSource::GMBLSource;

  // Writes a command. `signature`, which may be null, receives what its response will carry.
  virtual int SendCmd(uint8_t command, std::span<const uint8_t> payload, uint32_t timeoutMs,
                      uint8_t* signature) = 0;

  // Waits, for as long as the last SendCmd allowed, for the response with that signature or, with
  // none given, for any. Responses to earlier commands are passed over.
  virtual std::optional<CommandResponse> GetNextResponse(std::optional<uint8_t> signature,
                                                         std::stop_token abort) = 0;

  // Both steps; an error response and an answer to another command fail. The response is copied as
  // far as it fits, and `length`, which may be null, receives how far that was.
  virtual int SendCmdAndGetResponse(uint8_t command, std::span<const uint8_t> payload,
                                    std::span<uint8_t> response, size_t* length, uint32_t timeoutMs,
                                    std::stop_token abort) = 0;
  virtual int ClearCmdRespQueue() = 0;

  // The periods by which measurements get their times; the device is not told. Channel -1 sets all.
  virtual int SetMeasurementPeriod(double seconds, int channel) = 0;
  virtual double GetMeasurementPeriod(int channel) const = 0;
  virtual double GetMeasurementTickInSeconds() const = 0;
  virtual double GetMinimumMeasurementPeriodInSeconds(int channel) const = 0;
  virtual double GetMaximumMeasurementPeriodInSeconds(int channel) const = 0;

  double CalculateNearestLegalMeasurementPeriod(double seconds, int channel) const {
    const double minimum = GetMinimumMeasurementPeriodInSeconds(channel);
    if (!GUtils::Assert(seconds >= 0)) return minimum;
    const double tick = GetMeasurementTickInSeconds();
    return std::clamp(std::floor(seconds / tick + 0.5) * tick, minimum,
                      GetMaximumMeasurementPeriodInSeconds(channel));
  }

  double GetFastestPossibleDeltaT(double, bool, bool) override {
    return GetMinimumMeasurementPeriodInSeconds(1);
  }

  bool MBLIsCollecting() override { return mCollecting; }

  // 0 for a channel that doesn't exist.
  virtual int32_t GetLatestRawMeasurementAndFlushBuffer(int channel) = 0;
  virtual double ConvertToVoltage(int32_t /*raw*/) const { return 0; }

  // Channel -1 is the device's own memory, any other that of the channel's sensor.
  virtual uint32_t GetMaxNonVolatileMemAddr(int /*channel*/) const { return 0; }
  virtual int ReadNonVolatileMemory(int /*channel*/, uint32_t /*address*/, std::span<uint8_t>,
                                    uint32_t /*timeoutMs*/, std::stop_token /*abort*/) {
    return NotOffered(-1);
  }
  virtual int WriteNonVolatileMemory(int /*channel*/, uint32_t /*address*/,
                                     std::span<const uint8_t>, uint32_t /*timeoutMs*/,
                                     std::stop_token /*abort*/) {
    return NotOffered(-1);
  }

  // ---- offered, but not called here

  virtual int GetMaxDeviceNameLength() const { return 0; }
  virtual int ReadNameFromDevice(std::string* /*name*/) { return -1; }
  virtual int WriteNameToDevice(const std::string& /*name*/) { return -1; }

 protected:
  std::atomic<bool> mCollecting = false;
};

}  // namespace RQ7IO_sdk
