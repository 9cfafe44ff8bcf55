/*
 * Saves documents to disk and to memory and checks that what can be opened afterwards is complete.
 * The tests build a document with the helpers, write it, open the file afresh and compare cells,
 * notes and attachments. A recurring rule is that a failed save returns false and leaves the old
 * file as it was, above all while attachments still lie in it. The last tests strain this with
 * threads that share a document and with processes that are killed while they save.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <map>
#include <random>
#include <thread>

#include "tests/document/files_helpers.h"
#include "tests/document/temporary_folder.h"

namespace {

namespace fs = std::filesystem;

// The 10 skips the tag itself. The text must contain the element.
std::string FileNameIn(const std::string& xml) {
  const size_t start = xml.find("<FileName>") + 10;
  return xml.substr(start, xml.find('<', start) - start);
}

TEST(Save, GivesTheFileItsExtension) {
  const TemporaryFolder folder;
  // Saving into a missing folder fails, so this one must exist first. Its dot must not be taken
  // for the start of an extension.
  fs::create_directory(folder / "a.b");
  // A foreign extension is replaced, the right one is kept even in capitals, and the leading dot
  // of .run begins a name and not an extension.
  const struct {
    const char* path;
    const char* written;
  } cases[] = {
      {"run", "run.xmbl"},         {"run.txt", "run.xmbl"}, {"run.XMBL", "run.XMBL"},
      {"a.b/run", "a.b/run.xmbl"}, {".run", ".run.xmbl"},
  };
  for (const auto& c : cases) {
    const OwnedDocument document(NewDocument(folder / c.path));
    EXPECT_TRUE(qor_udm_document_write(document, nullptr)) << c.path;
    const std::string xml = TemporaryFolder::Read(folder / c.written);
    EXPECT_EQ(FileNameIn(xml), fs::path(c.written).filename()) << c.path;
  }
}

TEST(Save, OpensAgainWithLongColumnsAndForbiddenCharacters) {
  constexpr uint32_t kCount = 700'000;
  // The fixed seed gives the same values in each run.
  std::mt19937_64 random(1);
  std::vector<double> values(kCount);
  for (double& value : values) value = std::uniform_real_distribution<>(1, 10)(random);
  for (const bool archive : {false, true}) {
    const TemporaryFolder folder;
    const std::string path = folder / "long.xmbl";
    const OwnedDocument document(NewDocument(path, archive));
    AddColumn(document, values);
    _QorUdmNotesPageInfo notes;
    // XML 1.0 forbids character 1, so a file that held it wouldn't open again. It is dropped on
    // writing, and the b after it stays.
    notes.text = "a\001b <&> \"ü\"\nsecond line";
    ASSERT_TRUE(qor_udm_page_notes_set(document, &notes));
    ASSERT_TRUE(qor_udm_document_write(document, nullptr));
    // Ten million bytes for 700,000 rows are over 14 a row, so the values were written with many
    // digits.
    ASSERT_GT(fs::file_size(path), 10'000'000u);

    const OwnedDocument opened(qor_udm_document_open(path.c_str()));
    ASSERT_NE(opened, 0u);
    const uint32_t column = FirstColumn(opened);
    ASSERT_EQ(qor_udm_datacell_count(opened, column), kCount);
    for (uint32_t i = 0; i < kCount; ++i) {
      // Compared exactly, and with ASSERT, so that a fault in reading stops the test at the first
      // wrong row.
      ASSERT_EQ(qor_udm_datacell_get_double(opened, column, i), values[i]) << i;
    }
    _QorUdmNotesPageInfo read;
    ASSERT_TRUE(qor_udm_page_notes_get(opened, &read));
    EXPECT_STREQ(read.text, "ab <&> \"ü\"\nsecond line");
    // The texts in read belong to the caller and must be released.
    qor_udm_notes_page_info_destroy(&read);
  }
}

TEST(Save, LeavesTheOldFileWhenItFails) {
  const TemporaryFolder folder;
  const std::string path = folder / "run.xmbl";
  const OwnedDocument document(NewDocument(path));
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  const std::string saved = TemporaryFolder::Read(path);

  EXPECT_FALSE(qor_udm_document_write(document, (folder / "missing/run.xmbl").c_str()));
  EXPECT_FALSE(qor_udm_document_write(document, (folder / "").c_str()));
  EXPECT_FALSE(qor_udm_document_write(document, "/dev/null"));
  // A save that puts a new file in the target's place would turn the device into a regular file if
  // the user's rights allowed it.
  EXPECT_TRUE(fs::is_character_file("/dev/null"));
  // Root may write whatever the mode says. For others, renaming a file over this one takes rights
  // on the folder alone, so a save must heed the mode of the file itself.
  if (geteuid() != 0) {
    fs::permissions(path, fs::perms::owner_read);
    EXPECT_FALSE(qor_udm_document_write(document, path.c_str()));
  }
  EXPECT_EQ(TemporaryFolder::Read(path), saved);
  _QorUdmExportOptions options;
  options.format = 2;
  EXPECT_FALSE(qor_udm_document_export(document, path.c_str(), &options));
  EXPECT_EQ(qor_udm_document_export_to_string(document, nullptr, &options), nullptr);
}

TEST(Save, KeepsTheModeAndFollowsLinks) {
  const TemporaryFolder folder;
  const std::string path = folder.Write("run.xmbl", "old");
  fs::permissions(path, fs::perms::owner_all);
  fs::create_symlink("run.xmbl", folder / "link.xmbl");
  // The target doesn't exist yet; saving must create new.xmbl and leave the link a link.
  fs::create_symlink("new.xmbl", folder / "dangling.xmbl");
  const OwnedDocument document(NewDocument(path));
  ASSERT_TRUE(qor_udm_document_write(document, (folder / "link.xmbl").c_str()));
  ASSERT_TRUE(qor_udm_document_write(document, (folder / "dangling.xmbl").c_str()));
  EXPECT_TRUE(fs::is_symlink(folder / "link.xmbl"));
  EXPECT_TRUE(fs::is_regular_file(folder / "new.xmbl"));
  EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_all);
  EXPECT_NE(TemporaryFolder::Read(path), "old");
  // The four entries are run.xmbl, new.xmbl and the two links.
  const auto entries = fs::directory_iterator(folder / "");
  EXPECT_EQ(std::distance(begin(entries), end(entries)), 4);  // nothing is left over
}

// ---- Attachments ----

TEST(Attachments, TravelWithTheDocument) {
  const TemporaryFolder folder;
  const std::string a = folder / "a.xmbl";
  const std::string b = folder / "b.xmbl";
  const std::string movie(1'500'000, 'm');
  {
    const OwnedDocument document(NewDocument(a, true));
    ASSERT_TRUE(Attach(document, "note", "old"));
    // The same name again replaces the bytes instead of adding a second entry.
    ASSERT_TRUE(Attach(document, "note", "text"));
    ASSERT_TRUE(Attach(document, "empty", ""));
    const std::string source = folder.Write("source", movie);
    ASSERT_TRUE(qor_udm_document_add_attachment_as_path(document, "movie", source.c_str()));
    EXPECT_EQ(Attachment(document, "movie"), movie);  // before the first save, too
    // The movie is still to be read from this very file, so extracting onto it must not empty it.
    // The comparisons further down would show a loss.
    EXPECT_TRUE(qor_udm_document_extract_attachment(document, "movie", source.c_str()));
    ASSERT_TRUE(qor_udm_document_write(document, nullptr));
    // Now the archive alone holds the movie, and the next save has to read it from the file that
    // it replaces.
    fs::remove(source);
    ASSERT_TRUE(qor_udm_document_write(document, nullptr));  // carried over from the archive
    EXPECT_EQ(Attachment(document, "note"), "text");
    const std::string bytes = TemporaryFolder::Read(a);
    EXPECT_GT(bytes.find("qorudm/data.udm"), bytes.find("qorudm/movie"));
  }
  const OwnedDocument opened(qor_udm_document_open(a.c_str()));
  ASSERT_TRUE(qor_udm_document_write(opened, b.c_str()));
  // After a save elsewhere the attachments are read from the new file, so the old one can go.
  fs::remove(a);
  EXPECT_EQ(Attachment(opened, "movie"), movie);
  EXPECT_EQ(qor_udm_document_get_attachment_size(opened, "empty"), 0u);
  ASSERT_TRUE(qor_udm_document_extract_attachment(opened, "movie", (folder / "out").c_str()));
  EXPECT_EQ(TemporaryFolder::Read(folder / "out"), movie);
  // Empty is not missing: this succeeds and cuts the 1,500,000 bytes already in out down to none.
  ASSERT_TRUE(qor_udm_document_extract_attachment(opened, "empty", (folder / "out").c_str()));
  EXPECT_EQ(fs::file_size(folder / "out"), 0u);
  EXPECT_FALSE(qor_udm_document_extract_attachment(opened, "missing", (folder / "out").c_str()));
  // The target is the archive that the movie is read from.
  EXPECT_FALSE(qor_udm_document_extract_attachment(opened, "movie", b.c_str()));
  // The note has 4 bytes, and a buffer of 3 gets a refusal and not a part.
  uint8_t small[3];
  EXPECT_FALSE(qor_udm_document_extract_attachment_as_data(opened, "note", small, sizeof small));

  // Nothing else may take the place of the archive that holds them.
  _QorUdmExportOptions options;
  for (const uint32_t format : {kQorUdmFileNative, kQorUdmFileCsv}) {
    options.format = format;
    EXPECT_FALSE(qor_udm_document_export(opened, b.c_str(), &options));
  }
  EXPECT_EQ(Attachment(opened, "note"), "text");
}

// Files in memory below every archive, as a program's own input and output.
class FilesInMemory {
 public:
  // The functions are set for the whole process and get no object of this class, hence the static
  // members and the static map. The destructor takes them out again so that later tests work on
  // disk.
  FilesInMemory() { qor_udm_setup_mtar_io(Open, Read, Write, Seek, Close); }
  ~FilesInMemory() {
    qor_udm_setup_mtar_io(nullptr, nullptr, nullptr, nullptr, nullptr);
    Files().clear();
  }

  static std::map<std::string, std::string>& Files() {
    static std::map<std::string, std::string> files;
    return files;
  }

 private:
  // One open archive. The reference stays valid while other files are added, because a std::map
  // doesn't move its values.
  struct Stream {
    std::string& bytes;
    size_t place = 0;
  };
  static Stream& Of(MtarArchive* archive) { return *static_cast<Stream*>(archive->stream); }

  static int Open(MtarArchive* archive, const char* path, const char* mode) {
    // Reading needs a file that exists, while other modes create it. A successful Open allocates a
    // Stream, which Close must delete.
    if (mode[0] == 'r' && !Files().contains(path)) return MTAR_EOPENFAIL;
    archive->stream = new Stream{Files()[path]};
    if (mode[0] == 'w') Of(archive).bytes.clear();
    return MTAR_ESUCCESS;
  }
  static int Read(MtarArchive* archive, void* buffer, uint32_t size) {
    Stream& stream = Of(archive);
    // With fewer bytes left than asked for, it fails and stays where it is, without a partial
    // read.
    if (stream.place + size > stream.bytes.size()) return MTAR_EREADFAIL;
    stream.place += stream.bytes.copy(static_cast<char*>(buffer), size, stream.place);
    return MTAR_ESUCCESS;
  }
  static int Write(MtarArchive* archive, const void* bytes, uint32_t size) {
    Stream& stream = Of(archive);
    // Overwrites what lies there and grows the string at its end: 8 bytes at place 6 of a string
    // of 10 replace 4, add 4 and leave 14.
    stream.bytes.replace(stream.place, size, static_cast<const char*>(bytes), size);
    stream.place += size;
    return MTAR_ESUCCESS;
  }
  static int Seek(MtarArchive* archive, uint32_t offset) {
    Of(archive).place = offset;
    return MTAR_ESUCCESS;
  }
  static int Close(MtarArchive* archive) {
    // The bytes stay in the map for the next Open.
    delete &Of(archive);
    return MTAR_ESUCCESS;
  }
};

TEST(Save, GoesThroughAProgramsOwnOutput) {
  const TemporaryFolder folder;
  const std::string path = folder.Write("run.xmbl", "somebody's file");
  // Declared before the documents, so they are gone before the functions are taken out.
  const FilesInMemory memory;
  const OwnedDocument document(NewDocument(path, true));
  ASSERT_TRUE(Attach(document, "movie", "a film"));
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  AddColumn(document, {1, 2});
  // This save has to carry the film over from the archive in memory.
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  EXPECT_EQ(TemporaryFolder::Read(path), "somebody's file");
  // A single entry means that no temporary name is left in memory either.
  ASSERT_EQ(FilesInMemory::Files().size(), 1u);

  const OwnedDocument opened(qor_udm_document_open(path.c_str()));
  ASSERT_NE(opened, 0u);
  EXPECT_EQ(qor_udm_datacell_count(opened, FirstColumn(opened)), 2u);
  EXPECT_EQ(Attachment(opened, "movie"), "a film");

  // What an unreadable archive may still hold isn't written over.
  FilesInMemory::Files()[path].resize(100);
  // The 100 bytes are less than one tar header of 512, so the first read of a header fails.
  EXPECT_FALSE(qor_udm_document_write(document, nullptr));
  EXPECT_EQ(FilesInMemory::Files()[path].size(), 100u);
}

TEST(Attachments, KeepTheirOldFormWhenTheSourceIsGone) {
  const TemporaryFolder folder;
  const std::string path = folder / "a.xmbl";
  const OwnedDocument document(NewDocument(path, true));
  ASSERT_TRUE(Attach(document, "movie", "old"));
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  const std::string source = folder / "source";
  // The source doesn't exist yet. Adding it succeeds all the same, and the save is what fails.
  ASSERT_TRUE(qor_udm_document_add_attachment_as_path(document, "movie", source.c_str()));
  EXPECT_FALSE(qor_udm_document_write(document, nullptr));
  {
    const OwnedDocument opened(qor_udm_document_open(path.c_str()));
    EXPECT_EQ(Attachment(opened, "movie"), "old");
  }
  folder.Write("source", "new");
  // The failed save hasn't dropped the new source, so it needn't be added again.
  EXPECT_TRUE(qor_udm_document_write(document, nullptr));
  const OwnedDocument opened(qor_udm_document_open(path.c_str()));
  EXPECT_EQ(Attachment(opened, "movie"), "new");
}

TEST(Attachments, AreNeverGivenUpForADamagedArchive) {
  // The headers of the first and of the second begin at 0 and 1024.
  const struct {
    // An attachment of 5 bytes is padded to 512 and takes 1024 with its header. Byte 5 of a header
    // lies in the name, where one wrong bit spoils the sum. A block of zeros looks like the end of
    // a tar file, which could hide what follows without an error.
    size_t offset, zeros;  // without zeros, one bit is wrong
  } kCases[] = {{5, 0}, {1024 + 5, 0}, {0, 512}, {1024, 512}, {1024, std::string::npos}};
  for (const auto& [offset, zeros] : kCases) {
    SCOPED_TRACE(::testing::Message() << zeros << " zeros at " << offset);
    const TemporaryFolder folder;
    const std::string path = folder / "a.xmbl";
    const OwnedDocument document(NewDocument(path, true));
    ASSERT_TRUE(Attach(document, "movie", "bytes"));
    ASSERT_TRUE(Attach(document, "sound", "bytes"));
    ASSERT_TRUE(qor_udm_document_write(document, nullptr));
    std::string damaged = TemporaryFolder::Read(path);
    if (zeros == 0) damaged[offset] ^= 1;
    // Does nothing when zeros is 0. With npos, min cuts the count down to the rest of the file.
    std::fill_n(&damaged[offset], std::min(zeros, damaged.size() - offset), '\0');
    folder.Write("a.xmbl", damaged);
    EXPECT_FALSE(qor_udm_document_write(document, nullptr));
    EXPECT_EQ(TemporaryFolder::Read(path), damaged);
    // Elsewhere the document itself can still be saved.
    EXPECT_FALSE(qor_udm_document_write(document, (folder / "b.xmbl").c_str()));
    EXPECT_NE(OwnedDocument(qor_udm_document_open((folder / "b.xmbl").c_str())), 0u);
    // The save elsewhere must not make the document forget that the damaged archive may still hold
    // its attachments.
    EXPECT_FALSE(qor_udm_document_write(document, nullptr));
  }
}

TEST(Attachments, WaitForAnArchiveThatIsOutOfReach) {
  const TemporaryFolder folder;
  const std::string path = folder / "a.xmbl";
  const std::string other = folder.Write("b.xmbl", "an older save");
  const OwnedDocument document(NewDocument(path, true));
  ASSERT_TRUE(Attach(document, "movie", "bytes"));
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  fs::rename(path, folder / "away");
  // Twice, because a first failure must not make the document drop the attachment and then succeed
  // without it.
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_FALSE(qor_udm_document_write(document, other.c_str()));
    // Unlike with a damaged archive, the other places get nothing: the older save keeps its bytes,
    // and the movie can still come back.
    EXPECT_FALSE(qor_udm_document_write(document, (folder / "new.xmbl").c_str()));
    EXPECT_FALSE(qor_udm_document_write(document, nullptr));
  }
  EXPECT_EQ(TemporaryFolder::Read(other), "an older save");
  EXPECT_FALSE(fs::exists(path));

  fs::rename(folder / "away", path);
  ASSERT_TRUE(qor_udm_document_write(document, other.c_str()));
  EXPECT_EQ(Attachment(OwnedDocument(qor_udm_document_open(other.c_str())), "movie"), "bytes");
}

TEST(Attachments, StayInsideTheArchive) {
  const OwnedDocument document(NewDocument("a.xmbl", true));
  // A part that is just two dots is refused even where the path would end inside, as in a/.., and
  // so is an absolute path. Dots within a longer name are fine.
  for (const char* name : {"..", "../a", "a/../../b", "a/..", "..\\a", "/etc/a"})
    EXPECT_FALSE(Attach(document, name, "bytes")) << name;
  EXPECT_TRUE(Attach(document, "clips/wait...mp4", "bytes"));
}

TEST(Attachments, AreFoundByLongNames) {
  const TemporaryFolder folder;
  const std::string path = folder / "a.xmbl";
  const std::string name(100, 'n');
  const OwnedDocument document(NewDocument(path, true));
  ASSERT_TRUE(Attach(document, name.c_str(), "long"));
  // A tar header has 100 bytes for a name. This one differs from the first just in character 101,
  // so it is refused and can't be mistaken for it.
  EXPECT_FALSE(Attach(document, (name + "2").c_str(), "other"));
  EXPECT_FALSE(Attach(document, "data.udm", "the document's own place"));
  EXPECT_EQ(Attachment(document, name.c_str()), "long");
  ASSERT_TRUE(qor_udm_document_write(document, nullptr));
  const OwnedDocument opened(qor_udm_document_open(path.c_str()));
  EXPECT_EQ(Attachment(opened, name.c_str()), "long");

  // A bare XML file has no place for attachments.
  const OwnedDocument bare(NewDocument(folder / "bare.xmbl"));
  EXPECT_FALSE(Attach(bare, "movie", "bytes"));
}

// ---- Company ----

TEST(Save, SharesTheDocumentWithOtherThreads) {
  const TemporaryFolder folder;
  const OwnedDocument document(NewDocument(folder / "a.xmbl", true));
  const uint32_t column = AddColumn(document, std::vector<double>(1000, 1.0));
  ASSERT_TRUE(Attach(document, "movie", "0"));
  std::atomic<int> saved = 0;
  std::atomic<int> tried = 0;
  std::vector<std::thread> threads;
  for (const char* name : {"a.xmbl", "b.xmbl"}) {
    // The path is a copy, because name changes while the thread runs. The rest is shared by
    // reference and outlives the threads, which are joined below.
    threads.emplace_back([&, path = folder / name] {
      for (int i = 0; i < 20; ++i, ++tried) {
        saved += qor_udm_document_write(document, path.c_str());
      }
    });
  }
  threads.emplace_back([&] {
    // The count of tries rises whether a save succeeds or not, so this loop ends after 2 times 20
    // saves even when some fail.
    for (int i = 1; tried < 40; ++i) {
      Attach(document, "movie", std::to_string(i % 10));
      // One digit replaces another, so a different size would mean that the attachment was missing
      // or half changed for a moment.
      EXPECT_EQ(Attachment(document, "movie").size(), 1u);
      qor_udm_datacell_set_double(document, column, static_cast<uint32_t>(i % 1000), false, i);
    }
  });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(saved, 40);
  for (const char* name : {"a.xmbl", "b.xmbl"}) {
    const OwnedDocument opened(qor_udm_document_open((folder / name).c_str()));
    EXPECT_EQ(qor_udm_datacell_count(opened, FirstColumn(opened)), 1000u);
    EXPECT_EQ(Attachment(opened, "movie").size(), 1u);
  }
}

// ---- Sudden death ----

// Opens the file and answers which version it holds; -1 when anything is missing.
double VersionIn(const std::string& path, uint32_t rows, const std::string& attachment) {
  const OwnedDocument document(qor_udm_document_open(path.c_str()));
  const uint32_t column = FirstColumn(document);
  if (column == 0 || qor_udm_datacell_count(document, column) != rows) return -1;
  if (!attachment.empty() && Attachment(document, "movie") != attachment) return -1;
  const double version = qor_udm_datacell_get_double(document, column, 0);
  // Both ends of the column carry the version; if they differ, two saves got mixed.
  return qor_udm_datacell_get_double(document, column, rows - 1) == version ? version : -1;
}

// One process saves version after version; it is killed somewhere on the way, and what is there
// must be one of the versions, whole.
void KillWhileSaving(bool archive, int rounds) {
  using Clock = std::chrono::steady_clock;
  constexpr uint32_t kRows = 20'000;
  const TemporaryFolder folder;
  const std::string path = folder / "run.xmbl";
  // Left empty for bare XML, which also tells VersionIn to skip the attachment.
  const std::string movie(archive ? 300'000 : 0, 'm');
  const OwnedDocument document(NewDocument(path, archive));
  const uint32_t column = AddColumn(document, std::vector<double>(kRows, 0.0));
  ASSERT_TRUE(!archive || Attach(document, "movie", movie));
  const auto save = [&](double version) {
    qor_udm_datacell_set_double(document, column, 0, true, version);
    qor_udm_datacell_set_double(document, column, kRows - 1, true, version);
    return qor_udm_document_write(document, nullptr);
  };
  ASSERT_TRUE(save(0));
  const auto start = Clock::now();
  // The second save is the one timed, because it replaces an existing file as the children's saves
  // do.
  ASSERT_TRUE(save(0));
  // The longest that a child may live, in microseconds. It follows the moment at which the new file
  // takes the old one's place, so that both sides of that moment are hit on any machine.
  double longest = std::chrono::duration<double, std::micro>(Clock::now() - start).count();

  std::mt19937 random(7);
  int replaced = 0;
  double last = 0;
  for (int round = 1; round <= rounds; ++round) {
    // The child works on its own copy of the document, so its changes don't reach the parent's;
    // just the file is shared.
    const pid_t child = fork();
    if (child == 0) {
      save(round);
      // Ends without running destructors, since the child's copy of folder must not clean up what
      // the parent still uses.
      _exit(0);
    }
    usleep(static_cast<useconds_t>(random() % (static_cast<uint32_t>(longest) + 1)));
    kill(child, SIGKILL);
    // Once the child is gone, nothing writes to the file while it is checked.
    waitpid(child, nullptr, 0);
    const double version = VersionIn(path, kRows, movie);
    // Either the new save took effect or the version before it is still whole. The -1 of a broken
    // file matches neither.
    ASSERT_TRUE(version == last || version == round) << "round " << round << ": " << version;
    replaced += version == round;
    // From 1000 microseconds, the limit goes to 800 after a replaced file and to 1100 after a kept
    // one. The two balance when about 3 in 10 children get through.
    longest *= version == round ? 0.8 : 1.1;
    last = version;
  }
  // Both outcomes must occur, or the kills fell on one side of the replacement alone.
  EXPECT_GT(replaced, 0);
  EXPECT_LT(replaced, rounds);
}

TEST(Save, SurvivesSuddenDeathAsArchive) {
  KillWhileSaving(true, 200);
}
TEST(Save, SurvivesSuddenDeathAsBareXml) {
  KillWhileSaving(false, 200);
}

}  // namespace
