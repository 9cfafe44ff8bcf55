// Everything that stands on a document's page or beside it: graphs with their plots and analysis
// objects, meters, the data table, annotations, manual fits, measurement tools, movies, the layout
// flags, and the small contents of the document itself: blocks, data marks, custom curve fits and
// math constants.
//
// Conventions of all functions here:
// - Any thread may call them. A document id that names no open document answers 0 or false.
// - An "add" writes every field of the record, whatever its mask (only movies heed the mask there),
//   and answers the id of the new object, or 0.
// - A "get" clears the record first. Texts and arrays that it places there belong to the caller and
//   are released with the record's destroy function; they come from malloc, and a caller who fills
//   a record for a destroy function uses malloc as well. Texts given to an add or a set are copied.
// - A "set" writes the fields that the record's mask names. What a mask of 0 means is said with
//   each record. The first field that can't be written ends the set with false; fields written
//   before it stay written.
// - An "nth" counts from 0 in document order and answers 0 past the end.
#pragma once

#include <cstddef>
#include <cstdint>

#include "document/qor_udm_core.h"

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

// ---- Graphs and their plots ----

enum QorUdmGraphType : int32_t {
  kQorUdmGraphOrdinary = 0,
  kQorUdmGraphHistogram = 1,
  kQorUdmGraphFft = 2,
  kQorUdmGraphBarChart = 3,
};

enum QorUdmAutoscale : uint32_t {
  kQorUdmAutoscaleAutomatic = 0,
  kQorUdmAutoscaleFromZero = 1,  // automatic, with zero always in view
  kQorUdmAutoscaleManual = 2,
  kQorUdmAutoscaleEnlargeOnly = 3,
  kQorUdmAutoscaleStripChart = 4,
};

// The fields of a graph that a set writes. A mask of 0 is refused.
enum QorUdmGraphInfoMask : uint32_t {
  kQorUdmGraphMaskBaseColumn = 0x1,
  kQorUdmGraphMaskXRange = 0x2,
  kQorUdmGraphMaskYRange = 0x4,
  kQorUdmGraphMaskAutoscale = 0x8,  // all three axes
  kQorUdmGraphMaskVisible = 0x10,
  kQorUdmGraphMaskConnectLines = 0x20,
  kQorUdmGraphMaskShowPoints = 0x40,
  kQorUdmGraphMaskRainbow = 0x80,
  kQorUdmGraphMaskShowTangent = 0x100,
  kQorUdmGraphMaskTitle = 0x200,
  kQorUdmGraphMaskInterpolate = 0x400,
  kQorUdmGraphMaskRightYEnabled = 0x800,
  kQorUdmGraphMaskRightYRange = 0x1000,
  kQorUdmGraphMaskType = 0x2000,
  kQorUdmGraphMaskAssociatedGraphs = 0x4000,  // the list and the current one
  kQorUdmGraphMaskFft = 0x8000,
  kQorUdmGraphMaskHistogram = 0x10000,
  kQorUdmGraphMaskIndex = 0x20000,
  kQorUdmGraphMaskShowLegend = 0x40000,
  kQorUdmGraphMaskExaminePoint = 0x80000,
};

struct _QorUdmFFTColumnBinding {
  uint32_t input_base_column_id = 0;
  uint32_t input_trace_column_id = 0;
  uint32_t output_base_column_id = 0;
  uint32_t output_trace_column_id = 0;
};

struct _QorUdmFFTInfo {
  bool remove_linear_trend = false;
  uint32_t window_type = 0;  // stored as given
  bool restrict_range = false;
  double range_min = 0;
  double range_max = 0;
  uint32_t binding_count = 0;
  const _QorUdmFFTColumnBinding* bindings = nullptr;  // owned
};

struct _QorUdmHistogramColumnBinding {
  uint32_t input_column_id = 0;
  uint32_t output_base_column_id = 0;
  uint32_t output_trace_column_id = 0;
};

struct _QorUdmHistogramInfo {
  double bin_width = 0;
  double bin_start = 0;
  double range_min = 0;
  double range_max = 0;
  uint32_t binding_count = 0;
  const _QorUdmHistogramColumnBinding* bindings = nullptr;  // owned
};

