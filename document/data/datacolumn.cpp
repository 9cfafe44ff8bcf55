/*
 * Keeps the data columns of a document, each as an XML element paired with a Column object, and
 * offers functions to add, remove, find, read and change them. The public functions look up the
 * document by its id, then work under a reader lock or a Change, which also sends out the signals.
 * One set of field tables serves creating, reading and writing, and the info's mask picks the
 * groups. A calculated column has a second node below "DataSourceServer", found by column id
 * through calculated_sources and replaced whenever the calculation is set. Cells have a lock of
 * their own, and their element text has to be in place before they are read from it.
 */
#include <algorithm>

#include "document/internal/Column.h"
#include "document/internal/Graph.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"
#include "src/platform/Clock.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

using Info = _QorUdmDatacolumnInfo;

// The fields that an element keeps just as they are, in the order in which set_info writes them.
// Those in between that need more are written by functions of their own.
constexpr Field kNameFields[] = {
    UDM_FIELD(Info, name, kQorUdmColumnName, DataObjectName),
    UDM_FIELD(Info, units, kQorUdmColumnUnits, ColumnUnits),
};
// All three hang on the one precision bit, so a caller that sets it must fill in all of them. The
// fourth precision value, significant_figures, is stored inverted and is therefore handled outside
// the table.
constexpr Field kPrecisionFields[] = {
    UDM_FIELD(Info, precision_digits, kQorUdmColumnPrecision, DataObjectPrecision),
    UDM_FIELD(Info, force_scientific, kQorUdmColumnPrecision, ColumnForceScientific),
    UDM_FIELD(Info, automatic_precision, kQorUdmColumnPrecision, UDMAutomaticPrecision),
};
// Used for reading and for set_info. add_children writes these members one by one instead, since
// some of them depend on the store type or on has_geo when a column is new.
constexpr Field kShownFields[] = {
    UDM_FIELD(Info, collection_time_unit, kQorUdmColumnCollectionTimeUnit,
              ColumnCollectionTimeUnit),
    UDM_FIELD(Info, start_time, kQorUdmColumnStartTime, ColumnStartCollectTime),
    UDM_FIELD(Info, matrix_style, kQorUdmColumnMatrixStyle, ColumnMatrixStyleNum),
    UDM_FIELD(Info, show_live_readout, kQorUdmColumnShowLiveReadout, ColumnShowLiveReadout),
    UDM_FIELD(Info, geo_role, kQorUdmColumnGeo, ColumnGeoRole),
    UDM_FIELD(Info, geo_display, kQorUdmColumnGeo, ColumnGeoDisplay),
    UDM_FIELD(Info, pp_style, kQorUdmColumnPPStyle, ColumnPPStyle),
};
constexpr Field kErrorBarFields[] = {
    UDM_FIELD(Info, error_bar_type, kQorUdmColumnErrorBars, ErrorBarType),
    UDM_FIELD(Info, error_bar_value, kQorUdmColumnErrorBars, ErrorBarValue),
    UDM_FIELD(Info, error_bar_column_id, kQorUdmColumnErrorBars, ErrorBarColumnId),
};
constexpr Field kSourceFields[] = {
    UDM_FIELD(Info, replace_dependent, kQorUdmColumnReplaceDependent, ColumnReplaceDependent),
    UDM_FIELD(Info, sensor_map_id, kQorUdmColumnSensorMapId, UDMSensorMapId),
    UDM_FIELD(Info, direction, kQorUdmColumnDirection, UDMDataColumnDirection),
};
// A new column gets none of these from add_children; they come in later through set_info.
constexpr Field kOriginFields[] = {
    UDM_FIELD(Info, origin_name, kQorUdmColumnOrigin, UDMOrigin_Name),
    UDM_FIELD(Info, origin_id, kQorUdmColumnOrigin, UDMOrigin_Id),
    UDM_FIELD(Info, origin_timestamp, kQorUdmColumnOrigin, UDMOrigin_TimeStamp),
};

// What a store type means for the elements of a column. A tag of null depends on the record.
struct StoreTypeRow {
  // get_store_type compares this with the whole text of the element's tag and passes over rows
  // where it is null.
  const char* match_tag;
  bool is_protected;  // the opposite of user editable
  bool sensor_column;
  bool sensor_input_column;
};
// The position of a row is the numeric value of its store type, in both directions: store_type_row
// indexes by the type, and get_store_type casts the index of a matching row back. "Pixel" is row 8
// and so must be type 8. Moving a row would change the meaning of columns that are already stored.
constexpr StoreTypeRow kStoreTypes[] = {
    {nullptr, true, true, true},         // sensor: the record's tag
    {nullptr, false, false, false},      // manual: no tag
    {nullptr, false, false, false},      // event: "EWE1" and so on
    {"Time", true, false, true},         //
    {nullptr, true, false, false},       // calculated: no tag
    {"RowIndex", true, false, false},    //
    {"Wavelength", true, false, false},  //
    {nullptr, true, false, false},       // event, user created: "EWE1" and so on
    {"Pixel", true, false, false},       //
    {"OffsetTime", true, false, false},  //
};

