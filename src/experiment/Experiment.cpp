/*
 * Builds one experiment from a document, a data model and a controller, and takes it through
 * set-up, running and closing. Configure or Restored brings the controller into the session and
 * then tells the client. Work that needs the controller gets it from GetController, which turns
 * null as soon as Close sets mClosing; Close itself uses the member directly. Document changes
 * arrive through a callback on other threads, which is why the flags it reads are atomic.
 */
#include "src/experiment/Experiment.h"

#include <exception>
#include <stdexcept>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/host/FeatureFlags.h"
#include "src/host/Logger.h"
#include "src/host/RPCMessageChannel.h"
#include "src/sensors/SensorWorld.h"
#include "src/video/VideoAnalysis.h"

namespace qor {
namespace {

// Both conversions below read this table, so a new row works in both directions.
constexpr struct {
  const char* name;
  QorUdmSessionType type;
} kSessionTypes[] = {
    {"DataRelay", kQorUdmSessionDataSharing},
    {"ManualEntry", kQorUdmSessionManualEntry},
};

// The match is exact. Any other text, the empty one included, means a normal session, which
// SessionTypeToString then reports as "unknown".
QorUdmSessionType SessionTypeFromString(const std::string& name) {
  for (const auto& each : kSessionTypes)
    if (name == each.name) return each.type;
  return kQorUdmSessionNormal;
}

const char* SessionTypeToString(QorUdmSessionType type) {
  for (const auto& each : kSessionTypes)
    if (type == each.type) return each.name;
  return "unknown";
}

// A step of closing: whatever goes wrong in it, the next ones follow.
template <class Step>
void Attempt(const char* name, const Step& step) {
  // Close also runs from the destructor, where an escaping exception would end the process; a
  // std::exception is therefore logged and ends just its own step.
  try {
    step();
  } catch (const std::exception& error) {
    Log(LogLevel::kError, "Closing an experiment, %s: %s", name, error.what());
  }
}

}  // namespace

std::shared_ptr<Experiment> Experiment::Create(const pp::MessageLoop& loop) {
  return {new Experiment(loop), [loop](Experiment* released) {
            // The loop's thread may end it at once; others leave that to the loop, which drops the
            // work, and the experiment with it, when it has closed.
            const auto last = std::make_shared<std::unique_ptr<Experiment>>(released);
            // The work resets the inner pointer itself instead of relying on its copy of `last` to
            // go: this thread holds a copy too and may drop it later, which would end the
            // experiment here.
            if (!(pp::MessageLoop::GetCurrent() == loop)) loop.PostWork([last] { last->reset(); });
          }};
}

Experiment::Experiment(const pp::MessageLoop& loop)
    : mLoop(loop),
      mUdm(std::make_unique<Udm>(*this)),
      mDataWorld(std::make_unique<DataWorld>(*this)) {
  // No shared_ptr owns the object during construction, so weak_from_this() is empty and
  // GetController() gives null to whatever is called from here.
  mDataWorld->SetVideoModel(std::make_unique<VideoAnalysis>(*mDataWorld));
  mUdm->NewExperiment();
  // Last, as its threads may look at everything else.
  mController = DataCollectionController::Create(loop, *this);
}

// The resets happen in the body, while all members still exist. Left to member destruction,
// mCaches and mCacheMutex would go before the controller, as they are declared after it.
Experiment::~Experiment() {
  Close();
  // The data world refers to the document, and the controller to both.
  mController.reset();
  mDataWorld.reset();
  mUdm.reset();
}

void Experiment::InitController() {
  // If Init answers false, mListens stays false: a later call tries again, and Close skips the
  // steps that concern the controller and the devices.
  if (!mListens) mListens = mController->Init();
}

QorUdmDocumentId Experiment::GetId() const {
  return mUdm->GetDocumentId();
}

VideoAnalysis& Experiment::GetVideoAnalysis() const {
  // The constructor installs a VideoAnalysis; with another kind of model in its place this cast
  // would throw std::bad_cast.
  return dynamic_cast<VideoAnalysis&>(*mDataWorld->GetVideoModel());
}

std::shared_ptr<DataCollectionController> Experiment::GetController() const {
  // lock() gives null where shared_from_this() would throw, so this can be asked even while the
  // experiment is being destroyed.
  const auto self = weak_from_this().lock();
  if (!self || mClosing) return nullptr;
  // Shares ownership of the experiment but points at the controller. A caller that got it before
  // closing began keeps a valid pointer.
  return {self, mController.get()};
}

std::shared_ptr<DeviceManagerDelegate> Experiment::GetDeviceObserver() const {
  // shared_from_this() throws std::bad_weak_ptr without an owning shared_ptr, so don't call this
  // from the constructor or the destructor.
  return {shared_from_this(), mController.get()};
}

void Experiment::Configure(const pp::VarDictionary& params) {
  const std::string sessionType = params.Get("sessionType").AsString();
  Log(LogLevel::kNote, "DataCollectionController::ExperimentStarting (%s): BEGIN",
      sessionType.c_str());
  const auto controller = GetController();
  if (!controller) throw std::runtime_error("Failed to setup experiment.");

  const QorUdmSessionType type = SessionTypeFromString(sessionType);
  const auto subtype = Udm::StringToSessionSubtype(params.Get("sessionSubtype").AsString());
  // Failures before this point need no AbandonNewExperiment, as the controller has prepared
  // nothing yet.
  try {
    Log(LogLevel::kNote, "Experiment::Configure: calling PrepareNewExperiment");
    controller->PrepareNewExperiment(params);
    if (type == kQorUdmSessionDataSharing) Log("DataRelay experiment");
    if (type == kQorUdmSessionManualEntry) Log("Manual experiment");
    Log(LogLevel::kNote, "Experiment::Configure: setting up");
    if (!mUdm->SetUpExperiment(type, subtype))
      throw std::runtime_error("Failed to setup experiment.");
    Log(LogLevel::kNote, "Experiment::Configure: calling FinishNewExperiment");
    controller->FinishNewExperiment(GetId(), type, params);
  } catch (...) {
    controller->AbandonNewExperiment();  // or no sensor could be attached any more
    // The caller gets the original exception, and neither the notification nor the age callback
    // follows.
    throw;
  }
  // Goes out before the age callback is registered below, so that callback can't report a change
  // of a session the client hasn't heard of.
  SendNotification("dw:session-started", GetDictionary());
  Log(LogLevel::kNote, "Experiment::Configure: starting age notifications");
  StartAgeNotifications();
  Log(LogLevel::kNote, "Experiment::Configure: done!");
}

bool Experiment::Restored() {
  const auto controller = GetController();
  if (!controller) return false;
  controller->ExperimentRestored();
  SendNotification("dw:session-started", GetDictionary());
  return true;
}

bool Experiment::Ready() {
  Log("\n ----- Experiment Up and Ready for Business ----- \n");
  const auto controller = GetController();
  if (controller && FeatureFlags::Instance()->IsFeatureEnabled("ff-enable-logging"))
    controller->DistributeRemoteData();
  return true;
}

pp::VarDictionary Experiment::GetDictionary() const {
  pp::VarDictionary dictionary;
  // The controller's parameters come first, so the keys set below win over equal names. Once
  // closing has begun, that part is absent.
  if (const auto controller = GetController()) dictionary = controller->GetDCParamsDict();
  dictionary.Set("sessionType", SessionTypeToString(mUdm->GetSessionType()));
  dictionary.Set("sessionSubtype",
                 Udm::SessionSubtypeToString(Udm::GetSharedSessionSubtype(GetId())));
  dictionary.Set("imported", IsImported());
  dictionary.Set("fileFormat", mUdm->GetFileFormat());
  dictionary.Set("experimentId", static_cast<int32_t>(GetId()));

  UdmDataWorldInfo info(GetId());
  // Without the record the client still gets the session's type, format and id, but no name and no
  // GUIDs.
  if (!info.Fetch(0)) {
    Log("Failed to get DataWorld info");
    return dictionary;
  }
  dictionary.Set("sessionName", UdmText(info->experiment_name));
  const std::string guid = UdmText(info->session_guid);
  const std::string foreignGuid = UdmText(info->foreign_session_guid);
  if (!guid.empty()) dictionary.Set("sessionGUID", guid);
  if (!foreignGuid.empty()) dictionary.Set("foreignSessionGUID", foreignGuid);
  return dictionary;
}

bool Experiment::SetExperimentName(const std::string& name) {
  UdmDataWorldInfo info(GetId());
  info.SetExperimentName(name);
  return info.Store();
}

bool Experiment::SetSubtype(const std::string& text) {
  const QorUdmSessionSubtype subtype = Udm::StringToSessionSubtype(text);
  UdmDataWorldInfo info(GetId());
  info.SetSessionSubtype(subtype);
  const bool stored = info.Store();
  // The time column is adjusted whether or not the store succeeded; the result speaks of the store
  // alone.
  if (const auto controller = GetController())
    controller->AdjustTimeColumnForInstrumentation(subtype);
  return stored;
}

UdmOwnedText Experiment::Serialize(const pp::VarDictionary& options, unsigned& age) {
  return mUdm->ExportToString(options, age);
}

// ---- the document's age

void Experiment::StartAgeNotifications() {
  // An id of 0 means not registered, so a second start adds no second callback. The callback holds
  // a raw `this` and must be unregistered before the experiment ends.
  if (mAgeCallbackId == 0 && !mClosing)
    mAgeCallbackId = qor_udm_document_on_age_updated(GetId(), DocumentAgeUpdatedCb, this);
}

void Experiment::StopAgeNotifications() {
  // GetId() is asked anew here, so stop the notifications before the document's id changes.
  if (mAgeCallbackId != 0)
    qor_udm_document_unregister_callback(GetId(), std::exchange(mAgeCallbackId, 0));
  mAgeNotificationSent = false;  // or the end of a run would tell
}

void Experiment::ReportAgeOnce(bool once) {
  // The mode is set before the flag is read. The other way round, changes between the two steps
  // could be swallowed with no catch-up message.
  mAgeNotificationOnce = once;
  // A client that has saved since the one notification has missed the rest.
  if (mAgeNotificationSent.exchange(false) && !once)
    DocumentAgeUpdatedCb({}, GetId(), 0, 0, 0, this);
}

// On whatever thread changed the document.
void Experiment::DocumentAgeUpdatedCb(QorUdmSignal, QorUdmDocumentId documentId, uint32_t, uint32_t,
                                      uint32_t, void* experiment) {
  auto& self = *static_cast<Experiment*>(experiment);
  // With three changes while mAgeNotificationOnce is set, the first finds the flag false and is
  // sent, the other two find it true and return. ReportAgeOnce(false) then sends one message for
  // both. Without that mode the flag isn't touched.
  if (self.mAgeNotificationOnce && self.mAgeNotificationSent.exchange(true)) return;
  Log(LogLevel::kTrace, "Document age updated");
  pp::VarDictionary params;
  params.Set("experimentId", static_cast<int32_t>(documentId));
  SendNotification("dw:document-age-updated", params);
}

// ---- closing

void Experiment::Close() {
  // The exchange lets one caller through and at the same moment shuts GetController and
  // StartAgeNotifications. A second caller returns at once, even if the first is still closing.
  if (mClosing.exchange(true)) return;
  StopAgeNotifications();
  // Closing also tells the devices, which an experiment that never came so far must not disturb.
  if (!mListens) return;
  Attempt("the controller", [this] { mController->ExperimentClosing(); });
  Attempt("the devices", [this] { SensorWorld::Instance()->UntagDevices(GetId()); });
  // Comes last, because until Uninit the device observer can still pass on to the client what the
  // two steps above cause.
  Attempt("the collection", [this] { ClearDCC(); });
}

void Experiment::ClearDCC() {
  Log(LogLevel::kNote, "ClearDCC started");
  // Uses the member, as GetController() has been null since closing began.
  mController->Uninit();
  Log(LogLevel::kNote, "ClearDCC finished.");
}

// ---- user constants

pp::VarArray Experiment::GetUserConstants() const {
  return pp::VarArray(mDataWorld->GetConstants().GetUserConstants());
}

std::string Experiment::GetUserConstantName(unsigned id) const {
  return mDataWorld->GetConstants().GetUserConstantName(id);
}

unsigned Experiment::AddUserConstant(const pp::VarDictionary& constant) {
  const unsigned id = mDataWorld->GetConstants().AddUserConstant(constant);
  // An id of 0 means that nothing was added, so no column needs checking.
  if (id != 0) mDataWorld->CheckCalcColumnsForConstant(constant.Get("name").AsString());
  return id;
}

bool Experiment::ChangeUserConstant(const pp::VarDictionary& constant) {
  // The columns are checked only after a successful change, so false can come from either step.
  return mDataWorld->GetConstants().ChangeUserConstant(constant) &&
         mDataWorld->CheckCalcColumnsForConstant(constant.Get("name").AsString());
}

bool Experiment::DeleteUserConstant(const pp::VarDictionary& constant) {
  if (!constant.HasKey("constantId")) return false;
  const auto id = static_cast<uint32_t>(constant.Get("constantId").AsInt());
  // The name must be read before the deletion: the columns are looked up by name, and afterwards
  // the id no longer leads to it.
  const std::string name = GetUserConstantName(id);
  if (name.empty()) {
    Log(LogLevel::kWarning, "Could not resolve constant name.");
    return false;
  }
  return mDataWorld->GetConstants().DeleteUserConstant(id) &&
         mDataWorld->CheckCalcColumnsForConstant(name);
}

// ---- work and caches

void Experiment::PostWork(const pp::CompletionCallback& callback, uint64_t delayMs) const {
  // Nothing here keeps the experiment alive for the callback; one that uses it must hold its own
  // reference.
  mLoop.PostWork(callback, delayMs);
}

void Experiment::SetCache(std::shared_ptr<Cache> cache) {
  if (!cache) return;
  // Asked before locking, so that the cache's own code doesn't run under the mutex.
  const std::string id = cache->Id();
  MutexLock lock(mCacheMutex);
  mCaches[id].swap(cache);  // the old one goes after the lock
}

std::shared_ptr<Experiment::Cache> Experiment::GetCache(const std::string& id) const {
  MutexLock lock(mCacheMutex);
  const auto found = mCaches.find(id);
  // The caller gets a share in the cache, which stays valid even if SetCache replaces it
  // meanwhile.
  return found != mCaches.end() ? found->second : nullptr;
}

// This and the calls down to CheckMinimumDocumentVersion go straight to the document wrapper
// without looking at mClosing, so they still answer after Close.
QorUdmSessionType Experiment::GetSessionType() const {
  return mUdm->GetSessionType();
}

unsigned Experiment::GetDerivativePoints() const {
  return mUdm->GetDerivativePoints();
}

bool Experiment::SetDerivativePoints(unsigned points) {
  return mUdm->SetDerivativePoints(points);
}

unsigned Experiment::GetSmoothingPoints() const {
  return mUdm->GetSmoothingPoints();
}

bool Experiment::SetSmoothingPoints(unsigned points) {
  return mUdm->SetSmoothingPoints(points);
}

double Experiment::GetSmallerDelta(double delta) const {
  return mUdm->GetSmallerDelta(delta);
}

bool Experiment::CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                             int build) const {
  return mUdm->CheckMinimumDocumentVersion(app, major, minor, patch, build);
}

pp::VarArray Experiment::DescribeMeters() const {
  pp::VarArray meters;
  // Read from the document on each call, with no list kept here; without meters the array is
  // empty.
  for (const UdmMeterInfo& meter : UdmMeterInfo::GetAllMeters(GetId()))
    meters.Append(meter.GetDictionary());
  return meters;
}

}  // namespace qor
