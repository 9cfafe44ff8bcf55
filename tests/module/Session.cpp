/*
 * Drives one module instance as its client would and mirrors what the module reports. Requests
 * leave through Send as JSON-RPC messages. What comes back enters through Receive, which files
 * answers by request id, logs answers and notifications in one history, and replays the table
 * notifications into maps of groups and columns. Waiting methods block on a condition that Receive
 * signals, so one mutex guards history, answers and table alike. Lookups by column name go to the
 * current experiment, which Open and Import set, so one of these comes first.
 */
#include "tests/module/Session.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "src/devices/CollectionParams.h"
#include "src/devices/USBDeviceList.h"
#include "src/host/Logger.h"
#include "src/host/NaClJSON.h"

namespace qor {
namespace {

constexpr double kEmpty = std::numeric_limits<double>::quiet_NaN();

// Not between quotes.
std::vector<std::string> Split(const std::string& text, char separator) {
  // Starts with one part, so an empty text gives one empty string and callers may take element 0
  // unchecked. "a,b," gives "a", "b" and "".
  std::vector<std::string> parts(1);
  bool isQuoted = false;
  for (const char c : text) {
    // The quote switches the state and still goes into the part: "x,y",z splits into "x,y" with
    // its quotes, and z.
    if (c == '"') isQuoted = !isQuoted;
    if (c == separator && !isQuoted) {
      parts.emplace_back();
    } else if (c != '\r') {
      parts.back() += c;
    }
  }
  return parts;
}

// Takes one term from the front of the text.
pp::Var ParseTerm(std::string_view& text) {
  // Skipping separators here lets the argument loop below call ParseTerm again without looking at
  // commas itself.
  text.remove_prefix(text.find_first_not_of(", "));
  const std::string word(text.substr(0, text.find_first_of("(), ")));
  text.remove_prefix(word.size());
  // A quoted number is a column's group. For "12" the word keeps both quotes; substr drops the
  // first, and stoi stops at the second.
  if (word.at(0) == '"')
    return Json(R"({"type": "STRING", "columnGroupId": $})", std::stoi(word.substr(1)));
  if (word[0] >= '0' && word[0] <= '9') return Json(R"({"type": "NUMBER", "value": $})", word);
  if (!text.starts_with('(')) return Json(R"({"type": "VAR", "name": $})", word);
  text.remove_prefix(1);
  // Each call takes one argument off the shared view, so nested calls come out as nested trees. If
  // the text ends before the closing parenthesis, at() throws.
  pp::VarArray arguments;
  while (text.at(0) != ')') arguments.Append(ParseTerm(text));
  text.remove_prefix(1);
  return Json(R"({"type": "FUNCTION", "name": $, "args": $})", word, arguments);
}

}  // namespace

// Values go in as JSON text, so strings bring their own quotes: {"a": $} with x becomes {"a":
// "x"}. Only the template is scanned, so a '$' inside a value stays, as does one for which no
// value is left.
pp::VarDictionary JsonWith(const std::string& text, const std::vector<pp::Var>& values) {
  std::string complete;
  auto value = values.begin();
  for (const char c : text)
    complete += c == '$' && value != values.end() ? NaClJSON::ToJSON(*value++) : std::string(1, c);
  const pp::Var parsed = NaClJSON::ToVar(complete);
  if (!parsed.is_dictionary()) throw std::invalid_argument("No JSON object: " + complete);
  return pp::VarDictionary(parsed);
}

// The value found so far decides how a step is read: in an array it is an index, which stoi must
// be able to parse, otherwise a key. A key that contains a dot can't be reached.
pp::Var At(const pp::Var& value, const std::string& path) {
  pp::Var found = value;
  for (const std::string& step : Split(path, '.'))
    found = found.is_array() ? pp::VarArray(found).Get(static_cast<uint32_t>(std::stoi(step)))
                             : pp::VarDictionary(found).Get(step);
  return found;
}

// Copies the doubles as they lie in memory, 8 bytes each: two numbers and a surplus of 3 make 19
// bytes. The copy is skipped when there are none, as data() may then be null.
pp::Var AsBytes(const std::vector<double>& numbers, size_t surplus) {
  const size_t size = numbers.size() * sizeof(double);
  pp::VarArrayBuffer bytes(static_cast<uint32_t>(size + surplus));
  if (size > 0) std::memcpy(bytes.Map(), numbers.data(), size);
  return bytes;
}

Session::Session(const Options& options) {
  // Has to be read before SetGlobalLevel changes it; the destructor puts it back.
  mLogLevelBefore = Logger::Instance().GetDomainLevel("NM");
  // NATIVE_MODULES_LOG_LEVEL=6 shows what the module does.
  if (!std::getenv("NATIVE_MODULES_LOG_LEVEL")) Logger::Instance().SetGlobalLevel(LogLevel::kNever);
  USBDeviceList::Instance()->Clear();  // it outlasts the module
  mInstance.emplace([this](const pp::Var& message, const pp::Receipt&) { Receive(message); });
  pp::VarArray flags;
  flags.Append(Json(R"({"name": "unused", "description": "", "enabled": false})"));
  for (const std::string& name : options.features)
    flags.Append(Json(R"({"name": $, "description": "", "enabled": true})", name));
  Call("init", Json(R"({"sensorMap": $, "featureFlags": {"feature": $},
                        "appInfo": {"shortName": $, "version": "7.0.0", "platform": "Linux"}})",
                    Json(options.sensorMap), flags, options.application));
  // Without Open the experiment's id stays 0, and the test has to begin an experiment itself.
  if (options.opens) Open();
}

