// The whole use of a device, played once for each message between it and the module, and each time
// that message comes to harm. Either all values are true, or the client is told of a failure and
// the same step works within three tries.

#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <iostream>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tests/module/RecordingDevices.h"
#include "tests/module/Session.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/HarmedLine.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/IdleTime.h"
#include "tests/support/NewerFirmware.h"
#include "tests/support/OlderDevice.h"
#include "tests/support/Repetitions.h"
#include "tests/support/ScriptedRadio.h"

namespace qor::testing {
namespace {

using Values = std::vector<double>;

// The client was told that a step has failed, so it may be tried again.
struct Told : std::runtime_error {
  using std::runtime_error::runtime_error;
};
// A failure that nobody told of, or that stays.
struct Wrong : std::runtime_error {
  using std::runtime_error::runtime_error;
};

constexpr uint32_t kLocation = 0x1a;
constexpr char kStartStep[] = "start-calibration-step";

// A kind of device, with its carrier and its own way to be calibrated.
class Subject {
 public:
  virtual ~Subject() = default;

  // On the cable, or in reach. Pulling it out may happen in the middle of a message.
  void PlugIn() {
    if (!mIsPluggedIn.exchange(true)) Place();
  }
  void PullOut() {
    if (mIsPluggedIn.exchange(false)) TakeAway();
  }
  bool IsPluggedIn() const { return mIsPluggedIn; }
  virtual bool IsWireless() const { return false; }
  // A wireless device does so all the time while it isn't connected.
  virtual void Advertise() {}
  virtual bool LogsByItself() const { return false; }

  // The requests, in their order. Afterwards the expected values are those of the new calibration.
  using Request = std::pair<std::string, pp::VarDictionary>;
  virtual std::vector<Request> Calibrate(int deviceId, int sensorId) = 0;
  // Whether the device holds what the last request has saved.
  virtual bool IsCalibrated() = 0;

  HarmedLine& Line() { return *mLine; }
  const std::map<std::string, Values>& Expected() const { return mExpected; }

 protected:
  virtual void Place() = 0;
  virtual void TakeAway() = 0;

  std::shared_ptr<HarmedLine> mLine;
  std::map<std::string, Values> mExpected;  // by column, without the times

 private:
  std::atomic<bool> mIsPluggedIn{false};
};

std::string OlderMap() {
  return R"({"sensor": [{"id": "FORCE", "_name": "Force", "auto-id": "40", "type": "analog",
      "minimum-delta": "0.001", "typical-delta": "0.5", "typical-duration": "10",
      "calibration": {"id": "c", "type": "linear", "k0": "0", "k1": "1", "calibrate": "yes",
        "baseunit": {"id": "c", "_column-name": "Force", "internal-units": "N", "units": "N",
                     "min-range": "-10", "max-range": "10"}}}]})";
}

// An interface whose sensor has its calibration in its memory.
class OlderInterface : public Subject {
 public:
  OlderInterface() {
    // It has measured for a while when its use begins, so that its packets are known to be counted.
    mDevice->Observe([this](const Bytes& command, bool) {
      if (command[0] != 0x18 || mHasMeasured.exchange(true)) return;
      for (const std::string& packet : OlderDevice::CountedPackets(256))
        mLine->Send(Hex(packet, 8));
    });
    // One value in each packet, behind its number; a run needs four.
    mDevice->MeasureAfterStart(
        {"01 00 00 00", "01 01 00 40", "01 02 00 c0", "01 03 00 20", "01 04 00 20", "01 05 00 20"});
    mLine = std::make_shared<HarmedLine>(mDevice, 64);
    mExpected["Force"] = {6, 8.5, 3.5, 7.25};
  }
  std::vector<Request> Calibrate(int, int sensorId) override {
    mExpected["Force"] = {8.5, 12.25, 4.75, 10.375};
    return {{"set-sensor-calibration", Json(R"({"sensorId": $, "coeffs": [1, 3]})", sensorId)},
            {"save-sensor-calibration-to-sensor",
             Json(R"({"sensorId": $, "saveToPage": 0, "units": "N"})", sensorId)}};
  }
  bool IsCalibrated() override {
    return mDevice->SensorMemory() ==
           OlderDevice::Patched(OlderDevice::Record(40), 74, Hex("00 00 40 40"));
  }

