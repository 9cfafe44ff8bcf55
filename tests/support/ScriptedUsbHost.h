/*
 * Simulates a USB bus in memory, so that code for the host side can run against scripted devices.
 * Plugging in a gadget makes a socket, and opening it gives a connection that shares this socket.
 * What the host writes is recorded, unframed and handed to the device; what the device sends is
 * framed and queued by endpoint until a read takes it. The test holds the same socket to script
 * failures, look at the traffic and wait. A socket guards its state with one mutex; the bus has
 * another, which is taken first where both are held.
 */
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <utility>

#include "src/platform/Mutex.h"
#include "src/platform/UsbHost.h"
#include "tests/support/UsbGadget.h"

namespace qor::testing {

// One scripted device in its socket, from plugging in to unplugging: what a test does to the cable
// and what it sees on it. Any thread may use it. Its waits give up, with false, after a minute.
class UsbSocket {
 public:
  explicit UsbSocket(UsbGadget gadget) : mGadget(std::move(gadget)) {}

  const UsbGadget& Gadget() const { return mGadget; }

  // A packet exactly as given, past the device and its framing. Lost unless the device is open.
  void Inject(Bytes packet, uint8_t endpoint = 0x81) {
    Change([&](State& s) { s.Queue(endpoint, {UsbResult::kOk, std::move(packet)}); });
  }
  // A read that fails, in its turn among the packets.
  void InjectFailure(UsbResult result, uint8_t endpoint = 0x81) {
    Change([&](State& s) { s.Queue(endpoint, {result, {}}); });
  }
  // The results of the next opens, or writes; after them all goes well again.
  void ScriptOpens(std::deque<UsbResult> results) {
    Change([&](State& s) { s.nextOpens = std::move(results); });
  }
  void ScriptWrites(std::deque<UsbResult> results) {
    Change([&](State& s) { s.nextWrites = std::move(results); });
  }

  // Every transfer and report that reached the device, with its framing.
  std::vector<Bytes> Writes() { return Look(&State::writes); }
  std::vector<UsbControlRequest> ControlRequests() { return Look(&State::controlRequests); }
  int OpenAttempts() { return Look(&State::openAttempts); }
  int StallsCleared() { return Look(&State::stallsCleared); }
  bool IsOpen() { return Look(&State::open); }

  bool WaitForWrites(size_t count) {
    return Await([&](State& s) { return s.writes.size() >= count; });
  }
  bool WaitUntilClosed() {
    return Await([](State& s) { return !s.open; });
  }
  // Until the reader has dealt with all that was sent and waits for more.
  bool WaitUntilDrained(uint8_t endpoint = 0x81) {
    // The empty queue alone isn't enough: it is empty as soon as the last packet is taken, while
    // the reader may still be working on it. Only a read without a limit sets `waitingOn`, so a
    // reader that polls is never seen as drained.
    return Await([&](State& s) { return s.waitingOn == endpoint && s.input[endpoint].empty(); });
  }

 private:
  friend class ScriptedUsbHost;
  class Connection;

  struct Input {
    UsbResult result;
    Bytes packet;
  };

  struct State {
    bool plugged = true;
    bool open = false;
    // Stays set until the connection is destroyed, so each later read or write on it fails too.
    bool cancelled = false;
    // -1 when there is none, which no endpoint address can equal.
    int waitingOn = -1;  // the endpoint of a read that is blocked
    std::map<uint8_t, std::deque<Input>> input;
    std::deque<UsbResult> nextOpens;
    std::deque<UsbResult> nextWrites;
    std::vector<Bytes> writes;
    std::vector<UsbControlRequest> controlRequests;
    int openAttempts = 0;
    int stallsCleared = 0;

