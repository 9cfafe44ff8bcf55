/*
 * Builds a property tree from text by recursive descent: the next character or word decides the
 * kind of property, and containers call back for each element. The methods share mRest, the text
 * not yet read, and move its start forward as they consume it. A missing value is null at the top,
 * but inside a container it becomes an exception, which frees what was built so far as it unwinds.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORJSONParser.h"

#include <algorithm>

#include "src/platform/Numbers.h"

namespace RQ7IO_sdk {
namespace {

constexpr std::string_view kDigits = "0123456789";

// What may follow a backslash, and what it stands for. Any other character is dropped.
constexpr std::string_view kEscapes = "\"/\\nrt";
// Each character has the index of its letter in kEscapes, which ExtractString relies on: 'n' and
// the line feed are both at 3.
constexpr std::string_view kEscaped = "\"/\\\n\r\t";

}  // namespace

void QORJSONParser::SkipWhiteSpace() {
  mRest.remove_prefix(std::min(mRest.find_first_not_of(" \t\n\r"), mRest.size()));
}

// Passes white space, and then the word if the text goes on with it.
bool QORJSONParser::Skip(std::string_view word) {
  SkipWhiteSpace();
  if (!mRest.starts_with(word)) return false;
  mRest.remove_prefix(word.size());
  return true;
}

bool QORJSONParser::AtNumber() {
  SkipWhiteSpace();
  return !mRest.empty() && (mRest[0] == '-' || kDigits.find(mRest[0]) != kDigits.npos);
}

std::unique_ptr<QORProperty> QORJSONParser::ExtractProperty(int depth) {
  // A container at the top has depth 1. A bracket that ends the text gives null here instead of an
  // exception.
  if (Skip("[")) return mRest.empty() ? nullptr : ExtractArray(depth + 1);
  if (Skip("{")) return mRest.empty() ? nullptr : ExtractDictionary(depth + 1);
  if (AtNumber()) return ExtractNumericProperty();
  if (Skip("true")) return std::make_unique<QORValue>(true);
  if (Skip("false")) return std::make_unique<QORValue>(false);

  auto value = std::make_unique<QORValue>();
  if (Skip("null")) {
    value->SetNULL();
  } else if (auto text = ExtractString()) {
    value->AssignFromString(std::move(*text));
  } else {
    return nullptr;
  }
  return value;
}

std::optional<std::string> QORJSONParser::ExtractString() {
  if (!Skip("\"")) return std::nullopt;
  std::string text;
  for (size_t i = 0; i < mRest.size(); ++i) {
    if (mRest[i] == '"') {
      mRest.remove_prefix(i + 1);
      return text;
    }
    if (mRest[i] != '\\') {
      text += mRest[i];
    } else if (++i < mRest.size() && kEscapes.find(mRest[i]) != kEscapes.npos) {
      text += kEscaped[kEscapes.find(mRest[i])];
    }
  }
  // Without a closing quotation mark the rest is used up, so nothing more can be read after it.
  mRest = {};
  return std::nullopt;
}

std::unique_ptr<QORProperty> QORJSONParser::ExtractNumericProperty() {
  SkipWhiteSpace();
  size_t end = 0;
  const auto passOneOf = [&](std::string_view characters) {
    const bool found = end < mRest.size() && characters.find(mRest[end]) != characters.npos;
    end += found;
    return found;
  };
  const auto passDigits = [&] {
    end = std::min(mRest.find_first_not_of(kDigits, end), mRest.size());
  };

  passOneOf("-");
  passDigits();
  const bool real = passOneOf(".");
  passDigits();
  if (real && passOneOf("eE")) {
    passOneOf("+-");
    passDigits();
  }
  // "-2.5e3" is passed whole and gives the real -2500; "3000000000" has no point and ends at the
  // int32_t limit, 2147483647.
  const double number = qor::ParseDouble(mRest.substr(0, end));
  mRest.remove_prefix(end);
  return real ? std::make_unique<QORValue>(number)
              : std::make_unique<QORValue>(qor::SaturateCast<int32_t>(number));
}

std::unique_ptr<QORProperty> QORJSONParser::ExtractArray(int depth) {
  auto array = std::make_unique<QORArray>();
  if (depth > kMaxDepth) throw QORJSONParseException("Array: nested too deeply.");
  // The loop can't run on at the end of the text: ExtractProperty finds nothing there, and the
  // exception follows.
  while (!Skip("]")) {
    auto element = ExtractProperty(depth);
    if (!element) throw QORJSONParseException("Array: could not parse value property.");
    array->PushBack(std::move(element));
    Skip(",");
  }
  return array;
}

std::unique_ptr<QORProperty> QORJSONParser::ExtractDictionary(int depth) {
  auto dictionary = std::make_unique<QORDictionary>();
  if (depth > kMaxDepth) throw QORJSONParseException("Dictionary: nested too deeply.");
  while (!Skip("}")) {
    const auto key = ExtractString();
    if (!key) throw QORJSONParseException("Dictionary: could not parse key.");
    Skip(":");
    auto value = ExtractProperty(depth);
    if (!value) throw QORJSONParseException("Dictionary: could not parse value property.");
    // A key that comes again replaces its earlier value.
    dictionary->SetPropForKey(*key, std::move(value));
    Skip(",");
  }
  return dictionary;
}

}  // namespace RQ7IO_sdk
