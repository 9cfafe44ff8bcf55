/*
 * Thin layer over the system's thread calls, with one branch for Apple and one for Linux.
 */
#include "src/platform/Thread.h"

#include <pthread.h>
#include <unistd.h>

#include <string>

namespace qor {

void NameCurrentThread(std::string_view name) {
#if defined(__APPLE__)
  pthread_setname_np(std::string(name).c_str());
#else
  constexpr size_t kLongest = 15;
  // Linux refuses a longer name instead of cutting it: 16 bytes with the terminator.
  if (name.size() > kLongest) name.remove_prefix(name.size() - kLongest);
  pthread_setname_np(pthread_self(), std::string(name).c_str());
#endif
}

bool IsFirstThreadOfProcess() {
#if defined(__APPLE__)
  return pthread_main_np() != 0;
#else
  return gettid() == getpid();
#endif
}

}  // namespace qor
