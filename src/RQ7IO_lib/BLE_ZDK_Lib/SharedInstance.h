#pragma once

#include <memory>
#include <utility>

#include "src/platform/Mutex.h"

namespace RQ7IO_sdk::ZDK {

// Holds the process's one object of a class, from its first use until it is taken out again.
template <class T>
class SharedInstance {
 public:
  static std::shared_ptr<T> Existing() {
    Slot& slot = GetSlot();
    qor::MutexLock lock(slot.mutex);
    return slot.instance;
  }

  template <class Create>
  static std::shared_ptr<T> GetOr(const Create& create) {
    Slot& slot = GetSlot();
    qor::MutexLock lock(slot.mutex);
    if (!slot.instance) slot.instance = create();
    return slot.instance;
  }

  static std::shared_ptr<T> Take() {
    Slot& slot = GetSlot();
    qor::MutexLock lock(slot.mutex);
    return std::move(slot.instance);
  }

 private:
  struct Slot {
    qor::Mutex mutex;
    std::shared_ptr<T> instance GUARDED_BY(mutex);
  };

  static Slot& GetSlot() {
    static Slot* const slot = new Slot();
    return *slot;
  }
};

}  // namespace RQ7IO_sdk::ZDK
