#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm_data.h"
#include "src/dataworld/ColumnIndex.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/StoreType.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalcCellChanges;
class CalcChangeSet;
class Data;
class DataGroup;
class DataWorld;
class ManualStore;
class Sensor;
struct CalcStoreConfig;
struct DataGroupParams;

// The values of two columns in one row.
struct DataPair {
  int row = -1;
  double x = 0.0;
  double y = 0.0;
};

// One data set of an experiment: its columns in the order in which they are shown, and its rows.
// The cells are the document's.
//
// Columns are added and removed on the experiment's loop. Rows may arrive on the collection thread
// at the same time, and any thread may read: it works on the columns as they were when it asked.
// No lock of the data set is held while observers, the row reporter or the document's listeners
// run.
//
// Whatever changes cells reports the rows and calls CheckCalcColumns; the columns that depend on
// them are computed 20 ms later, in one go, on the experiment's loop. Every operation here does so.
class StoreCollection : public DataStoreDelegate,
                        public std::enable_shared_from_this<StoreCollection> {
 public:
  using Stores = ColumnIndex::Stores;
  using RowValues = std::vector<std::pair<int, double>>;
  using CellValues = std::vector<std::pair<int, pp::Var>>;
  using Companions = std::vector<std::pair<std::shared_ptr<Sensor>, std::shared_ptr<Data>>>;

  // The kinds of data sets are those of the document.
  static constexpr uint32_t kRegular = kQorUdmDatasetOrdinary;

  // A data set must be owned by a shared pointer. `context` is a number of the client's.
  StoreCollection(DataWorld& world, uint32_t dataSetId, int context = -1);
  ~StoreCollection() override;

  // Drops a recalculation that still waits.
  void Uninit();

  uint32_t GetId() const { return mDataSetId; }
  uint32_t GetDocumentId() const;
  DataWorld& World() const { return mWorld; }
  int GetContext() const { return mContext; }
  uint32_t GetForeignId() const { return mForeignId; }
  void SetForeignId(uint32_t foreignId) { mForeignId = foreignId; }
  uint32_t GetKind() const { return mKind; }
  void SetKind(uint32_t kind) { mKind = kind; }

  // Rows 0 to count - 1 exist.
  uint32_t GetRowCount() const { return mRowCount; }
  void SetRowCount(uint32_t count);
  // Makes the row count at least `count`.
  void RaiseRowCount(uint32_t count);

  // ---- columns: any thread

  std::shared_ptr<const ColumnIndex> GetIndex() const EXCLUDES(mIndexMutex);
  Stores GetStores() const { return GetIndex()->GetStores(); }

  // The stores of class T or derived from it, in column order.
  template <class T>
  std::vector<std::shared_ptr<T>> GetDataStores() const {
    std::vector<std::shared_ptr<T>> result;
    for (const auto index = GetIndex(); const auto& store : index->GetStores())
      if (auto typed = std::dynamic_pointer_cast<T>(store)) result.push_back(std::move(typed));
    return result;
  }

  std::shared_ptr<DataStore> GetDataStore(uint32_t columnId) const;
  // Writes the position only when the column is found.
  std::shared_ptr<DataStore> _GetDataStore(uint32_t columnId, uint32_t& position) const;
  std::shared_ptr<DataStore> GetDataStoreByGroupId(uint32_t groupId) const;
  bool HasStore(uint32_t columnId) const { return GetDataStore(columnId) != nullptr; }
  std::shared_ptr<TimeStore> GetTimeStore() const;  // an offset-time column counts
  std::shared_ptr<OffsetTimeStore> GetOffsetTimeStore() const;
  std::shared_ptr<WavelengthStore> GetWavelengthStore() const;
  std::shared_ptr<EventStore> GetFirstEventStore() const;
  std::shared_ptr<SensorStore> GetSensorStore(uint32_t sensorId) const;
  std::shared_ptr<SensorStore> GetSensorStore(const Sensor& sensor) const;
  Stores GetPixelStores() const;
  uint32_t GetColumnIdAtPosition(int position) const;  // 0 when there is none
  bool HasMultiDatasetColumns() const { return mHasMultiDataset; }
  bool HasFrozenColumns() const;
  bool HasData() const;

  // ---- making columns: null, and a line in the log, when that fails

  // A new column in the document with its store, which is not in the list yet: AddStoreColumn puts
  // it there. In a regular data set the name gets a number when another group has it. Group id 0
  // asks for a new group.
  std::shared_ptr<DataStore> MakeStore(uint32_t groupId, StoreType type,
                                       const DataGroupParams& params,
                                       std::shared_ptr<Sensor> sensor, uint32_t sensorId,
                                       uint32_t siblingColumnId, bool before);

  // Adds the document's column and fills `info`. Returns its id.
  uint32_t AddColumn(StoreType type, const DataGroupParams& params,
                     const std::shared_ptr<Sensor>& sensor, uint32_t afterColumnId, bool prepend,
                     _QorUdmDatacolumnInfo& info);

  // Places a store beside its sibling, or first or last without one, and announces it.
  void AddStoreColumn(std::shared_ptr<DataStore> store, std::shared_ptr<DataStore> sibling,
                      bool before);

  // The store of a column that the document has already.
  std::shared_ptr<DataStore> CreateStore(uint32_t documentId, uint32_t columnId);

  // A manual column as the client describes it.
  std::shared_ptr<DataStore> CreateStore(const pp::VarDictionary& description);

  // `delta` is the sampling interval in seconds, `type` time or offset time.
  std::shared_ptr<TimeStore> CreateTimeStore(double delta, QorUdmTimeUnit unit,
                                             uint32_t preallocateRows,
                                             StoreType type = StoreType::kTime);
  std::shared_ptr<OffsetTimeStore> CreateOffsetTimeStore(double delta, QorUdmTimeUnit unit,
                                                         uint32_t preallocateRows);

  // The sensor's column, made in all data sets unless it is here already.
  std::shared_ptr<SensorStore> CreateSensorStore(std::shared_ptr<Sensor> sensor);
  std::shared_ptr<WavelengthStore> CreateWavelengthStore();
  std::shared_ptr<CalcStore> CreateCalcStore(const CalcStoreConfig& config);
  std::shared_ptr<CalcStore> CreateCalcStore(const DataGroupParams& params,
                                             std::shared_ptr<DataStore> sibling, bool before);
  std::shared_ptr<ManualStore> CreateSpecialStore(const DataGroupParams& params, uint32_t groupId);
  std::shared_ptr<ManualStore> CreateManualStore(const std::string& name, const std::string& units,
                                                 bool base, bool editable);
  std::shared_ptr<ManualStore> CreateManualStore(const DataGroupParams& params,
                                                 std::shared_ptr<DataStore> after);
  std::shared_ptr<EventStore> CreateEventStore(const std::string& name, const std::string& units,
                                               bool base);

  // The two columns that hold typed values while there is no sensor.
  void CreateManualXY();
  void RemoveManualXY();
  bool CanRemoveManualXY() const;

  // ---- tracked video objects

  std::shared_ptr<DataStore> CreatePixelStore(const _QorUdmDatacolumnInfo& info,
                                              uint32_t documentId, uint32_t columnId);
  uint32_t CreateObjectStores(const std::string& xName, const std::string& yName,
                              const std::string& xUnits, const std::string& yUnits,
                              QorUdmDatacolumnDirection xDirection,
                              QorUdmDatacolumnDirection yDirection, uint32_t& xColumnId,
                              uint32_t& yColumnId);
  bool RemoveObjectPoint(uint32_t objectId, double time);

  // ---- removing columns

  // Also removes the calculated columns that depend on it, and the column's group with its columns
  // in the other data sets. False when the column isn't here.
  bool RemoveDataStore(std::shared_ptr<DataStore> store);
  bool RemoveDataStore(uint32_t columnId);
  void RemoveDependentCalcColumnsForStore(uint32_t columnId);

  // The calculated columns of gates and projectile launchers.
  Stores GetQPGCalcColumns() const;
  void RemoveQPGCalcColumns();
  void UpdatePhotogateCoeffs();

  // ---- copies

  // A new data set with copies of all columns, without their cells.
  std::shared_ptr<StoreCollection> Clone(uint32_t dataSetId, int context) const;
  // The base column and one group as manual columns; null on failure.
  std::shared_ptr<StoreCollection> CloneForGraphMatch(uint32_t dataSetId, uint32_t groupId,
                                                      int context) const;
  // All columns as manual ones; null on failure.
  std::shared_ptr<StoreCollection> CloneSpecial(uint32_t dataSetId, int context) const;

  // Copies a column, of another data set as a rule, into this one.
  std::shared_ptr<DataStore> CloneStore(const StoreCollection& source,
                                        std::shared_ptr<DataStore> store,
                                        std::shared_ptr<DataStore> sibling);
  std::shared_ptr<DataStore> CloneStore(std::shared_ptr<DataStore> store,
                                        std::shared_ptr<DataStore> sibling);

  // Binds calculated columns that were copied before the columns that they need: one, or all.
  void FixCalcStoreDependencies(const std::shared_ptr<DataStore>& only = nullptr);

  // ---- reading

  // A row without a value is undefined; a row that doesn't exist gives false.
  bool GetNth(int columnId, int row, pp::Var& value) const;
  bool GetNth(int columnId, int row, double& value) const;

  // ---- rows that arrive

  // The rows that sensors or events have filled. What users typed beside them doesn't count.
  uint32_t CountFilledRows() const;
  // Before a run by time: its rows follow those that events have made.
  void BeginTimesBehindFilledRows();

  // Puts a measurement into the row of its time, which is made when it is new.
  void AddSensorTimedData(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data,
                          int& row);
  void AddSensorTimedData(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data);

  // The same for a gate, with what other sensors measured at that moment. False when a column or
  // a companion's measurement is missing.
  bool AddDigitalEventData(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data,
                           const Companions& companions);
  bool AppendVolumeData(const std::shared_ptr<Sensor>& dropSensor,
                        const std::shared_ptr<Data>& data, const Companions& companions);

  // Replaces the spectrum.
  void AddFullSpectrumData(const std::shared_ptr<Sensor>& sensor,
                           const std::shared_ptr<Data>& data);

  // Takes over what the sensor's device has logged on its own.
  bool ImportSensorRemoteData(const std::shared_ptr<Sensor>& sensor);

  // ---- rows that the client changes

  // Appends an entry (undefined or null: the next number) and the sensor values kept with it.
  bool AppendEventData(int columnId, const pp::Var& entry, const RowValues& columnValues);

  // Write (row, value) pairs into a column, with one event for all of them. False for an unknown
  // column, and when a row is out of reach: nothing is written then. Also false when the column
  // refuses a value: the others are written.
  bool ForceSetColumnValues(uint32_t groupId, const RowValues& values);
  bool UpdateStoreCells(uint32_t columnId, const CellValues& values);

  // Removes the rows from `count` on, from every column what it has of them; more rows than there
  // are only raise the count. False for a negative count.
  bool ShortenTo(int count);
  // Removes every row.
  bool RemoveAllRows();

  // Takes the count of a loaded document and announces each row.
  void LoadRows(uint32_t count);
  void PreallocateStores(uint32_t count);

  // ---- struck rows: they stay in the table but count for nothing

  // Cut to the rows that exist.
  void StrikeRows(bool struck, int firstRow, int count);
  void UnstrikeAllRows();
  bool GetStruckRows(uint32_t columnId, pp::VarArray& rows) const;
  uint32_t CountStruckRows(uint32_t columnId) const;
  // Tells the client which rows of the column are struck now.
  void ReportStruckRows(uint32_t columnId) const;
  void ReportMovedStrikes() const;

  // ---- calculated columns

  // Rows of a column changed: schedules what depends on them, and the column itself when it is
  // calculated. `full` is false only for rows of a running collection: columns that wait for its
  // end are then left alone. Any thread; cheap when nothing depends on the column.
  void CheckCalcColumns(uint32_t columnId, int firstRow, uint32_t count, bool full);

  // Schedules the columns whose formula names the constant or variable. Always true.
  bool CheckCalcColumns(const std::string& name);

  // Adds the calculated columns that follow those in the set, directly or through others, each with
  // the columns that it follows. Which rows that reaches is found when they are computed.
  void GetCalcChangeSet(CalcChangeSet& changes) const;

  // Merges the set into the one that waits, or posts it to run `delayMs` later.
  void ScheduleCalcColumnUpdate(std::shared_ptr<CalcChangeSet> changes, uint64_t delayMs = 20)
      EXCLUDES(mPendingMutex);

  // Runs what waits, now; false when nothing did. The experiment's loop.
  bool PerformCalcColumnUpdate() EXCLUDES(mPendingMutex);

  // Columns changed in another data set: schedules this one's columns that read them.
  void CheckMultiDatasetCalcColumns(const CalcChangeSet& changes);
  // Data sets or their columns came, went or were renamed: schedules the columns that read data
  // sets.
  void CheckDataSetsCalcColumns();

  // The document's number of points changed.
  void DerivativePointsChanged();
  void SmoothingPointsChanged();

  void UpdateEndOfCollectionCalcColumns();

  // Replaces a calculated column's equation and recomputes it; the same equation changes nothing.
  // Always true.
  bool UpdateCalcStoreEq(int columnId, const DataGroupParams& params);

  // What the columns that depend on this one alone would be for one value of it, by column id.
  bool ComputeCalcColumnsForValue(int columnId, double value,
                                  std::map<uint32_t, double>& results) const;

  // Puts the new unit into the units of the columns that are computed from this one. Data sets
  // share groups: who calls this for several of them hands the groups on that changed already.
  void OnStoreUnitChanged(uint32_t columnId, const std::string& oldUnit,
                          const std::string& newUnit);
  void OnStoreUnitChanged(uint32_t columnId, const std::string& oldUnit, const std::string& newUnit,
                          std::set<uint32_t>& changedGroups);

  // A column's equation changed: its dependencies are looked up again.
  void OnEquationChanged() EXCLUDES(mIndexMutex);

  // ---- live values: the thread that delivers them

  void OnLiveReadoutChanged(const DataStore& store) override;
  void SetDependentLatest(const std::shared_ptr<DataStore>& store, double latest);
  // The column, and those that its live value reaches: also what is computed from calculated ones.
  Stores GetLiveChain(std::shared_ptr<DataStore> store) const;

  // Forgets the wavelengths chosen on spectrum sensors.
  void ResetSelectedWavelength() const;

  // ---- offered, but not called here

  std::shared_ptr<DataStore> GetDataStoreByColumnId(uint32_t id) const { return GetDataStore(id); }
  Stores GetManualStores() const;
  std::shared_ptr<DataStore> GetPixelStore(uint32_t objectId,
                                           QorUdmDatacolumnDirection direction) const;

  // Nothing is interpolated: a row counts when both cells hold a number.
  bool GetNonInterpolatedDataPair(int xColumnId, int yColumnId, int row, DataPair& pair) const;
  std::vector<DataPair> GetDataPairs(int xColumnId, int yColumnId, int firstRow, int lastRow) const;
  // The centre row's pair and up to `halfWidth` on each side; `centerIndex` is the centre's.
  std::vector<DataPair> GetCenteredDataPairs(int xColumnId, int yColumnId, int centerRow,
                                             int halfWidth, int& centerIndex) const;
  bool GetNonInterpolatedValue(int columnId, int row, double& value) const;
  // From `fromRow` (negative: the end) upwards; 0xFFFFFFFF when there is none.
  uint32_t GetLastValidRowIndex(int columnId, int fromRow) const;

  // `values`: the time, then one or two coordinates.
  bool AddObjectTimedData(uint32_t objectId, const std::vector<double>& values, int& row);

  void SetSensorData(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data,
                     int row);

  static bool UpdateOnEndOfCollectionOnlyCalcColumn(const std::shared_ptr<DataStore>& store);

  // With the next number as the entry.
  bool AppendEventData(int columnId, const RowValues& columnValues);

  // As UpdateStoreCells, for one cell; `quiet` raises no event.
  bool UpdateStoreCell(int columnId, int row, const pp::Var& value, bool quiet);

 private:
  template <class Make>
  void ReplaceIndex(const Make& make) EXCLUDES(mIndexMutex);
  template <class Change>
  void ChangeStores(const Change& change) EXCLUDES(mIndexMutex);
  void InsertStore(std::shared_ptr<DataStore> store, const std::shared_ptr<DataStore>& sibling,
                   bool before);
  void TakeOutStore(const std::shared_ptr<DataStore>& store);
  Stores GetStoresOfType(StoreType type) const;

  std::string UniqueName(const std::string& name, uint32_t groupId) const;
  std::shared_ptr<DataStore> ConstructStore(StoreType type, uint32_t columnId,
                                            const DataGroupParams& params,
                                            const _QorUdmDatacolumnInfo& info,
                                            std::shared_ptr<Sensor> sensor, uint32_t sensorId,
                                            uint32_t sibling, bool before);
  // Base columns go before the others.
  void PlaceByBase(const std::shared_ptr<DataStore>& store);
  std::shared_ptr<DataStore> StoreOfDocumentColumn(uint32_t documentId, uint32_t columnId,
                                                   const _QorUdmDatacolumnInfo& info);
  std::shared_ptr<DataStore> SensorStoreOfDocument(uint32_t documentId, uint32_t columnId,
                                                   const _QorUdmDatacolumnInfo& info);
  DataGroupParams CalcParamsOfDocument(uint32_t documentId,
                                       const _QorUdmDatacolumnInfo& info) const;

  std::vector<std::shared_ptr<CalcStore>> GetLiveFollowers(const DataStore& store) const;
  void BindCopy(const StoreCollection& source, const CalcStore& original, CalcStore& copy) const;
  bool AddManualCopy(const DataGroup& group);

  std::shared_ptr<DataStore> MakeBaseStore(StoreType type, DataGroupParams& params);
  void ReplaceWavelengths(const ColumnIndex& index,
                          const std::shared_ptr<WavelengthStore>& wavelengths,
                          std::vector<double> axis);

  void CountNewRow(const ColumnIndex& index, int row, bool moved);
  void RecomputeMovedRows(const ColumnIndex& index, uint32_t firstRow);
  template <class Values>
  bool WriteCells(const std::shared_ptr<DataStore>& store, const Values& values, bool quiet);
  bool RemoveRowsFrom(uint32_t newCount);
  bool RemoveCellsFrom(uint32_t newCount) EXCLUDES(mRowsMutex);

  // Changes the set that waits, or a new one that is then posted.
  template <class Change>
  void ChangePending(uint64_t delayMs, const Change& change) EXCLUDES(mPendingMutex);
  template <class Condition>
  void RecomputeIf(const Condition& condition);
  void Recompute(const std::shared_ptr<CalcStore>& store);
  void FollowNewRows(uint64_t delayMs);
  void AddNewRows(CalcChangeSet& changes);

  // Tells the row reporter and the calculated columns.
  void ReportRows(const std::shared_ptr<DataStore>& store, uint32_t firstRow, uint32_t count,
                  bool full);

  bool IntakeTimed(const std::shared_ptr<Sensor>& sensor, const std::shared_ptr<Data>& data,
                   bool full, int& row) EXCLUDES(mRowsMutex);
  bool SetCompanions(uint32_t row, const Companions& companions);

  DataWorld& mWorld;
  const uint32_t mDataSetId;
  const int mContext;
  std::atomic<uint32_t> mForeignId{0};
  std::atomic<uint32_t> mKind{kRegular};
  std::atomic<uint32_t> mRowCount{0};
  // Rows that the calculated columns have been computed for, whatever they depend on.
  std::atomic<uint32_t> mCoveredRows{0};
  std::atomic<bool> mHasMovedRows{false};  // during a run
  std::shared_ptr<ManualStore> mManualX;
  std::shared_ptr<ManualStore> mManualY;

  mutable Mutex mIndexMutex;
  std::shared_ptr<const ColumnIndex> mIndex GUARDED_BY(mIndexMutex);
  std::atomic<bool> mHasMultiDataset{false};

  // Held while a row is inserted into or removed from all columns, so that they stay aligned.
  Mutex mRowsMutex;

  Mutex mPendingMutex;
  std::shared_ptr<CalcChangeSet> mPending GUARDED_BY(mPendingMutex);
};

}  // namespace qor
