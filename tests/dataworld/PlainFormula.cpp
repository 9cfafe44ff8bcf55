/*
 * Computes formulas by plain means over whole columns, in which NaN stands for an empty cell. The
 * factory functions build a tree of nodes, which ToExpression turns into an Expression, ToText
 * into readable text and Evaluate into rows. Evaluate works from the leaves up: it gets the rows
 * of the arguments first, then applies an operator row by row or hands a call to CallFunction,
 * which chooses by name. An unknown function or binary operator throws, so it can't pass for an
 * empty result. All columns need as many rows as the first.
 */
#include "tests/dataworld/PlainFormula.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <stdexcept>

#include "tests/dataworld/PlainBloodPressure.h"

namespace qor {
namespace {

using Rows = PlainFormula::Rows;
using Settings = PlainFormula::Settings;

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kPi = std::numbers::pi;

bool Counts(double value) {
  // Only NaN is empty; an infinite value counts.
  return !std::isnan(value);
}

struct Argument {
  Rows rows;
  // True for a plain reference to a column, not for a computed argument. Some functions treat a
  // column in place of a number as "every row".
  bool isColumn;
  double operator[](size_t row) const { return rows[row]; }
  // A number is spread over all rows, so the first row gives its value.
  double First() const { return rows.empty() ? kNaN : rows[0]; }
};
using Arguments = std::vector<Argument>;
using Row = size_t;

// ---- arithmetic

double Apply(const std::string& op, double a, double b) {
  if (op == "+") return a + b;
  if (op == "-") return a - b;
  if (op == "*") return a * b;
  // Division by zero gives an empty cell and not infinity.
  if (op == "/") return b == 0 ? kNaN : a / b;
  if (op == "^") return b == 0 ? 1 : std::pow(a, b);
  // NaN differs from 0, so an empty cell is true for the logical operators: empty && 1 gives 1.
  if (op == "&&") return a != 0 && b != 0;
  if (op == "||") return a != 0 || b != 0;
  if (op == "xor") return (a != 0) != (b != 0);
  throw std::logic_error(op);
}

// ---- one row at a time

double PolarTheta(double x, double y) {
  // The angle runs from 0 to 2 pi. The point (-1, -1) gives pi/4 + pi, the point (1, -1) gives
  // -pi/4 + 2 pi, and the origin has no angle.
  if (x == 0) return y > 0 ? kPi / 2 : y < 0 ? 3 * kPi / 2 : kNaN;
  if (x < 0) return std::atan(y / x) + kPi;
  return std::atan(y / x) + (y < 0 ? 2 * kPi : 0);
}

using OneArgument = double (*)(double);
using TwoArguments = double (*)(double, double);

// The lambdas pick the double overload of each function. ln and log give an empty cell for 0 and
// below, while log2 of 0 is minus infinity. log100divX holds its input between 0.1 and 100, so its
// result lies between 0 and 3: 0.01 gives 3 and 250 gives 0.
const std::map<std::string, OneArgument> kOfOne = {
    {"acos", [](double a) { return std::acos(a); }},
    {"asin", [](double a) { return std::asin(a); }},
    {"atan", [](double a) { return std::atan(a); }},
    {"cos", [](double a) { return std::cos(a); }},
    {"sin", [](double a) { return std::sin(a); }},
    {"tan", [](double a) { return std::tan(a); }},
    {"acosh", [](double a) { return std::acosh(a); }},
    {"asinh", [](double a) { return std::asinh(a); }},
    {"atanh", [](double a) { return std::atanh(a); }},
    {"cosh", [](double a) { return std::cosh(a); }},
    {"sinh", [](double a) { return std::sinh(a); }},
    {"tanh", [](double a) { return std::tanh(a); }},
    {"exp", [](double a) { return std::exp(a); }},
    {"exp2", [](double a) { return std::exp2(a); }},
    {"expm1", [](double a) { return std::expm1(a); }},
    {"ln", [](double a) { return a > 0 ? std::log(a) : kNaN; }},
    {"log", [](double a) { return a > 0 ? std::log10(a) : kNaN; }},
    {"log2", [](double a) { return std::log2(a); }},
    {"log1p", [](double a) { return std::log1p(a); }},
    {"logb", [](double a) { return std::logb(a); }},
    {"abs", [](double a) { return std::fabs(a); }},
    {"cbrt", [](double a) { return std::cbrt(a); }},
    {"sqrt", [](double a) { return std::sqrt(a); }},
    {"erf", [](double a) { return std::erf(a); }},
    {"erfc", [](double a) { return std::erfc(a); }},
    {"ceiling", [](double a) { return std::ceil(a); }},
    {"floor", [](double a) { return std::floor(a); }},
    {"round", [](double a) { return std::round(a); }},
    {"trunc", [](double a) { return std::trunc(a); }},
    {"integer", [](double a) { return std::trunc(a); }},
    {"log100divX",
     [](double a) { return Counts(a) ? std::log10(100 / std::clamp(a, 0.1, 100.0)) : kNaN; }},
};

// max2 and min2 keep a unless b lies beyond it. An empty b therefore gives a, while an empty a
// gives an empty cell.
const std::map<std::string, TwoArguments> kOfTwo = {
    {"atan2", [](double a, double b) { return std::atan2(a, b); }},
    {"hypot", [](double a, double b) { return std::hypot(a, b); }},
    {"pow", [](double a, double b) { return std::pow(a, b); }},
    {"mod", [](double a, double b) { return std::fmod(a, b); }},
    {"remainder", [](double a, double b) { return std::remainder(a, b); }},
    {"copysign", [](double a, double b) { return std::copysign(a, b); }},
    {"nextafter", [](double a, double b) { return std::nextafter(a, b); }},
    {"dim", [](double a, double b) { return std::fdim(a, b); }},
    {"max2", [](double a, double b) { return b > a ? b : a; }},
    {"min2", [](double a, double b) { return b < a ? b : a; }},
    {"resistance", [](double y, double x) { return x == 0 ? kNaN : y * 1000 / x; }},
    {"power", [](double y, double x) { return x * y; }},
    {"polarRadius", [](double x, double y) { return std::sqrt(x * x + y * y); }},
    {"polarTheta", PolarTheta},
    {"DEVelocity", [](double x, double factor) { return x == 0 ? kNaN : factor / x; }},
};

// ---- one number for a column

Rows CountingValues(const Rows& rows) {
  Rows values;
  std::ranges::copy_if(rows, std::back_inserter(values), Counts);
  return values;
}

double Mean(const Rows& rows) {
  const Rows values = CountingValues(rows);
  double sum = 0;
  for (const double value : values) sum += value;
  // Without values this is 0 / 0, hence NaN.
  return sum / static_cast<double>(values.size());
}

double Summary(const std::string& name, const Rows& rows) {
  // Counts the empty rows too, so it has to come before the return for a column without values.
  if (name == "numRows") return static_cast<double>(rows.size());
  Rows values = CountingValues(rows);
  if (values.empty()) return kNaN;
  std::ranges::sort(values);
  const size_t k = values.size();
  if (name == "max") return values.back();
  if (name == "min") return values.front();
  if (name == "mean") return Mean(rows);
  // With an even number of values the two in the middle are averaged: 1, 2, 4, 8 gives 3.
  if (name == "median") return k % 2 ? values[k / 2] : 0.5 * (values[k / 2 - 1] + values[k / 2]);
  // What is left is the standard deviation, divided by one less than the number of values: 2, 4, 6
  // gives sqrt(8 / 2) = 2. A single value gives 0.
  double squares = 0;
  for (const double value : values) squares += std::pow(value - Mean(rows), 2);
  return k < 2 ? 0 : std::sqrt(squares / static_cast<double>(k - 1));
}

// ---- calculus

// The points that count, and where a row stands among them.
struct Points {
  Rows x, y;
  std::map<Row, size_t> position;

