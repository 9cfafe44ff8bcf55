/*
 * Turns the text of an equation into a simplified tree, differentiates such trees, and prints or
 * compiles them. buildTree passes the text through the tokenizer and the parenthesis check to
 * TreeBuilder; simplifyTree then rebuilds the result from the leaves up with makeSimplified, which
 * works out numbers and applies the identities. getDerivativeTree fills an operator's parsed
 * template with the operands and their derivatives, and simplifies in the same way. Coefficients
 * must be numbered with setArrayPos before a tree is differentiated or compiled, since both go by
 * number and not by name.
 */
#include "analysis/expression.h"

#include <algorithm>
#include <cstdio>

#include "analysis/program.h"
#include "src/platform/Numbers.h"

namespace qoranalysis {
namespace {

const NodeNumber* asNumber(const Node::Ptr& node) {
  return dynamic_cast<const NodeNumber*>(node.get());
}

// The comparison is exact, and a named constant counts by its value like a literal.
bool isNumber(const Node::Ptr& node, double value) {
  const NodeNumber* number = asNumber(node);
  return number && number->value == value;
}

// Named constants are left out, so makeSimplified doesn't fold a product with one and its name
// still shows in print.
bool isLiteral(const Node::Ptr& node) {
  const NodeNumber* number = asNumber(node);
  return number && number->constantIndex < 0;
}

// Builds the tree of a token sequence with a stack of operands and a stack of operators.
class TreeBuilder {
 public:
  // Serves for one equation: nothing empties the stacks afterwards, and the name is only a view of
  // the caller's text.
  explicit TreeBuilder(std::string_view variable) : mVariable(variable) {}

  // -1, or the index of the offending token.
  int TokensToTree(const std::vector<Token>& tokens, Node::Ptr* root) {
    for (const Token& token : tokens) {
      if (!addToken(token)) return mError;
    }
    while (!mOperators.empty())
      if (!reduce()) return mError;
    // An empty equation leaves no operand, and two values with no operator between them leave two.
    // Neither has a token to blame, so the first is named.
    if (mOperands.size() != 1) return 0;
    *root = mOperands.back();
    return -1;
  }

 private:
  bool addToken(const Token& token) {
    switch (token.tokenType) {
      case Token::Number:
      case Token::Constant:
        mOperands.push_back(
            std::make_shared<NodeNumber>(token.position, token.value, token.constantIndex));
        return true;
      case Token::Coefficient:
        // Coefficients get their numbers later, from setArrayPos; just the variable is known by
        // now.
        mOperands.push_back(std::make_shared<NodeCoefficient>(
            token.position, token.text,
            token.text == mVariable ? NodeCoefficient::kVariable : NodeCoefficient::kNotNumbered));
        return true;
      case Token::Operator:
        // Whatever binds at least as tightly as the new operator has its operands complete and
        // must become one operand first.
        while (!mOperators.empty() && reducesBefore(token))
          if (!reduce()) return false;
        // The loop has stopped at the matching "(", which goes without making a node. A function
        // before it stays on the stack for a later token or the end to reduce.
        if (token.isOperator(OperatorType::kClose) && !mOperators.empty())
          mOperators.pop_back();  // its "("
        else
          mOperators.push_back(&token);
        return true;
      case Token::Unknown:
        break;
    }
    mError = token.position;
    return false;
  }

  bool reducesBefore(const Token& token) const {
    const OperatorType top = mOperators.back()->operatorType;
    // An open parenthesis shields what is below it until its partner comes, and a new one can't
    // complete an operand of the operator before it.
    if (top == OperatorType::kOpen || token.operatorType == OperatorType::kOpen) return false;
    if (token.operatorType == OperatorType::kClose) return true;
    // A sign belongs to the exponent behind it: 2^-x.
    if (top == OperatorType::kPower && token.operatorType == OperatorType::kNegate) return false;
    // Equal precedence reduces too, which groups from the left: at the second minus of a - b - c,
    // a - b is already made into one operand.
    return infoOf(top).precedence >= infoOf(token.operatorType).precedence;
  }

