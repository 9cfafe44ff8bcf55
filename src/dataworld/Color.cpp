/*
 * Converts colours between text and components from 0 to 1. Hexadecimal text is split into three
 * pairs of digits, which ReadComponent turns into fractions of 255. GetHexColor goes the other
 * way, and ConvertStringToUDMColor chooses between this reader and the CSS one by the first
 * character.
 */
#include "src/dataworld/Color.h"

#include <array>
#include <charconv>
#include <cstdio>
#include <string_view>

#include "src/platform/Numbers.h"

namespace qor {
namespace {

// Two hexadecimal digits as a component; false for anything else.
bool ReadComponent(std::string_view digits, double& component) {
  unsigned value = 0;
  const char* end = digits.data() + digits.size();
  // Stopping before the end means a stray character: "1g" reads as 1 but is refused. "80" becomes
  // 128 / 255, about 0.502.
  const auto [stop, error] = std::from_chars(digits.data(), end, value, 16);
  if (error != std::errc() || stop != end) return false;
  component = value / 255.0;
  return true;
}

}  // namespace

bool Color::SetHexColor(const std::string& text) {
  std::string_view digits = text;
  if (digits.starts_with("#")) {
    digits.remove_prefix(1);
  } else if (digits.starts_with("0x")) {
    digits.remove_prefix(2);
  } else {
    return false;
  }
  if (digits.size() != 6) return false;

  // Filled aside, so that a bad last pair doesn't leave red and green changed.
  Color color;
  color.alpha = 1.0;
  if (!ReadComponent(digits.substr(0, 2), color.red) ||
      !ReadComponent(digits.substr(2, 2), color.green) ||
      !ReadComponent(digits.substr(4, 2), color.blue))
    return false;
  *this = color;
  return true;
}

std::string Color::GetHexColor() const {
  std::string text = "#";
  for (const double component : {red, green, blue}) {
    std::array<char, 16> digits;
    std::snprintf(digits.data(), digits.size(), "%02x", SaturateCast<uint32_t>(component * 255));
    text += digits.data();
  }
  return text;
}

bool Color::ConvertStringToUDMColor(const std::string& text, _QorUdmColor& color) {
  if (text.empty() || text == "auto") return false;  // no colour, and no error for the log
  // Text with "0x" goes this way as well, not to SetHexColor.
  if (text.front() != '#') return qor_udm_color_from_css_string(&color, text.c_str());

  Color hex;
  if (!hex.SetHexColor(text)) return false;
  color = {hex.red, hex.green, hex.blue, hex.alpha};
  return true;
}

}  // namespace qor
