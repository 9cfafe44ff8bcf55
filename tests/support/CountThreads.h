#pragma once

#include <filesystem>
#include <iterator>
#include <system_error>

// The threads of this process; none where the system doesn't tell. One that was joined may still
// count for a moment.
inline long CountThreads() {
  std::error_code error;
  return std::distance(std::filesystem::directory_iterator("/proc/self/task", error), {});
}
