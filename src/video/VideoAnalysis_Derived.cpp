// Velocity, acceleration, polar coordinates and the centre of mass.

#include <algorithm>
#include <limits>
#include <numeric>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/PixelStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/host/Logger.h"
#include "src/video/VideoAnalysis.h"

namespace qor {

// Adds calculated columns to a video analysis: velocity, acceleration, polar radius and angle, and
// the mass-weighted centre of the tracked objects. The creators end in CreateCalcColumn, which
// makes a column group and returns its column id, or 0 on failure. Derivative and polar columns
// are not remembered in members; they are found again by equation type and by the columns they
// depend on, so a position must still exist when its derived columns are looked up. The centre's
// column ids live in the movie's record, while the masses and the on/off switches are members
// shared by these methods.
struct VideoAnalysis::Derivative {
  QorUdmEqType type;
  QorUdmEqType parsedType;  // what it becomes with the client's tree
  const char* function;
  const char* word;
  const char* unit;
  const char* kind;  // for the log
};

const VideoAnalysis::Derivative VideoAnalysis::kVelocity{
    QorUdmEqType{35}, QorUdmEqType{55}, "firstDerivative", "Velocity", "/s", "velocity "};
const VideoAnalysis::Derivative VideoAnalysis::kAcceleration{
    QorUdmEqType{36}, QorUdmEqType{56}, "secondDerivative", "Acceleration", "/s²", "acceleration "};

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr QorUdmEqType kPolarRadius{51}, kPolarAngle{52};

// Returns a copy, so changing it leaves the group as it was. A store without a group yields
// default parameters, which lets callers read a name or units without a null check.
DataGroupParams ParamsOf(const DataStore& store) {
  return store.GetGroup() ? *store.GetGroup()->GetParams() : DataGroupParams();
}

// Brings the masses to one unit so that they can be weighed against each other: 2 kg gives 2000,
// and 2 lbs gives 907.18474. A unit outside the table is logged and its number is passed on
// unconverted.
double ConvertMassToGrams(const VAObjectProperties& object) {
  constexpr struct {
    const char* unit;
    double grams;
  } kUnits[] = {{"g", 1}, {"kg", 1000}, {"lbs", 453.59237}};
  for (const auto& [unit, grams] : kUnits)
    if (object.massUnits == unit) return object.mass * grams;
  Log(LogLevel::kWarning, "ConvertMassToGrams found unsupported units: %s",
      object.massUnits.c_str());
  return object.mass;
}

}  // namespace

// ---- making columns

uint32_t VideoAnalysis::CreateCalcColumn(const std::string& name, const std::string& unit,
                                         QorUdmEqType type,
                                         const std::vector<uint32_t>& inputGroups,
                                         const char* kind) {
  // Starts from the session's defaults for calculated columns and overrides only what follows. The
  // order of inputGroups is kept as the order of the equation's inputs.
  DataGroupParams params =
      DefaultDataGroupParams(mDataWorld.GetHost().GetSessionType(), StoreType::kCalc);
  params.name = name;
  params.units = unit;
  params.calcEquation = type;
  params.calcDependentGroups = inputGroups;
  params.precision = {.precision = 2};
  params.metered = params.editable = params.deletable = false;
  params.replaceDependent = params.calcUserEditable = false;
  params.plotted = true;
  // The centre of mass is excepted because its values come from ComputeCenterOfMass, which needs
  // the object masses, and not from a formula over columns alone.
  if (type != CalcStoreEq::kCenterOfMass) params.calcCustomEqNeedsParsing = true;

  const uint32_t groupId = mDataWorld.CreateCalcColumnGroup(params, 0);
  const auto dataSet = GetStoreCollection();
  // The data world answers with a group id, but callers work with column ids, so the new store is
  // looked up through its group. A zero group id or a missing data set ends in the warning and a
  // result of 0.
  if (const auto store = groupId && dataSet ? dataSet->GetDataStoreByGroupId(groupId) : nullptr)
    return store->GetColumnId();
  Log(LogLevel::kWarning, "Failed to create %scolumn: %s", kind, name.c_str());
  return 0;
}

