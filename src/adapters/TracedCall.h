#pragma once

#include <sstream>
#include <type_traits>

#include "src/devices/DeviceInterface.h"

// Calls a flat function of the newer library. While the driver's trace is on, that shows the call
// with the values of its arguments before, and its result after. The older driver's lines have
// another form: see FenIOTrace.h.
#define TRACED(driver, function, ...) qor::TracedCall(driver, #function, function, __VA_ARGS__)

namespace qor {

// A pointer shows as an address, since what it points to may be an output; a constant text as such.
template <class T>
void TraceValue(std::ostream& line, T value) {
  if constexpr (std::is_same_v<T, const char*>) {
    line << value;
  } else if constexpr (std::is_pointer_v<T>) {
    line << reinterpret_cast<const void*>(value);
  } else {
    line << +value;
  }
}

template <class Result, class... Parameters>
Result TracedCall(const DeviceInterface& driver, const char* name,
                  Result (*function)(Parameters...),
                  std::type_identity_t<Parameters>... arguments) {
  if (!driver.IsTraceEnabled()) return function(arguments...);
  std::ostringstream before, after;
  before << name;
  const char* separator = "(";
  ((before << separator, TraceValue(before, arguments), separator = ", "), ...);
  driver.TraceLog(before.str() + ")");
  const Result result = function(arguments...);
  after << name << ": ";
  TraceValue(after, result);
  driver.TraceLog(after.str());
  return result;
}

}  // namespace qor
