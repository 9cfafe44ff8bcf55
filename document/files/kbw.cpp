// Reads the imported JSON document format: a header and a table of contents, both JSON, then
// fragments of JSON at the places that the table names. A file is 8-bit text or UTF-16 throughout;
// all offsets and sizes in it count bytes.

#include <libxml/encoding.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/Column.h"
#include "document/internal/Document.h"
#include "document/internal/Graph.h"
#include "document/internal/Json.h"
#include "document/qor_udm.h"
#include "document/qor_udm_cells.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

// The header fills the first 1024 bytes however short its text is, the table of contents starts
// right after it, and the fragments follow that table.
constexpr uint32_t kHeaderSize = 1024;

// The order carries meaning: the values index kFragmentNames and Reader::fragments, loops from
// kDwMeta to kFragmentCount pass over the header and the table, and kbw_seed_id hands out ids in
// this order.
enum FragmentIndex {
  kHeader,
  kToc,
  kDwMeta,
  kDatasets,
  kColumns,
  kRawTraces,
  kDcSettings,
  kDsMeta,
  kSparklines,
  kGraphPrefs,
  kViewPrefs,
  kViewName,
  kFragmentCount,
};

// Except for the first two, which serve the log, these are the keys that the table of contents is
// searched for. They have to stay in step with FragmentIndex.
constexpr std::array<const char*, kFragmentCount> kFragmentNames = {
    "header",
    "toc",
    "dw-meta",
    "datasets",
    "columns",
    "rawTraces",
    "dc-settings",
    "ds-meta",
    "experiment-sparklines",
    "graphprefsmanager",
    "viewprefs",
    "viewname",
};

// A value in a fragment; one that isn't there is empty and has no members.
struct Value {
  // Both pointers lead into a Fragment of the Reader, so a Value is cheap to copy but must not
  // outlive that fragment.
  const char* text = nullptr;
  const JsonToken* token = nullptr;

  explicit operator bool() const { return token != nullptr; }
  bool Is(JsonTokenType type) const { return token != nullptr && token->type == type; }
  uint32_t Size() const { return token != nullptr ? token->size : 0; }
  uint32_t Type() const { return token != nullptr ? token->type : 0; }

  // Gives an empty Value for anything but an object, so lookups can be chained:
  // params["triggering"] needs no check that params exists.
  Value operator[](const char* name) const {
    if (!Is(kJsonObject)) return {};
    return {text, json_object_property(text, token, name)};
  }
  // NaN for a member that is missing, null or in quotes.
  double Number(const char* name) const {
    return json_object_property_as_double(text, token, name);
  }
  bool Flag(const char* name) const { return json_object_property_as_bool(text, token, name); }
  std::string_view Raw() const { return json_text(text, token); }
  bool IsNull() const { return Is(kJsonPrimitive) && Raw() == "null"; }

  // A string member's text with its escapes decoded; nothing when there is none.
  std::optional<std::string> Text(const char* name) const {
    const Value member = (*this)[name];
    if (!member || member.IsNull()) return std::nullopt;
    if (!member.Is(kJsonString)) {
      UDM_LOG(kLogError, "string must be either string");
      return std::nullopt;
    }
    return decode_json_string(member.Raw());
  }

  // Empty for anything but an array, which lets the handlers log a wrong type and still go on to
  // their loop, which then has no rounds.
  std::vector<Value> Elements() const {
    std::vector<Value> elements;
    if (!Is(kJsonArray)) return elements;
    elements.reserve(token->size);
    for (const JsonToken* element : JsonChildren(token)) elements.push_back({text, element});
    return elements;
  }
};

// One parsed stretch of the file. text may view converted, and Values point into text and tokens,
// so a filled fragment has to stay where it is: a copy's text would still view the original's
// string.
struct Fragment {
  std::string converted;  // from UTF-16; empty for 8-bit text, which is read in place
  std::string_view text;
  std::vector<JsonToken> tokens;

  // The first token is the outermost value; without tokens the fragment reads as a missing one.
  Value Root() const { return tokens.empty() ? Value{} : Value{text.data(), tokens.data()}; }
};

// An object of the file and the id that it has in the document.
struct IdEntry {
  // Stays 0 until kbw_doc_id_to_udm gives the object a number.
  uint32_t id = 0;
  // Set by add_column from pureName and searched by kbw_id_node_for_name.
  std::optional<std::string> name;
};

// State of one import. The handlers find their fragments in it and share ids, through which a
// column and a graph that name the same object arrive at the same id.
struct Reader {
  QorUdmDocument& document;
  std::string_view input;
  uint32_t unit;  // bytes in a character: offsets are cut to whole ones
  std::array<Fragment, kFragmentCount> fragments = {};
  // The prefix keeps the kinds apart: data set 5 is under DS5 and column 5 under COL5.
  std::map<std::string, IdEntry> ids = {};  // by the kind's prefix and the file's id

  Value Root(FragmentIndex index) const { return fragments[index].Root(); }
};

// The pointer belongs to the optional, which has to live until the record that holds the pointer
// has been used.
const char* text_or_null(const std::optional<std::string>& text) {
  return text ? text->c_str() : nullptr;
}

uint32_t to_size(double number) {
  return qor::SaturateCast<uint32_t>(number);
}

// ---- Fragments ----

