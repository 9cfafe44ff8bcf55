#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>

namespace qor {

// The nearest value of an integer type: for counts, sizes and times that come from a client, a
// file or a device. NaN gives 0; who must refuse it tests for it first. Ids are not saturated.
template <std::integral Integer>
constexpr Integer SaturateCast(double value) {
  if (std::isnan(value)) return 0;
  constexpr double lowest = static_cast<double>(std::numeric_limits<Integer>::min());
  // One past the maximum: a power of two, so it is exact where the maximum itself is not.
  constexpr double end = 2.0 * static_cast<double>(std::numeric_limits<Integer>::max() / 2 + 1);
  if (value <= lowest) return std::numeric_limits<Integer>::min();
  if (value >= end) return std::numeric_limits<Integer>::max();
  return static_cast<Integer>(value);
}

// Number text that no locale changes.

// Reads the number at the start of `text` as strtod does in the "C" locale: leading blanks, a
// sign, "inf", "nan", overflow to infinity, underflow to 0. `used` receives the number of
// characters read; 0 (and the result 0) when there is no number. Hexadecimal is not read.
double ParseDouble(std::string_view text, size_t* used = nullptr);

// True when the whole text, blanks around it aside, is one number; it goes to `value`.
bool ParseWholeDouble(std::string_view text, double* value);

// Appends the value as printf's %.<digits>g would. NaN is "nan" whatever its sign.
void AppendDouble(std::string& out, double value, int digits);

// %.<digits>g as a text of its own.
std::string FormatDouble(double value, int digits);

// The shortest of %g (six digits) and %.17g that reads back as the same value.
std::string FormatDoubleExact(double value);

// As people write numbers: with 15 digits, or as many as it takes to read the same value back.
std::string FormatDoubleForPeople(double value);

// %.<decimals>f.
std::string FormatFixed(double value, int decimals);

}  // namespace qor
