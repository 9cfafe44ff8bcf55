/*
 * Turns the subset value of an import request into one set of bits, which Includes() then tests.
 * The value is read once, in the constructor, and the flags do not change afterwards.
 */
#include "src/dataworld/ExperimentSubset.h"

#include "src/host/Logger.h"

namespace qor {
namespace {

// Stands for the graphs as such. The single parts contain this bit plus one of their own, so it
// alone does not include any of them.
constexpr uint32_t kGraphs = 0x01000000;
constexpr uint32_t kAllOfGraphs = 0x01FFFFFF;
constexpr uint32_t kAllOfMeters = 0x02FFFFFF;

constexpr struct {
  const char* key;
  uint32_t flags;
} kGraphParts[] = {
    {"all", kAllOfGraphs},
    {"statistics", ExperimentSubset::kStatistics},
    {"integrals", ExperimentSubset::kIntegrals},
    {"functions", ExperimentSubset::kFunctions},
    {"gcIntegrals", ExperimentSubset::kGCIntegrals},
    {"fft", ExperimentSubset::kFFT},
    {"histogram", ExperimentSubset::kHistogram},
    {"annotations", ExperimentSubset::kAnnotations},
    {"predictions", ExperimentSubset::kPredictions},
};

// For example, graphs with "fft" and "histogram" true give 0x01000000 | 0x01000010 | 0x01000020 =
// 0x01000030.
uint32_t ReadFlags(const pp::Var& subset) {
  // Has to come before the dictionary check, which null would fail and so select nothing.
  if (subset.is_null()) {
    Log("%s, %d: subset is null, importing everything", "ExperimentSubset", __LINE__);
    return ExperimentSubset::kEverything;
  }
  if (!subset.is_dictionary()) {
    Log(LogLevel::kWarning, "%s, %d: subset is not a dictionary!", "ExperimentSubset", __LINE__);
    return 0;
  }
  uint32_t flags = 0;
  const pp::VarDictionary parts(subset);
  if (const pp::Var graphs = parts.Get("graphs"); graphs.is_dictionary()) {
    flags |= kGraphs;
    for (const auto& part : kGraphParts)
      if (pp::VarDictionary(graphs).Get(part.key).AsBool()) flags |= part.flags;
  }
  if (const pp::Var meters = parts.Get("meters"); meters.is_dictionary()) {
    // The dictionary's presence is enough: an empty one already includes kMeters.
    flags |= ExperimentSubset::kMeters;
    if (pp::VarDictionary(meters).Get("all").AsBool()) flags |= kAllOfMeters;
  }
  Log("%s, %d: requested flags are 0x%x", "ExperimentSubset", __LINE__, flags);
  return flags;
}

}  // namespace

ExperimentSubset::ExperimentSubset(const pp::Var& subset) : mFlags(ReadFlags(subset)) {}

}  // namespace qor
