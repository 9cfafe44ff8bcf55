/*
 * Keeps an experiment's document in the UDM library and translates between its records and the
 * program's own types. mDocumentId is the state that nearly everything here works on, and 0 means
 * that there is no document. A document is created by NewExperiment, or by SetUp, which also
 * describes its data world, and ClearAll frees it. Settings are read by fetching a record and
 * copying fields out of it, and written by filling in a record, with a mask for the brain info
 * that says which fields count.
 */
#include "src/experiment/Udm.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string_view>

#include "src/dataworld/datarelay/data.h"
#include "src/devices/InstrumentProfile.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

constexpr char kBuildDate[] = "12-03-2025";
// Used for derivatives and smoothing when the document has no number of points or has 0.
constexpr unsigned kDefaultPoints = 7;

// Count the process's untitled documents, each those of one way to make them.
std::atomic<unsigned> sDocumentCount{0};
std::atomic<unsigned> sSetUpCount{0};

// Read in both directions, so a new subtype needs just one row. A subtype without a row becomes
// "unknown", and a text without one becomes kQorUdmSessionSubtypeNone.
constexpr struct {
  QorUdmSessionSubtype subtype;
  const char* name;
} kSubtypes[] = {
    {kQorUdmSessionSubtypeGC, "qz-gc"},
    {kQorUdmSessionSubtypeCyclicVoltammetry, "qz-cvs-cv"},
    {kQorUdmSessionSubtypeBulkElectrolysis, "qz-cvs-be"},
    {kQorUdmSessionSubtypeOpenCircuit, "qz-cvs-ocp"},
    {kQorUdmSessionSubtypeOpticalRotation, "qz-pol-orm"},
    {kQorUdmSessionSubtypeKinetics, "qz-pol-ki"},
};

QorUdmAppType GetCreatorApp(const std::string& name) {
  const ApplicationType type = ApplicationTypeOfName(name);
  // The cast relies on ApplicationType and QorUdmAppType using the same numbers; keep them in
  // step.
  if (type != ApplicationType::kNone) return static_cast<QorUdmAppType>(type);
  Log("Unhandled App name '%s'", name.c_str());
  return kQorUdmAppKelbrin;
}

// The whole number at the start of the text, as far as it has one.
int LeadingNumber(std::string_view text) {
  // from_chars leaves the number alone when it finds no digits or the value doesn't fit, so both
  // give 0. "12-0" gives 12, as reading stops at the dash.
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

bool GetBrain(QorUdmDocumentId documentId, _QorUdmMBLBrainInfo& brain) {
  if (!qor_udm_mbl_brain_get_info(documentId, &brain)) return false;
  // Plain numbers and flags stay readable after this, but the text pointers in the record must not
  // be used by callers.
  qor_udm_mbl_brain_info_destroy(&brain);  // nobody here looks at its texts
  return true;
}

// Both directions of a profile's settings, so that none is forgotten in one of them. `copy` gets
// each pair of fields with the document's one first.
template <class Brain, class Profile, class Copy>
void ForEachHeatSetting(Brain& brain, Profile& profile, const Copy& copy) {
  copy(brain.start_temperature, profile.startTemp);
  copy(brain.hold_time, profile.startHoldTime);
  copy(brain.ramp_rate, profile.rampRate);
  copy(brain.final_temperature, profile.finalTemp);
  copy(brain.final_hold_time, profile.finalHoldTime);
  copy(brain.pressure, profile.pressure);
}

// Each of the three profiles supplies or receives just the fields of its own technique; its other
// fields are left untouched.
template <class Brain, class Profile, class Copy>
void ForEachCVSSetting(Brain& brain, Profile& cv, Profile& be, Profile& ocp, const Copy& copy) {
  copy(brain.cv_segment_count, cv.numSegments);
  copy(brain.cv_initial_potential, cv.initialPotential);
  copy(brain.cv_switching_potential1, cv.switchingPotential1);
  copy(brain.cv_switching_potential2, cv.switchingPotential2);
  copy(brain.cv_final_potential, cv.finalPotential);
  copy(brain.cv_sweep_rate, cv.sweepRate);
  copy(brain.cv_current_range, cv.currentRange);
  copy(brain.be_sample_rate, be.sampleRate);
  copy(brain.be_duration, be.duration);
  copy(brain.be_potential, be.potential);
  copy(brain.be_current_range, be.currentRange);
  copy(brain.ocp_sample_rate, ocp.sampleRate);
  copy(brain.ocp_duration, ocp.duration);
}

// Copies from the program to the document. For current ranges the plain overload wins over the
// template, so they go through the range check in Convert.
struct Store {
  template <class Stored, class Setting>
  void operator()(Stored& stored, const Setting& setting) const {
    stored = static_cast<Stored>(setting);
  }
  void operator()(QorUdmCVSCurrentRange& stored, CVSCurrentRange range) const {
    stored = Udm::Convert(range);
  }
};
// Takes its arguments in the same order as Store, document first, but copies the other way.
struct Load {
  template <class Stored, class Setting>
  void operator()(const Stored& stored, Setting& setting) const {
    setting = static_cast<Setting>(stored);
  }
  void operator()(QorUdmCVSCurrentRange stored, CVSCurrentRange& range) const {
    range = Udm::Convert(stored);
  }
};

template <class To, class From>
To ConvertRange(From range) {
  // The unsigned cast checks both ends at once: -1 becomes 4294967295 and falls through to 3.
  // Values from 0 to 3 are carried over as they are, so both enums must number their ranges alike.
  if (static_cast<uint32_t>(range) <= 3) return static_cast<To>(range);
  Log("Unknow range value.");
  return static_cast<To>(3);
}

}  // namespace