bool convert_frag(std::string_view bytes, Fragment* fragment) {
  // The tokenizer works on 8-bit characters, so the text is appended to converted as UTF-8, piece
  // by piece.
  xmlCharEncodingHandlerPtr decoder = xmlFindCharEncodingHandler("UTF-16LE");
  if (decoder == nullptr || decoder->input == nullptr) {
    UDM_LOG(kLogError, "libxml is missing UTF-16 decoder");
    return false;
  }
  // The decoder counts in int, so it gets the text in pieces that never part a pair.
  constexpr size_t kPiece = size_t{1} << 24;
  std::string& out = fragment->converted;
  while (!bytes.empty()) {
    int in_length = static_cast<int>(std::min(bytes.size(), kPiece));
    // Two bytes of UTF-16 become at most three of UTF-8, so twice the input is room enough: 1000
    // bytes need no more than 1500 and get 2016.
    int out_length = in_length * 2 + 16;
    const size_t used = out.size();
    out.resize(used + static_cast<size_t>(out_length));
    const int result =
        decoder->input(reinterpret_cast<unsigned char*>(out.data() + used), &out_length,
                       reinterpret_cast<const unsigned char*>(bytes.data()), &in_length);
    // The decoder has set out_length to the bytes that it wrote and in_length to those that it
    // used. The surplus room is cut off here, and input that it left over starts the next round.
    out.resize(used + static_cast<size_t>(std::max(out_length, 0)));
    // A round that uses no input would repeat for ever, so it counts as a failure.
    if (result < 0 || in_length <= 0) {
      UDM_LOG(kLogError, "decoding UTF-16 failed");
      return false;
    }
    bytes.remove_prefix(static_cast<size_t>(in_length));
  }
  // Set last, since growing converted can move its buffer.
  fragment->text = out;
  return !out.empty();
}

// Splits a stretch of the file into tokens. What the file doesn't have is not read: a stretch that
// reaches past the end is cut there.
bool kbw_parse_json_frag(Reader& reader, FragmentIndex index, uint64_t start, uint64_t length) {
  Fragment& fragment = reader.fragments[index];
  // start is cut first, so that the subtraction below can't wrap. With 5000 bytes of input, a
  // start of 4800 and a length of 500 leave 200 bytes.
  start = std::min<uint64_t>(start, reader.input.size());
  length = std::min<uint64_t>(length, reader.input.size() - start);
  const std::string_view bytes = reader.input.substr(start, length / reader.unit * reader.unit);
  fragment.text = bytes;
  if (reader.unit == 2 && !convert_frag(bytes, &fragment)) return false;

  const int count = tokenize_json(fragment.text, &fragment.tokens);
  if (count > 0) return true;
  // Without tokens Root() is empty, so the handlers treat the fragment as missing.
  fragment.tokens.clear();
  if (count < 0) {
    UDM_LOG(kLogError, "Failed to parse KBW fragment.");
  } else {
    UDM_LOG(kLogError, "KBW fragment has no content.");
  }
  constexpr size_t kMostShown = 200;
  UDM_LOG(kLogProgress, "res %d, frag %s: '%.*s'", count, kFragmentNames[index],
          static_cast<int>(std::min(fragment.text.size(), kMostShown)), fragment.text.data());
  return false;
}

// Whether a fragment is a list, or an empty value in the place of one.
bool is_list(const Value& root) {
  // A fragment that couldn't be parsed has an empty root and fails all three tests.
  return root.Is(kJsonArray) || root.IsNull() || (root.Is(kJsonObject) && root.Size() == 0);
}

// False when the file has data sets or columns that can't be read: without them it would open as an
// experiment that never had any. Other fragments that can't be read are left out.
bool kbw_handle_toc(Reader& reader, uint64_t toc_size) {
  UDM_LOG(kLogProgress, "PARSING TOC (size %u)", static_cast<uint32_t>(toc_size));
  const auto whole_units = [&](uint64_t bytes) { return bytes / reader.unit * reader.unit; };
  // Offsets in the table count from the table's end. A UTF-16 file with a tocSize of 301 has its
  // table cut to 300 bytes and its base at 1324; an offset of 101 then leads to 1424.
  const uint64_t base = kHeaderSize + whole_units(toc_size);
  for (int i = kDwMeta; i < kFragmentCount; ++i) {
    const char* name = kFragmentNames[i];
    const Value entry = reader.Root(kToc)[name];
    if (!entry) {
      UDM_LOG(kLogError, "fragment '%s' not in TOC", name);
      continue;
    }
    const uint32_t offset = to_size(entry.Number("offset"));
    const uint32_t size = to_size(entry.Number("size"));
    // A size of 0, or of a single byte in UTF-16, means that the file has no such fragment. That
    // doesn't fail the import, not even for data sets and columns.
    if (whole_units(size) == 0) {
      UDM_LOG(kLogProgress, "No fragment '%s' found in TOC", name);
      continue;
    }
    UDM_LOG(kLogProgress, "Fragment '%s' at offset %u, size %u", name, offset, size);
    if (!kbw_parse_json_frag(reader, static_cast<FragmentIndex>(i), base + whole_units(offset),
                             size)) {
      UDM_LOG(kLogError, "Failed to parse fragment '%s'!", name);
    }
    // Reached only for fragments to which the table gives a size. Unreadable data sets or columns
    // end the import here, before anything has been added to the document.
    if ((i == kDatasets || i == kColumns) && !is_list(reader.fragments[i].Root())) return false;
  }
  return true;
}

// ---- Ids ----

// The document's id for an object of the file; a new one when it is asked for the first time.
uint32_t kbw_doc_id_to_udm(Reader& reader, const std::string& key) {
  // The lookup inserts an entry with id 0 for a new key, which then gets the document's next id.
  IdEntry& entry = reader.ids[key];
  if (entry.id == 0) entry.id = qor_udm_document_id_next(reader.document);
  return entry.id;
}

// An id is a string or a number; "5" and 5 are the same.
std::string id_text(const Value& value) {
  // The text as written is the key, so 5 and 5.0 are different ids. An empty result means that
  // there is no id.
  if (!value || value.IsNull()) return {};
  if (!value.Is(kJsonString) && !value.Is(kJsonPrimitive)) {
    UDM_LOG(kLogError, "string id must be either string or number");
    return {};
  }
  return std::string(value.Raw());
}

