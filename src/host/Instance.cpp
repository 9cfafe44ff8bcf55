/*
 * Passes messages to whatever receiver the host has connected, and writes text to the console. An
 * Outlet starts with a receiver that prints messages, and Connect() replaces it.
 */
#include "src/host/Instance.h"

#include <atomic>
#include <string>
#include <utility>

namespace pp {
namespace {

std::atomic<std::FILE*> sConsole = stdout;

void Ignore(const Var& message, const Receipt&) {
  const std::string text =
      message.is_dictionary() ? VarDictionary(message).DebugString() : message.DebugString();
  WriteToConsole("PostMessage (ignored): \n" + text + "\n");
}

}  // namespace

Outlet::Outlet() : mReceiver(std::make_shared<const Receiver>(Ignore)) {}

void Outlet::Connect(Receiver receiver) {
  auto next = std::make_shared<const Receiver>(std::move(receiver));
  qor::MutexLock lock(mMutex);
  mReceiver.swap(next);  // the old receiver goes after the lock, unless a sender still holds it
}

void Outlet::Send(const Var& message, const Receipt& receipt) const {
  std::shared_ptr<const Receiver> receiver;
  {
    qor::MutexLock lock(mMutex);
    // Only the pointer is copied under the lock. The receiver runs outside it, so it may itself
    // call Send() or Connect(), and a slow one doesn't hold up other senders.
    receiver = mReceiver;
  }
  // The pointer is set even when the receiver is an empty function, and calling that would throw.
  if (*receiver) (*receiver)(message, receipt);
}

void Instance::LogToConsole(PP_LogLevel, const Var& value) {
  WriteToConsole(value.AsString() + "\n");
}

void Instance::LogToConsoleWithSource(PP_LogLevel, const Var& source, const Var& value) {
  WriteToConsole(source.AsString() + ": " + value.AsString() + "\n");
}

void WriteToConsole(std::string_view text) {
  // Read once, so that writing and flushing go to the same file even if SetConsole() is called in
  // between.
  std::FILE* const file = sConsole;
  std::fwrite(text.data(), 1, text.size(), file);  // one call, so lines of two threads don't mix
  std::fflush(file);
}

// The file isn't closed here, nor is the one it replaces. The old one must stay open while another
// thread may be writing to it.
void SetConsole(std::FILE* file) {
  sConsole = file;
}

}  // namespace pp
