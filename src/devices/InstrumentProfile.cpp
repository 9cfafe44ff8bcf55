/*
 * Converts the settings of gas chromatographs and voltammetry between the client's dictionaries
 * and plain structs, and checks them against ranges. Tables tie each key to a member of the
 * profile and a member of the ranges, and the constructors, GetDictionary, Clamp and
 * ValidateValues walk the same rows, so the keys can't drift apart. The constructors throw if a
 * required setting is missing or has the wrong type, but don't look at ranges. A caller who needs
 * values within range has to use Clamp or ValidateValues afterwards.
 */
#include "src/devices/InstrumentProfile.h"

#include <cmath>
#include <iterator>
#include <stdexcept>
#include <string>

#include "src/host/Logger.h"

namespace qor {
namespace {

// ---- gas chromatographs

constexpr struct {
  // A row added here reaches the profile's constructor, both dictionaries and Clamp at once. It
  // also becomes a required key for clients.
  const char* key;
  double GCHeatProfile::*value;
  Range GCDeviceInfo::*range;
} kHeatSettings[] = {
    {"startTemp", &GCHeatProfile::startTemp, &GCDeviceInfo::startTemp},
    {"startHoldTime", &GCHeatProfile::startHoldTime, &GCDeviceInfo::startHoldTime},
    {"rampRate", &GCHeatProfile::rampRate, &GCDeviceInfo::rampRate},
    {"finalTemp", &GCHeatProfile::finalTemp, &GCDeviceInfo::finalTemp},
    {"finalHoldTime", &GCHeatProfile::finalHoldTime, &GCDeviceInfo::finalHoldTime},
    {"pressure", &GCHeatProfile::pressure, &GCDeviceInfo::pressure},
};

// ---- voltammetry

constexpr struct {
  // "name" is the value of "mode" in a profile's dictionary, while "group" is the key under which
  // the ranges of that mode are found.
  CVSMode mode;
  const char* name;
  const char* group;  // in the ranges
} kModes[] = {
    {CVSMode::kCyclicVoltammetry, "mode-cv", "cv"},
    {CVSMode::kBulkElectrolysis, "mode-be", "be"},
    {CVSMode::kOpenCircuit, "mode-ocp", "ocp"},
};

// In the order in which they are read; without a value it is the number of segments.
constexpr struct {
  // A setting belongs to one mode per row. Bulk electrolysis and open circuit share the profile's
  // sampleRate and duration, but each has ranges of its own. The number of segments is an integer
  // and doesn't fit the pointer to a double, hence its null.
  CVSMode mode;
  const char* key;
  double CVSProfile::*value;
  Range CVSProfileRanges::*range;
} kSettings[] = {
    {CVSMode::kCyclicVoltammetry, "numSegments", nullptr, &CVSProfileRanges::cvNumSegments},
    {CVSMode::kCyclicVoltammetry, "initialPotential", &CVSProfile::initialPotential,
     &CVSProfileRanges::cvInitialPotential},
    {CVSMode::kCyclicVoltammetry, "switchingPotential1", &CVSProfile::switchingPotential1,
     &CVSProfileRanges::cvSwitchingPotential1},
    {CVSMode::kCyclicVoltammetry, "switchingPotential2", &CVSProfile::switchingPotential2,
     &CVSProfileRanges::cvSwitchingPotential2},
    {CVSMode::kCyclicVoltammetry, "finalPotential", &CVSProfile::finalPotential,
     &CVSProfileRanges::cvFinalPotential},
    {CVSMode::kCyclicVoltammetry, "sweepRate", &CVSProfile::sweepRate,
     &CVSProfileRanges::cvSweepRate},
    {CVSMode::kBulkElectrolysis, "sampleRate", &CVSProfile::sampleRate,
     &CVSProfileRanges::beSampleRate},
    {CVSMode::kBulkElectrolysis, "potential", &CVSProfile::potential,
     &CVSProfileRanges::bePotential},
    {CVSMode::kBulkElectrolysis, "duration", &CVSProfile::duration, &CVSProfileRanges::beDuration},
    {CVSMode::kOpenCircuit, "sampleRate", &CVSProfile::sampleRate,
     &CVSProfileRanges::ocpSampleRate},
    {CVSMode::kOpenCircuit, "duration", &CVSProfile::duration, &CVSProfileRanges::ocpDuration},
};

// The position is the numeric value of CVSCurrentRange, 0 for "high" to 3 for "lowest", and is
// cast in both directions. Reordering the names would change the meaning of profiles.
constexpr const char* kCurrentRanges[] = {"high", "medium", "low", "lowest"};

CVSCurrentRange ReadCurrentRange(const pp::Var& value) {
  if (value.is_string()) {
    for (uint32_t i = 0; i < std::size(kCurrentRanges); ++i)
      if (value.AsStringView() == kCurrentRanges[i]) return static_cast<CVSCurrentRange>(i);
    Log("*** Current range specifier unknown: %s", value.AsString().c_str());
  }
  // Reached for an unknown name and for a value that isn't a string; the former is logged first.
  throw CVSError::kBadCurrentRange;
}

const char* ToString(CVSCurrentRange range) {
  // As an unsigned number, a negative value becomes a large one, so a single comparison rejects
  // both ends.
  const auto index = static_cast<uint32_t>(range);
  if (index < std::size(kCurrentRanges)) return kCurrentRanges[index];
  Log("*** Current range unknown value");
  return "lowest";
}

// Must stay constexpr, because the constinit defaults below are made with it.
constexpr CVSProfile MakeProfile(CVSMode mode, double duration) {
  CVSProfile profile;
  profile.mode = mode;
  profile.duration = duration;
  return profile;
}

}  // namespace

GCHeatProfile::GCHeatProfile(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  for (const auto& setting : kHeatSettings) {
    const pp::Var number = dictionary.Get(setting.key);
    // Each of the six numbers is required, so a profile is never built from half a dictionary.
    if (!number.is_number()) {
      throw std::invalid_argument("GCHeatProfile, " + std::to_string(__LINE__) +
                                  ": Invalid configuration");
    }
    this->*setting.value = number.AsDouble();
  }
  const pp::Var standard = dictionary.Get("useStandardSensitivity");
  // Optional, unlike the numbers: if it is missing or not a bool, the member keeps its initial
  // value.
  if (standard.is_bool()) useStandardSensitivity = standard.AsBool();
}

pp::VarDictionary GCHeatProfile::GetDictionary() const {
  pp::VarDictionary dictionary;
  for (const auto& setting : kHeatSettings) dictionary.Set(setting.key, this->*setting.value);
  dictionary.Set("useStandardSensitivity", useStandardSensitivity);
  return dictionary;
}

pp::VarDictionary GCDeviceInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("hasSensitivity", hasSensitivity);
  for (const auto& setting : kHeatSettings)
    dictionary.Set(setting.key, (this->*setting.range).GetDictionary());
  return dictionary;
}

