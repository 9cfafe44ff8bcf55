#pragma once

// Numbers in the bytes of a packet or a stored record. The bytes need no alignment.

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

namespace sdk_shared {

static_assert(std::endian::native == std::endian::little,
              "records and packets are used in their stored byte order");

template <class Number>
Number LoadLittleEndian(const uint8_t* bytes) {
  Number value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template <class Number>
void StoreLittleEndian(uint8_t* bytes, Number value) {
  std::memcpy(bytes, &value, sizeof value);
}

template <class Number>
Number LoadBigEndian(const uint8_t* bytes) {
  std::array<uint8_t, sizeof(Number)> reversed;
  std::reverse_copy(bytes, bytes + sizeof(Number), reversed.begin());
  return std::bit_cast<Number>(reversed);
}

}  // namespace sdk_shared
