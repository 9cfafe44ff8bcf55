#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/QORClientMessaging.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/ZDKResult.h"
#include "src/sdk_shared/SensorRecord.h"

namespace RQ7IO_sdk::ZDK {

class BLEPeripheral;
class HWInterface;
struct BLEAdvertisementPacketData;

using InterfacePtr = std::shared_ptr<HWInterface>;

enum class HWInterfaceType : int32_t {
  kNone = 0,
  kTemperatureProbe = 1,
  kPhAmplifier = 2,
  kPotentialAmplifier = 3,
  kHeartRateMonitor = 5,
  kNewerDevice = 6,
};

// The numbers under which the sensor maps know the older wireless sensors.
inline constexpr int32_t kTemperatureSensorNumber = 319;
inline constexpr int32_t kPotentialSensorNumber = 320;
inline constexpr int32_t kPhSensorNumber = 321;
inline constexpr int32_t kHeartRateSensorNumber = 322;

// An observer of an interface. What the device causes comes on the radio's queue, what a caller
// causes on that caller's thread. Times are the sensor's, in seconds.
class HWInterfaceClientProtocol {
 public:
  enum class InterfaceMsg : int32_t { kSelectionChanged = 0, kMetaDataUpdated = 3 };

  virtual ~HWInterfaceClientProtocol() = default;
  virtual void DidBeginDataCollection(const InterfacePtr&, double /*period*/) {}
  virtual void DidEndDataCollection(const InterfacePtr&) {}
  virtual void DidReadRawVoltage(const InterfacePtr&, size_t /*channel*/, double /*volts*/,
                                 double /*time*/) {}
  virtual void DidReadCalibratedUnitValue(const InterfacePtr&, size_t /*channel*/, double /*value*/,
                                          double /*time*/) {}
  virtual void InterfaceCommunicationFault(const InterfacePtr&, const ZDKResult&) {}
  virtual void InterfaceStatusMessage(const InterfacePtr&, InterfaceMsg) {}
};

// A wireless sensor of any kind, always owned by shared pointers. Any thread may call it, but
// preparing, starting and stopping may wait for the device, and so not on the radio's queue.
class HWInterface : public QORClientMessaging<HWInterfaceClientProtocol>,
                    public std::enable_shared_from_this<HWInterface> {
 public:
  virtual ~HWInterface() = default;

  virtual HWInterfaceType Type() const { return HWInterfaceType::kNone; }
  virtual std::map<int32_t, int32_t> SensorIdsByChannel() const { return {}; }

  // Ends the connection and tells the observers so, as a fault with this result.
  virtual void Invalidate(const ZDKResult& result) = 0;

  // ---- offered, but not called here

  virtual std::string UserDisplayableName() const = 0;
  // Empty for the older kinds: the library has no texts for them.
  virtual std::string UserDisplayableModelName() const { return {}; }
  // In bytes; 0 when the device can't be renamed.
  virtual size_t CustomizedUserDisplayableNameMaxLength() const { return 0; }
  virtual void SetCustomizedUserDisplayableName(const std::string&) {}

  virtual bool SupportsDDSRead(size_t /*channel*/) const { return false; }
  virtual tagGSensorDDSRec GetDDS(size_t /*channel*/) { return {}; }
  virtual void WriteDDS(size_t /*channel*/, const tagGSensorDDSRec&, ZDKCompletion) {}
  virtual bool ReportsRawVoltages() const { return false; }

  // Periods are in seconds.
  virtual void PrepareToStartCollecting(double /*period*/) {}
  virtual void StartCollecting(double /*period*/) {}
  virtual void StopCollecting() {}
  virtual bool IsCollecting() const = 0;

  // A choice that the device offers the user.
  virtual bool SupportsSelectionUI() const { return false; }
  virtual std::string SelectionUIUserDisplayableDescription() const { return {}; }
  virtual std::vector<std::string> SelectionUISelections() const { return {}; }
  virtual size_t SelectionUICurrentSelectionIndex() const { return 0; }
  virtual void SelectionUIUserDidSelectIndex(size_t) {}

  // Makes the device show itself. One that can't never calls the completion.
  virtual bool SupportsIdentify() const { return false; }
  virtual void Identify(std::function<void()> /*completion*/) {}
};

// What a device tells without a connection.
struct LiveReadout {
  std::string text;
  std::vector<std::pair<int, double>> values;  // by channel
  uint32_t flags = 0;
};

// Recognises one kind of sensor and makes its interfaces. A factory has no state and never goes.
class HWInterfaceFactory {
 public:
  virtual std::set<HWInterfaceType> HandledTypes() const = 0;

  // kNone when the device isn't of this kind.
  virtual HWInterfaceType TypeFromAdvertisement(const BLEPeripheral&,
                                                const BLEAdvertisementPacketData&) const = 0;

  // Null unless the type is one of HandledTypes.
  InterfacePtr CreateHWInterfaceFromType(const std::shared_ptr<BLEPeripheral>& peripheral,
                                         HWInterfaceType type) const {
    return HandledTypes().contains(type) ? Create(peripheral) : nullptr;
  }

  virtual LiveReadout LiveReadoutFromAdvertisement(const BLEAdvertisementPacketData&) const {
    return {};
  }

 protected:
  ~HWInterfaceFactory() = default;
  virtual InterfacePtr Create(const std::shared_ptr<BLEPeripheral>& peripheral) const = 0;
};

}  // namespace RQ7IO_sdk::ZDK
