// Builds the data model of a document, and brings documents of older versions up to date.

#include <algorithm>
#include <array>
#include <iterator>
#include <limits>
#include <map>
#include <optional>
#include <string_view>

#include "document/qor_udm_cells.h"
#include "document/qor_udm_page.h"
#include "src/dataworld/DataStore.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/VideoModel.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

// The first version of each application whose documents are right.
struct FixedIn {
  QorUdmAppType app;
  // The first version that needs no fix. A document of exactly this version is not older.
  int major, minor, patch;
};
constexpr std::array<FixedIn, 1> kAtan2 = {{{kQorUdmAppTennor, 2, 12, 1}}};
constexpr std::array<FixedIn, 4> kCalcEditability = {{{kQorUdmAppTennor, 2, 12, 0},
                                                      {kQorUdmAppKelbrin, 5, 16, 0},
                                                      {kQorUdmAppRamsett, 4, 12, 0},
                                                      {kQorUdmAppLowdry, 1, 3, 0}}};
constexpr std::array<FixedIn, 4> kCustomExpressions = {{{kQorUdmAppTennor, 3, 1, 0},
                                                        {kQorUdmAppKelbrin, 6, 2, 0},
                                                        {kQorUdmAppRamsett, 5, 1, 0},
                                                        {kQorUdmAppLowdry, 1, 4, 0}}};

template <size_t kCount>
bool IsOlder(const DataWorldHost& host, const std::array<FixedIn, kCount>& versions,
             const char* what) {
  // One row whose minimum the document does not meet is enough to call for the fix.
  const bool older = std::ranges::any_of(versions, [&](const FixedIn& fixed) {
    return !host.CheckMinimumDocumentVersion(fixed.app, fixed.major, fixed.minor, fixed.patch, 0);
  });
  if (older) Log("%s: needs %s", "CheckForDocumentFixes", what);
  return older;
}

void LogColumn(LogLevel level, const char* problem, uint32_t columnId) {
  Log(level, "%s, %d: %s %u", "LoadDocument", __LINE__, problem, columnId);
}

// Reads a column's record, hands it to `use` and releases it.
template <class Use>
void WithColumnInfo(uint32_t documentId, uint32_t columnId, uint64_t mask, const Use& use) {
  _QorUdmDatacolumnInfo info;
  // The mask says which parts of the record are asked for, so it is set before the call.
  info.mask = mask;
  if (!qor_udm_datacolumn_get_info(documentId, columnId, &info)) {
    LogColumn(LogLevel::kWarning, "could not get info for column", columnId);
    return;
  }
  // The record may be changed here, but pointers that were replaced must be put back before `use`
  // returns, because the record is released right after it.
  use(info);
  qor_udm_datacolumn_info_destroy(&info);
}

// Formulas once named columns by their quoted names; now they quote the ids of their groups.
// Nothing when a name is unknown, or when there is none.
std::optional<std::string> WithGroupIds(std::string_view text,
                                        const DataWorld::GroupsByName& groups) {
  std::string result;
  bool replaced = false;
  for (size_t place = 0;;) {
    // Goes from one pair of quotes to the next. With Force as group 12, the formula 2 * "Force"
    // becomes 2 * "12".
    const size_t open = text.find('"', place);
    const size_t close = open == text.npos ? text.npos : text.find('"', open + 1);
    // No further quote, or one without a partner: the rest is taken over unchanged.
    if (close == text.npos) {
      result += text.substr(place);
      break;
    }
    const std::string_view name = text.substr(open + 1, close - open - 1);
    if (name.empty()) {
      // Two quotes in a row: the second one may open a name.
      result += text.substr(place, close - place);
      place = close;
      continue;
    }
    const auto group = groups.find(name);
    // A column without a group has id 0 and counts as unknown too.
    const uint32_t groupId = group == groups.end() ? 0 : group->second;
    Log("name '%s' @ %lu,%lu, found id %u", std::string(name).c_str(), open + 1, close, groupId);
    if (!groupId) {
      Log(LogLevel::kError, "%s, %d: failed to translate group name '%s'", "LoadDocument", __LINE__,
          std::string(name).c_str());
      // Gives up the whole formula and not just this name, so that the document never gets one
      // that is half translated. A formula that already quotes ids usually ends here as well and
      // stays as it was.
      return std::nullopt;
    }
    // Takes over everything up to and including the opening quote; the id and a closing quote
    // follow.
    result += text.substr(place, open + 1 - place);
    result += std::to_string(groupId) + '"';
    place = close + 1;
    replaced = true;
  }
  if (!replaced) return std::nullopt;
  return result;
}

