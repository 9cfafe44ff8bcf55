#pragma once

// A document in memory, its objects, and how the library changes them.
//
// Locks. Each document has one reader/writer lock, `lock`, for its elements, its object index and
// its settings. A column's cells have a lock of their own that is taken inside it, never around it.
// Ages and the id counter are atomic. No function here takes the document's lock for its caller:
// the annotations say which ones need it. A typical operation reads
//
//   bool qor_udm_page_layout_get_flags(QorUdmDocumentId id, _QorUdmLayoutFlags* out) {
//     DocumentRef document = get_document(id);
//     if (!document) return false;
//     qor::ReaderLock lock(document->lock);
//     ...
//
// and one that changes something takes a Change in place of the ReaderLock. The Change holds the
// lock for writing, gathers the signals and sends them when it goes out of scope, after it has
// released the lock. So no function may call one of the flat functions on the same document while
// it holds a lock or a Change.

#include <libxml/tree.h>

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "document/internal/Log.h"
#include "document/internal/Signaler.h"
#include "document/internal/Xml.h"
#include "document/qor_udm_core.h"
#include "src/platform/Mutex.h"

struct QorUdmDocument;
using DocumentRef = std::shared_ptr<QorUdmDocument>;

enum QorUdmNodeType : uint32_t {
  kQorUdmNodeDataset = 0,
  kQorUdmNodeDatacolumn = 1,
  kQorUdmNodeGraph = 2,
  kQorUdmNodeSensor = 3,
  kQorUdmNodeBlock = 4,
  kQorUdmNodeDataMark = 5,
  kQorUdmNodeAny = 7,  // only as the wanted type of a search
};

namespace udm {
class Change;
}

// An object of a document: an element with an id, found through the document's index. Each kind
// derives from this and adds what it keeps in memory, and a constant `kType` for typed searches.
//
// The index owns the objects. A plain pointer is good for as long as the document's lock is held;
// who needs an object longer keeps a shared_ptr (shared_from_this) and checks `disposed`.
struct QorUdmNode : std::enable_shared_from_this<QorUdmNode> {
  QorUdmNode(uint32_t node_id, QorUdmNodeType node_type, uint32_t parent)
      : id(node_id), type(node_type), parent_id(parent) {}
  virtual ~QorUdmNode() = default;
  QorUdmNode(const QorUdmNode&) = delete;
  QorUdmNode& operator=(const QorUdmNode&) = delete;

  // What a kind adds to the common life of an object. All run under the document's lock, held for
  // writing, and must not take it.

  // The document is about to be written: bring the element up to date with what is in memory.
  virtual void BeforeSave(QorUdmDocument& /*document*/) {}

  // A loaded element has just become this object: read what is kept in memory, and mend it. Comes
  // before the object is in the index; its parent is. False: the element is no sound object and
  // stays without one.
  virtual bool AfterLoad(QorUdmDocument& /*document*/) { return true; }

  // Another object has just left the document. Must not add or remove objects itself.
  virtual void OnRemoved(udm::Change& /*change*/, const QorUdmNode& /*removed*/) {}

  // A graph began or ceased to plot this object, so its list of receivers is out of date.
  virtual void OnPlotsChanged() {}

  const uint32_t id;
  const QorUdmNodeType type;
  const uint32_t parent_id;  // a column's data set; 0 for the others

  std::atomic<uint32_t> age{1};
  std::atomic<bool> disposed{false};       // removed from its document
  std::weak_ptr<QorUdmDocument> document;  // set when the object enters the index
  xmlNodePtr element = nullptr;            // guarded by the document's lock; null once disposed
  udm::Signaler signaler;
};

namespace udm {

// The objects of a document in ascending order of their ids. Guarded by the document's lock.
class ObjectIndex {
 public:
  struct Entry {
    uint32_t id;
    std::shared_ptr<QorUdmNode> node;
    QorUdmNode* operator->() const { return node.get(); }
    QorUdmNode& operator*() const { return *node; }
  };

  // Null when there is no such object, or one of another type. Nothing is logged.
  QorUdmNode* Find(uint32_t id, QorUdmNodeType type = kQorUdmNodeAny) const;
  template <class Kind>
  Kind* Find(uint32_t id) const {
    return static_cast<Kind*>(Find(id, Kind::kType));
  }

