/*
 * Converts readings between units and rewrites the unit texts that depend on them. Numbers go
 * through the base unit and are then rounded to the digits a double can hold; texts are edited by
 * plain replacement or word by word.
 */
#include "src/dataworld/Units.h"

#include <algorithm>
#include <cmath>

#include "src/platform/Numbers.h"
#include "src/platform/Unicode.h"
#include "src/sensors/Conversion.h"

namespace qor {
namespace {

// Also of other alphabets: "µ" and "Ω", but not signs such as "·", "²", "⁻" and "°".
bool IsLetter(std::string_view character) {
  // UTF-8 sorts by bytes as it does by code points, so comparing texts tests a range of
  // characters.
  const auto isBetween = [&](std::string_view first, std::string_view end) {
    return first <= character && character < end;
  };
  if (character.size() == 1) return isBetween("A", "[") || isBetween("a", "{");
  const bool isSign = isBetween("\u0080", "\u00C0") || character == "×" || character == "÷" ||
                      isBetween("\u2000", "\u2100") || isBetween("\u2200", "\u2300");
  return !isSign || character == "µ";
}

}  // namespace

double ConvertReading(double value, const Conversion* from, const Conversion* to) {
  const auto convert = [&](double reading) {
    if (from) reading = from->Unconvert(reading);
    return to ? to->Convert(reading) : reading;
  };
  const double result = convert(value);
  // Near its zero a reading has no more decimals than the offset between the units.
  const double greatest = std::max(std::abs(result), std::abs(convert(0)));
  // Zero and infinity have no usable logarithm, so such results return unrounded.
  if (greatest == 0 || !std::isfinite(greatest)) return result;
  // Keeps 15 significant digits: for 77.54 the logarithm's floor is 1, which leaves 13 decimals.
  const int decimals = 14 - static_cast<int>(std::floor(std::log10(greatest)));
  return ParseDouble(FormatFixed(result, std::max(decimals, 0))) + 0.0;  // never -0
}

std::string WithInputUnit(std::string unit, std::string_view from, std::string_view to) {
  // Replaces the first occurrence only. An empty text would be found at place 0, hence the test.
  if (const size_t place = unit.find(from); !from.empty() && place != unit.npos)
    unit.replace(place, from.size(), to);
  return unit;
}

std::string WithTimeUnit(std::string_view unit, std::string_view from, std::string_view to) {
  std::string result;
  std::string word;
  const auto endWord = [&] {
    result += word == from ? to : word;
    word.clear();
  };
  while (!unit.empty()) {
    // At least one byte is taken, so that the loop ends on malformed text too.
    const auto character = unit.substr(0, std::max<size_t>(Utf8SequenceLength(unit), 1));
    unit.remove_prefix(character.size());
    if (IsLetter(character)) {
      word += character;
    } else {
      if (!word.empty()) endWord();
      result += character;
    }
  }
  if (!word.empty()) endWord();
  return result;
}

}  // namespace qor
