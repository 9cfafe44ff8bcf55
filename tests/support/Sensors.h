#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/sensors/Sensor.h"

namespace qor {

// Units by their symbols and slopes.
inline std::vector<Conversion> MakeUnits(
    const std::vector<std::pair<std::string, double>>& slopes) {
  std::vector<Conversion> units(slopes.size());
  for (size_t i = 0; i < units.size(); ++i) {
    units[i].units = units[i].internalUnits = slopes[i].first;
    units[i].slope = slopes[i].second;
  }
  return units;
}

// An entry whose readings are its values. The first unit is the base unit.
inline std::shared_ptr<SensorInfo> MakeEntry(const std::string& id, const std::string& name,
                                             const std::vector<Conversion>& units = {},
                                             int autoId = 0) {
  auto entry = SensorInfo::Create(id, SensorType::kAnalog, name, autoId);
  for (const Conversion& unit : units)
    entry->GetCalibration()->AddConversion(std::make_shared<Conversion>(unit));
  return entry;
}

// A sensor with that id and no channel.
inline std::shared_ptr<Sensor> MakeLooseSensor(const std::shared_ptr<SensorInfo>& entry,
                                               uint32_t sensorId, uint32_t documentId = 0) {
  auto sensor = std::make_shared<Sensor>(SensorInfo::CopyOf(entry), entry->autoId);
  sensor->SetRecord({documentId, sensorId});
  return sensor;
}

}  // namespace qor
