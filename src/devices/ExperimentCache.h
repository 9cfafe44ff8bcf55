#pragma once

#include <string>

namespace qor {

// Something that is kept with an experiment, under its own name, until the experiment closes.
class ExperimentCache {
 public:
  virtual std::string Id() const = 0;
  virtual ~ExperimentCache() = default;
};

}  // namespace qor