Udm::Udm(Experiment& experiment) : mExperiment(experiment) {}

Udm::~Udm() {
  ClearAll();
}

bool Udm::NewExperiment() {
  return CreateDocument(++sDocumentCount, GetApplicationPlatform(), GetApplicationVersion(),
                        GetApplicationName());
}

bool Udm::SetUp(QorUdmOsType os, const std::string& version, const std::string& appName,
                QorUdmSessionType type, QorUdmSessionSubtype subtype) {
  // CreateDocument overwrites mDocumentId without freeing what it held, so the old document has to
  // go first.
  ClearAll();
  CreateDocument(++sSetUpCount, os, version, appName);
  return SetUpExperiment(type, subtype);  // which fails without a document
}

bool Udm::CreateDocument(unsigned number, QorUdmOsType os, const std::string& version,
                         const std::string& appName) {
  // The two counters run apart: after two calls of NewExperiment, the first SetUp still makes
  // Untitled1.xmbl. The string is a local because info.path points into it until the document is
  // made.
  const std::string path = "Untitled" + std::to_string(number) + ".xmbl";
  _QorUdmNewDocumentInfo info;
  info.path = path.c_str();
  info.app_version = version.c_str();
  info.build_date = kBuildDate;
  info.creator_os = os;
  info.creator_app = GetCreatorApp(appName);
  mDocumentId = qor_udm_document_new(&info);
  if (mDocumentId == 0) Log(LogLevel::kError, "Failed to create new document.");
  return mDocumentId != 0;
}

void Udm::Stamp() {
  const std::string version = GetApplicationVersion();
  // The two stamps don't depend on each other. A failure is logged but not reported to the caller.
  Log(qor_udm_document_set_app_version(mDocumentId, version.c_str(), kBuildDate)
          ? "Updated stored app version to %s"
          : "Failed to update stored app version to %s",
      version.c_str());
  Log(qor_udm_document_set_app_type(mDocumentId, GetCreatorApp(GetApplicationName()))
          ? "Updated stored app type"
          : "Failed to update stored app type");
}

bool Udm::SetUpExperiment(QorUdmSessionType type, QorUdmSessionSubtype subtype) {
  // Remembered even when there is no document; EndTypedSession decides by this copy and doesn't
  // ask the document.
  mSessionType = type;
  if (mDocumentId == 0) {
    Log("Udm: failed to create a new document.");
    return false;
  }
  UdmDataWorldInfo info(mDocumentId);
  info.SetRunPrefix("Run");
  info.SetMatrixPreference(0);
  info.SetSessionType(type);
  info.SetSessionSubtype(subtype);
  if (info.Store()) return true;
  Log("Udm: Failed to add DataWorld to UDM document.");
  return false;
}

void Udm::EndTypedSession() {
  // Only a manual entry session changes. It becomes a normal one at once, so a second call does
  // nothing.
  if (mSessionType != kQorUdmSessionManualEntry) return;
  mSessionType = kQorUdmSessionNormal;
  UdmDataWorldInfo info(mDocumentId);
  info.SetSessionType(kQorUdmSessionNormal);
  info.Store();
}

void Udm::ClearAll() {
  // The id is set to 0 in the same step that reads it, so a repeated call can't free the document
  // twice and nobody picks up the id of a freed one here.
  if (const QorUdmDocumentId documentId = mDocumentId.exchange(0))
    qor_udm_document_free(documentId);
}

