#pragma once

#include <cstdint>

#include "src/host/DisplayFormat.h"
#include "src/host/Var.h"

namespace qor {

// What a user sets up before an instrument collects. The units are the instrument's own: all
// numbers pass through unchanged.

// The oven programme of a gas chromatograph.
struct GCHeatProfile {
  constexpr GCHeatProfile() = default;
  constexpr GCHeatProfile(double startTemperature, double startHold, double rate,
                          double finalTemperature, double finalHold, double gasPressure)
      : startTemp(startTemperature),
        startHoldTime(startHold),
        rampRate(rate),
        finalTemp(finalTemperature),
        finalHoldTime(finalHold),
        pressure(gasPressure) {}

  // Needs all six numbers, else throws std::invalid_argument.
  explicit GCHeatProfile(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;
  bool operator==(const GCHeatProfile&) const = default;

  double startTemp = 0.0;
  double startHoldTime = 0.0;
  double rampRate = 1.0;
  double finalTemp = 0.0;
  double finalHoldTime = 0.0;
  double pressure = 1.0;
  bool useStandardSensitivity = true;
};

// The older USB gas chromatographs, and the one of the newer family.
inline constexpr GCHeatProfile ORVEL_GC_DEFAULT_PROFILE(35.0, 2.0, 5.0, 65.0, 12.0, 7.0);
inline constexpr GCHeatProfile HXL_GC_DEFAULT_PROFILE(45.0, 2.0, 5.0, 95.0, 18.0, 11.0);

// What a gas chromatograph allows.
struct GCDeviceInfo {
  // What a driver starts from.
  static GCDeviceInfo GetStandardDeviceInfo() { return {}; }
  pp::VarDictionary GetDictionary() const;
  // Brings all six numbers into their ranges.
  GCHeatProfile Clamp(GCHeatProfile profile) const;
  bool Allows(const GCHeatProfile& profile) const { return Clamp(profile) == profile; }
  const GCHeatProfile& GetDefaultProfile() const {
    return modelCode == 3 ? HXL_GC_DEFAULT_PROFILE : ORVEL_GC_DEFAULT_PROFILE;
  }

  uint32_t modelCode = 0;  // the driver's; the client doesn't see it
  bool hasSensitivity = false;
  Range startTemp = {30.0, 160.0};
  Range startHoldTime = {0.0, 450.0};
  Range rampRate = {0.0, 10.0};
  Range finalTemp = {30.0, 160.0};
  Range finalHoldTime = {0.0, 450.0};
  Range pressure = {1.0, 21.0};
};

enum class CVSMode : uint32_t { kOpenCircuit = 0, kBulkElectrolysis = 1, kCyclicVoltammetry = 2 };

enum class CVSCurrentRange : uint32_t { kHigh = 0, kMedium = 1, kLow = 2, kLowest = 3 };

// Thrown by CVSProfile's constructor.
enum class CVSError : uint32_t {
  kNotADictionary = 0,
  kBadSetting = 1,
  kBadCurrentRange = 3,
};

// The programme of a voltammetry instrument. Its mode says which of the settings count.
class CVSProfile {
 public:
  // Cyclic voltammetry.
  constexpr CVSProfile() = default;
  // Throws CVSError.
  explicit CVSProfile(const pp::Var& value);

  // The settings of the mode; empty for a mode that there isn't.
  pp::VarDictionary GetDictionary() const;
  // How long the programme runs; 0 for an impossible one.
  double GetTotalTime() const;
  // Whether an instrument with the usual ranges can run it.
  bool IsValid() const;

  static const CVSProfile defaultCVProfile;
  static const CVSProfile defaultBEProfile;
  static const CVSProfile defaultOCPProfile;

  CVSMode mode = CVSMode::kCyclicVoltammetry;
  CVSCurrentRange currentRange = CVSCurrentRange::kHigh;  // not with an open circuit

  // Cyclic voltammetry
  int32_t numSegments = 3;
  double initialPotential = 0.0;
  double switchingPotential1 = 750.0;
  double switchingPotential2 = -500.0;
  double finalPotential = 0.0;
  double sweepRate = 100.0;

  // Bulk electrolysis; the open circuit has no potential
  double sampleRate = 10.0;
  double potential = -600.0;
  double duration = 2400.0;
};

// What a voltammetry instrument allows; both ends are included.
struct CVSProfileRanges {
  bool ValidateValues(const CVSProfile& profile) const;
  pp::VarDictionary GetDictionary() const;

  Range cvNumSegments = {1.0, 3.0};
  Range cvInitialPotential = {-2000.0, 2000.0};
  Range cvSwitchingPotential1 = {-2000.0, 2000.0};
  Range cvSwitchingPotential2 = {-2000.0, 2000.0};
  Range cvFinalPotential = {-2000.0, 2000.0};
  Range cvSweepRate = {1.0, 2000.0};
  Range beSampleRate = {2.0, 200.0};
  Range bePotential = {-2000.0, 2000.0};
  Range beDuration = {1.0, 40000.0};
  Range ocpSampleRate = {2.0, 200.0};
  Range ocpDuration = {1.0, 40000.0};
};

}  // namespace qor
