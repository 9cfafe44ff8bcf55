/*
 * Applies a stored formula of one, two or three numbers, either to a single row or to all changed
 * rows at once. The constructors set just one of the three pointers, and both Compute methods use
 * the first that isn't null. For many rows, RowValues makes arrays and single numbers look alike.
 */
#include "src/functions/MathFunctions.h"

#include <cmath>

namespace qor::Functions {
namespace {

// An argument's values for the changed rows: an array, or one number for all of them.
class RowValues {
 public:
  // `mArray` is a view into what `mValues` holds, so `mValues` must be kept and be declared first.
  RowValues(const Evaluation::_Solution& argument, CalcCellChanges& changes, Context& context)
      : mValues(argument.Compute(changes, context)),
        mArray(mValues->Array()),
        mScalar(mValues->is_shallow() ? (*mValues)[0] : kNan) {}

  // `i` counts changed rows and isn't a row number. Past the end of a real array the answer is
  // NaN.
  double operator[](size_t i) const { return i < mArray.size() ? mArray[i] : mScalar; }

 private:
  std::shared_ptr<Evaluation::ColumnValues> mValues;
  std::span<const double> mArray;
  double mScalar;
};

}  // namespace

double MathFunction::Compute(size_t row, const Arguments& arguments, Context& context) const {
  const auto value = [&](size_t i) { return arguments[i]->ComputeOneValue(row, context); };
  if (mOne) return mOne(value(0));
  if (mTwo) return mTwo(value(0), value(1));
  return mThree(value(0), value(1), value(2));
}

std::vector<double> MathFunction::Compute(CalcCellChanges& changes, const Arguments& arguments,
                                          Context& context) const {
  std::vector<double> result(changes.GetRowCount());
  const RowValues a(*arguments[0], changes, context);
  if (mOne) {
    for (size_t i = 0; i < result.size(); ++i) result[i] = mOne(a[i]);
    return result;
  }
  // Read only after the one-number case has returned, as such a function may have no second
  // argument.
  const RowValues b(*arguments[1], changes, context);
  if (mTwo) {
    for (size_t i = 0; i < result.size(); ++i) result[i] = mTwo(a[i], b[i]);
    return result;
  }
  const RowValues c(*arguments[2], changes, context);
  for (size_t i = 0; i < result.size(); ++i) result[i] = mThree(a[i], b[i], c[i]);
  return result;
}

double NaturalLogarithm(double a) {
  // NaN fails the comparison too, so it stays NaN.
  return a > 0 ? std::log(a) : kNan;
}
double DecimalLogarithm(double a) {
  return a > 0 ? std::log10(a) : kNan;
}
double Larger(double x, double y) {
  // Unlike std::fmax, which gives 3 for NaN and 3, this keeps the NaN of `x`.
  return y > x ? y : x;
}
double Smaller(double x, double y) {
  return y < x ? y : x;
}

}  // namespace qor::Functions
