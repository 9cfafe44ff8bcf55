/*
 * Drives the older USB devices through the FenIO C library. A search lists the attached products
 * from one table, CreateDevice wraps a find in a DeviceFenIO, and ConnectDevice opens it and
 * stores the library's handle, which the later calls take from the device; a null handle means not
 * connected. PrepareCollection has to come before StartCollection, because it sets the period and
 * resets the sample count from which GetMeasurements computes times and detects gaps. The
 * chromatograph goes the same way, but also needs commands written into its record.
 */
#include "src/adapters/DeviceInterfaceFenIO.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "src/adapters/DeviceFenIO.h"
#include "src/adapters/FenIOChannel.h"
#include "src/adapters/FenIOTrace.h"
#include "src/devices/Data.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/sdk_shared/GTextUtils.h"
#include "src/sdk_shared/Identifiers.h"
#include "src/sdk_shared/usb/UsbSpec.h"
#include "src/sensors/SensorInfo.h"

namespace qor {
namespace {

using sdk_shared::GTextUtils;
using sdk_shared::kUsbVendorId;

// One row for each supported type. The minimum period is in seconds and is the lower bound that
// PrepareCollection applies. A null built-in sensor marks a product that takes plugged-in sensors,
// and IsSensorSupported then goes by the list of exclusions instead.
struct Product {
  DeviceType type;
  int productId;
  bool (*isForThisApplication)();
  double minimumPeriod;
  const char* orderCode;      // a chromatograph's depends on its model
  const char* builtInSensor;  // its id in the catalogue
};

// In the order in which they are searched for.
// clang-format off
constexpr Product kProducts[] = {
    {DeviceType::FEN_TEMP,   sdk_shared::kTemperatureProbeProductId, IsKB, 0.5,   "FEN-TEMP",   "USB_TMP"},
    {DeviceType::FEN_LINK,   sdk_shared::kSensorInterfaceProductId,  IsKB, 0.005, "FEN-LINK",   nullptr},
    {DeviceType::FEN_MOTION, sdk_shared::kMotionDetectorProductId,   IsKB, 0.02,  "FEN-MOTION", "USB_MD"},
    {DeviceType::GC_USB,     sdk_shared::kChromatographProductId,    IsQZ, 0.001, nullptr,      "OrvelGC"},
};

// Consulted only for a product without a built-in sensor. An id that is not listed counts as
// supported, so a catalogue sensor that the interface can't serve has to be entered here.
constexpr std::string_view FEN_LINK_EXCLUDED_SENSOR_IDS[] = {
    "USB_TMP", "USB_MD", "TRBTMP", "TRBMIC", "OO_FULL", "QPG", "QPL", "MD", "QDC", "RM", "RMS", "SRM",
    "GPS_LAT", "GPS_LONG", "GPS_ALT", "GPS_SPEED", "GPS_DIRECTION", "OrvelGC",
    "WU_W", "WU_V", "WU_A", "WU_WH", "WU_COST", "WU_WH_MO", "WU_COST_MO", "WU_W_MAX", "WU_W_MIN",
    "WU_V_MAX", "WU_V_MIN", "WU_A_MAX", "WU_A_MIN", "WU_PF", "WU_DC", "WU_PC", "WU_HZ", "WU_VA",
    "LPS", "RRMV", "DOMGL", "DOPCT", "QW_TMP", "QW_EA", "QW_PH", "OHAUS", "CO2", "MCA",
};
// clang-format on

constexpr double kPeriodTolerance = 0.001;

// Null for a type that is not in the table, which callers have to check. Otherwise the pointer
// stays valid, as the table is constant.
const Product* FindProduct(DeviceType type) {
  const Product* product = std::ranges::find(kProducts, type, &Product::type);
  return product == std::end(kProducts) ? nullptr : product;
}

bool IsNotZero(uint8_t byte) {
  return byte != 0;
}

// Whether the device collects for more than live readouts.
bool IsForRun(const Device& device) {
  return device.GetCollectionParams().mode != CollectionMode::kLiveReadouts;
}

// What the library makes of a period: a whole number of ticks within the device's limits.
double PeriodSent(void* handle, double asked) {
  const double tick = FenIO_Sensor_GetMeasurementTickInSeconds(handle);
  const double limited = std::clamp(asked, FenIO_Sensor_GetMinimumMeasurementPeriod(handle),
                                    FenIO_Sensor_GetMaximumMeasurementPeriod(handle));
  // With a tick of 0.01 s and limits of 0.02 s and 10 s, 0.034 becomes 0.03, and 0.001 is first
  // raised to 0.02.
  return std::round(limited / tick) * tick;
}

}  // namespace

bool DeviceInterfaceFenIO::Init() {
  const int result = FENIO_TRACED(*this, FenIO_Init);
  uint16_t major = 0;
  uint16_t minor = 0;
  FENIO_TRACED(*this, FenIO_GetDLLVersion, &major, &minor);
  Log("FenIO Version: %d.%d", major, minor);
  return result == 0;
}

void DeviceInterfaceFenIO::Uninit() {
  FENIO_TRACED(*this, FenIO_Uninit);
  mDepartures.StopWatching();
}

void DeviceInterfaceFenIO::EnableLogging(bool on) {
  FENIO_TRACED(*this, FenIO_Diags_SetDebugTraceThreshold, on ? 7 : 1);
}

void DeviceInterfaceFenIO::SearchForDevices() {
  // Taken before the devices are listed, so that a departure noticed during the listing is left
  // for the next search.
  const std::vector<uint32_t> departed = mDepartures.Take();
  std::vector<DeviceDesc> found;
  for (const Product& product : kProducts) {
    if (product.isForThisApplication()) SearchForDevices(product.type, found);
  }

  std::vector<DeviceDesc> stayed = found;
  const auto hasDeparted = [&](const DeviceDesc& device) {
    return std::ranges::any_of(departed, [&](uint32_t location) {
      // The text has to match the names that the library gives its devices: location 0x14200000
      // stands for "0x14200000 (USB)".
      return device.name == GTextUtils::Format("0x%x (USB)", location);
    });
  };
  // A device that was pulled out and put back has the same name as before, so a single update
  // would see no change. The first update leaves it out and ends the old device; the second one,
  // with the full list, brings it in as new.
  if (std::erase_if(stayed, hasDeparted) > 0) UpdateDeviceList(stayed);
  UpdateDeviceList(found);
}

void DeviceInterfaceFenIO::SearchForDevices(DeviceType type, std::vector<DeviceDesc>& found) {
  const Product* product = FindProduct(type);
  if (!product) return;
  const int productId = product->productId;
  const int count =
      FENIO_TRACED(*this, FenIO_UpdateListOfAvailableDevices, kUsbVendorId, productId);
  // This runs in every search that finds the product, so Watch is called repeatedly for the same
  // id.
  if (count > 0) mDepartures.Watch(productId);
  for (int n = 0; n < count; ++n) {
    char name[255];
    // An entry whose name can't be read is skipped, and the rest of the list is still used.
    if (FENIO_TRACED(*this, FenIO_GetNthAvailableDeviceName, name, sizeof name, kUsbVendorId,
                     productId, n) == 0) {
      found.push_back({type, name});
    }
  }
}

std::shared_ptr<Device> DeviceInterfaceFenIO::CreateDevice(DeviceDesc description) {
  const Product* product = FindProduct(description.type);
  if (!product) return nullptr;
  return Device::Create<DeviceFenIO>(description.type, description.name,
                                     USBVidPid{kUsbVendorId, product->productId}, *this);
}

bool DeviceInterfaceFenIO::ConnectDevice(Device& device) {
  auto* const older = dynamic_cast<DeviceFenIO*>(&device);
  if (!older) return false;
  const char* const name = device.GetName().c_str();
  const USBVidPid ids = older->GetUSBIds();
  void* const handle = FENIO_TRACED(*this, FenIO_Sensor_Open, name, ids.vendorId, ids.productId, 0);
  if (!handle) {
    // Denied access is the one failure here that leaves an error on the device. Otherwise the
    // caller just gets false.
    if (sdk_shared::usb::IsDenied(name)) device.SetError(DeviceError::CONNECT_DENIED);
    return false;
  }

  // Setting the light also tests whether the device answers. If it doesn't, the handle is closed
  // below and never reaches the device.
  const bool answers =
      FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle, VANTLE_CMD_ID_SET_LED_STATE,
                   VANTLE_LED_CONNECTED, 2, nullptr, nullptr, VANTLE_TIMEOUT_MS_DEFAULT) == 0;
  if (answers) {
    // The identity is read through the bare handle first. Once the handle is set, the other
    // methods regard the device as connected.
    ReadIdentity(device, handle);
    device.SetHandle(handle);
  } else {
    FENIO_TRACED(*this, FenIO_Sensor_Close, handle);
  }

