#pragma once

#include <cstdint>
#include <ctime>
#include <exception>
#include <new>
#include <string>

namespace sdk_shared {

// What GUtils offers alike in both libraries. For byte order see ByteOrder.h.
struct Utilities {
  // Milliseconds of qor::Clock. They wrap after 49.7 days: take differences in 32 bits.
  static uint32_t OSGetTimeStamp();

  // ---- offered, but not called here

  // Both go by qor::Clock.
  static double OSGetSystemClockTime();
  static void OSSleep(uint32_t milliseconds);

  // Null stands for 0. The record belongs to the calling thread until its next call.
  static std::tm* OSLocalTime(const std::time_t* time);

  // When the libraries were compiled: "Jan  2 2025 10:30:00".
  static std::string OSGetBuildDateTimeText();

  static std::string OSGetExceptionErrorString(const std::bad_alloc&) {
    return "Memory exception.";
  }
  static std::string OSGetExceptionErrorString(const std::bad_exception&) {
    return "Truly exceptional.";
  }

  // The first 32-bit word of an event; 0 for none.
  static int32_t OSTranslateKeyboardEvent(const void* event);

  // The libraries have no user to ask: questions get these answers at once.
  static int YesNo(const std::string&) { return 0; }
  static int OKCancel(const std::string&) { return 0; }
  static int CustomMessageBox(const std::string&) { return 0; }
  static int YesNoCancel(const std::string&) { return 2; }
};

}  // namespace sdk_shared
