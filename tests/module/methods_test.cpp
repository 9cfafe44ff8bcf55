// The methods on experiments as a whole: damaged requests, and requests while experiments close.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <thread>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFactory.h"
#include "tests/host/log_lines.h"
#include "tests/module/client.h"
#include "tests/support/Repetitions.h"

using testing::AllOf;
using testing::Each;
using testing::Ge;
using testing::Le;

namespace {

int Number(const char* variable, int usual) {
  const char* text = std::getenv(variable);
  return text ? std::atoi(text) : usual;
}

struct Request {
  const char* method;
  const char* params;
};

// Every method with parameters that make sense for an imported table: data set 103 with columns
// 104 and 106 of the groups 105 and 107, and graph 108. 110 stands for what was made last.
constexpr Request kRequests[] = {
    {"create-experiment", "{}"},
    {"experiment-starting", R"({"sessionType": "ManualEntry", "sessionSubtype": "qz-gc"})"},
    {"experiment-closing", "{}"},
    {"experiment-restoring", "{}"},
    {"export", R"({"name": "a", "format": "csv", "age": 8, "decimal": ","})"},
    {"import", R"({"path": "a.csv", "format": "csv", "content": "t,y\n0,1\n1,3\n2,5\n",
                   "subset": null})"},
    {"document-age", "{}"},
    {"document-meta-data", R"({"path": "a", "format": "", "content": "<Document/>"})"},
    {"set-experiment-name", R"({"name": "Pendulum"})"},
    {"set-experiment-subtype", R"({"subtype": "qz-pol-ki"})"},
    {"experiment-enable-age-notifications", R"({"enabled": true})"},

