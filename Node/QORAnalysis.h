#pragma once

#include <cstddef>
#include <functional>

#include "analysis/qoranalysis.h"
#include "src/host/Var.h"

// The analysis library as the client sees it: requests' dictionaries in, dictionaries out, and the
// two settings that outlive a request. What the library refuses is no error of the request: it is
// answered as "errorCode" and "error", the code's name.
//
// Numbers come in byte buffers of doubles and go out in arrays. One thread uses the object and,
// through it, the library's table of equations.
class QORAnalysis {
 public:
  // {"type", "xVals", "yVals", "handle", "wVals", "cVals"} -> {"rmse", "coefficients",
  // "uncertainties"} and, for the linear fit, "linear". Weights and start values ("wVals", "cVals")
  // of the wrong number are left out.
  pp::Var ComputeCurveFit(const pp::VarDictionary& params) const;
  pp::Var ComputeCurveFit(QORAnalysis_FitType type, pp::VarArrayBuffer x, pp::VarArrayBuffer y,
                          pp::VarArrayBuffer w, pp::VarArrayBuffer c, size_t handle) const;

  // {"type", "values", "coeffs", "handle"} -> {"values"}: the model at each x. A type without a
  // model gives x itself.
  pp::Var CalcFitValues(const pp::VarDictionary& params) const;
  pp::Var CalcCurveFitValuesSync(QORAnalysis_FitType type, pp::VarArrayBuffer values,
                                 const pp::VarArray& coeffs, size_t handle) const;

  // {"xVals", "yVals", "removeLinear", "filterType"} -> {"frequencyVals", "amplitudeVals",
  // "peakFrequency", "binWidth"}. Uses the two buffers for its results.
  pp::Var ComputeFFT(const pp::VarDictionary& params) const;
  pp::Var ComputeFFT(pp::VarArrayBuffer x, pp::VarArrayBuffer y, bool removeLinearTrend,
                     QORAnalysis_FFTFilterType window, bool isSorted) const;

  // {"inputValues", "binWidth", "binStart"} -> {"bins", "counts"}
  pp::Var ComputeHistogram(const pp::VarDictionary& params) const;
  pp::Var ComputeHistogram(pp::VarArrayBuffer values, double binWidth, double binStart) const;

  // The equation's text -> {"handle", "equation", "coefficients", "isTrig"}, or {"error",
  // "errorStr", "errorPos", "equation"}.
  pp::Var ParseEquation(const pp::Var& equation);
  // The handle -> {} or {"error", "errorStr"}
  pp::Var ReleaseHandle(const pp::Var& handle);

  // These take a boolean, hold for all later requests and answer null.
  pp::Var SetUseRadians(const pp::Var& on);
  pp::Var EnableLogging(const pp::Var& on);

 private:
  using EvalFunc = std::function<double(double x)>;
  EvalFunc GetEvalFunc(QORAnalysis_FitType type, const pp::VarArray& coeffs, size_t handle) const;

  bool mLogging = false;
  bool mUseRadians = true;
};
