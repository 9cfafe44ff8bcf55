#pragma once

#include <cstdint>

#include "src/host/Var.h"

namespace qor {

// The optional parts of a document that an import takes over.
class ExperimentSubset {
 public:
  // A part is included when all of its bits are set.
  enum Part : uint32_t {
    kStatistics = 0x01000001,
    kIntegrals = 0x01000002,
    kFunctions = 0x01000004,
    kGCIntegrals = 0x01000008,
    kFFT = 0x01000010,
    kHistogram = 0x01000020,
    kAnnotations = 0x01000040,
    kPredictions = 0x01000080,
    kMeters = 0x02000000,
    kEverything = 0xFFFFFFFF,
  };

  explicit ExperimentSubset(uint32_t flags) : mFlags(flags) {}

  // Reads the "subset" value of an import request: null asks for everything, anything else that is
  // not a dictionary for nothing.
  explicit ExperimentSubset(const pp::Var& subset);

  bool Includes(Part part) const { return (mFlags & part) == part; }
  uint32_t Flags() const { return mFlags; }

 private:
  uint32_t mFlags;
};

}  // namespace qor
