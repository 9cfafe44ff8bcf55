/*
 * Computes blood-pressure functions from a recording in plain steps: cut out the deflation, remove
 * the straight trend block by block, find the peaks of the oscillation that is left, and derive
 * the wanted number or series. PlainBloodPressure runs these steps in order and gives NaN in all
 * rows when one of them leaves too little. Each sample carries its row, so a series finds its way
 * back after empty rows were dropped.
 */
#include "tests/dataworld/PlainBloodPressure.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace qor {
namespace {

using Rows = PlainFormula::Rows;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

struct Sample {
  size_t row;
  double time;
  double pressure;  // later the oscillation alone
};
using Samples = std::vector<Sample>;

// Slope and intercept of the least-squares line.
std::pair<double, double> Fit(const Samples& samples) {
  const double n = static_cast<double>(samples.size());
  // One point has no slope. The 0 makes the caller's check of the slope fail, so the result stays
  // empty.
  if (n < 2) return {0, 0};
  double x = 0, y = 0, xx = 0, xy = 0;
  for (const Sample& sample : samples) {
    // Times are counted from the first sample to keep the sums small; the intercept is moved back
    // at the end. With slope 2, first time 10 and a relative intercept of 5 it becomes -15.
    const double time = sample.time - samples[0].time;
    x += time;
    y += sample.pressure;
    xx += time * time;
    xy += time * sample.pressure;
  }
  const double slope = (n * xy - x * y) / (n * xx - x * x);
  return {slope, (y - slope * x) / n - slope * samples[0].time};
}

double Largest(const Samples& samples) {
  // Needs at least one sample.
  double largest = samples[0].pressure;
  for (const Sample& sample : samples) largest = std::max(largest, sample.pressure);
  return largest;
}

// The samples from four seconds after the largest pressure to the end of the deflation.
Samples Deflation(const Samples& all) {
  Samples result;
  double largest = -1e300, from = 0;
  for (size_t i = 0; i < all.size(); ++i) {
    const auto& [row, time, pressure] = all[i];
    if (pressure > largest) {
      largest = pressure;
      // Each new maximum moves the start, which is final only after the loop. That is why early
      // samples are erased at the end.
      from = time + 4;
    }
    // After 40 seconds the deflation ends with a fall of more than 2 within four samples or a
    // pressure below 50.
    if (time - all[0].time > 40 &&
        ((i >= 4 && all[i - 4].pressure - 2 > pressure) || pressure < 50))
      break;
    result.push_back(all[i]);
  }
  std::erase_if(result, [&](const Sample& sample) { return sample.time < from; });
  return result;
}

// Blocks of 200 rows lose their straight line and then stand on 0.
void RemoveTrend(Samples& samples) {
  // Blocks go by row and not by number of samples, so gaps make them smaller. The map's order
  // keeps the rows in order.
  std::map<size_t, Samples> blocks;
  for (const Sample& sample : samples)
    blocks[(sample.row - samples[0].row) / 200].push_back(sample);
  samples.clear();
  for (auto& [number, block] : blocks) {
    const auto [slope, intercept] = Fit(block);
    double least = 1e300;
    for (Sample& sample : block) {
      sample.pressure -= slope * sample.time + intercept;
      least = std::min(least, sample.pressure);
    }
    // The least value of a fitted block is not above 0, so this puts it on exactly 0. FindPeaks
    // cuts its windows at such zeros.
    for (Sample& sample : block) sample.pressure += std::abs(least);
    samples.insert(samples.end(), block.begin(), block.end());
  }
}

Samples FindPeaks(const Samples& samples) {
  Samples peaks, candidate;
  for (size_t start = 0, end = 0; end + 1 < samples.size(); start = end) {
    end = start + 200;
    size_t zero = end;
    while (zero < samples.size() && samples[zero].pressure >= 1.1e-99) ++zero;
    if (zero < samples.size()) end = zero;
    // With 200 samples or fewer left, the window takes them all but the last, which also ends the
    // loop.
    if (end + 200 >= samples.size()) end = samples.size() - 1;
    const Samples window(samples.begin() + static_cast<ptrdiff_t>(start),
                         samples.begin() + static_cast<ptrdiff_t>(end));
    const double high = 0.65 * Largest(window), low = 0.5 * Largest(window);
    if (high - low <= 0.1) continue;
    for (const Sample& sample : window) {
      // A candidate rises with the samples above the high mark and becomes a peak when the
      // pressure falls below the low one, so a crest with two tips counts once. It may wait for
      // that into the next window.
      if (sample.pressure > high && (candidate.empty() || sample.pressure > candidate[0].pressure))
        candidate = {sample};
      if (sample.pressure >= low || candidate.empty()) continue;
      peaks.push_back(candidate[0]);
      candidate.clear();
    }
  }
  return peaks;
}

double PressureAt(const Samples& all, double moment) {
  // Takes the later sample of the interval without interpolating. A moment outside the recording,
  // or NaN, gives NaN.
  for (size_t i = 1; i < all.size(); ++i)
    if (all[i - 1].time <= moment && moment <= all[i].time) return all[i].pressure;
  return kNaN;
}

}  // namespace

