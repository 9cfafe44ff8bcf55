#pragma once

// Documents and what belongs to a document as a whole: its handle, object ids, ages, change
// signals, settings and notes; the value conversions; and the library's log.
//
// Every function may be called from any thread. An unknown document or object is logged and
// answered with the failure value (0, false or null). Texts and arrays that a get places into a
// record, and texts that a function returns, come from malloc and belong to the caller, who
// releases them with free() or with the record's destroy function. Texts given to a function are
// copied.

#include <cstdint>

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

// The handle of an open document: 1 for the first document of the process, never used again after
// the document was freed. 0 means none.
using QorUdmDocumentId = uint32_t;

// ---- Log ----

// Receives every message of the library. Levels run from 0 (fatal) to 7 (trace). Any thread may
// call it.
using QorUdmLogFunc = void (*)(const char* domain, int level, const char* format, ...);

// Installs the log function and returns the one before; null is refused. Without one, messages go
// to standard error.
QorUdmLogFunc qor_udm_log_set_func(QorUdmLogFunc function);

// The highest level that standard error still gets; returns the one before.
int32_t qor_udm_log_set_level(int32_t level);

// ---- Signals ----

enum QorUdmSignal : uint32_t {
  // Sent by the document:             a         b          c
  kQorUdmSignalAgeUpdated = 0,      //
  kQorUdmSignalDatasetAdded = 1,    // data set
  kQorUdmSignalDatasetRemoved = 2,  // data set
  // Sent by a data set:
  kQorUdmSignalDatasetProperties = 3,  // data set  mask of what changed
  kQorUdmSignalColumnAdded = 4,        // data set  column
  kQorUdmSignalColumnRemoved = 5,      // data set  column
  // Sent by a column:
  kQorUdmSignalColumnUpdated = 6,     // data set  column     (its cells changed)
  kQorUdmSignalColumnProperties = 7,  // data set  column     mask of what changed
  // Sent by any object:
  kQorUdmSignalDisposed = 8,  // object
};

// Called on the thread that made the change, after the document's locks are released and before
// the changing function returns. It may call the library, also on the same document. Arguments
// that a signal doesn't have are 0.
using QorUdmCallback = void (*)(QorUdmSignal signal, QorUdmDocumentId document, uint32_t a,
                                uint32_t b, uint32_t c, void* user_data);

// These return a callback id, 0 on failure.
uint32_t qor_udm_document_on_age_updated(QorUdmDocumentId document, QorUdmCallback callback,
                                         void* user_data);
uint32_t qor_udm_document_on_dataset_added(QorUdmDocumentId document, QorUdmCallback callback,
                                           void* user_data);
uint32_t qor_udm_document_on_dataset_removed(QorUdmDocumentId document, QorUdmCallback callback,
                                             void* user_data);
uint32_t qor_udm_object_on_disposed(QorUdmDocumentId document, uint32_t object,
                                    QorUdmCallback callback, void* user_data);

// When these return, the callback isn't running and won't run again. Only a callback that
// unregisters itself still finishes.
void qor_udm_document_unregister_callback(QorUdmDocumentId document, uint32_t callback_id);
void qor_udm_object_unregister_callback(QorUdmDocumentId document, uint32_t object,
                                        uint32_t callback_id);

// ---- Documents ----

enum QorUdmOsType : int32_t {
  kQorUdmOsMacintosh = 0,
  kQorUdmOsMac = 1,
  kQorUdmOsWindows = 2,
  kQorUdmOsLinux = 3,
};

enum QorUdmAppType : uint32_t {
  kQorUdmAppKelbrin = 4,
  kQorUdmAppRamsett = 5,
  kQorUdmAppTennor = 6,
  kQorUdmAppLowdry = 7,
};

struct _QorUdmNewDocumentInfo {
  const char* path = nullptr;  // where the document will be saved; may be empty, not null
  const char* app_version = nullptr;
  const char* build_date = nullptr;
  QorUdmOsType creator_os = {};
  QorUdmAppType creator_app = {};
  bool archive = false;  // saved as an archive, which can hold attachments
};

struct _QorUdmDocumentInfo {
  const char* path = "";  // always empty
  const char* app_version = "";
  const char* build_date = "";
  QorUdmOsType creator_os = {};
  QorUdmAppType creator_app = {};
  bool archive = false;
  uint32_t file_format = 0;
};

