// Reading values and pairs of values for analysis, and the units of calculated columns.

#include <algorithm>
#include <cmath>
#include <set>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/dataworld/Units.h"

namespace qor {
namespace {

// The rows of two columns in which both document cells hold a number.
class PairReader {
 public:
  PairReader(const StoreCollection& dataSet, int xColumnId, int yColumnId)
      : mDocumentId(dataSet.GetDocumentId()),
        mX(dataSet.GetDataStore(static_cast<uint32_t>(xColumnId))),
        mY(dataSet.GetDataStore(static_cast<uint32_t>(yColumnId))),
        mRowCount(mX && mY ? dataSet.GetRowCount() : 0) {}

  uint32_t RowCount() const { return mRowCount; }

  bool Read(uint32_t row, DataPair& pair) const {
    if (row >= mRowCount || !HasNumber(*mX, row) || !HasNumber(*mY, row)) return false;
    const int index = static_cast<int>(row);
    pair = {index, mX->_GetNth(index), mY->_GetNth(index)};
    return true;
  }

 private:
  bool HasNumber(const DataStore& store, uint32_t row) const {
    return !std::isnan(qor_udm_datacell_get_double(mDocumentId, store.GetColumnId(), row));
  }

  uint32_t mDocumentId;
  std::shared_ptr<DataStore> mX;
  std::shared_ptr<DataStore> mY;
  uint32_t mRowCount;
};

}  // namespace

bool StoreCollection::GetNonInterpolatedDataPair(int xColumnId, int yColumnId, int row,
                                                 DataPair& pair) const {
  return PairReader(*this, xColumnId, yColumnId).Read(static_cast<uint32_t>(row), pair);
}

std::vector<DataPair> StoreCollection::GetDataPairs(int xColumnId, int yColumnId, int firstRow,
                                                    int lastRow) const {
  const PairReader reader(*this, xColumnId, yColumnId);
  std::vector<DataPair> pairs;
  DataPair pair;
  if (lastRow <= firstRow || !reader.Read(static_cast<uint32_t>(firstRow), pair)) return pairs;

  const auto first = static_cast<uint32_t>(firstRow);
  const uint32_t end = std::min(static_cast<uint32_t>(lastRow) + 1, reader.RowCount());
  pairs.reserve(end - first);
  for (uint32_t row = first; row < end; ++row)
    if (reader.Read(row, pair)) pairs.push_back(pair);
  return pairs;
}

std::vector<DataPair> StoreCollection::GetCenteredDataPairs(int xColumnId, int yColumnId,
                                                            int centerRow, int halfWidth,
                                                            int& centerIndex) const {
  centerIndex = 0;
  const PairReader reader(*this, xColumnId, yColumnId);
  std::vector<DataPair> pairs;
  DataPair pair;
  if (halfWidth < 0 || !reader.Read(static_cast<uint32_t>(centerRow), pair)) return pairs;

  const auto center = static_cast<uint32_t>(centerRow);
  const auto width = static_cast<size_t>(halfWidth);
  pairs.push_back(pair);
  for (uint32_t row = center; row-- > 0 && pairs.size() <= width;)
    if (reader.Read(row, pair)) pairs.push_back(pair);
  std::ranges::reverse(pairs);
  centerIndex = static_cast<int>(pairs.size()) - 1;

  const size_t wanted = pairs.size() + width;
  for (uint32_t row = center + 1; row < reader.RowCount() && pairs.size() < wanted; ++row)
    if (reader.Read(row, pair)) pairs.push_back(pair);
  return pairs;
}

bool StoreCollection::GetNonInterpolatedValue(int columnId, int row, double& value) const {
  const auto store = GetDataStore(static_cast<uint32_t>(columnId));
  if (!store || static_cast<uint32_t>(row) >= GetRowCount()) return false;
  value = qor_udm_datacell_get_double(GetDocumentId(), store->GetColumnId(),
                                      static_cast<uint32_t>(row));
  return !std::isnan(value);
}

uint32_t StoreCollection::GetLastValidRowIndex(int columnId, int fromRow) const {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  const auto store = GetDataStore(static_cast<uint32_t>(columnId));
  if (!store) return kNone;
  const udm::PinnedColumn cells(GetDocumentId(), store->GetColumnId());
  std::vector<double> values(cells.Count());
  values.resize(cells.Read(0, values));
  if (fromRow >= 0 && static_cast<size_t>(fromRow) < values.size())
    values.resize(static_cast<size_t>(fromRow) + 1);
  while (!values.empty() && std::isnan(values.back())) values.pop_back();
  return values.empty() ? kNone : static_cast<uint32_t>(values.size()) - 1;
}

void StoreCollection::OnStoreUnitChanged(uint32_t columnId, const std::string& oldUnit,
                                         const std::string& newUnit) {
  std::set<uint32_t> changedGroups;
  OnStoreUnitChanged(columnId, oldUnit, newUnit, changedGroups);
}

void StoreCollection::OnStoreUnitChanged(uint32_t columnId, const std::string& oldUnit,
                                         const std::string& newUnit,
                                         std::set<uint32_t>& changedGroups) {
  const auto changed = GetDataStore(columnId);
  const bool isTime = TimeStore::PerSecond(oldUnit) && TimeStore::PerSecond(newUnit);
  for (const auto& store : GetDataStores<CalcStore>()) {
    const auto equation = store->GetEquation();
    const auto& group = store->GetGroup();
    if (!equation || !group || equation->GetType() == QorUdmEqType{} ||
        !std::ranges::count(equation->GetColumnIds(), columnId))
      continue;
    if (isTime && changed && !equation->GetPackage().FollowsTimeUnitOf(changed->GetGroupId()))
      continue;
    // This also ends where columns feed each other in a circle.
    if (!changedGroups.insert(group->GetGroupId()).second) continue;

    const std::string oldResult = group->GetParams()->units;
    if (isTime) {
      // Columns further on may hang on the times in more than one way.
      group->SetUnit(WithTimeUnit(oldResult, oldUnit, newUnit), false, false);
      OnStoreUnitChanged(store->GetColumnId(), oldUnit, newUnit, changedGroups);
      continue;
    }
    const std::string newResult = equation->GetType() == CalcStoreEq::kCenterOfMass
                                      ? newUnit
                                      : WithInputUnit(oldResult, oldUnit, newUnit);
    group->SetUnit(newResult, false, false);
    OnStoreUnitChanged(store->GetColumnId(), oldResult, newResult, changedGroups);
  }
}

}  // namespace qor