// The cast to unsigned turns a negative value into a huge one, so a single comparison covers both
// ends. A type beyond the table counts as protected, with no tag and no part in sensor input.
StoreTypeRow store_type_row(QorUdmStoreType type) {
  const auto index = static_cast<uint32_t>(type);
  return index < std::size(kStoreTypes) ? kStoreTypes[index]
                                        : StoreTypeRow{nullptr, true, false, false};
}

// get_store_type skips this prefix by a fixed length of three characters, so the two must change
// together.
constexpr char kEventTag[] = "EWE";

// Whether cells of a data type are kept as text.
bool is_text_type(uint32_t type) {
  if (type >= kQorUdmDataDate && type <= kQorUdmDataTimeOfDay)
    UDM_LOG(kLogAllocation, "Not Implemented.");
  // Everything but numeric counts as text, including a value that is not known here.
  return type != kQorUdmDataNumeric;
}

// ---- Calculated columns ----

std::string quoted(const char* name) {
  // A null name still gives a pair of quotes, so that the names after it keep their places against
  // %X, %Y and %Z.
  return '"' + std::string(name ? name : "") + '"';
}

// The formula with the coefficients and the names of the columns in place of their marks. Without
// coefficients the document keeps an empty text.
std::string equation_text(const char* formula, const Info& info) {
  // The caller must have made sure that the arrays of placeholders and of column names are there;
  // only the coefficients are checked for null here.
  if (info.coefficient_count == 0) return {};
  std::vector<std::string> marks, values;
  for (uint32_t i = 0; i < info.coefficient_count; ++i) {
    const char* mark = info.coefficient_placeholders[i];
    // An entry without a mark is left out of both lists, which keeps them equally long and keeps
    // an empty search text away from strrep.
    if (!mark || !*mark || !info.coefficients) continue;
    marks.emplace_back(mark);
    // Seventeen significant digits are what a double needs to be read back unchanged.
    values.push_back(qor::FormatDouble(info.coefficients[i], 17));
  }
  // Coefficients go in before the names, so that a column name which happens to contain a
  // coefficient's mark is left alone.
  std::string text = marks.empty() ? std::string(formula) : strrep(formula, marks, values);

  std::vector<std::string> names;
  // There are just three marks for columns, so a fourth name and those after it are not used.
  for (uint32_t i = 0; i < std::min(info.dependent_column_count, 3u); ++i)
    names.push_back(quoted(info.dependent_column_names[i]));
  std::vector<std::string> columns{"%X", "%Y", "%Z"};
  // Cut to the number of names, so that each mark has its partner. With two dependent columns %X
  // and %Y are replaced and %Z stays in the text.
  columns.resize(names.size());
  return columns.empty() ? text : strrep(text, columns, names);
}

// Writes how the column is calculated into "DataSourceServer", in place of what was there.
void add_calculated_column_source(QorUdmDocument& document, const Column& column, const Info& info)
    REQUIRES(document.lock) {
  // The search starts afresh each time because releasing the element is expected to drop its entry
  // from calculated_sources. That ends the loop, and it also makes the old iterator useless.
  auto& sources = document.calculated_sources;
  for (auto old = sources.find(column.id); old != sources.end(); old = sources.find(column.id))
    release_element(document, old->second);

  // The column's source_id must be set before this point, since the new node takes it as its ID.
  xmlNodePtr source =
      add_node(ensure_data_source_server(document), Tag::CalcColumnSource2, nullptr);
  sources.emplace(column.id, source);
  add_node_int(source, Tag::ID, column.source_id);
  document.forget_found();
  add_node(source, Tag::BroadcastTo, "0");
  add_node_int(source, Tag::CalcOutColumnID, column.id);
  // Count and pointer are both checked, so a record that has only one of them leaves the list out
  // instead of reading through null.
  if (info.dependent_column_count && info.dependent_column_ids) {
    const std::vector<uint32_t> ids(info.dependent_column_ids,
                                    info.dependent_column_ids + info.dependent_column_count);
    add_node(source, Tag::CalcFunctionColumnArray, printf_int_array(ids, Count::kWithout));
  }
  if (info.coefficient_count && info.coefficients) {
    const std::vector<double> coefficients(info.coefficients,
                                           info.coefficients + info.coefficient_count);
    add_node(source, Tag::CalcFunctionCoefficientArray,
             printf_double_array(coefficients, Count::kWithout));
  }
  // Column names and placeholders are needed to fill in the formula, so without either of them no
  // equation text is written, though the function's name below still is.
  const char* formula = eq_func_from_type(info.equation_type);
  if (formula && info.dependent_column_names && info.coefficient_placeholders)
    add_node(source, Tag::CalcEquation, equation_text(formula, info));
  if (const char* function = eq_func_name_from_type(info.equation_type))
    add_node(source, Tag::CalcFunction, function);
  // This is a further CalcEquation child, so a source can hold two of them; formula_with_constant
  // looks through them all.
  if (info.custom_equation) add_node(source, Tag::CalcEquation, info.custom_equation);
}

// The result points into `scratch` and holds only until that string is next changed. Null means
// that there is no such child, while a child without text gives an empty string.
const char* child_text(const xmlNode* parent, Tag tag, std::string& scratch) {
  const xmlNode* child = find_child(parent, tag);
  if (!child) return nullptr;
  scratch = text_of(child, scratch);
  return scratch.c_str();
}