struct _QorUdmGraphInfo {
  int32_t graph_type = 0;  // QorUdmGraphType; an unknown stored type reads as ordinary
  bool visible = false;
  bool connect_lines = false;
  bool show_point_protectors = false;
  bool draw_rainbow = false;
  bool show_legend = false;
  bool show_tangent = false;
  bool interpolate = false;
  bool right_y_enabled = false;
  double x_min = 0;
  double x_max = 0;
  double y_min = 0;
  double y_max = 0;
  double right_y_min = 0;
  double right_y_max = 0;
  double examine_point = 0;
  uint32_t x_autoscale = 0;  // QorUdmAutoscale, like the next two
  uint32_t y_autoscale = 0;
  uint32_t right_y_autoscale = 0;
  uint32_t base_column_id = 0;
  const char* title = nullptr;  // owned, may be null
  uint32_t assoc_graph_count = 0;
  const uint32_t* assoc_graph_ids = nullptr;  // owned: the FFT or histogram graphs tied to this one
  uint32_t current_assoc_graph_id = 0;
  _QorUdmFFTInfo fft;
  _QorUdmHistogramInfo histogram;
  uint32_t graph_index = 0;
  uint32_t mask = 0;  // QorUdmGraphInfoMask, for set
};

struct _QorUdmPlotInfo {
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  bool right_axis = false;
};

uint32_t qor_udm_page_graph_add(QorUdmDocumentId doc, const _QorUdmGraphInfo* info);
// Removes the graph alone: its tangent, legend, fits and other helpers stay on the page.
bool qor_udm_page_graph_remove(QorUdmDocumentId doc, uint32_t graph_id);
uint32_t qor_udm_page_graph_count(QorUdmDocumentId doc);
// Counts in ascending order of the graphs' ids.
uint32_t qor_udm_page_graph_get_nth(QorUdmDocumentId doc, uint32_t n);
bool qor_udm_page_graph_get_info(QorUdmDocumentId doc, uint32_t graph_id, _QorUdmGraphInfo* out);
// A tangent or legend that is already shown stays as it is when it is asked for again.
bool qor_udm_page_graph_set_info(QorUdmDocumentId doc, uint32_t graph_id,
                                 const _QorUdmGraphInfo* info);

// Both columns must exist and belong to one data set. False when the graph already plots that
// trace column on that axis.
bool qor_udm_page_graph_plot_add(QorUdmDocumentId doc, uint32_t graph_id,
                                 const _QorUdmPlotInfo* plot);
// True also when the graph has no such plot.
bool qor_udm_page_graph_plot_remove(QorUdmDocumentId doc, uint32_t graph_id,
                                    const _QorUdmPlotInfo* plot);
// Hands out the graph's plots as they are now. The array never changes and stays readable until the
// document is freed; the caller doesn't free it. `*plots` is null when the graph has no plots.
bool qor_udm_page_graph_get_plots(QorUdmDocumentId doc, uint32_t graph_id, uint32_t* count,
                                  const _QorUdmPlotInfo** plots);

void qor_udm_graph_info_destroy(_QorUdmGraphInfo* info);
void qor_udm_graph_info_free(_QorUdmGraphInfo* info);
void qor_udm_plot_info_destroy(_QorUdmPlotInfo* info);
void qor_udm_plot_info_free(_QorUdmPlotInfo* info);

// ---- Analysis objects of a graph ----
// Their sets write every field. In counts and nths the graph id 0 stands for all graphs, except in
// qor_udm_page_graph_function_model_get_nth, where it matches nothing.

struct _QorUdmIntegralInfo {
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  double range_min = 0;
  double range_max = 0;
  _QorUdmInfoBoxInfo info_box;
};

struct _QorUdmStatisticsInfo {
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  double range_min = 0;
  double range_max = 0;
  _QorUdmInfoBoxInfo info_box;
};

// One peak of a chromatogram.
struct _QorUdmGCIntegralInfo {
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  double range_min = 0;
  double range_max = 0;
  const char* compound_name =
      nullptr;  // owned; an add takes null for the empty name, a set refuses it
  int32_t peak_number = 0;
  uint32_t group_leftmost_id = 0;
  uint32_t group_rightmost_id = 0;
  double baseline_intercept = 0;
  double baseline_slope = 0;
};

