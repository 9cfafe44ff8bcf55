#pragma once

// The data of a document: data sets, their columns and cells, the sensors and sources that
// filled them.
//
// Every function may be called from any thread. An unknown document or object is logged and
// answered with the failure value (0, false, null or NaN). Signals go out on the calling thread,
// after the document's locks are released and before the function returns.
//
// Info records: a get reads the valid-field mask first (0 asks for every field), clears the
// record and reports in the mask what it filled; a set writes the fields that the mask selects.
// Texts and arrays that a get fills come from malloc and belong to the caller, who releases them
// with the record's destroy function. Texts given to add and set are copied.
//
// Code that touches many cells uses document/qor_udm_cells.h: one lock for a run of cells.

#include <cstdint>

#include "document/qor_udm_core.h"

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

// ---- Data sets ----

enum QorUdmDatasetType : uint32_t {
  kQorUdmDatasetOrdinary = 0,
  kQorUdmDatasetGraphMatch = 1,
  kQorUdmDatasetPrediction = 2,
  kQorUdmDatasetFFT = 3,
  kQorUdmDatasetHistogram = 4,
  kQorUdmDatasetVideoAnalysis = 5,
  kQorUdmDatasetCurveFitFunctions = 6,
  kQorUdmDatasetSparkLines = 7,
  kQorUdmDatasetSpectrum = 8,
};

enum QorUdmDatasetInfoMask : uint32_t {
  kQorUdmDatasetName = 1,
  kQorUdmDatasetLatest = 2,
  kQorUdmDatasetMatrixLatest = 4,
  kQorUdmDatasetForeignId = 8,
  kQorUdmDatasetKind = 16,  // get only
  kQorUdmDatasetReplay = 32,
};

struct _QorUdmDatasetInfo {
  const char* name = nullptr;
  QorUdmDatasetType kind = kQorUdmDatasetOrdinary;  // fixed when the data set is added
  bool latest = false;
  bool matrix_latest = false;
  uint32_t foreign_id = 0;
  uint32_t table_id = 0;  // the document's table, filled by get
  uint32_t replay_video_id = 0;
  double replay_data_sync_time = 0;
  double replay_video_sync_time = 0;
  bool replay_sync_enabled = false;
  uint32_t mask = 0;  // QorUdmDatasetInfoMask
};

void qor_udm_dataset_info_destroy(_QorUdmDatasetInfo* info);
void qor_udm_dataset_info_free(_QorUdmDatasetInfo* info);

// Adds a data set and returns its id. The name of kind 6 is always the curve-fit marker text.
uint32_t qor_udm_dataset_add(QorUdmDocumentId document, const _QorUdmDatasetInfo* info);

// Removes the data set's columns, lowest id first, then the data set itself.
bool qor_udm_dataset_remove(QorUdmDocumentId document, uint32_t dataset);

uint32_t qor_udm_dataset_count(QorUdmDocumentId document);

// The n-th data set (from 0) in ascending id order; 0 when there is none.
uint32_t qor_udm_dataset_get_nth(QorUdmDocumentId document, uint32_t n);

bool qor_udm_dataset_get_info(QorUdmDocumentId document, uint32_t dataset,
                              _QorUdmDatasetInfo* info);

// A mask of 0 fails; the kind and the table id are never written.
bool qor_udm_dataset_set_info(QorUdmDocumentId document, uint32_t dataset,
                              const _QorUdmDatasetInfo* info);

// Whether any column of the data set has a row, empty or not.
bool qor_udm_dataset_has_data(QorUdmDocumentId document, uint32_t dataset);

// The collection settings stored with one data set.
bool qor_udm_dataset_mbl_brain_get_info(QorUdmDocumentId document, uint32_t dataset,
                                        _QorUdmMBLBrainInfo* info);
bool qor_udm_dataset_mbl_brain_set_info(QorUdmDocumentId document, uint32_t dataset,
                                        const _QorUdmMBLBrainInfo* info);

// Callbacks for signals 4, 5 and 3 of one data set; they return the callback id, 0 on failure.
uint32_t qor_udm_dataset_on_column_added(QorUdmDocumentId document, uint32_t dataset,
                                         QorUdmCallback callback, void* user_data);
