#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

namespace qor {

class CalcStore;
class CalcStoreEq;
class DataStore;
class EventStore;
class ManualStore;
class OffsetTimeStore;
class SensorStore;
class TimeStore;
class WavelengthStore;

// The columns of a data set as they are at one moment: their order, who is who, and which
// calculated columns follow which. It never changes: a data set replaces its index when columns or
// equations change, and whoever reads one keeps a consistent picture.
class ColumnIndex {
 public:
  using Stores = std::vector<std::shared_ptr<DataStore>>;

  static constexpr uint32_t kNoPosition = 0xFFFFFFFF;

  // A calculated column with the equation that it had when the index was made.
  struct Calculated {
    std::shared_ptr<CalcStore> store;
    std::shared_ptr<const CalcStoreEq> equation;
  };

  explicit ColumnIndex(Stores stores = {});

  // The same columns with one more at the end. Both indexes share what they have in common, so that
  // a table can become wide column by column.
  ColumnIndex(const ColumnIndex& former, std::shared_ptr<ManualStore> last);

  const Stores& GetStores() const;
  bool IsLast(const DataStore& store) const;

  // The first match in column order, or null.
  std::shared_ptr<DataStore> FindColumn(uint32_t columnId) const;
  std::shared_ptr<DataStore> FindGroup(uint32_t groupId) const;
  std::shared_ptr<SensorStore> FindSensor(uint32_t sensorId) const;
  uint32_t PositionOf(uint32_t columnId) const;

  const std::shared_ptr<TimeStore>& GetTimeStore() const { return mRoles->timeStore; }
  const std::shared_ptr<OffsetTimeStore>& GetOffsetTimeStore() const {
    return mRoles->offsetTimeStore;
  }
  const std::shared_ptr<WavelengthStore>& GetWavelengthStore() const {
    return mRoles->wavelengthStore;
  }
  const std::shared_ptr<EventStore>& GetFirstEventStore() const { return mRoles->eventStore; }

  // Calculated columns that have an equation, in column order.
  const std::vector<Calculated>& GetCalculated() const { return mRoles->calculated; }

  // Positions in GetCalculated() of the columns that compute from this one. Those without inputs
  // follow every column that isn't calculated; a column never follows itself.
  std::vector<size_t> GetDependents(const DataStore& store) const;

  bool HasMultiDataset() const { return mRoles->hasMultiDataset; }
  bool ReadsDataSets() const { return mRoles->readsDataSets; }

 private:
  using Places = std::unordered_map<uint32_t, uint32_t>;  // by id

  // Columns that follow one another, and where they stand in the whole.
  struct Part {
    Part(Stores ownStores, uint32_t firstPosition);

    Stores stores;
    uint32_t first;
    Places byColumn;
    Places byGroup;
  };

  // The columns that do more than hold what is written to them.
  struct Roles {
    void Add(const std::shared_ptr<DataStore>& store);
    void AddCalculated(std::shared_ptr<CalcStore> store);

    std::unordered_map<uint32_t, std::shared_ptr<SensorStore>> bySensor;
    std::shared_ptr<TimeStore> timeStore;
    std::shared_ptr<OffsetTimeStore> offsetTimeStore;
    std::shared_ptr<WavelengthStore> wavelengthStore;
    std::shared_ptr<EventStore> eventStore;

    std::vector<Calculated> calculated;
    std::unordered_map<uint32_t, std::vector<size_t>> followersOfGroup;
    std::unordered_map<uint32_t, std::vector<size_t>> followersOfColumn;  // centres of mass
    std::vector<size_t> followersOfAll;
    bool hasMultiDataset = false;
    bool readsDataSets = false;
  };

  // The first part that has the id, and the place in it; null without one.
  std::pair<const Part*, uint32_t> Find(Places Part::*places, uint32_t id) const;

  std::shared_ptr<const Roles> mRoles;
  // Each is longer than the next, so there are few even when the columns came one by one.
  std::vector<std::shared_ptr<const Part>> mParts;
  mutable std::once_flag mJoined;
  mutable Stores mStores;  // of all parts, once somebody has asked for them
};

}  // namespace qor
