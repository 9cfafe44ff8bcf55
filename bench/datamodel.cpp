// Columns of a data set, against plain loops over arrays that hold the same numbers.
//
// Aims: 2 * X + 1 over a million rows within 4 times; a new row costs the same however many there
// are; 300,000 measurements a second with formulas that follow them; four times as many columns
// take about four times as long to make.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "bench/ratio.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/devices/Data.h"
#include "tests/dataworld/Model.h"

using namespace qor;

namespace {

// Repeats 0 to 999, so index 1500 holds 500. Such small whole numbers make 2 * X + 1 exact in a
// double.
std::vector<double> Ramp(size_t count) {
  std::vector<double> values(count);
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<double>(i % 1000);
  return values;
}

void FullRecomputation() {
  constexpr size_t kRows = 1'000'000;
  Model model;
  const auto x = model.AddColumn("X");
  x->InsertValues(Ramp(kRows), 0);
  model.dataSet->SetRowCount(kRows);
  const auto y = model.AddFormula("Y", Expression() << 2.0 << "*" << Group(x) << "+" << 1.0);
  // Stands before the timing, so that its work is not counted as part of a round.
  model.Settle();

  const std::vector<double> plainX = Ramp(kRows);
  std::vector<double> plainY(kRows);
  CompareWithFloor(
      "2 * X + 1, a row", kRows,
      [&] {
        // A round names column X with the whole range of rows, then runs the update, so that it
        // can be set against the loop over all rows below.
        model.dataSet->CheckCalcColumns(x->GetColumnId(), 0, kRows, true);
        model.dataSet->PerformCalcColumnUpdate();
      },
      [&] {
        for (size_t i = 0; i < kRows; ++i) plainY[i] = 2 * plainX[i] + 1;
        // An empty instruction that may read any memory as far as the compiler knows. Without it
        // the loop could be dropped, or reduced to the one value that is read later.
        asm volatile("" : : "r"(plainY.data()) : "memory");
      },
      100);
  // An exact comparison is fine here: the last row holds 999, so both sides must be 1999.
  if (y->_GetNth(kRows - 1) != plainY.back()) std::puts("wrong result");
}

// The time for one more row under ten formulas.
double NewRow(size_t rows) {
  Model model;
  const auto x = model.AddColumn("X");
  x->InsertValues(Ramp(rows), 0);
  model.dataSet->SetRowCount(static_cast<uint32_t>(rows));
  for (int i = 0; i < 10; ++i) model.AddFormula("F", Group(x) << "*" << double(i) << "+" << 1.0);
  model.Settle();

  constexpr int kNewRows = 2000;
  const auto start = std::chrono::steady_clock::now();
  // The update runs inside the loop, so each new row pays for its own. A single update after the
  // loop would hide a cost that grows with the table. Rows are added at the end: from 1,000 the
  // table grows to 3,000, from 100,000 to 102,000.
  for (int i = 0; i < kNewRows; ++i) {
    model.dataSet->UpdateStoreCell(static_cast<int>(x->GetColumnId()), static_cast<int>(rows) + i,
                                   1.0, false);
    model.dataSet->PerformCalcColumnUpdate();
  }
  const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
  return time.count() / kNewRows;
}

// The time in ms for a table of so many columns, each of which is made by itself.
double NewColumns(int count, bool haveOneName) {
  double best = std::numeric_limits<double>::max();
  // The fastest of five rounds counts, as other work on the machine can only slow a round down.
  // Each has a fresh model, whose making and destruction lie outside the measured time.
  for (int round = 0; round < 5; ++round) {
    Model model;
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < count; ++i) model.AddColumn(haveOneName ? "X" : "X" + std::to_string(i));
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

// A ratio near 4 means that a column costs the same however many there are; a search through all
// earlier columns for each new one would tend towards 16.
void FourTimesAsManyColumns(const char* names, bool haveOneName) {
  const double few = NewColumns(1000, haveOneName), many = NewColumns(4000, haveOneName);
  std::printf("columns %s: %.0f ms for 1,000, %.0f ms for 4,000, ratio %.1f\n", names, few, many,
              many / few);
}

void LiveMeasurements() {
  constexpr int kRows = 500'000;  // two measurements each
  Model model;
  model.dataSet->CreateTimeStore(0.001, kQorUdmTimeUnitSeconds, 0);
  std::vector<std::shared_ptr<Sensor>> sensors;
  std::vector<std::shared_ptr<SensorStore>> stores;
  for (const char* name : {"A", "B"}) {
    sensors.push_back(model.MakeSensor(name));
    stores.push_back(model.dataSet->CreateSensorStore(sensors.back()));
  }
  const Expression time = Group(model.dataSet->GetTimeStore());
  model.AddFormula("F", Expression() << 2.0 << "*" << Group(stores[0]) << "+" << 1.0);
  model.AddFormula("G", Group(stores[0]) << "-" << Group(stores[1]));
  const auto slope =
      model.AddFormula("H", Expression(Call("firstDerivative", {Group(stores[0]), time})));
  model.Settle();

  // The device layer makes the measurements; they are there before the clock runs.
  std::vector<std::shared_ptr<Data>> measurements(2 * kRows);
  // Measurements come in pairs with one time: 6 and 7 are both at 0.003 s. The even one goes to
  // sensor A and the odd one to B, in step with `i % 2` below.
  for (size_t i = 0; i < measurements.size(); ++i) {
    auto data = std::make_shared<Data>();
    data->kind = Data::kCalibrated;
    data->time = static_cast<double>(i / 2) * 0.001;
    data->calibratedValue = static_cast<double>(i % 777);
    measurements[i] = std::move(data);
  }

  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  // The measurements come from a thread of their own while this one runs the loop, so both work at
  // the same time.
  std::thread collection([&] {
    for (size_t i = 0; i < measurements.size(); ++i)
      model.dataSet->AddSensorTimedData(sensors[i % 2], measurements[i]);
    // The request to quit goes through the loop as work, after the last measurement has been
    // handed over. Without it nothing here would end Run below.
    model.loop.PostWork([&] { model.loop.PostQuit(); }, 40);
  });
  model.loop.Run();
  collection.join();
  const std::chrono::duration<double> ours = Clock::now() - start;

  std::mutex mutex;
  std::vector<double> times, values[2];
  const auto plainStart = Clock::now();
  for (size_t i = 0; i < measurements.size(); ++i) {
    // Only one thread runs here, but the lock is taken for every measurement, so that the plain
    // vectors bear that cost too.
    const std::lock_guard lock(mutex);
    // One time for each pair, as in the table: 500,000 times beside two columns of 500,000 values.
    if (i % 2 == 0) times.push_back(measurements[i]->time);
    values[i % 2].push_back(measurements[i]->calibratedValue);
  }
  const std::chrono::duration<double> plain = Clock::now() - plainStart;
  asm volatile("" : : "r"(times.data()) : "memory");

  const double count = static_cast<double>(measurements.size());
  std::printf(
      "live measurements: %.0f a second, with three formulas that follow; ratio to a locked "
      "vector %.1f\n",
      count / ours.count(), ours / plain);
  // The slope must have a value for every row, which shows that the formulas have followed to the
  // end of the data.
  if (slope->GetCount() != kRows) std::puts("wrong result");
}

}  // namespace

int main() {
  FullRecomputation();
  // A ratio near 1 means that a new row costs the same in a long table as in a short one.
  const double few = NewRow(1000), many = NewRow(100'000);
  std::printf(
      "a new row under ten formulas: %.1f us at 1,000 rows, %.1f us at 100,000, ratio %.2f\n", few,
      many, many / few);
  FourTimesAsManyColumns("with names of their own", false);
  FourTimesAsManyColumns("with one name", true);
  LiveMeasurements();
}
