/*
 * Gives the runs their common access to sensors; one read buffer serves all of them, so a drained
 * batch must be used before the next Drain.
 */
#include "src/collection/passes/Pass.h"

#include <algorithm>

#include "src/devices/DeviceChild.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {

std::span<const std::shared_ptr<Data>> Pass::Drain(Sensor& sensor) {
  sensor.GetBuffer().Read(mReadBuffer, 0, true, true);
  return mReadBuffer;
}

void Pass::ShowLive(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data) {
  SensorWorld::Instance()->SensorLiveValueAvailable(sensor, data);
}

double SamplePeriodOf(const Sensor& sensor, double delta) {
  const auto channel = sensor.GetChannel();
  // With a delta of 0.1, a channel period of 0.5 gives 0.5, and one of 0.05 gives 0.1.
  return channel ? std::max(delta, channel->GetSamplePeriod()) : delta;
}

void DeliverSpectra(Pass& pass) {
  for (const auto& sensor : pass.sensors) {
    if (!sensor->IsSpectrumDataMode()) continue;
    const auto spectra = pass.Drain(*sensor);
    // Draining has also discarded the older spectra.
    if (!spectra.empty()) pass.delegate.OnFullSpectrumData(sensor, spectra.back());
  }
}

}  // namespace qor
