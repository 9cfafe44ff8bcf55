/*
 * Simulates a Bluetooth LE radio and the gadgets around it. Calls that act on a link pass through
 * Count, which picks how they are answered; Answer then sends the event or holds it until
 * ReleaseAnswers. Firmware gets its bytes from Write, and what it sends comes back through Notify.
 * Events reach the handler while mMutex is held, so the handler must not call the radio on the
 * same thread. Firmware is called and attached without that lock, because its sending takes the
 * firmware's own wire lock first and then mMutex.
 */
#include "tests/support/ScriptedRadio.h"

#include <algorithm>
#include <utility>

namespace qor::testing {

using namespace ble_event;

ScriptedRadio::~ScriptedRadio() {
  for (const auto& entry : mPlaced) {
    // The wires hold a pointer to this radio, so firmware that lives longer must lose them. Attach
    // also waits for a send in progress.
    if (entry.second.gadget.firmware) entry.second.gadget.firmware->Attach({});
  }
}

void ScriptedRadio::Place(BleGadget gadget) {
  const std::string identifier = gadget.advertisement.identifier;
  if (gadget.firmware) {
    gadget.firmware->Attach([this, identifier](const Bytes& bytes) {
      constexpr size_t kNotificationSize = 20;
      // Cuts what the firmware sends into notifications: 45 bytes become 20, 20 and 5.
      for (size_t at = 0; at < bytes.size(); at += kNotificationSize) {
        const size_t end = std::min(at + kNotificationSize, bytes.size());
        Notify(identifier, gatt::kFromDevice, Bytes(bytes.data() + at, bytes.data() + end));
      }
    });
  }
  MutexLock lock(mMutex);
  // Placing an identifier again replaces its gadget, with the writes and subscriptions recorded
  // for it.
  SendAdvertisement(mPlaced.insert_or_assign(identifier, Placed{std::move(gadget)}).first->second);
}

void ScriptedRadio::Advertise(const std::string& gadget) {
  MutexLock lock(mMutex);
  SendAdvertisement(mPlaced.at(gadget));
}

// Changes nothing in the radio's own state, whatever the event says.
void ScriptedRadio::Inject(BleEvent event) {
  MutexLock lock(mMutex);
  Send(std::move(event));
}

void ScriptedRadio::SwitchRadio(bool on) {
  MutexLock lock(mMutex);
  mOn = on;
  if (!on) {
    mScanning = false;
    // The links end before the radio reports that it is off. Switching it on again doesn't resume
    // the scan.
    for (auto& entry : mPlaced) EndLink(entry.second, true);
  }
  Send(RadioState{on});
}

void ScriptedRadio::LoseLink(const std::string& gadget) {
  MutexLock lock(mMutex);
  EndLink(mPlaced.at(gadget), true);
}

bool ScriptedRadio::Notify(const std::string& gadget, const BleCharacteristicId& id,
                           const Bytes& value) {
  MutexLock lock(mMutex);
  const Placed& placed = mPlaced.at(gadget);
  // Without a subscription the value is lost, not kept for later.
  if (!placed.notifying.contains(id)) return false;
  Send(Value{placed.link, id, value});
  return true;
}

void ScriptedRadio::SetValue(const std::string& gadget, const BleCharacteristicId& id,
                             Bytes value) {
  MutexLock lock(mMutex);
  // Sends no event. A new id becomes a characteristic that Discover can find from now on.
  mPlaced.at(gadget).gadget.values[id] = std::move(value);
}

void ScriptedRadio::Script(Call call, Manner manner) {
  MutexLock lock(mMutex);
  mManners[call] = manner;
}

void ScriptedRadio::StallAfter(int count) {
  MutexLock lock(mMutex);
  mStallAfter = count;
}

void ScriptedRadio::ReleaseAnswers() {
  MutexLock lock(mMutex);
  mManners.clear();
  mStallAfter.reset();
  // Answers go out in the order in which they were held. EndLink has removed those of ended links,
  // so Answer still finds a gadget for each.
  for (Held& held : std::exchange(mHeld, {}))
    Answer(Manner::kAnswer, held.link, std::move(held.answer));
}

bool ScriptedRadio::IsScanning() {
  MutexLock lock(mMutex);
  return mScanning;
}

BleLinkId ScriptedRadio::LinkOf(const std::string& gadget) {
  MutexLock lock(mMutex);
  return mPlaced.at(gadget).link;
}

bool ScriptedRadio::IsNotifying(const std::string& gadget, const BleCharacteristicId& id) {
  MutexLock lock(mMutex);
  return mPlaced.at(gadget).notifying.contains(id);
}

std::vector<Bytes> ScriptedRadio::Writes(const std::string& gadget, const BleCharacteristicId& id) {
  MutexLock lock(mMutex);
  // Covers all links the gadget has had, and refused writes too.
  return mPlaced.at(gadget).writes[id];
}

int ScriptedRadio::Calls() {
  MutexLock lock(mMutex);
  return mCalls;
}

size_t ScriptedRadio::HeldAnswers() {
  MutexLock lock(mMutex);
  // Counts answers, not calls: a held Discover that finds two services adds two, a held write
  // without response none.
  return mHeld.size();
}

void ScriptedRadio::Start(EventHandler handler) {
  MutexLock lock(mMutex);
  mHandler = std::move(handler);
  Send(RadioState{mOn});
}

void ScriptedRadio::Stop() {
  MutexLock lock(mMutex);
  // Cleared first, so that the links below end without an event.
  mHandler = {};
  mScanning = false;
  for (auto& entry : mPlaced) EndLink(entry.second, false);
}

bool ScriptedRadio::IsRadioOn() {
  MutexLock lock(mMutex);
  return mOn;
}

void ScriptedRadio::StartScan() {
  MutexLock lock(mMutex);
  // The order matters: with the radio off, mScanning must stay false. A scan that already runs
  // doesn't repeat its advertisements.
  if (!mOn || std::exchange(mScanning, true)) return;
  for (const auto& entry : mPlaced) SendAdvertisement(entry.second);
}

void ScriptedRadio::StopScan() {
  MutexLock lock(mMutex);
  mScanning = false;
}

void ScriptedRadio::Connect(BleLinkId link, const std::string& identifier) {
  MutexLock lock(mMutex);
  const Manner manner = Count(Call::kConnect);
  const auto entry = mPlaced.find(identifier);
  // These failures are reported at once, even when the manner is to hold. Link 0 means none, so a
  // gadget takes one link at a time.
  if (!mOn || manner == Manner::kRefuse || entry == mPlaced.end() || entry->second.link != 0)
    return Send(ConnectFailed{link});
  // Set before Answer, which looks the gadget up by its link. While the answer is held, the gadget
  // has a link but isn't up.
  entry->second.link = link;
  Answer(manner, link, Connected{link});
}

void ScriptedRadio::Disconnect(BleLinkId link) {
  MutexLock lock(mMutex);
  if (Placed* placed = Linked(link)) EndLink(*placed, false);
}

void ScriptedRadio::Discover(BleLinkId link, const std::vector<BleCharacteristicId>& wanted) {
  MutexLock lock(mMutex);
  const Manner manner = Count(Call::kDiscover);
  const Placed* placed = Linked(link);
  if (!placed || manner == Manner::kRefuse) return;
  // One service at a time, so that the last may come after the caller has all that it needs.
  std::map<std::string, Characteristics> services;
  for (const auto& id : wanted) {
    // Characteristics that the gadget lacks are left out; if none is found, no event comes.
    if (placed->gadget.values.contains(id))
      services[id.service].found.push_back({id, kBleRead | kBleWrite | kBleNotify});
  }
  for (auto& [service, event] : services) {
    event.link = link;
    Answer(manner, link, std::move(event));
  }
}

void ScriptedRadio::Read(BleLinkId link, const BleCharacteristicId& id) {
  MutexLock lock(mMutex);
  const Manner manner = Count(Call::kRead);
  // The value is copied now, so a held answer doesn't show a later SetValue. A refused read still
  // carries it, marked as failed.
  if (const Placed* placed = Linked(link))
    Answer(manner, link, Value{link, id, placed->gadget.values.at(id), manner != Manner::kRefuse});
}

void ScriptedRadio::Write(BleLinkId link, const BleCharacteristicId& id,
                          std::span<const uint8_t> bytes, bool withResponse) {
  const Bytes value(bytes.begin(), bytes.end());
  MutexLock lock(mMutex);
  const Manner manner = Count(Call::kWrite);
  Placed* placed = Linked(link);
  if (!placed) return;
  placed->writes[id].push_back(value);
  // A held write changes the value at once; only its confirmation waits.
  if (manner != Manner::kRefuse) placed->gadget.values.at(id) = value;
  if (withResponse) Answer(manner, link, Written{link, id, manner != Manner::kRefuse});
  const auto firmware = placed->gadget.firmware;
  lock.Unlock();
  // Unlocked by now, since the firmware may answer on this thread and so enter Notify. Held writes
  // don't reach it, not even after ReleaseAnswers.
  if (firmware && id == gatt::kToDevice && manner == Manner::kAnswer) firmware->Receive(value);
}

void ScriptedRadio::SetNotify(BleLinkId link, const BleCharacteristicId& id, bool on) {
  MutexLock lock(mMutex);
  const Manner manner = Count(Call::kSetNotify);
  Placed* placed = Linked(link);
  if (!placed) return;
  const bool ok = manner != Manner::kRefuse;
  // Takes effect at once, so notifications can come before a held NotifyState.
  if (ok && on) placed->notifying.insert(id);
  if (ok && !on) placed->notifying.erase(id);
  Answer(manner, link, NotifyState{link, id, ok});
}

ScriptedRadio::Placed* ScriptedRadio::Linked(BleLinkId link) {
  for (auto& entry : mPlaced) {
    // Link 0 would match a gadget without a link, so callers must pass a real one.
    if (entry.second.link == link) return &entry.second;
  }
  return nullptr;
}

ScriptedRadio::Manner ScriptedRadio::Count(Call call) {
  ++mCalls;
  // Compares with all calls so far: after StallAfter(3) the fourth is held, whatever its own
  // manner.
  return mStallAfter && mCalls > *mStallAfter ? Manner::kHold : mManners[call];
}

void ScriptedRadio::Answer(Manner manner, BleLinkId link, BleEvent answer) {
  if (manner == Manner::kHold) return mHeld.push_back({link, std::move(answer)});
  Linked(link)->up = true;
  Send(std::move(answer));
}

void ScriptedRadio::Send(BleEvent event) {
  if (mHandler) mHandler(std::move(event));
}

void ScriptedRadio::SendAdvertisement(const Placed& placed) {
  if (mScanning && !placed.up) Send(placed.gadget.advertisement);
}

void ScriptedRadio::EndLink(Placed& placed, bool lost) {
  const BleLinkId link = std::exchange(placed.link, 0);
  if (link == 0) return;
  placed.notifying.clear();
  std::erase_if(mHeld, [link](const Held& held) { return held.link == link; });
  // The exchange stands first so that `up` is cleared in either case. A link lost before any
  // answer went out counts as a failed connection; one that the caller ends is reported as
  // Disconnected.
  if (std::exchange(placed.up, false) || !lost) return Send(Disconnected{link, lost});
  Send(ConnectFailed{link});
}

}  // namespace qor::testing
