#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "src/devices/CollectionParams.h"
#include "src/sensors/CalcColumnInfo.h"

// A photogate records only when its beam is blocked and unblocked. What people want to see, such as
// velocities and periods, is computed from that by the columns described here.
namespace qor::photogate {

// Appends the columns for the sub-mode and this number of gates, each before those that are
// computed from it. They depend on "TIME", on the gate's column "QPG" or, between two gates,
// "QPG_A" and "QPG_B", and on each other by id. False when there are none.
bool GetCalcColumnInfo(int photogateCount, const PhotogateTimingParams& params,
                       std::vector<std::shared_ptr<CalcColumnInfo>>& infos);

// The sub-mode whose first column has that sensor map id; none for all other columns.
PhotogateTimingParams::SubMode SubModeOf(std::string_view sensorMapId);

}  // namespace qor::photogate
