// Random formulas, random edits: after each batch every column must hold what a plain evaluation
// of all rows gives.

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <sstream>

#include "src/dataworld/SensorStore.h"
#include "src/dataworld/TimeStore.h"
#include "src/devices/Data.h"
#include "tests/dataworld/Model.h"
#include "tests/dataworld/PlainFormula.h"
#include "tests/support/Repetitions.h"
#include "tests/support/Seed.h"

namespace qor {
namespace {

using Node = PlainFormula::Node;
using Rows = PlainFormula::Rows;

// What a function may be given: e any expression, x one without rounding errors (for functions
// that jump), c a column, t the time, g the gate, i 1 to 3, o -3 to 3, p points, r ripple, l and h
// cut-offs, w a window, s a step, m and n thresholds.
struct Template {
  // Handed to PlainFormula::Call as it stands, so both the plain evaluation and the model must
  // know it.
  const char* name;
  // One letter for each argument, in order; an empty string means a call without arguments.
  const char* arguments;
};
constexpr Template kFunctions[] = {{"acos", "x"},
                                   {"asin", "x"},
                                   {"atan", "e"},
                                   {"atan2", "xx"},
                                   {"cos", "x"},
                                   {"sin", "x"},
                                   {"tan", "x"},
                                   {"acosh", "x"},
                                   {"asinh", "e"},
                                   {"atanh", "x"},
                                   {"cosh", "x"},
                                   {"sinh", "x"},
                                   {"tanh", "e"},
                                   {"exp", "x"},
                                   {"exp2", "x"},
                                   {"expm1", "x"},
                                   {"ln", "x"},
                                   {"log", "x"},
                                   {"log2", "x"},
                                   {"log1p", "x"},
                                   {"logb", "x"},
                                   {"abs", "e"},
                                   {"cbrt", "x"},
                                   {"hypot", "ee"},
                                   {"pow", "xi"},
                                   {"sqrt", "x"},
                                   {"erf", "e"},
                                   {"erfc", "x"},
                                   {"ceiling", "x"},
                                   {"floor", "x"},
                                   {"round", "x"},
                                   {"trunc", "x"},
                                   {"mod", "xx"},
                                   {"remainder", "xx"},
                                   {"copysign", "ex"},
                                   {"nextafter", "xx"},
                                   {"dim", "ee"},
                                   {"firstDerivative", "et"},
                                   {"firstDerivative", "ctp"},
                                   {"secondDerivative", "ct"},
                                   {"integral", "ct"},
                                   {"integral", "et"},
                                   {"rowNumber", ""},
                                   {"lowPassFilter", "ctrl"},
                                   {"bandPassFilter", "ctrlh"},
                                   {"highPassFilter", "ctrl"},
                                   {"bandStopFilter", "ctrlh"},
                                   {"timeDecayFilter", "ctw"},
                                   {"delta", "e"},
                                   {"rate", "ctw"},
                                   {"rate", "ct"},
                                   {"beatsPerMinute", "ctwmnis"},
                                   {"rms", "e"},
                                   {"max", "e"},
                                   {"max2", "ee"},
                                   {"min", "e"},
                                   {"min2", "ee"},
                                   {"mean", "e"},
                                   {"median", "e"},
                                   {"stddev", "c"},
                                   {"numRows", "c"},
                                   {"smoothAve", "e"},
                                   {"smoothSG", "ct"},
                                   {"value", "oe"},
                                   {"constant", "ic"},
                                   {"constant", "ii"},
                                   {"integer", "c"},
                                   {"sum", "c"},
                                   {"subset", "cii"},
                                   {"collapse", "c"},
                                   {"collapseIndirect", "cc"},
                                   {"step", "iiiii"},
                                   {"step", "iicii"},
                                   {"stepColumnBased", "ciiii"},
                                   {"interpolate", "ct"},
                                   {"interpolate", "cc"},
                                   {"log100divX", "e"},
                                   {"firstDerivativeTimeShift", "ct"},
                                   {"secondDerivativeTimeShift", "ct"},
                                   {"resistance", "ex"},
                                   {"power", "ee"},
                                   {"energy", "ct"},
                                   {"DEVelocity", "xi"},
                                   {"DEBlockToUnblock", "tgg"},
                                   {"DEBlockToBlock", "tgg"},
                                   {"DEPLGateTime", "tgg"},
                                   {"DEPLPulseTime", "tgg"},
                                   {"DEPendulumPeriod", "tgg"},
                                   {"DEPLTimeOfFlight", "tgg"},
                                   {"polarRadius", "ee"},
                                   {"polarTheta", "xx"},
                                   {"sqrtXXaddYYaddZZ", "eee"}};

// Keeps a model and a plain description of its formulas side by side. Column numbers are positions
// in mStores: 0 is the time, 1 and 2 the sensors, 3 a typed column, 4 the gate, and from
// mBaseColumns on the formulas, so mFormulas[i] belongs to mStores[mBaseColumns + i]. A formula
// reads only columns before its own, which rules out cycles and lets Check go through them once,
// from left to right.
class RandomModel {
 public:
  // The order of creation fixes the column numbers that AnyColumn, ArgumentOf, EvenOut and Change
  // rely on. Time must come first, as Append reads it from the front.
  explicit RandomModel(unsigned seed) : mRandom(seed) {
    mStores.push_back(mModel.dataSet->CreateTimeStore(0.5, kQorUdmTimeUnitSeconds, 0));
    for (const char* name : {"A", "B"}) {
      mSensors.push_back(mModel.MakeSensor(name));
      mStores.push_back(mModel.dataSet->CreateSensorStore(mSensors.back()));
    }
    for (const char* name : {"M", "G"}) mStores.push_back(mModel.AddColumn(name));
    for (int i = 0; i < 12; ++i) Append();
    mBaseColumns = mStores.size();
  }

