/*
 * Checks the tar functions against the byte layout of the format, against the system's tar program
 * and against damaged headers. Archive() writes a file with one member into a temporary folder,
 * and the tests then read it back, compare its bytes or change them. Opening for reading already
 * looks at the first header, so damage there shows up as the result of mtar_open.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "tests/document/files_helpers.h"
#include "tests/document/temporary_folder.h"

namespace {

using std::string_literals::operator""s;

// Programs declare it by its nine fields.
static_assert(sizeof(MtarArchive) == 6 * sizeof(void*) + 16);

// Writes `size` bytes of x as one member and returns the path of the archive. The data goes in as
// 400 bytes and the rest, to show that a member may be written in pieces. `size` must be at least
// 400, or the subtraction wraps round.
std::string Archive(const TemporaryFolder& folder, const std::string& name, size_t size) {
  const std::string path = folder / "test.xmbl";
  MtarArchive archive;
  EXPECT_EQ(mtar_open(&archive, path.c_str(), "w"), MTAR_ESUCCESS);
  const std::string data(size, 'x');
  EXPECT_EQ(mtar_write_file_header(&archive, name.c_str(), size), MTAR_ESUCCESS);
  EXPECT_EQ(mtar_write_data(&archive, data.data(), 400), MTAR_ESUCCESS);
  EXPECT_EQ(mtar_write_data(&archive, data.data() + 400, size - 400), MTAR_ESUCCESS);
  EXPECT_EQ(mtar_finalize(&archive), MTAR_ESUCCESS);
  EXPECT_EQ(mtar_close(&archive), MTAR_ESUCCESS);
  return path;
}

// Runs a shell command and returns what it printed. An exit status other than 0 fails the test and
// shows that output.
std::string OutputOf(const std::string& command) {
  std::string output;
  std::FILE* pipe = popen(command.c_str(), "r");
  // The variable is an int so that EOF stays distinct from a byte of value 255.
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  EXPECT_EQ(pclose(pipe), 0) << output;
  return output;
}

TEST(Archive, HasTheLayoutThatTarReads) {
  const TemporaryFolder folder;
  const std::string path = Archive(folder, "qorudm/data.udm", 1000);
  const std::string bytes = TemporaryFolder::Read(path);
  // A header of 512 bytes, the 1000 bytes of data filled up to 1024, and two empty records of 512
  // as the end mark.
  ASSERT_EQ(bytes.size(), 512u + 1024 + 1024);
  // The owner's name starts at 265 in a tar header. The s suffix keeps the zero byte in the
  // literal, where a plain C string would end.
  EXPECT_EQ(bytes.substr(265, 9), "qorudm\4\0\1"s);
  // The checksum field starts at 148 with six octal digits, so its closing zero and blank are
  // bytes 154 and 155.
  EXPECT_EQ(bytes.substr(154, 2), "\0 "s);
  EXPECT_EQ(bytes.substr(512, 1000), std::string(1000, 'x'));
  // The data ends at 1512, and 24 zero bytes lead to the next multiple of 512, which is 1536.
  EXPECT_EQ(bytes.substr(1512), std::string(24 + 1024, '\0'));

  const std::string listing = OutputOf("tar tvf " + path + " 2>&1");
  EXPECT_NE(listing.find(" 1000 "), listing.npos) << listing;
  EXPECT_NE(listing.find("qorudm/data.udm"), listing.npos) << listing;
}

TEST(Archive, ReadsMembersInPieces) {
  const TemporaryFolder folder;
  const std::string path = Archive(folder, "qorudm/movie", 1000);
  MtarArchive archive;
  ASSERT_EQ(mtar_open(&archive, path.c_str(), "r"), MTAR_ESUCCESS);
  MtarHeader header;
  // A search without a result must leave the archive usable for the next one.
  EXPECT_EQ(mtar_find(&archive, "qorudm/data.udm", nullptr), MTAR_ENOTFOUND);
  ASSERT_EQ(mtar_find(&archive, "qorudm/movie", &header), MTAR_ESUCCESS);
  EXPECT_EQ(header.size, 1000u);
  EXPECT_EQ(header.mode, 0664u);
  char buffer[1001];
  for (int round = 0; round < 2; ++round) {  // after the last byte it begins again
    EXPECT_EQ(mtar_read_data(&archive, buffer, 999), MTAR_ESUCCESS);
    // One byte is left after 999. Asking for two fails without using it up, so the read of a
    // single byte that follows still succeeds.
    EXPECT_EQ(mtar_read_data(&archive, buffer, 2), MTAR_EREADFAIL);
    EXPECT_EQ(mtar_read_data(&archive, buffer, 1), MTAR_ESUCCESS);
  }
  mtar_close(&archive);
}

TEST(Archive, RefusesDamagedHeaders) {
  const TemporaryFolder folder;
  const std::string sound = TemporaryFolder::Read(Archive(folder, "qorudm/data.udm", 1000));
  struct Case {
    const char* what;
    size_t offset;
    std::string bytes;
    bool seal;
    int error;
  };
  // The sizes are octal. 37777777000 is 512 below 2 to the 32nd, so adding the header's 512 bytes
  // gives 0 in 32 bits. 4001 is 2049, one more than the 2048 bytes behind the header. Twelve
  // sevens need 36 bits.
  const Case cases[] = {
      {"another owner", 265, "someone", true, MTAR_EFOREIGN},
      {"a changed byte", 3, "X", false, MTAR_EBADCHKSUM},
      {"the end", 148, "\0"s, false, MTAR_ENULLRECORD},
      {"a size that wraps round", 124, "37777777000\0"s, true, MTAR_EREADFAIL},
      {"a size past the end", 124, "00000004001\0"s, true, MTAR_EREADFAIL},
      {"a size above 32 bits", 124, "777777777777", true, MTAR_EFAILURE},
      {"a size that is no number", 124, "1x\0"s, true, MTAR_EFAILURE},
  };
  for (const Case& c : cases) {
    std::string bytes = sound;
    bytes.replace(c.offset, c.bytes.size(), c.bytes);
    // Without a new sum these cases would stop at the checksum error and not reach the check they
    // are meant for.
    if (c.seal) SealHeader(bytes.data());
    MtarArchive archive;
    EXPECT_EQ(mtar_open(&archive, folder.Write("damaged", bytes).c_str(), "r"), c.error) << c.what;
  }
  MtarArchive archive;
  EXPECT_EQ(mtar_open(&archive, folder.Write("empty", "").c_str(), "r"), MTAR_EREADFAIL);
  EXPECT_EQ(mtar_open(&archive, (folder / "missing").c_str(), "r"), MTAR_EOPENFAIL);
  EXPECT_STREQ(mtar_strerror(MTAR_EFOREIGN), "unknown error");
}

TEST(Archive, OpensForReadingWhatMayNotBeChanged) {
  const TemporaryFolder folder;
  const std::string path = Archive(folder, "qorudm/data.udm", 1000);
  MtarArchive archive;
  // Replaces the function that opens the file. It refuses modes other than "rb", so mtar_open
  // fails if it asks for write access when called with "r".
  archive.open = [](MtarArchive* self, const char* name, const char* mode) -> int {
    if (std::string_view(mode) != "rb") return MTAR_EOPENFAIL;
    self->stream = std::fopen(name, mode);
    return MTAR_ESUCCESS;
  };
  EXPECT_EQ(mtar_open(&archive, path.c_str(), "r"), MTAR_ESUCCESS);
  mtar_close(&archive);
}

}  // namespace
