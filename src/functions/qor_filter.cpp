/*
 * Designs recursive filters and runs them over arrays of samples. A two-pole low-pass or high-pass
 * comes from one analogue pole that is carried into the z-plane and shifted to the wanted cut-off;
 * the four-pole band filters are made from such a low-pass by substituting a fraction for its
 * delay. Both designs end in a Section, whose Next() yields one output from the newest input and
 * the earlier inputs and outputs. The exported functions at the end check their pointers and
 * counts, build the Section anew on each call and keep no state between calls.
 */
#include "src/functions/qor_filter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qor::filter {
namespace {

constexpr double kPi = std::numbers::pi;

// The poles of the design are chosen in the s-plane, brought to the z-plane by the bilinear
// transform and moved from its cut-off of 1 rad to the one that is wanted.
struct Pole {
  double real;
  double imaginary;
};

// Gives one pole of a conjugate pair, so only squares and twice its real part appear later.
// Without ripple it lies on the unit circle at -0.7071 + 0.7071i. A ripple moves it onto an
// ellipse: 0.5 percent gives an epsilon of about 0.1004 and the pole -0.641 + 0.709i.
Pole PrototypePole(double ripple) {
  const Pole butterworth = {-std::cos(kPi / 4), std::sin(kPi / 4)};
  if (ripple == 0) return butterworth;
  const double gain = 100 / (100 - ripple);
  const double epsilon = std::sqrt(gain * gain - 1);
  const double inverse = 1 / epsilon;
  const double v = 0.5 * std::log(inverse + std::sqrt(inverse * inverse + 1));
  // The inner root needs an epsilon of at most 1, which holds for ripples up to about 29.29
  // percent. Dividing by k puts the cut-off back at 1 rad.
  const double k = std::cosh(0.5 * std::log(inverse + std::sqrt(inverse * inverse - 1)));
  return {butterworth.real * std::sinh(v) / k, butterworth.imaginary * std::cosh(v) / k};
}

using Polynomial = std::array<double, 3>;

// Adds factor * p * q.
void AddProduct(std::array<double, 5>& sum, double factor, const Polynomial& p,
                const Polynomial& q) {
  // Index i stands for a delay of i samples, so p[1] * q[2] lands in sum[3]. The sum must start at
  // zero, as nothing clears it here.
  for (size_t i = 0; i < p.size(); ++i) {
    for (size_t j = 0; j < q.size(); ++j) sum[i + j] += factor * p[i] * q[j];
  }
}

}  // namespace

// x must hold at least one value. The index runs back from the newest end of each array: with
// three inputs and two outputs, i = 1 pairs x[1] with y[1] and i = 2 pairs x[0] with y[0]. Without
// outputs only a[0] * x.back() remains.
double Section::Next(std::span<const double> x, std::span<const double> y) const {
  double output = a[0] * x.back();
  const size_t terms = std::min({poles, x.size() - 1, y.size()});
  for (size_t i = 1; i <= terms; ++i) output += a[i] * x[x.size() - 1 - i] + b[i] * y[y.size() - i];
  return output;
}