uint32_t qor_udm_dataset_on_column_removed(QorUdmDocumentId document, uint32_t dataset,
                                           QorUdmCallback callback, void* user_data);
uint32_t qor_udm_dataset_on_properties(QorUdmDocumentId document, uint32_t dataset,
                                       QorUdmCallback callback, void* user_data);
void qor_udm_dataset_unregister_callback(QorUdmDocumentId document, uint32_t dataset,
                                         uint32_t callback_id);

// ---- Columns ----

// What a column is fed by; fixed when the column is added.
enum QorUdmStoreType : int32_t {
  kQorUdmStoreSensor = 0,
  kQorUdmStoreManual = 1,
  kQorUdmStoreEvent = 2,
  kQorUdmStoreTime = 3,
  kQorUdmStoreCalculated = 4,
  kQorUdmStoreRowIndex = 5,
  kQorUdmStoreWavelength = 6,
  kQorUdmStoreUserEvent = 7,
  kQorUdmStorePixel = 8,
  kQorUdmStoreOffsetTime = 9,
};

// Every type but numeric is stored as text.
enum QorUdmColumnDataType : uint32_t {
  kQorUdmDataNumeric = 0,
  kQorUdmDataDate = 1,
  kQorUdmDataDateTime = 2,
  kQorUdmDataTimeOfDay = 3,
  kQorUdmDataText = 4,
};

// The coordinate that a column of a tracked video object holds.
enum QorUdmDatacolumnDirection : uint32_t {
  kQorUdmDirectionNone = 0,
  kQorUdmDirectionX = 1,
  kQorUdmDirectionY = 2,
  kQorUdmDirectionPolarRadius = 3,
  kQorUdmDirectionPolarAngle = 4,
};

// Stored and returned; the values belong to the client.
enum QorUdmErrorBarType : uint32_t {};

enum QorUdmDatacolumnInfoMask : uint64_t {
  kQorUdmColumnName = 1,
  kQorUdmColumnUnits = 2,
  kQorUdmColumnDataType = 4,
  kQorUdmColumnStoreType = 8,  // get only; a set with this bit fails
  kQorUdmColumnStartTime = 16,
  kQorUdmColumnMatrixStyle = 32,
  kQorUdmColumnShowLiveReadout = 64,
  kQorUdmColumnPrecision = 256,
  kQorUdmColumnCollectionTimeUnit = 512,
  kQorUdmColumnGeo = 2048,
  kQorUdmColumnColor = 8192,
  kQorUdmColumnPPStyle = 16384,
  kQorUdmColumnLastValue = 32768,   // get only
  kQorUdmColumnCalculated = 65536,  // equation, dependent columns, coefficients
  kQorUdmColumnSourceId = 131072,   // add only; get always fills it
  kQorUdmColumnSensorMapId = 262144,
  kQorUdmColumnDirection = 524288,
  kQorUdmColumnErrorBars = 1048576,
  kQorUdmColumnUserCreated = 2097152,
  kQorUdmColumnOrigin = 4194304,
  kQorUdmColumnReplaceDependent = 8388608,
};

