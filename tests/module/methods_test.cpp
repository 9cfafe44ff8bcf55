// The methods as a whole: damaged requests, and requests while experiments close.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "tests/host/log_lines.h"
#include "tests/module/Requests.h"
#include "tests/module/Session.h"
#include "tests/module/client.h"
#include "tests/support/Eventually.h"
#include "tests/support/HurriedClock.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

using testing::_;
using testing::Each;
using testing::IsEmpty;
using testing::Le;
using testing::Pair;

namespace {

// Damages parameters: other ids, other types, missing entries.
class Damage {
 public:
  // Everything random here is drawn from this one generator, so the seed that a failing test shows
  // brings back the same series of draws.
  explicit Damage(unsigned seed) : mRandom(seed) {}

  // Gives 0 to end - 1. The end must not be 0, as it is the divisor.
  unsigned Below(unsigned end) { return mRandom() % end; }

  // Every request once in each turn, in an order of its own.
  const Request& NextRequest() {
    // An empty turn is refilled with pointers to all the requests and shuffled, then used up from
    // the back, so no request comes again before the others have had their turn.
    if (mTurn.empty()) {
      for (const Request& request : kRequests) mTurn.push_back(&request);
      std::ranges::shuffle(mTurn, mRandom);
    }
    const Request& request = *mTurn.back();
    mTurn.pop_back();
    return request;
  }

  // Rebuilds a value recursively, damaging it on the way. One value in 40 is replaced whatever it
  // is, containers included. The order of the checks matters: "#numbers" also starts with '#' and
  // has to be caught before the general case. What no rule touches is returned as it is.
  pp::Var Value(const pp::Var& value, const Client& client) {
    if (Below(40) == 0) return Anything();
    if (value.is_int() && value.AsInt() == 110) return client.GetLastId();
    if (value.AsString() == "#numbers") return Numbers();
    // Other strings with '#' stand for something the client has seen: seven times in eight its
    // newest value is put in, otherwise a random integer.
    if (value.AsString().starts_with('#'))
      return Below(8) ? client.GetNewest(value.AsString()) : Integer();
    if (value.is_double() && Below(8) == 0) return Real();
    if (value.is_int() && Below(3) == 0) return Integer();
    if (value.is_dictionary()) {
      const pp::VarDictionary original(value);
      pp::VarDictionary copy;
      for (const auto& [key, entry] : original.Entries())
        if (Below(40) != 0) copy.Set(key, Value(entry, client));
      return copy;
    }
    if (value.is_array()) {
      const pp::VarArray original(value);
      pp::VarArray copy;
      // Nine elements in ten are copied once, the tenth 0 to 3 times, so arrays become shorter or
      // longer than a method expects. Each copy is damaged separately.
      for (const pp::Var& element : original.Elements())
        for (unsigned times = Below(10) == 0 ? Below(4) : 1; times > 0; --times)
          copy.Append(Value(element, client));
      return copy;
    }
    return value;
  }

 private:
  // Mostly an id that there may be.
  int Integer() {
    // The smallest int is written as a difference because 2147483648 does not fit an int, and the
    // braces would refuse the wider type. Three draws in four skip this list and give 103 to 142.
    constexpr int kOthers[] = {0, -1, 1, 2, -2147483647 - 1, 2147483647};
    return Below(4) == 0 ? kOthers[Below(std::size(kOthers))] : static_cast<int>(103 + Below(40));
  }

  double Real() {
    constexpr double kOdd[] = {0, -1, 1e-9, 1e300, -1e300};
    // Eighths are exact in binary, so the usual values, 0 to 124.875, carry no rounding of their
    // own.
    return Below(4) == 0 ? kOdd[Below(std::size(kOdd))] : Below(1000) / 8.0;
  }

  pp::Var Numbers() {
    // Three times in four there are 8 numbers, otherwise 1 to 20, so that lengths which fit and
    // lengths which do not both occur.
    std::vector<double> numbers(Below(4) == 0 ? 1 + Below(20) : 8);
    for (double& number : numbers) number = Real();
    return qor::AsBytes(numbers);
  }

  pp::Var Anything() {
    // The whole list is built for each call, so Integer() draws from the generator even when
    // another entry is picked.
    const pp::Var others[] = {pp::Var(),
                              pp::Var::kNull,
                              true,
                              Integer(),
                              0.5,
                              -3e9,
                              1e300,
                              "",
                              "a",
                              " 12 ",
                              std::string(300, 'x'),
                              pp::VarDictionary(),
                              pp::VarArray(),
                              pp::VarArrayBuffer(16)};
    return others[Below(std::size(others))];
  }

