/*
 * Keeps the shared properties of an experiment's groups and carries their changes to the document.
 * A setter swaps in a changed copy of the parameters and marks what changed; ApplyParams takes the
 * marks, lets WriteToColumn fill a document record for each column, and announces the group if no
 * column refused. The collection holds the same groups in display order, by id and by name, so
 * adding, renaming and removing must keep the three in step. Where both mutexes are needed, the
 * collection's is taken before the group's.
 */
#include "src/dataworld/DataGroup.h"

#include <algorithm>
#include <atomic>
#include <sstream>

#include "src/dataworld/Color.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/UniqueId.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// Counts the names that any group has given up.
std::atomic<uint64_t> sFreedNames = 0;

// What was changed since the group was last written.
enum ParamBits : uint32_t {
  // A mark reaches the document only through a matching Take in WriteToColumn. Those without one,
  // such as kBase, kRange and kPlotted, end up in the log as unused, but ApplyParams still
  // announces the group for them.
  kName = 0x1,
  kUnit = 0x2,
  kMetered = 0x8,
  kBase = 0x10,
  kEditable = 0x20,  // also calcUserEditable
  kPrecision = 0x40,
  kRange = 0x80,
  kReplaceDependent = 0x100,
  kPlotted = 0x200,
  kDeletable = 0x400,
  kSensorId = 0x800,
  kSensorMapId = 0x1000,
  kCalcEquation = 0x2000,
  kCalcDependentGroups = 0x4000,
  kCalcCoefficients = 0x8000,
  kCalcCustomEquation = 0x20000,
  kMeterId = 0x40000,
  kSMAXY = 0x80000,
  kScaleMode = 0x100000,
  kColor = 0x200000,
  kDirection = 0x400000,
  kErrorBarType = 0x800000,
  kErrorBarValue = 0x1000000,
  kErrorBarColumnId = 0x2000000,
};

// Collects the fields of a document record and the log's account of them.
class ColumnRecord {
 public:
  explicit ColumnRecord(uint32_t marked) : mUnused(marked) {}

  // True when the property is to be written; `write` puts it into the record.
  template <class Write>
  void Take(uint32_t bit, uint64_t field, const Write& write) {
    if (!(mUnused & bit)) return;
    mUnused &= ~bit;
    info.mask |= field;
    write();
  }

  template <class Value>
  void Note(const char* what, const Value& value) {
    mText << '\n' << what << value;
  }

  uint32_t Unused() const { return mUnused; }
  std::string Text() const { return mText.str(); }

  // Holds bare pointers into the parameters and the list of resolved column ids, so both must
  // outlive the call that hands the record to the document.
  _QorUdmDatacolumnInfo info;

 private:
  uint32_t mUnused;
  std::ostringstream mText;
};

// The columns of these groups in the data set that holds the column.
bool ResolveGroups(const DataWorld& world, uint32_t columnId, const std::vector<uint32_t>& groups,
                   std::vector<uint32_t>& columnIds) {
  // A calculated column must refer to columns of its own data set. If group 5 has column 11 in one
  // data set and 21 in another, a column of the second gets 21.
  const auto dataSet = world.GetContainingStoreCollection(columnId);
  if (!dataSet) {
    Log("Failed to resolve store and collection for column %u", columnId);
    return false;
  }
  for (const uint32_t group : groups) {
    if (const auto store = dataSet->GetDataStoreByGroupId(group)) {
      columnIds.push_back(store->GetColumnId());
    } else {
      // The group is left out and the result is still true, so the list can be shorter than
      // groups.
      Log("Failed to translte groupId %u to store", group);
    }
  }
  return true;
}

}  // namespace

DataGroup::DataGroup(DataWorld& world, uint32_t groupId, StoreType type,
                     const DataGroupParams& params)
    : mWorld(world),
      mGroupId(groupId),
      mStoreType(type),
      mParams(std::make_shared<const DataGroupParams>(params)) {}

std::shared_ptr<DataGroup> DataGroup::Create(DataWorld& world, uint32_t groupId, StoreType type,
                                             const DataGroupParams& params) {
  // The constructor is private, so std::make_shared could not reach it. A shared owner is required
  // because SetName and NotifyParams call shared_from_this().
  return std::shared_ptr<DataGroup>(new DataGroup(world, groupId, type, params));
}

std::shared_ptr<const DataGroupParams> DataGroup::GetParams() const {
  MutexLock lock(mMutex);
  return mParams;
}

