/*
 * Gives a test a directory of its own below the system's temporary path, writes and reads files
 * there byte for byte, and deletes everything in it on destruction.
 */
#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

// A folder that vanishes with the test.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "qor-test-XXXXXX").string();
    // mkdtemp replaces the X's in the string itself.
    if (mkdtemp(name.data()) != nullptr) mPath = name;
  }
  ~TemporaryFolder() { std::filesystem::remove_all(mPath); }
  // A copy would delete the folder while the other object still uses it.
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  std::string operator/(std::string_view name) const { return mPath + "/" + std::string(name); }

  std::string Write(std::string_view name, std::string_view bytes) const {
    // The unnamed stream closes at the semicolon, so the file is complete before its path is
    // returned.
    std::ofstream(*this / name, std::ios::binary) << bytes;
    return *this / name;
  }
  static std::string Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  std::string mPath;
};