// The text of a named equation says no more than its type and coefficients, unless one of these is
// a constant that may change. Null without such a text.
const char* formula_with_constant(const xmlNode* source) {
  std::string scratch;
  for (const xmlNode* equation : children(source, Tag::CalcEquation)) {
    const std::string_view text = text_of(equation, scratch);
    // The first equation with such a constant is copied; the copy belongs to the info and is
    // released with it.
    if (text.find("$__") != text.npos) return new_text(text);
  }
  return nullptr;
}

// False means that the link from column to source is broken: no source id, no server node, or no
// entry for this column. A source that merely lacks some of its lists still counts as found.
bool get_calculated_source(const QorUdmDocument& document, const Column& column, Info* info)
    REQUIRES_SHARED(document.lock) {
  if (column.source_id == 0) {
    UDM_LOG(kLogError, "Calculated props requested, but column does not have source_id set");
    return false;
  }
  const xmlNode* source = nullptr;
  if (!document.data_source_server) {
    UDM_LOG(kLogError, "Dataserver node is not set.");
  } else {
    // lower_bound gives the first entry whose key is not less than the id, so the key has to be
    // compared as well: with entries for 5 and 9, a search for 7 lands on 9.
    const auto found = document.calculated_sources.lower_bound(column.id);
    if (found != document.calculated_sources.end() && found->first == column.id)
      source = found->second;
    if (!source) UDM_LOG(kLogError, "Failed to locate column source node.");
  }
  if (!source) {
    UDM_LOG(kLogError, "Failed to get calculated column properties");
    return false;
  }

  // Shared by the lookups below, each of which overwrites it, so every result must be used up
  // before the next call.
  std::string text;
  if (const char* ids = child_text(source, Tag::CalcFunctionColumnArray, text)) {
    UDM_LOG(kLogProgress, "dep_col_ids: '%s'", ids);
    const std::vector<uint32_t> columns = parse_id_list(ids, Count::kWithout);
    // The stored list has no count in front, so the count is taken from what was parsed: three ids
    // give 3. Without the list it stays at the zero that get_info put there.
    info->dependent_column_count = static_cast<uint32_t>(columns.size());
    info->dependent_column_ids = new_array(columns);
  } else {
    UDM_LOG(kLogProgress, "calc column has no kTagType_CalcFunctionColumnArray!");
  }
  if (const char* list = child_text(source, Tag::CalcFunctionCoefficientArray, text)) {
    UDM_LOG(kLogProgress, "eq_coeffs: '%s'", list);
    const std::vector<double> coefficients = parse_double_list(list, Count::kWithout);
    info->coefficient_count = static_cast<uint32_t>(coefficients.size());
    info->coefficients = new_array(coefficients);
  }
  // The type has to be known before the equation is read, because it decides below whether the
  // text is returned as it is or only when it holds a constant.
  if (const char* function = child_text(source, Tag::CalcFunction, text))
    info->equation_type = eq_func_type_from_name(function);
  if (info->equation_type == kQorUdmEqCustom)
    info->custom_equation = get_tag_string(source, Tag::CalcEquation);
  else
    info->custom_equation = formula_with_constant(source);
  return true;
}

// ---- Reading ----

// Finds out what feeds the column, from the marks that each store type leaves.
void get_store_type(const QorUdmDocument& document, const Column& column, Info* info)
    REQUIRES_SHARED(document.lock) {
  // The order of the tests matters. Fixed tags come first, then numbered event tags, and only then
  // the weaker signs: a data source, and last whether the user may edit the column.
  std::string scratch;
  const char* tag = child_text(column.element, Tag::ColumnMatchTag, scratch);
  // A missing tag becomes an empty text here, while `tag` stays null, so that a sensor without a
  // tag gets no match_tag.
  const std::string_view text = tag ? tag : "";
  for (size_t type = 0; type < std::size(kStoreTypes); ++type) {
    if (kStoreTypes[type].match_tag && text == kStoreTypes[type].match_tag) {
      info->store_type = static_cast<QorUdmStoreType>(type);
      return;
    }
  }
  if (text.starts_with(kEventTag)) {
    const bool user_created = get_tag_bool(column.element, Tag::ColumnUserCreated);
    info->store_type = user_created ? kQorUdmStoreUserEvent : kQorUdmStoreEvent;
    // Tags count from 1 and event_index from 0: "EWE3" gives 2, and match_tag_of turns 2 into
    // "EWE3" again. "EWE0" gives 0, as the subtraction is skipped and can't wrap round. Numbers
    // too large for 32 bits are clamped.
    const auto number = qor::SaturateCast<uint32_t>(qor::ParseDouble(text.substr(3)));
    info->event_index = number ? number - 1 : 0;
  } else if (get_tag_uint(column.element, Tag::DataObjectDataSource) != 0) {
    const Dataset* dataset = document.objects.Find<Dataset>(column.parent_id);
    // In these two kinds of dataset a data source does not mean that the column is calculated. If
    // the dataset can't be found, the column is taken to be calculated.
    const bool typed_in = dataset && (dataset->kind == kQorUdmDatasetSparkLines ||
                                      dataset->kind == kQorUdmDatasetSpectrum);
    info->store_type = typed_in ? kQorUdmStoreManual : kQorUdmStoreCalculated;
  } else if (!get_tag_bool(column.element, Tag::ColumnUserEditable)) {
    info->store_type = kQorUdmStoreSensor;
    if (tag) info->match_tag = new_text(text);
  } else {
    info->store_type = kQorUdmStoreManual;
  }
}

