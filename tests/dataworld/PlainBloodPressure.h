#pragma once

#include <string>

#include "tests/dataworld/PlainFormula.h"

namespace qor {

// A blood-pressure function over a whole recording. Functions of one number give it in every row.
PlainFormula::Rows PlainBloodPressure(const std::string& function,
                                      const PlainFormula::Rows& pressures,
                                      const PlainFormula::Rows& times);

}  // namespace qor
