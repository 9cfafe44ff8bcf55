#pragma once

#include <atomic>
#include <utility>

#include "document/qor_udm_page.h"
#include "src/dataworld/ManualStore.h"

namespace qor {

// One coordinate of a point that is tracked on a movie. The column keeps pixels; what is read
// through the store is shifted to the movie's origin, scaled to a length and turned by the axes'
// rotation. What is written are pixels.
class PixelStore : public ManualStore {
 public:
  // `partnerColumnId` holds the point's other coordinate.
  PixelStore(StoreCollection& dataSet, uint32_t columnId, uint32_t partnerColumnId,
             const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before,
             QorUdmDatacolumnDirection direction);

  QorUdmDatacolumnDirection GetDirection() const { return mDirection; }
  // The column that also shows something else when this one's cells change; 0 unless the axes are
  // turned.
  uint32_t GetTurnedColumnId() const { return mRotation != 0 ? mPartnerColumnId : 0; }
  // x or the radius; y or the angle.
  bool IsFirstCoordinate() const {
    return mDirection == kQorUdmDirectionX || mDirection == kQorUdmDirectionPolarRadius;
  }
  bool IsSecondCoordinate() const {
    return mDirection == kQorUdmDirectionY || mDirection == kQorUdmDirectionPolarAngle;
  }

  // Length per pixel; one that is not positive leaves pixels as they are.
  void SetScaleFactor(double factor);
  void SetOrigin(double x, double y);
  void SetRotation(double radians) { mRotation = radians; }

  bool GetValue(int row, double& value) const override;
  bool GetLatest(double& value) const override;
  double _GetNth(int row) const override;
  void ReadValues(uint32_t first, std::span<double> values, bool skipStruck) const override;
  void ToShown(uint32_t first, std::span<double> values) const override;

  // From pixels (x, y) to the movie's coordinates.
  std::pair<double, double> ConvertPoint(std::pair<double, double> pixel) const;
  double ScaleValue(double value) const;
  std::pair<double, double> RotatePoint(std::pair<double, double> point) const;

  // ---- offered, but not called here

  double _GetNthUnmodified(int row) const { return ManualStore::_GetNth(row); }
  // The coordinate that the column shows.
  double ConvertValue(std::pair<double, double> pixel) const;

 private:
  double Result(std::pair<double, double> point) const;

  const uint32_t mPartnerColumnId;
  const QorUdmDatacolumnDirection mDirection;
  const udm::PinnedColumn mPartner;
  std::atomic<double> mScaleFactor{-1.0};
  std::atomic<double> mOriginX{0.0};
  std::atomic<double> mOriginY{0.0};
  std::atomic<double> mRotation{0.0};
};

// The length of one pixel by a movie's scale points; -1 when it has no usable scale.
double MovieScaleFactor(const _QorUdmMovieInfo& movie);

}  // namespace qor