uint32_t to_udm_id(Reader& reader, const Value& value, const char* prefix) {
  const std::string id = id_text(value);
  // 0 stands for no id, and no entry is made for it.
  return id.empty() ? 0 : kbw_doc_id_to_udm(reader, prefix + id);
}

// A lookup can create: asking for an id that hasn't come up before gives it a new number, even if
// no such object is added later.
uint32_t kbw_doc_property_as_id(Reader& reader, const Value& object, const char* name,
                                const char* prefix) {
  return to_udm_id(reader, object[name], prefix);
}

// Goes through ids in key order and returns the first entry with that name; entries without a name
// don't match. Names come from add_column, so this finds nothing before the columns have been
// handled.
const IdEntry* kbw_id_node_for_name(const Reader& reader, const std::string& name) {
  for (const auto& [key, entry] : reader.ids) {
    if (entry.name == name) return &entry;
  }
  return nullptr;
}

// Gives ids to all objects of the file in the order in which it names them.
void kbw_seed_id(Reader& reader) {
  uint32_t highest = 0;
  // Registers one member as an id and keeps the highest number. An object without the member gives
  // 0 and changes nothing.
  const auto map = [&](const Value& object, const char* name, const char* prefix) {
    const uint32_t id = kbw_doc_property_as_id(reader, object, name, prefix);
    highest = std::max(highest, id);
    return id;
  };
  for (int i = kDwMeta; i < kFragmentCount; ++i) {
    const Fragment& fragment = reader.fragments[i];
    UDM_LOG(kLogProgress, "frag '%s' has %zu tokens", kFragmentNames[i], fragment.tokens.size());
    // The flat token list is walked, so objects at any depth are looked at, in the order of the
    // text.
    for (const JsonToken& token : fragment.tokens) {
      if (token.type != kJsonObject) continue;
      const Value object = {fragment.text.data(), &token};
      if (i == kDatasets) map(object, "id", "DS");
      if (i == kColumns) {
        map(object, "id", "COL");
        map(object, "groupID", "GROUP");
      }
      if (i == kViewPrefs) {
        if (map(object, "id", "GRAPHS") == 0) map(object, "position", "GRAPHS");
        map(object, "id", "MTR");
      }
      map(object, "meterId", "MTR");
      map(object, "sensorId", "SEN");
    }
  }
  UDM_LOG(kLogProgress, "Max id attribute is %u", highest);
  qor_udm_document_id_try(reader.document, highest + 50);
}

// ---- Settings ----

void kbw_handle_dw_meta(Reader& reader) {
  // Checks and logs only; the import goes on whatever this finds. The lookup gives
  // currentDataSetID an entry in ids if seeding made none.
  const Value root = reader.Root(kDwMeta);
  if (!root) {
    UDM_LOG(kLogError, "KBW document does not contain any dw-meta");
  } else if (!root.Is(kJsonObject)) {
    UDM_LOG(kLogError, "dw-meta should be an object, but got %u", root.Type());
  } else if (kbw_doc_property_as_id(reader, root, "currentDataSetID", "DS") == 0) {
    UDM_LOG(kLogError, "No currentDataSetID in document");
  }
}

// Turns the state's name into the number that the brain record holds. A missing or unknown name
// gives 0, the same as time-based, so such settings get their timing read as well.
uint32_t collection_mode(const Value& settings) {
  const std::optional<std::string> name = settings.Text("stateName");
  if (!name || *name == "time-based") return 0;
  if (*name == "events-with-entry") return 1;
  if (*name == "selected-events") return 2;
  UDM_LOG(kLogError, "Unsupported collection mode '%s'", name->c_str());
  return 0;
}

void kbw_handle_dc_settings(Reader& reader) {
  const Value root = reader.Root(kDcSettings);
  if (!root) {
    UDM_LOG(kLogError, "KBW document does not contain any dc-settings");
    return;
  }
  if (!root.Is(kJsonObject)) {
    UDM_LOG(kLogError, "dc-settings should be an object, but got %u", root.Type());
    return;
  }
  _QorUdmMBLBrainInfo info;
  info.collection_mode = collection_mode(root);
  // Starts with the mode and gains a flag for each further group of fields that is filled in
  // below.
  info.mask = kQorUdmBrainMode;

  const Value params = root["stateParams"];
  if (params.Is(kJsonObject) && info.collection_mode == 0) {
    info.mask |= kQorUdmBrainTiming;
    info.max_duration = params.Number("duration");
    info.delta_t = params.Number("delta");
    info.repeat = params.Flag("continuous");
    // Without a unit the record keeps its own, milliseconds.
    if (const std::optional<std::string> units = params.Text("units")) {
      info.time_unit = kQorUdmTimeUnitSeconds;
      if (*units != "s") UDM_LOG(kLogError, "unsupported time unit '%s'", units->c_str());
    }
  }
  // The trigger is read in any mode, unlike the timing above. Without stateParams it is empty and
  // the block is skipped.
  const Value trigger = params["triggering"];
  if (trigger.Is(kJsonObject)) {
    info.mask |= kQorUdmBrainTrigger;
    info.trigger_enabled = trigger.Flag("enabled");
    const double slope = trigger.Number("slope");
    // A slope of 1, or none at all, gives type 0; another one, such as -1, gives type 1.
    info.trigger_type = !std::isnan(slope) && slope != 1.0;
    info.trigger_value = trigger.Number("threshold");
    const double prestore = trigger.Number("prestore");
    if (std::isnan(prestore)) UDM_LOG(kLogError, "Failed to retrieve prestore value");
    info.pre_trigger_data = to_size(prestore);
  }
  if (!qor_udm_mbl_brain_set_info(reader.document.id, &info)) {
    UDM_LOG(kLogError, "Failed to set MBL brain");
  }
}

