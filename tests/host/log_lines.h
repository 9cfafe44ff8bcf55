#pragma once

#include <string>
#include <vector>

#include "src/host/Logger.h"
#include "src/platform/LogOutput.h"

// Collects the log's lines while it lives. The logger starts and ends with its plain settings.
class LogLines {
 public:
  explicit LogLines(qor::LogLevel level = qor::LogLevel::kNote) {
    qor::Logger::Instance().Reset(level);
    qor::SetLogOutputSink([this](std::string_view line) { mLines.emplace_back(line); });
  }
  ~LogLines() {
    qor::SetLogOutputSink(nullptr);
    qor::Logger::Instance().Reset(qor::LogLevel::kNote);
    qor::EnableLogging(true);
  }

  std::vector<std::string> Take() { return std::exchange(mLines, {}); }

 private:
  std::vector<std::string> mLines;
};