void FixCustomExpression(uint32_t documentId, uint32_t columnId,
                         const DataWorld::GroupsByName& groups) {
  WithColumnInfo(documentId, columnId, kQorUdmColumnCalculated, [&](_QorUdmDatacolumnInfo& info) {
    // Only calculated columns with a text of their own have something to translate.
    if (info.store_type != kQorUdmStoreCalculated || !info.custom_equation) return;
    const auto text = WithGroupIds(info.custom_equation, groups);
    if (!text) return;
    Log("%s, %d: changed '%s' -> '%s' for col %u ", "LoadDocument", __LINE__, info.custom_equation,
        text->c_str(), columnId);
    // The record borrows the new text for the call. The old pointer goes back afterwards, so that
    // releasing the record frees its own memory and not that of `text`.
    const char* const old = std::exchange(info.custom_equation, text->c_str());
    // Limits what is written back to the part that was read.
    info.mask = kQorUdmColumnCalculated;
    if (!qor_udm_datacolumn_set_info(documentId, columnId, &info))
      LogColumn(LogLevel::kError, "could not set info for column", columnId);
    info.custom_equation = old;
  });
}

// The two-argument arctangent once took its arguments the other way round. They change places in
// the document itself: its next export says that it is up to date.
void FixArctangent(uint32_t documentId, uint32_t columnId) {
  // The number that the atan2 row has in the table of formula texts.
  constexpr auto kArctangent = static_cast<QorUdmEqType>(49);
  WithColumnInfo(documentId, columnId, kQorUdmColumnCalculated, [&](_QorUdmDatacolumnInfo& info) {
    if (info.store_type != kQorUdmStoreCalculated || info.equation_type != kArctangent) return;
    Log("%s, %d: atan2 equation needs fix", "CreateStore", __LINE__);
    // Copies the ids from last to first: {4, 9} becomes {9, 4}, and an empty list stays empty. A
    // second run would undo the first, which is why LoadDataSet checks mArctangentsFixedIn before
    // it calls this.
    const std::vector<uint32_t> reversed(
        std::reverse_iterator(info.dependent_column_ids + info.dependent_column_count),
        std::reverse_iterator(info.dependent_column_ids));
    const uint32_t* const old = std::exchange(info.dependent_column_ids, reversed.data());
    info.mask = kQorUdmColumnCalculated;
    if (!qor_udm_datacolumn_set_info(documentId, columnId, &info))
      LogColumn(LogLevel::kError, "could not set info for column", columnId);
    // The reversed list belongs to this function, so the record must have its own pointer back
    // before it is released.
    info.dependent_column_ids = old;
  });
}

// The document works out anew who made the column and who may delete it.
void FixEditability(uint32_t documentId, uint32_t columnId) {
  WithColumnInfo(documentId, columnId, kQorUdmColumnCalculated, [&](_QorUdmDatacolumnInfo& info) {
    if (info.store_type != kQorUdmStoreCalculated) return;
    // Of the whole record only this part is written, so the equation stays as it is.
    info.mask = kQorUdmColumnUserCreated;
    Log("%s, %d: fixing user-create field for column %u", "LoadDocument", __LINE__, columnId);
    if (!qor_udm_datacolumn_set_info(documentId, columnId, &info))
      LogColumn(LogLevel::kWarning, "could not set info for column", columnId);
  });
}

// Whether an import takes data sets of this kind over.
bool IsLoaded(QorUdmDatasetType kind, ExperimentSubset subset) {
  switch (kind) {
    case kQorUdmDatasetPrediction:
      return subset.Includes(ExperimentSubset::kPredictions);
    case kQorUdmDatasetFFT:
      return subset.Includes(ExperimentSubset::kFFT);
    case kQorUdmDatasetHistogram:
      return subset.Includes(ExperimentSubset::kHistogram);
    case kQorUdmDatasetCurveFitFunctions:
    case kQorUdmDatasetSparkLines:
      // These two kinds are left out whatever the subset says.
      return false;
    default:
      // Ordinary runs and the kinds not named above are loaded with any subset.
      return true;
  }
}

