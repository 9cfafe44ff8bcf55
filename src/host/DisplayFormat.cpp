/*
 * Turns display settings into dictionaries and back. Each From() checks the types of the required
 * entries before it converts them, and throws instead of filling in defaults. GetDictionary()
 * writes the same keys that From() reads, so a key must be renamed in both.
 */
#include "src/host/DisplayFormat.h"

#include <stdexcept>

namespace qor {

Precision Precision::From(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  const pp::Var digits = dictionary.Get("precision");
  const pp::Var scientific = dictionary.Get("useSciNotation");
  const pp::Var significant = dictionary.Get("useSigFigs");
  // "automatic" is left out of this check, so a client that doesn't send it isn't turned away
  // here.
  if (!digits.is_int() || !scientific.is_bool() || !significant.is_bool())
    throw std::invalid_argument("Precision, 199: Invalid precision configuration");
  return {.precision = digits.AsInt(),
          .useSigFigs = significant.AsBool(),
          .useSciNotation = scientific.AsBool(),
          .automatic = dictionary.Get("automatic").AsBool()};
}

pp::VarDictionary Precision::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("precision", precision);
  dictionary.Set("useSigFigs", useSigFigs);
  dictionary.Set("useSciNotation", useSciNotation);
  dictionary.Set("automatic", automatic);
  return dictionary;
}

Range Range::From(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  const pp::Var min = dictionary.Get("min");
  const pp::Var max = dictionary.Get("max");
  // Only the types are checked, not the order: a min of 10 with a max of 0 is taken as it is.
  if (!min.is_number() || !max.is_number())
    throw std::invalid_argument("Range, 236: Invalid range configuration");
  return {.min = min.AsDouble(), .max = max.AsDouble()};
}

pp::VarDictionary Range::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("min", min);
  dictionary.Set("max", max);
  return dictionary;
}

}  // namespace qor