  // Turns the top operator and its operands into one operand. An operator stands between its two
  // operands or before its only one; anything else is an error at the operator.
  bool reduce() {
    const Token& token = *mOperators.back();
    mOperators.pop_back();
    mError = token.position;
    // Too few operands, as in a lone "+", must be caught before the stack is popped.
    const size_t count = static_cast<size_t>(infoOf(token.operatorType).operands);
    if (mOperands.size() < count) return false;
    Node::Ptr second;
    if (count == 2) {
      second = std::move(mOperands.back());
      mOperands.pop_back();
    }
    Node::Ptr first = std::move(mOperands.back());
    mOperands.pop_back();
    // The stacks alone would accept "2 3 +". Here the operands have positions 0 and 1 and the
    // operator 2, so 2 <= 1 fails and the "+" is reported.
    const bool inOrder =
        second ? first->position <= token.position && token.position <= second->position
               : token.position <= first->position;
    if (!inOrder) return false;
    mOperands.push_back(std::make_shared<NodeOperator>(token.position, token.operatorType,
                                                       std::move(first), std::move(second)));
    return true;
  }

  std::string_view mVariable;
  std::vector<Node::Ptr> mOperands;
  // Points into the vector given to TokensToTree, which must outlive the run.
  std::vector<const Token*> mOperators;
  // Set by reduce before it knows the outcome, so it means something only after a false.
  int mError = 0;
};

// Children come first, so that a number worked out below can trigger a rule above: in x * (3 - 2)
// the bracket becomes 1 and the product x. Operators are made anew because their children are
// const; leaves are shared.
Node::Ptr simplifyTree(const Node::Ptr& node) {
  const auto* op = dynamic_cast<const NodeOperator*>(node.get());
  if (!op) return node;
  return makeSimplified(op->position, op->operatorType, simplifyTree(op->child[0]),
                        op->child[1] ? simplifyTree(op->child[1]) : nullptr);
}

Node::Ptr negated(int position, Node::Ptr operand) {
  return makeSimplified(position, OperatorType::kNegate, std::move(operand), nullptr);
}

// The rules of the two-operand operators; null when none applies.
Node::Ptr applyIdentity(int position, OperatorType type, const Node::Ptr& a, const Node::Ptr& b) {
  // Gives the new number the operator's position, where the cases below that return an operand
  // keep that operand's own.
  const auto number = [&](double value) { return std::make_shared<NodeNumber>(position, value); };
  switch (type) {
    case OperatorType::kAdd:
      if (isNumber(a, 0)) return b;
      if (isNumber(b, 0)) return a;
      break;
    case OperatorType::kSubtract:
      if (isNumber(a, 0)) return negated(position, b);
      if (isNumber(b, 0)) return a;
      break;
    case OperatorType::kMultiply:
      // The other operand is dropped whole. A coefficient that occurs nowhere else is then gone
      // from the tree, and getCoefficientNames won't list it.
      if (isNumber(a, 0)) return a;
      if (isNumber(a, 1)) return b;
      if (isNumber(a, -1)) return negated(position, b);
      if (isNumber(b, 0)) return b;
      if (isNumber(b, 1)) return a;
      if (isNumber(b, -1)) return negated(position, a);
      break;
    case OperatorType::kDivide:
      if (isNumber(a, 0)) return number(0);
      if (isNumber(b, 1)) return a;
      break;
    case OperatorType::kPower:
      if (isNumber(a, 1)) return a;
      if (isNumber(b, 1)) return a;
      if (isNumber(a, 0)) return number(0);
      if (isNumber(b, 0)) return number(1);
      break;
    default:
      break;
  }
  return nullptr;
}

// A factor that the derivative of an angle function needs in degrees only. It doesn't show.
class NodeDegreeFactor : public Node {
 public:
  // Takes the operand's position, as it stands in its place. The factor is for degrees; compile
  // leaves it out for radians.
  NodeDegreeFactor(Ptr operand, double factor)
      : Node(operand->position), mOperand(std::move(operand)), mFactor(factor) {}
  void print(const NodeOperator* parent, int childIndex, const PrintStyle& style,
             std::string& out) const override {
    mOperand->print(parent, childIndex, style, out);
  }
  bool usesVariable() const override { return mOperand->usesVariable(); }
  // True even if no angle function is left in the operand, because the factor itself depends on
  // the unit.
  bool isTrig() const override { return true; }
  uint32_t compile(ProgramBuilder& program) const override {
    // The unit is known only now, so one derivative tree serves both. In radians the operand's
    // slot is handed on and no operation is added.
    const uint32_t operand = program.compile(*mOperand);
    if (program.useRadians()) return operand;
    return program.addOperation(OperatorType::kMultiply, operand, program.addNumber(mFactor));
  }

