#pragma once

#include <cstdint>
#include <string>

#include "src/host/Var.h"

// What the controller's messages to the client have in common.
namespace qor {

// Ids travel as integers with the same bits.
inline pp::Var Id(uint32_t id) {
  return static_cast<int32_t>(id);
}

// A key that doesn't apply is left out.
inline void SetUnlessEmpty(pp::VarDictionary& target, const char* key, const std::string& text) {
  if (!text.empty()) target.Set(key, text);
}
inline void SetUnlessEmpty(pp::VarDictionary& target, const char* key, const pp::VarArray& array) {
  if (array.GetLength() > 0) target.Set(key, array);
}
inline void SetUnlessZero(pp::VarDictionary& target, const char* key, uint32_t id) {
  if (id != 0) target.Set(key, Id(id));
}

}  // namespace qor
