#pragma once

#include <cstdint>
#include <memory>

#include "src/host/MessageLoop.h"

namespace qor {

class Experiment;

// The owner of the open experiments, one for the life of a module instance. Any thread may ask.
// No method opens an experiment yet, so every look-up says that there is none.
class ExperimentFactory {
 public:
  // Throws std::runtime_error when there is a factory already.
  static void Init(const pp::MessageLoop& loop);
  // Throws std::runtime_error before Init.
  static std::shared_ptr<ExperimentFactory> Instance();
  // Lets go of the factory and its experiments; harmless when there is none.
  static void Release();

  explicit ExperimentFactory(const pp::MessageLoop& loop) : mLoop(loop) {}

  // Id 0 means the active experiment. Throws std::runtime_error when there is no such experiment.
  std::shared_ptr<Experiment> GetExperiment(uint32_t id) const;
  // False, and a line in the log, when no open experiment has the id.
  bool CheckExperimentId(uint32_t id) const;

 private:
  const pp::MessageLoop mLoop;  // where the experiments run their work
};

}  // namespace qor
