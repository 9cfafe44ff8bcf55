/*
 * Checks that replacing a file clears away an abandoned temporary file for the same target and
 * leaves the others alone.
 */
#include "src/platform/Files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "tests/document/temporary_folder.h"

namespace qor {
namespace {

TEST(FileReplacement, TakesAwayWhatADeadProcessLeft) {
  const TemporaryFolder folder;
  const std::set<std::string> files = {".saving-tea.xmbl-0123456789abcdef",  // left behind
                                       ".saving-tea.xmbl-abcdef0123456789",  // still being written
                                       ".saving-tea.xmbl-x-0123456789abcdef",
                                       ".saving-0123456789abcdef", "tea.xmbl"};
  for (const std::string& name : files)
    close(open((folder / name).c_str(), O_CREAT | O_RDWR, 0666));
  // The lock marks this file as still being written. It is held until the folder has been listed.
  const int writing = open((folder / ".saving-tea.xmbl-abcdef0123456789").c_str(), O_RDWR);
  ASSERT_EQ(flock(writing, LOCK_EX | LOCK_NB), 0);

  EXPECT_TRUE(ReplaceFile(folder / "tea.xmbl", "tea"));
  std::set<std::string> left;
  for (const auto& entry : std::filesystem::directory_iterator(folder / ""))
    left.insert(entry.path().filename().string());
  // Only the unlocked file for "tea.xmbl" goes. The names with "-x" or without a target stay, and
  // the replacement leaves no temporary file of its own.
  std::set<std::string> expected = files;
  expected.erase(".saving-tea.xmbl-0123456789abcdef");
  EXPECT_EQ(left, expected);
  close(writing);
}

}  // namespace
}  // namespace qor
