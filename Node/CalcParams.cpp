/*
 * Reads the client's description of a calculated column into members, which CopyTo later writes
 * into a group's parameters. The equation type is read first, because it decides whether groups
 * and coefficients are demanded and whether a formula is needed. A built-in equation without
 * formula text takes its inputs from the client's group list, while a parsed formula replaces that
 * list with the columns found in its expression. A failed check throws out of the constructor, so
 * CopyTo never works on a half-read equation.
 */
#include "Node/CalcParams.h"

#include <stdexcept>

#include "src/calc/Expression_App.h"
#include "src/calc/Expression_Package.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/sensors/CalcColumnInfo.h"

std::string CalcParams::GetErrorDescription(Error error) {
  switch (error) {
    case Error::kMissingParameters:
      return "Calc-column: missing required parameters.";
    case Error::kInvalidEquationType:
      return "Calc-column: invalid or missing eq type.";
    case Error::kInvalidGroups:
      return "Calc-column: invalid groups.";
    case Error::kInvalidCoefficients:
      return "Calc-column: invalid coefficients.";
    case Error::kInvalidExpression:
      return "Calc-column: invalid custom expression.";
  }
  return "Calc-column: unknown error.";
}

CalcParams::CalcParams(const pp::Var& params) {
  const pp::VarDictionary dictionary(params);
  const pp::Var name = dictionary.Get("calcEquation");
  if (!name.is_string()) throw Error::kMissingParameters;
  mEquation = qor::GetEqTypeFromFunctionName(name.AsString(), true);
  if (mEquation == kQorUdmEqNone) throw Error::kInvalidEquationType;

  const bool hasFormula = dictionary.HasKey("calcCustomEq");
  const pp::VarDictionary formula(dictionary.Get("calcCustomEq"));
  const std::string text = formula.Get("equStr").AsString();

  if (mEquation != kQorUdmEqCustom) {
    const pp::Var groups = dictionary.Get("calcDependentGroups");
    const pp::Var coefficients = dictionary.Get("calcCoefficients");
    // A text makes the groups optional, as ReadFormula can derive the inputs from the expression.
    // The coefficients are demanded either way.
    if (!coefficients.is_array() || (text.empty() && !groups.is_array()))
      throw Error::kMissingParameters;
    if (text.empty()) ReadGroups(groups);
    ReadCoefficients(coefficients);
    // kCenterOfMass goes on to the formula even without a text, so the groups just read may still
    // be replaced below.
    if (text.empty() && mEquation != qor::CalcStoreEq::kCenterOfMass) {
      mFormulaFromType = true;
      return;
    }
  }
  // A custom equation without "calcCustomEq" ends here, with no text, no expression and
  // mFormulaFromType still false.
  if (!hasFormula) return;
  mText = text;
  ReadFormula(formula.Get("parsed"));
}

void CalcParams::ReadGroups(const pp::Var& groups) {
  const pp::VarArray array(groups);
  for (uint32_t i = 0; i < array.GetLength(); ++i) {
    const pp::Var id = array.Get(i);
    if (!id.is_int()) throw Error::kInvalidGroups;
    mDependentGroups.push_back(static_cast<uint32_t>(id.AsInt()));
  }
}

void CalcParams::ReadCoefficients(const pp::Var& coefficients) {
  const pp::VarArray array(coefficients);
  for (uint32_t i = 0; i < array.GetLength(); ++i) {
    const pp::Var value = array.Get(i);
    if (!value.is_number()) throw Error::kInvalidCoefficients;
    mCoefficients.push_back(value.AsDouble());
  }
}

void CalcParams::ReadFormula(const pp::Var& parsed) {
  if (!parsed.is_dictionary()) {
    mFormulaFromType = true;
    return;
  }
  try {
    mExpression = qor::ExpressionHelpers::ConvertExpression(parsed);
  } catch (const std::out_of_range& e) {
    // The two exception types are siblings, so a handler for std::invalid_argument would miss
    // std::out_of_range. The message is kept.
    throw std::invalid_argument(e.what());
  }
  if (mExpression.IsEmpty()) throw Error::kInvalidExpression;
  ExpressionPackage package;
  // An unknown function, a missing argument, operators without operands: it could never be
  // computed.
  if (package.SetExpression(mExpression)) throw Error::kInvalidExpression;
  // Overwrites whatever ReadGroups stored. It has to follow SetExpression, which gives the package
  // the expression whose columns are asked for here.
  mDependentGroups = qor::DataWorld::InputsByPlace(mEquation, package.GetOrderedColumnIds());
}

void CalcParams::CopyTo(qor::DataGroupParams& group) const {
  group.calcEquation = mEquation;
  group.calcDependentGroups = mDependentGroups;
  group.calcCoefficients = mCoefficients;
  group.expression = mExpression;
  group.calcCustomEquation = mText;
  group.calcCustomEqNeedsParsing = mFormulaFromType;
}
