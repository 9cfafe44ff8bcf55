// Documents coming in and going out.

#include <algorithm>
#include <limits>
#include <optional>

#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataWorld.h"
#include "src/devices/USBDeviceList.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/host/Application.h"
#include "src/host/Logger.h"
#include "src/platform/Unicode.h"
#include "src/sensors/SensorWorld.h"

namespace qor {
namespace {

constexpr char kCsv[] = "csv";

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

char FirstOr(const pp::Var& text, char fallback) {
  const std::string_view view = text.AsStringView();
  return view.empty() ? fallback : view[0];
}

// How the numbers and columns of a CSV text are written.
struct CsvMarks {
  char decimal;
  char separator;
};

// The usual separators; a name is least likely to hold the first.
constexpr std::string_view kSeparators = "\t;,";

// What can be said of a CSV text before its separator is known.
struct CsvOutline {
  std::string separators;  // the usual ones that the header has outside quotes
  std::string_view rows;   // from the header's line feed on; empty without one
};

CsvOutline Outline(std::string_view content) {
  content = WithoutByteOrderMark(content);
  CsvOutline outline;
  bool quoted = false;
  bool mayOpen = true;  // at the start of a field, or between the two quotes that stand for one
  size_t i = 0;
  for (; i < content.size() && (quoted || content[i] != '\n'); ++i) {
    const char c = content[i];
    if (c == '"' && (quoted || mayOpen)) {
      quoted = !quoted;
    } else if (!quoted) {
      mayOpen = kSeparators.find(c) != kSeparators.npos;
      if (mayOpen) outline.separators += c;
    }
  }
  outline.rows = content.substr(i);
  return outline;
}

// Whether `mark` stands between two digits that many times. `rows` begins with a line feed.
bool HasBetweenDigits(std::string_view rows, char mark, int times) {
  for (size_t i = rows.find(mark); i != rows.npos; i = rows.find(mark, i + 1)) {
    if (i + 1 < rows.size() && IsDigit(rows[i - 1]) && IsDigit(rows[i + 1]) && --times == 0)
      return true;
  }
  return false;
}

// The guess where the header bears it out, else the separator that the header has.
char SeparatorOfHeader(const CsvOutline& outline, CsvMarks guess) {
  if (outline.separators.find(guess.separator) != std::string::npos) return guess.separator;
  for (const char separator : kSeparators)
    if (outline.separators.find(separator) != std::string::npos) return separator;
  // A single column, whose decimal commas part nothing.
  return guess.decimal == ',' ? ';' : guess.separator;
}

// Takes the client's marks and finds the missing ones by looking at the text. Nothing without a
// header.
std::optional<CsvMarks> FindCsvMarks(const pp::VarDictionary& params, std::string_view content) {
  const char decimal = FirstOr(params.Get("decimal"), 0);
  const char separator = FirstOr(params.Get("columnSeparator"), 0);
  const CsvOutline outline = Outline(content);

  CsvMarks marks = {decimal, separator ? separator : ','};
  if (!decimal) {
    if (outline.rows.empty()) return std::nullopt;
    // One point between digits may be part of a time or a date.
    marks.decimal = HasBetweenDigits(outline.rows, '.', 2) ? '.' : ',';
  }
  if (marks.decimal == ',' && marks.separator == ',') {
    if (outline.rows.empty()) return std::nullopt;
    if (outline.rows.find(';') != outline.rows.npos) marks.separator = ';';
  }
  if (marks.separator != separator) marks.separator = SeparatorOfHeader(outline, marks);
  // The points were those of dates, then. Numbers with points are still read.
  if (!decimal && marks.separator != ',' && HasBetweenDigits(outline.rows, ',', 1))
    marks.decimal = ',';
  return marks;
}

// Opens a text that is no native document.
QorUdmDocumentId ImportText(const std::string& path, std::string_view content,
                            QorUdmFileKind format, CsvMarks marks) {
  _QorUdmImportOptions options;
  options.format = format;
  options.decimal_mark = marks.decimal;
  options.column_separator = marks.separator;
  options.new_document.path = path.c_str();
  options.new_document.app_version = "0.0.0";
  options.new_document.build_date = "xxxx-xx-xx";
  return qor_udm_document_import_from_string(content.data(), static_cast<uint32_t>(content.size()),
                                             &options);
}

}  // namespace

QorUdmDocumentId Udm::DeserializeStandalone(const pp::VarDictionary& params) {
  const std::string path = params.Get("path").AsString();
  const std::string format = params.Get("format").AsString();
  const pp::Var text = params.Get("content");
  const std::string_view content = text.AsStringView();
  if (path.empty()) {
    Log("path is required");
    return 0;
  }
  if (content.empty()) {
    Log("content is required");
    return 0;
  }

  QorUdmDocumentId documentId = 0;
  const bool isUnknown = format.empty();
  if (content.size() > std::numeric_limits<uint32_t>::max()) {
    Log("the document is too large");
  } else if (format == kCsv) {
    Log("Trying to parse string as CSV");
    const std::optional<CsvMarks> marks = FindCsvMarks(params, content);
    if (!marks) {
      Log("No header row?");
      return 0;
    }
    documentId = ImportText(path, content, kQorUdmFileCsv, *marks);
  } else {
    if (isUnknown || format == "xmbl" || format == "hmbl" || format == "jmbl" || format == "ymbl") {
      Log("Trying to parse string as XMBL");
      documentId = qor_udm_document_from_string(path.c_str(), content.data(),
                                                static_cast<uint32_t>(content.size()));
    }
    if (documentId == 0 && (isUnknown || format == "kbw2")) {
      Log("Trying to parse string as KBW2");
      documentId = ImportText(path, content, kQorUdmFileJson, {});
    }
  }
  if (documentId == 0) Log("Unable to import document");
  return documentId;
}

QorUdmDocumentId Udm::Deserialize(const pp::VarDictionary& params) {
  ClearAll();
  mDocumentId = DeserializeStandalone(params);
  return mDocumentId;
}

bool Udm::Open(const std::string& path) {
  ClearAll();
  mDocumentId = qor_udm_document_open(path.c_str());
  return LoadDocument();
}

bool Udm::Save(const std::string& path) {
  if (IsDocumentValid()) return qor_udm_document_write(mDocumentId, path.c_str());
  Log("Save requested when no document setup.");
  return false;
}

bool Udm::LoadDocument() {
  if (mDocumentId == 0) {
    Log("Document parsing failed.");
    return false;
  }
  ParseDocumentVersion();

  UdmDataWorldInfo info(mDocumentId);
  if (info.Fetch(kQorUdmDataWorldSessionType)) {
    mSessionType = info->session_type;
  } else {
    // Without settings for a collection nothing was collected.
    _QorUdmMBLBrainInfo brain;
    const bool collects = qor_udm_mbl_brain_get_info(mDocumentId, &brain);
    if (collects) qor_udm_mbl_brain_info_destroy(&brain);
    mSessionType = collects ? kQorUdmSessionNormal : kQorUdmSessionManualEntry;
  }

  PopulateRequiredDevices();
  if (!SensorWorld::Instance()->LoadDocument(mDocumentId)) {
    Log("SensorWorld import failed");
    return false;
  }
  if (!mExperiment.GetDataWorld().LoadDocument(mDocumentId)) {
    Log("DataWorld import failed");
    return false;
  }
  return true;
}

void Udm::PopulateRequiredDevices() {
  const uint32_t count = qor_udm_source_count(mDocumentId);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t sourceId = qor_udm_source_get_nth(mDocumentId, i);
    UdmRecord<_QorUdmSourceInfo, qor_udm_source_info_destroy> source;
    if (!qor_udm_source_get_info(mDocumentId, sourceId, &*source)) continue;
    if (source->name) {
      Log("%s, %d: adding required device '%s', sourceId %u", __func__, __LINE__, source->name,
          sourceId);
      mRequiredDevices.push_back({source->name, sourceId, false});
      continue;
    }
    const bool isSimulated = source->type == kQorUdmSourceSoft && IsXJ();
    if (source->type != kQorUdmSourceOceanOptics && !isSimulated) continue;
    Log("%s, %d: adding required spec device, sourceId %u", __func__, __LINE__, sourceId);
    mRequiredDevices.push_back({"SPEC", sourceId, false});
    const auto listed = USBDeviceList::Instance()->GetDeviceList();
    if (isSimulated &&
        std::ranges::count(listed, kSoftDeviceDesc.productId, &USBDeviceDesc::productId) == 0)
      if (const auto controller = mExperiment.GetController()) controller->EnableSoftDevice();
  }
}

