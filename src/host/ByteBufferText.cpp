#include "src/host/ByteBufferText.h"

#include <cstdint>

namespace {

// Reads plain JSON from front to back. What it doesn't know is left to the JSON library.
class Scanner {
 public:
  Scanner(std::string_view text, size_t position) : mText(text), mPosition(position) {}

  size_t GetPosition() const { return mPosition; }

  // Passes over blanks, and over `expected` if it comes next.
  bool Take(char expected) {
    while (mPosition < mText.size() && IsBlank(mText[mPosition])) ++mPosition;
    if (mPosition == mText.size() || mText[mPosition] != expected) return false;
    ++mPosition;
    return true;
  }

  // An array of unsigned 32-bit numbers, of each the low 8 bits.
  bool TakeBytes(pp::Var::ArrayBuffer& bytes) {
    if (!Take('[')) return false;
    if (Take(']')) return true;
    do {
      uint8_t byte = 0;
      if (!TakeByte(byte)) return false;
      bytes.push_back(byte);
    } while (Take(','));
    return Take(']');
  }

 private:
  static bool IsBlank(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }

  bool TakeByte(uint8_t& byte) {
    while (mPosition < mText.size() && IsBlank(mText[mPosition])) ++mPosition;
    const size_t start = mPosition;
    uint64_t value = 0;
    for (; mPosition < mText.size() && mPosition - start < 11; ++mPosition) {
      const char c = mText[mPosition];
      if (c < '0' || c > '9') break;
      value = value * 10 + static_cast<uint64_t>(c - '0');
    }
    const size_t digits = mPosition - start;
    if (digits == 0 || value > UINT32_MAX || (digits > 1 && mText[start] == '0')) return false;
    byte = static_cast<uint8_t>(value);
    return true;
  }

  const std::string_view mText;
  size_t mPosition;
};

constexpr std::string_view kKey = kArrayBufferKey;

// Where the next key begins, with its quotation mark; npos when there is none. The name alone is
// searched: every string begins with a quotation mark, but hardly any with an underscore.
size_t FindKey(std::string_view text, size_t from) {
  for (size_t name = text.find(kKey, from); name != text.npos; name = text.find(kKey, name + 1))
    if (name > from && text[name - 1] == '"' && text.substr(name + kKey.size()).starts_with('"'))
      return name - 1;
  return text.npos;
}

}  // namespace

ByteBufferText ByteBufferText::Split(std::string_view text) {
  ByteBufferText split;
  size_t copied = 0;
  for (size_t key = FindKey(text, 0); key != text.npos; key = FindKey(text, copied)) {
    Scanner scanner(text, key + kKey.size() + 2);
    // Behind a backslash, the quotation mark is part of a longer string.
    if ((key > 0 && text[key - 1] == '\\') || !scanner.Take(':')) return {};
    const size_t array = scanner.GetPosition();
    if (!scanner.TakeBytes(split.buffers.emplace_back())) return {};
    split.text.append(text, copied, array - copied);
    split.text += std::to_string(split.buffers.size() - 1);
    copied = scanner.GetPosition();
  }
  if (!split.buffers.empty()) split.text.append(text, copied);
  return split;
}
