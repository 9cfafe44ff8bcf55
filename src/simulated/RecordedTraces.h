#pragma once

#include <cstddef>
#include <optional>
#include <vector>

namespace qor {

// A curve that a simulated channel plays once: values at even steps from time 0.
struct RecordedTrace {
  double TimeOf(size_t index) const { return static_cast<double>(index) * step; }

  // The first point at or after the time; none when the trace is over by then.
  std::optional<size_t> IndexAt(double time) const;

  double step;  // seconds
  std::vector<double> values;
};

// One measurement with a blood-pressure cuff, in mmHg.
const RecordedTrace& Soft2BPData();

// Four heartbeats of an electrocardiogram, in millivolts.
const RecordedTrace& Soft2EKGData();

// A gas chromatogram, in the detector's whole numbers.
const RecordedTrace& SoftGCData();

}  // namespace qor
