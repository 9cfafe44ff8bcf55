/*
 * Gives the device tests an experiment, a fake driver and a device that are already wired
 * together. The Observer stands above them as host and delegate and turns the calls it receives
 * into short texts in one locked list. Tests set things going through Connect, Measure or
 * ShowsLiveValues and then wait for the matching text, because it may arrive from another thread.
 * A Gate can hold a driver operation halfway, so that a test can look at the state in between.
 */
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "document/qor_udm_core.h"
#include "document/qor_udm_data.h"
#include "src/devices/DeviceDelegate.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"
#include "src/host/NaClJSON.h"
#include "src/sensors/SensorWorld.h"
#include "src/sensors/SensorWorldDelegate.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Sensors.h"

namespace qor {

// The application above the devices: one experiment. It notes what it hears.
class Observer : public DeviceHost, public SensorWorldDelegate, public DeviceDelegate {
 public:
  // The document comes first because the source is added to it. The id of that source is later
  // given to the devices made by Renew.
  Observer() {
    const _QorUdmNewDocumentInfo info{
        .path = "devices.xmbl", .app_version = "1.0", .build_date = ""};
    mDocument = qor_udm_document_new(&info);
    const _QorUdmSourceInfo source{.type = kQorUdmSourceDravik};
    sourceId = qor_udm_source_add(mDocument, &source);
  }
  // The observer owns the document, so its id is valid only as long as the observer lives.
  ~Observer() override { qor_udm_document_free(mDocument); }

  // Returns a copy taken under the lock, so the caller can go through it while further notes
  // arrive.
  std::vector<std::string> Events() const {
    MutexLock lock(mMutex);
    return mEvents;
  }
  int Count(const std::string& event) const { return std::ranges::count(Events(), event); }
  // Waits until the event has been noted at least count times since the observer was made. The
  // list is not cleared, so a test that expects a repetition has to raise the count.
  bool Hears(const std::string& event, int count = 1) const {
    return Eventually([&] { return Count(event) >= count; });
  }

  uint32_t GetExperimentId() const override { return mDocument; }
  bool HasController() const override { return true; }
  void UpdateDevice(std::shared_ptr<Device>) override { Note("update"); }
  std::optional<GCHeatProfile> GetInstrumentProfile() const override { return profile; }
  bool ChangeSensorUnit(uint32_t, const std::string& units) override {
    Note("unit " + units);
    return true;
  }
  void SensorPropertiesChanged(std::shared_ptr<Sensor> sensor) override {
    Note("changed " + sensor->GetName());
  }

  void OnDeviceError(Device&, DeviceError error) override { Note(toString(error)); }

  void OnDeviceAdded(std::shared_ptr<Device> device) override { Note("+" + device->GetName()); }
  void OnDeviceRemoved(std::shared_ptr<Device> device) override { Note("-" + device->GetName()); }
  void OnDeviceInfoChanged(std::shared_ptr<Device>) override { Note("info"); }
  void OnSensorOnline(std::shared_ptr<Sensor> sensor) override {
    Note("online " + sensor->GetName());
  }
  void OnSensorRemoved(std::shared_ptr<Sensor> sensor) override {
    Note("removed " + sensor->GetName());
  }
  void OnSensorLiveValue(std::shared_ptr<Sensor>, std::shared_ptr<Data> data) override {
    // The cast drops the fraction, so the texts suit whole calibrated values.
    Note("live " + std::to_string(static_cast<int>(data->calibratedValue)));
  }
  void OnCalibrationStepResult(std::shared_ptr<Device>,
                               std::shared_ptr<CalibrationStep> step) override {
    Note("result " + step->GetName());
  }
  void OnChildEnumerationComplete(std::shared_ptr<Device>) override { Note("enumerated"); }

  uint32_t sourceId = 0;
  std::optional<GCHeatProfile> profile;

 private:
  void Note(std::string event) {
    MutexLock lock(mMutex);
    mEvents.push_back(std::move(event));
  }

  QorUdmDocumentId mDocument = 0;
  // Mutable, so that the const readers can lock it as well.
  mutable Mutex mMutex;
  std::vector<std::string> mEvents GUARDED_BY(mMutex);
};

// Keeps an operation of the driver from returning until it is opened, or ends.
class Gate {
 public:
  // Opening here lets a held operation go on even when a failed assertion leaves the test early.
  ~Gate() { Open(); }

