#include "document/internal/Signaler.h"

#include <exception>

#include "document/internal/Log.h"

namespace udm {
namespace {

// The callbacks that run on this thread, the innermost first.
struct Call {
  const Signaler* signaler;
  size_t entry;
  const Call* outer;
};
thread_local const Call* innermost_call = nullptr;

bool is_running_here(const Signaler* signaler, size_t entry) {
  for (const Call* call = innermost_call; call != nullptr; call = call->outer) {
    if (call->signaler == signaler && call->entry == entry) return true;
  }
  return false;
}

}  // namespace

uint32_t Signaler::Register(QorUdmSignal signal, QorUdmCallback callback, void* user_data) {
  qor::MutexLock lock(mMutex);
  mEntries.push_back({signal, callback, user_data, 0});
  mObserved.fetch_or(1u << signal, std::memory_order_release);
  return static_cast<uint32_t>(mEntries.size());
}

void Signaler::Unregister(uint32_t callback_id) {
  qor::MutexLock lock(mMutex);
  if (callback_id == 0 || callback_id > mEntries.size()) {
    UDM_LOG(kLogError, "Callback id is out of bounds.");
    return;
  }
  const size_t entry = callback_id - 1;
  mEntries[entry].callback = nullptr;
  if (is_running_here(this, entry)) return;
  while (mEntries[entry].running > 0) mReturned.Wait(lock);
}

void Signaler::Emit(QorUdmSignal signal, QorUdmDocumentId document, uint32_t a, uint32_t b,
                    uint32_t c) {
  qor::MutexLock lock(mMutex);
  for (size_t i = 0; i < mEntries.size(); ++i) {
    const Entry entry = mEntries[i];
    if (entry.callback == nullptr || entry.signal != signal) continue;
    ++mEntries[i].running;
    lock.Unlock();
    const Call call{this, i, innermost_call};
    innermost_call = &call;
    try {
      entry.callback(signal, document, a, b, c, entry.user_data);
    } catch (const std::exception& error) {
      UDM_LOG(kLogError, "callback for signal %u threw: %s", signal, error.what());
    } catch (...) {
      UDM_LOG(kLogError, "callback for signal %u threw", signal);
    }
    innermost_call = call.outer;
    lock.Lock();
    if (--mEntries[i].running == 0) mReturned.NotifyAll();
  }
}

}  // namespace udm
