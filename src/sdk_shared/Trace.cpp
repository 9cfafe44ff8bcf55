#include "src/sdk_shared/Trace.h"

#include "src/platform/LogOutput.h"
#include "src/sdk_shared/GTextUtils.h"

namespace sdk_shared {
namespace {

std::string_view BaseName(std::string_view path) {
  return path.ends_with('/') ? path : path.substr(path.rfind('/') + 1);
}

}  // namespace

bool TraceChannel::Wants(int level) const {
  if (!mLogFunc.load()) return level <= mThreshold;
  const LogFilter filter = mLogFilter;
  return !filter || filter(mDomain, level);
}

void TraceChannel::Trace(int level, std::string_view message, const char* file, int line) const {
  if (!Wants(level)) return;
  std::string text;
  if (file && *file && line != -1) {
    text.append(BaseName(file)).append("(").append(std::to_string(line)).append(") : ");
  }
  text += message;
  if (const LogFunc log = mLogFunc) {
    log(mDomain, level, "%s", (text + '\n').c_str());
  } else {
    WriteToConsole(text);
  }
}

void TraceChannel::WriteToConsole(std::string_view text) const {
  qor::WriteLogLine(std::string(mConsolePrefix).append(text));
}

bool TraceChannel::Assert(bool condition, const char* file, int line) const {
  if (!condition) ConsoleLine("%s%s Line: %d", mAssertPrefix, file ? file : "", line);
  return condition;
}

void ConsoleLine(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  qor::WriteLogLine(GTextUtils::StringFromArgs(format, arguments));
  va_end(arguments);
}

}  // namespace sdk_shared
