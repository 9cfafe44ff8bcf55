/*
 * Builds the catalogue of functions that formulas call by name, and answers look-ups in it. A
 * local table pairs the description of each function with a maker; PopulateInitialFunctionList()
 * parses the argument text, runs the maker and hands the finished object to AddFunction(), which
 * files it under its lower-case identifier. The helpers above the table turn a plain C function, a
 * class or a pointer to a result field into one common maker type, so that rows of very different
 * kinds share one layout. The constructor fills the list before SharedInstance() gives out its
 * first reference, and callers of SharedInstance() get it as const. LookupFunction() and
 * AllFunctions() hand out objects that the database goes on owning.
 */
#include "src/functions/Database.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "src/functions/AnalysisFunctions.h"
#include "src/functions/AuxiliaryFunctions.h"
#include "src/functions/BloodPressureFunctions.h"
#include "src/functions/CalculusFunctions.h"
#include "src/functions/DigitalFilter.h"
#include "src/functions/ManipulativeFunctions.h"
#include "src/functions/MathFunctions.h"
#include "src/functions/MiscellaneousFunctions.h"
#include "src/functions/SmoothingFunctions.h"
#include "src/functions/StatisticsFunctions.h"

namespace qor::Functions {
namespace {

using Maker = std::function<std::unique_ptr<FunctionBase>(const FunctionInfo&)>;

// One row of the table in PopulateInitialFunctionList(). The texts are bare pointers, which works
// because the rows point at string literals and at the constant arrays below, both of which last
// as long as the program.
struct Entry {
  // Kept in this spelling for display and sorting; look-up ignores the case of A to Z, so two rows
  // must differ in more than that.
  const char* identifier;
  const char* category;
  // Bits joined with |. They can change a result and not just describe it: Integral scales its X
  // by SecondsPerUnit() only if kSeconds is set.
  unsigned flags;
  // A fixed number for the function, which a class may override with one worked out from the
  // arguments. Derivative does, so its rows hold 0: with a document setting of 7 points and no
  // third argument, secondDerivative comes to 7 / 2 = 3, times order 2, which is 6. In the table
  // -1 goes together with kZeroCell: rows with the one have the other.
  int32_t dependentCells;
  // Called once for the row, with a FunctionInfo made from the other fields.
  Maker make;
  // Names separated by spaces, in the order in which the function's code indexes them: Derivative
  // reads Y as arguments[0] and X as arguments[1], so swapping the words here would mislabel them.
  const char* arguments;
};

// Arguments as the table writes them: "X" is a column, "#n" a number, "*x" either; "#n?" may be
// left out.
std::vector<ArgumentDescription> ReadArguments(const char* text) {
  // Stays empty for an empty text, as for rowNumber, which takes no arguments.
  std::vector<ArgumentDescription> arguments;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    // The type starts as a column, the one kind without a prefix; the two tests below change it
    // when they find a prefix.
    ArgumentDescription argument{"", word.back() == '?', ArgType::kColumn};
    // The question mark has to go before the name is taken, or it would become part of it. A word
    // needs at least one character besides it, since front() is read next.
    if (argument.isOptional) word.pop_back();
    if (word.front() == '#') argument.type = ArgType::kScalar;
    if (word.front() == '*') argument.type = ArgType::kAny;
    // Drops the prefix if there was one. "#cutoff" gives the scalar "cutoff", "#t?" the optional
    // scalar "t", and "X" stays whole.
    argument.name = word.substr(argument.type == ArgType::kColumn ? 0 : 1);
    arguments.push_back(std::move(argument));
  }
  return arguments;
}

// A class of its own; further values go to its constructor.
template <class Function, auto... values>
std::unique_ptr<FunctionBase> Make(const FunctionInfo& info) {
  // The values are template arguments, so each use is an ordinary function with nothing to
  // capture, and its address converts to a Maker. Make<Derivative, 2> calls Derivative(info, 2),
  // Make<Rate, 60> calls Rate(info, 60), and Make<Integral> passes the info alone.
  return std::make_unique<Function>(info, values...);
}

// A formula of numbers, applied row by row.
template <class... Numbers>
Maker Formula(double (*formula)(Numbers...)) {
  // The parameter list is deduced from the C function, so that formulas of one, two or three
  // numbers go through the same helper. Those parameters and the argument text of the row are two
  // separate lists that nothing in this table compares: whoever changes one must change the other.
  return
      [formula](const FunctionInfo& info) { return std::make_unique<MathFunction>(info, formula); };
}

// A formula that makes one number of a whole column.
Maker Summary(ColumnSummary::Formula formula) {
  // For max, min, mean, median and stddev. Compare max with max2 in the table: Summary(Max) takes
  // a single column, while Formula(Larger) takes a pair of values and works row by row.
  return [formula](const FunctionInfo& info) {
    return std::make_unique<ColumnSummary>(info, formula);
  };
}

// The four values go to StateToState in the order of the parameters, so the two bools at the front
// are easily swapped unnoticed. DEBlockToUnblock and DEBlockToBlock differ only in secondState,
// and DEPLGateTime is DEBlockToUnblock with firstOnly set. DEPendulumPeriod and DEPLTimeOfFlight
// have the same four values and differ in name alone.
Maker GateTime(bool firstState, bool secondState, size_t skipCount, bool firstOnly) {
  // Captures copies, because the maker runs after GateTime() has returned and its parameters are
  // gone.
  return [=](const FunctionInfo& info) {
    return std::make_unique<GateTimeFunc>(
        info, StateToState{firstState, secondState, skipCount, firstOnly});
  };
}

using BP = BPCacheEntry;

// The type of the field picks between this overload and the next: a pointer to a double makes a
// function that gives one number, a pointer to a vector one that gives a series. A new field of
// BPCacheEntry of either type therefore needs only a new row in the table.
Maker BloodPressure(double BP::*number) {
  return [number](const FunctionInfo& info) {
    return std::make_unique<BloodPressureFunc>(info, number);
  };
}

// For oscillations and oscillatoryPeaks. The pointer names a field and not an object, so it can be
// stored now and applied later to whichever entry the analysis returns.
Maker BloodPressure(std::vector<double> BP::*series) {
  return [series](const FunctionInfo& info) {
    return std::make_unique<OscillationsFunc>(info, series);
  };
}

// The filters share one class, and the type is all that tells it which one it is; their rows
// differ in arguments too, with one cutoff for low and high pass and two for the band filters.
Maker Filter(FilterType type) {
  return [type](const FunctionInfo& info) { return std::make_unique<DigitalFilter>(info, type); };
}

// Shared by the four pass and stop filters. timeDecayFilter isn't among them: its row has
// kOwnResults alone.
constexpr unsigned kFilter = kNeighbours | kOwnResults | kRunning;
// Common to all blood pressure rows. Those that give a number add kZeroCell, those that give a
// series add kOwnResults.
constexpr unsigned kPressure = kEndOfCollection | kSeconds;
// For the rows made by GateTime(), which are all hidden.
constexpr unsigned kGate = kHidden | kOwnResults | kRunning;

// The category names are also the first sort key of AllFunctions(), so renaming one moves its
// whole group in that list.
constexpr char kTrigonometric[] = "Trigonometric";
constexpr char kMath[] = "Math";
constexpr char kCalculus[] = "Calculus";
constexpr char kUtility[] = "Utility";
constexpr char kDigitalFiltering[] = "Digital Filtering";
constexpr char kMiscellaneous[] = "Miscellaneous";
constexpr char kAnalysis[] = "Analysis";
constexpr char kStatistics[] = "Statistics";
constexpr char kSmoothing[] = "Smoothing";
constexpr char kManipulative[] = "Manipulative";
constexpr char kBloodpressure[] = "Bloodpressure";
constexpr char kAuxiliary[] = "Auxiliary";

}  // namespace

