// Rows arrive on one thread while columns come and go on the experiment's loop and others read.

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/devices/Data.h"
#include "tests/dataworld/Model.h"

namespace qor {
namespace {

// Three threads share one model: collection adds rows, reports reads columns, and this thread
// changes formulas, units and strikes. Whatever the interleaving, the rows must end up as if
// nothing but the collection had happened.
TEST(ModelThreads, ColumnsChangeWhileRowsArrive) {
  constexpr int kRows = 2000;
  Model model;
  const auto times = model.dataSet->CreateTimeStore(0.01, kQorUdmTimeUnitSeconds, 0);
  std::vector<Conversion> units(2);
  units[0].columnName = units[1].columnName = "A";
  units[0].units = "a";
  units[1].units = "b";
  units[1].slope = 2.0;
  const auto sensor = model.MakeSensor("A", units);
  const std::shared_ptr<DataStore> column = model.dataSet->CreateSensorStore(sensor);
  // The mean takes in each row, so a single row lost or converted twice would shift all results.
  const Expression minusMean = Group(column) << "-" << Expression(Call("mean", {Group(column)}));
  const auto lasting = model.AddFormula("L", minusMean);

  std::atomic<bool> collecting{true};
  std::thread collection([&] {
    for (int i = 0; i < kRows; ++i) {
      auto data = std::make_shared<Data>();
      data->kind = Data::kCalibrated;
      data->time = i * 0.01;
      data->calibratedValue = i;
      model.dataSet->AddSensorTimedData(sensor, data);
      column->SetLatest(i);
    }
    collecting = false;
  });
  std::thread reports([&] {
    while (collecting) {
      for (const auto& store : model.dataSet->GetStores()) {
        // The size is only a snapshot, as rows may arrive before ReadValues gets to them.
        std::vector<double> values(model.dataSet->GetRowCount());
        store->ReadValues(0, values, true);
        EXPECT_FALSE(store->GetGroup()->GetParams()->name.empty());
      }
    }
  });
  while (collecting) {
    const auto passing = model.AddFormula("P", Group(lasting) << "*" << 2.0);
    DataGroupParams params = *passing->GetGroup()->GetParams();
    params.expression = Group(column) << "+" << 1.0;
    model.world.UpdateGroupCalcParams(passing->GetGroupId(), params);
    model.Settle();
    // Each pass undoes its own changes: the units return to "a" and "s" and the strikes are
    // lifted, so the checks at the end can expect the values as collected.
    model.world.ChangeUnit(column->GetColumnId(), "b");
    model.world.ChangeUnit(times->GetColumnId(), "ms");
    model.dataSet->StrikeRows(true, 0, 2);
    model.dataSet->StrikeRows(false, 0, 2);
    model.world.ChangeUnit(column->GetColumnId(), "a");
    model.world.ChangeUnit(times->GetColumnId(), "s");
    model.world.RemoveColumnGroup(passing->GetGroupId());
  }
  // Both threads use locals of this test, and the last rows must be in before the final Settle.
  collection.join();
  reports.join();

  model.Settle();
  EXPECT_EQ(lasting->GetCount(), static_cast<uint32_t>(kRows));
  const std::vector<double> values = model.Values(lasting);
  ASSERT_EQ(values.size(), static_cast<size_t>(kRows));
  for (int i = 0; i < kRows; ++i) {
    // The mean of 0 to 1999 is 999.5, so the first value is -999.5. The times went to milliseconds
    // and back, hence their tolerance.
    EXPECT_DOUBLE_EQ(values[i], i - (kRows - 1) / 2.0);
    EXPECT_NEAR(times->_GetNth(i), i * 0.01, 1e-9);
  }
}

}  // namespace
}  // namespace qor