// Makes an empty document and returns its handle, 0 on failure.
QorUdmDocumentId qor_udm_document_new(const _QorUdmNewDocumentInfo* info);

// Closes a document. The handle is invalid at once, no signal is sent any more, and callbacks that
// are running have returned. Calls that other threads have under way still finish safely.
void qor_udm_document_free(QorUdmDocumentId document);

// The document as native XML text. A path becomes the document's own path and file name.
char* qor_udm_document_to_string(QorUdmDocumentId document, const char* path);

// The record never changes and stays readable until the document is freed.
const _QorUdmDocumentInfo* qor_udm_document_get_info(QorUdmDocumentId document);
bool qor_udm_document_set_app_version(QorUdmDocumentId document, const char* version,
                                      const char* build_date);
bool qor_udm_document_set_app_type(QorUdmDocumentId document, QorUdmAppType type);

// Object ids: one counter for each document, 100 in a new one. An id is never handed out twice.
uint32_t qor_udm_document_new_id(QorUdmDocumentId document);
// Reserves an id above the counter, which moves up to it; 0 asks for the next one. Returns 0 when
// the id may be in use already.
uint32_t qor_udm_document_try_id(QorUdmDocumentId document, uint32_t wanted);

// Ages only rise: compare one with a remembered value to see whether something changed.
uint32_t qor_udm_document_age(QorUdmDocumentId document);
uint32_t qor_udm_document_object_age(QorUdmDocumentId document, uint32_t object);

// Notes, custom curve fits, a new data world, the coming and going of meters, and cells that are
// written quietly or struck leave the age as it is. When there were such changes since the last
// call, this raises it by one, without a signal: for who goes by the age to see whether a document
// must be saved.
void qor_udm_document_settle_age(QorUdmDocumentId document);

// Kept in memory only, never saved.
bool qor_udm_document_new_session_id(QorUdmDocumentId document);
bool qor_udm_document_set_session_id(QorUdmDocumentId document, const char* session_id);
char* qor_udm_document_get_session_id(QorUdmDocumentId document);
bool qor_udm_document_set_session_desc(QorUdmDocumentId document, const char* session_desc);
char* qor_udm_document_get_session_desc(QorUdmDocumentId document);
bool qor_udm_document_set_is_collecting(QorUdmDocumentId document, bool is_collecting);
bool qor_udm_document_get_is_collecting(QorUdmDocumentId document);
bool qor_udm_document_set_can_control(QorUdmDocumentId document, bool can_control);
bool qor_udm_document_get_can_control(QorUdmDocumentId document);

// ---- Data world: the settings of the experiment ----

enum QorUdmSessionType : uint32_t {
  kQorUdmSessionNormal = 0,
  kQorUdmSessionDataSharing = 1,
  kQorUdmSessionManualEntry = 2,
};

enum QorUdmSessionSubtype : uint32_t {
  kQorUdmSessionSubtypeNone = 0,
  kQorUdmSessionSubtypeGC = 1,
  kQorUdmSessionSubtypeCyclicVoltammetry = 2,
  kQorUdmSessionSubtypeBulkElectrolysis = 3,
  kQorUdmSessionSubtypeOpenCircuit = 4,
  kQorUdmSessionSubtypeOpticalRotation = 5,
  kQorUdmSessionSubtypeKinetics = 6,
};

enum QorUdmDataWorldInfoMask : uint32_t {
  kQorUdmDataWorldExperimentName = 1,
  kQorUdmDataWorldRunPrefix = 2,
  kQorUdmDataWorldMatrixPreference = 4,
  kQorUdmDataWorldSessionType = 8,
  kQorUdmDataWorldSessionSubtype = 16,
  kQorUdmDataWorldBlockInfo = 32,
  kQorUdmDataWorldSessionGuid = 64,
  kQorUdmDataWorldForeignSessionGuid = 128,
  kQorUdmDataWorldReplay = 256,
  kQorUdmDataWorldDerivativePoints = 512,
  kQorUdmDataWorldSmoothingPoints = 1024,
};

