#pragma once

#include <cstdlib>
#include <random>

// What a random test starts from: the same in every ordinary run, so that a change is judged by the
// same requests, and a new one with QOR_LONG_TESTS. QOR_SEED repeats one that a failure has named.
inline unsigned Seed() {
  if (const char* given = std::getenv("QOR_SEED")) return std::strtoul(given, nullptr, 10);
  return std::getenv("QOR_LONG_TESTS") ? std::random_device()() : 1;
}
