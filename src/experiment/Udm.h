#pragma once

#include <atomic>
#include <list>
#include <span>
#include <string>
#include <vector>

#include "document/qor_udm.h"
#include "src/host/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

class CVSProfile;
class Experiment;
struct GCHeatProfile;
enum class CVSCurrentRange : uint32_t;

// An experiment's document bridge: owns the handle of its document and turns the experiment's
// questions into calls of the document library.
//
// It runs on the experiment's loop; the readers of settings may be called from any thread.
class Udm {
 public:
  // A device that the document was used with, and expects again: one of its sources.
  struct RequiredDevice {
    std::string name;  // empty for most kinds
    QorUdmSourceType kind;
    unsigned sourceId;
  };

  explicit Udm(Experiment& experiment);
  ~Udm();
  Udm(const Udm&) = delete;
  Udm& operator=(const Udm&) = delete;

  // ---- the document

  // 0 while there is none. Any thread.
  QorUdmDocumentId GetDocumentId() const { return mDocumentId; }
  bool IsDocumentValid() const { return mDocumentId != 0; }
  QorUdmSessionType GetSessionType() const { return mSessionType; }

  // Creates the next untitled document.
  bool NewExperiment();

  // Stores the session settings in a new document.
  bool SetUpExperiment(QorUdmSessionType type, QorUdmSessionSubtype subtype);

  // Makes a table of typed data one that collects, also in its file: that of a typed one is opened
  // without its settings for runs.
  void EndTypedSession();

  // Closes the document.
  void ClearAll();

  // Reads which application wrote the document, and its version; false without a valid one.
  bool ParseDocumentVersion();

  // True unless the document was written by `app` in an older version than the given one.
  bool CheckMinimumDocumentVersion(QorUdmAppType app, int major, int minor, int patch,
                                   int build) const;
  int GetFileFormat() const;

  bool GetDocumentAge(unsigned& age) const;

  // ---- import and export

  // Reads "path", "content" and "format" (with the marks of CSV) into a new document that belongs
  // to the caller; 0 on failure.
  static QorUdmDocumentId DeserializeStandalone(const pp::VarDictionary& params);

  // The same, and the result replaces the bridge's document.
  QorUdmDocumentId Deserialize(const pp::VarDictionary& params);

  // Brings the document into the sensor world and the data world.
  bool LoadDocument();

  // The document as text; null when nothing has changed since `age`, the age of an earlier text.
  // `age` becomes the age of the text, or 0 on failure.
  UdmOwnedText ExportToString(const pp::VarDictionary& options, unsigned& age);

  // Replaces the bridge's document by a native file's, and loads it. As with Deserialize, the
  // experiment's id changes: call it before the experiment is added to the factory.
  bool Open(const std::string& path);

  // Both write the document as a native file, whatever the format. On failure an older file stays.
  bool Save(const std::string& path);
  bool Export(const std::string& path, const std::string& /*format*/) { return Save(path); }

  // In the document's order, with those that have come since it was loaded.
  std::vector<RequiredDevice> GetRequiredDevices() const;

  // The first one of that name that isn't `taken`; 0 when there is none. A spectrometer without a
  // name goes by "SPEC".
  unsigned ClaimRequiredDevice(const std::string& name,
                               const std::vector<uint32_t>& taken = {}) const;

  // ---- settings kept in the document

  static QorUdmSessionSubtype GetSharedSessionSubtype(QorUdmDocumentId documentId);
  static std::string SessionSubtypeToString(QorUdmSessionSubtype subtype);
  static QorUdmSessionSubtype StringToSessionSubtype(const std::string& text);

  bool GetSmallestActualDelta(double& delta) const;
  double GetSmallerDelta(double delta) const;
  bool SetSmallestActualDelta(double delta);
  bool GetDataMarksEnabled(bool& enabled) const;
  bool SetDataMarksEnabled(bool enabled);

  // How many points a derivative or a smoothing looks at; 7 unless the document says otherwise.
  unsigned GetDerivativePoints() const;
  bool SetDerivativePoints(unsigned points);
  unsigned GetSmoothingPoints() const;
  bool SetSmoothingPoints(unsigned points);

  bool SetInstrumentProfile(const GCHeatProfile& profile);
  bool GetInstrumentProfile(GCHeatProfile& profile) const;
  bool SetInstrumentProfile(const CVSProfile& cv, const CVSProfile& be, const CVSProfile& ocp);
  bool GetInstrumentProfile(CVSProfile& cv, CVSProfile& be, CVSProfile& ocp) const;
  static QorUdmCVSCurrentRange Convert(CVSCurrentRange range);
  static CVSCurrentRange Convert(QorUdmCVSCurrentRange range);

  // ---- previews

  // Reduces a base column and its traces (in this order) to about `buckets` points each.
  std::list<std::list<double>> SparkLinesForTraces(const std::list<unsigned>& columns,
                                                   unsigned buckets) const;

  // ---- dictionaries of graph records

  static bool AddAssociationToGraph(unsigned graphId, _QorUdmGraphInfo& graph);
  static bool RemoveAssociationFromGraph(unsigned graphId, _QorUdmGraphInfo& graph);
  static bool ConvertDictToFFTInfo(const pp::Var& dictionary, _QorUdmFFTInfo& info);
  static pp::Var ConvertFFTInfoToDict(const _QorUdmFFTInfo& info);
  static bool ConvertDictToHistogramInfo(const pp::Var& dictionary, _QorUdmHistogramInfo& info);
  static pp::Var ConvertHistogramInfoToDict(const _QorUdmHistogramInfo& info);

  static void ExportInfoBoxToDictionary(pp::VarDictionary& target, const _QorUdmInfoBoxInfo& info);
  static bool ImportInfoBoxFromDictionary(const pp::VarDictionary& source,
                                          _QorUdmInfoBoxInfo& info);

  // Moves the info box of the curve fit, integral, statistics or manual fit with this id.
  static bool SetInfoboxInfo(QorUdmDocumentId documentId, unsigned objectId,
                             const pp::VarDictionary& params);

  // ---- offered, but not called here

  // NewExperiment and SetUpExperiment in one step, for a document that names the given application
  // as its creator and replaces the bridge's.
  bool SetUp(QorUdmOsType os, const std::string& version, const std::string& appName,
             QorUdmSessionType type, QorUdmSessionSubtype subtype);

  // The next object id of the document; 0 without one.
  unsigned NextId() const;

  std::string GetDataSharingStatusJSON() const;
  std::string GetDataSharingColumnJSON(unsigned columnId) const;

 private:
  struct Version {
    int major = 0, minor = 0, patch = 0, build = 0;
    auto operator<=>(const Version&) const = default;
  };

  // Switches the simulated spectrometer on where the document has it: nobody can plug that in.
  void PopulateRequiredDevices() const;

  bool CreateDocument(unsigned number, QorUdmOsType os, const std::string& version,
                      const std::string& appName);

  // Says in the document that this application wrote it last.
  void Stamp();

  // Turns the stored numbers of a column into those that the client shows.
  void ShowNumbers(uint32_t columnId, std::span<double> values) const;

  Experiment& mExperiment;
  std::atomic<QorUdmDocumentId> mDocumentId{0};
  std::atomic<QorUdmSessionType> mSessionType{};
  QorUdmAppType mCreatorApp{};
  Version mVersion;
};

}  // namespace qor
