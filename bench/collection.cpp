// A live run of two simulated sensors with three calculated columns, from the driver to the cells
// and the JSON text of the notifications, against the sensors' rings alone. The Clock runs as fast
// as the run can follow.
//
// Aims: 200,000 samples a second, the most that two rings carry; a sample costs the same at the end
// of a long run as at its start.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/devices/Data.h"
#include "src/experiment/ExperimentFactory.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Clock.h"
#include "src/sensors/SensorWorld.h"
#include "tests/dataworld/Model.h"
#include "tests/support/Sensors.h"

using namespace qor;

namespace {

constexpr double kDelta = 0.0002;  // the shortest that is delivered during the run
constexpr int kStages = 4;
constexpr uint32_t kRowsInStage = 250'000;
constexpr double kSamplesInStage = 2.0 * kRowsInStage;

void Nap() {
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// Nanoseconds of all threads.
double ProcessorTime() {
  return 1e9 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

// Processor time for a sample that is made, calibrated, put into a ring and taken out of it.
double RingsAlone() {
  const auto sensor = MakeLooseSensor(MakeEntry("A", "A"), 1);
  std::vector<std::shared_ptr<Data>> made(500), taken;
  const double start = ProcessorTime();
  for (double count = 0; count < kSamplesInStage; count += static_cast<double>(made.size())) {
    for (auto& sample : made) {
      sample = std::make_shared<Data>();
      sample->kind = Data::kRaw;
    }
    sensor->AddMeasurements(made);
    sensor->GetBuffer().Read(taken, 0, true, true);
  }
  return (ProcessorTime() - start) / kSamplesInStage;
}

class LiveRun {
 public:
  LiveRun() {
    Request("init", R"("sensorMap": {}, "appInfo": {"shortName": "KB"}, "featureFlags":
                       {"feature": [{"name": "a", "description": "", "enabled": true}]})");
    Request("create-experiment");
    Request("sw:ignore-added-sensors", R"("ignoreSensors": false)");
    Request("experiment-starting");
    Request("init-soft2-device-interface");
    Request("add-soft2-device", R"("orderCode": "HXL-FOR")");
    Request("add-soft2-device", R"("orderCode": "HXL-VOLT")");
    while (mSensorsReady < 2) Nap();
    Request("set-collection-params", R"("mode": "time-based", "params": {"continuous": true,
        "duration": 1, "remoteLogging": false, "units": "s", "triggering": {}, "delta": )" +
                                         std::to_string(kDelta) + "}");
    mInstance.Answer(0, [this] { return AddFormulas(); });
    Request("start-measurements");
    mStart = Clock::Seconds();
  }

  // Moves the Clock while the rings have room.
  void RunUntil(uint32_t rows) {
    for (; mDataSet->GetRowCount() < rows; Nap()) {
      const double backlog = Backlog();
      if (backlog < 3000) Clock::Advance(0.4);
      Clock::Hurry(backlog < 7500 ? 10 : 0.5);
    }
  }

  bool HasLostSamples() const { return mHasLostSamples; }

 private:
  // The most samples of one sensor that are due, and that the collection thread has yet to take.
  double Backlog() const {
    double most = 0;
    for (const auto& sensor : SensorWorld::Instance()->GetSensors()) {
      const auto latest = sensor->GetLatestMeasurement();
      const double unmade = (Clock::Seconds() - mStart - (latest ? latest->time : 0)) / kDelta;
      most = std::max(most, unmade + static_cast<double>(sensor->GetBuffer().GetCount()));
    }
    return most;
  }

  void Request(const std::string& method, const std::string& params = R"("": 0)") {
    mInstance.HandleMessage(NaClJSON::ToVar(R"({"jsonrpc": "2.0", "id": 1, "method": ")" + method +
                                            R"(", "params": {"experimentId": 0, )" + params +
                                            "}}"));
    mInstance.WaitForAnswers();
  }

  void Receive(const pp::Var& message) {
    const pp::VarDictionary body(message);
    const std::string text = NaClJSON::ToJSON(message);
    if (body.HasKey("error")) std::puts(text.c_str());
    if (body.Get("method").AsString() == "sensor-ready") ++mSensorsReady;
    if (body.Get("method").AsString() == "device-error") mHasLostSamples = true;
  }

  pp::Var AddFormulas() {
    DataWorld& world = ExperimentFactory::FindExperiment(0)->GetDataWorld();
    mDataSet = world.GetLatestStoreCollection();
    const auto stores = mDataSet->GetDataStores<SensorStore>();
    const Expression time = Group(mDataSet->GetTimeStore());
    CreateFormula(world, "F", Expression() << 2.0 << "*" << Group(stores[0]) << "+" << 1.0);
    CreateFormula(world, "G", Group(stores[0]) << "-" << Group(stores[1]));
    CreateFormula(world, "H", Expression(Call("firstDerivative", {Group(stores[0]), time})));
    return pp::Var::kNull;
  }

  std::atomic<int> mSensorsReady{0};
  std::atomic<bool> mHasLostSamples{false};
  Module_Instance mInstance{
      [this](const pp::Var& message, const pp::Receipt&) { Receive(message); }};
  std::shared_ptr<StoreCollection> mDataSet;
  double mStart = 0;
};

}  // namespace

int main() {
  setenv("QOR_NO_HARDWARE", "1", 1);
  Logger::Instance().SetGlobalLevel(LogLevel::kFatal);
  Clock::Hurry(1);
  const double floor = RingsAlone();
  LiveRun run;
  std::printf("%-20s %14s %14s %12s\n", "up to row", "samples/s", "processor", "rings alone");
  for (uint32_t rows = kRowsInStage; rows <= kStages * kRowsInStage; rows += kRowsInStage) {
    const auto start = std::chrono::steady_clock::now();
    const double before = ProcessorTime();
    run.RunUntil(rows);
    const double each = (ProcessorTime() - before) / kSamplesInStage;
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    std::printf("%-20u %14.0f %11.1f ns %9.1f ns   ratio %5.2f\n", rows,
                kSamplesInStage / time.count(), each, floor, each / floor);
  }
  if (run.HasLostSamples()) std::puts("samples were lost: the machine was too busy");
}
