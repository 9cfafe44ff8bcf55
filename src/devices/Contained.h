#pragma once

#include <exception>
#include <type_traits>

#include "src/host/Logger.h"

namespace qor {

// Calls a driver or an observer where no exception may pass. Answers what the call answers, or true
// if that is nothing; an exception is logged and counts as false.
template <class Call>
bool Contained(const char* operation, const Call& call) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(call())>) {
      call();
      return true;
    } else {
      return call();
    }
  } catch (const std::exception& error) {
    Log(LogLevel::kError, "%s: %s", operation, error.what());
  } catch (...) {
    Log(LogLevel::kError, "%s: unknown exception", operation);
  }
  return false;
}

}  // namespace qor
