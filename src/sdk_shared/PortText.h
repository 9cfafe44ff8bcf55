#pragma once

#include <iosfwd>
#include <string>

namespace sdk_shared {

// What the port references of both libraries have in common, and their text form:
//   <PortRef PortType="2" Location="0x1a" DisplayName="0x1a" />
// Values are not escaped. Null arguments are passed over.
struct PortText {
  int portType = -1;
  std::string location;
  std::string displayName;

  void EncodeToStream(std::ostream* stream) const;
  void EncodeToString(std::string* text) const;

  // A field that is missing, empty or malformed keeps its value.
  void DecodeFromString(const std::string& text);
  // Reads up to and including the next ">".
  void DecodeFromStream(std::istream* stream);

  bool operator==(const PortText&) const = default;
};

}  // namespace sdk_shared
