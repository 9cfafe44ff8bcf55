/*
 * Finds an experiment's host through one process-wide function pointer, which must be set before
 * the first search.
 */
#include "src/calc/FormulaHost.h"

#include <atomic>
#include <stdexcept>

namespace qor {

static std::atomic<FormulaHost::Finder> sFinder{nullptr};

std::shared_ptr<const FormulaHost> FormulaHost::For(unsigned experimentId) {
  // Loaded once, so the pointer tested is the one called.
  const Finder find = sFinder;
  if (!find) throw std::runtime_error("ExperimentFactory::Instance() called before Init().");
  return find(experimentId);
}

void FormulaHost::SetFinder(Finder finder) {
  sFinder = finder;
}

}  // namespace qor