// Always adds a new column, even if the source already has such a derivative; EnsureDerivative is
// the variant that looks first.
uint32_t VideoAnalysis::CreateDerivative(const Derivative& derivative, uint32_t sourceColumnId,
                                         const std::string& name) {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return 0;
  const auto source = dataSet->GetDataStore(sourceColumnId);
  const auto times = dataSet->GetTimeStore();
  if (!source || !times) return 0;
  // The unit is built from the source's own: "m" becomes "m/s" for velocity and "m/s²" for
  // acceleration. The source group goes first and the time group second, as the numerator and
  // denominator of the derivative.
  return CreateCalcColumn(name, ParamsOf(*source).units + derivative.unit, derivative.type,
                          {source->GetGroupId(), times->GetGroupId()}, derivative.kind);
}

uint32_t VideoAnalysis::CreateVelocityColumn(uint32_t sourceColumnId, const std::string& name) {
  return CreateDerivative(kVelocity, sourceColumnId, name);
}

uint32_t VideoAnalysis::CreateAccelerationColumn(uint32_t sourceColumnId, const std::string& name) {
  return CreateDerivative(kAcceleration, sourceColumnId, name);
}

// Can be called repeatedly: an existing derivative is returned instead of a second one being made.
// An unknown source column gives 0. A new column is named after its source, so "X Ball" is
// followed by a space and the text for the derivative's word.
uint32_t VideoAnalysis::EnsureDerivative(const Derivative& derivative, uint32_t sourceColumnId) {
  const auto source = mDataWorld.FindStoreForColumn(sourceColumnId);
  if (!source) return 0;
  if (const auto present = FindDerivative(derivative, *source)) return present->GetColumnId();
  return CreateDerivative(derivative, sourceColumnId,
                          ParamsOf(*source).name + " " + GetText(derivative.word));
}

void VideoAnalysis::CreateDerivatives(Pair<uint32_t> columnIds) {
  EnsureDerivative(kVelocity, columnIds.first);
  EnsureDerivative(kVelocity, columnIds.second);
  // Velocity is made for both coordinates regardless, while acceleration depends on the switch.
  // EnableAccelerationColumns adds the missing ones later for positions that were created while it
  // was off.
  if (!mAccelerationEnabled) return;
  EnsureDerivative(kAcceleration, columnIds.first);
  EnsureDerivative(kAcceleration, columnIds.second);
}

uint32_t VideoAnalysis::CreatePolarCoordColumn(const std::string& name, const std::string& unit,
                                               QorUdmEqType type, uint32_t xColumnId,
                                               uint32_t yColumnId) {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return 0;
  // Both inputs are needed, since radius and angle each depend on x and y. FindPolar relies on
  // this when it asks for stores that need both columns.
  const auto x = dataSet->GetDataStore(xColumnId), y = dataSet->GetDataStore(yColumnId);
  return x && y ? CreateCalcColumn(name, unit, type, {x->GetGroupId(), y->GetGroupId()}, "") : 0;
}

bool VideoAnalysis::CreatePolarCoordColumns(const std::string& suffix, uint32_t xColumnId,
                                            uint32_t yColumnId) {
  // The radius is a length and takes the movie's scale units; the angle is in radians whatever the
  // scale. With the suffix " Ball" the columns are called "r Ball" and "θ Ball".
  const uint32_t radius =
      CreatePolarCoordColumn("r" + suffix, GetScaleUnits(), kPolarRadius, xColumnId, yColumnId);
  const uint32_t angle =
      CreatePolarCoordColumn("θ" + suffix, "rad", kPolarAngle, xColumnId, yColumnId);
  // Runs before the result is known, so if only one of the two columns was made, that one still
  // gets its derivatives although the method returns false.
  CreateDerivatives({radius, angle});
  return radius && angle;
}

// ---- finding them again

