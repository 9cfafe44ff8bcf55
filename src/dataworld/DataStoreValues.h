#pragma once

#include <memory>
#include <span>

#include "src/calc/Expression_Evaluation.h"

namespace qor {
class DataStore;
}

namespace qor::Evaluation {

// The cells of a document's column; struck ones read as empty. A summary only stands in row 0
// and is no part of it: it is read also when that row is struck.
class DataStoreValues final : public ColumnValues {
 public:
  explicit DataStoreValues(std::shared_ptr<DataStore> store);

  size_t size() const override;
  void push(double value) override;
  double operator[](size_t index) const override;
  void clear() override;
  void Read(size_t first, std::span<double> out) const override;

 private:
  std::shared_ptr<DataStore> mStore;
  bool mSkipsStruck;
};

}  // namespace qor::Evaluation