struct _QorUdmDatacolumnInfo {
  const char* name = nullptr;
  const char* units = nullptr;
  QorUdmColumnDataType data_type = kQorUdmDataNumeric;
  QorUdmStoreType store_type = kQorUdmStoreSensor;
  int64_t start_time = 0;  // seconds since 1970; add replaces 0 or less by the current time
  uint32_t matrix_style = 0;
  bool has_geo = false;
  bool show_live_readout = false;
  bool whole_column_empty = false;  // add: start with one empty row
  bool user_created = false;
  uint32_t precision_digits = 0;
  bool significant_figures = false;  // digits count significant figures, not decimal places
  bool force_scientific = false;
  bool automatic_precision = false;
  QorUdmTimeUnit collection_time_unit = {};
  const char* match_tag = nullptr;  // sensor columns
  const char* geo_role = nullptr;
  const char* geo_display = nullptr;
  uint32_t event_index = 0;  // event columns
  QorUdmDatacolumnDirection direction = kQorUdmDirectionNone;
  uint32_t dependent_column_count = 0;
  const uint32_t* dependent_column_ids = nullptr;
  const char* const* dependent_column_names = nullptr;  // input only, for the equation text
  uint32_t coefficient_count = 0;
  const double* coefficients = nullptr;
  const char* const* coefficient_placeholders = nullptr;  // input only, one per coefficient
  QorUdmEqType equation_type = {};
  const char* custom_equation = nullptr;
  const char* sensor_map_id = nullptr;
  bool replace_dependent = false;
  uint32_t source_id = 0;
  _QorUdmColor color = {};
  uint32_t dataset_id = 0;        // filled by get
  uint32_t group_id = 0;          // add: 0 draws a new group id and writes it here
  int64_t modification_time = 0;  // seconds since 1970, filled by get
  uint32_t row_count = 0;         // filled by get
  uint32_t pp_style = 0;
  double last_value = 0;  // only when the mask that get returns holds kQorUdmColumnLastValue
  uint32_t vertex_id = 0;
  QorUdmErrorBarType error_bar_type = {};
  double error_bar_value = 0;
  uint32_t error_bar_column_id = 0;
  const char* origin_name = nullptr;
  const char* origin_id = nullptr;
  int64_t origin_timestamp = 0;
  uint64_t mask = 0;  // QorUdmDatacolumnInfoMask
};

// Releases the texts and arrays that get fills and the coefficient placeholders; the names of
// dependent columns stay the caller's.
void qor_udm_datacolumn_info_destroy(_QorUdmDatacolumnInfo* info);
void qor_udm_datacolumn_info_free(_QorUdmDatacolumnInfo* info);

// Add a column as the data set's last one, before its first one, or directly after a sibling
// (last when the sibling is missing). They return the column's id, 0 on failure, and write the
// group id and the start time that the column got into the record.
uint32_t qor_udm_datacolumn_add(QorUdmDocumentId document, uint32_t dataset,
                                _QorUdmDatacolumnInfo* info);
uint32_t qor_udm_datacolumn_prepend(QorUdmDocumentId document, uint32_t dataset,
                                    _QorUdmDatacolumnInfo* info);
uint32_t qor_udm_datacolumn_insert(QorUdmDocumentId document, uint32_t dataset, uint32_t sibling,
                                   _QorUdmDatacolumnInfo* info);

bool qor_udm_datacolumn_remove(QorUdmDocumentId document, uint32_t column);
uint32_t qor_udm_datacolumn_count(QorUdmDocumentId document, uint32_t dataset);

// The n-th column (from 0) in the order in which the data set shows them; 0 when there is none.
uint32_t qor_udm_datacolumn_get_nth(QorUdmDocumentId document, uint32_t dataset, uint32_t n);

// The data set's lowest column id above `after`; 0 when there is none.
uint32_t qor_udm_datacolumn_next(QorUdmDocumentId document, uint32_t dataset, uint32_t after);

bool qor_udm_datacolumn_get_info(QorUdmDocumentId document, uint32_t column,
                                 _QorUdmDatacolumnInfo* info);
bool qor_udm_datacolumn_set_info(QorUdmDocumentId document, uint32_t column,
                                 const _QorUdmDatacolumnInfo* info);

// Callbacks for signals 6 (cells changed) and 7 (properties changed) of one column.
uint32_t qor_udm_datacolumn_on_updated(QorUdmDocumentId document, uint32_t column,
                                       QorUdmCallback callback, void* user_data);
uint32_t qor_udm_datacolumn_on_properties(QorUdmDocumentId document, uint32_t column,
                                          QorUdmCallback callback, void* user_data);
void qor_udm_datacolumn_unregister_callback(QorUdmDocumentId document, uint32_t column,
                                            uint32_t callback_id);

// Whether the record describes a column that a user made, as opposed to the system.
bool column_is_user_created(const _QorUdmDatacolumnInfo* info);

// ---- Whole columns ----

// Converts the cells between numeric and text; every other change of type fails. Struck cells
// stay struck; a text that doesn't begin with a number becomes an empty cell.
bool qor_udm_datacolumn_set_data_type(QorUdmDocumentId document, uint32_t column,
                                      QorUdmColumnDataType type);

