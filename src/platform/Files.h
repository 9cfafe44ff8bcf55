#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

namespace qor {

// A new version of a file. It is written beside the old one, which it replaces in one step at the
// end, so that whatever happens in between leaves the old file whole. What a process leaves behind
// that dies meanwhile goes with the next new version of the same file.
class FileReplacement {
 public:
  // Follows symbolic links, and keeps the mode and owner of a file that is already there.
  explicit FileReplacement(const std::string& target);

  // Drops the new version unless it was committed.
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  // False when the target can't be written: it is read-only, no regular file, or in a place where
  // nothing can be created.
  bool IsReady() const { return mFile >= 0; }

  // Where to write: open this path for writing, and close it before Commit().
  const std::string& WritingPath() const { return mWritingPath; }

  // Brings the new version to the disk and puts it in the target's place.
  bool Commit();

 private:
  bool GiveName();

  std::string mTarget;
  std::string mWritingPath;
  std::string mName;  // the new version's name beside the target; empty while it has none
  int mFile = -1;
};

// Writes a whole file in this way.
bool ReplaceFile(const std::string& path, std::string_view bytes);

// The size of an existing regular file.
bool GetFileSize(const std::string& path, uint64_t* size);

// Whether both paths lead to one existing file.
bool IsSameFile(const std::string& a, const std::string& b);

// Copies bytes from a place in one file to the present end of writing in another, and leaves that
// behind them. File systems that can share the bytes between both files do.
bool CopyFileBytes(std::FILE* from, uint64_t offset, uint64_t length, std::FILE* to);

}  // namespace qor
