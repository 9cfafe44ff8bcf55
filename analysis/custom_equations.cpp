/*
 * Turns typed equations into handles, by which they are later shown, evaluated and fitted. Parsing
 * builds a tree, numbers its coefficients, derives it by each one and compiles both into programs,
 * which are kept in one table shared by all functions here. Evaluation and fitting run a program,
 * while the text and the trig test come from the tree. A handle has to come from a successful
 * parse and works until it is released.
 */
#include "analysis/custom_equations.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <memory>

#include "analysis/custom_fit.h"
#include "analysis/expression.h"
#include "analysis/program.h"
#include "src/platform/Unicode.h"

namespace qoranalysis {
namespace {

// Both programs are built at parse time, so a change between radians and degrees needs no new
// parse.
struct EquationInfo {
  Node::Ptr root;
  std::vector<std::string> coefficientNames;
  Program inRadians;
  Program inDegrees;

  Program& program(bool useRadians) { return useRadians ? inRadians : inDegrees; }
};

// A handle is an index. Released ones are null.
std::vector<std::unique_ptr<EquationInfo>> equations;

// Null for a released handle as well as for one beyond the table, so one test covers both.
EquationInfo* equationOf(size_t handle) {
  return handle < equations.size() ? equations[handle].get() : nullptr;
}

// Fills the first released place before the table grows: with 0, 1 and 2 in use and 1 released,
// the next equation gets 1. An old copy of a released handle may therefore come to mean another
// equation.
size_t store(std::unique_ptr<EquationInfo> equation) {
  const auto free = std::find(equations.begin(), equations.end(), nullptr);
  const auto place = free != equations.end() ? free : equations.insert(free, nullptr);
  *place = std::move(equation);
  return static_cast<size_t>(place - equations.begin());
}

// The handle with all bits set lies beyond any index of the table, so using it by mistake finds no
// equation.
QORAnalysis_ParseResult parseError(QORAnalysis_Status status, int position = -1) {
  return {status, position, ~uint64_t{0}};
}

QORAnalysis_ParseResult parse(std::string_view text, std::string_view variable, bool debug) {
  const int badCharacter = getFirstBadCharPosition(text);
  if (badCharacter >= 0) return parseError(QORANALYSIS_ERR_BAD_CHARACTER, badCharacter);
  int position = -1;
  const Node::Ptr root = buildTree(text, variable, &position, debug);
  if (!root) return parseError(QORANALYSIS_ERR_PARSE, position);

  std::vector<std::string> names;
  root->getCoefficientNames(names);
  // QORAnalysis_custom_eval relies on this limit for the size of its array.
  if (names.size() > QORANALYSIS_MAX_COEFFICIENTS)
    return parseError(QORANALYSIS_ERR_TOO_MANY_COEFFICIENTS);
  if (names.empty()) return parseError(QORANALYSIS_ERR_MISSING_COEFFICIENT);
  if (!root->usesVariable()) return parseError(QORANALYSIS_ERR_MISSING_X);
  // Ties each coefficient to its index in the list of names, the same index by which the
  // derivatives are asked for next.
  root->setArrayPos(names);

  std::vector<Node::Ptr> derivatives;
  for (size_t i = 0; i < names.size(); ++i)
    derivatives.push_back(getDerivativeTree(root, static_cast<int>(i)));
  const size_t handle = store(std::make_unique<EquationInfo>(
      EquationInfo{root, std::move(names), Program(*root, derivatives, true),
                   Program(*root, derivatives, false)}));
  return {QORANALYSIS_ERR_NO_ERROR, -1, handle};
}

// Copies as many whole UTF-8 characters as fit into `room` bytes, and a zero.
void copyCharacters(std::string_view text, size_t room, char* out) {
  // The zero comes on top of the room, so the caller's buffer needs one byte more: 12 for a name,
  // 256 for an equation.
  const size_t length = qor::Utf8Prefix(text, room).copy(out, room);
  out[length] = '\0';
}

}  // namespace

size_t getCustomNumCoefficients(size_t handle) {
  const EquationInfo* equation = equationOf(handle);
  return equation ? equation->coefficientNames.size() : 0;
}

std::string coefficientName(size_t handle, std::string_view variableText, size_t index) {
  const std::vector<std::string>& names = equationOf(handle)->coefficientNames;
  std::string name = names[index];
  if (name != variableText) return name;
  // Adds the index until the name is unique. If the coefficient at index 1 is x and so is the
  // variable, it becomes x1, or x11 where x1 is taken.
  do {
    name += std::to_string(index);
  } while (std::find(names.begin(), names.end(), name) != names.end());
  return name;
}

std::string prettyEquation(size_t handle, std::string_view variableText, bool compact) {
  std::vector<std::string> names;
  for (size_t i = 0; i < getCustomNumCoefficients(handle); ++i)
    names.push_back(coefficientName(handle, variableText, i));
  return equationOf(handle)->root->toString({compact, names, variableText});
}

CurveFit fitEquation(PointsView points, std::span<const double> w, const double* guesses,
                     size_t handle, bool useRadians) {
  EquationInfo* equation = equationOf(handle);
  if (!equation) return {QORANALYSIS_ERR_BAD_HANDLE, 0, {}, {}};
  Program& program = equation->program(useRadians);
  // The bound function holds only a pointer to the program, so the equation must not be released
  // before the fit returns.
  return custom_fit_fit(
      points, w, guesses,
      {std::bind_front(&Program::evaluate, &program), equation->coefficientNames.size(),
       program.linearCoefficients(), useRadians ? 2 * kPi : 360});
}

}  // namespace qoranalysis

