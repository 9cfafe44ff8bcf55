/*
 * Holds a single request under a mutex; the collection thread works on a copy and ends it by
 * number, so a newer request is never ended by mistake.
 */
#include "src/collection/passes/PendingKeep.h"

#include <utility>

namespace qor {

void PendingKeep::Open() {
  MutexLock lock(mMutex);
  mIsOpen = true;
}

void PendingKeep::Close() {
  MutexLock lock(mMutex);
  mIsOpen = false;
  mRequest.reset();
}

bool PendingKeep::Request(KeepRequest request) {
  MutexLock lock(mMutex);
  // While one is pending, a second request is dropped, yet the answer is still true.
  if (mIsOpen && !mRequest) {
    request.number = ++mRequests;
    mRequest = request;
  }
  return mIsOpen;
}

bool PendingKeep::Cancel() {
  MutexLock lock(mMutex);
  return std::exchange(mRequest, std::nullopt).has_value();
}

std::optional<KeepRequest> PendingKeep::Get() const {
  MutexLock lock(mMutex);
  return mRequest;
}

bool PendingKeep::Finish(uint64_t number) {
  MutexLock lock(mMutex);
  if (!mRequest || mRequest->number != number) return false;
  mRequest.reset();
  return true;
}

}  // namespace qor
