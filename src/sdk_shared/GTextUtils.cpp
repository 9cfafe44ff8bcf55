/*
 * Converts, formats, parses and cuts up text for the device libraries, and keeps no state. Format
 * passes its arguments on to StringFromArgs, and ExtractBaseName leaves the number to
 * IsStringLong. The parsing functions report text without a number through their result, not
 * through an exception.
 */
#include "src/sdk_shared/GTextUtils.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include "src/platform/Unicode.h"

namespace sdk_shared {

std::wstring GTextUtils::ConvertNarrowStringToWide(const std::string& text) {
  return qor::WideFromUtf8(text.c_str());
}

std::string GTextUtils::ConvertWideStringToNarrow(const std::wstring& text) {
  return qor::Utf8FromWide(text);
}

// The cut comes before the repair, so bytes after the first zero never reach the text. Without a
// zero, find gives npos and the whole field stays.
std::string GTextUtils::FieldText(const void* field, size_t size) {
  const std::string_view bytes(static_cast<const char*>(field), size);
  return qor::MakeValidUtf8(bytes.substr(0, bytes.find('\0')));
}

bool GTextUtils::CopyToBuffer(std::string_view text, char* buffer, int size) {
  if (!buffer || size < 1) return false;
  // One byte is kept for the zero: "abcde" into 4 bytes leaves "abc" and returns false.
  const size_t copied = text.copy(buffer, size - 1);
  buffer[copied] = '\0';
  return copied == text.size();
}

std::string GTextUtils::Format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = StringFromArgs(format, arguments);
  va_end(arguments);
  return text;
}

std::string GTextUtils::StringFromArgs(const char* format, va_list arguments) {
  if (!format) return {};
  va_list forMeasuring;
  // Measuring uses up its argument list, so it gets a copy and the second pass gets the original.
  va_copy(forMeasuring, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, forMeasuring);
  va_end(forMeasuring);
  if (length < 1) return {};
  std::string text(length, '\0');
  // The measured length leaves out the terminating zero, hence the + 1.
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

bool GTextUtils::IsStringLong(const std::string& text, int* value) {
  char* end = nullptr;
  const long long number = std::strtoll(text.c_str(), &end, 10);
  // 3000000000 becomes 2147483647 here, but -1294967296 in StringToLong.
  if (value) *value = static_cast<int>(std::clamp<long long>(number, INT_MIN, INT_MAX));
  return end != text.c_str();
}

int GTextUtils::StringToLong(const std::string& text) {
  return static_cast<int>(std::strtoll(text.c_str(), nullptr, 10));
}

bool GTextUtils::StringIsAllDigits(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

std::string GTextUtils::ExtractBaseName(const std::string& name, int* number) {
  const size_t blank = name.rfind(' ');
  const std::string tail = blank == name.npos ? "" : name.substr(blank + 1);
  return IsStringLong(tail, number) ? name.substr(0, blank) : name;
}

std::string GTextUtils::StringReplace(std::string text, std::string_view find,
                                      std::string_view replacement) {
  // An empty `find` would match at every step, and the loop would never end.
  if (find.empty()) return text;
  for (size_t at = 0; (at = text.find(find, at)) != text.npos; at += replacement.size()) {
    text.replace(at, find.size(), replacement);
  }
  return text;
}

std::string GTextUtils::MatchSubString(std::string_view text, std::string_view pattern,
                                       std::string_view wildcard) {
  const size_t prefixSize = pattern.find(wildcard);
  if (prefixSize == pattern.npos) return {};
  const std::string_view suffix = pattern.substr(prefixSize + wildcard.size());
  const size_t prefixAt = text.find(pattern.substr(0, prefixSize));
  const size_t end = suffix.empty() ? text.size() : text.find(suffix);
  if (prefixAt == text.npos || end == text.npos) return {};
  // For "id=[42]" and "[*]" the prefix is at 3, so start is 4; the suffix is at 6, which leaves
  // two characters.
  const size_t start = prefixAt + prefixSize;
  return std::string(text.substr(start, end < start ? text.npos : end - start));
}

}  // namespace sdk_shared
