#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "document/qor_udm_data.h"
#include "src/dataworld/CalcConstantStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorldDelegate.h"
#include "src/dataworld/DataWorldHost.h"
#include "src/dataworld/RowReporter.h"
#include "src/host/Var.h"
#include "src/platform/DelegateSlot.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalcChangeSet;
class Conversion;
class DataStore;
class Sensor;
class SensorStore;
class StoreCollection;
class TimeStore;
class VideoModel;

// The data model of one experiment: its data sets, the column groups that they share, and the
// constants of its formulas. Cells are the document's; this is what ties them together.
//
// It changes on the experiment's loop. Any thread may look data sets, columns and groups up: it
// gets them as they are at that moment and keeps them alive. Events go to one observer, changed
// rows to the row reporter; with none set they are dropped.
//
// A data set id of 0 means the latest data set, unless an operation says otherwise.
class DataWorld {
 public:
  using DataSets = std::vector<std::shared_ptr<StoreCollection>>;
  using RowValues = std::vector<std::pair<int, double>>;
  using GroupsByName = std::map<std::string, uint32_t, std::less<>>;

  explicit DataWorld(DataWorldHost& host);
  ~DataWorld();
  DataWorld(const DataWorld&) = delete;
  DataWorld& operator=(const DataWorld&) = delete;

  void SetDelegate(std::weak_ptr<DataWorldDelegate> delegate);
  void SetRowReporter(std::weak_ptr<RowReporter> reporter) { mRowReporter.Set(reporter); }
  void SetVideoModel(std::unique_ptr<VideoModel> model);
  VideoModel* GetVideoModel() const { return mVideoModel.get(); }  // null without video analysis

  // Says how the connected sensor with an id is found when a document is loaded. Without this, the
  // columns of sensors keep their numbers and have no sensor.
  using SensorFinder = std::function<std::shared_ptr<Sensor>(uint32_t sensorId)>;
  void SetSensorFinder(SensorFinder finder) { mSensorFinder = std::move(finder); }
  std::shared_ptr<Sensor> FindSensor(uint32_t sensorId) const {
    return mSensorFinder ? mSensorFinder(sensorId) : nullptr;
  }

  // Forgets all data sets, groups and internal constants, and stops listening to the document.
  void ClearAll();

  DataWorldHost& GetHost() const { return mHost; }
  uint32_t GetExperimentId() const;
  DataGroupCollection& GetGroups() { return mGroups; }
  const DataGroupCollection& GetGroups() const { return mGroups; }
  CalcConstantStore& GetConstants() { return mConstants; }
  const CalcConstantStore& GetConstants() const { return mConstants; }

  // ---- loading a document

  // Finds out which corrections a document of an older version needs.
  void CheckForDocumentFixes();
  // Whether it needed any: the next export then carries this application's version.
  bool UpdateDocument() const;
  // Builds the model of an open document. Always true.
  bool LoadDocument(uint32_t documentId);

  // ---- data sets

  // Makes a data set from the client's "foreignId", "matchGroupId", "name", "type" and "context".
  // A regular one copies the columns of `source` (may be null) and becomes the latest. Null when it
  // needs a latest data set and there is none.
  std::shared_ptr<StoreCollection> CreateStoreCollection(const pp::VarDictionary* description,
                                                         StoreCollection* source);
  // Adds a data set to the document only. An empty name is made up.
  uint32_t AddDataSet(const std::string& name, QorUdmDatasetType type, uint32_t foreignId);
  // Takes a data set out of the document, not out of the model. Here 0 is no data set.
  bool RemoveDataSet(uint32_t dataSetId);
  // Removes a data set; the latest one is emptied instead.
  bool RemoveOrClearStoreCollection(uint32_t dataSetId);
  bool ForceSetLatestDataSet(uint32_t dataSetId);

  // ---- looking up: any thread; null, 0 or -1 when there is no such thing

  DataSets GetStoreCollections() const EXCLUDES(mMutex);
  std::shared_ptr<StoreCollection> GetLatestStoreCollection() const EXCLUDES(mMutex);
  std::shared_ptr<StoreCollection> GetStoreCollectionForDataset(uint32_t dataSetId) const;
  std::shared_ptr<StoreCollection> GetStoreCollectionForForeignId(uint32_t foreignId) const;
  std::shared_ptr<StoreCollection> GetContainingStoreCollection(uint32_t columnId) const;

