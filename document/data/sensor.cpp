/*
 * Stores sensors as channel elements below the document's brain element, most of them with a
 * `Sensor` object beside it. The public record is spread over three places: direct children of the
 * channel, its calibration child, and one text that packs the unit conversion. Reading and
 * counting go straight to the elements, while writing goes through `find_sensor`, which creates a
 * missing object first. The bound column is kept in both the element and the object, so each write
 * has to update both.
 */
#include <cmath>
#include <cstring>

#include "document/internal/Column.h"
#include "document/internal/Records.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"

using namespace udm;

namespace {

using Info = _QorUdmSensorInfo;

constexpr Field kChannelField =
    UDM_FIELD(Info, channel, kQorUdmSensorChannel, MBLChannelIndex, Omit::kEmpty);
constexpr Field kSourceField =
    UDM_FIELD(Info, source_id, kQorUdmSensorSourceId, MBLSensorSourceID, Omit::kEmpty);
constexpr Field kColumnField =
    UDM_FIELD(Info, column_id, kQorUdmSensorColumnId, MBLChannelMatch0, Omit::kEmpty);

// The fields that the channel's element keeps just as they are.
constexpr Field kChannelFields[] = {
    kChannelField,
    UDM_FIELD(Info, id_name, kQorUdmSensorIdName, MBLChannelSensorIDName),
    UDM_FIELD(Info, auto_id, 0x80000000u, MBLChannelSensorAutoID),  // not for set
    UDM_FIELD(Info, calibration_storage, kQorUdmSensorCalibrationStorage,
              MBLChannelCalibrationStorage),
    UDM_FIELD(Info, reverse, kQorUdmSensorReverse, MBLChannelReverse),
    UDM_FIELD(Info, x4_mode, kQorUdmSensorX4Mode, MBLChannelX4Mode),
    UDM_FIELD(Info, reset_on_collect, kQorUdmSensorResetOnCollect, MBLChannelResetOnCollect),
    UDM_FIELD(Info, trigger, kQorUdmSensorTrigger, MBLChannelTrigger),
    kSourceField,
    UDM_FIELD(Info, manual_setup, kQorUdmSensorManualSetup, MBLChannelManualSetup),
    UDM_FIELD(Info, offline, kQorUdmSensorOffline, Offline),
    UDM_FIELD(Info, device_name, kQorUdmSensorDeviceName, DeviceName),
    kColumnField,
};
// Leaves out the top bit, which the table gives to `auto_id`. That field is therefore written when
// a sensor is added and can be read, but a later set ignores it whatever the mask says.
constexpr uint32_t kSettableFields = 0x7FFFFFFF;

// The fields that its "MBLCalibration" keeps.
constexpr Field kCalibrationTexts[] = {
    UDM_FIELD(Info, calibration_units, kQorUdmSensorUnits, MBLCalibrationUnits),
    UDM_FIELD(Info, calibration_pretty_units, kQorUdmSensorUnits, MBLCalibrationPrettyUnits),
    UDM_FIELD(Info, calibration_id_name, kQorUdmSensorUnits, MBLCalibrationIDName),
};

// Between the conversion's base unit and its pretty unit: "2 m@cm" is the conversion 2.
constexpr char kUnitSeparator = '@';

// Searches the elements and not the index, so it also finds channels that have no object.
xmlNodePtr find_channel(const QorUdmDocument& document, uint32_t id)
    REQUIRES_SHARED(document.lock) {
  return find_child_with(document.brain, Tag::MBLChannel, Tag::ID, id);
}

// Writes nothing unless both units are known and differ, since equal units need no conversion.
// Index 2 with base "m" and pretty unit "cm" becomes "2 m@cm". The index is written as signed, so
// 4294967295 appears as -1 and `get_conversion` turns it back.
void add_conversion(xmlNodePtr channel, const Info& info) {
  const char* pretty = info.calibration_pretty_units;
  const char* base = info.conversion_base_unit;
  if (!pretty || !base || std::strcmp(pretty, base) == 0) return;
  add_node(channel, Tag::MBLSensorConversionIndex,
           std::to_string(static_cast<int32_t>(info.conversion_index)) + ' ' + base +
               kUnitSeparator + pretty);
}

// Callers check first that the pointer is set and the count is not 0.
std::string coefficient_list(const Info& info) {
  return printf_double_array({info.coefficients, info.coefficients + info.coefficient_count},
                             Count::kWith);
}

// The calibration child is created even when there are no coefficients, because
// `qor_udm_sensor_get_info` fails for a channel without one.
void add_calibration(xmlNodePtr channel, const Info& info) {
  xmlNodePtr calibration = add_node(channel, Tag::MBLCalibration, nullptr);
  add_fields(calibration, &info, kCalibrationTexts);
  add_node_int(calibration, Tag::MBLCalibrationIDValue, info.auto_id);
  add_node_int(calibration, Tag::MBLCalibrationEquationType, info.calibration_equation_type);
  if (info.coefficient_count && info.coefficients)
    add_node(calibration, Tag::MBLCalibrationCoefficients, coefficient_list(info));
}

// Reads the conversion and returns its pretty unit. Without one the base unit stays null.
std::string get_conversion(const xmlNode* channel, Info* info) {
  const xmlNode* element = find_child(channel, Tag::MBLSensorConversionIndex);
  if (!element) return {};
  std::string scratch;
  const std::string_view text = text_of(element, scratch);
  info->conversion_index =
      static_cast<uint32_t>(qor::SaturateCast<int32_t>(qor::ParseDouble(text)));
  // Only the first blank separates the index from the units, so units may contain blanks: "2 m
  // s@cm s" gives the base "m s" and the pretty unit "cm s".
  const size_t blank = text.find(' ');
  if (blank == std::string_view::npos) return {};
  const std::string_view units = text.substr(blank + 1);
  const size_t separator = units.find(kUnitSeparator);
  if (separator == std::string_view::npos) return {};
  // Allocated for the record and released with it. The pretty unit is only returned, because the
  // record takes its own from the calibration.
  info->conversion_base_unit = new_text(units.substr(0, separator));
  return std::string(units.substr(separator + 1));
}

// Only logs a mismatch between the two places that store the pretty unit; the record is left as it
// was read. No base unit means no conversion, and so nothing to compare.
void check_units(const Info& info, const std::string& conversion_unit) {
  if (!info.conversion_base_unit) return;
  if (!info.calibration_pretty_units) {
    UDM_LOG(kLogError, "Missing calibration pretty unit");
  } else if (conversion_unit != info.calibration_pretty_units) {
    UDM_LOG(kLogError, "Conversion unit missmatch: %s -> %s", conversion_unit.c_str(),
            info.calibration_pretty_units);
  }
}

void get_coefficients(const xmlNode* calibration, Info* info) {
  const xmlNode* list = find_child(calibration, Tag::MBLCalibrationCoefficients);
  // Without a list the count stays 0 and the pointer null, since `qor_udm_sensor_get_info` has
  // cleared the record before.
  if (!list) return;
  std::string scratch;
  const std::string text(text_of(list, scratch));
  const std::vector<double> coefficients = parse_double_list(text.c_str(), Count::kWith);
  info->coefficient_count = static_cast<uint32_t>(coefficients.size());
  info->coefficients = new_array(coefficients);
}

// Writes the groups that the mask names until one fails; `written` receives those that were.
bool set_groups(QorUdmDocument& document, xmlNodePtr channel, const Info& info, uint64_t* written)
    REQUIRES(document.lock) {
  // What was written before a failure stays written. `written` already names it, so the caller can
  // still record the change.
  if (!set_fields(channel, &info, kChannelFields, info.mask & kSettableFields, written))
    return false;
  xmlNodePtr calibration = find_child(channel, Tag::MBLCalibration);
  // Created only for the two groups that store something in it; a mask with just the wavelength
  // leaves the channel without one.
  if ((info.mask & (kQorUdmSensorUnits | kQorUdmSensorCalibration)) && !calibration)
    calibration = add_node(channel, Tag::MBLCalibration, nullptr);
  if (info.mask & kQorUdmSensorUnits) {
    if (!set_fields(calibration, &info, kCalibrationTexts, info.mask, written)) return false;
    // The old conversion goes first because `add_conversion` always appends a new element, or none
    // at all when the units are now equal.
    release_element(document, find_child(channel, Tag::MBLSensorConversionIndex));
    add_conversion(channel, info);
  }
  if (info.mask & kQorUdmSensorCalibration) {
    set_tag_int(calibration, Tag::MBLCalibrationEquationType, info.calibration_equation_type);
    // Without new coefficients the stored list stays, while the equation type above is written in
    // any case.
    if (info.coefficient_count && info.coefficients)
      set_tag_string(calibration, Tag::MBLCalibrationCoefficients, coefficient_list(info));
    *written |= kQorUdmSensorCalibration;
  }
  if (info.mask & kQorUdmSensorWavelength) {
    set_tag_double(channel, Tag::MBLSensorOceanOpticsWavelength, info.ocean_optics_wavelength);
    set_tag_string(channel, Tag::MBLSensorOceanOpticsWavelengthEnd, "-1");
    *written |= kQorUdmSensorWavelength;
  }
  return true;
}

// Null when there is none. A channel that was loaded without source or column is no object until
// somebody writes to it.
Sensor* find_sensor(QorUdmDocument& document, Change& change, uint32_t id) REQUIRES(document.lock) {
  if (Sensor* sensor = document.objects.Find<Sensor>(id)) return sensor;
  xmlNodePtr channel = find_channel(document, id);
  if (!channel) return nullptr;
  const auto sensor = std::make_shared<Sensor>(id);
  // The object needs its own copy of the column because `qor_udm_sensor_for_column` looks only at
  // objects.
  sensor->column_id = get_tag_uint(channel, Tag::MBLChannelMatch0);
  // The plain pointer stays valid after the local shared pointer ends only if the document has
  // taken the object in, hence null when it was refused.
  return change.AddObject(sensor, channel) ? sensor.get() : nullptr;
}

// Puts an id or channel into the sensor's element, as its last child.
bool set_last_child(QorUdmDocumentId document_id, uint32_t id, Tag tag, uint32_t value) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  Change change(*document);
  Sensor* sensor = find_sensor(*document, change, id);
  if (!sensor) {
    UDM_LOG(kLogError, "No sensor with id %d", id);
    return false;
  }
  // The element is changed just below; the object's copy has to follow or lookups by column would
  // use the old binding.
  if (tag == Tag::MBLChannelMatch0) sensor->column_id = value;
  // The old child is removed rather than overwritten, so that the new one really ends up last.
  release_element(*document, find_child(sensor->element, tag));
  add_node_int(sensor->element, tag, value);
  change.BumpAge(*sensor);
  return true;
}

}  // namespace