template <class Change>
void DataGroup::ChangeParams(const Change& change) {
  MutexLock lock(mMutex);
  // The old object stays untouched for readers that still hold it from GetParams(); only the
  // pointer is exchanged. The change runs with mMutex held, so it should do no more than assign
  // fields.
  auto params = std::make_shared<DataGroupParams>(*mParams);
  change(*params);
  mParams = std::move(params);
}

template <class Change>
void DataGroup::Set(uint32_t bits, bool defer, bool notifyOnly, const Change& change) {
  // The value goes in before its mark. The other way round, an ApplyParams() in between could take
  // the mark, write the old value and leave the new one unmarked.
  ChangeParams(change);
  if (!notifyOnly) {
    MutexLock lock(mMutex);
    mParamsMask |= bits;
  }
  // With both flags set only the value changes: no mark is left and nothing is announced.
  if (defer) return;
  if (notifyOnly) {
    NotifyParams();
  } else {
    ApplyParams();
  }
}

void DataGroup::SetName(const std::string& name, bool defer, bool notifyOnly) {
  if (!GetParams()->allowDuplicateName) {
    // GetGroupByName skips groups without columns, so their names can be taken over. Finding this
    // group itself is no clash.
    const auto other = mWorld.GetGroups().GetGroupByName(name);
    if (other && other->GetGroupId() != mGroupId) {
      Log(LogLevel::kError, "%s, %d: name '%s' already used by group %u", __func__, __LINE__,
          name.c_str(), other->GetGroupId());
      return;
    }
  }
  // Must come before Set: NoteName finds the old index entry by the name that the parameters still
  // hold. After the change it would look under the new name and leave the old entry in place.
  mWorld.GetGroups().NoteName(shared_from_this(), name);
  Set(kName, defer, notifyOnly, [&](DataGroupParams& params) { params.name = name; });
}

// The other setters differ only in the property that they change.
#define QOR_DEFINE_SETTER(Name, Type, field, bit)                                        \
  void DataGroup::Set##Name(Type value, bool defer, bool notifyOnly) {                   \
    Set(bit, defer, notifyOnly, [&](DataGroupParams& params) { params.field = value; }); \
  }
QOR_DEFINE_SETTER(Unit, const std::string&, units, kUnit)
QOR_DEFINE_SETTER(Metered, bool, metered, kMetered)
QOR_DEFINE_SETTER(Base, bool, base, kBase)
QOR_DEFINE_SETTER(Editable, bool, editable, kEditable)
QOR_DEFINE_SETTER(Precision, const qor::Precision&, precision, kPrecision)
QOR_DEFINE_SETTER(Range, const qor::Range&, range, kRange)
QOR_DEFINE_SETTER(ReplaceDependent, bool, replaceDependent, kReplaceDependent)
QOR_DEFINE_SETTER(Plotted, bool, plotted, kPlotted)
QOR_DEFINE_SETTER(Deletable, bool, deletable, kDeletable)
QOR_DEFINE_SETTER(SensorId, int, sensorId, kSensorId)
QOR_DEFINE_SETTER(SensorMapId, const std::string&, sensorMapId, kSensorMapId)
QOR_DEFINE_SETTER(MeterId, uint32_t, meterId, kMeterId)
QOR_DEFINE_SETTER(SMAXY, double, SMAXY, kSMAXY)
QOR_DEFINE_SETTER(ScaleMode, ScaleModeType, scaleMode, kScaleMode)
QOR_DEFINE_SETTER(CalcUserEditable, bool, calcUserEditable, kEditable)
QOR_DEFINE_SETTER(Color, const std::string&, color, kColor)
QOR_DEFINE_SETTER(Direction, QorUdmDatacolumnDirection, direction, kDirection)
QOR_DEFINE_SETTER(ErrorBarType, QorUdmErrorBarType, errorBarType, kErrorBarType)
QOR_DEFINE_SETTER(ErrorBarValue, double, errorBarValue, kErrorBarValue)
QOR_DEFINE_SETTER(ErrorBarColumnId, uint32_t, errorBarColumnId, kErrorBarColumnId)
#undef QOR_DEFINE_SETTER

void DataGroup::SetCalcParams(const DataGroupParams& params, bool defer, bool notifyOnly) {
  // The document has one field flag for the whole equation, so the four marks are set together; a
  // record with just one of them would go out without the other parts.
  Set(kCalcEquation | kCalcDependentGroups | kCalcCoefficients | kCalcCustomEquation, defer,
      notifyOnly, [&](DataGroupParams& own) {
        own.calcEquation = params.calcEquation;
        own.calcDependentGroups = params.calcDependentGroups;
        own.calcCoefficients = params.calcCoefficients;
        own.calcCustomEquation = params.calcCustomEquation;
        own.calcCustomEqNeedsParsing = params.calcCustomEqNeedsParsing;
      });
}

