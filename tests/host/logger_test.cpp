/*
 * Checks which lines the process-wide logger lets through, how it takes its configuration, and
 * that it can be reconfigured while another thread logs. LogLines collects the output and resets
 * the logger around a test, so levels don't leak into the next. Levels from the environment are
 * checked in child processes that report by exit code.
 */
#include "src/host/Logger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "src/host/NaClJSON.h"
#include "tests/host/log_lines.h"

using qor::Logger;
using qor::LogLevel;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Logger, FiltersByLevelAndDomain) {
  LogLines lines;
  Logger& logger = Logger::Instance();
  logger.Log(nullptr, LogLevel::kNote, "%d%%", 5);
  logger.Log("NM", LogLevel::kInfo, "hidden");
  qor::Log("hidden");
  logger.SetDomainLevel("UDM", LogLevel::kTrace);
  native_modules_log_func("UDM", 7, "%s\n", "shown");
  native_modules_log_func(nullptr, 4, "without a domain");
  logger.Log("NM", static_cast<LogLevel>(-1), "never");
  EXPECT_THAT(lines.Take(),
              ElementsAre("note[NM]: 5%", "trace[UDM]: shown", "note[\?\?\?]: without a domain"));

  logger.SetGlobalLevel(LogLevel::kDebug);
  qor::Log(std::string("100 %s"));
  qor::EnableLogging(false);
  logger.Log("NM", LogLevel::kFatal, "off");
  logger.LogAlways(LogLevel::kError, "always");
  EXPECT_THAT(lines.Take(), ElementsAre("debug[NM]: 100 %s", "error[NM]: always"));
}

TEST(Logger, DropsLinesThatAreTooLong) {
  LogLines lines;
  // The prefix has 10 characters, so 1013 of x make a line of exactly 1023. With one more, the
  // whole line is dropped, not cut.
  const std::string text(1023 - std::string("note[NM]: ").size(), 'x');
  Logger::Instance().Log("NM", LogLevel::kNote, text);
  EXPECT_THAT(lines.Take(), ElementsAre("note[NM]: " + text));
  Logger::Instance().Log("NM", LogLevel::kNote, text + "x");
  EXPECT_THAT(lines.Take(), IsEmpty());
}

TEST(Logger, TakesAndReportsItsConfiguration) {
  LogLines lines;
  Logger& logger = Logger::Instance();
  EXPECT_FALSE(logger.SetConfig(5));
  // A value that doesn't fit is skipped by itself: enabled stays true and level stays 4, while
  // both domains are taken.
  EXPECT_TRUE(logger.SetConfig(
      NaClJSON::ToVar(R"({"enabled": "no", "level": 2.5, "domains": {"UDM": 6, "X": 1}})")));
  EXPECT_EQ(logger.GetDomainLevel("X"), LogLevel::kError);
  EXPECT_EQ(NaClJSON::ToJSON(logger.GetConfig()),
            "{\n\"domains\": {\n\"FENIO\": 4,\n\"NM\": 4,\n\"RQ7IO\": 4,\n\"UDM\": 6\n},\n"
            "\"enabled\": true,\n\"level\": 4\n}");
}

// The environment counts only when the logger is made, so each case runs in a process of its own.
TEST(LoggerDeathTest, ReadsItsLevelsFromTheEnvironment) {
  // The threadsafe style starts the test binary anew for the child. A plain fork would inherit a
  // logger that was already made, and setenv would come too late.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The last column holds the results for ?, NM, UDM, X, Y and Z in this order. With 9 as the
  // global level they end at 7, except UDM with its own 2; Y and Z have no usable number and get
  // the global level.
  const struct {
    const char *global, *domains, *levels;
  } cases[] = {
      {"9", "NM:7;UDM:2;bad;X:9;Y:;Z:99999999999", "7 7 2 7 7 7"},
      {" +3", "", "3 3 3 3 3 3"},
      {"warning", "NM:debug;UDM:3", "3 6 3 3 3 3"},
      {"abc", "NM: -1x;;:4", "0 -1 0 0 0 0"},
  };
  for (const auto& c : cases) {
    EXPECT_EXIT(
        {
          setenv("NATIVE_MODULES_LOG_LEVEL", c.global, 1);
          setenv("NATIVE_MODULES_LOG_DOMAINS", c.domains, 1);
          std::string levels;
          for (const char* domain : {"?", "NM", "UDM", "X", "Y", "Z"}) {
            if (!levels.empty()) levels += " ";
            levels += std::to_string(static_cast<int>(Logger::Instance().GetDomainLevel(domain)));
          }
          std::fprintf(stderr, "levels: %s.\n", levels.c_str());
          std::_Exit(levels == c.levels ? 0 : 1);
        },
        testing::ExitedWithCode(0), "levels");
  }
}

TEST(LoggerDeathTest, SaysThatALevelIsNone) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto start = [](const char* variable, const char* text) {
    setenv(variable, text, 1);
    Logger::Instance();
    std::_Exit(0);
  };
  EXPECT_EXIT(start("NATIVE_MODULES_LOG_LEVEL", "all"), testing::ExitedWithCode(0),
              "NATIVE_MODULES_LOG_LEVEL: \"all\" is no level");
  EXPECT_EXIT(start("NATIVE_MODULES_LOG_DOMAINS", "NM:6;UDM:all"), testing::ExitedWithCode(0),
              "\"UDM:all\" is no level");
}

TEST(Logger, MayBeConfiguredWhileOthersLog) {
  LogLines lines;
  std::thread writer([] {
    for (int i = 0; i < 2000; ++i) qor::Log("line %d", i);
  });
  // The domains changed are "0" to "49", so NM stays at note and the writer's debug lines are
  // dropped.
  for (int i = 0; i < 2000; ++i)
    Logger::Instance().SetDomainLevel(std::to_string(i % 50), static_cast<LogLevel>(i % 8));
  writer.join();
  EXPECT_THAT(lines.Take(), IsEmpty());
}
