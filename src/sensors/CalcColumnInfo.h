#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "document/qor_udm_core.h"
#include "src/host/DisplayFormat.h"

namespace qor {

// A calculated column that comes with a sensor, such as a heart rate: what it is computed from and
// how it is shown. Complete when it is handed on, and only read from then on.
struct CalcColumnInfo {
  QorUdmEqType eqType = kQorUdmEqNone;
  std::string id;  // names the column for others that are computed from it
  // A plain name, such as "beatsPerMinute", or a formula in which "%T", "%sID" and "%cc1" stand for
  // columns, such as "log(100/%sID)".
  std::string functionName;
  std::string name;
  std::string units;
  ScaleModeType scaleMode = ScaleModeType::kScaleToFit;
  std::vector<double> coefficients;
  // What the equation takes, in this order: "TIME" or "c_TIME", or the id of a sensor or of another
  // such column.
  std::vector<std::string> dependents;
  Range range;
  Precision precision;
  double SMAXY = 0.0;
  bool plotted = false;
  bool metered = false;
  bool replaceDependent = false;
  bool pointSymbols = false;
  bool connectLines = true;
  std::string color = "auto";

  // Fills positions before `index` with empty ids; a negative index changes nothing.
  void SetColumnId(int index, const std::string& id);

  // The formula over the columns of these groups, one for each dependent. A column that is missing
  // becomes "" in it, so that compiling it reports the fault; group id 0 stands for none.
  std::string GetExpressionStr(const std::vector<uint32_t>& groupIds) const;

  // ---- offered, but not called here

  // Fills positions as SetColumnId does, with 0.
  void SetCoeff(int index, double value);

 private:
  std::string EquationFunctionName() const;
};

// Clients and sensor maps name equations by these names. With `useAutoTable` an equation that
// sensors bring comes before the general one of the same name. An unknown name is kQorUdmEqNone.
QorUdmEqType GetEqTypeFromFunctionName(const std::string& name, bool useAutoTable);

// Empty for a type without a name.
std::string GetFunctionNameFromEqType(QorUdmEqType type);

}  // namespace qor
