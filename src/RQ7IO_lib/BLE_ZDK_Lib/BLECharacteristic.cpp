/*
 * Sends reads, writes and notification switches to the link's host, and hands the radio's answers
 * back to whoever asked. Completions wait in two queues, and each answer takes the oldest of its
 * kind. mMutex guards the queues and the callback, and is released before the host or a completion
 * is called.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECharacteristic.h"

#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLELink.h"

namespace RQ7IO_sdk::ZDK {
namespace {

template <class Completion>
Completion TakeOldest(std::deque<Completion>& completions) {
  // Happens when a value is notified with no read waiting, or when an answer comes after ClearIO.
  if (completions.empty()) return {};
  Completion oldest = std::move(completions.front());
  completions.pop_front();
  return oldest;
}

}  // namespace

BLECharacteristic::BLECharacteristic(std::shared_ptr<BLELink> link, qor::BleCharacteristicId id,
                                     uint8_t properties)
    : mLink(std::move(link)), mId(std::move(id)), mProperties(properties) {}

// An empty completion is queued like any other, or its answer would go to the next caller.
void BLECharacteristic::Read(ReadCompletion completion) {
  {
    // Queued before the request goes out, or a quick answer would find no completion.
    qor::MutexLock lock(mMutex);
    mReadCompletions.push_back(std::move(completion));
  }
  mLink->Host().Read(mLink->Id(), mId);
}

void BLECharacteristic::Write(Bytes bytes, ZDKCompletion completion, bool withResponse) {
  // Without response nothing may be queued: the completion would take the answer of a later write.
  if (withResponse) {
    qor::MutexLock lock(mMutex);
    mWriteCompletions.push_back(std::move(completion));
  }
  mLink->Host().Write(mLink->Id(), mId, bytes, withResponse);
}

bool BLECharacteristic::StartReceivingNotifications(NotificationCallback callback) {
  // Set first, so that a value sent right after the switch isn't missed.
  SetNotificationCallback(std::move(callback));
  return mLink->SetNotify(mId, true);
}

bool BLECharacteristic::StopReceivingNotifications() {
  const bool confirmed = mLink->SetNotify(mId, false);
  SetNotificationCallback({});
  return confirmed;
}

void BLECharacteristic::SetNotificationCallback(NotificationCallback callback) {
  // Shared, so that ReadDidComplete can finish calling a callback that another thread replaces.
  auto shared =
      callback ? std::make_shared<const NotificationCallback>(std::move(callback)) : nullptr;
  qor::MutexLock lock(mMutex);
  mNotificationCallback.swap(shared);
}

void BLECharacteristic::ClearIO() {
  // Declared before the lock and so destroyed after it: what the completions captured may need
  // mMutex as it goes.
  std::deque<ReadCompletion> reads;
  std::deque<ZDKCompletion> writes;
  qor::MutexLock lock(mMutex);
  reads.swap(mReadCompletions);
  writes.swap(mWriteCompletions);
}

void BLECharacteristic::ReadDidComplete(bool ok, Bytes value) {
  qor::MutexLock lock(mMutex);
  const ReadCompletion completion = TakeOldest(mReadCompletions);
  const auto notify = mNotificationCallback;
  lock.Unlock();
  if (completion)
    completion({ok ? ZDKErrorCode::kNone : ZDKErrorCode::kReadFailed, "Read completion."}, value);
  // A failure reaches the completion alone.
  if (ok && notify) (*notify)(value);
}

void BLECharacteristic::WriteDidComplete(bool ok) {
  qor::MutexLock lock(mMutex);
  const ZDKCompletion completion = TakeOldest(mWriteCompletions);
  lock.Unlock();
  if (completion)
    completion({ok ? ZDKErrorCode::kNone : ZDKErrorCode::kWriteFailed, "Write completion."});
}

}  // namespace RQ7IO_sdk::ZDK
