/*
 * Checks how a Module_Instance answers JSON-RPC messages: what results, errors and exceptions turn
 * into, when work is refused, and in which order messages leave. The fixture owns one instance,
 * whose callback stores each outgoing message as text under a mutex. Call hands in a request, and
 * Answers waits for the work and takes what has been stored. Because a second instance is refused
 * while one exists, the stress test does without the fixture and creates its instances one after
 * another.
 */
#include "Node/Module_Instance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <memory>
#include <random>
#include <stdexcept>
#include <thread>

#include "src/host/NaClJSON.h"
#include "tests/host/log_lines.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

using testing::ElementsAre;

namespace {

// A module whose messages are collected as text without line feeds.
class Module : public testing::Test {
 protected:
  void Collect(const pp::Var& message) EXCLUDES(mMutex) {
    // The text is made before locking, so the mutex is held just for the append.
    std::string text = NaClJSON::ToJSON(message);
    std::erase(text, '\n');
    qor::MutexLock lock(mMutex);
    mSent.push_back(text);
  }

  std::vector<std::string> Answers() {
    // The wait comes before the lock: Collect needs the same mutex, and holding it here would
    // block the messages being waited for.
    mInstance.WaitForAnswers();
    qor::MutexLock lock(mMutex);
    return std::exchange(mSent, {});
  }

  // The params are pasted in unquoted, so they must be JSON text themselves. The id is 1
  // throughout, as Result and Error expect.
  std::vector<std::string> Call(const std::string& method, const std::string& params) {
    mInstance.HandleMessage(NaClJSON::ToVar(R"({"jsonrpc": "2.0", "id": 1, "method": ")" + method +
                                            R"(", "params": )" + params + "}"));
    return Answers();
  }

  static std::string Result(const std::string& result) {
    return "{\"id\": 1,\"jsonrpc\": \"2.0\",\"result\": " + result + "}";
  }

  static std::string Error(int code, const std::string& message) {
    return "{\"error\": {\"code\": " + std::to_string(code) + ",\"message\": \"" + message +
           "\"},\"id\": 1,\"jsonrpc\": \"2.0\"}";
  }

  LogLines mLog;
  qor::Mutex mMutex;
  std::vector<std::string> mSent GUARDED_BY(mMutex);
  // Declared last and so destroyed first, while the mutex and the list that its callback uses
  // still exist.
  Module_Instance mInstance{
      [this](const pp::Var& message, const pp::Receipt&) { Collect(message); }};
};

// The feature list has an entry because init fails when it is empty.
constexpr char kInit[] = R"({"sensorMap": {}, "appInfo": {}, "featureFlags": {"feature":
                             [{"name": "a", "description": "", "enabled": true}]}})";

TEST_F(Module, TurnsResultsOfWorkIntoAnswers) {
  // An "___error" entry makes an error when it holds a string, with -32000 as the code; a number
  // or a bare object with a message stays an ordinary result. Exceptions become -32603 with a
  // fixed text, so "secret" does not get out.
  const struct {
    std::function<pp::Var()> work;
    std::string answer;
  } cases[] = {
      {[] { return pp::Var(5); }, Result("5")},
      {[] { return Module_Instance::ErrorVar("m"); }, Error(-32000, "m")},
      {[] { return Module_Instance::ErrorVar("m", RPCErrorCode{1}); }, Error(1, "m")},
      {[] { return NaClJSON::ToVar(R"({"___error": "s"})"); }, Error(-32000, "s")},
      {[] { return NaClJSON::ToVar(R"({"___error": 5})"); }, Result(R"({"___error": 5})")},
      {[] { return NaClJSON::ToVar(R"({"___error": {"message": "m"}})"); },
       Result(R"({"___error": {"message": "m"}})")},
      {[]() -> pp::Var { throw std::runtime_error("secret"); }, Error(-32603, "Internal Error")},
      {[]() -> pp::Var { throw 5; }, Error(-32603, "Internal Error")},
  };
  for (const auto& c : cases) {
    // With false as the last argument the work runs although no init has been sent.
    mInstance.Answer(1, c.work, false);
    EXPECT_THAT(Answers(), ElementsAre(c.answer));
  }
}

TEST_F(Module, RefusesWorkUntilInitHasSucceeded) {
  const auto answer = [this] {
    mInstance.Answer(1, [] { return pp::Var("done"); });
    return Answers();
  };
  const std::string refused = Error(-32001, "DataCollection not initialized");
  EXPECT_THAT(answer(), ElementsAre(refused));
  EXPECT_EQ(Call("init", kInit).size(), 1u);
  EXPECT_THAT(answer(), ElementsAre(Result("\"done\"")));
  // A failed init also ends the state that the earlier good one had set up, so work is refused
  // again.
  EXPECT_THAT(Call("init", R"({"sensorMap": {}, "appInfo": {}, "featureFlags": {"feature": []}})"),
              ElementsAre(Error(-32000, "NativeModules initialization failed")));
  EXPECT_THAT(answer(), ElementsAre(refused));
  EXPECT_EQ(Call("init", kInit).size(), 1u);
  EXPECT_THAT(Call("uninit", "{}"), ElementsAre(Result("{}")));
  EXPECT_THAT(answer(), ElementsAre(refused));
}

