/*
 * Turns JSON text into a flat array of tokens with jsmn and reads single values out of that array.
 * tokenize_json refuses text that nests too deep, parses the rest and stores with each token how
 * many tokens its subtree covers, for which it needs jsmn's parent links. The lookups by name or
 * position then walk over a token's children and convert what they find. Tokens hold offsets, so
 * the text has to be kept along with them. A lookup that fails gives null, 0, false or NaN,
 * depending on its result type.
 */
#define JSMN_STATIC
#define JSMN_PARENT_LINKS
#include <jsmn.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "document/internal/Json.h"
#include "document/internal/Log.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"
#include "src/platform/Unicode.h"

namespace udm {

namespace {

constexpr std::string_view kBlanks = "\t\r\n ";

// The tokenizer's work for a closing bracket grows with the depth, so hostile nesting would keep it
// busy for hours. This walks over the text as it does: a quote only opens a string where no other
// value has begun.
bool is_too_deep(std::string_view text) {
  // 128 open brackets pass and the 129th is refused.
  constexpr int kDeepest = 128;
  int depth = 0;
  for (size_t i = 0; i < text.size() && text[i] != '\0'; ++i) {
    const char c = text[i];
    if (c == '{' || c == '[') {
      if (++depth > kDeepest) return true;
    } else if (c == '}' || c == ']') {
      if (--depth < 0) return true;  // no JSON either, and as slow
    } else if (c == '"') {
      // A backslash skips the character after it, so an escaped quote doesn't end the string.
      // Brackets inside a string are not counted.
      for (++i; i < text.size() && text[i] != '"'; ++i) {
        if (text[i] == '\\') ++i;
      }
    } else if (c != ':' && c != ',' && kBlanks.find(c) == kBlanks.npos) {
      // Skips a bare value and steps back by one, so that the loop's own step lands on the
      // character that ended it. In [12] the value starts at 1, the search finds 3, i becomes 2
      // and the bracket at 3 is counted.
      i = text.find_first_of("\t\r\n ,:]}", i);
      if (i == text.npos) return false;
      --i;
    }
  }
  return false;
}

// Saturates to 64 bits and then keeps the low 32, so -1 becomes 4294967295.
uint32_t to_id(double number) {
  return static_cast<uint32_t>(qor::SaturateCast<int64_t>(number));
}

double to_double(const char* text, const JsonToken* token) {
  return qor::ParseDouble(json_text(text, token));
}

bool is_null(const char* text, const JsonToken* token) {
  return token->type == kJsonPrimitive && json_text(text, token) == "null";
}

bool is_scalar(const JsonToken* token) {
  return token->type == kJsonString || token->type == kJsonPrimitive;
}

// Logs a token of the wrong type.
bool expect(JsonTokenType type, const char* name, const char* text, const JsonToken* token) {
  if (token->type == type) return true;
  constexpr uint32_t kMostShown = 200;
  UDM_LOG(kLogProgress, "expected %s, got %u ('%.*s')", name, token->type,
          static_cast<int>(std::min(token->end - token->start, kMostShown)), text + token->start);
  return false;
}

const JsonToken* nth_child(const JsonToken* token, int n) {
  for (const JsonToken* child : JsonChildren(token)) {
    if (n-- == 0) return child;
  }
  return nullptr;
}

// The value behind a key; null for a key without one.
const JsonToken* value_of(const JsonToken* key) {
  // The tokenizer puts a value right after its key and counts it in the key's size.
  return key->size > 0 ? key + 1 : nullptr;
}

}  // namespace

// Returns the number of tokens, 0 for blank text, or a negative jsmn error with tokens left empty.
int tokenize_json(std::string_view text, std::vector<JsonToken>* tokens) {
  tokens->clear();
  if (text.size() > std::numeric_limits<int>::max() || is_too_deep(text)) return JSMN_ERROR_INVAL;
  jsmn_parser parser;
  jsmn_init(&parser);
  std::vector<jsmntok_t> parsed(128);
  int count;
  // jsmn keeps its place when it runs out of tokens, so the next call goes on with the doubled
  // array: 128, 256, 512 and so on.
  while ((count = jsmn_parse(&parser, text.data(), text.size(), parsed.data(),
                             static_cast<unsigned>(parsed.size()))) == JSMN_ERROR_NOMEM) {
    parsed.resize(parsed.size() * 2);
  }
  if (count < 0) return count;
  count = static_cast<int>(parser.toknext);

  tokens->resize(static_cast<size_t>(count));
  // A child comes after its parent, so going backwards makes each total final before it is added
  // to the parent. For {"a":[1,2]} the numbers get 1 each, the array 3, the key 4 and the object
  // 5.
  for (int i = count - 1; i >= 0; --i) {
    const jsmntok_t& from = parsed[i];
    JsonToken& to = (*tokens)[i];
    to.type = from.type;
    to.start = static_cast<uint32_t>(from.start);
    to.end = static_cast<uint32_t>(from.end);
    to.size = static_cast<uint32_t>(from.size);
    ++to.subtree_size;
    if (from.parent >= 0) (*tokens)[from.parent].subtree_size += to.subtree_size;
  }
  return count;
}

// Counts the tokens that a value covers, itself included. open is the number of values still to
// step over: a container with a known subtree size is skipped in one go, and another token takes
// one step and adds its children. A key with a number behind it opens one more value, so the
// result is 2.
uint32_t json_extent(const JsonToken* token) {
  uint32_t extent = 0;
  for (uint64_t open = 1; open > 0; --open) {
    const JsonToken& next = token[extent];
    const bool is_counted = !is_scalar(&next) && next.subtree_size != 0;
    extent += is_counted ? next.subtree_size : 1;
    if (!is_counted) open += next.size;
  }
  return extent;
}

std::string decode_json_string(std::string_view text) {
  std::string decoded;
  // Reads up to four hex digits, fewer at the end of the text; the OR with 0x20 turns a capital
  // letter into a small one first.
  const auto read_unit = [&](size_t at) {
    uint32_t unit = 0;
    for (size_t i = at; i < at + 4 && i < text.size(); ++i) {
      const char c = text[i];
      unit = unit * 16 + static_cast<uint32_t>(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10);
    }
    return static_cast<char16_t>(unit);
  };
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\' || i + 1 == text.size()) {
      decoded += text[i];
      continue;
    }
    const char c = text[++i];
    if (c != 'u') {
      // The position in kLetters picks the control character: n is at 2 and gives a newline. Other
      // characters, such as a quote or a slash, stand for themselves.
      constexpr std::string_view kLetters = "bfnrt";
      const size_t letter = kLetters.find(c);
      decoded += letter == kLetters.npos ? c : "\b\f\n\r\t"[letter];
      continue;
    }
    // With the escapes that follow: a character may take two.
    std::u16string units(1, read_unit(i + 1));
    for (i += 4; i < text.size() && text.substr(i + 1, 2) == "\\u"; i += 6)
      units += read_unit(i + 3);
    decoded += qor::Utf8FromUtf16(units);
  }
  return decoded;
}

}  // namespace udm

