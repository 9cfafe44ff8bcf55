#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "src/RQ7IO_lib/RQ7IO_lib_interface.h"
#include "src/devices/Device.h"
#include "src/platform/Mutex.h"

namespace qor {

class HXLMapParser;
class RQ7IOChannel;
class SensorInfo;

// The time limit of every command, and of the wait for a device's lock.
inline constexpr uint32_t KBW_RQ7IO_TIMEOUT_MS_DEFAULT = 8000;

// A device of the newer family: its way to the library, the map in which it describes its channels,
// and what it last said about the runs that it records by itself. All its channels are
// RQ7IOChannels. Any thread, unless an operation says otherwise.
class DeviceRQ7IO final : public Device {
 public:
  DeviceRQ7IO(DeviceType type, const std::string& name, DeviceInterface& driver);
  ~DeviceRQ7IO() override;

  // Null unless the device is one of these, and open.
  static DeviceRQ7IO* IfOpen(Device& device);

  // ---- talking to it; for the thread that has the device

  // One exchange, with the library's result. A response that is short leaves the rest of the record
  // as it was; a failure leaves its reason in the first byte.
  int Exchange(RQ7IOCommand command, std::span<const uint8_t> payload = {},
               std::span<uint8_t> response = {}, uint32_t* responseSize = nullptr);
  bool Ask(RQ7IOCommand command, std::span<const uint8_t> payload = {},
           std::span<uint8_t> response = {}) {
    return Exchange(command, payload, response) == 0;
  }

  // False once it has left a command unanswered, or its link is lost.
  bool IsResponsive();
  // Whether somebody waits for its thread to close it: long waits give up then.
  bool IsLeaving() const { return GetState() == DeviceState::DISCONNECTING; }

  // The library's notification callback, with the device's address as its context.
  static int32_t OnNotification(const uint8_t* payload, uint32_t length, RQ7IO_DEVICE_HANDLE,
                                void* context);

  // ---- channels

  bool HasUserConfigurableChannels() const override { return true; }
  uint32_t GetDefaultChannelMask() const override { return mDefaultChannelMask; }
  void SetDefaultChannelMask(uint32_t mask) { mDefaultChannelMask = mask; }
  uint32_t GetEnabledChannelMask() const;

  // ---- its map

  // Replaces the map. A text that is none leaves the defaults of one that says nothing.
  void SetHXLMap(const std::string& text) EXCLUDES(mMapMutex);
  std::string SensorMap() const override EXCLUDES(mMapMutex);
  double SensorMapVersion() const override EXCLUDES(mMapMutex);
  bool StoresChannelMask() const EXCLUDES(mMapMutex);
  bool SamplesAtZero() const EXCLUDES(mMapMutex);

  // A new entry, never null. Where the map is silent, the channel's own texts and period count.
  std::shared_ptr<SensorInfo> ParseHXLMapForChannel(const RQ7IOChannel& channel) const
      EXCLUDES(mMapMutex);

  // ---- finite collections

  int GetNumberOfLoggedRuns() const override EXCLUDES(mCacheMutex);
  void ClearFiniteCaches() override { CacheFiniteStatus({}); }
  void CacheFiniteStatus(const RQ7IOFiniteStatus& status) EXCLUDES(mCacheMutex);
  void ResetLoggedMeasurementCount() EXCLUDES(mCacheMutex);
  // For a new connection: a device that was sent away to log has come back.
  void EndRemoteFiniteCollection();

 private:
  void HandleNotification(std::span<const uint8_t> payload);

  std::atomic<uint32_t> mDefaultChannelMask{0};

  mutable Mutex mMapMutex;
  std::string mMapText GUARDED_BY(mMapMutex);
  std::unique_ptr<const HXLMapParser> mMap GUARDED_BY(mMapMutex);  // never null

  mutable Mutex mCacheMutex;
  RQ7IOFiniteStatus mFiniteStatus GUARDED_BY(mCacheMutex);
};

}  // namespace qor
