#pragma once

#include <string>
#include <thread>

#include "src/host/MessageLoop.h"

namespace pp {

// A thread that runs a message loop of its own.
class LoopThread {
 public:
  explicit LoopThread(std::string name) : mName(std::move(name)) {}
  ~LoopThread() { Stop(); }
  LoopThread(const LoopThread&) = delete;
  LoopThread& operator=(const LoopThread&) = delete;

  // Work may be posted before the thread runs.
  const MessageLoop& GetLoop() const { return mLoop; }

  // Throws std::system_error when the system has no thread left.
  void Start();

  // Waits until everything has run that was posted without delay.
  void WaitForPostedWork() const;

  // Ends the thread after the work that is due, and drops the rest. Never call it on the thread
  // itself.
  void Stop();

 private:
  const std::string mName;
  const MessageLoop mLoop;
  std::thread mThread;
};

}  // namespace pp
