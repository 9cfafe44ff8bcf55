#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLECharacteristic.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/BLEPeripheral.h"
#include "src/RQ7IO_lib/BLE_ZDK_Lib/HWInterface.h"

namespace RQ7IO_sdk::ZDK {

// The interface of one Bluetooth LE peripheral. It runs the connection sequence: connect, have the
// characteristics discovered that its kind needs, and wait until each is in hand, 10 s at most. It
// reports a lost link to its observers as a fault.
class BluetoothSmartInterface : public HWInterface {
 public:
  using SequenceCompletion = std::function<void(const InterfacePtr&, const ZDKResult&)>;

  explicit BluetoothSmartInterface(PeripheralPtr peripheral);
  ~BluetoothSmartInterface() override;

  const PeripheralPtr& Peripheral() const { return mPeripheral; }

  // Reports once: at once when the peripheral is in use, otherwise on the radio's queue. After any
  // other failure the peripheral is disconnected.
  void BeginConnectionSequence(SequenceCompletion completion) EXCLUDES(mMutex);

  // Gives up a sequence that is running, without a report.
  void InvalidateConnectionChecklist() EXCLUDES(mMutex);

  void Invalidate(const ZDKResult& result) override;
  std::string UserDisplayableName() const override { return mPeripheral->Name(); }
  bool IsCollecting() const override { return mIsCollecting; }

  // ---- offered, but not called here

  // Tells the observers.
  void MetaDataUpdated();

 protected:
  // Names what the kind needs. Here that is the battery level.
  virtual void RegisterCharacteristics();

  // The sequence waits until the device has reported this characteristic. The trace then calls it
  // by `name`, which must be a literal.
  void RequireCharacteristic(const qor::BleCharacteristicId& id, const char* name) EXCLUDES(mMutex);

  // The same, and until `accept` has taken its value. A failed read fails the sequence.
  void RequireValue(const qor::BleCharacteristicId& id, const char* name,
                    std::function<bool(BLECharacteristic::Bytes)> accept) EXCLUDES(mMutex);

  // Null when the device hasn't reported it.
  std::shared_ptr<BLECharacteristic> Characteristic(const qor::BleCharacteristicId& id) const {
    return mPeripheral->GetDiscoveredCharacteristic(id);
  }

  // A callback that may use `this`: it does nothing once the interface has gone.
  template <class Callback>
  auto WhileAlive(Callback callback) {
    return [weak = weak_from_this(), callback = std::move(callback)](const auto&... arguments) {
      if (const auto alive = weak.lock()) callback(arguments...);
    };
  }

  std::atomic<bool> mIsCollecting = false;

 private:
  // What a running sequence waits for, and for how long.
  struct Checklist;

  void AddChecklistItem(const qor::BleCharacteristicId& item) EXCLUDES(mMutex);
  void CheckOffItem(const qor::BleCharacteristicId& item) EXCLUDES(mMutex);
  void Found(const qor::BleCharacteristicId& id, const char* name);
  void EndConnectionSequence(const ZDKResult& result) EXCLUDES(mMutex);
  std::unique_ptr<Checklist> TakeChecklist() EXCLUDES(mMutex);
  void ReportFault(const ZDKResult& result);

  const PeripheralPtr mPeripheral;
  qor::Mutex mMutex;
  std::unique_ptr<Checklist> mChecklist GUARDED_BY(mMutex);  // null unless a sequence is running
};

}  // namespace RQ7IO_sdk::ZDK