GCHeatProfile GCDeviceInfo::Clamp(GCHeatProfile profile) const {
  for (const auto& setting : kHeatSettings) {
    const Range& range = this->*setting.range;
    double& value = profile.*setting.value;
    // With a range of 30 to 300, a value of 20 becomes 30 and 350 becomes 300. NaN fails both
    // comparisons and is passed through.
    value = value < range.min ? range.min : value > range.max ? range.max : value;
  }
  return profile;
}

// constinit has these built at compile time, so static initializers elsewhere can use them in
// whatever order they run. This one consists of the initial values of the members; the next two
// differ from it in mode and duration.
constinit const CVSProfile CVSProfile::defaultCVProfile;
constinit const CVSProfile CVSProfile::defaultBEProfile =
    MakeProfile(CVSMode::kBulkElectrolysis, 2400.0);
constinit const CVSProfile CVSProfile::defaultOCPProfile =
    MakeProfile(CVSMode::kOpenCircuit, 180.0);

CVSProfile::CVSProfile(const pp::Var& value) {
  if (!value.is_dictionary()) {
    Log("*** Attempting to construct CVSProfile from non-dictionary pp::Var");
    throw CVSError::kNotADictionary;
  }
  const pp::VarDictionary dictionary(value);
  const std::string name = dictionary.Get("mode").AsString();
  const auto* found = std::begin(kModes);
  while (found != std::end(kModes) && name != found->name) ++found;
  if (found == std::end(kModes)) {
    Log("*** Could not decipher `mode` attribute from dictionary.");
    throw CVSError::kBadSetting;
  }
  mode = found->mode;
  for (const auto& setting : kSettings) {
    // Settings of other modes are neither required nor read: bulk electrolysis needs "sampleRate",
    // "potential" and "duration", but no "sweepRate".
    if (setting.mode != mode) continue;
    const pp::Var number = dictionary.Get(setting.key);
    if (!setting.value) {
      // A number of segments that is missing or not an integer keeps the initial value, whereas
      // the other settings throw.
      if (number.is_int()) numSegments = number.AsInt();
    } else if (number.is_number()) {
      this->*setting.value = number.AsDouble();
    } else {
      throw CVSError::kBadSetting;
    }
  }
  // An open circuit profile has no current range, so it isn't demanded here, nor written by
  // GetDictionary.
  if (mode != CVSMode::kOpenCircuit)
    currentRange = ReadCurrentRange(dictionary.Get("currentRange"));
}