void DataGroup::SetWavelength(double wavelength) {
  ChangeParams([&](DataGroupParams& params) { params.wavelength = wavelength; });
}

void DataGroup::SetAllowDuplicateName(bool allow) {
  ChangeParams([&](DataGroupParams& params) { params.allowDuplicateName = allow; });
}

bool DataGroup::ApplyParams() {
  uint32_t marked;
  std::shared_ptr<const DataGroupParams> params;
  std::vector<uint32_t> columnIds;
  {
    MutexLock lock(mMutex);
    // Marks, values and columns are taken in one locked step. A change made during the writing
    // below sets a new mark and is left for the next call.
    marked = std::exchange(mParamsMask, 0);
    params = mParams;
    columnIds = mColumnIds;
  }
  if (!marked) return true;

  bool written = true;
  uint32_t unused = 0;
  for (const uint32_t columnId : columnIds)
    written &= WriteToColumn(columnId, *params, marked, unused);
  // A refusal doesn't stop the loop, so the remaining columns are still tried, but the group is
  // not announced. A group without columns counts as written: its marks are dropped and it is
  // announced.
  if (written) NotifyParams();
  if (unused) Log("Unused mParamsMask bits: 0x%x", unused);
  return written;
}

bool DataGroup::WriteToColumn(uint32_t columnId, const DataGroupParams& params, uint32_t marked,
                              uint32_t& unused) const {
  ColumnRecord record(marked);
  _QorUdmDatacolumnInfo& info = record.info;
  std::vector<uint32_t> dependentIds;

  record.Take(kName, kQorUdmColumnName, [&] {
    info.name = params.name.c_str();
    record.Note("name being set to ", params.name);
  });
  record.Take(kUnit, kQorUdmColumnUnits, [&] {
    info.units = params.units.c_str();
    record.Note("unit being set to ", params.units);
  });
  record.Take(kMetered, kQorUdmColumnShowLiveReadout, [&] {
    info.show_live_readout = params.metered;
    record.Note("metered being set to ", params.metered);
  });
  record.Take(kPrecision, kQorUdmColumnPrecision, [&] {
    info.precision_digits = static_cast<uint32_t>(params.precision.precision);
    info.significant_figures = params.precision.useSigFigs;
    info.force_scientific = params.precision.useSciNotation;
    info.automatic_precision = params.precision.automatic;
    record.Note("precision being set to ", params.precision.precision);
  });
  record.Take(kCalcEquation, kQorUdmColumnCalculated, [&] {
    info.equation_type = params.calcEquation;
    record.Note("calc equation being set to ", static_cast<uint32_t>(params.calcEquation));
  });
  if (marked & kCalcDependentGroups) {
    record.Note("dep groups being set ", "");
    // When the data set can't be found, the mark isn't taken and shows up as unused; the field
    // flag can still be set by the other equation marks.
    if (ResolveGroups(mWorld, columnId, params.calcDependentGroups, dependentIds)) {
      record.Take(kCalcDependentGroups, kQorUdmColumnCalculated, [&] {
        info.dependent_column_ids = dependentIds.data();
        info.dependent_column_count = static_cast<uint32_t>(dependentIds.size());
      });
    }
  }
  record.Take(kCalcCoefficients, kQorUdmColumnCalculated, [&] {
    info.coefficients = params.calcCoefficients.data();
    info.coefficient_count = static_cast<uint32_t>(params.calcCoefficients.size());
  });
  record.Take(kCalcCustomEquation, kQorUdmColumnCalculated, [&] {
    info.custom_equation = params.calcCustomEquation.c_str();
    record.Note("calc custom equation being set: ", params.calcCustomEquation);
  });
  record.Take(kSensorMapId, kQorUdmColumnSensorMapId, [&] {
    info.sensor_map_id = params.sensorMapId.c_str();
    record.Note("sensor id being set to ", params.sensorMapId);
  });
  record.Take(kReplaceDependent, kQorUdmColumnReplaceDependent, [&] {
    info.replace_dependent = params.replaceDependent;
    record.Note("replaceDependent is being set to ", params.replaceDependent);
  });
  // Passes 0 as the field flag: the mark is used up either way, and kQorUdmColumnColor is added
  // only once the text has been converted.
  record.Take(kColor, 0, [&] {
    record.Note("color being  set to ", params.color);
    // The document refuses a record without a colour, and with it all that comes after it.
    if (Color::ConvertStringToUDMColor(params.color, info.color)) {
      info.mask |= kQorUdmColumnColor;
    } else {
      Log("*** Could not convert hex color string to udm color.");
    }
  });
  record.Take(kDirection, kQorUdmColumnDirection, [&] {
    info.direction = params.direction;
    record.Note("direction being  set to ", static_cast<uint32_t>(params.direction));
  });
  // The document keeps these three together.
  info.error_bar_type = params.errorBarType;
  info.error_bar_value = params.errorBarValue;
  info.error_bar_column_id = params.errorBarColumnId;
  // Each of the three marks sets the same field flag. With only kErrorBarValue marked, the record
  // still carries the current type and column id from the parameters.
  record.Take(kErrorBarType, kQorUdmColumnErrorBars, [&] {
    record.Note("error-bar-type being  set to ", static_cast<uint32_t>(params.errorBarType));
  });
  record.Take(kErrorBarValue, kQorUdmColumnErrorBars,
              [&] { record.Note("error-bar-value being  set to ", params.errorBarValue); });
  record.Take(kErrorBarColumnId, kQorUdmColumnErrorBars,
              [&] { record.Note("error-bar-column-id being  set to ", params.errorBarColumnId); });

  Log("Applying params from group %d to column %d", mGroupId, columnId);
  Log("params applied: '%s'", record.Text().c_str());
  unused |= record.Unused();
  if (!info.mask) return true;

  const uint32_t documentId = mWorld.GetExperimentId();
  if (qor_udm_datacolumn_set_info(documentId, columnId, &info)) return true;
  Log("%s: Failed to update column %d in UDM (exp %d)", "ApplyParams", columnId, documentId);
  return false;
}