    {"sync", "{}"},
    {"page-attributes", "{}"},
    {"data-relay-source", R"({"sourceId": 5})"},
    {"create-user-manual-column",
     R"({"name": "Mass", "unit": "g", "automaticPrecision": true, "precision": {"precision": 3,
         "useSciNotation": false, "useSigFigs": true}, "previousId": 104, "errorBarType": 1,
         "errorBarColumnId": 106, "dataType": "text", "doNotClone": false})"},
    {"create-user-calc-column",
     R"({"name": "Sum", "unit": "", "precision": {"precision": 3, "useSciNotation": false,
         "useSigFigs": true}, "calcEquation": "custom", "scaleMode": "scale_to_fit",
         "calcCustomEq": {"equStr": "a", "parsed": {"expr": {"type": "ADD",
         "left": {"type": "STRING", "columnGroupId": 107}, "right": {"type": "FUNCTION",
         "name": "derivative", "args": [{"type": "STRING", "columnGroupId": 107},
         {"type": "STRING", "columnGroupId": 105}]}}}}})"},
    {"update-column-group",
     R"({"groupId": 107, "properties": {"name": "a", "units": "m", "plotted": true,
         "range": {"min": 0, "max": 5}, "precision": {"precision": 3, "useSciNotation": false,
         "useSigFigs": true}, "calcEquation": "derivative", "calcDependentGroups": [105, 107],
         "calcCoefficients": [1, 2]}})"},
    {"remove-column-group", R"({"groupId": 110})"},
    {"create-new-dataset", R"({"foreignId": 7, "name": "a", "type": "fft", "context": 1})"},
    {"remove-dataset", R"({"datasetId": 103})"},
    {"clear-dataset", R"({"datasetId": 103})"},
    {"dw:prepare-dataset-for-stream", R"({"datasetId": 103, "length": 9})"},
    {"clear-all-datasets", "{}"},
    {"create-new-column", R"({"name": "a", "units": "m", "formatStr": "%.2f", "editable": true,
                              "dataSetId": 103, "foreignId": 9, "previousId": 104})"},
    {"update-dataset-properties", R"({"id": 103, "params": {"name": "a"}})"},
    {"strike-rows", R"({"dataSetId": 103, "row": 0, "count": 2, "strikethrough": true})"},
    {"unstrike-all-rows", "{}"},
    {"dw:set-latest-dataset", R"({"dataSetId": 103})"},
    {"dw:stream-to-columns", R"({"updates": [{"dataSetId": 103, "groupId": 105, "values": [1, 2],
                                 "rows": [0, 5], "wholeColumnFlag": false}]})"},
    {"dw:dump-info", "{}"},
    {"update-column-values", R"({"id": 106, "values": [[0, "12.5"], [1, 5], [7, null]],
                                 "trim": false})"},
    {"change-column-data-type", R"({"id": 106, "type": "numeric"})"},
    {"change-column-unit", R"({"id": 106, "unit": "m"})"},
    {"change-column-properties", R"({"id": 106, "color": "#ff0000", "symbol": 3})"},
    {"change-column-name", R"({"id": 106, "name": "b"})"},
    {"sw:change-sensor-unit", R"({"id": 1, "unit": "N"})"},
    {"force-save-preferences", R"({"deviceId": 1})"},
    {"sparkline-for-column", R"({"traceColId": 106, "baseColId": 104, "pixelWidth": 9})"},

    {"add-graph", R"({"experimentId": 1, "baseColumnId": 104, "title": "a", "xMax": 5,
                      "type": "normal", "auxGraphIds": [108], "baseScalingMode": "a"})"},
    {"change-graph", R"({"experimentId": 1, "graphId": 108, "title": "a", "yMin": 1})"},
    {"add-graph-traces", R"({"graphId": 108, "traces": [{"baseColumnId": 104,
                             "traceColumnId": 106, "isRightAxisTrace": true}]})"},
    {"remove-graph-traces", R"({"graphId": 108, "traces": [{"baseColumnId": 104,
                                "traceColumnId": 106, "isRightAxisTrace": false}]})"},
    {"set-custom-curve-fit", R"({"name": "Mine", "expression": "A*x"})"},
    {"get-custom-curve-fits", "{}"},
    {"add-graph-curve-fit", R"({"graphId": 108, "baseColumnId": 104, "traceColumnId": 106,
                                "fitType": "LINEAR", "coeffs": [2, 1], "uncertainties": [1],
                                "infoBox": {"x": 1, "y": 2, "isCollapsed": true}})"},
    {"remove-graph-curve-fit", R"({"fitId": 110})"},
    {"add-graph-integral", R"({"graphId": 108, "baseColumnId": 104, "traceColumnId": 106})"},
    {"remove-graph-integral", R"({"integralId": 110})"},
    {"add-or-change-graph-peak-integral", R"({"graphId": 108, "baseColumnId": 104,
                                              "traceColumnId": 106, "peaks": [{}]})"},
    {"remove-graph-peak-integral", R"({"integralId": 110})"},
    {"add-graph-stats", R"({"graphId": 108, "baseColumnId": 104, "traceColumnId": 106})"},
    {"remove-graph-stats", R"({"statsId": 110})"},
    {"set-infoxbox-info", R"({"id": 110, "infoBox": {"x": 1, "y": 2, "isCollapsed": true}})"},

    {"add-graph-annotation", R"({"type": "point", "text": "a", "targetRecords": [{"columnId": 106,
                                 "pointIndex": 1}], "appearanceInfo": [{"graphId": 108,
                                 "isShown": true, "position": {"x": 1, "y": 2}}]})"},
    {"remove-graph-annotation", R"({"annotationId": 110})"},
    {"update-graph-annotation", R"({"id": 110, "text": "b"})"},
    {"fetch-graph-annotations", "{}"},
    {"set-notes-state", R"({"text": "a", "visible": true})"},
    {"get-notes-state", "{}"},

    {"get-calc-column-functions", "{}"},
    {"get-user-constants", "{}"},
    {"add-user-constant", R"({"name": "k", "value": 2, "increment": 1, "digits": 3})"},
    {"change-user-constant", R"({"constantId": 110, "name": "k", "value": 3})"},
    {"delete-user-constant", R"({"constantId": 110})"},
    {"add-aux-graph", R"({"parentGraphId": 108, "auxGraphType": "histogram", "graphInfo": {},
                          "auxInfo": {"binWidth": 1, "binStart": 0, "rangeMin": 0, "rangeMax": 3,
                          "columnBindings": [{"inputColumn": 106}]}})"},
    {"update-aux-graph", R"({"auxGraphId": 110, "auxInfo": {}})"},
    {"delete-aux-graph", R"({"auxGraphId": 110})"},

    {"get-block-info", "{}"},
    {"set-block-info", R"({"blockInfo": "a"})"},
    {"dw:get-session-guids", "{}"},
    {"dw:set-session-guids", R"({"sessionGUID": "a", "foreignSessionGUID": "b"})"},
    {"fetch-all-datamarks", "{}"},
    {"add-datamark", R"({"rowIndex": 1, "text": "a", "type": "collected"})"},
    {"update-datamark", R"({"id": 110, "rowIndex": 1, "text": "b", "type": "user-tagged"})"},
    {"remove-datamark", R"({"id": 110})"},
    {"set-derivative-points", R"({"derivativePoints": 5})"},
    {"get-derivative-points", "{}"},
    {"set-smoothing-points", R"({"smoothingPoints": 5})"},
    {"get-smoothing-points", "{}"},
    {"get-layout-flags", "{}"},
    {"set-layout-flags", R"({"graph_1": true, "notes": true})"},
    {"freeze-column", R"({"udmId": 106, "freeze": true})"},
    {"get-all-manual-fits", "{}"},
    {"add-manual-fit", R"({"graphId": 108, "coefficients": [1, 2], "uncertainties": [1]})"},
    {"get-manual-fit", R"({"id": 110})"},
    {"update-manual-fit", R"({"id": 110, "rmse": 1})"},
    {"remove-manual-fit", R"({"id": 110})"},

    {"udm:get-document-age", "{}"},
    {"udm:get-block-ids", "{}"},
    {"udm:get-block-info", R"({"blockId": "a"})"},
    {"udm:set-block-info", R"({"blockId": "a", "info": "b"})"},
    {"udm:remove-block-info", R"({"blockId": "a"})"},
    {"udm:add-meter", R"({"columnId": 106, "position": 1, "size": "large"})"},
    {"udm:get-meter", R"({"id": 110})"},
    {"udm:update-meter", R"({"id": 110, "size": "small"})"},
    {"udm:remove-meter", R"({"id": 110})"},
    {"udm:get-all-meters", "{}"},
    {"udm:fetch-objects", R"({"objectType": "manual-fit"})"},
    {"udm:add-object", R"({"objectType": "measurement-tool", "type": "angle", "x1": 1})"},
    {"udm:remove-object", R"({"id": 110})"},
    {"udm:update-object", R"({"id": 110, "x1": 5})"},
    {"udm:get-object", R"({"id": 110})"},
};
static_assert(std::size(kRequests) == 102);

