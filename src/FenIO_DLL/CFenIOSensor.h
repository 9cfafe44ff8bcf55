#pragma once

#include <atomic>
#include <memory>

#include "src/FenIO_cpp/GMBLSensor.h"
#include "src/FenIO_cpp/GVantleProducts.h"
#include "src/sdk_shared/OwnedLock.h"

namespace fenio_sdk {

// What a handle stands for: an open device, and the record of the sensor on it. Only the thread
// that holds Lock() uses it; any thread may destroy it, which closes it.
class CFenIOSensor {
 public:
  static constexpr int kRecordRejected = -2;

  // Null when any step fails. The calling thread holds the new sensor's lock.
  static std::shared_ptr<CFenIOSensor> Open(const GPortRef& port, bool strict, bool traceIO);

  explicit CFenIOSensor(std::unique_ptr<GVantleBaseDevice> device) : mDevice(std::move(device)) {}
  ~CFenIOSensor() { Close(); }

  // Leaves a device that still answers idle, and lets go of it.
  void Close();

  // These two are for any thread.
  bool IsOpen() const { return mIsOpen; }
  sdk_shared::OwnedLock& Lock() { return mLock; }

  GVantleBaseDevice& Device() { return *mDevice; }
  // The same device if it is an interface or a chromatograph, else null.
  GVantleDevice* Interface() { return dynamic_cast<GVantleDevice*>(mDevice.get()); }
  GMBLSensor& Sensor() { return mSensor; }
  tagGSensorDDSRec& Record() { return mSensor.Record(); }

  int ReadRecord(bool strict, int timeoutMs);
  int WriteRecord(int timeoutMs);

 private:
  bool IdentifyPluggedSensor(GVantleDevice& device, bool strict);
  int FetchRecord(bool strict, int timeoutMs);
  bool HasSensorMemory();

  sdk_shared::OwnedLock mLock;
  const std::unique_ptr<GVantleBaseDevice> mDevice;
  GMBLSensor mSensor;
  std::atomic<bool> mIsOpen = false;
};

}  // namespace fenio_sdk
