/*
 * Devices built from simulated channels, with no thread or timer behind them: each call works out
 * from the Clock what should have been measured by then. The device mostly passes a call on to its
 * channels, which hold the curves and the logs, and itself keeps the start time and the logging
 * status. A logged run goes from prepared (READY) through started (WAITING) to stopped
 * (COMPLETED), and its data can then be handed over as remote data. The subclasses differ in the
 * channels they create and in who chooses the sensors.
 */
#include "src/simulated/DeviceSoft2.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/SensorInfo.h"
#include "src/sensors/SensorWorld.h"
#include "src/simulated/Soft2Channel.h"

namespace qor {
namespace {

// The memory that the device claims to have, in bytes.
constexpr int kBufferSize = 65535;
constexpr int kSampleSize = 8;

}  // namespace

DeviceSoft2::DeviceSoft2(DeviceType type, const std::string& orderCode, const std::string& name,
                         int number, DeviceInterface& driver)
    : Device(type, name, driver), mNumber(number) {
  mUseRawMeasurements = false;
  UpdateInfo([&](DeviceInfo& info) {
    info.deviceName = name;
    info.productName = info.orderCode = orderCode;
  });
}

// The pointers are borrowed from the device's children, which stay the owners. The cast is by
// reference, so a child of another type would throw std::bad_cast instead of being skipped.
std::vector<Soft2Channel*> DeviceSoft2::Channels() const {
  std::vector<Soft2Channel*> channels;
  for (DeviceChild* child : GetChildren()) channels.push_back(&dynamic_cast<Soft2Channel&>(*child));
  return channels;
}

pp::VarDictionary DeviceSoft2::GetDeviceConfig() const {
  pp::VarArray channels;
  for (const Soft2Channel* channel : Channels()) channels.Append(channel->GetChannelConfig());
  pp::VarDictionary config;
  config.Set("channels", channels);
  return config;
}

// Entries belong to channels by position alone, in the same order in which GetDeviceConfig writes
// them, so a dictionary that came from there can be given back unchanged.
void DeviceSoft2::SetDeviceConfig(const pp::VarDictionary& config) {
  const pp::VarArray given(config.Get("channels"));
  uint32_t index = 0;
  for (Soft2Channel* channel : Channels())
    channel->SetChannelConfig(pp::VarDictionary(given.Get(index++)));
}

void DeviceSoft2::Freeze(int index) {
  Log(LogLevel::kNote, "freezing device at %d", index);
  for (Soft2Channel* channel : Channels()) channel->Freeze(index);
}

void DeviceSoft2::Unfreeze() {
  for (Soft2Channel* channel : Channels()) channel->Unfreeze();
}

// The channels take over their sample period when logging starts, so PrepareCollection has to come
// before this. A live run needs only the start time, from which GetMeasurements counts.
bool DeviceSoft2::StartCollecting() {
  mStartTime = Clock::Seconds();
  if (!GetCollectionParams().remoteLogging) return true;
  if (GetOfflineLoggingStatus() != OfflineLoggingStatus::READY) return false;
  // Milliseconds since the epoch tell when the run took place; mStartTime serves only for
  // differences.
  SetOfflineStartTime(static_cast<uint64_t>(Clock::SecondsSinceEpoch() * 1000));
  for (Soft2Channel* channel : Channels()) channel->StartLogging();
  return MoveTo(OfflineLoggingStatus::WAITING);
}

// A live run has nothing to end, hence true. For a logged one the channels first add what is still
// due, so the log is whole when the status says COMPLETED.
bool DeviceSoft2::StopCollecting() {
  if (GetOfflineLoggingStatus() != OfflineLoggingStatus::WAITING) return true;
  for (Soft2Channel* channel : Channels()) channel->StopLogging();
  return MoveTo(OfflineLoggingStatus::COMPLETED);
}

// With a period of 0.5 and exactly 2 seconds gone, samples 0 to 3 are due; number 4 needs more
// than 2 seconds.
int DeviceSoft2::GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* out, int max) {
  return dynamic_cast<Soft2Channel&>(channel).GetMeasurements(Clock::Seconds() - mStartTime, out,
                                                              max);
}

