/*
 * Turns the client's loosely typed dictionary into typed values, with one policy for what is
 * missing or of the wrong type. The typed getters pass a type test to Find, which returns the
 * value, throws, or returns an undefined Var that the getter replaces with its fallback. Get goes
 * its own way, because it accepts a value of any type.
 */
#include "src/experiment/DHelper.h"

#include <utility>

namespace qor {

std::string DHelper::Error::Description() const {
  switch (mType) {
    case NotADictionary:
      return "Passed-in pp::Var is NOT a dictionary.";
    case KeyNotFound:
      return "Cannot find key " + mKey;
    case EvaluationFailed:
      return "Evaluation failed for key " + mKey;
  }
  // Reached only with a number outside the enum, as each enumerator returns above.
  return "Unknown error type.";
}

DHelper::DHelper(const pp::Var& dictionary) : mDictionary(dictionary) {
  // The member is already initialised when the body runs, so the test looks at the argument, not
  // at mDictionary.
  if (!dictionary.is_dictionary()) throw Error(Error::NotADictionary, "Not a dictionary");
}

// The value when it has the wanted type. An undefined one stands for the default.
pp::Var DHelper::Find(const std::string& key, bool (pp::Var::*isWanted)() const,
                      bool required) const {
  pp::Var value = mDictionary.Get(key);
  // Nothing is converted: if "n" holds the string "7", GetInt("n", false, 5) gives 5, and
  // GetInt("n", true) throws KeyNotFound, the same error as for an absent key.
  if ((value.*isWanted)()) return value;
  if (required) throw Error(Error::KeyNotFound, key);
  return {};
}

bool DHelper::GetBoolean(const std::string& key, bool required, bool fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_bool, required);
  return value.is_undefined() ? fallback : value.AsBool();
}

int DHelper::GetInt(const std::string& key, bool required, int fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_int, required);
  return value.is_undefined() ? fallback : value.AsInt();
}

double DHelper::GetDouble(const std::string& key, bool required, double fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_number, required);
  return value.is_undefined() ? fallback : value.AsDouble();
}

std::string DHelper::GetString(const std::string& key, bool required, std::string fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_string, required);
  return value.is_undefined() ? std::move(fallback) : value.AsString();
}

pp::VarArray DHelper::GetArray(const std::string& key, bool required, pp::VarArray fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_array, required);
  return value.is_undefined() ? std::move(fallback) : pp::VarArray(value);
}

pp::VarDictionary DHelper::GetDictionary(const std::string& key, bool required,
                                         pp::VarDictionary fallback) const {
  const pp::Var value = Find(key, &pp::Var::is_dictionary, required);
  return value.is_undefined() ? std::move(fallback) : pp::VarDictionary(value);
}

pp::Var DHelper::Get(const std::string& key, bool required, pp::Var fallback) const {
  // Presence decides here, not type, so a stored value is returned whatever it is.
  if (mDictionary.HasKey(key)) return mDictionary.Get(key);
  if (required) throw Error(Error::KeyNotFound, key);
  return fallback;
}

void DHelper::EvalString(const std::string& key,
                         const std::function<bool(const std::string&)>& evaluate) const {
  // A missing string throws KeyNotFound before `evaluate` is called; EvaluationFailed means that
  // the string was there and was refused.
  if (!evaluate(GetString(key, true))) throw Error(Error::EvaluationFailed, key);
}

}  // namespace qor
