#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "analysis/tokenizer.h"

// A typed equation as a tree of numbers, names and operators: building, simplifying,
// differentiating and printing. Its values come from the program that it is compiled into.
namespace qoranalysis {

class NodeOperator;
class ProgramBuilder;

// How names are shown. Without texts, each name prints as it was typed.
struct PrintStyle {
  bool compact = false;                       // "A*sin(Bx+C)" in place of "A * sin(B * x + C)"
  std::span<const std::string> coefficients;  // by number
  std::string_view variable;
};

// A node never changes once its coefficients are numbered: from then on trees share subtrees.
class Node {
 public:
  using Ptr = std::shared_ptr<Node>;

  explicit Node(int position) : position(position) {}
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;
  virtual ~Node() = default;

  // Appends the printed form of the node as the operand `childIndex` of `parent`.
  virtual void print(const NodeOperator* parent, int childIndex, const PrintStyle& style,
                     std::string& out) const = 0;
  std::string toString(const PrintStyle& style = {}) const;

  // True when the value depends on the angle unit.
  virtual bool isTrig() const { return false; }

  // Appends the names of the coefficients that the list doesn't hold yet, left to right.
  virtual void getCoefficientNames(std::vector<std::string>&) const {}

  // Gives each coefficient its place in `names` as its number.
  virtual void setArrayPos(std::span<const std::string>) {}

  virtual bool usesVariable() const { return false; }

  // Adds the node's value to the program and returns the slot that will hold it.
  virtual uint32_t compile(ProgramBuilder& program) const = 0;

  const int position;  // of the token that it was made from
};

class NodeNumber : public Node {
 public:
  NodeNumber(int position, double value, int constantIndex = -1)
      : Node(position), value(value), constantIndex(constantIndex) {}
  void print(const NodeOperator*, int, const PrintStyle&, std::string& out) const override;
  uint32_t compile(ProgramBuilder& program) const override;

  const double value;
  const int constantIndex;  // of a named constant; -1 for a literal
};

class NodeCoefficient : public Node {
 public:
  static constexpr int kVariable = -1;
  static constexpr int kNotNumbered = -2;

  NodeCoefficient(int position, std::string_view name, int index)
      : Node(position), name(name), index(index) {}
  void print(const NodeOperator*, int, const PrintStyle& style, std::string& out) const override;
  void getCoefficientNames(std::vector<std::string>& names) const override;
  void setArrayPos(std::span<const std::string> names) override;
  bool usesVariable() const override { return index == kVariable; }
  uint32_t compile(ProgramBuilder& program) const override;

  const std::string name;
  int index;  // the coefficient's number, or one of the above
};

class NodeOperator : public Node {
 public:
  NodeOperator(int position, OperatorType type, Ptr first, Ptr second);
  void print(const NodeOperator* parent, int childIndex, const PrintStyle& style,
             std::string& out) const override;
  bool isTrig() const override;
  void getCoefficientNames(std::vector<std::string>& names) const override;
  void setArrayPos(std::span<const std::string> names) override;
  bool usesVariable() const override;
  uint32_t compile(ProgramBuilder& program) const override;

  const OperatorType operatorType;
  const Ptr child[2];  // the second is null for functions and negations
};

// Longer equations are refused. Nobody types one; its tree, which is walked by recursion, could
// overflow the stack, and its fit would take minutes.
inline constexpr int kMaxTokens = 1000;

// Parses and simplifies an equation. Returns null for one that doesn't parse and, when asked, the
// place just past the fault. `debug` writes the tokens to standard output.
Node::Ptr buildTree(std::string_view equation, std::string_view variable, int* errorPosition,
                    bool debug);

// The operator's node, or what it simplifies to: numbers are worked out and the identities of 0, 1
// and -1 are used. Functions of angles stay, because the angle unit isn't known yet.
Node::Ptr makeSimplified(int position, OperatorType type, Node::Ptr first, Node::Ptr second);

// The simplified partial derivative with respect to the coefficient numbered `wrt`.
Node::Ptr getDerivativeTree(const Node::Ptr& node, int wrt);

}  // namespace qoranalysis
