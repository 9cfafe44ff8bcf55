/*
 * Builds documents as libxml2 trees, writes them out as text, and lets callers who hold an id
 * reach ages, callbacks and settings. The functions here turn the id into a DocumentRef and answer
 * 0, null or false when there is none; fields are then read or changed under the document's lock.
 * Writing goes in two steps: under the writer lock the path, the objects and the page table are
 * brought up to date, then under the reader lock the tree goes into a growing buffer. Version and
 * creator are held twice, in the tree and in the info record, so their setters change both.
 */
#include <libxml/tree.h>
#include <libxml/xmlsave.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <random>
#include <string>
#include <utility>

#include "document/internal/Archive.h"
#include "document/internal/Document.h"
#include "document/internal/Page.h"
#include "document/internal/Text.h"

using namespace udm;

// ---- Creating ----

namespace {

// 64 hexadecimal digits that no other document has.
std::string random_session_id() {
  std::random_device device;
  std::string id;
  // Eight rounds of eight digits give 64. The zero padding matters: without it a value such as
  // 0x2a would add two digits, and the length could step over 64.
  while (id.size() < 64) {
    char digits[9];
    std::snprintf(digits, sizeof(digits), "%08x", device());
    id += digits;
  }
  return id;
}

// Fills the empty root and remembers two elements for later: file_name, which update_path rewrites
// when the path changes, and header_end, which is left on the last element added here.
void add_header(QorUdmDocument& document, const _QorUdmNewDocumentInfo& info)
    REQUIRES(document.lock) {
  xmlNodePtr root = document.root;
  add_node_int(root, Tag::UDMFileFormat, kFileFormat);
  add_node(root, Tag::Version, info.app_version);
  add_node(root, Tag::charset, "utf-8");
  add_node(root, Tag::ApplicationBuildDateTime, info.build_date);
  add_node(root, Tag::Copyright, "");
  document.file_name = add_node(root, Tag::FileName, file_basename(info.path));
  add_node_int(root, Tag::CreatorOS, info.creator_os);
  document.header_end = add_node_int(root, Tag::CreatorApp, info.creator_app);
  // A version such as "5.1" gets a second element and header_end moves on to it; with "5"
  // header_end stays on CreatorApp.
  if (std::strchr(info.app_version, '.') != nullptr) {
    document.header_end = add_node(root, Tag::AbsoluteVersion, info.app_version);
  }
}

}  // namespace

QorUdmDocumentId qor_udm_document_new(const _QorUdmNewDocumentInfo* info) {
  // Checked before register_document, so that a refused call leaves no document registered.
  if (info == nullptr || info->path == nullptr || info->app_version == nullptr ||
      info->build_date == nullptr) {
    UDM_LOG(kLogError, "required argument is NULL");
    return 0;
  }
  const DocumentRef document = register_document();
  // Lives until the return and covers the lock that add_header requires.
  Change change(*document);
  _QorUdmDocumentInfo record;
  record.app_version = info->app_version;
  record.build_date = info->build_date;
  record.creator_os = info->creator_os;
  record.creator_app = info->creator_app;
  record.archive = info->archive;
  record.file_format = kFileFormat;
  document->set_info(record);
  // In an archive the document is a member with a fixed name, so data_path names the member and
  // archive_path the file around it. update_path recognises that name and leaves it alone.
  document->data_path = info->archive ? kDocumentMember : info->path;
  if (info->archive) document->archive_path = info->path;

  document->xml = xmlNewDoc(reinterpret_cast<const xmlChar*>("1.0"));
  document->root = new_element(document->xml, Tag::Document);
  // Hands the element to the tree, which frees it from then on. The root has to exist before
  // add_header, which adds to document.root.
  xmlDocSetRootElement(document->xml, document->root);
  add_header(*document, *info);

  document->session_id = random_session_id();
  document->page_table_id = qor_udm_document_id_next(*document);
  qor_udm_page_table_fixup(*document);
  return document->id;
}

// ---- Writing ----

namespace {

// Collects what libxml2 writes, in memory that free() releases.
struct TextSink {
  char* text = nullptr;
  size_t length = 0;
  // Bytes allocated. One of them is kept for the final zero, so length stays below capacity once
  // something was appended.
  size_t capacity = 0;

