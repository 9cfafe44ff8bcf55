// The formula texts of the built-in equations.

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string_view>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

// In a text X, Y and Z stand for the groups and A to E for the coefficients. No function name
// contains one of these letters with a % before it.
struct Formula {
  // The number of the equation type, by which both lookups find the row.
  uint32_t type;
  // How many groups the text names. MakeExpression accepts more than this, while InputsByPlace
  // wants exactly this many.
  size_t groups;
  size_t coefficients;
  // Its letters must stay within the two counts, because Fill uses them as indexes without a check
  // of its own.
  std::string_view text;
};

// The rows are searched from the top by type, so their order does not matter, but a type may
// appear only once to have an effect. Several types may share a text, as 48 and 51 do. The letters
// need not come in alphabetical order, as 57 shows, but each group letter must appear exactly
// once, since InputsByPlace takes one input for each mark.
constexpr Formula kFormulas[] = {
    {1, 1, 1, "%X + %A"},
    {2, 1, 1, "%X - %A"},
    {5, 1, 1, "%A / %X"},
    {6, 1, 2, "%A * %X + %B"},
    {10, 1, 2, "%A * pow(%X, %B)"},
    {12, 1, 2, "%A / pow(%X, %B)"},
    {13, 1, 2, "%A / (%X + %B)"},
    {14, 2, 0, "%X + %Y"},
    {15, 2, 0, "%X - %Y"},
    {16, 2, 0, "%X * %Y"},
    {18, 3, 0, "sqrtXXaddYYaddZZ(%X, %Y, %Z)"},
    {19, 1, 1, "%A * abs(%X)"},
    {20, 1, 1, "%A * ln(%X)"},
    {21, 1, 1, "%A * log(%X)"},
    {22, 1, 0, "log100divX(%X)"},
    {35, 2, 0, "firstDerivative(%X, %Y)"},
    {36, 2, 0, "secondDerivative(%X, %Y)"},
    {37, 2, 0, "firstDerivativeTimeShift(%X, %Y)"},
    {38, 2, 0, "secondDerivativeTimeShift(%X, %Y)"},
    {43, 2, 2, "lowPassFilter(%X, %Y, %A, %B)"},
    {44, 2, 2, "highPassFilter(%X, %Y, %A, %B)"},
    {45, 2, 2, "bandPassFilter(%X, %Y, 0.5,%A, %B)"},
    {46, 2, 2, "bandStopFilter(%X, %Y, 0.5, %A, %B)"},
    {47, 2, 1, "timeDecayFilter(%X, %Y, %A)"},
    {48, 2, 0, "polarRadius(%X, %Y)"},
    {49, 2, 0, "atan2(%X, %Y)"},
    {51, 2, 0, "polarRadius(%X, %Y)"},
    {52, 2, 0, "polarTheta(%X, %Y)"},
    {54, 1, 0, "log100divX(%X)"},
    {55, 2, 0, "firstDerivative(%X, %Y)"},
    {56, 2, 0, "secondDerivative(%X, %Y)"},
    {57, 2, 5, "beatsPerMinute(%Y, %X, %A, %B, %C, %D, %E)"},
    {58, 2, 0, "-integral(%X, %Y)"},
    {59, 2, 0, "systolic(%X, %Y)"},
    {60, 2, 0, "diastolic(%X, %Y)"},
    {61, 2, 0, "pulse(%X, %Y)"},
    {62, 2, 0, "meanArterialPressure(%X, %Y)"},
    {63, 2, 0, "1000 * %X / %Y"},
    {64, 2, 0, "%X * %Y"},
    {66, 2, 2, "lowPassFilter(%X, %Y, %A, %B)"},
    {69, 3, 0, "DEBlockToBlock(%X, %Y, %Z)"},
    {70, 3, 0, "DEBlockToUnblock(%X, %Y, %Z)"},
    {71, 3, 0, "DEPendulumPeriod(%X, %Y, %Z)"},
    {72, 1, 1, "%A / %X"},
    {73, 1, 4, "stepColumnBased(%X, %A, %B, %C, %D)"},
    {74, 2, 0, "firstDerivativeTimeShift(%X, %Y)"},
    {75, 2, 0, "secondDerivativeTimeShift(%X, %Y)"},
    {77, 2, 0, "%X - %Y"},
    {78, 3, 0, "%X/(%Y-%Z)"},
    {79, 3, 0, "DEPLPulseTime(%X, %Y, %Z)"},
    {80, 1, 1, "%A / %X"},
    {81, 3, 0, "DEPLGateTime(%X, %Y, %Z)"},
    {82, 3, 0, "DEPLTimeOfFlight(%X, %Y, %Z)"},
    {84, 1, 1, "%A - %X"},
    {85, 1, 1, "%A - log(%X)"},
    {86, 2, 3, "%A * pow(%X, %B) * pow(%Y, %C)"},
    {87, 2, 2, "%A * %X + %B * %Y"},
    {88, 1, 3, "%A * exp(-%C * %X) + %B"},
};