Section LowOrHighPass(bool isHighPass, double cutoff, double ripple) {
  const Pole pole = PrototypePole(ripple);
  const double t = 2 * std::tan(0.5);
  const double m = pole.real * pole.real + pole.imaginary * pole.imaginary;
  const double d = 4 - 4 * pole.real * t + m * t * t;
  const double x0 = t * t / d;
  const double x1 = 2 * x0;
  const double x2 = x0;
  const double y1 = (8 - 2 * m * t * t) / d;
  const double y2 = (-4 - 4 * pole.real * t - m * t * t) / d;

  const double w = 2 * kPi * cutoff;
  // The shift from 1 rad to w. For a low-pass with w = 1, k is 0 and the coefficients stay those
  // of the prototype.
  const double k = isHighPass ? -std::cos(w / 2 + 0.5) / std::cos(w / 2 - 0.5)
                              : std::sin(0.5 - w / 2) / std::sin(0.5 + w / 2);
  const double divisor = 1 + y1 * k - y2 * k * k;
  Section section{
      2,
      {(x0 - x1 * k + x2 * k * k) / divisor, (-2 * x0 * k + x1 + x1 * k * k - 2 * x2 * k) / divisor,
       (x0 * k * k - x1 * k + x2) / divisor},
      {0, (2 * k + y1 + y1 * k * k - 2 * y2 * k) / divisor, (-k * k - y1 * k + y2) / divisor}};
  auto& [poles, a, b] = section;
  if (isHighPass) {
    // Turning the sign of the odd delays mirrors the frequency axis, which makes the low-pass a
    // high-pass.
    a[1] = -a[1];
    b[1] = -b[1];
  }
  // A gain of 1 in the pass band: at half the sampling rate for a high-pass, at 0 for a low-pass.
  const double sign = isHighPass ? -1 : 1;
  // At 0 each delay counts as 1, at half the sampling rate as -1, hence the sign on the odd terms.
  // A low-pass at 0.25 without ripple ends with a = 0.2929, 0.5858, 0.2929 and b[2] = -0.1716, so
  // its gain is 1.1716 / 1.1716 = 1.
  const double gain = (a[0] + sign * a[1] + a[2]) / (1 - sign * b[1] - b[2]);
  for (double& factor : a) factor /= gain;
  return section;
}

Section BandPassOrStop(bool isBandStop, double lowCutoff, double highCutoff, double ripple) {
  // The prototype's cut-off of 0.125 is an angle of pi / 4, and `tangent` below belongs to half of
  // it. The two must be changed together.
  const Section prototype = LowOrHighPass(false, 0.125, ripple);
  const double tangent = std::tan(kPi / 8);  // of half the prototype's cut-off angle
  const double w1 = 2 * kPi * lowCutoff;
  const double w2 = 2 * kPi * highCutoff;
  // alpha places the band and width sets its breadth: cut-offs of 0.1 and 0.2 give about 0.618 and
  // 0.325.
  const double alpha = std::cos((w1 + w2) / 2) / std::cos((w2 - w1) / 2);
  const double width = std::tan((w2 - w1) / 2);

  // Each delay of the prototype becomes p / q.
  Polynomial p;
  Polynomial q;
  // For a constant signal p / q is 1 in a band-stop, which the low-pass lets through, and -1 in a
  // band-pass, which it blocks. The signs of p and q carry this difference.
  if (isBandStop) {
    const double kappa = width * tangent;
    const double middle = -2 * alpha / (1 + kappa);
    const double outer = (1 - kappa) / (1 + kappa);
    p = {outer, middle, 1};
    q = {1, middle, outer};
  } else {
    const double kappa = tangent / width;
    const double middle = 2 * alpha * kappa / (1 + kappa);
    const double outer = (1 - kappa) / (1 + kappa);
    p = {outer, middle, -1};
    q = {1, -middle, -outer};
  }
  std::array<double, 5> numerator{};
  std::array<double, 5> denominator{};
  // Numerator and denominator are both multiplied by q * q, which clears the fractions: a[0] goes
  // with q * q, a[1] with p * q and a[2] with p * p. The b terms enter with a minus because
  // Section adds its feedback.
  AddProduct(numerator, prototype.a[0], q, q);
  AddProduct(numerator, prototype.a[1], p, q);
  AddProduct(numerator, prototype.a[2], p, p);
  AddProduct(denominator, 1, q, q);
  AddProduct(denominator, -prototype.b[1], p, q);
  AddProduct(denominator, -prototype.b[2], p, p);

  Section section{4, {}, {}};
  // Dividing by denominator[0] makes the factor of the current output 1. The substitution only
  // moves frequencies, so the prototype's gain of 1 in the pass band needs no further correction.
  for (size_t i = 0; i < numerator.size(); ++i) {
    section.a[i] = numerator[i] / denominator[0];
    section.b[i] = -denominator[i] / denominator[0];
  }
  return section;
}

}  // namespace qor::filter

