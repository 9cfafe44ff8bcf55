#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <map>
#include <string>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

// Lower is more severe. A line is written when its level is at most its domain's threshold.
enum class LogLevel : int32_t {
  kNever = -1,
  kFatal,
  kError,
  kCritical,
  kWarning,
  kNote,
  kInfo,
  kDebug,
  kTrace,
};

// The one log of the module and its libraries. Each line names its level and its domain, such as
// "note[NM]: text", and is filtered by the domain's own level or else the global one.
// Everything here may be called from any thread.
class Logger {
 public:
  // Created on first use, with the levels that the environment asks for in NATIVE_MODULES_LOG_LEVEL
  // ("debug" or "6") and NATIVE_MODULES_LOG_DOMAINS ("NM:trace;UDM:2").
  static Logger& Instance();

  // A null domain is "NM". A line that would reach 1024 characters is dropped whole.
  void Log(const char* domain, LogLevel level, const char* format, ...)
      __attribute__((format(printf, 4, 5)));
  // The text as it is; a "%" in it means nothing.
  void Log(const char* domain, LogLevel level, const std::string& text);
  void LogArguments(const char* domain, LogLevel level, const char* format, va_list arguments)
      __attribute__((format(printf, 4, 0)));

  // Writes the text even while the logger is off; the levels still count.
  void LogAlways(LogLevel level, const char* text);

  // Whether the levels let such a line through.
  bool Passes(const char* domain, LogLevel level) const EXCLUDES(mMutex);

  // Nothing else is written while the logger is off.
  bool IsEnabled() const { return mEnabled; }
  void Enable(bool on) { mEnabled = on; }

  // {"enabled", "level", "domains": {name: level}} with the effective levels of the known domains.
  pp::VarDictionary GetConfig() const;
  // Takes over what has the right type; false when `config` is not a dictionary.
  bool SetConfig(const pp::Var& config) EXCLUDES(mMutex);

  // ---- offered, but not called here

  LogLevel GetDomainLevel(const std::string& domain) const EXCLUDES(mMutex);
  void SetDomainLevel(const std::string& domain, LogLevel level) EXCLUDES(mMutex);
  void SetGlobalLevel(LogLevel level) EXCLUDES(mMutex);
  // Sets the global level and forgets the domains' own levels.
  void Reset(LogLevel level) EXCLUDES(mMutex);

 private:
  Logger();
  static void Write(const char* domain, LogLevel level, const char* format, va_list arguments)
      __attribute__((format(printf, 3, 0)));
  LogLevel Threshold(std::string_view domain) const REQUIRES(mMutex);
  void UpdateHighest() REQUIRES(mMutex);

  std::atomic<bool> mEnabled = true;
  // The highest threshold of all: most debug lines are turned away by this one look.
  std::atomic<LogLevel> mHighest = LogLevel::kNote;

  mutable Mutex mMutex;
  LogLevel mGlobalLevel GUARDED_BY(mMutex) = LogLevel::kNote;
  std::map<std::string, LogLevel, std::less<>> mDomainLevels GUARDED_BY(mMutex);
};

// A debug line in the default domain: hidden unless somebody looks for a fault.
void Log(const char* format, ...) __attribute__((format(printf, 1, 2)));
void Log(const std::string& text);
// A line of any level in the default domain.
void Log(LogLevel level, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Whether a line in the default domain would be written: ask before building a costly text.
bool WouldLog(LogLevel level = LogLevel::kDebug);

bool Logging();
void EnableLogging(bool on);

}  // namespace qor

// The log function that the libraries are given.
void native_modules_log_func(const char* domain, int level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Whether that function would write such a line, so that a library needn't build the others.
bool native_modules_log_filter(const char* domain, int level);
