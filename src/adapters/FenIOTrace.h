#pragma once

#include <type_traits>

#include "src/FenIO_DLL/FenIO_DLL_interface.h"
#include "src/platform/Numbers.h"

// Calls a function of the older library. While `tracer`, such as the driver, has its trace on, the
// call is traced as it is written here, and then its result.
#define FENIO_TRACED(tracer, function, ...) \
  qor::TraceResult(tracer, #function, FENIO_ANNOUNCED(tracer, function, __VA_ARGS__))

// The same for a caller that has more to say about the result, or nothing.
#define FENIO_ANNOUNCED(tracer, function, ...) \
  ((tracer).TraceLog("%s", #function "(" #__VA_ARGS__ ")"), function(__VA_ARGS__))

namespace qor {

template <class Tracer, class Result>
Result TraceResult(const Tracer& tracer, const char* function, Result result) {
  if (!tracer.IsTraceEnabled()) return result;
  if constexpr (std::is_pointer_v<Result>) {
    tracer.TraceLog("%s: %p", function, result);
  } else {
    tracer.TraceLog("%s: %s", function, FormatDoubleExact(result).c_str());
  }
  return result;
}

}  // namespace qor
