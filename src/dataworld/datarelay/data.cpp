/*
 * Answers requests about a document with JSON texts: its status with views, columns and data sets,
 * or the values of one column. It also starts and stops collection and passes on single values.
 * The status is built from one snapshot of the ordinary data sets, which decides the columns and
 * traces that are listed. A helper that outlives the calls compares each status with the one
 * before to date the changes, so the columns must be written before the time stamp of their list
 * is asked for.
 */
#include "src/dataworld/datarelay/data.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "document/qor_udm.h"
#include "document/qor_udm_cells.h"
#include "src/dataworld/datarelay/json.h"
#include "src/experiment/UdmGraphInfo.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/host/UdmRecord.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"

namespace {

using DataSetRecord = qor::UdmRecord<_QorUdmDatasetInfo, qor_udm_dataset_info_destroy>;
using ColumnRecord = qor::UdmRecord<_QorUdmDatacolumnInfo, qor_udm_datacolumn_info_destroy>;

// Ids are cast to int to suit the %d in the formats, which must have one for each id passed.
template <class... Ids>
void Warn(int line, const char* format, Ids... ids) {
  std::fprintf(stderr, "DataRelay warning (%s, %d): ", __FILE__, line);
  std::fprintf(stderr, format, static_cast<int>(ids)...);
}

// Owns a writer until its text is taken.
class Json {
 public:
  Json() : mJson(json_new()) {}
  // Runs after Take has fetched the text for the return value; the flag then tells json_free that
  // the text now belongs to the caller.
  ~Json() { json_free(mJson, !mIsTaken); }
  Json(const Json&) = delete;
  Json& operator=(const Json&) = delete;

  operator json_t*() const { return mJson; }
  char* Take() {
    mIsTaken = true;
    return json_get_string(mJson);
  }

 private:
  json_t* const mJson;
  bool mIsTaken = false;
};

// Remembers what the statuses of one session said, to date the changes between them. Times are
// milliseconds since the session was first asked for.
class _TimestampHelper {
 public:
  explicit _TimestampHelper(std::string sessionId = "") : mSessionId(std::move(sessionId)) {}

  void BeginStatus(const std::string& sessionId) {
    // Another session replaces the whole helper, so its clock starts again at 0 and old columns
    // are forgotten. Within a session only the ids of the current status are cleared; the previous
    // ones stay for comparison.
    if (sessionId != mSessionId) *this = _TimestampHelper(sessionId);
    mColumnIds.clear();
  }

  // When the column's values last looked different.
  int GetTimestampForColumn(QorUdmDocumentId document, uint32_t id,
                            const _QorUdmDatacolumnInfo& column) {
    // Also notes the column as present, which GetColumnListTimestamp relies on.
    mColumnIds.insert(id);
    // The age tells changes within one second apart.
    State state = {column.row_count, column.modification_time,
                   qor_udm_document_object_age(document, id), qor::UdmText(column.units)};
    // A column seen for the first time gets an entry without a state, which differs from any real
    // one, so it is dated now.
    Entry& entry = mColumns[id];
    if (entry.state != state) entry = {std::move(state), Now()};
    return entry.timestamp;
  }

  // When columns last came or went, by those that the status has named so far.
  int GetColumnListTimestamp() {
    // Compares whole sets, so one column replaced by another counts as a change although the
    // number is the same.
    if (mColumnIds != mPreviousColumnIds) {
      mPreviousColumnIds = mColumnIds;
      mColumnListTimestamp = Now();
    }
    return mColumnListTimestamp;
  }

  // A session of more than about 24 days exceeds an int in milliseconds; the cast then holds the
  // greatest value.
  int Now() const { return qor::SaturateCast<int>((qor::Clock::Seconds() - mStart) * 1000); }

 private:
  using State = std::tuple<uint32_t, int64_t, uint32_t, std::string>;
  struct Entry {
    std::optional<State> state;
    int timestamp = 0;
  };