unsigned Udm::ClaimRequiredDevice(const std::string& name, const std::vector<uint32_t>& taken) {
  unsigned first = 0;
  for (const RequiredDevice& device : mRequiredDevices) {
    if (device.name != name || device.claimed) continue;
    if (std::ranges::count(taken, device.sourceId) == 0) return device.sourceId;
    if (first == 0) first = device.sourceId;
  }
  return first;
}

bool Udm::ReleaseRequiredDevice(unsigned sourceId) {
  const auto found = std::ranges::find(mRequiredDevices, sourceId, &RequiredDevice::sourceId);
  if (found == mRequiredDevices.end()) return false;
  found->claimed = false;
  return true;
}

UdmOwnedText Udm::ExportToString(const pp::VarDictionary& params, unsigned& age) {
  if (SensorWorld::Instance()->UpdateDocument(mDocumentId) ||
      mExperiment.GetDataWorld().UpdateDocument()) {
    Stamp();
  }

  qor_udm_document_settle_age(mDocumentId);
  const unsigned current = qor_udm_document_age(mDocumentId);
  if (age != 0 && age == current) return nullptr;

  _QorUdmExportOptions options;
  options.decimal_mark = '.';
  options.column_separator = ',';
  if (params.Get("format").AsStringView() == kCsv) {
    options.format = kQorUdmFileCsv;
    options.decimal_mark = FirstOr(params.Get("decimal"), '.');
    options.column_separator =
        FirstOr(params.Get("columnSeparator"), options.decimal_mark == ',' ? ';' : ',');
  }
  const std::string name = params.Get("name").AsString();
  UdmOwnedText text(qor_udm_document_export_to_string(mDocumentId, name.c_str(), &options));
  age = text ? current : 0;
  return text;
}

}  // namespace qor
