/*
 * Connects a peripheral and reports success once everything on a checklist is checked off: the
 * connection itself, and each characteristic or value that was required. The callbacks of the
 * peripheral check items off, and the last one ends the sequence. A failure, a lost link or the
 * time limit ends it too, and then the peripheral is disconnected. mMutex guards mChecklist, which
 * is null while no sequence runs. Faults also go to the clients, even after the sequence is over.
 */
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BluetoothSmartInterface.h"

#include <cstdint>
#include <set>
#include <utility>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/CharacteristicTable.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GQORSimpleTimer.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/GUtils.h"
#include "src/platform/LogOutput.h"

namespace RQ7IO_sdk::ZDK {
namespace {

// Covers the whole sequence, from connecting to the last item, so Connect is given no limit of its
// own.
constexpr int kSequenceLimitMs = 10000;

// The link itself stands on the checklist too.
constexpr KnownCharacteristic kConnectionItem{"Conn", "ected!"};

void TraceTimer(const char* event, const void* checklist) {
  ZDKLogging::LogString("\t\t--- Timer %s. 0x%x", event,
                        static_cast<unsigned>(reinterpret_cast<uintptr_t>(checklist)));
}

}  // namespace

// Lives as long as its sequence and owns the timer, so both go together when the sequence ends.
struct BluetoothSmartInterface::Checklist {
  Checklist() { TraceTimer("created", this); }
  ~Checklist() { TraceTimer("destroyed", this); }