  // An id that is taken keeps its object; the new one is refused with false.
  bool Insert(std::shared_ptr<QorUdmNode> node);
  std::shared_ptr<QorUdmNode> Remove(uint32_t id);

  // for (const ObjectIndex::Entry& object : document->objects) if (object->type == ...) ...
  const Entry* begin() const { return mEntries.data(); }
  const Entry* end() const { return mEntries.data() + mEntries.size(); }
  bool empty() const { return mEntries.empty(); }

  // Objects of one type, and of one parent when that isn't 0: how many, and the id of the n-th
  // (from 0), 0 when there is none.
  uint32_t CountOf(QorUdmNodeType type, uint32_t parent = 0) const;
  uint32_t NthOf(QorUdmNodeType type, uint32_t n, uint32_t parent = 0) const;

 private:
  std::vector<Entry> mEntries;  // sorted; new ids are nearly always the highest
  std::array<std::vector<uint32_t>, kQorUdmNodeAny> mIds;  // those of each type, sorted
};

}  // namespace udm

// A file that travels in the document's archive.
struct QorUdmAttachment {
  std::string name;        // the member's name: "qorudm/" and the attachment's, cut to 99 bytes
  std::string given_name;  // the attachment's whole name; empty while only the member's is known
  uint32_t size = 0;
  std::string source_path;              // read at the next save; may be empty
  std::shared_ptr<const uint8_t> data;  // may be null; with neither, the bytes are in the archive
  bool dirty = false;                   // not in the archive yet
};

struct QorUdmDocument : std::enable_shared_from_this<QorUdmDocument> {
  explicit QorUdmDocument(QorUdmDocumentId handle) : id(handle) {}
  ~QorUdmDocument();
  QorUdmDocument(const QorUdmDocument&) = delete;
  QorUdmDocument& operator=(const QorUdmDocument&) = delete;

  const QorUdmDocumentId id;
  qor::SharedMutex lock;

  xmlDocPtr xml GUARDED_BY(lock) = nullptr;
  xmlNodePtr root GUARDED_BY(lock) = nullptr;  // "Document"

  // Sections of the document; null until they exist.
  xmlNodePtr header_end GUARDED_BY(lock) = nullptr;  // the last element of the file header
  xmlNodePtr file_name GUARDED_BY(lock) = nullptr;
  xmlNodePtr data_world GUARDED_BY(lock) = nullptr;
  xmlNodePtr page GUARDED_BY(lock) = nullptr;
  xmlNodePtr page_table GUARDED_BY(lock) = nullptr;
  xmlNodePtr notes GUARDED_BY(lock) = nullptr;  // "PageText" of the first page
  xmlNodePtr brain GUARDED_BY(lock) = nullptr;  // the document-level "MBLBrain"
  xmlNodePtr data_source_server GUARDED_BY(lock) = nullptr;
  xmlNodePtr blocks GUARDED_BY(lock) = nullptr;
  xmlNodePtr data_marks GUARDED_BY(lock) = nullptr;

  udm::ObjectIndex objects GUARDED_BY(lock);

  // The elements "CalcColumnSource2", by the column that they calculate. Where a file has several
  // for one, the first counts.
  std::multimap<uint32_t, xmlNodePtr> calculated_sources GUARDED_BY(lock);

  // Objects that left the index while somebody still uses them: their last signals may be on their
  // way, and whoever stops observing must be able to wait for them.
  std::vector<std::weak_ptr<QorUdmNode>> removed GUARDED_BY(lock);

  uint32_t page_table_id GUARDED_BY(lock) = 0;
  bool page_table_visible GUARDED_BY(lock) = false;
  std::string data_path
      GUARDED_BY(lock);  // where it is written when no path is given; may be empty
  std::string session_id GUARDED_BY(lock);
  std::string session_desc GUARDED_BY(lock);
  bool is_collecting GUARDED_BY(lock) = false;
  bool can_control GUARDED_BY(lock) = false;

  // The archive behind the document; a document with an empty archive path is written as bare XML.
  std::string archive_path GUARDED_BY(lock);
  std::vector<QorUdmAttachment> attachments GUARDED_BY(lock);
  qor::Mutex save_mutex;  // held around a whole save, outside `lock`: one at a time

