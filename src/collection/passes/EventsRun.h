#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <span>

#include "src/collection/passes/Pass.h"
#include "src/collection/passes/PendingKeep.h"

namespace qor {

// A run in one of the two events modes: the meters run, and a keep takes one value from each
// sensor.
class EventsRun {
 public:
  // The seconds between measurements that a keep must reckon with: `delta`, unless a sensor is
  // slower.
  static double SlowestPeriod(double delta, const SensorList& sensors);

  // The run begins now, with measurements `period` seconds apart.
  explicit EventsRun(double period);

  void Collect(Pass& pass, PendingKeep& keep);

 private:
  // What a sensor has measured since the moment of a keep that accumulates.
  struct Accumulation {
    std::shared_ptr<Data> Result(bool average) const;

    long double sum = 0;
    int count = 0;
    double latest = -std::numeric_limits<double>::infinity();  // the time of the last reading
  };

  void Serve(const KeepRequest& request, const std::shared_ptr<Sensor>& sensor,
             std::span<const std::shared_ptr<Data>> batch);
  void Accumulate(const KeepRequest& request, const std::shared_ptr<Sensor>& sensor,
                  std::span<const std::shared_ptr<Data>> batch);

  const double mStartTime;  // by Clock::Seconds
  const double mPeriod;

  // The work on one request, by sensor id.
  uint64_t mRequestNumber = 0;
  std::map<int, Accumulation> mAccumulations;
  std::map<int, std::shared_ptr<Data>> mKeptValues;
};

}  // namespace qor