  std::string mSessionId;
  double mStart = qor::Clock::Seconds();
  std::map<uint32_t, Entry> mColumns;
  std::set<uint32_t> mPreviousColumnIds;
  std::set<uint32_t> mColumnIds;
  int mColumnListTimestamp = 0;
};

// ---- data sets and columns

struct DataSet {
  // The index among all the document's data sets, so the positions have gaps where one was left
  // out.
  int position;
  std::string name;
  std::vector<uint32_t> columnIds;
};
using DataSets = std::map<uint32_t, DataSet>;

// The data sets that the user sees, by id.
DataSets GetDataSets(QorUdmDocumentId document) {
  DataSets dataSets;
  const uint32_t count = qor_udm_dataset_count(document);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t id = qor_udm_dataset_get_nth(document, i);
    DataSetRecord record;
    if (!id) {
      Warn(__LINE__, "Could not get %d-th dataset\n", i);
    } else if (!qor_udm_dataset_get_info(document, id, record.Clear())) {
      Warn(__LINE__, "Failed to get info for dataset id %d\n", id);
    } else if (record->kind == kQorUdmDatasetOrdinary) {
      dataSets[id] = {static_cast<int>(i), qor::UdmText(record->name),
                      udm::ColumnIds(document, id)};
    }
  }
  return dataSets;
}

bool GetColumn(QorUdmDocumentId document, uint32_t id, ColumnRecord& record) {
  if (qor_udm_datacolumn_get_info(document, id, record.Clear())) return true;
  Warn(__LINE__, "Failed to get info for column id %d\n", id);
  return false;
}

// Ids are texts, and name what they stand for.
std::string StartObject(json_t* json, uint32_t id) {
  const std::string text = std::to_string(id);
  json_object_start(json, text.c_str());
  return text;
}

void AddId(json_t* json, const char* name, uint32_t id) {
  json_object_add_string(json, name, std::to_string(id).c_str());
}

void AddIds(json_t* json, const char* name, const std::vector<uint32_t>& ids) {
  json_array_start(json, name);
  for (const uint32_t id : ids) json_array_add_string(json, std::to_string(id).c_str());
  json_array_end(json);
}

void AddColumns(json_t* json, QorUdmDocumentId document, const DataSets& dataSets,
                _TimestampHelper& times) {
  json_object_start(json, "columns");
  for (const auto& [setId, dataSet] : dataSets) {
    int position = -1;
    for (const uint32_t id : dataSet.columnIds) {
      // Counted before the column is read, so that one that fails leaves a gap and the others keep
      // their place in the data set's list.
      ++position;
      ColumnRecord column;
      if (!GetColumn(document, id, column)) continue;
      const _QorUdmPrecision precision = {column->precision_digits, column->significant_figures,
                                          column->force_scientific};
      const qor::UdmOwnedText color(qor_udm_color_to_css_string(&column->color));
      const qor::UdmOwnedText format(qor_udm_precision_to_str(&precision));
      // The argument is evaluated first: StartObject opens the object, and only then is "id"
      // written into it.
      json_object_add_string(json, "id", StartObject(json, id).c_str());
      AddId(json, "setID", setId);
      AddId(json, "groupID", column->group_id);
      json_object_add_int(json, "position", position);
      json_object_add_string(json, "name", column->name);
      json_object_add_string(json, "units", column->units);
      json_object_add_string(json, "color", color.get());
      json_object_add_int(json, "symbol", static_cast<int>(column->pp_style));
      json_object_add_string(json, "formatStr", format.get());
      // This call also enters the column in the list for "columnListTimeStamp"; a column skipped
      // above is missing there too.
      json_object_add_int(json, "valuesTimeStamp",
                          times.GetTimestampForColumn(document, id, *column));
      json_object_add_int(json, "valueCount", static_cast<int>(column->row_count));
      json_object_end(json);
    }
  }
  json_object_end(json);
}

void AddDataSets(json_t* json, const DataSets& dataSets) {
  json_object_start(json, "sets");
  for (const auto& [id, dataSet] : dataSets) {
    StartObject(json, id);
    json_object_add_string(json, "name", dataSet.name.c_str());
    json_object_add_int(json, "position", dataSet.position);
    AddIds(json, "colIDs", dataSet.columnIds);
    json_object_end(json);
  }
  json_object_end(json);
}

// ---- views

// Fits and their like, which a graph plots among its traces.
std::set<uint32_t> GetObjectIds(QorUdmDocumentId document, uint32_t graphId) {
  constexpr struct {
    uint32_t (*count)(QorUdmDocumentId, uint32_t graphId);
    uint32_t (*nth)(QorUdmDocumentId, uint32_t graphId, uint32_t n);
  } kKinds[] = {
      {qor_udm_page_graph_function_model_count, qor_udm_page_graph_function_model_get_nth},
      {qor_udm_page_graph_gc_integral_count, qor_udm_page_graph_gc_integral_get_nth},
      {qor_udm_page_graph_statistics_count, qor_udm_page_graph_statistics_get_nth},
      {qor_udm_page_graph_integral_count, qor_udm_page_graph_integral_get_nth},
  };
  std::set<uint32_t> ids;
  for (const auto& kind : kKinds)
    for (uint32_t n = kind.count(document, graphId); n-- > 0;)
      ids.insert(kind.nth(document, graphId, n));
  return ids;
}

