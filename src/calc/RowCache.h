#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace qor::Evaluation {

// The rows of one column or argument, as far as a computation has asked for them. They lie in one
// array that never moves; what is missing is read in runs.
class RowCache {
 public:
  using Reader = std::function<void(size_t first, std::span<double> out)>;

  // `whole` when the reader must be asked for all rows at once.
  RowCache(size_t size, bool whole, Reader read)
      : mSize(size),
        mPageSize(whole ? std::max<size_t>(size, 1) : kPageSize),
        mRead(std::move(read)) {}

  // Rows that lie in an array already.
  explicit RowCache(std::span<const double> rows)
      : mSize(rows.size()), mPageSize(kPageSize), mReady(rows) {}

  // All rows when all have been read, else nothing.
  std::span<const double> GetReady() const { return mReady; }

  // Cut off at the last row.
  std::span<const double> Rows(size_t first, size_t count) {
    first = std::min(first, mSize);
    count = std::min(count, mSize - first);
    if (count == 0) return {};
    if (mReady.empty()) Load(first / mPageSize, (first + count - 1) / mPageSize);
    return {mReady.empty() ? mValues.get() + first : mReady.data() + first, count};
  }

 private:
  // Small enough that a single new row costs little.
  static constexpr size_t kPageSize = 64;

  void Load(size_t firstPage, size_t lastPage) {
    if (!mValues) {
      // Not cleared: pages that are never read are never touched.
      mValues = std::make_unique_for_overwrite<double[]>(mSize);
      mLoaded.resize((mSize + mPageSize - 1) / mPageSize);
    }
    for (size_t page = firstPage; page <= lastPage; ++page) {
      if (mLoaded[page]) continue;
      size_t end = page;
      while (end <= lastPage && !mLoaded[end]) mLoaded[end++] = 1;
      const size_t first = page * mPageSize;
      mRead(first, {mValues.get() + first, std::min(end * mPageSize, mSize) - first});
      mLoadedCount += end - page;
      page = end - 1;
    }
    if (mLoadedCount == mLoaded.size()) mReady = {mValues.get(), mSize};
  }

  size_t mSize;
  size_t mPageSize;
  Reader mRead;
  std::unique_ptr<double[]> mValues;
  std::vector<uint8_t> mLoaded;
  size_t mLoadedCount = 0;
  std::span<const double> mReady;
};

}  // namespace qor::Evaluation
