#pragma once

#include <memory>

#include "src/platform/WeakList.h"

namespace RQ7IO_sdk::ZDK {

// The observers of an object. They are held weakly and called with no lock held, so any thread may
// add and remove them, also from inside a notification.
template <class Protocol>
class QORClientMessaging {
 public:
  // Changes nothing for one that observes already.
  void AddClient(const std::shared_ptr<Protocol>& client) {
    if (!mClients.Contains(client)) mClients.Append(client);
  }

  // A call that has begun on another thread may still be running when this returns.
  void RemoveClient(const std::shared_ptr<Protocol>& client) { mClients.Remove(client); }

  // Calls `action` with each observer that an earlier call hasn't removed.
  template <class Action>
  void PerformActionOnClients(const Action& action) const {
    mClients.ForEach([&](const std::shared_ptr<Protocol>& client) {
      if (mClients.Contains(client)) action(*client);
    });
  }

 protected:
  ~QORClientMessaging() = default;

 private:
  qor::WeakList<Protocol> mClients;
};

}  // namespace RQ7IO_sdk::ZDK
