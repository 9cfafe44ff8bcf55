// What the client and the log are told about a device.

#include <cmath>
#include <ostream>

#include "src/devices/CalibrationProcess.h"
#include "src/devices/Device.h"
#include "src/devices/DeviceAttribute.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/DeviceHost.h"
#include "src/devices/DeviceInterface.h"
#include "src/platform/Mutex.h"

namespace qor {
namespace {

// One at a time: the C library looks the time zone up anew with every call.
std::time_t ToEpoch(std::tm date) {
  // The mutex is allocated once and never destroyed, so a thread that still converts dates while
  // the process exits doesn't find it gone.
  static Mutex& mutex = *new Mutex();
  MutexLock lock(mutex);
  // mktime takes the fields as local time and normalizes them in place, which is why the date
  // comes by value: the caller's copy stays as it was.
  return std::mktime(&date);
}

std::string ToEpochString(const std::tm& date) {
  // Days of a month count from 1, so day 0 marks a date that was never filled in. mktime would
  // accept it and roll back to the last day of the month before, hence the check comes first. The
  // text "-1" is also what a failed mktime leads to.
  return date.tm_mday == 0 ? "-1" : std::to_string(ToEpoch(date));
}

// Works for anything with a GetDictionary, and keeps the order of the vector. The pointers are
// used unchecked, so the vector must not hold null.
template <class Described>
pp::VarArray Describe(const std::vector<std::shared_ptr<Described>>& all) {
  pp::VarArray array;
  for (const auto& each : all) array.Append(each->GetDictionary());
  return array;
}

pp::VarArray DescribeChannels(const Device& device) {
  pp::VarArray channels;
  for (const DeviceChild* channel : device.GetChildren()) {
    // Two numbers go out for a channel: "id" is the sensor number and "number" the channel. Don't
    // swap them.
    channels.Append(pp::VarDictionary({
        {"name", channel->GetName()},
        {"id", channel->GetSensorNumber()},
        {"number", channel->GetChannel()},
        {"enabled", channel->IsEnabled()},
    }));
  }
  return channels;
}

void AddChromatographKeys(const GCDeviceInfo& info, pp::VarDictionary& description) {
  const auto stored = DeviceHost::Get()->GetInstrumentProfile();
  // A stored profile that this device doesn't allow is passed over as a whole in favour of the
  // device's default. It isn't clamped, so the client gets either the stored settings or the
  // default ones, not a mixture.
  const GCHeatProfile profile = stored && info.Allows(*stored) ? *stored : info.GetDefaultProfile();
  description.Set("gcProfileRanges", info.GetDictionary());
  description.Set("gcDefaultProfile", profile.GetDictionary());
}

void AddVoltammetryKeys(Device& device, const CVSProfileRanges& ranges,
                        pp::VarDictionary& description) {
  // If the driver leaves the profile untouched, it is described with the values that CVSProfile
  // starts with.
  CVSProfile profile;
  device.GetInterface().GetCVSProfile(device, profile);
  description.Set("cvsProfileRanges", ranges.GetDictionary());
  description.Set("cvsProfile", profile.GetDictionary());
  description.Set("cvDefaultProfile", CVSProfile::defaultCVProfile.GetDictionary());
  description.Set("beDefaultProfile", CVSProfile::defaultBEProfile.GetDictionary());
  description.Set("ocpDefaultProfile", CVSProfile::defaultOCPProfile.GetDictionary());

  CVSElectrodeType electrode{};
  // The empty initializer equals kInternal, so without this return a driver that can't tell the
  // electrode would be reported as having the internal one. The client finds no "cvsElectrodeType"
  // key then.
  if (!device.GetInterface().GetCVSElectrodeType(device, electrode)) return;
  if (electrode == CVSElectrodeType::kInternal) description.Set("cvsElectrodeType", "internal");
  if (electrode == CVSElectrodeType::kExternal) description.Set("cvsElectrodeType", "external");
}

}  // namespace

std::time_t Device::GetManufactureDate() const {
  return ToEpoch(GetInfo().manufactureDate);
}

std::time_t Device::GetFactoryCalibrationDate() const {
  return ToEpoch(GetInfo().factoryCalibrationDate);
}

std::time_t Device::GetUserCalibrationDate() const {
  return ToEpoch(GetInfo().userCalibrationDate);
}

// In contrast to GetManufactureDate, the string forms give "-1" for a date that was never filled
// in.
std::string Device::GetManufactureDateAsEpochString() const {
  return ToEpochString(GetInfo().manufactureDate);
}

std::string Device::GetFactoryCalibrationDateAsEpochString() const {
  return ToEpochString(GetInfo().factoryCalibrationDate);
}

std::string Device::GetUserCalibrationDateAsEpochString() const {
  return ToEpochString(GetInfo().userCalibrationDate);
}

pp::VarDictionary Device::GetDictionary() {
  // Fetched once, so the serial number, dates and calibration flags below describe the same info
  // even if it is replaced meanwhile.
  const DeviceInfo info = GetInfo();
  const pp::VarDictionary battery(
      {{"percent", mBatteryPercent.load()}, {"charging", mCharging.load()}});
  const pp::VarDictionary firmware({{"primary", info.firmwareVersionPrimary},
                                    {"secondary", info.firmwareVersionSecondary},
                                    {"hasUpdate", false}});
  // These keys are present for every device. "supportsFiniteCollections" is false just for
  // FINITE_UNSUPPORTED, so a device whose status is still FINITE_UNINITIALIZED counts as
  // supporting them.
  pp::VarDictionary description({
      {"battery", battery},
      {"canIdentify", CanIdentify()},
      {"productName", info.productName},
      {"orderCode", info.orderCode},
      {"serialNumber", info.serialNumber},
      {"type", NameOf(GetType())},
      {"manufactureDate", ToEpochString(info.manufactureDate)},
      {"userCalibrationDate", ToEpochString(info.userCalibrationDate)},
      {"factoryCalibrationDate", ToEpochString(info.factoryCalibrationDate)},
      {"hasUserCalibration", info.hasUserCalibration},
      {"usingUserCalibration", info.usingUserCalibration},
      {"hasFactoryCalibration", info.hasFactoryCalibration},
      {"usingFactoryCalibration", info.usingFactoryCalibration},
      {"hasDeviceAttributes", HasDeviceAttributes()},
      {"supportsFiniteCollections",
       GetFiniteCollectionStatus() != FiniteCollectionStatus::FINITE_UNSUPPORTED},
      {"numberOfLoggedRuns", GetNumberOfLoggedRuns()},
      {"hasUpgradableFirmware",
       mType == DeviceType::FEN_DIRECT || mType == DeviceType::FEN_DIRECT_BLE},
      {"firmware", firmware},
      {"hasUserConfigurableChannels", HasUserConfigurableChannels()},
      {"channels", DescribeChannels(*this)},
  });

  // From here on a key is set only if there is something to tell, so the client must cope with its
  // absence. An empty list leaves out its key, too, whereas the two array getters below return an
  // empty array.
  if (const pp::Var status = GetOfflineCollectionStatusDictionary(); status.is_dictionary())
    description.Set("offlineLoggingStatus", status);
  if (const auto processes = GetAllCalibrationProcesses(); !processes.empty())
    description.Set("calibrationProcesses", Describe(processes));
  if (const auto attributes = GetAttributes(); !attributes.empty())
    description.Set("deviceAttributes", Describe(attributes));
  // NaN stands for a device without a map version. It is unequal even to itself, so a plain
  // comparison wouldn't find it.
  if (const double version = SensorMapVersion(); !std::isnan(version))
    description.Set("hxlMapVersion", version);
  if (IsInstrumentDevice()) AddInstrumentKeys(description);
  return description;
}

void Device::AddInstrumentKeys(pp::VarDictionary& description) {
  if (const std::string name = GetDeviceName(); !name.empty()) description.Set("deviceName", name);
  // The chromatograph info is asked for first. The voltammetry ranges are asked for if the driver
  // has no such info or the device isn't connected, so at most one of the two groups of keys is
  // added.
  if (GCDeviceInfo info; mInterface.GetGCDeviceInfo(*this, info) && IsConnected()) {
    AddChromatographKeys(info, description);
  } else if (CVSProfileRanges ranges; mInterface.GetCVSProfileRanges(*this, ranges)) {
    AddVoltammetryKeys(*this, ranges, description);
  }
}

pp::VarArray Device::GetDeviceAttributesArray() const {
  return Describe(GetAttributes());
}

pp::VarArray Device::GetCalibrationProcessesArray(const std::shared_ptr<Sensor>& sensor) const {
  return Describe(GetCalibrationProcesses(sensor));
}

std::string Device::GetLabel() const {
  return toString(GetType()) + " [" + mName + "]";
}

// The states are read one after another, so a line logged during a transition may combine values
// from slightly different moments.
std::string toString(const Device& device) {
  return device.GetLabel() + ", " + toString(device.GetState()) + ", " +
         toString(device.GetRunState()) + ", " + toString(device.GetCollectionState()) + ", " +
         toString(device.GetError());
}

std::ostream& operator<<(std::ostream& stream, const Device& device) {
  return stream << toString(device);
}

}  // namespace qor
