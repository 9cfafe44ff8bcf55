#include "src/sdk_shared/Utilities.h"

#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"
#include "src/sdk_shared/ByteOrder.h"

namespace sdk_shared {

double Utilities::OSGetSystemClockTime() {
  return qor::Clock::Seconds();
}

void Utilities::OSSleep(uint32_t milliseconds) {
  qor::Clock::Sleep(milliseconds / 1000.0);
}

uint32_t Utilities::OSGetTimeStamp() {
  return static_cast<uint32_t>(qor::SaturateCast<int64_t>(qor::Clock::Seconds() * 1000));
}

std::tm* Utilities::OSLocalTime(const std::time_t* time) {
  thread_local std::tm record;
  const std::time_t seconds = time ? *time : 0;
  return localtime_r(&seconds, &record);
}

std::string Utilities::OSGetBuildDateTimeText() {
  return __DATE__ " " __TIME__;
}

int32_t Utilities::OSTranslateKeyboardEvent(const void* event) {
  return event ? LoadLittleEndian<int32_t>(static_cast<const uint8_t*>(event)) : 0;
}

}  // namespace sdk_shared
