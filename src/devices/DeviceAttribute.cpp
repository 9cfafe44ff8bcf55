/*
 * Keeps the state of one attribute and describes it to the client. Id, type and name are fixed at
 * construction, while traits, value and validity change under one lock. ValidateValueForWriting
 * adjusts the caller's number only; the stored value changes through SetValue alone.
 */
#include "src/devices/DeviceAttribute.h"

#include <cmath>
#include <utility>

#include "src/host/Logger.h"

namespace qor {
namespace {

const char* ClientNameOf(AttributeType type) {
  switch (type) {
    case AttributeType::ATTRIB_TYPE_LIST:
      return "attrib-type-list";
    case AttributeType::ATTRIB_TYPE_ACTION:
      return "attrib-type-action";
    case AttributeType::ATTRIB_TYPE_VALUE:
      break;
    default:
      // An unknown type is logged, then leaves the switch like a plain value, so the client still
      // gets a usable name.
      Log("Unhandled attribute type %u", static_cast<unsigned>(type));
  }
  return "attrib-type-value";
}

}  // namespace

DeviceAttribute::DeviceAttribute(std::weak_ptr<Device> device, int id, AttributeType type,
                                 std::string name)
    : mDevice(std::move(device)), mId(id), mType(type), mName(std::move(name)) {}

DeviceAttribute::Traits DeviceAttribute::GetTraits() const {
  MutexLock lock(mMutex);
  return mTraits;
}

void DeviceAttribute::SetTraits(Traits traits) {
  MutexLock lock(mMutex);
  mTraits = std::move(traits);
}

bool DeviceAttribute::CanWrite() const {
  MutexLock lock(mMutex);
  return mTraits.available && mTraits.writable;
}

double DeviceAttribute::GetValue() const {
  MutexLock lock(mMutex);
  return mValue;
}

void DeviceAttribute::SetValue(double value) {
  MutexLock lock(mMutex);
  mValue = value;
  // Nothing here takes this back: once a value has been reported, the attribute stays valid.
  mValid = true;
}

bool DeviceAttribute::IsValid() const {
  MutexLock lock(mMutex);
  return mValid;
}

bool DeviceAttribute::ValidateValueForWriting(double& value) const {
  const double given = value;
  if (mType != AttributeType::ATTRIB_TYPE_ACTION) {
    MutexLock lock(mMutex);
    // No std::clamp: a device may report limits that cross.
    if (value > mTraits.max) value = mTraits.max;
    // The minimum comes last and so wins when the limits cross: with min 10 and max 5, a 7 becomes
    // 5, then 10.
    if (value < mTraits.min) value = mTraits.min;
    // With step 0.5, 3.3 gives 6.6, rounds to 7 and becomes 3.5.
    if (mTraits.step > 0) value = std::round(value / mTraits.step) * mTraits.step;
  }
  return value != given;
}

pp::VarDictionary DeviceAttribute::GetDictionary() const {
  const Traits traits = GetTraits();
  pp::VarArray elements;
  for (const std::string& element : traits.elements) elements.Append(element);
  return pp::VarDictionary({
      {"id", mId},
      {"description", mName},
      {"type", ClientNameOf(mType)},
      {"value", GetValue()},
      {"visible", traits.available && traits.visible},
      {"writable", CanWrite()},
      {"units", traits.units},
      {"min", traits.min},
      {"max", traits.max},
      {"elements", elements},
  });
}

}  // namespace qor
