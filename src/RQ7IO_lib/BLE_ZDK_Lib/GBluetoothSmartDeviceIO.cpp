#include "src/RQ7IO_lib/BLE_ZDK_Lib/GBluetoothSmartDeviceIO.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECharacteristic.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/CallbackGate.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/CharacteristicTable.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterfaceConnectionManager.h"
#include "src/sdk_shared/Threads.h"

namespace RQ7IO_sdk {
namespace {

using namespace ZDK;

// The pace at which a device takes writes that it doesn't answer.
constexpr size_t kPieceSize = 20;
constexpr uint32_t kPieceMs = 20;

struct FaultObserver : HWInterfaceClientProtocol {
  void InterfaceCommunicationFault(const InterfacePtr&, const ZDKResult&) override { onFault(); }
  std::function<void()> onFault;
};

}  // namespace

struct GBluetoothSmartDeviceIO::Connection {
  std::shared_ptr<HWInterfaceConnectionManager> manager;
  InterfacePtr interface;
  std::shared_ptr<BLECharacteristic> output;
  std::shared_ptr<FaultObserver> observer = std::make_shared<FaultObserver>();
  CallbackGate gate = {};
};

GBluetoothSmartDeviceIO::GBluetoothSmartDeviceIO(const GPortRef& port) : GDeviceIO(port) {}

GBluetoothSmartDeviceIO::~GBluetoothSmartDeviceIO() {
  CloseIfOpen();
}

InterfacePtr GBluetoothSmartDeviceIO::Interface() const {
  return mConnection ? mConnection->interface : nullptr;
}

int GBluetoothSmartDeviceIO::OSOpen(GPortRef*) {
  const auto manager = HWInterfaceConnectionManager::ExistingManager();
  if (!GUtils::Assert(!mConnection) || !manager) return -1;
  const auto peripheral = manager->Central().PeripheralWithUUID(mPortRef.location);
  const auto interface = manager->InterfaceAlreadyPairedWithPeripheral(peripheral);
  if (!interface) return -1;

  const auto input = peripheral->GetDiscoveredCharacteristic(kRQ7IO_BlobInputCharacteristic);
  const auto output = peripheral->GetDiscoveredCharacteristic(kRQ7IO_BlobOutputCharacteristic);
  mConnection.reset(new Connection{manager, interface, output});
  mConnected = true;
  mConnection->observer->onFault =
      mConnection->gate.Guard([this] { InterfaceCommunicationFault(); });
  interface->AddClient(mConnection->observer);
  // Since the pairing nobody was there to be told.
  if (peripheral->GetState() != BLEPeripheral::State::kConnected) InterfaceCommunicationFault();

  if (input && output && mReadCallback) {
    const auto handOn = [this](BLECharacteristic::Bytes value) {
      std::vector<unsigned char> bytes(value.begin(), value.end());  // the callback may change them
      mReadCallback(bytes.data(), static_cast<unsigned>(bytes.size()), mReadContext);
    };
    input->StartReceivingNotifications(mConnection->gate.Guard(handOn));
  }
  return 0;
}

int GBluetoothSmartDeviceIO::OSClose() {
  if (!mConnection) return 0;
  mConnection->gate.Close();
  mConnection->manager->UnpairInterface(mConnection->interface);
  mConnection.reset();
  mConnected = false;
  return 0;
}

int GBluetoothSmartDeviceIO::OSRead(void*, int*, int) {
  GUtils::Assert(false);  // bytes only ever arrive through the read callback
  return -1;
}

int GBluetoothSmartDeviceIO::OSWrite(const void* bytes, int* length) {
  if (!bytes || *length <= 0 || !mConnection || !mConnection->output) return -1;
  BLECharacteristic::Bytes rest(static_cast<const uint8_t*>(bytes), static_cast<size_t>(*length));
  while (!rest.empty()) {
    const auto piece = rest.first(std::min(rest.size(), kPieceSize));
    mConnection->output->Write(piece, {}, false);
    rest = rest.subspan(piece.size());
    // Closing cuts the pauses short, but not the packet: the goodbye must find its beginning.
    sdk_shared::PauseUnlessStopped(kPieceMs);
  }
  return 0;
}

void GBluetoothSmartDeviceIO::InterfaceCommunicationFault() {
  if (mConnected.exchange(false)) Report(Trouble::kLost);
}

}  // namespace RQ7IO_sdk
