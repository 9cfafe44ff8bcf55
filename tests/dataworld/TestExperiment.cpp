// The part of an experiment that the data model needs, until the experiment itself is built: its
// definitions take the place of these.

#include <cstdio>

#include "src/dataworld/DataWorld.h"
#include "src/dataworld/VideoModel.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"

// At link time an ordinary definition wins over a weak one of the same function, so both can be
// linked without a duplicate symbol error.
#define WEAK __attribute__((weak))

namespace qor {

WEAK Udm::Udm(Experiment& experiment) : mExperiment(experiment) {}
WEAK Udm::~Udm() {
  ClearAll();
}

WEAK bool Udm::NewExperiment() {
  _QorUdmNewDocumentInfo info;
  info.path = "";
  info.app_version = "1";
  info.build_date = "1";
  info.creator_os = kQorUdmOsLinux;
  info.creator_app = kQorUdmAppKelbrin;
  mDocumentId = qor_udm_document_new(&info);
  _QorUdmDataWorldInfo world;
  world.experiment_name = "";
  world.run_prefix = "";
  return qor_udm_dataworld_add(mDocumentId, &world);
}

WEAK void Udm::ClearAll() {
  // Taking the id and setting it to 0 is one step, so a second call, such as the destructor's
  // after an explicit ClearAll, finds 0 and frees nothing.
  if (const QorUdmDocumentId document = mDocumentId.exchange(0)) qor_udm_document_free(document);
}

WEAK bool Udm::ParseDocumentVersion() {
  const _QorUdmDocumentInfo* info = qor_udm_document_get_info(mDocumentId);
  mCreatorApp = info->creator_app;
  mVersion = {};
  // One number is enough to succeed: the "1" written by NewExperiment sets only major, and the
  // other parts keep the values of the reset above.
  return std::sscanf(info->app_version, "%d.%d.%d", &mVersion.major, &mVersion.minor,
                     &mVersion.patch) > 0;
}

WEAK bool Udm::CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                           int build) const {
  // The minimum binds only documents created by the given app; those of other apps pass whatever
  // their version.
  return app != mCreatorApp || mVersion >= Version{major, minor, patch, build};
}

WEAK unsigned Udm::GetDerivativePoints() const {
  _QorUdmDataWorldInfo info;
  // The mask names the one field that is asked for.
  info.mask = kQorUdmDataWorldDerivativePoints;
  qor_udm_dataworld_get_info(mDocumentId, &info);
  // A stored 0 counts as not set and gives the default of 7.
  return info.derivative_points ? info.derivative_points : 7;
}

WEAK bool Udm::SetDerivativePoints(unsigned points) {
  _QorUdmDataWorldInfo info;
  info.derivative_points = points;
  info.mask = kQorUdmDataWorldDerivativePoints;
  return qor_udm_dataworld_set_info(mDocumentId, &info);
}

WEAK unsigned Udm::GetSmoothingPoints() const {
  _QorUdmDataWorldInfo info;
  info.mask = kQorUdmDataWorldSmoothingPoints;
  qor_udm_dataworld_get_info(mDocumentId, &info);
  return info.smoothing_points ? info.smoothing_points : 7;
}

WEAK bool Udm::SetSmoothingPoints(unsigned points) {
  _QorUdmDataWorldInfo info;
  info.smoothing_points = points;
  info.mask = kQorUdmDataWorldSmoothingPoints;
  return qor_udm_dataworld_set_info(mDocumentId, &info);
}

WEAK double Udm::GetSmallerDelta(double delta) const {
  return delta;
}

WEAK Experiment::Experiment(const pp::MessageLoop& loop)
    : mLoop(loop), mUdm(std::make_unique<Udm>(*this)) {
  mUdm->NewExperiment();
  // Built after NewExperiment, so that GetId() already returns the new document's id while
  // DataWorld is being constructed.
  mDataWorld = std::make_unique<DataWorld>(*this);
}

WEAK Experiment::~Experiment() {
  // Goes first, while mUdm and its document still exist for DataWorld's destructor. The document
  // is freed later, by ~Udm.
  mDataWorld.reset();
}

WEAK QorUdmDocumentId Experiment::GetId() const {
  return mUdm->GetDocumentId();
}

}  // namespace qor