void get_cells_state(const Column& column, uint64_t wanted, Info* info) {
  // The cells and the modification time are guarded by this lock, not by the document's, so they
  // are read together to match each other.
  qor::MutexLock lock(column.cells_lock);
  const Cells& cells = column.cells;
  info->row_count = cells.Count();
  info->whole_column_empty = cells.IsWholeColumnEmpty();
  info->modification_time = column.modified;
  // Leaving early keeps the last-value bit out of the mask, which is how a caller tells that there
  // is no value from a value of 0.
  if (!(wanted & kQorUdmColumnLastValue) || cells.IsText() || cells.Count() == 0) return;
  // Only the very last row is looked at. If it is empty or struck there is no last value, even
  // when earlier rows have one.
  if (cells.Flags().back() & (kQorUdmCellEmpty | kQorUdmCellStruck)) return;
  info->last_value = cells.Values().back();
  info->mask |= kQorUdmColumnLastValue;
}

void get_color(const xmlNode* element, Info* info) {
  std::string scratch;
  // The bit is set only when the text could be parsed, so a column without a usable color comes
  // back with the bit clear.
  const char* color = child_text(element, Tag::DataObjectColor, scratch);
  if (color && qor_udm_color_from_xmbl_string(&info->color, color))
    info->mask |= kQorUdmColumnColor;
}

// ---- Writing ----

void set_store_kind(QorUdmDocument& document, Column& column, uint32_t data_type)
    REQUIRES(document.lock) {
  const bool is_text = is_text_type(data_type);
  {
    // Held only for the comparison. WriteCells and ReadCells are called without it here, as they
    // are in AfterLoad and BeforeSave.
    qor::MutexLock lock(column.cells_lock);
    if (column.cells.IsText() == is_text) return;
  }
  // By way of the element's text, nothing is lost that the other kind can't hold.
  column.WriteCells(document);
  // This must follow WriteCells, because the cells are built again from the element's text and
  // changes not yet written there would be gone.
  column.ReadCells(is_text);
}

bool set_color(xmlNodePtr element, const _QorUdmColor& color) {
  // Four zeros stand for "not set", so fully transparent black can't be stored. Black with any
  // alpha above zero passes.
  if (color.red == 0 && color.green == 0 && color.blue == 0 && color.alpha == 0) {
    UDM_LOG(kLogError, "Color mask set, but color value unset");
    return false;
  }
  // The text is allocated with malloc for the caller, so it is handed to free on leaving.
  const std::unique_ptr<char, decltype(&std::free)> text(qor_udm_color_to_xmbl_string(&color),
                                                         &std::free);
  return set_tag_string(element, Tag::DataObjectColor, text.get());
}

// Writes the groups that the mask names until one fails; `written` receives those that were.
bool set_groups(QorUdmDocument& document, Column& column, const Info& info, uint64_t* written)
    REQUIRES(document.lock) {
  xmlNodePtr element = column.element;
  // Groups written before a failure stay written. `written` gathers their bits, so that set_info
  // can still announce them.
  const auto put = [&](std::span<const Field> fields) {
    return set_fields(element, &info, fields, info.mask, written);
  };
  // Not part of a table, because a new data type may also mean that the cells must be kept in
  // another form.
  if (info.mask & kQorUdmColumnDataType) {
    set_tag_int(element, Tag::ColumnDataType, info.data_type);
    set_store_kind(document, column, info.data_type);
    *written |= kQorUdmColumnDataType;
  }
  if (!put(kNameFields)) return false;
  if (info.mask & kQorUdmColumnPrecision)
    set_tag_bool(element, Tag::DataObjectPrecisionDecimal, !info.significant_figures);
  if (!put(kPrecisionFields) || !put(kShownFields)) return false;
  if (info.mask & kQorUdmColumnColor) {
    if (!set_color(element, info.color)) return false;
    *written |= kQorUdmColumnColor;
  }
  if (info.mask & kQorUdmColumnCalculated) {
    // Setting the calculation gives the column a new source id each time. It has to be drawn
    // first, as both the element and the new source node are given this number.
    column.source_id = qor_udm_document_id_next(document);
    // A column that isn't calculated must not become so: its store type never changes.
    if (get_tag_uint(element, Tag::DataObjectDataSource) != 0)
      set_tag_int(element, Tag::DataObjectDataSource, column.source_id);
    add_calculated_column_source(document, column, info);
    *written |= kQorUdmColumnCalculated;
  }
  if (!put(kSourceFields) || !put(kErrorBarFields)) return false;
  if (info.mask & kQorUdmColumnUserCreated) {
    // The answer depends on the store_type and, for calculated columns, the equation_type in the
    // info. The caller must fill these in, even though set_info refuses the mask bit of the store
    // type. `written` is left alone here, so this group by itself sends no signal.
    const bool user_created = column_is_user_created(&info);
    set_tag_bool(element, Tag::ColumnUserCreated, user_created);
    set_tag_bool(element, Tag::ColumnAllowUserDelete, user_created);
  }
  return put(kOriginFields);
}

