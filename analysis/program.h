#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "analysis/least_squares.h"
#include "analysis/numeric.h"
#include "analysis/tokenizer.h"

// Equations compiled into a flat list of operations. Values that an equation and its derivatives
// have in common are worked out once.
namespace qoranalysis {

class Node;

// The operator's value, angles in radians. One-operand operators ignore b.
double applyOperator(OperatorType type, double a, double b);

// Works out one equation and its derivatives. Holds the memory it works in, so one thread uses it
// at a time.
class Program {
 public:
  // `derivatives` holds one tree for each coefficient.
  Program(const Node& root, std::span<const std::shared_ptr<Node>> derivatives, bool useRadians);

  double value(const double* coefficients, double x);

  // The values, and the derivatives if they are asked for, at every x. A derivative that isn't
  // finite is 0: x^B has a value at x = 0, but the rule for its derivative has none there.
  void evaluate(const double* coefficients, std::span<const double> x, ModelOutput out);

  // Coefficients of which the value is a linear function while the others are held, such as the A
  // and C of A*exp(B*x)+C.
  std::vector<size_t> linearCoefficients() const;

 private:
  friend class ProgramBuilder;

  struct Operation {
    OperatorType type;
    uint32_t a;
    uint32_t b;
    uint32_t result;
  };

  // Each operation is done for this many points in turn.
  static constexpr size_t kBlock = 128;

  double* block(size_t slot) { return &mBlocks[slot * kBlock]; }
  void run(const Operation& operation, size_t count);

  size_t mCoefficientCount;
  // The coefficients, the variable, then numbers and results as they were first needed.
  std::vector<double> mSlots;
  std::vector<double> mBlocks;  // kBlock values for each slot
  std::vector<Operation> mOperations;
  size_t mValueEnd = 0;  // the operations that the value alone needs come first
  uint32_t mValueSlot = 0;
  std::vector<uint32_t> mGradientSlots;
};

// Collects a program's operations while trees are compiled. Slots are handed out once for each
// different operation and number.
class ProgramBuilder {
 public:
  ProgramBuilder(Program& program, bool useRadians) : mProgram(program), mUseRadians(useRadians) {}

  bool useRadians() const { return mUseRadians; }
  uint32_t compile(const Node& node);

  uint32_t coefficient(int index) const { return static_cast<uint32_t>(index); }
  uint32_t variable() const { return static_cast<uint32_t>(mProgram.mCoefficientCount); }
  uint32_t addNumber(double value);
  uint32_t addOperation(OperatorType type, uint32_t a, uint32_t b);

 private:
  uint32_t addSlot(double value);
  uint32_t addPlainOperation(OperatorType type, uint32_t a, uint32_t b);

  Program& mProgram;
  const bool mUseRadians;
  std::unordered_map<const Node*, uint32_t> mCompiled;
  std::unordered_map<uint64_t, uint32_t> mNumbers;  // by their bits
  std::map<std::tuple<OperatorType, uint32_t, uint32_t>, uint32_t> mResults;
};

}  // namespace qoranalysis