// ---- Data ----

void kbw_handle_datasets(Reader& reader) {
  // The data sets are collected first and added in the order of their positions, which need not be
  // the order of the file.
  const Value root = reader.Root(kDatasets);
  if (root.Size() == 0) {
    UDM_LOG(kLogError, "KBW document does not contain any datasets");
    return;
  }
  UDM_LOG(kLogProgress, "Processing datasets");
  // Owns the name until the data set has been added, because the info record takes a bare pointer
  // to it.
  struct Entry {
    uint32_t id;
    int32_t position;
    std::optional<std::string> name;
  };
  std::vector<Entry> entries;
  for (const Value& dataset : root.Elements()) {
    const uint32_t id = kbw_doc_property_as_id(reader, dataset, "id", "DS");
    if (id == 0) {
      UDM_LOG(kLogError, "Failed to retrive dataset id");
      continue;
    }
    UDM_LOG(kLogProgress, "Dataset id is %u", id);
    const double position = dataset.Number("position");
    if (std::isnan(position)) UDM_LOG(kLogError, "Failed to retrive dataset position");
    // A missing position becomes the largest one and sorts last: positions 2, none and 1 end up as
    // 1, 2, none.
    entries.push_back({id,
                       std::isnan(position) ? std::numeric_limits<int32_t>::max()
                                            : qor::SaturateCast<int32_t>(position),
                       dataset.Text("name")});
  }
  // Stable, so data sets with equal positions keep the order of the file.
  std::stable_sort(entries.begin(), entries.end(),
                   [](const Entry& a, const Entry& b) { return a.position < b.position; });
  for (const Entry& entry : entries) {
    _QorUdmDatasetInfo info;
    info.name = text_or_null(entry.name);
    if (!_qor_udm_dataset_add(reader.document, entry.id, info)) {
      UDM_LOG(kLogError, "Failed to add dataset with id %u", entry.id);
    }
  }
}

// A missing or unknown type counts as manual.
QorUdmStoreType store_type(const Value& column) {
  constexpr std::pair<std::string_view, QorUdmStoreType> kTypes[] = {
      {"time", kQorUdmStoreTime},
      {"sensor", kQorUdmStoreSensor},
      {"manual", kQorUdmStoreManual},
      {"event", kQorUdmStoreEvent},
      {"calculated", kQorUdmStoreCalculated},
      {"wavelength", kQorUdmStoreWavelength},
  };
  const std::optional<std::string> name = column.Text("type");
  for (const auto& [text, type] : kTypes) {
    if (name == text) return type;
  }
  return kQorUdmStoreManual;
}

// A number as a cell. A missing value (null, or an empty text) is an empty cell, so that a gap
// doesn't turn into a measurement.
double to_cell(const Value& value, bool strings_are_numbers) {
  constexpr double kEmpty = std::numeric_limits<double>::quiet_NaN();
  // A quoted number is taken only where the caller allows it: "1.5" is 1.5 in an object of values
  // but an empty cell in an array.
  const bool is_number = value.Is(kJsonPrimitive) || (value.Is(kJsonString) && strings_are_numbers);
  if (!is_number) {
    UDM_LOG(kLogError, "value must be a primitive type");
    return kEmpty;
  }
  return value.IsNull() || value.Raw().empty() ? kEmpty : qor::ParseDouble(value.Raw());
}

// Values come as an array or as an object whose members are the cells. The key names of an object
// aren't used: rows follow the order of the text, so {"0":"1.5","1":""} gives 1.5 and then an
// empty cell.
void add_cells(Reader& reader, uint32_t column, const Value& values) {
  std::vector<double> cells;
  cells.reserve(values.Size());
  if (values.Is(kJsonArray)) {
    for (const JsonToken* element : JsonChildren(values.token)) {
      cells.push_back(to_cell({values.text, element}, false));
    }
  } else if (values.Is(kJsonObject)) {
    for (const JsonToken* key : JsonChildren(values.token)) {
      // A key without a value still yields an empty cell, which keeps the later rows in their
      // places.
      cells.push_back(to_cell({values.text, key->size > 0 ? key + 1 : nullptr}, true));
    }
  } else {
    UDM_LOG(kLogProgress, "Failed to get values.");
    return;
  }
  if (!PinnedColumn(reader.document.id, column).Append(cells, nullptr, false)) {
    UDM_LOG(kLogError, "Failed to add %zu rows to column %u", cells.size(), column);
  }
}

void add_sensor(Reader& reader, uint32_t column_id, const Value& column,
                const std::optional<std::string>& name) {
  // Number gives NaN for a quoted, null or missing sensorId, so a sensor is made only for an id
  // that is written as a number.
  if (std::isnan(column.Number("sensorId"))) return;
  const uint32_t sensor_id = kbw_doc_property_as_id(reader, column, "sensorId", "SEN");
  // The name falls back from nameId to pureName and then to the column's own name.
  std::optional<std::string> id_name = column.Text("nameId");
  if (!id_name) id_name = column.Text("pureName");
  if (!id_name) id_name = name;
  _QorUdmSensorInfo info;
  info.sensor_id = sensor_id;
  info.column_id = column_id;
  info.id_name = text_or_null(id_name);
  if (!_qor_udm_sensor_add(reader.document, sensor_id, info)) {
    UDM_LOG(kLogError, "Failed to add sensor %u for column %u", sensor_id, column_id);
  }
}