 private:
  void Place() override {
    mHasMeasured = false;
    UsbGadget gadget = mDevice->Gadget(kLocation);
    gadget.device = mLine;
    mUsb->Plug(gadget);
  }
  void TakeAway() override { mUsb->Unplug(kLocation); }

  const ScriptedUsb mUsb;
  std::atomic<bool> mHasMeasured{false};
  const std::shared_ptr<OlderDevice> mDevice = OlderDevice::Interface(40);
};

// A device of the newer family with two channels and a calibration process of one step, which can
// also log by itself.
class NewerSubject : public Subject {
 public:
  explicit NewerSubject(size_t longest) {
    mDevice->On(0x18, NewerDevice::Reply{{}, Rows(6)});  // a run needs four
    mLogger.samples = 4;
    mLogger.AnswerFor(*mDevice);
    mDevice->On(0x72, [](const Bytes& range) {
      return NewerDevice::Reply{range, Rows(NumberAt<uint32_t>(range, 5))};
    });
    AddCalibration(*mDevice, {0});
    // An input gives a result; asked to go on without one, the device has no more steps.
    mDevice->On(0x64, [](const Bytes& input) {
      return input == Bytes(4) ? NewerDevice::Reply::Error(0) : StepResult(3, 2.5);
    });
    mLine = std::make_shared<HarmedLine>(mDevice, longest);
    mExpected = {{"Pull", {2, 4, 6, 8}}, {"Tilt", {10, 20, 30, 40}}};
  }
  std::vector<Request> Calibrate(int deviceId, int) override {
    const auto step =
        Json(R"({"deviceId": $, "processId": 1, "stepId": 0, "inputValue": 10, "keep": true})",
             deviceId);
    return {{"start-calibration-process", step},
            {kStartStep, step},
            {"stop-calibration-step", step},
            {"stop-calibration-process", step}};
  }
  bool IsCalibrated() override { return !mDevice->PayloadsOf(0x65).empty(); }
  bool LogsByItself() const override { return true; }

 private:
  // One value in each packet.
  static std::vector<Bytes> Rows(size_t count) {
    std::vector<Bytes> packets;
    for (float row = 1; row <= count; ++row) {
      packets.push_back(NewerDevice::Floats(1, {row})[0]);
      packets.push_back(NewerDevice::Floats(2, {10 * row})[0]);
    }
    return packets;
  }

  static NewerDevice::Model Model() {
    NewerDevice::Model model = TwoChannelModel();
    model.numberOf = [last = uint8_t{0}](const Bytes&) mutable { return ++last; };
    model.statusFlags = 2;
    return model;
  }

  OfflineLogger mLogger;
  const std::shared_ptr<NewerDevice> mDevice = std::make_shared<NewerDevice>(Model());
};

class NewerUsb : public NewerSubject {
 public:
  NewerUsb() : NewerSubject(63) {}

 private:
  void Place() override { mUsb->Plug(UsbGadget::NewerHid(kLocation, mLine)); }
  void TakeAway() override { mUsb->Unplug(kLocation); }

  const ScriptedUsb mUsb;
};

class NewerWireless : public NewerSubject {
 public:
  NewerWireless() : NewerSubject(20) {}
  bool IsWireless() const override { return true; }
  void Advertise() override {
    if (IsPluggedIn()) mRadio->Advertise(kAddress);
  }

 private:
  void Place() override {
    if (!std::exchange(mIsPlaced, true))
      mRadio->Place(BleGadget::NewerDevice(kAddress, "HXL-FOR 0A1B2C3D", mLine));
  }
  void TakeAway() override { mRadio->LoseLink(kAddress); }

  static constexpr char kAddress[] = "f";
  const InstalledRadio mRadio;
  bool mIsPlaced = false;
};

// One use of a device by a client that believes what it is told.
class Use {
 public:
  Use(Subject& subject, const std::string& sensorMap)
      : mSubject(subject), mSession({.sensorMap = sensorMap}) {}

