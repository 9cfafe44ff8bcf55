/*
 * Builds the descriptions of the calculated columns for a photogate's sub-mode from one constant
 * table of defaults per equation type. GetCalcColumnInfo picks the types, MakeColumn copies a
 * table row into a new column, and the helpers around it put the unit of length in front and adapt
 * the range. A column computed from another takes that one's id as its first dependent, so the
 * source has to be made first. SubModeOf goes the opposite way, from a column's id to the
 * sub-mode.
 */
#include "src/collection/photogate.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace qor::photogate {
namespace {

using Info = std::shared_ptr<CalcColumnInfo>;

// Equation types of the document.
enum : uint32_t {
  kPulseTime = 69,
  kGateTime = 70,
  kPeriod = 71,
  kVelocity = 72,
  kDistance = 73,
  kMotionVelocity = 74,
  kMotionAcceleration = 75,
  kLaunchPulseTime = 79,
  kLaunchSpeed = 80,
  kLaunchGateTime = 81,
  kTimeOfFlight = 82,
};

// What a column of one type starts out with. MakeColumn copies it, so a caller may change its own
// column, as the pulse mode does with expression and coefficients, while the table stays as it is.
struct Column {
  uint32_t type;
  const char* id;
  const char* expression;
  const char* name;
  const char* units;  // of distances and velocities: what follows the unit of length
  std::vector<double> coefficients;
  std::vector<std::string> dependents;  // an empty one is filled with the column before
  Range range;
  int32_t digits;
  bool plotted;
  bool replaceDependent;
};

// The table is built at the first call and never destroyed, so the pointer stays valid. The type
// must be in the table: the result of the search is dereferenced without a test for the end.
const Column* FindColumn(uint32_t type) {
  // clang-format off
  static const std::vector<Column>& columns = *new std::vector<Column>{
    {kPulseTime, "CC_QPG_PULSE", "DEBlockToBlock(%T,%sID,%sID)",
     "Pulse Time", "s", {}, {"TIME", "QPG_A", "QPG_B"}, {0, 10}, 6, true, false},
    {kGateTime, "CC_QPG_GATE", "DEBlockToUnblock(%T,%sID,%sID)",
     "Gate Time", "s", {}, {"TIME", "QPG", "QPG"}, {0, 10}, 6, false, false},
    {kPeriod, "CC_QPG_PERIOD", "DEPendulumPeriod(%T,%sID,%sID)",
     "Period", "s", {}, {"TIME", "QPG", "QPG"}, {0, 10}, 6, true, true},
    {kVelocity, "CC_QPG_VELOCITY", "DEVelocity(%sID,$__gateFlagWidth)",
     "Velocity", "/s", {0.05}, {""}, {0, 1}, 3, true, true},
    {kDistance, "CC_QPG_DIST", "stepColumnBased(%sID, 0, $__gateMotionBarWidth, 1, 1)",
     "Distance", "", {0, 0.05, 1, 1}, {"QPG", "TIME"}, {0, 0.5}, 3, true, true},
    {kMotionVelocity, "CC_QPG_VEL", "firstDerivativeTimeShift(%sID, %T)",
     "Velocity", "/s", {}, {"", "TIME"}, {0, 5}, 3, false, false},
    {kMotionAcceleration, "CC_QPG_ACC", "secondDerivativeTimeShift(%sID, %T)",
     "Acceleration", "/s²", {}, {"", "TIME"}, {0, 15}, 2, false, false},
    {kLaunchPulseTime, "CC_QPL_PULSE", "DEPLPulseTime(%T,%sID,%sID)",
     "Pulse Time", "s", {}, {"TIME", "QPG", "QPG"}, {0, 10}, 6, true, false},
    {kLaunchSpeed, "CC_QPL_VELOCITY", "DEVelocity(%sID, $__projectileValue)",
     "Launch Speed", "/s", {0.05}, {""}, {0, 5}, 3, true, true},
    {kLaunchGateTime, "CC_QPL_GATE", "DEPLGateTime(%T,%sID,%sID)",
     "Gate Time", "s", {}, {"TIME", "QPG", "QPG"}, {0, 10}, 6, true, true},
    {kTimeOfFlight, "CC_QPL_TOF", "DEPLTimeOfFlight(%T,%sID,%sID)",
     "Time of Flight", "s", {}, {"TIME", "QPG", "QPG"}, {0, 2}, 6, false, false},
  };
  // clang-format on
  return &*std::ranges::find(columns, type, &Column::type);
}

// `gate` counts the columns of the same kind from 0.
Info MakeColumn(uint32_t type, int gate, const Info& computedFrom = nullptr) {
  const Column& column = *FindColumn(type);
  auto info = std::make_shared<CalcColumnInfo>();
  info->eqType = static_cast<QorUdmEqType>(type);
  // Gate 1 gets CC_QPG_GATE_1, for example. The number keeps the gates' ids apart and has to come
  // last, because SubModeOf compares the beginning.
  info->id = column.id + ("_" + std::to_string(gate));
  info->functionName = column.expression;
  info->name = column.name;
  info->units = column.units;
  info->coefficients = column.coefficients;
  info->dependents = column.dependents;
  info->range = column.range;
  info->precision.precision = column.digits;
  info->plotted = column.plotted;
  info->replaceDependent = column.replaceDependent;
  // Only the first dependent is set, which is why the table has its empty entries in that place.
  if (computedFrom) info->SetColumnId(0, computedFrom->id);
  return info;
}

Info MakeVelocity(uint32_t type, int gate, const Info& time,
                  const PhotogateTimingParams::TrivialString& unitOfLength) {
  const Info velocity = MakeColumn(type, gate, time);
  // The table has only what follows the length, so "m" and "/s" give "m/s".
  velocity->units.insert(0, unitOfLength.data());
  return velocity;
}

Range RangeOfDistance(std::string_view unit) {
  if (unit == "°") return {-860, 860};
  if (unit == "rad") return {-15, 15};
  if (unit == "rev") return {-2.5, 2.5};
  return {0, 0.5};
}

void AddMotion(int gate, const std::string& unit, std::vector<Info>& infos) {
  const Info distance = MakeColumn(kDistance, gate);
  distance->range = RangeOfDistance(unit);
  const Info velocity = MakeColumn(kMotionVelocity, gate, distance);
  // This is the second derivative of the distance, not the first of the velocity, so both columns
  // name the distance as their source.
  const Info acceleration = MakeColumn(kMotionAcceleration, gate, distance);
  // The list copies only the shared pointers, so the units change in the very objects that are
  // appended.
  for (const Info& info : {distance, velocity, acceleration}) {
    info->units.insert(0, unit);
    infos.push_back(info);
  }
}

}  // namespace

