/*
 * Checks which calculated columns photogate timing brings for a number of gates and a set of
 * settings. Params makes settings for a sub-mode, and Columns has them turned into column infos
 * and writes these as one text. That text fixes ids, order and dependents together, so a column
 * that is moved, lost or computed from something else fails the comparison. The last test looks at
 * the infos directly, for units, ranges and expressions.
 */
#include "src/collection/photogate.h"

#include <gtest/gtest.h>

#include <string>

namespace qor {
namespace {

PhotogateTimingParams Params(PhotogateTimingParams::SubMode subMode) {
  PhotogateTimingParams params;
  params.subMode = subMode;
  return params;
}

// The ids of the columns, each with what it is computed from.
std::string Columns(int gates, const PhotogateTimingParams& params) {
  std::vector<std::shared_ptr<CalcColumnInfo>> infos;
  const bool any = photogate::GetCalcColumnInfo(gates, params, infos);
  // The return value has to agree with the list: true exactly when columns were added.
  EXPECT_EQ(any, !infos.empty());
  std::string result;
  for (const auto& info : infos) {
    result += info->id + "(";
    // Taken by reference, because the comma is decided by comparing the element's address with
    // that of the first one.
    for (const std::string& id : info->dependents)
      result += (&id > &info->dependents[0] ? "," : "") + id;
    result += ")";
  }
  return result;
}

TEST(Photogate, BringsColumnsForEachWayToUseIt) {
  using Mode = PhotogateTimingParams;
  // Motion and gate mode bring a set of columns for each gate. Pulse and pendulum mode, further
  // down, bring one set even for three gates.
  EXPECT_EQ(Columns(2, Params(Mode::kMotion)),
            "CC_QPG_DIST_0(QPG,TIME)CC_QPG_VEL_0(CC_QPG_DIST_0,TIME)"
            "CC_QPG_ACC_0(CC_QPG_DIST_0,TIME)"
            "CC_QPG_DIST_1(QPG,TIME)CC_QPG_VEL_1(CC_QPG_DIST_1,TIME)"
            "CC_QPG_ACC_1(CC_QPG_DIST_1,TIME)");
  EXPECT_EQ(Columns(2, Params(Mode::kGate)),
            "CC_QPG_GATE_0(TIME,QPG,QPG)CC_QPG_VELOCITY_0(CC_QPG_GATE_0)"
            "CC_QPG_GATE_1(TIME,QPG,QPG)CC_QPG_VELOCITY_1(CC_QPG_GATE_1)");
  EXPECT_EQ(Columns(3, Params(Mode::kPulse)),
            "CC_QPG_PULSE_0(TIME,QPG_A,QPG_B)CC_QPG_VELOCITY_0(CC_QPG_PULSE_0)");
  EXPECT_EQ(Columns(3, Params(Mode::kPendulum)), "CC_QPG_PERIOD_0(TIME,QPG,QPG)");
  EXPECT_EQ(Columns(1, Params(Mode::kNone)), "");
  EXPECT_EQ(Columns(0, Params(Mode::kMotion)), "");

  PhotogateTimingParams params = Params(Mode::kProjectile);
  params.numEvents = 5;
  EXPECT_EQ(Columns(1, params),
            "CC_QPL_PULSE_0(TIME,QPG,QPG)CC_QPL_VELOCITY_0(CC_QPL_PULSE_0)"
            "CC_QPL_TOF_0(TIME,QPG,QPG)");
  // Both settings change together here; the result is a gate column in place of the pulse column,
  // and no CC_QPL_TOF_0.
  params.numEvents = 4;
  params.projectileUsesGateSeparation = false;
  EXPECT_EQ(Columns(1, params), "CC_QPL_GATE_0(TIME,QPG,QPG)CC_QPL_VELOCITY_0(CC_QPL_GATE_0)");

  // Without a size there is no velocity.
  params = Params(Mode::kGate);
  params.flagWidth = 0;
  EXPECT_EQ(Columns(1, params), "CC_QPG_GATE_0(TIME,QPG,QPG)");
  params = Params(Mode::kPulse);
  params.gateSeparation = 0;
  EXPECT_EQ(Columns(1, params), "CC_QPG_PULSE_0(TIME,QPG_A,QPG_B)");
}

TEST(Photogate, MeasuresMotionInItsUnit) {
  const struct {
    PhotogateTimingParams::TrivialString unit;
    double max;
  } cases[] = {{{"m"}, 0.5}, {{"rad"}, 15}, {{"rev"}, 2.5}, {{"°"}, 860}};
  for (const auto& each : cases) {
    PhotogateTimingParams params = Params(PhotogateTimingParams::kMotion);
    params.barWidthUnits = each.unit;
    std::vector<std::shared_ptr<CalcColumnInfo>> infos;
    photogate::GetCalcColumnInfo(1, params, infos);
    const std::string unit = each.unit.data();
    // The infos come in the order distance, velocity, acceleration, and the latter two extend the
    // unit of the first.
    EXPECT_EQ(infos[0]->units, unit);
    EXPECT_EQ(infos[0]->range.max, each.max);
    EXPECT_EQ(infos[1]->units, unit + "/s");
    EXPECT_EQ(infos[2]->units, unit + "/s²");
    // The arguments are put in by position, in the order of the dependents: 4 stands for the
    // distance column and 5 for the time.
    EXPECT_EQ(infos[2]->GetExpressionStr({4, 5}), R"(secondDerivativeTimeShift("4", "5"))");
  }
}

}  // namespace
}  // namespace qor
