#pragma once

#include <array>
#include <memory>
#include <vector>

#include "src/calc/Expression_Package.h"
#include "src/dataworld/DataGroupParams.h"
#include "src/dataworld/DataStore.h"
#include "src/platform/Mutex.h"

namespace qor {

class CalcCellChanges;
class VideoModel;

// The equation of a calculated column: a type, the columns that it reads, by position, and the
// formula. Build one, bind its columns, give it to a store; from then on it never changes, so any
// thread may read it.
class CalcStoreEq {
 public:
  // Computed by the video model from listed columns, not by a formula.
  static constexpr auto kCenterOfMass = static_cast<QorUdmEqType>(50);
  // A formula of the user's own.
  static constexpr auto kCustom = static_cast<QorUdmEqType>(1000);

  // A formula that can't be evaluated is logged; the column is then empty.
  CalcStoreEq(QorUdmEqType type, const Expression& expression, uint32_t experimentId);

  // Same type and formula; the bound columns don't count.
  bool operator==(const CalcStoreEq& other) const;

  QorUdmEqType GetType() const { return mEqType; }
  const ExpressionPackage& GetPackage() const { return mPackage; }
  const std::vector<uint32_t>& GetColumnIds() const { return mColumnIds; }
  const std::vector<uint32_t>& GetGroupIds() const { return mGroupIds; }

  // The groups whose columns it computes from, each once. Empty for a formula without columns,
  // such as a row number, which follows every column that isn't calculated.
  const std::vector<uint32_t>& GetInputGroups() const { return mInputGroups; }

  // Whether there is something to compute at all.
  bool IsEmpty() const { return mEqType != kCenterOfMass && mPackage.GetExpression().IsEmpty(); }

  // A negative index changes nothing; missing positions before it become 0.
  void SetColumn(int index, uint32_t columnId, uint32_t groupId);
  void ClearColumns();

  bool UpdateOnEndOfCollectionOnly() const { return mPackage.UpdateOnEndOfCollectionOnly(); }
  bool ZeroCellOnly() const { return mPackage.ZeroCellOnly(); }
  bool MultiDataset() const { return mPackage.MultiDataset(); }
  bool ReturnsDatasetIds() const { return mPackage.ReturnsDatasetIds(); }
  bool ReadsDataSets() const { return mPackage.ReadsDataSets(); }
  // Whether it has a cell for each row of its data set, which moves with the row.
  bool IsRowAligned() const { return !ZeroCellOnly() && !ReadsDataSets(); }
  uint32_t GetNumDependentColumns() const;

  // One row of a centre of mass, from that row of its columns. False for every other type.
  bool Compute(VideoModel& video, const std::vector<double>& values, double& result) const;

 private:
  void CollectInputGroups();

  QorUdmEqType mEqType;
  std::vector<uint32_t> mColumnIds;
  std::vector<uint32_t> mGroupIds;
  std::vector<uint32_t> mInputGroups;
  ExpressionPackage mPackage;
};

// A column that is computed from other columns of its data set.
//
// What it holds hangs on the present state alone, and so does its length: a summary has one cell, a
// list of data sets one for each name, every other column one for each row of the data set. Only a
// loaded column whose formula hasn't been given yet keeps what it has.
//
// Cells are computed on the experiment's loop, live values on the thread that delivers them. Both
// read the equation as a snapshot and bind columns and constants afresh each time.
class CalcStore : public DataStoreT<double> {
 public:
  CalcStore(StoreCollection& dataSet, uint32_t columnId, const DataGroupParams& params,
            const _QorUdmDatacolumnInfo& info, uint32_t siblingColumnId, bool before);
  CalcStore(const CalcStore& other, uint32_t columnId, StoreCollection& dataSet);

  // Null only for a store without an equation. Any thread.
  std::shared_ptr<const CalcStoreEq> GetEquation() const EXCLUDES(mMutex);

  // Takes a copy, binds its columns to those of the data set and makes the column a text column or
  // a numeric one, as the formula wants it. The data set's dependencies follow.
  void SetEquation(const CalcStoreEq& equation, StoreCollection& dataSet);

  // Binds one position of the equation.
  void SetDependentColumn(int index, uint32_t columnId, uint32_t groupId);

  // Binds the formula's columns, by position, to those of the data set.
  void UpdateCustomExpression(const StoreCollection& dataSet);