  // What qor_udm_document_get_info hands out. set_info replaces the record; older ones stay
  // readable until the document is freed.
  const _QorUdmDocumentInfo& info() const REQUIRES_SHARED(lock);
  void set_info(const _QorUdmDocumentInfo& info) REQUIRES(lock);

  // Keeps something readable until the document is freed: what a flat function shows its caller
  // without giving it away.
  void Keep(std::shared_ptr<const void> shown) EXCLUDES(mKeptMutex) {
    qor::MutexLock lock(mKeptMutex);
    mKept.push_back(std::move(shown));
  }

  std::atomic<uint32_t> id_counter{100};       // the last object id that was drawn
  std::atomic<uint32_t> age{1};                // its own changes and those of all its objects
  std::atomic<bool> has_hidden_change{false};  // one that is saved, but left the age as it was
  udm::Signaler signaler;

  // The elements of the page that belong to another object, by its id: their "SubordinateToID".
  // The answer holds as long as the lock does.
  using Subordinates = std::unordered_map<uint32_t, std::vector<xmlNodePtr>>;
  std::shared_ptr<const Subordinates> subordinates() REQUIRES_SHARED(lock) EXCLUDES(mFoundMutex);

  // The children of "DataSourceServer" that have an "ID", in their order. Formulas are among them,
  // so there may be thousands. The answer holds as long as the lock does.
  struct Source {
    uint32_t id;
    const xmlNode* element;
  };
  std::shared_ptr<const std::vector<Source>> sources() REQUIRES_SHARED(lock) EXCLUDES(mFoundMutex);

  // An element of the page or a source came or went: both are looked for again.
  void forget_found() REQUIRES(lock) EXCLUDES(mFoundMutex);

  // Counts the emissions under way, so that freeing the document can wait for them.
  bool BeginEmission() EXCLUDES(mEmissionMutex);  // false once the document is silent
  void EndEmission() EXCLUDES(mEmissionMutex);
  void Silence() EXCLUDES(mEmissionMutex);

 private:
  struct Info {
    std::string app_version;
    std::string build_date;
    _QorUdmDocumentInfo record;  // points into the texts above
  };
  std::vector<std::unique_ptr<const Info>> mInfos GUARDED_BY(lock);  // the last one holds
  qor::Mutex mFoundMutex;
  std::shared_ptr<const Subordinates> mSubordinates GUARDED_BY(mFoundMutex);
  std::shared_ptr<const std::vector<Source>> mSources GUARDED_BY(mFoundMutex);
  qor::Mutex mKeptMutex;
  std::vector<std::shared_ptr<const void>> mKept GUARDED_BY(mKeptMutex);
  qor::Mutex mEmissionMutex;
  qor::Condition mEmissionsDone;
  int mEmissions GUARDED_BY(mEmissionMutex) = 0;
  bool mSilent GUARDED_BY(mEmissionMutex) = false;
};

namespace udm {

// ---- Handles ----

// The open document with that handle, kept alive for as long as the result is. Null for 0, and with
// a log line for any other handle that names none.
DocumentRef get_document(QorUdmDocumentId id);

// Gives a new, empty record its handle, from which on get_document finds it. Who can't finish the
// document calls qor_udm_document_free.
DocumentRef register_document();

// ---- Object ids ----

// The next id, and a wanted one above the counter (0 asks for the next; 0 when it is refused).
uint32_t qor_udm_document_id_next(QorUdmDocument& document);
uint32_t qor_udm_document_id_try(QorUdmDocument& document, uint32_t wanted);

// The next id for a block. All documents share that counter; the id may be in use in one of them.
uint32_t next_block_id();

// ---- Changes ----

// Gathers signals and sends them, in order, when it goes out of scope. Declare it before the lock
// under which the change happens, so that the lock is released first. For changes that don't need
// the document for themselves, such as writing cells; everything else uses a Change.
class Signals {
 public:
  explicit Signals(QorUdmDocument& document) : mDocument(document) {}
  ~Signals();
  Signals(const Signals&) = delete;
  Signals& operator=(const Signals&) = delete;

  // Signals of the document and of an object. A disposed object says nothing any more.
  void Emit(QorUdmSignal signal, uint32_t a = 0, uint32_t b = 0, uint32_t c = 0);
  void Emit(QorUdmNode& object, QorUdmSignal signal, uint32_t a = 0, uint32_t b = 0,
            uint32_t c = 0);