  void AddFormula() {
    // The next free position, so the new formula may read any of the earlier ones.
    const Node formula = NewFormula(mFormulas.size());
    const auto store = mModel.AddFormula("F", formula->ToExpression(Groups()));
    // On failure this leaves before either list has grown, so the two stay in step.
    ASSERT_TRUE(store) << formula->ToText();
    mFormulas.push_back(formula);
    mStores.push_back(store);
  }

  void ReplaceFormula() {
    const auto position = static_cast<size_t>(Below(static_cast<int>(mFormulas.size())));
    mFormulas[position] = NewFormula(position);
    const auto group = mStores[mBaseColumns + position]->GetGroup();
    // Works on a copy of the parameters, so everything but the expression stays as it was.
    DataGroupParams params = *group->GetParams();
    params.expression = mFormulas[position]->ToExpression(Groups());
    mModel.world.UpdateGroupCalcParams(group->GetGroupId(), params);
  }

  // Goes on in a new data set with copies of all columns.
  void StartNewDataSet() {
    mModel.dataSet = mModel.world.CreateStoreCollection(nullptr, mModel.dataSet.get());
    ASSERT_TRUE(mModel.dataSet);
    for (auto& store : mStores) {
      // The copies are found by the group ids of the old columns. As these ids stay the same, the
      // formulas needn't be built anew.
      store = mModel.dataSet->GetDataStoreByGroupId(store->GetGroupId());
      ASSERT_TRUE(store);
    }
    for (int i = 0; i < 8; ++i) Append();
  }

  // One random edit. Of sixteen draws, six write a cell, three append a row, two measure at an odd
  // time, and the rest change settings, struck rows or the row count.
  void Change() {
    const int rows = static_cast<int>(mModel.dataSet->GetRowCount());
    // Below needs a range of at least one number, hence the special case for no rows.
    const int row = rows ? Below(rows) : 0;
    switch (Below(16)) {
      case 0:
        // An odd number from 3 to 11. It goes into mSettings and the world alike, or the plain
        // evaluation would work with another width than the model.
        mSettings.derivativePoints = 3 + 2 * static_cast<unsigned>(Below(5));
        mModel.world.SetDerivativePoints(mSettings.derivativePoints);
        return;
      case 1:
        mSettings.smoothingPoints = 3 + 2 * static_cast<unsigned>(Below(5));
        mModel.world.SetSmoothingPoints(mSettings.smoothingPoints);
        return;
      case 2:
        // The range may reach past the last row: row can be the last one already.
        return mModel.dataSet->StrikeRows(true, row, 1 + Below(3));
      case 3:
        return mModel.dataSet->StrikeRows(false, row, 1 + Below(5));
      case 4:
      case 5:
        // Gives -0.25, 0.25, 0.75 and so on up to rows + 0.25, while appended times start as
        // multiples of 0.5. Times past the end occur too: after one at 12.25, Append goes on with
        // 12.75, and from then on a draw can hit a time that exists.
        return Measure(0.5 * Below(2 * rows + 2) - 0.25);  // between others, as a rule
      case 6:
        if (Below(2) == 0)
          mModel.world.ForceDataSetRowCount(0, std::max(2, rows - Below(6)), false);
        return;
      case 7:
      case 8:
      case 9:
        return Append();
      default: {
        // 1 to 4: the sensors' cells are overwritten as well as the typed ones, the time never.
        // The gate gets only 0 or 1.
        const size_t column = 1 + static_cast<size_t>(Below(static_cast<int>(mBaseColumns) - 1));
        mModel.Write(mStores[column], row, {column == 4 ? Below(2) : Value()});
      }
    }
  }

