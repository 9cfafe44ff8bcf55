#include "src/host/Runtime.h"

#include <cstdint>
#include <stdexcept>

#include "src/host/Logger.h"
#include "src/platform/Thread.h"

namespace qor {
namespace {

bool IsHighSurrogate(uint32_t unit) {
  return unit >= 0xD800 && unit < 0xDC00;
}
bool IsLowSurrogate(uint32_t unit) {
  return unit >= 0xDC00 && unit < 0xE000;
}

void AppendUtf8(std::string& out, uint32_t code) {
  const auto tail = [&](int shift) { out += static_cast<char>(0x80 | (code >> shift & 0x3F)); };
  if (code < 0x80) {
    out += static_cast<char>(code);
  } else if (code < 0x800) {
    out += static_cast<char>(0xC0 | code >> 6);
    tail(0);
  } else if (code < 0x10000) {
    out += static_cast<char>(0xE0 | code >> 12);
    tail(6);
    tail(0);
  } else {
    out += static_cast<char>(0xF0 | code >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

}  // namespace

void SetThreadName(const std::string& name) {
  Log("Setting Thread Name: " + name);
  NameCurrentThread(name);
}

std::string wackstr_to_normstr(const std::wstring& text) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t code = static_cast<uint32_t>(text[i]);
    if (IsHighSurrogate(code) && i + 1 < text.size()) {
      const uint32_t low = static_cast<uint32_t>(text[i + 1]);
      if (!IsLowSurrogate(low)) throw std::range_error("wackstr_to_normstr: not UTF-16");
      code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
      ++i;
    } else if (IsHighSurrogate(code) || IsLowSurrogate(code) || code > 0xFFFF) {
      throw std::range_error("wackstr_to_normstr: not UTF-16");
    }
    AppendUtf8(out, code);
  }
  return out;
}

}  // namespace qor
