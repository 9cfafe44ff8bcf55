#pragma once

#include "src/sdk_shared/PortText.h"

namespace fenio_sdk {

inline constexpr int kPortTypeUSB = 1;

// Names the port of one device. Location and display name both hold its name, "0x1a (USB)".
struct GPortRef : sdk_shared::PortText {
  int vendorId = 0;
  int productId = 0;

  bool operator==(const GPortRef&) const = default;
};

}  // namespace fenio_sdk