// A fitted function. It is plotted like a trace of its graph: the graph's plots hold
// (base column, model id) on the left axis.
struct _QorUdmFunctionInfo {
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  double range_min = 0;
  double range_max = 0;
  bool curve_fit_method = false;
  bool degree = false;
  const char* equation = nullptr;  // owned: a custom equation; null when equation_type says it all
  const char* name = nullptr;      // owned: the custom equation's name, may be null
  uint32_t equation_type = 0;      // QorUdmEqType; reads 1000 for a custom equation
  uint32_t coefficient_count = 0;  // a set refuses 0
  const double* coefficients = nullptr;   // owned
  const double* uncertainties = nullptr;  // owned, as many as coefficients; null writes zeros
  double rmse = 0;
  double correlation = 0;
  bool show_uncertainty = false;
  _QorUdmInfoBoxInfo info_box;
};

uint32_t qor_udm_page_graph_integral_add(QorUdmDocumentId doc, uint32_t graph_id,
                                         const _QorUdmIntegralInfo* info);
bool qor_udm_page_graph_integral_get_info(QorUdmDocumentId doc, uint32_t id,
                                          _QorUdmIntegralInfo* out);
bool qor_udm_page_graph_integral_set_info(QorUdmDocumentId doc, uint32_t id,
                                          const _QorUdmIntegralInfo* info);
bool qor_udm_page_graph_integral_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_graph_integral_count(QorUdmDocumentId doc, uint32_t graph_id);
uint32_t qor_udm_page_graph_integral_get_nth(QorUdmDocumentId doc, uint32_t graph_id, uint32_t n);

uint32_t qor_udm_page_graph_statistics_add(QorUdmDocumentId doc, uint32_t graph_id,
                                           const _QorUdmStatisticsInfo* info);
bool qor_udm_page_graph_statistics_get_info(QorUdmDocumentId doc, uint32_t id,
                                            _QorUdmStatisticsInfo* out);
bool qor_udm_page_graph_statistics_set_info(QorUdmDocumentId doc, uint32_t id,
                                            const _QorUdmStatisticsInfo* info);
bool qor_udm_page_graph_statistics_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_graph_statistics_count(QorUdmDocumentId doc, uint32_t graph_id);
uint32_t qor_udm_page_graph_statistics_get_nth(QorUdmDocumentId doc, uint32_t graph_id, uint32_t n);

uint32_t qor_udm_page_graph_gc_integral_add(QorUdmDocumentId doc, uint32_t graph_id,
                                            const _QorUdmGCIntegralInfo* info);
bool qor_udm_page_graph_gc_integral_get_info(QorUdmDocumentId doc, uint32_t id,
                                             _QorUdmGCIntegralInfo* out);
bool qor_udm_page_graph_gc_integral_set_info(QorUdmDocumentId doc, uint32_t id,
                                             const _QorUdmGCIntegralInfo* info);
bool qor_udm_page_graph_gc_integral_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_graph_gc_integral_count(QorUdmDocumentId doc, uint32_t graph_id);
uint32_t qor_udm_page_graph_gc_integral_get_nth(QorUdmDocumentId doc, uint32_t graph_id,
                                                uint32_t n);

// Answers the model id, which all functions of this family take. The document keeps its models in a
// hidden data set that comes with the first model and goes with the last.
uint32_t qor_udm_page_graph_function_model_add(QorUdmDocumentId doc, uint32_t graph_id,
                                               const _QorUdmFunctionInfo* info);
bool qor_udm_page_graph_function_model_get_info(QorUdmDocumentId doc, uint32_t model_id,
                                                _QorUdmFunctionInfo* out);
bool qor_udm_page_graph_function_model_set_info(QorUdmDocumentId doc, uint32_t model_id,
                                                const _QorUdmFunctionInfo* info);
bool qor_udm_page_graph_function_model_remove(QorUdmDocumentId doc, uint32_t model_id);
uint32_t qor_udm_page_graph_function_model_count(QorUdmDocumentId doc, uint32_t graph_id);
uint32_t qor_udm_page_graph_function_model_get_nth(QorUdmDocumentId doc, uint32_t graph_id,
                                                   uint32_t n);

void qor_udm_integral_info_destroy(_QorUdmIntegralInfo* info);
void qor_udm_integral_info_free(_QorUdmIntegralInfo* info);
void qor_udm_statistics_info_destroy(_QorUdmStatisticsInfo* info);
void qor_udm_statistics_info_free(_QorUdmStatisticsInfo* info);
void qor_udm_gc_integral_info_destroy(_QorUdmGCIntegralInfo* info);
void qor_udm_gc_integral_info_free(_QorUdmGCIntegralInfo* info);
void qor_udm_function_info_destroy(_QorUdmFunctionInfo* info);
void qor_udm_function_info_free(_QorUdmFunctionInfo* info);

