/*
 * Creates, reads and changes values whose type is known only at run time. A variant holds the
 * value, with containers behind shared pointers, and each reader asks it for the type it wants and
 * falls back to a neutral result. Dictionary operations turn away keys that are not strings before
 * they touch the map. Arrays keep a length apart from their stored elements, so holes at the end
 * take no memory.
 */
#include "src/host/Var.h"

#include "src/platform/Numbers.h"

namespace pp {

Var::Var(Type type) {
  switch (type) {
    case kUndefined:
      // The variant's first alternative already stands for undefined.
      break;
    case kNull:
      mValue = Null();
      break;
    case kBool:
      mValue = false;
      break;
    case kInt:
      mValue = int32_t{0};
      break;
    case kDouble:
      mValue = 0.0;
      break;
    case kString:
      mValue = std::string();
      break;
    case kDictionary:
      mValue = std::make_shared<Dictionary>();
      break;
    case kArray:
      mValue = std::make_shared<Array>();
      break;
    case kArrayBuffer:
      mValue = std::make_shared<ArrayBuffer>();
      break;
  }
}

bool Var::AsBool() const {
  const bool* value = std::get_if<bool>(&mValue);
  return value && *value;
}

int32_t Var::AsInt() const {
  if (const int32_t* value = std::get_if<int32_t>(&mValue)) return *value;
  // For example, -2.9 gives -2 and 3e9 gives 2147483647.
  if (const double* value = std::get_if<double>(&mValue)) return qor::SaturateCast<int32_t>(*value);
  return 0;
}

double Var::AsDouble() const {
  if (const double* value = std::get_if<double>(&mValue)) return *value;
  if (const int32_t* value = std::get_if<int32_t>(&mValue)) return *value;
  return 0.0;
}

std::string_view Var::AsStringView() const {
  const std::string* value = std::get_if<std::string>(&mValue);
  return value ? std::string_view(*value) : std::string_view();
}

std::string Var::DebugString() const {
  switch (GetType()) {
    case kUndefined:
      return "Var(UNDEFINED)";
    case kNull:
      return "Var(NULL)";
    case kBool:
      return AsBool() ? "Var(true)" : "Var(false)";
    case kInt:
      return "Var(" + std::to_string(AsInt()) + ")";
    case kDouble:
      return "Var(" + qor::FormatDouble(AsDouble(), 6) + ")";
    case kString:
      return "Var<'" + AsString() + "'>";
    case kDictionary:
      return "Var(DICTIONARY)";
    case kArray:
      return "Var(ARRAY)";
    case kArrayBuffer:
      return "Var(ARRAY_BUFFER)";
  }
  return "Var";
}

Var VarDictionary::Get(VarKey key) const {
  if (!key.IsString()) return Var();
  const auto entry = Entries().find(key.Text());
  return entry == Entries().end() ? Var() : entry->second;
}

bool VarDictionary::Set(VarKey key, Var value) {
  if (!key.IsString()) return false;
  // One search serves both cases: it finds the entry itself or the place where the new key
  // belongs, which then serves as the hint. The key is copied only for a new entry.
  const auto place = Data().lower_bound(key.Text());
  if (place != Data().end() && place->first == key.Text()) {
    place->second = std::move(value);
  } else {
    Data().emplace_hint(place, std::string(key.Text()), std::move(value));
  }
  return true;
}

void VarDictionary::Delete(VarKey key) {
  if (!key.IsString()) return;
  const auto entry = Data().find(key.Text());
  if (entry != Data().end()) Data().erase(entry);
}

bool VarDictionary::HasKey(VarKey key) const {
  return key.IsString() && Entries().find(key.Text()) != Entries().end();
}

VarArray VarDictionary::GetKeys() const {
  VarArray keys;
  for (const auto& [key, value] : Entries()) keys.Append(key);
  return keys;
}

std::string VarDictionary::DebugString() const {
  std::string text = Var::DebugString() + "---- begin ----\n";
  for (const auto& [key, value] : Entries()) {
    text += "  " + key + ": ";
    // DebugString is not virtual, so a nested dictionary has to be wrapped to be expanded. The
    // wrapper shares the entries. Dictionaries inside arrays stay short.
    text += value.is_dictionary() ? VarDictionary(value).DebugString() : value.DebugString();
    text += "\n";
  }
  return text + Var::DebugString() + "---- end ----\n";
}

VarArray::VarArray(std::vector<Var> elements) : VarArray() {
  // The size has to be read before the move takes the elements away.
  Data().length = static_cast<uint32_t>(elements.size());
  Data().elements = std::move(elements);
}

Var VarArray::Get(uint32_t index) const {
  // The test uses the stored size, not the length, because holes at the end have no element to
  // read.
  return index < Elements().size() ? Elements()[index] : Var();
}

bool VarArray::Set(uint32_t index, Var value) {
  Array& array = Data();
  if (index == array.elements.size()) {
    array.elements.push_back(std::move(value));
  } else {
    // With 2 stored elements, setting index 5 stores 6, and indices 2 to 4 become undefined holes.
    if (index > array.elements.size()) array.elements.resize(size_t{index} + 1);
    array.elements[index] = std::move(value);
  }
  // The length may already reach further than the stored elements: with length 10, setting index 5
  // leaves it at 10.
  if (index >= array.length) array.length = index + 1;
  return true;
}

bool VarArray::SetLength(uint32_t length) {
  Array& array = Data();
  array.length = length;
  // Growing changes only the length: 3 stored elements stay 3 when the length becomes 1000.
  if (array.elements.size() > length) array.elements.resize(length);
  return true;
}

VarArrayBuffer::VarArrayBuffer(uint32_t size) : Var(kArrayBuffer) {
  Data().resize(size);
}

}  // namespace pp