// A group takes after the first of its columns that is loaded. A curve to match or to compare has
// typed copies of what others measure or calculate, so it comes after all runs.
std::vector<uint32_t> DataSetsToLoad(uint32_t documentId) {
  std::vector<uint32_t> ids(qor_udm_dataset_count(documentId));
  for (uint32_t i = 0; i < ids.size(); ++i) ids[i] = qor_udm_dataset_get_nth(documentId, i);
  // Ordinary and video data sets move to the front, and within both halves the order of the
  // document is kept. If 1 and 3 are predictions and 2 and 4 ordinary runs, the order becomes 2,
  // 4, 1, 3.
  std::stable_partition(ids.begin(), ids.end(), [&](uint32_t id) {
    _QorUdmDatasetInfo info;
    info.mask = kQorUdmDatasetKind;
    qor_udm_dataset_get_info(documentId, id, &info);
    return info.kind == kQorUdmDatasetOrdinary || info.kind == kQorUdmDatasetVideoAnalysis;
  });
  return ids;
}

}  // namespace

// Must run before the data sets are loaded: LoadDataSet reads these flags for each column.
void DataWorld::CheckForDocumentFixes() {
  mNeedsAtan2Fix = IsOlder(mHost, kAtan2, "atan2 fix");
  mNeedsCalcEditabilityFix = IsOlder(mHost, kCalcEditability, "CC editability fix");
  mNeedsCustomExpressionFix = IsOlder(mHost, kCustomExpressions, "Custom Expressions format fix");
}

// Changes nothing itself; it tells whether the loaded document needed at least one of the fixes.
bool DataWorld::UpdateDocument() const {
  return mNeedsAtan2Fix || mNeedsCalcEditabilityFix || mNeedsCustomExpressionFix;
}

// Empties the model, builds it from the document data set by data set, and only then registers
// callbacks and tells the observer. What the fixes write while loading therefore does not reach
// the callbacks registered here.
bool DataWorld::LoadDocument(uint32_t documentId) {
  ClearAll();
  CheckForDocumentFixes();
  mConstants.SetGateDefaults();

  // Filled by LoadDataSet with those columns that got a store; the others are neither listened to
  // nor announced.
  std::map<uint32_t, std::vector<uint32_t>> columnIds;  // by their data sets
  {
    // Ends with this block, so stores that are added later are announced in the usual way.
    const StoreCreation creation(*this);
    // Shared by all data sets, because formulas in later ones are translated with the names found
    // in an earlier one.
    GroupsByName groupsByName;
    for (const uint32_t dataSetId : DataSetsToLoad(documentId))
      LoadDataSet(documentId, dataSetId, groupsByName, columnIds[dataSetId]);
  }
  // Set after the last data set, since LoadDataSet compares against it. When the same document is
  // loaded again, its arguments are not turned round a second time.
  if (mNeedsAtan2Fix) mArctangentsFixedIn = documentId;
  if (!GetLatestStoreCollection()) ChooseLatest();

  const auto delegate = mDelegate.Lock();
  // All data sets are announced before the first column, so the observer knows the data set that a
  // column belongs to.
  for (const auto& dataSet : GetStoreCollections()) {
    ListenToDataSet(dataSet->GetId());
    if (delegate) delegate->OnDataSetAdded(dataSet->GetId());
  }
  for (const auto& [dataSetId, ids] : columnIds) {
    for (const uint32_t columnId : ids) {
      ListenToColumn(columnId);
      if (delegate) delegate->OnColumnAdded(columnId, 0, false);
    }
  }
  const auto latest = GetLatestStoreCollection();
  // Id 0 tells the video model that there is no latest data set.
  if (IsYV() && mVideoModel) mVideoModel->LoadDocument(documentId, latest ? latest->GetId() : 0);
  if (IsKB()) AnnounceReplay(documentId);
  // Sends on the rows that LoadDataSet reported column by column, now that the observer knows all
  // the columns.
  FlushDirtyRows();
  AnnounceGraphs(documentId);
  return true;
}

