/*
 * Computes the raw value of a simulated sample from a waveform type, its coefficients, and the
 * sample's number, period and time. One table, kWaveforms, ties a type to its configuration name
 * and its formula, so generating, saving and parsing share the same entries. GenerateData looks
 * the type up, wraps its inputs in a Sample and calls the formula, which may also move the
 * record's time. SetFunction and SetFuncConfig replace the whole object, so the warning about a
 * type without a formula can appear again.
 */
#include "src/simulated/Soft2Funcs.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <span>
#include <string_view>
#include <utility>

#include "src/devices/Data.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/simulated/RecordedTraces.h"

namespace qor {
namespace {

// What a waveform may depend on.
struct Sample {
  // A formula brings its own default, so a short list still works: with {2} a sine has amplitude
  // 2, frequency 1.1 and offset 0. The bounds test comes first, since a span doesn't check its
  // index.
  double Coefficient(size_t index, double fallback) const {
    return index < coefficients.size() && !std::isnan(coefficients[index]) ? coefficients[index]
                                                                           : fallback;
  }

  std::span<const double> coefficients;
  // A double, so that the x3 formulas multiply in floating point: sample 2000 cubed is 8e9, too
  // much for 32 bits, and gives 8,000,000 after the division.
  double n;  // its number
  double period;
  double& time;
};

// Coefficient i belongs to the i-th power of the time: {1, 2, 3} at time 2 gives 1 + 4 + 12 = 17.
// An empty list gives 0.
double Polynomial(const Sample& s) {
  double sum = 0;
  for (size_t i = 0; i < s.coefficients.size(); ++i) sum += std::pow(s.time, i) * s.coefficients[i];
  return sum;
}

// The coefficients are amplitude, frequency and offset.
double Wave(const Sample& s, double (*shape)(double angle)) {
  // The time comes from number and period, not from the record. With period 0.1 and frequency 0.5,
  // sample 5 is a quarter turn, so a sine of amplitude 2 and offset 1 gives 3.
  const double angle = s.n * s.period * s.Coefficient(1, 1.1) * 2 * std::numbers::pi;
  return s.Coefficient(0, 1) * shape(angle) + s.Coefficient(2, 0);
}
double Sine(const Sample& s) {
  return Wave(s, [](double angle) { return std::sin(angle); });
}
double AbsCos(const Sample& s) {
  return Wave(s, [](double angle) { return std::abs(std::cos(angle)); });
}

double Alternation(const Sample& s) {
  // In 64 bits the subtraction can't overflow. The test against 0 below also takes negative odd
  // numbers: sample 0 with shift 1 gives -1, whose remainder is -1, so the value is 1.
  const int64_t shifted = static_cast<int64_t>(s.n) - SaturateCast<int32_t>(s.Coefficient(1, 0));
  return (shifted % 2 != 0) != (s.Coefficient(0, 0) != 0);
}

// The raw value from which a sensor with this linear calibration reads the trace.
double Replay(const Sample& s, const RecordedTrace& trace, double intercept, double slope) {
  const auto index = trace.IndexAt(s.time);
  if (!index) return std::numeric_limits<double>::quiet_NaN();
  s.time = trace.TimeOf(*index);
  // Solves reading = intercept + slope * raw for raw. With -32.3218 and 64.6437, a trace value of
  // 96.9656 becomes 129.2874 / 64.6437 = 2.
  return (trace.values[*index] - intercept) / slope;
}

// A null `value` marks a type that has a name but no formula; GenerateData draws it as a sine.
struct Waveform {
  FuncType type;
  std::string_view name;
  double (*value)(const Sample&);
};

// clang-format off
constexpr Waveform kWaveforms[] = {
    {FuncType::kAuto,               "auto",             nullptr},
    {FuncType::kConst,              "const",            [](const Sample& s) { return s.Coefficient(0, 1); }},
    {FuncType::kPolynomial,         "polynomial",       Polynomial},
    {FuncType::kSin,                "sin",              Sine},
    {FuncType::kPulse,              "pulse",            Alternation},
    {FuncType::kReflection,         "reflection",       [](const Sample& s) { return s.n; }},
    {FuncType::kX3,                 "x3",               [](const Sample& s) { return s.n * s.n * s.n / 1000; }},
    {FuncType::kX3FirstDerivative,  "x3-1st-d",         [](const Sample& s) { return 3 * s.n * s.n / 1000; }},
    {FuncType::kX3SecondDerivative, "x3-2nd-d",         [](const Sample& s) { return 6 * s.n / 1000; }},
    {FuncType::kX3ThirdDerivative,  "x3-3rd-d",         [](const Sample&) { return 0.006; }},
    {FuncType::kCartPosConstA,      "cart-pos-const-a", [](const Sample& s) { return s.Coefficient(0, 1) / 2 * s.time * s.time; }},
    {FuncType::kBloodPressure,      "blood-pressure",   [](const Sample& s) { return Replay(s, Soft2BPData(), -32.3218, 64.6437); }},
    {FuncType::kEkg,                "ekg",              [](const Sample& s) { return Replay(s, Soft2EKGData(), -1, 1); }},
    {FuncType::kInvLog100Div,       "inv-log100div",    [](const Sample& s) { return std::pow(10, s.Coefficient(0, -1) * s.time + 2); }},
    {FuncType::kAbsCos,             "abs-cos",          AbsCos},
};
// clang-format on

const Waveform* Find(FuncType type) {
  const auto* found = std::ranges::find(kWaveforms, type, &Waveform::type);
  return found != std::end(kWaveforms) ? found : nullptr;
}

}  // namespace

Soft2Funcs::Soft2Funcs(FuncType type, std::vector<double> coefficients)
    : mType(type), mCoefficients(std::move(coefficients)) {}

Soft2Funcs Soft2Funcs::ConfigureSin(double frequency, double amplitude, double offset) {
  return {FuncType::kSin, {amplitude, frequency, offset}};
}

Soft2Funcs Soft2Funcs::ConfigurePulse(bool phase, int shift) {
  return {FuncType::kPulse, {phase ? 1.0 : 0.0, static_cast<double>(shift)}};
}

void Soft2Funcs::SetFunction(FuncType type) {
  *this = Soft2Funcs(type, std::move(mCoefficients));
}

void Soft2Funcs::GenerateData(Data& data, int32_t sampleCount, double samplePeriod) {
  const Waveform* const waveform = Find(mType);
  const bool isKnown = waveform && waveform->value;
  if (!isKnown && !std::exchange(mHasWarned, true))
    Log(LogLevel::kWarning, "%s, %d: unhandled function type %d, falling back on sin()", __func__,
        __LINE__, static_cast<int>(mType));
  const Sample sample{mCoefficients, static_cast<double>(sampleCount), samplePeriod, data.time};
  data.kind = Data::kRaw;
  data.rawValue = isKnown ? waveform->value(sample) : Sine(sample);
}

pp::VarDictionary Soft2Funcs::GetFuncConfig() const {
  const Waveform* const waveform = Find(mType);
  if (!waveform)
    Log(LogLevel::kWarning, "Unhandled FuncType enum value %d", static_cast<int>(mType));
  pp::VarArray coefficients;
  for (const double coefficient : mCoefficients) coefficients.Append(coefficient);
  pp::VarDictionary config;
  // A type that isn't in the table is saved with an empty name, which SetFuncConfig ignores, so
  // loading it leaves the receiver as it is.
  config.Set("function", waveform ? waveform->name : "");
  config.Set("coefficients", coefficients);
  return config;
}

void Soft2Funcs::SetFuncConfig(const pp::VarDictionary& config) {
  const std::string name = config.Get("function").AsString();
  if (name.empty()) return;
  const pp::VarArray given(config.Get("coefficients"));
  // The list is replaced as a whole, so entries left out don't keep their earlier values.
  std::vector<double> coefficients;
  for (uint32_t i = 0; i < given.GetLength(); ++i) coefficients.push_back(given.Get(i).AsDouble());
  *this = Soft2Funcs(FuncFromStr(name), std::move(coefficients));
}

FuncType Soft2Funcs::FuncFromStr(const std::string& name) {
  const auto* found = std::ranges::find(kWaveforms, name, &Waveform::name);
  if (found != std::end(kWaveforms)) return found->type;
  Log(LogLevel::kWarning, "Unknown function type '%s'", name.c_str());
  return FuncType::kAuto;
}

}  // namespace qor