// Replaces every value of a numeric column by function(context, value), passing over empty cells
// and NaN. The function must not call the document. No signal: the caller reports the change.
bool qor_udm_datacolumn_transform(QorUdmDocumentId document, uint32_t column,
                                  double (*function)(void* context, double value), void* context);

// Marks the first n rows (0: all present ones) as waiting for computation, adding rows as needed.
bool qor_udm_datacolumn_set_compute(QorUdmDocumentId document, uint32_t column, uint32_t n);

// Strikes or unstrikes n rows; true only when every row could be set.
bool qor_udm_datacolumn_set_struck(QorUdmDocumentId document, uint32_t column, bool struck,
                                   uint32_t first_row, uint32_t n);

// Reserves room for n rows in all, or for n more than now (relative). Adds no row.
bool qor_udm_datacolumn_preallocate(QorUdmDocumentId document, uint32_t column, uint32_t n,
                                    bool relative);

struct _QorUdmCellInfo;

// The last row, as qor_udm_datacell_get reads it; false without rows.
bool qor_udm_datacolumn_last_value(QorUdmDocumentId document, uint32_t column,
                                   _QorUdmCellInfo* cell);

// Whether any column of the group has a cell that is not empty.
bool qor_udm_datacolumn_group_has_data(QorUdmDocumentId document, uint32_t group);

// ---- Cells ----

enum QorUdmCellFlags : uint32_t {
  kQorUdmCellEmpty = 1,
  kQorUdmCellStruck = 2,
  kQorUdmCellCompute = 4,  // a calculated value that is not current
};

// How many rows past its present end a column may grow by naming a row.
inline constexpr uint32_t kQorUdmMaxRowsPastEnd = 10'000'000;

// A value for add and insert.
struct _QorUdmDatacellValue {
  bool empty = false;
  bool struck = false;
  uint32_t is_text = 0;
  union {
    double number = 0;
    const char* text;  // not owned; null counts as empty
  };
};

struct _QorUdmCellInfo {
  uint32_t kind = 0;   // 0 numeric column, 1 text column
  uint32_t flags = 0;  // QorUdmCellFlags; of a text column set only when the whole column is empty
  union {
    double number = 0;
    char* text;  // released by the caller with free()
  };
};

// They release nothing of a cell's text.
void qor_udm_cell_info_destroy(_QorUdmCellInfo* info);
void qor_udm_cell_info_free(_QorUdmCellInfo* info);

// `quiet` leaves out the signal that the column's cells changed.

// Appends a row; `row` (may be null) receives its index, 0 for a text column.
bool qor_udm_datacell_add(QorUdmDocumentId document, uint32_t column,
                          const _QorUdmDatacellValue* value, uint32_t* row, bool quiet);

// A NaN is stored as a value: for an empty cell use qor_udm_datacell_add or a run of cells.
bool qor_udm_datacell_add_double(QorUdmDocumentId document, uint32_t column, uint32_t* row,
                                 bool quiet, double value);

// Insert a row before `row`, which may be the row count. Here NaN makes an empty cell.
bool qor_udm_datacell_insert(QorUdmDocumentId document, uint32_t column,
                             const _QorUdmDatacellValue* value, uint32_t row, bool quiet);
bool qor_udm_datacell_insert_double(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                    bool quiet, double value);

bool qor_udm_datacell_get(QorUdmDocumentId document, uint32_t column, uint32_t row,
                          _QorUdmCellInfo* cell);

// NaN for a cell that is empty, waits for computation or doesn't exist, and for text columns.
double qor_udm_datacell_get_double(QorUdmDocumentId document, uint32_t column, uint32_t row);
double qor_udm_datacell_get_double_with_flags(QorUdmDocumentId document, uint32_t column,
                                              uint32_t row, uint32_t* flags);

// The row as the document stores it, marks such as "Z1 1:" included; released with free().
char* qor_udm_datacell_get_string(QorUdmDocumentId document, uint32_t column, uint32_t row);

// Numeric columns. Rows missing before the written ones become empty cells; NaN makes an empty
// cell; a struck cell stays struck. A row more than kQorUdmMaxRowsPastEnd past the end fails.
bool qor_udm_datacell_set_double(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                 bool quiet, double value);
bool qor_udm_datacell_set_doubles(QorUdmDocumentId document, uint32_t column, uint32_t first_row,
                                  const double* values, uint32_t n, bool quiet);