void DataGroup::NotifyParams() {
  mWorld.OnGroupPropertiesChanged(shared_from_this());
}

std::vector<uint32_t> DataGroup::GetColumnIds() const {
  MutexLock lock(mMutex);
  return mColumnIds;
}

bool DataGroup::HasColumns() const {
  MutexLock lock(mMutex);
  return !mColumnIds.empty();
}

void DataGroup::AddColumn(uint32_t columnId, uint32_t afterColumnId) {
  MutexLock lock(mMutex);
  // With columns 11 and 21, adding 31 after 11 gives 11, 31, 21; after 0 or an unknown id it gives
  // 11, 21, 31.
  auto after = afterColumnId ? std::ranges::find(mColumnIds, afterColumnId) : mColumnIds.end();
  mColumnIds.insert(after == mColumnIds.end() ? after : after + 1, columnId);
}

bool DataGroup::RemoveColumn(uint32_t columnId) {
  if (!columnId) return false;
  MutexLock lock(mMutex);
  const auto column = std::ranges::find(mColumnIds, columnId);
  if (column == mColumnIds.end()) return false;
  mColumnIds.erase(column);
  // GetGroupByName no longer finds a group without columns, so its name is free although the group
  // still exists.
  if (mColumnIds.empty()) ++sFreedNames;
  return true;
}

uint32_t DataGroup::ColumnPosition(uint32_t columnId) const {
  MutexLock lock(mMutex);
  const auto column = std::ranges::find(mColumnIds, columnId);
  return column == mColumnIds.end() ? kNoPosition
                                    : static_cast<uint32_t>(column - mColumnIds.begin());
}

// ---- DataGroupCollection

std::shared_ptr<DataGroup> DataGroupCollection::CreateGroup(StoreType type,
                                                            const DataGroupParams& params,
                                                            uint32_t groupId,
                                                            uint32_t siblingColumnId, bool before) {
  if (!groupId) groupId = GetUniqueId(mWorld.GetExperimentId());
  auto group = DataGroup::Create(mWorld, groupId, type, params);

  std::shared_ptr<DataGroup> sibling;
  {
    MutexLock lock(mMutex);
    auto place = mGroups.end();
    if (siblingColumnId)
      place = std::ranges::find_if(
          mGroups, [&](const auto& other) { return other->HasColumn(siblingColumnId); });
    if (place != mGroups.end()) {
      // Remembered before the step to the next place. With groups A, B, C and the sibling column
      // in B, the new group comes to stand between A and B, or between B and C when before is
      // false. An unknown sibling column leaves sibling null and puts the group at the end.
      sibling = *place;
      if (!before) ++place;
    }
    mGroups.insert(place, group);
    mById.try_emplace(groupId, group);
    mByName.emplace(params.name, group);
  }
  // Called without the mutex, so that the world may ask the collection again. The new group has no
  // columns at this point; they are added afterwards.
  mWorld.OnGroupAdded(group, sibling, before);
  return group;
}

