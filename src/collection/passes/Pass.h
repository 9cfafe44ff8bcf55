#pragma once

#include <memory>
#include <span>
#include <vector>

#include "src/collection/DataCollectionDelegate.h"

namespace qor {

using SensorList = std::vector<std::shared_ptr<Sensor>>;
using Measurements = std::vector<std::shared_ptr<Data>>;

// One turn of the collection thread. The classes of this folder do a mode's work in it, and keep
// what that mode must remember from one turn to the next; they live for one run.
class Pass {
 public:
  Pass(const SensorList& sensors, DataCollectionDelegate& delegate, Measurements& readBuffer)
      : sensors(sensors), delegate(delegate), mReadBuffer(readBuffer) {}

  // Empties the sensor's ring. What it held, oldest first, is valid until the next call.
  std::span<const std::shared_ptr<Data>> Drain(Sensor& sensor);

  // For the sensor's meter.
  static void ShowLive(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data);

  const SensorList& sensors;  // as they were when the turn began
  DataCollectionDelegate& delegate;

 private:
  Measurements& mReadBuffer;
};

// Seconds between the sensor's measurements: `delta`, unless its device is slower.
double SamplePeriodOf(const Sensor& sensor, double delta);

// Full-spectrum mode remembers nothing: it delivers each spectrometer's newest spectrum.
void DeliverSpectra(Pass& pass);

}  // namespace qor
