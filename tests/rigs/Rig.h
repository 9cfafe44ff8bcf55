#pragma once

// A rig is a program that plays the operating system's side of USB or Bluetooth. It starts its
// arguments as a child, which finds a socket under the descriptor named in QOR_RIG, sends commands
// there, one a message, and gets an answer to each. The rig ends as the child does.

#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>

#include "tests/support/ScriptedDevice.h"

namespace qor::testing {

using Variables = std::map<std::string, std::string>;

// Starts a program that doesn't outlive this one. Its variables aren't set here, where other
// threads may be reading the environment.
inline pid_t Spawn(char* const* command, const Variables& variables = {}) {
  const pid_t child = fork();
  if (child != 0) return child;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  for (const auto& [name, value] : variables) setenv(name.c_str(), value.c_str(), 1);
  execvp(command[0], command);
  _exit(127);
}

class RigChild {
 public:
  // By their first word. They get the other words, and may return an answer other than "ok".
  using Commands = std::map<std::string, std::function<std::string(std::istream& words)>>;

  explicit RigChild(char* const* command, Variables variables = {}) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
    const int inherited = dup(ends[1]);
    variables["QOR_RIG"] = std::to_string(inherited);
    mChild = Spawn(command, variables);
    close(inherited);
    close(ends[1]);
    mSocket = ends[0];
  }

  int Socket() const { return mSocket; }

  // Waits for a command and carries it out. False when the child has ended.
  bool Serve(const Commands& commands) {
    char text[256];
    const ssize_t size = recv(mSocket, text, sizeof text, 0);
    if (size <= 0) return false;
    std::istringstream words(std::string(text, size));
    std::string name;
    words >> name;
    std::string answer = commands.at(name)(words);
    if (answer.empty()) answer = "ok";
    return send(mSocket, answer.data(), answer.size(), MSG_NOSIGNAL) > 0;
  }

  int ExitCode() {
    int status = 0;
    waitpid(mChild, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  }

 private:
  pid_t mChild = 0;
  int mSocket = -1;
};

// For the child: sends a command to its rig and returns the answer.
inline std::string TellRig(const std::string& command) {
  const char* socket = std::getenv("QOR_RIG");
  if (!socket) throw std::logic_error("This program must be started by a rig");
  char answer[256];
  send(std::atoi(socket), command.data(), command.size(), 0);
  const ssize_t size = recv(std::atoi(socket), answer, sizeof answer, 0);
  return {answer, answer + std::max<ssize_t>(size, 0)};
}

template <class Word>
Word Next(std::istream& words) {
  Word word{};
  words >> word;
  return word;
}

// The packets that a rig streams.
inline Bytes NumberedPacket(int number) {
  return {static_cast<uint8_t>(number), static_cast<uint8_t>(number >> 8), 0xA5};
}

}  // namespace qor::testing
