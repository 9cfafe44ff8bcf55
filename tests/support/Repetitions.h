#pragma once

#include <cstdlib>

// How often a test repeats what could go on for ever: `usual` times, and `thorough` times when the
// environment variable QOR_LONG_TESTS is set.
inline int Repetitions(int usual, int thorough) {
  return std::getenv("QOR_LONG_TESTS") ? thorough : usual;
}
