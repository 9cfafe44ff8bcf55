/*
 * Turns the two enums into their names through tables indexed by the enum's value. The stream
 * operators share one bounds-checked writer, and toString runs them on a string stream.
 */
#include "src/dataworld/StoreType.h"

#include <array>
#include <ostream>
#include <sstream>

namespace qor {
namespace {

// The order must follow the values of StoreType: kPixel is 6 and finds "pixel".
constexpr std::array kStoreTypes = {"time",  "sensor",     "calc",  "manual",
                                    "event", "wavelength", "pixel", "offsettime"};
constexpr std::array kScaleModes = {"scale_to_fit", "autoscale_from_zero"};

template <class Names, class Value>
std::ostream& WriteName(std::ostream& stream, const Names& names, Value value) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() ? stream << names[index] : stream;
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, StoreType type) {
  return WriteName(stream, kStoreTypes, type);
}

std::ostream& operator<<(std::ostream& stream, ScaleModeType mode) {
  return WriteName(stream, kScaleModes, mode);
}

template <class T>
std::string toString(const T& value) {
  std::ostringstream stream;
  stream << value;
  return stream.str();
}
// The template's body is in this file, so another type needs its own line here before it links.
template std::string toString(const StoreType&);
template std::string toString(const ScaleModeType&);

}  // namespace qor
