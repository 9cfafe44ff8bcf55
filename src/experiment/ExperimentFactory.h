#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "src/host/MessageLoop.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class Experiment;

// The owner of the open experiments, one for the life of a module instance. The one that was opened
// last is the active one. It also says which of them has the devices: an import while it loads, or
// else the active one.
//
// Any thread may look experiments up and never waits: no experiment is opened, closed or called
// while the list is locked. Opening and closing run on the experiments' loop.
class ExperimentFactory {
 public:
  // Throws std::runtime_error when there is a factory already.
  static void Init(const pp::MessageLoop& loop);
  // Throws std::runtime_error before Init.
  static std::shared_ptr<ExperimentFactory> Instance();
  // Closes all experiments and lets go of the factory; harmless when there is none. Call it when no
  // work runs on the experiments' loop any more.
  static void Release();

  explicit ExperimentFactory(const pp::MessageLoop& loop) : mLoop(loop) {}

  // Both throw std::runtime_error when there is no such experiment. Id 0 means the active one.
  std::shared_ptr<Experiment> GetActiveExperiment() const EXCLUDES(mMutex);
  std::shared_ptr<Experiment> GetExperiment(uint32_t id) const EXCLUDES(mMutex);

  // As GetExperiment, without errors: null when there is no such experiment, or no factory.
  static std::shared_ptr<Experiment> FindExperiment(uint32_t id);

  // The experiment that has the devices, and hears of them; null when there is none, or no factory.
  static std::shared_ptr<Experiment> FindDeviceExperiment();

  // False, and a line in the log, when no open experiment has the id.
  bool CheckExperimentId(uint32_t id) const EXCLUDES(mMutex);

  // Makes an experiment that is not on the list yet the active one. The one before it ends its run
  // and does without the devices.
  void AddExperiment(std::shared_ptr<Experiment> experiment) EXCLUDES(mMutex);

  // Opens an experiment; Experiment::Configure then sets it up.
  std::shared_ptr<Experiment> NewExperiment() EXCLUDES(mMutex);

  // Opens an experiment with the document of an import request. It can be found by its id while its
  // document loads, and becomes the active one when all of it is there. Throws std::runtime_error
  // on failure, with everything as it was before.
  std::shared_ptr<Experiment> NewImportedExperiment(const pp::VarDictionary& params)
      EXCLUDES(mMutex);

  // Closes an experiment and takes it off the list. If it had the devices, the newest that is left
  // gets them, with the sensors as it had them.
  void CloseExperiment(const std::shared_ptr<Experiment>& experiment) EXCLUDES(mMutex);

  // Reads what a document says about itself without opening an experiment. Throws
  // std::runtime_error when the document can't be read.
  static pp::VarDictionary ImportMetaData(const pp::VarDictionary& params);

  // ---- offered, but not called here

  // CloseExperiment by the id. Nothing happens when no open experiment has it.
  void DeleteExperiment(uint32_t id) EXCLUDES(mMutex);

  // Closes all but the active experiment, and forgets that they were ever open.
  void PruneExperiments() EXCLUDES(mMutex);

 private:
  using Experiments = std::vector<std::shared_ptr<Experiment>>;

  std::shared_ptr<Experiment> Find(uint32_t id) const REQUIRES(mMutex);
  void Remove(const std::shared_ptr<Experiment>& experiment, uint32_t id) EXCLUDES(mMutex);

  // The only way for the devices to change hands. The experiment that has them ends its run and
  // does without them. The next one listens already; if it has had them before, it takes them up
  // again. Null when no experiment is left.
  void GiveDevicesTo(const std::shared_ptr<Experiment>& next) EXCLUDES(mMutex);

  const pp::MessageLoop mLoop;

  mutable Mutex mMutex;
  Experiments mExperiments GUARDED_BY(mMutex);  // the active one is the last
  // Not on the list while it is being opened.
  std::shared_ptr<Experiment> mDeviceExperiment GUARDED_BY(mMutex);
  std::vector<uint32_t> mClosedIds GUARDED_BY(mMutex);  // only to word the log
};

}  // namespace qor
