#pragma once

#include "document/qor_udm_core.h"

namespace udm {

enum LogLevel : int {
  kLogAllocation = 1,  // memory could not be had
  kLogMisuse = 2,
  kLogError = 3,
  kLogNote = 4,
  kLogProgress = 6,
};

// The current log function, with its arguments checked against the format by the compiler.
typedef void (*CheckedLogFunc)(const char* domain, int level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
CheckedLogFunc Logger();

}  // namespace udm

// Logs a printf-style message with the name of the reporting function and the line.
#define UDM_LOG(level, format, ...)                               \
  ::udm::Logger()("UDM", level, "%s, %d: " format "\n", __func__, \
                  __LINE__ __VA_OPT__(, ) __VA_ARGS__)