std::shared_ptr<CalcStore> VideoAnalysis::FindDerivative(const Derivative& derivative,
                                                         const DataStore& source) const {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return nullptr;
  for (const auto& store : dataSet->GetDataStores<CalcStore>()) {
    const auto equation = store->GetEquation();
    // The type alone would match the velocity of every object, so the store must also depend on
    // this very source column.
    if (!equation || !store->NeedsColumn(source.GetColumnId())) continue;
    // Both forms count: a velocity column is recognised as type 35 as well as type 55. Without the
    // second, EnsureDerivative would add a duplicate once the formula had been parsed.
    const QorUdmEqType type = equation->GetType();
    if (type == derivative.type || type == derivative.parsedType) return store;
    // A client may have sent the tree as a custom formula. One that users may edit is their own.
    const std::string formula = equation->GetPackage().GetExpression().Description();
    if (!ParamsOf(*store).calcUserEditable && formula.starts_with(derivative.function))
      return store;
  }
  return nullptr;
}

// Gives both columns or nothing: a radius without its angle is reported as no polar pair, and
// callers may therefore dereference both pointers.
auto VideoAnalysis::FindPolar(Pair<uint32_t> columnIds) const
    -> std::optional<Pair<std::shared_ptr<CalcStore>>> {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return std::nullopt;
  const auto x = dataSet->GetDataStore(columnIds.first),
             y = dataSet->GetDataStore(columnIds.second);
  if (!x || !y) return std::nullopt;
  Pair<std::shared_ptr<CalcStore>> polar;
  for (const auto& store : dataSet->GetDataStores<CalcStore>()) {
    // Velocities and accelerations of the radius or angle pass no further than the type checks
    // below, so only the two polar positions can be picked.
    if (!store->NeedsColumn(columnIds.first) || !store->NeedsColumn(columnIds.second)) continue;
    if (store->GetEquationType() == kPolarRadius) polar.first = store;
    if (store->GetEquationType() == kPolarAngle) polar.second = store;
    if (polar.first && polar.second) return polar;
  }
  return std::nullopt;
}

VideoAnalysis::Coordinate VideoAnalysis::GetTraceCalcColumns(
    std::shared_ptr<DataStore> position) const {
  // A null position gives an empty coordinate, so callers can pass the result of a failed lookup
  // straight in. The derivatives may be null even when the position is not.
  if (!position) return {};
  return {position, FindDerivative(kVelocity, *position), FindDerivative(kAcceleration, *position)};
}

auto VideoAnalysis::GetObjectStores(uint32_t objectId) const -> std::optional<Pair<Coordinate>> {
  const auto x = GetPixelStoreX(objectId), y = GetPixelStoreY(objectId);
  if (!x || !y) return std::nullopt;
  return Pair<Coordinate>{GetTraceCalcColumns(x), GetTraceCalcColumns(y)};
}

auto VideoAnalysis::GetObjectStoresPolar(uint32_t objectId) const
    -> std::optional<Pair<Coordinate>> {
  // The same as GetObjectStores, but one step further along: the polar columns are taken as
  // positions, and their own velocity and acceleration are looked up from them.
  const auto polar = GetPolarPositionStores(objectId);
  if (!polar) return std::nullopt;
  return Pair<Coordinate>{GetTraceCalcColumns(polar->first), GetTraceCalcColumns(polar->second)};
}

auto VideoAnalysis::GetPolarPositionStores(uint32_t objectId) const
    -> std::optional<Pair<std::shared_ptr<CalcStore>>> {
  const auto x = GetPixelStoreX(objectId), y = GetPixelStoreY(objectId);
  return x && y ? FindPolar({x->GetColumnId(), y->GetColumnId()}) : std::nullopt;
}

auto VideoAnalysis::GetPolarPositionStoresCoM() const
    -> std::optional<Pair<std::shared_ptr<CalcStore>>> {
  _QorUdmCenterOfMassColumns center;
  // The switch is tested first because the ids in the record are meaningful only while the centre
  // of mass is enabled.
  if (!mCenterOfMassEnabled || !GetCenterOfMassColumns(center)) return std::nullopt;
  return FindPolar({center.x, center.y});
}