// Here shared_from_this would throw std::bad_weak_ptr, whereas lock gives an empty pointer.
bool DeviceSoft2::MoveTo(OfflineLoggingStatus status) {
  // There is no owner any more while the last one's release disconnects the device.
  return UpdateOfflineCollectionStatus(weak_from_this().lock(), status);
}

// The old log goes last, so a refused run leaves it as it was. The period kept here is only
// reported in the status; the channels log with their own.
bool DeviceSoft2::PrepareOfflineCollection(const CollectionParams& params) {
  if (params.trigger.enabled || !MoveTo(OfflineLoggingStatus::READY)) return false;
  mLoggingPeriod = params.delta;
  return DeleteOfflineData();
}

// The result is 0 or 1: any_of takes a count other than zero as true, and all the channels' logs
// together make one run.
int DeviceSoft2::GetNumberOfOfflineRuns() const {
  return std::ranges::any_of(Channels(), &Soft2Channel::CountLoggedSamples);
}

bool DeviceSoft2::RetrieveOfflineData(bool deleteAfter) {
  if (GetNumberOfOfflineRuns() == 0) return false;
  RetrieveOfflineData(std::numeric_limits<uint32_t>::max(), Soft2Channel::kMaxLoggedSamples);
  // The host is asked first and the log deleted only when it agrees. If it doesn't, the answer is
  // false although the channels have already received their remote data.
  return !deleteAfter || (DeviceHost::Get()->TakeLoggedRun() && DeleteOfflineData());
}

bool DeviceSoft2::RetrieveOfflineData(uint32_t channelMask, size_t count) {
  for (Soft2Channel* channel : Channels()) {
    // Wanted means that the mask covers all of the channel's bits. For a channel with bit 4, a
    // mask of 6 leaves 4 & ~6 = 0, so it is wanted; a mask of 3 leaves 4, so it isn't.
    const bool isWanted = (channel->GetChannelMask() & ~channelMask) == 0;
    if (isWanted)
      Log(LogLevel::kNote, "channel has %zu remote data points", channel->CountLoggedSamples());
    channel->SetRemoteData(channel->ReadLog(isWanted ? count : 0));
  }
  return true;
}

bool DeviceSoft2::DeleteOfflineData() {
  for (Soft2Channel* channel : Channels()) channel->ClearLog();
  return true;
}

pp::Var DeviceSoft2::GetOfflineCollectionStatusDictionary() const {
  const OfflineLoggingStatus status = GetOfflineLoggingStatus();
  if (status == OfflineLoggingStatus::NOT_SUPPORTED) return pp::Var::kNull;

  // One snapshot of the channels serves both the loop and the row size below.
  const auto channels = Channels();
  pp::VarArray enabled;
  size_t logged = 0;
  for (Soft2Channel* channel : channels) {
    if (!channel->IsEnabled()) continue;
    enabled.Append(channel->GetName());
    // Channels can hold logs of different lengths, for instance when one was disabled during the
    // run; the longest counts.
    logged = std::max(logged, channel->CountLoggedSamples());
  }
  // A row has a sample of every channel, enabled or not. Four channels make 32 bytes, so the
  // buffer is said to hold 65535 / 32 = 2047 rows; with no channels the division is avoided.
  const int rowSize = kSampleSize * static_cast<int>(channels.size());

  pp::VarDictionary result;
  result.Set("offlineStatus", toString(status));
  result.Set("channelSize", kSampleSize);
  result.Set("runId", 0);
  result.Set("bufferSize", kBufferSize);
  result.Set("totalNumSamples", rowSize > 0 ? kBufferSize / rowSize : 0);
  result.Set("currentNumSamples", static_cast<int32_t>(logged));
  result.Set("measurementPeriod", mLoggingPeriod.load());
  result.Set("enabledChannels", enabled);
  return result;
}

