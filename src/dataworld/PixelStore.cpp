/*
 * Converts the stored pixels of a tracked point into movie coordinates at each read. Single cells
 * and ranges both end in ToShown(), which fetches the point's other coordinate from the partner
 * column, sends the pair through ConvertPoint() and lets Result() pick what this column's
 * direction shows. Scale, origin and rotation change what is read, not the cells.
 */
#include "src/dataworld/PixelStore.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "src/dataworld/StoreCollection.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kNothing = 1e-9;  // lengths and angles below this count as none

// From 0 to 2 pi; the origin has no angle.
double PolarAngle(double x, double y) {
  constexpr double kPi = std::numbers::pi;
  // Handled apart because the division below needs an x that is not 0.
  if (std::abs(x) < kNothing) {
    if (y > 0) return kPi / 2;
    return y < 0 ? 3 * kPi / 2 : kNaN;
  }
  // atan() covers only -pi/2 to pi/2, so the quadrant is corrected afterwards: (-1, 1) gives -pi/4
  // + pi = 3 pi/4, and (1, -1) gives -pi/4 + 2 pi = 7 pi/4.
  const double angle = std::atan(y / x);
  if (x < 0) return angle + kPi;
  return y < 0 ? angle + 2 * kPi : angle;
}

}  // namespace

PixelStore::PixelStore(StoreCollection& dataSet, uint32_t columnId, uint32_t partnerColumnId,
                       const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before,
                       QorUdmDatacolumnDirection direction)
    : ManualStore(dataSet, columnId, info, siblingColumnId, before),
      mPartnerColumnId(partnerColumnId),
      mDirection(direction),
      mPartner(dataSet.GetDocumentId(), partnerColumnId) {}

void PixelStore::SetScaleFactor(double factor) {
  Log("PixelStore: set scale factor to %.5f", factor);
  mScaleFactor = factor;
}

void PixelStore::SetOrigin(double x, double y) {
  mOriginX = x;
  mOriginY = y;
}

bool PixelStore::GetValue(int row, double& value) const {
  value = _GetNth(row);
  // NaN stands for no value: an empty cell, or a partner that is needed but missing.
  return !std::isnan(value);
}

bool PixelStore::GetLatest(double& value) const {
  // Without cells this asks for row 0 instead of row -1.
  return GetValue(std::max(0, static_cast<int>(GetCount()) - 1), value);
}

double PixelStore::_GetNth(int row) const {
  double value = kNaN;
  if (row >= 0) ReadValues(static_cast<uint32_t>(row), {&value, 1}, false);
  return value;
}

void PixelStore::ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const {
  ManualStore::ReadValues(first, values, skipStruck);
  ToShown(first, values);
}

void PixelStore::ToShown(uint32_t first, std::span<double> values) const {
  std::vector<double> partners(values.size(), kNaN);
  if (mPartnerColumnId) {
    const uint32_t count = mPartner.Read(first, partners);
    // The partner column can be shorter. If it yields 2 of 5 rows, the last 3 partners become NaN.
    std::fill(partners.begin() + count, partners.end(), kNaN);
  }
  // The pair must be in the order (x, y), whichever of the two this column holds.
  const bool ownIsX = IsFirstCoordinate();
  for (size_t i = 0; i < values.size(); ++i)
    values[i] = Result(ownIsX ? ConvertPoint({values[i], partners[i]})
                              : ConvertPoint({partners[i], values[i]}));
}

double PixelStore::Result(std::pair<double, double> point) const {
  const auto [x, y] = point;
  switch (mDirection) {
    case kQorUdmDirectionX:
      return x;
    case kQorUdmDirectionY:
      return y;
    case kQorUdmDirectionPolarRadius:
      return std::sqrt(x * x + y * y);
    case kQorUdmDirectionPolarAngle:
      return PolarAngle(x, y);
    default:
      return kNaN;
  }
}

double PixelStore::ConvertValue(std::pair<double, double> pixel) const {
  const auto [x, y] = ConvertPoint(pixel);
  if (mDirection == kQorUdmDirectionX) return x;
  return mDirection == kQorUdmDirectionY ? y : kNaN;
}

double PixelStore::ScaleValue(double value) const {
  const double factor = mScaleFactor;
  // The initial -1 and a NaN both fail this test, so pixels stay unscaled.
  return factor >= kNothing ? value * factor : value;
}

// The origin is in pixels and therefore subtracted before scaling; the rotation then turns around
// it. With origin (100, 50), factor 0.01 and a rotation of pi/2, pixel (300, 50) becomes (2, 0)
// and then (0, 2).
std::pair<double, double> PixelStore::ConvertPoint(std::pair<double, double> pixel) const {
  return RotatePoint({ScaleValue(pixel.first - mOriginX), ScaleValue(pixel.second - mOriginY)});
}

std::pair<double, double> PixelStore::RotatePoint(std::pair<double, double> point) const {
  const double angle = mRotation;
  // Also keeps the coordinates apart: the formula below would multiply a NaN partner by a sine of
  // 0 and make both results NaN.
  if (std::abs(angle) < kNothing) return point;
  const auto [x, y] = point;
  const double cosine = std::cos(angle);
  const double sine = std::sin(angle);
  return {cosine * x - sine * y, sine * x + cosine * y};
}

// Scale points (0, 0) and (300, 400) with a distance of 2 are 500 pixels apart, which gives 0.004.
double MovieScaleFactor(const _QorUdmMovieInfo& movie) {
  const double x1 = movie.start_scale_x;
  const double y1 = movie.start_scale_y;
  const double x2 = movie.end_scale_x;
  const double y2 = movie.end_scale_y;
  const auto isNothing = [](double value) { return std::abs(value) < kNothing; };
  if (isNothing(movie.actual_distance)) return -1.0;
  // Four zeros count as scale points that were not set.
  if (isNothing(x1) && isNothing(y1) && isNothing(x2) && isNothing(y2)) return -1.0;
  const double pixels = std::hypot(x2 - x1, y2 - y1);
  // Points that coincide elsewhere would otherwise cause a division by zero.
  return pixels == 0.0 ? -1.0 : movie.actual_distance / pixels;
}

}  // namespace qor
