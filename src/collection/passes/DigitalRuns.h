#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "src/collection/passes/Pass.h"
#include "src/devices/CollectionParams.h"

namespace qor {

// The two modes in which a row is made by something that happens, and is filled up with what the
// other sensors, its partners, measured at that time.

// How many measurements of a partner are remembered in its back buffer.
inline constexpr size_t kPartnerHistory = 1000;

// Drops are delivered in their order. One waits for its partners, for a hundred samples at most.
class DropCountingRun {
 public:
  void Collect(Pass& pass, const DropCountingParams& params);

  // The run has been stopped: from now on drops have but a moment to wait.
  void End();
  // Whether some have yet to be delivered.
  bool IsWaiting() const;

 private:
  struct Drop {
    std::shared_ptr<Data> measurement;
    double deadline;  // by Clock::Seconds
    std::vector<DataCollectionDelegate::SensorData> partners;
  };

  bool TakeDrop(Sensor& counter, double delta);
  bool FindPartners(const SensorList& partners, double delta);

  std::shared_ptr<Sensor> mCounter;
  std::optional<Drop> mDrop;  // the one that waits

  // By Clock::Seconds: where the drops' times count from, and the end of all waiting.
  double mStart = std::numeric_limits<double>::infinity();
  double mEnd = std::numeric_limits<double>::infinity();
};

// The gates' events are delivered at once, with times that count from the first of them.
class PhotogateRun {
 public:
  // The number of events that is wanted stays as `params` has it.
  PhotogateRun(const PhotogateTimingParams& params, const SensorList& sensors);

  void Collect(Pass& pass, const PhotogateTimingParams& params);

 private:
  void Deliver(Pass& pass, const std::shared_ptr<Sensor>& gate, const Data& event,
               const SensorList& partners, double delta) const;

  int64_t mEventsWanted;  // negative: no limit
  int64_t mEventsCounted = 0;
  double mFirstEventTime = 0;
  bool mCompletionReported = false;
};

}  // namespace qor
