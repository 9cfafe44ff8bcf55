/*
 * Adds the process-specific parts of the trace utilities: source positions, the main thread test
 * and printf-style logging.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

#include "src/platform/Thread.h"

namespace RQ7IO_sdk {

void GUtils::OSTrace(std::string_view message, const char* file, int line) {
  // The message is appended, not formatted, so percent signs in it stay as they are.
  OSTrace(GTextUtils::Format("%s %d: ", file ? file : "", line).append(message));
}

bool GUtils::OSIsMainThread() {
  return qor::IsFirstThreadOfProcess();
}

void ZDKLogging::LogString(const char* format, ...) {
  constexpr int kLevel = 7;
  if (!GUtils::WantsTrace(kLevel)) return;
  va_list arguments;
  va_start(arguments, format);
  GUtils::Trace(kLevel, GTextUtils::StringFromArgs(format, arguments));
  va_end(arguments);
}

}  // namespace RQ7IO_sdk
