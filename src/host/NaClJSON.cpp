#include "src/host/NaClJSON.h"

#include <json/json.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "src/host/ByteBufferText.h"
#include "src/host/Instance.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace {

// Appends everything to one string.
class Writer {
 public:
  void Write(const pp::Var& value) {
    switch (value.GetType()) {
      case pp::Var::kUndefined:
      case pp::Var::kNull:
        mText += "null";
        break;
      case pp::Var::kBool:
        mText += value.AsBool() ? "true" : "false";
        break;
      case pp::Var::kInt:
        WriteInteger(value.AsInt());
        break;
      case pp::Var::kDouble:
        WriteDouble(value.AsDouble());
        break;
      case pp::Var::kString:
        WriteString(value.AsStringView());
        break;
      case pp::Var::kDictionary:
        WriteDictionary(pp::VarDictionary(value));
        break;
      case pp::Var::kArray:
        WriteArray(pp::VarArray(value));
        break;
      case pp::Var::kArrayBuffer:
        WriteArrayBuffer(pp::VarArrayBuffer(value));
        break;
    }
  }

  std::string TakeText() { return std::move(mText); }

 private:
  void WriteInteger(int64_t value) {
    char digits[24];
    mText.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
  }

  void WriteDouble(double value) {
    constexpr double kWholeLimit = 1e15;  // below it, 16 digits show every whole number in full
    constexpr double kGreatest = 1.797693134862315e308;  // of 16 digits: the next is infinite
    if (!std::isfinite(value)) {
      mText += "null";
    } else if (std::abs(value) < kWholeLimit && value == std::trunc(value) && value != 0) {
      WriteInteger(static_cast<int64_t>(value));
    } else {
      qor::AppendDouble(mText, std::clamp(value, -kGreatest, kGreatest), 16);
    }
  }

  static bool IsPlain(char c) {
    return static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\';
  }

  void WriteString(std::string_view text) {
    // A whole document is one text: it grows once, not by doubling.
    if (text.size() > mText.capacity() - mText.size()) {
      const auto plainCount = static_cast<size_t>(std::ranges::count_if(text, IsPlain));
      mText.reserve(mText.size() + 2 + 6 * text.size() - 5 * plainCount);
    }
    mText += '"';
    size_t plain = 0;  // start of the bytes that can be copied as they are
    for (size_t i = 0; i < text.size(); ++i) {
      if (IsPlain(text[i])) continue;
      const auto byte = static_cast<unsigned char>(text[i]);
      mText.append(text, plain, i - plain);
      plain = i + 1;
      constexpr char digits[] = "0123456789abcdef";
      const char escaped[] = {'\\', 'u', '0', '0', digits[byte >> 4], digits[byte & 15]};
      mText.append(escaped, sizeof escaped);
    }
    mText.append(text, plain);
    mText += '"';
  }

  void WriteDictionary(const pp::VarDictionary& dictionary) {
    mText += "{\n";
    const char* separator = "";
    for (const auto& [key, value] : dictionary.Entries()) {
      mText += std::exchange(separator, ",\n");
      WriteString(key);
      mText += ": ";
      Write(value);
    }
    mText += "\n}";
  }

  void WriteArray(const pp::VarArray& array) {
    mText += "[ ";
    const char* separator = "";
    for (const pp::Var& element : array.Elements()) {
      mText += std::exchange(separator, ", ");
      Write(element);
    }
    for (size_t i = array.Elements().size(); i < array.GetLength(); ++i) {
      mText += std::exchange(separator, ", ");
      mText += "null";
    }
    mText += " ]";
  }

  void WriteArrayBuffer(const pp::VarArrayBuffer& buffer) {
    mText += "{ \"";
    mText += kArrayBufferKey;
    mText += "\": [ ";
    const auto* bytes = static_cast<const uint8_t*>(buffer.Map());
    for (uint32_t i = 0; i < buffer.ByteLength(); ++i) {
      if (i > 0) mText += ", ";
      WriteInteger(bytes[i]);
    }
    mText += " ] }";
  }

  std::string mText;
};

// The low 8 bits of what fits an unsigned 32-bit number, 0 for anything else.
uint8_t ToByte(const Json::Value& element) {
  if (element.isBool()) return element.asBool();
  if (!element.isNumeric()) return 0;
  const double value = element.asDouble();
  return value >= 0 && value < 4294967296.0 ? static_cast<uint8_t>(static_cast<uint32_t>(value))
                                            : 0;
}

pp::Var ToArrayBuffer(const Json::Value& elements) {
  pp::Var::ArrayBuffer bytes;
  if (elements.isArray()) {
    bytes.reserve(elements.size());
    for (const Json::Value& element : elements) bytes.push_back(ToByte(element));
  }
  return pp::VarArrayBuffer(std::move(bytes));
}