// Damages parameters: other ids, other types, missing entries.
class Damage {
 public:
  explicit Damage(unsigned seed) : mRandom(seed) {}

  unsigned Below(unsigned end) { return mRandom() % end; }

  pp::Var Value(const pp::Var& value, int lastId) {
    if (Below(40) == 0) return Anything();
    if (value.is_int() && value.AsInt() == 110) return lastId;
    if (value.is_int() && Below(3) == 0) return Integer();
    if (value.is_dictionary()) {
      const pp::VarDictionary original(value);
      pp::VarDictionary copy;
      for (const auto& [key, entry] : original.Entries())
        if (Below(40) != 0) copy.Set(key, Value(entry, lastId));
      return copy;
    }
    if (value.is_array()) {
      const pp::VarArray original(value);
      pp::VarArray copy;
      for (const pp::Var& element : original.Elements())
        for (unsigned times = Below(10) == 0 ? Below(4) : 1; times > 0; --times)
          copy.Append(Value(element, lastId));
      return copy;
    }
    return value;
  }

 private:
  // Mostly an id that there may be.
  int Integer() {
    constexpr int kOthers[] = {0, -1, 1, 2, -2147483647 - 1, 2147483647};
    return Below(4) == 0 ? kOthers[Below(std::size(kOthers))] : static_cast<int>(103 + Below(40));
  }

  pp::Var Anything() {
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
};

size_t HeapInUse() {
  return mallinfo2().uordblks;
}

// Keeps what the module prints to itself: "dw:dump-info" does nothing else. Expectations would not
// be seen meanwhile, either.
class QuietConsole {
 public:
  QuietConsole() {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
  }
  ~QuietConsole() {
    testing::internal::GetCapturedStdout();
    testing::internal::GetCapturedStderr();
  }
};

void SendDamaged(Client& client, Damage& damage, int count) {
  for (; count > 0; --count) {
    const Request& request = kRequests[damage.Below(std::size(kRequests))];
    const pp::Var params = damage.Value(NaClJSON::ToVar(request.params), client.GetLastId());
    const auto active = qor::ExperimentFactory::FindExperiment(0);
    if (active && params.is_dictionary() && damage.Below(20) != 0)
      pp::VarDictionary(params).Set("experimentId", static_cast<int32_t>(active->GetId()));
    client.Send(request.method, params);
    if (damage.Below(2) == 0) client.WaitForAnswers();
  }
  client.WaitForAnswers();
}

void CloseAll(Client& client) {
  while (qor::ExperimentFactory::FindExperiment(0)) {
    client.Send("experiment-closing", R"({"experimentId": 0})");
    client.WaitForAnswers();
  }
}

TEST(Methods, AnswerDamagedRequestsOnce) {
  const LogLines quiet;
  qor::EnableLogging(false);
  const int seed = Number("QOR_SEED", static_cast<int>(std::random_device()() >> 1));
  SCOPED_TRACE(seed);
  const int rounds = Repetitions(10, 400);
  Damage damage(seed);
  Client client;
  size_t heapBefore = 0;
  for (int round = 0; round < rounds; ++round) {
    {
      const QuietConsole console;
      if (round % 4 == 0)
        client.Open();
      else
        client.Send("import", R"({"path": "a", "format": "csv", "content": "t,y\n0,1\n1,3\n"})");
      client.WaitForAnswers();
      SendDamaged(client, damage, 500);
      CloseAll(client);
    }
    ASSERT_THAT(client.TakeCounts(), Each(1));
    if (round == rounds / 4) heapBefore = HeapInUse();
  }
  EXPECT_LT(HeapInUse(), heapBefore + (1 << 20));
}

// Looks experiments up all the time, as the threads of devices do.
class Onlooker {
 public:
  ~Onlooker() {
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
  std::thread mThread{[this] { Look(); }};
};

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
  const Onlooker onlooker;
  for (int round = Repetitions(30, 500); round > 0; --round) {
    client.Open();
    SendBurst(client);
    client.WaitForAnswers();
    ASSERT_THAT(client.TakeCounts(), Each(1));
  }
}

TEST(Methods, AnswerAtMostOnceWhenTheModuleShutsDown) {
  const LogLines quiet;
  qor::EnableLogging(false);
  const Onlooker onlooker;
  for (int round = Repetitions(30, 500); round > 0; --round) {
    Client client;
    client.Open();
    client.Open();
    SendBurst(client);
    client.Shutdown();
    ASSERT_THAT(client.TakeCounts(), Each(AllOf(Ge(0), Le(1))));
  }
}

}  // namespace
