// The older gas chromatograph, which is driven through its record.

#include <strings.h>

#include <algorithm>
#include <cmath>

#include "src/adapters/DeviceFenIO.h"
#include "src/adapters/DeviceInterfaceFenIO.h"
#include "src/adapters/FenIORecord.h"
#include "src/adapters/FenIOTrace.h"
#include "src/host/Logger.h"
#include "src/sdk_shared/GTextUtils.h"

namespace qor {
namespace {

using Record = tagGOrvelGCDDSRec;
using sdk_shared::GTextUtils;

// The hottest temperature bounds both the start and the final temperature that GetGCDeviceInfo
// offers.
struct Model {
  const char* name;
  const char* orderCode;
  uint32_t code;
  double hottest;  // °C
};

constexpr Model kPlainModel = {"Orvel GC", "GC-ORVEL", 1, 120};
constexpr Model kPlusModel = {"Orvel GC Plus", "GC2-ORVEL", 2, 160};

constexpr uint8_t kFirstPlusModelByte = 80;
constexpr uint8_t kStandardSensitivity = 100;
constexpr uint8_t kOtherSensitivity = 200;
// The pressure text is read by this fixed length, so it needs no terminator in the record.
constexpr size_t kPressureLength = 4;

// A device of another class counts as the plain model.
bool IsPlus(const Device& device) {
  const auto* older = dynamic_cast<const DeviceFenIO*>(&device);
  return older && older->IsPlusModel();
}

const Model& ModelOf(const Device& device) {
  return IsPlus(device) ? kPlusModel : kPlainModel;
}

// The host's command and the device's status share one field. What follows the command's
// terminator stays as it is.
void SetCommand(Record& record, std::string_view command) {
  char(&field)[7] = record.CalPage[1].Units;
  // The copy stops at the seven bytes of the field, and a terminator is added only where one fits.
  // "RUN" fills three bytes and terminates in the fourth, while "GETRDY" and its terminator take
  // up all seven.
  const size_t length = command.copy(field, sizeof field);
  if (length < sizeof field) field[length] = '\0';
}

std::string ReadStatus(const Record& record) {
  std::string status =
      GTextUtils::FieldText(record.CalPage[1].Units, sizeof record.CalPage[1].Units);
  Log("GC: Status=%s", status.c_str());
  return status;
}

double ReadPressure(const Record& record) {
  const double pressure = ParseDouble({record.CalPage[2].Units, kPressureLength});
  // Text that gives infinity or no number is reported as 0, so callers get a finite pressure.
  return std::isfinite(pressure) ? pressure : 0;
}

// The profile's hold times are minutes, the record's seconds.
void SetProfile(Record& record, const GCHeatProfile& profile) {
  record.CalPage[1].CalibrationCoefficientA = profile.startTemp;
  // A hold of 2 minutes is stored as 120. The start values and the ramp go to page 1, the final
  // values and the pressure to page 2.
  record.CalPage[1].CalibrationCoefficientB = profile.startHoldTime * 60;
  record.CalPage[1].CalibrationCoefficientC = profile.rampRate;
  record.CalPage[2].CalibrationCoefficientA = profile.finalTemp;
  record.CalPage[2].CalibrationCoefficientB = profile.finalHoldTime * 60;
  record.CalPage[2].CalibrationCoefficientC = profile.pressure;
}

// Does the work while the calling thread has the device to itself.
template <class Work>
bool WhileConfiguring(Device& device, Work work) {
  // The work runs only when the device is connected, the section was entered and the lock was
  // taken. The lock is given back before the section ends, also when the work returns false, and
  // the caller gets the work's own answer.
  if (!device.IsConnected()) return false;
  const ConfiguringSection section(device);
  if (!section || !device.Lock()) return false;
  const bool done = work();
  device.Unlock();
  return done;
}

}  // namespace

std::optional<Record> DeviceInterfaceFenIO::GetGCSensorDDS(Device& device) const {
  return ReadFenIORecord(*this, device.GetHandle());
}

bool DeviceInterfaceFenIO::WriteGCSensorDDS(Device& device, const Record& record) const {
  void* const handle = device.GetHandle();
  // Both calls have to return 0, and the second isn't made when the first fails.
  return handle && FENIO_TRACED(*this, FenIO_Sensor_DDSMem_SetRecord, handle, &record) == 0 &&
         FENIO_TRACED(*this, FenIO_Sensor_DDSMem_WriteRecord, handle, VANTLE_TIMEOUT_MS_DEFAULT) ==
             0;
}

bool DeviceInterfaceFenIO::WriteGCCommand(Device& device, std::string_view command) const {
  // The record is written as a whole, so it is read afresh first and only the command changed.
  // This method takes no lock itself; its callers here run it inside WhileConfiguring.
  std::optional<Record> record = GetGCSensorDDS(device);
  if (!record) return false;
  SetCommand(*record, command);
  return WriteGCSensorDDS(device, *record);
}

void DeviceInterfaceFenIO::IdentifyGC(DeviceFenIO& device) const {
  const std::optional<Record> record = GetGCSensorDDS(device);
  // The third byte of the serial number tells the models apart: 79 is still the plain one, 80 the
  // Plus. A record that can't be read also means plain. This has to be set before ModelOf, which
  // asks the device for it.
  device.SetPlusModel(record && record->SerialNumber[2] >= kFirstPlusModelByte);
  const Model& model = ModelOf(device);
  device.UpdateInfo([&](DeviceInfo& info) {
    info.deviceName = info.productName = model.name;
    info.orderCode = model.orderCode;
  });
}

bool DeviceInterfaceFenIO::GetGCDeviceInfo(Device& device, GCDeviceInfo& info) {
  const Model& model = ModelOf(device);
  info.modelCode = model.code;
  // For the plain model the field keeps what the caller had in it.
  if (IsPlus(device)) info.hasSensitivity = true;
  info.startTemp = info.finalTemp = {35, model.hottest};
  info.startHoldTime = info.finalHoldTime = {0, 999};
  info.rampRate = {0, 10};
  info.pressure = {1, 21};
  return true;
}

bool DeviceInterfaceFenIO::CheckGCReady(Device& device, bool& ready, double& temperature,
                                        double& pressure) {
  return WhileConfiguring(device, [&] {
    // Cleared before the read, so a failed read can't leave an old "ready" standing. The
    // temperature and pressure then keep the caller's values.
    ready = false;
    const std::optional<Record> record = GetGCSensorDDS(device);
    if (!record) return false;
    temperature = record->CalPage[0].CalibrationCoefficientC;
    pressure = ReadPressure(*record);
    ready = strcasecmp(ReadStatus(*record).c_str(), "READY") == 0;
    Log(ready ? "GC: Ready" : "GC: Not Ready");
    return true;
  });
}

bool DeviceInterfaceFenIO::SetGCHeatProfile(Device& device, const GCHeatProfile& profile) {
  return WhileConfiguring(device, [&] {
    std::optional<Record> record = GetGCSensorDDS(device);
    if (!record) return false;
    // Called for its log entry: SetCommand below overwrites this same field.
    ReadStatus(*record);
    SetProfile(*record, profile);
    if (IsPlus(device)) {
      record->Yscale = profile.useStandardSensitivity ? kStandardSensitivity : kOtherSensitivity;
    }
    // The command travels in the same write as the profile, so the device gets both together.
    SetCommand(*record, "GETRDY");
    Log("GC: Starting profile");
    if (!WriteGCSensorDDS(device, *record)) return false;
    Log("GC: Sent down GC profile.");
    return true;
  });
}

bool DeviceInterfaceFenIO::StartGCCollection(Device& device) {
  if (!WhileConfiguring(device, [&] { return WriteGCCommand(device, "RUN"); })) return false;
  Log("GC: Collecting");
  return true;
}

bool DeviceInterfaceFenIO::StopGCCollection(Device& device) {
  if (!WhileConfiguring(device, [&] { return WriteGCCommand(device, "STOP"); })) return false;
  Log("GC: Stop Collecting");
  return true;
}

}  // namespace qor
