/*
 * Numbers each connection, and lets a caller wait until the radio's queue delivers the answer to
 * its notification switch, the time runs out or EndWaits is called.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLELink.h"

#include <atomic>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk::ZDK {
namespace {

constexpr double kNotifySeconds = 8;

std::atomic<qor::BleLinkId> sNextId = 1;

}  // namespace

BLELink::BLELink(std::shared_ptr<qor::BleHost> host) : mHost(std::move(host)), mId(sNextId++) {}

bool BLELink::SetNotify(const qor::BleCharacteristicId& id, bool on) {
  const auto deadline = qor::Deadline::In(kNotifySeconds);
  qor::MutexLock lock(mMutex);
  Switches& switches = mSwitches[id];
  // If request 1 timed out, the next is number 2: the late answer raises answered to 1, which
  // keeps it waiting, and the one after that ends the wait.
  const uint64_t request = ++switches.asked;
  lock.Unlock();
  mHost->SetNotify(mId, id, on);
  lock.Lock();
  while (switches.answered < request && !mWaitsEnded && mChanged.WaitUntil(lock, deadline)) {
  }
  if (switches.answered >= request && switches.confirmed) return true;
  const bool interrupted = mWaitsEnded;
  lock.Unlock();
  if (!interrupted) GUtils::Trace(1, "BLECharacteristicOSX::PlatformSetNotify() failed!");
  return false;
}

void BLELink::NotifyStateAnswered(const qor::BleCharacteristicId& id, bool ok) {
  qor::MutexLock lock(mMutex);
  const auto entry = mSwitches.find(id);
  // An answer that nobody asked for would otherwise count for the next request.
  if (entry == mSwitches.end() || entry->second.answered == entry->second.asked) return;
  ++entry->second.answered;
  entry->second.confirmed = ok;
  mChanged.NotifyAll();
}

void BLELink::EndWaits() {
  qor::MutexLock lock(mMutex);
  // Never reset, so later calls of SetNotify don't wait.
  mWaitsEnded = true;
  mChanged.NotifyAll();
}

}  // namespace RQ7IO_sdk::ZDK