  std::set<qor::BleCharacteristicId> items = {kConnectionItem};
  SequenceCompletion completion;
  std::unique_ptr<GQORSimpleTimer> timer;
};

BluetoothSmartInterface::BluetoothSmartInterface(PeripheralPtr peripheral)
    : mPeripheral(std::move(peripheral)) {
  GUtils::Trace(7, "BluetoothSmartInterface");
}

BluetoothSmartInterface::~BluetoothSmartInterface() {
  GUtils::Trace(7, "~BluetoothSmartInterface");
}

void BluetoothSmartInterface::BeginConnectionSequence(SequenceCompletion completion) {
  // Asked first, because Connect never reports for a peripheral in use, and the sequence would run
  // into its time limit.
  if (mPeripheral->IsInUse()) {
    return completion(shared_from_this(),
                      {ZDKErrorCode::kPeripheralInUse, "Peripheral is already in use."});
  }

  auto checklist = std::make_unique<Checklist>();
  checklist->completion = std::move(completion);
  // The address is only logged, never followed.
  checklist->timer = std::make_unique<GQORFunctionTimer>(
      mPeripheral->Queue(), WhileAlive([this, address = checklist.get()] {
        TraceTimer("fired", address);
        GUtils::Trace(6, "_requiredCheckList abort timer callback.");
        EndConnectionSequence({ZDKErrorCode::kSequenceTimedOut, "Connection Sequence timed out!"});
      }));
  checklist->timer->OSStart(kSequenceLimitMs);
  {
    // In place before anything is registered, since AddChecklistItem does nothing without a
    // checklist. A former one is destroyed when this method returns, its completion uncalled.
    qor::MutexLock lock(mMutex);
    mChecklist.swap(checklist);
  }
  RegisterCharacteristics();

  // A loss during the sequence ends it. Later EndConnectionSequence does nothing, but the clients
  // hear of the fault either way.
  mPeripheral->SetSurpriseDisconnectCallback(WhileAlive([this](const ZDKResult& result) {
    qor::WriteLogLine("*** *** ***");
    EndConnectionSequence(result);
    ReportFault(result);
  }));
  // With the battery characteristic as the other item, connecting leaves one on the list; its
  // discovery empties the list and ends the sequence with success.
  mPeripheral->Connect(0, WhileAlive([this](const ZDKResult& result) {
                         if (result.Failed()) return EndConnectionSequence(result);
                         CheckOffItem(kConnectionItem);
                         mPeripheral->BeginResolvingCharacteristicDiscoveryRequests();
                       }));
}

void BluetoothSmartInterface::RegisterCharacteristics() {
  GUtils::Trace(7, "     BluetoothSmartInterface::RegisterCharacteristics()");
  RequireCharacteristic(kBatteryCharacteristic, "kBatteryCharacteristic characteristic");
}

void BluetoothSmartInterface::RequireCharacteristic(const qor::BleCharacteristicId& id,
                                                    const char* name) {
  AddChecklistItem(id);
  mPeripheral->AddCharacteristicDiscoveryRequest(
      id, WhileAlive([this, id, name](const auto&) { Found(id, name); }));
}

void BluetoothSmartInterface::RequireValue(const qor::BleCharacteristicId& id, const char* name,
                                           std::function<bool(BLECharacteristic::Bytes)> accept) {
  // Finding the characteristic isn't enough here: the item stays until a value is accepted. After
  // a refused value nothing here reads again.
  AddChecklistItem(id);
  const auto onRead = WhileAlive([this, id, name, accept = std::move(accept)](
                                     const ZDKResult& result, BLECharacteristic::Bytes value) {
    if (result.Failed()) return EndConnectionSequence(result);
    if (accept(value)) Found(id, name);
  });
  mPeripheral->AddCharacteristicDiscoveryRequest(
      id, [onRead](const auto& characteristic) { characteristic->Read(onRead); });
}

void BluetoothSmartInterface::AddChecklistItem(const qor::BleCharacteristicId& item) {
  qor::MutexLock lock(mMutex);
  if (mChecklist) mChecklist->items.insert(item);
}

void BluetoothSmartInterface::Found(const qor::BleCharacteristicId& id, const char* name) {
  CheckOffItem(id);
  ZDKLogging::LogString("Successfully discovered %s.", name);
}

void BluetoothSmartInterface::CheckOffItem(const qor::BleCharacteristicId& item) {
  qor::MutexLock lock(mMutex);
  const bool running = mChecklist != nullptr;
  // An item that is already off makes erase return 0, so a repeated report doesn't count as the
  // last. With two items left, the first returns 1 but the list isn't empty yet.
  const bool wasLast = running && mChecklist->items.erase(item) && mChecklist->items.empty();
  // EndConnectionSequence locks mMutex itself, through TakeChecklist.
  lock.Unlock();
  if (wasLast) EndConnectionSequence({});
  if (running) return;
  GUtils::Trace(7,
                "*** Completion checklist is null. We might still have outstanding requests for an "
                "interface whose connection sequence has been canceled.");
}

// Whoever takes the checklist ends the sequence, so that happens once.
std::unique_ptr<BluetoothSmartInterface::Checklist> BluetoothSmartInterface::TakeChecklist() {
  qor::MutexLock lock(mMutex);
  return std::move(mChecklist);
}

void BluetoothSmartInterface::EndConnectionSequence(const ZDKResult& result) {
  const auto checklist = TakeChecklist();
  if (!checklist) return;
  // Comes before the report, so the completion finds the peripheral already disconnected.
  if (result.Failed()) mPeripheral->Disconnect();
  if (checklist->completion) checklist->completion(shared_from_this(), result);
}

void BluetoothSmartInterface::InvalidateConnectionChecklist() {
  // Drops the completion uncalled and leaves the connection as it is. Later check-offs find no
  // checklist and only trace.
  TakeChecklist();
}

void BluetoothSmartInterface::Invalidate(const ZDKResult& result) {
  // Sets the state to kDisconnected, so the end of the link that follows isn't taken for a
  // surprise and reported to the clients again.
  mPeripheral->Disconnect();
  ReportFault(result);
}

void BluetoothSmartInterface::ReportFault(const ZDKResult& result) {
  PerformActionOnClients(
      [&](auto& client) { client.InterfaceCommunicationFault(shared_from_this(), result); });
}

void BluetoothSmartInterface::MetaDataUpdated() {
  PerformActionOnClients([&](auto& client) {
    client.InterfaceStatusMessage(shared_from_this(),
                                  HWInterfaceClientProtocol::InterfaceMsg::kMetaDataUpdated);
  });
}

}  // namespace RQ7IO_sdk::ZDK