void add_column(Reader& reader, const Value& column) {
  // Kept as text, because the entry in ids is looked up by it again once the column has been
  // added.
  const std::string id = id_text(column["id"]);
  const uint32_t column_id = to_udm_id(reader, column["id"], "COL");
  if (column_id == 0) {
    UDM_LOG(kLogError, "Failed to retrive column id");
    return;
  }
  const uint32_t dataset_id = kbw_doc_property_as_id(reader, column, "setID", "DS");
  if (dataset_id == 0) {
    UDM_LOG(kLogError, "Failed to retrive column's dataset id");
    return;
  }

  // These strings, and dependent_columns below, have to live until _qor_udm_datacolumn_add
  // returns, as info only points to them.
  const std::optional<std::string> name = column.Text("name");
  const std::optional<std::string> units = column.Text("units");
  _QorUdmDatacolumnInfo info;
  info.group_id = kbw_doc_property_as_id(reader, column, "groupID", "GROUP");
  info.name = text_or_null(name);
  info.units = text_or_null(units);
  info.show_live_readout = column.Flag("metered");
  const double position = column.Number("position");
  // A signed position goes into an unsigned field: -1 becomes 4294967295, and a missing one
  // becomes the smallest int32_t, stored as 2147483648.
  info.event_index =
      static_cast<uint32_t>(std::isnan(position) ? std::numeric_limits<int32_t>::min()
                                                 : qor::SaturateCast<int32_t>(position));
  const std::optional<std::string> color = column.Text("preferredColor");
  if (color && qor_udm_color_from_css_string(&info.color, color->c_str())) {
    info.mask |= kQorUdmColumnColor;
    const auto byte = [](double component) { return qor::SaturateCast<int32_t>(component * 255); };
    UDM_LOG(kLogProgress, "got color %d, %d, %d / %d", byte(info.color.red), byte(info.color.green),
            byte(info.color.blue), byte(info.color.alpha));
  }
  if (const std::optional<std::string> format = column.Text("formatStr")) {
    _QorUdmPrecision precision;
    if (!qor_udm_precision_from_str(&precision, format->c_str())) {
      UDM_LOG(kLogProgress, "Failed to parse formatStr '%s'", format->c_str());
    }
    info.precision_digits = precision.digits;
    info.significant_figures = precision.significant_figures;
    info.force_scientific = precision.scientific;
  }
  std::vector<uint32_t> dependent_columns;
  for (const Value& dependent : column["dependentColumns"].Elements()) {
    // A dependent column may come later in the file; it gets the same id when its own turn comes.
    // An entry without a readable id stays in the list as 0.
    dependent_columns.push_back(to_udm_id(reader, dependent, "COL"));
  }
  info.dependent_column_count = static_cast<uint32_t>(dependent_columns.size());
  info.dependent_column_ids = dependent_columns.data();
  info.store_type = store_type(column);

  UDM_LOG(kLogProgress, "Adding column id %u to dataset_id %u", column_id, dataset_id);
  if (!_qor_udm_datacolumn_add(reader.document, dataset_id, column_id, 0, false, &info)) {
    UDM_LOG(kLogError, "Failed to add column id %u to dataset_id %u", column_id, dataset_id);
    return;
  }
  // The name is recorded once the add has succeeded, so a raw trace isn't matched to a column that
  // failed to get into the document.
  if (std::optional<std::string> pure_name = column.Text("pureName")) {
    reader.ids["COL" + id].name = std::move(pure_name);
  }
  // The column has to exist by now: the sensor refers to it by id, and the cells are appended to
  // it.
  if (info.store_type == kQorUdmStoreSensor) add_sensor(reader, column_id, column, name);
  add_cells(reader, column_id, column["values"]);
}

void kbw_handle_columns(Reader& reader) {
  const Value root = reader.Root(kColumns);
  if (root.Size() == 0) UDM_LOG(kLogError, "KBW document does not contain any columns");
  for (const Value& column : root.Elements()) add_column(reader, column);
}

// ---- Raw traces: curves that were drawn by hand, each in a data set of its own ----

// The columns of the data that a drawn curve was matched against lend it names and groups.
struct MatchedColumns {
  _QorUdmDatacolumnInfo base;
  _QorUdmDatacolumnInfo trace;
  // Frees what the two records own. The struct must not be copied, since both copies would then
  // destroy the same contents.
  ~MatchedColumns() {
    qor_udm_datacolumn_info_destroy(&base);
    qor_udm_datacolumn_info_destroy(&trace);
  }
};

void find_matched_columns(const Reader& reader, const std::string& match_type,
                          MatchedColumns* matched) {
  // match_type is the pureName of a column. That column becomes trace, and the first column of the
  // same data set with another group becomes base. If the search fails, the records keep what they
  // have, and the new columns get no names from it.
  const IdEntry* match = kbw_id_node_for_name(reader, match_type);
  if (match == nullptr) {
    UDM_LOG(kLogError, "could not locate match column '%s'", match_type.c_str());
    return;
  }
  const QorUdmDocumentId document = reader.document.id;
  matched->trace.mask = kQorUdmColumnName;
  if (!qor_udm_datacolumn_get_info(document, match->id, &matched->trace)) {
    UDM_LOG(kLogError, "could not locate associated column %u", match->id);
    return;
  }
  const uint32_t dataset = matched->trace.dataset_id;
  const uint32_t count = qor_udm_datacolumn_count(document, dataset);
  for (uint32_t i = 0; i < count; ++i) {
    _QorUdmDatacolumnInfo info;
    info.mask = kQorUdmColumnName;
    const uint32_t column = qor_udm_datacolumn_get_nth(document, dataset, i);
    const bool found = qor_udm_datacolumn_get_info(document, column, &info);
    if (found && info.group_id != matched->trace.group_id) {
      // info passes into matched, whose destructor takes care of it from now on. The break skips
      // the destroy below, which ends the rounds without a match.
      matched->base = info;
      break;
    }
    qor_udm_datacolumn_info_destroy(&info);
  }
  UDM_LOG(kLogProgress, "graph match base col group %u, trace col group %u", matched->base.group_id,
          matched->trace.group_id);
}

