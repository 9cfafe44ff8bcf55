#pragma once

// Reading and changing the elements of a document. Callers hold the document's lock: shared to
// read, exclusive to change anything, also elements that are not in the tree yet. Elements are
// freed by release_element (Document.h) and by nothing else.

#include <libxml/tree.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "document/internal/Tags.h"

namespace udm {

// ---- Walking ----

bool has_tag(const xmlNode* element, Tag tag);

// The first child element of that name; null without one, also when `parent` is null.
xmlNodePtr find_child(const xmlNode* parent, Tag tag);

// The first child element of that name whose child `key` holds the number: the way to an object of
// the page by its "ID".
xmlNodePtr find_child_with(const xmlNode* parent, Tag tag, Tag key, uint32_t number);

// for (xmlNodePtr plot : children(graph, Tag::GraphPlot)) ...   Without a tag: every child element.
// The current element must not be released inside the loop.
class ChildRange {
 public:
  class Iterator {
   public:
    Iterator(xmlNodePtr element, Tag tag) : mElement(element), mTag(tag) { Settle(); }
    xmlNodePtr operator*() const { return mElement; }
    Iterator& operator++() {
      mElement = mElement->next;
      Settle();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return mElement != other.mElement; }

   private:
    void Settle();
    xmlNodePtr mElement;
    Tag mTag;
  };
  ChildRange(const xmlNode* parent, Tag tag)
      : mFirst(parent != nullptr ? parent->children : nullptr), mTag(tag) {}
  Iterator begin() const { return {mFirst, mTag}; }
  Iterator end() const { return {nullptr, mTag}; }

 private:
  xmlNodePtr mFirst;
  Tag mTag;
};
inline ChildRange children(const xmlNode* parent, Tag tag = Tag::NotInTable) {
  return {parent, tag};
}

// ---- An element's own text ----

// All text of the element. `scratch` keeps it when it isn't in one piece; the view is valid until
// the element changes.
std::string_view text_of(const xmlNode* element, std::string& scratch);

void set_text(xmlNodePtr element, std::string_view text);

// ---- Building ----

// An element that is not in the tree yet; xmlAddChild, xmlAddNextSibling or xmlAddPrevSibling put
// it there.
xmlNodePtr new_element(xmlDocPtr xml, Tag tag);

// Add a last child with this text; a null text gives an empty element.
xmlNodePtr add_node(xmlNodePtr parent, Tag tag, const char* text);
xmlNodePtr add_node(xmlNodePtr parent, Tag tag, std::string_view text);
inline xmlNodePtr add_node(xmlNodePtr parent, Tag tag, const std::string& text) {
  return add_node(parent, tag, std::string_view(text));
}
// Ids and other unsigned numbers from 2^31 on are stored in their negative form.
xmlNodePtr add_node_int(xmlNodePtr parent, Tag tag, int64_t value);
inline xmlNodePtr add_node_int(xmlNodePtr parent, Tag tag, int32_t value) {
  return add_node_int(parent, tag, int64_t{value});
}
inline xmlNodePtr add_node_int(xmlNodePtr parent, Tag tag, uint32_t value) {
  return add_node_int(parent, tag, static_cast<int32_t>(value));
}
xmlNodePtr add_node_double(xmlNodePtr parent, Tag tag, double value);

// ---- A child's text as a value ----

// Without such a child: a null text, NaN, 0 and false.
char* get_tag_string(const xmlNode* parent, Tag tag);  // from malloc
double get_tag_double(const xmlNode* parent, Tag tag);
int32_t get_tag_int(const xmlNode* parent, Tag tag);  // cut toward zero
int64_t get_tag_int64(const xmlNode* parent, Tag tag);
uint32_t get_tag_uint(const xmlNode* parent, Tag tag);  // also from the negative form
bool get_tag_bool(const xmlNode* parent, Tag tag);      // true unless the text is the number 0

// Rewrite the child's text; a missing child is added as the last one. False only for a null text,
// which is logged.
bool set_tag_string(xmlNodePtr parent, Tag tag, const char* text);
bool set_tag_string(xmlNodePtr parent, Tag tag, const std::string& text);
bool set_tag_bool(xmlNodePtr parent, Tag tag, bool value);
bool set_tag_int(xmlNodePtr parent, Tag tag, int64_t value);
inline bool set_tag_int(xmlNodePtr parent, Tag tag, int32_t value) {
  return set_tag_int(parent, tag, int64_t{value});
}
inline bool set_tag_int(xmlNodePtr parent, Tag tag, uint32_t value) {
  return set_tag_int(parent, tag, static_cast<int32_t>(value));
}
bool set_tag_double(xmlNodePtr parent, Tag tag, double value);

}  // namespace udm
