#pragma once

#include <cstdint>

namespace qor {

// The waveform that a simulated channel follows. The built-in device maps name one for each
// channel.
enum class FuncType : int32_t {
  kAuto = 0,
  kConst = 1,
  kPolynomial = 2,
  kSin = 3,
  kPulse = 4,
  kReflection = 5,
  kX3 = 6,
  kX3FirstDerivative = 7,
  kX3SecondDerivative = 8,
  kX3ThirdDerivative = 9,
  kCartPosConstA = 10,
  kBloodPressure = 11,
  kEkg = 12,
  kInvLog100Div = 13,
  kAbsCos = 14,
};

}  // namespace qor