Session::~Session() {
  // The module ends first, so what it logs on its way out still falls under the level of the test.
  Shutdown();
  Logger::Instance().SetGlobalLevel(mLogLevelBefore);
}

void Session::Shutdown() {
  // A second call does nothing, so a test may call it before the destructor does. Afterwards no
  // request may be sent, as Send uses the instance.
  mInstance.reset();
}

// ---- hearing

void Session::Receive(const pp::Var& message) {
  const pp::VarDictionary body(message);
  const bool isAnswer = !body.HasKey("method");
  MutexLock lock(mMutex);
  if (isAnswer) {
    // A multimap, so that a second answer to the same request is kept and CountAnswers can show
    // it.
    mAnswers.emplace(body.Get("id").AsInt(), body);
    mHistory.push_back({"answer", body.Get("id")});
  } else {
    mHistory.push_back({body.Get("method").AsString(), body.Get("params")});
    // The table changes under the same lock as the history, so whoever is woken by a notification
    // finds its effect in the table.
    UpdateTable(mHistory.back().method, mHistory.back().params);
  }
  // Keeps one flag for each entry of the history. Answers count as taken from the start, so
  // WaitFor passes over them.
  mIsTaken.push_back(isAnswer);
  mArrived.NotifyAll();
}

void Session::UpdateTable(const std::string& method, const pp::Var& params) {
  const auto keyOf = [](const pp::Var& subject, const char* id) {
    return Key(At(subject, "experimentId").AsInt(), At(subject, id).AsInt());
  };
  if (method == "dw:data-group-added" || method == "dw:data-group-properties-changed") {
    mGroups[keyOf(params, "id")] = pp::VarDictionary(params);
  } else if (method == "dw:data-group-removed") {
    mGroups.erase(keyOf(params, "id"));
  } else if (method == "dw:data-column-added") {
    // Only the description is set: a new column starts without cells, and one that is announced
    // again keeps those it has.
    mColumns[keyOf(params, "id")].description = pp::VarDictionary(params);
  } else if (method == "dw:data-column-removed") {
    mColumns.erase(keyOf(params, "id"));
  } else if (method == "dw:data-column-values-updated") {
    const pp::VarArray changes(params);
    for (const pp::Var& change : changes.Elements()) {
      const auto column = mColumns.find(keyOf(change, "columnId"));
      if (column == mColumns.end()) continue;
      std::vector<double>& cells = column->second.values;
      // Without this, rows beyond the new values would keep their old ones.
      if (At(change, "wholeColumnFlag").AsBool()) cells.clear();
      const pp::VarArray rows(At(change, "rows"));
      const pp::VarArray values(At(change, "values"));
      for (uint32_t i = 0; i < rows.GetLength(); ++i) {
        const auto row = static_cast<size_t>(rows.Get(i).AsInt());
        // Rows that are skipped become empty: a value for row 3 in a column of one cell makes four
        // cells, with NaN in rows 1 and 2.
        if (row >= cells.size()) cells.resize(row + 1, kEmpty);
        cells[row] = values.Get(i).is_number() ? values.Get(i).AsDouble() : kEmpty;
      }
    }
  }
}

void Session::WaitUntil(MutexLock& lock, const std::string& what,
                        const std::function<bool()>& isThere) {
  // The limit is set once, so other messages that wake the wait don't prolong it. The condition is
  // tested before the first wait, as the message may have come already.
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!isThere())
    if (mArrived.WaitUntil(lock, limit) == std::cv_status::timeout)
      throw std::runtime_error("Waited in vain for " + what);
}

pp::Var Session::WaitFor(const std::string& method, const Filter& filter) {
  MutexLock lock(mMutex);
  // Survives between the calls of the condition, so each wakeup looks only at what is new. That
  // suffices because the history only grows and a taken entry is never freed. It ends on the entry
  // that was found.
  size_t next = 0;
  WaitUntil(lock, method, [&]() NO_THREAD_SAFETY_ANALYSIS {
    for (; next < mHistory.size(); ++next)
      if (!mIsTaken[next] && mHistory[next].method == method &&
          (!filter || filter(mHistory[next].params)))
        return true;
    return false;
  });
  mIsTaken[next] = true;
  return mHistory[next].params;
}