  // Throws Wrong, naming the step.
  void Play() {
    Step("plug in", &Use::PlugIn);
    Step("live readings", &Use::ReadLive);
    Step("run", &Use::Run);
    Step("calibrate", &Use::Calibrate);
    Step("run calibrated", &Use::Run);
    if (mSubject.LogsByItself()) Step("log and retrieve", &Use::Log);
    Step("unplug", &Use::PullOut);
    Step("plug in again", &Use::PlugIn);
    Step("live readings again", &Use::ReadLive);
    Step("run again", &Use::Run);
  }

  double SlowestRequest() const { return mSlowest; }
  const std::string& SlowestMethod() const { return mSlowestMethod; }

 private:
  static constexpr int kTries = 3;

  void Step(const std::string& name, void (Use::*play)()) {
    std::string failures;
    for (mTry = 0; mTry < kTries; ++mTry) {
      mFailuresBefore = CountFailures();
      try {
        (this->*play)();
        return;
      } catch (const Told& told) {
        failures += std::string(mTry ? "; " : "") + told.what();
      } catch (const Wrong& wrong) {
        throw Wrong(name + ": " + wrong.what());
      }
      Recover();
    }
    throw Wrong(name + " fails again and again: " + failures);
  }

  // As a user who has seen that something is wrong, and whose device may be about to leave.
  void Recover() {
    Clock::Sleep(1);
    if (!mSubject.IsPluggedIn()) TryTo(&Use::PullOut);
    TryTo(&Use::CancelCalibration);
    if (!HasSensors()) TryTo(&Use::PlugIn);
  }
  void TryTo(void (Use::*play)()) {
    try {
      (this->*play)();
    } catch (const Told&) {
    }
  }

  // Errors and lost devices and sensors, as the client hears of them.
  size_t CountFailures() {
    size_t count = 0;
    for (const char* method : {"device-error", "sensor-removed", "devmgr:usb-device-removed",
                               "devmgr:bluetooth-device-removed"})
      count += mSession.Heard(method).size();
    return count;
  }
  [[noreturn]] void Fail(const std::string& what) {
    Request("-poll-devices");  // as the application does all the time
    if (CountFailures() > mFailuresBefore || !HasSensors()) throw Told(what);
    throw Wrong(what + ", and nobody says so");
  }

  pp::Var Request(const std::string& method, const pp::VarDictionary& params = {}) {
    const double start = Clock::Seconds();
    const std::string error = mSession.ErrorOf(method, params);
    const double seconds = Clock::Seconds() - start;
    if (seconds > mSlowest) {
      mSlowest = seconds;
      mSlowestMethod = method;
    }
    if (!error.empty()) throw Told(method + ": " + error);
    return {};
  }