// Turns a tree of the JSON library into values. `buffers` are the byte buffers that were taken out
// of its text; a number stands for each.
class Converter {
 public:
  explicit Converter(std::vector<pp::Var::ArrayBuffer>& buffers) : mBuffers(buffers) {}

  pp::Var Convert(const Json::Value& json) {
    switch (json.type()) {
      case Json::nullValue:
        return pp::Var::kNull;
      case Json::booleanValue:
        return json.asBool();
      case Json::stringValue:
        return json.asString();
      case Json::arrayValue:
        return ConvertArray(json);
      case Json::objectValue:
        return ConvertObject(json);
      default:
        return json.isInt() ? pp::Var(json.asInt()) : pp::Var(json.asDouble());
    }
  }

 private:
  pp::Var ConvertArray(const Json::Value& json) {
    std::vector<pp::Var> elements;
    elements.reserve(json.size());
    for (const Json::Value& element : json) elements.push_back(Convert(element));
    return pp::VarArray(std::move(elements));
  }

  pp::Var ConvertObject(const Json::Value& json) {
    pp::Var::Dictionary entries;
    const auto end = json.end();
    for (auto member = json.begin(); member != end; ++member) {
      const char* nameEnd = nullptr;
      const char* const nameBegin = member.memberName(&nameEnd);
      const std::string_view name(nameBegin, static_cast<size_t>(nameEnd - nameBegin));
      if (name == kArrayBufferKey) return ConvertArrayBuffer(*member);
      // Both maps have the same order, so each entry goes to the end.
      entries.emplace_hint(entries.end(), name, Convert(*member));
    }
    return pp::VarDictionary(std::move(entries));
  }

  pp::Var ConvertArrayBuffer(const Json::Value& bytes) {
    if (bytes.isUInt() && bytes.asUInt() < mBuffers.size())
      return pp::VarArrayBuffer(std::move(mBuffers[bytes.asUInt()]));
    return ToArrayBuffer(bytes);
  }

  std::vector<pp::Var::ArrayBuffer>& mBuffers;
};

// Making a reader takes longer than reading a small message, so each thread keeps one.
Json::CharReader& GetReader() {
  thread_local const std::unique_ptr<Json::CharReader> reader = [] {
    Json::CharReaderBuilder builder;
    builder["collectComments"] = false;
    builder["allowTrailingCommas"] = false;
    return std::unique_ptr<Json::CharReader>(builder.newCharReader());
  }();
  return *reader;
}

// Reads the first value of the text.
bool Parse(std::string_view text, Json::Value& root, std::string& errors) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // the reader wouldn't count it
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  if (!GetReader().parse(text.data(), text.data() + text.size(), &root, &errors)) return false;
  const auto end = static_cast<size_t>(root.getOffsetLimit());
  if (text.find_first_not_of(" \t\r\n", end) != text.npos)
    qor::Log(qor::LogLevel::kWarning, "Passed over %zu bytes behind the first value of a JSON text",
             text.size() - end);
  return true;
}

// Puts the replacement character for each half of a surrogate pair. JavaScript has them in texts
// that were cut within an emoji, and sends them as escapes that the reader refuses.
std::string ReplaceHalfCharacters(std::string_view json) {
  std::string text(json);
  const auto upperBits = [&](size_t place) -> uint32_t {
    uint32_t unit = 0;
    if (text.compare(place, 2, "\\u") != 0 || place + 6 > text.size()) return 0;
    std::from_chars(&text[place + 2], &text[place + 2] + 4, unit, 16);
    return unit >> 10;
  };
  constexpr uint32_t kFirstHalf = 0xD800 >> 10;
  constexpr uint32_t kSecondHalf = 0xDC00 >> 10;
  size_t place = text.find('\\');
  while (place != std::string::npos) {
    const uint32_t half = upperBits(place);
    size_t length = 2;
    if (half == kFirstHalf && upperBits(place + 6) == kSecondHalf)
      length = 12;
    else if (half == kFirstHalf || half == kSecondHalf)
      text.replace(place, 6, "\\ufffd");
    place = text.find('\\', place + length);
  }
  return text;
}

}  // namespace

std::string NaClJSON::ToJSON(const pp::Var& value) {
  Writer writer;
  writer.Write(value);
  return writer.TakeText();
}

pp::Var NaClJSON::ToVar(std::string_view text) {
  ByteBufferText split = ByteBufferText::Split(text);
  const std::string_view tree = split.buffers.empty() ? text : split.text;
  std::string errors;
  try {
    Json::Value root;
    if (Parse(tree, root, errors) || Parse(ReplaceHalfCharacters(tree), root, errors))
      return Converter(split.buffers).Convert(root);
  } catch (const std::exception& e) {  // the reader throws when the text is nested too deeply
    errors = std::string(e.what()) + "\n";
  }
  pp::WriteToConsole("Failed to parse JSON\n" + errors);
  return pp::Var();
}
