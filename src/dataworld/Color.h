#pragma once

#include <string>

#include "document/qor_udm_core.h"

namespace qor {

// A colour with components from 0 to 1.
struct Color {
  double red = 0.0;
  double green = 0.0;
  double blue = 0.0;
  double alpha = 0.0;

  // Reads "#rrggbb" or "0xrrggbb"; any other text gives false and changes nothing.
  bool SetHexColor(const std::string& text);

  // "#rrggbb", without alpha.
  std::string GetHexColor() const;

  // Reads what SetHexColor reads with "#", and CSS colours. False changes nothing.
  static bool ConvertStringToUDMColor(const std::string& text, _QorUdmColor& color);
};

}  // namespace qor