  // Something of the object, or of the document itself, has changed: its age and the document's
  // rise by one, and the document says "age updated".
  void BumpAge(QorUdmNode& object);
  void BumpAge();

  // The document's age rises without a signal: for what is never saved.
  void BumpAgeQuietly();

  // The document's age stays for now (see qor_udm_document_settle_age), but it says "age updated".
  void HideChange() {
    HideQuietly();
    mOwesAgeUpdated = true;
  }
  // The same for cells whose writer will report them itself.
  void HideQuietly() {
    if (!mDocument.has_hidden_change) mDocument.has_hidden_change = true;
  }

 protected:
  struct Pending {
    std::shared_ptr<QorUdmNode> object;  // null: the document
    QorUdmSignal signal;
    uint32_t a, b, c;
  };
  QorUdmDocument& mDocument;
  std::vector<Pending> mPending;
  bool mOwesAgeUpdated = false;  // something must be saved, and no "age updated" has said so yet
};

// One change of a document: holds its lock for writing, then releases it and sends the signals.
class SCOPED_CAPABILITY Change : public Signals {
 public:
  explicit Change(QorUdmDocument& document) ACQUIRE(document.lock);
  ~Change() RELEASE();

  QorUdmDocument& document() const { return mDocument; }

  // Binds the object to its element and puts it into the index; the document's age grows by the
  // object's own. False when the id is taken.
  bool AddObject(std::shared_ptr<QorUdmNode> object, xmlNodePtr element);

  // Takes the object out of the index, frees its element with everything below it and lets it say
  // "disposed"; the other objects hear of it at once (OnRemoved). The parent's age grows by the
  // object's and one more, and the document's by one. False, with a log line, when there is no such
  // object.
  bool RemoveObject(uint32_t id, QorUdmNodeType type);
};

// The object that an element belongs to, null for most elements.
inline QorUdmNode* object_of(const xmlNode* element) {
  return static_cast<QorUdmNode*>(element->_private);
}

// Removes an element from the tree and frees it, after the objects that belong to it or to elements
// below it have left the document. Null is allowed.
void release_element(QorUdmDocument& document, xmlNodePtr element) REQUIRES(document.lock);

// Registers for a signal of an object, as the flat "on" functions do: an object that is missing or
// of another type is logged and gives 0.
uint32_t object_register(QorUdmDocumentId document, uint32_t object, QorUdmNodeType type,
                         QorUdmSignal signal, QorUdmCallback callback, void* user_data);
void object_unregister(QorUdmDocumentId document, uint32_t object, QorUdmNodeType type,
                       uint32_t callback_id);

// ---- Elements that are no objects ----

// Children of one of the document's sections, addressed by their "ID". `section` is Document (the
// root), MBLBrain, DataSourceServer, Page, PageTable, Blocks or DataMarks; the child's tag may be
// Tag::NotInTable for children of every name. With an owner that isn't 0, only children whose
// "SubordinateToID" names it count. They take the document's lock themselves.
uint32_t child_count(QorUdmDocumentId document, Tag section, Tag child, uint32_t owner);
uint32_t child_get_nth(QorUdmDocumentId document, Tag section, Tag child, uint32_t owner,
                       uint32_t n);
enum class Age { kKeep, kBump };
bool remove_child(QorUdmDocumentId document, Tag section, Tag child, uint32_t id, Age age);

// The first element of the page with that tag that belongs to the owner, or null.
const xmlNode* find_subordinate(QorUdmDocument& document, Tag tag, uint32_t owner)
    REQUIRES_SHARED(document.lock);

// The element of a section, null when the document has none.
xmlNodePtr section_element(QorUdmDocument& document, Tag section) REQUIRES_SHARED(document.lock);

// ---- Writing ----

// The number of the file format that this library writes.
inline constexpr uint32_t kFileFormat = 2;

// The last part of a path; "untitled.xmbl" for an empty one.
std::string file_basename(const std::string& path);

// The whole document as native XML, after BeforeSave of every object. A path becomes the document's
// data path and file name; with null the data path holds and gets the ending ".xmbl" when it has
// another one. Null on failure; otherwise a text from malloc, its length in `length`.
char* document_to_text(QorUdmDocument& document, const char* path, size_t* length)
    EXCLUDES(document.lock);

}  // namespace udm