using namespace udm;

// Unlike in json_extent, a key counts as one token here, without its value.
uint32_t token_real_size(const JsonToken* token) {
  if (token == nullptr) return 0;
  return is_scalar(token) ? 1 : json_extent(token);
}

// The first of several equal keys wins. Names are compared with the text as it is written, so
// escapes in a key are not decoded for the comparison.
const JsonToken* json_object_property(const char* text, const JsonToken* object, const char* name) {
  if (text == nullptr || object == nullptr || name == nullptr) {
    UDM_LOG(kLogError, "invalid parameters");
    return nullptr;
  }
  if (!expect(kJsonObject, "object", text, object)) return nullptr;
  for (const JsonToken* key : JsonChildren(object)) {
    if (json_text(text, key) == name) return value_of(key);
  }
  return nullptr;
}

// NaN stands for a missing member, a null and a value of another type; a number in quotes is
// refused too.
double json_object_property_as_double(const char* text, const JsonToken* object, const char* name) {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  const JsonToken* value = json_object_property(text, object, name);
  if (value == nullptr || is_null(text, value)) return kNone;
  if (value->type != kJsonPrimitive) {
    UDM_LOG(kLogError, "Expected primitive token, but got %u", value->type);
    return kNone;
  }
  return to_double(text, value);
}

