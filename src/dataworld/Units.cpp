#include "src/dataworld/Units.h"

#include <algorithm>

namespace qor {

std::string WithInputUnit(std::string unit, std::string_view from, std::string_view to) {
  if (const size_t place = unit.find(from); place != unit.npos)
    unit.replace(place, from.size(), to);
  return unit;
}

std::string WithTimeUnit(std::string unit, std::string_view from, std::string_view to) {
  if (unit == from) return std::string(to);
  for (size_t slash = unit.find('/'); slash != unit.npos; slash = unit.find('/', slash + 1)) {
    const auto first = unit.begin() + slash + 1;
    const auto end = std::find_if(first, unit.end(), [](char c) { return c < 'a' || c > 'z'; });
    if (std::string_view(first, end) == from) unit.replace(first, end, to);
  }
  return unit;
}

}  // namespace qor