    // Input is dropped while nobody has the device open, so a new connection finds no old packets.
    // An empty packet that is no failure is dropped too; a failure is kept although its packet is
    // empty.
    void Queue(uint8_t endpoint, Input next) {
      const bool isEmptyPacket = next.result == UsbResult::kOk && next.packet.empty();
      if (open && !isEmptyPacket) input[endpoint].push_back(std::move(next));
    }
    // A cancelled connection reports that even when the device has been unplugged as well.
    UsbResult Health() const {
      return cancelled ? UsbResult::kCancelled : plugged ? UsbResult::kOk : UsbResult::kGone;
    }
  };

  // One result is used up per call, and an exhausted script means success: after {kFailed,
  // kStalled} the third call gets kOk.
  static UsbResult TakeNext(std::deque<UsbResult>& script) {
    if (script.empty()) return UsbResult::kOk;
    const UsbResult result = script.front();
    script.pop_front();
    return result;
  }

  // Runs a change under the mutex and returns what it returns. Notifying first is fine, because a
  // woken thread can't look at the state before the mutex is released, and by then the change is
  // done.
  template <class Function>
  auto Change(Function change) -> decltype(change(std::declval<State&>())) {
    MutexLock lock(mMutex);
    mChanged.NotifyAll();
    return change(mState);
  }

  // Returns a copy made under the mutex, which stays as it is while other threads go on.
  template <class Value>
  Value Look(Value State::*member) {
    MutexLock lock(mMutex);
    return mState.*member;
  }

  template <class Predicate>
  bool Await(Predicate holds) {
    // The end is fixed before the loop, so that frequent changes can't prolong the wait.
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    MutexLock lock(mMutex);
    while (!holds(mState)) {
      if (mChanged.WaitUntil(lock, end) == std::cv_status::timeout) return false;
    }
    return true;
  }

  // Never changes, so it is read without the mutex.
  const UsbGadget mGadget;
  Mutex mMutex;
  Condition mChanged;
  State mState GUARDED_BY(mMutex);
};

class UsbSocket::Connection : public UsbConnection {
 public:
  explicit Connection(std::shared_ptr<UsbSocket> socket) : mSocket(std::move(socket)) {}

  // Makes the socket ready for the next open: unread input and the cancellation go, while the
  // scripts, the records and the counts stay. It also wakes WaitUntilClosed.
  ~Connection() override {
    mSocket->Change([](State& s) {
      s.open = s.cancelled = false;
      s.input.clear();
    });
  }

  // A read with a limit times out at once when nothing waits.
  UsbResult Read(uint8_t endpoint, Bytes& packet, std::optional<Limit> limit) override {
    MutexLock lock(mSocket->mMutex);
    State& s = mSocket->mState;
    while (s.Health() == UsbResult::kOk && s.input[endpoint].empty()) {
      if (limit) return UsbResult::kTimedOut;
      // Tells WaitUntilDrained that the reader is blocked now. After a wake-up that brought no
      // input, the endpoint is the same and there is nothing new to tell.
      if (std::exchange(s.waitingOn, endpoint) != endpoint) mSocket->mChanged.NotifyAll();
      mSocket->mChanged.Wait(lock);
    }
    // Reset before the packet is handed over, so that the reader doesn't count as waiting while it
    // deals with it.
    s.waitingOn = -1;
    // Comes before the queue: packets that are still in it aren't delivered after a cancellation
    // or unplugging.
    if (s.Health() != UsbResult::kOk) return s.Health();
    Input next = std::move(s.input[endpoint].front());
    s.input[endpoint].pop_front();
    packet = std::move(next.packet);
    return next.result;
  }

  UsbResult Write(uint8_t endpoint, std::span<const uint8_t> bytes, Limit) override {
    // Only an out endpoint among the descriptors takes a transfer. Otherwise nothing is recorded
    // and no scripted result is used up.
    const bool exists = std::ranges::any_of(mSocket->mGadget.info.endpoints, [&](const auto& e) {
      return e.address == endpoint && !e.IsIn();
    });
    return exists ? Deliver({bytes.begin(), bytes.end()}) : UsbResult::kFailed;
  }

  UsbResult WriteReport(std::span<const uint8_t> report, Limit) override {
    if (!mSocket->mGadget.info.isHid) return UsbResult::kStalled;
    return Deliver({report.begin(), report.end()});
  }

