/*
 * Keeps the open documents behind numeric handles and carries out changes to their objects and XML
 * elements. A call turns its handle into a shared reference, takes the document's lock and works
 * on the sorted object index, the libxml2 tree and the lists derived from it. A writer uses a
 * Change, which queues signals while it holds the lock and sends them from its base class's
 * destructor once the lock is free. Freeing takes the handle away first, then waits for signals
 * being sent on other threads; the memory goes with the last reference. A single element is freed
 * through release_element, which first clears the pointers to it.
 */
#include "document/internal/Document.h"

#include <libxml/parser.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "document/internal/Load.h"

namespace {

// The emissions that run on this thread, the innermost first.
struct Emission {
  const QorUdmDocument* document;
  const Emission* outer;
};
// Heads a list whose links live on the stacks of running ~Signals calls, so it needs neither
// allocation nor a lock.
thread_local const Emission* innermost_emission = nullptr;

// How many emissions of this document are further up this thread's own call stack. Silence must
// not wait for those, since they can't end before it returns.
int emissions_here(const QorUdmDocument* document) {
  int count = 0;
  for (const Emission* e = innermost_emission; e != nullptr; e = e->outer) {
    count += e->document == document;
  }
  return count;
}

}  // namespace

// Runs when the last reference is gone, so no other thread can be using the document and no lock
// is taken.
QorUdmDocument::~QorUdmDocument() NO_THREAD_SAFETY_ANALYSIS {
  // Somebody may still hold an object; it must not reach for its element any more.
  for (const udm::ObjectIndex::Entry& object : objects) {
    object->disposed = true;
    object->element = nullptr;
  }
  xmlFreeDoc(xml);
}

const _QorUdmDocumentInfo& QorUdmDocument::info() const {
  static const _QorUdmDocumentInfo kNone;
  return mInfos.empty() ? kNone : mInfos.back()->record;
}

void QorUdmDocument::set_info(const _QorUdmDocumentInfo& info) {
  // The copied record still points to the caller's texts until the next two lines turn it to the
  // copies. Each Info has its own allocation, so the pointers stay good when mInfos grows.
  auto copy = std::make_unique<Info>(Info{info.app_version, info.build_date, info});
  copy->record.app_version = copy->app_version.c_str();
  copy->record.build_date = copy->build_date.c_str();
  mInfos.push_back(std::move(copy));
}

// Built on first use and kept until forget_found. Callers hold the document's lock just for
// reading, so several may arrive at once; mFoundMutex lets one of them build the map. Elements
// whose owner is 0 are left out.
std::shared_ptr<const QorUdmDocument::Subordinates> QorUdmDocument::subordinates() {
  qor::MutexLock guard(mFoundMutex);
  if (!mSubordinates) {
    auto found = std::make_shared<Subordinates>();
    for (const xmlNodePtr element : udm::children(page))
      if (const uint32_t owner = udm::get_tag_uint(element, udm::Tag::SubordinateToID))
        (*found)[owner].push_back(element);
    mSubordinates = std::move(found);
  }
  return mSubordinates;
}

std::shared_ptr<const std::vector<QorUdmDocument::Source>> QorUdmDocument::sources() {
  qor::MutexLock guard(mFoundMutex);
  if (!mSources) {
    auto found = std::make_shared<std::vector<Source>>();
    for (const xmlNodePtr element : udm::children(data_source_server))
      if (udm::find_child(element, udm::Tag::ID) != nullptr)
        found->push_back({udm::get_tag_uint(element, udm::Tag::ID), element});
    mSources = std::move(found);
  }
  return mSources;
}

void QorUdmDocument::forget_found() {
  qor::MutexLock guard(mFoundMutex);
  mSubordinates = nullptr;
  mSources = nullptr;
}

// After true the caller must call EndEmission, after false it must not.
bool QorUdmDocument::BeginEmission() {
  qor::MutexLock lock(mEmissionMutex);
  if (mSilent) return false;
  ++mEmissions;
  return true;
}

void QorUdmDocument::EndEmission() {
  qor::MutexLock lock(mEmissionMutex);
  --mEmissions;
  // Wakes all waiters, because each compares the count with the emissions of its own thread and
  // may be content with a number above 0.
  mEmissionsDone.NotifyAll();
}