auto VideoAnalysis::GetPositionColumns(bool withPolar) const -> std::vector<Pair<uint32_t>> {
  std::vector<Pair<uint32_t>> columns;
  for (const uint32_t objectId : GetObjectIds()) {
    const auto x = GetPixelStoreX(objectId), y = GetPixelStoreY(objectId);
    // An object with only one of its two pixel stores is left out, so both ids of a pair belong to
    // the same object.
    if (!x || !y) continue;
    columns.emplace_back(x->GetColumnId(), y->GetColumnId());
    // The lookup uses the x and y pair that was just appended. The polar pair, if there is one,
    // follows it directly, so callers can treat both kinds alike as positions to derive from.
    if (const auto polar = withPolar ? FindPolar(columns.back()) : std::nullopt)
      columns.emplace_back(polar->first->GetColumnId(), polar->second->GetColumnId());
  }
  return columns;
}

// ---- renaming and switching

void VideoAnalysis::UpdateNameForObjectColumns(uint32_t objectId, const std::string& name) {
  const auto setName = [](const std::shared_ptr<DataStore>& store, const std::string& text) {
    // Missing stores are skipped here, since acceleration may be switched off and rename passes
    // all three members without testing them.
    if (store && store->GetGroup()) store->GetGroup()->SetName(text, false, false);
  };
  const auto rename = [&](const Coordinate& coordinate, const std::string& letter) {
    const std::string text = letter + " " + name;
    setName(coordinate.position, text);
    setName(coordinate.velocity, text + " " + GetText(kVelocity.word));
    setName(coordinate.acceleration, text + " " + GetText(kAcceleration.word));
  };
  // For an object named "Ball" the positions become "X Ball" and "Y Ball". SetCoordinateMode
  // depends on this pattern when it swaps the leading letter for r or θ.
  if (const auto stores = GetObjectStores(objectId)) {
    rename(stores->first, "X");
    rename(stores->second, "Y");
  }
  if (const auto stores = GetObjectStoresPolar(objectId)) {
    rename(stores->first, "r");
    rename(stores->second, "θ");
  }
}

bool VideoAnalysis::EnableAccelerationColumns() {
  // The switch is set before the columns are made, and a second call returns at once without
  // searching or creating anything.
  if (std::exchange(mAccelerationEnabled, true)) return true;
  // Polar positions get accelerations only in polar mode. On a later change to that mode
  // CreatePolarCoordColumns adds them itself, because the switch is already on by then.
  for (const auto& [first, second] :
       GetPositionColumns(mCoordinateMode == VACoordinateMode::POLAR)) {
    EnsureDerivative(kAcceleration, first);
    EnsureDerivative(kAcceleration, second);
  }
  if (!mCenterOfMassEnabled) return true;

  // The record is read before it is changed because UpdateUDM replaces all six ids; starting from
  // an empty struct would lose the positions and velocities.
  _QorUdmCenterOfMassColumns center;
  if (!GetCenterOfMassColumns(center)) {
    Log(LogLevel::kWarning, "Failed to get center of mass columns");
    return false;
  }
  center.x_acceleration = EnsureDerivative(kAcceleration, center.x);
  center.y_acceleration = EnsureDerivative(kAcceleration, center.y);
  return UpdateUDM(center);
}

bool VideoAnalysis::DisableAccelerationColumns() {
  if (!std::exchange(mAccelerationEnabled, false)) return true;
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return false;

  // Polar columns are included whatever the mode, so that an acceleration belonging to any
  // remaining polar pair is removed as well.
  std::vector<Pair<uint32_t>> positions = GetPositionColumns(true);
  _QorUdmCenterOfMassColumns center;
  const bool hasCenter = mCenterOfMassEnabled && GetCenterOfMassColumns(center);
  if (hasCenter) positions.emplace_back(center.x, center.y);
  // The polar pair of the centre is not covered by GetPositionColumns, which goes through the
  // tracked objects only.
  if (const auto polar = GetPolarPositionStoresCoM())
    positions.emplace_back(polar->first->GetColumnId(), polar->second->GetColumnId());

  bool done = true;
  // A failed removal does not stop the loop; it is remembered in done while the remaining columns
  // are still tried.
  for (const auto& [first, second] : positions)
    for (const uint32_t columnId : {first, second})
      if (const auto store = GetTraceCalcColumns(dataSet->GetDataStore(columnId)).acceleration)
        done &= mDataWorld.RemoveColumnGroup(store->GetGroupId());
  center.x_acceleration = center.y_acceleration = 0;
  // The update stands before done so that the acceleration ids are cleared in the record even if a
  // removal failed. Without a centre of mass there is nothing to write.
  return (!hasCenter || UpdateUDM(center)) && done;
}

