#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "analysis/numeric.h"

namespace qoranalysis {

struct PointsView {
  std::span<const double> x;
  std::span<const double> y;
};

struct Points {
  std::vector<double> x;
  std::vector<double> y;
  std::vector<double> w;  // empty for equal weights

  void add(const Points& from, size_t i) {
    x.push_back(from.x[i]);
    y.push_back(from.y[i]);
    if (!from.w.empty()) w.push_back(from.w[i]);
  }
};

// The points that a fit may use and whose x is accepted. `w` is empty or has a weight for each.
template <class Accepts>
Points usablePoints(PointsView points, std::span<const double> w, Accepts accepts) {
  const double* weights = w.empty() ? nullptr : w.data();
  Points usable;
  usable.x.reserve(points.x.size());
  usable.y.reserve(points.x.size());
  usable.w.reserve(w.size());
  for (size_t i = 0; i < points.x.size(); ++i) {
    if (!isUsablePoint(points.x.data(), points.y.data(), weights, i) || !accepts(points.x[i]))
      continue;
    usable.x.push_back(points.x[i]);
    usable.y.push_back(points.y[i]);
    if (weights) usable.w.push_back(weights[i]);
  }
  return usable;
}

}  // namespace qoranalysis
