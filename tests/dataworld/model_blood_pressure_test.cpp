// Blood-pressure columns of recordings with random faults, against a plain evaluation.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "tests/dataworld/Model.h"
#include "tests/dataworld/PlainBloodPressure.h"

namespace qor {
namespace {

// Ten samples a second of a cuff that is pumped up in 5 s and let down by 2 mmHg a second, with a
// pulse that shows most at 95 mmHg.
double CuffPressure(double time, double pulse) {
  // At 5 s both branches give 180, since 36 * 5 = 180, so the curve has no jump there.
  if (time < 5) return 36 * time;
  const double pressure = 180 - 2 * (time - 5);
  // The pulse is 3 high at 95 and shrinks evenly to nothing 80 away from it. At 180 the distance
  // is 85, and max() keeps the height from turning negative.
  const double height = 3 * std::max(0.0, 1 - std::abs(pressure - 95) / 80);
  // The squared sine never falls below 0 and repeats once in 1 / pulse seconds, so pulse is the
  // number of beats a second.
  return pressure + height * std::pow(std::sin(std::numbers::pi * pulse * time), 2);
}

TEST(ModelBloodPressure, ColumnsEqualAPlainEvaluation) {
  // The fixed seed makes a failing round and batch repeatable.
  std::mt19937 random(1);
  const auto below = [&](int end) {
    return std::uniform_int_distribution<int>(0, end - 1)(random);
  };
  int found = 0;
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    std::vector<double> times, pressures;
    // Between 0.8 and 1.75 beats a second.
    const double pulse = 0.8 + 0.05 * below(20);
    // At least 550 rows, or 54.9 s. The pressure passes 95 at 47.5 s, so the strongest pulses are
    // in each recording.
    for (int i = 0, rows = 550 + below(200); i < rows; ++i) {
      times.push_back(0.1 * i);
      pressures.push_back(CuffPressure(times.back(), pulse));
    }
    Model model;
    const auto time = model.AddColumn("T", times);
    const auto pressure = model.AddColumn("P", pressures);
    std::vector<std::pair<std::string, std::shared_ptr<CalcStore>>> columns;
    for (const char* name : {"systolic", "diastolic", "meanArterialPressure", "pulse",
                             "oscillations", "oscillatoryPeaks"})
      columns.emplace_back(
          name, model.AddFormula(name, Expression(Call(name, {Group(pressure), Group(time)}))));

    // The first batch checks the recording without faults. Faults made at the end of a batch are
    // checked in the next one, those of the last batch not at all.
    for (int batch = 0; batch < 5; ++batch) {
      SCOPED_TRACE("batch " + std::to_string(batch));
      model.dataSet->UpdateEndOfCollectionCalcColumns();
      model.Settle();
      const uint32_t rows = model.dataSet->GetRowCount();
      // Read back from the model each time, because the plain evaluation must see the same faults
      // as the columns.
      std::vector<double> y(rows), x(rows);
      pressure->ReadValues(0, y, true);
      time->ReadValues(0, x, true);
      for (const auto& [name, column] : columns) {
        const std::vector<double> expected = PlainBloodPressure(name, y, x);
        const std::vector<double> actual = model.Values(column);
        // A function that gives a single result is compared in row 0 only.
        const size_t checked = column->GetEquation()->ZeroCellOnly() ? 1 : rows;
        for (size_t row = 0; row < checked; ++row) {
          // Counts the rows where a number is expected, so that the test can't pass on empty
          // results alone.
          found += !std::isnan(expected[row]);
          ASSERT_TRUE(std::isnan(expected[row]) ? std::isnan(actual[row])
                                                : std::abs(expected[row] - actual[row]) < 1e-6)
              << name << ", row " << row << ": " << actual[row] << " instead of " << expected[row];
        }
      }
      for (int i = 0; i < 3; ++i) {
        const int row = below(static_cast<int>(rows));
        // Two of the four draws end in the default branch: half of the faults write a cell, a
        // quarter strike rows and a quarter lift all strikes.
        switch (below(4)) {
          case 0:
            model.dataSet->StrikeRows(true, static_cast<uint32_t>(row), 1 + below(5));
            break;
          case 1:
            model.dataSet->StrikeRows(false, 0, rows);
            break;
          default:
            // A written cell gets its original pressure plus 1, or in one case of three nothing.
            // Starting from the original keeps repeated writes to a row from adding up.
            model.Write(pressure, row,
                        {below(3) ? pressures[static_cast<size_t>(row)] + 1 : kEmpty});
        }
      }
    }
  }
  EXPECT_GT(found, 10000);
}

}  // namespace
}  // namespace qor