// Text columns; an empty text fails. A struck cell stays struck. Always signals.
bool qor_udm_datacell_set_string(QorUdmDocumentId document, uint32_t column, uint32_t row,
                                 const char* text);

// Removes n rows, which must all exist; a negative n removes every row.
bool qor_udm_datacell_remove(QorUdmDocumentId document, uint32_t column, uint32_t first_row,
                             int32_t n, bool quiet);
bool qor_udm_datacell_remove_all(QorUdmDocumentId document, uint32_t column, bool quiet);

// Makes every cell of a numeric column empty and keeps the rows.
bool qor_udm_datacell_clear_all(QorUdmDocumentId document, uint32_t column, bool quiet);

uint32_t qor_udm_datacell_count(QorUdmDocumentId document, uint32_t column);
bool qor_udm_datacell_is_empty(QorUdmDocumentId document, uint32_t column, uint32_t row);
bool qor_udm_datacell_is_struck(QorUdmDocumentId document, uint32_t column, uint32_t row);
bool qor_udm_datacell_set_struck(QorUdmDocumentId document, uint32_t column, bool struck,
                                 uint32_t row);

// Marks the row as waiting for computation, adding rows as needed.
bool qor_udm_datacell_set_compute(QorUdmDocumentId document, uint32_t column, uint32_t row);

// ---- Vertices ----

// A vertex ties together the columns that hold the coordinates of one tracked point.

// Adds one column for each record, in coordinate order, and returns the vertex id, 0 on failure.
// At most three dimensions; each column gets a new group, written into its record.
uint32_t qor_udm_vertex_create(QorUdmDocumentId document, uint32_t dataset,
                               _QorUdmDatacolumnInfo records[], uint32_t dimension);

// The same for any number of columns; a record with a group id keeps it.
uint32_t qor_udm_create_vertex_columns(QorUdmDocumentId document, uint32_t dataset,
                                       _QorUdmDatacolumnInfo records[], uint32_t count);

// The vertex's first `dimension` columns in the order in which the data set shows them.
bool qor_udm_vertex_get_columns(QorUdmDocumentId document, uint32_t dataset, uint32_t vertex,
                                uint32_t columns[], uint32_t dimension);

// Sets one row of every coordinate.
bool qor_udm_vertex_set_double(QorUdmDocumentId document, uint32_t dataset, uint32_t vertex,
                               uint32_t row, const double values[], uint32_t dimension, bool quiet);

// ---- Sensors ----

enum QorUdmSensorInfoMask : uint32_t {
  kQorUdmSensorSourceId = 1,
  kQorUdmSensorColumnId = 2,
  kQorUdmSensorChannel = 4,
  kQorUdmSensorReverse = 8,
  kQorUdmSensorX4Mode = 16,
  kQorUdmSensorTrigger = 32,
  kQorUdmSensorResetOnCollect = 64,
  kQorUdmSensorManualSetup = 128,
  kQorUdmSensorCalibrationStorage = 256,
  kQorUdmSensorUnits = 512,         // units, pretty units, conversion, calibration id name
  kQorUdmSensorCalibration = 1024,  // equation type and coefficients
  kQorUdmSensorWavelength = 2048,
  kQorUdmSensorIdName = 4096,
  kQorUdmSensorOffline = 8192,
  kQorUdmSensorDeviceName = 16384,
};

// One channel of a device as the document uses it: its settings, its calibration and the column
// that it fills.
struct _QorUdmSensorInfo {
  uint32_t sensor_id = 0;
  uint32_t source_id = 0;
  uint32_t column_id = 0;
  uint32_t channel = 0;
  const char* id_name = nullptr;
  uint32_t auto_id = 0;
  bool reverse = false;
  bool x4_mode = false;
  bool reset_on_collect = false;
  bool trigger = false;
  bool manual_setup = false;
  bool offline = false;
  const char* device_name = nullptr;
  uint32_t calibration_storage = 0;
  const char* calibration_units = nullptr;
  const char* calibration_pretty_units = nullptr;
  const char* conversion_base_unit = nullptr;
  uint32_t conversion_index = 0;
  const char* calibration_id_name = nullptr;
  uint32_t coefficient_count = 0;
  const double* coefficients = nullptr;
  uint32_t calibration_equation_type = 0;
  double ocean_optics_wavelength = 0;
  uint32_t mask = 0;  // QorUdmSensorInfoMask, read by set only
};

