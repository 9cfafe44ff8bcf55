#pragma once

// The newer library's trace channel, and the shared utilities under its names.

#include <atomic>
#include <string_view>

#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/Trace.h"
#include "src/sdk_shared/Utilities.h"

namespace RQ7IO_sdk {

// The highest level that reaches the console while no log function is installed.
inline constinit std::atomic<int> g_RQ7IOsubsystemTraceThreshold = 1;

inline constinit sdk_shared::TraceChannel gTraceChannel("RQ7IO",
                                                        "RQ7IO_SDK: ", "*** RQ7IO_SDK Assert: ",
                                                        g_RQ7IOsubsystemTraceThreshold);

struct GUtils : sdk_shared::Utilities, sdk_shared::TraceFunctions<gTraceChannel> {
  // "file line: message" on the console, whatever the threshold is.
  static void OSTrace(std::string_view message, const char* file, int line);
  using TraceFunctions::OSTrace;

  // Whether the caller is the thread with which the process began.
  static bool OSIsMainThread();
};

using sdk_shared::GTextUtils;

struct ZDKLogging {
  // A trace line of level 7, which is formatted only when somebody wants it.
  static void LogString(const char* format, ...) __attribute__((format(printf, 1, 2)));
};

}  // namespace RQ7IO_sdk