struct _QorUdmDataWorldInfo {
  const char* experiment_name = nullptr;
  const char* run_prefix = nullptr;
  int32_t matrix_preference = 0;
  QorUdmSessionType session_type = {};
  QorUdmSessionSubtype session_subtype = {};
  const char* block_info = nullptr;
  const char* session_guid = nullptr;
  const char* foreign_session_guid = nullptr;
  uint32_t replay_dataset_id = 0;
  bool replay_active = false;
  double replay_rate = 0;
  uint32_t derivative_points = 0;
  uint32_t smoothing_points = 0;
  uint32_t mask = 0;  // QorUdmDataWorldInfoMask
};

// Once for each document, with a run prefix. A mask of 0 adds every field.
bool qor_udm_dataworld_add(QorUdmDocumentId document, const _QorUdmDataWorldInfo* info);
// A mask of 0 writes nothing and answers true.
bool qor_udm_dataworld_set_info(QorUdmDocumentId document, const _QorUdmDataWorldInfo* info);
// Reads the fields that the record's mask names, all for 0, and clears the rest, the mask included.
bool qor_udm_dataworld_get_info(QorUdmDocumentId document, _QorUdmDataWorldInfo* info);
void qor_udm_dataworld_info_destroy(_QorUdmDataWorldInfo* info);
void qor_udm_dataworld_info_free(_QorUdmDataWorldInfo* info);

// ---- Collection settings ----

enum QorUdmTimeUnit : uint32_t {
  kQorUdmTimeUnitMilliseconds = 0,
  kQorUdmTimeUnitSeconds = 1,
  kQorUdmTimeUnitMinutes = 2,
  kQorUdmTimeUnitHours = 3,
};

enum QorUdmCVSCurrentRange : uint32_t {};  // 0 to 3, as the instrument numbers them

// The groups of settings. The groups 8 and 16 write delta_t as well.
enum QorUdmMBLBrainInfoMask : uint32_t {
  kQorUdmBrainMode = 1,
  kQorUdmBrainTiming = 2,
  kQorUdmBrainTrigger = 4,
  kQorUdmBrainEventsWithEntry = 8,
  kQorUdmBrainDigital = 16,
  kQorUdmBrainGC = 32,
  kQorUdmBrainRadiation = 64,
  kQorUdmBrainCVS = 128,
  kQorUdmBrainSmallestDelta = 256,
  kQorUdmBrainDataMarks = 512,
};

// One column that the user fills in for each event.
struct _QorUdmEventcolumnInfo {
  const char* name = nullptr;
  const char* units = nullptr;
};

struct _QorUdmMBLBrainInfo {
  uint32_t collection_mode = 0;
  double max_duration = 0;
  double delta_t = 0;
  QorUdmTimeUnit time_unit = {};
  bool oversampling = false;
  bool repeat = false;
  double smallest_actual_delta = 0;
  bool data_marks_enabled = false;
  uint32_t trigger_enabled = 0;
  uint32_t trigger_type = 0;
  double trigger_value = 0;
  uint32_t pre_trigger_data = 0;
  uint32_t event_column_count = 0;
  const _QorUdmEventcolumnInfo* event_columns = nullptr;
  bool average_data = false;
  bool selected_event_time = false;
  double radiation_interval = 0;
  uint32_t radiation_interval_time_unit = 0;
  uint32_t collect_sub_mode = 0;
  bool end_digital_after_number = false;
  uint32_t digital_event_count = 0;
  uint32_t digital_device_type = 0;
  double bar_width = 0;
  double flag_width = 0;
  double gate_separation = 0;
  uint32_t motion_unit = 0;
  double start_temperature = 0;
  double hold_time = 0;
  double ramp_rate = 0;
  double final_temperature = 0;
  double final_hold_time = 0;
  double pressure = 0;
  uint32_t sensitivity = 0;
  uint32_t cv_segment_count = 0;
  double cv_initial_potential = 0;
  double cv_switching_potential1 = 0;
  double cv_switching_potential2 = 0;
  double cv_final_potential = 0;
  double cv_sweep_rate = 0;
  QorUdmCVSCurrentRange cv_current_range = {};
  double be_sample_rate = 0;
  double be_duration = 0;
  double be_potential = 0;
  QorUdmCVSCurrentRange be_current_range = {};
  double ocp_sample_rate = 0;
  double ocp_duration = 0;
  uint32_t mask = 0;  // QorUdmMBLBrainInfoMask, for set; 0 stands for all groups
};