TEST_F(Module, AnswersAfterWhatTheWorkHasSentAndPosted) {
  mInstance.Answer(
      1,
      [] {
        SendNotification("now");
        // Posted work runs after this function has returned its result, yet its message must leave
        // before the answer.
        pp::MessageLoop::GetCurrent().PostWork([] { SendNotification("posted"); });
        return pp::Var(1);
      },
      false);
  EXPECT_THAT(Answers(),
              ElementsAre(testing::HasSubstr("now"), testing::HasSubstr("posted"), Result("1")));
}

TEST_F(Module, CanExistOnlyOnce) {
  // The fixture already holds an instance, so the constructor throws.
  EXPECT_THROW(Module_Instance(nullptr), std::runtime_error);
  EXPECT_THAT(Call("echo", "3"), ElementsAre(Result("3")));  // the first one is unharmed
}

TEST_F(Module, PrintsItsBuildInformationWhileTheLogIsOff) {
  qor::EnableLogging(false);
  // Nothing is sent back although the request has an id; the information goes to the log.
  EXPECT_TRUE(Call("logging-print-build-info", R"({"level": 0})").empty());
  const std::vector<std::string> lines = mLog.Take();
  ASSERT_EQ(lines.size(), 10u);
  EXPECT_EQ(lines[0], "fatal[NM]: == Native Modules Configuration ==");
  EXPECT_EQ(lines[1], "fatal[NM]:   KILN_PACKAGE_NAME        : qor-native-modules");
}

TEST_F(Module, SurvivesDamagedMessages) {
  // Between them the originals hold nested objects, a byte array, exponents, a negative id and
  // escaped characters, so the damage hits many paths of the parser.
  const std::string messages[] = {
      std::string(R"({"jsonrpc": "2.0", "id": 1, "method": "init", "params": )") + kInit + "}",
      R"({"jsonrpc": "2.0", "id": 1, "method": "echomsg", "params": {"__array_buffer__": [1, 2.5]}})",
      R"({"jsonrpc": "2.0", "id": 1, "method": "logging-get-config", "params": {"level": 6e0}})",
      R"({"jsonrpc": "2.0", "id": -1e9, "result": "\u00e9\ud83d\ude00"})",
  };
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> console(std::tmpfile(), std::fclose);
  pp::SetConsole(console.get());
  const unsigned seed = Seed();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  for (int round = 0; round < 20000; ++round) {
    std::string text = messages[random() % std::size(messages)];
    // Starting at 0, 1 or 2 gives three, two or one changes.
    for (unsigned i = random() % 3; i < 3; ++i) {
      // The text cannot become empty, which would make this a division by zero: three changes
      // remove at most nine characters, and each message is far longer.
      const size_t place = random() % text.size();
      switch (random() % 3) {
        case 0:
          text[place] = static_cast<char>(random());
          break;
        case 1:
          text.insert(place, 1, "{}[]\",:0e-"[random() % 10]);
          break;
        default:
          text.erase(place, random() % 4);
      }
    }
    mInstance.HandleMessage(NaClJSON::ToVar(text));
  }
  // Throws away whatever the damaged messages brought about, so that the echo below is compared
  // alone.
  Answers();
  // The console must be switched back before the temporary file is closed at the end of the test.
  pp::SetConsole(stdout);
  EXPECT_THAT(Call("echo", "3"), ElementsAre(Result("3")));
}

// Device threads know nothing of the host: they go on sending while instances come and go.
TEST(ModuleStress, StopsWhileOthersSend) {
  using Clock = std::chrono::steady_clock;
  const int rounds = Repetitions(200, 5000);
  LogLines log(qor::LogLevel::kError);

  std::atomic<bool> stop = false;
  std::vector<std::thread> senders;
  for (int i = 0; i < 4; ++i) {
    senders.emplace_back([&stop, i] {
      pp::VarDictionary params;
      params.Set("sender", i);
      while (!stop) {
        SendNotification("value", params);
        std::this_thread::yield();
      }
    });
  }

  Clock::duration longest{};
  for (int round = 0; round < rounds; ++round) {
    const auto start = Clock::now();
    // What a message reaches after the instance is gone: it must live until the last sender left.
    const auto received = std::make_shared<std::atomic<int>>(0);
    {
      Module_Instance instance([received](const pp::Var& message, const pp::Receipt&) {
        if (!NaClJSON::ToJSON(message).empty()) ++*received;
        // Wakes the wait below, which sleeps while the count is 0 and returns at once if a message
        // came earlier.
        received->notify_all();
      });
      instance.HandleMessage(
          NaClJSON::ToVar(R"({"jsonrpc": "2.0", "id": 1, "method": "echomsg"})"));
      received->wait(0);
    }
    // Covers construction, the first message and destruction. The senders run on throughout, so a
    // destructor that waited for them to fall silent would show up here.
    longest = std::max(longest, Clock::now() - start);
  }
  // Set after the last round, and before the joins, which would otherwise wait for ever.
  stop = true;
  for (std::thread& sender : senders) sender.join();
  EXPECT_LT(longest, std::chrono::seconds(1));
}

}  // namespace
