#pragma once

#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace qor {

// Texts that the document library hands out come from malloc.
struct UdmFree {
  void operator()(void* memory) const { std::free(memory); }
};
using UdmOwnedText = std::unique_ptr<char, UdmFree>;

// What a record's text says; null reads as the empty text.
inline std::string UdmText(const char* text) {
  return text ? text : "";
}

// Puts a copy of the text into a record that owns its texts.
inline void SetUdmText(const char*& target, std::string_view text) {
  char* const copy = static_cast<char*>(std::malloc(text.size() + 1));
  if (!copy) throw std::bad_alloc();
  std::memcpy(copy, text.data(), text.size());
  copy[text.size()] = '\0';
  std::free(const_cast<char*>(std::exchange(target, copy)));
}

// The same for an array; an empty one makes it null. The caller sets the count.
template <class T>
void SetUdmArray(const T*& target, std::span<const T> values) {
  T* copy = nullptr;
  if (!values.empty()) {
    copy = static_cast<T*>(std::malloc(values.size_bytes()));
    if (!copy) throw std::bad_alloc();
    std::memcpy(static_cast<void*>(copy), values.data(), values.size_bytes());
  }
  std::free(const_cast<T*>(std::exchange(target, copy)));
}

// A record on the heap, for the library's `_free` functions. It takes over what `owner` owns.
template <class Record>
Record* NewUdmRecord(const Record& owner) {
  void* const memory = std::malloc(sizeof(Record));
  if (!memory) throw std::bad_alloc();
  return new (memory) Record(owner);
}

// A record of the document library, together with the texts and arrays that it owns.
template <class Record, void (*Destroy)(Record*)>
class UdmRecord {
 public:
  UdmRecord() = default;
  // Takes over what the record owns.
  explicit UdmRecord(const Record& owner) : mRecord(owner) {}
  ~UdmRecord() { Destroy(&mRecord); }
  UdmRecord(UdmRecord&& other) noexcept : mRecord(std::exchange(other.mRecord, {})) {}
  UdmRecord& operator=(UdmRecord&&) = delete;

  // Lets go of what the record holds. A get of the library can then fill it.
  Record* Clear() {
    Destroy(&mRecord);
    mRecord = {};
    return &mRecord;
  }

  Record* operator->() { return &mRecord; }
  const Record* operator->() const { return &mRecord; }
  Record& operator*() { return mRecord; }
  const Record& operator*() const { return mRecord; }

 private:
  Record mRecord;
};

}  // namespace qor