  std::mt19937 mRandom;
  std::vector<const Request*> mTurn;
};

size_t HeapInUse() {
  return mallinfo2().uordblks;
}

// Keeps what the module prints to itself: "dw:dump-info" does nothing else. Expectations would not
// be seen meanwhile, either. The standard error stays open for the sanitizers.
class QuietConsole {
 public:
  QuietConsole() { testing::internal::CaptureStdout(); }
  // Fetching the text is what ends the capture and restores the standard output; the text itself
  // is dropped. Googletest allows one such capture at a time, so these objects must not be nested.
  ~QuietConsole() { testing::internal::GetCapturedStdout(); }
};

// About half of the requests are sent without waiting for the one before, so that several are
// under way together. The last wait leaves none open for the caller.
void SendDamaged(Client& client, Damage& damage, int count) {
  for (; count > 0; --count) {
    const Request& request = damage.NextRequest();
    const pp::Var params = damage.Value(NaClJSON::ToVar(request.params), client);
    const auto active = qor::ExperimentFactory::FindExperiment(0);
    // In 19 of 20 cases the id is replaced by that of an experiment just found, or few requests
    // would get past the lookup. The temporary dictionary refers to the same data as params, so
    // Set changes what is sent.
    if (active && params.is_dictionary() && damage.Below(20) != 0)
      pp::VarDictionary(params).Set("experimentId", static_cast<int32_t>(active->GetId()));
    client.Send(request.method, params);
    if (damage.Below(2) == 0) client.WaitForAnswers();
  }
  client.WaitForAnswers();
}

// Leaves the requests with no answer or with several, so an empty result means that each was
// answered once.
auto NotAnsweredOnce(Client& client) {
  auto counts = client.TakeCounts();
  std::erase_if(counts, [](const auto& request) { return request.second == 1; });
  return counts;
}

void CloseAll(Client& client) {
  while (qor::ExperimentFactory::FindExperiment(0)) {
    client.Send("experiment-closing", R"({"experimentId": 0})");
    // Without this wait the next lookup could find the experiment whose closing is still under
    // way.
    client.WaitForAnswers();
  }
}

// Two simulated devices begin a run that lasts.
void StartCollecting(Client& client, Damage& damage) {
  constexpr const char* kOrderCodes[] = {"HXL-TMP", "HXL-MD", "HXL-FOR", "HXL-DC", "HXL-QPG"};
  const auto call = [&](const char* method, const std::string& more) {
    // The extra text has to begin with a comma: ", "factor": 100" becomes {"experimentId": 0,
    // "factor": 100}.
    client.Send(method, (R"({"experimentId": 0)" + more + "}").c_str());
    client.WaitForAnswers();
  };
  call("create-experiment", "");
  call("sw:ignore-added-sensors", R"(, "ignoreSensors": false)");
  call("experiment-starting", "");
  call("init-soft2-device-interface", "");
  for (int i = 0; i < 2; ++i) {
    // Counted before the device is added, so that a sensor of the first device is not taken for
    // one of the second.
    const int ready = client.CountOf("sensor-ready");
    const std::string code = kOrderCodes[damage.Below(std::size(kOrderCodes))];
    call("add-soft2-device", R"(, "orderCode": ")" + code + '"');
    // An ASSERT would leave just this function and the test would go on without a run; an
    // exception ends the test.
    if (!qor::Eventually([&] { return client.CountOf("sensor-ready") > ready; }))
      throw std::runtime_error("No sensor of " + code);
  }
  call("extend-collection-duration", R"(, "factor": 100)");
  call("start-measurements", "");
}

TEST(Methods, AreAllInTheTableOfRequests) {
  std::set<std::string> names;
  for (const Request& request : kRequests) names.insert(request.method);
  // The set drops repeated names, so this counts different methods. The comparison below then
  // fails for a method missing on either side.
  EXPECT_EQ(names.size(), 189u);
  const LogLines quiet;
  const Client client;
  EXPECT_THAT(g_messageChannel.Get()->GetServer().GetMethodNames(),
              testing::UnorderedElementsAreArray(names));
}

// In a table that was typed or imported, and while devices collect.
TEST(Methods, AnswerDamagedRequestsOnce) {
  LogLines quiet;
  qor::EnableLogging(false);
  const unsigned seed = Seed();
  SCOPED_TRACE(seed);
  const int rounds = Repetitions(10, 400);
  Damage damage(seed);
  const HurriedClock clock(20);
  Client client;
  const auto tryAfter = [&](const auto& begin, int requests) {
    const QuietConsole console;
    client.Send("uninit", "{}");
    client.WaitForAnswers();
    // Drops the lines logged so far, or they would pile up from try to try and count as growth of
    // the heap.
    quiet.Take();
    client.Send("init", kInit);
    begin();
    client.WaitForAnswers();
    SendDamaged(client, damage, requests);
    // A damaged request may have been an init or uninit, after which work is refused. A good init
    // has to come before CloseAll, which relies on its requests being carried out.
    client.Send("init", kInit);
    client.WaitForAnswers();
    CloseAll(client);
  };
  size_t heapBefore = 0;
  for (int round = 0; round < rounds; ++round) {
    if (round % 4 == 0) {
      tryAfter([&] { client.Open(); }, 300);
    } else {
      tryAfter(
          [&] {
            client.Send("import",
                        R"({"path": "a", "format": "csv", "content": "t,y\n0,1\n1,3\n"})");
          },
          300);
    }
    // Soon one of the requests has ended the run, so there are several.
    for (int run = 0; run < 4; ++run) tryAfter([&] { StartCollecting(client, damage); }, 50);
    ASSERT_THAT(NotAnsweredOnce(client), IsEmpty());
    // The first quarter of the rounds lets caches and pools fill. With 10 rounds the heap is
    // measured after the third, and the other seven may add less than 1 MiB.
    if (round == rounds / 4) heapBefore = HeapInUse();
  }
  // Proves that the damage reached real runs: 10 rounds make 40 attempts to collect, and more than
  // 10 must have started.
  EXPECT_GT(client.CountOf("collection-started"), rounds);
  EXPECT_LT(HeapInUse(), heapBefore + (1 << 20));
}

// Looks experiments up all the time, as the threads of devices do.
class Onlooker {
 public:
  ~Onlooker() {
    // The flag must be set before the join, or the loop in Look would not end.
    mStop = true;
    mThread.join();
  }