void AddTraces(json_t* json, QorUdmDocumentId document, uint32_t graphId,
               const DataSets& dataSets) {
  std::vector<uint32_t> left, right;
  uint32_t count = 0;
  const _QorUdmPlotInfo* plots = nullptr;
  qor_udm_page_graph_get_plots(document, graphId, &count, &plots);
  const std::set<uint32_t> objects = GetObjectIds(document, graphId);
  // Count and pointer start as 0 and null, which gives an empty span if the call leaves them so.
  for (const _QorUdmPlotInfo& plot : std::span(plots, count)) {
    ColumnRecord column;
    // The objects are ruled out first, so that GetColumn isn't asked for the id of a fit and
    // doesn't warn about it. A trace also needs a column from a listed data set, so that its id
    // can be found among the columns.
    if (!objects.contains(plot.trace_column_id) &&
        GetColumn(document, plot.trace_column_id, column) && dataSets.contains(column->dataset_id))
      (plot.right_axis ? right : left).push_back(plot.trace_column_id);
  }
  AddIds(json, "leftTraceColIDs", left);
  AddIds(json, "rightTraceColIDs", right);
}

void AddGraph(json_t* json, const qor::UdmGraphInfo& graph, const DataSets& dataSets) {
  const _QorUdmGraphInfo& info = *graph.info;
  const bool isBarChart = info.graph_type == kQorUdmGraphBarChart;
  // Has to come before StartObject, as an object once opened must be filled and ended.
  if (!info.visible || !(isBarChart || info.graph_type == kQorUdmGraphOrdinary)) return;
  json_object_add_string(json, "id", StartObject(json, graph.graphId).c_str());
  json_object_add_string(json, "graphType", isBarChart ? "bar-chart" : "normal");
  AddId(json, "baseColID", info.base_column_id);
  json_object_add_double(json, "baseMin", info.x_min);
  json_object_add_double(json, "baseMax", info.x_max);
  json_object_add_double(json, "leftTraceMin", info.y_min);
  json_object_add_double(json, "leftTraceMax", info.y_max);
  json_object_add_double(json, "rightTraceMin", info.right_y_min);
  json_object_add_double(json, "rightTraceMax", info.right_y_max);
  json_object_add_string(json, "viewType", "graph");
  json_object_add_string(json, "title", info.title);
  // One setting of the document answers both "connectLines" and "drawLines".
  json_object_add_bool(json, "connectLines", info.connect_lines);
  json_object_add_bool(json, "drawLines", info.connect_lines);
  json_object_add_bool(json, "drawPoints", info.show_point_protectors);
  json_object_add_bool(json, "visible", info.visible);
  AddTraces(json, graph.documentId, graph.graphId, dataSets);
  json_object_end(json);
}

void AddMeter(json_t* json, const qor::UdmMeterInfo& meter) {
  // A hidden meter is still listed when the user has chosen to show it.
  if (!meter.info->meter_visibility &&
      meter.info->meter_visibility_override != kQorUdmMeterUserVisibilityShown)
    return;
  json_object_add_string(json, "id", StartObject(json, meter.id).c_str());
  AddId(json, "colID", meter.info->column_id);
  json_object_add_string(json, "viewType", "meter");
  json_object_end(json);
}

void AddViews(json_t* json, QorUdmDocumentId document, const DataSets& dataSets) {
  const std::vector<qor::UdmMeterInfo> meters = qor::UdmMeterInfo::GetAllMeters(document);
  qor::UdmGraphInfo graph(document);
  const unsigned graphCount = graph.Count();
  // Without meters and graphs the status has no "views" at all; if there are some but none
  // qualifies, it is an empty object.
  if (meters.empty() && graphCount == 0) return;
  json_object_start(json, "views");
  for (const qor::UdmMeterInfo& meter : meters) AddMeter(json, meter);
  for (unsigned n = 0; n < graphCount; ++n) {
    // The same graph object is refilled in each round, so nothing may keep a reference to its
    // info.
    if (graph.FetchNth(n))
      AddGraph(json, graph, dataSets);
    else
      Warn(__LINE__, "Failed to get info for graph_id %d\n", graph.graphId);
  }
  json_object_end(json);
}

