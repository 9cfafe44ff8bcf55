/*
 * Checks the formula functions that read blood pressure from a cuff's pressure P and the time T. A
 * recording with known beats is built, formulas are computed on its columns, and the results are
 * compared with fixed numbers, also for times in minutes, struck samples and recordings with too
 * few beats. The fixture supplies a FormulaHost, which tells how many seconds a unit of time has.
 * The last test uses the cache directly from several threads.
 */
#include "src/functions/BloodPressureFunctions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <thread>

#include "src/calc/Expression_App.h"
#include "src/calc/FormulaHost.h"
#include "tests/support/Sheet.h"

using namespace qor;
using namespace qor::testing;
using Functions::BloodPressureCache;

namespace {

constexpr double kPi = std::numbers::pi;

// 100 samples a second of a cuff that is pumped up to 180 mmHg in 5 s and let down by 2 mmHg a
// second to 45. The pulse beats once a second and shows most at 95 mmHg.
Sheet MakeRecording() {
  Sheet sheet;
  for (int i = 0; i <= 7250; ++i) {
    const double time = i * 0.01;
    double pressure = time * 36;
    if (time > 5) {
      pressure = 180 - 2 * (time - 5);
      // Falls from 2 at 95 mmHg to 0 at a distance of 80, so there is no pulse above 175; max
      // keeps the height from going negative near 180. At the final 45 it is 2 * (1 - 50 / 80) =
      // 0.75.
      const double height = 2 * std::max(0.0, 1 - std::abs(pressure - 95) / 80);
      // The squared sine has a period of one second, which makes the 60 beats a minute found
      // below.
      pressure += height * std::pow(std::sin(kPi * time), 2);
    }
    sheet.columns['T'].push_back(time);
    sheet.columns['P'].push_back(pressure);
  }
  return sheet;
}

// A computed column has NaN in the rows without a value.
size_t CountValues(const std::vector<double>& values) {
  return static_cast<size_t>(
      std::count_if(values.begin(), values.end(), [](double value) { return !std::isnan(value); }));
}

class BloodPressure : public ::testing::Test {
 protected:
  BloodPressure() {
    FormulaHost::SetFinder(
        [](unsigned) -> std::shared_ptr<const FormulaHost> { return std::make_shared<Host>(); });
  }
  ~BloodPressure() override { FormulaHost::SetFinder(nullptr); }

  // Static, since the finder makes hosts that know nothing of the fixture. It outlives a test, so
  // whoever changes it must set it back to 1.
  static inline double sSecondsPerUnit = 1;

 private:
  struct Host : FormulaHost {
    unsigned GetDerivativePoints() const override { return 7; }
    unsigned GetSmoothingPoints() const override { return 7; }
    std::vector<GroupColumn> GetColumnsOfGroup(unsigned) const override { return {}; }
    double GetSecondsPerUnit(unsigned) const override { return sSecondsPerUnit; }
  };
};

}  // namespace

TEST_F(BloodPressure, IsReadFromARecording) {
  Sheet sheet = MakeRecording();
  const auto expectNumbers = [&](double tolerance) {
    EXPECT_NEAR(sheet.Compute("systolic(P, T)")[0], 129.9, tolerance);
    EXPECT_NEAR(sheet.Compute("diastolic(P, T)")[0], 74.0, tolerance);
    EXPECT_NEAR(sheet.Compute("meanArterialPressure(P, T)")[0], 97.0, tolerance);
    EXPECT_NEAR(sheet.Compute("pulse(P, T)")[0], 60.0, tolerance);
  };
  expectNumbers(0.1);

  const std::vector<double> oscillations = sheet.Compute("oscillations(P, T)");
  EXPECT_TRUE(std::isnan(oscillations[899]));
  EXPECT_GE(oscillations[905], 0);
  EXPECT_EQ(CountValues(sheet.Compute("round(oscillatoryPeaks(P, T))")), 49u);

  // Times may be in minutes.
  sSecondsPerUnit = 60;
  for (double& time : sheet.columns['T']) time /= 60;
  expectNumbers(0.1);
  sSecondsPerUnit = 1;
  for (double& time : sheet.columns['T']) time *= 60;

  // Struck samples don't cost the block of the trend that they lie in.
  for (size_t row = 20; row < 7000; row += 400) sheet.columns['P'][row] = kNan;
  expectNumbers(0.2);
}

TEST_F(BloodPressure, TellsRecordingsOfAnExperimentApart) {
  Sheet sheet = MakeRecording();
  const double first = sheet.Compute("systolic(P, T)")[0];
  EXPECT_NEAR(sheet.Compute("systolic(P + 10, T)")[0], first + 10, 1e-9);
  EXPECT_EQ(sheet.Compute("systolic(P, T)")[0], first);
  // The formula's text stays the same while the data change, so a result remembered by text alone
  // would be out of date.
  for (double& pressure : sheet.columns['P']) pressure += 5;
  EXPECT_NEAR(sheet.Compute("systolic(P, T)")[0], first + 5, 1e-9);
}

TEST_F(BloodPressure, IsEmptyWithoutEnoughHeartbeats) {
  Sheet sheet = MakeRecording();
  // After 40 s the cuff is still at 110 mmHg and has not come down to the strongest beats at 95.
  sheet.columns['P'].resize(4000);
  sheet.columns['T'].resize(4000);
  EXPECT_TRUE(std::isnan(sheet.Compute("systolic(P, T)")[0]));
  EXPECT_EQ(CountValues(sheet.Compute("oscillations(P, T)")), 0u);
  sheet = MakeRecording();
  for (double& pressure : sheet.columns['P']) pressure = 100;
  EXPECT_TRUE(std::isnan(sheet.Compute("pulse(P, T)")[0]));
  EXPECT_EQ(CountValues(sheet.Compute("oscillatoryPeaks(P, T)")), 0u);
  EXPECT_TRUE(std::isnan(Value("systolic(100, 1)")));
}

// The three experiments use one and the same key, so what keeps them apart is their number:
// clearing 5 leaves 6. The cache outlives the test, hence the last two calls clear the rest.
TEST_F(BloodPressure, CacheServesManyThreadsAndForgetsClosedExperiments) {
  BloodPressureCache& cache = BloodPressureCache::SharedInstance();
  const auto entry = std::make_shared<const Functions::BPCacheEntry>();
  const Functions::BPCacheKey key{"P", "T", 1};
  std::vector<std::thread> threads;
  for (unsigned experiment = 5; experiment < 8; ++experiment) {
    threads.emplace_back([&, experiment] {
      for (int i = 0; i < 200; ++i) {
        cache.Store(experiment, key, entry);
        EXPECT_EQ(cache.Find(experiment, key), entry);
        EXPECT_EQ(cache.Find(experiment, {"P", "T", 2}), nullptr);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  ExpressionHelpers::ClearFunctionCaches(5);
  EXPECT_EQ(cache.Find(5, key), nullptr);
  EXPECT_EQ(cache.Find(6, key), entry);
  ExpressionHelpers::ClearFunctionCaches(6);
  ExpressionHelpers::ClearFunctionCaches(7);
}