  // The table's order code is null for a chromatograph, so that type takes a path of its own. Both
  // paths run whether or not the device answered.
  if (device.IsGCDevice()) {
    IdentifyGC(*older);
  } else if (const Product* product = FindProduct(device.GetType())) {
    device.UpdateInfo([&](DeviceInfo& info) { info.orderCode = product->orderCode; });
  }
  return answers;
}

// A device that answers with zeros has no such number.
void DeviceInterfaceFenIO::ReadIdentity(Device& device, void* handle) const {
  // Works on a copy, so a field whose query fails keeps its earlier value, and the new identity is
  // put in place in one step.
  DeviceInfo identity = device.GetInfo();
  uint8_t status[5] = {};
  int length = sizeof status;
  if (FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle, VANTLE_CMD_ID_GET_STATUS,
                   nullptr, 0, status, &length, VANTLE_TIMEOUT_MS_DEFAULT) == 0 &&
      std::any_of(status + 1, std::end(status), IsNotZero)) {
    // Each version has its low byte first: 0x05 in status[1] and 0x02 in status[2] give "02.05".
    // The first byte belongs to neither version, so the test for zeros passes over it.
    identity.firmwareVersionPrimary = GTextUtils::Format("%02x.%02x", status[2], status[1]);
    identity.firmwareVersionSecondary = GTextUtils::Format("%02x.%02x", status[4], status[3]);
  }

  uint8_t serial[6] = {};
  // The length is passed by pointer and may have been changed by the call before, so it is set
  // again for this buffer.
  length = sizeof serial;
  if (FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle,
                   VANTLE_CMD_ID_GET_SERIAL_NUMBER, nullptr, 0, serial, &length,
                   VANTLE_TIMEOUT_MS_DEFAULT) == 0 &&
      std::ranges::any_of(serial, IsNotZero)) {
    // The last four bytes are written in reverse as hexadecimal, the first two as decimal numbers:
    // 12, 34, 0x78, 0x56, 0x34, 0x12 gives "12345678 (12/34)".
    identity.serialNumber = GTextUtils::Format("%02X%02X%02X%02X (%d/%d)", serial[5], serial[4],
                                               serial[3], serial[2], serial[0], serial[1]);
  }
  identity.deviceName = identity.productName = toString(device.GetType());
  device.UpdateInfo([&](DeviceInfo& info) { info = std::move(identity); });
}