// Six decimals, or as many as it takes to keep the value: the formula language has no exponents.
std::string CoefficientText(double value) {
  constexpr int kMostDecimals = 340;  // enough for the smallest number there is
  // Starts with six decimals and adds one at a time until the text reads back as the same number.
  // 0.5 gives 0.500000 at once; 0.0000001 would read back as zero with six decimals and is written
  // with seven.
  std::string text = FormatFixed(value, 6);
  // The upper bound also ends the loop for a value that never compares equal to its own text.
  for (int decimals = 7; decimals <= kMostDecimals && ParseDouble(text) != value; ++decimals)
    text = FormatFixed(value, decimals);
  return text;
}

// A surplus is accepted, because Fill reads only the places that the text names. A shortage is
// logged and makes MakeExpression give up.
bool HasEnough(const char* what, size_t got, size_t required) {
  if (got >= required) return true;
  Log(LogLevel::kError, "DataWorld::MakeExpression, %d: got %lu %s, required %lu", __LINE__, got,
      what, required);
  return false;
}

// Copies the text and replaces each mark. A group becomes its id in quotes, the form in which
// formulas name their groups, and a coefficient becomes a decimal number. With group 12 and the
// coefficients 2 and 0.5, the text of type 6 becomes 2.000000 * "12" + 0.500000.
std::string Fill(std::string_view text, const DataGroupParams& params) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      result += text[i];
      continue;
    }
    // Steps over the letter as well. No text in the table ends with a %, so there is one to read.
    const char place = text[++i];
    // X, Y and Z sort after A to E, so one comparison tells groups from coefficients.
    if (place >= 'X') {
      result +=
          '"' + std::to_string(params.calcDependentGroups[static_cast<size_t>(place - 'X')]) + '"';
    } else {
      result += CoefficientText(params.calcCoefficients[static_cast<size_t>(place - 'A')]);
    }
  }
  return result;
}

}  // namespace

// Puts inputs that are listed in the order in which a formula names them into the order of the
// places X, Y and Z. Type 57 names Y before X: given {8, 3}, the 8 goes to place 1 and the 3 to
// place 0, and the result is {3, 8}.
std::vector<uint32_t> DataWorld::InputsByPlace(QorUdmEqType type, std::vector<uint32_t> asNamed) {
  const auto formula = std::ranges::find(kFormulas, static_cast<uint32_t>(type), &Formula::type);
  // A formula of another form is the user's own.
  if (formula == std::end(kFormulas) || formula->groups != asNamed.size()) return asNamed;
  // As many places as the row has groups; the comparison above has made sure that the inputs
  // suffice for every mark.
  std::vector<uint32_t> inputs(asNamed.size());
  auto next = asNamed.begin();
  for (size_t mark = formula->text.find('%'); mark != formula->text.npos;
       mark = formula->text.find('%', mark + 1))
    if (const char place = formula->text[mark + 1]; place >= 'X')
      inputs[static_cast<size_t>(place - 'X')] = *next++;
  return inputs;
}

// Turns the parameters of an equation into its text. An empty result stands for an equation
// without a text, an unknown type or too few groups or coefficients.
std::string DataWorld::MakeExpression(const DataGroupParams& params) {
  const auto type = static_cast<uint32_t>(params.calcEquation);
  Log("%s, %d: type %u", __func__, __LINE__, type);
  // The user's own text is returned as it is, without a look at groups or coefficients.
  if (params.calcEquation == CalcStoreEq::kCustom) return params.calcCustomEquation;
  if (params.calcEquation == CalcStoreEq::kCenterOfMass) return "";

  std::string text;
  const auto formula = std::ranges::find(kFormulas, type, &Formula::type);
  if (formula == std::end(kFormulas)) {
    // Not fatal: the text stays empty and is returned like that.
    Log(LogLevel::kError, "%s, %d: unhandled expression type %u", __func__, __LINE__, type);
  } else {
    // Must come before Fill, which indexes both lists unchecked. If groups are lacking, the
    // coefficients are not looked at.
    if (!HasEnough("groups", params.calcDependentGroups.size(), formula->groups) ||
        !HasEnough("coeffs", params.calcCoefficients.size(), formula->coefficients))
      return "";
    text = Fill(formula->text, params);
  }
  Log("%s, %d: generated eq is '%s'", __func__, __LINE__, text.c_str());
  return text;
}

}  // namespace qor
