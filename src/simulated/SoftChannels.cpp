/*
 * Fills the records of two simulated channels: one computes a raw sine from the present sample
 * count and period, the other steps through a recorded trace of calibrated values.
 */
#include "src/simulated/SoftChannels.h"

#include <cmath>
#include <numbers>

#include "src/devices/Data.h"
#include "src/simulated/RecordedTraces.h"

namespace qor {

void SoftSineChannel::Configure(double frequency, double amplitude, double offset) {
  mFrequency = frequency;
  mAmplitude = amplitude;
  mOffset = offset;
}

void SoftSineChannel::GenerateData(std::shared_ptr<Data> data) {
  const double time = GetSampleCount() * GetSamplePeriod();
  data->kind = Data::kRaw;
  data->rawValue = mAmplitude * std::sin(time * mFrequency * 2 * std::numbers::pi) + mOffset;
}

void SoftGCChannel::GenerateData(std::shared_ptr<Data> data) {
  const RecordedTrace& trace = SoftGCData();
  data->kind = Data::kCalibrated;
  // The position moves on only while points remain, which keeps the index below within the trace.
  // After the last point the record keeps the time it came with.
  if (mPosition < trace.values.size()) data->time = trace.TimeOf(mPosition++);
  data->calibratedValue = trace.values[mPosition - 1];
}

}  // namespace qor
