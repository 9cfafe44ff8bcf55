/*
 * Writes a result to the trace as one line, starting with *** for a failure and ### otherwise.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/ZDKResult.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk::ZDK {

void ZDKResult::Log(const std::string& prefix) const {
  ZDKLogging::LogString(Failed() ? "*** %s code=%d, \"%s\"" : "### %s: code=%d, \"%s\"",
                        prefix.c_str(), static_cast<int>(code), message.c_str());
}

}  // namespace RQ7IO_sdk::ZDK
