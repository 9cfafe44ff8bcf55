#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>

#include "src/sensors/SpectrumDataMode.h"

namespace qor {

class Calibration;

enum class SensorType : uint32_t { kAnalog = 0, kDigital = 1, kSpectrum = 2 };

// How a sensor's data are collected.
enum class SensorDataMode : uint32_t {
  kAnalog10V = 0,
  kAnalog5V = 1,
  kMotion = 2,
  kGate = 3,
  kRadiation = 4,
  kDrop = 5,
  kTransmittance = 6,
  kAbsorbance = 7,
  kRotation = 8,
  kIntensity = 9,
  kFluorescence = 10,
  kBloodPressure = 11,
};

// Both write nothing for another value.
std::ostream& operator<<(std::ostream& out, const SensorType& type);
std::ostream& operator<<(std::ostream& out, const SensorDataMode& mode);

// What a map says about a kind of sensor besides its calibration. Times are in seconds.
struct SensorTraits {
  std::string id;  // such as "RMS"
  std::string name;
  std::string family;
  int autoId = 0;  // the number that a channel reports for such a sensor
  SensorDataMode dataMode = SensorDataMode::kAnalog5V;
  SensorType type = SensorType::kAnalog;
  double minimumDelta = 1.0;
  double typicalDelta = 1.0;
  double typicalDuration = 1.0;
  double voltageDecimals = 2.0;
  bool liveReadouts = true;

  // How a sensor is set at first.
  bool x4 = false;
  bool zeroOnCollect = false;
};

// A catalogue entry: one kind of sensor, from the client's sensor map or from a device map. It is
// filled in before it is shared. Each sensor gets a copy, because the user changes its calibration.
class SensorInfo : public SensorTraits {
 public:
  // The data mode follows from the id; the calibration is the identity.
  SensorInfo(const std::string& id, SensorType type, const std::string& name, int autoId);
  // With a calibration of its own.
  SensorInfo(const SensorInfo& other);
  SensorInfo& operator=(const SensorInfo&) = delete;

  static std::shared_ptr<SensorInfo> Create(const std::string& id, SensorType type,
                                            const std::string& name, int autoId);

  // A copy for a sensor, which remembers the entry that it was made from.
  static std::shared_ptr<SensorInfo> CopyOf(std::shared_ptr<const SensorInfo> entry);
  bool IsCopyOf(const SensorInfo& entry) const { return mOrigin.get() == &entry; }

  // The mode of a sensor id or of a mode's name, such as "motion"; kAnalog5V for all others.
  static SensorDataMode GetSensorDataModeFromId(const std::string& id);
  void SetId(const std::string& newId) { SetId(newId, GetSensorDataModeFromId(newId)); }
  void SetId(const std::string& newId, SensorDataMode mode);

  // kRaw for a sensor that is no spectrometer.
  SpectrumDataMode GetSpectrumDataMode() const;

  // Never null: setting null gives the identity.
  const std::shared_ptr<Calibration>& GetCalibration() const { return mCalibration; }
  void SetCalibration(std::shared_ptr<Calibration> calibration);

 private:
  std::shared_ptr<Calibration> mCalibration;
  std::shared_ptr<const SensorInfo> mOrigin;
};

}  // namespace qor