bool DeviceInterfaceFenIO::DisconnectDevice(Device& device) {
  void* const handle = device.GetHandle();
  if (handle) {
    // The result is ignored: a device that no longer answers must be closed all the same.
    FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle, VANTLE_CMD_ID_SET_LED_STATE,
                 VANTLE_LED_IDLE, 2, nullptr, nullptr, VANTLE_TIMEOUT_MS_DEFAULT);
  }
  // Cleared before the close, so that a method that asks for the handle from now on finds null
  // instead of a closed one.
  device.SetHandle(nullptr);
  return FENIO_TRACED(*this, FenIO_Sensor_Close, handle) == 0;
}

bool DeviceInterfaceFenIO::LockDevice(Device& device) {
  void* const handle = device.GetHandle();
  if (!handle) return false;
  const bool done =
      FENIO_ANNOUNCED(*this, FenIO_Sensor_Lock, handle, VANTLE_TIMEOUT_MS_DEFAULT) == 0;
  TraceLog("FenIO_Sensor_Lock: %s", done ? "success" : "failed");
  return done;
}

bool DeviceInterfaceFenIO::UnlockDevice(Device& device) {
  void* const handle = device.GetHandle();
  if (!handle) return false;
  const bool done = FENIO_ANNOUNCED(*this, FenIO_Sensor_Unlock, handle) == 0;
  TraceLog("FenIO_Sensor_Unlock: %s", done ? "success" : "failed");
  return done;
}