  // A row with a gap in either column is left out, so neighbours among the points may be rows
  // apart. If row 2 of four is empty, row 3 stands at position 2.
  Points(const Rows& ys, const Rows& xs) {
    for (Row row = 0; row < ys.size(); ++row) {
      if (!Counts(xs[row]) || !Counts(ys[row])) continue;
      position[row] = x.size();
      x.push_back(xs[row]);
      y.push_back(ys[row]);
    }
  }
};

// The weighted mean of the slopes between points on both sides; pairs are cut at the ends.
double Slope(const Rows& y, const Rows& x, size_t center, size_t halfWidth) {
  // Near pairs weigh more: with a half width of 3, the pairs at distance 1, 2 and 3 weigh 3, 2 and
  // 1.
  double sum = 0, weights = 0;
  for (size_t j = 1; j <= halfWidth; ++j) {
    // At an end the pair keeps its cut side at the first or last point, so the slope becomes
    // one-sided.
    const size_t low = center < j ? 0 : center - j;
    const size_t high = std::min(center + j, x.size() - 1);
    // Two points at the same x, or a single point, leave the whole slope empty and not infinite.
    if (x[high] == x[low]) return kNaN;
    const double weight = static_cast<double>(halfWidth - j + 1);
    sum += (y[high] - y[low]) * weight / (x[high] - x[low]);
    weights += weight;
  }
  return weights >= 1 ? sum / weights : kNaN;
}

// The slope at a point from as many points on each side as the half width says.
double SlopeAt(const Points& points, size_t center, size_t halfWidth) {
  // Cuts out the neighbourhood and gives the point's place within it. Point 10 with a half width
  // of 3 gets the points 7 to 13 and stands at 3.
  const size_t first = center < halfWidth ? 0 : center - halfWidth;
  const size_t end = std::min(center + halfWidth + 1, points.x.size());
  const auto cut = [&](const Rows& rows) {
    return Rows(rows.begin() + static_cast<ptrdiff_t>(first),
                rows.begin() + static_cast<ptrdiff_t>(end));
  };
  return Slope(cut(points.y), cut(points.x), center - first, halfWidth);
}

size_t HalfWidth(const Arguments& arguments, const Settings& settings) {
  double points = settings.derivativePoints;
  // A third argument replaces the setting only from 3 upwards; a smaller or empty one is ignored.
  // Seven points give a half width of 3.
  if (arguments.size() > 2 && arguments[2].First() >= 3)
    points = std::nearbyint(arguments[2].First());
  return static_cast<size_t>(points) / 2;
}

Rows Derivative(int order, const Arguments& arguments, const Settings& settings) {
  const size_t half = HalfWidth(arguments, settings);
  const Points points(arguments[0].rows, arguments[1].rows);
  Rows result(arguments[0].rows.size(), kNaN);
  for (const auto& [row, center] : points.position) {
    if (order == 1) {
      result[row] = SlopeAt(points, center, half);
      continue;
    }
    // The slopes of the slopes around the point.
    Rows slopes, xs;
    size_t before = 0;
    // Walks back from the point itself and passes over points without a slope until half + 1
    // slopes are found. Inserting at the front keeps them in rising order.
    for (size_t j = center + 1; j-- > 0 && before <= half;) {
      const double slope = SlopeAt(points, j, half);
      if (!Counts(slope)) continue;
      slopes.insert(slopes.begin(), slope);
      xs.insert(xs.begin(), points.x[j]);
      ++before;
    }
    if (!before) continue;
    size_t after = 0;
    // The same forwards, with at most half slopes, as the point was taken above.
    for (size_t j = center + 1; j < points.x.size() && after < half; ++j) {
      const double slope = SlopeAt(points, j, half);
      if (!Counts(slope)) continue;
      slopes.push_back(slope);
      xs.push_back(points.x[j]);
      ++after;
    }
    // The centre is the last slope found while walking back. This is the point's own slope if it
    // has one, otherwise the nearest before it.
    result[row] = Slope(slopes, xs, before - 1, half);
  }
  return result;
}

// Through the parabola of a point and its two neighbours.
Rows TimeShiftDerivative(int order, const Arguments& arguments) {
  const Points p(arguments[0].rows, arguments[1].rows);
  Rows result(arguments[0].rows.size(), kNaN);
  for (const auto& [row, i] : p.position) {
    // The first and the last point lack a neighbour and stay empty.
    if (i == 0 || i + 1 == p.x.size()) continue;
    const double before = p.x[i] - p.x[i - 1], after = p.x[i + 1] - p.x[i];
    const double both = p.x[i + 1] - p.x[i - 1];
    if (before == 0 || after == 0 || both == 0) continue;
    const double rise = p.y[i] - p.y[i - 1], nextRise = p.y[i + 1] - p.y[i];
    // Exact for a parabola even with uneven distances. For y = x * x at 1, 2 and 4 the rises are 3
    // and 12: the first derivative at 2 is (6 + 6) / 3 = 4, the second is 2 * (6 - 3) / 3 = 2.
    result[row] = order == 1 ? (rise * after / before + nextRise * before / after) / both
                             : 2 * (nextRise / after - rise / before) / both;
  }
  return result;
}

Rows Integral(const Rows& y, const Rows& x) {
  Rows result(y.size(), kNaN);
  // The area begins at the origin and not at the first point. The points (2, 3) and (4, 5) give 3
  // and then 3 + 8 = 11. After a gap the next trapezoid reaches back to the last point that
  // counts.
  double sum = 0, lastX = 0, lastY = 0;
  for (Row row = 0; row < y.size(); ++row) {
    if (!Counts(x[row]) || !Counts(y[row])) continue;
    sum += (x[row] - lastX) * (lastY + y[row]) / 2;
    lastX = x[row];
    lastY = y[row];
    result[row] = sum;
  }
  return result;
}

// ---- filters

struct Section {
  // There is one more tap for the input than for the output, because out[0] belongs to the output
  // before the current one.
  Rows in, out;  // taps, the newest sample first
};

// A recursive filter with two poles. The cutoff is a fraction of the sampling rate and the ripple
// is in percent; a ripple of 0 leaves the poles on a circle, another one moves them onto an
// ellipse.
Section TwoPoles(bool highPass, double cutoff, double ripple) {
  double rp = -std::cos(kPi / 4), ip = std::sin(kPi / 4);
  if (ripple != 0) {
    // Above about 29 percent es exceeds 1 and acosh has no result. The taps are then NaN, and
    // Filter passes its input through unchanged.
    const double es = std::sqrt(std::pow(100 / (100 - ripple), 2) - 1);
    const double vx = std::asinh(1 / es) / 2;
    const double kx = std::cosh(std::acosh(1 / es) / 2);
    rp *= std::sinh(vx) / kx;
    ip *= std::cosh(vx) / kx;
  }
  // Carries the pole over to sampled data for a low pass with its cutoff at 1 radian per sample.
  // The lines below move that cutoff.
  const double t = 2 * std::tan(0.5), m = rp * rp + ip * ip, d = 4 - 4 * rp * t + m * t * t;
  const double x0 = t * t / d, x1 = 2 * x0, x2 = x0;
  const double y1 = (8 - 2 * m * t * t) / d, y2 = (-4 - 4 * rp * t - m * t * t) / d;
  const double w = 2 * kPi * cutoff;
  // Shifts the cutoff to w. For a low pass with w = 1 nothing has to move and k is 0.
  const double k = highPass ? -std::cos(w / 2 + 0.5) / std::cos(w / 2 - 0.5)
                            : std::sin(0.5 - w / 2) / std::sin(0.5 + w / 2);
  const double D = 1 + y1 * k - y2 * k * k;
  double a0 = (x0 - x1 * k + x2 * k * k) / D;
  double a1 = (-2 * x0 * k + x1 + x1 * k * k - 2 * x2 * k) / D;
  double a2 = (x0 * k * k - x1 * k + x2) / D;
  double b1 = (2 * k + y1 + y1 * k * k - 2 * y2 * k) / D;
  const double b2 = (-k * k - y1 * k + y2) / D;
  // For a high pass the odd taps change sign, which mirrors the frequencies.
  const double sign = highPass ? -1 : 1;
  a1 *= sign;
  b1 *= sign;
  // The gain at frequency 0 for a low pass, or at half the sampling rate for a high pass. Dividing
  // by it gives a gain of 1 there.
  const double gain = (a0 + sign * a1 + a2) / (1 - sign * b1 - b2);
  return {{a0 / gain, a1 / gain, a2 / gain}, {b1, b2}};
}

Rows Product(const Rows& p, const Rows& q) {
  // Multiplies two polynomials by their coefficients: {1, 2} and {3, 4} give {3, 10, 8}. Neither
  // may be empty.
  Rows result(p.size() + q.size() - 1);
  for (size_t i = 0; i < p.size(); ++i)
    for (size_t j = 0; j < q.size(); ++j) result[i + j] += p[i] * q[j];
  return result;
}

Section FourPoles(bool stop, double low, double high, double ripple) {
  // The cutoff of 0.125 belongs to the tan(pi / 8) below; changing one without the other would
  // shift the band.
  const Section prototype = TwoPoles(false, 0.125, ripple);
  const double w1 = 2 * kPi * low, w2 = 2 * kPi * high;
  const double alpha = std::cos((w1 + w2) / 2) / std::cos((w2 - w1) / 2);
  const double t = std::tan(kPi / 8), width = std::tan((w2 - w1) / 2);
  const double kappa = stop ? width * t : t / width;
  const double middle = stop ? 2 * alpha / (1 + kappa) : 2 * alpha * kappa / (1 + kappa);
  const double end = (1 - kappa) / (1 + kappa);
  // P / Q takes the place of the one-sample delay in the low pass. It has degree two, so two poles
  // become four, and the signs decide between stopping the band and passing it.
  const Rows P = stop ? Rows{end, -middle, 1} : Rows{end, middle, -1};
  const Rows Q = stop ? Rows{1, -middle, end} : Rows{1, -middle, -end};
  const Rows QQ = Product(Q, Q), PQ = Product(P, Q), PP = Product(P, P);
  Section section{Rows(5), Rows(4)};
  // Makes the factor of the current output 1, so that Filter can leave it out.
  const double scale = QQ[0] - prototype.out[0] * PQ[0] - prototype.out[1] * PP[0];
  for (size_t i = 0; i < 5; ++i) {
    section.in[i] =
        (prototype.in[0] * QQ[i] + prototype.in[1] * PQ[i] + prototype.in[2] * PP[i]) / scale;
    // The sign is turned because Filter adds the products of earlier outputs.
    if (i)
      section.out[i - 1] = -(QQ[i] - prototype.out[0] * PQ[i] - prototype.out[1] * PP[i]) / scale;
  }
  return section;
}

// Runs a section over the values that count.
Rows Filter(const Section& section, const Rows& y) {
  Rows result(y.size(), kNaN), in, out;
  for (Row row = 0; row < y.size(); ++row) {
    if (!Counts(y[row])) continue;
    // Newest first, in the order of the taps. Empty rows never enter, so the values around a gap
    // count as neighbours.
    in.insert(in.begin(), y[row]);
    double value = section.in[0] * in[0];
    // At the start fewer values than taps are known, and the missing ones count as 0.
    for (size_t i = 1; i < section.in.size() && i < in.size(); ++i)
      value += section.in[i] * in[i] + section.out[i - 1] * out[i - 1];
    // Falls back to the input, which also keeps NaN out of the earlier outputs that later rows
    // use.
    if (!Counts(value)) value = y[row];
    out.insert(out.begin(), value);
    result[row] = value;
  }
  return result;
}

Rows DecayFilter(const Rows& y, const Rows& x, double constant) {
  Rows result(y.size());
  double peakX = kNaN, peakY = kNaN;
  for (Row row = 0; row < y.size(); ++row) {
    // The last peak fades with the distance in x. A peak of 10 with a constant of 2 is down to
    // 3.68 after 2. Before the first peak this is NaN and the value itself is taken.
    const double decayed = std::exp(-(x[row] - peakX) / constant) * peakY;
    // A comparison with an empty y is false, so an empty cell shows the faded peak.
    result[row] = !Counts(decayed) || y[row] >= decayed ? y[row] : decayed;
    const bool hasState = Counts(peakX) && Counts(peakY);
    // A value at or above the faded peak becomes the new peak, but only in a row with both x and
    // y.
    if ((!hasState || y[row] >= decayed) && Counts(x[row]) && Counts(y[row])) {
      peakX = x[row];
      peakY = y[row];
    }
  }
  return result;
}

// ---- peaks

double PeakRate(const Rows& x, const Rows& y, Row first, Row end, double low, double high,
                double least) {
  const Rows values = CountingValues(
      Rows(y.begin() + static_cast<ptrdiff_t>(first), y.begin() + static_cast<ptrdiff_t>(end)));
  if (values.empty()) return 0;
  const double min = *std::ranges::min_element(values);
  const double range = *std::ranges::max_element(values) - min;
  // Too little variation counts as no peaks. A flat window also ends here, as its range of 0 is
  // not above a least of 0.
  if (least >= range) return 0;
  std::vector<Row> peaks;
  bool armed = true;
  double peak = 0;
  for (Row row = first; row < end; ++row) {
    // With values from 0 to 10 and limits of 0.4 and 0.6, a peak begins at 6, and the next one
    // only after a fall to 4. In between a higher value just moves the peak, so noise near the top
    // adds none.
    if (y[row] >= min + range * high) {
      if (armed) {
        peaks.push_back(row);
      } else if (y[row] > peak) {
        peaks.back() = row;
      } else {
        continue;
      }
      armed = false;
      peak = y[row];
    } else if (y[row] <= min + range * low) {
      armed = true;
    }
  }
  if (peaks.size() < 2 || x[peaks.back()] == x[peaks.front()]) return 0;
  // Counts the intervals and not the peaks: peaks at 1.0, 1.8 and 2.6 give 2 / 1.6 = 1.25.
  return static_cast<double>(peaks.size() - 1) / (x[peaks.back()] - x[peaks.front()]);
}

Rows Rate(const Arguments& arguments) {
  const Rows& y = arguments[0].rows;
  const Rows& x = arguments[1].rows;
  const size_t count = y.size();
  Rows result(count, kNaN);
  const Rows known = CountingValues(x);
  if (known.empty()) return result;
  const double span = std::abs(known.back() - known.front());
  const auto given = [&](size_t i, double otherwise) {
    return arguments.size() > i ? arguments[i].First() : otherwise;
  };
  double window = given(2, kNaN);
  const double step = given(6, window);
  // Windows overlap only if a step is given and it is shorter than the window.
  const bool inSteps = arguments.size() > 6 && window > step;
  if (!Counts(window)) window = span / 10;
  if (window <= 0 || window > span) return result;
  double m1 = given(3, 0.4), m2 = given(4, 0.6);
  // Limits above 1 are taken as percent, so 60 means 0.6.
  if (m1 > 1) m1 /= 100;
  if (m2 > 1) m2 /= 100;

  const auto farFrom = [&](Row from, double distance) {
    // The first later row that is far enough away, or count if there is none. The negated
    // comparison also passes over rows with an empty x.
    Row row = from + 1;
    while (row < count && !(std::abs(x[row] - x[from]) >= distance)) ++row;
    return row;
  };
  for (Row row = 0; row < count;) {
    if (!Counts(x[row])) {  // no window begins without a time
      ++row;
      continue;
    }
    if (step > known.back() - x[row]) break;
    const Row end = farFrom(row, window);
    // Only a window that ends within the data gets a rate, which is put into its first row.
    if (end < count)
      result[row] = PeakRate(x, y, row, end, std::min(m1, m2), std::max(m1, m2), given(5, 0));
    // Without steps the next window begins after the row that ended this one: a window from row 0
    // to 10 is followed by one from row 11.
    row = inSteps ? farFrom(row, step) : end + 1;
  }
  return result;
}

// ---- gates

Rows StateToState(const Arguments& arguments, int secondState, int skip, bool firstOnly) {
  const Rows& x = arguments[0].rows;
  const auto matches = [](double value, int state) {
    return Counts(value) && std::trunc(value) == state;
  };
  Rows result(x.size(), kNaN);
  // The row that ended the last pair. The search for the next pair begins with it, so one event
  // can end a pair and start another.
  Row start = 0;
  for (Row row = 1; row < x.size(); ++row) {
    std::optional<double> from;
    int left = skip;
    for (Row j = start; j <= row; ++j) {
      if (!from) {
        // A pair begins in the first row that has both state 1 and a time.
        if (matches(arguments[1][j], 1) && Counts(x[j])) from = x[j];
        continue;
      }
      if (!matches(arguments[2][j], secondState)) continue;
      // Passes over as many matches as skip says. With a skip of 1, events at 0, 1 and 2 give 2, a
      // full swing of a pendulum.
      if (left-- > 0) continue;
      // Takes back the decrement of the test above, so a match without a time leaves the count at
      // 0 and a later one can still end the pair.
      ++left;
      if (!Counts(x[j])) continue;
      result[row] = x[j] - *from;
      start = j;
      if (firstOnly) return result;
      break;
    }
  }
  return result;
}

// ---- rearranging

Rows Smooth(const Rows& x, const Settings& settings) {
  const size_t count = x.size();
  size_t window = std::min<size_t>(count, settings.smoothingPoints);
  // An odd window has the row in its middle.
  if (window % 2 == 0) --window;
  if (window <= 1) return x;
  Rows result(count, kNaN);
  for (Row row = 0; row < count; ++row) {
    const size_t half = window / 2;
    // At the ends the window keeps its size and moves inwards: of 10 rows with a window of 5, row
    // 0 uses the rows 0 to 4 and row 9 uses 5 to 9.
    const Row first = std::min(row < half ? 0 : row - half, count - window);
    double sum = 0, weights = 0;
    for (Row r = first; r < first + window; ++r) {
      if (!Counts(x[r])) continue;
      // The weight falls with the distance, 5, 4, 3 for a window of 5, and stays above 0. Empty
      // cells are left out of both sums, so an empty row is filled from its neighbours.
      const double weight = static_cast<double>(window - (row > r ? row - r : r - row));
      sum += weight * x[r];
      weights += weight;
    }
    if (weights > 0) result[row] = sum / weights;
  }
  return result;
}

Rows Interpolate(const Arguments& arguments, bool sameColumn) {
  const Rows& x = arguments[0].rows;
  Rows result = x;
  for (Row row = 0; row < x.size(); ++row) {
    if (Counts(x[row])) continue;
    Row a = row, b = row;
    while (a > 0 && !Counts(x[a])) --a;
    while (b + 1 < x.size() && !Counts(x[b])) ++b;
    // Gaps at the top or bottom have a value on one side only and stay empty.
    if (!Counts(x[a]) || !Counts(x[b])) continue;
    // If both arguments are the same column, it has no place for its own gap, so the row numbers
    // serve: 10, empty, empty, 40 gives 20 and 30.
    const auto place = [&](Row r) { return sameColumn ? static_cast<double>(r) : arguments[1][r]; };
    result[row] = x[a] + (x[b] - x[a]) * (place(row) - place(a)) / (place(b) - place(a));
  }
  return result;
}

// The rows in which a column has a value.
std::vector<Row> FilledRows(const Rows& x) {
  std::vector<Row> rows;
  for (Row row = 0; row < x.size(); ++row)
    if (Counts(x[row])) rows.push_back(row);
  return rows;
}

Rows Step(const Arguments& a) {
  const size_t count = a[0].rows.size();
  // Rows are counted from 1 in the formula and from 0 here.
  const double first = a[3].First() - 1, skip = a[4].First();
  const double steps = a[2].isColumn ? static_cast<double>(count) : a[2].First();
  Rows result(count, kNaN);
  for (Row row = 0; row < count; ++row) {
    const double i = static_cast<double>(row);
    // Start 5, increment 2, 3 steps, first row 1 and skip 1 put 5, 7 and 9 into the rows 0, 2 and
    // 4.
    if (i < first || i >= steps * (skip + 1) || std::fmod(i - first, skip + 1) != 0) continue;
    result[row] = a[0].First() + (i - first) / (skip + 1) * a[1].First();
  }
  return result;
}

Rows Accumulate(const Rows& x) {
  Rows result(x.size());
  double sum = 0;
  for (Row row = 0; row < x.size(); ++row) {
    if (Counts(x[row])) sum += x[row];
    // An empty first cell stays empty, while later empty cells repeat the sum so far.
    result[row] = row == 0 ? x[0] : sum;
  }
  return result;
}

Rows RunningRms(const Rows& x) {
  Rows result(x.size());
  double squares = 0, count = 0;
  for (Row row = 0; row < x.size(); ++row) {
    if (Counts(x[row])) {
      squares += x[row] * x[row];
      ++count;
    }
    // An empty cell repeats the result so far, which is 0 before the first value. 3 and 4 give 3
    // and then 3.54.
    result[row] = count > 0 ? std::sqrt(squares / count) : 0;
  }
  return result;
}

Rows CallFunction(const std::string& name, const Arguments& a, size_t count, bool sameColumn,
                  const Settings& settings) {
  Rows result(count, kNaN);
  // The arguments are not counted here, so a call has to bring as many as its function reads.
  if (const auto one = kOfOne.find(name); one != kOfOne.end()) {
    for (Row row = 0; row < count; ++row) result[row] = one->second(a[0][row]);
    return result;
  }
  if (const auto two = kOfTwo.find(name); two != kOfTwo.end()) {
    for (Row row = 0; row < count; ++row) result[row] = two->second(a[0][row], a[1][row]);
    return result;
  }
  if (name == "sqrtXXaddYYaddZZ") {
    for (Row row = 0; row < count; ++row)
      result[row] =
          std::sqrt(a[0][row] * a[0][row] + a[1][row] * a[1][row] + a[2][row] * a[2][row]);
    return result;
  }
  for (const char* summary : {"max", "min", "mean", "median", "stddev", "numRows"})
    if (name == summary) return Rows(count, Summary(name, a[0].rows));

  if (name == "firstDerivative") return Derivative(1, a, settings);
  if (name == "secondDerivative") return Derivative(2, a, settings);
  if (name == "firstDerivativeTimeShift") return TimeShiftDerivative(1, a);
  if (name == "secondDerivativeTimeShift") return TimeShiftDerivative(2, a);
  if (name == "integral" || name == "energy") return Integral(a[0].rows, a[1].rows);
  // Has to come before the search for "Filter", which would take this name for a band filter.
  if (name == "timeDecayFilter") return DecayFilter(a[0].rows, a[1].rows, a[2].First());
  if (name.find("Filter") != std::string::npos) {
    double interval = kNaN;
    // The first distance between two neighbouring rows with times stands for the whole column. A
    // cutoff of 5 with an interval of 0.02 becomes 0.1 of the sampling rate.
    for (Row row = 1; row < count && !Counts(interval); ++row) interval = a[1][row] - a[1][row - 1];
    const double ripple = a[2].First(), cutoff = a[3].First() * interval;
    if (name == "lowPassFilter") return Filter(TwoPoles(false, cutoff, ripple), a[0].rows);
    if (name == "highPassFilter") return Filter(TwoPoles(true, cutoff, ripple), a[0].rows);
    return Filter(FourPoles(name == "bandStopFilter", cutoff, a[4].First() * interval, ripple),
                  a[0].rows);
  }
  if (name == "rate" || name == "beatsPerMinute") {
    result = Rate(a);
    if (name == "beatsPerMinute")
      for (double& value : result) value *= 60;
    return result;
  }
  if (name == "DEBlockToUnblock") return StateToState(a, 0, 0, false);
  if (name == "DEBlockToBlock") return StateToState(a, 1, 0, false);
  if (name == "DEPLGateTime") return StateToState(a, 0, 0, true);
  if (name == "DEPLPulseTime") return StateToState(a, 1, 0, true);
  if (name == "DEPendulumPeriod" || name == "DEPLTimeOfFlight") return StateToState(a, 1, 1, false);
  if (name == "smoothAve" || name == "smoothSG") return Smooth(a[0].rows, settings);
  if (name == "interpolate") return Interpolate(a, sameColumn);
  if (name == "rms") return RunningRms(a[0].rows);
  if (name == "sum") return Accumulate(a[0].rows);
  if (name == "step") return Step(a);
  for (const char* pressure : {"systolic", "diastolic", "meanArterialPressure", "pulse",
                               "oscillations", "oscillatoryPeaks"})
    if (name == pressure) return PlainBloodPressure(name, a[0].rows, a[1].rows);

  // A function such as rowNumber may have no arguments, so a[0] is read only if it exists.
  const auto filled = a.empty() ? std::vector<Row>() : FilledRows(a[0].rows);
  if (name == "rowNumber") {
    for (Row row = 0; row < count; ++row) result[row] = static_cast<double>(row + 1);
  } else if (name == "delta") {
    // The difference from the previous filled cell, over any gap: 5, empty, 8 gives 3 in the last
    // row. The first filled cell has none.
    for (size_t i = 1; i < filled.size(); ++i)
      result[filled[i]] = a[0][filled[i]] - a[0][filled[i - 1]];
  } else if (name == "value") {
    // An offset of -1 reads the row before. Rows outside the column give an empty cell.
    const auto offset = static_cast<ptrdiff_t>(a[0].First());
    for (Row row = 0; row < count; ++row) {
      const ptrdiff_t other = static_cast<ptrdiff_t>(row) + offset;
      if (other >= 0 && other < static_cast<ptrdiff_t>(count))
        result[row] = a[1][static_cast<Row>(other)];
    }
  } else if (name == "constant") {
    // A number as second argument limits how many rows are filled from the top.
    for (Row row = 0; row < count; ++row)
      if (a[1].isColumn || static_cast<double>(row) < std::trunc(a[1].First()))
        result[row] = a[0].First();
  } else if (name == "subset") {
    // Start and step count the filled cells, not the rows. With the rows 0, 1, 3 and 4 filled,
    // start 2 and step 2 keep the rows 1 and 4. A step of at least 1 lets the loop end.
    const auto step = static_cast<size_t>(std::max(1.0, a[2].First()));
    for (auto i = static_cast<size_t>(std::max(0.0, a[1].First() - 1)); i < filled.size();
         i += step)
      result[filled[i]] = a[0][filled[i]];
  } else if (name == "collapse") {
    for (size_t i = 0; i < filled.size(); ++i) result[i] = a[0][filled[i]];
  } else if (name == "collapseIndirect") {
    // The second column chooses the rows and the first gives the values, which may be empty
    // themselves.
    const auto chosen = FilledRows(a[1].rows);
    for (size_t i = 0; i < chosen.size(); ++i) result[i] = a[0][chosen[i]];
  } else if (name == "stepColumnBased") {
    const auto first = static_cast<size_t>(a[3].First() - 1);
    // The skip is the number of filled cells left out between two steps. The cells of the first
    // argument only decide which rows count; their values are not used.
    const auto every = static_cast<size_t>(a[4].First()) + 1;
    for (size_t i = first, n = 0; i < filled.size(); i += every, ++n)
      result[filled[i]] = a[1].First() + static_cast<double>(n) * a[2].First();
  } else {
    throw std::logic_error("no plain version of " + name);
  }
  return result;
}

}  // namespace

PlainFormula::Node PlainFormula::Number(double value) {
  auto node = std::shared_ptr<PlainFormula>(new PlainFormula(Kind::kNumber, "", {}));
  node->mValue = value;
  return node;
}

// The index is a place in both the ids given to ToExpression and the columns given to Evaluate, so
// the two lists need the same order.
PlainFormula::Node PlainFormula::Column(size_t index) {
  auto node = std::shared_ptr<PlainFormula>(new PlainFormula(Kind::kColumn, "", {}));
  node->mColumn = index;
  return node;
}

PlainFormula::Node PlainFormula::Binary(const std::string& op, Node left, Node right) {
  return Node(new PlainFormula(Kind::kBinary, op, {std::move(left), std::move(right)}));
}

PlainFormula::Node PlainFormula::Unary(const std::string& op, Node operand) {
  return Node(new PlainFormula(Kind::kUnary, op, {std::move(operand)}));
}

PlainFormula::Node PlainFormula::Call(const std::string& function, std::vector<Node> arguments) {
  return Node(new PlainFormula(Kind::kCall, function, std::move(arguments)));
}

bool PlainFormula::ReadsColumns() const {
  return IsColumn() ||
         std::ranges::any_of(mArguments, [](const Node& node) { return node->ReadsColumns(); });
}

Expression PlainFormula::ToExpression(const std::vector<unsigned>& groupIds) const {
  // An operand of several symbols gets brackets, so the shape of the tree and not the precedence
  // of the operators decides: (a + b) * c stays as it is. One symbol needs none.
  const auto operand = [&](size_t i) {
    const Expression inner = mArguments[i]->ToExpression(groupIds);
    return inner.GetSymbols().size() == 1 ? inner
                                          : Expression(std::make_shared<PrecedenceGroup>(inner));
  };
  Expression expression;
  switch (mKind) {
    case Kind::kNumber:
      return expression << mValue;
    case Kind::kColumn:
      return expression << groupIds[mColumn];
    case Kind::kUnary:
      return expression << mName << operand(0);
    case Kind::kBinary:
      expression << operand(0);
      // xor goes in as a symbol of its own type, the other operators by their text.
      if (mName == "xor") {
        expression << std::make_shared<_Symbol>(SymbolType::kXor);
      } else {
        expression << mName;
      }
      return expression << operand(1);
    case Kind::kCall:
      break;
  }
  std::vector<Expression> arguments;
  // Each argument is an Expression of its own, so it needs no brackets.
  for (const Node& argument : mArguments) arguments.push_back(argument->ToExpression(groupIds));
  return Expression(std::make_shared<Function>(mName, std::move(arguments)));
}

std::string PlainFormula::ToText() const {
  switch (mKind) {
    case Kind::kNumber:
      return std::to_string(mValue);
    case Kind::kColumn:
      return "#" + std::to_string(mColumn);
    case Kind::kUnary:
      return mName + "(" + mArguments[0]->ToText() + ")";
    case Kind::kBinary:
      return "(" + mArguments[0]->ToText() + " " + mName + " " + mArguments[1]->ToText() + ")";
    case Kind::kCall:
      break;
  }
  std::string text = mName + "(";
  // The text ends with an opening bracket only before the first argument, since an argument's text
  // ends with a digit or a closing bracket.
  for (const Node& argument : mArguments)
    text += (text.ends_with("(") ? "" : ", ") + argument->ToText();
  return text + ")";
}

Rows PlainFormula::Evaluate(const std::vector<Rows>& columns, const Settings& settings) const {
  // The number of rows comes from the first column, so one is needed even for a formula that reads
  // none.
  const size_t count = columns.front().size();
  if (mKind == Kind::kNumber) return Rows(count, mValue);
  if (mKind == Kind::kColumn) return columns[mColumn];

  Arguments arguments;
  for (const Node& argument : mArguments)
    arguments.push_back({argument->Evaluate(columns, settings), argument->IsColumn()});
  if (mKind == Kind::kCall) {
    // The same text means the same argument, as with "#0" and "#0". Interpolate needs to know
    // this.
    const bool sameColumn =
        arguments.size() > 1 && mArguments[0]->ToText() == mArguments[1]->ToText();
    return CallFunction(mName, arguments, count, sameColumn, settings);
  }
  Rows result(count);
  for (Row row = 0; row < count; ++row) {
    const double a = arguments[0][row];
    if (mKind == Kind::kBinary) {
      result[row] = Apply(mName, a, arguments[1][row]);
    } else {
      // The other unary operator is "not". An empty cell gives 0, because NaN doesn't equal 0.
      result[row] = mName == "-" ? -a : a == 0;
    }
  }
  return result;
}

}  // namespace qor
