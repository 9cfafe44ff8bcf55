/*
 * Recognises a newer device by the size of its advertisement data and asks for the two
 * characteristics that its packets pass through. No readings are decoded here, unlike in the
 * interfaces for the older devices.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/RQ7IO_WirelessInterface.h"

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECentral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/CharacteristicTable.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"

namespace RQ7IO_sdk::ZDK {
namespace {

class _RQ7IO_WirelessFactory final : public HWInterfaceFactory {
  using enum HWInterfaceType;

  std::set<HWInterfaceType> HandledTypes() const override { return {kNewerDevice}; }

  HWInterfaceType TypeFromAdvertisement(
      const BLEPeripheral&, const BLEAdvertisementPacketData& advertisement) const override {
    // Only the length is compared, not the contents, so an older device that happened to send 5
    // bytes would match too. That is why the order of registration matters.
    return advertisement.ManufacturerBytes().size() == 5 ? kNewerDevice : kNone;
  }

  InterfacePtr Create(const PeripheralPtr& peripheral) const override {
    return std::make_shared<RQ7IO_WirelessInterface>(peripheral);
  }

  LiveReadout LiveReadoutFromAdvertisement(const BLEAdvertisementPacketData&) const override {
    return {"HOWDY", {{10, 11.0}}};
  }
};

}  // namespace

const HWInterfaceFactory* RQ7IO_WirelessInterface::Factory() {
  // Created on the first call and shared by later ones; the caller must not delete it.
  static const _RQ7IO_WirelessFactory factory;
  return &factory;
}

// Not the base's: a newer device needs no battery characteristic.
void RQ7IO_WirelessInterface::RegisterCharacteristics() {
  GUtils::Trace(7, "     RQ7IO_WirelessInterface::RegisterCharacteristics()");
  RequireCharacteristic(kRQ7IO_BlobInputCharacteristic,
                        "kRQ7IO_BlobInputCharacteristic characteristic");
  RequireCharacteristic(kRQ7IO_BlobOutputCharacteristic,
                        "kRQ7IO_BlobOutputCharacteristic characteristic");
}

}  // namespace RQ7IO_sdk::ZDK