  // Compares every calculated column with the plain evaluation.
  void Check() {
    // Must come before Settle, because the cells it writes set off calculations of their own.
    EvenOut();
    mModel.Settle();
    std::vector<Rows> columns;
    // Struck cells are read as empty, the way formulas see them.
    for (size_t i = 0; i < mBaseColumns; ++i) columns.push_back(Read(mStores[i], true));
    for (size_t i = 0; i < mFormulas.size(); ++i) {
      const auto store = std::dynamic_pointer_cast<CalcStore>(mStores[mBaseColumns + i]);
      // Columns holds all that this formula may read. Earlier formulas are there with the model's
      // own results, not the expected ones, so a mistake is reported where it arises and not in
      // its followers.
      Rows expected = mFormulas[i]->Evaluate(columns, mSettings);
      // Such a formula has its one result in the first cell, whereas the plain evaluation gives a
      // value for every row.
      if (store->GetEquation()->ZeroCellOnly())
        std::fill(expected.begin() + 1, expected.end(), kEmpty);
      // Here struck cells keep their values, so they are compared as well.
      const Rows actual = Read(store, false);
      for (size_t row = 0; row < expected.size(); ++row)
        ASSERT_TRUE(IsSame(expected[row], actual[row]))
            << "column " << mBaseColumns + i << " = " << mFormulas[i]->ToText() << ", row " << row
            << " of " << expected.size() << ": " << actual[row] << " instead of " << expected[row]
            << Formulas() << Table(columns, expected, actual);
      // What depends on this column reads its cells, struck ones as empty.
      columns.push_back(Read(store, true));
    }
  }

 private:
  // Depends on the columns before that position only.
  Node NewFormula(size_t position) {
    // Tells Expression how many of the formulas it may refer to.
    mUsableFormulas = position;
    // Draws until a formula fits. A new formula or the last one needs only to read a column. One
    // replaced further ahead may already have readers, and these must not turn into single
    // results, so it has to fill all rows.
    for (;;) {
      const Node formula = Expression(2);
      if (!formula->ReadsColumns()) continue;  // it would know of one row only
      // So would those that follow a column with a single result.
      if (position + 1 >= mFormulas.size()) return formula;
      ExpressionPackage package;
      package.SetExpression(formula->ToExpression(Groups()));
      if (!package.ZeroCellOnly()) return formula;
    }
  }

  // The ids stand in the order of mStores, so a column number in a formula is also the index of
  // its group here.
  std::vector<unsigned> Groups() const {
    std::vector<unsigned> groups;
    for (const auto& store : mStores) groups.push_back(store->GetGroupId());
    return groups;
  }

  // From 0 to end - 1; end must be at least 1. All random choices come through here, so one seed
  // repeats a whole run, as long as compiler and library are the same: the order in which
  // arguments are evaluated is left to the compiler.
  int Below(int end) { return std::uniform_int_distribution<int>(0, end - 1)(mRandom); }
  // One in six is empty; the others are quarters from -10 to 10, which doubles hold exactly.
  double Value() { return Below(6) ? 0.25 * Below(81) - 10 : kEmpty; }
  // Both ends are included.
  Node Small(int from, int to) { return PlainFormula::Number(from + Below(to - from + 1)); }
  // A, B or M. The time and the gate come in only where a function's template asks for them.
  Node AnyColumn() { return PlainFormula::Column(1 + static_cast<size_t>(Below(3))); }