// Turns new emissions away first, so the count can only fall while this waits. If a callback frees
// its own document, mEmissions is 1 and emissions_here is 1, and there is no wait; a second
// emission on another thread makes it 2 > 1, and this waits for that one.
void QorUdmDocument::Silence() {
  qor::MutexLock lock(mEmissionMutex);
  mSilent = true;
  // A callback may free its own document; its emission ends after this.
  while (mEmissions > emissions_here(this)) mEmissionsDone.Wait(lock);
}

namespace udm {

// ---- Handles ----

namespace {

// Leaked on purpose: documents may be in use while the process ends.
struct Registry {
  qor::SharedMutex lock;
  // Slots are not used again, so an old handle can't come to name a newer document.
  std::vector<DocumentRef> doc_map GUARDED_BY(lock);  // handle n at n - 1; null once freed
};
Registry& registry() {
  static Registry& instance = *new Registry;
  return instance;
}

}  // namespace

void qor_udm_init() {
  static std::once_flag once;
  std::call_once(once, [] {
    xmlInitParser();
    if (const char* level = std::getenv("QOR_UDM_LOG_LEVEL")) {
      qor_udm_log_set_level(std::atoi(level));
    }
  });
}

// The reference is copied under the registry's lock, so a free on another thread can't destroy the
// document between the look-up and its use.
DocumentRef get_document(QorUdmDocumentId id) {
  if (id == 0) return nullptr;
  Registry& all = registry();
  {
    qor::ReaderLock lock(all.lock);
    if (id <= all.doc_map.size() && all.doc_map[id - 1] != nullptr) return all.doc_map[id - 1];
  }
  UDM_LOG(kLogError, "invalid document id %d", id);
  return nullptr;
}

DocumentRef register_document() {
  qor_udm_init();
  Registry& all = registry();
  qor::WriterLock lock(all.lock);
  // Size and push_back are under the same writer lock, so two threads can't draw the same handle.
  // The first document gets 1, which leaves 0 for "none".
  const auto handle = static_cast<QorUdmDocumentId>(all.doc_map.size() + 1);
  all.doc_map.push_back(std::make_shared<QorUdmDocument>(handle));
  return all.doc_map.back();
}

}  // namespace udm

void qor_udm_document_free(QorUdmDocumentId id) {
  DocumentRef document;
  {
    udm::Registry& all = udm::registry();
    qor::WriterLock lock(all.lock);
    // Swapping leaves null in the slot, so a second free of the handle ends in the log line below.
    // The registry's lock is released before Silence, as callbacks that are still running may need
    // get_document.
    if (id != 0 && id <= all.doc_map.size()) document.swap(all.doc_map[id - 1]);
  }
  if (document == nullptr) {
    UDM_LOG(udm::kLogError, "invalid document id %d", id);
    return;
  }
  document->Silence();
  // Declared after `document`, so the lock is released before the reference that may be the last
  // one. Reading suffices, since `disposed` is atomic. The elements stay, because others may still
  // hold the document.
  qor::ReaderLock lock(document->lock);
  for (const udm::ObjectIndex::Entry& object : document->objects) object->disposed = true;
}