namespace udm {

// Accepts only a channel with both a source and a column. A refused one stays reachable through
// its element, and `find_sensor` can make an object for it later without these checks.
bool Sensor::AfterLoad(QorUdmDocument& /*document*/) {
  column_id = get_tag_uint(element, Tag::MBLChannelMatch0);
  if (get_tag_uint(element, Tag::MBLSensorSourceID) == 0) {
    UDM_LOG(kLogError, "Invalid source id");
    return false;
  }
  if (column_id == 0) UDM_LOG(kLogError, "Invalid column id");
  return column_id != 0;
}

bool _qor_udm_sensor_add(QorUdmDocument& document, uint32_t id, const Info& info) {
  Change change(document);
  // A document may have no brain element yet; the first sensor creates it.
  if (!document.brain) document.brain = add_node(document.root, Tag::MBLBrain, nullptr);
  xmlNodePtr channel = add_node(document.brain, Tag::MBLChannel, nullptr);
  const auto sensor = std::make_shared<Sensor>(id);
  sensor->column_id = info.column_id;
  // The channel is already linked into the tree at this point, so a refusal has to take it out
  // again.
  if (!change.AddObject(sensor, channel)) {
    release_element(document, channel);
    return false;
  }
  add_node_int(channel, Tag::ID, id);
  add_fields(channel, &info, kChannelFields);
  // 0 and NaN both mean that no wavelength is given. NaN needs its own test because it compares
  // unequal to 0.
  if (info.ocean_optics_wavelength != 0 && !std::isnan(info.ocean_optics_wavelength)) {
    add_node_double(channel, Tag::MBLSensorOceanOpticsWavelength, info.ocean_optics_wavelength);
    add_node(channel, Tag::MBLSensorOceanOpticsWavelengthEnd, "-1");
  }
  add_calibration(channel, info);
  add_conversion(channel, info);
  change.BumpAge();
  return true;
}

}  // namespace udm

