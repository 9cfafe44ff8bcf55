#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "src/platform/BleHost.h"
#include "src/platform/Mutex.h"
#include "tests/support/BleGadget.h"

namespace qor::testing {

// The air in a test: the gadgets in reach, what happens to their links, and what they were told.
// It answers inside the call, unless it is scripted otherwise. Any thread may use it. Gadgets are
// named by their identifier.
class ScriptedRadio : public BleHost {
 public:
  enum class Call { kConnect, kDiscover, kRead, kWrite, kSetNotify };
  enum class Manner {
    kAnswer,
    kRefuse,  // a discovery has no way to fail: it finds nothing
    kHold,    // the answer waits for ReleaseAnswers
  };

  ~ScriptedRadio() override;

  // ---- What a test does

  // Brings a gadget in reach. It is heard now, and whenever a scan starts.
  void Place(BleGadget gadget) EXCLUDES(mMutex);
  // One more advertisement, which is heard during a scan unless the gadget is connected.
  void Advertise(const std::string& gadget) EXCLUDES(mMutex);
  // Any event at all, past the gadgets.
  void Inject(BleEvent event) EXCLUDES(mMutex);

  void SwitchRadio(bool on) EXCLUDES(mMutex);
  void LoseLink(const std::string& gadget) EXCLUDES(mMutex);

  // False, and nothing is sent, unless the notifications of that characteristic are on.
  bool Notify(const std::string& gadget, const BleCharacteristicId& id, const Bytes& value)
      EXCLUDES(mMutex);
  // What a read gets. A write sets it too.
  void SetValue(const std::string& gadget, const BleCharacteristicId& id, Bytes value)
      EXCLUDES(mMutex);

  void Script(Call call, Manner manner) EXCLUDES(mMutex);
  // Holds the answers to all calls but the first `count` that this radio gets. A firmware doesn't
  // hear of those at all.
  void StallAfter(int count) EXCLUDES(mMutex);
  // Sends what was held, and answers everything from now on.
  void ReleaseAnswers() EXCLUDES(mMutex);

  // ---- What it sees

  bool IsScanning() EXCLUDES(mMutex);
  // Of a link that is up or being made; 0 when there is none.
  BleLinkId LinkOf(const std::string& gadget) EXCLUDES(mMutex);
  bool IsNotifying(const std::string& gadget, const BleCharacteristicId& id) EXCLUDES(mMutex);
  std::vector<Bytes> Writes(const std::string& gadget, const BleCharacteristicId& id)
      EXCLUDES(mMutex);
  int Calls() EXCLUDES(mMutex);
  size_t HeldAnswers() EXCLUDES(mMutex);

  // ---- BleHost

  void Start(EventHandler handler) override;
  void Stop() override;
  bool IsRadioOn() override;
  void StartScan() override;
  void StopScan() override;
  void Connect(BleLinkId link, const std::string& identifier) override;
  void Disconnect(BleLinkId link) override;
  void Discover(BleLinkId link, const std::vector<BleCharacteristicId>& wanted) override;
  void Read(BleLinkId link, const BleCharacteristicId& id) override;
  void Write(BleLinkId link, const BleCharacteristicId& id, std::span<const uint8_t> bytes,
             bool withResponse) override;
  void SetNotify(BleLinkId link, const BleCharacteristicId& id, bool on) override;

 private:
  struct Placed {
    BleGadget gadget;
    BleLinkId link = 0;
    bool up = false;
    std::set<BleCharacteristicId> notifying = {};
    std::map<BleCharacteristicId, std::vector<Bytes>> writes = {};
  };

  struct Held {
    BleLinkId link;
    BleEvent answer;
  };

  Placed* Linked(BleLinkId link) REQUIRES(mMutex);
  Manner Count(Call call) REQUIRES(mMutex);
  void Answer(Manner manner, BleLinkId link, BleEvent answer) REQUIRES(mMutex);
  void Send(BleEvent event) REQUIRES(mMutex);
  void SendAdvertisement(const Placed& placed) REQUIRES(mMutex);
  void EndLink(Placed& placed, bool lost) REQUIRES(mMutex);

  Mutex mMutex;
  EventHandler mHandler GUARDED_BY(mMutex);
  bool mOn GUARDED_BY(mMutex) = true;
  bool mScanning GUARDED_BY(mMutex) = false;
  std::map<std::string, Placed> mPlaced GUARDED_BY(mMutex);
  std::map<Call, Manner> mManners GUARDED_BY(mMutex);
  std::vector<Held> mHeld GUARDED_BY(mMutex);
  int mCalls GUARDED_BY(mMutex) = 0;
  std::optional<int> mStallAfter GUARDED_BY(mMutex);
};

// A scripted radio that stands in for the machine's own as long as this lives.
class InstalledRadio {
 public:
  InstalledRadio() { SetBleHost(mRadio); }
  ~InstalledRadio() { SetBleHost(nullptr); }
  ScriptedRadio* operator->() const { return mRadio.get(); }

 private:
  const std::shared_ptr<ScriptedRadio> mRadio = std::make_shared<ScriptedRadio>();
};

}  // namespace qor::testing
