/*
 * Checks the spectrum and histogram functions on data whose answers can be worked out by hand. The
 * spectrum tests fill an input with points and output buffers, run the transform and look at
 * status, bin width and peak; two more test the padded length and the window shapes directly. The
 * histogram tests go through a helper that copies the library's arrays into a Bins value, which
 * can then be compared as a whole.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <random>
#include <vector>

#include "analysis/fft.h"
#include "analysis/qoranalysis.h"

namespace {

using Values = std::vector<double>;

TEST(Spectrum, FindsTheFrequencyOfASine) {
  Values x, y;
  // A spacing of 0.001 padded to 2048 points gives bins of 1 / 2.048 = 0.48828125, so the sine
  // sits exactly on bin 10. The offset of 100 and the slope are much larger than the sine and must
  // not win the peak.
  for (int i = 0; i < 1000; ++i) {
    x.push_back(i * 0.001);
    y.push_back(3 * std::sin(2 * std::numbers::pi * 4.8828125 * x.back()) + 100 + 7 * x.back());
  }
  const Values sortedX = x, sortedY = y;
  Values frequencies(1000), amplitudes(1000);
  QORAnalysis_FFTInput input =
      QORAnalysis_initFFTInput(x.data(), y.data(), 1000, frequencies.data(), amplitudes.data());
  const QORAnalysis_FFTResult spectrum = QORAnalysis_fft(&input, false);
  ASSERT_EQ(spectrum.status, 0);
  EXPECT_EQ(spectrum.count, 1000u);
  EXPECT_NEAR(spectrum.binWidth, 0.48828125, 1e-12);
  EXPECT_NEAR(spectrum.peakFrequency, 4.8828125, 1e-11);
  EXPECT_NEAR(frequencies[999], 999 * 0.48828125, 1e-9);

  // The same points in any order, with the results in their place.
  std::vector<size_t> order(1000);
  for (size_t i = 0; i < 1000; ++i) order[i] = i;
  std::shuffle(order.begin(), order.end(), std::mt19937_64(1));
  for (size_t i = 0; i < 1000; ++i) {
    x[i] = sortedX[order[i]];
    y[i] = sortedY[order[i]];
  }
  // The results now overwrite the points themselves, so the transform has to finish reading before
  // it writes. The comparison below is exact, not approximate.
  input.frequencies = x.data();
  input.amplitudes = y.data();
  EXPECT_EQ(QORAnalysis_fft(&input, false).status, 0);
  EXPECT_EQ(x, frequencies);
  EXPECT_EQ(y, amplitudes);
}

TEST(Spectrum, TakesRoundedTimesAsEven) {
  // A video's 30 frames a second, to two decimals and with a second missing.
  Values x, y;
  for (int i = 0; i < 600; ++i) {
    // Integer division drops i from 450 to 479. Rounded times step by 0.03 or 0.04: taking 0.03 as
    // the spacing would give 33.3 frames a second, and averaging across the gap about 28.5. Both
    // miss the tolerance.
    if (i / 30 == 15) continue;
    x.push_back(std::round(i / 30.0 * 100) / 100);
    y.push_back(std::sin(i));
  }
  const auto input = QORAnalysis_initFFTInput(x.data(), y.data(), x.size(), nullptr, nullptr);
  EXPECT_NEAR(QORAnalysis_fft(&input, false).binWidth, 30.0 / 1024, 1e-4);
}

TEST(Spectrum, PassesOverEmptyCells) {
  Values x, y;
  for (int i = 0; i < 1000; ++i) {
    x.push_back(i * 0.01);
    y.push_back(std::sin(2 * std::numbers::pi * 5 * x.back()));
  }
  // Three different rows lose a value, two in y and one in x, which leaves 997 points.
  y[500] = y[999] = x[20] = std::numeric_limits<double>::quiet_NaN();
  const auto input = QORAnalysis_initFFTInput(x.data(), y.data(), 1000, x.data(), y.data());
  const auto spectrum = QORAnalysis_fft(&input, false);
  EXPECT_EQ(spectrum.status, 0);
  EXPECT_EQ(spectrum.count, 997u);
  EXPECT_NEAR(spectrum.peakFrequency, 5, 0.03);
}

TEST(Spectrum, NeedsASpacing) {
  Values x{1, 1, 1}, y{1, 2, 3};
  const auto statusOf = [&](size_t n) {
    const auto input = QORAnalysis_initFFTInput(x.data(), y.data(), n, nullptr, nullptr);
    return QORAnalysis_fft(&input, false).status;
  };
  for (const size_t n : {0, 1, 3}) EXPECT_EQ(statusOf(n), 10);
  // Two of the five points share x = 0, and the count is 4. The bin width 0.125 is 1 / 8: a
  // spacing of 1, padded to 8.
  Values repeated{0, 0, 1, 2, 3}, samples{1, 2, 3, 2, 1};
  const auto input = QORAnalysis_initFFTInput(repeated.data(), samples.data(), 5, nullptr, nullptr);
  const auto spectrum = QORAnalysis_fft(&input, false);
  EXPECT_EQ(spectrum.binWidth, 0.125);
  EXPECT_EQ(spectrum.count, 4u);
}

// Nine tenths of 2048 are 1843.2, so 1843 points still fit and 1844 need the next power of two.
// The last pair goes beyond 32 bits.
TEST(Spectrum, PaddingKeepsATenthOfZeros) {
  for (const auto& [n, length] :
       std::initializer_list<std::pair<size_t, size_t>>{{1, 2},
                                                        {5, 8},
                                                        {600, 1024},
                                                        {1000, 2048},
                                                        {1024, 2048},
                                                        {1843, 2048},
                                                        {1844, 4096},
                                                        {size_t{1} << 31, size_t{1} << 32}})
    EXPECT_EQ(qoranalysis::fft_padded_length(n), length) << n;
}

TEST(Spectrum, WindowsHaveTheirShape) {
  // The position 2i / n - 1 starts at -1 and stops one step short of 1, so the windows aren't
  // symmetric over the samples; their top is at i = 1500.
  constexpr size_t n = 3000;
  const struct {
    QORAnalysis_FFTFilterType window;
    double (*factor)(double position);  // from -1 to 1
  } windows[] = {
      {QORANALYSIS_FFT_NONE, [](double) { return 1.0; }},
      {QORANALYSIS_FFT_WINDOW_HANN,
       [](double p) { return (1 + std::cos(std::numbers::pi * p)) / 2; }},
      {QORANALYSIS_FFT_WINDOW_BARTLETT, [](double p) { return 1 - std::fabs(p); }},
      {QORANALYSIS_FFT_WINDOW_WELCH, [](double p) { return 1 - p * p; }},
  };
  for (const auto& [window, factor] : windows) {
    Values data(n, 1.0);
    qoranalysis::fft_apply_window(data.data(), n, window);
    for (size_t i = 0; i < n; ++i)
      ASSERT_NEAR(data[i], factor(2.0 * static_cast<double>(i) / n - 1), 1e-13) << i;
  }
}

struct Bins {
  Values centers;
  Values counts;
  bool operator==(const Bins&) const = default;
};

Bins histogram(const Values& values, double width, double start) {
  const auto result =
      QORAnalysis_histogram(values.data(), static_cast<unsigned>(values.size()), width, start);
  Bins bins{Values(result.bins, result.bins + result.count),
            Values(result.counts, result.counts + result.count)};
  // The caller owns both arrays, so they are freed once their contents are copied.
  delete[] result.bins;
  delete[] result.counts;
  return bins;
}

TEST(Histogram, CountsInBinsOnTheGrid) {
  constexpr double inf = std::numeric_limits<double>::infinity();
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const Bins three{{1.5, 2.5, 3.5}, {1, 1, 1}};
  EXPECT_EQ(histogram({1, 2, 3}, 1, 0), three);
  EXPECT_EQ(histogram({1, 2, 3}, -1, 0), three);
  // The start only sets where the grid's edges lie: 7 and 0 give the same edges for a width of 1.
  // NaN and infinity are not counted.
  EXPECT_EQ(histogram({3, nan, 2, 1, inf}, 1, 7), three);
  EXPECT_EQ(histogram({0.5, 1.5}, 1, 0), (Bins{{0.5, 1.5}, {1, 1}}));
  EXPECT_EQ(histogram({0.95e8, 1.5e8, 2.5e8}, 1e8, 0).counts, (Values{1, 1, 1}));
  // 0.1 * 3 lies on an edge but for rounding.
  EXPECT_EQ(histogram({0.1, 0.3 - 1e-17, 0.35}, 0.1, 0).counts, (Values{1, 0, 2}));
}

TEST(Histogram, UnusableInputIsEmpty) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  for (const Bins& bins :
       {histogram({}, 1, 0), histogram({nan}, 1, 0), histogram({1}, 0, 0), histogram({1}, nan, 0),
        histogram({1}, 1, nan), histogram({0, 1e5}, 1, 0), histogram({-1e308, 1e308}, 1, 0),
        histogram({1, 2}, 1e-320, 0)})
    EXPECT_EQ(bins, Bins{});
}

TEST(Histogram, CountsEveryValueWhateverTheRounding) {
  std::mt19937_64 random(13);
  std::uniform_real_distribution<double> share(0, 1);
  for (int round = 0; round < 2000; ++round) {
    const double width = std::pow(10, 10 * share(random) - 5);
    // The origin may be near 5e15, where neighbouring doubles are about 1 apart, while the width
    // may be 1e-5. Then the values collapse onto a few numbers and the edges can't be told apart.
    // An empty histogram is accepted, but one that has bins must count all 30 values.
    const double origin = std::pow(10, 16 * share(random)) * (share(random) - 0.5);
    Values values;
    for (int i = 0; i < 30; ++i) values.push_back(origin + width * 50 * share(random));
    const Bins bins = histogram(values, width, share(random));
    double total = 0;
    for (const double count : bins.counts) total += count;
    ASSERT_EQ(total, bins.counts.empty() ? 0 : 30) << "width " << width << " at " << origin;
  }
}

}  // namespace
