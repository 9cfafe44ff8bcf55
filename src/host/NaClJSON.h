#pragma once

#include <string>
#include <string_view>

#include "src/host/Var.h"

// The JSON text in which values travel to the host and back.
// A byte buffer is {"__array_buffer__": [1, 2, ...]} both ways. Doubles have 16 significant digits;
// what is not finite is null. No locale changes the text.
class NaClJSON {
 public:
  static std::string ToJSON(const pp::Var& value);

  // Of the text's first value; what stands behind it is only logged. Undefined when the text is no
  // JSON or nested too deeply; standard output then says why.
  // Whole numbers that fit become 32-bit integers however they are written, all others doubles.
  static pp::Var ToVar(std::string_view text);
};
