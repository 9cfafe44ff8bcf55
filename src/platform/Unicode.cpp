/*
 * Checks and converts UTF-8 and UTF-16 by way of single code points. Utf8SequenceLength decides
 * what is sound, and DecodeSequence relies on that verdict. The converters replace what is unsound
 * and only ever clear the caller's flag, so it must start as true; the wide variants turn a
 * cleared flag into an exception.
 */
#include "src/platform/Unicode.h"

#include <algorithm>
#include <stdexcept>

namespace qor {
namespace {

constexpr char16_t kReplacement = 0xFFFD;

bool IsHighSurrogate(uint32_t unit) {
  return unit >= 0xD800 && unit <= 0xDBFF;
}

bool IsLowSurrogate(uint32_t unit) {
  return unit >= 0xDC00 && unit <= 0xDFFF;
}

// The count of following bytes picks the lead: U+20AC has two, so it becomes E2 82 AC.
void AppendUtf8(std::string& out, uint32_t code) {
  constexpr uint8_t kLeads[] = {0x00, 0xC0, 0xE0, 0xF0};
  const int following = (code >= 0x80) + (code >= 0x800) + (code >= 0x10000);
  out += static_cast<char>(kLeads[following] | (code >> (6 * following)));
  for (int i = following - 1; i >= 0; --i)
    out += static_cast<char>(0x80 | ((code >> 6 * i) & 0x3F));
}

uint32_t DecodeSequence(std::string_view sequence) {
  uint32_t code = static_cast<uint8_t>(sequence[0]);
  // The mask strips the length marker from the lead byte: 0x1F for two bytes, 0x0F for three, 0x07
  // for four.
  if (sequence.size() > 1) code &= 0x7F >> sequence.size();
  for (const char byte : sequence.substr(1)) code = code << 6 | (byte & 0x3F);
  return code;
}

}  // namespace

size_t Utf8SequenceLength(std::string_view text) {
  const auto byte = [&](size_t i) -> uint32_t { return static_cast<unsigned char>(text[i]); };
  const uint32_t first = byte(0);
  if (first < 0x80) return 1;
  const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // 80 to BF can't lead, C0 and C1 could only spell ASCII too long, and the size test keeps the
  // loop below inside the text.
  if (first < 0xC2 || first > 0xF4 || text.size() < length) return 0;
  for (size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
  }
  // Longer than need be, half of a surrogate pair, or past the last character.
  const uint32_t second = byte(1);
  if ((first == 0xE0 && second < 0xA0) || (first == 0xED && second > 0x9F) ||
      (first == 0xF0 && second < 0x90) || (first == 0xF4 && second > 0x8F)) {
    return 0;
  }
  return length;
}

std::string_view Utf8Prefix(std::string_view text, size_t room) {
  // Past this line text[room] exists. If it continues a character, the cut moves back to that
  // character's lead: 61 C3 A9 with room 2 yields just 61.
  if (text.size() <= room) return text;
  while (room > 0 && (text[room] & 0xC0) == 0x80) --room;
  return text.substr(0, room);
}

std::string_view WithoutByteOrderMark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  if (text.starts_with(kMark)) text.remove_prefix(kMark.size());
  return text;
}

std::string MakeValidUtf8(std::string_view text) {
  return Utf8FromUtf16(Utf16FromUtf8(text));
}

std::string Utf8FromUtf16(std::u16string_view text, bool* sound) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t code = text[i];
    if (IsHighSurrogate(code) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      code = 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00);
    } else if (IsHighSurrogate(code) || IsLowSurrogate(code)) {
      code = kReplacement;
      if (sound) *sound = false;
    }
    AppendUtf8(out, code);
  }
  return out;
}

std::u16string Utf16FromUtf8(std::string_view text, bool* sound) {
  std::u16string out;
  while (!text.empty()) {
    const size_t length = Utf8SequenceLength(text);
    if (length == 0 && sound) *sound = false;
    const uint32_t code = length ? DecodeSequence(text.substr(0, length)) : kReplacement;
    // U+1F600 becomes D83D DE00. The low half needs no subtraction, as 0x10000 has its lowest ten
    // bits clear.
    if (code >= 0x10000) {
      out += static_cast<char16_t>(0xD800 + ((code - 0x10000) >> 10));
      out += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
    } else {
      out += static_cast<char16_t>(code);
    }
    // An unsound byte is skipped alone, so E2 82 41 gives U+FFFD twice and then "A".
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return out;
}

std::string Utf8FromWide(std::wstring_view text) {
  // Must be tested before the copy narrows the elements: 0x1F600 would turn into 0xF600 and pass
  // as sound.
  bool sound =
      std::ranges::all_of(text, [](wchar_t c) { return static_cast<uint32_t>(c) <= 0xFFFF; });
  std::string out = Utf8FromUtf16(std::u16string(text.begin(), text.end()), &sound);
  if (!sound) throw std::range_error("not UTF-16");
  return out;
}

std::wstring WideFromUtf8(std::string_view text) {
  bool sound = true;
  const std::u16string units = Utf16FromUtf8(text, &sound);
  if (!sound) throw std::range_error("not UTF-8");
  return {units.begin(), units.end()};
}

}  // namespace qor
