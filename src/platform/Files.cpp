#include "src/platform/Files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>
#include <random>

#include "src/platform/Unicode.h"

namespace qor {

namespace {

namespace fs = std::filesystem;

// The file that a path leads to, whether it exists yet or not.
std::string FollowLinks(const std::string& path) {
  constexpr int kMostLinks = 40;
  std::error_code error;
  fs::path file(path);
  for (int i = 0; i < kMostLinks && fs::is_symlink(file, error); ++i) {
    const fs::path link = fs::read_symlink(file, error);
    if (error) break;
    file = link.is_absolute() ? link : file.parent_path() / link;
  }
  return file.string();
}

std::string FolderOf(const std::string& path) {
  const std::string folder = fs::path(path).parent_path().string();
  return folder.empty() ? "." : folder;
}

// New versions of a file are named ".saving-<its name>-<16 digits>" until they take its place.
constexpr size_t kDigitCount = 16;

std::string TemporaryPrefix(const std::string& target) {
  constexpr size_t kRoom = 200;  // of the 255 bytes that a name may have
  const std::string name = fs::path(target).filename().string();
  return ".saving-" + std::string(Utf8Prefix(name, kRoom)) + "-";
}

std::string TemporaryName(const std::string& target) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::random_device random;
  std::string name = FolderOf(target) + "/" + TemporaryPrefix(target);
  for (size_t i = 0; i < kDigitCount; ++i) name += kDigits[random() % 16];
  return name;
}

// Removes the versions that a process left behind when it died. A save under way has its own
// locked.
void RemoveLeftovers(const std::string& target) {
  const std::string prefix = TemporaryPrefix(target);
  std::error_code error;
  for (fs::directory_iterator entry(FolderOf(target), error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename().string();
    if (name.size() != prefix.size() + kDigitCount || !name.starts_with(prefix)) continue;
    const int file = open(entry->path().c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
    if (file < 0) continue;
    if (flock(file, LOCK_EX | LOCK_NB) == 0) unlink(entry->path().c_str());
    close(file);
  }
}

// Some file systems have no way to flush one file; there is nothing better to do on them.
bool Flush(int file) {
  return fsync(file) == 0 || errno == EINVAL || errno == ENOTSUP;
}

}  // namespace

FileReplacement::FileReplacement(const std::string& target) : mTarget(FollowLinks(target)) {
  if (mTarget.empty()) return;
  struct stat old = {};
  const bool exists = stat(mTarget.c_str(), &old) == 0;
  if (exists) {
    if (!S_ISREG(old.st_mode)) return;
    const int writable = open(mTarget.c_str(), O_WRONLY | O_CLOEXEC);
    if (writable < 0) return;
    close(writable);
  }

  const std::string folder = FolderOf(mTarget);
#ifdef O_TMPFILE
  // A file without a name vanishes with the process, should that die before the end.
  mFile = open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
  if (mFile >= 0) {
    mWritingPath = "/proc/self/fd/" + std::to_string(mFile);
    if (access(mWritingPath.c_str(), W_OK) != 0) {
      close(mFile);
      mFile = -1;
    }
  }
#endif
  while (mFile < 0) {
    mName = mWritingPath = TemporaryName(mTarget);
    mFile = open(mName.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0666);
    if (mFile < 0) {
      mName.clear();
      return;
    }
    // Before it was locked another save may have taken it for a leftover.
    flock(mFile, LOCK_EX);
    struct stat own = {};
    if (fstat(mFile, &own) == 0 && own.st_nlink > 0) break;
    close(mFile);
    mFile = -1;
  }
  flock(mFile, LOCK_EX);  // until it is closed
  RemoveLeftovers(mTarget);
  if (exists) {
    // Only root may give files away; others keep the mode at least.
    [[maybe_unused]] const int ignored = fchown(mFile, old.st_uid, old.st_gid);
    fchmod(mFile, old.st_mode & 0777);
  }
}

FileReplacement::~FileReplacement() {
  if (mFile >= 0) close(mFile);
  if (!mName.empty()) unlink(mName.c_str());
}

bool FileReplacement::GiveName() {
  if (!mName.empty()) return true;
  const std::string name = TemporaryName(mTarget);
  if (linkat(AT_FDCWD, mWritingPath.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0) {
    return false;
  }
  mName = name;
  return true;
}

bool FileReplacement::Commit() {
  if (mFile < 0 || !Flush(mFile) || !GiveName()) return false;
  if (rename(mName.c_str(), mTarget.c_str()) != 0) return false;
  mName.clear();
  const int folder = open(FolderOf(mTarget).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder >= 0) {
    Flush(folder);
    close(folder);
  }
  return true;
}

bool ReplaceFile(const std::string& path, std::string_view bytes) {
  FileReplacement replacement(path);
  if (!replacement.IsReady()) return false;
  std::FILE* file = std::fopen(replacement.WritingPath().c_str(), "wb");
  if (file == nullptr) return false;
  const bool written = std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
  return std::fclose(file) == 0 && written && replacement.Commit();
}

bool GetFileSize(const std::string& path, uint64_t* size) {
  struct stat file = {};
  if (stat(path.c_str(), &file) != 0 || !S_ISREG(file.st_mode)) return false;
  *size = static_cast<uint64_t>(file.st_size);
  return true;
}

bool IsSameFile(const std::string& a, const std::string& b) {
  std::error_code error;
  return fs::equivalent(a, b, error) && !error;
}

bool CopyFileBytes(std::FILE* from, uint64_t offset, uint64_t length, std::FILE* to) {
  if (fflush(to) != 0) return false;
#ifdef __linux__
  off_t source = static_cast<off_t>(offset);
  off_t place = ftello(to);
  while (length > 0 && place >= 0) {
    constexpr uint64_t kMostAtOnce = 1u << 30;
    const ssize_t copied = copy_file_range(fileno(from), &source, fileno(to), &place,
                                           std::min(length, kMostAtOnce), 0);
    if (copied <= 0) break;
    length -= static_cast<uint64_t>(copied);
  }
  offset = static_cast<uint64_t>(source);
  if (place < 0 || fseeko(to, place, SEEK_SET) != 0) return false;
#endif
  // What the system could not copy by itself.
  if (length == 0) return true;
  if (fseeko(from, static_cast<off_t>(offset), SEEK_SET) != 0) return false;
  constexpr size_t kChunk = 512 * 1024;
  const auto buffer = std::make_unique<char[]>(kChunk);
  while (length > 0) {
    const size_t size = static_cast<size_t>(std::min<uint64_t>(length, kChunk));
    if (fread(buffer.get(), 1, size, from) != size) return false;
    if (fwrite(buffer.get(), 1, size, to) != size) return false;
    length -= size;
  }
  return true;
}

}  // namespace qor
