#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Node/Module_Instance.h"
#include "src/host/Logger.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

// Parameters for a request: JSON text, in which each '$' stands for the next of the values.
//   Json(R"({"deviceId": $, "profile": $})", id, profile)
pp::VarDictionary JsonWith(const std::string& text, const std::vector<pp::Var>& values);
template <class... Values>
pp::VarDictionary Json(const std::string& text, const Values&... values) {
  return JsonWith(text, {pp::Var(values)...});
}

// What lies at a path such as "params.delta" or "channels.0.name"; undefined where nothing does.
pp::Var At(const pp::Var& value, const std::string& path);

// Numbers as the client sends them in bulk, with `surplus` zero bytes behind them.
pp::Var AsBytes(const std::vector<double>& numbers, size_t surplus = 0);

// The application, as far as tests with devices need it: it starts a module, talks JSON-RPC to it,
// remembers all that it hears, and keeps the table that the notifications describe.
//
//   Session session;
//   session.AddSimulated("HXL-TMP");
//   session.SetTimes(0.5, 2);
//   session.Collect();
//   EXPECT_THAT(session.Values("Time"), ElementsAre(0, 0.5, 1, 1.5, 2));
//
// Scripted hosts for USB and Bluetooth, and the Clock, are set before it is made and outlive it.
// What goes wrong, such as an error reply or a wait in vain, throws and so fails the test. Use it
// on the test's thread.
class Session {
 public:
  struct Options {
    std::string application = "KB";
    std::string sensorMap = "{}";         // JSON text
    std::vector<std::string> features{};  // the flags that are on
    bool opens = true;                    // whether the constructor calls Open
  };

  struct Notification {
    std::string method;
    pp::Var params;
  };

  struct SimulatedDevice {
    std::string address;  // also what the "soft2" methods call "deviceId"
    int id = 0;           // of its record
  };

  using Filter = std::function<bool(const pp::Var& params)>;

  Session() : Session(Options()) {}
  explicit Session(const Options& options);
  ~Session();

  // Ends the module, whatever it is doing. What was heard can still be asked for.
  void Shutdown();

  // ---- requests; without an "experimentId" they go to the experiment that was opened last

  // Waits for the answer, and returns its result.
  pp::Var Call(const std::string& method, const pp::VarDictionary& params = {});
  pp::Var Call(const std::string& method, const char* json) { return Call(method, Json(json)); }
  // The same for a request that may fail: the error's code and text, as in "-32000 Failed to add
  // device.", without the method's name that the server adds. Empty when it succeeded.
  std::string ErrorOf(const std::string& method, const pp::VarDictionary& params = {});
  // Doesn't wait. Returns the request's id.
  int Send(const std::string& method, const pp::VarDictionary& params = {});
  int CountAnswers(int requestId) const EXCLUDES(mMutex);
  // Waits for the work that is on the loop.
  void Sync() { mInstance->WaitForAnswers(); }

  // ---- notifications

  // The parameters of the oldest such notification that no WaitFor has returned yet, which may have
  // come long ago.
  pp::Var WaitFor(const std::string& method, const Filter& filter = {}) EXCLUDES(mMutex);
  // No WaitFor returns what has come so far.
  void Forget() EXCLUDES(mMutex);
  // All since the start, whether waited for or forgotten. Answers stand among them, as "answer"
  // with the request's id.
  std::vector<Notification> History() const EXCLUDES(mMutex);
  std::vector<pp::Var> Heard(const std::string& method) const;

  // ---- experiments

  // Both begin one that takes sensors, and return its id.
  int Open(const pp::VarDictionary& params = {});
  int Import(const std::string& document, const std::string& format = "xmbl");
  void Close() { Call("experiment-closing"); }
  // Saves the document, closes it, forgets what was heard and imports it.
  int Reopen();
  int GetExperimentId() const { return mExperimentId; }
  void SetExperimentId(int id) { mExperimentId = id; }
  std::string Export(const std::string& format = "xmbl");

  // ---- devices and runs

  // Adds a device of the configurable simulator and waits until that many of its sensors are ready.
  SimulatedDevice AddSimulated(const std::string& orderCode, int sensors = 1);
  // Time-based, in seconds; `more` goes into the parameters too.
  void SetTimes(double delta, double duration, const pp::VarDictionary& more = {});
  // Starts a run, and stops it when it is complete.
  void Collect();
  // Stops the run and waits for its end.
  void Stop();

  // ---- the table; a name means the newest column of that name

  // Those of the newest data set, in the order of their arrival.
  std::vector<std::string> ColumnNames() const EXCLUDES(mMutex);
  // "id", "groupId", "dataSetId" and the rest of "dw:data-column-added"; "name", "units" and "base"
  // as they are now.
  pp::VarDictionary Column(const std::string& name) const EXCLUDES(mMutex);
  // What the client was told of its cells; NaN for an empty one.
  std::vector<double> Values(const std::string& name) const EXCLUDES(mMutex);
  // The same, as soon as the cell in the last of that many rows has a value.
  std::vector<double> WaitForValues(const std::string& name, size_t rows) EXCLUDES(mMutex);
  // The cells of the last exported column whose heading contains the text.
  std::vector<double> Exported(const std::string& heading);

  // Answers the calculated columns that wait for their formula's tree. It knows calls, numbers,
  // constants and columns, and no operators.
  void ParseFormulas();

 private:
  using Key = std::pair<int, int>;  // an experiment, and an id in it

  struct Cells {
    pp::VarDictionary description;
    std::vector<double> values;
  };

  void Receive(const pp::Var& message) EXCLUDES(mMutex);
  void UpdateTable(const std::string& method, const pp::Var& params) REQUIRES(mMutex);
  pp::VarDictionary Describe(const Cells& column) const REQUIRES(mMutex);
  const Cells& FindColumn(const std::string& name) const REQUIRES(mMutex);
  pp::VarDictionary WaitForAnswer(const std::string& method, const pp::VarDictionary& params)
      EXCLUDES(mMutex);
  // Throws after a minute of real time.
  void WaitUntil(MutexLock& lock, const std::string& what, const std::function<bool()>& isThere);

  mutable Mutex mMutex;
  Condition mArrived;
  std::vector<Notification> mHistory GUARDED_BY(mMutex);
  std::vector<bool> mIsTaken GUARDED_BY(mMutex);                      // for each of them
  std::multimap<int, pp::VarDictionary> mAnswers GUARDED_BY(mMutex);  // by request
  std::map<Key, Cells> mColumns GUARDED_BY(mMutex);
  std::map<Key, pp::VarDictionary> mGroups GUARDED_BY(mMutex);

  LogLevel mLogLevelBefore;
  int mLastRequest = 0;
  int mExperimentId = 0;
  bool mHasSimulator = false;
  std::optional<Module_Instance> mInstance;
};

}  // namespace qor
