// Documents coming in and going out.

#include <algorithm>
#include <functional>
#include <limits>

#include "document/qor_udm_cells.h"
#include "document/qor_udm_csv.h"
#include "src/collection/DataCollectionController.h"
#include "src/dataworld/DataStore.h"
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

// A mark for CSV. One outside ASCII, such as the decimal mark of some countries, takes more than
// one byte and counts as missing.
char MarkOr(const pp::Var& text, char fallback) {
  // The cast makes bytes from 0x80 on negative, even where plain char is unsigned, and a NUL is
  // refused with them. Of a longer text just the first character counts.
  const std::string_view view = text.AsStringView();
  return view.empty() || static_cast<signed char>(view[0]) <= 0 ? fallback : view[0];
}

// The library takes lengths as uint32_t; a greater size would be cut short by the casts below.
constexpr size_t kLongestText = std::numeric_limits<uint32_t>::max();

// Opens a text that is no native document.
QorUdmDocumentId ImportText(const std::string& path, std::string_view content,
                            QorUdmFileKind format, char decimal = 0, char separator = 0) {
  // Needed besides the check in DeserializeStandalone(), as Utf16Bytes() can double the size: 3 GB
  // of ASCII pass there and arrive here as 6 GB.
  if (content.size() > kLongestText) return 0;
  _QorUdmImportOptions options;
  options.format = format;
  options.decimal_mark = decimal;
  options.column_separator = separator;
  options.new_document.path = path.c_str();
  options.new_document.app_version = "0.0.0";
  options.new_document.build_date = "xxxx-xx-xx";
  return qor_udm_document_import_from_string(content.data(), static_cast<uint32_t>(content.size()),
                                             &options);
}

// The declaration of an XML text names the encoding of the file that it was read from. By now it is
// UTF-8.
std::string_view WithoutXmlDeclaration(std::string_view text) {
  text = WithoutByteOrderMark(text);
  const size_t start = text.find_first_not_of(" \t\r\n");
  // The blank after "<?xml" keeps other instructions, such as "<?xml-stylesheet", from being taken
  // for the declaration. A text without one comes back with just its byte order mark removed.
  if (start == text.npos || !text.substr(start).starts_with("<?xml ")) return text;
  const size_t end = text.find("?>", start);
  return end == text.npos ? text : text.substr(end + 2);
}

// The bytes of a text in a file that is UTF-16.
std::string Utf16Bytes(std::string_view text) {
  std::string bytes;
  for (const char16_t unit : Utf16FromUtf8(text)) {
    // The low byte goes first, so "A" becomes 41 00 in hex. No byte order mark is put in front.
    bytes += static_cast<char>(unit & 0xFF);
    bytes += static_cast<char>(unit >> 8);
  }
  return bytes;
}

// In Ramsett the simulated device is one, too.
bool IsNamelessSpectrometer(const Udm::RequiredDevice& device) {
  return device.name.empty() &&
         (device.kind == kQorUdmSourceOceanOptics || (device.kind == kQorUdmSourceSoft && IsXJ()));
}

// ClaimRequiredDevice() compares with this name, so a caller asks for a nameless spectrometer as
// "SPEC".
std::string ClaimName(const Udm::RequiredDevice& device) {
  return IsNamelessSpectrometer(device) ? "SPEC" : device.name;
}

}  // namespace

// Opens a document without touching the current one and returns its id, or 0. The format decides
// what is tried: an empty one means XMBL and then KBW2, but not CSV, a known one means its own
// parser alone, and an unknown one ends in 0 with nothing tried.
QorUdmDocumentId Udm::DeserializeStandalone(const pp::VarDictionary& params) {
  const std::string path = params.Get("path").AsString();
  const std::string format = params.Get("format").AsString();
  const pp::Var text = params.Get("content");
  // The view doesn't own its characters, so the Var behind it is kept in a variable for the whole
  // method.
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
  if (content.size() > kLongestText) {
    Log("the document is too large");
  } else if (format == kCsv) {
    Log("Trying to parse string as CSV");
    // 0 stands for a mark that the client didn't give. The search gets both by address, and the
    // import uses what it leaves there.
    char decimal = MarkOr(params.Get("decimal"), 0);
    char separator = MarkOr(params.Get("columnSeparator"), 0);
    if (!qor_udm_csv_find_marks(content.data(), static_cast<uint32_t>(content.size()), &decimal,
                                &separator)) {
      Log("No header row?");
      return 0;
    }
    documentId = ImportText(path, content, kQorUdmFileCsv, decimal, separator);
  } else {
    if (isUnknown || format == "xmbl" || format == "hmbl" || format == "jmbl" || format == "ymbl") {
      Log("Trying to parse string as XMBL");
      const std::string_view xml = WithoutXmlDeclaration(content);
      documentId =
          qor_udm_document_from_string(path.c_str(), xml.data(), static_cast<uint32_t>(xml.size()));
    }
    if (documentId == 0 && (isUnknown || format == "kbw2")) {
      Log("Trying to parse string as KBW2");
      documentId = ImportText(path, content, kQorUdmFileJson);
      // The file counts its bytes, of which UTF-16 has others.
      if (documentId == 0 && content.starts_with("{\""))
        documentId = ImportText(path, Utf16Bytes(content), kQorUdmFileJson);
    }
  }
  if (documentId == 0) Log("Unable to import document");
  return documentId;
}