// These members own memory, such as the base unit and the coefficients that reading allocates. A
// further allocated member has to be listed here as well.
UDM_RECORD_LIFETIME(qor_udm_sensor_info_destroy, qor_udm_sensor_info_free, Info, record->id_name,
                    record->device_name, record->calibration_units,
                    record->calibration_pretty_units, record->conversion_base_unit,
                    record->calibration_id_name, record->coefficients)

uint32_t qor_udm_sensor_add(QorUdmDocumentId document_id, const Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return 0;
  // The sensor asks for the id in the record instead of simply taking the next one; 0 means that
  // it cannot be had, and nothing is added.
  const uint32_t id = qor_udm_document_id_try(*document, info->sensor_id);
  if (id == 0) {
    UDM_LOG(kLogError, "sensor_id %u could not be reused", info->sensor_id);
    return 0;
  }
  return _qor_udm_sensor_add(*document, id, *info) ? id : 0;
}

bool qor_udm_sensor_remove(QorUdmDocumentId document_id, uint32_t id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  Change change(*document);
  if (document->objects.Find<Sensor>(id)) {
    return change.RemoveObject(id, kQorUdmNodeSensor);
  }
  // A channel that was loaded without source or column is no object.
  xmlNodePtr channel = find_channel(*document, id);
  if (!channel) {
    UDM_LOG(kLogError, "child %d does not exists", id);
    return false;
  }
  // There is no object through which to remove the channel, so the element is released directly
  // and the age is raised by hand.
  release_element(*document, channel);
  change.BumpAge();
  return true;
}