// info comes by value, so the x and the y column start from the same record. The name is borrowed
// from matched, which has to outlive the call.
uint32_t add_trace_column(const Reader& reader, uint32_t dataset, _QorUdmDatacolumnInfo info,
                          const _QorUdmDatacolumnInfo& matched) {
  info.group_id = matched.group_id;
  info.name = matched.name;
  if (info.name != nullptr) info.mask |= kQorUdmColumnName;
  return qor_udm_datacolumn_add(reader.document.id, dataset, &info);
}

void add_trace_points(const Reader& reader, uint32_t x_column, uint32_t y_column,
                      const Value& points) {
  std::vector<double> x;
  std::vector<double> y;
  for (const Value& point : points.Elements()) {
    // A bad point is left out whole, so x and y keep equal lengths: [[0,1],[2],[3,4]] gives x 0, 3
    // and y 1, 4.
    if (!point.Is(kJsonArray) || point.Size() != 2) {
      UDM_LOG(kLogError, "invalid point entry in raw trace points array");
      continue;
    }
    const std::vector<Value> coordinates = point.Elements();
    x.push_back(to_cell(coordinates[0], false));
    y.push_back(to_cell(coordinates[1], false));
  }
  if (!PinnedColumn(reader.document.id, x_column).Append(x, nullptr, false) ||
      !PinnedColumn(reader.document.id, y_column).Append(y, nullptr, false)) {
    UDM_LOG(kLogError, "Failed to add values to raw trace column");
  }
}

// Makes a data set with an x and a y column for one curve. A trace without an id, a known type or
// points is turned down before the data set is made, so it leaves no empty one behind.
void add_raw_trace(Reader& reader, const Value& trace) {
  if (!trace.Is(kJsonObject)) {
    UDM_LOG(kLogError, "raw trace should be an object");
    return;
  }
  // The id serves as a check here; the data set gets its own from qor_udm_dataset_add.
  if (kbw_doc_property_as_id(reader, trace, "id", "RT") == 0) {
    UDM_LOG(kLogError, "raw trace does not have an id");
    return;
  }
  const std::optional<std::string> type = trace.Text("type");
  if (!type) {
    UDM_LOG(kLogError, "raw trace does not have type");
    return;
  }
  _QorUdmDatasetInfo dataset_info;
  if (*type == "graph-match") {
    dataset_info.kind = kQorUdmDatasetGraphMatch;
  } else if (*type == "prediction") {
    dataset_info.kind = kQorUdmDatasetPrediction;
  } else {
    UDM_LOG(kLogError, "unhandled raw trace type '%s'", type->c_str());
    return;
  }
  const Value points = trace["points"];
  if (!points.Is(kJsonArray) || points.Size() == 0) {
    UDM_LOG(kLogError, "raw trace does not have valid points array");
    return;
  }
  const std::optional<std::string> name = trace.Text("name");
  dataset_info.name = text_or_null(name);
  const uint32_t dataset = qor_udm_dataset_add(reader.document.id, &dataset_info);
  if (dataset == 0) {
    UDM_LOG(kLogError, "Failed to create raw trace dataset");
    return;
  }

  _QorUdmDatacolumnInfo info;
  info.store_type = kQorUdmStoreManual;
  info.mask = kQorUdmColumnDataType | kQorUdmColumnStoreType;
  const std::optional<std::string> color = trace.Text("color");
  if (color && qor_udm_color_from_css_string(&info.color, color->c_str())) {
    info.mask |= kQorUdmColumnColor;
  }
  MatchedColumns matched;
  const std::optional<std::string> match_type = trace.Text("matchType");
  // A prediction, or a match without matchType, keeps the default records, so its columns stay
  // unnamed.
  if (dataset_info.kind == kQorUdmDatasetGraphMatch && match_type) {
    find_matched_columns(reader, *match_type, &matched);
  }
  // x takes its name and group from base, y from trace.
  const uint32_t x_column = add_trace_column(reader, dataset, info, matched.base);
  const uint32_t y_column = add_trace_column(reader, dataset, info, matched.trace);
  if (x_column == 0 || y_column == 0) {
    UDM_LOG(kLogError, "Failed to create columns for raw trace dataset");
    return;
  }
  add_trace_points(reader, x_column, y_column, points);
}

// Has to run after kbw_handle_columns, which stores the names that the matching searches. Raw
// traces are optional, so their absence is logged as progress and not as an error.
void kbw_handle_raw_traces(Reader& reader) {
  const Value root = reader.Root(kRawTraces);
  if (root.Size() == 0) {
    UDM_LOG(kLogProgress, "KBW document does not contain raw traces");
  } else if (!root.Is(kJsonArray)) {
    UDM_LOG(kLogError, "raw traces should be an array, got %u", root.Type());
  }
  for (const Value& trace : root.Elements()) add_raw_trace(reader, trace);
}

// ---- Meters ----

