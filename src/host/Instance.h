#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace pp {

// Travels with a message until the host has taken it or it is lost, and goes away then. A sender
// that has more to say than the host may want keeps a std::weak_ptr to it, and looks whether it is
// there.
using Receipt = std::shared_ptr<const void>;

// The way out to the host. Any thread may send at any time; the receiver may be exchanged
// meanwhile, or go away for good. Until there is one, messages are written to standard output.
class Outlet {
 public:
  // Has taken the message when it returns, unless it keeps the receipt for longer.
  using Receiver = std::function<void(const Var& message, const Receipt& receipt)>;

  Outlet();
  explicit Outlet(Receiver receiver) { Connect(std::move(receiver)); }
  // An empty receiver drops what is sent from now on. A thread that is just sending may still call
  // the old receiver, which lives until it has returned.
  void Connect(Receiver receiver) EXCLUDES(mMutex);
  void Send(const Var& message, const Receipt& receipt = nullptr) const EXCLUDES(mMutex);

 private:
  mutable qor::Mutex mMutex;
  std::shared_ptr<const Receiver> mReceiver GUARDED_BY(mMutex);
};

enum PP_LogLevel : int32_t {
  PP_LOGLEVEL_TIP,
  PP_LOGLEVEL_LOG,
  PP_LOGLEVEL_WARNING,
  PP_LOGLEVEL_ERROR
};

// What the host talks to.
class Instance {
 public:
  Instance() : mOutlet(std::make_shared<Outlet>()) {}
  explicit Instance(Outlet::Receiver receiver)
      : mOutlet(std::make_shared<Outlet>(std::move(receiver))) {}
  virtual ~Instance() = default;
  Instance(const Instance&) = delete;
  Instance& operator=(const Instance&) = delete;

  virtual bool Init(uint32_t /*argc*/, const char** /*argn*/, const char** /*argv*/) {
    return true;
  }
  // Takes one message of the host, on the host's thread.
  virtual void HandleMessage(const Var& message) = 0;

  // Sends a message to the host, from any thread.
  void PostMessage(const Var& message) const { mOutlet->Send(message); }
  const std::shared_ptr<Outlet>& GetOutlet() const { return mOutlet; }

  // Write a line to standard output; what is no string makes an empty one.
  void LogToConsole(PP_LogLevel level, const Var& value);
  void LogToConsoleWithSource(PP_LogLevel level, const Var& source, const Var& value);

 private:
  const std::shared_ptr<Outlet> mOutlet;
};

// Writes the text to standard output in one piece and flushes it.
void WriteToConsole(std::string_view text);

// Another place for what WriteToConsole gets, for programs that speak on standard output
// themselves.
void SetConsole(std::FILE* file);

}  // namespace pp
