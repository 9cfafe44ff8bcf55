#pragma once

// The characteristics of the wireless sensors.

#include "src/platform/BleHost.h"
#include "src/sdk_shared/Identifiers.h"

namespace RQ7IO_sdk::ZDK {

// A BleCharacteristicId that can be a constant.
struct KnownCharacteristic {
  const char* service;
  const char* characteristic;

  operator qor::BleCharacteristicId() const { return {service, characteristic}; }
};

namespace uuid = sdk_shared::uuid;

// clang-format off
inline constexpr KnownCharacteristic
  kBatteryCharacteristic                        {"180f", "2a19"},
  kFirmwareRevCharacteristic                    {"180a", "2a26"},
  kHardwareRevCharacteristic                    {"180a", "2a27"},
  kSoftwareRevCharacteristic                    {"180a", "2a28"},
  kModelNumberCharacteristic                    {"180a", "2a24"},
  kSerialNumberCharacteristic                   {"180a", "2a25"},
  kSystemIDCharacteristic                       {"180a", "2a23"},
  kHeartRateCharacteristic                      {"180d", "2a37"},
  kQWTempMeasurementReadingCharacteristic       {uuid::kProbeMeasurementService, uuid::kReading},
  kQWTempMeasurementEnableCharacteristic        {uuid::kProbeMeasurementService, uuid::kEnable},
  kQWTempMeasurementPeriodCharacteristic        {uuid::kProbeMeasurementService, uuid::kPeriod},
  kQWTempNameCharacteristic                     {uuid::kProbeControlService, "2a00"},
  kQWTempLED1Characteristic                     {uuid::kProbeControlService, uuid::kLed1},
  kQWTempLED2Characteristic                     {uuid::kProbeControlService, uuid::kLed2},
  kQWMeasurementReadingCharacteristic           {uuid::kMeasurementService, uuid::kReading},
  kQWMeasurementEnableCharacteristic            {uuid::kMeasurementService, uuid::kEnable},
  kQWMeasurementPeriodCharacteristic            {uuid::kMeasurementService, uuid::kPeriod},
  kQWLinkSensorIDCharacteristic                 {uuid::kMeasurementService, uuid::kSensorId},
  kQWNameCharacteristic                         {uuid::kControlService, "2a00"},
  kQWLED1Characteristic                         {uuid::kControlService, uuid::kLed1},
  kQWLED2Characteristic                         {uuid::kControlService, uuid::kLed2},
  kQWEApHCalibrationCharacteristic              {uuid::kControlService, uuid::kPhCalibration},
  kQWEAStatusCharacteristic                     {uuid::kControlService, uuid::kStatus},
  kQWLinkDDSSeekCharacteristic                  {uuid::kControlService, uuid::kRecordSeek},
  kQWLinkDDSDataCharacteristic                  {uuid::kControlService, uuid::kRecordData},
  kRQ7IO_BlobInputCharacteristic                {uuid::kBlobService, uuid::kBlobInput},
  kRQ7IO_BlobOutputCharacteristic               {uuid::kBlobService, uuid::kBlobOutput},
  kTimeSync_GetTimeCharacteristic               {uuid::kTimeSyncService, uuid::kGetTime},
  kTimeSync_AdjTimeCharacteristic               {uuid::kTimeSyncService, uuid::kAdjustTime},
  kTimeSync_SetTimeCharacteristic               {uuid::kTimeSyncService, uuid::kSetTime},
  kTimeSync_GetConnectionIntervalCharacteristic {uuid::kTimeSyncService, uuid::kGetInterval};
// clang-format on

}  // namespace RQ7IO_sdk::ZDK
