#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/host/Var.h"

namespace qor {
class DataCollectionController;
class DataWorld;
class Experiment;
class Udm;
}  // namespace qor

// How the client's methods on experiments are written: a function that does the work, and a row
// with the method's name, what it does before "init", and its parameters, in the function's order.
//
//   pp::Var StrikeRows(const InExperiment& in, int dataSetId, int row, int count, bool strike) {
//     return DoneOr(in.dataWorld.StrikeRows(dataSetId, strike, row, count),
//                   "Failed to strike rows");
//   }
//   ...
//   {"strike-rows", BeforeInit::kWorks,
//    Takes(Integer("dataSetId"), Integer("row"), Integer("count"), Boolean("strikethrough")),
//    StrikeRows},
//
// The parameters are read on the host's thread; one that can't be read refuses the request, and the
// log says which and why. The function runs on the data-collection loop with values of its own. An
// exception that leaves it is answered as an error with its text.
//
// One that has to wait for a device doesn't keep the loop: it takes a Reply before everything else,
// returns nothing, and has the reply called when it knows.
namespace remote {

// Answers a request with a result, or with what ErrorVar returns. To be called once, on any thread.
using Reply = std::function<void(const pp::Var& result)>;

// ---- reading parameters

// Which values a parameter accepts. They differ from key to key, and callers rely on it.
enum class Strength {
  kSameType,  // no conversion: for an integer only what is held as a 32-bit integer
  kNumbers,   // also numbers with a fraction, which is cut off where an integer is wanted
  kAnything,  // a value of another type reads as 0, false or ""
};

// Reads the value of one key.
template <class T>
class Parameter {
 public:
  using Accepts = bool (pp::Var::*)() const;

  // `expected` says in words what `accepts` does. Without `accepts` any value will do.
  Parameter(const char* key, const char* expected, Accepts accepts)
      : mKey(key), mExpected(expected), mAccepts(accepts) {}

  // What is read instead of a missing value, or of one that isn't accepted.
  Parameter Or(T fallback) && {
    mFallback = std::move(fallback);
    return std::move(*this);
  }
  Parameter AtLeast(T minimum) && {
    mMinimum = std::move(minimum);
    return std::move(*this);
  }
  // Nor 0, which is nothing's id.
  Parameter NotEmpty() && {
    mNotEmpty = true;
    return std::move(*this);
  }

  // Throws RefusedParameters when there is no such key, or a value that isn't accepted.
  T operator()(const pp::VarDictionary& params) const {
    if (std::optional<T> value = Find(params)) return *std::move(value);
    std::string text = std::string("\"") + mKey + "\" must be " + mExpected;
    if constexpr (std::is_arithmetic_v<T>)
      if (mMinimum) text += ", at least " + std::to_string(*mMinimum);
    if (mNotEmpty) text += std::is_arithmetic_v<T> ? ", not 0" : ", not empty";
    throw RefusedParameters(text);
  }

  // For readers that can do without.
  std::optional<T> Find(const pp::VarDictionary& params) const {
    std::optional<T> value = mFallback;
    const auto entry = params.Entries().find(mKey);
    if (entry != params.Entries().end() && (!mAccepts || (entry->second.*mAccepts)()))
      value = Convert(entry->second);
    if constexpr (std::totally_ordered<T>) {
      if (value && mNotEmpty && *value == T()) return {};
      if (value && mMinimum && *value < *mMinimum) return {};
    }
    return value;
  }

 private:
  static T Convert(const pp::Var& value) {
    if constexpr (std::is_same_v<T, int>)
      return value.AsInt();
    else if constexpr (std::is_same_v<T, double>)
      return value.AsDouble();
    else if constexpr (std::is_same_v<T, bool>)
      return value.AsBool();
    else if constexpr (std::is_same_v<T, std::string>)
      return value.AsString();
    else
      return T(value);
  }

  const char* mKey;
  const char* mExpected;
  Accepts mAccepts;
  std::optional<T> mFallback;
  std::optional<T> mMinimum;
  bool mNotEmpty = false;
};

Parameter<int> Integer(const char* key, Strength strength = Strength::kSameType);
Parameter<double> Number(const char* key, Strength strength = Strength::kNumbers);
Parameter<bool> Boolean(const char* key, Strength strength = Strength::kSameType);
Parameter<std::string> Text(const char* key, Strength strength = Strength::kSameType);
inline Parameter<pp::VarArray> Array(const char* key) {
  return {key, "an array", &pp::Var::is_array};
}
inline Parameter<pp::VarDictionary> Dictionary(const char* key) {
  return {key, "an object", &pp::Var::is_dictionary};
}
// A value of any type, as it came.
inline Parameter<pp::Var> Any(const char* key) {
  return {key, "given", nullptr};
}

// All parameters, for functions that hand them on.
inline pp::VarDictionary Everything(const pp::VarDictionary& params) {
  return params;
}

// Reads a record from the value of a key, or from all parameters without one. What the record's
// constructor has against it goes to the log, not to the client.
template <class T>
auto Record(const char* key = nullptr) {
  return [key](const pp::VarDictionary& params) {
    try {
      return T(key ? params.Get(key) : pp::Var(params));
    } catch (const std::invalid_argument& error) {
      throw RefusedParameters(error.what());
    }
  };
}

// A method's first parameter, with a line for the log before it is read.
template <class Reader>
auto Logged(const char* line, Reader reader) {
  return [line, reader](const pp::VarDictionary& params) {
    qor::Log("%s", line);
    return reader(params);
  };
}

// A parameter with a reason of its own for the log when it can't be read.
template <class T>
auto OrLog(Parameter<T> parameter, const char* reason) {
  return [parameter, reason](const pp::VarDictionary& params) {
    if (auto value = parameter.Find(params)) return *std::move(value);
    throw RefusedParameters(reason);
  };
}

// Clients of old sent "position" with new and changed columns. It has no meaning any more.
void WarnOfPosition(const pp::VarDictionary& params, const char* method);

// A method's parameters. Beside the readers above, any function of the request's dictionary will
// do, such as one that reads a record; it throws RefusedParameters for what it misses. An
// invalid_argument that leaves it refuses the request with its text.
template <class... Readers>
std::tuple<Readers...> Takes(Readers... readers) {
  return {std::move(readers)...};
}

// ---- working and answering

// What work in an experiment may use while it runs.
struct InExperiment {
  explicit InExperiment(std::shared_ptr<qor::Experiment> experiment);

