/*
 * Turns text into doubles and back by way of from_chars and to_chars. ParseDouble() adds what
 * from_chars lacks: leading blanks, a plus sign, and a result for numbers out of range. The
 * formatters that keep the exact value parse their own text again and take more digits when it
 * differs.
 */
#include "src/platform/Numbers.h"

#include <charconv>

namespace qor {
namespace {

bool IsBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

// from_chars reports overflow and underflow alike; the text tells which it was: the decimal
// exponent of its first significant digit is above 0 for the one and below for the other.
double OutOfRange(std::string_view number) {
  // "12e400" counts 2 digits before the point and adds 400, so 402 means overflow. "0.001e-400"
  // counts -2 for the zeros after the point and ends at -402, which means underflow.
  int64_t magnitude = 0;
  bool point = false, significant = false;
  size_t i = 0;
  for (; i < number.size() && number[i] != 'e' && number[i] != 'E'; ++i) {
    if (number[i] == '.') {
      point = true;
    } else if (number[i] != '0' || significant) {
      significant = true;
      if (!point) ++magnitude;
    } else if (point) {
      --magnitude;
    }
  }
  if (i < number.size()) {
    bool negative = false;
    ++i;
    if (i < number.size() && (number[i] == '-' || number[i] == '+')) negative = number[i++] == '-';
    int64_t exponent = 0;
    // Stops past 2^40, so that a long row of digits can't overflow the integer.
    for (; i < number.size() && exponent < (int64_t{1} << 40); ++i)
      exponent = exponent * 10 + (number[i] - '0');
    magnitude += negative ? -exponent : exponent;
  }
  return magnitude > 0 ? std::numeric_limits<double>::infinity() : 0.0;
}

}  // namespace

double ParseDouble(std::string_view text, size_t* used) {
  if (used) *used = 0;
  size_t start = 0;
  while (start < text.size() && IsBlank(text[start])) ++start;
  bool negative = false;
  if (start < text.size() && (text[start] == '+' || text[start] == '-'))
    negative = text[start++] == '-';
  // from_chars would take a second minus sign.
  if (start == text.size() || text[start] == '-') return 0;

  const char* first = text.data() + start;
  double value = 0;
  auto [end, error] = std::from_chars(first, text.data() + text.size(), value);
  if (error == std::errc::invalid_argument) return 0;
  // from_chars leaves the value alone here but still sets the end, so the whole number counts as
  // read.
  if (error == std::errc::result_out_of_range)
    value = OutOfRange(std::string_view(first, static_cast<size_t>(end - first)));
  // Counted from the start of the text, blanks and sign included: "  -2.5x" gives 6.
  if (used) *used = static_cast<size_t>(end - text.data());
  return negative ? -value : value;
}

bool ParseWholeDouble(std::string_view text, double* value) {
  size_t used = 0;
  const double parsed = ParseDouble(text, &used);
  // Only the count tells a missing number from a real 0. On failure the caller's value stays
  // untouched.
  if (used == 0) return false;
  while (used < text.size() && IsBlank(text[used])) ++used;
  if (used != text.size()) return false;
  *value = parsed;
  return true;
}

void AppendDouble(std::string& out, double value, int digits) {
  if (std::isnan(value)) {
    out += "nan";
    return;
  }
  char buffer[64];
  auto [end, error] = std::to_chars(buffer, buffer + sizeof buffer, value,
                                    std::chars_format::general, digits < 40 ? digits : 40);
  (void)error;  // 40 digits, a sign, a point and an exponent always fit
  out.append(buffer, end);
}

std::string FormatDouble(double value, int digits) {
  std::string text;
  AppendDouble(text, value, digits);
  return text;
}

std::string FormatDoubleExact(double value) {
  std::string text = FormatDouble(value, 6);
  // 0.1 survives six digits, while a third becomes 0.333333 and needs 17. NaN equals nothing,
  // itself included, so it is kept out of the comparison.
  if (std::isfinite(value) && ParseDouble(text) != value) text = FormatDouble(value, 17);
  return text;
}

std::string FormatDoubleForPeople(double value) {
  // 0.1 + 0.2 reads "0.3" at 15 and 16 digits, which is another double, and so ends as
  // 0.30000000000000004 at 17.
  int digits = 15;
  std::string text = FormatDouble(value, digits);
  while (digits < 17 && ParseDouble(text) != value) text = FormatDouble(value, ++digits);
  return text;
}

std::string FormatFixed(double value, int decimals) {
  if (std::isnan(value)) return "nan";
  std::string buffer(400 + static_cast<size_t>(decimals), '\0');
  auto [end, error] = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value,
                                    std::chars_format::fixed, decimals);
  (void)error;  // the greatest double has 309 digits before its point
  // Cuts off the unused zero bytes, which would otherwise count as part of the text.
  buffer.resize(static_cast<size_t>(end - buffer.data()));
  return buffer;
}

}  // namespace qor