// The column that a meter shows: tied to it by the meter's id, by the sensor or by the name.
uint32_t column_of_meter(Reader& reader, const Value& meter, uint32_t meter_id) {
  // Takes the first column in file order for which one of the three ties holds; a tie by meter id
  // further down doesn't go before an earlier tie by name.
  const uint32_t sensor_id = kbw_doc_property_as_id(reader, meter, "sensorId", "SEN");
  const std::optional<std::string> name = meter.Text("name");
  for (const Value& column : reader.Root(kColumns).Elements()) {
    const uint32_t column_sensor = kbw_doc_property_as_id(reader, column, "sensorId", "SEN");
    // Two missing values must not count as a tie. The caller makes sure that meter_id isn't 0;
    // sensor_id and name are tested here, since two zeros or two empty optionals compare equal.
    const bool matches = kbw_doc_property_as_id(reader, column, "meterId", "MTR") == meter_id ||
                         (sensor_id != 0 && column_sensor == sensor_id) ||
                         (name && column.Text("pureName") == name);
    if (matches) return kbw_doc_property_as_id(reader, column, "id", "COL");
  }
  return 0;
}

void kbw_handle_meters(Reader& reader) {
  const Value root = reader.Root(kViewPrefs);
  if (root.Size() == 0) {
    UDM_LOG(kLogError, "KBW document does not contain viewprefs");
    return;
  }
  if (reader.Root(kColumns).Size() == 0) {
    UDM_LOG(kLogError, "KBW document does not contain any columns");
    return;
  }
  const Value meters = root["meters"];
  if (!meters) {
    UDM_LOG(kLogProgress, "No meters found");
  } else if (!meters.Is(kJsonArray)) {
    UDM_LOG(kLogError, "Meters should be an array");
  }
  for (const Value& meter : meters.Elements()) {
    uint32_t meter_id = kbw_doc_property_as_id(reader, meter, "meterId", "MTR");
    // Without a meterId the position serves as one: position 2 is looked up under MTR2, like a
    // meterId of 2.
    if (meter_id == 0) meter_id = kbw_doc_property_as_id(reader, meter, "position", "MTR");
    if (meter_id == 0) {
      UDM_LOG(kLogProgress, "Failed to retrieve meter id");
      continue;
    }
    _QorUdmMeterInfo info;
    info.column_id = column_of_meter(reader, meter, meter_id);
    if (info.column_id == 0) {
      UDM_LOG(kLogError, "did not find column for meter_id %u", meter_id);
      continue;
    }
    UDM_LOG(kLogProgress, "Found column id %u for meter id %u", info.column_id, meter_id);
    if (!_qor_udm_page_meter_add(reader.document, meter_id, &info)) {
      UDM_LOG(kLogError, "Failed to add meter with id %u", meter_id);
    }
  }
}

// ---- Graphs ----

QorUdmEqType kbw_udm_fit_type(const std::string& name) {
  constexpr std::pair<std::string_view, int> kTypes[] = {
      {"LINEAR", 6},  {"PROPORTIONAL", 3},     {"QUADRATIC", 7},         {"POWER", 10},
      {"INVERSE", 5}, {"INVERSE_SQUARED", 12}, {"NATURAL_EXPONENT", 24}, {"NATURAL_LOG", 20},
      {"SINE", 32},   {"COSINE", 33},          {"COSINE_SQUARED", 34},
  };
  // An empty name and NONE both mean that there is no fit and aren't logged; an unknown name gives
  // the same result with a log line.
  if (name.empty() || name == "NONE") return kQorUdmEqNone;
  for (const auto& [text, type] : kTypes) {
    if (name == text) return static_cast<QorUdmEqType>(type);
  }
  UDM_LOG(kLogError, "Unsupported KBW fit type %s", name.c_str());
  return kQorUdmEqNone;
}

// Leaves the caller's values alone when the range isn't an object. Within an object, a missing
// bound becomes NaN.
void read_range(const Value& range, double* min, double* max) {
  if (!range.Is(kJsonObject)) return;
  *min = range.Number("min");
  *max = range.Number("max");
}

// Statistics and fits over a part of the graph's first trace.
void add_selection(Reader& reader, uint32_t graph_id, uint32_t base_column, uint32_t trace_column,
                   const Value& selection) {
  if (!selection.Is(kJsonObject)) {
    UDM_LOG(kLogError, "selection should be an object");
    return;
  }
  // id_text serves as a plain reader of text here: a missing or null fitType gives an empty string
  // and so no fit.
  const QorUdmEqType fit_type = kbw_udm_fit_type(id_text(selection["fitType"]));
  double min = 0;
  double max = 0;
  read_range(selection["range"], &min, &max);

  // Statistics and the fit are independent: a selection can ask for one, both or neither, and they
  // share the range.
  if (selection.Flag("statsEnabled")) {
    _QorUdmStatisticsInfo info;
    info.base_column_id = base_column;
    info.trace_column_id = trace_column;
    info.range_min = min;
    info.range_max = max;
    if (qor_udm_page_graph_statistics_add(reader.document.id, graph_id, &info) == 0) {
      UDM_LOG(kLogError, "Failed to add statistics to graph %u", graph_id);
    }
  }
  if (fit_type != kQorUdmEqNone) {
    _QorUdmFunctionInfo info;
    info.base_column_id = base_column;
    info.trace_column_id = trace_column;
    info.range_min = min;
    info.range_max = max;
    info.equation_type = fit_type;
    info.curve_fit_method = true;
    if (qor_udm_page_graph_function_model_add(reader.document.id, graph_id, &info) == 0) {
      UDM_LOG(kLogError, "Failed to add function model to graph %u", graph_id);
    }
  }
}

uint32_t graph_id_of(Reader& reader, const Value& prefs, int n) {
  const uint32_t id = kbw_doc_property_as_id(reader, prefs, "id", "GRAPH");
  if (id != 0) return id;
  UDM_LOG(kLogProgress,
          "Failed to retrive graph id, falling back on position, this might not work.");
  // The graph at index 3 gets the key GRAPH3, the same as a graph whose id is 3.
  return kbw_doc_id_to_udm(reader, std::string("GRAPH") + static_cast<char>('0' + n));
}

