/*
 * Scripts a device's firmware as a small state machine and drives the application against it.
 * RecordingDevice builds the two-channel model, the request parameters and the checks of a
 * retrieved run; FiniteRuns answers commands 0x35 to 0x3A, and OfflineRuns takes its answers to
 * 0x6C to 0x72 from OfflineLogger. A test plugs the device, prepares or starts a run, lets the
 * state move on and retrieves the run. The state is atomic, so a test may change it while the
 * firmware answers.
 */
#pragma once

// Newer devices that record runs by themselves, under the application.

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <gmock/gmock.h>

#include "tests/module/NewerDevices.h"
#include "tests/support/Eventually.h"

namespace qor::testing {

inline constexpr char kRetrievalFailed[] =
    "-32000 DataCollectionController::RetrieveRemoteData() failed.";

inline constexpr char kRunInTheWay[] =
    "-32000 Could not start collection. A device holds a logged run: retrieve or delete it first.";

// first, first + step, …
template <class Number = double>
std::vector<Number> Ramp(size_t count, double first, double step) {
  std::vector<Number> numbers(count);
  // Computed from the index instead of summed up, so rounding errors don't pile up. Ramp(3, 2, 2)
  // is 2, 4, 6.
  for (size_t i = 0; i < count; ++i) numbers[i] = static_cast<Number>(first + i * step);
  return numbers;
}

// 1, 2, 3, … as reals on channel 1, and as integers on channel 2.
inline std::vector<Bytes> Samples(size_t count) {
  std::vector<Bytes> packets = NewerDevice::Floats(1, Ramp<float>(count, 1, 1));
  for (const Bytes& packet : NewerDevice::Integers(2, Ramp<int32_t>(count, 1, 1))) {
    packets.push_back(packet);
  }
  return packets;
}

// A device with a real and an integer channel, whose readings are both doubled.
class RecordingDevice : public NewerDevices {
 protected:
  explicit RecordingDevice(const std::vector<std::string>& features = {"ff-enable-logging"})
      : NewerDevices({.features = features}) {}

  void MakeWithFlags(uint8_t statusFlags) {
    std::string map = TwoChannelMap();
    // The added transform turns a raw 3 into 6. It goes in front of the first base unit that
    // starts with D; if the map had none, insert would throw for the position npos.
    map.insert(map.find("<BaseUnit>D"),
               R"(<Transform Type="proportional"><Coeff N="0">2</Coeff></Transform>)");
    NewerDevice::Model model = TwoChannelModel(map);
    model.channels[2].isInteger = true;
    model.statusFlags = statusFlags;
    Make(model);
    // Replaces the answer from Make, whose channel 2 sends reals while the model now says
    // integers.
    firmware->On(0x18, Reply{{}, Samples(3)});
  }

  // Takes the last sensor-added message but one, so it needs two of them: call it after Plug.
  // Plugging anew brings new messages, so the id is read afresh at each call.
  int PullSensor() { return At(session.Heard("sensor-added").rbegin()[1], "uniqueId").AsInt(); }

  void CalibratePull(double offset, double slope) {
    session.Call("set-sensor-calibration",
                 Json(R"({"sensorId": $, "coeffs": [$, $]})", PullSensor(), offset, slope));
  }

  pp::VarDictionary Trigger(int prestore, double threshold) {
    return Json(R"({"enabled": true, "prestore": $, "sensor": $, "slope": 1, "threshold": $})",
                prestore, PullSensor(), threshold);
  }