const Database& Database::SharedInstance() {
  // The language has one thread run this initialisation while others that arrive wait for it.
  // Since the static is a pointer and nothing deletes the object, no destructor runs at exit and
  // references to functions stay valid until then. The constructors of the functions run inside
  // this line, so none of them may call SharedInstance(): entering the initialisation again from
  // the same thread is undefined.
  static const Database* const database = new Database();  // usable while the process ends
  return *database;
}

Database::Database() {
  PopulateInitialFunctionList();
}

// The table and its makers last for this call only; what remains are the function objects. Some
// rows share a class and differ just in their description: integral and energy are both Integral,
// and kSeconds on energy is what brings its times to seconds. The order of the rows matters
// neither to look-up nor to AllFunctions(), except that of two identifiers which are equal but for
// case the later one wins.
void Database::PopulateInitialFunctionList() {
  // identifier, category, flags, dependent cells, what computes it, arguments
  // clang-format off
  const Entry entries[] = {
    {"acos",                      kTrigonometric,    0,                              0,  Formula(::acos),                          "*arg1"},
    {"asin",                      kTrigonometric,    0,                              0,  Formula(::asin),                          "*arg1"},
    {"atan",                      kTrigonometric,    0,                              0,  Formula(::atan),                          "*arg1"},
    {"atan2",                     kTrigonometric,    0,                              0,  Formula(::atan2),                         "*arg1 *arg2"},
    {"cos",                       kTrigonometric,    0,                              0,  Formula(::cos),                           "*arg1"},
    {"sin",                       kTrigonometric,    0,                              0,  Formula(::sin),                           "*arg1"},
    {"tan",                       kTrigonometric,    0,                              0,  Formula(::tan),                           "*arg1"},
    {"acosh",                     kTrigonometric,    0,                              0,  Formula(::acosh),                         "*arg1"},
    {"asinh",                     kTrigonometric,    0,                              0,  Formula(::asinh),                         "*arg1"},
    {"atanh",                     kTrigonometric,    0,                              0,  Formula(::atanh),                         "*arg1"},
    {"cosh",                      kTrigonometric,    0,                              0,  Formula(::cosh),                          "*arg1"},
    {"sinh",                      kTrigonometric,    0,                              0,  Formula(::sinh),                          "*arg1"},
    {"tanh",                      kTrigonometric,    0,                              0,  Formula(::tanh),                          "*arg1"},
    {"exp",                       kMath,             0,                              0,  Formula(::exp),                           "*arg1"},
    {"exp2",                      kMath,             0,                              0,  Formula(::exp2),                          "*arg1"},
    {"expm1",                     kMath,             0,                              0,  Formula(::expm1),                         "*arg1"},
    {"ln",                        kMath,             0,                              0,  Formula(NaturalLogarithm),                "*arg1"},
    {"log",                       kMath,             0,                              0,  Formula(DecimalLogarithm),                "*arg1"},
    {"log2",                      kMath,             0,                              0,  Formula(::log2),                          "*arg1"},
    {"log1p",                     kMath,             0,                              0,  Formula(::log1p),                         "*arg1"},
    {"logb",                      kMath,             0,                              0,  Formula(::logb),                          "*arg1"},
    {"abs",                       kMath,             0,                              0,  Formula(::fabs),                          "*arg1"},
    {"cbrt",                      kMath,             0,                              0,  Formula(::cbrt),                          "*arg1"},
    {"hypot",                     kMath,             0,                              0,  Formula(::hypot),                         "*arg1 *arg2"},
    {"pow",                       kMath,             0,                              0,  Formula(::pow),                           "*arg1 *arg2"},
    {"sqrt",                      kMath,             0,                              0,  Formula(::sqrt),                          "*arg1"},
    {"erf",                       kMath,             0,                              0,  Formula(::erf),                           "*arg1"},
    {"erfc",                      kMath,             0,                              0,  Formula(::erfc),                          "*arg1"},
    {"ceiling",                   kMath,             0,                              0,  Formula(::ceil),                          "*arg1"},
    {"floor",                     kMath,             0,                              0,  Formula(::floor),                         "*arg1"},
    {"round",                     kMath,             0,                              0,  Formula(::round),                         "*arg1"},
    {"trunc",                     kMath,             0,                              0,  Formula(::trunc),                         "*arg1"},
    {"mod",                       kMath,             0,                              0,  Formula(::fmod),                          "*arg1 *arg2"},
    {"remainder",                 kMath,             0,                              0,  Formula(::remainder),                     "*arg1 *arg2"},
    {"copysign",                  kMath,             0,                              0,  Formula(::copysign),                      "*arg1 *arg2"},
    {"nextafter",                 kMath,             0,                              0,  Formula(::nextafter),                     "*arg1 *arg2"},
    {"dim",                       kMath,             0,                              0,  Formula(::fdim),                          "*arg1 *arg2"},
    {"firstDerivative",           kCalculus,         kNeighbours,                    0,  Make<Derivative, 1>,                      "Y X #numberOfPoints?"},
    {"secondDerivative",          kCalculus,         kNeighbours,                    0,  Make<Derivative, 2>,                      "Y X #numberOfPoints?"},
    {"integral",                  kCalculus,         kRunning,                       0,  Make<Integral>,                           "Y X"},
    {"rowNumber",                 kUtility,          kDeepEval,                      0,  Make<Indexer>,                            ""},
    {"lowPassFilter",             kDigitalFiltering, kFilter,                        2,  Filter(FilterType::kLowPass),             "Y X #bandPassRipple #cutoff"},
    {"bandPassFilter",            kDigitalFiltering, kFilter,                        4,  Filter(FilterType::kBandPass),            "Y X #bandPassRipple #lowCutoff #highCutoff"},
    {"highPassFilter",            kDigitalFiltering, kFilter,                        2,  Filter(FilterType::kHighPass),            "Y X #bandPassRipple #cutoff"},
    {"bandStopFilter",            kDigitalFiltering, kFilter,                        4,  Filter(FilterType::kBandStop),            "Y X #bandPassRipple #lowCutoff #highCutoff"},
    {"timeDecayFilter",           kDigitalFiltering, kOwnResults,                    -2, Filter(FilterType::kTimeDecay),           "Y X #timeDecay"},
    {"delta",                     kMiscellaneous,    kRunning,                       0,  Make<Delta>,                              "X"},
    {"rate",                      kMiscellaneous,    kOwnResults,                    -3, Make<Rate, 1>,                            "Y X #t? #m1? #m2? #n? #dt?"},
    {"beatsPerMinute",            kMiscellaneous,    kOwnResults | kSeconds,         -3, Make<Rate, 60>,                           "Y X #t? #m1? #m2? #n? #dt?"},
    {"analysis",                  kAnalysis,         kMultiDataset | kOwnRows,       0,  Make<Analysis>,                           "X #startRow #endRow"},
    {"dataSets",                  kAnalysis,         kDatasetIds | kOwnRows,         0,  Make<DataSets>,                           "X #startRow? #endRow?"},
    {"rms",                       kStatistics,       kRunning,                       0,  Make<Rms>,                                "X"},
    {"randReal",                  kStatistics,       kDeepEval,                      0,  Make<RandReal>,                           "#min #max *count?"},
    {"randInt",                   kStatistics,       kDeepEval,                      0,  Make<RandInt>,                            "#min #max *count?"},
    {"max",                       kStatistics,       kZeroCell,                      -1, Summary(Max),                             "X"},
    {"max2",                      kStatistics,       0,                              0,  Formula(Larger),                          "X *Y"},
    {"min",                       kStatistics,       kZeroCell,                      -1, Summary(Min),                             "X"},
    {"min2",                      kStatistics,       0,                              0,  Formula(Smaller),                         "X *Y"},
    {"mean",                      kStatistics,       kZeroCell,                      -1, Summary(Mean),                            "X"},
    {"median",                    kStatistics,       kZeroCell,                      -1, Summary(Median),                          "X"},
    {"stddev",                    kStatistics,       kZeroCell,                      -1, Summary(StdDev),                          "X"},
    {"numRows",                   kStatistics,       kZeroCell,                      -1, Make<NumRows>,                            "X"},
    {"smoothAve",                 kSmoothing,        0,                              0,  Make<SmoothAve>,                          "X"},
    {"smoothSG",                  kSmoothing,        kHidden,                        0,  Make<SmoothAve>,                          "X Y"},
    {"value",                     kManipulative,     0,                              0,  Make<ValueFunc>,                          "#offset X"},
    {"constant",                  kManipulative,     kDeepEval | kRunning,           0,  Make<ConstantFunc>,                       "#constant *count"},
    {"integer",                   kManipulative,     kDeepEval,                      0,  Make<IntegerFunc>,                        "*X"},
    {"sum",                       kManipulative,     kDeepEval,                      -2, Make<SumFunc>,                            "*X"},
    {"subset",                    kManipulative,     0,                              -2, Make<SubsetFunc>,                         "X #start #step"},
    {"collapse",                  kManipulative,     kDeepEval,                      -3, Make<CollapseFunc>,                       "*X"},
    {"collapseIndirect",          kManipulative,     kDeepEval,                      -3, Make<CollapseIndirectFunc>,               "X Y"},
    {"step",                      kManipulative,     kDeepEval | kRunning,           0,  Make<StepFunc>,                           "#start #increment *count #firstRow #skip"},
    {"stepColumnBased",           kManipulative,     kDeepEval | kRunning,           0,  Make<StepColumnBasedFunc>,                "X #start #increment #firstRow #skip"},
    {"interpolate",               kManipulative,     0,                              -3, Make<InterpolateFunc>,                    "X Y"},
    {"systolic",                  kBloodpressure,    kPressure | kZeroCell,          -1, BloodPressure(&BP::systolic),             "Pressure Time"},
    {"diastolic",                 kBloodpressure,    kPressure | kZeroCell,          -1, BloodPressure(&BP::diastolic),            "Pressure Time"},
    {"meanArterialPressure",      kBloodpressure,    kPressure | kZeroCell,          -1, BloodPressure(&BP::meanArterialPressure), "Pressure Time"},
    {"pulse",                     kBloodpressure,    kPressure | kZeroCell,          -1, BloodPressure(&BP::pulse),                "Pressure Time"},
    {"oscillations",              kBloodpressure,    kPressure | kOwnResults,        -3, BloodPressure(&BP::oscillations),         "Pressure Time"},
    {"oscillatoryPeaks",          kBloodpressure,    kPressure | kOwnResults,        -3, BloodPressure(&BP::peaks),                "Pressure Time"},
    {"log100divX",                kAuxiliary,        kHidden,                        0,  Formula(Log100DivX),                      "X"},
    {"firstDerivativeTimeShift",  kAuxiliary,        kHidden | kNeighbours,          1,  Make<DerivativeTimeShift, 1>,             "Y X"},
    {"secondDerivativeTimeShift", kAuxiliary,        kHidden | kNeighbours,          1,  Make<DerivativeTimeShift, 2>,             "Y X"},
    {"resistance",                kAuxiliary,        kHidden,                        0,  Formula(Resistance),                      "Y X"},
    {"power",                     kAuxiliary,        kHidden,                        0,  Formula(Power),                           "Y X"},
    {"energy",                    kAuxiliary,        kHidden | kRunning | kSeconds,  0,  Make<Integral>,                           "Y X"},
    {"DEVelocity",                kAuxiliary,        kHidden,                        0,  Formula(DEVelocity),                      "X #factor"},
    {"DEBlockToUnblock",          kAuxiliary,        kGate,                          0,  GateTime(true, false, 0, false),          "X G1 G2"},
    {"DEBlockToBlock",            kAuxiliary,        kGate,                          0,  GateTime(true, true, 0, false),           "X G1 G2"},
    {"DEPLGateTime",              kAuxiliary,        kGate,                          0,  GateTime(true, false, 0, true),           "X G1 G2"},
    {"DEPLPulseTime",             kAuxiliary,        kGate,                          0,  GateTime(true, true, 0, true),            "X G1 G2"},
    {"DEPendulumPeriod",          kAuxiliary,        kGate,                          0,  GateTime(true, true, 1, false),           "X G1 G2"},
    {"DEPLTimeOfFlight",          kAuxiliary,        kGate,                          0,  GateTime(true, true, 1, false),           "X G1 G2"},
    {"polarRadius",               kAuxiliary,        kHidden,                        0,  Formula(PolarRadius),                     "X Y"},
    {"polarTheta",                kAuxiliary,        kHidden,                        0,  Formula(PolarTheta),                      "X Y"},
    {"sqrtXXaddYYaddZZ",          kAuxiliary,        kHidden,                        0,  Formula(SqrtXXaddYYaddZZ),                "X Y Z"},
  };
  // clang-format on
  for (const Entry& entry : entries) {
    // The order of the fields differs from that in Entry: the arguments come third here and last
    // there. The description is a temporary that is gone after this statement, so a function has
    // to copy what it keeps of it and must not hold on to the reference that its maker received.
    AddFunction(entry.make({entry.identifier, entry.category, ReadArguments(entry.arguments),
                            entry.flags, entry.dependentCells}));
  }
}