bool Udm::ParseDocumentVersion() {
  const _QorUdmDocumentInfo* info = qor_udm_document_get_info(mDocumentId);
  if (!info) return false;
  // Set before the version is looked at, so it holds even when this method returns false over a
  // bad version.
  mCreatorApp = info->creator_app;

  // Such as 6.2.12-0 or 6.2.12.0; what is missing is 0.
  std::string_view rest = info->app_version ? info->app_version : "";
  // Returns the number in front of the mark and moves past it. When the mark is missing, the whole
  // rest is used up and later parts come out as 0: "6.2" gives 6, 2, 0 and 0. The mark must be one
  // character long, since just one is skipped.
  const auto next = [&rest](std::string_view mark) {
    const size_t end = rest.find(mark);
    const int number = LeadingNumber(rest.substr(0, end));
    rest = end == rest.npos ? std::string_view() : rest.substr(end + 1);
    return number;
  };
  mVersion.major = next(".");
  mVersion.minor = next(".");
  // A dash takes precedence over a dot here. "12-3" and "12.3" both give patch 12 and build 3, and
  // "12.1-3" does too, since the reading of the patch stops at the dot.
  mVersion.patch = next(rest.find('-') != rest.npos ? "-" : ".");
  mVersion.build = LeadingNumber(rest);
  Log("%s: document app version %d.%d.%d-%d", __func__, mVersion.major, mVersion.minor,
      mVersion.patch, mVersion.build);
  // A missing or unreadable version ends up with major 0, which is how it is recognised.
  if (mVersion.major > 0) return true;
  Log(LogLevel::kWarning, "%s, %d: invalid document app version", __func__, __LINE__);
  return false;
}

bool Udm::CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                      int build) const {
  // The minimum applies to documents of the given app alone; one made by any other app passes.
  return mCreatorApp != app || mVersion >= Version{major, minor, patch, build};
}

int Udm::GetFileFormat() const {
  return static_cast<int>(qor_udm_document_get_file_format(mDocumentId));
}

unsigned Udm::NextId() const {
  if (mDocumentId != 0) return qor_udm_document_new_id(mDocumentId);
  Log("%s: called before document initialized!", __func__);
  return 0;
}

bool Udm::GetDocumentAge(unsigned& age) const {
  // On false, age is left as the caller had it.
  if (mDocumentId == 0) {
    Log("%s: called before document initialized!", __func__);
    return false;
  }
  qor_udm_document_settle_age(mDocumentId);
  age = qor_udm_document_age(mDocumentId);
  return true;
}

QorUdmSessionSubtype Udm::GetSharedSessionSubtype(QorUdmDocumentId documentId) {
  // Works on any document by its id, without a Udm object for it.
  UdmDataWorldInfo info(documentId);
  return info.Fetch(kQorUdmDataWorldSessionSubtype) ? info->session_subtype
                                                    : kQorUdmSessionSubtypeNone;
}

std::string Udm::SessionSubtypeToString(QorUdmSessionSubtype subtype) {
  for (const auto& each : kSubtypes)
    if (each.subtype == subtype) return each.name;
  return "unknown";
}

QorUdmSessionSubtype Udm::StringToSessionSubtype(const std::string& text) {
  for (const auto& each : kSubtypes)
    if (text == each.name) return each.subtype;
  return kQorUdmSessionSubtypeNone;
}

bool Udm::GetSmallestActualDelta(double& delta) const {
  _QorUdmMBLBrainInfo brain;
  const bool found = GetBrain(mDocumentId, brain);
  const double stored = found ? brain.smallest_actual_delta : 0.0;
  // The self-comparison is false for NaN. Both 0 and NaN count as not set and become the largest
  // double, so a later minimum ignores them. The result can still be true then, as it tells
  // whether the record was found.
  delta = stored != 0.0 && stored == stored ? stored : std::numeric_limits<double>::max();
  return found;
}

double Udm::GetSmallerDelta(double delta) const {
  // Needs no starting value and no check of the result, because the call below fills it in on
  // failure too. For 0.5 with 0.1 stored this returns 0.1; with nothing stored it returns 0.5.
  double smallest;
  GetSmallestActualDelta(smallest);
  return std::min(delta, smallest);
}

bool Udm::SetSmallestActualDelta(double delta) {
  _QorUdmMBLBrainInfo brain;
  // Read just to make sure that the document has the record; without it nothing is written.
  if (!GetBrain(mDocumentId, brain)) return false;
  // Drops what was read, including pointers to texts that are freed by now, so that the record
  // carries the new delta alone.
  brain = {};
  brain.smallest_actual_delta = delta;
  brain.mask = kQorUdmBrainSmallestDelta;
  return qor_udm_mbl_brain_set_info(mDocumentId, &brain);
}

