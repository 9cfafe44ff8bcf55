#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "document/qor_udm.h"
#include "src/dataworld/DataWorldHost.h"
#include "src/devices/ExperimentCache.h"
#include "src/experiment/UdmWrapper.h"
#include "src/host/MessageLoop.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class DataCollectionController;
class DataWorld;
class DeviceManagerDelegate;
class Udm;
class VideoAnalysis;

// One open unit of work: a document, the data model over it, the controller that feeds it, and the
// loop on which its work runs. Everything of an experiment is reached through this object. Its id
// is its document's id, so an import changes it.
//
// Its parts live and die with it: whoever holds the controller holds the experiment.
//
// Unless an operation says otherwise it runs on the experiment's loop.
class Experiment : public DataWorldHost, public std::enable_shared_from_this<Experiment> {
 public:
  using Cache = ExperimentCache;

  // Makes an experiment with a fresh, untitled document. Wherever its last user lets go of it, it
  // ends on its loop.
  static std::shared_ptr<Experiment> Create(const pp::MessageLoop& loop);

  // For Create.
  explicit Experiment(const pp::MessageLoop& loop);

  // Closes the experiment if nobody has: the threads of the controller end before anything that
  // they use goes away.
  virtual ~Experiment();

  // From now on the controller hears of sensors, devices and data. A second call does nothing.
  void InitController();

  // Any thread. 0 while there is no document.
  QorUdmDocumentId GetId() const override;

  // These live as long as the experiment. Any thread may ask for them.
  Udm& GetUdm() const { return *mUdm; }
  DataWorld& GetDataWorld() const { return *mDataWorld; }
  VideoAnalysis& GetVideoAnalysis() const;

  // The controller, kept alive while the caller holds it. Empty for everybody from the moment in
  // which closing begins: work that needs it then answers its own error. Any thread.
  std::shared_ptr<DataCollectionController> GetController() const;

  // The controller as the device manager sees it, which closing doesn't empty: the client hears of
  // the devices until the controller says nothing more. Any thread.
  std::shared_ptr<DeviceManagerDelegate> GetDeviceObserver() const;

  // Sets a new experiment up from "sessionType", "sessionSubtype" and the controller's parameters,
  // then sends "dw:session-started". Throws std::runtime_error when that fails.
  void Configure(const pp::VarDictionary& params);

  // The client has taken over an imported experiment: devices may connect again. False, and nothing
  // happens, once closing has begun.
  bool Restored();

  // What "dw:session-started" tells the client.
  pp::VarDictionary GetDictionary() const;

  bool SetExperimentName(const std::string& name);
  bool SetSubtype(const std::string& subtype);

  // The document as text; see Udm::ExportToString.
  UdmOwnedText Serialize(const pp::VarDictionary& options, unsigned& age);

  // "dw:document-age-updated" goes out for every change of the document while these are on.
  // Closing ends them for good.
  void StartAgeNotifications();
  void StopAgeNotifications();

  // During a collection only the first change is reported. Any thread.
  void ReportAgeOnce(bool once);

  // Stops everything that runs for this experiment. What its document holds can still be read.
  void Close();

  // Constants that calculated columns can name; the columns follow a change at once.
  pp::VarArray GetUserConstants() const;
  std::string GetUserConstantName(unsigned id) const;
  unsigned AddUserConstant(const pp::VarDictionary& constant);
  bool ChangeUserConstant(const pp::VarDictionary& constant);
  bool DeleteUserConstant(const pp::VarDictionary& constant);

  // The dictionaries of all meters, as far as the subset has them.
  pp::VarArray DescribeMeters() const override;

  const pp::MessageLoop& GetMessageLoop() const override { return mLoop; }

  // Any thread. A null cache is ignored; an unknown id gives null.
  void SetCache(std::shared_ptr<Cache> cache) EXCLUDES(mCacheMutex);
  std::shared_ptr<Cache> GetCache(const std::string& id) const EXCLUDES(mCacheMutex);

  ExperimentSubset GetSubset() const override { return ExperimentSubset(mSubset); }
  void SetSubset(ExperimentSubset subset) { mSubset = subset.Flags(); }

  bool IsImported() const { return mImported; }
  void SetImported(bool imported) { mImported = imported; }
  bool IsStudentMode() const { return mStudentMode; }
  void SetStudentMode(bool studentMode) { mStudentMode = studentMode; }

  // Kinds of the generic document objects by their ids, as the client last used them.
  std::map<unsigned, UdmObjectType>& GetObjectTypes() { return mObjectTypes; }

  // ---- offered, but not called here

  // With the feature "ff-enable-logging", brings what devices have logged into the latest data set.
  // Always true.
  bool Ready();

  // Runs the callback on the experiment's loop after the delay. Any thread.
  void PostWork(const pp::CompletionCallback& callback, uint64_t delayMs) const;

 private:
  // The data world's view of the document bridge.
  std::weak_ptr<const void> GetLifetime() const override { return weak_from_this(); }
  QorUdmSessionType GetSessionType() const override;
  unsigned GetDerivativePoints() const override;
  bool SetDerivativePoints(unsigned points) override;
  unsigned GetSmoothingPoints() const override;
  bool SetSmoothingPoints(unsigned points) override;
  double GetSmallerDelta(double delta) const override;
  bool CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                   int build) const override;

  // The last step of closing: the controller hears and says nothing more.
  void ClearDCC();

  static void DocumentAgeUpdatedCb(QorUdmSignal signal, QorUdmDocumentId documentId, uint32_t,
                                   uint32_t, uint32_t, void* experiment);

  const pp::MessageLoop mLoop;
  std::unique_ptr<Udm> mUdm;
  std::unique_ptr<DataWorld> mDataWorld;

  std::shared_ptr<DataCollectionController> mController;
  bool mListens = false;  // the controller hears of devices and data
  std::atomic<bool> mClosing{false};

  std::atomic<bool> mImported{false};
  std::atomic<bool> mStudentMode{false};
  std::atomic<uint32_t> mSubset{ExperimentSubset::kEverything};

  unsigned mAgeCallbackId = 0;
  std::atomic<bool> mAgeNotificationOnce{false};
  std::atomic<bool> mAgeNotificationSent{false};

  std::map<unsigned, UdmObjectType> mObjectTypes;

  mutable Mutex mCacheMutex;
  std::map<std::string, std::shared_ptr<Cache>> mCaches GUARDED_BY(mCacheMutex);
};

}  // namespace qor
