// Small previews of graphs.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

#include "document/qor_udm_cells.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Lines = std::list<std::list<double>>;

// The rows that fall into one stretch of the base axis.
struct Bucket {
  uint32_t index;
  // The number of the bucket's first row times the bucket width, not a value of the base.
  double position;
  double sum;
  uint32_t count;
};

// The limits start the wrong way round, so that the first finite value replaces both.
struct BaseAxis {
  double min = std::numeric_limits<double>::max();
  double max = std::numeric_limits<double>::lowest();
  bool isIncreasing = true;
};

BaseAxis Measure(const std::vector<double>& values) {
  BaseAxis axis;
  double previous = std::numeric_limits<double>::lowest();
  for (const double value : values) {
    if (!std::isfinite(value)) continue;
    // The rise must be strict: 1, 2, 2 doesn't count as increasing. Values that aren't finite are
    // passed over and don't become `previous`, so 1, NaN, 2 does.
    axis.isIncreasing = axis.isIncreasing && value > previous;
    axis.min = std::min(axis.min, value);
    axis.max = std::max(axis.max, value);
    previous = value;
  }
  return axis;
}

// Which bucket a value falls into. The base may be anything: seconds since 1970, or so close
// together that no width is left.
class Buckets {
 public:
  // Buckets start at multiples of the width, not at the minimum. For a base from 100 to 110 and a
  // count of 5, the width is 2 and mFirst is 50. If max - min overflows, each end is divided
  // first, which keeps the width finite for counts above 1.
  Buckets(const BaseAxis& axis, uint32_t count)
      : mCount(count),
        mWidth(std::isfinite(axis.max - axis.min) ? (axis.max - axis.min) / count
                                                  : axis.max / count - axis.min / count),
        mFirst(mWidth > 0 ? std::floor(axis.min / mWidth) : 0) {}

  double Width() const { return mWidth; }
  uint32_t Of(double value) const {
    // Without a width everything shares bucket 0. The negated test also catches NaN and the
    // negative width of a base with no finite value.
    if (!(mWidth > 0)) return 0;
    // With the numbers above, 103 gives 51 - 50 = 1 and the maximum 110 gives 55 - 50 = 5, so
    // there can be one bucket more than the count.
    return static_cast<uint32_t>(std::clamp(std::floor(value / mWidth) - mFirst, 0.0, mCount));
  }

 private:
  // The order of these members matters: mFirst is worked out from mWidth, and members are
  // initialised in the order of their declaration.
  const double mCount;
  const double mWidth;
  const double mFirst;
};

// The base only rises, so a row belongs to the last bucket or opens the next one.
std::vector<Bucket> Reduce(const std::vector<double>& base, const std::vector<double>& trace,
                           const Buckets& buckets) {
  std::vector<Bucket> reduced;
  for (size_t row = 0; row < base.size(); ++row) {
    if (!std::isfinite(base[row]) || std::isnan(trace[row])) continue;
    const uint32_t index = buckets.Of(base[row]);
    // A bucket is opened for a row that is added at once, so stretches without rows yield none and
    // `count` is at least 1 when the mean is taken.
    if (reduced.empty() || reduced.back().index != index)
      reduced.push_back({index, static_cast<double>(row) * buckets.Width(), 0.0, 0});
    reduced.back().sum += trace[row];
    ++reduced.back().count;
  }
  return reduced;
}

}  // namespace

Lines Udm::SparkLinesForTraces(const std::list<unsigned>& columnIds, unsigned bucketCount) const {
  if (columnIds.size() < 2 || bucketCount == 0) {
    Log("Not enough graph data to calculate sparklines");
    return {};
  }
  std::vector<udm::PinnedColumn> columns;
  uint32_t rows = std::numeric_limits<uint32_t>::max();
  for (const unsigned id : columnIds) {
    columns.emplace_back(mDocumentId, id);
    rows = std::min(rows, columns.back().Count());
  }
  if (rows == 0) return {};

  const auto read = [rows](const udm::PinnedColumn& column) {
    // Filled with NaN first, so that a cell that Read leaves alone counts as missing.
    std::vector<double> values(rows, std::numeric_limits<double>::quiet_NaN());
    column.Read(0, values);
    return values;
  };
  const std::vector<double> base = read(columns[0]);
  const BaseAxis axis = Measure(base);

  Lines lines;
  // Reduce relies on a rising base. Any other base is returned unreduced, with every row, in the
  // order of columnIds.
  if (!axis.isIncreasing) {
    lines.emplace_back(base.begin(), base.end());
    for (size_t i = 1; i < columns.size(); ++i) {
      const std::vector<double> trace = read(columns[i]);
      lines.emplace_back(trace.begin(), trace.end());
    }
    return lines;
  }

  const Buckets buckets(axis, bucketCount);
  bool isEmpty = true;
  for (size_t i = 1; i < columns.size(); ++i) {
    const std::vector<Bucket> reduced = Reduce(base, read(columns[i]), buckets);
    isEmpty = isEmpty && reduced.empty();
    if (i == 1) {
      std::list<double>& positions = lines.emplace_back();
      for (const Bucket& bucket : reduced) positions.push_back(bucket.position);
    }
    std::list<double>& means = lines.emplace_back();
    for (const Bucket& bucket : reduced) means.push_back(bucket.sum / bucket.count);
  }
  // One trace with data is enough. The traces without any then keep their empty lists, so that the
  // lists still follow the order of the columns.
  if (!isEmpty) return lines;
  Log("No buckets!");
  return {};
}

}  // namespace qor