// Takes ownership; the pointer must not be null, since its identifier is read at once.
// "DEPLGateTime" is filed as "deplgatetime", while the object keeps its own spelling.
void Database::AddFunction(std::unique_ptr<FunctionBase> function) {
  std::string key = ToLower(function->Identifier());
  // Replaces and destroys a function that already has this key, which would leave earlier
  // references to it dangling.
  mFunctions[std::move(key)] = std::move(function);
}

// Finds a function whatever the case of its name: "SQRT" and "sqrt" give the same object. The
// reference belongs to the database, so callers must not delete what it refers to.
const FunctionBase& Database::LookupFunction(const std::string& name) const {
  const auto found = mFunctions.find(ToLower(name));
  // An unknown name is an exception and not an empty result, so callers needn't test what they
  // get. The message has the name as the caller wrote it, because only the search used the
  // lower-case copy.
  if (found == mFunctions.end())
    throw Error({"could not find function: " + name, "function-not-found"});
  return *found->second;
}

// Gives every function, including those marked kHidden; a caller that shows the list to users has
// to leave these out itself. The vector is the caller's own, the objects that it points to are
// not.
std::vector<const FunctionBase*> Database::AllFunctions() const {
  std::vector<const FunctionBase*> functions;
  for (const auto& [name, function] : mFunctions) functions.push_back(function.get());
  std::sort(functions.begin(), functions.end(), [](const FunctionBase* a, const FunctionBase* b) {
    // Greater-than makes the order descending: with the table above, "Utility/rowNumber" comes
    // first and "Analysis/analysis" last. The comparison goes by character code, in which capitals
    // are below small letters, so within Auxiliary the names that start with "DE" follow all the
    // others. Identifiers are unique, so there are no ties whose order std::sort could leave open.
    return a->Category() + "/" + a->Identifier() > b->Category() + "/" + b->Identifier();
  });
  return functions;
}

// Makes the keys for both AddFunction() and LookupFunction(); the two must go on using the same
// conversion, or names that are stored could no longer be found.
std::string ToLower(const std::string& text) {
  std::string lower = text;
  for (char& c : lower) {
    // Changes only the letters A to Z, whatever the locale, which std::tolower would depend on.
    // 'D' is 68, and 68 - 65 + 97 = 100 is 'd'. Digits and the bytes of UTF-8 characters beyond
    // ASCII fall outside the range and pass unchanged, so an accented capital doesn't match its
    // small letter.
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return lower;
}

}  // namespace qor::Functions