pp::VarDictionary CVSProfile::GetDictionary() const {
  pp::VarDictionary dictionary;
  for (const auto& each : kModes)
    if (each.mode == mode) dictionary.Set("mode", each.name);
  // A mode that isn't in the table gives an empty dictionary, not one with settings but no mode.
  if (!dictionary.HasKey("mode")) return dictionary;
  for (const auto& setting : kSettings) {
    if (setting.mode != mode) continue;
    dictionary.Set(setting.key,
                   setting.value ? pp::Var(this->*setting.value) : pp::Var(numSegments));
  }
  if (mode != CVSMode::kOpenCircuit) dictionary.Set("currentRange", ToString(currentRange));
  return dictionary;
}

double CVSProfile::GetTotalTime() const {
  switch (mode) {
    case CVSMode::kOpenCircuit:
    case CVSMode::kBulkElectrolysis:
      return duration;
    case CVSMode::kCyclicVoltammetry:
      break;
    default:
      Log("invalid CVS Mode: %d\n", static_cast<int>(mode));
      return 0.0;
  }
  // Two switching potentials allow for three segments at most. The check also keeps the loop below
  // within the array of turns.
  if (numSegments < 1 || numSegments > 3) {
    Log("Incorrect number of segments (%d) specified for CVS profile. Must be 1, 2, or 3.",
        numSegments);
    return 0.0;
  }
  const double turns[] = {switchingPotential1, switchingPotential2};
  double at = initialPotential;
  double distance = 0.0;
  // Each segment but the last ends at a switching potential, the last at the final one. From 0 by
  // way of 1 and -1 back to 0, three segments cover 1 + 2 + 1 = 4, which takes 40 at a sweep rate
  // of 0.1. With one segment the loop is skipped and the sweep goes straight from start to end.
  for (int i = 0; i < numSegments - 1; ++i) {
    distance += std::fabs(turns[i] - at);
    at = turns[i];
  }
  return (distance + std::fabs(finalPotential - at)) / sweepRate;
}

bool CVSProfile::IsValid() const {
  // These are the ranges that CVSProfileRanges starts with, not those of a particular device; for
  // a device, call ValidateValues on the ranges its driver reports.
  static const CVSProfileRanges ranges;
  return ranges.ValidateValues(*this);
}

bool CVSProfileRanges::ValidateValues(const CVSProfile& profile) const {
  bool hasSettings = false;
  for (const auto& setting : kSettings) {
    if (setting.mode != profile.mode) continue;
    // A mode that isn't in the table matches no row and would otherwise pass without a single
    // check.
    hasSettings = true;
    const double value = setting.value ? profile.*setting.value : profile.numSegments;
    const Range& range = this->*setting.range;
    // Both bounds are allowed. The condition is written as a negation so that NaN, for which each
    // comparison is false, is rejected.
    if (!(range.min <= value && value <= range.max)) return false;
  }
  if (!hasSettings) Log("Uknown CVSMode value");
  return hasSettings;
}

pp::VarDictionary CVSProfileRanges::GetDictionary() const {
  pp::VarDictionary dictionary;
  for (const auto& mode : kModes) {
    // The ranges are grouped by mode because "sampleRate" and "duration" occur in two modes and
    // would overwrite each other in a flat dictionary.
    pp::VarDictionary group;
    for (const auto& setting : kSettings)
      if (setting.mode == mode.mode) group.Set(setting.key, (this->*setting.range).GetDictionary());
    dictionary.Set(mode.group, group);
  }
  return dictionary;
}

}  // namespace qor
