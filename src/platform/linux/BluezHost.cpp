#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <optional>
#include <thread>
#include <utility>

#include "src/platform/LogOutput.h"
#include "src/platform/Mutex.h"
#include "src/platform/Thread.h"
#include "src/platform/linux/BluezSession.h"
#include "src/platform/linux/Hardware.h"

namespace qor {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr auto kFirstStateLimit = 3s;
constexpr auto kStopLimit = 4s;  // the daemon takes 2 s to end a link
constexpr auto kBusRetryPause = 5s;
// Advertisements are in no hurry, and waking for each of a classroom's costs more than reading it.
constexpr auto kAdvertisementPause = 20ms;

// One thread owns the bus and the session; the calls hand it their work.
class BluezHost : public BleHost {
 public:
  ~BluezHost() override {
    Stop();
    if (mWakeUp >= 0) close(mWakeUp);
  }

  void Start(EventHandler handler) override {
    Stop();
    mHandler = std::move(handler);
    if (IsHardwareOff() || mWakeUp < 0) return mHandler(ble_event::RadioState{false});
    MutexLock lock(mMutex);
    mIsRunning = true;
    mIsOn.reset();
    mThread = std::thread([this] { Run(); });
  }

  void Stop() override {
    {
      MutexLock lock(mMutex);
      mIsRunning = false;
      mStateChanged.NotifyAll();
    }
    if (!mThread.joinable()) return;
    eventfd_write(mWakeUp, 1);
    mThread.join();
  }

  bool IsRadioOn() override {
    const auto end = steady_clock::now() + kFirstStateLimit;
    MutexLock lock(mMutex);
    while (mIsRunning && !mIsOn && mStateChanged.WaitUntil(lock, end) != std::cv_status::timeout) {
    }
    return mIsRunning && mIsOn.value_or(false);
  }

  void StartScan() override { Post(&BluezSession::SetScanning, true); }
  void StopScan() override { Post(&BluezSession::SetScanning, false); }
  void Connect(BleLinkId link, const std::string& identifier) override {
    Post(&BluezSession::Connect, link, identifier);
  }
  void Disconnect(BleLinkId link) override { Post(&BluezSession::Disconnect, link); }
  void Discover(BleLinkId link, const std::vector<BleCharacteristicId>&) override {
    Post(&BluezSession::Discover, link);
  }
  void Read(BleLinkId link, const BleCharacteristicId& id) override {
    Post(&BluezSession::Read, link, id);
  }
  void Write(BleLinkId link, const BleCharacteristicId& id, std::span<const uint8_t> bytes,
             bool withResponse) override {
    Post(&BluezSession::Write, link, id, std::vector(bytes.begin(), bytes.end()), withResponse);
  }
  void SetNotify(BleLinkId link, const BleCharacteristicId& id, bool on) override {
    Post(&BluezSession::SetNotify, link, id, on);
  }

 private:
  using Work = std::function<void(BluezSession&)>;

  template <class Operation, class... Arguments>
  void Post(Operation operation, Arguments... arguments) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    if (!mIsRunning) return;
    mWork.push_back([=](BluezSession& session) { (session.*operation)(arguments...); });
    eventfd_write(mWakeUp, 1);
  }

  // Does the work that waits, or drops it for want of a session. False once the host is stopped.
  bool DoWork(BluezSession* session) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    const std::vector<Work> work = std::exchange(mWork, {});
    const bool isRunning = mIsRunning;
    lock.Unlock();
    for (const Work& item : work) {
      if (session) item(*session);
    }
    return isRunning;
  }

  void Report(BleEvent event) EXCLUDES(mMutex) {
    if (const auto* state = std::get_if<ble_event::RadioState>(&event)) {
      MutexLock lock(mMutex);
      if (std::exchange(mIsOn, state->on) == state->on) return;
      mStateChanged.NotifyAll();
    }
    mHandler(std::move(event));
  }

  void Run() {
    NameCurrentThread("bluetooth bus");
    do {
      try {
        if (const auto bus = SystemBus::Open()) Serve(*bus);
        Report(ble_event::RadioState{false});
      } catch (const std::exception& error) {
        WriteLogLine(std::string("The system bus was left: ") + error.what());
      }
    } while (PauseWithoutBus());
  }

  // Until the bus breaks down or the host is stopped.
  void Serve(SystemBus& bus) {
    BluezSession session(bus, [this](BleEvent event) { Report(std::move(event)); });
    while (DoWork(&session)) {
      if (!Turn(bus, session, SystemBus::Time::max())) return;
    }
    // Links outlive the process, and a sensor that is linked can't be found by anybody.
    session.EndAll();
    const auto end = steady_clock::now() + kStopLimit;
    while (!session.IsIdle() && steady_clock::now() < end && Turn(bus, session, end)) {
    }
  }

  // False when the bus has broken down.
  bool Turn(SystemBus& bus, BluezSession& session, SystemBus::Time end) {
    const SystemBus::Time next = session.Proceed();
    const SystemBus::Time until = std::min({end, next, bus.NextProcess()});
    if (!session.IsOnlyListening() ||
        !Wait({-1, 0, 0}, std::min(until, steady_clock::now() + kAdvertisementPause))) {
      Wait({bus.Descriptor(), bus.Events(), 0}, until);
    }
    if (bus.Process()) return true;
    session.LoseDaemon();
    return false;
  }

  // False when the host is stopped.
  bool PauseWithoutBus() {
    const auto end = steady_clock::now() + kBusRetryPause;
    while (DoWork(nullptr)) {
      if (steady_clock::now() >= end) return true;
      Wait({-1, 0, 0}, end);
    }
    return false;
  }

  // Until then, or until the bus is ready or work has come. True for work.
  bool Wait(pollfd bus, SystemBus::Time end) {
    const auto now = steady_clock::now();
    const auto length = std::clamp<SystemBus::Time>(end, now, now + 1h) - now;
    pollfd awaited[] = {{mWakeUp, POLLIN, 0}, bus};
    poll(awaited, 2, std::chrono::ceil<std::chrono::milliseconds>(length).count());
    eventfd_t count = 0;
    return awaited[0].revents && eventfd_read(mWakeUp, &count) == 0;
  }

  const int mWakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  EventHandler mHandler;  // changes only while there is no thread
  std::thread mThread;

  Mutex mMutex;
  Condition mStateChanged;
  bool mIsRunning GUARDED_BY(mMutex) = false;
  std::optional<bool> mIsOn GUARDED_BY(mMutex);  // empty until it is known
  std::vector<Work> mWork GUARDED_BY(mMutex);
};

}  // namespace

std::shared_ptr<BleHost> MakeBluezHost() {
  return std::make_shared<BluezHost>();
}

}  // namespace qor