  // Frees the text unless Release() took it, so the early returns of document_to_text leave
  // nothing behind.
  ~TextSink() { std::free(text); }

  // Grows by at least half, so that many small writes need few reallocations: with capacity 100
  // and length 90, 20 more bytes need 111 and get 150. False when memory runs out.
  bool Append(const char* bytes, size_t count) {
    if (length + count + 1 > capacity) {
      const size_t grown = std::max(length + count + 1, capacity + capacity / 2);
      char* moved = static_cast<char*>(std::realloc(text, grown));
      // A failed realloc leaves the old block in place; text still points to it and the destructor
      // frees it.
      if (moved == nullptr) return false;
      text = moved;
      capacity = grown;
    }
    std::memcpy(text + length, bytes, count);
    length += count;
    // The text is a C string after each append, hence the + 1 in the size check.
    text[length] = '\0';
    return true;
  }
  // The caller owns the text from here on and releases it with free(). Null when nothing was
  // appended.
  char* Release() { return std::exchange(text, nullptr); }
};

// The callback libxml2 calls with each piece of output. Returning -1 makes the save fail, which
// document_to_text sees in the results of xmlSaveDoc and xmlSaveClose.
int write_to_sink(void* sink, const char* bytes, int count) {
  return static_cast<TextSink*>(sink)->Append(bytes, static_cast<size_t>(count)) ? count : -1;
}

// Brings the data path and the file name in line with where the document goes.
bool update_path(QorUdmDocument& document, const char* path) REQUIRES(document.lock) {
  // A given path is taken as it stands, whatever its ending. Just the document's own path is
  // fitted with ".xmbl" below.
  if (path != nullptr) {
    if (document.data_path == path) return true;
    document.data_path = path;
  } else {
    std::string& data_path = document.data_path;
    if (data_path.empty()) {
      UDM_LOG(kLogError, "Cannot write document -- no path given, no internal path set");
      return false;
    }
    if (data_path == kDocumentMember) return true;  // the file's name is the archive's
    const size_t name = data_path.rfind('/') + 1;   // 0 without a '/'
    const size_t dot = data_path.rfind('.');
    // In "a.b/plot" the dot is at 1 and the name starts at 4, so the dot belongs to the folder and
    // the path becomes "a.b/plot.xmbl". "run.txt" becomes "run.xmbl".
    const bool has_ending = dot != data_path.npos && dot > name;  // not of ".run"
    const std::string ending = has_ending ? data_path.substr(dot + 1) : "";
    if (ending == "xmbl" || ending == "XMBL") return true;
    if (has_ending) data_path.resize(dot);
    data_path += ".xmbl";
  }
  // Reached when data_path has changed; the element in the tree has to follow before the tree is
  // written.
  if (document.file_name != nullptr) {
    set_text(document.file_name, file_basename(document.data_path));
  }
  return true;
}

}  // namespace

namespace udm {

// "/data/a.xmbl" gives "a.xmbl". Without a '/' the search gives npos, npos + 1 is 0, and the path
// comes back whole. So does a path that ends in '/', whose name would otherwise be empty.
std::string file_basename(const std::string& path) {
  if (path.empty()) {
    UDM_LOG(kLogError, "Empty document path!");
    return "untitled.xmbl";
  }
  return path.back() == '/' ? path : path.substr(path.rfind('/') + 1);
}

// Returns text that the caller releases with free(), or null on failure. The length leaves out the
// final zero and is set on success alone.
char* document_to_text(QorUdmDocument& document, const char* path, size_t* length) {
  {
    qor::WriterLock lock(document.lock);
    // Comes first: without a usable path the call ends before an object is asked to prepare
    // itself.
    if (!update_path(document, path)) return nullptr;
    for (const ObjectIndex::Entry& object : document.objects) object->BeforeSave(document);
    qor_udm_page_table_fixup(document);
  }
  // Writing the text out takes the longest and changes nothing: others may read meanwhile.
  qor::ReaderLock lock(document.lock);
  TextSink sink;
  // Indents the output and writes empty elements with a start and an end tag. The sink needs no
  // closing, so the close callback is null.
  xmlSaveCtxtPtr save =
      xmlSaveToIO(write_to_sink, nullptr, &sink, "utf-8", XML_SAVE_FORMAT | XML_SAVE_NO_EMPTY);
  if (save == nullptr) return nullptr;
  const bool written = xmlSaveDoc(save, document.xml) >= 0;
  // Closing comes first in the condition because it must happen even after a failed save: it
  // flushes what is still buffered and frees the context. Its result therefore counts as much as
  // that of xmlSaveDoc.
  if (xmlSaveClose(save) < 0 || !written) return nullptr;
  if (length != nullptr) *length = sink.length;
  return sink.Release();
}

}  // namespace udm

