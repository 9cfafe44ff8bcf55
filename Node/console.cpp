// The module without Node: reads one JSON message a line and writes what the module sends, one
// message a line. Everything else that the module has to say goes to standard error.

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <string>

#include "Node/Module_Instance.h"
#include "src/host/NaClJSON.h"

int main() {
  pp::SetConsole(stderr);
  Module_Instance instance([](const pp::Var& message, const pp::Receipt&) {
    std::string text = NaClJSON::ToJSON(message);
    std::replace(text.begin(), text.end(), '\n', ' ');
    text += '\n';
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
  });

  std::string line;
  while (std::getline(std::cin, line))
    if (!line.empty()) instance.HandleMessage(NaClJSON::ToVar(line));
  instance.WaitForAnswers();
}