// The data set would take only those derivatives along whose formula has been parsed.
bool VideoAnalysis::RemoveWithDerivatives(const std::shared_ptr<DataStore>& position) {
  // All three stores are gathered before the first removal, because the derivatives are found
  // through the position. They then go first and the position last, so nothing is left depending
  // on a removed column.
  const Coordinate coordinate = GetTraceCalcColumns(position);
  bool done = true;
  for (const auto& store : std::initializer_list<std::shared_ptr<DataStore>>{
           coordinate.acceleration, coordinate.velocity, position})
    if (store) done &= mDataWorld.RemoveColumnGroup(store->GetGroupId());
  return done;
}

bool VideoAnalysis::RemovePolar(Pair<uint32_t> columnIds) {
  const auto polar = FindPolar(columnIds);
  // Nothing to remove counts as success, which makes the call harmless for an object that has no
  // polar columns.
  if (!polar) return true;
  // The result is kept in a variable so that the angle is removed even when removing the radius
  // failed; a plain && in this order would skip it.
  const bool radiusIsGone = RemoveWithDerivatives(polar->first);
  return RemoveWithDerivatives(polar->second) && radiusIsGone;
}

void VideoAnalysis::SetCoordinateMode(VACoordinateMode mode) {
  // Setting the mode that is already in force ends here, which keeps a repeated call from creating
  // a second set of polar columns.
  if (std::exchange(mCoordinateMode, mode) == mode) return;
  const bool isPolar = mode == VACoordinateMode::POLAR;
  // Only x and y pairs are collected, since both branches start from them: one to create the polar
  // columns, the other to find them.
  const std::vector<Pair<uint32_t>> positions = GetPositionColumns(false);
  _QorUdmCenterOfMassColumns center;
  const bool hasCenter = mCenterOfMassEnabled && GetCenterOfMassColumns(center);

  if (isPolar) {
    Log("Setting coodinate mode: POLAR");
    for (const auto& [x, y] : positions) {
      // What follows the name's first character, which may take several bytes.
      const std::string name = ParamsOf(*mDataWorld.FindStoreForColumn(x)).name;
      // Skips one whole UTF-8 character, whose continuation bytes have the form 10xxxxxx. "X Ball"
      // leaves " Ball", giving "r Ball"; a leading "θ" takes two bytes and is skipped entirely. An
      // empty name leaves an empty suffix.
      size_t rest = std::min<size_t>(1, name.size());
      while (rest < name.size() && (name[rest] & 0xC0) == 0x80) ++rest;
      CreatePolarCoordColumns(name.substr(rest), x, y);
    }
    if (hasCenter) CreatePolarCoordColumns(" CoM", center.x, center.y);
  } else {
    Log("Setting coordiate mode: RECTANGULAR");
    // Without a data set FindPolar finds nothing and RemovePolar would report success, so this
    // case has to be counted as a failure up front.
    bool done = GetStoreCollection() != nullptr;
    for (const Pair<uint32_t>& position : positions) done &= RemovePolar(position);
    if (hasCenter) done &= RemovePolar({center.x, center.y});
    if (!done) Log(LogLevel::kWarning, "Failed to remove polar coordinate column(s)");
  }
  ChangeMovie(kQorUdmMovieMaskPolar, [&](auto& movie) { movie.polar_coordinates = isPolar; });
}

// ---- the centre of mass