using qor::filter::Section;

namespace {

// Bad pointers or counts leave y as it is. The samples must be worked through in order, since each
// output is read again by the next ones, and x and y must be separate arrays, or outputs would be
// read as inputs.
void Apply(const Section& section, const double* x, double* y, int n, int fewest) {
  if (!x || !y || n <= 0) return;
  const auto count = static_cast<size_t>(n);
  if (n < fewest) {
    std::fill_n(y, count, 0.0);
    return;
  }
  // The first output has no past and is a[0] * x[0]; the second uses one earlier pair, and so on
  // until all poles are served.
  for (size_t i = 0; i < count; ++i) y[i] = section.Next({x, i + 1}, {y, i});
}

// What the two functions for single values with strict arguments have in common.
int ComputeNthValue(const Section& section, const double* x, int nx, const double* y, unsigned ny,
                    double* out) {
  if (!out) return 0;
  *out = 0;
  // nx is known to be positive before 1 is taken from it, so a single input goes with ny = 0. A
  // failure here leaves 0 in *out.
  if (!x || nx <= 0 || ny != static_cast<unsigned>(nx) - 1) return 0;
  *out = section.Next({x, static_cast<size_t>(nx)}, {y, y ? ny : size_t{0}});
  return 1;
}

}  // namespace

// The b values are to be added to the output, not subtracted, as in Section. If a pointer is null,
// none of the five is written.
int qor_filter_calculate_coeffs(double* a0, double* a1, double* a2, double* b1, double* b2,
                                int highPass, double cutoff, double ripple) {
  if (!a0 || !a1 || !a2 || !b1 || !b2) return 0;
  const Section section = qor::filter::LowOrHighPass(highPass != 0, cutoff, ripple);
  *a0 = section.a[0];
  *a1 = section.a[1];
  *a2 = section.a[2];
  *b1 = section.b[1];
  *b2 = section.b[2];
  return 1;
}

int qor_filter_compute_nth_value_cheby_2pole(const double* x, int nx, const double* y, unsigned ny,
                                             double* out, int highPass, double cutoff,
                                             double ripple) {
  return ComputeNthValue(qor::filter::LowOrHighPass(highPass != 0, cutoff, ripple), x, nx, y, ny,
                         out);
}

// Here ny may be any number: Next() uses only as many terms as both arrays can serve. On failure
// *out keeps its old value.
int qor_filter_compute_value_cheby_2pole_lowhigh(const double* x, int nx, const double* y,
                                                 unsigned ny, unsigned highPass, double* out,
                                                 double cutoff, double ripple) {
  if (!x || nx <= 0 || !out) return 0;
  *out = qor::filter::LowOrHighPass(highPass != 0, cutoff, ripple)
             .Next({x, static_cast<size_t>(nx)}, {y, y ? ny : size_t{0}});
  return 1;
}

int qor_filter_compute_nth_value_cheby_4pole(const double* x, int nx, const double* y, unsigned ny,
                                             double* out, int bandStop, double lowCutoff,
                                             double highCutoff, double ripple) {
  return ComputeNthValue(qor::filter::BandPassOrStop(bandStop != 0, lowCutoff, highCutoff, ripple),
                         x, nx, y, ny, out);
}

void qor_filter_apply_cheby_2pole_lowhigh(const double* x, double* y, int n, unsigned highPass,
                                          double cutoff, double ripple) {
  Apply(qor::filter::LowOrHighPass(highPass != 0, cutoff, ripple), x, y, n, 3);
}

void qor_filter_apply_cheby_4pole_stoppass(const double* x, double* y, int n, unsigned bandStop,
                                           double lowCutoff, double highCutoff, double ripple) {
  Apply(qor::filter::BandPassOrStop(bandStop != 0, lowCutoff, highCutoff, ripple), x, y, n, 4);
}
