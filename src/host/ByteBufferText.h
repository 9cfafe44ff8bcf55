#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "src/host/Var.h"

// The key under which JSON text holds a byte buffer, as an array of numbers.
inline constexpr char kArrayBufferKey[] = "__array_buffer__";

// A JSON text without the bytes of its buffers. They are most of a large request, and the JSON
// library would make a tree node of each byte.
struct ByteBufferText {
  std::string text;  // with a buffer's place in `buffers` where its array stood
  std::vector<pp::Var::ArrayBuffer> buffers;

  // Takes out all buffers, or none when one of them is no plain array of whole numbers.
  static ByteBufferText Split(std::string_view text);
};
