// The movie's record: scale, origin, rotation, and how the video is shown.

#include <cmath>
#include <set>

#include "src/dataworld/DataWorld.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/video/VideoAnalysis.h"

namespace qor {
namespace {

using Movie = UdmRecord<_QorUdmMovieInfo, qor_udm_movie_info_destroy>;

constexpr double kSmallestScale = 1e-9;

// The mask selects which parts of the record are read, so only those fields of movie may be relied
// on afterwards. A video id of 0 means there is no movie and fails without asking the host.
bool ReadMovie(uint32_t documentId, uint32_t videoId, uint32_t mask, _QorUdmMovieInfo& movie) {
  movie.mask = mask;
  return videoId && qor_udm_page_movie_get_info(documentId, videoId, &movie);
}

void SetVectors(_QorUdmMovieInfo& movie, const VAVectorDisplay& display) {
  movie.vectors.position_state = display.positionState;
  movie.vectors.velocity_state = display.velocityState;
  movie.vectors.acceleration_state = display.accelerationState;
  SetUdmText(movie.vectors.position_color, display.positionColor);
  SetUdmText(movie.vectors.velocity_color, display.velocityColor);
  SetUdmText(movie.vectors.acceleration_color, display.accelerationColor);
  movie.velocity_scale = display.velocityScale;
  movie.acceleration_scale = display.accelerationScale;
  movie.vector_frequency = display.frequency;
}

}  // namespace

bool VideoAnalysis::AddMovie() const {
  Movie movie;
  // A new movie starts with the default values of VAVectorDisplay, written through the same helper
  // that SetVectorDisplay uses.
  SetVectors(*movie, {});
  return qor_udm_page_movie_add(GetDocumentId(), &*movie) != 0;
}

bool VideoAnalysis::LoadSettings(uint32_t videoId) {
  constexpr uint32_t kMask = kQorUdmMovieMaskFrameRate | kQorUdmMovieMaskCenterOfMass |
                             kQorUdmMovieMaskVectors | kQorUdmMovieMaskPolar;
  Movie movie;
  if (!ReadMovie(GetDocumentId(), videoId, kMask, *movie)) return false;
  // The members are restored from the record without creating any columns, since those belong to
  // the document already.
  SetOffsetTimeMultiplier(movie->frame_rate_multiplier);
  // The centre of mass has no flag of its own in the record; it counts as enabled when both
  // position ids are nonzero.
  mCenterOfMassEnabled = movie->center_of_mass.x && movie->center_of_mass.y;
  mAccelerationEnabled = movie->vectors.acceleration_state != 0;
  mCoordinateMode = static_cast<VACoordinateMode>(movie->polar_coordinates);
  // With the centre of mass enabled, the masses are loaded at once, which requires the pixel
  // stores to be in place before this call. Fewer than two complete objects makes loading fail.
  return !mCenterOfMassEnabled || GetDependentDataForCenterOfMass();
}

// The common path for changing the record: read the masked part, let the callback edit it, write
// it back. Reading first preserves fields that share a mask with the edited ones, as the origin
// does with the rotation. If the read fails, the callback is not run.
bool VideoAnalysis::ChangeMovie(uint32_t mask,
                                const std::function<void(_QorUdmMovieInfo&)>& change) const {
  const uint32_t documentId = GetDocumentId(), videoId = GetVideoId();
  Movie movie;
  if (!ReadMovie(documentId, videoId, mask, *movie)) return false;
  change(*movie);
  // Set again after the callback, so that exactly the part that was read is written.
  movie->mask = mask;
  return qor_udm_page_movie_set_info(documentId, videoId, &*movie);
}

_QorUdmMovieInfo* VideoAnalysis::GetUdmMovieInfo(uint32_t videoId, uint32_t mask) const {
  Movie movie;
  if (!ReadMovie(GetDocumentId(), videoId, mask, *movie)) return nullptr;
  // The contents are moved out and an empty record is left behind, so the local wrapper does not
  // release texts that now belong to the returned record.
  return NewUdmRecord(std::exchange(*movie, {}));
}

uint32_t VideoAnalysis::SetVideoInfo(const _QorUdmMovieInfo& movie, const QorMediaInfo& media) {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return 0;
  const auto times = dataSet->GetTimeStore();
  // The time between frames sets the precision of the time column: 25 frames per second gives a
  // delta of 0.04. A rate of 0 is skipped to avoid the division.
  if (times && media.frameRate > 0) times->SetPrecisionFromDelta(1 / media.frameRate);
  const uint32_t videoId = GetVideoId();
  return qor_udm_page_movie_set_info(GetDocumentId(), videoId, &movie) ? videoId : 0;
}

bool VideoAnalysis::GetCenterOfMassColumns(_QorUdmCenterOfMassColumns& columns) const {
  Movie movie;
  // On failure columns is left untouched, so a caller that passed an empty struct still has zero
  // ids.
  if (!ReadMovie(GetDocumentId(), GetVideoId(), kQorUdmMovieMaskCenterOfMass, *movie)) return false;
  columns = movie->center_of_mass;
  return true;
}

bool VideoAnalysis::UpdateUDM(const _QorUdmCenterOfMassColumns& columns) {
  // All six ids are replaced together. To change some of them, read the present ones with
  // GetCenterOfMassColumns first.
  return ChangeMovie(kQorUdmMovieMaskCenterOfMass,
                     [&](auto& movie) { movie.center_of_mass = columns; });
}

// ---- scale, origin and rotation

void VideoAnalysis::ChangePixelStores(const std::function<void(PixelStore&)>& change) const {
  // Each store is reported as changed over its whole column, because scale, origin and rotation
  // affect every row and not just new ones.
  ForEachPixelStore([&](const auto& dataSet, const auto& store) {
    change(*store);
    ReportWholeColumn(*dataSet, store);
  });
}

double VideoAnalysis::CalcScaleFactor(const _QorUdmMovieInfo& movie) {
  return MovieScaleFactor(movie);
}

bool VideoAnalysis::SetVideoScale(double distance, double startX, double startY, double endX,
                                  double endY, double& factor) {
  // The factor is calculated inside the callback, where the record holds the new distance and end
  // points together. The caller's factor is assigned only once the record has been stored.
  double found = -1;
  const bool stored = ChangeMovie(kQorUdmMovieMaskScale, [&](auto& movie) {
    movie.actual_distance = distance;
    movie.start_scale_x = startX;
    movie.start_scale_y = startY;
    movie.end_scale_x = endX;
    movie.end_scale_y = endY;
    found = CalcScaleFactor(movie);
  });
  if (!stored) return false;
  factor = found;
  // A factor that is too small, negative or NaN is still handed back and counts as success, but
  // the pixel stores keep their previous scale. The negated comparison is what catches NaN.
  return !(factor >= kSmallestScale) || SetScaleFactor(factor);
}

bool VideoAnalysis::SetScaleFactor(double factor) {
  // Unlike the test in SetVideoScale, this one looks at the magnitude, so a negative factor is
  // accepted. NaN fails the comparison and is rejected.
  if (!(std::abs(factor) >= kSmallestScale)) {
    Log(LogLevel::kWarning, "ignoring garbage set scale call");
    return false;
  }
  ChangePixelStores([&](PixelStore& store) { store.SetScaleFactor(factor); });
  return true;
}

std::string VideoAnalysis::GetScaleUnits() const {
  Movie movie;
  // The result of the read needs no test: a movie that cannot be read has no units, and the text
  // for pixels is used instead.
  ReadMovie(GetDocumentId(), GetVideoId(), kQorUdmMovieMaskScale, *movie);
  const std::string units = UdmText(movie->scale_units);
  return units.empty() ? GetText("px") : units;
}

bool VideoAnalysis::SetVideoScaleUnits(const std::string& units) {
  // The record comes first; if it cannot be written, the columns keep their old units and the two
  // stay in agreement.
  return ChangeMovie(kQorUdmMovieMaskScale,
                     [&](auto& movie) { SetUdmText(movie.scale_units, units); }) &&
         SetScaleUnits(units);
}

bool VideoAnalysis::SetScaleUnits(const std::string& units) {
  // r follows both x and y, and must change once: "m" to "cm", not to "ccm".
  std::set<uint32_t> changedGroups;
  ForEachPixelStore([&](const auto& dataSet, const auto& store) {
    const bool isLength = store->IsFirstCoordinate() || store->GetDirection() == kQorUdmDirectionY;
    if (!isLength || !store->GetGroup()) return;
    // The old unit is copied before SetUnit overwrites it, because the dependent columns need both
    // to replace one by the other, as from "m/s" to "cm/s".
    const std::string before = store->GetGroup()->GetParams()->units;
    store->SetUnit(units, false);
    dataSet->OnStoreUnitChanged(store->GetColumnId(), before, units, changedGroups);
  });
  return true;
}

bool VideoAnalysis::SetOriginUDM(double x, double y) {
  return ChangeMovie(kQorUdmMovieMaskOrigin, [&](auto& movie) {
    movie.origin_x = x;
    movie.origin_y = y;
  });
}

bool VideoAnalysis::SetAxisRotationUDM(double radians) {
  // The rotation shares the origin's mask, so both are written together. ChangeMovie has read the
  // origin beforehand and thus leaves it in place.
  return ChangeMovie(kQorUdmMovieMaskOrigin, [&](auto& movie) { movie.rotation_angle = radians; });
}

bool VideoAnalysis::SetOrigin(double x, double y) {
  // The stores are changed only after the record was written, so a failure leaves the columns as
  // they were. SetAxisRotation keeps the same order.
  if (!SetOriginUDM(x, y)) return false;
  ChangePixelStores([&](PixelStore& store) { store.SetOrigin(x, y); });
  return true;
}

bool VideoAnalysis::SetAxisRotation(double radians) {
  if (!SetAxisRotationUDM(radians)) return false;
  ChangePixelStores([&](PixelStore& store) { store.SetRotation(radians); });
  return true;
}

// ---- how the video is shown

bool VideoAnalysis::SetVideoTrimRange(int startFrame, int endFrame) {
  return ChangeMovie(kQorUdmMovieMaskTrim, [&](auto& movie) {
    movie.trim_start_frame = static_cast<uint32_t>(startFrame);
    movie.trim_end_frame = static_cast<uint32_t>(endFrame);
  });
}

bool VideoAnalysis::SetSelectedVideoFrame(int frame) {
  return ChangeMovie(kQorUdmMovieMaskSelectedFrame,
                     [&](auto& movie) { movie.selected_frame = frame; });
}

bool VideoAnalysis::SetFrameAdvanceMultiplier(int multiplier) {
  return ChangeMovie(kQorUdmMovieMaskFrameAdvance,
                     [&](auto& movie) { movie.frame_advance_multiplier = multiplier; });
}

bool VideoAnalysis::SetFrameRateMultiplier(double multiplier) {
  // The multiplier is kept in the record for the next LoadSettings and then applied to the running
  // analysis, but only if storing it succeeded.
  return ChangeMovie(kQorUdmMovieMaskFrameRate,
                     [&](auto& movie) { movie.frame_rate_multiplier = multiplier; }) &&
         SetOffsetTimeMultiplier(multiplier);
}

bool VideoAnalysis::SetVideoShowTrails(bool show) {
  return ChangeMovie(kQorUdmMovieMaskTrails, [&](auto& movie) { movie.toggle_trails = show; });
}

bool VideoAnalysis::SetVideoVisibilty(bool visible) {
  // Without a video there is nothing to show or hide, and that counts as success. SetVectorDisplay
  // treats the case alike, whereas the other setters report failure.
  return !GetVideoId() ||
         ChangeMovie(kQorUdmMovieMaskVisible, [&](auto& movie) { movie.visible = visible; });
}

bool VideoAnalysis::SetVectorDisplay(const VAVectorDisplay& display) {
  return !GetVideoId() ||
         ChangeMovie(kQorUdmMovieMaskVectors, [&](auto& movie) { SetVectors(movie, display); });
}

}  // namespace qor
