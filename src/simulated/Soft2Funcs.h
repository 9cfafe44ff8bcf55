#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "src/host/Var.h"
#include "src/sensors/FuncType.h"

namespace qor {

class Data;

// The function generator of a configurable simulated channel: a waveform and its coefficients.
// Those that are missing, or NaN, have defaults. Its owner keeps threads apart.
class Soft2Funcs {
 public:
  using FuncType = qor::FuncType;

  Soft2Funcs() = default;
  Soft2Funcs(FuncType type, std::vector<double> coefficients);
  static Soft2Funcs ConfigureSin(double frequency, double amplitude, double offset);
  // 0 and 1 in turn, from 0; a set `phase` and an odd `shift` each swap the two.
  static Soft2Funcs ConfigurePulse(bool phase, int shift);

  // The coefficients stay.
  void SetFunction(FuncType type);

  // Makes `data`, which has its time, the raw measurement with this number. A recorded trace moves
  // the time to its next point; when it is over the value is NaN.
  void GenerateData(Data& data, int32_t sampleCount, double samplePeriod);

  // {"function": name, "coefficients": [...]}. Setting does nothing without a name; one that is
  // unknown is "auto", which is generated as a sine.
  pp::VarDictionary GetFuncConfig() const;
  void SetFuncConfig(const pp::VarDictionary& config);
  static FuncType FuncFromStr(const std::string& name);

 private:
  FuncType mType = FuncType::kAuto;
  std::vector<double> mCoefficients;
  bool mHasWarned = false;  // of this type, which is none: once is enough
};

}  // namespace qor