// An empty result means that no tag node is written. That holds for manual and calculated columns;
// the tag of a sensor comes from its record, which add_children looks at first.
std::string match_tag_of(const Info& info) {
  const StoreTypeRow row = store_type_row(info.store_type);
  if (row.match_tag) return row.match_tag;
  // The sum is made in 64 bits, so the largest index gives "EWE4294967296" and does not wrap to
  // "EWE0".
  if (info.store_type == kQorUdmStoreEvent || info.store_type == kQorUdmStoreUserEvent)
    return kEventTag + std::to_string(uint64_t{info.event_index} + 1);
  return {};
}

// Builds what is below a new column's element.
void add_children(QorUdmDocument& document, const Column& column, const Info& info)
    REQUIRES(document.lock) {
  // The column must already have its id, group, vertex and source ids, since they are copied from
  // the object and not from the info.
  xmlNodePtr element = column.element;
  const StoreTypeRow row = store_type_row(info.store_type);
  const bool user_created = column_is_user_created(&info);

  add_node_int(element, Tag::ID, column.id);
  add_node_int(element, Tag::ColumnGroupID, column.group_id);
  add_node_int(element, Tag::UDMVertexID, column.vertex_id);
  // A new column is in no graph yet, so the page table is its only receiver. BeforeSave writes the
  // list anew once plots have changed.
  add_node(element, Tag::BroadcastTo, printf_int_array({document.page_table_id}, Count::kWith));
  add_fields(element, &info, kNameFields);
  if (info.store_type == kQorUdmStoreTime)
    add_node_int(element, Tag::ColumnCollectionTimeUnit, info.collection_time_unit);
  // The two flags are opposites made from one value. get_store_type relies on the second to tell a
  // sensor column from a manual one.
  add_node_int(element, Tag::ColumnProtected, row.is_protected);
  add_node_int(element, Tag::ColumnUserEditable, !row.is_protected);
  add_node_int(element, Tag::ColumnDataType, info.data_type);
  add_node_int(element, Tag::StartTime, info.start_time);
  add_node_int(element, Tag::ColumnStartCollectTime, info.start_time);
  add_node_int(element, Tag::ColumnUserCreated, user_created);
  add_node_int(element, Tag::ColumnAllowUserDelete, user_created);
  add_node_int(element, Tag::DataObjectPrecisionDecimal, !info.significant_figures);
  add_fields(element, &info, kPrecisionFields);
  add_node_int(element, Tag::ColumnMatrixStyleNum, info.matrix_style);
  // An unset color is passed over quietly here, whereas set_color would log it as an error.
  if (info.mask & kQorUdmColumnColor) {
    const _QorUdmColor& color = info.color;
    if (color.red != 0 || color.green != 0 || color.blue != 0 || color.alpha != 0)
      set_color(element, color);
  }
  add_node(element, Tag::ColumnPPStyle, "0");
  // For a column without a fixed or event tag, get_store_type later goes by this number: anything
  // but zero means a data source, and in most datasets a calculated column.
  add_node_int(element, Tag::DataObjectDataSource, column.source_id);
  add_node_int(element, Tag::ColumnSensorColumn, row.sensor_column);
  add_node_int(element, Tag::ColumnSensorInputColumn, row.sensor_input_column);
  add_node_int(element, Tag::ColumnShowLiveReadout, info.show_live_readout);
  if (info.sensor_map_id && *info.sensor_map_id)
    add_node(element, Tag::UDMSensorMapId, info.sensor_map_id);
  // The record's own tag wins for a sensor. Without one match_tag_of gives an empty text and the
  // node is left out.
  if (info.store_type == kQorUdmStoreSensor && info.match_tag)
    add_node(element, Tag::ColumnMatchTag, info.match_tag);
  else if (const std::string tag = match_tag_of(info); !tag.empty())
    add_node(element, Tag::ColumnMatchTag, tag);
  if (info.has_geo) {
    add_node(element, Tag::ColumnGeoRole, info.geo_role);
    add_node(element, Tag::ColumnGeoDisplay, info.geo_display);
  }
  // _qor_udm_datacolumn_add reads the cells from this text, so it can do so only after this
  // function has run.
  add_node(element, Tag::ColumnCells, info.whole_column_empty ? "\nZ2 1:\n" : "\n");
  add_fields(element, &info, kErrorBarFields);
  if (info.store_type == kQorUdmStoreCalculated) {
    add_calculated_column_source(document, column, info);
    add_node_int(element, Tag::ColumnReplaceDependent, info.replace_dependent);
  }
}

// A sibling of 0 means none was asked for: the column then goes in front of the first column or to
// the end of the dataset.
void place(QorUdmDocument& document, const Dataset& dataset, xmlNodePtr element, uint32_t sibling,
           bool before) REQUIRES(document.lock) {
  if (sibling != 0) {
    const Column* other = document.objects.Find<Column>(sibling);
    // The new column is already registered at this point and could be named as its own sibling,
    // hence the last test. A sibling in another dataset is turned down, so that the element can't
    // land there.
    if (other && other->parent_id == dataset.id && other->element != element) {
      if (before)
        xmlAddPrevSibling(other->element, element);
      else
        xmlAddNextSibling(other->element, element);
      return;
    }
    // Not a failure: the column is still placed, as if no sibling had been given.
    UDM_LOG(kLogError, "Unable to locate sibling column %u", sibling);
  }
  // Only data columns are looked for, so other children at the start of the dataset stay in front.
  // If there is no column yet, the element goes to the end.
  xmlNodePtr first = before ? find_child(dataset.element, Tag::DataColumn) : nullptr;
  if (first)
    xmlAddPrevSibling(first, element);
  else
    xmlAddChild(dataset.element, element);
}