// Not a pure read: a path given here becomes the document's data path and changes its FileName
// element.
char* qor_udm_document_to_string(QorUdmDocumentId id, const char* path) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return nullptr;
  char* text = document_to_text(*document, path, nullptr);
  if (text == nullptr) {
    UDM_LOG(kLogError, "QorUdmDocument: failed to export to string (file_name '%s')",
            path != nullptr ? path : "");
  }
  return text;
}

// ---- Ids and ages ----

uint32_t qor_udm_document_new_id(QorUdmDocumentId id) {
  return qor_udm_document_try_id(id, 0);
}

uint32_t qor_udm_document_try_id(QorUdmDocumentId id, uint32_t wanted) {
  const DocumentRef document = get_document(id);
  return document ? qor_udm_document_id_try(*document, wanted) : 0;
}

// The age is loaded on its own, without taking the document's lock.
uint32_t qor_udm_document_age(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  return document ? document->age.load() : 0;
}

void qor_udm_document_settle_age(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  // The exchange reads and clears the mark in one step, so of two callers at the same time just
  // one raises the age.
  if (document && document->has_hidden_change.exchange(false)) Signals(*document).BumpAgeQuietly();
}

// 0 stands for an unknown document as well as an unknown object; here the latter is logged.
uint32_t qor_udm_document_object_age(QorUdmDocumentId id, uint32_t object) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  if (const QorUdmNode* found = document->objects.Find(object)) return found->age;
  UDM_LOG(kLogError, "No object with id %d", object);
  return 0;
}

// ---- Callbacks ----

namespace {

// Gives 0 when there is no document, the value that qor_udm_document_unregister_callback refuses.
uint32_t document_register(QorUdmDocumentId id, QorUdmSignal signal, QorUdmCallback callback,
                           void* user_data) {
  const DocumentRef document = get_document(id);
  return document ? document->signaler.Register(signal, callback, user_data) : 0;
}

}  // namespace

uint32_t qor_udm_document_on_age_updated(QorUdmDocumentId document, QorUdmCallback callback,
                                         void* user_data) {
  return document_register(document, kQorUdmSignalAgeUpdated, callback, user_data);
}

uint32_t qor_udm_document_on_dataset_added(QorUdmDocumentId document, QorUdmCallback callback,
                                           void* user_data) {
  return document_register(document, kQorUdmSignalDatasetAdded, callback, user_data);
}

uint32_t qor_udm_document_on_dataset_removed(QorUdmDocumentId document, QorUdmCallback callback,
                                             void* user_data) {
  return document_register(document, kQorUdmSignalDatasetRemoved, callback, user_data);
}

// Registered through the object, not the document's signaler, so it is taken off with
// qor_udm_object_unregister_callback.
uint32_t qor_udm_object_on_disposed(QorUdmDocumentId document, uint32_t object,
                                    QorUdmCallback callback, void* user_data) {
  return object_register(document, object, kQorUdmNodeAny, kQorUdmSignalDisposed, callback,
                         user_data);
}

void qor_udm_document_unregister_callback(QorUdmDocumentId id, uint32_t callback_id) {
  if (callback_id == 0) {
    UDM_LOG(kLogError, "Invalid callback_id");
    return;
  }
  if (const DocumentRef document = get_document(id)) document->signaler.Unregister(callback_id);
}

void qor_udm_object_unregister_callback(QorUdmDocumentId document, uint32_t object,
                                        uint32_t callback_id) {
  object_unregister(document, object, kQorUdmNodeAny, callback_id);
}

// ---- What the document says of itself ----