  // Looks in the given data set. A null one becomes the latest; then the others are searched, too.
  std::shared_ptr<DataStore> GetStoreForColumn(uint32_t columnId,
                                               std::shared_ptr<StoreCollection>& dataSet) const;
  std::shared_ptr<DataStore> GetStoreForColumn(uint32_t columnId) const;
  // Looks everywhere.
  std::shared_ptr<DataStore> FindStoreForColumn(uint32_t columnId) const;
  std::shared_ptr<DataGroup> GetDataGroup(uint32_t groupId) const;
  uint32_t GetForeignId(uint32_t nativeId) const EXCLUDES(mMutex);
  uint32_t GetNativeId(uint32_t foreignId) const EXCLUDES(mMutex);
  bool HasData() const;

  uint32_t GetDataColumnForSensor(uint32_t sensorId) const;
  std::shared_ptr<DataGroup> GetDataGroupForSensor(uint32_t sensorId) const;

  // ---- answers for the client

  // The columns that a calculated column is computed from.
  std::vector<uint32_t> GetDependentColumns(uint32_t columnId) const;
  std::vector<std::shared_ptr<DataStore>> GetStoresForGroupId(uint32_t groupId) const;
  pp::VarDictionary GetPageAttributes() const;
  pp::VarDictionary GetDataRelaySource(uint32_t sourceId) const;

  // ---- columns and their groups

  // Registers a column that a data set made: announces it and listens to the document about it.
  uint32_t AddDataColumn(std::shared_ptr<DataStore> store, uint32_t dataSetId,
                         uint32_t siblingColumnId, bool prepend);
  void RemoveDataColumn(uint32_t columnId);

