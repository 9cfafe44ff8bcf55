/*
 * Runs four tasks on one document at the same time to find deadlocks and broken state. One saves,
 * one reads, one writes cells, and one plots a column, replaces it and removes it. An observer
 * calls back into the document whenever a signal arrives. After a set time the threads are joined,
 * and the test checks the work done by each and what is left in the document.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "document/qor_udm_page.h"
#include "tests/document/DataFixture.h"

namespace {

// A second by default; QOR_STRESS_SECONDS asks for more.
std::chrono::seconds Duration() {
  // Text without a number gives 0 seconds, which leaves the tasks no time to reach the rounds
  // asked for below.
  const char* seconds = std::getenv("QOR_STRESS_SECONDS");
  return std::chrono::seconds(seconds != nullptr ? std::atoi(seconds) : 1);
}

void Count(QorUdmSignal, QorUdmDocumentId document, uint32_t, uint32_t, uint32_t, void* calls) {
  // Observers look at the document that tells them something.
  qor_udm_dataset_count(document);
  // The counter is atomic because signals can come from several threads at once.
  ++*static_cast<std::atomic<uint64_t>*>(calls);
}

}  // namespace

// Saving, reading and writing cells, and changing what columns there are, all at the same time: it
// ends, and every thread gets its work done.
TEST(Documents, AreSharedByThreads) {
  const LogLines log;  // columns vanish while others use them
  const TestDocument document;
  std::atomic<uint64_t> signals{0};
  qor_udm_document_on_age_updated(document, Count, &signals);
  const uint32_t dataset = AddDataset(document, "Run");
  const uint32_t numbers = AddColumn(document, dataset, "Numbers");
  const uint32_t texts = AddTextColumn(document, dataset, {});
  std::atomic<uint32_t> passing{AddColumn(document, dataset, "Passing")};
  const _QorUdmGraphInfo graph_info;
  const uint32_t graph = qor_udm_page_graph_add(document, &graph_info);

  const std::vector<std::function<void(uint32_t)>> tasks = {
      [&](uint32_t) { EXPECT_NE(document.Text(), ""); },
      [&](uint32_t n) {
        Take(qor_udm_datacell_get_string(document, numbers, n % 100));
        Take(qor_udm_datacell_get_string(document, passing, 0));
        qor_udm_document_age(document);
      },
      [&](uint32_t n) {
        EXPECT_TRUE(qor_udm_datacell_set_double(document, numbers, n % 1000, n % 2 == 0, n));
        EXPECT_TRUE(qor_udm_datacell_set_string(document, texts, n % 100, "text"));
        // The result is not checked: the column may be removed between reading its id and writing
        // to it.
        qor_udm_datacell_add_double(document, passing, nullptr, true, n);
      },
      [&](uint32_t) {
        const _QorUdmPlotInfo plot{numbers, passing, false};
        EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &plot));
        // The new id is published before the old column is removed, so other tasks soon move on.
        // One that has already read the old id may still use it.
        const uint32_t old = passing.exchange(AddColumn(document, dataset, "Passing"));
        EXPECT_TRUE(qor_udm_datacolumn_remove(document, old));
      },
  };
  const auto end = std::chrono::steady_clock::now() + Duration();
  // Each thread counts in its own element, and the vector keeps its size while they run, so the
  // counts need no lock and are read after the join.
  std::vector<uint32_t> rounds(tasks.size());
  std::vector<std::thread> threads;
  for (size_t i = 0; i < tasks.size(); ++i) {
    // The index is captured by value, since the loop changes it while the thread is already
    // running.
    threads.emplace_back([&, i] {
      while (std::chrono::steady_clock::now() < end) tasks[i](rounds[i]++);
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (const uint32_t count : rounds) {
    EXPECT_GT(count, 10u);
    std::printf("%u ", count);
  }
  std::printf("rounds, %llu signals\n", static_cast<unsigned long long>(signals));
  // What remains is Numbers, the text column and the latest Passing column.
  EXPECT_EQ(qor_udm_datacolumn_count(document, dataset), 3u);
  // Starting at 1 shows that the 0 comes from the call. The last Passing column was never plotted,
  // and the ones before it were removed.
  uint32_t plots = 1;
  const _QorUdmPlotInfo* none;
  EXPECT_TRUE(qor_udm_page_graph_get_plots(document, graph, &plots, &none));
  EXPECT_EQ(plots, 0u) << "removed columns are not plotted any more";
}