bool DeviceInterfaceFenIO::IsSensorSupported(const DeviceChild& channel,
                                             std::shared_ptr<const SensorInfo> info) const {
  const DeviceType type = channel.GetDevice().GetType();
  const Product* product = FindProduct(type);
  if (!product) {
    Log("DeviceInterfaceFenIO::IsSensorSupported - Unsupported device type: " + toString(type));
    return false;
  }
  if (!product->builtInSensor)
    return std::ranges::count(FEN_LINK_EXCLUDED_SENSOR_IDS, info->id) == 0;
  return product->isForThisApplication() && info->id == product->builtInSensor;
}

int DeviceInterfaceFenIO::QuerySensorId(DeviceChild& channel) {
  void* const handle = channel.GetDevice().GetHandle();
  if (!handle) return -1;
  uint8_t number = 0;
  for (const int query : {0, 1}) {  // the trace shows what it was and what it is
    const int result = FENIO_ANNOUNCED(*this, FenIO_Sensor_DDSMem_GetSensorNumber, handle, &number,
                                       query, VANTLE_TIMEOUT_MS_DEFAULT);
    // Both rounds write to the same variable, so the number used below is the one from the second
    // query. A failure in either round ends the method.
    TraceLog("FenIO_Sensor_DDSMem_GetSensorNumber: %d  (num=%d)", result, number);
    if (result != 0) return -1;
  }
  if (number == 0) return channel.GetManualSensorId();
  // A sensor that identifies itself cancels the manual choice. Otherwise the old choice would come
  // back as soon as that sensor was unplugged.
  channel.SetManualSensorId(0);
  return number;
}

bool DeviceInterfaceFenIO::PrepareCollection(Device& device) {
  void* const handle = device.GetHandle();
  const Product* product = FindProduct(device.GetType());
  if (!handle || !product) return false;
  // A temperature probe asked for 0.1 s gets 0.5 s. The table's minimum is above zero, so the
  // division below is sound even for a delta of 0.
  const double period = std::max(device.GetCollectionParams().delta, product->minimumPeriod);
  if (FENIO_TRACED(*this, FenIO_Sensor_SetMeasurementPeriod, handle, period,
                   VANTLE_TIMEOUT_MS_DEFAULT) != 0) {
    return false;
  }
  const double sent = PeriodSent(handle, period);
  // The cast relies on CreateDevice, which makes nothing but DeviceFenIO objects.
  FenIOChannel& channel = static_cast<DeviceFenIO&>(device).GetChannel();
  // If 0.0333 s is sent as 0.033 s, that is 0.9 % off, and times count in 0.033. If 0.1 s is sent
  // as 0.10005 s, that is only 0.05 % off, and times keep counting in the rounder 0.1.
  channel.SetSamplePeriod(std::abs(sent / period - 1) > kPeriodTolerance ? sent : period);
  // The count is also the number that GetMeasurements expects next. Left over from an earlier run,
  // it would hide measurements missing from the start of this one.
  channel.SetSampleCount(0);
  if (IsForRun(device)) channel.BeginRun();
  return true;
}

bool DeviceInterfaceFenIO::IsAnswering(Device& device) {
  uint8_t command = 0, commandStatus = 0, statusCommand = 0, status = 0;
  // Goes by the recorded status of the last command. Only a communication error counts as silence;
  // a device that rejected a command did answer.
  return FENIO_TRACED(*this, FenIO_Sensor_GetLastCmdResponseStatus, device.GetHandle(), &command,
                      &commandStatus, &statusCommand, &status) == 0 &&
         commandStatus != VANTLE_STATUS_ERROR_COMMUNICATION;
}

