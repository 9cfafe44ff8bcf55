#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace pp {

class VarArray;
class VarKey;

// The value that crosses every boundary of the module: request parameters, results, notifications.
// Copies of a dictionary, an array or a byte buffer share it: a change through one copy is seen
// through all. Everything else is copied.
// The containers carry no lock. Build a value on one thread, hand it on and leave it alone.
class Var {
 public:
  enum Type : int32_t {
    kUndefined,
    kNull,
    kBool,
    kInt,
    kDouble,
    kString,
    kDictionary,
    kArray,
    kArrayBuffer,
  };

  using Dictionary = std::map<std::string, Var, std::less<>>;
  struct Array;
  using ArrayBuffer = std::vector<uint8_t>;

  Var() = default;
  // An empty value of the type: false, 0, "", or a new container of its own.
  Var(Type type);
  Var(bool value) : mValue(value) {}
  Var(int32_t value) : mValue(value) {}
  Var(double value) : mValue(value) {}
  Var(std::string value) : mValue(std::move(value)) {}
  Var(std::string_view value) : mValue(std::string(value)) {}
  Var(const char* value) : mValue(std::string(value ? value : "")) {}
  Var(const void*) = delete;  // or every pointer would be a boolean

  Type GetType() const { return static_cast<Type>(mValue.index()); }
  bool is_undefined() const { return GetType() == kUndefined; }
  bool is_null() const { return GetType() == kNull; }
  bool is_bool() const { return GetType() == kBool; }
  bool is_int() const { return GetType() == kInt; }
  bool is_double() const { return GetType() == kDouble; }
  bool is_number() const { return is_int() || is_double(); }
  bool is_string() const { return GetType() == kString; }
  bool is_dictionary() const { return GetType() == kDictionary; }
  bool is_array() const { return GetType() == kArray; }
  bool is_array_buffer() const { return GetType() == kArrayBuffer; }

  // Conversions never fail: another type reads as false, 0 or "". Numbers convert into each other;
  // AsInt cuts toward zero and stops at the ends of its range. Numbers are no booleans or strings.
  bool AsBool() const;
  int32_t AsInt() const;
  double AsDouble() const;
  std::string AsString() const { return std::string(AsStringView()); }
  // The string without a copy, valid while this value is unchanged.
  std::string_view AsStringView() const;

  // A short text for logs, such as Var(3) or Var<'abc'>. Containers are not expanded.
  std::string DebugString() const;

 protected:
  struct Null {};
  template <class T>
  using Shared = std::shared_ptr<T>;

  // In the order of Type.
  std::variant<std::monostate, Null, bool, int32_t, double, std::string, Shared<Dictionary>,
               Shared<Array>, Shared<ArrayBuffer>>
      mValue;
};

// Elements at and beyond the end of `elements`, and undefined ones, are holes.
struct Var::Array {
  std::vector<Var> elements;
  uint32_t length = 0;
};

// The key of a dictionary operation, made from any string without a copy. A value that is no
// string names no entry.
class VarKey {
 public:
  VarKey(const char* key) : mKey(key ? key : "") {}
  VarKey(const std::string& key) : mKey(key) {}
  VarKey(std::string_view key) : mKey(key) {}
  VarKey(const Var& key) : mKey(key.AsStringView()), mIsString(key.is_string()) {}

  bool IsString() const { return mIsString; }
  std::string_view Text() const { return mKey; }

 private:
  std::string_view mKey;
  bool mIsString = true;
};

// A value that is a dictionary from string keys to values, ordered by the keys' bytes.
class VarDictionary : public Var {
 public:
  VarDictionary() : Var(kDictionary) {}
  // Shares the dictionary that `value` holds. Any other value gives a new, empty one: test the type
  // first where that matters.
  explicit VarDictionary(const Var& value)
      : Var(value.is_dictionary() ? value : Var(kDictionary)) {}

  explicit VarDictionary(Dictionary entries) : VarDictionary() { Data() = std::move(entries); }

  // Undefined when there is no such key.
  Var Get(VarKey key) const;
  // Adds or replaces an entry; false when the key is not a string.
  bool Set(VarKey key, Var value);
  void Delete(VarKey key);
  bool HasKey(VarKey key) const;
  // A new array of all keys. To walk through the entries, use Entries().
  VarArray GetKeys() const;
  // Valid until the dictionary changes.
  const Dictionary& Entries() const& { return *std::get<Shared<Dictionary>>(mValue); }
  const Dictionary& Entries() const&& = delete;

  // One line for each entry, nested dictionaries expanded. A plain Var gives the short text.
  std::string DebugString() const;

 private:
  Dictionary& Data() { return *std::get<Shared<Dictionary>>(mValue); }
};

// A value that is an array. Indices that were never set are holes and read as undefined.
class VarArray : public Var {
 public:
  VarArray() : Var(kArray) {}
  // Shares the array that `value` holds; any other value gives a new, empty one.
  explicit VarArray(const Var& value) : Var(value.is_array() ? value : Var(kArray)) {}

  explicit VarArray(std::vector<Var> elements);

  Var Get(uint32_t index) const;
  // Stores the element and lengthens the array to hold it. Memory is used up to `index`.
  bool Set(uint32_t index, Var value);
  void Append(Var value) { Set(GetLength(), std::move(value)); }
  void Reserve(uint32_t count) { Data().elements.reserve(count); }
  uint32_t GetLength() const { return Data().length; }
  // Shrinking drops elements, growing adds holes.
  bool SetLength(uint32_t length);
  // The stored elements, at most GetLength(): the rest are holes. Valid until the array changes.
  const std::vector<Var>& Elements() const& { return Data().elements; }
  const std::vector<Var>& Elements() const&& = delete;

 private:
  const Array& Data() const { return *std::get<Shared<Array>>(mValue); }
  Array& Data() { return *std::get<Shared<Array>>(mValue); }
};

// A value that is a block of bytes, aligned for any number type.
class VarArrayBuffer : public Var {
 public:
  VarArrayBuffer() : Var(kArrayBuffer) {}
  // `size` bytes, all 0.
  explicit VarArrayBuffer(uint32_t size);
  // Shares the buffer that `value` holds; any other value gives a new, empty one.
  explicit VarArrayBuffer(const Var& value)
      : Var(value.is_array_buffer() ? value : Var(kArrayBuffer)) {}

  explicit VarArrayBuffer(ArrayBuffer bytes) : VarArrayBuffer() { Data() = std::move(bytes); }

  uint32_t ByteLength() const { return static_cast<uint32_t>(Data().size()); }
  // The first byte, valid while the buffer exists. All holders see writes through it.
  void* Map() { return Data().data(); }
  const void* Map() const { return Data().data(); }
  // Ends an access begun with Map.
  void Unmap() const {}

 private:
  const ArrayBuffer& Data() const { return *std::get<Shared<ArrayBuffer>>(mValue); }
  ArrayBuffer& Data() { return *std::get<Shared<ArrayBuffer>>(mValue); }
};

}  // namespace pp
