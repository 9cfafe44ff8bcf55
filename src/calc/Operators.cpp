/*
 * Implements the binary operators of formulas, writing each result over the left operand. The
 * operators hand a formula for two numbers to Apply, which pairs the elements with one scalar or
 * with the values of the same rows.
 */
#include "src/calc/Operators.h"

#include <algorithm>
#include <cmath>

namespace qor::Evaluation {
namespace {

template <class Formula>
void Apply(std::span<double> left, const Operand& right, Formula formula) {
  if (right.IsScalar()) {
    const double b = right.GetScalar();
    for (double& a : left) a = formula(a, b);
    return;
  }
  const std::span<const double> values = right.GetValues();
  const size_t count = std::min(left.size(), values.size());
  for (size_t i = 0; i < count; ++i) left[i] = formula(left[i], values[i]);
  // Rows beyond a shorter right operand are paired with NaN: {1, 2, 3} plus {10, 20} gives {11,
  // 22, NaN}. Surplus values on the right are ignored.
  for (double& a : left.subspan(count)) a = formula(a, kNan);
}

// The small powers are products: exact for whole numbers, and much faster.
double Power(double base, double exponent) {
  if (exponent == 0.0) return 1.0;
  if (exponent == 1.0) return base;
  if (exponent == 2.0) return base * base;
  if (exponent == 3.0) return base * (base * base);
  return std::pow(base, exponent);
}

bool IsTrue(double value) {
  // NaN is unequal to 0 and so counts as true.
  return value != 0.0;
}

}  // namespace

void addOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return a + b; });
}

void subtractOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return a - b; });
}

void multiplyOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return a * b; });
}

void divideOp(std::span<double> left, const Operand& right) {
  // Division by zero gives NaN, not the infinity of floating-point arithmetic.
  Apply(left, right, [](double a, double b) { return b == 0.0 ? kNan : a / b; });
}

void exponentOp(std::span<double> left, const Operand& right) {
  // Squares skip the tests that Power makes for each element, with the same result.
  if (right.IsScalar() && right.GetScalar() == 2.0) {
    for (double& a : left) a *= a;
    return;
  }
  Apply(left, right, Power);
}

void boolAndOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return IsTrue(a) && IsTrue(b) ? 1.0 : 0.0; });
}

void boolOrOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return IsTrue(a) || IsTrue(b) ? 1.0 : 0.0; });
}

void boolXorOp(std::span<double> left, const Operand& right) {
  Apply(left, right, [](double a, double b) { return IsTrue(a) != IsTrue(b) ? 1.0 : 0.0; });
}

}  // namespace qor::Evaluation
