#include "analysis/curve_fit.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "analysis/fit_forms.h"
#include "analysis/fit_models.h"
#include "analysis/least_squares.h"
#include "analysis/numeric.h"
#include "src/platform/Numbers.h"

namespace qoranalysis {
namespace {

// The x values at which a model takes points.
enum class Domain {
  All,
  Positive,
  NotNegative,
  NotZero,
  OneSign,  // all positive or all negative ones, whichever are more; the positive ones on a draw
};

// See fit_forms.h.
using Convert = void (*)(double parameter, std::vector<double>& c, FitReport* report);

struct FitRow {
  int coefficients;  // kByDegree for the polynomial
  int maxSteps;      // for each degree of a polynomial
  ModelFunction model;
  Domain domain = Domain::All;
  StartVectors (*startValues)(const Points& points) = nullptr;
  // Given start values into the fitted form.
  void (*prefit)(double parameter, std::vector<double>& c) = nullptr;
  Convert cleanup = nullptr;  // fitted coefficients into the reported form
  // Set for models that are fitted on x counted from its smallest value: far from x = 0 a sine's
  // frequency and phase can't be told apart, nor can the powers of a polynomial, and an
  // exponential leaves the range of numbers.
  Convert moveOrigin = nullptr;
  bool limitsExponent = false;  // also when the result is evaluated: see get_exponent_arg
};

constexpr int kByDegree = -1;

// Indexed by fit type.
const std::array<FitRow, 21> fits{{
    {0, 0, {}},
    {1, 25, kProportionalModel},
    {2, 25, kLinearModel},
    {3, 50, kQuadraticModel, Domain::All, nullptr, nullptr, nullptr, move_quadratic},
    {kByDegree, 100, kPolynomialModel, Domain::All, nullptr, nullptr, nullptr, move_polynomial},
    {2, 300, kPowerModel, Domain::NotNegative, power_xtra},
    {1, 300, kVariablePowerModel, Domain::NotNegative},
    {1, 100, kInverseModel, Domain::NotZero},
    {1, 100, kInverseSquaredModel, Domain::NotZero},
    {2, 100, kNthInverseModel, Domain::Positive},
    {3, 500, kNaturalExponentModel, Domain::All, natural_exponent_xtra, nullptr, nullptr,
     move_natural_exponent, true},
    {2, 100, kNaturalLogModel, Domain::OneSign, natural_log_xtra},
    {3, 500, kBase10ExponentModel, Domain::All, base10_exponent_xtra, nullptr, nullptr,
     move_base10_exponent, true},
    {2, 100, kBase10LogModel, Domain::OneSign, base10_log_xtra},
    {4, 100, kSineModel, Domain::All, sine_xtra, sine_prefit, sine_cleanup, move_sine},
    {4, 100, kCosineModel, Domain::All, cosine_xtra, cosine_squared_prefit, cosine_squared_cleanup,
     move_sine},
    {2, 100, kNormalizedGaussianModel, Domain::All, normalized_gaussian_xtra},
    {4, 100, kGaussianModel, Domain::All, gaussian_xtra},
    {4, 100, kCosineModel, Domain::All, cosine_xtra, sine_prefit, cosine_cleanup, move_sine},
    {3, 100, kNaturalExponentModel, Domain::All, natural_exponent_xtra, inverse_exponent_prefit,
     inverse_exponent_cleanup, move_natural_exponent, true},
    {5, 100, kDampedHarmonicModel, Domain::All, damped_harmonic_xtra, damped_harmonic_prefit,
     damped_harmonic_cleanup, move_damped_harmonic},
}};

bool isInDomain(Domain domain, double x) {
  switch (domain) {
    case Domain::Positive:
      return x > 0;
    case Domain::NotNegative:
      return x >= 0;
    case Domain::NotZero:
      return x != 0;
    default:
      return true;
  }
}

Points usablePoints(Domain domain, PointsView points, std::span<const double> w) {
  if (domain != Domain::OneSign)
    return usablePoints(points, w, [domain](double x) { return isInDomain(domain, x); });
  const Points negative = usablePoints(points, w, [](double x) { return x < 0; });
  const Points positive = usablePoints(points, w, [](double x) { return x > 0; });
  return negative.x.size() > positive.x.size() ? negative : positive;
}

// The best of short runs from each start vector; `start` when none of them gets anywhere.
std::vector<double> bestStart(LeastSquares& fitter, const Model& model, int maxSteps,
                              StartVectors candidates, std::vector<double> start) {
  candidates.push_back(start);
  double best = INFINITY;
  for (std::vector<double>& candidate : candidates) {
    const double rms = fitter.approach(model, maxSteps / 10, best, candidate).value_or(INFINITY);
    if (rms >= best) continue;
    best = rms;
    start = std::move(candidate);
  }
  return start;
}

// Whether the reported coefficients draw the curve that was fitted from `origin` over `length`. An
// exponential that reaches its limit on the way differs most at one of the ends.
bool drawsFittedCurve(const Model& model, const std::vector<double>& fitted,
                      const std::vector<double>& reported, double origin, double length) {
  double wanted[2], drawn[2];
  model(fitted.data(), std::array{0.0, length}, {wanted});
  model(reported.data(), std::array{origin, origin + length}, {drawn});
  const double tolerance = 1e-4 * std::fabs(wanted[1] - wanted[0]) + 1e-9 * std::fabs(wanted[0]);
  return std::fabs(drawn[0] - wanted[0]) <= tolerance &&
         std::fabs(drawn[1] - wanted[1]) <= tolerance;
}

}  // namespace

int get_lm_num_coefficients(QORAnalysis_FitType type, int degree) {
  if (type < QORANALYSIS_FIT_PROPORTIONAL || type > QORANALYSIS_FIT_DAMPED_HARMONIC) return -1;
  const int count = fits[static_cast<size_t>(type)].coefficients;
  if (count != kByDegree) return count;
  return degree > 0 ? degree + 1 : -1;
}

CurveFit lm_curve_fit(QORAnalysis_FitType type, PointsView points, std::span<const double> w,
                      const double* guesses, double parameter) {
  const int degree = qor::SaturateCast<int>(parameter);
  const int count = get_lm_num_coefficients(type, degree);
  if (count < 0) return {QORANALYSIS_ERR_TOO_FEW_POINTS, 0, {}, {}};
  const size_t k = static_cast<size_t>(count);
  if (k > QORANALYSIS_MAX_COEFFICIENTS) return {QORANALYSIS_ERR_TOO_MANY_COEFFICIENTS, 0, {}, {}};
  const FitRow& row = fits[static_cast<size_t>(type)];
  Points usable = usablePoints(row.domain, points, w);
  if (usable.x.size() < k) return {QORANALYSIS_ERR_TOO_FEW_POINTS, 0, {}, {}};

  std::vector<double> c(k, 1.0);
  if (guesses) {
    c.assign(guesses, guesses + k);
    if (row.prefit) row.prefit(parameter, c);
  }
  const double origin = row.moveOrigin ? find_min(usable.x.data(), usable.x.size()) : 0;
  if (row.moveOrigin) {
    for (double& x : usable.x) x -= origin;
    if (guesses) row.moveOrigin(-origin, c, nullptr);
  }

  const Model model = [&](const double* at, std::span<const double> x, ModelOutput out) {
    row.model(at, parameter, x, out);
  };
  const int maxSteps = row.maxSteps * (row.coefficients == kByDegree ? degree : 1);
  LeastSquares fitter(usable);
  if (row.startValues)
    c = bestStart(fitter, model, maxSteps, row.startValues(usable), std::move(c));

  std::optional<FitReport> report = fitter.fit(model, maxSteps, c);
  if (!report) return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  const std::vector<double> fitted = c;
  if (row.moveOrigin) row.moveOrigin(origin, c, &*report);
  // At x = 0, a decay that was measured far from there may have begun at no number any more.
  if (!std::all_of(c.begin(), c.end(), [](double value) { return std::isfinite(value); }))
    return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  if (row.limitsExponent && !drawsFittedCurve(model, fitted, c, origin, std::ranges::max(usable.x)))
    return {QORANALYSIS_ERR_EXCEPTION, 0, {}, {}};
  if (row.cleanup) row.cleanup(parameter, c, &*report);
  return {QORANALYSIS_ERR_NO_ERROR, report->rmse(usable.x.size(), k), std::move(c),
          report->uncertainties()};
}

}  // namespace qoranalysis
