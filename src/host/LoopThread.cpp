#include "src/host/LoopThread.h"

#include <future>
#include <memory>

#include "src/host/Runtime.h"

namespace pp {

void LoopThread::Start() {
  mThread = std::thread([loop = mLoop, name = mName] {
    qor::SetThreadName(name);
    loop.AttachToCurrentThread();
    loop.Run();
  });
}

void LoopThread::WaitForPostedWork() const {
  const auto reached = std::make_shared<std::promise<void>>();
  mLoop.PostWork([reached] { reached->set_value(); });
  reached->get_future().wait();
}

void LoopThread::Stop() {
  if (mThread.joinable()) {
    mLoop.PostQuit();
    mThread.join();
  }
  mLoop.Close();
}

}  // namespace pp