Rows PlainBloodPressure(const std::string& function, const Rows& pressures, const Rows& times) {
  Rows result(times.size(), kNaN);
  Samples all;
  for (size_t row = 0; row < times.size(); ++row)
    if (!std::isnan(times[row]) && !std::isnan(pressures[row]))
      all.push_back({row, times[row], pressures[row]});
  if (all.empty() || all.back().time - all[0].time <= 40) return result;
  Samples signal = Deflation(all);
  if (signal.size() < 2) return result;
  RemoveTrend(signal);
  const Samples peaks = FindPeaks(signal);
  if (peaks.size() < 15) return result;

  Samples beats, rising, falling;
  size_t largestPeak = 0, lastPeak = 0;
  for (size_t i = 0; i < peaks.size(); ++i) {
    // After a beat of 2.0 a peak of 3.7 is passed over. It still has its number in peaks, so the
    // pulse counts it.
    if (!beats.empty() && peaks[i].pressure > 1.8 * beats.back().pressure) continue;
    if (beats.empty() || peaks[i].pressure > Largest(beats)) largestPeak = i;
    lastPeak = i;
    beats.push_back(peaks[i]);
  }
  const Sample largest = peaks[largestPeak];
  for (const Sample& beat : beats) {
    // The largest beat belongs to both sides.
    if (beat.row <= largest.row) rising.push_back(beat);
    if (beat.row >= largest.row) falling.push_back(beat);
  }

  const auto everywhere = [&](double value) { return Rows(times.size(), value); };
  const auto series = [&](const Samples& samples) {
    for (const Sample& sample : samples) result[sample.row] = sample.pressure;
    return result;
  };
  if (function == "oscillations") return series(signal);
  if (function == "oscillatoryPeaks") return series(beats);
  if (function == "meanArterialPressure") return everywhere(PressureAt(all, largest.time));
  if (function == "pulse") {
    // Twelve peaks in 10 seconds give 72. If the largest beat is the last, there is no duration to
    // divide by.
    const double duration = beats.back().time - largest.time;
    return everywhere(duration > 0 ? 60 * static_cast<double>(lastPeak - largestPeak) / duration
                                   : kNaN);
  }
  const bool systolic = function == "systolic";
  const auto [slope, intercept] = Fit(systolic ? rising : falling);
  // Written as a negation so that a slope of NaN returns as well.
  if (systolic ? !(slope > 0) : !(slope < 0)) return result;
  // Where the fitted line reaches 0. With zero at 20 and the largest beat at 30, systolic is read
  // at 25.7.
  const double zero = -intercept / slope;
  return everywhere(PressureAt(all, systolic ? zero + 0.57 * (largest.time - zero)
                                             : largest.time + 0.26 * (zero - largest.time)));
}

}  // namespace qor
