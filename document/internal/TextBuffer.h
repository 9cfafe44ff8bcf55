#pragma once

#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string_view>

namespace udm {

// A text of hundreds of megabytes that is built once and then given away: it grows with realloc,
// which moves large blocks without copying them, and is handed over without a copy.
class TextBuffer {
 public:
  size_t Size() const { return mSize; }
  std::string_view Text() const { return {mText.get(), mSize}; }

  // Room for `n` more characters: write there, then Advance() to the end of what was written.
  char* Room(size_t n) {
    if (mCapacity - mSize < n) Grow(n);
    return mText.get() + mSize;
  }
  void Advance(const char* end) { mSize = static_cast<size_t>(end - mText.get()); }

  void Append(std::string_view text) {
    if (text.empty()) return;
    std::memcpy(Room(text.size()), text.data(), text.size());
    mSize += text.size();
  }
  void Append(char c) {
    *Room(1) = c;
    ++mSize;
  }

  // Drops everything from `size` on.
  void Truncate(size_t size) { mSize = size; }

  // Hands over the text, ended by a zero; the caller releases it with free().
  char* Take() {
    *Room(1) = '\0';
    if (void* fitted = std::realloc(mText.get(), mSize + 1)) {
      (void)mText.release();
      mText.reset(static_cast<char*>(fitted));
    }
    mSize = mCapacity = 0;
    return mText.release();
  }

  // Takes over a text that came from malloc and is ended by a zero.
  void Adopt(char* text, size_t size) {
    mText.reset(text);
    mSize = size;
    mCapacity = size + 1;
  }

 private:
  struct Free {
    void operator()(void* memory) const { std::free(memory); }
  };

  void Grow(size_t n) {
    size_t capacity = mCapacity + mCapacity / 2;
    if (capacity < mSize + n) capacity = mSize + n;
    if (capacity < 256) capacity = 256;
    void* grown = std::realloc(mText.get(), capacity);
    if (!grown) throw std::bad_alloc();
    (void)mText.release();
    mText.reset(static_cast<char*>(grown));
    mCapacity = capacity;
  }

  std::unique_ptr<char[], Free> mText;
  size_t mSize = 0;
  size_t mCapacity = 0;
};

}  // namespace udm
