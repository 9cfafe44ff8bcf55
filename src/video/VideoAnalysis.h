#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm_page.h"
#include "src/dataworld/VideoModel.h"
#include "src/host/Var.h"

namespace qor {

class CalcStore;
class DataStore;
class DataWorld;
class PixelStore;
class StoreCollection;

enum class VACoordinateMode { RECTANGULAR = 0, POLAR = 1 };

struct VAObjectProperties {
  std::string name;
  double mass = 1.0;
  std::string massUnits = "g";  // "g", "kg" or "lbs"
};

struct VAObject {
  uint32_t id = 0;
  VAObjectProperties properties;
};

// 0 for a column that doesn't exist.
struct VACenterOfMassColumns {
  uint32_t xColumnId = 0;
  uint32_t yColumnId = 0;
  uint32_t xVelocityColumnId = 0;
  uint32_t yVelocityColumnId = 0;
  uint32_t xAccelerationColumnId = 0;
  uint32_t yAccelerationColumnId = 0;
};

// How the arrows over the picture are drawn; a state of 0 hides them.
struct VAVectorDisplay {
  uint32_t positionState = 0;
  uint32_t velocityState = 0;
  uint32_t accelerationState = 0;
  std::string positionColor = "#007175";
  std::string velocityColor = "#d92638";
  std::string accelerationColor = "#d98526";
  double velocityScale = 1.0;
  double accelerationScale = 1.0;
  double frequency = 1.0;
};

struct QorMediaInfo {
  double frameRate = 0;  // frames a second
};

// Turns points that are marked on a video, frame by frame, into motion. Each tracked object is a
// pair of pixel columns in one data set; velocity, acceleration, polar coordinates and the centre
// of mass are calculated columns over them. Like all built-in equations, these stay empty until the
// client has sent their formula back as a tree.
//
// The model keeps no copies: objects and settings live in the data set and in the record of the
// document's first movie. Nothing that has been done is undone when a later step fails.
//
// Everything runs on the experiment's loop. An id of 0, null or false means failure.
class VideoAnalysis : public VideoModel {
 public:
  // One coordinate of a point with its derivatives, as far as they exist.
  struct Coordinate {
    std::shared_ptr<DataStore> position;
    std::shared_ptr<CalcStore> velocity;
    std::shared_ptr<CalcStore> acceleration;
  };
  // x and y, or r and θ.
  template <class T>
  using Pair = std::pair<T, T>;

  explicit VideoAnalysis(DataWorld& dataWorld) : mDataWorld(dataWorld) {}

  // Gives the data set a time column, the document a movie, and both a first object; what is there
  // already stays.
  bool InitNewExperiment(uint32_t dataSetId);

  // Takes the settings of an opened document over, announces its movie and gives objects without a
  // trace one.
  bool LoadDocument(uint32_t documentId, uint32_t dataSetId) override;

  std::shared_ptr<StoreCollection> GetStoreCollection() const;
  uint32_t GetVideoId() const;

  // The word for an English one in the names and units of columns.
  std::string GetText(const std::string& key) const;

  // Adds an object with the columns "X" and "Y", followed by `suffix`, and all that is derived.
  uint32_t CreateObject(const std::string& suffix);
  // Just its two pixel columns.
  uint32_t CreateObjectStores(const std::string& suffix, Pair<uint32_t>& columnIds);

  std::vector<uint32_t> GetObjectIds() const;
  bool GetObjectProps(uint32_t objectId, VAObjectProperties& properties) const;
  void ForEachPixelStore(const std::function<void(const std::shared_ptr<StoreCollection>&,
                                                  const std::shared_ptr<PixelStore>&)>& use) const;

  // NaN and 0 change nothing. Always true.
  bool SetOffsetTimeMultiplier(double multiplier);

  uint32_t CreatePolarCoordColumn(const std::string& name, const std::string& unit,
                                  QorUdmEqType type, uint32_t xColumnId, uint32_t yColumnId);
  // r and θ with their derivatives.
  bool CreatePolarCoordColumns(const std::string& suffix, uint32_t xColumnId, uint32_t yColumnId);

