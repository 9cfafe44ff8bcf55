#pragma once

// Data sets, columns and sensors as objects of a document.
//
// The loader makes each of them from its element's "ID" (and a column's data set); AfterLoad reads
// the rest, a column's cells included. BeforeSave writes a column's changed cells into its element,
// so whoever saves a document deals with no cells at all.

#include <atomic>
#include <string>
#include <vector>

#include "document/internal/Cells.h"
#include "document/internal/Document.h"
#include "document/qor_udm_data.h"

namespace udm {

// ---- Data sets ----

// The name of the data set that holds the curve-fit functions, as it stands in the element's text.
inline constexpr char kCurveFitDatasetName[] = "&#38;&#38;^% CurveFitFunctions %^&#38;&#38;";

struct Dataset : QorUdmNode {
  static constexpr QorUdmNodeType kType = kQorUdmNodeDataset;

  explicit Dataset(uint32_t id, QorUdmDatasetType dataset_kind = kQorUdmDatasetOrdinary)
      : QorUdmNode(id, kType, 0), kind(dataset_kind) {}

  // Reads the kind and mends the list of receivers; `document.page_table_id` must be known.
  bool AfterLoad(QorUdmDocument& document) override;

  QorUdmDatasetType kind;  // fixed once the data set is in the index
};

// Adds a data set with an id that the caller drew. False when the id is taken.
bool _qor_udm_dataset_add(QorUdmDocument& document, uint32_t id, const _QorUdmDatasetInfo& info)
    EXCLUDES(document.lock);

// ---- Columns ----

struct Column : QorUdmNode {
  static constexpr QorUdmNodeType kType = kQorUdmNodeDatacolumn;

  Column(uint32_t id, uint32_t dataset) : QorUdmNode(id, kType, dataset) {}

  bool AfterLoad(QorUdmDocument& document) override;
  void BeforeSave(QorUdmDocument& document) override;
  void OnPlotsChanged() override { plots_changed = true; }

  // Writes the rows that changed into the "ColumnCells" element.
  void WriteCells(QorUdmDocument& document) REQUIRES(document.lock) EXCLUDES(cells_lock);

  // Reads all rows from the "ColumnCells" element, as numbers or as text.
  bool ReadCells(bool is_text) EXCLUDES(cells_lock);

  // Guarded by the document's lock.
  uint32_t group_id = 0;
  uint32_t source_id = 0;
  uint32_t vertex_id = 0;
  std::atomic<bool> plots_changed{false};  // "BroadcastTo" must name other graphs

  // Taken inside the document's lock, which whoever touches cells holds at least for reading. So
  // the document's lock, held for writing, makes all columns stand still.
  mutable qor::Mutex cells_lock;
  Cells cells GUARDED_BY(cells_lock);
  int64_t modified GUARDED_BY(cells_lock) = 0;  // seconds since 1970

 private:
  // The text node that WriteCells made, its length and its rows: what is appended later needs no
  // search for its place.
  xmlNodePtr mText = nullptr;
  size_t mTextLength = 0;
  uint32_t mTextRows = 0;
};

// Adds a column with an id that the caller drew: directly before or after the sibling, or without
// one (0) as the data set's first or last column. Writes the group id and the start time into the
// record. False when the data set is missing.
bool _qor_udm_datacolumn_add(QorUdmDocument& document, uint32_t dataset, uint32_t column,
                             uint32_t sibling, bool before, _QorUdmDatacolumnInfo* info)
    EXCLUDES(document.lock);

// The columns of a data set in the order in which it shows them.
std::vector<const Column*> columns_in_order(const QorUdmDocument& document, uint32_t dataset)
    REQUIRES_SHARED(document.lock);

// "DataSourceServer", made when the document has none.
xmlNodePtr ensure_data_source_server(QorUdmDocument& document) REQUIRES(document.lock);

// ---- Sensors and sources ----

struct Sensor : QorUdmNode {
  static constexpr QorUdmNodeType kType = kQorUdmNodeSensor;

  explicit Sensor(uint32_t id) : QorUdmNode(id, kType, 0) {}

  // False for a channel without source or column.
  bool AfterLoad(QorUdmDocument& document) override;

  uint32_t column_id = 0;  // guarded by the document's lock
};

// Add a sensor or source with an id that the caller drew. False when the sensor's id is taken, or
// for a source type that has no element.
bool _qor_udm_sensor_add(QorUdmDocument& document, uint32_t id, const _QorUdmSensorInfo& info)
    EXCLUDES(document.lock);
bool _qor_udm_source_add(QorUdmDocument& document, uint32_t id, const _QorUdmSourceInfo& info)
    EXCLUDES(document.lock);

// ---- CSV ----

// A column of an ordinary data set at one moment, for the CSV writer.
struct OrdinaryColumn {
  uint32_t id;
  std::string title;           // "Run 1:Position(m)"
  std::vector<double> values;  // NaN where there is no value
};

// All of them, in ascending order of data sets and columns, as they are together at one moment.
bool copy_ordinary_columns(QorUdmDocumentId document, std::vector<OrdinaryColumn>& columns);

}  // namespace udm
