/*
 * Opens, finds and closes experiments and moves the devices between them. The factory sits in a
 * slot with a mutex of its own, while mMutex guards the list, the device experiment and the closed
 * ids. Opening goes from Experiment::Create through the controller's setup and GiveDevicesTo to
 * the end of the list; closing hands the devices on, closes the experiment and then removes it.
 * Methods take what they need under mMutex and unlock before they close, suspend or resume an
 * experiment, because code run from there may look experiments up here.
 */
#include "src/experiment/ExperimentFactory.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentDevices.h"
#include "src/experiment/ExperimentFormulas.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

struct FactorySlot {
  Mutex mutex;
  std::shared_ptr<ExperimentFactory> factory GUARDED_BY(mutex);
};

FactorySlot& GetSlot() {
  // Allocated once and never deleted, so the mutex still exists for threads that ask for the
  // factory while the process shuts down.
  static FactorySlot* const slot = new FactorySlot();
  return *slot;
}

bool IsStudentModeWanted() {
  const FeatureFlags& flags = *FeatureFlags::Instance();
  return flags.IsFeatureEnabled("ff-corvane-required-devices") &&
         flags.IsFeatureEnabled("ff-corvane-student-mode");
}

}  // namespace

void ExperimentFactory::Init(const pp::MessageLoop& loop) {
  FactorySlot& slot = GetSlot();
  MutexLock lock(slot.mutex);
  if (slot.factory) throw std::runtime_error("ExperimentFactory::Init() called multiple times.");
  slot.factory = std::make_shared<ExperimentFactory>(loop);
  ExperimentFormulas::Install();
  InstallDeviceHost();
}

std::shared_ptr<ExperimentFactory> ExperimentFactory::Instance() {
  FactorySlot& slot = GetSlot();
  MutexLock lock(slot.mutex);
  if (!slot.factory)
    throw std::runtime_error("ExperimentFactory::Instance() called before Init().");
  // The caller gets a share of the factory, which keeps it and its mutex alive even if Release
  // empties the slot meanwhile.
  return slot.factory;
}

void ExperimentFactory::Release() {
  std::shared_ptr<ExperimentFactory> factory;
  {
    FactorySlot& slot = GetSlot();
    MutexLock lock(slot.mutex);
    // Empties the slot before anything is closed. From here on Instance throws and the static
    // lookups return null, and the slot's mutex is free again while the experiments close.
    factory.swap(slot.factory);
  }
  if (!factory) return;
  Experiments experiments;
  {
    MutexLock lock(factory->mMutex);
    experiments.swap(factory->mExperiments);
    // An import that was loading isn't on the list.
    if (const auto last = std::move(factory->mDeviceExperiment)) experiments.push_back(last);
  }
  // Others may still hold them: what matters is that their threads have ended.
  for (const auto& experiment : experiments) experiment->Close();
}

// ---- looking up

std::shared_ptr<Experiment> ExperimentFactory::GetActiveExperiment() const {
  MutexLock lock(mMutex);
  if (mExperiments.empty()) throw std::runtime_error("Experiment not created");
  return mExperiments.back();
}

std::shared_ptr<Experiment> ExperimentFactory::GetExperiment(uint32_t id) const {
  // GetActiveExperiment locks mMutex itself, so this has to come before the lock below.
  if (id == 0) return GetActiveExperiment();
  MutexLock lock(mMutex);
  if (auto experiment = Find(id)) return experiment;
  throw std::runtime_error("experiment id " + std::to_string(id) + " is not valid.");
}

std::shared_ptr<Experiment> ExperimentFactory::FindExperiment(uint32_t id) {
  try {
    return Instance()->GetExperiment(id);
  } catch (const std::runtime_error&) {
    return nullptr;
  }
}

