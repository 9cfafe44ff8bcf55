#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk {

void ZDKLogging::LogString(const char* format, ...) {
  constexpr int kLevel = 7;
  if (!GUtils::WantsTrace(kLevel)) return;
  va_list arguments;
  va_start(arguments, format);
  GUtils::Trace(kLevel, GTextUtils::StringFromArgs(format, arguments));
  va_end(arguments);
}

}  // namespace RQ7IO_sdk