// Builds one graph from prefs, its plots from leftTraceColIDs, and its statistics and fits from
// selections, which lies next to prefs and not within it. The checks on prefs and values run
// before the graph is added, so an entry that fails them adds none.
void add_graph(Reader& reader, const Value& graph_map, int n) {
  if (!graph_map.Is(kJsonObject)) {
    UDM_LOG(kLogError, "graph map should be an object");
    return;
  }
  const Value prefs = graph_map["prefs"];
  if (!prefs) {
    UDM_LOG(kLogError, "Could not get %d-th graph map prefs", n);
    return;
  }
  if (!prefs.Is(kJsonObject)) {
    UDM_LOG(kLogError, "graph map prefs should be an object");
    return;
  }
  const uint32_t graph_id = graph_id_of(reader, prefs, n);
  const Value values = prefs["values"];
  if (!values) {
    UDM_LOG(kLogError, "Could not get %d-th graph map prefs values", n);
    return;
  }
  if (!values.Is(kJsonObject)) {
    UDM_LOG(kLogError, "graph map prefs values should be an object");
    return;
  }

  _QorUdmGraphInfo info;
  info.visible = prefs.Flag("enabled");
  info.show_point_protectors = values.Flag("showPoints");
  info.connect_lines = values.Flag("connectLines");
  info.base_column_id = kbw_doc_property_as_id(reader, values, "baseColumnID", "COL");
  read_range(values["baseRange"], &info.x_min, &info.x_max);
  read_range(values["leftRange"], &info.y_min, &info.y_max);
  // Plots and selections refer to graph_id, so the graph has to be added first, and a failure ends
  // the work on this entry.
  if (!_qor_udm_page_graph_add(reader.document, graph_id, &info)) {
    UDM_LOG(kLogError, "Failed to add graph with id %u", graph_id);
    return;
  }

  uint32_t first_trace = 0;
  for (const Value& trace : values["leftTraceColIDs"].Elements()) {
    _QorUdmPlotInfo plot;
    plot.base_column_id = info.base_column_id;
    plot.trace_column_id = to_udm_id(reader, trace, "COL");
    // The first trace with an id is the one that the selections below refer to; it stays 0 when
    // the graph has none.
    if (first_trace == 0) first_trace = plot.trace_column_id;
    if (!qor_udm_page_graph_plot_add(reader.document.id, graph_id, &plot)) {
      UDM_LOG(kLogError, "Failed to add trace %u to graph %u", plot.trace_column_id, graph_id);
    }
  }

  const Value selections = graph_map["selections"];
  // Only logged: Elements() is empty for a wrong type, so the graph stays, without selections.
  if (selections && !selections.Is(kJsonArray)) {
    UDM_LOG(kLogError, "graph selections should should be an array");
  }
  for (const Value& selection : selections.Elements()) {
    add_selection(reader, graph_id, info.base_column_id, first_trace, selection);
  }
}

void kbw_handle_graphs(Reader& reader) {
  const Value root = reader.Root(kGraphPrefs);
  if (root.Size() == 0) {
    UDM_LOG(kLogError, "KBW document does not contain graphprefsmanager");
    return;
  }
  const Value graph_maps = root["graphMaps"];
  if (!graph_maps) {
    UDM_LOG(kLogProgress, "No graphs found");
  } else if (!graph_maps.Is(kJsonArray)) {
    UDM_LOG(kLogError, "graphMaps should be an array");
  }
  // Entries that add_graph turns down are counted too, so a graph's fallback id depends on its
  // place in the array alone.
  int n = 0;
  for (const Value& graph_map : graph_maps.Elements()) add_graph(reader, graph_map, n++);
}

}  // namespace

// Runs a whole import: header, table of contents, fragments, ids, then one handler after another.
// It returns false only before anything has been added to the document; later failures are logged
// and the result is still true.
bool kbw_parse_document(QorUdmDocumentId document_id, const void* bytes, uint32_t length) {
  const std::string_view input(static_cast<const char*>(bytes), bytes != nullptr ? length : 0);
  // The size is tested first, so that the two bytes are there to be read. Two zero bytes at the
  // start count as no content.
  if (input.size() < kHeaderSize || (input[0] == '\0' && input[1] == '\0')) {
    UDM_LOG(kLogError, "No content!");
    return false;
  }
  // Held for the whole import, since Reader keeps a plain reference to the document.
  const DocumentRef document = get_document(document_id);
  if (document == nullptr) {
    UDM_LOG(kLogError, "doc_id %u is not valid", document_id);
    return false;
  }

  // 8-bit text starts with a brace and a quote side by side. In UTF-16LE a zero byte follows the
  // brace, so the test fails and a character has two bytes.
  Reader reader = {*document, input, input.starts_with("{\"") ? 1u : 2u};
  if (!kbw_parse_json_frag(reader, kHeader, 0, kHeaderSize)) return false;
  const uint32_t toc_size = to_size(reader.Root(kHeader).Number("tocSize"));
  if (toc_size == 0 || !kbw_parse_json_frag(reader, kToc, kHeaderSize, toc_size)) return false;

  if (!kbw_handle_toc(reader, toc_size)) return false;
  // Comes before the handlers, so that ids follow the order of the fragments and not the order in
  // which the handlers ask for them.
  kbw_seed_id(reader);
  kbw_handle_dw_meta(reader);
  kbw_handle_dc_settings(reader);
  // Order matters from here on: columns are added to data sets, raw traces look for columns by
  // name, and meters and graphs refer to columns.
  kbw_handle_datasets(reader);
  kbw_handle_columns(reader);
  kbw_handle_raw_traces(reader);
  kbw_handle_meters(reader);
  kbw_handle_graphs(reader);
  return true;
}
