#pragma once

#include <limits>
#include <memory>

#include "src/devices/Data.h"
#include "src/devices/DeviceChild.h"

namespace qor {

// Whether a channel that began `elapsed` seconds ago has measured the sample with this number. With
// a period that is no positive number it measures nothing.
inline bool IsSampleDue(int number, double period, double elapsed) {
  return period > 0 && elapsed > number * period && number < std::numeric_limits<int>::max();
}

// Makes the channel's samples that have fallen due since the last call, `max` at most, and answers
// how many. `generate` gets each with its time, while the channel's sample count is its number.
template <class Generate>
int MakeDueSamples(DeviceChild& channel, double elapsed, std::shared_ptr<Data>* out, int max,
                   const Generate& generate) {
  const double period = channel.GetSamplePeriod();
  int made = 0;
  for (int number = channel.GetSampleCount(); made < max && IsSampleDue(number, period, elapsed);) {
    const auto& sample = out[made++] = std::make_shared<Data>();
    sample->time = number * period;
    generate(sample);
    channel.SetSampleCount(++number);
  }
  return made;
}

}  // namespace qor
