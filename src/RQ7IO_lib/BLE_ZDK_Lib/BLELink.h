#pragma once

#include <map>
#include <memory>

#include "src/platform/BleHost.h"
#include "src/platform/Mutex.h"

namespace RQ7IO_sdk::ZDK {

// The one connection of a peripheral, which it shares with its characteristics. Any thread.
class BLELink {
 public:
  explicit BLELink(std::shared_ptr<qor::BleHost> host);

  qor::BleHost& Host() const { return *mHost; }
  qor::BleLinkId Id() const { return mId; }

  // Switches the notifications of a characteristic and waits for the answer, at most 8 s. True when
  // the peripheral confirmed. The answer comes on the radio's queue: never call this there.
  bool SetNotify(const qor::BleCharacteristicId& id, bool on) EXCLUDES(mMutex);
  void NotifyStateAnswered(const qor::BleCharacteristicId& id, bool ok) EXCLUDES(mMutex);

  // Ends the waits of SetNotify, the present ones and all that come.
  void EndWaits() EXCLUDES(mMutex);

 private:
  // Answers come in the order of the requests, so a late one is told by counting.
  struct Switches {
    uint64_t asked = 0;
    uint64_t answered = 0;
    bool confirmed = false;
  };

  const std::shared_ptr<qor::BleHost> mHost;
  const qor::BleLinkId mId;
  qor::Mutex mMutex;
  qor::Condition mChanged;
  std::map<qor::BleCharacteristicId, Switches> mSwitches GUARDED_BY(mMutex);
  bool mWaitsEnded GUARDED_BY(mMutex) = false;
};

}  // namespace RQ7IO_sdk::ZDK