  // Sums and products of quarters: exact, so that functions with jumps agree.
  Node Exact(int depth) {
    // Ends here at depth 0 and otherwise half of the time, with a column in three cases of four.
    // Called with depth 1, it has one operator at most, and a product of two quarters is still an
    // exact number of sixteenths.
    if (depth == 0 || Below(2)) return Below(4) ? AnyColumn() : Small(-3, 5);
    static const char* const kOperators[] = {"+", "-", "*"};
    return PlainFormula::Binary(kOperators[Below(3)], Exact(depth - 1), Exact(depth - 1));
  }

  Node Expression(int depth) {
    if (depth == 0) {
      // Columns that are computed from others.
      if (mUsableFormulas && Below(3) == 0) {
        // Below the limit that NewFormula set, so never the formula itself or a later one.
        const auto other = static_cast<size_t>(Below(static_cast<int>(mUsableFormulas)));
        const auto store = std::dynamic_pointer_cast<CalcStore>(mStores[mBaseColumns + other]);
        // A column with a single result would make its reader a single result too, so a plain
        // column is taken instead.
        if (!store->GetEquation()->ZeroCellOnly())
          return PlainFormula::Column(mBaseColumns + other);
      }
      return AnyColumn();
    }
    switch (Below(9)) {
      case 0:
        // "!" jumps at zero, so its operand must be exact.
        return PlainFormula::Unary(Below(2) ? "-" : "!", Exact(1));
      case 1:
      case 2: {
        static const char* const kOperators[] = {"+", "-", "*"};
        return PlainFormula::Binary(kOperators[Below(3)], Expression(depth - 1),
                                    Expression(depth - 1));
      }
      case 3:
      case 4: {
        static const char* const kOperators[] = {"/", "^", "&&", "||", "xor"};
        // These hang on whether an operand is exactly zero or whole: a leftover of 1e-17 in place
        // of 0 would turn "&&" around or make a huge quotient of a division by zero.
        return PlainFormula::Binary(kOperators[Below(5)], Exact(1), Exact(1));
      }
      default:
        // Four cases of nine end here, so function calls are the most frequent kind of node.
        return Call(kFunctions[Below(std::size(kFunctions))], depth - 1);
    }
  }

  // The depth has been lowered by the caller and limits the e arguments. Starting from 2, a
  // function can stand inside another, but that one gets columns only.
  Node Call(const Template& function, int depth) {
    std::vector<Node> arguments;
    for (const char* kind = function.arguments; *kind; ++kind)
      arguments.push_back(ArgumentOf(*kind, depth));
    return PlainFormula::Call(function.name, std::move(arguments));
  }

  Node ArgumentOf(char kind, int depth) {
    switch (kind) {
      case 'e':
        return Expression(depth);
      case 'x':
        return Exact(1);
      case 'c':
        return AnyColumn();
      case 't':
        // Columns 0 and 4 are the time and the gate by the order in which the constructor made
        // them.
        return PlainFormula::Column(0);
      case 'g':
        return PlainFormula::Column(4);
      case 'o':
        return Small(-3, 3);
      case 'p':
        return Small(3, 9);
      case 'r':
        return PlainFormula::Number(Below(2) ? 0 : 5);
      case 'l':
        // Lower than the 0.3 of h, so a band always has its limits in the right order.
        return PlainFormula::Number(0.1);
      case 'h':
        return PlainFormula::Number(0.3);
      case 'w':
        // As wide as five of the regular steps of 0.5.
        return PlainFormula::Number(2.5);
      case 'm':
        return PlainFormula::Number(70);  // per cent
      case 'n':
        return PlainFormula::Number(0.3);
      case 's':
        return PlainFormula::Number(1.0);
      default:
        // This is where i arrives.
        return Small(1, 3);
    }
  }

  // Each sensor gets its own value, possibly an empty one, for the same time.
  void Measure(double time) {
    for (const auto& sensor : mSensors) {
      auto data = std::make_shared<Data>();
      data->kind = Data::kCalibrated;
      data->time = time;
      data->calibratedValue = Value();
      mModel.dataSet->AddSensorTimedData(sensor, data);
    }
  }

