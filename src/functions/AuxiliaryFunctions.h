#pragma once

#include "src/functions/FunctionBase.h"

// Hidden functions that the calculated columns of sensors and devices use.
namespace qor::Functions {

// ---- formulas of sensors, row by row

// The absorbance for a transmittance in percent, which is taken as 0.1 to 100.
double Log100DivX(double x);
double Resistance(double y, double x);  // of millivolts and milliamperes: 1000 y / x
double Power(double y, double x);
double DEVelocity(double x, double factor);  // factor / x
double PolarRadius(double x, double y);
double PolarTheta(double x, double y);  // 0 to 2π, counter-clockwise from the x axis
double SqrtXXaddYYaddZZ(double x, double y, double z);

// ---- times between the events of a gate: each row holds a time and the gate's state after it, 1
// for blocked and 0 for free

// What is measured: from the moment the gate gets into one state until it gets into another.
struct StateToState {
  bool firstState;
  bool secondState;
  size_t skipCount;  // so many second states are passed over
  bool firstOnly;    // one measurement for the whole column
};

// A measurement stands in the row of its second event. The next one starts at that event.
class GateTimeFunc : public SeriesFunction {
 public:
  GateTimeFunc(const FunctionInfo& info, const StateToState& measurement)
      : SeriesFunction(info), mMeasurement(measurement) {}

  double Compute(size_t row, const Arguments& arguments, Context& context) const override;
  std::vector<double> Compute(CalcCellChanges& changes, const Arguments& arguments,
                              Context& context) const override;

 private:
  StateToState mMeasurement;
};

// One value for each changed row; goes on from the last measurement that the column holds.
std::vector<double> ComputeStateToState(const CalcCellChanges& changes, const Arguments& arguments,
                                        Context& context, const StateToState& measurement);

}  // namespace qor::Functions