  pp::VarDictionary Logging(double delta, double duration,
                            const pp::Var& trigger = Json(R"({"enabled": false})")) {
    return Json(R"({"delta": $, "duration": $, "continuous": false, "remoteLogging": true,
                    "units": "s", "triggering": $})",
                delta, duration, trigger);
  }

  std::string Prepare(const pp::VarDictionary& config) {
    return session.ErrorOf("prepare-remote-logging", ForDevice(R"({"config": $})", config));
  }

  pp::VarDictionary Retrieval(bool deleteAfter) {
    return ForDevice(R"({"runNumber": 0, "deleteDataAfterRetrieval": $})", deleteAfter);
  }
  std::string Retrieve(bool deleteAfter) {
    return session.ErrorOf("retrieve-logged-data", Retrieval(deleteAfter));
  }

  // For a playback that stalls: the clock jumps only until the request is answered.
  void RetrieveImpatiently(const std::string& expectedError) {
    // Shared with the interceptor, so the flag lives as long as either of them. It follows the
    // latest command and falls back to false at one that is not a playback.
    const auto isPlaying = std::make_shared<std::atomic<bool>>(false);
    firmware->Intercept([isPlaying](const NewerDevice::Command& command) {
      *isPlaying = command.code == 0x39 || command.code == 0x72;
      return std::nullopt;
    });
    std::jthread hurry([&](std::stop_token stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(100))) {
        if (*isPlaying) Clock::Advance(0.5);
      }
    });
    EXPECT_EQ(Retrieve(true), expectedError);
    firmware->Intercept({});
  }

  // What a user may do while the device holds a run, and neither deletes that nor sets up the next.
  std::vector<std::function<void()>> HarmlessActions() {
    // The actions run after this function has returned, so they hold the helpers by copy; the
    // fixture itself is held by pointer and must outlive them. A start may be refused here, so its
    // error is ignored.
    const auto tryRun = [this](const char* mode, const pp::VarDictionary& params) {
      session.Call("set-collection-params", Json(R"({"mode": $, "params": $})", mode, params));
      session.ErrorOf("start-measurements");
      session.Call("stop-measurements");
    };
    const auto tryTimes = [=, this](double delta, double duration) {
      pp::VarDictionary params = Logging(delta, duration);
      params.Set("remoteLogging", false);
      tryRun("time-based", params);
    };
    const auto foreign =
        Json(R"({"enabled": true, "prestore": 0, "sensor": 999, "slope": 1, "threshold": 1})");
    return {
        [=] { tryTimes(0.001, 1); },
        [=] { tryTimes(0.5, 1); },
        [=] { tryRun("events-with-entry", Json(R"({"delta": 0.5, "average": false})")); },
        [=] { tryRun("full-spectrum", {}); },
        [=, this] { tryRun("time-based", Logging(0.5, 10, foreign)); },
        [this] { Prepare(Logging(0.001, 100)); },
        [this] { Prepare(Logging(0, 1)); },
        [this] { Retrieve(false); },
        [this] { session.ErrorOf("detach-remote-devices"); },
        [this] { session.ErrorOf("extend-collection-duration", Json(R"({"factor": 2})")); },
        [this] { session.Call("create-new-dataset"); },
        [this] { session.ErrorOf("identify-device", ForDevice()); },
        [this] {
          for (const bool on : {false, true})
            session.ErrorOf("enable-device-channel",
                            ForDevice(R"({"channelId": 1, "enable": $})", on));
        },
        [this] {
          session.Close();
          session.Open();
        },
        [this] {
          const std::string saved = session.Export();
          session.Close();
          session.Import(saved);
        },
        [this] {
          const int own = session.GetExperimentId();
          session.Open();
          session.Close();
          session.SetExperimentId(own);
        },
        [this] {
          Unplug();
          Plug();
        },
    };
  }

  void ExpectRun(size_t rows, double firstTime, double period, double slope = 2) {
    // Times get a tolerance, because they come from floating-point arithmetic; the values must
    // match exactly. ExpectRun(3, 0, 0.5) wants the times 0, 0.5, 1 and the values 2, 4, 6 in both
    // columns. The slope applies to Pull alone.
    EXPECT_THAT(session.Exported("Time"),
                ::testing::Pointwise(::testing::DoubleNear(1e-9), Ramp(rows, firstTime, period)));
    EXPECT_EQ(session.Exported("Pull"), Ramp(rows, slope, slope));
    EXPECT_EQ(session.Exported("Tilt"), Ramp(rows, 2, 2));
    EXPECT_EQ(session.WaitForValues("Pull", rows), Ramp(rows, slope, slope));
  }

  void ExpectLiveReadouts() {
    EXPECT_TRUE(Eventually([&] {
      const Bytes codes = firmware->Codes();
      // Searched from the back, the smaller distance is the later command: the last 0x18 must
      // follow the last 0x19. With neither sent, both searches stop at the end and the wait goes
      // on.
      return std::ranges::find(codes.rbegin(), codes.rend(), 0x18) <
             std::ranges::find(codes.rbegin(), codes.rend(), 0x19);
    }));
    const auto count = [&] { return session.Heard("dw:data-column-live-readout-changed").size(); };
    // The count before is taken once, when the lambda is made. Each try sends another reading, so
    // one that comes too early doesn't spoil the check.
    EXPECT_TRUE(Eventually([&, before = count()] {
      firmware->SendPackets(NewerDevice::Floats(1, {77}));
      return count() > before;
    }));
  }
};