  UsbResult Control(const UsbControlRequest& request, Bytes& data, Limit) override {
    // The top bit of the type marks a request for data from the device, and the answer is always
    // empty.
    if (request.type & 0x80) data.clear();
    return mSocket->Change([&](State& s) {
      // Recorded even when the request then fails because the device is gone or the connection is
      // cancelled.
      s.controlRequests.push_back(request);
      return s.Health();
    });
  }

  UsbResult ClearStall(uint8_t) override {
    return mSocket->Change([](State& s) {
      ++s.stallsCleared;
      return s.Health();
    });
  }

  void Cancel() override {
    mSocket->Change([](State& s) { s.cancelled = true; });
  }

 private:
  UsbResult Deliver(const Bytes& transfer) {
    // A scripted result is used up only while the device is plugged in and not cancelled.
    const UsbResult result = mSocket->Change([](State& s) {
      return s.Health() == UsbResult::kOk ? TakeNext(s.nextWrites) : s.Health();
    });
    if (result != UsbResult::kOk) return result;
    // Recorded before the device gets it, so WaitForWrites may return before the device has
    // reacted.
    mSocket->Change([&](State& s) { s.writes.push_back(transfer); });
    const UsbGadget& gadget = mSocket->mGadget;
    // Called without the socket's mutex, since the device may answer inside Receive, and its
    // answer takes that mutex in Inject.
    if (gadget.device) gadget.device->Receive(UsbGadget::Unframe(gadget.framing, transfer));
    return result;
  }

  const std::shared_ptr<UsbSocket> mSocket;
};

// A USB with scripted devices on it. Any thread may plug and unplug, a device in Receive too.
class ScriptedUsbHost : public UsbHost {
 public:
  // The gadget's location must be free. A gadget that was unplugged may be plugged in again.
  std::shared_ptr<UsbSocket> Plug(UsbGadget gadget) {
    auto socket = std::make_shared<UsbSocket>(gadget);
    if (gadget.device) {
      // The socket owns the gadget and so the device. A shared pointer in the device's callback
      // would close a circle that keeps both alive; with the weak one, bytes sent after the
      // socket's end are dropped.
      gadget.device->Attach([weak = std::weak_ptr(socket), framing = gadget.framing](Bytes bytes) {
        const auto target = weak.lock();
        if (!target) return;
        for (Bytes& packet : UsbGadget::Frame(framing, bytes)) target->Inject(std::move(packet));
      });
    }
    MutexLock lock(mMutex);
    mSockets.push_back(socket);
    Announce(gadget.info, true);
    return socket;
  }

  // Nothing happens when the location is free.
  void Unplug(uint32_t location) {
    // Declared before the lock, so that a last reference is released after the mutex.
    std::shared_ptr<UsbSocket> socket;
    MutexLock lock(mMutex);
    socket = Find(location);
    if (!socket) return;
    std::erase(mSockets, socket);
    // An open connection still holds this socket, and its blocked read wakes up with kGone.
    // Plugging in again makes a new socket and doesn't revive the old connection.
    socket->Change([](UsbSocket::State& s) { s.plugged = false; });
    Announce(socket->mGadget.info, false);
  }

  std::vector<UsbDeviceInfo> List(uint16_t vendorId, uint16_t productId) override {
    MutexLock lock(mMutex);
    return Matching(vendorId, productId);
  }

  UsbResult Open(const UsbDeviceInfo& device, std::unique_ptr<UsbConnection>& connection) override {
    const auto socket = SocketOf(device);
    if (!socket) return UsbResult::kGone;
    const UsbResult result = socket->Change([](UsbSocket::State& s) {
      ++s.openAttempts;
      // A second open is busy and leaves the script alone, but it counts as an attempt.
      const UsbResult next = s.open ? UsbResult::kBusy : UsbSocket::TakeNext(s.nextOpens);
      if (next == UsbResult::kOk) s.open = true;
      return next;
    });
    if (result == UsbResult::kOk) connection = std::make_unique<UsbSocket::Connection>(socket);
    return result;
  }

