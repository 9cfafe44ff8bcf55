#pragma once

#include <cstddef>
#include <span>

#include "src/calc/Expression_Evaluation.h"

// The arithmetic and logic of formulas, value by value. NaN spreads through arithmetic and counts
// as true in logic; nothing gives an infinity by dividing by zero.
namespace qor::Evaluation {

// The right-hand side of an operation: an array, or one number for every row.
class Operand {
 public:
  explicit Operand(double scalar) : mScalar(scalar), mIsScalar(true) {}
  explicit Operand(std::span<const double> values) : mValues(values) {}

  bool IsScalar() const { return mIsScalar; }
  double GetScalar() const { return mScalar; }
  std::span<const double> GetValues() const { return mValues; }

 private:
  std::span<const double> mValues;
  double mScalar = 0;
  bool mIsScalar = false;
};

// Each replaces the left values by the results. A right-hand side that is too short counts as NaN
// from there on.
using BinaryOperator = void (*)(std::span<double> left, const Operand& right);

void addOp(std::span<double> left, const Operand& right);
void subtractOp(std::span<double> left, const Operand& right);
void multiplyOp(std::span<double> left, const Operand& right);
void divideOp(std::span<double> left, const Operand& right);
void exponentOp(std::span<double> left, const Operand& right);
void boolAndOp(std::span<double> left, const Operand& right);
void boolOrOp(std::span<double> left, const Operand& right);
void boolXorOp(std::span<double> left, const Operand& right);

}  // namespace qor::Evaluation
