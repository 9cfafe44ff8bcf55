#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace qor {

// One measurement of a channel. Whoever makes it fills it; afterwards it is shared and stays as it
// is.
class Data {
 public:
  enum Kind : uint8_t {
    kEmpty = 0,
    kRaw = 1,         // only the raw value
    kCalibrated = 2,  // the raw and the calibrated value
    kPoints = 3,      // a spectrum
  };

  static std::shared_ptr<Data> MakeRaw(double value, double seconds) {
    auto record = std::make_shared<Data>();
    record->kind = kRaw;
    record->rawValue = value;
    record->time = seconds;
    return record;
  }

  Kind kind = kEmpty;
  double rawValue = 0.0;
  double calibratedValue = 0.0;  // in the sensor's base unit
  double time = 0.0;             // seconds since the start of the collection
  std::vector<std::pair<double, double>> points;
  double windowCenter = 0.0;  // the x around which the points are averaged into one value
};

}  // namespace qor