auto VideoAnalysis::GetDependentDataForCenterOfMass() -> std::optional<Pair<CenterOfMassInputs>> {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) {
    Log(LogLevel::kWarning, "Failed to get store collection");
    return std::nullopt;
  }
  CenterOfMassInputs x, y;
  for (const auto& store : dataSet->GetDataStores<PixelStore>()) {
    if (!store->IsFirstCoordinate() && !store->IsSecondCoordinate()) continue;
    CenterOfMassInputs& axis = store->IsFirstCoordinate() ? x : y;
    // The first store of an axis decides the unit of its centre of mass column.
    if (axis.groupIds.empty()) axis.unit = ParamsOf(*store).units;
    axis.groupIds.push_back(store->GetGroupId());
    axis.objectIds.push_back(store->GetVertexId());
  }

  // The masses follow the order of x.objectIds, and so of the groups that become the equation's
  // inputs. That is what lets ComputeCenterOfMass pair values and masses by position. They are
  // rebuilt even when the checks below reject the inputs.
  mMasses.clear();
  for (const uint32_t objectId : x.objectIds) {
    VAObjectProperties object;
    if (!GetObjectProps(objectId, object))
      Log(LogLevel::kWarning, "Failed to get object properties for objectId=%u", objectId);
    mMasses.push_back(ConvertMassToGrams(object));
  }
  // A centre of mass needs at least two objects, each with both coordinates. One object, or three
  // x columns against two y columns, gives no result.
  if (x.groupIds.size() < 2 || x.groupIds.size() != y.groupIds.size()) return std::nullopt;
  // Since one list of masses serves both axes, the objects must come in the same order in x and y,
  // not merely be the same objects.
  if (x.objectIds == y.objectIds) return std::pair(x, y);
  Log(LogLevel::kWarning, "Found invalid ordering of x/y column pairs, objectIds match line up");
  return std::nullopt;
}

double VideoAnalysis::ComputeCenterOfMass(const std::vector<double>& values) {
  if (mMasses.empty()) GetDependentDataForCenterOfMass();  // only the video application loads them
  // The values belong to one row, with one value per object. A count that differs from the masses
  // means they cannot be paired, so the row gets NaN.
  if (values.size() != mMasses.size()) {
    Log(LogLevel::kWarning, "Mismatch between values and masses (%zu x %zu)", values.size(),
        mMasses.size());
    return kNaN;
  }
  const double total = std::accumulate(mMasses.begin(), mMasses.end(), 0.0);
  // Avoids dividing by zero when no object has mass.
  if (total == 0) return kNaN;
  // The weighted mean: values 2 and 6 with masses 100 and 300 give (200 + 1800) / 400 = 5. A NaN
  // among the values makes the result NaN too.
  return std::inner_product(values.begin(), values.end(), mMasses.begin(), 0.0) / total;
}

uint32_t VideoAnalysis::CreateCenterOfMassColumn(const std::vector<uint32_t>& groupIds,
                                                 const std::string& name, const std::string& unit) {
  return CreateCalcColumn(name, unit, CalcStoreEq::kCenterOfMass, groupIds, "center of mass ");
}

bool VideoAnalysis::EnableCenterOfMass(VACenterOfMassColumns& columns) {
  if (!GetStoreCollection()) {
    Log(LogLevel::kWarning, "No StoreCollection found");
    return false;
  }
  if (mCenterOfMassEnabled) return false;
  // Besides the inputs this loads mMasses, which must be ready before the columns below are
  // calculated.
  const auto inputs = GetDependentDataForCenterOfMass();
  if (!inputs) {
    Log(LogLevel::kWarning, "Failed to get dependent data for center of mass columns");
    return false;
  }

  _QorUdmCenterOfMassColumns center;
  center.x = CreateCenterOfMassColumn(inputs->first.groupIds, "X CoM", inputs->first.unit);
  center.y = CreateCenterOfMassColumn(inputs->second.groupIds, "Y CoM", inputs->second.unit);
  // The derivatives come after both positions because each is built from the column id of its
  // position.
  center.x_velocity = EnsureDerivative(kVelocity, center.x);
  center.y_velocity = EnsureDerivative(kVelocity, center.y);
  if (mAccelerationEnabled) {
    center.x_acceleration = EnsureDerivative(kAcceleration, center.x);
    center.y_acceleration = EnsureDerivative(kAcceleration, center.y);
  }
  if (mCoordinateMode == VACoordinateMode::POLAR)
    CreatePolarCoordColumns(" CoM", center.x, center.y);
  // The ids are stored in the movie's record, from where the other methods read them back through
  // GetCenterOfMassColumns.
  if (!UpdateUDM(center)) return false;
  columns = {center.x,
             center.y,
             center.x_velocity,
             center.y_velocity,
             center.x_acceleration,
             center.y_acceleration};
  // The switch is set last, so an attempt that returned early still counts as disabled.
  return mCenterOfMassEnabled = true;
}

