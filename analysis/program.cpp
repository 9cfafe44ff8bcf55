/*
 * Turns expression trees into a list of operations on numbered slots and runs that list over
 * blocks of points. The constructor lets a builder compile the value first and the derivatives
 * after it, and the builder hands back an existing slot when a node, number or operation comes up
 * again. An operation is recorded once its operands have slots, so a single pass in list order
 * finds its inputs ready. Evaluation puts coefficients and x into their blocks, runs the
 * operations and copies the result blocks out.
 */
#include "analysis/program.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>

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
      // A negative base takes whole exponents only: (-8)^3 gives -512, but (-8)^0.5 gives 0
      // instead of NaN. A zero base gives 0 whatever the exponent, so a negative one can't give
      // infinity.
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
      // Both names mean base 10 and give 0 outside the domain, unlike kLn, which passes on what
      // std::log gives.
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

// With two coefficients, slots 0 and 1 are theirs, slot 2 is x, and the first number or result
// gets slot 3.
Program::Program(const Node& root, std::span<const std::shared_ptr<Node>> derivatives,
                 bool useRadians)
    : mCoefficientCount(derivatives.size()), mSlots(derivatives.size() + 1) {
  ProgramBuilder builder(*this, useRadians);
  mValueSlot = builder.compile(root);
  // Must be read before any derivative is compiled: what the derivatives add lies behind it, and a
  // run for values alone stops here.
  mValueEnd = mOperations.size();
  for (const auto& derivative : derivatives) mGradientSlots.push_back(builder.compile(*derivative));
}

double Program::value(const double* coefficients, double x) {
  double result = 0;
  evaluate(coefficients, {&x, 1}, {&result});
  return result;
}

void Program::evaluate(const double* coefficients, std::span<const double> x, ModelOutput out) {
  // Numbers need filling in only this once, because each operation writes to a slot of its own and
  // never to a number's.
  if (mBlocks.empty())
    for (const double value : mSlots) mBlocks.insert(mBlocks.end(), kBlock, value);
  for (size_t j = 0; j < mCoefficientCount; ++j)
    std::fill_n(block(j), std::min(kBlock, x.size()), coefficients[j]);

  const auto operations =
      std::span(mOperations).first(out.gradients ? mOperations.size() : mValueEnd);
  // 300 points run as 128, 128 and 44. The coefficients filled in above serve all three rounds,
  // since no operation overwrites them.
  for (size_t first = 0; first < x.size(); first += kBlock) {
    const size_t count = std::min(kBlock, x.size() - first);
    std::copy_n(&x[first], count, block(mCoefficientCount));
    for (const Operation& operation : operations) run(operation, count);
    std::copy_n(block(mValueSlot), count, out.values + first);
    for (size_t j = 0; out.gradients && j < mGradientSlots.size(); ++j) {
      const double* derivatives = block(mGradientSlots[j]);
      std::transform(derivatives, derivatives + count, out.gradients + j * out.stride + first,
                     [](double value) { return std::isfinite(value) ? value : 0; });
    }
  }
}

// Picks coefficients greedily in index order, so of A and B in A*B only A is chosen. The bit sets
// have room for 32 coefficients.
std::vector<size_t> Program::linearCoefficients() const {
  // By slot, a bit for each coefficient that its value depends on.
  std::vector<uint32_t> inputs(mSlots.size());
  for (size_t j = 0; j < mCoefficientCount; ++j) inputs[j] = uint32_t{1} << j;
  for (const Operation& operation : mOperations)
    inputs[operation.result] = inputs[operation.a] | inputs[operation.b];

  std::vector<size_t> linear;
  uint32_t chosen = 0, inTheirDerivatives = 0;
  for (size_t j = 0; j < mCoefficientCount; ++j) {
    const uint32_t self = inputs[j], inDerivative = inputs[mGradientSlots[j]];
    // A coefficient joins if its derivative depends neither on itself nor on a chosen one, and no
    // chosen one's derivative depends on it. In A*exp(B*x)+C, the derivative by A depends on B
    // alone, so A joins; B is in its own derivative and stays out; C has a constant derivative and
    // joins.
    if ((inDerivative & (chosen | self)) != 0 || (inTheirDerivatives & self) != 0) continue;
    chosen |= self;
    inTheirDerivatives |= inDerivative;
    linear.push_back(j);
  }
  return linear;
}

void Program::run(const Operation& operation, size_t count) {
  const double *a = block(operation.a), *b = block(operation.b);
  double* result = block(operation.result);
  const auto each = [&](auto apply) { std::transform(a, a + count, b, result, apply); };
  switch (operation.type) {
    case OperatorType::kAdd:
      return each(std::plus());
    case OperatorType::kSubtract:
      return each(std::minus());
    case OperatorType::kMultiply:
      return each(std::multiplies());
    case OperatorType::kDivide:
      return each(std::divides());
    default:
      return each([&](double u, double v) { return applyOperator(operation.type, u, v); });
  }
}

// Remembers nodes by address, so a subtree that several trees share is compiled once. The nodes
// have to outlive the builder.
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
  // Comparing bits keeps 0 and -0 apart, which matter as divisors, and lets a NaN find its own
  // entry.
  const auto [entry, isNew] = mNumbers.try_emplace(std::bit_cast<uint64_t>(value), 0);
  if (isNew) entry->second = addSlot(value);
  return entry->second;
}

uint32_t ProgramBuilder::addOperation(OperatorType type, uint32_t a, uint32_t b) {
  // Equal numbers share a slot, so comparing slots is enough to spot a square, which then becomes
  // a plain product.
  if (type == OperatorType::kPower && b == addNumber(2))
    return addPlainOperation(OperatorType::kMultiply, a, a);
  if (mUseRadians || !isAngleFunction(type)) return addPlainOperation(type, a, b);
  if (isInverseAngleFunction(type))
    return addPlainOperation(OperatorType::kMultiply, addPlainOperation(type, a, b),
                             addNumber(kDegreesPerRadian));
  // The functions work in radians: 30 becomes about 0.5236, whose sine is 0.5. The sine and cosine
  // of one operand share this conversion.
  const uint32_t angle =
      addPlainOperation(OperatorType::kMultiply, a, addNumber(kRadiansPerDegree));
  return addPlainOperation(type, angle, angle);
}

uint32_t ProgramBuilder::addPlainOperation(OperatorType type, uint32_t a, uint32_t b) {
  // Operand order is part of the key, so a + b and b + a get separate slots.
  const auto [entry, isNew] = mResults.try_emplace({type, a, b}, 0);
  if (isNew) {
    entry->second = addSlot(0);
    mProgram.mOperations.push_back({type, a, b, entry->second});
  }
  return entry->second;
}

}  // namespace qoranalysis