uint32_t json_object_property_as_id(const char* text, const JsonToken* object, const char* name) {
  const JsonToken* value = json_object_property(text, object, name);
  if (value == nullptr) return 0;
  if (!is_scalar(value)) {
    UDM_LOG(kLogError, "Id must be either string or number");
    return 0;
  }
  return to_id(to_double(text, value));
}

char* json_object_property_as_string_id(const char* text, const JsonToken* object,
                                        const char* name) {
  const JsonToken* value = json_object_property(text, object, name);
  if (value == nullptr || is_null(text, value)) return nullptr;
  if (!is_scalar(value)) {
    UDM_LOG(kLogError, "string id must be either string or number");
    return nullptr;
  }
  return new_text(json_text(text, value));
}

char* json_object_property_as_string(const char* text, const JsonToken* object, const char* name) {
  const JsonToken* value = json_object_property(text, object, name);
  if (value == nullptr || is_null(text, value)) return nullptr;
  if (value->type != kJsonString) {
    UDM_LOG(kLogError, "string must be either string");
    return nullptr;
  }
  return new_text(json_text(text, value));
}

bool json_object_property_as_bool(const char* text, const JsonToken* object, const char* name) {
  const JsonToken* value = json_object_property(text, object, name);
  if (value == nullptr) return false;
  if (value->type != kJsonPrimitive) {
    UDM_LOG(kLogError, "Expected primitive token, but got %u", value->type);
    return false;
  }
  // "false" and "null" are no beginnings of "true" and so read as false, while a shortened t reads
  // as true.
  return std::string_view("true").starts_with(json_text(text, value));
}

const JsonToken* json_object_nth(const char* text, const JsonToken* object, int n) {
  if (text == nullptr || object == nullptr || n < 0) {
    UDM_LOG(kLogError, "Invalid parameters");
    return nullptr;
  }
  if (!expect(kJsonObject, "object", text, object)) return nullptr;
  const JsonToken* key = nth_child(object, n);
  return key != nullptr ? value_of(key) : nullptr;
}

// Numbers in quotes are accepted here, unlike in json_object_property_as_double.
double json_object_nth_as_double(const char* text, const JsonToken* object, int n) {
  const JsonToken* value = json_object_nth(text, object, n);
  if (value == nullptr || !is_scalar(value)) {
    UDM_LOG(kLogError, "value must be a primitive or string type");
    return std::numeric_limits<double>::quiet_NaN();
  }
  return to_double(text, value);
}

const JsonToken* json_array_nth(const char* text, const JsonToken* array, int n) {
  if (text == nullptr || array == nullptr || n < 0) {
    UDM_LOG(kLogError, "Invalid parameters");
    return nullptr;
  }
  if (!expect(kJsonArray, "array", text, array)) return nullptr;
  const JsonToken* element = nth_child(array, n);
  if (element == nullptr) {
    UDM_LOG(kLogProgress, "array index %d out of bounds, size %u", n, array->size);
  }
  return element;
}

uint32_t json_array_nth_as_id(const char* text, const JsonToken* array, int n) {
  const JsonToken* element = json_array_nth(text, array, n);
  if (element == nullptr || !is_scalar(element)) {
    UDM_LOG(kLogError, "Id must be either string or number");
    return 0;
  }
  return to_id(to_double(text, element));
}

char* json_array_nth_as_string_id(const char* text, const JsonToken* array, int n) {
  const JsonToken* element = json_array_nth(text, array, n);
  // null is a primitive and would pass as a scalar, so it is caught first and gives no text.
  if (element != nullptr && is_null(text, element)) return nullptr;
  if (element == nullptr || !is_scalar(element)) {
    UDM_LOG(kLogError, "Id must be either string or number");
    return nullptr;
  }
  return new_text(json_text(text, element));
}

double json_array_nth_as_double(const char* text, const JsonToken* array, int n) {
  const JsonToken* element = json_array_nth(text, array, n);
  if (element == nullptr || element->type != kJsonPrimitive) {
    UDM_LOG(kLogError, "value must be a primitive type");
    return std::numeric_limits<double>::quiet_NaN();
  }
  return to_double(text, element);
}