void qor_udm_sensor_info_destroy(_QorUdmSensorInfo* info);
void qor_udm_sensor_info_free(_QorUdmSensorInfo* info);

// Adds a sensor under the record's sensor id, which must be above every id drawn so far, or under
// a new id when that is 0. Returns the id, 0 when the wanted one is taken.
uint32_t qor_udm_sensor_add(QorUdmDocumentId document, const _QorUdmSensorInfo* info);

bool qor_udm_sensor_remove(QorUdmDocumentId document, uint32_t sensor);
uint32_t qor_udm_sensor_count(QorUdmDocumentId document);
uint32_t qor_udm_sensor_get_nth(QorUdmDocumentId document, uint32_t n);

// Fills every field. False, with what was read so far, for a sensor without calibration.
bool qor_udm_sensor_get_info(QorUdmDocumentId document, uint32_t sensor, _QorUdmSensorInfo* info);
bool qor_udm_sensor_set_info(QorUdmDocumentId document, uint32_t sensor,
                             const _QorUdmSensorInfo* info);

// Ids of 0 and channels below 1 fail.
bool qor_udm_sensor_set_column(QorUdmDocumentId document, uint32_t sensor, uint32_t column);
bool qor_udm_sensor_set_channel(QorUdmDocumentId document, uint32_t sensor, int32_t channel);
bool qor_udm_sensor_set_source(QorUdmDocumentId document, uint32_t sensor, uint32_t source);

// The first sensor bound to the column or to another column of its group; 0 when there is none.
uint32_t qor_udm_sensor_for_column(QorUdmDocumentId document, uint32_t column);

// ---- Sources ----

enum QorUdmSourceType : uint32_t {
  kQorUdmSourceUnknown = 0,
  kQorUdmSourceUSBDirectTemp = 1,
  kQorUdmSourceVantle = 2,
  kQorUdmSourceMorrow = 3,
  kQorUdmSourceDravik = 4,
  kQorUdmSourceOceanOptics = 5,
  kQorUdmSourceGPSGarmin = 6,
  kQorUdmSourceOrvelGC = 7,
  kQorUdmSourceCrashTestDummy = 8,
  kQorUdmSourceWattsUp = 9,
  kQorUdmSourceOhausScoutPro = 10,
  kQorUdmSourceFenWirelessTemp = 11,
  kQorUdmSourceFenWirelessPH = 12,
  // 13 has no element and is refused.
  kQorUdmSourceFenWirelessLink = 14,
  kQorUdmSourceDataRelay = 15,
  kQorUdmSourceGenericBLE = 16,
  kQorUdmSourceFenDirect = 17,
  kQorUdmSourceFenDirectBLE = 18,
  kQorUdmSourceSoft = 19,
  kQorUdmSourceCVS = 20,
  kQorUdmSourcePolarimeter = 21,
};

// A device or service that data came from.
struct _QorUdmSourceInfo {
  QorUdmSourceType type = kQorUdmSourceUnknown;
  const char* name = nullptr;
  const char* full_name = nullptr;
  const char* relay_name = nullptr;
  const char* relay_address = nullptr;
  bool wavelength_sample_mode = false;
};

void qor_udm_source_info_destroy(_QorUdmSourceInfo* info);
void qor_udm_source_info_free(_QorUdmSourceInfo* info);

uint32_t qor_udm_source_add(QorUdmDocumentId document, const _QorUdmSourceInfo* info);
bool qor_udm_source_remove(QorUdmDocumentId document, uint32_t source);

// Count and n-th include the sources of calculated columns, which read back as type 0.
uint32_t qor_udm_source_count(QorUdmDocumentId document);
uint32_t qor_udm_source_get_nth(QorUdmDocumentId document, uint32_t n);
bool qor_udm_source_get_info(QorUdmDocumentId document, uint32_t source, _QorUdmSourceInfo* info);

}  // extern "C"
#pragma GCC visibility pop
