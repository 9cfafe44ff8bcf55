#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <optional>
#include <span>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// A field of a document record that the client knows by a key. A kind of object lists its fields
// in a std::tuple, which then reads and writes the client's dictionaries.
template <class Record, class Value>
struct UdmField {
  constexpr UdmField(const char* key, Value Record::*value, uint32_t mask = 0)
      : key(key), value(value), mask(mask) {}

  const char* key;
  Value Record::*value;
  uint32_t mask;  // the record's bit for the field
};

// Takes over the fields whose keys the dictionary has: booleans, texts, and numbers of both types,
// which lose their fraction where the record has none. What is missing or of another type leaves
// its field alone. Returns the bits of the fields that were read.
template <class Record, class... Values>
uint32_t ReadFields(const pp::VarDictionary& dictionary, Record& record,
                    const std::tuple<UdmField<Record, Values>...>& fields) {
  uint32_t mask = 0;
  const auto read = [&]<class Value>(const UdmField<Record, Value>& field) {
    const pp::Var value = dictionary.Get(field.key);
    Value& target = record.*field.value;
    if constexpr (std::is_same_v<Value, bool>) {
      if (!value.is_bool()) return;
      target = value.AsBool();
    } else if constexpr (std::is_same_v<Value, const char*>) {
      if (!value.is_string()) return;
      SetUdmText(target, value.AsStringView());
    } else {
      if (!value.is_number()) return;
      if constexpr (std::is_floating_point_v<Value>)
        target = value.AsDouble();
      else
        target = static_cast<Value>(value.AsInt());
    }
    mask |= field.mask;
  };
  std::apply([&](const auto&... field) { (read(field), ...); }, fields);
  return mask;
}

template <class Record, class... Values>
void WriteFields(pp::VarDictionary& dictionary, const Record& record,
                 const std::tuple<UdmField<Record, Values>...>& fields) {
  const auto write = [&]<class Value>(const UdmField<Record, Value>& field) {
    if constexpr (std::is_integral_v<Value> && !std::is_same_v<Value, bool>)
      dictionary.Set(field.key, static_cast<int32_t>(record.*field.value));
    else
      dictionary.Set(field.key, record.*field.value);  // a null text reads as the empty one
  };
  std::apply([&](const auto&... field) { (write(field), ...); }, fields);
}

// For the plain copy of a record: what it shares with the original becomes its own. A null text
// becomes the empty one.
inline void OwnUdmText(const char*& text) {
  const char* const shared = std::exchange(text, nullptr);
  SetUdmText(text, shared ? shared : "");
}
template <class T>
void OwnUdmArray(const T*& array, uint32_t count) {
  const std::span<const T> shared(std::exchange(array, nullptr), count);
  SetUdmArray(array, shared);
}

// An enumeration's names, by value.
template <size_t kCount>
std::optional<uint32_t> ValueOfName(std::string_view name, const char* const (&names)[kCount]) {
  const auto found = std::ranges::find(names, name);
  if (found == std::end(names)) return std::nullopt;
  return static_cast<uint32_t>(found - std::begin(names));
}
template <size_t kCount>
const char* NameOfValue(uint32_t value, const char* const (&names)[kCount], const char* unknown) {
  return value < kCount ? names[value] : unknown;
}

}  // namespace qor
