/*
 * Exercises the life of a document: its creation, object ids and handles, ages, signals, locks and
 * log. Most tests use the public C functions; AddObject() and RemoveObject() go through the
 * internal Change class to get small objects whose removal can be observed. Heard, Busy and Slow
 * are callbacks that record a signal, call back into the library, and hold a signal open. The
 * threaded tests rely on a fixed order of steps, without which they would hang or prove nothing.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "document/internal/Document.h"
#include "tests/document/TestDocument.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct Heard {
  std::vector<std::vector<uint32_t>> signals;
  static void Signal(QorUdmSignal signal, QorUdmDocumentId, uint32_t a, uint32_t b, uint32_t c,
                     void* heard) {
    static_cast<Heard*>(heard)->signals.push_back({signal, a, b, c});
  }
};

// Adds an object that is nothing but an element with an id.
uint32_t AddObject(QorUdmDocumentId id, uint32_t parent = 0) {
  const DocumentRef document = udm::get_document(id);
  // The change lasts until the function returns, so the new id, the object and its element belong
  // to one change.
  udm::Change change(*document);
  const uint32_t object = udm::qor_udm_document_id_next(*document);
  // The parent is recorded only as an id. The element goes directly below the root whatever the
  // parent is, which allows objects whose parent does not exist.
  change.AddObject(std::make_shared<QorUdmNode>(object, kQorUdmNodeDataMark, parent),
                   udm::add_node(document->root, udm::Tag::DataMark, nullptr));
  return object;
}

bool RemoveObject(QorUdmDocumentId id, uint32_t object) {
  const DocumentRef document = udm::get_document(id);
  return udm::Change(*document).RemoveObject(object, kQorUdmNodeAny);
}

}  // namespace

TEST(NewDocument, HasItsHeaderPageAndTable) {
  const TestDocument document;
  std::string text = document.Text();
  EXPECT_EQ(text,
            "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
            "<Document>\n"
            "  <UDMFileFormat>2</UDMFileFormat>\n"
            "  <Version>6.1.2</Version>\n"
            "  <charset>utf-8</charset>\n"
            "  <ApplicationBuildDateTime>2020-01-02</ApplicationBuildDateTime>\n"
            "  <Copyright></Copyright>\n"
            "  <FileName>run1.xmbl</FileName>\n"
            "  <CreatorOS>2</CreatorOS>\n"
            "  <CreatorApp>4</CreatorApp>\n"
            "  <AbsoluteVersion>6.1.2</AbsoluteVersion>\n"
            "  <Page>\n"
            "    <ID>102</ID>\n"
            "    <BroadcastTo>0</BroadcastTo>\n"
            "    <PageTable>\n"
            "      <ID>101</ID>\n"
            "      <BroadcastTo>0</BroadcastTo>\n"
            "      <Visible>0</Visible>\n"
            "    </PageTable>\n"
            "  </Page>\n"
            "</Document>\n");
  // A version of a single number gets no such element, unlike "6.1.2" above.
  EXPECT_THAT(TestDocument("x", "7").Text(), Not(HasSubstr("AbsoluteVersion")));
}

TEST(NewDocument, TakesItsNameFromThePath) {
  const LogLines log;
  const TestDocument document("");
  EXPECT_TRUE(log.Contain("Empty document path!"));
  EXPECT_EQ(document.Text(), "") << "nowhere to write it to";

  // A dot in a directory name is no extension, a foreign extension is replaced, and the document's
  // own is recognised and kept in any case.
  const struct {
    const char* path;
    const char* name;
  } cases[] = {{"/home/a.b/run", "run.xmbl"}, {"run.txt", "run.xmbl"}, {"/x/run.XMBL", "run.XMBL"}};
  for (const auto& [path, name] : cases) {
    EXPECT_THAT(TestDocument(path).Text(), HasSubstr(std::string("<FileName>") + name + "<"));
  }
  EXPECT_THAT(TestDocument("/x/run.xmbl", "7", true).Text(), HasSubstr("<FileName>run.xmbl<"));
  const TestDocument moved("a.xmbl");
  // A path given on writing is used as it stands: no extension is added to "b".
  EXPECT_THAT(Take(qor_udm_document_to_string(moved, "/other/b")), HasSubstr("<FileName>b<"));
}

TEST(NewDocument, NeedsPathVersionAndDate) {
  const LogLines log;
  EXPECT_EQ(qor_udm_document_new(nullptr), 0u);
  // With only the path set, the version and the date are missing.
  _QorUdmNewDocumentInfo info;
  info.path = "x";
  EXPECT_EQ(qor_udm_document_new(&info), 0u);
  EXPECT_TRUE(log.Contain("3 qor_udm_document_new"));
}

TEST(ObjectIds, AreNeverHandedOutTwice) {
  const TestDocument document;
  EXPECT_EQ(qor_udm_document_new_id(document), 103u);
  // An id beyond those handed out is granted and moves the counter, so 501 follows. 400 is then
  // refused with 0, although nobody received it, and a request for 0 gives simply the next id.
  EXPECT_EQ(qor_udm_document_try_id(document, 500), 500u);
  EXPECT_EQ(qor_udm_document_new_id(document), 501u);
  EXPECT_EQ(qor_udm_document_try_id(document, 400), 0u);
  EXPECT_EQ(qor_udm_document_try_id(document, 0), 502u);
}

TEST(Handles, AreNeverUsedAgain) {
  const LogLines log;
  QorUdmDocumentId freed;
  {
    const TestDocument document;
    freed = document;
  }
  const TestDocument next;
  // The number of the freed document is not given to the next one, so an old handle cannot reach a
  // new document.
  EXPECT_EQ(next, freed + 1);
  EXPECT_FALSE(log.Contain("invalid document id"));
  EXPECT_EQ(qor_udm_document_new_id(0), 0u);
  // Handle 0 fails silently while a freed one is logged. This check has to come before the freed
  // handle is used, because the log only grows.
  EXPECT_FALSE(log.Contain("invalid document id"));
  EXPECT_EQ(qor_udm_document_new_id(freed), 0u);
  EXPECT_TRUE(log.Contain("invalid document id " + std::to_string(freed)));
}

TEST(Handles, FreeingLeavesTheDocumentToItsLastUser) {
  // Both are declared outside the block so that they outlive the handle.
  DocumentRef document;
  std::shared_ptr<QorUdmNode> object;
  Heard heard;
  {
    const TestDocument handle;
    document = udm::get_document(handle);
    const uint32_t id = AddObject(handle);
    qor_udm_document_on_age_updated(handle, Heard::Signal, &heard);
    qor::ReaderLock lock(document->lock);
    // The shared pointer keeps the object after the lock is released; the pointer that Find()
    // returns would not.
    object = document->objects.Find(id)->shared_from_this();
  }
  udm::Change(*document).BumpAge();
  EXPECT_TRUE(heard.signals.empty()) << "a freed document is silent";
  EXPECT_TRUE(object->disposed);
  document.reset();
  // The object outlives the document but its element does not, so the pointer must have been
  // cleared.
  EXPECT_EQ(object->element, nullptr);
}

TEST(Ages, RemovingAnObjectCountsAsOneChange) {
  const TestDocument document;
  const uint32_t parent = AddObject(document);
  const uint32_t child = AddObject(document, parent);
  const uint32_t orphan = AddObject(document, 7777);
  {
    // The block ends the change before the ages are read.
    const DocumentRef record = udm::get_document(document);
    udm::Change change(*record);
    change.BumpAge(*record->objects.Find(child));
  }
  EXPECT_EQ(qor_udm_document_object_age(document, child), 2u);
  const uint32_t age = qor_udm_document_age(document);

  EXPECT_TRUE(RemoveObject(document, child));
  EXPECT_EQ(qor_udm_document_age(document), age + 1);
  // One for the parent's own addition, two for the addition and the change of the child, and one
  // for its removal.
  EXPECT_EQ(qor_udm_document_object_age(document, parent), 1u + 2 + 1);

  const LogLines log;
  // A missing parent is only logged: the removal succeeds and still counts once.
  EXPECT_TRUE(RemoveObject(document, orphan));
  EXPECT_TRUE(log.Contain("Failed to locate parent for id"));
  EXPECT_EQ(qor_udm_document_age(document), age + 2);
  EXPECT_FALSE(RemoveObject(document, orphan));
  EXPECT_THAT(document.Text(), Not(HasSubstr("<ID>" + std::to_string(child))));
}

TEST(Signals, GoToTheirObserversInOrder) {
  const TestDocument document;
  const uint32_t object = AddObject(document);
  Heard first, second, disposed;
  EXPECT_EQ(qor_udm_document_on_age_updated(document, Heard::Signal, &first), 1u);
  EXPECT_EQ(qor_udm_document_on_dataset_added(document, Heard::Signal, &second), 2u);
  // Objects number their callbacks separately from the document, so this one starts at 1 again.
  EXPECT_EQ(qor_udm_object_on_disposed(document, object, Heard::Signal, &disposed), 1u);

  _QorUdmMBLBrainInfo brain;
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &brain));
  EXPECT_THAT(first.signals, ElementsAre(ElementsAre(kQorUdmSignalAgeUpdated, 0, 0, 0)));
  EXPECT_TRUE(second.signals.empty());

  qor_udm_document_unregister_callback(document, 1);
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &brain));
  EXPECT_EQ(first.signals.size(), 1u);
  // The number of an ended observation is not given out again.
  EXPECT_EQ(qor_udm_document_on_age_updated(document, Heard::Signal, &first), 3u);

  RemoveObject(document, object);
  EXPECT_THAT(disposed.signals, ElementsAre(ElementsAre(kQorUdmSignalDisposed, object, 0, 0)));

  const LogLines log;
  // Four numbers would be needed for this one to exist; the document has handed out three.
  qor_udm_document_unregister_callback(document, 4);
  EXPECT_TRUE(log.Contain("Callback id is out of bounds."));
  EXPECT_EQ(qor_udm_object_on_disposed(document, object, Heard::Signal, &disposed), 0u);
  EXPECT_TRUE(log.Contain("No object with id"));
}

namespace {

// A callback that does everything that locks could forbid: reads, changes, registers, and
// unregisters itself.
struct Busy {
  QorUdmDocumentId document;
  uint32_t callback_id = 0;
  int calls = 0;
  static void Signal(QorUdmSignal, QorUdmDocumentId id, uint32_t, uint32_t, uint32_t, void* data) {
    Busy& busy = *static_cast<Busy*>(data);
    ++busy.calls;
    // Comes first, because the change made further down raises the same signal and would otherwise
    // call this function again without end.
    qor_udm_document_unregister_callback(id, busy.callback_id);
    qor_udm_document_set_session_id(id, "from a callback");
    Take(qor_udm_document_to_string(id, nullptr));
    _QorUdmMBLBrainInfo brain;
    qor_udm_mbl_brain_set_info(id, &brain);
    qor_udm_document_on_dataset_added(id, Signal, data);
    qor_udm_document_free(id);
  }
};

}  // namespace

TEST(Signals, MayCallTheLibraryAndEvenFreeTheDocument) {
  // Declared before the document, so it is still in place when the destructor frees the handle
  // that the callback has already freed.
  const LogLines log;
  const TestDocument document;
  Busy busy{document};
  // The number must be stored before the first signal, since the callback uses it to end its own
  // observation.
  busy.callback_id = qor_udm_document_on_age_updated(document, Busy::Signal, &busy);
  _QorUdmMBLBrainInfo brain;
  EXPECT_TRUE(qor_udm_mbl_brain_set_info(document, &brain));
  // One call shows that the nested change did not reach the callback again.
  EXPECT_EQ(busy.calls, 1);
  EXPECT_EQ(qor_udm_document_age(document), 0u);
}

namespace {

struct Slow {
  std::atomic<int> state{0};  // 1 the callback runs, 2 it may end, 3 it has ended
  static void Signal(QorUdmSignal, QorUdmDocumentId, uint32_t, uint32_t, uint32_t, void* data) {
    std::atomic<int>& state = static_cast<Slow*>(data)->state;
    state = 1;
    state.notify_all();
    // Blocks until the test moves the state on from 1.
    state.wait(1);
    // Gives the ending call time to arrive while the callback is still running. If that call did
    // not wait, the test would see 2 instead of 3.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    state = 3;
  }
};

}  // namespace

// Whoever ends an observation may release what the callback uses.
TEST(Signals, EndingAnObservationWaitsForARunningCallback) {
  enum class End { kUnregister, kUnregisterFromRemovedObject, kFreeDocument };
  for (const End end : {End::kUnregister, End::kUnregisterFromRemovedObject, End::kFreeDocument}) {
    SCOPED_TRACE(static_cast<int>(end));
    const LogLines log;
    const TestDocument document;
    const uint32_t object = AddObject(document);
    Slow slow;
    const uint32_t id = end == End::kUnregisterFromRemovedObject
                            ? qor_udm_object_on_disposed(document, object, Slow::Signal, &slow)
                            : qor_udm_document_on_age_updated(document, Slow::Signal, &slow);
    std::thread emitter([&] {
      const _QorUdmMBLBrainInfo brain;
      if (end == End::kUnregisterFromRemovedObject)
        RemoveObject(document, object);
      else
        qor_udm_mbl_brain_set_info(document, &brain);
    });
    // Returns once the callback is running, so the observation is ended in the middle of a signal.
    slow.state.wait(0);
    // Has to come before the ending call, which waits for the callback: in the other order each
    // would wait for the other.
    slow.state = 2;
    slow.state.notify_all();
    if (end == End::kFreeDocument) {
      qor_udm_document_free(document);
    } else if (end == End::kUnregister) {
      qor_udm_document_unregister_callback(document, id);
    } else {
      // The object is already being removed at this point, but its observation can still be ended
      // and waited for.
      qor_udm_object_unregister_callback(document, object, id);
    }
    // Checked before joining, because afterwards the state would be 3 whether or not the ending
    // call had waited.
    EXPECT_EQ(slow.state, 3);
    emitter.join();
  }
}

TEST(Locks, AReaderEntersWhileAWriterWaits) {
  const TestDocument handle;
  const DocumentRef document = udm::get_document(handle);
  std::thread writer;
  {
    qor::ReaderLock lock(document->lock);
    writer = std::thread([&] { qor_udm_document_set_can_control(handle, true); });
    // Leaves the writer time to start waiting for the lock held here.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // Reads under a second reader lock on the same thread. If a waiting writer kept new readers
    // out, this would never return, as the writer waits for the first lock.
    EXPECT_FALSE(qor_udm_document_get_can_control(handle));
  }
  writer.join();
  EXPECT_TRUE(qor_udm_document_get_can_control(handle));
}

TEST(DocumentLog, HandsMessagesToTheInstalledFunction) {
  const LogLines log;
  // A null function is refused and the installed one stays, which is why the complaint arrives in
  // this log.
  EXPECT_EQ(qor_udm_log_set_func(nullptr), nullptr);
  EXPECT_TRUE(log.Contain("2 qor_udm_log_set_func, "));
  // Levels are limited to 7, and the call returns the level it replaces, which the last line uses
  // to put the old one back.
  const int32_t previous = qor_udm_log_set_level(9);
  EXPECT_TRUE(log.Contain("log level set to 7\n"));
  EXPECT_EQ(qor_udm_log_set_level(previous), 7);
}
