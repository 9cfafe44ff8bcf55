#pragma once

#include <memory>

#include "src/FenIO_DLL/CFenIOSensor.h"
#include "src/FenIO_DLL/FenIO_DLL_interface.h"

namespace fenio_sdk {

// The sensor behind a handle, kept alive and locked for one call. It is false when the handle isn't
// open, or when the sensor belongs to another thread.
class CheckedSensor {
 public:
  explicit CheckedSensor(FENIO_SENSOR_HANDLE handle, int lockTimeoutMs = 1);
  ~CheckedSensor() {
    if (mSensor) mSensor->Lock().Unlock();
  }
  CheckedSensor(const CheckedSensor&) = delete;
  CheckedSensor& operator=(const CheckedSensor&) = delete;

  explicit operator bool() const { return mSensor != nullptr; }
  CFenIOSensor* operator->() const { return mSensor.get(); }
  CFenIOSensor& operator*() const { return *mSensor; }

 private:
  std::shared_ptr<CFenIOSensor> mSensor;
};

}  // namespace fenio_sdk
