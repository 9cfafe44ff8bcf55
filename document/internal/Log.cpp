/*
 * Hands log messages to a replaceable function and supplies the default one, which writes to
 * standard error. The function and the level are atomics, so either can be swapped while other
 * threads log. The level is applied inside the default function, so a replacement gets messages of
 * all levels.
 */
#include "document/internal/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace udm {
namespace {

constexpr int kMaxLevel = 7;

std::atomic<int> log_level{6};

// The message's own line feed ends the line. A line whose format is too long is dropped whole.
void default_logger(const char* domain, int level, const char* format, ...) {
  if (level > log_level.load(std::memory_order_relaxed)) return;
  static constexpr const char* kNames[] = {"fatal", "error", "critical", "warning",
                                           "note",  "info",  "debug",    "trace"};
  char composed[1024];
  const int length = std::snprintf(composed, sizeof(composed), "%s %s, %s", domain,
                                   kNames[std::clamp(level, 0, kMaxLevel)], format);
  // snprintf returns the length it needed, so 1024 or more means the format was cut, perhaps
  // inside a conversion.
  if (length < 0 || static_cast<size_t>(length) >= sizeof(composed)) return;
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, composed, arguments);
  va_end(arguments);
}

std::atomic<QorUdmLogFunc> qor_udm_logger{default_logger};

}  // namespace

CheckedLogFunc Logger() {
  return qor_udm_logger.load(std::memory_order_acquire);
}

}  // namespace udm

QorUdmLogFunc qor_udm_log_set_func(QorUdmLogFunc function) {
  // UDM_LOG calls what Logger() returns without a check, so null must not be stored.
  if (function == nullptr) {
    UDM_LOG(udm::kLogMisuse, "loging function cannot be NULL");
    return nullptr;
  }
  return udm::qor_udm_logger.exchange(function);
}

int32_t qor_udm_log_set_level(int32_t level) {
  level = std::min(level, udm::kMaxLevel);
  const int32_t previous = udm::log_level.exchange(level);
  UDM_LOG(udm::kLogNote, "log level set to %d", level);
  return previous;
}