  // The script shares ownership of the state and not of the gate, so it may still run after the
  // gate is gone. It first reports its arrival, then waits for the opening and returns the outcome
  // of that wait.
  FakeDriver::Script Script() const {
    return [state = mState](Device&) {
      state->reached = true;
      return Eventually([&] { return state->open.load(); });
    };
  }
  // To be asked before looking at the halfway state; it waits until the driver has entered the
  // operation.
  bool IsReached() const {
    return Eventually([this] { return mState->reached.load(); });
  }
  void Open() { mState->open = true; }

 private:
  struct State {
    std::atomic<bool> reached{false};
    std::atomic<bool> open{false};
  };
  const std::shared_ptr<State> mState = std::make_shared<State>();
};

// The same JSON text for equal values, whatever the layout.
inline std::string Canonical(const pp::Var& value) {
  return NaClJSON::ToJSON(NaClJSON::ToVar(NaClJSON::ToJSON(value)));
}
// A string literal picks this overload and is read as JSON, not as a string value.
inline std::string Canonical(const char* json) {
  return NaClJSON::ToJSON(NaClJSON::ToVar(json));
}

// A device that isn't connected yet, with a built-in sensor that doubles its readings.
class DeviceTest : public ::testing::Test {
 protected:
  // Host and delegate are in place before the world is started with the driver, and the device is
  // made last.
  DeviceTest() {
    DeviceHost::Set(observer);
    world.SetDelegate(observer->GetExperimentId(), observer);
    world.Init({}, {driver});
    world.SetSensorAutoConnectDisabled(false);
    Renew();
  }
  // The world is shut down while the host is still set. World, host, logger and clock are shared
  // by the tests of the program, so they are put back for the next one.
  ~DeviceTest() override {
    world.Uninit();
    DeviceHost::Set(nullptr);
    Logger::Instance().Reset(LogLevel::kNote);
    Clock::Release();
  }

  // May be called again for another type; channel then points into the new device, and the old
  // pointer must no longer be used.
  void Renew(DeviceType type = DeviceType::FEN_DIRECT) {
    device = driver->MakeDevice("dev-1", type);
    device->SetDelegate(observer);
    device->SetSourceId(observer->sourceId);
    device->SetLiveReadoutRefreshRate(50);
    device->SetLockTimeoutMs(60'000);  // an overloaded machine must not look like a stuck query
    const auto entry = MakeEntry("TMP", "Heat", MakeUnits({{"K", 1}, {"mK", 1000}}));
    // The coefficients are offset 0 and factor 2, so a reading of 3 is shown as 6.
    entry->GetCalibration()->SetCoeffs({0, 2});
    channel = &device->AddChannel(entry);
  }

  // Returns when the sensor is online.
  void Connect() {
    // The notes of earlier connections remain in the list, so the count before this one is needed:
    // a second connection has to wait for the second "enumerated".
    const int before = observer->Count("enumerated");
    ASSERT_TRUE(device->Connect(true));
    ASSERT_TRUE(observer->Hears("enumerated", before + 1));
  }
  void Measure() {
    ASSERT_TRUE(device->PrepareForCollection({}));
    ASSERT_TRUE(device->StartCollection(true));
  }
  // Process 7, of the steps 1 "low" and 2 "high".
  std::shared_ptr<CalibrationProcess> AddProcess() {
    const auto process = device->AddCalibrationProcess(7, "Two points");
    process->AddStep(std::make_shared<InputCalibrationStep>(1, "low", 2, "pH", Range{4, 10}));
    process->AddStep(std::make_shared<BlockingResultCalibrationStep>(2, "high", 2));
    return process;
  }

  bool Reaches(DeviceRunState state) const {
    return Eventually([&] { return device->GetRunState() == state; });
  }
  // Whether a reading that it gets from now on is shown.
  bool ShowsLiveValues() {
    // Each call uses a reading that has not occurred before, so an old note cannot satisfy the
    // wait: the first call looks for "live 2", the second for "live 4".
    channel->SetLiveReading(++mLiveReading);
    return observer->Hears("live " + std::to_string(2 * mLiveReading));
  }

  testing::ConsoleLines console;
  SensorWorld& world = *SensorWorld::Instance();
  const std::shared_ptr<Observer> observer = std::make_shared<Observer>();
  const std::shared_ptr<FakeDriver> driver = std::make_shared<FakeDriver>();
  // Declared after observer and driver, so the device is released before them.
  std::shared_ptr<FakeDevice> device;
  FakeChannel* channel = nullptr;

 private:
  int mLiveReading = 0;
};

}  // namespace qor
