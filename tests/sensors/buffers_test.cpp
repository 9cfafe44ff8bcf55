/*
 * Tests the two stores for shared records: a ring that takes what fits and refuses the rest, and a
 * back buffer that drops its oldest records for newer ones. Records carry their place in the
 * sequence as their time, so a lost, doubled or misplaced one shows up in the numbers read back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "src/devices/Data.h"
#include "src/sensors/CircularBuffer.h"
#include "src/sensors/SensorBackBuffer.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace qor {
namespace {

using Records = std::vector<std::shared_ptr<Data>>;

// With the times first, first + 1 and so on.
Records Make(int first, int count) {
  Records records;
  for (int i = 0; i < count; ++i) records.emplace_back(std::make_shared<Data>())->time = first + i;
  return records;
}

size_t Append(CircularBuffer& ring, Records records) {
  return ring.Append(records);
}

std::vector<double> Read(CircularBuffer& ring, size_t max, bool consume) {
  // Starts with a stale record: a Read that added to the list, instead of replacing it as the last
  // argument asks, would show a -1.
  Records records = Make(-1, 1);
  const size_t count = ring.Read(records, max, consume, true);
  EXPECT_EQ(count, records.size());
  std::vector<double> times;
  for (const auto& record : records) times.push_back(record->time);
  return times;
}

TEST(CircularBuffer, KeepsTheOrderRoundItsEndAndOverwritesNothing) {
  CircularBuffer ring(4);
  EXPECT_EQ(Append(ring, Make(0, 3)), 3u);
  EXPECT_THAT(Read(ring, 2, true), ElementsAre(0, 1));
  // One record is left in four places, so 3, 4 and 5 go in and 6 and 7 are refused.
  EXPECT_EQ(Append(ring, Make(3, 5)), 3u);
  EXPECT_EQ(Append(ring, Make(9, 1)), 0u);
  EXPECT_THAT(Read(ring, 3, false), ElementsAre(2, 3, 4));
  // A maximum of 0 means no limit.
  EXPECT_THAT(Read(ring, 0, true), ElementsAre(2, 3, 4, 5));
  EXPECT_THAT(Read(ring, 0, true), IsEmpty());
}

TEST(CircularBuffer, HandsEveryRecordOverBetweenTwoThreads) {
  constexpr int kCount = 3000;
  CircularBuffer ring(256);
  std::jthread writer([&] {
    // Append may take part of a block; sent grows by what went in, so the rest is made again with
    // the same times.
    for (int sent = 0; sent < kCount; std::this_thread::yield())
      sent += static_cast<int>(Append(ring, Make(sent, std::min(100, kCount - sent))));
  });
  Records received;
  for (; received.size() < kCount; std::this_thread::yield()) ring.Read(received, 0, true, false);
  for (int i = 0; i < kCount; ++i) ASSERT_EQ(received[i]->time, i);
  EXPECT_EQ(received.back().use_count(), 1);
}

TEST(SensorBackBuffer, KeepsTheNewest) {
  SensorBackBuffer buffer;
  EXPECT_EQ(buffer.Write(Make(0, 2).data(), 2), 0u);
  buffer.Resize(3);
  const auto times = [&] { return std::vector{buffer[0]->time, buffer[1]->time, buffer[2]->time}; };
  buffer.Write(Make(0, 2).data(), 2);
  buffer.Write(Make(2, 2).data(), 2);
  EXPECT_THAT(times(), ElementsAre(1, 2, 3));
  // Of 4 to 9 the last three stay, and the result counts what was kept, not what was offered.
  EXPECT_EQ(buffer.Write(Make(4, 6).data(), 6), 3u);
  EXPECT_THAT(times(), ElementsAre(7, 8, 9));
  buffer.Resize(size_t{1} << 40);  // a bound, not an allocation
  EXPECT_EQ(buffer.GetCount(), 0u);
}

}  // namespace
}  // namespace qor