bool Udm::GetDataMarksEnabled(bool& enabled) const {
  _QorUdmMBLBrainInfo brain;
  if (!GetBrain(mDocumentId, brain)) return false;
  enabled = brain.data_marks_enabled;
  return true;
}

bool Udm::SetDataMarksEnabled(bool enabled) {
  _QorUdmMBLBrainInfo brain;
  brain.data_marks_enabled = enabled;
  brain.mask = kQorUdmBrainDataMarks;
  return qor_udm_mbl_brain_set_info(mDocumentId, &brain);
}

unsigned Udm::GetDerivativePoints() const {
  UdmDataWorldInfo info(mDocumentId);
  const bool found = info.Fetch(kQorUdmDataWorldDerivativePoints);
  // A stored 0 is treated like a missing value, so callers never get 0 points.
  return found && info->derivative_points ? info->derivative_points : kDefaultPoints;
}

bool Udm::SetDerivativePoints(unsigned points) {
  UdmDataWorldInfo info(mDocumentId);
  info.SetDerivativePoints(points);
  return info.Store();
}

unsigned Udm::GetSmoothingPoints() const {
  UdmDataWorldInfo info(mDocumentId);
  const bool found = info.Fetch(kQorUdmDataWorldSmoothingPoints);
  return found && info->smoothing_points ? info->smoothing_points : kDefaultPoints;
}

bool Udm::SetSmoothingPoints(unsigned points) {
  UdmDataWorldInfo info(mDocumentId);
  info.SetSmoothingPoints(points);
  return info.Store();
}

bool Udm::SetInstrumentProfile(const GCHeatProfile& profile) {
  _QorUdmMBLBrainInfo brain;
  ForEachHeatSetting(brain, profile, Store());
  // The document keeps the opposite of the profile's flag: standard sensitivity is stored as
  // false. GetInstrumentProfile turns it round again, so the two must change together.
  brain.sensitivity = !profile.useStandardSensitivity;
  brain.mask = kQorUdmBrainGC;
  return qor_udm_mbl_brain_set_info(mDocumentId, &brain);
}

bool Udm::GetInstrumentProfile(GCHeatProfile& profile) const {
  _QorUdmMBLBrainInfo brain;
  // Returns before anything is copied, so the caller's profile keeps its values when there is no
  // record.
  if (!GetBrain(mDocumentId, brain)) return false;
  ForEachHeatSetting(brain, profile, Load());
  profile.useStandardSensitivity = !brain.sensitivity;
  return true;
}

bool Udm::SetInstrumentProfile(const CVSProfile& cv, const CVSProfile& be, const CVSProfile& ocp) {
  _QorUdmMBLBrainInfo brain;
  ForEachCVSSetting(brain, cv, be, ocp, Store());
  brain.mask = kQorUdmBrainCVS;
  return qor_udm_mbl_brain_set_info(mDocumentId, &brain);
}

bool Udm::GetInstrumentProfile(CVSProfile& cv, CVSProfile& be, CVSProfile& ocp) const {
  // The modes aren't among the copied settings, so they are set here, and they hold even when the
  // document has no record and the result is false.
  cv.mode = CVSMode::kCyclicVoltammetry;
  be.mode = CVSMode::kBulkElectrolysis;
  ocp.mode = CVSMode::kOpenCircuit;
  _QorUdmMBLBrainInfo brain;
  if (!GetBrain(mDocumentId, brain)) return false;
  ForEachCVSSetting(brain, cv, be, ocp, Load());
  return true;
}

QorUdmCVSCurrentRange Udm::Convert(CVSCurrentRange range) {
  return ConvertRange<QorUdmCVSCurrentRange>(range);
}

CVSCurrentRange Udm::Convert(QorUdmCVSCurrentRange range) {
  return ConvertRange<CVSCurrentRange>(range);
}

std::string Udm::GetDataSharingStatusJSON() const {
  // The owning temporary lives until the end of the full expression, so the text is read before it
  // is freed. Don't split this into a pointer kept in a variable.
  return UdmText(UdmOwnedText(data_get_status(mDocumentId)).get());
}

std::string Udm::GetDataSharingColumnJSON(unsigned columnId) const {
  return UdmText(UdmOwnedText(data_get_col(mDocumentId, columnId)).get());
}

}  // namespace qor
