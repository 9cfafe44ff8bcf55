#pragma once

#include <atomic>
#include <string>
#include <string_view>

namespace sdk_shared {

// Takes a library's trace lines, from any thread.
using LogFunc = void (*)(const char* domain, int level, const char* format, ...);

// Says whether the log function would keep a line, so that one that it would drop isn't built.
using LogFilter = bool (*)(const char* domain, int level);

// Where the trace lines of one library go: all of them to its log function, or without one, those
// up to its threshold to the console. Level 1 is for errors, 6 and 7 for detail.
class TraceChannel {
 public:
  constexpr TraceChannel(const char* domain, const char* consolePrefix, const char* assertPrefix,
                         const std::atomic<int>& threshold)
      : mDomain(domain),
        mConsolePrefix(consolePrefix),
        mAssertPrefix(assertPrefix),
        mThreshold(threshold) {}

  // Returns the function before; null removes it.
  LogFunc SetLogFunc(LogFunc function) { return mLogFunc.exchange(function); }
  void SetLogFilter(LogFilter filter) { mLogFilter = filter; }

  // Whether a line of this level would be written anywhere.
  bool Wants(int level) const;

  // "File.cpp(42) : message". A null or empty file, or line -1, leaves the place out.
  void Trace(int level, std::string_view message, const char* file, int line) const;

  void WriteToConsole(std::string_view text) const;

  // Names the place on the console when the condition is false, and returns the condition.
  bool Assert(bool condition, const char* file, int line) const;

 private:
  const char* const mDomain;
  const char* const mConsolePrefix;
  const char* const mAssertPrefix;
  const std::atomic<int>& mThreshold;
  std::atomic<LogFunc> mLogFunc = nullptr;
  std::atomic<LogFilter> mLogFilter = nullptr;
};

// The trace functions of a library's GUtils. File and line are the caller's unless they are given.
template <TraceChannel& kChannel>
struct TraceFunctions {
  static void Trace(int level, std::string_view message, const char* file = __builtin_FILE(),
                    int line = __builtin_LINE()) {
    kChannel.Trace(level, message, file, line);
  }
  // Ask this before building a text on a path that runs often.
  static bool WantsTrace(int level) { return kChannel.Wants(level); }
  static bool Assert(bool condition, const char* file = __builtin_FILE(),
                     int line = __builtin_LINE()) {
    return condition || kChannel.Assert(false, file, line);
  }
  static void OSTrace(std::string_view text) { kChannel.WriteToConsole(text); }
  static LogFunc SetLogFunc(LogFunc function) { return kChannel.SetLogFunc(function); }
  static void SetLogFilter(LogFilter filter) { kChannel.SetLogFilter(filter); }
};

// One line on the console, whatever the thresholds are.
void ConsoleLine(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace sdk_shared
