#pragma once

#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORProperty.h"

namespace RQ7IO_sdk {

class QORJSONParseException : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Reads the text that properties write. It is lenient: commas and colons may be missing, and a
// comma may stand before a closing bracket. The text must outlive the reader.
class QORJSONParser {
 public:
  static constexpr int kMaxDepth = 1000;

  explicit QORJSONParser(std::string_view text) : mRest(text) {}

  // The next property; null when none starts here. Throws QORJSONParseException for a container
  // that is malformed or lies more than kMaxDepth levels deep.
  std::unique_ptr<QORProperty> ExtractProperty() { return ExtractProperty(0); }

  // The next text in quotation marks, if a whole one starts here.
  std::optional<std::string> ExtractString();

  // A real when the number has a decimal point, otherwise a signed integer.
  std::unique_ptr<QORProperty> ExtractNumericProperty();

 private:
  void SkipWhiteSpace();
  bool Skip(std::string_view word);
  bool AtNumber();
  std::unique_ptr<QORProperty> ExtractProperty(int depth);
  std::unique_ptr<QORProperty> ExtractArray(int depth);
  std::unique_ptr<QORProperty> ExtractDictionary(int depth);

  std::string_view mRest;
};

}  // namespace RQ7IO_sdk
