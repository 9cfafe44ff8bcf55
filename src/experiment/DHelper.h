#pragma once

#include <functional>
#include <string>

#include "src/host/Var.h"

namespace qor {

// Reads typed values out of a dictionary that the client sent. A required value that is missing or
// of another type throws Error; an optional one reads as its default. A converter catches Error
// once, around all that it reads.
class DHelper {
 public:
  // Deliberately no std::exception: only who knows this reader catches it.
  class Error {
   public:
    enum Type : int { NotADictionary, KeyNotFound, EvaluationFailed };

    Error(Type type, const std::string& key) : mType(type), mKey(key) {}
    std::string Description() const;

   private:
    Type mType;
    std::string mKey;
  };

  explicit DHelper(const pp::Var& dictionary);

  bool GetBoolean(const std::string& key, bool required, bool fallback = {}) const;
  int GetInt(const std::string& key, bool required, int fallback = {}) const;
  double GetDouble(const std::string& key, bool required, double fallback = {}) const;
  std::string GetString(const std::string& key, bool required, std::string fallback = {}) const;
  pp::VarArray GetArray(const std::string& key, bool required, pp::VarArray fallback = {}) const;
  pp::VarDictionary GetDictionary(const std::string& key, bool required,
                                  pp::VarDictionary fallback = {}) const;

  // A value of any type.
  pp::Var Get(const std::string& key, bool required, pp::Var fallback = {}) const;

  // Hands a required string to `evaluate`, which says whether it is acceptable.
  void EvalString(const std::string& key,
                  const std::function<bool(const std::string&)>& evaluate) const;

 private:
  pp::Var Find(const std::string& key, bool (pp::Var::*isWanted)() const, bool required) const;

  const pp::VarDictionary mDictionary;
};

}  // namespace qor