bool GetCalcColumnInfo(int photogateCount, const PhotogateTimingParams& params,
                       std::vector<Info>& infos) {
  if (photogateCount < 1) return false;
  switch (params.subMode) {
    case PhotogateTimingParams::kMotion:
      for (int gate = 0; gate < photogateCount; ++gate)
        AddMotion(gate, params.barWidthUnits.data(), infos);
      return true;
    case PhotogateTimingParams::kGate:
      // Two gates with a flag width give time 0, velocity 0, time 1, velocity 1. Without a
      // positive width only the times are appended.
      for (int gate = 0; gate < photogateCount; ++gate) {
        const Info time = MakeColumn(kGateTime, gate);
        infos.push_back(time);
        if (params.flagWidth > 0)
          infos.push_back(MakeVelocity(kVelocity, gate, time, params.flagWidthUnits));
      }
      return true;
    case PhotogateTimingParams::kPulse: {
      const Info time = MakeColumn(kPulseTime, 0);
      infos.push_back(time);
      if (params.gateSeparation > 0) {
        infos.push_back(MakeVelocity(kVelocity, 0, time, params.gateSeparationUnits));
        // The table's expression takes the flag width. Here the distance covered is that between
        // the gates, so both the expression and its default coefficient are replaced.
        infos.back()->functionName = "DEVelocity(%sID,$__pulseGateSeparation)";
        infos.back()->coefficients = {0.02};
      }
      return true;
    }
    case PhotogateTimingParams::kPendulum:
      infos.push_back(MakeColumn(kPeriod, 0));
      return true;
    case PhotogateTimingParams::kProjectile: {
      // Either type can come first in this sub-mode, so SubModeOf lists both, and the launch speed
      // refers to whichever was made.
      const Info time =
          MakeColumn(params.projectileUsesGateSeparation ? kLaunchPulseTime : kLaunchGateTime, 0);
      infos.push_back(time);
      infos.push_back(MakeVelocity(kLaunchSpeed, 0, time, params.projectileUnits));
      if (params.numEvents == 5) infos.push_back(MakeColumn(kTimeOfFlight, 0));
      return true;
    }
    default:
      return false;
  }
}

// Matching by prefix accepts any gate number, so CC_QPG_GATE_0 and CC_QPG_GATE_1 both give kGate.
// No entry is the beginning of another, so their order doesn't matter.
PhotogateTimingParams::SubMode SubModeOf(std::string_view sensorMapId) {
  static constexpr std::pair<std::string_view, PhotogateTimingParams::SubMode> kFirstColumns[] = {
      {"CC_QPG_DIST", PhotogateTimingParams::kMotion},
      {"CC_QPG_GATE", PhotogateTimingParams::kGate},
      {"CC_QPG_PULSE", PhotogateTimingParams::kPulse},
      {"CC_QPG_PERIOD", PhotogateTimingParams::kPendulum},
      {"CC_QPL_PULSE", PhotogateTimingParams::kProjectile},
      {"CC_QPL_GATE", PhotogateTimingParams::kProjectile},
  };
  for (const auto& [id, subMode] : kFirstColumns)
    if (sensorMapId.starts_with(id)) return subMode;
  return PhotogateTimingParams::kNone;
}

}  // namespace qor::photogate