// ---- Meters and the data table ----

enum QorUdmMeterSize : uint32_t {
  kQorUdmMeterSizeMedium = 0,
  kQorUdmMeterSizeLarge = 1,
};

enum QorUdmMeterUserVisibility : uint32_t {
  kQorUdmMeterUserVisibilityNone = 0,  // the user has not chosen
  kQorUdmMeterUserVisibilityHidden = 1,
  kQorUdmMeterUserVisibilityShown = 2,
};

// The fields of a meter that a set writes; 0 stands for all. The bit 0x4 has no meaning.
enum QorUdmMeterInfoMask : uint32_t {
  kQorUdmMeterMaskColumn = 0x1,
  kQorUdmMeterMaskSensor = 0x2,
  kQorUdmMeterMaskSize = 0x8,
  kQorUdmMeterMaskMatch = 0x10,  // the auto id, and the name unless it is null
  kQorUdmMeterMaskIndex = 0x20,
  kQorUdmMeterMaskMathConstant = 0x40,
  kQorUdmMeterMaskMeterVisibility = 0x80,  // with its override
  kQorUdmMeterMaskBarVisibility = 0x100,   // with its override
};

// Shows the latest value of one column, one sensor or one math constant; the others' ids are 0.
struct _QorUdmMeterInfo {
  uint32_t column_id = 0;
  uint32_t sensor_id = 0;
  uint32_t match_auto_id = 0;
  const char* match_name = nullptr;  // owned, may be null
  uint32_t size = 0;                 // QorUdmMeterSize
  uint32_t index = 0;
  bool meter_visibility = false;
  uint32_t meter_visibility_override = 0;  // QorUdmMeterUserVisibility
  bool bar_visibility = false;
  uint32_t bar_visibility_override = 0;  // QorUdmMeterUserVisibility
  uint32_t math_constant_id = 0;
  uint32_t mask = 0;  // QorUdmMeterInfoMask, for set
};

enum QorUdmTableInfoMask : uint32_t {
  kQorUdmTableMaskVisible = 0x1,
};

struct _QorUdmTableInfo {
  bool visible = false;
  uint32_t mask = 0;  // QorUdmTableInfoMask, for set; 0 writes nothing
};

// Adds the meter also when its column is unknown or has a meter already; both are logged.
uint32_t qor_udm_page_meter_add(QorUdmDocumentId doc, const _QorUdmMeterInfo* info);
uint32_t qor_udm_page_meter_for_column(QorUdmDocumentId doc, uint32_t column_id);
bool qor_udm_page_meter_get_info(QorUdmDocumentId doc, uint32_t meter_id, _QorUdmMeterInfo* out);
bool qor_udm_page_meter_set_info(QorUdmDocumentId doc, uint32_t meter_id,
                                 const _QorUdmMeterInfo* info);
// Leaves the document's age as it is.
bool qor_udm_page_meter_remove(QorUdmDocumentId doc, uint32_t meter_id);
uint32_t qor_udm_page_meter_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_meter_get_nth(QorUdmDocumentId doc, uint32_t n);

uint32_t qor_udm_page_table_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_table_get_nth(QorUdmDocumentId doc, uint32_t n);
// In both, the table id 0 stands for the document's table.
bool qor_udm_page_table_get_info(QorUdmDocumentId doc, uint32_t table_id, _QorUdmTableInfo* out);
bool qor_udm_page_table_set_info(QorUdmDocumentId doc, uint32_t table_id,
                                 const _QorUdmTableInfo* info);
// The columns that the table lists: newest ordinary data set first, its columns in ascending order
// of their ids. The caller releases `*columns` with free(). A document without any object answers
// false and leaves the outputs untouched.
bool qor_udm_page_table_get_columns(QorUdmDocumentId doc, uint32_t* count,
                                    _QorUdmTablecolumnInfo** columns);

void qor_udm_meter_info_destroy(_QorUdmMeterInfo* info);
void qor_udm_meter_info_free(_QorUdmMeterInfo* info);
void qor_udm_table_info_destroy(_QorUdmTableInfo* info);
void qor_udm_table_info_free(_QorUdmTableInfo* info);

// ---- Annotations ----

enum QorUdmAnnotationType : uint32_t {
  kQorUdmAnnotationFreeform = 0,
  kQorUdmAnnotationPoint = 1,
  kQorUdmAnnotationRange = 2,
};