  // For work that can do nothing without the controller: once the experiment has closed, this
  // throws, and the request is answered with "DataCollectionController not setup.".
  qor::DataCollectionController& Controller() const;

  const std::shared_ptr<qor::Experiment> experiment;
  // Null as soon as the experiment closes. Work that needs it then answers its own error.
  const std::shared_ptr<qor::DataCollectionController> controller;
  qor::DataWorld& dataWorld;
  qor::Udm& udm;
};

// An id as the messages show it where a negative one was never expected.
inline std::string UnsignedText(int id) {
  return std::to_string(static_cast<uint32_t>(id));
}

// Null, which is what a command answers, or the error -32000 when it wasn't done.
pp::Var DoneOr(bool done, const std::string& error);
// The same for those who are told later.
inline std::function<void(bool done)> ReplyDoneOr(const Reply& reply, const std::string& error) {
  return [reply, error](bool done) { reply(DoneOr(done, error)); };
}

// Does the work, and makes an error answer of whatever leaves it. Methods are called this way; who
// goes on elsewhere uses it there.
void Guard(const Reply& reply, const std::function<void()>& work);
// The same for work that has to wait: does it on this loop as soon as `isTime`. That is asked ten
// times a second, and the loop does other work in between.
void GuardWhen(const Reply& reply, const std::function<bool()>& isTime,
               const std::function<void()>& work);

// ---- the table

// What a method does while the module isn't initialised.
enum class BeforeInit {
  kWorks,
  kFails,    // -32001
  kRefuses,  // as if the parameters were wrong
  kIgnores,  // answers null
};

// One row of a topic's table. The function's first argument is an `InExperiment` when the method
// works in the experiment that "experimentId" names; a `Reply` comes before that. One that takes
// nothing at all doesn't mind what "params" is. Functions return a pp::Var, or nothing to answer
// null.
class Method {
 public:
  using Work = std::function<void(const Reply&)>;

  template <class... Readers, class Function>
  Method(const char* name, BeforeInit beforeInit, std::tuple<Readers...> parameters,
         Function function)
      : mName(name),
        mBeforeInit(beforeInit),
        mInExperiment(kInExperiment<Function, Readers...>),
        mTakesNothing(!mInExperiment && sizeof...(Readers) == 0),
        mPrepare([parameters = std::move(parameters), function](
                     const pp::VarDictionary& params, std::shared_ptr<qor::Experiment> experiment) {
          return std::apply(
              [&](const Readers&... readers) {
                return Bind(function, std::move(experiment),
                            std::tuple<Value<Readers>...>{readers(params)...});
              },
              parameters);
        }) {}

  const std::string& Name() const { return mName; }
  BeforeInit WhatBeforeInit() const { return mBeforeInit; }
  bool IsInExperiment() const { return mInExperiment; }
  bool TakesNothing() const { return mTakesNothing; }

  // Reads the parameters, which may refuse them, and returns the work, which throws nothing.
  Work Prepare(const pp::VarDictionary& params, std::shared_ptr<qor::Experiment> experiment) const {
    return mPrepare(params, std::move(experiment));
  }

 private:
  template <class Reader>
  using Value = std::invoke_result_t<Reader, const pp::VarDictionary&>;

  template <class Function, class... Readers>
  static constexpr bool kInExperiment =
      std::is_invocable_v<Function, const InExperiment&, Value<Readers>&...> ||
      std::is_invocable_v<Function, const Reply&, const InExperiment&, Value<Readers>&...>;

  template <class Function, class... Values>
  static Work Bind(const Function& function, std::shared_ptr<qor::Experiment> experiment,
                   std::tuple<Values...> values) {
    return [function, experiment = std::move(experiment),
            values = std::move(values)](const Reply& reply) mutable {
      Guard(reply, [&] {
        std::apply(
            [&](Values&... value) {
              if constexpr (std::is_invocable_v<Function, const InExperiment&, Values&...> ||
                            std::is_invocable_v<Function, const Reply&, const InExperiment&,
                                                Values&...>)
                Call(reply, function, InExperiment(experiment), value...);
              else
                Call(reply, function, value...);
            },
            values);
      });
    };
  }

  template <class Function, class... Arguments>
  static void Call(const Reply& reply, const Function& function, Arguments&&... arguments) {
    if constexpr (std::is_invocable_v<const Function&, const Reply&, Arguments...>) {
      function(reply, std::forward<Arguments>(arguments)...);
    } else if constexpr (std::is_void_v<std::invoke_result_t<const Function&, Arguments...>>) {
      function(std::forward<Arguments>(arguments)...);
      reply(pp::Var::kNull);
    } else {
      reply(function(std::forward<Arguments>(arguments)...));
    }
  }

  std::string mName;
  BeforeInit mBeforeInit;
  bool mInExperiment;
  bool mTakesNothing;
  std::function<Work(const pp::VarDictionary&, std::shared_ptr<qor::Experiment>)> mPrepare;
};

using Methods = std::vector<Method>;

}  // namespace remote
