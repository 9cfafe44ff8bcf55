#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "src/dataworld/DataGroupParams.h"
#include "src/platform/Mutex.h"

namespace qor {

class DataWorld;

// One quantity of an experiment: the properties that its columns share in all data sets, at most
// one column in each.
//
// Properties are changed on the experiment's loop and may be read on any thread; a reader gets a
// snapshot that never changes.
//
// Every setter takes `defer` and `notifyOnly`. Both false: the value is written to all columns of
// the document at once. `defer`: it waits for the next ApplyParams(). `notifyOnly`: it came from
// the document, so it is only announced.
class DataGroup : public std::enable_shared_from_this<DataGroup> {
 public:
  static constexpr uint32_t kNoPosition = 0xFFFFFFFF;

  static std::shared_ptr<DataGroup> Create(DataWorld& world, uint32_t groupId, StoreType type,
                                           const DataGroupParams& params);

  uint32_t GetGroupId() const { return mGroupId; }
  StoreType GetStoreType() const { return mStoreType; }

  // Never null.
  std::shared_ptr<const DataGroupParams> GetParams() const EXCLUDES(mMutex);

  // Refused, with an error in the log, when another group has the name and this one's must be
  // unique.
  void SetName(const std::string& name, bool defer, bool notifyOnly);
  void SetUnit(const std::string& unit, bool defer, bool notifyOnly);
  void SetMetered(bool metered, bool defer, bool notifyOnly);
  void SetBase(bool base, bool defer, bool notifyOnly);
  void SetEditable(bool editable, bool defer, bool notifyOnly);
  void SetPrecision(const Precision& precision, bool defer, bool notifyOnly);
  void SetRange(const Range& range, bool defer, bool notifyOnly);
  void SetReplaceDependent(bool replaceDependent, bool defer, bool notifyOnly);
  void SetPlotted(bool plotted, bool defer, bool notifyOnly);
  void SetDeletable(bool deletable, bool defer, bool notifyOnly);
  void SetSensorId(int sensorId, bool defer, bool notifyOnly);
  void SetSensorMapId(const std::string& id, bool defer, bool notifyOnly);
  // Takes the equation's type, groups, coefficients and text, not its parsed form.
  void SetCalcParams(const DataGroupParams& params, bool defer, bool notifyOnly);
  void SetSMAXY(double value, bool defer, bool notifyOnly);
  void SetScaleMode(ScaleModeType mode, bool defer, bool notifyOnly);
  void SetCalcUserEditable(bool editable, bool defer, bool notifyOnly);
  void SetColor(const std::string& color, bool defer, bool notifyOnly);
  void SetDirection(QorUdmDatacolumnDirection direction, bool defer, bool notifyOnly);
  void SetErrorBarType(QorUdmErrorBarType type, bool defer, bool notifyOnly);
  void SetErrorBarValue(double value, bool defer, bool notifyOnly);
  void SetErrorBarColumnId(uint32_t columnId, bool defer, bool notifyOnly);

  // Changes properties that the document doesn't keep, without a word: NotifyParams() follows.
  void SetWavelength(double wavelength);
  void SetAllowDuplicateName(bool allow);

  // Writes the marked properties to all columns and announces the group. False when a column
  // refused; the marks are gone either way.
  bool ApplyParams() EXCLUDES(mMutex);

  void NotifyParams();

  // The group's columns, one for each data set that has it. Any thread.
  std::vector<uint32_t> GetColumnIds() const EXCLUDES(mMutex);
  bool HasColumns() const EXCLUDES(mMutex);

  // Puts the column directly after `afterColumnId` when the group has that one, else at the end.
  void AddColumn(uint32_t columnId, uint32_t afterColumnId) EXCLUDES(mMutex);
  bool RemoveColumn(uint32_t columnId) EXCLUDES(mMutex);
  bool HasColumn(uint32_t columnId) const { return ColumnPosition(columnId) != kNoPosition; }
  uint32_t ColumnPosition(uint32_t columnId) const EXCLUDES(mMutex);

  // ---- offered, but not called here

  void SetMeterId(uint32_t meterId, bool defer, bool notifyOnly);

 private:
  DataGroup(DataWorld& world, uint32_t groupId, StoreType type, const DataGroupParams& params);

  template <class Change>
  void ChangeParams(const Change& change) EXCLUDES(mMutex);
  template <class Change>
  void Set(uint32_t bits, bool defer, bool notifyOnly, const Change& change);
  bool WriteToColumn(uint32_t columnId, const DataGroupParams& params, uint32_t marked,
                     uint32_t& unused) const;

  DataWorld& mWorld;
  const uint32_t mGroupId;
  const StoreType mStoreType;

  mutable Mutex mMutex;
  std::shared_ptr<const DataGroupParams> mParams GUARDED_BY(mMutex);
  uint32_t mParamsMask GUARDED_BY(mMutex) = 0;  // changed and not yet written to the document
  std::vector<uint32_t> mColumnIds GUARDED_BY(mMutex);
};

// An experiment's groups in the order in which the client shows their columns. Changed on the
// experiment's loop, read on any thread.
class DataGroupCollection {
 public:
  explicit DataGroupCollection(DataWorld& world) : mWorld(world) {}

  // Puts the group before or after the one that holds the sibling column (0: at the end) and
  // announces it. A group id of 0 draws a new one.
  std::shared_ptr<DataGroup> CreateGroup(StoreType type, const DataGroupParams& params,
                                         uint32_t groupId, uint32_t siblingColumnId, bool before);

  std::shared_ptr<DataGroup> GetGroup(uint32_t groupId) const EXCLUDES(mMutex);
  bool HasGroup(uint32_t groupId) const { return GetGroup(groupId) != nullptr; }
  // The first group that has the name and a column.
  std::shared_ptr<DataGroup> GetGroupByName(const std::string& name) const EXCLUDES(mMutex);
  std::vector<std::shared_ptr<DataGroup>> GetGroups() const EXCLUDES(mMutex);

  // How many numbers, from 1, are taken behind that name: what was noted last, or 0 when another
  // name was noted or any name has become free since.
  int GetTakenNumbers(const std::string& name) const EXCLUDES(mMutex);
  void NoteTakenNumbers(const std::string& name, int count) EXCLUDES(mMutex);

  // Announces the removal while the group is still here. Its columns are the data world's business.
  bool RemoveGroup(uint32_t groupId) EXCLUDES(mMutex);

  // A group is about to get another name.
  void NoteName(const std::shared_ptr<DataGroup>& group, const std::string& name) EXCLUDES(mMutex);

  // Forgets all groups without a word.
  void Clear() EXCLUDES(mMutex);

  // ---- offered, but not called here

  // The position of the first group that holds the column; DataGroup::kNoPosition without one.
  uint32_t ColumnPosition(uint32_t columnId) const;

 private:
  using Names = std::unordered_multimap<std::string, std::shared_ptr<DataGroup>>;
  Names::iterator FindName(const std::shared_ptr<DataGroup>& group) REQUIRES(mMutex);

  DataWorld& mWorld;
  mutable Mutex mMutex;
  std::vector<std::shared_ptr<DataGroup>> mGroups GUARDED_BY(mMutex);
  std::unordered_map<uint32_t, std::shared_ptr<DataGroup>> mById GUARDED_BY(mMutex);
  Names mByName GUARDED_BY(mMutex);

  struct TakenNumbers {
    std::string name;
    int count = 0;
    uint64_t freedNames = 0;  // when they were counted
  };
  TakenNumbers mTakenNumbers GUARDED_BY(mMutex);
};

}  // namespace qor
