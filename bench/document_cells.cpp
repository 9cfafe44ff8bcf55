// Cells of two columns in turn, as a collection writes them and a calculation reads them, against a
// plain vector behind a mutex; and runs of cells against copying their values and flags.
//
// Prints the time for a cell, then the ratios. Aims: single cells within 8 times, runs within 1.5.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <future>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

#include "document/qor_udm.h"
#include "document/qor_udm_cells.h"

namespace {

// Runs four comparisons in turn on a document with two columns and on two PlainColumns: appending,
// reading single cells, reading runs and writing runs. TimeOf measures each side and Print sets
// the two times next to each other. The order matters: appending starts from empty columns, then
// both sides are filled to kRows, and the later passes count on these rows being there. The passes
// that read add to one sum, printed at the end so that their work has a visible result.
constexpr uint32_t kCells = 10'000'000;  // in both columns together
constexpr uint32_t kRows = kCells / 2;
constexpr size_t kRun = 4096;

// The best of three, in nanoseconds for a cell.
double TimeOf(const std::function<void()>& prepare, const std::function<void()>& work) {
  double best = std::numeric_limits<double>::max();
  for (int i = 0; i < 3; ++i) {
    // Off the clock and before every round, since an append pass would otherwise start behind the
    // rows of the last one.
    prepare();
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    // Divides by the cells of both columns, so the work has to go through all kRows rows of each.
    // A round of 50 ms comes out as 50,000,000 / 10,000,000 = 5 ns.
    best = std::min(best, time.count() / kCells);
  }
  return best;
}

void Print(const char* name, double ours, double floor) {
  std::printf("%-28s %8.2f ns %8.2f ns   ratio %5.2f\n", name, ours, floor, ours / floor);
}

// Each column has its own mutex, which also makes the struct impossible to copy, so loops take it
// by reference. The flags stay empty until the columns are filled for reading.
struct PlainColumn {
  std::mutex mutex;
  std::vector<double> values;
  std::vector<uint8_t> flags;
};

uint32_t AddColumn(QorUdmDocumentId document, uint32_t dataset) {
  _QorUdmDatacolumnInfo info;
  info.name = "column";
  info.store_type = kQorUdmStoreManual;
  return qor_udm_datacolumn_add(document, dataset, &info);
}

}  // namespace

int main() {
  // The library never runs in a process of one thread, where locks would cost next to nothing.
  std::promise<void> done;
  std::thread other([&] { done.get_future().wait(); });

  _QorUdmNewDocumentInfo document_info;
  document_info.path = "bench.xmbl";
  document_info.app_version = "1";
  document_info.build_date = "today";
  const QorUdmDocumentId document = qor_udm_document_new(&document_info);
  _QorUdmDatasetInfo dataset_info;
  const uint32_t dataset = qor_udm_dataset_add(document, &dataset_info);
  const uint32_t columns[] = {AddColumn(document, dataset), AddColumn(document, dataset)};
  PlainColumn plain[2];
  double sum = 0;

  std::printf("%-28s %11s %11s\n", "", "document", "floor");
  const auto clear = [&] {
    for (uint32_t column : columns) qor_udm_datacell_remove_all(document, column, true);
    // A cleared vector keeps its capacity, so from the second round on the plain appends need no
    // new memory, and the best of three can come from such a round.
    for (PlainColumn& column : plain) column.values.clear();
  };
  const double append = TimeOf(clear, [&] {
    for (uint32_t row = 0; row < kRows; ++row)
      for (uint32_t column : columns)
        qor_udm_datacell_add_double(document, column, nullptr, true, row * 0.5);
  });
  const double plain_append = TimeOf(clear, [&] {
    for (uint32_t row = 0; row < kRows; ++row) {
      for (PlainColumn& column : plain) {
        const std::lock_guard lock(column.mutex);
        column.values.push_back(row * 0.5);
      }
    }
  });
  Print("append single cells", append, plain_append);

  // Both full, for reading.
  std::vector<double> values(kRows);
  // The clear before the last plain round also emptied the document's columns, so they have to be
  // filled again here.
  for (uint32_t row = 0; row < kRows; ++row) values[row] = row * 0.5;
  for (uint32_t column : columns)
    qor_udm_datacell_set_doubles(document, column, 0, values.data(), kRows, true);
  for (PlainColumn& column : plain) {
    column.values = values;
    // The run passes copy a flag for each row, so there must be kRows of them; appending added
    // none.
    column.flags.assign(kRows, 0);
  }

  const double read = TimeOf([] {},
                             [&] {
                               for (uint32_t row = 0; row < kRows; ++row)
                                 for (uint32_t column : columns)
                                   sum += qor_udm_datacell_get_double(document, column, row);
                             });
  const double plain_read = TimeOf([] {},
                                   [&] {
                                     for (uint32_t row = 0; row < kRows; ++row) {
                                       for (PlainColumn& column : plain) {
                                         const std::lock_guard lock(column.mutex);
                                         sum += column.values[row];
                                       }
                                     }
                                   });
  Print("read single cells", read, plain_read);

  // In runs that stay in the cache, as code that computes on columns does.
  udm::PinnedColumn pinned[] = {{document, columns[0]}, {document, columns[1]}};
  std::vector<double> run(kRun);
  std::vector<uint8_t> run_flags(kRun);
  // Cuts the last run to the rows that are left: at row 4,997,120 this gives 5,000,000 - 4,997,120
  // = 2,880 instead of 4,096.
  const auto length = [](uint32_t row) { return std::min<size_t>(kRun, kRows - row); };
  const double read_runs = TimeOf([] {},
                                  [&] {
                                    for (uint32_t row = 0; row < kRows; row += kRun) {
                                      for (udm::PinnedColumn& column : pinned) {
                                        column.Read(row, run, run_flags);
                                        sum += run[0];
                                      }
                                    }
                                  });
  const double copy_runs =
      TimeOf([] {},
             [&] {
               for (uint32_t row = 0; row < kRows; row += kRun) {
                 for (PlainColumn& column : plain) {
                   // memcpy counts bytes: a full run is 32,768 bytes of values but 4,096 of flags,
                   // at one byte each.
                   std::memcpy(run.data(), &column.values[row], length(row) * sizeof(double));
                   std::memcpy(run_flags.data(), &column.flags[row], length(row));
                   sum += run[0];
                 }
               }
             });
  Print("read runs of 4096", read_runs, copy_runs);

  // Writes whatever the last copy left in run and run_flags, so the columns no longer hold row *
  // 0.5 afterwards. The spans are cut to length(row) so that no write goes past row kRows.
  const double write_runs = TimeOf(
      [] {},
      [&] {
        for (uint32_t row = 0; row < kRows; row += kRun)
          for (udm::PinnedColumn& column : pinned)
            column.Write(row, {run.data(), length(row)}, {run_flags.data(), length(row)}, true);
      });
  const double copy_back =
      TimeOf([] {},
             [&] {
               for (uint32_t row = 0; row < kRows; row += kRun) {
                 for (PlainColumn& column : plain) {
                   std::memcpy(&column.values[row], run.data(), length(row) * sizeof(double));
                   std::memcpy(&column.flags[row], run_flags.data(), length(row));
                 }
               }
             });
  Print("write runs of 4096", write_runs, copy_back);

  qor_udm_document_free(document);
  // Wakes the waiting thread so that join() can return; destroying a std::thread that was not
  // joined would end the program.
  done.set_value();
  other.join();
  std::printf("(%g)\n", sum);
}
