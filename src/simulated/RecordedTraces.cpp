#include "src/simulated/RecordedTraces.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

namespace qor {
namespace {

// A time that misses a point by less is the point's.
constexpr double kTimeTolerance = 1e-9;

// A point that a trace passes exactly.
struct Landmark {
  double time;
  double value;
};

constexpr Landmark kCuffPressure[] = {
    {0, -1.0409524717833847},
    {5, -0.9},
    {6, 12},
    {12, 155},
    {12.72, 162.46195915783755},
    {14, 156},
    {20, 134},
    {30, 100},
    {40, 72},
    {50, 49},
    {60, 30},
    {74.54, 7.7476393901742995},
};

// The R peaks, and the other waves of a heartbeat by their distance from its R peak.
constexpr Landmark kHeartbeats[] = {
    {0.515, 2.0681610107421875},
    {1.33, 1.9933929443359375},
    {2.145, 1.9521942138671875},
    {2.955, 1.8957366943359375},
};
constexpr Landmark kBeforeRPeak[] = {
    {-0.22, -0.16}, {-0.16, 0.02}, {-0.1, -0.17}, {-0.05, -0.17}, {-0.03, -0.27},
};
constexpr Landmark kAfterRPeak[] = {
    {0.03, -0.39}, {0.07, -0.19}, {0.17, -0.12}, {0.28, 0.2}, {0.39, -0.15},
};
constexpr Landmark kEKGStart[] = {{0, 0.209716796875}, {0.1, -0.15}};
constexpr Landmark kEKGEnd = {3, -0.2662811279296875};

constexpr Landmark kChromatogram[] = {
    {0, 0},       {36.25, 0}, {36.5, 1},   {38.75, 11}, {44, 1},       {58, 1},    {62.25, 29},
    {69, 3},      {78, 2},    {83.5, 88},  {91, 14},    {94, 16},      {99, 165},  {99.25, 165},
    {105, 45},    {110, 15},  {130, 5},    {175, 2},    {177, 3},      {183, 190}, {192.25, 1183},
    {200, 330},   {207, 95},  {214.5, 60}, {223, 720},  {232.5, 2103}, {238, 560}, {242, 215},
    {248.5, 136}, {300, 82},  {404.5, 49},
};

// The slope with which a curve passes a landmark without swinging beyond its neighbours.
double SlopeAt(std::span<const Landmark> landmarks, size_t i) {
  const auto chord = [&](size_t from) {
    return (landmarks[from + 1].value - landmarks[from].value) /
           (landmarks[from + 1].time - landmarks[from].time);
  };
  if (i == 0) return chord(0);
  if (i + 1 == landmarks.size()) return chord(i - 1);
  const double before = chord(i - 1), after = chord(i);
  return before * after > 0 ? 2 * before * after / (before + after) : 0;
}

// A smooth curve through the landmarks, whose extremes are landmarks.
RecordedTrace Through(std::span<const Landmark> landmarks, double step) {
  RecordedTrace trace{step, {}};
  for (size_t i = 0; i + 1 < landmarks.size(); ++i) {
    const Landmark &from = landmarks[i], &to = landmarks[i + 1];
    const double span = to.time - from.time, rise = to.value - from.value;
    const double leaving = SlopeAt(landmarks, i) * span,
                 arriving = SlopeAt(landmarks, i + 1) * span;
    const double points = std::round(span / step);
    for (int point = 0; point < points; ++point) {
      const double x = point / points;
      trace.values.push_back(from.value + x * x * (3 - 2 * x) * rise +
                             x * (1 - x) * ((1 - x) * leaving - x * arriving));
    }
  }
  trace.values.push_back(landmarks.back().value);
  return trace;
}

// While the cuff empties, the pulse shows in it: most of all at the mean arterial pressure.
RecordedTrace MakeCuffTrace() {
  constexpr double kFrom = 14, kUntil = 70, kStrongest = 31, kSpread = 11;  // seconds
  constexpr double kBeatsPerSecond = 1.25, kAmplitude = 1;
  RecordedTrace trace = Through(kCuffPressure, 0.01);
  for (size_t i = *trace.IndexAt(kFrom); i < *trace.IndexAt(kUntil); ++i) {
    const double time = trace.TimeOf(i);
    trace.values[i] += kAmplitude * std::exp(-std::pow((time - kStrongest) / kSpread, 2)) *
                       std::sin(2 * std::numbers::pi * kBeatsPerSecond * (time - kFrom));
  }
  return trace;
}

RecordedTrace MakeEKGTrace() {
  std::vector<Landmark> landmarks(std::begin(kEKGStart), std::end(kEKGStart));
  for (const Landmark& peak : kHeartbeats) {
    for (const auto& [offset, value] : kBeforeRPeak)
      landmarks.push_back({peak.time + offset, value});
    landmarks.push_back(peak);
    for (const auto& [offset, value] : kAfterRPeak)
      landmarks.push_back({peak.time + offset, value});
  }
  std::erase_if(landmarks, [](const Landmark& landmark) { return landmark.time >= kEKGEnd.time; });
  landmarks.push_back(kEKGEnd);
  return Through(landmarks, 0.005);
}

RecordedTrace MakeChromatogram() {
  RecordedTrace trace = Through(kChromatogram, 0.25);
  for (double& value : trace.values) value = std::floor(value);
  return trace;
}

}  // namespace

std::optional<size_t> RecordedTrace::IndexAt(double time) const {
  const double index = std::ceil((time - kTimeTolerance) / step);
  if (!(index < static_cast<double>(values.size()))) return std::nullopt;
  return static_cast<size_t>(std::max(index, 0.0));
}

// The traces are never destroyed: a device's thread may read them while the process ends.

const RecordedTrace& Soft2BPData() {
  static const auto* const trace = new RecordedTrace(MakeCuffTrace());
  return *trace;
}

const RecordedTrace& Soft2EKGData() {
  static const auto* const trace = new RecordedTrace(MakeEKGTrace());
  return *trace;
}

const RecordedTrace& SoftGCData() {
  static const auto* const trace = new RecordedTrace(MakeChromatogram());
  return *trace;
}

}  // namespace qor