std::shared_ptr<Experiment> ExperimentFactory::FindDeviceExperiment() {
  try {
    // Declared before the lock, so the lock is let go first and the mutex can't vanish while it is
    // held.
    const auto factory = Instance();
    MutexLock lock(factory->mMutex);
    return factory->mDeviceExperiment;
  } catch (const std::runtime_error&) {
    return nullptr;
  }
}

bool ExperimentFactory::CheckExperimentId(uint32_t id) const {
  bool wasOpen;
  {
    MutexLock lock(mMutex);
    if (Find(id)) return true;
    wasOpen = std::ranges::find(mClosedIds, id) != mClosedIds.end();
  }
  Log(LogLevel::kWarning,
      wasOpen ? "Experiment with id %u was already closed!"
              : "Experiment with id %u doesn't exist.",
      id);
  return false;
}

std::shared_ptr<Experiment> ExperimentFactory::Find(uint32_t id) const {
  for (const auto& experiment : mExperiments)
    if (experiment->GetId() == id) return experiment;
  // An import that is still loading isn't in mExperiments, so this is what makes it findable by
  // its id.
  return mDeviceExperiment && mDeviceExperiment->GetId() == id ? mDeviceExperiment : nullptr;
}

// ---- opening and closing

void ExperimentFactory::GiveDevicesTo(const std::shared_ptr<Experiment>& next) {
  MutexLock lock(mMutex);
  const auto previous = std::exchange(mDeviceExperiment, next);
  // Being on the list is the sign of having had the devices, because newcomers are given them
  // before they are listed. With A and B listed and B closing, next is A: B is suspended with true
  // and A resumes. With a new C, B is suspended with false and C isn't resumed. Null is never on
  // the list, so next isn't used when it is null.
  const bool hasHadThem = std::ranges::count(mExperiments, next) > 0;
  lock.Unlock();
  if (previous == next) return;
  // An older one gets them back only when this one is about to close.
  if (const auto controller = previous ? previous->GetController() : nullptr)
    controller->SuspendDevices(hasHadThem);
  if (const auto controller = hasHadThem ? next->GetController() : nullptr)
    controller->ResumeDevices();
}

void ExperimentFactory::AddExperiment(std::shared_ptr<Experiment> experiment) {
  experiment->InitController();
  // Must come before push_back: an experiment already on the list would be taken for one that has
  // had the devices and be resumed.
  GiveDevicesTo(experiment);
  MutexLock lock(mMutex);
  mExperiments.push_back(std::move(experiment));
}

std::shared_ptr<Experiment> ExperimentFactory::NewExperiment() {
  Log(LogLevel::kNote, "NewExperiment: creating experiment");
  auto experiment = Experiment::Create(mLoop);
  Log(LogLevel::kNote, "NewExperiment: adding experiment to stack");
  AddExperiment(experiment);
  Log(LogLevel::kNote, "NewExperiment: done!");
  return experiment;
}

std::shared_ptr<Experiment> ExperimentFactory::NewImportedExperiment(
    const pp::VarDictionary& params) {
  Log("NewImportedExperiment: creating Experiment object");
  auto experiment = Experiment::Create(mLoop);
  experiment->SetSubset(ExperimentSubset(params.Get("subset")));
  experiment->SetStudentMode(IsStudentModeWanted());

  Log("NewImportedExperiment: deserializing");
  // Kept from before Deserialize, so that a failure there puts this id on the closed list,
  // whatever became of the experiment's id.
  const uint32_t freshId = experiment->GetId();
  if (experiment->GetUdm().Deserialize(params) == 0) {
    Remove(experiment, freshId);
    throw std::runtime_error("Document content invalid");
  }
  // Read again once the document is in; the cleanup below reports this id as closed.
  const uint32_t id = experiment->GetId();
  try {
    experiment->SetImported(true);
    experiment->InitController();
    // From here the import can be found by its id, though GetActiveExperiment still returns the
    // one before it.
    GiveDevicesTo(experiment);
    const auto controller = experiment->GetController();
    Log("NewImportedExperiment: calling PrepareForImportingExperiment");
    controller->PrepareForImportingExperiment(params);
    Log("NewImportedExperiment: loading document");
    if (!experiment->GetUdm().LoadDocument()) throw std::runtime_error("Document load failed");
    Log("NewImportedExperiment: calling FinishImportingExperiment");
    controller->FinishImportingExperiment();
    Log("NewImportedExperiment: Starting age notifications");
    experiment->StartAgeNotifications();
  } catch (...) {
    // The import isn't listed, so id 0 means the experiment that was active before, which resumes
    // its devices. With an empty list this passes null. If the failure came before the devices
    // moved, nothing changes hands.
    GiveDevicesTo(FindExperiment(0));
    experiment->Close();
    Remove(experiment, id);
    throw;
  }
  Log("NewImportedExperiment: adding experiment to stack");
  {
    MutexLock lock(mMutex);
    mExperiments.push_back(experiment);
  }
  Log("NewImportedExperiment: done!");
  return experiment;
}

