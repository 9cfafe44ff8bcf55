#include "analysis/program.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "analysis/expression.h"

namespace qoranalysis {

double applyOperator(OperatorType type, double a, double b) {
  switch (type) {
    case OperatorType::kAdd:
      return a + b;
    case OperatorType::kSubtract:
      return a - b;
    case OperatorType::kMultiply:
      return a * b;
    case OperatorType::kDivide:
      return a / b;
    case OperatorType::kPower:
      if (a == 0 || (a < 0 && b != std::floor(b))) return 0;
      return std::pow(a, b);
    case OperatorType::kNegate:
      return -a;
    case OperatorType::kArcSin:
    case OperatorType::kASin:
      return std::asin(a);
    case OperatorType::kArcCos:
    case OperatorType::kACos:
      return std::acos(a);
    case OperatorType::kArcTan:
    case OperatorType::kATan:
      return std::atan(a);
    case OperatorType::kSinH:
      return std::sinh(a);
    case OperatorType::kCosH:
      return std::cosh(a);
    case OperatorType::kTanH:
      return std::tanh(a);
    case OperatorType::kSin:
      return std::sin(a);
    case OperatorType::kCos:
      return std::cos(a);
    case OperatorType::kTan:
      return std::tan(a);
    case OperatorType::kExp:
      return std::exp(a);
    case OperatorType::kLog10:
    case OperatorType::kLog:
      return a > 0 ? std::log10(a) : 0;
    case OperatorType::kLn:
      return std::log(a);
    case OperatorType::kSqrt:
      return std::sqrt(a);
    case OperatorType::kOpen:
    case OperatorType::kClose:
      break;
  }
  return std::numeric_limits<double>::quiet_NaN();
}

Program::Program(const Node& root, std::span<const std::shared_ptr<Node>> derivatives,
                 bool useRadians)
    : mCoefficientCount(derivatives.size()), mSlots(derivatives.size() + 1) {
  ProgramBuilder builder(*this, useRadians);
  mValueSlot = builder.compile(root);
  mValueEnd = mOperations.size();
  for (const auto& derivative : derivatives) mGradientSlots.push_back(builder.compile(*derivative));
}

double Program::run(const double* coefficients, double x, size_t end) {
  double* slots = mSlots.data();
  std::copy_n(coefficients, mCoefficientCount, slots);
  slots[mCoefficientCount] = x;
  for (const Operation* op = mOperations.data(); op != mOperations.data() + end; ++op)
    slots[op->result] = applyOperator(op->type, slots[op->a], slots[op->b]);
  return slots[mValueSlot];
}

double Program::value(const double* coefficients, double x) {
  return run(coefficients, x, mValueEnd);
}

double Program::gradient(const double* coefficients, double x, double* gradient) {
  const double value = run(coefficients, x, mOperations.size());
  for (uint32_t slot : mGradientSlots) {
    const double derivative = mSlots[slot];
    *gradient++ = std::isfinite(derivative) ? derivative : 0;
  }
  return value;
}

uint32_t ProgramBuilder::compile(const Node& node) {
  if (const auto found = mCompiled.find(&node); found != mCompiled.end()) return found->second;
  const uint32_t slot = node.compile(*this);
  mCompiled.emplace(&node, slot);
  return slot;
}

uint32_t ProgramBuilder::addSlot(double value) {
  mProgram.mSlots.push_back(value);
  return static_cast<uint32_t>(mProgram.mSlots.size() - 1);
}

uint32_t ProgramBuilder::addNumber(double value) {
  const auto [entry, isNew] = mNumbers.try_emplace(std::bit_cast<uint64_t>(value), 0);
  if (isNew) entry->second = addSlot(value);
  return entry->second;
}

uint32_t ProgramBuilder::addOperation(OperatorType type, uint32_t a, uint32_t b) {
  if (type == OperatorType::kPower && b == addNumber(2))
    return addPlainOperation(OperatorType::kMultiply, a, a);
  if (mUseRadians || !isAngleFunction(type)) return addPlainOperation(type, a, b);
  if (isInverseAngleFunction(type))
    return addPlainOperation(OperatorType::kMultiply, addPlainOperation(type, a, b),
                             addNumber(kDegreesPerRadian));
  const uint32_t angle =
      addPlainOperation(OperatorType::kMultiply, a, addNumber(kRadiansPerDegree));
  return addPlainOperation(type, angle, angle);
}

uint32_t ProgramBuilder::addPlainOperation(OperatorType type, uint32_t a, uint32_t b) {
  const auto [entry, isNew] = mResults.try_emplace({type, a, b}, 0);
  if (isNew) {
    entry->second = addSlot(0);
    mProgram.mOperations.push_back({type, a, b, entry->second});
  }
  return entry->second;
}

}  // namespace qoranalysis
