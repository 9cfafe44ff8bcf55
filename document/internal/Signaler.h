#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "document/qor_udm_core.h"
#include "src/platform/Mutex.h"

namespace udm {

// The observers of one document or object. Any thread may call everything, also from inside a
// callback.
class Signaler {
 public:
  // Returns the callback id: 1 for the first one, never given again.
  uint32_t Register(QorUdmSignal signal, QorUdmCallback callback, void* user_data) EXCLUDES(mMutex);

  // Waits until the callback no longer runs, unless it is the callback itself that asks. An id that
  // was never handed out is logged.
  void Unregister(uint32_t callback_id) EXCLUDES(mMutex);

  // Whether somebody may be interested: saves gathering what nobody hears.
  bool HasObservers(QorUdmSignal signal) const {
    return (mObserved.load(std::memory_order_acquire) >> signal & 1) != 0;
  }

  // Calls the observers of the signal in the order in which they registered. No lock of the
  // document may be held.
  void Emit(QorUdmSignal signal, QorUdmDocumentId document, uint32_t a, uint32_t b, uint32_t c)
      EXCLUDES(mMutex);

 private:
  struct Entry {
    QorUdmSignal signal;
    QorUdmCallback callback;  // null once unregistered
    void* user_data;
    int running;  // calls under way
  };
  std::atomic<uint32_t> mObserved{0};  // a bit for each signal that ever had an observer
  qor::Mutex mMutex;
  qor::Condition mReturned;
  std::vector<Entry> mEntries GUARDED_BY(mMutex);  // the callback id is the position plus 1
};

}  // namespace udm
