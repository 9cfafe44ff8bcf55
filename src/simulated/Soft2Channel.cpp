/*
 * Computes a channel's samples from its waveform at the moment they are asked for, either live or
 * into a log kept in the channel. The log is filled lazily: whatever changes the curve or the
 * enabled state, or reads, ends or clears the log, first calls CatchUpLog, so that samples already
 * due are made under the old settings. mSignalMutex guards the waveform, the log and the frozen
 * index together. The two subclasses choose the curves, one by the sensor plugged in, the other by
 * the device's map.
 */
#include "src/simulated/Soft2Channel.h"

#include <algorithm>
#include <utility>

#include "src/devices/Device.h"
#include "src/host/Logger.h"
#include "src/platform/Clock.h"
#include "src/sensors/HXLMapParser.h"
#include "src/sensors/SensorInfo.h"
#include "src/simulated/Sampling.h"

namespace qor {
namespace {

// Digital sockets count from 1 again: the one with the number kFirstDigital is "DIG 1".
std::string SocketName(int number) {
  constexpr int kAnalogSockets = Soft2ChannelTRBO::kFirstDigital - 1;
  return number > kAnalogSockets ? "DIG " + std::to_string(number - kAnalogSockets)
                                 : "CH " + std::to_string(number);
}

// Each channel has a frequency of its own, so that their curves differ.
Soft2Funcs SineOfChannel(int number, double amplitude = 1.1, double offset = 0) {
  return Soft2Funcs::ConfigureSin(0.1 * number, amplitude, offset);
}

FuncType WaveformFor(SensorDataMode mode) {
  if (mode == SensorDataMode::kRadiation || mode == SensorDataMode::kDrop)
    return FuncType::kReflection;
  return mode == SensorDataMode::kGate ? FuncType::kPulse : FuncType::kSin;
}

}  // namespace

void Soft2Channel::SetChannelEnabled(bool enabled) {
  {
    MutexLock lock(mSignalMutex);
    // This has to precede the change, because CatchUpLog does nothing for a disabled channel and
    // the samples due until now would be missing. The lock ends with the block, before the base
    // class is called.
    CatchUpLog();
  }
  DeviceChild::SetChannelEnabled(enabled);
}

void Soft2Channel::SetWaveform(Soft2Funcs waveform) {
  MutexLock lock(mSignalMutex);
  CatchUpLog();
  mWaveform = std::move(waveform);
}

void Soft2Channel::SetWaveformType(FuncType type) {
  MutexLock lock(mSignalMutex);
  CatchUpLog();
  mWaveform.SetFunction(type);
}

pp::VarDictionary Soft2Channel::GetChannelConfig() const {
  MutexLock lock(mSignalMutex);
  return mWaveform.GetFuncConfig();
}

void Soft2Channel::SetChannelConfig(const pp::VarDictionary& config) {
  MutexLock lock(mSignalMutex);
  CatchUpLog();
  mWaveform.SetFuncConfig(config);
}

void Soft2Channel::GenerateData(std::shared_ptr<Data> data) {
  MutexLock lock(mSignalMutex);
  mWaveform.GenerateData(*data, GetSampleCount(), GetSamplePeriod());
}

int Soft2Channel::GetMeasurements(double elapsed, std::shared_ptr<Data>* out, int max) {
  MutexLock lock(mSignalMutex);
  // A channel that is logging delivers nothing live. The check of max also protects out[0] below,
  // which is written without a further test.
  if (mLoggingRun || max < 1) return 0;
  const double period = GetSamplePeriod();
  if (mFrozenIndex >= 0) {
    out[0] = std::make_shared<Data>();
    out[0]->time = mFrozenIndex * period;
    mWaveform.GenerateData(*out[0], mFrozenIndex, period);  // the count begins anew with each run
    // The value belongs to the frozen sample, but the time moves on. Frozen at 10 with a period of
    // 0.5, the curve is taken at 5 seconds, and the sample is stamped with the time since the
    // start.
    out[0]->time = elapsed;
    return 1;
  }
  return MakeDueSamples(*this, elapsed, out, max, [&, waveform = &mWaveform](const auto& sample) {
    waveform->GenerateData(*sample, GetSampleCount(), period);
  });
}

void Soft2Channel::Freeze(int index) {
  MutexLock lock(mSignalMutex);
  mFrozenIndex = index;
  SetSampleCount(index);
}

void Soft2Channel::Unfreeze() {
  MutexLock lock(mSignalMutex);
  // Any negative index means not frozen. The start time stays, so counting from 0 makes the whole
  // run due again: after 10 seconds at a period of 0.5 that is 20 samples, handed out as far as
  // max allows.
  mFrozenIndex = -1;
  SetSampleCount(0);
}

void Soft2Channel::StartLogging() {
  MutexLock lock(mSignalMutex);
  // The period is copied, so a later change of the channel's period doesn't affect a run under
  // way.
  mLoggingRun = {Clock::Seconds(), GetSamplePeriod()};
}

void Soft2Channel::StopLogging() {
  MutexLock lock(mSignalMutex);
  // Once the run is reset nothing more can be added, so the last samples have to be made first.
  CatchUpLog();
  mLoggingRun.reset();
}

size_t Soft2Channel::CountLoggedSamples() {
  MutexLock lock(mSignalMutex);
  CatchUpLog();
  return mLog.size();
}

std::vector<std::shared_ptr<Data>> Soft2Channel::ReadLog(size_t max) {
  MutexLock lock(mSignalMutex);
  CatchUpLog();
  std::vector<std::shared_ptr<Data>> records(std::min(max, mLog.size()));
  for (size_t i = 0; i < records.size(); ++i)
    records[i] = Data::MakeRaw(mLog[i].rawValue, mLog[i].time);
  return records;
}

void Soft2Channel::ClearLog() {
  MutexLock lock(mSignalMutex);
  // Samples already due are made and thrown away with the rest; otherwise the next catch-up would
  // put them into the emptied log. Assigning a new vector also gives up the memory, which clear()
  // would keep.
  CatchUpLog();
  mLog = std::vector<LoggedSample>();
}

// The caller holds mSignalMutex. The count is a reference into the run, so each call goes on where
// the last one ended: at 1.2 seconds with a period of 0.5 it adds samples 0, 1 and 2, and the next
// call begins with 3. A full log takes no more.
void Soft2Channel::CatchUpLog() {
  if (!mLoggingRun || !IsEnabled()) return;
  auto& [startTime, period, count] = *mLoggingRun;
  const double elapsed = Clock::Seconds() - startTime;
  for (; mLog.size() < kMaxLoggedSamples && IsSampleDue(count, period, elapsed); ++count) {
    Data sample;
    sample.time = count * period;
    mWaveform.GenerateData(sample, count, period);
    mLog.push_back({sample.time, sample.rawValue});
  }
}

// ---- the handheld logger

Soft2ChannelTRBO::Soft2ChannelTRBO(Device& device, int number)
    : Soft2Channel(device, SocketName(number), number, number, 1u << number, true, true) {
  SetWaveform(UsualWaveform());
}

Soft2Funcs Soft2ChannelTRBO::UsualWaveform() const {
  return IsDigital() ? Soft2Funcs::ConfigurePulse(false, GetChannel() - kFirstDigital + 1)
                     : SineOfChannel(GetChannel());
}

void Soft2ChannelTRBO::PlugSensor(int autoId) {
  const int number = GetChannel();
  // Sensors without a case get the socket's usual curve, and id 0 leaves the curve alone.
  switch (autoId) {
    case 2:
      SetWaveform(IsDigital() ? SineOfChannel(number, 1.0 / 700, 1.0 / 700)
                              : Soft2Funcs::ConfigureSin(0.5, 9, 0));
      break;
    case 6:
      // An offset equal to the amplitude keeps the sine from going negative: here it runs from 0
      // to 360.
      SetWaveform(SineOfChannel(number, 180, 180));
      break;
    case 13:
      SetWaveform(IsDigital() ? SineOfChannel(number, 1000, 1000)
                              : Soft2Funcs::ConfigureSin(1.1, 1, 1));
      break;
    case 15:
      SetWaveformType(FuncType::kEkg);
      break;
    case 54:
      SetWaveform({FuncType::kConst, {0.95}});
      break;
    case 66:
      SetWaveformType(FuncType::kBloodPressure);
      break;
    case 68:
      SetWaveform(Soft2Funcs::ConfigureSin(0.25, 1, 2.5));
      break;
    default:
      if (autoId > 0) SetWaveform(UsualWaveform());
  }
  SetManualSensorId(autoId);
}

// ---- the newer family

Soft2ChannelHXL::Soft2ChannelHXL(Device& device, const HXLMapParser& map,
                                 std::shared_ptr<SensorInfo> info, int number, bool enabled)
    : Soft2Channel(device, info->name, number, number, 1u << number, false, enabled),
      mExclusivityMask(map.GetChannelExclusivityMask(number)) {
  FuncType type = map.GetFunctionForChannel(number);
  if (type == FuncType::kAuto) type = WaveformFor(info->dataMode);
  SetFunction(type);
  SetWaveform({type, map.GetCoefficients(number)});
  SetManualSensorId(info->autoId);
  // Moved last, since the lines above still read from info.
  SetSensorInfo(std::move(info));
}

void Soft2ChannelHXL::SetChannelEnabled(bool enabled) {
  if (enabled)
    for (DeviceChild* other : mDevice.GetChildren())
      if (other->GetChannelMask() & mExclusivityMask) other->SetChannelEnabled(false);
  Soft2Channel::SetChannelEnabled(enabled);
}

std::shared_ptr<SensorInfo> Soft2ChannelHXL::GetSensorInfo() {
  return IsEnabled() ? GetStoredSensorInfo() : nullptr;
}

void Soft2ChannelHXL::SetFunction(FuncType type) {
  if (type == FuncType::kSin) return SetWaveform(SineOfChannel(GetChannel()));
  if (type == FuncType::kPulse)
    return SetWaveform(Soft2Funcs::ConfigurePulse(false, GetChannel() - 1));
  SetWaveformType(type);
  // The range relies on the order of the enumerators. A type outside it is set all the same, with
  // a warning.
  if (type != FuncType::kConst && (type < FuncType::kReflection || type > FuncType::kCartPosConstA))
    Log(LogLevel::kWarning, "%s, %d: unhandled function type %d", __func__, __LINE__,
        static_cast<int>(type));
}

}  // namespace qor
