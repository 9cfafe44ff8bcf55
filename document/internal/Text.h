#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace udm {

// A copy from malloc, for records and results that the library's caller releases.
char* new_text(std::string_view text);
template <class T>
const T* new_array(const std::vector<T>& values);  // null for an empty one

// The text as an element may hold it: characters that XML 1.0 forbids are dropped, and bytes that
// are no UTF-8 become U+FFFD. Everything that puts text into elements does this by itself.
std::string clean_text(std::string_view text);

enum class Count { kWith, kWithout };

// Lists of numbers, separated by blanks and preceded by their count or not: "3 7 9 12". Reals are
// written with as many digits as it takes to read the same value back, at least like "%g".
std::string printf_int_array(const std::vector<uint32_t>& values, Count count);
std::string printf_double_array(const std::vector<double>& values, Count count);

// Read all numbers that are there; a count that says otherwise is logged. A null text is logged and
// gives none.
std::vector<uint32_t> parse_id_list(const char* text, Count count);
std::vector<double> parse_double_list(const char* text, Count count);

// Replaces every pattern by the text at the same place in `replacements`, from left to right; what
// was put in isn't searched again. Patterns are not empty.
std::string strrep(std::string_view text, const std::vector<std::string>& patterns,
                   const std::vector<std::string>& replacements);

}  // namespace udm

#include <cstdlib>
#include <cstring>

template <class T>
const T* udm::new_array(const std::vector<T>& values) {
  if (values.empty()) return nullptr;
  void* copy = std::malloc(values.size() * sizeof(T));
  if (copy != nullptr) std::memcpy(copy, values.data(), values.size() * sizeof(T));
  return static_cast<const T*>(copy);
}
