/*
 * Describes a one-channel USB device to the host. The constructor makes the channel and hands it
 * over as a child, keeping a plain pointer to it. GetDictionary extends the base description with
 * what the channel's sensor and its cached record tell, and SetManualSensorId passes a chosen
 * sensor on to the channel.
 */
#include "src/adapters/DeviceFenIO.h"

#include <memory>
#include <utility>

#include "src/adapters/FenIOChannel.h"
#include "src/host/Logger.h"
#include "src/sensors/Sensor.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

// The lowest byte comes first: 0x39, 0x30, 0x00 reads as 0x003039 and gives "12345".
std::string SerialText(const SensorDDS& record) {
  const uint8_t* const bytes = record.SerialNumber;
  return std::to_string(bytes[0] | bytes[1] << 8 | bytes[2] << 16);
}

// Each half byte is one decimal digit, and the second byte is written first: 0x23 followed by 0x15
// gives "15 23".
std::string LotText(const SensorDDS& record) {
  const auto digits = [](uint8_t byte) {
    return std::to_string(byte >> 4) + std::to_string(byte & 0x0F);
  };
  return digits(record.LotCode[1]) + " " + digits(record.LotCode[0]);
}

}  // namespace

DeviceFenIO::DeviceFenIO(DeviceType type, const std::string& name, USBVidPid ids,
                         DeviceInterface& driver)
    : Device(type, name, driver), mIds(ids) {
  mUseRawMeasurements = false;
  auto channel = std::make_unique<FenIOChannel>(*this);
  // The pointer is taken before the move empties the unique_ptr. The device's children own the
  // channel from then on.
  mChannel = channel.get();
  AddChild(std::move(channel));
}

pp::VarDictionary DeviceFenIO::GetDictionary() {
  pp::VarDictionary description = Device::GetDictionary();
  const bool isInterface = GetType() == DeviceType::FEN_LINK;
  if (isInterface) description.Set("isLegacy", true);

  // A view of the entry itself: what is set here is set in the description.
  pp::VarDictionary channel(pp::VarArray(description.Get("channels")).Get(0));
  const std::shared_ptr<Sensor> sensor = mChannel->GetSensor();
  if (!sensor) {
    channel.Set("enabled", false);
    return description;
  }
  channel.Set("sensorId", sensor->GetAutoId());
  channel.Set("name", sensor->GetName());
  // A sensor numbered below this is described by id and name only; its record is not consulted.
  if (sensor->GetAutoId() < sdk_shared::kFirstSmartSensorNumber) return description;

  const std::optional<SensorDDS> record = mChannel->GetCachedSensorDDS();
  if (!record) {
    Log(LogLevel::kError, "%s, %d: unable to read dds for channel %d", __func__, __LINE__,
        mChannel->GetChannel());
    return description;
  }
  channel.Set("serialNumber", SerialText(*record));
  channel.Set("lotCode", LotText(*record));
  if (!isInterface) {  // the sensor is the device
    // A serial number that the device gave itself takes precedence over the one in the sensor's
    // record.
    if (GetSerialNumber().empty()) description.Set("serialNumber", SerialText(*record));
    description.Set("lotCode", LotText(*record));
  }
  return description;
}

bool DeviceFenIO::SetManualSensorId(int channelNumber, int sensorId) {
  if (GetType() != DeviceType::FEN_LINK || channelNumber != mChannel->GetChannel()) return false;
  if (!SensorWorld::Instance()->FindSensorInfo(sensorId)) return false;
  mChannel->SetManualSensorId(sensorId);
  return true;
}

}  // namespace qor
