/*
 * Checks the parsing, printing, evaluation, differentiation and fitting of equations typed as
 * text. Tests of whole equations hold a text in a small owning wrapper, which parses it to a
 * handle, passes that to the library functions and releases it at the end. The derivative tests go
 * below the handles: they build a node tree, number its coefficients and derive a tree by one of
 * them, and one test compares the results with finite differences. Random texts come from fixed
 * seeds, so a failure can be repeated.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "analysis/expression.h"
#include "analysis/program.h"
#include "analysis/qoranalysis.h"

namespace {

using qoranalysis::Node;
using qoranalysis::Program;
using Values = std::vector<double>;

// A parsed equation that is released at the end.
class Equation {
 public:
  explicit Equation(const std::string& text)
      : parsed(QORAnalysis_parseEquation(text.c_str(), "x", false)) {}
  ~Equation() { QORAnalysis_releaseHandle(parsed.handle); }
  // A copy would release the same handle twice, and by then it may belong to an equation parsed
  // later.
  Equation(const Equation&) = delete;

  std::string pretty(bool compact = false, const char* variable = "x") const {
    char out[256];
    return QORAnalysis_getPrettyEquation(parsed.handle, variable, compact, false, out) == 0 ? out
                                                                                            : "?";
  }
  // Joins the names in the order of their places, so the result also shows which index each
  // coefficient has in fits and evaluations.
  std::string names() const {
    std::string list;
    const int64_t count =
        QORAnalysis_getNumCoefficients(QORANALYSIS_FIT_CUSTOM, 0, parsed.handle, false);
    for (int64_t i = 0; i < count; ++i) {
      char name[12];
      QORAnalysis_getCoefficientName(parsed.handle, "x", static_cast<size_t>(i), false, name);
      if (i > 0) list += ' ';
      list += name;
    }
    return list;
  }
  QORAnalysis_FitResult fit(Values x, Values y, Values guesses = {}, bool radians = true) const {
    QORAnalysis_FitInput input =
        QORAnalysis_initFitInput(QORANALYSIS_FIT_CUSTOM, x.data(), y.data(), x.size());
    input.handle = parsed.handle;
    input.useRadians = radians;
    if (!guesses.empty()) input.guesses = guesses.data();
    return QORAnalysis_fit(&input, false);
  }
  double at(double x, Values c, bool radians = true) const {
    return QORAnalysis_custom_eval(c.data(), static_cast<long>(c.size()), parsed.handle, radians,
                                   false, x);
  }

  const QORAnalysis_ParseResult parsed;
};

// Printing each text back shows how it was grouped and simplified. 2^3^2 becomes 64, so powers
// group from the left; from the right it would be 512. log(100) is folded to 2 but sin(90) stays,
// since its value depends on an angle unit that is given only at evaluation. In 0*A+1*B*x^1-0 the
// first term vanishes and A with it.
TEST(Equation, IsUnderstoodAsTyped) {
  const struct {
    const char *text, *plain, *compact, *names;
  } cases[] = {
      {"A*sin(Bx+C)+D", "A * sin(B * x + C) + D", "A*sin(Bx+C)+D", "A B C D"},
      {"2Ax^2", "2 * A * x ^ 2", "2*A*x^2", "A"},
      {"B*x+A", "B * x + A", "Bx+A", "B A"},
      {"Ae^(-Bx)", "Ae ^ (-B * x)", "Ae^(-B*x)", "Ae B"},
      {"max", "ma * x", "max", "ma"},
      {"[x+1]*{A}", "(x + 1) * A", "(x+1)*A", "A"},
      {"x**2-1.5e-3A", "x ^ 2 - 0.0015 * A", "x^2-0.0015*A", "A"},
      {"A x-2e3", "A * x - 2000", "Ax-2000", "A"},
      {"2x(x)(A)**2", "2 * x * x * A ^ 2", "2x*x*A^2", "A"},
      {"sin x--A", "sin(x) - -A", "sin(x)--A", "A"},
      {"A-(B-x)/(C/x)", "A - (B - x) / (C / x)", "A-(B-x)/(C/x)", "A B C"},
      {"0*A+1*B*x^1-0", "B * x", "Bx", "B"},
      {"2*pi*A*x", "2 * pi * A * x", "2*pi*A*x", "A"},
      {"A*x*sin(90)+log(100)", "A * x * sin(90) + 2", "Ax*sin(90)+2", "A"},
      {"2^3^2*A*x", "64 * A * x", "64*A*x", "A"},
  };
  for (const auto& c : cases) {
    const Equation equation(c.text);
    EXPECT_EQ(equation.pretty(), c.plain) << c.text;
    EXPECT_EQ(equation.pretty(true), c.compact) << c.text;
    EXPECT_EQ(equation.names(), c.names) << c.text;
  }
  EXPECT_TRUE(QORAnalysis_isTrig(Equation("A+tanh(x)").parsed.handle));
  EXPECT_FALSE(QORAnalysis_isTrig(Equation("A+exp(x)").parsed.handle));
}

// The position is the index just behind the fault: in A;x the semicolon has index 1, so 2 is
// reported; in A*(x it is the bracket that is never closed. Errors of the equation as a whole,
// such as no coefficient in x^2 or no x in A+B, have position -1.
TEST(Equation, ErrorsPointBehindTheFault) {
  std::string nested, sum = "A*x", many = "x";
  for (int i = 0; i < 100000; ++i) {
    nested += "-(";
    sum += "+x";
  }
  // The brackets balance and the sum is well formed, so these two texts are refused for their size
  // alone.
  nested += "A*x" + std::string(100000, ')');
  // a0 to a32 are 33 coefficients, one more than the 32 that a later test fits.
  for (int i = 0; i < 33; ++i) many += "+a" + std::to_string(i);
  const struct {
    std::string text;
    int status, position;
  } cases[] = {
      {"A;x", 4, 2}, {"A=x", 4, 2},   {"A*(x", 5, 3},    {"x+", 5, 2},   {"2Ax+", 5, 4},
      {"2 3", 5, 1}, {"2.5.3", 5, 5}, {"A*()x", 5, 4},   {")x(", 5, 1},  {"x sin", 5, 5},
      {"--x", 5, 1}, {"x***2", 5, 3}, {"A x +  ", 5, 5}, {"x^2", 6, -1}, {"A+B", 7, -1},
      {"", 7, -1},   {many, 8, -1},
  };
  for (const auto& c : cases) {
    const Equation equation(c.text);
    EXPECT_EQ(equation.parsed.status, c.status) << c.text;
    EXPECT_EQ(equation.parsed.errorPosition, c.position) << c.text;
    EXPECT_EQ(equation.parsed.handle, ~uint64_t{0}) << c.text;
  }
  EXPECT_EQ(Equation(nested).parsed.status, 5);
  EXPECT_EQ(Equation(sum).parsed.status, 5);
  EXPECT_EQ(Equation("A*x+é").parsed.status, 0);
}

// A released handle is answered with status 11, NaN or a count of 0, depending on what the
// function returns. The next parse gets the same number again, so a handle kept after its release
// can come to mean another equation.
TEST(Equation, HandlesAreGivenOutAgain) {
  const size_t first = QORAnalysis_parseEquation("A*x", "x", false).handle;
  const size_t second = QORAnalysis_parseEquation("B*x", "x", false).handle;
  EXPECT_EQ(QORAnalysis_releaseHandle(first), 0);
  EXPECT_EQ(QORAnalysis_releaseHandle(first), 11);
  EXPECT_EQ(QORAnalysis_getNumCoefficients(QORANALYSIS_FIT_CUSTOM, 0, first, false), 0);
  EXPECT_TRUE(std::isnan(QORAnalysis_custom_eval(nullptr, 0, first, true, false, 1)));
  char out[256];
  EXPECT_EQ(QORAnalysis_getPrettyEquation(first, "x", false, false, out), 11);
  EXPECT_EQ(QORAnalysis_getCoefficientName(second, "x", 1, false, out), 12);
  EXPECT_EQ(QORAnalysis_parseEquation("C*x", "x", false).handle, first);
  QORAnalysis_releaseHandle(first);
  QORAnalysis_releaseHandle(second);
  Values x{1, 2}, y{1, 2};
  QORAnalysis_FitInput input =
      QORAnalysis_initFitInput(QORANALYSIS_FIT_CUSTOM, x.data(), y.data(), 2);
  input.handle = second;
  EXPECT_EQ(QORAnalysis_fit(&input, false).status, 11);
}

// A name has room for 11 bytes, and é takes two in UTF-8. Amplitudeéé keeps one é, as 9 + 2 = 11;
// Amplitude1é loses it whole, as 10 + 2 = 12 would leave half a character. In the last case t has
// index 0, but t0 is taken, so another 0 is added.
TEST(Equation, TextsAreCutBetweenCharacters) {
  EXPECT_EQ(Equation("Amplitude123*x").names(), "Amplitude12");
  EXPECT_EQ(Equation("Amplitudeéé*x").names(), "Amplitudeé");
  EXPECT_EQ(Equation("Amplitude1é*x").names(), "Amplitude1");
  // A coefficient that is named like the shown variable gets its number.
  EXPECT_EQ(Equation("t*x+t0").pretty(false, "t"), "t00 * t + t0");
}

// A is 1 throughout. The minus binds weaker than the power, so -2^2 is -4. The cube root of -8,
// 0^0 and the logarithm of -1 give 0 rather than NaN.
TEST(Equation, ValuesFollowTheAngleUnit) {
  const struct {
    const char* text;
    double x, radians, degrees;
  } cases[] = {
      {"A*sin(x)", 90, std::sin(90), 1},
      {"A*sin(90)*x", 1, std::sin(90), 1},
      {"A*asin(x)", 1, std::numbers::pi / 2, 90},
      {"A*-2^2*x", 1, -4, -4},
      {"A*2^-x", 1, 0.5, 0.5},
      {"A*(x)^(1/3)", -8, 0, 0},
      {"A*(x-x)^x", 0, 0, 0},
      {"A*log(x)", -1, 0, 0},
      {"A*ln(exp(x))", 1, 1, 1},
  };
  for (const auto& c : cases) {
    const Equation equation(c.text);
    EXPECT_NEAR(equation.at(c.x, {1}), c.radians, 1e-12) << c.text;
    EXPECT_NEAR(equation.at(c.x, {1}, false), c.degrees, 1e-12) << c.text;
  }
}

TEST(Derivative, ReadsLikeCalculus) {
  const auto derivative = [](const char* text, int wrt) {
    const Node::Ptr root = qoranalysis::buildTree(text, "x", nullptr, false);
    std::vector<std::string> names;
    root->getCoefficientNames(names);
    // The derivative is asked for by index, so the coefficients need their places first: in A*x+B,
    // 0 means A and 1 means B.
    root->setArrayPos(names);
    return qoranalysis::getDerivativeTree(root, wrt)->toString();
  };
  EXPECT_EQ(derivative("A*x+B", 0), "x");
  EXPECT_EQ(derivative("A*x+B", 1), "1");
  EXPECT_EQ(derivative("A*sin(B*x+C)+D", 1), "A * x * cos(B * x + C)");
  EXPECT_EQ(derivative("A*exp(-B*x)", 1), "A * -x * exp(-B * x)");
  EXPECT_EQ(derivative("A*log(B*x)", 1), "A * x / (B * x * 2.30259)");
}

// Builds a text by recursion: a single operand at depth 0, above it a logarithm, a function or
// minus, or two parts joined by an operator. The brackets around each part keep the drawn
// structure whatever the precedence of the operators.
std::string randomEquation(std::mt19937_64& random, int depth) {
  const auto pick = [&](auto... texts) {
    const char* all[] = {texts...};
    return std::string(all[random() % sizeof...(texts)]);
  };
  if (depth == 0) return pick("x", "A", "B", "C", "2", "0.5", "pi");
  const auto part = [&] { return pick("(") + randomEquation(random, depth - 1) + ")"; };
  // The logarithms of negative numbers are 0 by rule, which no derivative follows.
  if (random() % 8 == 0) return pick("log(", "log10(", "ln(") + part() + "^2)";
  if (random() % 3 == 0)
    return pick("sin", "cos", "tan", "asin", "acos", "atan", "sinh", "cosh", "tanh", "exp", "sqrt",
                "-") +
           part();
  return part() + pick("+", "-", "*", "/", "^") + part();
}

TEST(Derivative, AgreesWithDifferencesInBothAngleUnits) {
  std::mt19937_64 random(105);
  int compared = 0;
  for (int round = 0; round < 4000; ++round) {
    // The fixed head makes sure that x, A, B and C occur, so the places set below hold even if the
    // random part uses none of them.
    const std::string text = "A+B*x+C+" + randomEquation(random, 1 + round % 4);
    const Node::Ptr root = qoranalysis::buildTree(text, "x", nullptr, false);
    ASSERT_TRUE(root) << text;
    root->setArrayPos(std::vector<std::string>{"A", "B", "C"});
    std::vector<Node::Ptr> derivatives;
    for (int i = 0; i < 3; ++i) derivatives.push_back(qoranalysis::getDerivativeTree(root, i));
    for (const bool radians : {true, false}) {
      Program program(*root, derivatives, radians);
      Values c{0.3, 0.6, 0.9}, gradient(3);
      double value = 0;
      program.evaluate(c.data(), Values{0.7}, {&value, gradient.data(), 1});
      // The negated comparison skips NaN as well.
      if (!(std::fabs(value) < 1e6)) continue;  // too large to see small changes in
      EXPECT_EQ(value, program.value(c.data(), 0.7));
      for (size_t i = 0; i < 3; ++i) {
        const auto difference = [&](double step) {
          Values low = c, high = c;
          low[i] -= step;
          high[i] += step;
          return (program.value(high.data(), 0.7) - program.value(low.data(), 0.7)) / (2 * step);
        };
        // Where two steps disagree, or the rules for it have no value, there is no derivative.
        const double expected = difference(1e-5), check = difference(1e-4);
        // For a slope of 0.5 the tolerance is 1.5e-4, and the two differences must agree within
        // 1.5e-5 before the gradient is judged by them.
        const double tolerance = 1e-4 * (1 + std::fabs(expected));
        if (gradient[i] == 0 || !(std::fabs(expected - check) < tolerance / 10)) continue;
        ++compared;
        ASSERT_NEAR(gradient[i], expected, tolerance)
            << text << " by " << i << (radians ? " in radians" : " in degrees");
      }
    }
  }
  // At most 4000 * 2 * 3 = 24000 comparisons are possible; this keeps the skips above from
  // emptying the test.
  EXPECT_GT(compared, 12000);
}

Values valuesOf(const Equation& equation, const Values& x, const Values& c, bool radians = true) {
  Values y;
  for (const double value : x) y.push_back(equation.at(value, c, radians));
  return y;
}

// The data are free of noise, so the fit must return the true coefficients. At x = 0 the slope of
// A*x^B by B contains ln(0), which must not spoil it.
TEST(EquationFit, FindsCoefficientsOverDataThatIncludeZero) {
  Values x;
  for (int i = 0; i < 150; ++i) x.push_back(0.04 * i);
  const struct {
    const char* text;
    Values truth;
  } cases[] = {{"A*x+B", {2, 1}},
               {"A*exp(-B*x)+C", {20, 1.3, -4}},
               {"A*x^B", {3, 1.7}},
               {"A*x^B+C", {3, 0.4, 10}}};
  for (const auto& c : cases) {
    const Equation equation(c.text);
    const auto fit = equation.fit(x, valuesOf(equation, x, c.truth));
    ASSERT_EQ(fit.status, 0) << c.text;
    for (size_t i = 0; i < c.truth.size(); ++i)
      EXPECT_NEAR(fit.coefficients[i], c.truth[i], 1e-5) << c.text;
  }
}

// Both fits describe the same curve, but in degrees B and C are 57.3 times as large while A and D
// stay. An equal rmse shows that the difference in scale does no harm.
TEST(EquationFit, SineIsAsGoodInDegrees) {
  const Equation equation("A*sin(B*x+C)+D");
  std::mt19937_64 random(8);
  std::normal_distribution<double> noise(0, 0.01);
  Values x, y;
  for (int i = 0; i < 200; ++i) {
    x.push_back(0.1 * i);
    y.push_back(3 * std::sin(1.2217 * x.back() + 0.5) + 1 + noise(random));
  }
  const double unit = 180 / std::numbers::pi;
  const auto radians = equation.fit(x, y, {2.5, 1.2, 0.4, 0.5});
  const auto degrees = equation.fit(x, y, {2.5, 1.2 * unit, 0.4 * unit, 0.5}, false);
  EXPECT_LT(radians.rmse, 0.012);
  EXPECT_NEAR(degrees.rmse, radians.rmse, 1e-6);
}

// Three points are whole, (0,1), (1,3) and (2,5), and lie on 2x+1. A NaN among the guesses must do
// no harm either. Two points for two coefficients leave no degree of freedom, so the rmse isn't
// finite.
TEST(EquationFit, PassesOverWhatIsNoNumber) {
  const Equation equation("A*x+B");
  const double nan = std::nan("");
  const auto fit = equation.fit({0, 1, nan, 2, 3}, {1, 3, 0, 5, nan});
  EXPECT_NEAR(fit.coefficients[0], 2, 1e-9);
  EXPECT_NEAR(fit.coefficients[1], 1, 1e-9);
  EXPECT_NEAR(equation.fit({0, 1, 2}, {1, 3, 5}, {nan, 1}).coefficients[0], 2, 1e-9);
  EXPECT_EQ(equation.fit({}, {}).status, 1);
  EXPECT_FALSE(std::isfinite(equation.fit({0, 1}, {1, 3}).rmse));
}

// Only the closeness of the curve is checked here, not the coefficients, up to the limit of 32.
TEST(EquationFit, ManyCoefficientsStillAnswer) {
  for (const int count : {12, 20, 32}) {
    std::string text = "a0";
    for (int i = 1; i < count; ++i)
      text += "+a" + std::to_string(i) + "*sin(" + std::to_string(i) + "x)";
    const Equation equation(text);
    Values x, truth;
    for (int i = 0; i < 200; ++i) x.push_back(0.03 * i);
    for (int i = 0; i < count; ++i) truth.push_back(i % 5 - 2);
    const auto fit = equation.fit(x, valuesOf(equation, x, truth));
    EXPECT_EQ(fit.status, 0);
    EXPECT_NEAR(fit.rmse, 0, 1e-9);
  }
}

// Strings together up to 11 pieces. That is too few for more than 32 coefficients, so status 8
// can't occur, and a syntax error must point inside the text.
TEST(Equation, AnyTextHasAnAnswer) {
  static constexpr const char* pieces[] = {"x",   "A", "sin", "log10", "exp", "(", ")",  "[", "}",
                                           "+",   "-", "*",   "/",     "^",   " ", "1",  ".", "e",
                                           "2e5", "-", "é",   "pi",    "ln",  ",", "\t", "B"};
  std::mt19937_64 random(102);
  int parsed = 0;
  for (int round = 0; round < 20000; ++round) {
    std::string text;
    for (size_t i = random() % 12; i > 0; --i) text += pieces[random() % std::size(pieces)];
    const Equation equation(text);
    const int status = equation.parsed.status;
    parsed += status == 0;
    ASSERT_TRUE(status == 0 || (status >= 5 && status <= 7)) << text;
    const int position = equation.parsed.errorPosition;
    ASSERT_TRUE(status == 5 ? position > 0 && position <= static_cast<int>(text.size())
                            : position == -1)
        << text;
  }
  EXPECT_GT(parsed, 100);
}

}  // namespace