bool VideoAnalysis::DisableCenterOfMass() {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) {
    Log(LogLevel::kWarning, "No StoreCollection found");
    return false;
  }
  if (!std::exchange(mCenterOfMassEnabled, false)) return false;

  _QorUdmCenterOfMassColumns center;
  // The polar columns go first, while the x and y columns they are found through still exist. The
  // switch is already off here, but reading the ids does not depend on it.
  bool done = !GetCenterOfMassColumns(center) || RemovePolar({center.x, center.y});
  // The columns are found by equation type rather than by the stored ids, so they are removed even
  // if the record could not be read.
  for (const auto& store : dataSet->GetDataStores<CalcStore>())
    if (store->GetEquationType() == CalcStoreEq::kCenterOfMass)
      done &= RemoveWithDerivatives(store);
  // Clearing the ids matters for loading, because LoadSettings takes nonzero x and y ids as a sign
  // that the centre of mass is enabled. They are cleared only after all removals succeeded.
  return done && UpdateUDM({});
}

bool VideoAnalysis::UpdateCenterOfMassDependencies() {
  if (!mCenterOfMassEnabled) return true;
  _QorUdmCenterOfMassColumns center;
  if (!GetCenterOfMassColumns(center)) return false;
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return true;
  // Collects the current pixel stores and reloads the masses, so that a changed set of objects
  // reaches both the equation's inputs and the weights.
  const auto inputs = GetDependentDataForCenterOfMass();
  if (!inputs) {
    Log(LogLevel::kWarning, "Failed to get dependent data to update center of mass columns");
    return false;
  }

  // One NaN per row blanks the old results, which were calculated from the previous inputs.
  const std::vector<double> nothing(dataSet->GetRowCount(), kNaN);
  for (const uint32_t columnId : {center.x, center.y, center.x_velocity, center.y_velocity,
                                  center.x_acceleration, center.y_acceleration}) {
    const auto store = std::dynamic_pointer_cast<CalcStore>(dataSet->GetDataStore(columnId));
    // Derivatives that do not exist, such as accelerations while these are switched off, are
    // passed over here.
    if (!store) continue;
    store->SetData(nothing, 0);
    mDataWorld.UpdateDataForColumn(store, 0, dataSet->GetRowCount());
  }

  // Through the group, so that the document knows the new inputs too.
  const auto update = [&](uint32_t columnId, const CenterOfMassInputs& axis) {
    DataGroupParams params;
    params.calcEquation = CalcStoreEq::kCenterOfMass;
    params.calcDependentGroups = axis.groupIds;
    const auto store = dataSet->GetDataStore(columnId);
    return store && mDataWorld.UpdateGroupCalcParams(store->GetGroupId(), params);
  };
  // Both axes are updated before either result is tested, so a failure in x does not hold back y
  // and the warning can name each.
  const bool xIsDone = update(center.x, inputs->first), yIsDone = update(center.y, inputs->second);
  if (xIsDone && yIsDone) return true;
  Log(LogLevel::kWarning, "Failed to update CoM columns xId=%u, yId=%u: %s %s", center.x, center.y,
      xIsDone ? "" : "X failed", yIsDone ? "" : "Y failed");
  return false;
}

}  // namespace qor