void DataWorld::LoadDataSet(uint32_t documentId, uint32_t dataSetId, GroupsByName& groupsByName,
                            std::vector<uint32_t>& loadedColumns) {
  _QorUdmDatasetInfo info;
  if (!qor_udm_dataset_get_info(documentId, dataSetId, &info)) {
    Log("Failed to query dataset %u", dataSetId);
    return;
  }
  // The values needed later are copied out, so that the record can be released before the first
  // early return below.
  const QorUdmDatasetType kind = info.kind;
  const bool isLatest = info.latest;
  const uint32_t foreignId = info.foreign_id;
  qor_udm_dataset_info_destroy(&info);
  if (!IsLoaded(kind, mHost.GetSubset())) return;

  const auto dataSet = std::make_shared<StoreCollection>(*this, dataSetId);
  // A video's is one like any other here.
  dataSet->SetKind(kind == kQorUdmDatasetVideoAnalysis ? kQorUdmDatasetOrdinary : kind);
  // In a data sharing session the foreign ids of the document are not taken over.
  if (mHost.GetSessionType() != kQorUdmSessionDataSharing) {
    dataSet->SetForeignId(foreignId);
    RecordForeignId(dataSetId, foreignId);
  }
  AddToList(dataSet);
  const auto latest = GetLatestStoreCollection();
  // If several data sets are marked as latest, the highest id wins, whatever the order of loading:
  // with 3 and 7 marked, it is 7.
  if (isLatest && (!latest || latest->GetId() < dataSetId)) SetLatest(dataSet);

  const std::vector<uint32_t> columnIds = udm::ColumnIds(documentId, dataSetId);
  // All names are gathered before the first formula is translated, because a formula may name a
  // column that comes after its own. Once a data set has supplied names, later ones are not asked.
  if (mNeedsCustomExpressionFix && groupsByName.empty()) {
    for (const uint32_t columnId : columnIds)
      WithColumnInfo(documentId, columnId, kQorUdmColumnName, [&](const auto& column) {
        // If two columns have the same name, the later one counts.
        if (column.name) groupsByName[column.name] = column.group_id;
      });
  }

  uint32_t rowCount = 0;
  for (const uint32_t columnId : columnIds) {
    // The fixes change the document, and CreateStore then reads the column from it. In the other
    // order the store would be built from the old record.
    if (mNeedsCalcEditabilityFix) FixEditability(documentId, columnId);
    if (mNeedsCustomExpressionFix) FixCustomExpression(documentId, columnId, groupsByName);
    if (mNeedsAtan2Fix && mArctangentsFixedIn != documentId) FixArctangent(documentId, columnId);
    const auto store = dataSet->CreateStore(documentId, columnId);
    if (!store) continue;
    loadedColumns.push_back(columnId);
    const uint32_t cells = store->GetCount();
    // The data set gets as many rows as its longest column has cells.
    rowCount = std::max(rowCount, cells);
    UpdateDataForColumn(store, 0, cells);
  }
  dataSet->LoadRows(rowCount);

  _QorUdmMBLBrainInfo brain;
  // Leaves the method when there is no such record, so steps that every data set needs belong
  // above this line.
  if (!qor_udm_dataset_mbl_brain_get_info(documentId, dataSetId, &brain)) return;
  // Only a positive value is passed on as a constant, and it applies to this data set alone.
  if (brain.delta_t > 0) {
    Log("setting $__dcDelta for dataset %u to %f", dataSetId, brain.delta_t);
    mConstants.SetInternalConstant("$__dcDelta", dataSetId, 0, brain.delta_t);
  }
  qor_udm_mbl_brain_info_destroy(&brain);
}

// The last regular data set, when the document names none.
void DataWorld::ChooseLatest() {
  // Does not stop at the first match: each ordinary data set replaces the one before, and so the
  // last one stays.
  for (const auto& dataSet : GetStoreCollections()) {
    const auto kind = ReadKind(dataSet->GetId());
    if (!kind) Log("Failed to get dataset info");
    // A kind that could not be read is empty and equals no value, so that data set is passed over.
    if (kind == kQorUdmDatasetOrdinary) SetLatest(dataSet);
  }
}

// All rows are shown: nothing moves or ends a replay that comes with a document.
void DataWorld::AnnounceReplay(uint32_t documentId) const {
  _QorUdmDataWorldInfo info;
  const auto delegate = mDelegate.Lock();
  // The observer is checked first, so that no record is fetched, and left unreleased, when there
  // is nobody to tell.
  if (!delegate || !qor_udm_dataworld_get_info(documentId, &info)) return;
  // An endless range, from 0 up, shows every row.
  constexpr double kEnd = std::numeric_limits<double>::infinity();
  if (info.replay_active) delegate->OnReplayEnabled(true, info.replay_dataset_id, 0, kEnd);
  qor_udm_dataworld_info_destroy(&info);
}

void DataWorld::AnnounceGraphs(uint32_t documentId) const {
  constexpr uint32_t kGraphs = 0x01000000;
  const auto delegate = mDelegate.Lock();
  // Graphs are announced only if the import asked for them through this flag.
  if (!delegate || !(mHost.GetSubset().Flags() & kGraphs)) return;
  Log(LogLevel::kNote, "%s, %d: importing graphs", "LoadDocument", __LINE__);
  const uint32_t count = qor_udm_page_graph_count(documentId);
  // Each graph is reported together with its position in the document.
  for (uint32_t i = 0; i < count; ++i)
    delegate->OnGraphUpdated(qor_udm_page_graph_get_nth(documentId, i), i);
}

}  // namespace qor