using qoranalysis::copyCharacters;
using qoranalysis::equationOf;

QORAnalysis_ParseResult QORAnalysis_parseEquation(const char* equation, const char* variable,
                                                  bool debug) {
  try {
    return qoranalysis::parse(equation, variable, debug);
  } catch (const std::exception&) {
    return qoranalysis::parseError(QORANALYSIS_ERR_EXCEPTION);
  }
}

int QORAnalysis_releaseHandle(size_t handle) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  // Empties the place but keeps it, since erasing it would shift all later handles.
  qoranalysis::equations[handle].reset();
  return QORANALYSIS_ERR_NO_ERROR;
}

int QORAnalysis_getCoefficientName(size_t handle, const char* variableText, size_t index, bool,
                                   char* out) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  if (index >= qoranalysis::getCustomNumCoefficients(handle))
    return QORANALYSIS_ERR_BAD_COEFFICIENT_INDEX;
  copyCharacters(qoranalysis::coefficientName(handle, variableText, index), 11, out);
  return QORANALYSIS_ERR_NO_ERROR;
}

int QORAnalysis_getPrettyEquation(size_t handle, const char* variableText, bool compact, bool,
                                  char* out) {
  if (!equationOf(handle)) return QORANALYSIS_ERR_BAD_HANDLE;
  copyCharacters(qoranalysis::prettyEquation(handle, variableText, compact), 255, out);
  return QORANALYSIS_ERR_NO_ERROR;
}

double QORAnalysis_custom_eval(const double* coefficients, long count, size_t handle,
                               bool useRadians, bool, double x) {
  qoranalysis::EquationInfo* equation = equationOf(handle);
  if (!equation) return NAN;
  // Coefficients that the caller leaves out count as 0 and surplus ones are ignored. A negative
  // count is taken as none, as the cast would make it huge.
  double all[QORANALYSIS_MAX_COEFFICIENTS] = {};
  const size_t given = count > 0 ? static_cast<size_t>(count) : 0;
  std::copy_n(coefficients, std::min(given, equation->coefficientNames.size()), all);
  return equation->program(useRadians).value(all, x);
}

bool QORAnalysis_isTrig(size_t handle) {
  const qoranalysis::EquationInfo* equation = equationOf(handle);
  return equation && equation->root->isTrig();
}