// The old document is gone even if the new one fails, and mDocumentId is then 0. Unlike Open()
// this doesn't go on to LoadDocument().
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

// Brings the session type, devices, sensors and data over from the document in mDocumentId. A
// failure undoes nothing: the id stays set, and what was loaded or stored before it remains.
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
    // Just the existence of the settings matters here, but a fetched record has to be destroyed
    // all the same.
    if (collects) qor_udm_mbl_brain_info_destroy(&brain);
    mSessionType = collects ? kQorUdmSessionNormal : kQorUdmSessionManualEntry;
    // Noted, as the attached sensors are about to leave records that look like such settings.
    info.SetSessionType(mSessionType);
    // Only manual entry is written down. A document with collection settings leads to the normal
    // session again on the next load.
    if (!collects) info.Store();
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

std::vector<Udm::RequiredDevice> Udm::GetRequiredDevices() const {
  std::vector<RequiredDevice> devices;
  // One record serves all sources. Clear() empties it before each fetch, so the name has to be
  // copied out by then. A source that can't be read is left out.
  UdmRecord<_QorUdmSourceInfo, qor_udm_source_info_destroy> source;
  const uint32_t count = qor_udm_source_count(mDocumentId);
  for (uint32_t n = 0; n < count; ++n) {
    const uint32_t id = qor_udm_source_get_nth(mDocumentId, n);
    if (qor_udm_source_get_info(mDocumentId, id, source.Clear()))
      devices.push_back({UdmText(source->name), source->type, id});
  }
  return devices;
}

void Udm::PopulateRequiredDevices() const {
  for (const RequiredDevice& device : GetRequiredDevices()) {
    if (!IsNamelessSpectrometer(device)) {
      Log("%s, %d: adding required device '%s', sourceId %u", __func__, __LINE__,
          device.name.c_str(), device.sourceId);
      continue;
    }
    Log("%s, %d: adding required spec device, sourceId %u", __func__, __LINE__, device.sourceId);
    const auto listed = USBDeviceList::Instance()->GetDeviceList();
    // The simulated spectrometer can be switched on by the program itself, but not when the list
    // already has it. Real devices are just logged, and without a controller nothing is switched
    // on.
    if (device.kind == kQorUdmSourceSoft &&
        std::ranges::count(listed, kSoftDeviceDesc.productId, &USBDeviceDesc::productId) == 0)
      if (const auto controller = mExperiment.GetController()) controller->EnableSoftDevice();
  }
}

// Returns the first source with this name that isn't in `taken`, so that several devices of one
// name get a source each. With "SPEC" sources 4 and 7, taken {4} gives 7, and taken {4, 7} gives
// 0.
unsigned Udm::ClaimRequiredDevice(const std::string& name,
                                  const std::vector<uint32_t>& taken) const {
  // An empty name would otherwise match a nameless source that is no spectrometer.
  if (name.empty()) return 0;
  for (const RequiredDevice& device : GetRequiredDevices())
    if (ClaimName(device) == name && std::ranges::count(taken, device.sourceId) == 0)
      return device.sourceId;
  return 0;
}

// `age` comes in as the age of the caller's last export, or 0 to export in any case, and goes out
// as that of the new text. Null has two meanings that `age` tells apart: unchanged when the
// document is no newer, 0 when the export failed.
UdmOwnedText Udm::ExportToString(const pp::VarDictionary& params, unsigned& age) {
  if (SensorWorld::Instance()->UpdateDocument(mDocumentId) ||
      mExperiment.GetDataWorld().UpdateDocument()) {
    Stamp();
  }

  qor_udm_document_settle_age(mDocumentId);
  const unsigned current = qor_udm_document_age(mDocumentId);
  if (age != 0 && age == current) return nullptr;

  const std::string name = params.Get("name").AsString();
  _QorUdmExportOptions options;
  UdmOwnedText text;
  if (params.Get("format").AsStringView() == kCsv) {
    options.format = kQorUdmFileCsv;
    options.decimal_mark = MarkOr(params.Get("decimal"), '.');
    // The default depends on the decimal mark: with a decimal comma, 1,5 and 2 are written as
    // 1,5;2, since a comma between them would read as three columns.
    options.column_separator =
        MarkOr(params.Get("columnSeparator"), options.decimal_mark == ',' ? ';' : ',');
    text.reset(udm::ExportCsv(mDocumentId, name.c_str(), options,
                              std::bind_front(&Udm::ShowNumbers, this)));
  } else {
    text.reset(qor_udm_document_export_to_string(mDocumentId, name.c_str(), &options));
  }
  age = text ? current : 0;
  return text;
}

// Called back by the CSV export with a column's numbers, which it converts in place from the
// stored to the shown form. Those of a column without a store stay unchanged.
void Udm::ShowNumbers(uint32_t columnId, std::span<double> values) const {
  const auto store = mExperiment.GetDataWorld().FindStoreForColumn(columnId);
  // Among texts they are shown as they are.
  if (store && udm::PinnedColumn(mDocumentId, columnId).IsNumeric()) store->ToShown(0, values);
}

}  // namespace qor