// Fills every field. False when the document has no collection settings yet.
bool qor_udm_mbl_brain_get_info(QorUdmDocumentId document, _QorUdmMBLBrainInfo* info);
// The first set must include the mode.
bool qor_udm_mbl_brain_set_info(QorUdmDocumentId document, const _QorUdmMBLBrainInfo* info);
QorUdmTimeUnit qor_udm_mbl_brain_get_time_unit(QorUdmDocumentId document);

void qor_udm_mbl_brain_info_destroy(_QorUdmMBLBrainInfo* info);
void qor_udm_mbl_brain_info_free(_QorUdmMBLBrainInfo* info);
void qor_udm_eventcolumn_info_destroy(_QorUdmEventcolumnInfo* info);
void qor_udm_eventcolumn_info_free(_QorUdmEventcolumnInfo* info);

// ---- Notes and records that several page objects share ----

enum QorUdmNotesPageInfoMask : uint32_t {
  kQorUdmNotesText = 1,
  kQorUdmNotesVisible = 2,
};

struct _QorUdmNotesPageInfo {
  const char* text = nullptr;
  bool visible = false;
  uint32_t mask = 0;  // QorUdmNotesPageInfoMask, for get and set; 0 stands for all fields
};

bool qor_udm_page_notes_set(QorUdmDocumentId document, const _QorUdmNotesPageInfo* info);
// A document without notes answers true with an empty text.
bool qor_udm_page_notes_get(QorUdmDocumentId document, _QorUdmNotesPageInfo* info);
void qor_udm_notes_page_info_destroy(_QorUdmNotesPageInfo* info);
void qor_udm_notes_page_info_free(_QorUdmNotesPageInfo* info);

// The box with results that hangs off a fit, an integral or statistics.
struct _QorUdmInfoBoxInfo {
  double position_x = 0;  // -1 when it has no place yet
  double position_y = 0;
  bool collapsed = false;
};

// Where and how an annotation or a data mark is shown on one graph.
struct _QorUdmMultiGraphAppearance {
  uint32_t graph_id = 0;
  bool is_shown = false;
  bool is_collapsed = false;
  double x = 0;
  double y = 0;
};

struct _QorUdmTablecolumnInfo {
  uint32_t column_id = 0;
  double width = 0;
};
void qor_udm_tablecolumn_info_destroy(_QorUdmTablecolumnInfo* info);
void qor_udm_tablecolumn_info_free(_QorUdmTablecolumnInfo* info);

// ---- Value conversions ----

struct _QorUdmColor {  // components from 0 to 1
  double red = 0;
  double green = 0;
  double blue = 0;
  double alpha = 0;
};

// The document's own form, such as "0xffff 0x0000 0x3333".
char* qor_udm_color_to_xmbl_string(const _QorUdmColor* color);
bool qor_udm_color_from_xmbl_string(_QorUdmColor* color, const char* text);
// Reads "#" forms, "rgb(...)", "rgba(...)" and 17 colour names; writes "rgba(...)".
char* qor_udm_color_to_css_string(const _QorUdmColor* color);
bool qor_udm_color_from_css_string(_QorUdmColor* color, const char* text);
// The next of eight colours for new columns, in the document's form.
const char* get_column_color();

struct _QorUdmPrecision {
  uint32_t digits = 0;
  bool significant_figures = false;  // digits count significant figures, not decimal places
  bool scientific = false;
};

// A printf format such as "%.3f". Reading one leaves the flags that it doesn't set as they are.
char* qor_udm_precision_to_str(const _QorUdmPrecision* precision);
bool qor_udm_precision_from_str(_QorUdmPrecision* precision, const char* text);

QorUdmTimeUnit qor_udm_time_unit_from_string(const char* text);
const char* qor_udm_time_unit_to_string(QorUdmTimeUnit unit);

// The kind of a calculated column's or a fit's equation: 1 to 88 as listed in the table of
// equations, 0 for none, 1000 for a text of the user's own.
enum QorUdmEqType : uint32_t {
  kQorUdmEqNone = 0,
  kQorUdmEqCustom = 1000,
};

// The name that documents store, such as "AdotXaddB()", and the formula, such as "%A*%X+%B"; null
// for a type that has none.
const char* eq_func_name_from_type(QorUdmEqType type);
const char* eq_func_from_type(QorUdmEqType type);
QorUdmEqType eq_func_type_from_name(const char* name);
QorUdmEqType eq_func_type_from_func(const char* formula);

}  // extern "C"
#pragma GCC visibility pop