void Session::Forget() {
  MutexLock lock(mMutex);
  mIsTaken.assign(mHistory.size(), true);
}

std::vector<Session::Notification> Session::History() const {
  MutexLock lock(mMutex);
  return mHistory;
}

// History takes the lock, so this can't be called while holding it.
std::vector<pp::Var> Session::Heard(const std::string& method) const {
  std::vector<pp::Var> found;
  for (const Notification& each : History())
    if (each.method == method) found.push_back(each.params);
  return found;
}

// ---- requests

int Session::Send(const std::string& method, const pp::VarDictionary& params) {
  // Through text, as from the application: the caller keeps its own, and 2.0 becomes an integer.
  pp::VarDictionary sent = Json("$", params);
  // A request that names another experiment keeps that name.
  if (!sent.HasKey("experimentId")) sent.Set("experimentId", mExperimentId);
  pp::VarDictionary message =
      Json(R"({"jsonrpc": "2.0", "id": $, "method": $})", ++mLastRequest, method);
  message.Set("params", sent);
  mInstance->HandleMessage(message);
  return mLastRequest;
}

pp::VarDictionary Session::WaitForAnswer(const std::string& method,
                                         const pp::VarDictionary& params) {
  const int id = Send(method, params);
  // Locked only after sending, since Receive needs the same mutex to file the answer.
  MutexLock lock(mMutex);
  WaitUntil(lock, "the answer to " + method,
            [&]() NO_THREAD_SAFETY_ANALYSIS { return mAnswers.contains(id); });
  return mAnswers.find(id)->second;
}

pp::Var Session::Call(const std::string& method, const pp::VarDictionary& params) {
  const pp::VarDictionary answer = WaitForAnswer(method, params);
  if (answer.HasKey("error"))
    throw std::runtime_error(method + ": " + At(answer, "error.message").AsString());
  return answer.Get("result");
}

// Puts the code before the text and cuts at " [method:"; if that is missing, find gives npos and
// the whole text stays.
std::string Session::ErrorOf(const std::string& method, const pp::VarDictionary& params) {
  const pp::VarDictionary answer = WaitForAnswer(method, params);
  if (!answer.HasKey("error")) return "";
  const std::string text = At(answer, "error.message").AsString();
  return std::to_string(At(answer, "error.code").AsInt()) + " " +
         text.substr(0, text.find(" [method:"));
}

int Session::CountAnswers(int requestId) const {
  MutexLock lock(mMutex);
  return static_cast<int>(mAnswers.count(requestId));
}

// ---- experiments

int Session::Open(const pp::VarDictionary& params) {
  // The id must be stored before the next calls, because Send adds it to them.
  mExperimentId = At(Call("create-experiment"), "experimentId").AsInt();
  Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  Call("experiment-starting", params);
  return mExperimentId;
}

int Session::Import(const std::string& document, const std::string& format) {
  const pp::Var result = Call(
      "import",
      Json(R"({"path": "saved", "format": $, "content": $, "subset": null})", format, document));
  mExperimentId = At(result, "experimentId").AsInt();
  Call("sw:ignore-added-sensors", R"({"ignoreSensors": false})");
  Call("experiment-restoring");
  return mExperimentId;
}

// The document must be exported while it is open, and Forget comes before Import, so that a later
// WaitFor finds what the new experiment reports. Its id replaces the old one.
int Session::Reopen() {
  const std::string saved = Export();
  Close();
  Forget();
  return Import(saved);
}

std::string Session::Export(const std::string& format) {
  return At(Call("export", Json(R"({"name": "saved", "format": $})", format)), "fileString")
      .AsString();
}

// ---- devices and runs

Session::SimulatedDevice Session::AddSimulated(const std::string& orderCode, int sensors) {
  // The interface is set up once for each session, before its first device.
  if (!std::exchange(mHasSimulator, true)) Call("init-soft2-device-interface");
  // Counts instead of calling WaitFor, so the "sensor-ready" notifications are still there for the
  // test to wait for. With 0 sensors it returns at once.
  const size_t readyBefore = Heard("sensor-ready").size();
  const pp::Var added = Call("add-soft2-device", Json(R"({"orderCode": $})", orderCode));
  const SimulatedDevice device{At(added, "deviceId").AsString(),
                               At(Heard("devmgr:usb-device-added").back(), "id").AsInt()};
  MutexLock lock(mMutex);
  WaitUntil(lock, "the sensors of " + orderCode, [&]() NO_THREAD_SAFETY_ANALYSIS {
    return std::ranges::count(mHistory, "sensor-ready", &Notification::method) >=
           static_cast<int>(readyBefore) + sensors;
  });
  return device;
}