  // Objects or their masses have changed.
  bool UpdateCenterOfMassDependencies();
  double ComputeCenterOfMass(const std::vector<double>& values) override;
  bool GetCenterOfMassColumns(_QorUdmCenterOfMassColumns& columns) const;
  std::string GetScaleUnits() const;

  // ---- offered, but not called here

  // Objects and their points.

  std::vector<VAObject> GetObjects() const;
  // A name renames the object's columns; an empty one keeps the present name.
  bool UpdateObjectProps(uint32_t objectId, VAObjectProperties properties);

  // Each point is the frame's time in the video, then x and y in pixels; any order will do. Stops
  // at the first one that is refused.
  bool UpdateObjectValues(uint32_t objectId, const std::list<std::vector<double>>& points);
  // The frame's row goes with its last point.
  bool RemoveObjectPoint(uint32_t objectId, double time);

  std::shared_ptr<PixelStore> GetPixelStoreX(uint32_t objectId) const;
  std::shared_ptr<PixelStore> GetPixelStoreY(uint32_t objectId) const;
  // Also finds the columns of older documents that keep an object as radius and angle.
  std::optional<Pair<std::shared_ptr<PixelStore>>> GetObjectTracePixelStores(
      uint32_t objectId) const;

  // [x, y] for each row, as marked: without scale, origin and rotation.
  pp::VarArray GetSourcePixels(uint32_t objectId) const;

  // An object is drawn in the colour of its Y column.
  bool ChangeObjectTraceColor(uint32_t objectId, const std::string& color);
  bool IsObjectTraceColorColumn(uint32_t columnId) const;

  // Time: the column keeps times in the video, and shows them from 0 on, multiplied.

  // From a shown time to the video's (`toVideo`), or back; false when no row has it.
  bool ConvertVideoTime(bool toVideo, double time, double& result) const;
  pp::VarArray GetFrameTimes() const;

  // Derived columns.

  uint32_t CreateVelocityColumn(uint32_t sourceColumnId, const std::string& name);
  uint32_t CreateAccelerationColumn(uint32_t sourceColumnId, const std::string& name);

  // Columns are found again by their equation's type and inputs, whatever they are called by now.
  Coordinate GetTraceCalcColumns(std::shared_ptr<DataStore> position) const;
  std::optional<Pair<Coordinate>> GetObjectStores(uint32_t objectId) const;
  std::optional<Pair<Coordinate>> GetObjectStoresPolar(uint32_t objectId) const;
  std::optional<Pair<std::shared_ptr<CalcStore>>> GetPolarPositionStores(uint32_t objectId) const;
  std::optional<Pair<std::shared_ptr<CalcStore>>> GetPolarPositionStoresCoM() const;

  // A column whose new name is taken keeps its old one.
  void UpdateNameForObjectColumns(uint32_t objectId, const std::string& name);

  bool EnableAccelerationColumns();
  // Second derivatives of other columns than the model's stay.
  bool DisableAccelerationColumns();
  void SetCoordinateMode(VACoordinateMode mode);

  // The centre of mass.

  // Needs two objects. Both are false when it is on, or off, already.
  bool EnableCenterOfMass(VACenterOfMassColumns& columns);
  bool DisableCenterOfMass();
  bool IsCenterOfMassEnabled() const { return mCenterOfMassEnabled; }

  uint32_t CreateCenterOfMassColumn(const std::vector<uint32_t>& groupIds, const std::string& name,
                                    const std::string& unit);
  bool UpdateUDM(const _QorUdmCenterOfMassColumns& columns);

  // Scale, origin and rotation: stored in the movie, and applied to the pixel columns.

  // The length of one pixel; -1 when the movie has no scale.
  static double CalcScaleFactor(const _QorUdmMovieInfo& movie);
  // Two points of the picture lie `distance` apart. When that gives no scale, it is stored all the
  // same and the columns stay as they are.
  bool SetVideoScale(double distance, double startX, double startY, double endX, double endY,
                     double& factor);
  bool SetVideoScaleUnits(const std::string& units);
  bool SetOrigin(double x, double y);
  bool SetAxisRotation(double radians);

