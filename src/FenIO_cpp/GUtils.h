#pragma once

// The older library's trace channel, and what both libraries share under this one's names.

#include <atomic>

#include "src/sdk_shared/GCircularBuffer.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/Threads.h"
#include "src/sdk_shared/Trace.h"
#include "src/sdk_shared/Utilities.h"

namespace fenio_sdk {

// The highest level that reaches the console while no log function is installed.
inline constinit std::atomic<int> g_FenIOTraceThreshold = 1;

inline constinit sdk_shared::TraceChannel gTraceChannel("FENIO", "", "", g_FenIOTraceThreshold);

// The level at which this library traces commands and their failures.
inline constexpr int kTraceDetail = 6;

struct GUtils : sdk_shared::Utilities, sdk_shared::TraceFunctions<gTraceChannel> {};

using sdk_shared::GCircularBuffer;
using sdk_shared::GLiteThread;
using sdk_shared::GTextUtils;
using sdk_shared::GThread;

}  // namespace fenio_sdk
