#pragma once

// How the unit of a calculated column follows those of its inputs. Units are only texts: one that
// doesn't spell out the input's unit stays as it is.

#include <string>
#include <string_view>

namespace qor {

// For an input in "ft" instead of "m", "m/s" becomes "ft/s".
std::string WithInputUnit(std::string unit, std::string_view from, std::string_view to);

// For times in "ms" instead of "s", "m/s²" becomes "m/ms²", and "s" becomes "ms".
std::string WithTimeUnit(std::string unit, std::string_view from, std::string_view to);

}  // namespace qor