class FiniteRuns : public RecordingDevice {
 protected:
  // Byte 0 of the status carries these numbers, so their values matter: kArming is 5, and 3 isn't
  // used.
  enum State : uint8_t { kIdle, kArmed, kCollecting, kDone = 4, kArming };

  FiniteRuns() { MakeRecorder(); }
  explicit FiniteRuns(const std::vector<std::string>& features) : RecordingDevice(features) {
    MakeRecorder();
  }
  // The scripted replies use members of this class, and those are destroyed before the session in
  // the base, so the session has to end here.
  ~FiniteRuns() override { session.Shutdown(); }

  void MakeRecorder() {
    MakeWithFlags(1);
    firmware->On(0x35, [this](Bytes record) {
      // A finished run still takes up room: with 51 samples held, 100000 leaves 99949. The count
      // at offset 22 is cut to that.
      const uint32_t left = room - (state == kDone ? samples.load() : 0);
      Put(record, 22, std::min(NumberAt<uint32_t>(record, 22), left));
      // With another value in byte 30 the record is answered with the cut count, and neither the
      // state nor a held run changes.
      if (record[30] == 0) {
        samples = NumberAt<uint32_t>(record, 22);
        state = kArming;
        settings = record;
      }
      return Reply{record};
    });
    firmware->On(0x36, [this](const Bytes&) { return Reply{settings}; });
    firmware->On(0x38, [this](const Bytes&) {
      Bytes record(36);
      record[0] = state;
      Put<uint32_t>(record, 4, 6);
      // This count and the next add up to the samples, such as 41 and 10 for 51. A finished run
      // needs at least 10, or the unsigned subtraction wraps.
      Put<uint32_t>(record, 8, state == kDone ? samples - 10 : 0);
      Put<uint32_t>(record, 12, 10);
      Put<uint32_t>(record, 24, 1'000'000);
      // Changed after the record is filled, so the first query still says kArming and the next one
      // says armsTo.
      if (state == kArming) state = armsTo.load();
      return Reply{record};
    });
    firmware->On(0x18, [this](const Bytes&) {
      // When armed, this command starts the run and sends no samples; by default the run is over
      // at once. In the other states it sends live samples.
      if (state != kArmed) return Reply{{}, Samples(3)};
      state = runsTo.load();
      return Reply{};
    });
    firmware->On(0x39, [this](const Bytes&) { return Reply{{}, Samples(samples)}; });
    firmware->On(0x3A, Reply{});
    firmware->On(0x37, [this](const Bytes&) {
      state = kIdle;
      return Reply{};
    });
  }

  // It comes back with a run of 51 samples.
  void LogWhileAway() {
    Plug();
    // 4.95 s are 49.5 periods of 0.1 s; 51 samples span 50 periods, the first whole number that
    // covers them.
    ASSERT_EQ(Prepare(Logging(0.1, 4.95)), "");
    Unplug();
    Plug();
  }

  // The device was away: it says that its samples are 0.1 s apart, and sends that many.
  void PlayBack(size_t count) {
    std::vector<Bytes> packets = Samples(count);
    packets.insert(packets.begin(),
                   NewerDevice::Packet(0x38, Hex("0e 00 06 00 00 00 a0 86 01", 14)));
    firmware->On(0x39, Reply{{}, packets});
  }

  // One of 1 s at 0.001 s, which the device still has.
  void ExpectToRetrieveTheFastRun() {
    PlayBack(1001);
    EXPECT_EQ(Retrieve(true), "");
    EXPECT_EQ(session.Exported("Pull"), Ramp(1001, 2, 2));
  }

  std::atomic<State> state = kIdle, armsTo = kArmed, runsTo = kDone;
  std::atomic<uint32_t> room = 100000, samples = 0;

 private:
  Bytes settings = Bytes(34);  // of the last run, for the device alone
};

// What a device keeps of an offline run.
class OfflineLogger {
 public:
  enum State : uint8_t { kNotSetUp, kReady, kLogging, kCompleted };
  // What becomes of the run that it holds when it gets the settings of the next.
  enum OverRun { kReplaces, kKeeps, kRefuses };

