/*
 * Checks that a reader may enter twice, and that readers and writers exclude each other without
 * starving the writers.
 */
#include "src/platform/Mutex.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace qor;

namespace {

void Enter(SharedMutex& mutex) {
  ReaderLock lock(mutex);
}

}  // namespace

TEST(SharedMutex, LetsAReaderInAgainWhileAWriterWaits) {
  SharedMutex mutex;
  std::atomic<bool> written{false};
  std::thread writer;
  {
    ReaderLock outer(mutex);
    writer = std::thread([&] {
      WriterLock lock(mutex);
      written = true;
    });
    // Gives the writer time to start waiting for the lock.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // This thread already reads. If the waiting writer kept it out, each would wait for the other
    // for ever.
    Enter(mutex);
    EXPECT_FALSE(written);
  }
  writer.join();
  EXPECT_TRUE(written);
}

// Readers never see half a change, nobody sleeps for ever, and busy readers don't shut writers out.
TEST(SharedMutex, KeepsReadersAndWritersApart) {
  SharedMutex mutex;
  // Plain integers, guarded by the mutex alone.
  int64_t first = 0, second = 0;
  std::atomic<bool> done{false};
  std::atomic<int64_t> torn{0};
  std::vector<std::thread> readers, writers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&] {
      while (!done) {
        ReaderLock lock(mutex);
        if (first != second) ++torn;
      }
    });
  }
  constexpr int kWrites = 2000;
  for (int i = 0; i < 2; ++i) {
    writers.emplace_back([&] {
      for (int n = 0; n < kWrites; ++n) {
        WriterLock lock(mutex);
        ++first;
        ++second;
      }
    });
  }
  // The writers must finish while the readers are still busy, so starved writers would hang here.
  for (std::thread& writer : writers) writer.join();
  done = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(torn, 0);
  EXPECT_EQ(first, 2 * kWrites);
}
