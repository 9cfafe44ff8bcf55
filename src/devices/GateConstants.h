#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <string_view>

#include "src/devices/CollectionParams.h"

namespace qor {

// A measure of the photogates. Formulas name it as a constant, and the columns that gates bring
// have it among their coefficients.
struct GateConstant {
  const char* name;
  PhotogateTimingParams::SubMode subMode;
  double PhotogateTimingParams::*measure;
  PhotogateTimingParams::TrivialString PhotogateTimingParams::*units;
  std::string_view columns;  // how the columns' sensor map ids begin
  size_t coefficient;        // of these columns
};
inline constexpr GateConstant kGateConstants[] = {
    {"$__gateMotionBarWidth", PhotogateTimingParams::kMotion, &PhotogateTimingParams::barWidth,
     &PhotogateTimingParams::barWidthUnits, "CC_QPG_DIST", 1},
    {"$__gateFlagWidth", PhotogateTimingParams::kGate, &PhotogateTimingParams::flagWidth,
     &PhotogateTimingParams::flagWidthUnits, "CC_QPG_VELOCITY", 0},
    {"$__pulseGateSeparation", PhotogateTimingParams::kPulse,
     &PhotogateTimingParams::gateSeparation, &PhotogateTimingParams::gateSeparationUnits,
     "CC_QPG_VELOCITY", 0},
    {"$__projectileValue", PhotogateTimingParams::kProjectile,
     &PhotogateTimingParams::projectileValue, &PhotogateTimingParams::projectileUnits,
     "CC_QPL_VELOCITY", 0},
};

// Whether a column with this sensor map id is one that gates bring.
inline bool IsGateColumn(std::string_view sensorMapId) {
  return sensorMapId.starts_with("CC_QPG") || sensorMapId.starts_with("CC_QPL");
}

inline bool IsGateVelocity(std::string_view sensorMapId) {
  return sensorMapId.starts_with("CC_QPG_VELOCITY");
}

// The measure among a column's coefficients; null without one. Velocities between gates and in one
// gate have the same id, but not the same formula.
inline const GateConstant* FindGateConstant(std::string_view sensorMapId,
                                            std::string_view formula) {
  const auto gate = std::ranges::find_if(kGateConstants, [&](const GateConstant& each) {
    return sensorMapId.starts_with(each.columns) &&
           (!IsGateVelocity(sensorMapId) || formula.find(each.name) != formula.npos);
  });
  return gate != std::end(kGateConstants) ? gate : nullptr;
}

}  // namespace qor
