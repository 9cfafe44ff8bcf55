/*
 * Checks how a base column and a trace are thinned out to short lists for drawing. Of adds both as
 * columns and returns the list of base values followed by that of the averages. Rows without a
 * finite base or without a trace value are left out.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

using Lines = std::list<std::list<double>>;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinity = std::numeric_limits<double>::infinity();

class SparkLines : public testing::Test {
 protected:
  Lines Of(const std::vector<double>& base, const std::vector<double>& trace, unsigned buckets) {
    return mExperiment->GetUdm().SparkLinesForTraces(
        {mPlot.AddColumn("b", base), mPlot.AddColumn("c", trace)}, buckets);
  }

  const Laboratory mLaboratory;
  const std::shared_ptr<Experiment> mExperiment = mLaboratory.Factory().NewExperiment();
  Plot mPlot{*mExperiment};
};

TEST_F(SparkLines, AverageTheRowsOfABucket) {
  // A range of 3 in 2 buckets makes them 1.5 wide: rows 0 and 1 share the first and average to 15,
  // rows 2 and 3 get one each. The expected bases are the index of a bucket's first row times the
  // width: 0, 2 * 1.5 and 3 * 1.5.
  EXPECT_EQ(Of({0, 1, 2, 3}, {10, 20, 30, 40}, 2), (Lines{{0, 3.0, 4.5}, {15, 30, 40}}));
  EXPECT_EQ(Of({0, 1, 2, 3}, {10, 20, 30, 40}, 100),
            (Lines{{0, 0.03, 0.06, 0.09}, {10, 20, 30, 40}}));
  EXPECT_EQ(Of({0, 1, kNaN, 3}, {10, kNaN, 30, 40, 50}, 2), (Lines{{0, 4.5}, {10, 40}}));
}

TEST_F(SparkLines, KeepABaseThatDoesNotRise) {
  EXPECT_EQ(Of({3, 2, 1}, {1, 2, 3}, 2), (Lines{{3, 2, 1}, {1, 2, 3}}));
}

TEST_F(SparkLines, TakeAnyBase) {
  EXPECT_EQ(Of({5}, {1}, 10), (Lines{{0}, {1}}));
  EXPECT_EQ(Of({kNaN}, {1}, 10), Lines());
  EXPECT_EQ(Of({}, {}, 10), Lines());
  EXPECT_EQ(Of({1, 2}, {1, 2}, 0), Lines());
  // The number of the first bucket is beyond every integer.
  const double seconds = 1.7e9;
  // The width is about 2e-6 / 4e9 = 5e-16, and 1.7e9 divided by that is 3.4e24, more than 64 bits
  // hold.
  EXPECT_EQ(Of({seconds, seconds + 1e-6, seconds + 2e-6}, {1, 2, 3}, 4000000000u).back().size(),
            3u);
  EXPECT_EQ(Of({0, 1, kInfinity, 2}, {1, 2, 3, 4}, 1).back().size(), 2u);
  // The difference of these two is 3.4e308, which overflows a double, yet both rows must remain.
  EXPECT_EQ(Of({-1.7e308, 1.7e308}, {1, 2}, 2).back(), (std::list<double>{1, 2}));
}

}  // namespace
}  // namespace qor
