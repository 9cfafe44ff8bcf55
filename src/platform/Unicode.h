#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qor {

inline constexpr std::string_view kReplacementCharacter = "\xEF\xBF\xBD";  // U+FFFD

// The length of the UTF-8 sequence at the start of a text that is not empty; 0 when there is no
// sound one.
size_t Utf8SequenceLength(std::string_view text);

// As much of the text as fits into `room` bytes, cut between two characters.
std::string_view Utf8Prefix(std::string_view text, size_t room);

// Spreadsheets begin a text in UTF-8 with a mark that is no part of it.
std::string_view WithoutByteOrderMark(std::string_view text);

// The text with U+FFFD for each byte that belongs to no sound sequence.
std::string MakeValidUtf8(std::string_view text);

// Conversions between UTF-8 and UTF-16. What isn't sound becomes U+FFFD and clears `*sound`.
std::string Utf8FromUtf16(std::u16string_view text, bool* sound = nullptr);
std::u16string Utf16FromUtf8(std::string_view text, bool* sound = nullptr);

// The same for wide strings whose elements are UTF-16 code units. They throw std::range_error for
// what isn't sound.
std::string Utf8FromWide(std::wstring_view text);
std::wstring WideFromUtf8(std::string_view text);

}  // namespace qor