  UsbResult ReadStringDescriptor(const UsbDeviceInfo& device, UsbString which,
                                 Bytes& descriptor) override {
    const auto socket = SocketOf(device);
    if (!socket) return UsbResult::kGone;
    const auto& all = socket->mGadget.stringDescriptors;
    // A descriptor that the gadget lacks is read as empty, with success.
    descriptor = all.contains(which) ? all.at(which) : Bytes();
    return UsbResult::kOk;
  }

  std::unique_ptr<UsbWatch> Watch(uint16_t vendorId, uint16_t productId,
                                  Observer observer) override {
    auto watch = std::make_unique<Watcher>(*this, vendorId, productId, std::move(observer));
    // Held from the listing to the registration, so that a device plugged in meanwhile is reported
    // once, neither missed nor doubled.
    MutexLock lock(mMutex);
    for (const UsbDeviceInfo& device : Matching(vendorId, productId)) watch->observer(device, true);
    mWatchers.push_back(watch.get());
    return watch;
  }

 private:
  struct Watcher : UsbWatch {
    Watcher(ScriptedUsbHost& host, uint16_t vendorId, uint16_t productId, Observer observer)
        : host(host), vendorId(vendorId), productId(productId), observer(std::move(observer)) {}
    // The list holds bare pointers. Leaving it under the mutex ensures that no announcement
    // reaches a destroyed watcher, and the host must outlive its watchers.
    ~Watcher() override {
      MutexLock lock(host.mMutex);
      std::erase(host.mWatchers, this);
    }
    ScriptedUsbHost& host;
    const uint16_t vendorId;
    const uint16_t productId;
    const Observer observer;
  };

  std::shared_ptr<UsbSocket> Find(uint32_t location) REQUIRES(mMutex) {
    for (const auto& socket : mSockets) {
      if (socket->mGadget.info.location == location) return socket;
    }
    return nullptr;
  }

  std::shared_ptr<UsbSocket> SocketOf(const UsbDeviceInfo& device) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    auto socket = Find(device.location);
    // The location may have a new occupant since the caller got this description; one with another
    // product id isn't taken for the old device.
    return socket && socket->mGadget.info.productId == device.productId ? socket : nullptr;
  }

  std::vector<UsbDeviceInfo> Matching(uint16_t vendorId, uint16_t productId) REQUIRES(mMutex) {
    std::vector<UsbDeviceInfo> devices;
    for (const auto& socket : mSockets) {
      const UsbDeviceInfo& info = socket->mGadget.info;
      if (info.vendorId == vendorId && info.productId == productId) devices.push_back(info);
    }
    return devices;
  }

  void Announce(const UsbDeviceInfo& device, bool arrived) REQUIRES(mMutex) {
    for (const Watcher* watcher : mWatchers) {
      if (watcher->vendorId == device.vendorId && watcher->productId == device.productId) {
        watcher->observer(device, arrived);
      }
    }
  }

  Mutex mMutex;
  std::vector<std::shared_ptr<UsbSocket>> mSockets GUARDED_BY(mMutex);
  std::vector<Watcher*> mWatchers GUARDED_BY(mMutex);
};

// Puts a scripted host in the place of the machine's USB for as long as it lives.
class ScriptedUsb {
 public:
  ScriptedUsb() { UsbHost::Set(mHost); }
  ~ScriptedUsb() { UsbHost::Set(nullptr); }
  // A copy's destructor would remove the host while the original is still in use.
  ScriptedUsb(const ScriptedUsb&) = delete;
  ScriptedUsb& operator=(const ScriptedUsb&) = delete;

  ScriptedUsbHost* operator->() const { return mHost.get(); }

 private:
  const std::shared_ptr<ScriptedUsbHost> mHost = std::make_shared<ScriptedUsbHost>();
};

}  // namespace qor::testing
