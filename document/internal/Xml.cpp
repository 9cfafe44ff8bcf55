#include "document/internal/Xml.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <new>

#include "document/internal/Log.h"
#include "document/internal/Text.h"
#include "src/platform/Numbers.h"

namespace udm {
namespace {

const xmlChar* xml_text(const char* text) {
  return reinterpret_cast<const xmlChar*>(text);
}

// Plain text is what nearly every element holds; it needs no copy to be clean.
bool is_plain(std::string_view text) {
  return std::all_of(text.begin(), text.end(),
                     [](char c) { return (c >= 0x20 && c < 0x7F) || c == '\n' || c == '\t'; });
}

xmlNodePtr new_text_node(xmlDocPtr xml, std::string_view text) {
  if (text.size() > INT_MAX) throw std::bad_alloc();  // libxml2 counts in int
  xmlNodePtr node = xmlNewDocTextLen(xml, xml_text(text.data()), static_cast<int>(text.size()));
  if (node == nullptr) throw std::bad_alloc();
  return node;
}

void add_text(xmlNodePtr element, std::string_view text) {
  if (text.empty()) return;
  if (is_plain(text)) {
    xmlAddChild(element, new_text_node(element->doc, text));
  } else if (const std::string clean = clean_text(text); !clean.empty()) {
    xmlAddChild(element, new_text_node(element->doc, clean));
  }
}

std::string double_text(double value) {
  return qor::FormatDouble(value, 17);
}

// The text of a child as a number; NaN when there is no child or no number in it.
double number_of(const xmlNode* element) {
  if (element == nullptr) return NAN;
  std::string scratch;
  double value = NAN;
  return qor::ParseWholeDouble(text_of(element, scratch), &value) ? value : NAN;
}

}  // namespace

bool has_tag(const xmlNode* element, Tag tag) {
  return element->type == XML_ELEMENT_NODE &&
         std::strcmp(reinterpret_cast<const char*>(element->name), tag_name(tag)) == 0;
}

void ChildRange::Iterator::Settle() {
  while (mElement != nullptr && !(mTag == Tag::NotInTable ? mElement->type == XML_ELEMENT_NODE
                                                          : has_tag(mElement, mTag))) {
    mElement = mElement->next;
  }
}

xmlNodePtr find_child(const xmlNode* parent, Tag tag) {
  return *children(parent, tag).begin();
}

xmlNodePtr find_child_with(const xmlNode* parent, Tag tag, Tag key, uint32_t number) {
  for (xmlNodePtr child : children(parent, tag)) {
    if (find_child(child, key) != nullptr && get_tag_uint(child, key) == number) return child;
  }
  return nullptr;
}

std::string_view text_of(const xmlNode* element, std::string& scratch) {
  const xmlNode* child = element->children;
  if (child == nullptr) return {};
  if (child->next == nullptr && child->type == XML_TEXT_NODE) {
    return reinterpret_cast<const char*>(child->content);
  }
  xmlChar* content = xmlNodeGetContent(element);
  scratch = content != nullptr ? reinterpret_cast<const char*>(content) : "";
  xmlFree(content);
  return scratch;
}

void set_text(xmlNodePtr element, std::string_view text) {
  // Only text, never an object's element, lies below an element whose text is set.
  xmlNodeSetContent(element, nullptr);
  add_text(element, text);
}

xmlNodePtr new_element(xmlDocPtr xml, Tag tag) {
  xmlNodePtr element = xmlNewDocNode(xml, nullptr, xml_text(tag_name(tag)), nullptr);
  if (element == nullptr) throw std::bad_alloc();
  return element;
}

xmlNodePtr add_node(xmlNodePtr parent, Tag tag, std::string_view text) {
  xmlNodePtr element = new_element(parent->doc, tag);
  add_text(element, text);
  return xmlAddChild(parent, element);
}

xmlNodePtr add_node(xmlNodePtr parent, Tag tag, const char* text) {
  return add_node(parent, tag, std::string_view(text != nullptr ? text : ""));
}

xmlNodePtr add_node_int(xmlNodePtr parent, Tag tag, int64_t value) {
  return add_node(parent, tag, std::to_string(value));
}

xmlNodePtr add_node_double(xmlNodePtr parent, Tag tag, double value) {
  return add_node(parent, tag, double_text(value));
}

char* get_tag_string(const xmlNode* parent, Tag tag) {
  const xmlNode* child = find_child(parent, tag);
  if (child == nullptr) return nullptr;
  std::string scratch;
  return new_text(text_of(child, scratch));
}

double get_tag_double(const xmlNode* parent, Tag tag) {
  return number_of(find_child(parent, tag));
}

int32_t get_tag_int(const xmlNode* parent, Tag tag) {
  return qor::SaturateCast<int32_t>(get_tag_double(parent, tag));
}

int64_t get_tag_int64(const xmlNode* parent, Tag tag) {
  return qor::SaturateCast<int64_t>(get_tag_double(parent, tag));
}

uint32_t get_tag_uint(const xmlNode* parent, Tag tag) {
  return static_cast<uint32_t>(
      std::clamp<int64_t>(get_tag_int64(parent, tag), INT32_MIN, UINT32_MAX));
}

bool get_tag_bool(const xmlNode* parent, Tag tag) {
  const xmlNode* child = find_child(parent, tag);
  return child != nullptr && number_of(child) != 0;
}

bool set_tag_string(xmlNodePtr parent, Tag tag, const std::string& text) {
  if (xmlNodePtr child = find_child(parent, tag)) {
    set_text(child, text);
  } else {
    UDM_LOG(kLogProgress, "failed to locate node for %s, creating", tag_name(tag));
    add_node(parent, tag, text);
  }
  return true;
}

bool set_tag_string(xmlNodePtr parent, Tag tag, const char* text) {
  if (text == nullptr) {
    UDM_LOG(kLogError, "value for %s not set", tag_name(tag));
    return false;
  }
  return set_tag_string(parent, tag, std::string(text));
}

bool set_tag_bool(xmlNodePtr parent, Tag tag, bool value) {
  return set_tag_string(parent, tag, value ? "1" : "0");
}

bool set_tag_int(xmlNodePtr parent, Tag tag, int64_t value) {
  return set_tag_string(parent, tag, std::to_string(value));
}

bool set_tag_double(xmlNodePtr parent, Tag tag, double value) {
  return set_tag_string(parent, tag, double_text(value));
}

}  // namespace udm
