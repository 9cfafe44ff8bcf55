/*
 * Computes the spectrum of sampled points and finds its strongest frequency. The points are sorted
 * if needed, the unusable ones are moved to the back, and the values are copied into a zero-padded
 * buffer, where the trend is removed and the window applied before the transform. The caller's x
 * and y may thus change their order but keep their values. Those two steps touch just the real
 * samples, so the padding stays zero. Failures come back as a status, with zeros for the other
 * results.
 */
#include "analysis/fft.h"

#include <libalglib/fasttransforms.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <exception>
#include <numeric>
#include <vector>

#include "analysis/numeric.h"

namespace qoranalysis {
namespace {

// cos(i * step) for i = 0, 1, ... by rotating a unit vector, which is set anew now and then so that
// rounding can't add up: a tenth of the time of a call for each.
class CosineSequence {
 public:
  explicit CosineSequence(double step) : mStep(step), mTurn{std::cos(step), std::sin(step)} {}
  // Must be called once for each i in turn, as the angle advances with every call.
  double next() {
    if (mIndex % 512 == 0) {
      const double angle = mStep * static_cast<double>(mIndex);
      mCosine = std::cos(angle);
      mSine = std::sin(angle);
    }
    ++mIndex;
    // Both updates need the old cosine, so it is kept before mCosine is overwritten.
    const double current = mCosine;
    mCosine = current * mTurn[0] - mSine * mTurn[1];
    mSine = current * mTurn[1] + mSine * mTurn[0];
    return current;
  }