  // The columns alone.
  bool SetScaleFactor(double factor);
  bool SetScaleUnits(const std::string& units);
  // The movie alone.
  bool SetOriginUDM(double x, double y);
  bool SetAxisRotationUDM(double radians);

  // How the video is shown.

  bool SetVideoTrimRange(int startFrame, int endFrame);
  bool SetSelectedVideoFrame(int frame);
  bool SetFrameAdvanceMultiplier(int multiplier);
  bool SetFrameRateMultiplier(double multiplier);  // the time column follows
  bool SetVideoShowTrails(bool show);
  // These two are true without a movie, too.
  bool SetVideoVisibilty(bool visible);
  bool SetVectorDisplay(const VAVectorDisplay& display);

  // Writes the fields that the record's mask names, and shows times as finely as the frames lie.
  // Returns the movie's id.
  uint32_t SetVideoInfo(const _QorUdmMovieInfo& movie, const QorMediaInfo& media);
  // The caller releases the record with qor_udm_movie_info_free.
  _QorUdmMovieInfo* GetUdmMovieInfo(uint32_t videoId, uint32_t mask) const;

 private:
  struct Derivative;
  // What one coordinate of the centre of mass is computed from.
  struct CenterOfMassInputs {
    std::vector<uint32_t> groupIds;
    std::vector<uint32_t> objectIds;
    std::string unit;
  };

  uint32_t GetDocumentId() const;
  std::shared_ptr<StoreCollection> RequireStoreCollection() const;
  bool AddMovie() const;
  void AddTrace(uint32_t objectId, size_t number) const;
  bool LoadSettings(uint32_t videoId);

  // Reads the movie's fields of that mask, lets `change` alter them and writes them back.
  bool ChangeMovie(uint32_t mask, const std::function<void(_QorUdmMovieInfo&)>& change) const;
  void ChangePixelStores(const std::function<void(PixelStore&)>& change) const;
  void ReportWholeColumn(StoreCollection& dataSet, const std::shared_ptr<DataStore>& store) const;

  uint32_t CreateCalcColumn(const std::string& name, const std::string& unit, QorUdmEqType type,
                            const std::vector<uint32_t>& inputGroups, const char* kind);
  uint32_t CreateDerivative(const Derivative& derivative, uint32_t sourceColumnId,
                            const std::string& name);
  // The column's derivative, which is made, and named after it, unless it is there.
  uint32_t EnsureDerivative(const Derivative& derivative, uint32_t sourceColumnId);
  void CreateDerivatives(Pair<uint32_t> columnIds);
  std::shared_ptr<CalcStore> FindDerivative(const Derivative& derivative,
                                            const DataStore& source) const;
  std::optional<Pair<std::shared_ptr<CalcStore>>> FindPolar(Pair<uint32_t> columnIds) const;
  // The x and y columns of all objects; their r and θ, too, when `withPolar` is set.
  std::vector<Pair<uint32_t>> GetPositionColumns(bool withPolar) const;
  bool RemovePolar(Pair<uint32_t> columnIds);
  bool RemoveWithDerivatives(const std::shared_ptr<DataStore>& position);

  // Also brings mMasses up to date.
  std::optional<Pair<CenterOfMassInputs>> GetDependentDataForCenterOfMass();

  static const Derivative kVelocity, kAcceleration;

  DataWorld& mDataWorld;
  uint32_t mDataSetId = 0;
  bool mCenterOfMassEnabled = false;
  bool mAccelerationEnabled = false;
  VACoordinateMode mCoordinateMode = VACoordinateMode::RECTANGULAR;
  pp::VarDictionary mTexts;     // nothing fills it, so the English words stay
  std::vector<double> mMasses;  // in grams, in the order of the objects' X columns
};

}  // namespace qor