const _QorUdmDocumentInfo* qor_udm_document_get_info(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return nullptr;
  qor::ReaderLock lock(document->lock);
  // The caller gets a pointer to the document's own record, not a copy, and must not free it.
  return &document->info();
}

bool qor_udm_document_set_app_version(QorUdmDocumentId id, const char* version,
                                      const char* build_date) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || version == nullptr || build_date == nullptr) return false;
  qor::WriterLock lock(document->lock);
  set_tag_string(document->root, Tag::Version, version);
  set_tag_string(document->root, Tag::AbsoluteVersion, version);
  set_tag_string(document->root, Tag::ApplicationBuildDateTime, build_date);
  // Works on a copy of the record, so the fields not named here keep their values when it is set
  // again.
  _QorUdmDocumentInfo info = document->info();
  info.app_version = version;
  info.build_date = build_date;
  document->set_info(info);
  return true;
}

bool qor_udm_document_set_app_type(QorUdmDocumentId id, QorUdmAppType type) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return false;
  // Tree and record change under one writer lock, so a reader sees both old or both new.
  qor::WriterLock lock(document->lock);
  set_tag_int(document->root, Tag::CreatorApp, type);
  _QorUdmDocumentInfo info = document->info();
  info.creator_app = type;
  document->set_info(info);
  return true;
}

namespace {

// Settings that live in memory only. A change raises the document's age without a signal.
template <class T>
bool set_member(QorUdmDocumentId id, T QorUdmDocument::*member, const T& value) {
  // The old value isn't compared: setting the same value again raises the age too.
  const DocumentRef document = get_document(id);
  if (document == nullptr) return false;
  Change change(*document);
  (*document).*member = value;
  change.BumpAgeQuietly();
  return true;
}

// Returns a copy made under the lock, which the caller can use after the lock is gone. Without a
// document it is T's empty value: false or "".
template <class T>
T get_member(QorUdmDocumentId id, T QorUdmDocument::*member) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return {};
  qor::ReaderLock lock(document->lock);
  return (*document).*member;
}

bool is_missing(const char* text) {
  return text == nullptr || *text == '\0';
}

// An unknown document and an unset text both arrive here as "", so callers get null for either.
char* text_or_null(const std::string& text) {
  return text.empty() ? nullptr : new_text(text);
}

}  // namespace

bool qor_udm_document_new_session_id(QorUdmDocumentId document) {
  // The temporary string lives until the call has returned, by which time set_member has its own
  // copy.
  return qor_udm_document_set_session_id(document, random_session_id().c_str());
}

bool qor_udm_document_set_session_id(QorUdmDocumentId document, const char* session_id) {
  if (is_missing(session_id)) {
    UDM_LOG(kLogError, "Missing required parameter session_id");
    return false;
  }
  // T is spelled out because the compiler would find std::string from the member and const char*
  // from the value.
  return set_member<std::string>(document, &QorUdmDocument::session_id, session_id);
}

char* qor_udm_document_get_session_id(QorUdmDocumentId document) {
  return text_or_null(get_member(document, &QorUdmDocument::session_id));
}

bool qor_udm_document_set_session_desc(QorUdmDocumentId document, const char* session_desc) {
  if (is_missing(session_desc)) {
    UDM_LOG(kLogError, "Missing required parameter session_desc");
    return false;
  }
  return set_member<std::string>(document, &QorUdmDocument::session_desc, session_desc);
}

char* qor_udm_document_get_session_desc(QorUdmDocumentId document) {
  return text_or_null(get_member(document, &QorUdmDocument::session_desc));
}

bool qor_udm_document_set_is_collecting(QorUdmDocumentId document, bool is_collecting) {
  return set_member(document, &QorUdmDocument::is_collecting, is_collecting);
}

// False may also mean that there is no such document.
bool qor_udm_document_get_is_collecting(QorUdmDocumentId document) {
  return get_member(document, &QorUdmDocument::is_collecting);
}

bool qor_udm_document_set_can_control(QorUdmDocumentId document, bool can_control) {
  return set_member(document, &QorUdmDocument::can_control, can_control);
}

bool qor_udm_document_get_can_control(QorUdmDocumentId document) {
  return get_member(document, &QorUdmDocument::can_control);
}