// Returns the id of the new column, or 0 if the document, the info or the dataset is missing or
// the column could not be added.
uint32_t add_column(QorUdmDocumentId document_id, uint32_t dataset, uint32_t sibling, bool before,
                    Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return 0;
  const uint32_t column = qor_udm_document_id_next(*document);
  return _qor_udm_datacolumn_add(*document, dataset, column, sibling, before, info) ? column : 0;
}

}  // namespace

namespace udm {

// ---- The column as an object ----

bool Column::AfterLoad(QorUdmDocument& /*document*/) {
  // These copies spare later readers a search through the element, so code that changes one side
  // must keep the other in step, as set_groups does for calculated columns.
  group_id = get_tag_uint(element, Tag::ColumnGroupID);
  source_id = get_tag_uint(element, Tag::DataObjectDataSource);
  vertex_id = get_tag_uint(element, Tag::UDMVertexID);
  ReadCells(is_text_type(get_tag_uint(element, Tag::ColumnDataType)));
  qor::MutexLock lock(cells_lock);
  // The time of loading, not one that was stored: the document's text is not asked for it.
  modified = qor::Clock::WholeSecondsSinceEpoch();
  return true;
}

void Column::BeforeSave(QorUdmDocument& document) NO_THREAD_SAFETY_ANALYSIS {
  // Reading and clearing in one step means that a change arriving while the list is being built
  // sets the flag again and is picked up by the next save.
  if (plots_changed.exchange(false)) {
    std::vector<uint32_t> receivers{document.page_table_id};
    // Ids are never 0, so NthOf returning 0 ends the loop.
    for (uint32_t n = 0; const uint32_t graph = document.objects.NthOf(Graph::kType, n); ++n)
      if (document.objects.Find<Graph>(graph)->HasColumn(id)) receivers.push_back(graph);
    set_tag_string(element, Tag::BroadcastTo, printf_int_array(receivers, Count::kWith));
  }
  WriteCells(document);
}

// ---- Adding ----

xmlNodePtr ensure_data_source_server(QorUdmDocument& document) {
  if (!document.data_source_server) {
    xmlNodePtr server = new_element(document.xml, Tag::DataSourceServer);
    // Placed in front of the `brain` node when there is one, otherwise at the end of the root.
    document.data_source_server = document.brain ? xmlAddPrevSibling(document.brain, server)
                                                 : xmlAddChild(document.root, server);
  }
  return document.data_source_server;
}

// Fills in a missing group id and start time in the caller's info, which therefore can't be const.
// Nothing is announced unless the column was added.
bool _qor_udm_datacolumn_add(QorUdmDocument& document, uint32_t dataset_id, uint32_t id,
                             uint32_t sibling, bool before, Info* info) {
  if (info->group_id == 0) info->group_id = qor_udm_document_id_next(document);
  if (info->start_time <= 0) info->start_time = qor::Clock::WholeSecondsSinceEpoch();

  Change change(document);
  Dataset* dataset = document.objects.Find<Dataset>(dataset_id);
  if (!dataset) {
    UDM_LOG(kLogError, "No dataset with id %d", dataset_id);
    return false;
  }
  const auto column = std::make_shared<Column>(id, dataset_id);
  column->group_id = info->group_id;
  column->vertex_id = info->vertex_id;
  // A calculated column gets a fresh source id whatever the info says. Other columns take the
  // caller's only if the mask names it, and otherwise keep the object's initial value.
  if (info->store_type == kQorUdmStoreCalculated)
    column->source_id = qor_udm_document_id_next(document);
  else if (info->mask & kQorUdmColumnSourceId)
    column->source_id = info->source_id;

  xmlNodePtr element = new_element(document.xml, Tag::DataColumn);
  if (!change.AddObject(column, element)) {
    // The element hangs in no tree yet, so nobody else would release it.
    release_element(document, element);
    return false;
  }
  // The order counts: children first, so that the element is complete when it enters the dataset,
  // and the cells last, because they are read from the text that add_children wrote.
  add_children(document, *column, *info);
  place(document, *dataset, element, sibling, before);
  column->ReadCells(is_text_type(info->data_type));
  {
    qor::MutexLock lock(column->cells_lock);
    column->modified = qor::Clock::WholeSecondsSinceEpoch();
  }
  change.BumpAge(*dataset);
  change.Emit(*dataset, kQorUdmSignalColumnAdded, dataset_id, id);
  return true;
}

// The order is that of the elements in the dataset, which place can make different from the order
// of ids. Elements without an object are left out, and an unknown dataset gives an empty list.
std::vector<const Column*> columns_in_order(const QorUdmDocument& document, uint32_t dataset_id) {
  std::vector<const Column*> columns;
  const Dataset* dataset = document.objects.Find<Dataset>(dataset_id);
  if (!dataset) return columns;
  for (const xmlNode* element : children(dataset->element, Tag::DataColumn))
    if (const QorUdmNode* column = object_of(element))
      columns.push_back(static_cast<const Column*>(column));
  return columns;
}

}  // namespace udm

