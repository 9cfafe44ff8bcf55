// The instruments' profiles, each setting of which is an attribute of the device.

#include <optional>
#include <utility>

#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceAttribute.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

using enum CVSMode;
using Writes = std::vector<std::pair<int, double>>;

constexpr uint32_t kGCModelCode = 3;

// Each row ties an attribute's id to the profile field it is written from and to the field that
// takes its limits. GetGCDeviceInfo and SetGCHeatProfile both walk this table, so a row added here
// reaches both.
constexpr struct {
  int id;
  double GCHeatProfile::*value;
  Range GCDeviceInfo::*range;
} kHeatAttributes[] = {
    {0, &GCHeatProfile::startTemp, &GCDeviceInfo::startTemp},
    {1, &GCHeatProfile::startHoldTime, &GCDeviceInfo::startHoldTime},
    {2, &GCHeatProfile::rampRate, &GCDeviceInfo::rampRate},
    {3, &GCHeatProfile::finalTemp, &GCDeviceInfo::finalTemp},
    {4, &GCHeatProfile::finalHoldTime, &GCDeviceInfo::finalHoldTime},
    {5, &GCHeatProfile::pressure, &GCDeviceInfo::pressure},
};

// These ids follow on from the settings' 0 to 5, but are only read: SetGCHeatProfile has them
// monitored, and CheckGCReady judges by them.
enum GCReading { kTemperature = 6, kPressure = 7, kState = 8 };
constexpr int kStateReady = 2;

// These stay out of the table below, because each needs a conversion, or picks the mode itself.
enum CVSAttribute {
  kMode = 0,
  kElectrolysisCurrentRange = 6,
  kSegmentsLessOne = 7,
  kVoltammetryCurrentRange = 14,
};

// Those that are plain numbers.
constexpr struct {
  int id;
  // Needed because modes share profile fields: sampleRate is attribute 1 in open circuit, but
  // attribute 3 in bulk electrolysis. Reading or writing a row of another mode would mix the two
  // up.
  CVSMode mode;
  double CVSProfile::*value;
  Range CVSProfileRanges::*range;
} kCVSAttributes[] = {
    // clang-format off
    { 1, kOpenCircuit,       &CVSProfile::sampleRate,          &CVSProfileRanges::ocpSampleRate},
    { 2, kOpenCircuit,       &CVSProfile::duration,            &CVSProfileRanges::ocpDuration},
    { 3, kBulkElectrolysis,  &CVSProfile::sampleRate,          &CVSProfileRanges::beSampleRate},
    { 4, kBulkElectrolysis,  &CVSProfile::duration,            &CVSProfileRanges::beDuration},
    { 5, kBulkElectrolysis,  &CVSProfile::potential,           &CVSProfileRanges::bePotential},
    { 9, kCyclicVoltammetry, &CVSProfile::initialPotential,    &CVSProfileRanges::cvInitialPotential},
    {10, kCyclicVoltammetry, &CVSProfile::switchingPotential1, &CVSProfileRanges::cvSwitchingPotential1},
    {11, kCyclicVoltammetry, &CVSProfile::switchingPotential2, &CVSProfileRanges::cvSwitchingPotential2},
    {12, kCyclicVoltammetry, &CVSProfile::finalPotential,      &CVSProfileRanges::cvFinalPotential},
    {13, kCyclicVoltammetry, &CVSProfile::sweepRate,           &CVSProfileRanges::cvSweepRate},
    // clang-format on
};

// Indexed by the mode.
constexpr struct {
  // The rows must keep the order of CVSMode's values. Each default must also carry the mode of its
  // own row, since GetCVSProfile goes by the mode it copies from here.
  const CVSProfile* defaults;
  std::optional<int> currentRangeId;
} kCVSModes[] = {
    {&CVSProfile::defaultOCPProfile, std::nullopt},
    {&CVSProfile::defaultBEProfile, kElectrolysisCurrentRange},
    {&CVSProfile::defaultCVProfile, kVoltammetryCurrentRange},
};

// Without attributes CopyRange would change nothing, and GetGCDeviceInfo would still report
// success; hence the second condition.
bool IsChromatograph(const Device& device) {
  return device.IsGCDevice() && !device.GetAttributes().empty();
}

bool IsPotentiostat(const Device& device) {
  return device.IsCVSDevice() && !device.GetAttributes().empty();
}

// Empty both for an attribute that the device lacks and for one without a valid value, so callers
// have a single case to handle.
std::optional<double> ValueOf(const Device& device, int id) {
  const auto attribute = device.GetAttributeForId(id);
  if (!attribute || !attribute->IsValid()) return std::nullopt;
  return attribute->GetValue();
}

// A missing attribute leaves the range as the caller had it.
void CopyRange(const Device& device, int id, Range& range, double offset = 0) {
  if (const auto attribute = device.GetAttributeForId(id)) {
    const DeviceAttribute::Traits traits = attribute->GetTraits();
    range = {traits.min + offset, traits.max + offset};
  }
}

// The highest for a number that names none.
CVSCurrentRange ToCurrentRange(double number) {
  const auto range = static_cast<CVSCurrentRange>(SaturateCast<uint32_t>(number));
  return range <= CVSCurrentRange::kLowest ? range : CVSCurrentRange::kHigh;
}

template <class Enumeration>
double NumberOf(Enumeration value) {
  return static_cast<uint32_t>(value);
}

}  // namespace

bool DeviceInterfaceRQ7IO::GetGCDeviceInfo(Device& device, GCDeviceInfo& info) {
  if (!IsChromatograph(device)) return false;
  info.modelCode = kGCModelCode;
  for (const auto& row : kHeatAttributes) CopyRange(device, row.id, info.*row.range);
  return true;
}

