// A measuring pass over 10 channels with 10,000 records each, from the driver into the sensors'
// rings, against a plain loop that makes the same shared records.
//
// Aim: within 3 times.

#include <memory>
#include <vector>

#include "bench/ratio.h"
#include "src/devices/DeviceReader.h"
#include "tests/support/FakeDriver.h"
#include "tests/support/Sensors.h"

using namespace qor;

namespace {

constexpr int kChannels = 10;
constexpr int kRecords = 10'000;

void MakeRecords(std::shared_ptr<Data>* records) {
  for (int i = 0; i < kRecords; ++i) {
    records[i] = std::make_shared<Data>();
    records[i]->kind = Data::kRaw;
    records[i]->rawValue = i;
    records[i]->time = i * 1e-4;
  }
}

class FloodingDriver : public FakeDriver {
 public:
  int GetMeasurements(DeviceChild&, std::shared_ptr<Data>* records, int) override {
    MakeRecords(records);
    return kRecords;
  }
};

}  // namespace

int main() {
  const auto driver = std::make_shared<FloodingDriver>();
  const auto device = driver->MakeDevice("flood");
  for (int i = 0; i < kChannels; ++i)
    device->AddChannel().AttachSensor(MakeLooseSensor(MakeEntry("V", "Voltage"), i + 1));
  const auto sensors = device->GetSensors();
  DeviceReader reader(*device);
  std::vector<std::shared_ptr<Data>> plain(kChannels * kRecords);

  // Both also let go of their records.
  const auto pass = [&] {
    reader.Measure();
    for (const auto& sensor : sensors) sensor->ClearMeasurements();
  };
  const auto loop = [&] {
    for (int i = 0; i < kChannels; ++i) MakeRecords(&plain[i * kRecords]);
    for (auto& record : plain) record.reset();
  };
  CompareWithFloor("a pass, for each record", kChannels * kRecords, pass, loop);
  return device->GetError() == DeviceError::NONE ? 0 : 1;
}