bool DeviceInterfaceFenIO::StartCollection(Device& device) {
  void* const handle = device.GetHandle();
  // What is left from an earlier collection is cleared before the start, so it can't be read as
  // part of the new one.
  const bool started = handle && FENIO_TRACED(*this, FenIO_Sensor_ClearIO, handle) == 0 &&
                       FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle,
                                    VANTLE_CMD_ID_START_MEASUREMENTS, nullptr, 0, nullptr, nullptr,
                                    VANTLE_TIMEOUT_MS_DEFAULT) == 0;
  // A chromatograph needs both steps: the measurements are started first, then the run is
  // requested through its record. If either fails, so does the start.
  return started && (!device.IsGCDevice() || WriteGCCommand(device, "RUN"));
}

bool DeviceInterfaceFenIO::StopCollection(Device& device) {
  void* const handle = device.GetHandle();
  if (!handle) return false;
  // Judged before the stop command is sent, while the device is still measuring. Live readouts are
  // exempt, so a gap in them raises no error here.
  const bool isOverdue =
      IsForRun(device) && static_cast<DeviceFenIO&>(device).GetChannel().IsPacketOverdue();
  const bool stopped = FENIO_TRACED(*this, FenIO_Sensor_SendCmdAndGetResponse, handle,
                                    VANTLE_CMD_ID_STOP_MEASUREMENTS, nullptr, 0, nullptr, nullptr,
                                    VANTLE_TIMEOUT_MS_DEFAULT) == 0;
  // All that the device has sent has come before its answer.
  if (stopped && isOverdue &&
      FENIO_TRACED(*this, FenIO_Sensor_GetNumMeasurementsAvailable, handle) == 0) {
    device.SetError(DeviceError::DROPPED_MEASUREMENT);
  }
  // STOP is written for a chromatograph even if the measurements could not be stopped, and its
  // result alone decides the answer.
  return device.IsGCDevice() ? WriteGCCommand(device, "STOP") : stopped;
}

int DeviceInterfaceFenIO::GetMeasurements(DeviceChild& channel, std::shared_ptr<Data>* records,
                                          int max) {
  void* const handle = channel.GetDevice().GetHandle();
  if (!handle) return 0;
  const int available = FENIO_TRACED(*this, FenIO_Sensor_GetNumMeasurementsAvailable, handle);
  // The caller's array must have room for max records. A negative count from the library ends in
  // the return below, before it could size the vectors.
  const int wanted = std::min(available, max);
  if (wanted < 1) return 0;
  std::vector<int32_t> raw(wanted), numbers(wanted);
  const int count = FENIO_ANNOUNCED(*this, FenIO_Sensor_ReadNumberedMeasurements, handle,
                                    raw.data(), numbers.data(), wanted);

  auto& ownChannel = static_cast<FenIOChannel&>(channel);
  ownChannel.NoteArrival();
  ownChannel.RestoreInputRange();
  int next = channel.GetSampleCount();
  bool isComplete = true;
  for (int i = 0; i < count; ++i) {
    const double value = FENIO_TRACED(*this, FenIO_Sensor_ConvertToVoltage, handle, raw[i]);
    // The time comes from the measurement's own number rather than from its place in the batch, so
    // records after a gap still get their right times.
    records[i] = Data::MakeRaw(value, channel.GetSamplePeriod() * numbers[i]);
    // A number above the expected one reveals a gap. With 5 expected, 5, 6, 8 fails at 8, where 7
    // was due, and leaves 9 as the next. A repeated or lower number is no gap and doesn't move the
    // expectation back.
    isComplete &= numbers[i] <= next;
    next = std::max(next, numbers[i] + 1);
  }
  channel.SetSampleCount(next);
  // The records that did arrive are still handed over; the error only marks the collection as
  // having a gap.
  if (!isComplete) channel.GetDevice().SetError(DeviceError::DROPPED_MEASUREMENT);
  return count;
}

}  // namespace qor