 private:
  void Look() const {
    while (!mStop) {
      const auto experiment = qor::ExperimentFactory::FindExperiment(0);
      if (!experiment) continue;
      if (const auto controller = experiment->GetController()) controller->GetStoreCollection();
      experiment->GetDataWorld().GetStoreCollections();
    }
  }

  std::atomic<bool> mStop = false;
  // Declared after mStop because members are initialised in order and the new thread reads the
  // flag at once.
  std::thread mThread{[this] { Look(); }};
};

// The closing goes first and nothing is awaited, so the other requests arrive while the experiment
// goes away.
void SendBurst(Client& client) {
  for (const char* method :
       {"experiment-closing", "udm:get-all-meters", "page-attributes", "create-new-dataset",
        "experiment-restoring", "fetch-graph-annotations"})
    client.Send(method, R"({"experimentId": 0})");
  for (int i = 0; i < 20; ++i) client.Send("unstrike-all-rows", R"({"experimentId": 0})");
}

TEST(Methods, AnswerOnceWhileTheirExperimentCloses) {
  const LogLines quiet;
  qor::EnableLogging(false);
  Client client;
  // Declared after the client, so its thread is stopped before the client is destroyed.
  const Onlooker onlooker;
  for (int round = Repetitions(30, 500); round > 0; --round) {
    client.Open();
    SendBurst(client);
    client.WaitForAnswers();
    ASSERT_THAT(NotAnsweredOnce(client), IsEmpty());
  }
}

TEST(Methods, AnswerAtMostOnceWhenTheModuleShutsDown) {
  const LogLines quiet;
  qor::EnableLogging(false);
  // Here the onlooker outlives each client, so its lookups also run while the module shuts down
  // and starts again.
  const Onlooker onlooker;
  for (int round = Repetitions(30, 500); round > 0; --round) {
    Client client;
    client.Open();
    client.Open();
    SendBurst(client);
    client.Shutdown();
    // Requests cut off by the shutdown may stay without an answer, but a second answer is still an
    // error.
    ASSERT_THAT(client.TakeCounts(), Each(Pair(_, Le(1))));
  }
}

}  // namespace