  void AnswerFor(NewerDevice& firmware) {
    using Reply = NewerDevice::Reply;
    const auto moveTo = [this](State next) {
      return [this, next](const Bytes&) {
        state = next;
        return Reply{};
      };
    };
    firmware.On(0x6C, [this](const Bytes&) { return Reply{Status()}; });
    firmware.On(0x6D, moveTo(kLogging));
    firmware.On(0x6E, moveTo(kCompleted));
    firmware.On(0x6F, moveTo(kNotSetUp));
    firmware.On(0x70, [this](Bytes record) {
      if (record.size() != 27) return Reply{};
      if (refusesSettings || (state == kCompleted && overRun == kRefuses)) return Reply::Error(0);
      // With kKeeps the settings are accepted but a completed run stays; kReady would make Status
      // report 0 samples.
      if (state != kCompleted || overRun == kReplaces) state = kReady;
      Put(record, 5, std::min(NumberAt<uint32_t>(record, 5), 5000u));
      return Reply{record};
    });
    firmware.On(0x71, [&firmware](const Bytes&) {
      Bytes record(27);
      // The last full record wins; with none yet, 27 zero bytes remain. The answer is 4 bytes
      // longer than what was sent.
      for (const Bytes& set : firmware.PayloadsOf(0x70)) {
        if (set.size() == 27) record = set;
      }
      record.insert(record.begin() + 17, 4, 0);
      return Reply{record};
    });
    firmware.On(0x72, [](const Bytes& range) {
      // The count at offset 5 decides how many samples come; they start at 1 wherever the range
      // begins.
      return Reply{range, Samples(NumberAt<uint32_t>(range, 5))};
    });
  }

  Bytes Status() const {
    Bytes record = {34, state, 4, 7};
    Put<uint32_t>(record, 4, mask);
    Put<uint32_t>(record, 8, 40000);
    Put<uint32_t>(record, 12, state == kCompleted ? samples.load() : 0);
    Put<uint64_t>(record, 20, period);
    Put(record, 28, version.load());
    Put<uint8_t>(record, 29, 6);
    // Version 1 has a shorter record, so the byte put at offset 29 is cut off again.
    record.resize(version == 1 ? 29 : 34);
    return record;
  }

  std::atomic<State> state = kNotSetUp;
  std::atomic<OverRun> overRun = kKeeps;
  std::atomic<bool> refusesSettings = false;
  std::atomic<uint32_t> mask = 6, samples = 21, period = 500'000;
  std::atomic<uint8_t> version = 2;
};

class OfflineRuns : public RecordingDevice, protected OfflineLogger {
 protected:
  OfflineRuns() { MakeLogger(); }
  // OfflineLogger, as the later base, is destroyed before the session in the first one, which must
  // therefore end here.
  ~OfflineRuns() override { session.Shutdown(); }

  void MakeLogger(uint8_t statusFlags = 2) {
    MakeWithFlags(statusFlags);
    AnswerFor(*firmware);
  }

  // It keeps the last block that was written, and is busy at every other command.
  void AddScratchArea() {
    // The copies in both replies share one flag, so the turns run across 0x5F and 0x60 together.
    // It starts at false and is flipped before use: the first command is refused, the second is
    // answered.
    const auto isBusy = [busy = std::make_shared<bool>()] { return *busy = !*busy; };
    firmware->On(0x5E, Reply{Hex("00 04", 8)});
    firmware->On(0x5F, [=](const Bytes&) { return isBusy() ? Reply::Error(0x30) : Reply{{0}}; });
    firmware->On(0x60, [isBusy, this](const Bytes&) {
      const auto written = firmware->PayloadsOf(0x5F);
      return isBusy() ? Reply::Error(0x30) : Reply{written.empty() ? Bytes(136) : written.back()};
    });
  }

  void Start(const pp::VarDictionary& config) {
    session.SetTimes(0, 0, config);
    session.Call("start-measurements");
    ASSERT_EQ(state, kLogging);
  }

  // The device ends its run, and says so.
  void ReportEnd() {
    // The state goes first, because Status reports samples only for a completed run.
    state = kCompleted;
    Bytes notification = Status();
    notification.insert(notification.begin(), 2);
    firmware->SendPackets({NewerDevice::Notification(notification)});
  }
  // Returns what the client is told.
  pp::Var Complete() {
    ReportEnd();
    const auto isCompleted = [](const pp::Var& device) {
      return At(device, "offlineLoggingStatus.offlineStatus").AsString() == "completed";
    };
    return At(session.WaitFor("devmgr:usb-device-updated", isCompleted), "offlineLoggingStatus");
  }

  void ComeBackWithRun() {
    Unplug();
    // Set while the device is away, so that the application meets the finished run on connecting,
    // without a notification.
    state = kCompleted;
    Plug();
  }
};

}  // namespace qor::testing