  // Make a group with a column in every data set, or in one when the parameters say so. They return
  // the group's id, 0 without a data set to put it in.
  uint32_t CreateManualColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId,
                                   QorUdmColumnDataType dataType);
  uint32_t CreateCalcColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId);

  // Removes a group with its columns in all data sets and what was computed from them.
  bool RemoveColumnGroup(uint32_t groupId);
  bool RemoveColumnGroupInternal(uint32_t groupId);

  // Replaces the equation of a calculated group.
  bool UpdateGroupCalcParams(uint32_t groupId, const DataGroupParams& params);
  void UpdateSensorGroup(uint32_t sensorId);

  // The formula text of a built-in equation; empty when there is none.
  static std::string MakeExpression(const DataGroupParams& params);
  // The groups X, Y and Z of a built-in equation, from the order in which its formula names them:
  // that of a heart rate begins with Y.
  static std::vector<uint32_t> InputsByPlace(QorUdmEqType type, std::vector<uint32_t> asNamed);

  // ---- changes of a column or data set

  // "color" and "symbol"; a name or unit is refused.
  bool ChangeColumnProperties(uint32_t columnId, const pp::VarDictionary& properties);
  // Converts the values of sensor columns. False when there is no such column, or when its sensor
  // doesn't have that unit or has gone over to another experiment.
  bool ChangeUnit(uint32_t columnId, const std::string& unit);
  // Whether ChangeUnit would convert: the unit then says what the numbers mean. Any other is only a
  // label, which whoever changes the group may set.
  bool IsUnitOfValues(const DataGroup& group, const std::string& unit) const;
  bool ChangeSensorUnit(uint32_t sensorId, const std::string& unit);
  bool ChangeColumnName(uint32_t columnId, const std::string& name);
  bool ChangeDataSetName(uint32_t dataSetId, const std::string& name);
  bool ChangeColumnDataType(uint32_t columnId, QorUdmColumnDataType type);

  // ---- rows

  bool ClearDataSet(uint32_t dataSetId, bool flush);
  bool ForceDataSetRowCount(uint32_t dataSetId, int rowCount, bool flush);
  bool ForceSetColumnValues(uint32_t dataSetId, uint32_t groupId, const RowValues& values);
  // Writes nothing when a row is out of reach.
  bool UpdateData(uint32_t columnId, const std::vector<std::pair<int, pp::Var>>& values,
                  bool wholeColumn);
  bool StrikeRows(uint32_t dataSetId, bool strike, int firstRow, int count);
  void UnstrikeAllRows();
  bool GetStruckRowsForColumn(uint32_t dataSetId, uint32_t columnId, pp::VarArray& rows) const;
  bool AppendEventData(uint32_t columnId, const RowValues& values);
  bool AppendEventData(uint32_t columnId, const pp::Var& entry, const RowValues& values);

  // ---- calculated columns

  bool SetDerivativePoints(uint32_t points);
  bool SetSmoothingPoints(uint32_t points);
  // Recomputes the columns whose formula names the constant.
  bool CheckCalcColumnsForConstant(const std::string& name);
  // For columns that read several data sets, and for those that list them. Any thread.
  void CheckMultiDatasetCalcColumns(const StoreCollection& changed,
                                    const CalcChangeSet& changes) const;
  void CheckDataSetsCalcColumns() const;
  // Computes now what waits, and all that this sets off in any data set. The experiment's loop.
  void FinishCalculations() const;
  // Whether the group's formula leads back to it, through whichever data sets.
  bool IsComputedFromItself(uint32_t groupId) const;
  // Whether any data set has a column that reads several of them. Cheap: asked for each row.
  bool HasMultiDatasetColumns() const;

  // ---- what data sets, stores and groups report; passed on to the observer or the row reporter.
  // Any thread.

  void _OnDataStoreAdded(const StoreCollection& dataSet, std::shared_ptr<DataStore> store,
                         std::shared_ptr<DataStore> sibling, bool before);
  void _OnDataStoreRemoved(const StoreCollection& dataSet, std::shared_ptr<DataStore> store);
  void OnGroupAdded(std::shared_ptr<DataGroup> group, std::shared_ptr<DataGroup> sibling,
                    bool before) const;
  void OnGroupRemoved(std::shared_ptr<DataGroup> group) const;
  void OnGroupPropertiesChanged(std::shared_ptr<DataGroup> group) const;
  void OnDataSetUpdated(uint32_t dataSetId) const;
  void OnColumnUpdated(uint32_t columnId) const;
  void OnVideoUpdated(uint32_t videoId, uint32_t index) const;
  void OnLiveReadoutChanged(std::shared_ptr<DataStore> store) const;
  void OnStrikethroughChanged(uint32_t dataSetId, uint32_t columnId, pp::VarArray rows) const;
  void UpdateDataForColumn(const std::shared_ptr<DataStore>& store, int row, uint32_t count) const;
  void UpdateDataSetRowAdded(uint32_t dataSetId, int row, int count = 1) const;
  void FlushDirtyRows() const;

  // ---- offered, but not called here

  int GetStoreCollectionPosition(uint32_t columnId) const;

  uint32_t GetLatestDataColumn() const;
  bool CheckDataSetId(uint32_t dataSetId) const;

  std::vector<uint32_t> GetDatasetIdsForGroupId(uint32_t groupId) const;
  std::vector<std::string> GetDatasetNamesForGroupId(uint32_t groupId) const;
  std::vector<std::string> GetDatasetNamesForGroupName(const std::string& name) const;
  std::vector<std::shared_ptr<DataStore>> GetStoresForGroupName(const std::string& name) const;
  void DumpStateHACK() const;

  std::shared_ptr<DataGroup> CreateDefaultDataGroup(StoreType type, uint32_t groupId,
                                                    uint32_t siblingColumnId, bool before);

 private:
  // While one of these exists, the operation that makes stores announces them itself.
  class StoreCreation {
   public:
    explicit StoreCreation(DataWorld& world) : mWorld(world) { ++mWorld.mCreatingStores; }
    ~StoreCreation() { --mWorld.mCreatingStores; }
    StoreCreation(const StoreCreation&) = delete;
    StoreCreation& operator=(const StoreCreation&) = delete;

   private:
    DataWorld& mWorld;
  };

  void KeepSensorsBound(const StoreCollection& removed) const;

  struct NewDataSetPlan {
    uint32_t dataSetId;
    QorUdmDatasetType type;
    std::string typeText;
    uint32_t matchGroupId;
    int context;
    uint32_t foreignId;
    StoreCollection* source;
  };
  struct NewDataSet {
    std::shared_ptr<StoreCollection> dataSet;
    bool isLatest = false;
    bool hasColumns = false;
  };
  NewDataSet MakeDataSet(const NewDataSetPlan& plan);

  template <class Change>
  void ChangeDataSets(const Change& change) EXCLUDES(mMutex);
  void AddToList(std::shared_ptr<StoreCollection> dataSet);
  void SetLatest(std::shared_ptr<StoreCollection> dataSet) EXCLUDES(mMutex);
  std::shared_ptr<const DataSets> DataSetSnapshot() const EXCLUDES(mMutex);
  template <class Condition>
  std::shared_ptr<StoreCollection> FindDataSet(const Condition& condition) const;

  // The first id recorded for an object stays; 0 records nothing.
  void RecordForeignId(uint32_t nativeId, uint32_t foreignId) EXCLUDES(mMutex);
  void ForgetForeignId(uint32_t nativeId) EXCLUDES(mMutex);

  // What the document says the data set is. Its StoreCollection knows that only of those that it
  // was made for.
  std::optional<QorUdmDatasetType> ReadKind(uint32_t dataSetId) const;

  // The same as GetStoreCollectionForDataset, with a line in the log when there is none.
  std::shared_ptr<StoreCollection> RequireDataSet(uint32_t dataSetId) const;

  struct UnitChange {
    std::shared_ptr<const Conversion> from;
    std::shared_ptr<const Conversion> to;
    std::string oldUnit;
    std::string newUnit;
  };
  std::vector<std::shared_ptr<SensorStore>> SensorStoresOf(const DataGroup& group) const;
  // Both convert what a group holds. False, and nothing has changed, when that can't be.
  bool ConvertMeasured(const DataGroup& group,
                       const std::vector<std::shared_ptr<SensorStore>>& stores,
                       const std::string& unit);
  bool ConvertTimes(DataGroup& group, const std::string& unit);
  void ConvertColumns(const DataGroup& group, const UnitChange& change, bool isMotion);

  // One data set of a document that is being loaded. `groupsByName` names the groups of the columns
  // of the first one that has any.
  void LoadDataSet(uint32_t documentId, uint32_t dataSetId, GroupsByName& groupsByName,
                   std::vector<uint32_t>& loadedColumns);
  void ChooseLatest();
  void AnnounceReplay(uint32_t documentId) const;
  void AnnounceGraphs(uint32_t documentId) const;

  // Makes the column with `create`, and its copies.
  template <class Create>
  uint32_t CreateColumnGroup(const DataGroupParams& params, uint32_t siblingColumnId,
                             const Create& create);

  static void DataSetCallback(QorUdmSignal signal, QorUdmDocumentId document, uint32_t dataSetId,
                              uint32_t mask, uint32_t unused, void* self);
  static void ColumnCallback(QorUdmSignal signal, QorUdmDocumentId document, uint32_t dataSetId,
                             uint32_t columnId, uint32_t mask, void* self);
  void ListenToDataSet(uint32_t dataSetId);
  void ListenToColumn(uint32_t columnId);
  void StopListeningToDataSet(uint32_t dataSetId);
  void StopListeningToColumn(uint32_t columnId);
  void StopListening();

  DataWorldHost& mHost;
  DelegateSlot<DataWorldDelegate> mDelegate;
  DelegateSlot<RowReporter> mRowReporter;

  mutable Mutex mMutex;
  // In creation order. Replaced as a whole, so that readers never see it change.
  std::shared_ptr<const DataSets> mStoreCollections GUARDED_BY(mMutex);
  std::shared_ptr<StoreCollection> mLatestStoreCollection GUARDED_BY(mMutex);
  std::map<uint32_t, uint32_t> mForeignIds GUARDED_BY(mMutex);  // native id to the client's

  DataGroupCollection mGroups;
  CalcConstantStore mConstants;
  std::unique_ptr<VideoModel> mVideoModel;
  SensorFinder mSensorFinder;

  // The document's callbacks for cells and properties of each column, and for each data set. An
  // import closes that document before the model hears of the new one.
  uint32_t mListenedDocumentId = 0;
  std::map<uint32_t, std::pair<uint32_t, uint32_t>> mColumnCallbackIds;
  std::map<uint32_t, uint32_t> mDataSetCallbackIds;

  uint32_t mDefaultNameCounter = 0;
  int mCreatingStores = 0;
  // Removing a group's columns reports each of them, which asks for the group's removal again.
  std::set<uint32_t> mGroupsBeingRemoved;

  bool mNeedsAtan2Fix = false;
  uint32_t mArctangentsFixedIn = 0;  // loading the document again must not turn them back
  bool mNeedsCalcEditabilityFix = false;
  bool mNeedsCustomExpressionFix = false;
};

}  // namespace qor
