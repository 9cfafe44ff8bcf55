#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class Device;

enum class AttributeType : uint32_t {
  ATTRIB_TYPE_LIST = 0,  // the value selects one of the elements
  ATTRIB_TYPE_VALUE,
  ATTRIB_TYPE_ACTION,  // its value has no limits
};

// A setting or a command that a device declares itself. Any thread.
class DeviceAttribute {
 public:
  // What the driver learns about the attribute while it connects the device.
  struct Traits {
    std::string units;
    bool available = false;  // without this it is neither shown nor written
    bool visible = false;
    bool writable = false;
    double step = 0.0;  // values are its multiples; 0 or less: any value
    double min = 0.0;
    double max = 0.0;
    std::vector<std::string> elements;  // of a list: a name for each whole value from `min` on
  };

  // For Device::AddDeviceAttribute.
  DeviceAttribute(std::weak_ptr<Device> device, int id, AttributeType type, std::string name);

  std::shared_ptr<Device> GetDevice() const { return mDevice.lock(); }
  int GetId() const { return mId; }
  AttributeType GetType() const { return mType; }
  const std::string& GetName() const { return mName; }

  Traits GetTraits() const EXCLUDES(mMutex);
  void SetTraits(Traits traits) EXCLUDES(mMutex);
  // Available and writable.
  bool CanWrite() const EXCLUDES(mMutex);

  // What the device reported last. It is valid once there has been such a report.
  double GetValue() const EXCLUDES(mMutex);
  void SetValue(double value) EXCLUDES(mMutex);
  bool IsValid() const EXCLUDES(mMutex);

  // Brings the value into the limits, then onto the nearest step. True when that changed it.
  bool ValidateValueForWriting(double& value) const EXCLUDES(mMutex);

  pp::VarDictionary GetDictionary() const EXCLUDES(mMutex);

 private:
  const std::weak_ptr<Device> mDevice;
  const int mId;
  const AttributeType mType;
  const std::string mName;

  mutable Mutex mMutex;
  Traits mTraits GUARDED_BY(mMutex);
  double mValue GUARDED_BY(mMutex) = 0.0;
  bool mValid GUARDED_BY(mMutex) = false;
};

}  // namespace qor