// Releases what the info points to but not the info itself, so it suits one that lives on the
// stack.
void qor_udm_datacolumn_info_destroy(Info* info) {
  if (!info) return;
  // The texts go before the array that holds them. coefficient_count gives their number, so it
  // must still be the one that the array was made with.
  if (info->coefficient_placeholders) {
    for (uint32_t i = 0; i < info->coefficient_count; ++i)
      std::free(const_cast<char*>(info->coefficient_placeholders[i]));
  }
  release_members(info->name, info->units, info->match_tag, info->geo_role, info->geo_display,
                  info->dependent_column_ids, info->coefficients, info->coefficient_placeholders,
                  info->sensor_map_id, info->custom_equation, info->origin_name, info->origin_id);
}

// Only for an info that was itself allocated with malloc, as it is handed to free as well.
void qor_udm_datacolumn_info_free(Info* info) {
  qor_udm_datacolumn_info_destroy(info);
  std::free(info);
}

bool column_is_user_created(const Info* info) {
  if (!info) return false;
  switch (info->store_type) {
    case kQorUdmStoreSensor:
    case kQorUdmStoreEvent:
    case kQorUdmStoreTime:
      return false;
    case kQorUdmStoreCalculated:
      // The equations from 54 to 82 are those that the system sets up by itself.
      if (info->mask & kQorUdmColumnUserCreated)
        return info->equation_type < 54 || info->equation_type > 82;
      // Without the mask bit the caller's flag stands. With it the equation decides: 53 and 83
      // count as made by the user, 54 and 82 do not.
      return info->user_created;
    default:
      // Manual columns and user events end here, and so does any type without a case of its own.
      return true;
  }
}

uint32_t qor_udm_datacolumn_add(QorUdmDocumentId document, uint32_t dataset, Info* info) {
  return add_column(document, dataset, 0, false, info);
}

// Puts the column in front of the dataset's first column, or at the end if there is none.
uint32_t qor_udm_datacolumn_prepend(QorUdmDocumentId document, uint32_t dataset, Info* info) {
  return add_column(document, dataset, 0, true, info);
}

// Puts the column right after the sibling. If that isn't a column of this dataset, the new one
// goes to the end and its id is still returned.
uint32_t qor_udm_datacolumn_insert(QorUdmDocumentId document, uint32_t dataset, uint32_t sibling,
                                   Info* info) {
  return add_column(document, dataset, sibling, false, info);
}

bool qor_udm_datacolumn_remove(QorUdmDocumentId document_id, uint32_t id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  Change change(*document);
  const Column* column = document->objects.Find<Column>(id);
  if (!column) {
    UDM_LOG(kLogError, "No column with id %d", id);
    return false;
  }
  // Copied now, because the column may no longer exist once RemoveObject has run, and the signal
  // needs the dataset's id.
  const uint32_t dataset_id = column->parent_id;
  change.RemoveObject(id, kQorUdmNodeDatacolumn);
  if (Dataset* dataset = document->objects.Find<Dataset>(dataset_id))
    change.Emit(*dataset, kQorUdmSignalColumnRemoved, dataset_id, id);
  return true;
}

uint32_t qor_udm_datacolumn_count(QorUdmDocumentId document_id, uint32_t dataset) {
  const DocumentRef document = get_document(document_id);
  if (!document || dataset == 0) return 0;
  qor::ReaderLock lock(document->lock);
  return document->objects.CountOf(kQorUdmNodeDatacolumn, dataset);
}

// Counts from 0 in the order of the elements, not of the ids. The list is built anew on each call,
// so going through a large dataset this way takes quadratic time.
uint32_t qor_udm_datacolumn_get_nth(QorUdmDocumentId document_id, uint32_t dataset, uint32_t n) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  qor::ReaderLock lock(document->lock);
  const std::vector<const Column*> columns = columns_in_order(*document, dataset);
  if (n < columns.size()) return columns[n]->id;
  // Asking for a column of an empty or unknown dataset gives 0 without an entry in the log.
  if (!columns.empty()) {
    UDM_LOG(kLogError, "n %d is out of range, max %d", n, static_cast<int>(columns.size()) - 1);
  }
  return 0;
}

// Goes by rising id, not by position. With columns 4 and 9, 0 gives 4, 4 gives 9 and 9 gives 0,
// which ends the walk. `after` need not exist any more.
uint32_t qor_udm_datacolumn_next(QorUdmDocumentId document_id, uint32_t dataset, uint32_t after) {
  const DocumentRef document = get_document(document_id);
  if (!document || dataset == 0) return 0;
  qor::ReaderLock lock(document->lock);
  // The binary search depends on the objects being sorted by id.
  const auto* first = std::upper_bound(
      document->objects.begin(), document->objects.end(), after,
      [](uint32_t id, const ObjectIndex::Entry& object) { return id < object.id; });
  const auto* next = std::find_if(first, document->objects.end(), [&](const auto& object) {
    return object->type == kQorUdmNodeDatacolumn && object->parent_id == dataset;
  });
  return next != document->objects.end() ? next->id : 0;
}

