#include "src/experiment/ExperimentFactory.h"

#include <stdexcept>
#include <string>

#include "src/host/Logger.h"
#include "src/platform/Mutex.h"

namespace qor {
namespace {

struct FactorySlot {
  Mutex mutex;
  std::shared_ptr<ExperimentFactory> factory GUARDED_BY(mutex);
};

FactorySlot& GetSlot() {
  static FactorySlot* const slot = new FactorySlot();
  return *slot;
}

}  // namespace

void ExperimentFactory::Init(const pp::MessageLoop& loop) {
  FactorySlot& slot = GetSlot();
  MutexLock lock(slot.mutex);
  if (slot.factory) throw std::runtime_error("ExperimentFactory::Init() called multiple times.");
  slot.factory = std::make_shared<ExperimentFactory>(loop);
}

std::shared_ptr<ExperimentFactory> ExperimentFactory::Instance() {
  FactorySlot& slot = GetSlot();
  MutexLock lock(slot.mutex);
  if (!slot.factory)
    throw std::runtime_error("ExperimentFactory::Instance() called before Init().");
  return slot.factory;
}

void ExperimentFactory::Release() {
  FactorySlot& slot = GetSlot();
  std::shared_ptr<ExperimentFactory> factory;  // outlives the lock: experiments end with it
  MutexLock lock(slot.mutex);
  factory.swap(slot.factory);
}

std::shared_ptr<Experiment> ExperimentFactory::GetExperiment(uint32_t id) const {
  if (id == 0) throw std::runtime_error("Experiment not created");
  throw std::runtime_error("experiment id " + std::to_string(id) + " is not valid.");
}

std::shared_ptr<Experiment> ExperimentFactory::FindExperiment(uint32_t) {
  return nullptr;
}

bool ExperimentFactory::CheckExperimentId(uint32_t id) const {
  Log(LogLevel::kWarning, "Experiment with id %u doesn't exist.", id);
  return false;
}

}  // namespace qor
