#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "src/platform/Clock.h"
#include "tests/support/ScriptedDevice.h"

namespace qor::testing {

enum class Harm { kLost, kLate, kDoubled, kDamaged, kUnplugged };
constexpr int kHarms = 5;

inline const char* ToText(Harm harm) {
  constexpr const char* kTexts[] = {"Lost", "Late", "Doubled", "Damaged", "Unplugged"};
  return kTexts[static_cast<int>(harm)];
}

// Stands between a device and what carries its bytes, and harms one message, counted from 1 over
// both ways. It serves a carrier as the device itself would.
//
// A late message holds up all that its way brings behind it: what comes from the device until the
// host sends again, and everything for as long as a command may take. A damaged one has a wrong
// byte.
class HarmedLine : public ScriptedDevice {
 public:
  // What the device sends is cut into pieces of at most `longest` bytes, each a message of its own.
  HarmedLine(std::shared_ptr<ScriptedDevice> device, size_t longest)
      : mDevice(std::move(device)), mLongest(longest) {
    mDevice->Attach([this](const Bytes& bytes) {
      for (size_t at = 0; at < bytes.size(); at += mLongest)
        Pass({bytes.begin() + at, bytes.begin() + std::min(at + mLongest, bytes.size())}, mToHost);
    });
  }
  ~HarmedLine() override { mDevice->Attach({}); }

  // `unplug` pulls the device out.
  void HarmMessage(int number, Harm harm, std::function<void()> unplug) {
    MutexLock lock(mMutex);
    mHarmedMessage = number;
    mHarm = harm;
    mUnplug = std::move(unplug);
  }

  int CountMessages() {
    MutexLock lock(mMutex);
    return mCount;
  }
  // What the harmed message was: its way and its first bytes. Empty when it hasn't come yet.
  std::string DescribeHarm() {
    MutexLock lock(mMutex);
    return mDescription;
  }

  void Receive(const Bytes& bytes) override {
    Release(mToHost);
    Pass(bytes, mToDevice);
  }

  // Lets what is late arrive when it is time. Somebody must call this again and again.
  void ReleaseInTime() EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    if (!mIsLate || !mLateUntil.HasPassed()) return;
    lock.Unlock();
    Release(mToHost);
    Release(mToDevice);
  }

 private:
  struct Way {
    const char* name;
    std::function<void(const Bytes&)> deliver;
    bool isHeldUp = false;
    std::vector<Bytes> late = {};
  };

  void Pass(const Bytes& message, Way& way) EXCLUDES(mMutex) {
    std::vector<Bytes> delivered = {message};
    std::function<void()> unplug;
    MutexLock lock(mMutex);
    if (++mCount == mHarmedMessage) {
      mDescription = way.name;
      for (size_t i = 0; i < std::min<size_t>(message.size(), 8); ++i)
        mDescription += " " + std::to_string(message[i]);
      switch (mHarm) {
        case Harm::kUnplugged:
          unplug = mUnplug;
          [[fallthrough]];
        case Harm::kLost:
          delivered.clear();
          break;
        case Harm::kLate:
          way.isHeldUp = mIsLate = true;
          mLateUntil = Deadline::In(1);
          break;
        case Harm::kDoubled:
          delivered.push_back(message);
          break;
        case Harm::kDamaged:
          delivered[0][message.size() > 8 ? message.size() / 2 : 0] ^= 0x40;
      }
    }
    if (way.isHeldUp) way.late.push_back(std::exchange(delivered, {}).at(0));
    lock.Unlock();
    if (unplug) unplug();
    for (const Bytes& each : delivered) way.deliver(each);
  }

  void Release(Way& way) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    way.isHeldUp = false;
    const auto late = std::exchange(way.late, {});
    lock.Unlock();
    for (const Bytes& each : late) way.deliver(each);
  }

  const std::shared_ptr<ScriptedDevice> mDevice;
  const size_t mLongest;
  Mutex mMutex;
  Way mToHost{"from the device:", [this](const Bytes& bytes) { Send(bytes); }};
  Way mToDevice{"to the device:", [this](const Bytes& bytes) { mDevice->Receive(bytes); }};
  bool mIsLate GUARDED_BY(mMutex) = false;
  Deadline mLateUntil GUARDED_BY(mMutex) = Deadline::In(0);
  int mCount GUARDED_BY(mMutex) = 0;
  int mHarmedMessage GUARDED_BY(mMutex) = 0;
  Harm mHarm GUARDED_BY(mMutex) = Harm::kLost;
  std::function<void()> mUnplug GUARDED_BY(mMutex);
  std::string mDescription GUARDED_BY(mMutex);
};

}  // namespace qor::testing
