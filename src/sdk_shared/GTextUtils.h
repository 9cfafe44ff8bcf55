#pragma once

#include <cstdarg>
#include <string>
#include <string_view>

namespace sdk_shared {

// Texts are UTF-8 inside both libraries.
struct GTextUtils {
  // The text in a field of `size` bytes that a device filled: up to its first zero byte, if it has
  // one, with U+FFFD for what isn't UTF-8.
  static std::string FieldText(const void* field, size_t size);

  // Copies as much as fits, with a terminating zero. True when that was all of it.
  static bool CopyToBuffer(std::string_view text, char* buffer, int size);

  // printf's text; empty when formatting fails.
  static std::string Format(const char* format, ...) __attribute__((format(printf, 1, 2)));
  static std::string StringFromArgs(const char* format, va_list arguments)
      __attribute__((format(printf, 1, 0)));

  // The decimal integer after the leading white space, cut to its low 32 bits; 0 without one.
  static int StringToLong(const std::string& text);

  // Replaces every occurrence from the left; a replacement is never searched again.
  static std::string StringReplace(std::string text, std::string_view find,
                                   std::string_view replacement);

  // ---- offered, but not called here

  // To and from wide strings of UTF-16 code units; the narrow text ends at its first zero byte.
  // They throw std::range_error for what isn't sound, so texts from a device use FieldText.
  static std::wstring ConvertNarrowStringToWide(const std::string& text);
  static std::string ConvertWideStringToNarrow(const std::wstring& text);

  // Whether a decimal integer follows the leading white space. `value`, if given, receives it,
  // limited to 32 bits, or 0.
  static bool IsStringLong(const std::string& text, int* value);
  static bool StringIsAllDigits(std::string_view text);

  // "Probe 3" gives "Probe" and 3; a name without a number after its last blank itself and 0.
  static std::string ExtractBaseName(const std::string& name, int* number);

  // What stands in the text where the pattern has its wildcard: "id=[42]", "[*]", "*" give "42".
  static std::string MatchSubString(std::string_view text, std::string_view pattern,
                                    std::string_view wildcard);
};

}  // namespace sdk_shared