// Counts elements, including channels without an object. `qor_udm_sensor_get_nth` walks the same
// elements, so its positions fit this count.
uint32_t qor_udm_sensor_count(QorUdmDocumentId document) {
  return child_count(document, Tag::MBLBrain, Tag::MBLChannel, 0);
}

uint32_t qor_udm_sensor_get_nth(QorUdmDocumentId document, uint32_t n) {
  return child_get_nth(document, Tag::MBLBrain, Tag::MBLChannel, 0, n);
}

// Fills every field and ignores the mask. The record is cleared before anything can fail, without
// freeing what it pointed to.
bool qor_udm_sensor_get_info(QorUdmDocumentId document_id, uint32_t id, Info* info) {
  if (!info) return false;
  *info = {};
  const DocumentRef document = get_document(document_id);
  if (!document) return false;
  qor::ReaderLock lock(document->lock);
  const xmlNode* channel = find_channel(*document, id);
  if (!channel) return false;
  info->sensor_id = id;
  get_fields(channel, info, kChannelFields);
  info->ocean_optics_wavelength = get_tag_double(channel, Tag::MBLSensorOceanOpticsWavelength);
  const std::string conversion_unit = get_conversion(channel, info);
  const xmlNode* calibration = find_child(channel, Tag::MBLCalibration);
  // By now the record holds texts from the channel, so the caller has to release it even though
  // the result is false.
  if (!calibration) return false;
  get_fields(calibration, info, kCalibrationTexts);
  check_units(*info, conversion_unit);
  info->calibration_equation_type = get_tag_uint(calibration, Tag::MBLCalibrationEquationType);
  get_coefficients(calibration, info);
  return true;
}