// The fields of an annotation that a set writes; 0 writes nothing.
enum QorUdmAnnotationInfoMask : uint32_t {
  kQorUdmAnnotationMaskType = 0x1,
  kQorUdmAnnotationMaskText = 0x2,
  kQorUdmAnnotationMaskAppearances = 0x4,
  kQorUdmAnnotationMaskTargets = 0x8,
};

struct _QorUdmAnnotationTarget {
  uint32_t column_id = 0;
  uint32_t point_index = 0;
  uint32_t range_start_index = 0;
  uint32_t range_end_index = 0;
};

struct _QorUdmAnnotationInfo {
  uint32_t id = 0;             // filled by get only
  const char* text = nullptr;  // owned
  uint32_t type = 0;           // QorUdmAnnotationType
  uint32_t target_count = 0;
  const _QorUdmAnnotationTarget* targets = nullptr;  // owned
  uint32_t appearance_count = 0;
  const _QorUdmMultiGraphAppearance* appearances = nullptr;  // owned
  uint32_t mask = 0;                                         // QorUdmAnnotationInfoMask, for set
};

uint32_t qor_udm_page_annotation_add(QorUdmDocumentId doc, const _QorUdmAnnotationInfo* info);
bool qor_udm_page_annotation_get_info(QorUdmDocumentId doc, uint32_t id,
                                      _QorUdmAnnotationInfo* out);
bool qor_udm_page_annotation_set_info(QorUdmDocumentId doc, uint32_t id,
                                      const _QorUdmAnnotationInfo* info);
bool qor_udm_page_annotation_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_annotation_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_annotation_get_nth(QorUdmDocumentId doc, uint32_t n);

// The form that older documents use: a text with an arrow, tied to one object.
struct _QorUdmAnnotationInfo_DEPR {
  const char* text = nullptr;  // owned; release it with free()
  double plot_x = 0;
  double plot_y = 0;
  double anchor_x = 0;
  double anchor_y = 0;
  uint32_t owner_id = 0;  // any object of the document; fixed by the add
};

uint32_t qor_udm_page_annotation_add_DEPR(QorUdmDocumentId doc,
                                          const _QorUdmAnnotationInfo_DEPR* info);
bool qor_udm_page_annotation_get_info_DEPR(QorUdmDocumentId doc, uint32_t id,
                                           _QorUdmAnnotationInfo_DEPR* out);
bool qor_udm_page_annotation_set_info_DEPR(QorUdmDocumentId doc, uint32_t id,
                                           const _QorUdmAnnotationInfo_DEPR* info);
// False, though the annotation is gone, when its arrow was missing.
bool qor_udm_page_annotation_remove_DEPR(QorUdmDocumentId doc, uint32_t id);
// The owner 0 stands for all owners.
uint32_t qor_udm_page_annotation_count_DEPR(QorUdmDocumentId doc, uint32_t owner_id);
uint32_t qor_udm_page_annotation_get_nth_DEPR(QorUdmDocumentId doc, uint32_t owner_id, uint32_t n);

// Turns the old-form annotations of graphs into current ones; what can't be converted stays.
// Answers whether the last graph's last annotation was converted.
bool qor_udm_page_annotation_update_all(QorUdmDocumentId doc);

void qor_udm_annotation_info_destroy(_QorUdmAnnotationInfo* info);
void qor_udm_annotation_info_free(_QorUdmAnnotationInfo* info);

// ---- Manual fits ----

// The fields of a manual fit that a set writes; 0 writes nothing.
enum QorUdmManualFitMask : uint32_t {
  kQorUdmManualFitMaskGraph = 0x1,
  kQorUdmManualFitMaskColumns = 0x2,
  kQorUdmManualFitMaskType = 0x4,
  kQorUdmManualFitMaskCustomEquation = 0x8,
  kQorUdmManualFitMaskCoefficients = 0x10,
  kQorUdmManualFitMaskRmse = 0x20,
  kQorUdmManualFitMaskCorrelation = 0x40,
  kQorUdmManualFitMaskInfoBox = 0x80,
  kQorUdmManualFitMaskShowUncertainty = 0x100,
};