bool qor_udm_datacolumn_get_info(QorUdmDocumentId document_id, uint32_t id, Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  // Read before the info is cleared below. A mask of 0 asks for all groups in the lower 32 bits.
  // Whatever the info pointed to is forgotten, not released, so the caller must have released it
  // already.
  const uint64_t wanted = info->mask ? info->mask : UINT32_MAX;
  constexpr uint64_t kOnlyIfPresent = kQorUdmColumnColor | kQorUdmColumnLastValue;
  *info = {};
  // The bits for color and last value are taken out and put back by get_color and get_cells_state
  // only if there is something to return.
  info->mask = (wanted & ~kOnlyIfPresent) | kQorUdmColumnSourceId;

  qor::ReaderLock lock(document->lock);
  const Column* column = document->objects.Find<Column>(id);
  if (!column) {
    UDM_LOG(kLogProgress, "Failed to find xml node for column %u", id);
    return false;
  }
  // The ids and the state of the cells are filled in whatever the mask asked for.
  info->dataset_id = column->parent_id;
  info->group_id = column->group_id;
  info->vertex_id = column->vertex_id;
  info->source_id = column->source_id;
  get_cells_state(*column, wanted, info);

  const xmlNode* element = column->element;
  for (std::span<const Field> fields :
       {std::span<const Field>(kNameFields), std::span<const Field>(kPrecisionFields),
        std::span<const Field>(kShownFields), std::span<const Field>(kErrorBarFields),
        std::span<const Field>(kSourceFields), std::span<const Field>(kOriginFields)})
    get_fields(element, info, fields, wanted);
  // Has no node of its own: it follows from whether a role was read, so it stays false when the
  // geo group was not asked for.
  info->has_geo = info->geo_role != nullptr;
  if (wanted & kQorUdmColumnDataType)
    info->data_type = static_cast<QorUdmColumnDataType>(get_tag_uint(element, Tag::ColumnDataType));
  if (wanted & kQorUdmColumnPrecision)
    info->significant_figures = !get_tag_bool(element, Tag::DataObjectPrecisionDecimal);
  if (wanted & kQorUdmColumnUserCreated)
    info->user_created = get_tag_bool(element, Tag::ColumnUserCreated);
  if (wanted & kQorUdmColumnColor) get_color(element, info);
  // The store type is found out for the calculated group too, since the step after this one
  // depends on it.
  if (wanted & (kQorUdmColumnStoreType | kQorUdmColumnCalculated))
    get_store_type(*document, *column, info);
  if ((wanted & kQorUdmColumnCalculated) && info->store_type == kQorUdmStoreCalculated &&
      !get_calculated_source(*document, *column, info)) {
    // What was gathered so far is released, so after false the caller must not use or release the
    // texts of the info.
    qor_udm_datacolumn_info_destroy(info);
    return false;
  }
  return true;
}

bool qor_udm_datacolumn_set_info(QorUdmDocumentId document_id, uint32_t id, const Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  if (info->mask == 0) {
    UDM_LOG(kLogError, "Valid mask must be set");
    return false;
  }
  // Refuses the whole call, so none of the other groups in the mask is written either.
  if (info->mask & kQorUdmColumnStoreType) {
    UDM_LOG(kLogError, "store_type is immutable");
    return false;
  }
  Change change(*document);
  Column* column = document->objects.Find<Column>(id);
  if (!column) {
    UDM_LOG(kLogError, "Failed to find xml node for column %u", id);
    return false;
  }
  // Stays 0 if nothing was written that listeners are told of, which includes a call that sets
  // only who made the column.
  uint64_t written = 0;
  const bool done = set_groups(*document, *column, *info, &written);
  if (!done) UDM_LOG(kLogError, "%s failed", __func__);
  // Looks at what was written and not at success: after a failure halfway, listeners still hear of
  // the groups that did change, while the caller gets false.
  if (written) {
    change.BumpAge(*column);
    change.Emit(*column, kQorUdmSignalColumnProperties, column->parent_id, id,
                static_cast<uint32_t>(written));
  } else if (done) {
    change.HideChange();  // who made a column is a property that nobody is told of
  }
  return done;
}

// The returned number is the one to hand to qor_udm_datacolumn_unregister_callback together with
// the same column.
uint32_t qor_udm_datacolumn_on_updated(QorUdmDocumentId document, uint32_t column,
                                       QorUdmCallback callback, void* user_data) {
  return object_register(document, column, kQorUdmNodeDatacolumn, kQorUdmSignalColumnUpdated,
                         callback, user_data);
}

// This is the signal that set_info emits, with the bits of the written groups as its last
// argument.
uint32_t qor_udm_datacolumn_on_properties(QorUdmDocumentId document, uint32_t column,
                                          QorUdmCallback callback, void* user_data) {
  return object_register(document, column, kQorUdmNodeDatacolumn, kQorUdmSignalColumnProperties,
                         callback, user_data);
}

void qor_udm_datacolumn_unregister_callback(QorUdmDocumentId document, uint32_t column,
                                            uint32_t callback_id) {
  object_unregister(document, column, kQorUdmNodeDatacolumn, callback_id);
}
