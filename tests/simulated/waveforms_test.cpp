/*
 * Checks the generator of the simulated waveforms against values worked out by hand, and the
 * recorded traces against their lengths and peaks. Configured sets a function up through the same
 * kind of dictionary that GetFuncConfig returns, and Sample asks it for a single sample by number
 * and period, without a device or a clock.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "src/devices/Data.h"
#include "src/simulated/RecordedTraces.h"
#include "src/simulated/Soft2Funcs.h"

namespace qor {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

Soft2Funcs Configured(const std::string& function, const std::vector<double>& coefficients) {
  pp::VarDictionary config;
  config.Set("function", function);
  config.Set("coefficients", pp::VarArray({coefficients.begin(), coefficients.end()}));
  Soft2Funcs funcs;
  funcs.SetFuncConfig(config);
  return funcs;
}

// Takes the functions by value, so a call leaves the caller's untouched. The time is filled in
// first, because a recorded trace may replace it with that of its own point.
Data Sample(Soft2Funcs funcs, int count, double period) {
  Data data;
  data.time = count * period;
  funcs.GenerateData(data, count, period);
  return data;
}

TEST(Waveforms, GiveTheirValues) {
  // With t = count x period, the polynomial gives 1 + 2 x 2 + 3 x 4 = 17 and the second sine 10 -
  // 2 = 8 at t = 3. The x3 family and the reflection go by the sample's number instead: 0.001 x 10
  // cubed = 1, and 7. Missing or NaN coefficients fall back to defaults.
  const struct {
    const char* function;
    std::vector<double> coefficients;
    int count;
    double period, value;
  } kCases[] = {
      {"const", {}, 3, 1, 1},
      {"const", {kNaN}, 3, 1, 1},
      {"const", {2.5}, 3, 1, 2.5},
      {"polynomial", {1, 2, 3}, 4, 0.5, 17},
      {"polynomial", {}, 4, 0.5, 0},
      {"sin", {}, 1, 0.25 / 1.1, 1},
      {"sin", {2, 0.25, 10}, 6, 0.5, 8},
      {"abs-cos", {2, 0.25, 10}, 4, 0.5, 12},
      {"pulse", {}, 2, 1, 0},
      {"pulse", {}, 3, 1, 1},
      {"pulse", {0, 1}, 0, 1, 1},
      {"pulse", {1, 0}, 0, 1, 1},
      {"pulse", {0, -1e300}, 1, 1, 1},
      {"reflection", {}, 7, 0.5, 7},
      {"x3", {}, 10, 0.5, 1},
      {"x3-1st-d", {}, 10, 0.5, 0.3},
      {"x3-2nd-d", {}, 10, 0.5, 0.06},
      {"x3-3rd-d", {}, 10, 0.5, 0.006},
      {"cart-pos-const-a", {}, 4, 0.5, 2},
      {"cart-pos-const-a", {9.8}, 2, 0.5, 4.9},
      {"inv-log100div", {}, 2, 0.5, 10},
      {"blood-pressure", {}, 1272, 0.01, 3.0131901354321853},
      {"ekg", {}, 103, 0.005, 3.0681610107421875},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.function);
    const Soft2Funcs funcs = Configured(c.function, c.coefficients);
    EXPECT_EQ(funcs.GetFuncConfig().Get("function").AsString(), c.function);
    const Data data = Sample(funcs, c.count, c.period);
    EXPECT_EQ(data.kind, Data::kRaw);
    EXPECT_NEAR(data.rawValue, c.value, 1e-12);
    EXPECT_NEAR(data.time, c.count * c.period, 1e-12);
  }
}

TEST(Waveforms, ATraceMovesToItsNextPointAndIsPlayedOnce) {
  const Soft2Funcs cuff(FuncType::kBloodPressure, {});
  EXPECT_EQ(Sample(cuff, 1, 0.005).time, 0.01);
  EXPECT_EQ(Sample(cuff, -5, 1).time, 0);
  EXPECT_FALSE(std::isnan(Sample(cuff, 7454, 0.01).rawValue));
  // The trace has 7455 points 0.01 s apart, so sample 7454 is the last with a value. Beyond it
  // comes NaN, with the time left as it was.
  EXPECT_TRUE(std::isnan(Sample(cuff, 80, 1).rawValue));
  EXPECT_EQ(Sample(cuff, 80, 1).time, 80);
}

TEST(Waveforms, ConfigurationNeedsAName) {
  Soft2Funcs funcs = Soft2Funcs::ConfigureSin(0.25, 2, 10);
  funcs.SetFuncConfig({});
  EXPECT_NEAR(Sample(funcs, 1, 1).rawValue, 12, 1e-12);

  pp::VarDictionary unknown;
  unknown.Set("function", "Sin");
  funcs.SetFuncConfig(unknown);
  // Names are case-sensitive. An unknown one becomes "auto" without coefficients, which plays the
  // default sine, while the empty configuration above changed nothing.
  EXPECT_EQ(funcs.GetFuncConfig().Get("function").AsString(), "auto");
  EXPECT_EQ(pp::VarArray(funcs.GetFuncConfig().Get("coefficients")).GetLength(), 0u);
  EXPECT_NEAR(Sample(funcs, 1, 0.25 / 1.1).rawValue, 1, 1e-12);
}

// The times of the points above `height` that are higher than the one before and no lower than the
// next.
std::vector<double> Peaks(const RecordedTrace& trace, double height) {
  std::vector<double> times;
  const auto& values = trace.values;
  // Both ends are left out because they lack a neighbour. A point must also be the highest among
  // itself and up to seven that follow, which drops small bumps on a rising slope. Two equal
  // points count once, at the first: 396 and 397 are both 165 and give the one peak at 99 s.
  for (size_t i = 1; i + 1 < values.size(); ++i)
    if (values[i] > height && values[i] > values[i - 1] && values[i] >= values[i + 1] &&
        values[i] == *std::max_element(&values[i], &values[std::min(i + 8, values.size() - 1)]))
      times.push_back(trace.TimeOf(i));
  return times;
}

TEST(RecordedTraces, HaveTheirLengthsAndPeaks) {
  const RecordedTrace& chromatogram = SoftGCData();
  // Stops the test if the trace is too short for the indexes used below.
  ASSERT_EQ(chromatogram.values.size(), 1619u);
  EXPECT_THAT(Peaks(chromatogram, 10), ElementsAre(38.75, 62.25, 83.5, 99, 192.25, 232.5));
  for (const auto& [index, value] :
       {std::pair(145, 0), {146, 1}, {396, 165}, {397, 165}, {769, 1183}, {930, 2103}, {1618, 49}})
    EXPECT_EQ(chromatogram.values[index], value);

  ASSERT_EQ(Soft2EKGData().values.size(), 601u);
  EXPECT_THAT(Peaks(Soft2EKGData(), 0.21),
              ElementsAre(DoubleNear(0.515, 1e-9), DoubleNear(1.33, 1e-9), DoubleNear(2.145, 1e-9),
                          DoubleNear(2.955, 1e-9)));

  const auto& cuff = Soft2BPData().values;
  ASSERT_EQ(cuff.size(), 7455u);
  EXPECT_EQ(std::ranges::max_element(cuff) - cuff.begin(), 1272);
  EXPECT_EQ(cuff.back(), 7.7476393901742995);
}

}  // namespace
}  // namespace qor