struct _QorUdmManualFitInfo {
  uint32_t graph_id = 0;
  uint32_t base_column_id = 0;
  uint32_t trace_column_id = 0;
  uint32_t fit_type = 0;                  // stored as given
  const char* custom_equation = nullptr;  // owned, may be null
  uint32_t coefficient_count = 0;         // a set with the coefficients' bit refuses 0
  const double* coefficients = nullptr;   // owned
  const double* uncertainties = nullptr;  // owned, as many as coefficients; null writes zeros
  double rmse = 0;
  double correlation = 0;
  bool show_uncertainty = false;
  _QorUdmInfoBoxInfo info_box;
  uint32_t mask = 0;  // QorUdmManualFitMask, for set
};

uint32_t qor_udm_page_manual_fit_add(QorUdmDocumentId doc, const _QorUdmManualFitInfo* info);
bool qor_udm_page_manual_fit_get(QorUdmDocumentId doc, uint32_t id, _QorUdmManualFitInfo* out);
bool qor_udm_page_manual_fit_set(QorUdmDocumentId doc, uint32_t id,
                                 const _QorUdmManualFitInfo* info);
bool qor_udm_page_manual_fit_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_manual_fit_get_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_manual_fit_get_nth(QorUdmDocumentId doc, uint32_t n);

void qor_udm_manual_fit_destroy(_QorUdmManualFitInfo* info);
void qor_udm_manual_fit_free(_QorUdmManualFitInfo* info);

// ---- Measurement tools: three points on a movie's frame ----

// The fields of a measurement tool that a set writes; 0 writes nothing.
enum QorUdmMeasurementToolMask : uint32_t {
  kQorUdmMeasurementToolMaskType = 0x1,
  kQorUdmMeasurementToolMaskMovie = 0x2,
  kQorUdmMeasurementToolMaskVertex1 = 0x4,
  kQorUdmMeasurementToolMaskVertex2 = 0x8,
  kQorUdmMeasurementToolMaskVertex3 = 0x10,
};

struct _QorUdmMeasurementTool {
  uint32_t movie_id = 0;
  uint32_t type = 0;
  double vertex1_x = 0;
  double vertex1_y = 0;
  double vertex2_x = 0;
  double vertex2_y = 0;
  double vertex3_x = 0;
  double vertex3_y = 0;
  uint32_t mask = 0;  // QorUdmMeasurementToolMask, for set
};

uint32_t qor_udm_page_measurement_tool_add(QorUdmDocumentId doc,
                                           const _QorUdmMeasurementTool* info);
bool qor_udm_page_measurement_tool_get(QorUdmDocumentId doc, uint32_t id,
                                       _QorUdmMeasurementTool* out);
bool qor_udm_page_measurement_tool_set(QorUdmDocumentId doc, uint32_t id,
                                       const _QorUdmMeasurementTool* info);
bool qor_udm_page_measurement_tool_remove(QorUdmDocumentId doc, uint32_t id);
uint32_t qor_udm_page_measurement_tool_get_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_measurement_tool_get_nth(QorUdmDocumentId doc, uint32_t n);

// ---- Movies and the objects tracked in them ----

// The fields of a movie that an add, a get or a set deals with; 0 stands for all.
enum QorUdmMovieInfoMask : uint32_t {
  kQorUdmMovieMaskDataset = 0x1,  // with the base column
  kQorUdmMovieMaskGraph = 0x2,
  kQorUdmMovieMaskScale = 0x4,
  kQorUdmMovieMaskOrigin = 0x8,  // with the rotation angle
  kQorUdmMovieMaskArchivePath = 0x10,
  kQorUdmMovieMaskSelectedFrame = 0x20,
  kQorUdmMovieMaskFrameAdvance = 0x40,
  kQorUdmMovieMaskVisible = 0x80,
  kQorUdmMovieMaskFrameRate = 0x100,
  kQorUdmMovieMaskTrails = 0x200,
  kQorUdmMovieMaskCenterOfMass = 0x400,
  kQorUdmMovieMaskTrim = 0x800,
  kQorUdmMovieMaskVectors = 0x1000,  // states, colours, scales and frequency
  kQorUdmMovieMaskPolar = 0x2000,
};

// Column ids, 0 for none.
struct _QorUdmCenterOfMassColumns {
  uint32_t x = 0;
  uint32_t y = 0;
  uint32_t x_velocity = 0;
  uint32_t y_velocity = 0;
  uint32_t x_acceleration = 0;
  uint32_t y_acceleration = 0;
};

