#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "src/devices/DeviceChild.h"
#include "src/platform/Mutex.h"
#include "src/simulated/Soft2Funcs.h"

namespace qor {

class HXLMapParser;

// A channel of a configurable simulated device: measures a waveform as time passes, live or into a
// log. Any thread.
class Soft2Channel : public DeviceChild {
 public:
  // A log takes no more.
  static constexpr size_t kMaxLoggedSamples = 1'000'000;

  using DeviceChild::DeviceChild;

  void SetChannelEnabled(bool enabled) override EXCLUDES(mSignalMutex);

  // See Soft2Funcs. A change leaves what was logged before it alone.
  void SetWaveform(Soft2Funcs waveform) EXCLUDES(mSignalMutex);
  pp::VarDictionary GetChannelConfig() const EXCLUDES(mSignalMutex);
  void SetChannelConfig(const pp::VarDictionary& config) EXCLUDES(mSignalMutex);

  // ---- live

  // Gives a record that has its time the value of the present sample count.
  void GenerateData(std::shared_ptr<Data> data) override EXCLUDES(mSignalMutex);
  // The samples that are due `elapsed` seconds after the start, `max` at most; none while it logs.
  int GetMeasurements(double elapsed, std::shared_ptr<Data>* out, int max) EXCLUDES(mSignalMutex);
  // While frozen, each call above gives one sample of the present time with the value of sample
  // `index`. A negative index freezes nothing, but sampling goes on from it.
  void Freeze(int index) EXCLUDES(mSignalMutex);
  // Sampling begins at 0 again, and catches up with the time.
  void Unfreeze() EXCLUDES(mSignalMutex);

  // ---- the log; a new run is appended to those before it

  void StartLogging() EXCLUDES(mSignalMutex);
  void StopLogging() EXCLUDES(mSignalMutex);
  size_t CountLoggedSamples() EXCLUDES(mSignalMutex);
  // New raw measurements of the first `max` samples.
  std::vector<std::shared_ptr<Data>> ReadLog(size_t max) EXCLUDES(mSignalMutex);
  void ClearLog() EXCLUDES(mSignalMutex);

 protected:
  // The coefficients stay.
  void SetWaveformType(FuncType type) EXCLUDES(mSignalMutex);

 private:
  struct LoggedSample {
    double time;
    double rawValue;
  };
  struct LoggingRun {
    double startTime;  // by the Clock
    double period;
    int count = 0;
  };

  // The log follows from the time, so it needs no thread: whoever looks at it, or changes what it
  // depends on, writes what has fallen due first.
  void CatchUpLog() REQUIRES(mSignalMutex);

  mutable Mutex mSignalMutex;  // also for changes of the sample count
  Soft2Funcs mWaveform GUARDED_BY(mSignalMutex);
  int mFrozenIndex GUARDED_BY(mSignalMutex) = -1;
  std::optional<LoggingRun> mLoggingRun GUARDED_BY(mSignalMutex);
  std::vector<LoggedSample> mLog GUARDED_BY(mSignalMutex);
};

// A socket of the handheld logger: "CH 1" to "CH 3" are analog, "DIG 1" and "DIG 2" digital.
class Soft2ChannelTRBO : public Soft2Channel {
 public:
  static constexpr int kFirstDigital = 4;
  static constexpr int kLast = 5;

  Soft2ChannelTRBO(Device& device, int number);

  bool IsDigital() const { return GetChannel() >= kFirstDigital; }
  // Plugs the sensor with this auto id in, with a waveform that suits it; 0 unplugs.
  void PlugSensor(int autoId);

 private:
  Soft2Funcs UsualWaveform() const;
};

// A channel of a newer device, as the built-in map of its order code has it.
class Soft2ChannelHXL : public Soft2Channel {
 public:
  Soft2ChannelHXL(Device& device, const HXLMapParser& map, std::shared_ptr<SensorInfo> info,
                  int number, bool enabled);

  // Enabling it disables the channels that can't run beside it.
  void SetChannelEnabled(bool enabled) override;
  // Null while it is disabled.
  std::shared_ptr<SensorInfo> GetSensorInfo() override;

  // A sine and a pulse get coefficients that tell the channels apart; other types keep the present.
  void SetFunction(FuncType type);

 private:
  const uint32_t mExclusivityMask;
};

}  // namespace qor