void Session::SetTimes(double delta, double duration, const pp::VarDictionary& more) {
  pp::VarDictionary params = Json(
      R"({"delta": $, "duration": $, "continuous": false, "remoteLogging": false, "units": "s",
          "triggering": $})",
      delta, duration, CollectionTrigger().GetDictionary());
  // Comes last, so that `more` can replace a default, such as "s" by "ms".
  for (const auto& [key, value] : more.Entries()) params.Set(key, value);
  Call("set-collection-params", Json(R"({"mode": "time-based", "params": $})", params));
}

void Session::Collect() {
  Call("start-measurements");
  WaitFor("complete-collection");
  Stop();
}

void Session::Stop() {
  Call("stop-measurements");
  WaitFor("collection-ended");
}

// ---- the table

// With the name and the unit that its group has now.
pp::VarDictionary Session::Describe(const Cells& column) const {
  // A copy through text, as the names set below must not get into the stored description.
  pp::VarDictionary result = Json("$", column.description);
  const auto group = mGroups.find({mExperimentId, result.Get("groupId").AsInt()});
  if (group != mGroups.end())
    for (const char* key : {"name", "units", "base"}) result.Set(key, group->second.Get(key));
  return result;
}

const Session::Cells& Session::FindColumn(const std::string& name) const {
  // Keys sort by experiment and then id, so going backwards meets the highest id of the experiment
  // first.
  for (auto column = mColumns.rbegin(); column != mColumns.rend(); ++column)
    if (column->first.first == mExperimentId &&
        Describe(column->second).Get("name").AsString() == name)
      return column->second;
  throw std::runtime_error("No column " + name);
}

std::vector<std::string> Session::ColumnNames() const {
  // The entry for data set 0 gives rbegin something to return when there are no columns.
  std::map<int, std::vector<std::string>> byDataSet = {{0, {}}};
  MutexLock lock(mMutex);
  for (const auto& [key, column] : mColumns)
    if (key.first == mExperimentId)
      byDataSet[column.description.Get("dataSetId").AsInt()].push_back(
          Describe(column).Get("name").AsString());
  return byDataSet.rbegin()->second;
}

pp::VarDictionary Session::Column(const std::string& name) const {
  MutexLock lock(mMutex);
  return Describe(FindColumn(name));
}

std::vector<double> Session::Values(const std::string& name) const {
  MutexLock lock(mMutex);
  return FindColumn(name).values;
}

std::vector<double> Session::WaitForValues(const std::string& name, size_t rows) {
  MutexLock lock(mMutex);
  // The reference holds while the lock is released in the wait, as a map doesn't move its
  // elements, but the column must not be removed meanwhile. It must exist already: FindColumn
  // throws at once.
  const std::vector<double>& values = FindColumn(name).values;
  WaitUntil(lock, std::to_string(rows) + " rows of " + name,
            [&] { return values.size() >= rows && !std::isnan(values[rows - 1]); });
  return values;
}

std::vector<double> Session::Exported(const std::string& heading) {
  const std::vector<std::string> lines = Split(Export("csv"), '\n');
  const std::vector<std::string> headings = Split(lines[0], ',');
  size_t column = headings.size();
  // Runs to the end without a break, so the last match wins.
  for (size_t i = 0; i < headings.size(); ++i)
    if (headings[i].find(heading) != std::string::npos) column = i;
  if (column == headings.size()) throw std::runtime_error("No " + heading + " in " + lines[0]);

  std::vector<double> values;
  for (size_t row = 1; row < lines.size(); ++row) {
    // Passes over the empty piece after the final line break.
    if (lines[row].empty()) continue;
    const std::string cell = Split(lines[row], ',').at(column);
    // An empty cell becomes NaN, but a word becomes 0, as strtod finds no number in it.
    values.push_back(cell.empty() ? kEmpty : std::strtod(cell.c_str(), nullptr));
  }
  return values;
}

void Session::ParseFormulas() {
  MutexLock lock(mMutex);
  // Works on a copy without the lock, since Call waits for an answer that Receive can file only
  // when the mutex is free.
  const auto groups = mGroups;
  lock.Unlock();
  for (const auto& [key, group] : groups) {
    if (key.first != mExperimentId || !group.Get("calcCustomEqNeedsParsing").AsBool()) continue;
    const std::string formula = group.Get("calcEquationStr").AsString();
    std::string_view rest = formula;
    Call("update-column-group",
         Json(R"({"groupId": $, "properties": {"calcEquation": $, "calcCoefficients": $,
                  "calcCustomEq": {"equStr": $, "parsed": {"expr": $}}}})",
              key.second, group.Get("calcEquation"), group.Get("calcCoefficients"), formula,
              ParseTerm(rest)));
  }
}

}  // namespace qor
