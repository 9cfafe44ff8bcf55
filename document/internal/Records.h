#pragma once

// Info records and the elements that keep them, as tables. A record type lists its fields once;
// adding, reading, writing and releasing them follow from the table:
//
//   constexpr Field kMeterFields[] = {
//       UDM_FIELD(_QorUdmMeterInfo, column_id, kQorUdmMeterMaskColumn, MeterColumnID),
//       UDM_FIELD(_QorUdmMeterInfo, match_name, kQorUdmMeterMaskMatch, MatchName, Omit::kNull),
//   };
//
//   add_fields(element, info, kMeterFields);
//   set_fields(element, info, kMeterFields, info->mask, &written);
//   get_fields(element, out, kMeterFields);
//
// Where an element wants something special between two fields, split the table or call the
// functions of Xml.h in between.

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>
#include <type_traits>

#include "document/internal/Xml.h"

namespace udm {

enum class FieldType : uint8_t { kBool, kInt32, kUInt32, kInt64, kDouble, kText };

// When add_fields leaves the child out.
enum class Omit : uint8_t {
  kNever,  // a null text gives an empty element
  kNull,   // a null text
  kEmpty,  // a null or empty text, the number 0, false
};

struct Field {
  uint64_t mask;  // the bits of the record's mask that ask for this field
  Tag tag;
  FieldType type;
  Omit omit;
  uint32_t offset;
};

template <class T>
constexpr FieldType field_type() {
  if constexpr (std::is_enum_v<T>) {
    return field_type<std::underlying_type_t<T>>();
  } else if constexpr (std::is_same_v<T, bool>) {
    return FieldType::kBool;
  } else if constexpr (std::is_same_v<T, int32_t>) {
    return FieldType::kInt32;
  } else if constexpr (std::is_same_v<T, uint32_t>) {
    return FieldType::kUInt32;
  } else if constexpr (std::is_same_v<T, int64_t>) {
    return FieldType::kInt64;
  } else if constexpr (std::is_same_v<T, double>) {
    return FieldType::kDouble;
  } else {
    static_assert(std::is_same_v<T, const char*>, "no element keeps a member of this type");
    return FieldType::kText;
  }
}

constexpr Field make_field(uint64_t mask, Tag tag, FieldType type, size_t offset,
                           Omit omit = Omit::kNever) {
  return {mask, tag, type, omit, static_cast<uint32_t>(offset)};
}

// A member of a record, the mask bits that ask for it (~0ull: every call) and the element's name;
// an Omit may follow. The member may lie in a record inside the record: fft.window_type.
#define UDM_FIELD(Record, member, mask, tag, ...)                                 \
  ::udm::make_field(mask, ::udm::Tag::tag,                                        \
                    ::udm::field_type<decltype(std::declval<Record>().member)>(), \
                    offsetof(Record, member) __VA_OPT__(, ) __VA_ARGS__)

// These deal with the fields that `mask` asks for, in the order of the table. A mask of 0 selects
// nothing: callers whose 0 means "all" pass all_if_zero(info->mask).
constexpr uint64_t all_if_zero(uint64_t mask) {
  return mask == 0 ? ~uint64_t{0} : mask;
}

// Add the fields as new last children.
void add_fields(xmlNodePtr element, const void* record, std::span<const Field> fields,
                uint64_t mask = ~uint64_t{0});

// Rewrites the children, adding those that are missing. The first null text ends it with false;
// `written` (may be null) receives the mask bits of the fields that were written until then.
bool set_fields(xmlNodePtr element, const void* record, std::span<const Field> fields,
                uint64_t mask = ~uint64_t{0}, uint64_t* written = nullptr);

// Fills the members. Texts are new ones, null where the child is missing.
void get_fields(const xmlNode* element, void* record, std::span<const Field> fields,
                uint64_t mask = ~uint64_t{0});

// Frees members that came from malloc and sets them to null, so that it may happen twice.
template <class... T>
void release_members(const T*&... members) {
  ((std::free(const_cast<std::remove_const_t<T>*>(members)), members = nullptr), ...);
}

// Defines the pair of functions that release a record: `destroy` frees the members named after the
// record type, `free` the record as well. Both take null.
//
//   UDM_RECORD_LIFETIME(qor_udm_block_info_destroy, qor_udm_block_info_free, _QorUdmBlockInfo,
//                       record->name, record->info)
#define UDM_RECORD_LIFETIME(destroy, free_record, Record, ...)  \
  void destroy([[maybe_unused]] Record* record) {               \
    if (record != nullptr) ::udm::release_members(__VA_ARGS__); \
  }                                                             \
  void free_record(Record* record) {                            \
    destroy(record);                                            \
    std::free(record);                                          \
  }

}  // namespace udm