  // Groups that a copied column depends on and whose columns are still to be found.
  void PushDependentGroupId(uint32_t groupId) { mDependentGroupIds.push_back(groupId); }
  std::vector<uint32_t> TakeDependentGroupIds();

  // 0 without an equation.
  QorUdmEqType GetEquationType() const;

  // Whether the formula gives the ids of data sets: such a column shows their names.
  bool ReturnsDatasetIds() const;

  // The groups that the formula reads. Until the client has parsed it, only its own group knows
  // them.
  std::vector<uint32_t> GetInputGroups() const;

  // Whether the column's values feed this one.
  bool IsDependentStore(uint32_t columnId) const;
  bool IsDependentStore(const std::shared_ptr<DataStore>& store) const;
  // The same, or it will do so once the client has parsed the formula. It goes with that column.
  bool NeedsColumn(uint32_t columnId) const;

  void SetData(double value, uint32_t row);
  bool SetData(const std::vector<double>& values, uint32_t firstRow);
  // Writes the name of a data set, quietly. False when the cell holds it already.
  bool SetData(uint32_t dataSetId, uint32_t row);

  // An input has a new live value: computes this column's own from the first three inputs. Columns
  // that feed each other in a circle stop where it closes.
  void SetLatest(const std::shared_ptr<DataStore>& source, double value);
  using DataStoreT<double>::SetLatest;

  // What the column would be for one value of its only input; NaN when that can't be computed.
  double ComputeForValue(const DataStore& source, double value) const;

  // Computes the changed rows and writes them; a formula that reads data sets is computed whole.
  // `changes` afterwards holds the rows to tell of. When the formula can't be computed that is
  // logged, the column is emptied, and the answer is false.
  bool ComputeAndStore(CalcCellChanges& changes, const std::shared_ptr<StoreCollection>& dataSet);

  // Empties the column, as for a formula that can't be computed. `changes` as above.
  void StoreNothing(CalcCellChanges& changes, StoreCollection& dataSet);
  // From then until it has been computed again, which is done for all rows.
  bool HoldsNothing() const { return mHoldsNothing; }

  // How far changes of its inputs reach into this column, with the data set's present columns,
  // constants and settings.
  RowReach GetRowReach(const StoreCollection& dataSet) const;

  // Unbinds the equation's columns; the cells stay.
  void Clear() override;

  std::shared_ptr<DataStore> Clone(uint32_t columnId, StoreCollection& dataSet) const override;

 private:
  template <class Change>
  void ChangeEquation(const Change& change) EXCLUDES(mMutex);
  ExpressionPackage Bind(const CalcStoreEq& equation, const StoreCollection& dataSet) const;
  std::shared_ptr<Evaluation::ColumnValues> ComputeForValues(
      const CalcStoreEq& equation, const StoreCollection& dataSet,
      const ExpressionPackage::Columns& columns) const;
  void SetColumnType(bool text);

  bool ComputeFormula(const CalcStoreEq& equation, CalcCellChanges& changes,
                      StoreCollection& dataSet);
  bool ComputeRun(const ExpressionPackage& package, CalcCellChanges& changes,
                  const StoreCollection& dataSet);
  bool ComputeOverDataSets(const ExpressionPackage& package, CalcCellChanges& changes,
                           StoreCollection& dataSet);
  bool ComputeCenterOfMass(const CalcStoreEq& equation, const CalcCellChanges& changes,
                           const StoreCollection& dataSet);
  // These two add the rows that come to differ to `changes`, the second with those between them.
  void ReplaceNames(std::span<const double> dataSetIds, CalcCellChanges& changes);
  void ReplaceValues(std::span<const double> values, CalcCellChanges& changes);
  void CutTo(uint32_t length, CalcCellChanges& changes, StoreCollection& dataSet);
  void WriteValues(const Evaluation::ColumnValues& values, const CalcCellChanges& changes);

  mutable Mutex mMutex;
  std::shared_ptr<const CalcStoreEq> mEquation GUARDED_BY(mMutex);
  std::array<double, 3> mLatestInputs GUARDED_BY(mMutex);
  std::vector<uint32_t> mDependentGroupIds;
  bool mHoldsNothing = false;  // the loop's
};

}  // namespace qor
