#include "src/functions/BloodPressureFunctions.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "src/host/Logger.h"

namespace qor::Functions {
namespace {

// Recordings must last longer than this; and from then on the end of the deflation is watched for.
constexpr double kShortest = 40;
// The pressure drops so far within so many samples when the cuff is taken off.
constexpr double kRemovalDrop = 2;
constexpr size_t kRemovalSamples = 4;
// Below this pressure the deflation is over.
constexpr double kLowestPressure = 50;
// The time from the largest pressure to the first sample that counts.
constexpr double kSettlingTime = 4;
// How many samples the slow fall of the pressure is taken as a straight line, and how many at
// least are searched for peaks with the same thresholds.
constexpr size_t kBlockLength = 200;
constexpr double kZero = 1.1e-99;
// A peak begins above the first and ends below the second fraction of a window's largest value.
constexpr double kPeakBegin = 0.65;
constexpr double kPeakEnd = 0.5;
constexpr double kSmallestBand = 0.1;
constexpr size_t kFewestPeaks = 15;
// A peak that is so many times larger than the one before is no heartbeat.
constexpr double kLargestJump = 1.8;
// Where on the envelope's sides the two pressures lie, as fractions of the way in time.
constexpr double kSystolicPlace = 0.57;
constexpr double kDiastolicPlace = 0.26;

struct Line {
  double slope = 0;
  double intercept = 0;

  double At(double x) const { return slope * x + intercept; }
};

// The least-squares line; a level one at 0 when the points make none.
Line linearFit(std::span<const double> x, std::span<const double> y) {
  const size_t count = x.size();
  if (count < 2) {
    Log(LogLevel::kWarning, "Not enough points in linearFit()!");
    return {};
  }
  // Around the means, so that times far from 0 cost no digits.
  double meanX = 0;
  double meanY = 0;
  for (size_t i = 0; i < count; ++i) {
    meanX += x[i] / static_cast<double>(count);
    meanY += y[i] / static_cast<double>(count);
  }
  double squares = 0;
  double products = 0;
  for (size_t i = 0; i < count; ++i) {
    squares += (x[i] - meanX) * (x[i] - meanX);
    products += (x[i] - meanX) * (y[i] - meanY);
  }
  if (squares == 0) {
    Log(LogLevel::kWarning,
        count == 2 ? "Vertical line in linearFit()!" : "Delta is 0 in in linearFit()!");
    return {};
  }
  const double slope = products / squares;
  return {slope, meanY - slope * meanX};
}

// The rows that have both a pressure and a time; the others take no part.
struct Recording {
  std::vector<double> pressure;
  std::vector<double> time;
  std::vector<size_t> row;

  Recording(std::span<const double> pressures, std::span<const double> times) {
    for (size_t i = 0; i < times.size(); ++i) {
      if (std::isnan(pressures[i]) || std::isnan(times[i])) continue;
      pressure.push_back(pressures[i]);
      time.push_back(times[i]);
      row.push_back(i);
    }
  }

