/*
 * Decides which log messages are written and gives them their form. A message goes from a Log
 * function through LogArguments(), which asks Passes(), to Write(), which builds one line for
 * WriteLogLine(). Lower numbers are more severe, and a message passes when its level is no higher
 * than that of its domain, or than the global one if the domain has none. The levels come from the
 * environment at the start and can be changed later; each change must be followed by
 * UpdateHighest(), under the same lock.
 */
#include "src/host/Logger.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>

#include "src/platform/LogOutput.h"

namespace qor {
namespace {

constexpr const char* kDefaultDomain = "NM";
constexpr const char* kReportedDomains[] = {"NM", "UDM", "FENIO", "RQ7IO"};
constexpr size_t kLineLimit = 1024;

// The position of a name is its level's number, so the order must be that of LogLevel.
constexpr std::string_view kLevelNames[] = {"fatal", "error", "critical", "warning",
                                            "note",  "info",  "debug",    "trace"};

const char* LevelName(LogLevel level) {
  // Levels from outside may lie beyond the table: 9 is shown as "trace", -3 as "fatal". The names
  // are string literals, so data() ends with the null that %s needs.
  return kLevelNames[std::clamp(static_cast<int>(level), 0, 7)].data();
}

// A level's name, or else the integer at the start of the text, after blanks and a sign, as atoi
// reads it, but saturating.
bool ReadLevel(std::string_view text, LogLevel* level) {
  if (const auto* name = std::ranges::find(kLevelNames, text); name != std::end(kLevelNames)) {
    *level = static_cast<LogLevel>(name - kLevelNames);
    return true;
  }
  // Text without anything but blanks gives npos, which the limit turns into removing it all; the
  // number is then missing and the result is false.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  const bool plus = text.starts_with('+');
  if (plus) text.remove_prefix(1);
  int value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // from_chars takes a minus but no plus, so the plus was removed by hand, and "+-5" has to be
  // refused here. " +3" gives 3, "3x" also 3, and "12" becomes kTrace.
  if (error != std::errc() || (plus && text.starts_with('-'))) return false;
  *level = static_cast<LogLevel>(std::min(value, static_cast<int>(LogLevel::kTrace)));
  return true;
}

// Written whatever the levels are: a slip in them may have silenced all else.
void ComplainOfLevel(const char* variable, std::string_view text) {
  // Writes directly rather than through the Logger, whose constructor is still running and holds
  // its mutex.
  std::string line = "fatal[NM]: ";
  line.append(variable).append(": \"").append(text).append("\" is no level. There are");
  for (const std::string_view name : kLevelNames) line.append(" ").append(name);
  WriteLogLine(line + ", or 0 to 7.");
}

}  // namespace

Logger& Logger::Instance() {
  // Never destroyed: threads of the libraries may log until the process is gone.
  static Logger* const logger = new Logger();
  return *logger;
}

Logger::Logger() {
  MutexLock lock(mMutex);
  if (const char* text = std::getenv("NATIVE_MODULES_LOG_LEVEL")) {
    if (!ReadLevel(text, &mGlobalLevel)) {
      mGlobalLevel = LogLevel::kFatal;
      ComplainOfLevel("NATIVE_MODULES_LOG_LEVEL", text);
    }
  }
  if (const char* text = std::getenv("NATIVE_MODULES_LOG_DOMAINS")) {
    std::string_view rest = text;
    // Splits text such as "UDM:debug;NM:3" at the semicolons. The last entry has none behind it,
    // hence the limit on what is removed. If a domain comes twice, the later entry counts.
    while (!rest.empty()) {
      const std::string_view entry = rest.substr(0, rest.find(';'));
      rest.remove_prefix(std::min(entry.size() + 1, rest.size()));
      const size_t colon = entry.find(':');
      // An entry without a colon, such as the empty one between two semicolons, is passed over
      // without a complaint.
      if (colon == entry.npos) continue;
      LogLevel level;
      if (ReadLevel(entry.substr(colon + 1), &level))
        mDomainLevels[std::string(entry.substr(0, colon))] = level;
      else
        ComplainOfLevel("NATIVE_MODULES_LOG_DOMAINS", entry);
    }
  }
  UpdateHighest();
}

void Logger::Log(const char* domain, LogLevel level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  LogArguments(domain, level, format, arguments);
  va_end(arguments);
}

void Logger::Log(const char* domain, LogLevel level, const std::string& text) {
  // The text goes in as an argument, not as the format, so percent signs in it are written as they
  // are.
  Log(domain, level, "%s", text.c_str());
}

void Logger::LogArguments(const char* domain, LogLevel level, const char* format,
                          va_list arguments) {
  if (!domain) domain = kDefaultDomain;
  if (mEnabled && Passes(domain, level)) Write(domain, level, format, arguments);
}

void Logger::LogAlways(LogLevel level, const char* text) {
  // Doesn't look at mEnabled, so switching logging off has no effect here, but the level still has
  // to pass. The line is a string and has no length limit.
  if (Passes(kDefaultDomain, level))
    WriteLogLine(std::string(LevelName(level)) + "[" + kDefaultDomain + "]: " + text);
}

void Logger::Write(const char* domain, LogLevel level, const char* format, va_list arguments) {
  char line[kLineLimit];
  const int prefix = std::snprintf(line, sizeof line, "%s[%s]: ", LevelName(level), domain);
  if (prefix < 0 || static_cast<size_t>(prefix) >= sizeof line) return;
  const size_t room = sizeof line - static_cast<size_t>(prefix);
  const int length = std::vsnprintf(line + prefix, room, format, arguments);
  // A message that doesn't fit is dropped whole, not cut. Behind "debug[NM]: ", which takes 11
  // characters, 1013 bytes are left: 1012 characters and the final null.
  if (length < 0 || static_cast<size_t>(length) >= room) return;
  std::string_view text(line, static_cast<size_t>(prefix + length));
  if (text.ends_with('\n')) text.remove_suffix(1);  // the libraries end their lines themselves
  WriteLogLine(text);
}

bool Logger::Passes(const char* domain, LogLevel level) const {
  // Messages above every threshold are turned away here, before the lock is taken.
  if (level == LogLevel::kNever || level > mHighest) return false;
  MutexLock lock(mMutex);
  return level <= Threshold(domain);
}

// The caller must hold mMutex. A domain's own level replaces the global one in both directions, so
// it can also make a domain quieter than the rest.
LogLevel Logger::Threshold(std::string_view domain) const {
  const auto own = mDomainLevels.find(domain);
  return own == mDomainLevels.end() ? mGlobalLevel : own->second;
}

// The caller must hold mMutex. With the global level at 4 and UDM at 7 the highest is 7: an NM
// message of level 6 then gets past the quick test in Passes() and is refused by its own
// threshold. A value left too low would silence UDM.
void Logger::UpdateHighest() {
  LogLevel highest = mGlobalLevel;
  for (const auto& [domain, level] : mDomainLevels) highest = std::max(highest, level);
  mHighest = highest;
}

LogLevel Logger::GetDomainLevel(const std::string& domain) const {
  MutexLock lock(mMutex);
  return Threshold(domain);
}

void Logger::SetDomainLevel(const std::string& domain, LogLevel level) {
  MutexLock lock(mMutex);
  mDomainLevels[domain] = level;
  UpdateHighest();
}

// Domains with a level of their own keep it; Reset() is what removes those.
void Logger::SetGlobalLevel(LogLevel level) {
  MutexLock lock(mMutex);
  mGlobalLevel = level;
  UpdateHighest();
}

void Logger::Reset(LogLevel level) {
  MutexLock lock(mMutex);
  mGlobalLevel = level;
  mDomainLevels.clear();
  UpdateHighest();
}

// Reports the level in effect for each listed domain, which is the global one where it has none.
// Given back to SetConfig(), these become levels of their own and no longer follow the global
// level.
pp::VarDictionary Logger::GetConfig() const {
  MutexLock lock(mMutex);
  pp::VarDictionary domains;
  for (const char* domain : kReportedDomains)
    domains.Set(domain, static_cast<int32_t>(Threshold(domain)));
  pp::VarDictionary config;
  config.Set("enabled", IsEnabled());
  config.Set("level", static_cast<int32_t>(mGlobalLevel));
  config.Set("domains", domains);
  return config;
}

// Entries that are absent leave their settings as they were, and domains that aren't named keep
// their levels. False means only that config was no dictionary, in which case nothing has changed.
bool Logger::SetConfig(const pp::Var& config) {
  if (!config.is_dictionary()) return false;
  const pp::VarDictionary settings(config);
  MutexLock lock(mMutex);
  if (const pp::Var enabled = settings.Get("enabled"); enabled.is_bool()) Enable(enabled.AsBool());
  if (const pp::Var level = settings.Get("level"); level.is_int())
    mGlobalLevel = static_cast<LogLevel>(level.AsInt());
  const pp::VarDictionary domains(settings.Get("domains"));
  for (const auto& [domain, level] : domains.Entries())
    mDomainLevels[domain] = static_cast<LogLevel>(level.AsInt());
  UpdateHighest();
  return true;
}

void Log(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Logger::Instance().LogArguments(nullptr, LogLevel::kDebug, format, arguments);
  va_end(arguments);
}

void Log(const std::string& text) {
  Logger::Instance().Log(nullptr, LogLevel::kDebug, text);
}

void Log(LogLevel level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Logger::Instance().LogArguments(nullptr, level, format, arguments);
  va_end(arguments);
}

// Makes the same two tests as LogArguments() for the default domain, so a caller can skip the work
// of building a message that wouldn't be written.
bool WouldLog(LogLevel level) {
  const Logger& logger = Logger::Instance();
  return logger.IsEnabled() && logger.Passes(kDefaultDomain, level);
}

bool Logging() {
  return Logger::Instance().IsEnabled();
}

void EnableLogging(bool on) {
  Logger::Instance().Enable(on);
}

}  // namespace qor

void native_modules_log_func(const char* domain, int level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  qor::Logger::Instance().LogArguments(domain ? domain : "???", static_cast<qor::LogLevel>(level),
                                       format, arguments);
  va_end(arguments);
}

bool native_modules_log_filter(const char* domain, int level) {
  const qor::Logger& logger = qor::Logger::Instance();
  return logger.IsEnabled() && logger.Passes(domain, static_cast<qor::LogLevel>(level));
}
