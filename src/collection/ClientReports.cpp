/*
 * Ties an experiment's reports to their sources and ends them in order. The row thread starts with
 * the object; Observe then registers it with the data world and the replay engine. EndReports
 * takes it out again, closes Notify and waits for the threads still inside.
 */
#include "src/collection/ClientReports.h"

#include <utility>

#include "src/collection/Notification.h"
#include "src/dataworld/DataWorld.h"
#include "src/experiment/Experiment.h"
#include "src/host/RPCMessageChannel.h"

namespace qor {

ClientReports::ClientReports(Experiment& experiment)
    : mExperiment(experiment), mReplayEngine(experiment) {
  mRowThread = std::thread(&ClientReports::UpdatedRowsThreadFunc, this);
}

void ClientReports::Observe(const std::shared_ptr<ClientReports>& self) {
  mExperiment.GetDataWorld().SetDelegate(self);
  mExperiment.GetDataWorld().SetRowReporter(self);
  mReplayEngine.SetDelegate(self);
}

void ClientReports::EndReports() {
  mExperiment.GetDataWorld().SetDelegate({});
  mExperiment.GetDataWorld().SetRowReporter({});
  mReplayEngine.SetDelegate({});
  // A device's thread may be in the middle of a report. That must be out before the closing is.
  mEnded = true;
  while (mSenders > 0) std::this_thread::yield();
}

void ClientReports::Notify(const char* method, pp::VarDictionary params) const {
  params.Set("experimentId", Id(mExperiment.GetId()));
  // Counted in before mEnded is read, so a thread that still sees false there is one that
  // EndReports waits for.
  struct Sender {
    explicit Sender(std::atomic<int>& senders) : count(senders) { ++count; }
    ~Sender() { --count; }
    std::atomic<int>& count;
  } sender(mSenders);
  if (!mEnded) SendNotification(method, params);
}

void ClientReports::BeginImport(bool isCsv) {
  mImportingCsv = isCsv;
  mLoading = true;
  mImportPause.emplace(*this);
}

// mLoading stays set here, until EndLoading clears it.
void ClientReports::EndImport() {
  mImportPause.reset();
  mImportingCsv = false;
}

}  // namespace qor
