#include "document/internal/Records.h"

#include <concepts>

namespace udm {
namespace {

// Calls `use` with the member, typed as the field says.
template <class Record, class Use>
auto with_member(Record* record, const Field& field, Use use) {
  constexpr bool kIsConst = std::is_const_v<Record>;
  using Byte = std::conditional_t<kIsConst, const char, char>;
  Byte* at = static_cast<Byte*>(record) + field.offset;
  const auto as = [at]<class T>(T*) -> auto& {
    return *reinterpret_cast<std::conditional_t<kIsConst, const T, T>*>(at);
  };
  switch (field.type) {
    case FieldType::kBool:
      return use(as(static_cast<bool*>(nullptr)));
    case FieldType::kInt32:
      return use(as(static_cast<int32_t*>(nullptr)));
    case FieldType::kUInt32:
      return use(as(static_cast<uint32_t*>(nullptr)));
    case FieldType::kInt64:
      return use(as(static_cast<int64_t*>(nullptr)));
    case FieldType::kDouble:
      return use(as(static_cast<double*>(nullptr)));
    case FieldType::kText:
      break;
  }
  return use(as(static_cast<const char**>(nullptr)));
}

bool is_omitted(const char* text, Omit omit) {
  return omit != Omit::kNever && (text == nullptr || (omit == Omit::kEmpty && *text == '\0'));
}
template <class T>
bool is_omitted(T value, Omit omit) {
  return omit == Omit::kEmpty && value == T{};
}

void add(xmlNodePtr element, Tag tag, const char* text) {
  add_node(element, tag, text);
}
void add(xmlNodePtr element, Tag tag, double value) {
  add_node_double(element, tag, value);
}
void add(xmlNodePtr element, Tag tag, std::integral auto value) {
  add_node_int(element, tag, value);
}

bool set(xmlNodePtr element, Tag tag, const char* text) {
  return set_tag_string(element, tag, text);
}
bool set(xmlNodePtr element, Tag tag, double value) {
  return set_tag_double(element, tag, value);
}
bool set(xmlNodePtr element, Tag tag, std::integral auto value) {
  return set_tag_int(element, tag, value);
}

void get(const xmlNode* element, Tag tag, const char*& text) {
  text = get_tag_string(element, tag);
}
void get(const xmlNode* element, Tag tag, double& value) {
  value = get_tag_double(element, tag);
}
void get(const xmlNode* element, Tag tag, int64_t& value) {
  value = get_tag_int64(element, tag);
}
void get(const xmlNode* element, Tag tag, int32_t& value) {
  value = get_tag_int(element, tag);
}
void get(const xmlNode* element, Tag tag, uint32_t& value) {
  value = get_tag_uint(element, tag);
}
void get(const xmlNode* element, Tag tag, bool& value) {
  value = get_tag_bool(element, tag);
}

}  // namespace

void add_fields(xmlNodePtr element, const void* record, std::span<const Field> fields,
                uint64_t mask) {
  for (const Field& field : fields) {
    if ((field.mask & mask) == 0) continue;
    with_member(record, field, [&](const auto& value) {
      if (!is_omitted(value, field.omit)) add(element, field.tag, value);
    });
  }
}

bool set_fields(xmlNodePtr element, const void* record, std::span<const Field> fields,
                uint64_t mask, uint64_t* written) {
  for (const Field& field : fields) {
    if ((field.mask & mask) == 0) continue;
    const bool done = with_member(
        record, field, [&](const auto& value) { return set(element, field.tag, value); });
    if (!done) return false;
    if (written != nullptr) *written |= field.mask & mask;
  }
  return true;
}

void get_fields(const xmlNode* element, void* record, std::span<const Field> fields,
                uint64_t mask) {
  for (const Field& field : fields) {
    if ((field.mask & mask) == 0) continue;
    with_member(record, field, [&](auto& value) { get(element, field.tag, value); });
  }
}

}  // namespace udm
