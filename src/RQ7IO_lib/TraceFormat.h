#pragma once

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

// A trace line in printf's manner, with the caller's file and line. It is formatted only when
// somebody wants it.
#define RQ7IO_TRACE(level, ...)                                                    \
  do {                                                                             \
    if (RQ7IO_sdk::GUtils::WantsTrace(level)) {                                    \
      RQ7IO_sdk::GUtils::Trace(level, RQ7IO_sdk::GTextUtils::Format(__VA_ARGS__)); \
    }                                                                              \
  } while (false)