  void Append() {
    // Makes the first measurement fall on 0 when the time column is empty; otherwise the next one
    // follows the last time by 0.5.
    double last = -0.5;
    const auto& time = mStores.front();
    if (time->GetCount()) time->GetValue(static_cast<int>(time->GetCount()) - 1, last);
    Measure(last + 0.5);
  }

  // Typed columns don't grow with measurements.
  void EvenOut() {
    const int rows = static_cast<int>(mModel.dataSet->GetRowCount());
    for (const size_t column : {3, 4})
      for (int row = static_cast<int>(mStores[column]->GetCount()); row < rows; ++row)
        mModel.Write(mStores[column], row, {column == 4 ? Below(2) : Value()});
  }

  Rows Read(const std::shared_ptr<DataStore>& store, bool skipStruck) const {
    // As long as the data set, not the column, so that all columns can be compared row by row.
    Rows rows(mModel.dataSet->GetRowCount());
    store->ReadValues(0, rows, skipStruck);
    return rows;
  }

  // Everything that a failure needs to be understood.
  std::string Formulas() const {
    std::string text;
    for (size_t i = 0; i < mFormulas.size(); ++i)
      text += "\n#" + std::to_string(mBaseColumns + i) + " = " + mFormulas[i]->ToText();
    return text;
  }
  static std::string Table(const std::vector<Rows>& columns, const Rows& expected,
                           const Rows& actual) {
    std::ostringstream text;
    for (size_t i = 0; i < columns.size(); ++i) text << "\n#" << i << ":" << Line(columns[i]);
    text << "\nexpected:" << Line(expected) << "\nactual:  " << Line(actual);
    return text.str();
  }
  static std::string Line(const Rows& rows) {
    std::ostringstream text;
    for (const double value : rows) text << " " << value;
    return text.str();
  }

  static bool IsSame(double a, double b) {
    // What becomes of an infinity hangs on the order of the steps.
    if (!std::isfinite(a) || !std::isfinite(b)) return !std::isfinite(a) && !std::isfinite(b);
    // The tolerance is absolute up to 1 and relative above: 1e-8 for a value of 0.5, but 1e-5 for
    // one of 1000.
    return std::abs(a - b) <= 1e-8 * std::max({1.0, std::abs(a), std::abs(b)});
  }

  Model mModel;
  std::mt19937 mRandom;
  std::vector<std::shared_ptr<Sensor>> mSensors;
  std::vector<std::shared_ptr<DataStore>> mStores;  // columns, then one for each formula
  std::vector<Node> mFormulas;
  // Set by NewFormula for each formula it draws, read by Expression.
  size_t mUsableFormulas = 0;
  // The plain evaluation's copy of the world's settings. Until the first change both sides use
  // their defaults, which have to agree.
  PlainFormula::Settings mSettings;
  // Stays at its value from the end of the constructor; formulas are counted from here.
  size_t mBaseColumns = 0;
};

// Each round has a model and a seed of its own. The trace names that seed, so a failing round can
// be repeated as the first one by starting from it.
TEST(ModelRandom, ColumnsEqualAPlainEvaluation) {
  const auto count = static_cast<unsigned>(Repetitions(150, 20000));
  const unsigned seed = Seed();
  for (unsigned round = 0; round < count; ++round) {
    SCOPED_TRACE("seed " + std::to_string(seed + round));
    RandomModel model(seed + round);
    // With five base columns, these become columns 5 to 10.
    for (int i = 0; i < 6; ++i) model.AddFormula();
    for (int batch = 0; batch < 12; ++batch) {
      SCOPED_TRACE("batch " + std::to_string(batch));
      model.Check();
      // A failed assertion leaves only the method it stands in, so the test has to stop by itself.
      // This catches failures in AddFormula and the edits too.
      if (HasFatalFailure()) return;
      // The edits after this go to the new data set, and the next Check reads its columns.
      // Formulas are replaced after batches 1, 4, 7 and 10, so both data sets see it happen.
      if (batch == 8) model.StartNewDataSet();
      if (batch % 3 == 1) model.ReplaceFormula();
      for (int i = 0; i < 3; ++i) model.Change();
    }
  }
}

}  // namespace
}  // namespace qor