namespace udm {

// ---- Object ids ----

namespace {

constexpr uint32_t kFirstBlockId = 262144;
std::atomic<uint32_t> _ephememeral_udm_id_counter{kFirstBlockId};  // the next block's

}  // namespace

// Draws an id without a lock: when another thread moves the counter first, the exchange reloads
// `last` and the loop computes anew.
uint32_t qor_udm_document_id_next(QorUdmDocument& document) {
  uint32_t last = document.id_counter;
  uint32_t next;
  do {
    if (last == UINT32_MAX) return 0;  // all are spent
    next = last + 1;
    // A document that gets so far passes over the ids that blocks may have.
    const uint32_t after_blocks = _ephememeral_udm_id_counter;
    // With blocks up to 262149 drawn, after_blocks is 262150; a document whose last id is 262143
    // would get 262144 and gets 262150 instead.
    if (next >= kFirstBlockId && next < after_blocks) next = after_blocks;
  } while (!document.id_counter.compare_exchange_weak(last, next));
  return next;
}

uint32_t next_block_id() {
  return _ephememeral_udm_id_counter++;
}

// Accepting an id raises the counter to it, so later draws lie above. With the counter at 100, 150
// is accepted and the ids between are skipped; asking for 150 again gives 0. A failed exchange
// reloads `counter`, and the loop checks again whether `wanted` is still above it.
uint32_t qor_udm_document_id_try(QorUdmDocument& document, uint32_t wanted) {
  if (wanted == 0) return qor_udm_document_id_next(document);
  uint32_t counter = document.id_counter;
  while (wanted > counter) {
    if (document.id_counter.compare_exchange_weak(counter, wanted)) return wanted;
  }
  return 0;
}

// ---- Index ----

namespace {

// The first entry whose id is not below the wanted one, or the end. That is also the place to
// insert it, so callers must compare the id before they take it for a match.
auto position(const std::vector<ObjectIndex::Entry>& entries, uint32_t id) {
  return std::lower_bound(
      entries.begin(), entries.end(), id,
      [](const ObjectIndex::Entry& entry, uint32_t wanted) { return entry.id < wanted; });
}

}  // namespace

QorUdmNode* ObjectIndex::Find(uint32_t id, QorUdmNodeType type) const {
  const auto found = position(mEntries, id);
  if (found == mEntries.end() || found->id != id) return nullptr;
  return type == kQorUdmNodeAny || found->node->type == type ? found->node.get() : nullptr;
}

// Keeps mEntries and the id list of the type in step, which CountOf and NthOf rely on when they
// use Find without a null check. The type must be a real one: kQorUdmNodeAny lies just past the
// end of mIds.
bool ObjectIndex::Insert(std::shared_ptr<QorUdmNode> node) {
  const uint32_t id = node->id;
  const auto place = position(mEntries, id);
  if (id == 0 || (place != mEntries.end() && place->id == id)) return false;
  std::vector<uint32_t>& ids = mIds[node->type];
  ids.insert(std::ranges::lower_bound(ids, id), id);
  mEntries.insert(place, Entry{id, std::move(node)});
  return true;
}

std::shared_ptr<QorUdmNode> ObjectIndex::Remove(uint32_t id) {
  const auto found = position(mEntries, id);
  if (found == mEntries.end() || found->id != id) return nullptr;
  // This copy keeps the object alive when its entry is erased.
  std::shared_ptr<QorUdmNode> node = found->node;
  std::vector<uint32_t>& ids = mIds[node->type];
  ids.erase(std::ranges::lower_bound(ids, id));
  mEntries.erase(found);
  return node;
}

uint32_t ObjectIndex::CountOf(QorUdmNodeType type, uint32_t parent) const {
  const std::vector<uint32_t>& ids = mIds[type];
  if (parent == 0) return static_cast<uint32_t>(ids.size());
  return static_cast<uint32_t>(
      std::ranges::count_if(ids, [&](uint32_t id) { return Find(id)->parent_id == parent; }));
}

// With a parent, n falls only at children of that parent, as the left side of && is tested first.
// For children 101 and 105 among other ids, n = 1 passes 101, drops to 0 and returns 105.
uint32_t ObjectIndex::NthOf(QorUdmNodeType type, uint32_t n, uint32_t parent) const {
  const std::vector<uint32_t>& ids = mIds[type];
  if (parent == 0) return n < ids.size() ? ids[n] : 0;
  for (const uint32_t id : ids)
    if (Find(id)->parent_id == parent && n-- == 0) return id;
  return 0;
}

// ---- Changes ----

Signals::~Signals() {
  // Queued last, so observers hear of the single changes before "age updated".
  if (mOwesAgeUpdated) Emit(kQorUdmSignalAgeUpdated);
  // For a Change the lock is already free here, because the derived destructor has run; callbacks
  // may therefore call the flat functions. A silent document drops its signals.
  if (mPending.empty() || !mDocument.BeginEmission()) return;
  const Emission emission{&mDocument, innermost_emission};
  innermost_emission = &emission;
  for (const Pending& pending : mPending) {
    // The queued shared_ptr keeps a removed object alive until its last signal is out.
    Signaler& signaler = pending.object ? pending.object->signaler : mDocument.signaler;
    signaler.Emit(pending.signal, mDocument.id, pending.a, pending.b, pending.c);
  }
  innermost_emission = emission.outer;
  mDocument.EndEmission();
}

void Signals::Emit(QorUdmSignal signal, uint32_t a, uint32_t b, uint32_t c) {
  // Observers are looked for when the change happens, so a signal that nobody observes costs no
  // entry.
  if (mDocument.signaler.HasObservers(signal)) mPending.push_back({nullptr, signal, a, b, c});
}

void Signals::Emit(QorUdmNode& object, QorUdmSignal signal, uint32_t a, uint32_t b, uint32_t c) {
  if (object.disposed || !object.signaler.HasObservers(signal)) return;
  mPending.push_back({object.shared_from_this(), signal, a, b, c});
}

void Signals::BumpAge(QorUdmNode& object) {
  ++object.age;
  BumpAge();
}

void Signals::BumpAge() {
  BumpAgeQuietly();
  Emit(kQorUdmSignalAgeUpdated);
  // The signal is in the queue now, or has no observer, so the destructor need not add another.
  mOwesAgeUpdated = false;
}

void Signals::BumpAgeQuietly() {
  ++mDocument.age;
}

Change::Change(QorUdmDocument& document) : Signals(document) {
  document.lock.lock();
}

Change::~Change() {
  mDocument.lock.unlock();
}

// Nothing is altered when the id is taken. The element gets a plain pointer back to its object,
// which forget_element must clear before the object may go.
bool Change::AddObject(std::shared_ptr<QorUdmNode> object,
                       xmlNodePtr element) NO_THREAD_SAFETY_ANALYSIS {
  if (!mDocument.objects.Insert(object)) return false;
  object->document = mDocument.weak_from_this();
  object->element = element;
  element->_private = object.get();
  mDocument.age += object->age;
  mOwesAgeUpdated = true;
  return true;
}

// The order matters. The object leaves the index first, so that OnRemoved handlers no longer find
// it, and "disposed" is queued before the flag is set, because Emit ignores disposed objects.
bool Change::RemoveObject(uint32_t id, QorUdmNodeType type) NO_THREAD_SAFETY_ANALYSIS {
  if (mDocument.objects.Find(id, type) == nullptr) {
    UDM_LOG(kLogError, "Invalid obj id %u", id);
    return false;
  }
  const std::shared_ptr<QorUdmNode> object = mDocument.objects.Remove(id);
  Emit(*object, kQorUdmSignalDisposed, id);
  object->disposed = true;
  for (const ObjectIndex::Entry& other : mDocument.objects) other->OnRemoved(*this, *object);

  // The removed object's age lives on, one higher, so that the document's age never drops.
  if (QorUdmNode* parent = mDocument.objects.Find(object->parent_id)) {
    // A column of age 5 in a data set of age 3 leaves the data set at 3 + 5 + 1 = 9: the two ages
    // made 8 before, so the sum rises by one, as the document's age does below.
    parent->age += object->age + 1;
  } else if (object->parent_id != 0) {
    UDM_LOG(kLogError, "Failed to locate parent for id %u", id);
  }
  BumpAgeQuietly();
  mOwesAgeUpdated = true;
  // Clears out objects that nobody holds any more, so the list doesn't grow with each removal.
  std::erase_if(mDocument.removed, [](const auto& earlier) { return earlier.expired(); });
  mDocument.removed.push_back(object);

  if (object->element == nullptr) UDM_LOG(kLogError, "Object %u no longer has xml_node!!!", id);
  release_element(mDocument, object->element);
  return true;
}

namespace {

struct Section {
  Tag tag;  // NotInTable: not addressed by tag
  xmlNodePtr QorUdmDocument::*element;
};
// One table serves both uses: section_element looks up a tag, and forget_element clears whichever
// member points to the element. A new section pointer in the document needs a row here, or it
// would dangle after its element is freed.
constexpr Section kSections[] = {
    {Tag::Document, &QorUdmDocument::root},
    {Tag::MBLBrain, &QorUdmDocument::brain},
    {Tag::DataSourceServer, &QorUdmDocument::data_source_server},
    {Tag::Page, &QorUdmDocument::page},
    {Tag::PageTable, &QorUdmDocument::page_table},
    {Tag::Blocks, &QorUdmDocument::blocks},
    {Tag::DataMarks, &QorUdmDocument::data_marks},
    {Tag::NotInTable, &QorUdmDocument::header_end},
    {Tag::NotInTable, &QorUdmDocument::file_name},
    {Tag::NotInTable, &QorUdmDocument::data_world},
    {Tag::NotInTable, &QorUdmDocument::notes},
};

// Nothing may point to an element that is about to go.
void forget_element(QorUdmDocument& document, xmlNodePtr element) REQUIRES(document.lock) {
  if (element->type != XML_ELEMENT_NODE) return;
  for (const Section& section : kSections) {
    if (document.*section.element == element) document.*section.element = nullptr;
  }
  if (has_tag(element, Tag::CalcColumnSource2)) {
    auto& sources = document.calculated_sources;
    // Several sources may calculate the same column, so the entry is picked by its element and the
    // others stay.
    const auto same = sources.equal_range(get_tag_uint(element, Tag::CalcOutColumnID));
    const auto own = std::find_if(same.first, same.second, [element](const auto& source) {
      return source.second == element;
    });
    if (own != same.second) sources.erase(own);
  }
  if (QorUdmNode* object = object_of(element)) {
    object->element = nullptr;
    object->disposed = true;
    element->_private = nullptr;
    // Comes last because it may destroy the object. Objects met in this walk go without a signal
    // or OnRemoved; RemoveObject does that beforehand for the one it was asked to remove.
    document.objects.Remove(object->id);
  }
}

}  // namespace

void release_element(QorUdmDocument& document, xmlNodePtr element) {
  if (element == nullptr) return;
  // Every element below, parents first.
  xmlNodePtr node = element;
  // Walks depth first without recursion: for A with children B and D, and C below B, the order is
  // A, B, C, D. A node without a next sibling leads back up, but not beyond `element`, whose own
  // siblings must stay untouched.
  for (;;) {
    forget_element(document, node);
    // Goes down from elements alone: in libxml2 the children of an entity reference belong to the
    // entity's declaration, not to this tree.
    if (node->type == XML_ELEMENT_NODE && node->children != nullptr) {
      node = node->children;
      continue;
    }
    while (node != element && node->next == nullptr) node = node->parent;
    if (node == element) break;
    node = node->next;
  }
  // The lists hold plain element pointers, so they must go before the memory does.
  document.forget_found();
  // xmlFreeNode doesn't detach a node from its parent and siblings, so this has to come first.
  xmlUnlinkNode(element);
  xmlFreeNode(element);
}

namespace {

enum class Removed { kNo, kAlso };

// Returns a shared_ptr so that the caller can use the object's signaler after the document's lock
// is released.
std::shared_ptr<QorUdmNode> get_doc_and_obj(QorUdmDocumentId document_id, uint32_t object,
                                            QorUdmNodeType type, Removed removed) {
  const DocumentRef document = get_document(document_id);
  if (document == nullptr) return nullptr;
  qor::ReaderLock lock(document->lock);
  if (QorUdmNode* found = document->objects.Find(object, type)) return found->shared_from_this();
  if (removed == Removed::kAlso) {
    for (const std::weak_ptr<QorUdmNode>& candidate : document->removed) {
      std::shared_ptr<QorUdmNode> found = candidate.lock();
      // Removed objects are matched by id alone; `type` isn't compared here.
      if (found != nullptr && found->id == object) return found;
    }
  }
  if (const QorUdmNode* other = document->objects.Find(object)) {
    UDM_LOG(kLogError, "Object with id %d is of type %d (exected %d)", object, other->type, type);
  } else {
    UDM_LOG(kLogError, "No object with id %d", object);
  }
  return nullptr;
}

}  // namespace

uint32_t object_register(QorUdmDocumentId document, uint32_t object, QorUdmNodeType type,
                         QorUdmSignal signal, QorUdmCallback callback, void* user_data) {
  const std::shared_ptr<QorUdmNode> found = get_doc_and_obj(document, object, type, Removed::kNo);
  return found ? found->signaler.Register(signal, callback, user_data) : 0;
}

void object_unregister(QorUdmDocumentId document, uint32_t object, QorUdmNodeType type,
                       uint32_t callback_id) {
  // An object that has left the index may still be sending its last signals, so its observers must
  // be able to unregister too.
  const std::shared_ptr<QorUdmNode> found = get_doc_and_obj(document, object, type, Removed::kAlso);
  if (found) found->signaler.Unregister(callback_id);
}

// ---- Elements that are no objects ----

xmlNodePtr section_element(QorUdmDocument& document, Tag tag) {
  for (const Section& section : kSections) {
    if (section.tag == tag) return document.*section.element;
  }
  UDM_LOG(kLogError, "Unhandled parent tag %d", static_cast<int>(tag));
  return nullptr;
}

namespace {

// Calls `visit` with each of the children until it answers false.
template <class Visit>
void visit_children(QorUdmDocument& document, Tag section, Tag child, uint32_t owner,
                    const Visit& visit) REQUIRES_SHARED(document.lock) {
  // Without an owner the section's children are walked. With one, `section` plays no part: the
  // answer comes from the map of the page's elements.
  if (owner == 0) {
    for (const xmlNode* element : children(section_element(document, section), child))
      if (!visit(element)) return;
    return;
  }
  const auto subordinates = document.subordinates();
  const auto own = subordinates->find(owner);
  if (own == subordinates->end()) return;
  for (const xmlNode* element : own->second)
    if (has_tag(element, child) && !visit(element)) return;
}

}  // namespace

// The visitor answers false at once, so the walk ends at the first match.
const xmlNode* find_subordinate(QorUdmDocument& document, Tag tag, uint32_t owner) {
  const xmlNode* found = nullptr;
  visit_children(document, Tag::Page, tag, owner, [&](const xmlNode* element) {
    found = element;
    return false;
  });
  return found;
}

uint32_t child_count(QorUdmDocumentId document_id, Tag section, Tag child, uint32_t owner) {
  const DocumentRef document = get_document(document_id);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  uint32_t count = 0;
  // Counts children with or without an "ID", whereas child_get_nth numbers just those that have
  // one.
  visit_children(*document, section, child, owner, [&](const xmlNode*) {
    ++count;
    return true;
  });
  return count;
}

uint32_t child_get_nth(QorUdmDocumentId document_id, Tag section, Tag child, uint32_t owner,
                       uint32_t n) {
  const DocumentRef document = get_document(document_id);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  uint32_t count = 0;
  const xmlNode* found = nullptr;
  visit_children(*document, section, child, owner, [&](const xmlNode* element) {
    // For children with ID 7, no ID, and ID 9, n = 1 gives 9: the first raises count to 1, the
    // second is skipped, and the third matches.
    if (find_child(element, Tag::ID) != nullptr && count++ == n) found = element;
    return found == nullptr;
  });
  if (found != nullptr) return get_tag_uint(found, Tag::ID);
  // The walk has reached its end here, so count is the full number; the cast makes the maximum -1
  // when there are none.
  UDM_LOG(kLogError, "Child index %d is OOB (max %d)", n, static_cast<int>(count) - 1);
  return 0;
}

bool remove_child(QorUdmDocumentId document_id, Tag section, Tag child, uint32_t id, Age age) {
  const DocumentRef document = get_document(document_id);
  if (document == nullptr) return false;
  // Declared after `document`, so the signals are sent while the reference still keeps the
  // document alive. When no child is found, nothing is queued and the age stays.
  Change change(*document);
  xmlNodePtr element = find_child_with(section_element(*document, section), child, Tag::ID, id);
  if (element == nullptr) {
    UDM_LOG(kLogError, "child %d does not exists", id);
    return false;
  }
  release_element(*document, element);
  if (age == Age::kBump) {
    change.BumpAge();
  } else {
    // The age stays, but the change is marked as hidden and "age updated" is still sent.
    change.HideChange();
  }
  return true;
}

}  // namespace udm