  // The pressure of the first sample at or after a moment that lies within the recording; else NaN.
  double PressureAt(double moment) const {
    for (size_t i = 1; i < time.size(); ++i) {
      const auto [earlier, later] = std::minmax(time[i - 1], time[i]);
      if (earlier <= moment && moment <= later) return pressure[i];
    }
    return kNan;
  }
};

// The samples first to end - 1 that are taken while the cuff is let down. Empty when there are
// none.
struct Deflation {
  size_t first = 0;
  size_t end = 0;
};

Deflation FindDeflation(const Recording& recording) {
  const auto& [pressure, time, row] = recording;
  size_t end = 0;
  size_t largest = 0;
  for (; end < time.size(); ++end) {
    if (pressure[end] > pressure[largest]) largest = end;
    if (!(time[end] - time[0] > kShortest)) continue;
    if (end >= kRemovalSamples && pressure[end - kRemovalSamples] - kRemovalDrop > pressure[end]) {
      Log(LogLevel::kWarning, "Assume cuff removal at index: %zu", row[end]);
      break;
    }
    if (pressure[end] < kLowestPressure) break;
  }
  size_t first = largest;
  while (first < time.size() && time[first] < time[largest] + kSettlingTime) ++first;
  return first + 1 < end ? Deflation{first, end} : Deflation{};
}

// Takes the slow fall of the pressure away, block by block. The smallest value of a block becomes
// 0. Blocks are counted in rows, so that a few empty ones don't move all those behind them.
std::vector<double> RemoveTrend(const Recording& recording, const Deflation& deflation) {
  const auto& [pressure, time, row] = recording;
  std::vector<double> values(pressure.begin() + static_cast<std::ptrdiff_t>(deflation.first),
                             pressure.begin() + static_cast<std::ptrdiff_t>(deflation.end));
  const std::span<const double> times(time.data() + deflation.first, values.size());
  const std::span<const size_t> rows(row.data() + deflation.first, values.size());
  for (size_t first = 0, end = 0; first < values.size(); first = end) {
    const size_t blockNumber = (rows[first] - rows[0]) / kBlockLength;
    while (end < values.size() && (rows[end] - rows[0]) / kBlockLength == blockNumber) ++end;
    const std::span<double> block(values.data() + first, end - first);
    const Line trend = linearFit(times.subspan(first, block.size()), block);
    for (size_t i = 0; i < block.size(); ++i) block[i] -= trend.At(times[first + i]);
    const double lift = std::abs(*std::min_element(block.begin(), block.end()));
    for (double& value : block) value += lift;
  }
  return values;
}

// The positions of the heartbeats' peaks. Each window has thresholds of its own and ends where the
// signal is 0, so that none cuts through a peak.
std::vector<size_t> FindPeaks(std::span<const double> values) {
  constexpr size_t kNone = std::numeric_limits<size_t>::max();
  const size_t count = values.size();
  std::vector<size_t> peaks;
  size_t candidate = kNone;
  size_t zero = 0;
  for (size_t start = 0;;) {
    size_t end = start + kBlockLength;
    for (zero = std::max(zero, end); zero < count && !(values[zero] < kZero);) ++zero;
    if (zero < count) end = zero;
    if (count <= end + kBlockLength) end = count - 1;
    if (values[end] > kZero)
      Log(LogLevel::kWarning, "Possible bad subsample in FindSystolicAndDiastolic");

    const double largest = *std::max_element(values.begin() + static_cast<std::ptrdiff_t>(start),
                                             values.begin() + static_cast<std::ptrdiff_t>(end));
    const double peakBegin = kPeakBegin * largest;
    const double peakEnd = kPeakEnd * largest;
    for (size_t i = start; i < end && peakBegin - peakEnd > kSmallestBand; ++i) {
      if (values[i] > peakBegin && (candidate == kNone || values[i] > values[candidate]))
        candidate = i;
      if (values[i] < peakEnd && candidate != kNone) {
        peaks.push_back(candidate);
        candidate = kNone;
      }
    }
    if (count <= end + kBlockLength) return peaks;
    start = end;
  }
}

// A heartbeat: its place among all peaks found, and its position in the signal.
struct Beat {
  size_t number;
  size_t position;
};

// Drops peaks that jump up from the last one kept.
std::vector<Beat> DropJumps(const std::vector<size_t>& peaks, std::span<const double> values) {
  std::vector<Beat> beats;
  for (size_t i = 0; i < peaks.size(); ++i) {
    if (beats.empty() || values[peaks[i]] <= kLargestJump * values[beats.back().position])
      beats.push_back({i, peaks[i]});
  }
  return beats;
}

// When one side of the envelope, a straight line, has come a part of the way between the moment
// where it is 0 and the largest beat. NaN when it doesn't rise towards that beat.
double MomentOnEnvelope(std::span<const Beat> beats, std::span<const double> time,
                        std::span<const double> values, double direction, double largestTime,
                        double fromLargest) {
  std::vector<double> x;
  std::vector<double> y;
  for (const Beat& beat : beats) {
    x.push_back(time[beat.position]);
    y.push_back(values[beat.position]);
  }
  const Line side = linearFit(x, y);
  if (!(side.slope * direction > 0)) return kNan;
  const double zero = -side.intercept / side.slope;
  return largestTime + fromLargest * (zero - largestTime);
}

std::shared_ptr<const BPCacheEntry> Analyse(const Recording& recording) {
  const std::vector<double>& times = recording.time;
  if (times.empty() || !(times.back() - times.front() > kShortest)) return nullptr;
  const Deflation deflation = FindDeflation(recording);
  if (deflation.end == 0) return nullptr;
  const size_t count = deflation.end - deflation.first;
  const auto time = std::span(times).subspan(deflation.first, count);
  const std::vector<double> values = RemoveTrend(recording, deflation);

  const std::vector<size_t> peaks = FindPeaks(values);
  if (peaks.size() < kFewestPeaks) {
    Log(LogLevel::kWarning, "Found fewer than %zu peaks (%zu).", kFewestPeaks, peaks.size());
    return nullptr;
  }
  const std::vector<Beat> beats = DropJumps(peaks, values);
  const auto largest = std::max_element(
      beats.begin(), beats.end(),
      [&](const Beat& a, const Beat& b) { return values[a.position] < values[b.position]; });
  const double largestTime = time[largest->position];

  const double systolicTime = MomentOnEnvelope({beats.begin(), largest + 1}, time, values, 1,
                                               largestTime, 1 - kSystolicPlace);
  const double diastolicTime =
      MomentOnEnvelope({largest, beats.end()}, time, values, -1, largestTime, kDiastolicPlace);
  if (std::isnan(systolicTime)) Log(LogLevel::kWarning, "Bad slope in systolic calculation");
  if (std::isnan(diastolicTime)) Log(LogLevel::kWarning, "Bad slope in diastolic calculation");
  // The heart has beaten at the dropped peaks, too.
  const double duration = time[beats.back().position] - largestTime;
  const double pulse =
      duration > kZero ? 60 * static_cast<double>(beats.back().number - largest->number) / duration
                       : kNan;

  auto entry = std::make_shared<BPCacheEntry>();
  entry->systolic = recording.PressureAt(systolicTime);
  entry->diastolic = recording.PressureAt(diastolicTime);
  entry->pulse = pulse;
  entry->meanArterialPressure = recording.PressureAt(largestTime);
  const auto rowOf = [&](size_t position) { return recording.row[deflation.first + position]; };
  entry->oscillations.assign(rowOf(count - 1) + 1, kNan);
  for (size_t i = 0; i < count; ++i) entry->oscillations[rowOf(i)] = values[i];
  entry->peaks.assign(rowOf(beats.back().position) + 1, kNan);
  for (const Beat& beat : beats) entry->peaks[rowOf(beat.position)] = values[beat.position];
  return entry;
}

// Mixes every bit of every value, in order.
uint64_t Fingerprint(std::span<const double> values, uint64_t seed) {
  uint64_t hash = seed ^ values.size();
  for (const double value : values) {
    hash = (hash ^ std::bit_cast<uint64_t>(value)) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
  }
  return hash;
}

}  // namespace

BloodPressureCache& BloodPressureCache::SharedInstance() {
  static BloodPressureCache* const cache = new BloodPressureCache();  // usable to the very end
  return *cache;
}

std::shared_ptr<const BPCacheEntry> BloodPressureCache::Find(unsigned experimentId,
                                                             const BPCacheKey& key) const {
  const MutexLock lock(mMutex);
  const auto found = mEntries.find(experimentId);
  return found != mEntries.end() && found->second.first == key ? found->second.second : nullptr;
}

void BloodPressureCache::Store(unsigned experimentId, BPCacheKey key,
                               std::shared_ptr<const BPCacheEntry> entry) {
  const MutexLock lock(mMutex);
  mEntries[experimentId] = {std::move(key), std::move(entry)};
}

void BloodPressureCache::Clear(unsigned experimentId) {
  const MutexLock lock(mMutex);
  mEntries.erase(experimentId);
}

std::shared_ptr<const BPCacheEntry> findSystolicAndDiastolic(
    Context& context, const std::shared_ptr<Evaluation::_Solution>& pressure,
    const std::shared_ptr<Evaluation::_Solution>& time) {
  const std::span<const double> pressures = Evaluation::SolutionValues(pressure, context).All();
  const std::span<const double> shownTimes = Evaluation::SolutionValues(time, context).All();
  std::vector<double> times(shownTimes.begin(), shownTimes.end());
  const double secondsPerUnit = SecondsPerUnit(*time, context);
  for (double& each : times) each *= secondsPerUnit;
  BPCacheKey key{pressure->GetSource().Description(), time->GetSource().Description(),
                 Fingerprint(times, Fingerprint(pressures, 0))};

  BloodPressureCache& cache = BloodPressureCache::SharedInstance();
  const unsigned experimentId = context.GetExperimentId();
  std::shared_ptr<const BPCacheEntry> entry = cache.Find(experimentId, key);
  Log("%s, %d: %s cached values (exp %u)", "findSystolicAndDiastolic", __LINE__,
      entry ? "found" : "no", experimentId);
  if (entry) return entry;
  const Recording recording(pressures, times);
  if (!times.empty() && recording.row.empty()) Log(LogLevel::kWarning, "Failed to find peak");
  entry = Analyse(recording);
  if (entry) cache.Store(experimentId, std::move(key), entry);
  return entry;
}

double BloodPressureFunc::Summarise(const Arguments& arguments, Context& context) const {
  const auto results = findSystolicAndDiastolic(context, arguments[0], arguments[1]);
  return results ? (*results).*mResult : kNan;
}

std::vector<double> OscillationsFunc::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                              Context& context) const {
  if (!HasChangedRows(changes)) return {kNan};
  const auto results = findSystolicAndDiastolic(context, arguments[0], arguments[1]);
  if (!results) return {kNan};
  const std::vector<double>& values = (*results).*mResult;
  return ChangedValues(changes,
                       [&](size_t row) { return row < values.size() ? values[row] : kNan; });
}

}  // namespace qor::Functions
