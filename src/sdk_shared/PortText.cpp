/*
 * Writes a port reference as a single tag and reads it back. The stream functions only move the
 * text; the string functions build and parse it. Decoding looks for each key by itself and
 * overwrites just the fields for which it finds a value.
 */
#include "src/sdk_shared/PortText.h"

#include <istream>
#include <ostream>
#include <string_view>

#include "src/sdk_shared/GTextUtils.h"

namespace sdk_shared {
namespace {

constexpr std::string_view k_sPortRefCode = "PortRef";
constexpr std::string_view k_sPortTypeCode = "PortType";
constexpr std::string_view k_sLocationCode = "Location";
constexpr std::string_view k_sDisplayNameCode = "DisplayName";

std::string Attribute(std::string_view key, const std::string& value) {
  return std::string(key) + "=\"" + value + "\" ";
}

// What stands between the next two quotes after the key; empty when any of the three is missing.
std::string ValueOf(std::string_view key, std::string_view text) {
  // A missing key needs no test of its own: find then gives npos, and a search that starts there
  // finds no quote either.
  const size_t open = text.find('"', text.find(key));
  if (open == text.npos) return {};
  const size_t close = text.find('"', open + 1);
  return close == text.npos ? "" : std::string(text.substr(open + 1, close - open - 1));
}

}  // namespace

void PortText::EncodeToStream(std::ostream* stream) const {
  std::string text;
  EncodeToString(&text);
  if (stream) *stream << text;
}

// The order of the attributes matters. ValueOf takes the first occurrence of a key, so a display
// name that contains "Location" does no harm behind the real one.
void PortText::EncodeToString(std::string* text) const {
  if (!text) return;
  *text = "<" + std::string(k_sPortRefCode) + " " +
          Attribute(k_sPortTypeCode, std::to_string(portType)) +
          Attribute(k_sLocationCode, location) + Attribute(k_sDisplayNameCode, displayName) + "/>";
}

void PortText::DecodeFromString(const std::string& text) {
  const size_t start = text.find(k_sPortRefCode);
  if (start == text.npos || text.find('>') == text.npos) return;
  const std::string attributes = text.substr(start + k_sPortRefCode.size());
  if (auto value = ValueOf(k_sPortTypeCode, attributes); !value.empty()) {
    portType = GTextUtils::StringToLong(value);
  }
  if (auto value = ValueOf(k_sLocationCode, attributes); !value.empty()) location = value;
  if (auto value = ValueOf(k_sDisplayNameCode, attributes); !value.empty()) displayName = value;
}

void PortText::DecodeFromStream(std::istream* stream) {
  std::string text;
  // getline drops the ">", without which DecodeFromString would change nothing, so it is put back.
  if (stream && std::getline(*stream, text, '>')) DecodeFromString(text + '>');
}

}  // namespace sdk_shared