struct _QorUdmMovieVectorDisplay {
  uint32_t position_state = 0;
  uint32_t velocity_state = 0;
  uint32_t acceleration_state = 0;
  const char* position_color = nullptr;  // the three colours are owned; a set refuses null
  const char* velocity_color = nullptr;
  const char* acceleration_color = nullptr;
};

struct _QorUdmMovieInfo {
  uint32_t dataset_id = 0;
  uint32_t base_column_id = 0;
  uint32_t graph_id = 0;
  bool visible = false;
  bool toggle_trails = false;
  const char* archive_path = nullptr;  // owned
  double start_scale_x = 0;
  double start_scale_y = 0;
  double end_scale_x = 0;
  double end_scale_y = 0;
  double actual_distance = 0;
  const char* scale_units = nullptr;  // owned
  double origin_x = 0;
  double origin_y = 0;
  int32_t selected_frame = 0;
  int32_t frame_advance_multiplier = 0;
  double frame_rate_multiplier = 0;
  double rotation_angle = 0;
  _QorUdmCenterOfMassColumns center_of_mass;
  _QorUdmMovieVectorDisplay vectors;
  double velocity_scale = 0;
  double acceleration_scale = 0;
  double vector_frequency = 0;
  uint32_t trim_start_frame = 0;
  uint32_t trim_end_frame = 0;
  bool polar_coordinates = false;
  uint32_t mask = 0;  // QorUdmMovieInfoMask; a get clears it with the rest of the record
};

struct _QorUdmMovieObjectTraceInfo {
  const char* name = nullptr;  // owned
  double mass = 0;
  const char* mass_units = nullptr;  // owned
};

uint32_t qor_udm_page_movie_add(QorUdmDocumentId doc, const _QorUdmMovieInfo* info);
// Reads the fields that `io->mask` names.
bool qor_udm_page_movie_get_info(QorUdmDocumentId doc, uint32_t movie_id, _QorUdmMovieInfo* io);
// An id of a column, data set or graph that the document doesn't have is not written; the other
// fields are, and the answer is false. The ids 0 are left out without a complaint.
bool qor_udm_page_movie_set_info(QorUdmDocumentId doc, uint32_t movie_id,
                                 const _QorUdmMovieInfo* info);
bool qor_udm_page_movie_remove(QorUdmDocumentId doc, uint32_t movie_id);
uint32_t qor_udm_page_movie_count(QorUdmDocumentId doc);
uint32_t qor_udm_page_movie_get_nth(QorUdmDocumentId doc, uint32_t n);

// The caller chooses the trace id. False when the document has no such movie.
bool qor_udm_page_movie_object_trace_add(QorUdmDocumentId doc, uint32_t movie_id, uint32_t trace_id,
                                         const _QorUdmMovieObjectTraceInfo* info);
bool qor_udm_page_movie_object_trace_get_info(QorUdmDocumentId doc, uint32_t movie_id,
                                              uint32_t trace_id, _QorUdmMovieObjectTraceInfo* out);
bool qor_udm_page_movie_object_trace_set_info(QorUdmDocumentId doc, uint32_t movie_id,
                                              uint32_t trace_id,
                                              const _QorUdmMovieObjectTraceInfo* info);
uint32_t qor_udm_page_movie_object_trace_count(QorUdmDocumentId doc, uint32_t movie_id);
uint32_t qor_udm_page_movie_object_trace_get_nth(QorUdmDocumentId doc, uint32_t movie_id,
                                                 uint32_t n);

void qor_udm_movie_info_destroy(_QorUdmMovieInfo* info);
void qor_udm_movie_info_free(_QorUdmMovieInfo* info);
void qor_udm_movie_vector_display_destroy(_QorUdmMovieVectorDisplay* display);
void qor_udm_movie_vector_display_free(_QorUdmMovieVectorDisplay* display);
void qor_udm_movie_object_trace_info_destroy(_QorUdmMovieObjectTraceInfo* info);
void qor_udm_movie_object_trace_info_info_free(_QorUdmMovieObjectTraceInfo* info);

// ---- Layout: which panes the page shows ----

struct _QorUdmLayoutFlags {
  bool graph1 = false;
  bool graph2 = false;
  bool graph3 = false;
  bool table = false;
  bool meter = false;
  bool video = false;
  bool notes = false;
  bool configurator = false;
};

