#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <span>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/ZDKResult.h"
#include "src/platform/BleHost.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk::ZDK {

class BLELink;

// One characteristic of a connected peripheral. Any thread may call it; callbacks come on the
// radio's queue, with no lock held, and the bytes that they are given last as long as the call.
// Nothing here has a time limit: once the link has ended, completions stay uncalled.
class BLECharacteristic {
 public:
  using Bytes = std::span<const uint8_t>;
  using ReadCompletion = std::function<void(const ZDKResult&, Bytes value)>;
  using NotificationCallback = std::function<void(Bytes value)>;

  BLECharacteristic(std::shared_ptr<BLELink> link, qor::BleCharacteristicId id, uint8_t properties);

  // Completions may be empty. They are matched to answers by their order; a notified value answers
  // a read too. A write without response has no answer, so its completion is never called.
  void Read(ReadCompletion completion) EXCLUDES(mMutex);
  void Write(Bytes bytes, ZDKCompletion completion, bool withResponse) EXCLUDES(mMutex);

  // These two wait up to 8 s for the peripheral and are true when it confirmed, so they must not be
  // called on the queue. The callback replaces the one before and gets every value, read or
  // notified.
  bool StartReceivingNotifications(NotificationCallback callback) EXCLUDES(mMutex);
  bool StopReceivingNotifications() EXCLUDES(mMutex);

  // Drops the completions that wait, uncalled.
  void ClearIO() EXCLUDES(mMutex);

  // The answers, from the peripheral.
  void ReadDidComplete(bool ok, Bytes value) EXCLUDES(mMutex);
  void WriteDidComplete(bool ok) EXCLUDES(mMutex);

  // ---- offered, but not called here

  bool AllowsNotifications() const { return mProperties & qor::kBleNotify; }
  bool AllowsWriting() const {
    return mProperties & (qor::kBleWrite | qor::kBleWriteWithoutResponse);
  }

 private:
  void SetNotificationCallback(NotificationCallback callback) EXCLUDES(mMutex);

  const std::shared_ptr<BLELink> mLink;
  const qor::BleCharacteristicId mId;
  const uint8_t mProperties;
  qor::Mutex mMutex;
  std::shared_ptr<const NotificationCallback> mNotificationCallback GUARDED_BY(mMutex);
  std::deque<ReadCompletion> mReadCompletions GUARDED_BY(mMutex);
  std::deque<ZDKCompletion> mWriteCompletions GUARDED_BY(mMutex);
};

}  // namespace RQ7IO_sdk::ZDK
