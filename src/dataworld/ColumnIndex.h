#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

namespace qor {

class CalcStore;
class CalcStoreEq;
class DataStore;
class EventStore;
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

  ColumnIndex() = default;
  explicit ColumnIndex(Stores stores);

  const Stores& GetStores() const { return mStores; }

  // The first match in column order, or null.
  std::shared_ptr<DataStore> FindColumn(uint32_t columnId) const;
  std::shared_ptr<DataStore> FindGroup(uint32_t groupId) const;
  std::shared_ptr<SensorStore> FindSensor(uint32_t sensorId) const;
  uint32_t PositionOf(uint32_t columnId) const;

  const std::shared_ptr<TimeStore>& GetTimeStore() const { return mTimeStore; }
  const std::shared_ptr<OffsetTimeStore>& GetOffsetTimeStore() const { return mOffsetTimeStore; }
  const std::shared_ptr<WavelengthStore>& GetWavelengthStore() const { return mWavelengthStore; }
  const std::shared_ptr<EventStore>& GetFirstEventStore() const { return mEventStore; }

  // Calculated columns that have an equation, in column order.
  const std::vector<Calculated>& GetCalculated() const { return mCalculated; }

  // Positions in GetCalculated() of the columns that compute from this one. Those without inputs
  // follow every column that isn't calculated; a column never follows itself.
  std::vector<size_t> GetDependents(const DataStore& store) const;
  // Whether any column follows the one at this position in GetStores().
  bool IsFollowed(uint32_t position) const { return mIsFollowed[position]; }

  bool HasMultiDataset() const { return mHasMultiDataset; }
  bool ReadsDataSets() const { return mReadsDataSets; }

 private:
  void AddCalculated(std::shared_ptr<CalcStore> store);

  Stores mStores;
  std::unordered_map<uint32_t, uint32_t> mByColumn;
  std::unordered_map<uint32_t, uint32_t> mByGroup;
  std::unordered_map<uint32_t, std::shared_ptr<SensorStore>> mBySensor;
  std::shared_ptr<TimeStore> mTimeStore;
  std::shared_ptr<OffsetTimeStore> mOffsetTimeStore;
  std::shared_ptr<WavelengthStore> mWavelengthStore;
  std::shared_ptr<EventStore> mEventStore;

  std::vector<Calculated> mCalculated;
  std::unordered_map<uint32_t, std::vector<size_t>> mFollowersOfGroup;
  std::unordered_map<uint32_t, std::vector<size_t>> mFollowersOfColumn;  // centres of mass
  std::vector<size_t> mFollowersOfAll;
  std::vector<bool> mIsFollowed;
  bool mHasMultiDataset = false;
  bool mReadsDataSets = false;
};

}  // namespace qor
