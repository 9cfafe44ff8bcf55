#pragma once

#include <cstdint>
#include <optional>

#include "src/platform/Mutex.h"

namespace qor {

// The client's wish to keep the sensors' values of one event.
struct KeepRequest {
  double time = 0;       // the moment that is meant, by Clock::Seconds
  int accumulate = 0;    // above 0: gather this many seconds instead of taking one value
  bool average = false;  // of what was gathered, instead of its sum
  double deadline = 0;   // by Clock::Seconds: after it the keep is answered with what there is
  uint64_t number = 0;   // tells a request from the one before it
};

// Carries one keep at a time from the threads that ask and cancel to the collection thread.
class PendingKeep {
 public:
  // Requests are taken only between these two, and none outlives Close.
  void Open() EXCLUDES(mMutex);
  void Close() EXCLUDES(mMutex);

  // Numbers the request and makes it the pending one, unless there is one. False while closed.
  bool Request(KeepRequest request) EXCLUDES(mMutex);
  // Whether there was one.
  bool Cancel() EXCLUDES(mMutex);

  std::optional<KeepRequest> Get() const EXCLUDES(mMutex);
  // Ends the request with that number. False when it was cancelled meanwhile.
  bool Finish(uint64_t number) EXCLUDES(mMutex);

 private:
  mutable Mutex mMutex;
  bool mIsOpen GUARDED_BY(mMutex) = false;
  uint64_t mRequests GUARDED_BY(mMutex) = 0;
  std::optional<KeepRequest> mRequest GUARDED_BY(mMutex);
};

}  // namespace qor