std::shared_ptr<DataGroup> DataGroupCollection::GetGroup(uint32_t groupId) const {
  MutexLock lock(mMutex);
  const auto group = mById.find(groupId);
  return group == mById.end() ? nullptr : group->second;
}

std::shared_ptr<DataGroup> DataGroupCollection::GetGroupByName(const std::string& name) const {
  // A group whose data sets are gone no longer keeps its name from others.
  const auto isNamed = [&](const auto& group) {
    return group->HasColumns() && group->GetParams()->name == name;
  };
  MutexLock lock(mMutex);
  const auto [first, end] = mByName.equal_range(name);
  if (first == end) return nullptr;
  // A single entry answers without a walk through the groups. With several, the index doesn't know
  // the display order, so the first match is looked for in mGroups.
  if (std::next(first) == end) return first->second->HasColumns() ? first->second : nullptr;
  const auto group = std::ranges::find_if(mGroups, isNamed);
  return group == mGroups.end() ? nullptr : *group;
}

DataGroupCollection::Names::iterator DataGroupCollection::FindName(
    const std::shared_ptr<DataGroup>& group) {
  // Relies on the index holding the group under the name in its parameters, which is why SetName
  // calls NoteName first. Entries are compared by pointer because groups may share a name.
  auto [entry, end] = mByName.equal_range(group->GetParams()->name);
  while (entry != end && entry->second != group) ++entry;
  return entry == end ? mByName.end() : entry;
}

void DataGroupCollection::NoteName(const std::shared_ptr<DataGroup>& group,
                                   const std::string& name) {
  MutexLock lock(mMutex);
  const auto entry = FindName(group);
  if (entry == mByName.end()) return;  // the group has left
  mByName.erase(entry);
  mByName.emplace(name, group);
  ++sFreedNames;
}

int DataGroupCollection::GetTakenNumbers(const std::string& name) const {
  MutexLock lock(mMutex);
  // A count of 3 noted when sFreedNames was 7 holds as long as it stays 7; at 8 the answer is 0.
  // The counter is shared by all collections, so a name given up in another experiment outdates
  // the note too.
  const bool holds = mTakenNumbers.name == name && mTakenNumbers.freedNames == sFreedNames;
  return holds ? mTakenNumbers.count : 0;
}

void DataGroupCollection::NoteTakenNumbers(const std::string& name, int count) {
  MutexLock lock(mMutex);
  mTakenNumbers = {name, count, sFreedNames};
}

std::vector<std::shared_ptr<DataGroup>> DataGroupCollection::GetGroups() const {
  MutexLock lock(mMutex);
  return mGroups;
}

uint32_t DataGroupCollection::ColumnPosition(uint32_t columnId) const {
  if (!columnId) return DataGroup::kNoPosition;
  const auto groups = GetGroups();
  const auto group =
      std::ranges::find_if(groups, [&](const auto& other) { return other->HasColumn(columnId); });
  return group == groups.end() ? DataGroup::kNoPosition
                               : static_cast<uint32_t>(group - groups.begin());
}

bool DataGroupCollection::RemoveGroup(uint32_t groupId) {
  const auto group = GetGroup(groupId);
  if (!group) return false;
  mWorld.OnGroupRemoved(group);
  // The local group was declared before the lock, so if it is the last reference, the group is
  // destroyed after the mutex is released.
  MutexLock lock(mMutex);
  std::erase(mGroups, group);
  mById.erase(groupId);
  ++sFreedNames;
  if (const auto entry = FindName(group); entry != mByName.end()) mByName.erase(entry);
  return true;
}

void DataGroupCollection::Clear() {
  // The containers are emptied into locals declared before the lock, so the references they held
  // are dropped after the mutex is released. mById can be cleared in place, as the local list
  // still holds the same objects.
  std::vector<std::shared_ptr<DataGroup>> groups;
  Names names;
  MutexLock lock(mMutex);
  groups.swap(mGroups);
  mById.clear();
  ++sFreedNames;
  names.swap(mByName);
}

}  // namespace qor