bool qor_udm_sensor_set_info(QorUdmDocumentId document_id, uint32_t id, const Info* info) {
  const DocumentRef document = get_document(document_id);
  if (!document || !info) return false;
  if (info->mask == 0) {
    UDM_LOG(kLogError, "Valid mask must be set");
    return false;
  }
  Change change(*document);
  Sensor* sensor = find_sensor(*document, change, id);
  if (!sensor) {
    UDM_LOG(kLogError, "Failed to find xml node for sensor %u", id);
    return false;
  }
  uint64_t written = 0;
  // False can still mean that some groups were written. The lines below therefore go by `written`
  // and not by `done`.
  const bool done = set_groups(*document, sensor->element, *info, &written);
  if (written & kQorUdmSensorColumnId) sensor->column_id = info->column_id;
  if (written) change.BumpAge(*sensor);
  return done;
}

bool qor_udm_sensor_set_column(QorUdmDocumentId document, uint32_t sensor, uint32_t column) {
  // A column of 0 is refused because `AfterLoad` would not accept such a sensor when the document
  // is loaded again. The same goes for the source in `qor_udm_sensor_set_source`.
  if (column != 0) return set_last_child(document, sensor, Tag::MBLChannelMatch0, column);
  UDM_LOG(kLogError, "Invalid id");
  return false;
}

bool qor_udm_sensor_set_channel(QorUdmDocumentId document, uint32_t sensor, int32_t channel) {
  // Channels start at 1. The parameter is signed so that a negative number is caught here, before
  // the cast would turn it into a large positive one.
  if (channel >= 1)
    return set_last_child(document, sensor, Tag::MBLChannelIndex, static_cast<uint32_t>(channel));
  UDM_LOG(kLogError, "Invalid channel");
  return false;
}

bool qor_udm_sensor_set_source(QorUdmDocumentId document, uint32_t sensor, uint32_t source) {
  if (source != 0) return set_last_child(document, sensor, Tag::MBLSensorSourceID, source);
  UDM_LOG(kLogError, "Invalid source");
  return false;
}

// Finds the sensor bound to the column itself or to another column of its group. If columns 12 and
// 15 are both in group 3 and a sensor is bound to 15, asking for 12 gives that sensor. The first
// match in index order wins, whether direct or through the group, and 0 means none.
uint32_t qor_udm_sensor_for_column(QorUdmDocumentId document_id, uint32_t column_id) {
  const DocumentRef document = get_document(document_id);
  if (!document) return 0;
  qor::ReaderLock lock(document->lock);
  const Column* column = document->objects.Find<Column>(column_id);
  if (!column) {
    UDM_LOG(kLogError, "No column with id %d", column_id);
    return 0;
  }
  const auto is_same_group = [&](uint32_t other_id) REQUIRES_SHARED(document->lock) {
    const Column* other = document->objects.Find<Column>(other_id);
    // Group 0 means no group; without this test all ungrouped columns would count as one.
    return other && other->group_id != 0 && other->group_id == column->group_id;
  };
  for (const ObjectIndex::Entry& object : document->objects) {
    if (object->type != Sensor::kType) continue;
    const uint32_t bound_id = static_cast<const Sensor&>(*object).column_id;
    if (bound_id == column_id || is_same_group(bound_id)) return object.id;
  }
  return 0;
}
