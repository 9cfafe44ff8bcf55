#pragma once

#include <map>
#include <memory>
#include <string>

#include "src/functions/FunctionBase.h"
#include "src/platform/Mutex.h"

// Oscillometric blood pressure: what a recording of the pressure in a cuff says that was pumped up
// and let down slowly. Pressures are in mmHg, times in seconds.
namespace qor::Functions {

// The results of one recording. Numbers that it doesn't give are NaN.
struct BPCacheEntry {
  double systolic;
  double diastolic;
  double pulse;
  double meanArterialPressure;
  // One value for each row; both may end before the recording does.
  std::vector<double> oscillations;  // the pressure without its slow fall
  std::vector<double> peaks;         // its value at each heartbeat, NaN in between
};

// Which recording: the formulas of both arguments, and all that they come to.
struct BPCacheKey {
  std::string pressure;
  std::string time;
  uint64_t fingerprint;

  bool operator==(const BPCacheKey&) const = default;
};

// Keeps the last recording of each experiment, so that its numbers and series cost one analysis.
// Any thread may use it.
class BloodPressureCache {
 public:
  static BloodPressureCache& SharedInstance();

  // Null when the experiment's last recording was another one.
  std::shared_ptr<const BPCacheEntry> Find(unsigned experimentId, const BPCacheKey& key) const
      EXCLUDES(mMutex);
  void Store(unsigned experimentId, BPCacheKey key, std::shared_ptr<const BPCacheEntry> entry)
      EXCLUDES(mMutex);
  void Clear(unsigned experimentId) EXCLUDES(mMutex);

 private:
  mutable Mutex mMutex;
  std::map<unsigned, std::pair<BPCacheKey, std::shared_ptr<const BPCacheEntry>>> mEntries
      GUARDED_BY(mMutex);
};

// Analyses a recording, or finds what it came to before. Null when there is nothing to find in it:
// it is too short, or has too few heartbeats.
std::shared_ptr<const BPCacheEntry> findSystolicAndDiastolic(
    Context& context, const std::shared_ptr<Evaluation::_Solution>& pressure,
    const std::shared_ptr<Evaluation::_Solution>& time);

// One of the numbers.
class BloodPressureFunc : public SummaryFunction {
 public:
  BloodPressureFunc(const FunctionInfo& info, double BPCacheEntry::*result)
      : SummaryFunction(info), mResult(result) {}

 protected:
  double Summarise(const Arguments& arguments, Context& context) const override;

 private:
  double BPCacheEntry::*mResult;
};

// One of the series.
class OscillationsFunc : public SeriesFunction {
 public:
  OscillationsFunc(const FunctionInfo& info, std::vector<double> BPCacheEntry::*result)
      : SeriesFunction(info), mResult(result) {}

  using SeriesFunction::Compute;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  std::vector<double> BPCacheEntry::*mResult;
};

}  // namespace qor::Functions