// False when nobody has set a layout in this document yet.
bool qor_udm_page_layout_get_flags(QorUdmDocumentId doc, _QorUdmLayoutFlags* out);
bool qor_udm_page_layout_set_flags(QorUdmDocumentId doc, const _QorUdmLayoutFlags* flags);

// ---- Blocks: named texts that clients keep in the document ----

struct _QorUdmBlockInfo {
  const char* name = nullptr;  // owned
  const char* info = nullptr;  // owned
};

// Two blocks may have the same name; the other functions then mean the first one.
bool qor_udm_block_info_add(QorUdmDocumentId doc, const _QorUdmBlockInfo* block);
bool qor_udm_block_info_update(QorUdmDocumentId doc, const _QorUdmBlockInfo* block);
bool qor_udm_block_info_remove(QorUdmDocumentId doc, const char* name);
bool qor_udm_block_info_get(QorUdmDocumentId doc, const char* name, _QorUdmBlockInfo* out);
// The caller destroys each block and releases the array with free(). No blocks: null, 0 and true.
bool qor_udm_block_info_get_all(QorUdmDocumentId doc, _QorUdmBlockInfo** blocks, uint32_t* count);

void qor_udm_block_info_destroy(_QorUdmBlockInfo* block);
void qor_udm_block_info_free(_QorUdmBlockInfo* block);

// ---- Data marks: marked rows of a data set ----

struct _QorUdmDataMark {
  uint32_t id = 0;  // names the mark in an update; an add ignores it
  uint32_t dataset_id = 0;
  int32_t type = 0;  // 0 made by the collection, 1 by the user
  int32_t row_index = 0;
  const char* text = nullptr;  // owned
  uint32_t appearance_count = 0;
  const _QorUdmMultiGraphAppearance* appearances = nullptr;  // owned
};

uint32_t qor_udm_datamark_add(QorUdmDocumentId doc, const _QorUdmDataMark* mark);
bool qor_udm_datamark_update(QorUdmDocumentId doc, const _QorUdmDataMark* mark);
// True for every open document: a mark that doesn't exist reads as a cleared record with the id 0.
bool qor_udm_datamark_get(QorUdmDocumentId doc, uint32_t id, _QorUdmDataMark* out);
uint32_t qor_udm_datamark_count(QorUdmDocumentId doc);
// Counts in ascending order of the marks' ids.
uint32_t qor_udm_datamark_get_nth(QorUdmDocumentId doc, uint32_t n);
bool qor_udm_datamark_delete(QorUdmDocumentId doc, uint32_t id);

void qor_udm_datamark_destroy(_QorUdmDataMark* mark);

// ---- Custom curve fits: formulas that the user has named ----

struct _QorUdmCustomFits {
  const char* const* names = nullptr;        // owned
  const char* const* expressions = nullptr;  // owned, as many as names
  size_t count = 0;
};

bool qor_udm_add_custom_curve_fit(QorUdmDocumentId doc, const char* name, const char* expression);
// Leaves the record untouched when the document has none: pass a cleared one.
bool qor_udm_get_custom_curve_fits(QorUdmDocumentId doc, _QorUdmCustomFits* out);

void qor_udm_custom_fits_destroy(_QorUdmCustomFits* fits);
void qor_udm_custom_fits_free(_QorUdmCustomFits* fits);

// ---- Math constants: named numbers ----

struct _QorUdmMathConstant {
  double value = 0;
  double increment = 0;
  int32_t num_places = 0;
  bool editable = false;
  const char* units = nullptr;  // owned
  const char* name = nullptr;   // owned
};

uint32_t qor_udm_math_constant_add(QorUdmDocumentId doc, const _QorUdmMathConstant* constant);
// Writes every field; a null text is written as the empty one.
bool qor_udm_math_constant_set_info(QorUdmDocumentId doc, uint32_t id,
                                    const _QorUdmMathConstant* constant);
bool qor_udm_math_constant_get_info(QorUdmDocumentId doc, uint32_t id, _QorUdmMathConstant* out);
uint32_t qor_udm_math_constant_count(QorUdmDocumentId doc);
uint32_t qor_udm_math_constant_get_nth(QorUdmDocumentId doc, uint32_t n);
bool qor_udm_math_constant_remove(QorUdmDocumentId doc, uint32_t id);

void qor_udm_math_constant_destroy(_QorUdmMathConstant* constant);
void qor_udm_math_constant_free(_QorUdmMathConstant* constant);

}  // extern "C"
#pragma GCC visibility pop
