/*
 * Lets four threads work on one document until a shared deadline, then checks what is left. One
 * thread saves and exports, one reads cells and column info, one appends, overwrites and empties,
 * and one adds plotted columns and removes them again. The expectations inside the loops hold
 * whatever the other threads are doing at that moment. The main thread joins all four before it
 * looks at the round counts, the signals and the plots.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "document/internal/Csv.h"
#include "document/qor_udm_cells.h"
#include "document/qor_udm_page.h"
#include "tests/document/DataFixture.h"
#include "tests/support/Repetitions.h"

// Everything that reads and changes the same columns at once: it must end, and the sanitizers must
// have nothing to say.
TEST(Threads, ShareADocument) {
  const LogLines log;
  const TestDocument document;
  const uint32_t dataset = AddDataset(document, "Run 1");
  const uint32_t numbers = AddColumn(document, dataset, "Numbers", {1, 2, 3});
  const uint32_t texts = AddTextColumn(document, dataset, {"a", "b", "c"});
  const _QorUdmGraphInfo graph_info;
  const uint32_t graph = qor_udm_page_graph_add(document, &graph_info);
  // Atomic, because the callback raises it while other threads are at work. It reaches the
  // callback through the void pointer, since the lambda captures nothing.
  std::atomic<uint32_t> signals{0};
  qor_udm_datacolumn_on_updated(
      document, numbers,
      [](QorUdmSignal, QorUdmDocumentId id, uint32_t, uint32_t column, uint32_t, void* count) {
        qor_udm_datacell_count(id, column);  // a callback may call the document
        ++*static_cast<std::atomic<uint32_t>*>(count);
      },
      &signals);

  // One deadline for all threads, on a clock that doesn't jump when the system time is set.
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::milliseconds(Repetitions(500, 30000));
  std::atomic<uint32_t> rounds[4] = {};
  // The work and the deadline are copied into the thread, while the counters are shared by
  // reference. Each thread raises its own slot, and the value before that is the round number,
  // starting at 0.
  const auto run = [&](int index, auto work) {
    return std::thread([&rounds, index, work, end] {
      while (std::chrono::steady_clock::now() < end) work(rounds[index]++);
    });
  };
  std::thread threads[] = {
      run(0,
          [&](uint32_t) {
            EXPECT_FALSE(document.Text().empty());
            char* text = nullptr;
            uint32_t length = 0;
            EXPECT_TRUE(
                udm::qor_udm_document_as_csv_internal(document, nullptr, '.', ',', &text, &length));
            std::free(text);
          }),
      run(1,
          [&](uint32_t round) {
            // The writing thread may just have emptied the column, so the returned text is not
            // checked. If it is null, std::free does nothing.
            std::free(qor_udm_datacell_get_string(document, numbers, round % 3));
            std::free(qor_udm_datacell_get_string(document, texts, round % 3));
            _QorUdmDatacolumnInfo info;
            EXPECT_TRUE(qor_udm_datacolumn_get_info(document, numbers, &info));
            qor_udm_datacolumn_info_destroy(&info);
            qor_udm_document_age(document);
          }),
      run(2,
          [&](uint32_t round) {
            udm::PinnedColumn column(document, numbers);
            const double run_of_three[] = {1.5, 2.5, 3.5};
            EXPECT_TRUE(column.Append(run_of_three, nullptr, false));
            // Rows 0 to 2 exist at this point: the append above has just added three values, and
            // no other thread takes values out of this column.
            EXPECT_TRUE(qor_udm_datacell_set_double(document, numbers, round % 3, round % 2, 7));
            EXPECT_TRUE(qor_udm_datacell_set_string(document, texts, round % 3, "text"));
            // Emptying the column every 64 rounds keeps it from growing by three values a round
            // for the whole run, which would make each save and export slower.
            if (round % 64 == 0) {
              EXPECT_TRUE(qor_udm_datacell_remove_all(document, numbers, false));
              EXPECT_TRUE(column.Append(run_of_three, nullptr, true));
            }
          }),
      run(3,
          [&](uint32_t) {
            const uint32_t column = AddColumn(document, dataset, "Passing", {1, 2});
            // The pin is taken before the removal and outlives it, so it has to notice that its
            // column is gone.
            udm::PinnedColumn pinned(document, column);
            const _QorUdmPlotInfo plot{numbers, column, false};
            EXPECT_TRUE(qor_udm_page_graph_plot_add(document, graph, &plot));
            EXPECT_TRUE(qor_udm_datacolumn_remove(document, column));
            EXPECT_FALSE(pinned.IsValid());
          }),
  };
  // The threads use locals of this test by reference, so they must end before it does.
  for (std::thread& thread : threads) thread.join();
  // A thread that had no turn would let the test pass without having shared anything.
  for (const std::atomic<uint32_t>& count : rounds) EXPECT_GT(count, 0u);
  EXPECT_GT(signals, 0u);
  // Starts at 1, so that a call that leaves the count untouched is noticed.
  uint32_t plots = 1;
  const _QorUdmPlotInfo* list;
  EXPECT_TRUE(qor_udm_page_graph_get_plots(document, graph, &plots, &list));
  EXPECT_EQ(plots, 0u) << "removed columns are not plotted any more";
}
