#include "document/internal/Text.h"

#include <charconv>

#include "document/internal/Log.h"
#include "src/platform/Numbers.h"
#include "src/platform/Unicode.h"

namespace udm {
namespace {

bool is_forbidden(std::string_view character) {
  const unsigned char first = static_cast<unsigned char>(character[0]);
  if (first < 0x20) return first != '\t' && first != '\n' && first != '\r';
  return character == "\xEF\xBF\xBE" || character == "\xEF\xBF\xBF";  // U+FFFE and U+FFFF
}

template <class T, class Read>
std::vector<T> parse_list(const char* text, Count count, const char* what, Read read) {
  std::vector<T> values;
  if (text == nullptr) {
    UDM_LOG(kLogError, "No list to parse!");
    return values;
  }
  constexpr const char* kSeparators = " \t\r\n";
  int64_t expected = -1;
  std::string_view rest = text;
  for (size_t start; (start = rest.find_first_not_of(kSeparators)) != rest.npos;) {
    rest.remove_prefix(start);
    const std::string_view token = rest.substr(0, rest.find_first_of(kSeparators));
    rest.remove_prefix(token.size());
    if (count == Count::kWith && expected < 0) {
      expected = std::max<int64_t>(0, qor::SaturateCast<int64_t>(qor::ParseDouble(token)));
    } else {
      values.push_back(read(token));
    }
  }
  if (expected > 0 && static_cast<size_t>(expected) != values.size()) {
    UDM_LOG(kLogError, "Expected to read %d %s, only %d read.", static_cast<int>(expected), what,
            static_cast<int>(values.size()));
  }
  return values;
}

template <class T, class Append>
std::string print_list(const std::vector<T>& values, Count count, Append append) {
  std::string text = count == Count::kWith ? std::to_string(values.size()) : "";
  for (const T& value : values) {
    if (!text.empty()) text += ' ';
    append(text, value);
  }
  return text;
}

}  // namespace

char* new_text(std::string_view text) {
  char* copy = static_cast<char*>(std::malloc(text.size() + 1));
  if (copy == nullptr) return nullptr;
  text.copy(copy, text.size());
  copy[text.size()] = '\0';
  return copy;
}

std::string clean_text(std::string_view text) {
  std::string clean;
  clean.reserve(text.size());
  while (!text.empty()) {
    const size_t length = qor::Utf8SequenceLength(text);
    if (length == 0) {
      clean += qor::kReplacementCharacter;
    } else if (!is_forbidden(text.substr(0, length))) {
      clean += text.substr(0, length);
    }
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return clean;
}

std::string printf_int_array(const std::vector<uint32_t>& values, Count count) {
  return print_list(values, count, [](std::string& text, uint32_t value) {
    text += std::to_string(static_cast<int32_t>(value));
  });
}

std::string printf_double_array(const std::vector<double>& values, Count count) {
  return print_list(values, count,
                    [](std::string& text, double value) { text += qor::FormatDoubleExact(value); });
}

std::vector<uint32_t> parse_id_list(const char* text, Count count) {
  return parse_list<uint32_t>(text, count, "ids", [](std::string_view token) {
    // Ids above 2^31 are stored in their negative form.
    int64_t value = 0;
    std::from_chars(token.data(), token.data() + token.size(), value);
    return static_cast<uint32_t>(value);
  });
}

std::vector<double> parse_double_list(const char* text, Count count) {
  return parse_list<double>(text, count, "values",
                            [](std::string_view token) { return qor::ParseDouble(token); });
}

std::string strrep(std::string_view text, const std::vector<std::string>& patterns,
                   const std::vector<std::string>& replacements) {
  std::string result;
  size_t at = 0;
  while (at < text.size()) {
    size_t i = 0;
    while (i < patterns.size() && !text.substr(at).starts_with(patterns[i])) ++i;
    if (i < patterns.size()) {
      result += replacements[i];
      at += patterns[i].size();
    } else {
      result += text[at++];
    }
  }
  return result;
}

}  // namespace udm