 private:
  const Ptr mOperand;
  const double mFactor;
};

// The parsed derivative templates, one for each operator.
const Node::Ptr& derivativeTemplate(OperatorType type) {
  // Parsed once, at the first call. The list is indexed by operator type, so operatorInfo must
  // keep the order of OperatorType.
  static const std::vector<Node::Ptr> templates = [] {
    std::vector<Node::Ptr> trees;
    for (const OperatorInfo& info : operatorInfo)
      trees.push_back(info.derivative.empty() ? nullptr
                                              : buildTree(info.derivative, "x", nullptr, false));
    return trees;
  }();
  return templates[static_cast<size_t>(type)];
}

// What stands for $A, $A', $B and $B' in a template.
struct Operands {
  Node::Ptr value[2];
  Node::Ptr derivative[2];
};

// Puts the operands in place of the template's names and simplifies on the way up. The subtrees
// are shared, not copied, even where a name occurs twice.
Node::Ptr substitute(const Node::Ptr& tree, const Operands& operands) {
  if (const auto* name = dynamic_cast<const NodeCoefficient*>(tree.get())) {
    // The second character picks the operand and a third one its derivative: "$B'" has three, so
    // it becomes derivative[1].
    const size_t operand = name->name[1] == 'A' ? 0 : 1;
    return name->name.size() > 2 ? operands.derivative[operand] : operands.value[operand];
  }
  const auto* op = dynamic_cast<const NodeOperator*>(tree.get());
  if (!op) return tree;
  return makeSimplified(op->position, op->operatorType, substitute(op->child[0], operands),
                        op->child[1] ? substitute(op->child[1], operands) : nullptr);
}

}  // namespace

std::string Node::toString(const PrintStyle& style) const {
  std::string text;
  print(nullptr, 0, style, text);
  return text;
}

void NodeNumber::print(const NodeOperator*, int, const PrintStyle&, std::string& out) const {
  if (constantIndex >= 0)
    out += constantInfo[static_cast<size_t>(constantIndex)].name;
  else
    qor::AppendDouble(out, value, 6);
}

uint32_t NodeNumber::compile(ProgramBuilder& program) const {
  return program.addNumber(value);
}

void NodeCoefficient::print(const NodeOperator*, int, const PrintStyle& style,
                            std::string& out) const {
  if (index == kVariable && !style.variable.empty())
    out += style.variable;
  else if (index >= 0 && !style.coefficients.empty())
    out += style.coefficients[static_cast<size_t>(index)];
  else
    out += name;
}

void NodeCoefficient::getCoefficientNames(std::vector<std::string>& names) const {
  // The order of first occurrence becomes the numbering when the list is passed to setArrayPos: B
  // * x + A gives B the number 0 and A the number 1.
  if (index != kVariable && std::find(names.begin(), names.end(), name) == names.end())
    names.push_back(name);
}

void NodeCoefficient::setArrayPos(std::span<const std::string> names) {
  if (index == kVariable) return;
  const auto found = std::find(names.begin(), names.end(), name);
  // A name that isn't in the list keeps the number it had.
  if (found != names.end()) index = static_cast<int>(found - names.begin());
}

uint32_t NodeCoefficient::compile(ProgramBuilder& program) const {
  // A coefficient must have its number by now; kNotNumbered is no valid index.
  return index == kVariable ? program.variable() : program.coefficient(index);
}

NodeOperator::NodeOperator(int position, OperatorType type, Ptr first, Ptr second)
    : Node(position), operatorType(type), child{std::move(first), std::move(second)} {}

void NodeOperator::print(const NodeOperator* parent, int childIndex, const PrintStyle& style,
                         std::string& out) const {
  const OperatorInfo& info = infoOf(operatorType);
  if (operatorType == OperatorType::kNegate) {
    out += '-';
    child[0]->print(this, 0, style, out);
    return;
  }
  if (!child[1]) {
    out += info.symbol;
    out += '(';
    // Without a parent the argument gets no parentheses of its own, as the function's already
    // enclose it.
    child[0]->print(nullptr, 0, style, out);
    out += ')';
    return;
  }

  bool parentheses = false;
  if (parent) {
    const int outer = infoOf(parent->operatorType).precedence;
    // With equal precedence only the right side of a minus or a division needs them: a - (b - c)
    // differs from a - b - c, while (a - b) - c doesn't.
    parentheses = outer > info.precedence || (outer == info.precedence && childIndex == 1 &&
                                              (parent->operatorType == OperatorType::kSubtract ||
                                               parent->operatorType == OperatorType::kDivide));
  }
  const auto* right = dynamic_cast<const NodeCoefficient*>(child[1].get());
  const auto* left = dynamic_cast<const NodeCoefficient*>(child[0].get());
  // Only a number or a numbered coefficient directly before the variable loses its sign, as in 2x
  // or Bx. x * B and x * x keep theirs.
  const bool juxtaposed = style.compact && operatorType == OperatorType::kMultiply && right &&
                          right->index == NodeCoefficient::kVariable &&
                          (asNumber(child[0]) || (left && left->index >= 0));

  if (parentheses) out += '(';
  child[0]->print(this, 0, style, out);
  if (!juxtaposed) {
    if (!style.compact) out += ' ';
    out += info.symbol;
    if (!style.compact) out += ' ';
  }
  child[1]->print(this, 1, style, out);
  if (parentheses) out += ')';
}

bool NodeOperator::isTrig() const {
  return isAngleFunction(operatorType) || child[0]->isTrig() || (child[1] && child[1]->isTrig());
}

void NodeOperator::getCoefficientNames(std::vector<std::string>& names) const {
  for (const Ptr& node : child)
    if (node) node->getCoefficientNames(names);
}

void NodeOperator::setArrayPos(std::span<const std::string> names) {
  for (const Ptr& node : child)
    if (node) node->setArrayPos(names);
}

bool NodeOperator::usesVariable() const {
  return child[0]->usesVariable() || (child[1] && child[1]->usesVariable());
}

uint32_t NodeOperator::compile(ProgramBuilder& program) const {
  const uint32_t first = program.compile(*child[0]);
  // An operation takes two slots, so an operator with one operand passes the same slot twice.
  const uint32_t second = child[1] ? program.compile(*child[1]) : first;
  return program.addOperation(operatorType, first, second);
}

Node::Ptr buildTree(std::string_view equation, std::string_view variable, int* errorPosition,
                    bool debug) {
  std::vector<Token> tokens;
  int error = stringToTokens(equation, variable, &tokens);
  if (debug)
    for (const Token& token : tokens) std::printf("%s\n", token.toString().c_str());
  // The limit is also the index of the first token too many. It is tested before a tree exists,
  // since building and walking a deep one is what it prevents.
  if (error < 0 && tokens.size() > kMaxTokens) error = kMaxTokens;
  if (error < 0) error = checkParentheses(tokens);
  Node::Ptr root;
  if (error < 0) error = TreeBuilder(variable).TokensToTree(tokens, &root);
  if (error < 0) return simplifyTree(root);
  // The parameter hides the function of the same name, hence the qualified call. It turns a
  // token's index into a place in the text.
  if (errorPosition) *errorPosition = qoranalysis::errorPosition(equation, tokens, error);
  return nullptr;
}

Node::Ptr makeSimplified(int position, OperatorType type, Node::Ptr first, Node::Ptr second) {
  // 2 * 3 becomes 6 here, but sin(0) stays, like other functions of angles.
  if (isLiteral(first) && (!second || isLiteral(second)) && !isAngleFunction(type)) {
    const double b = second ? asNumber(second)->value : 0;
    return std::make_shared<NodeNumber>(position, applyOperator(type, asNumber(first)->value, b));
  }
  // Only a named constant still gets here. Its negative is a plain number and prints as digits.
  if (type == OperatorType::kNegate && asNumber(first))
    return std::make_shared<NodeNumber>(position, -asNumber(first)->value);
  if (second)
    if (Node::Ptr simpler = applyIdentity(position, type, first, second)) return simpler;
  return std::make_shared<NodeOperator>(position, type, std::move(first), std::move(second));
}

// Applies the chain rule by recursion. For A * x with A numbered 0, the operands' derivatives are
// 1 and 0, and the product rule's 1 * x + A * 0 simplifies to x.
Node::Ptr getDerivativeTree(const Node::Ptr& node, int wrt) {
  const auto* op = dynamic_cast<const NodeOperator*>(node.get());
  if (!op) {
    const auto* name = dynamic_cast<const NodeCoefficient*>(node.get());
    // Numbers, the variable and other coefficients count as constant. Before setArrayPos no
    // coefficient would match a number from 0 up.
    return std::make_shared<NodeNumber>(node->position, name && name->index == wrt ? 1.0 : 0.0);
  }
  Operands operands;
  for (size_t i = 0; i < 2; ++i) {
    if (!op->child[i]) continue;
    operands.value[i] = op->child[i];
    operands.derivative[i] = getDerivativeTree(op->child[i], wrt);
  }
  Node::Ptr result = substitute(derivativeTemplate(op->operatorType), operands);
  // The templates hold for radians. In degrees, sin(A) changes by cos(A) times pi / 180 for each
  // degree, and an inverse function's result grows by 180 / pi instead.
  if (!isAngleFunction(op->operatorType) || asNumber(result)) return result;
  return std::make_shared<NodeDegreeFactor>(
      std::move(result),
      isInverseAngleFunction(op->operatorType) ? kDegreesPerRadian : kRadiansPerDegree);
}

}  // namespace qoranalysis
