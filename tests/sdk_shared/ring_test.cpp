/*
 * Checks a byte ring against a plain deque model and a timestamp search against a table of
 * windows. The model test mixes adding, copying and retrieving with a fixed random seed, so a
 * failing step repeats exactly. Both tests overfill the ring, so that reads cross its wrap.
 */
#include <gmock/gmock.h>

#include <deque>
#include <random>
#include <vector>

#include "src/sdk_shared/GCircularBuffer.h"

namespace sdk_shared {
namespace {

TEST(Ring, BehavesLikeAQueueThatKeepsTheNewestBytes) {
  std::mt19937 random(1);
  for (const int capacity : {0, 1, 4, 10}) {
    GCircularBuffer ring(capacity);
    std::deque<uint8_t> model;
    uint32_t total = 0;
    for (int step = 0; step < 2000; ++step) {
      // Runs from -2 to 13, so negative and zero counts are tried too, and counts above the
      // largest capacity of 10.
      const int count = static_cast<int>(random() % 16) - 2;
      const int offset = step % 3 == 1 ? static_cast<int>(random() % 13) - 1 : 0;
      std::vector<uint8_t> bytes(std::max(count, 0));
      if (step % 3 == 0) {
        for (uint8_t& byte : bytes) model.push_back(byte = ++total);
        while (std::ssize(model) > capacity) model.pop_front();
        ring.AddBytes(bytes.data(), count);
      } else {
        // A negative offset reads from the oldest byte, and one past the end gives nothing.
        const auto first = model.begin() + std::clamp<int>(offset, 0, model.size());
        const auto last = first + std::min<int>(bytes.size(), model.end() - first);
        bytes.resize(step % 3 == 1 ? ring.CopyBytes(bytes.data(), offset, count)
                                   : ring.RetrieveBytes(bytes.data(), count));
        ASSERT_EQ(bytes, std::vector<uint8_t>(first, last));
        if (step % 3 == 2) model.erase(first, last);
      }
      if (step % 97 == 0) {
        ring.Clear();
        model.clear();
      }
      ASSERT_EQ(ring.NumBytesAvailable(), std::ssize(model));
      // The total also counts bytes that were pushed out, and Clear() leaves it alone.
      ASSERT_EQ(ring.GetTotalBytesAdded(), total);
    }
  }
}

TEST(Ring, FindsTheTimestampsOfAWindowAcrossItsWrap) {
  GCircularBuffer ring(4 * sizeof(int64_t));
  // Only 0, 10, 20 and 30 still fit, at indexes 0 to 3. A window excludes its start and includes
  // its end: 10 to 20 finds index 2 alone.
  for (const int64_t time : {-20, -10, 0, 10, 20, 30}) ring.AddBytes(&time, sizeof time);
  const struct {
    int start, end, first, last;
  } cases[] = {{5, 25, 1, 2},    {-5, 0, 0, 0},    {-99, 99, 0, 3},  {10, 20, 2, 2},
               {30, 40, -1, -1}, {12, 18, -1, -1}, {20, 20, -1, -1}, {25, 5, -1, -1}};
  for (const auto& c : cases) {
    int first = 7, last = 7;
    BinarySearchTimestampCirbuf(&ring, c.start, c.end, &first, &last);
    EXPECT_EQ(std::pair(first, last), std::pair(c.first, c.last)) << c.start << " " << c.end;
  }
}

}  // namespace
}  // namespace sdk_shared