void ExperimentFactory::CloseExperiment(const std::shared_ptr<Experiment>& experiment) {
  MutexLock lock(mMutex);
  // Worked on as a copy, since GiveDevicesTo takes mMutex itself and can't be called with it held.
  Experiments others = mExperiments;
  lock.Unlock();
  std::erase(others, experiment);
  // Whoever is next takes the devices over as they are. The last one stops them as it closes.
  if (!others.empty()) GiveDevicesTo(others.back());
  experiment->Close();
  Remove(experiment, experiment->GetId());
  // Matters when the last experiment closes: the list is empty now, so null replaces it as the
  // device experiment. If another took over above, it has the devices already and nothing happens.
  GiveDevicesTo(FindExperiment(0));
}

void ExperimentFactory::DeleteExperiment(uint32_t id) {
  MutexLock lock(mMutex);
  const auto experiment = Find(id);
  lock.Unlock();
  if (experiment) CloseExperiment(experiment);
}

void ExperimentFactory::PruneExperiments() {
  Experiments older;
  {
    MutexLock lock(mMutex);
    if (mExperiments.empty()) return;
    // The new list is built from back() before the old one is moved out. From A, B, C the list
    // becomes C alone, older holds all three, and pop_back below spares C from being closed.
    older = std::exchange(mExperiments, {mExperiments.back()});
  }
  older.pop_back();
  for (const auto& experiment : older) experiment->Close();
}

void ExperimentFactory::Remove(const std::shared_ptr<Experiment>& experiment, uint32_t id) {
  // The caller holds the experiment, so none ends under the lock.
  MutexLock lock(mMutex);
  std::erase(mExperiments, experiment);
  // Also reached for imports that failed and were never listed. An id is noted once, however often
  // it is removed.
  if (std::ranges::find(mClosedIds, id) == mClosedIds.end()) mClosedIds.push_back(id);
}

pp::VarDictionary ExperimentFactory::ImportMetaData(const pp::VarDictionary& params) {
  const QorUdmDocumentId id = Udm::DeserializeStandalone(params);
  if (id == 0) throw std::runtime_error("Failed to import document");
  // Frees the document on every way out, exceptions included. The texts and the info below are
  // declared later and so are gone before it.
  const struct OpenDocument {
    const QorUdmDocumentId id;
    ~OpenDocument() { qor_udm_document_free(id); }
  } document{id};

  pp::VarDictionary metaData;
  metaData.Set("path", params.Get("path").AsString());
  if (const UdmOwnedText session{qor_udm_document_get_session_id(document.id)})
    metaData.Set("experimentId", session.get());
  if (const UdmOwnedText description{qor_udm_document_get_session_desc(document.id)})
    metaData.Set("experimentDesc", description.get());
  UdmDataWorldInfo info(document.id);
  if (info.Fetch(0)) metaData.Set("experimentName", UdmText(info->experiment_name));
  return metaData;
}

}  // namespace qor
