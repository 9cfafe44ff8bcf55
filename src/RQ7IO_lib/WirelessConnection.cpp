/*
 * Holds one device's radio link from claim to release. Open claims the peripheral, has the manager
 * pair it while the calling thread waits in Pair, and then opens the source's transport. The
 * destructor undoes all of this, also after an Open that failed once the claim was made. Closing
 * the device shows as an abort request, which ends the wait and outranks whatever the pairing
 * reported.
 */
#include "src/RQ7IO_lib/WirelessConnection.h"

#include <atomic>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/CallbackGate.h"
#include "src/RQ7IO_lib/CRQ7IODevice.h"
#include "src/RQ7IO_lib/DeviceNames.h"
#include "src/RQ7IO_lib/TraceFormat.h"

namespace RQ7IO_sdk {

using namespace ZDK;

// The device's type has to be one that FindDeviceKind knows, as its answer is dereferenced at
// once. The manager is null while wireless is not started, and Open then fails.
WirelessConnection::WirelessConnection(CRQ7IODevice& device)
    : mDevice(device),
      mSpeaksPackets(FindDeviceKind(device.deviceType)->speaksPackets),
      mManager(HWInterfaceConnectionManager::ExistingManager()) {}

WirelessConnection::~WirelessConnection() {
  // The peripheral is set only after a successful claim, so a link that belongs to another device
  // is left alone.
  if (!mPeripheral) return;
  mDevice.Source().DeleteDevice();
  mManager->CancelCreationAndPairing(mPeripheral);
  mManager->Central().RemoveActivePeripheral(mPeripheral);
  mManager->Central().UnadmitPeripheral(mPeripheral);
}

bool WirelessConnection::Open() {
  if (!mManager || mDevice.AbortRequested()) return false;
  const auto peripheral = mManager->Central().PeripheralWithUUID(mDevice.location);
  if (!peripheral || !peripheral->Claim()) return false;
  mPeripheral = peripheral;
  // If the stop was requested after the check above, the callback runs right here in the
  // constructor, so no close is missed. It holds its own reference to the peripheral.
  mEndWaitsOnClose.emplace(mDevice.AbortToken(), [peripheral] { peripheral->EndWaits(); });

  const uint32_t start = GUtils::OSGetTimeStamp();
  const std::optional<ZDKResult> result = Pair();
  const uint32_t elapsed = GUtils::OSGetTimeStamp() - start;
  if (mDevice.AbortRequested()) {
    RQ7IO_TRACE(mSpeaksPackets ? 3 : 7, "%s bluetooth device while connection is in progress.",
                result && !result->Failed() ? "Attempting to shut down" : "Shutting down");
    return false;
  }
  // There is a result here: Pair returns without one only after an abort request, and that case
  // has already left.
  if (result->Failed()) {
    GUtils::Trace(1, "*** BLE Connection failed...");
    result->Log("::");
    RQ7IO_TRACE(1,
                "CreateAndPairInterfaceToPeripheral() sequence completed with an error after %u "
                "milliseconds",
                elapsed);
    return false;
  }
  RQ7IO_TRACE(7, "CreateAndPairInterfaceToPeripheral() %s succeeded after %u milliseconds",
              mSpeaksPackets ? "sequenece" : "sequence", elapsed);
  return mDevice.Source().OpenDevice(&mDevice) == 0;
}

// Nothing when the device was closed first.
std::optional<ZDKResult> WirelessConnection::Pair() {
  ZDKResult result;
  std::atomic<bool> reported = false;
  // The callback writes to the locals above. The gate is declared after them and is therefore
  // destroyed before them; keep this order.
  const CallbackGate gate;
  mManager->CreateAndPairInterfaceToPeripheral(
      mPeripheral, gate.Guard([&](const InterfacePtr&, const ZDKResult& outcome) {
        // The outcome is stored before the flag is set, so the waiting thread never reads a
        // half-written result. The wake comes last, when the loop's condition already holds.
        result = outcome;
        reported = true;
        mDevice.Wake();
      }));
  while (!reported && !mDevice.AbortRequested()) mDevice.WaitForWake();
  return reported ? std::optional(result) : std::nullopt;
}

}  // namespace RQ7IO_sdk