// ---- the three kinds

DeviceSoft2Simple::DeviceSoft2Simple(DeviceType type, const std::string& orderCode,
                                     const std::string& name, int number, DeviceInterface& driver,
                                     int autoId, const Soft2Funcs& waveform)
    : DeviceSoft2(type, orderCode, name, number, driver) {
  auto channel = std::make_unique<Soft2Channel>(*this, name, 0, 0, 0, true, true);
  channel->SetWaveform(waveform);
  channel->SetManualSensorId(autoId);
  // The device owns the channel from here on, and the local pointer is empty.
  AddChild(std::move(channel));
}

DeviceSoft2HXL::DeviceSoft2HXL(DeviceType type, const std::string& orderCode,
                               const std::string& name, int number, DeviceInterface& driver)
    : DeviceSoft2(type, orderCode, name, number, driver), mMap(orderCode) {
  // This reads mMap, which the initialiser list has already built; an unknown order code has
  // thrown before any channel exists.
  InitChannels();
  EnableOfflineCollections(true);
}

void DeviceSoft2HXL::InitChannels() {
  uint32_t enabled = mMap.GetDefaultChannelMask();
  for (int number = 0; number < 32; ++number) {
    const uint32_t bit = 1u << number;
    if (!(mMap.GetChannelMask() & bit)) continue;
    // When the map enables nothing by default, its first channel is enabled. With channels 2 and 3
    // and no default, channel 2 sets the mask to 4, and channel 3 then finds 4 & 8 = 0 and stays
    // off.
    if (enabled == 0) enabled = bit;
    AddChild(std::make_unique<Soft2ChannelHXL>(
        *this, mMap, mMap.ParseHXLMapForChannel(number, "", ""), number, enabled & bit));
  }
}

DeviceSoft2TRBO::DeviceSoft2TRBO(DeviceType type, const std::string& orderCode, int number,
                                 DeviceInterface& driver)
    : DeviceSoft2(type, orderCode, "Dravik2 (SOFT)", number, driver) {
  for (int channel = 1; channel <= Soft2ChannelTRBO::kLast; ++channel)
    AddChild(std::make_unique<Soft2ChannelTRBO>(*this, channel));
}

// Numbers below 1 count as analog too, so callers have to check the range themselves.
bool DeviceSoft2TRBO::ChannelIsAnalog(int channel) {
  return channel < Soft2ChannelTRBO::kFirstDigital;
}

bool DeviceSoft2TRBO::SetChannel(int channel, int autoId) {
  const bool analog = ChannelIsAnalog(channel);
  const auto fits = [&](const auto& info) {
    return info->autoId == autoId && (info->type == SensorType::kAnalog) == analog;
  };
  // 0 is no sensor, whatever the catalogue has under it.
  if (channel >= 1 &&
      (autoId == 0 || std::ranges::none_of(SensorWorld::Instance()->GetSensorMap(), fits))) {
    Log(LogLevel::kWarning, "Invalid sensorId %d for %s channel", autoId,
        analog ? "analog" : "digital");
    return false;
  }
  Soft2ChannelTRBO* const socket = FindSocket(channel);
  if (socket) socket->PlugSensor(autoId);
  return socket;
}

// Id 0 takes the sensor out; the socket keeps its last curve.
bool DeviceSoft2TRBO::ClearChannel(int channel) {
  Soft2ChannelTRBO* const socket = FindSocket(channel);
  if (socket) socket->PlugSensor(0);
  return socket;
}

Soft2ChannelTRBO* DeviceSoft2TRBO::FindSocket(int channel) const {
  if (DeviceChild* const found = FindChannel(channel))
    return dynamic_cast<Soft2ChannelTRBO*>(found);
  Log(channel < 1 ? LogLevel::kError : LogLevel::kWarning, "Invalid channelNum %d", channel);
  return nullptr;
}

}  // namespace qor