  // Waits that long by the Clock, and a while for what the client is told by the real one.
  template <class Condition>
  static bool Within(double seconds, const Condition& condition) {
    const Deadline deadline = Deadline::In(seconds);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    while (!condition()) {
      if (deadline.HasPassed() && std::chrono::steady_clock::now() > end) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
  }

  size_t CountSensors() {
    std::set<int> sensors;
    for (const auto& [method, params] : mSession.History()) {
      if (method == "sensor-ready") sensors.insert(At(params, "uniqueId").AsInt());
      if (method == "sensor-removed") sensors.erase(At(params, "uniqueId").AsInt());
    }
    return sensors.size();
  }
  bool HasSensors() { return CountSensors() == mSubject.Expected().size(); }

  void PlugIn() {
    mSubject.PlugIn();
    Request("-poll-devices");
    if (mSubject.IsWireless()) {
      Connect();
    } else if (mTry > 0) {
      Request("search-for-sensors", Json(R"({"force": true})"));
    }
    if (!Within(20, [&] { return HasSensors(); })) throw Told("no sensors");  // the user sees it
    if (!mSubject.IsWireless())
      mDeviceId = At(mSession.Heard("devmgr:usb-device-added").back(), "id").AsInt();
    mSensorId = At(mSession.Heard("sensor-added").back(), "uniqueId").AsInt();
  }
  void Connect() {
    Request("start-bluetooth-discovery");
    if (!Within(20, [&] {
          mSubject.Advertise();
          Request("-poll-devices");
          return IsDiscovered();
        }))
      throw Told("not found");
    if (CountSensors() == 0)
      Request("connect-bluetooth-device", Json(R"({"deviceId": $})", mDeviceId));
  }
  // Then it has an id.
  bool IsDiscovered() {
    bool isListed = false;
    for (const auto& [method, params] : mSession.History()) {
      if (method == "devmgr:bluetooth-device-removed") isListed = false;
      if (method != "devmgr:bluetooth-device-discovered") continue;
      isListed = true;
      mDeviceId = At(params, "id").AsInt();
    }
    return isListed;
  }
  void PullOut() {
    mSubject.PullOut();
    Request("-poll-devices");
    if (!Within(20, [&] { return CountSensors() == 0; })) throw Wrong("still there");
    mReadingsBefore = CountLiveReadings();
  }

  size_t CountLiveReadings() {
    return mSession.Heard("dw:data-column-live-readout-changed").size();
  }
  void ReadLive() {
    if (!Within(20, [&] { return CountLiveReadings() > mReadingsBefore; }))
      Fail("no live readings");
  }

  void Run() {
    Request("create-new-dataset");
    mSession.SetTimes(0.5, 1.5);
    mSession.Forget();
    const auto isComplete = [&, before = mSession.Heard("complete-collection").size()] {
      return mSession.Heard("complete-collection").size() > before;
    };
    Request("start-measurements");
    const bool isDone = Within(15, isComplete);
    Request("stop-measurements");
    mSession.WaitFor("collection-ended");
    if (!isDone) Fail("the run isn't complete: " + mSession.Export("csv"));
    CheckValues();
  }
  void Log() {
    // One that was lost in the middle may come back with a run, whatever the start has answered.
    if (!HasLoggedRun()) {
      mSession.SetTimes(0.5, 1.5, Json(R"({"remoteLogging": true})"));
      Request("start-measurements");
    }
    Request("stop-measurements");
    Request(
        "retrieve-logged-data",
        Json(R"({"deviceId": $, "runNumber": 0, "deleteDataAfterRetrieval": true})", mDeviceId));
    CheckValues();
  }
  bool HasLoggedRun() {
    const auto records = mSession.Heard(mSubject.IsWireless() ? "devmgr:bluetooth-device-updated"
                                                              : "devmgr:usb-device-updated");
    if (records.empty()) return false;
    const std::string status = At(records.back(), "offlineLoggingStatus.offlineStatus").AsString();
    return status == "waiting" || status == "completed";
  }
  void CheckValues() {
    for (const auto& [column, values] : mSubject.Expected()) {
      const Values measured = Export(column);
      if (!Equal(measured, values)) Fail(column + " has " + ::testing::PrintToString(measured));
      if (!Within(20, [&, &column = column] { return Equal(mSession.Values(column), measured); }))
        throw Wrong("notified and exported differ");
    }
    if (!Equal(mSession.Exported("Time"), {0, 0.5, 1, 1.5})) Fail("wrong times");
  }
  // A sensor that left before its first value has no column any more.
  Values Export(const std::string& column) {
    try {
      return mSession.Exported(column);
    } catch (const std::runtime_error& missing) {
      Fail(missing.what());
    }
  }
  static bool Equal(const Values& some, const Values& others) {
    return std::ranges::equal(some, others,
                              [](double a, double b) { return std::abs(a - b) < 1e-3; });
  }

  void Calibrate() {
    const auto count = [&] { return mSession.Heard("devmgr:calibration-step-result").size(); };
    for (const auto& [method, params] : mSubject.Calibrate(mDeviceId, mSensorId)) {
      const size_t before = count();
      Request(method, params);
      mIsCalibrating = method.ends_with("step");
      if (method == kStartStep && !Within(20, [&] { return count() > before; }))
        Fail("the step has no result");
    }
    if (!mSubject.IsCalibrated()) Fail("the calibration isn't saved");
  }

  void CancelCalibration() {
    if (mIsCalibrating)
      Request("stop-calibration-process",
              Json(R"({"deviceId": $, "processId": 1, "keep": false})", mDeviceId));
    mIsCalibrating = false;
  }

  Subject& mSubject;
  Session mSession;
  bool mIsCalibrating = false;
  int mTry = 0;  // of the present step
  size_t mFailuresBefore = 0;
  size_t mReadingsBefore = 0;  // when it was last pulled out
  int mDeviceId = 0, mSensorId = 0;
  double mSlowest = 0;
  std::string mSlowestMethod;
};

std::string NoMap() {
  return "{}";
}

struct Kind {
  const char* name;
  std::unique_ptr<Subject> (*make)();
  std::string (*sensorMap)();
};
template <class T>
std::unique_ptr<Subject> Make() {
  return std::make_unique<T>();
}
const Kind kKinds[] = {
    {"OlderUsb", Make<OlderInterface>, OlderMap},
    {"NewerUsb", Make<NewerUsb>, NoMap},
    {"NewerWireless", Make<NewerWireless>, NoMap},
};

struct Result {
  std::string problem;  // empty when all is right
  std::string harmed;
  double slowest = 0;
  std::string slowestMethod;
  int messages = 0;
};

Result Play(const Kind& kind, int message, Harm harm) {
  std::optional<ConsoleLines> console;
  if (!std::getenv("NATIVE_MODULES_LOG_LEVEL")) console.emplace();
  const HurriedClock clock(0);
  const auto subject = kind.make();
  subject->Line().HarmMessage(message, harm, [&] { subject->PullOut(); });
  Result result;
  {
    const IdleTime time([&] { subject->Line().ReleaseInTime(); });
    Use use(*subject, kind.sensorMap());
    try {
      use.Play();
    } catch (const std::exception& problem) {
      result.problem = problem.what();
    }
    result.slowest = use.SlowestRequest();
    result.slowestMethod = use.SlowestMethod();
  }
  result.harmed = subject->Line().DescribeHarm();
  result.messages = subject->Line().CountMessages();
  return result;
}

// How long a request may take when a message is harmed.
constexpr double kPatience = 3;
double LongestTime(const std::string& method) {
  constexpr std::pair<const char*, double> kLong[] = {
      {"connect-bluetooth-device", 10},  // a connection may take that long
      // A device may be at work on a command that can't be repeated until its time is up.
      {"start-calibration-process", 9},
      {"stop-calibration-process", 9},
      {"stop-calibration-step", 9},
      {"start-measurements", 9},
      {"retrieve-logged-data", 9},
  };
  for (const auto& [name, seconds] : kLong)
    if (method == name) return seconds;
  return kPatience;
}

// QOR_SWEEP=OlderUsb/Lost/12/ plays that scenario alone, and OlderUsb/ all of that kind.
TEST(Sweep, ADeviceIsRightOrItsFailureIsToldWhateverMessageComesToHarm) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "The clock flies too fast for a build that is many times slower.";
#endif
  const char* const chosen = std::getenv("QOR_SWEEP");
  for (const Kind& kind : kKinds) {
    if (chosen && !std::string(chosen).starts_with(kind.name)) continue;
    const Result sound = Play(kind, 0, Harm::kLost);
    ASSERT_EQ(sound.problem, "") << kind.name;
    int played = 0, right = 0;
    for (int i = 0; i < sound.messages * kHarms; i += chosen ? 1 : Repetitions(701, 1)) {
      const int message = 1 + i / kHarms;
      const auto harm = static_cast<Harm>(i % kHarms);
      const std::string name =
          std::string(kind.name) + "/" + ToText(harm) + "/" + std::to_string(message) + "/";
      if (chosen && !name.starts_with(chosen)) continue;
      const Result result = Play(kind, message, harm);
      EXPECT_EQ(result.problem, "") << name << " (" << result.harmed << ")";
      const bool isSlow = result.slowest > LongestTime(result.slowestMethod);
      if (result.slowest > kPatience)
        std::cout << name << " (" << result.harmed << "): " << result.slowestMethod << " took "
                  << result.slowest << " s\n";
      ++played;
      right += result.problem.empty() && !isSlow;
    }
    std::cout << kind.name << ": " << right << " of " << played << " right\n";
    EXPECT_GE(right * 100, played * 95);
  }
}

}  // namespace
}  // namespace qor::testing
