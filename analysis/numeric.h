#pragma once

#include <cstddef>
#include <vector>

// Small numeric routines over the caller's arrays, shared by the fits and the spectrum. None keeps
// state.
namespace qoranalysis {

inline constexpr double kPi = 3.141592653589793;
inline constexpr double kSqrt2Pi = 2.5066282746310002;
inline constexpr double kRadiansPerDegree = 0.017453292519943295;
inline constexpr double kDegreesPerRadian = 57.29577951308232;

// True when a fit may use the point: all of it finite, and its weight, when `w` isn't null, not 0.
bool isUsablePoint(const double* x, const double* y, const double* w, size_t i);

struct LineFit {
  int status = 0;  // 0, or 1 for too few usable points
  double rmse = 0;
  double slope = 0;
  double intercept = 0;
  // The ends of the line. With exactly two usable points these are the points in their order.
  double minX = 0;
  double minY = 0;
  double maxX = 0;
  double maxY = 0;
  double correlation = 0;
  double slopeUncertainty = 0;
  double interceptUncertainty = 0;
};

// The least-squares line through the usable points. `w` holds reciprocal standard deviations or is
// null. Three or more points with equal x succeed with a line of zeros.
LineFit linear_fit(const double* x, const double* y, const double* w, size_t n);

// Sorts the points by ascending x, NaN last; points with equal x come in any order. order[i], when
// asked for, is where the point at i stood before.
void sort_QORPoints(double* x, double* y, size_t n, size_t* order = nullptr);

// The smallest (largest) value and its first position. NaN never replaces a number; it is the
// answer when there is no number, and the position is then the last one, or untouched when n is 0.
double find_min(const double* v, size_t n, size_t* index = nullptr);
double find_max(const double* v, size_t n, size_t* index = nullptr);

// How often y swings between the top and the bottom fifth of [min, max]: twice for each period.
int find_num_peaks(const double* y, size_t n, double min, double max);

}  // namespace qoranalysis