// Monitoring goes on before the profile is written, and stays on after a success. CheckGCReady
// ends it once the device is ready or a reading is missing, ClearGCHeatProfile at any time.
bool DeviceInterfaceRQ7IO::SetGCHeatProfile(Device& device, const GCHeatProfile& profile) {
  if (!IsChromatograph(device)) return false;
  Writes writes;
  for (const auto& row : kHeatAttributes) writes.emplace_back(row.id, profile.*row.value);
  device.EnableMonitoredAttributes({kTemperature, kPressure, kState});
  // Held until the function returns, so it spans both the writes and the reading of the state
  // after them. When it can't be had, nothing is written.
  const ConfiguringSection section(device);
  if (!section || !device.WriteDeviceAttributeValues(writes, true)) return false;
  // Or the first check might find it ready for the profile before.
  ReadDeviceAttributeValue(device, device.GetAttributeForId(kState));
  return true;
}

// All three readings must be valid. Otherwise it returns false and leaves the caller's variables
// as they were.
bool DeviceInterfaceRQ7IO::CheckGCReady(Device& device, bool& ready, double& temperature,
                                        double& pressure) {
  const auto state = ValueOf(device, kState);
  const auto presentTemperature = ValueOf(device, kTemperature);
  const auto presentPressure = ValueOf(device, kPressure);
  const bool isKnown = device.IsGCDevice() && state && presentTemperature && presentPressure;
  if (isKnown) {
    ready = SaturateCast<int>(*state) == kStateReady;
    temperature = *presentTemperature;
    pressure = *presentPressure;
  }
  // The order matters: `ready` is looked at only when it has just been assigned, so the caller
  // needn't initialise it.
  if (!isKnown || ready) device.DisableMonitoredAttributes();
  return isKnown;
}

// Sends no settings; the profile that was written last isn't undone.
bool DeviceInterfaceRQ7IO::ClearGCHeatProfile(Device& device) {
  device.DisableMonitoredAttributes();
  return true;
}

bool DeviceInterfaceRQ7IO::GetCVSProfileRanges(Device& device, CVSProfileRanges& ranges) {
  if (!IsPotentiostat(device)) return false;
  for (const auto& row : kCVSAttributes) CopyRange(device, row.id, ranges.*row.range);
  // The device counts one segment less than the profile does, so limits of 0 and 9 become 1 and
  // 10.
  CopyRange(device, kSegmentsLessOne, ranges.cvNumSegments, 1);
  return true;
}

// Starts from the mode's defaults and lays the valid attributes over them, so a setting that the
// device doesn't tell keeps its default. With a missing or unknown mode the profile stays
// untouched, and the answer is still true.
bool DeviceInterfaceRQ7IO::GetCVSProfile(Device& device, CVSProfile& profile) {
  // A missing mode becomes -1, which the next line turns away together with numbers past the
  // table.
  const auto number = SaturateCast<int>(ValueOf(device, kMode).value_or(-1));
  if (number < 0 || number >= std::ssize(kCVSModes)) return true;
  const auto& mode = kCVSModes[number];
  profile = *mode.defaults;
  for (const auto& row : kCVSAttributes) {
    // In bulk electrolysis, for example, only attributes 3, 4 and 5 get through.
    if (const auto value = ValueOf(device, row.id); value && row.mode == profile.mode) {
      profile.*row.value = *value;
    }
  }
  if (mode.currentRangeId) {
    profile.currentRange = ToCurrentRange(ValueOf(device, *mode.currentRangeId).value_or(0));
  }
  if (const auto segments = ValueOf(device, kSegmentsLessOne);
      segments && profile.mode == kCyclicVoltammetry) {
    // A stored 3 means 4 segments. The sum is made as a double, before the cast brings it into the
    // range of the integer.
    profile.numSegments = SaturateCast<int32_t>(*segments + 1);
  }
  return true;
}

// Writes the mode first, then only the settings that belong to it, all in one call. Attributes of
// the other modes are left alone.
bool DeviceInterfaceRQ7IO::SetCVSProfile(Device& device, const CVSProfile& profile) {
  // As an unsigned number a negative mode would be huge, so one comparison covers both ends of the
  // table.
  const auto number = static_cast<size_t>(profile.mode);
  if (!IsPotentiostat(device) || number >= std::size(kCVSModes)) return false;
  Writes writes = {{kMode, NumberOf(profile.mode)}};
  if (profile.mode == kCyclicVoltammetry) {
    // The reverse of GetCVSProfile: 4 segments are written as 3.
    writes.emplace_back(kSegmentsLessOne, profile.numSegments - 1.0);
  }
  for (const auto& row : kCVSAttributes) {
    if (row.mode == profile.mode) writes.emplace_back(row.id, profile.*row.value);
  }
  if (const auto id = kCVSModes[number].currentRangeId) {
    // Goes through ToCurrentRange so that a value outside the enumeration is written as kHigh,
    // just as it would be read.
    writes.emplace_back(*id, NumberOf(ToCurrentRange(NumberOf(profile.currentRange))));
  }
  return device.WriteDeviceAttributeValues(writes, true);
}

bool DeviceInterfaceRQ7IO::GetCVSElectrodeType(Device& device, CVSElectrodeType& type) {
  const auto attribute = device.GetAttributeForId(kElectrodeType);
  if (attribute) type = static_cast<CVSElectrodeType>(SaturateCast<int32_t>(attribute->GetValue()));
  return attribute != nullptr;
}

bool DeviceInterfaceRQ7IO::SetCVSElectrodeType(Device& device, CVSElectrodeType type) {
  // Every type but kInternal is written as 1.
  const double value = type == CVSElectrodeType::kInternal ? 0 : 1;
  return device.WriteDeviceAttributeValues({{kElectrodeType, value}}, true);
}

}  // namespace qor
