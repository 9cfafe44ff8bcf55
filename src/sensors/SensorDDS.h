#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

#include "src/sdk_shared/SensorRecord.h"
#include "src/sensors/EquationType.h"

namespace qor {

// One page of calibration in a sensor's own memory.
struct DDSCalibration {
  int32_t index = 0;
  bool active = false;
  double coefficientA = 0.0;
  double coefficientB = 0.0;
  double coefficientC = 0.0;
  std::string units;  // up to the first blank, without brackets
};

// The record in which a sensor describes itself. Whatever its bytes say, nothing beyond its three
// pages is read or written. The check byte is left to the device libraries.
class SensorDDS : public tagGSensorDDSRec {
 public:
  SensorDDS() : tagGSensorDDSRec{} {}
  explicit SensorDDS(const tagGSensorDDSRec& record) : tagGSensorDDSRec(record) {}

  unsigned GetSensorNumber() const;
  std::string GetSensorShortName() const;
  std::string GetSensorLongName() const;
  // In seconds.
  double GetMinSamplePeriod() const;
  double GetTypicalSamplePeriod() const;
  EquationType GetEquationType() const;

  // The valid pages: one to three.
  int GetNumCalibrations() const;
  std::vector<DDSCalibration> GetCalibrations() const;

  int GetActiveCalPage() const;
  void SetActiveCalPage(unsigned char page);
  // Writes the first three coefficients of any page, or as many as are given.
  void SetPageCoeffs(int page, const std::vector<double>& coeffs);

  // ---- offered, but not called here

  // Both write the active page; the units are cut to seven bytes.
  void SetDDSUnits(const char* units);
  void SetDDSCoeffs(float a, float b, float c);
};

// Several lines, for the log.
std::ostream& operator<<(std::ostream& out, const SensorDDS& record);

}  // namespace qor