// Null when the document may not be controlled, result 0 when it is already in the wanted state,
// and 1 when the state was changed. The texts are literals and must not be freed.
const char* Collect(QorUdmDocumentId document, bool collect) {
  if (!qor_udm_document_get_can_control(document)) return nullptr;
  if (qor_udm_document_get_is_collecting(document) == collect) return "{\"result\":0}";
  qor_udm_document_set_is_collecting(document, collect);
  return "{\"result\":1}";
}

}  // namespace

char* data_get_status(unsigned int document) {
  // Made once and never destroyed, so it remembers earlier statuses for as long as the program
  // runs.
  static _TimestampHelper& times = *new _TimestampHelper;
  const auto asked = static_cast<double>(qor::Clock::WholeSecondsSinceEpoch());
  const qor::UdmOwnedText sessionId(qor_udm_document_get_session_id(document));
  const qor::UdmOwnedText sessionDesc(qor_udm_document_get_session_desc(document));
  // Has to precede AddColumns, which fills the set of ids that is cleared here.
  times.BeginStatus(qor::UdmText(sessionId.get()));
  const DataSets dataSets = GetDataSets(document);

  Json json;
  json_object_start(json, nullptr);
  json_object_add_string(json, "sessionID", sessionId.get());
  json_object_add_string(json, "sessionDesc", sessionDesc.get());
  AddViews(json, document, dataSets);
  AddColumns(json, document, dataSets, times);
  // Tests the count of all data sets, so a document that has some but no ordinary ones gets an
  // empty "sets".
  if (qor_udm_dataset_count(document) > 0) AddDataSets(json, dataSets);
  json_object_start(json, "collection");
  json_object_add_bool(json, "isCollecting", qor_udm_document_get_is_collecting(document));
  json_object_add_bool(json, "canControl", qor_udm_document_get_can_control(document));
  json_object_end(json);
  json_object_add_int(json, "columnListTimeStamp", times.GetColumnListTimestamp());
  json_object_add_int(json, "requestTimeStamp", times.Now());
  // Whole seconds since the epoch, unlike the two stamps above, which are milliseconds of the
  // session. It moves on with the clock, whether or not a view has changed.
  json_object_add_int(json, "viewListTimeStamp", qor::SaturateCast<int>(asked));
  json_object_end(json);
  return json.Take();
}

// Gives one array entry per row, as numbers or as texts depending on the column. The caller owns
// the returned text.
char* data_get_col(unsigned int document, unsigned int columnId) {
  Json json;
  json_object_start(json, nullptr);
  json_array_start(json, "values");
  const udm::PinnedColumn column(document, columnId);
  const uint32_t count = column.Count();
  if (column.IsNumeric()) {
    std::array<double, 1024> values;
    // Reads in blocks until nothing comes back: 2500 rows can arrive as 1024, 1024 and 452.
    for (uint32_t row = 0, read; (read = column.Read(row, values)) > 0; row += read)
      for (const double value : std::span(values).first(read)) json_array_add_double(json, value);
  } else {
    for (uint32_t row = 0; row < count; ++row) {
      _QorUdmCellInfo cell;
      const bool isRead = qor_udm_datacell_get(document, columnId, row, &cell);
      // The cell is looked at only if it was read. Its text is owned even when the cell is flagged
      // as empty, so it is released either way.
      const qor::UdmOwnedText text(isRead && cell.kind == 1 ? cell.text : nullptr);
      if (text && !(cell.flags & kQorUdmCellEmpty))
        json_array_add_string(json, text.get());
      else
        json_array_add_null(json);
    }
  }
  json_array_end(json);
  json_object_end(json);
  return json.Take();
}

char* data_get_info() {
  // Copied to the heap so that the caller can free it like the other texts of type char*.
  return strdup(R"({"agent": "n/a", "agentVers": "n/a", "apiVers": "1.0.2", "platform": "Linux"})");
}

const char* data_start(unsigned int document) {
  return Collect(document, true);
}

const char* data_stop(unsigned int document) {
  return Collect(document, false);
}

bool data_set_col(unsigned int document, unsigned int column, double value) {
  // No row is given: the value goes to the document's call for adding a cell, whose answer is
  // returned as it is.
  return qor_udm_datacell_add_double(document, column, nullptr, false, value);
}
