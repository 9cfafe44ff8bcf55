#pragma once

#include <memory>
#include <utility>

#include "src/platform/Mutex.h"

namespace RQ7IO_sdk::ZDK {

// Stands between the radio's queue and an object that no shared pointer owns. The object hands out
// only guarded callbacks, and closes the gate before it goes: those do nothing from then on.
class CallbackGate {
 public:
  CallbackGate() = default;
  ~CallbackGate() { Close(); }
  CallbackGate(const CallbackGate&) = delete;
  CallbackGate& operator=(const CallbackGate&) = delete;

  template <class Callback>
  auto Guard(Callback callback) const {
    return [state = mState, callback = std::move(callback)](const auto&... arguments) {
      if (const Passage passage(*state); passage.admitted) callback(arguments...);
    };
  }

  // Waits for the callbacks that are running, so none of them may call it.
  void Close() {
    qor::MutexLock lock(mState->mutex);
    mState->open = false;
    while (mState->inside > 0) mState->left.Wait(lock);
  }

 private:
  struct State {
    qor::Mutex mutex;
    qor::Condition left;
    bool open GUARDED_BY(mutex) = true;
    int inside GUARDED_BY(mutex) = 0;
  };

  struct Passage {
    explicit Passage(State& gate) : state(gate) {
      qor::MutexLock lock(state.mutex);
      admitted = state.open;
      state.inside += admitted;
    }
    ~Passage() {
      qor::MutexLock lock(state.mutex);
      state.inside -= admitted;
      if (!state.open) state.left.NotifyAll();
    }

    State& state;
    bool admitted;
  };

  const std::shared_ptr<State> mState = std::make_shared<State>();
};

}  // namespace RQ7IO_sdk::ZDK
