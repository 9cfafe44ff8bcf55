#pragma once

// JSON text as tokens: see JsonToken.

#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "document/qor_udm_files.h"

namespace udm {

// Splits a text into tokens, up to its end or its first zero byte. Returns how many there are, or a
// negative number for a text that is no JSON. Brackets may be nested 128 deep.
int tokenize_json(std::string_view text, std::vector<JsonToken>* tokens);

// How many tokens, from this one on, are its own: itself, what is in it and, for a key, the value.
uint32_t json_extent(const JsonToken* token);

// The direct children of a token: an array's elements, an object's keys.
class JsonChildren {
 public:
  explicit JsonChildren(const JsonToken* token)
      : mFirst(token + 1), mEnd(token + json_extent(token)) {}
  class Iterator {
   public:
    explicit Iterator(const JsonToken* token) : mToken(token) {}
    const JsonToken* operator*() const { return mToken; }
    Iterator& operator++() {
      mToken += json_extent(mToken);
      return *this;
    }
    bool operator!=(const Iterator& other) const { return mToken != other.mToken; }

   private:
    const JsonToken* mToken;
  };
  Iterator begin() const { return Iterator(mFirst); }
  Iterator end() const { return Iterator(mEnd); }

 private:
  const JsonToken* mFirst;
  const JsonToken* mEnd;
};

inline std::string_view json_text(const char* text, const JsonToken* token) {
  return {text + token->start, token->end - token->start};
}

// What a string means: its escapes become the characters that they stand for.
std::string decode_json_string(std::string_view text);

}  // namespace udm
