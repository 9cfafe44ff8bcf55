#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "src/dataworld/DataGroupParams.h"
#include "src/host/Var.h"

// The equation of a calculated column as the client describes it: "calcEquation", "calcCustomEq",
// "calcDependentGroups" and "calcCoefficients".
class CalcParams {
 public:
  // Deliberately no std::exception: only who knows this reader catches it.
  enum class Error : int {
    kMissingParameters = 0,
    kInvalidEquationType = 1,
    kInvalidGroups = 2,
    kInvalidCoefficients = 3,
    kInvalidExpression = 4,
  };
  static std::string GetErrorDescription(Error error);

  // Throws an Error or, for a number in the formula that can't be read, std::invalid_argument.
  explicit CalcParams(const pp::Var& params);

  // Writes the equation, and nothing else.
  void CopyTo(qor::DataGroupParams& group) const;

 private:
  void ReadGroups(const pp::Var& groups);
  void ReadCoefficients(const pp::Var& coefficients);
  void ReadFormula(const pp::Var& parsed);

  QorUdmEqType mEquation;
  std::vector<uint32_t> mDependentGroups;
  std::vector<double> mCoefficients;
  qor::Expression mExpression;
  std::string mText;
  bool mFormulaFromType = false;  // there is no usable formula: the type gives one
};