 private:
  const double mStep;
  const double mTurn[2];
  size_t mIndex = 0;
  double mCosine = 1;
  double mSine = 0;
};

// The distance between neighbours; 0 when there is none. Times that were rounded, such as 0.03,
// 0.07 and 0.1, have it only on average. Gaps don't count.
double sampleSpacing(const double* x, size_t n) {
  // For 0.03, 0.07 and 0.1 the steps are 0.04 and 0.03. Their mean, 0.035, is too far from the
  // first to be rounding, so it is returned.
  std::vector<double> steps;
  for (size_t i = 1; i < n; ++i) {
    const double step = x[i] - x[i - 1];
    if (step != 0 && std::isfinite(step)) steps.push_back(step);
  }
  if (steps.empty()) return 0;
  // Must be read before nth_element changes the order.
  const double first = steps[0];
  const auto middle = steps.begin() + static_cast<std::ptrdiff_t>(steps.size() / 2);
  std::ranges::nth_element(steps, middle);
  const double longest = 2.5 * std::fabs(*middle);
  // Steps of 1, 1, 1 and 10 lose the 10, as the limit is 2.5. The median itself always stays, so
  // the mean never divides by zero.
  std::erase_if(steps, [longest](double step) { return std::fabs(step) > longest; });
  const double mean = std::reduce(steps.begin(), steps.end()) / static_cast<double>(steps.size());
  // But for rounding, even steps are all like the first.
  return std::fabs(mean - first) > 1e-6 * std::fabs(first) ? mean : first;
}

// Moves points that aren't numbers, such as empty cells, behind the others, and counts those.
size_t usableFirst(double* x, double* y, size_t n) {
  // Usable points keep their order, so the sorting done before still holds.
  size_t count = 0;
  for (size_t i = 0; i < n; ++i) {
    if (!isUsablePoint(x, y, nullptr, i)) continue;
    std::swap(x[i], x[count]);
    std::swap(y[i], y[count]);
    ++count;
  }
  return count;
}

QORAnalysis_FFTResult transform(const QORAnalysis_FFTInput& input) {
  if (!input.isSorted) sort_QORPoints(input.x, input.y, input.n);
  const size_t n = usableFirst(input.x, input.y, input.n);
  const double spacing = sampleSpacing(input.x, n);
  // Without two different x values there is no frequency scale, and binWidth would divide by zero.
  if (spacing == 0) return {QORANALYSIS_ERR_DELTA_ZERO, 0, 0, 0};

  alglib::real_1d_array samples;
  if (const int status = fft_pad_data(input.y, n, samples)) return {status, 0, 0, 0};
  const auto length = static_cast<size_t>(samples.length());
  double* data = samples.getcontent();
  if (input.removeLinearTrend) fft_low_pass_filter(input.x, data, n);
  fft_apply_window(data, n, input.window);

  alglib::complex_1d_array spectrum;
  alglib::fftr1d(samples, static_cast<alglib::ae_int_t>(length), spectrum);

  // Keeps the output within n entries: 1000 points are padded to 2048, whose half is 1024, so 1000
  // bins are written. 600 points are padded to 1024 and give 512.
  const size_t count = std::min(length / 2, n);
  // Points marked as sorted may run downwards, which makes the spacing negative.
  const double binWidth = 1 / (std::fabs(spacing) * static_cast<double>(length));
  const bool wantsSpectrum = input.frequencies && input.amplitudes;
  const double scale = 4 / static_cast<double>(length);
  const alglib::complex* bins = spectrum.getcontent();
  size_t peak = 0;
  double highest = 0;
  for (size_t k = 0; k < count; ++k) {
    const double power = bins[k].x * bins[k].x + bins[k].y * bins[k].y;
    if (wantsSpectrum) {
      input.frequencies[k] = static_cast<double>(k) * binWidth;
      // Equals 2 * |bin| / sqrt(length): a magnitude of 64 at length 1024 gives 4.
      input.amplitudes[k] = std::sqrt(power * scale);
    }
    // Among equals the lowest frequency wins. Bin 0 takes part, so a large mean left in the data
    // can make the peak 0.
    if (power > highest) {
      highest = power;
      peak = k;
    }
  }
  return {QORANALYSIS_ERR_NO_ERROR, binWidth * static_cast<double>(peak), binWidth, count};
}

}  // namespace

// Subtracts the fitted straight line from y in place. If the fit fails, y stays as it is.
void fft_low_pass_filter(const double* x, double* y, size_t n) {
  const LineFit line = linear_fit(x, y, nullptr, n);
  if (line.status != QORANALYSIS_ERR_NO_ERROR) return;
  // From the line's end rather than from x = 0, which may be far away.
  for (size_t i = 0; i < n; ++i) y[i] -= line.slope * (x[i] - line.minX) + line.minY;
}

// Here n is the number of real samples, not the padded length, or the window's middle would be
// misplaced. For n = 8, sample 2 is scaled by 0.5 with Hann and Bartlett and by 0.75 with Welch.
void fft_apply_window(double* data, size_t n, QORAnalysis_FFTFilterType window) {
  const double half = static_cast<double>(n) / 2;
  const auto fromCenter = [half](size_t i) { return (static_cast<double>(i) - half) / half; };
  switch (window) {
    case QORANALYSIS_FFT_WINDOW_HANN: {
      CosineSequence cosine(kPi / half);
      for (size_t i = 0; i < n; ++i) data[i] *= (1 - cosine.next()) / 2;
      break;
    }
    case QORANALYSIS_FFT_WINDOW_BARTLETT:
      for (size_t i = 0; i < n; ++i) data[i] *= 1 - std::fabs(fromCenter(i));
      break;
    case QORANALYSIS_FFT_WINDOW_WELCH:
      for (size_t i = 0; i < n; ++i) data[i] *= 1 - fromCenter(i) * fromCenter(i);
      break;
    case QORANALYSIS_FFT_NONE:
      break;
  }
}

// The result is greater than n even if n is a power of two: 512 gives 1024.
size_t fft_next_power_of_two(size_t n) {
  return n == 0 ? 0 : std::bit_floor(n) * 2;
}

size_t fft_padded_length(size_t n) {
  const size_t length = fft_next_power_of_two(n);
  const size_t zeros = length - n;
  // Doubles the length when zeros fill less than a tenth: 1000 points leave 24 of 1024, so 2048 is
  // used; 900 leave 124, and 1024 will do.
  return 0.1 * static_cast<double>(length) > static_cast<double>(zeros) ? 2 * length : length;
}

int fft_pad_data(const double* data, size_t n, alglib::real_1d_array& out) {
  const size_t length = fft_padded_length(n);
  try {
    out.setlength(static_cast<alglib::ae_int_t>(length));
  } catch (const alglib::ap_error&) {
    return QORANALYSIS_ERR_EXCEPTION;
  }
  std::fill_n(std::copy_n(data, n, out.getcontent()), length - n, 0.0);
  return QORANALYSIS_ERR_NO_ERROR;
}

}  // namespace qoranalysis

QORAnalysis_FFTInput QORAnalysis_initFFTInput(double* x, double* y, size_t n, double* frequencies,
                                              double* amplitudes) {
  // The values follow the order of the struct's fields, so a change there has to be matched here.
  return {x, y, frequencies, amplitudes, n, false, true, QORANALYSIS_FFT_WINDOW_HANN};
}

QORAnalysis_FFTResult QORAnalysis_fft(const QORAnalysis_FFTInput* input, bool) {
  // ALGLIB's ap_error doesn't derive from std::exception, so each needs its own handler.
  try {
    return qoranalysis::transform(*input);
  } catch (const alglib::ap_error&) {
  } catch (const std::exception&) {
  }
  return {QORANALYSIS_ERR_EXCEPTION, 0, 0, 0};
}
