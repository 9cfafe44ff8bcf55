/*
 * Helpers shared by the file tests: they create documents, fill them, move attachments in and out,
 * and repair the sum of a changed tar header. Functions that return a document id leave its
 * release to the caller, who usually wraps it in OwnedDocument.
 */
#pragma once

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "document/qor_udm.h"
#include "tests/document/TestDocument.h"

// A document that is freed with the test.
class OwnedDocument {
 public:
  // Takes over the id. 0, the result of a failed call, is allowed and is not freed.
  explicit OwnedDocument(QorUdmDocumentId id) : mId(id) {}
  ~OwnedDocument() {
    if (mId != 0) qor_udm_document_free(mId);
  }
  // A copy would free the same document twice.
  OwnedDocument(const OwnedDocument&) = delete;
  OwnedDocument& operator=(const OwnedDocument&) = delete;
  operator QorUdmDocumentId() const { return mId; }

 private:
  const QorUdmDocumentId mId;
};

// The info keeps the pointer it is given, so `path` must live until the info has been used.
inline _QorUdmNewDocumentInfo NewInfo(const char* path, bool archive = false) {
  _QorUdmNewDocumentInfo info;
  info.path = path;
  info.app_version = "6.1.2";
  info.build_date = "2026-01-02";
  info.creator_os = kQorUdmOsLinux;
  info.creator_app = kQorUdmAppKelbrin;
  info.archive = archive;
  return info;
}

inline QorUdmDocumentId NewDocument(const std::string& path, bool archive = false) {
  const _QorUdmNewDocumentInfo info = NewInfo(path.c_str(), archive);
  return qor_udm_document_new(&info);
}

// Adds a data set with one column that holds the values.
inline uint32_t AddColumn(QorUdmDocumentId document, const std::vector<double>& values) {
  _QorUdmDatasetInfo dataset;
  dataset.name = "Run 1";
  _QorUdmDatacolumnInfo column;
  column.name = "Position";
  column.store_type = kQorUdmStoreManual;
  // The inner call runs first, because the column needs the id of the data set that it goes into.
  const uint32_t id =
      qor_udm_datacolumn_add(document, qor_udm_dataset_add(document, &dataset), &column);
  qor_udm_datacell_set_doubles(document, id, 0, values.data(), static_cast<uint32_t>(values.size()),
                               true);
  return id;
}

inline uint32_t FirstColumn(QorUdmDocumentId document) {
  return qor_udm_datacolumn_get_nth(document, qor_udm_dataset_get_nth(document, 0), 0);
}

// The document takes over the malloc'ed copy if the call succeeds. If it fails, the copy still
// belongs to this function and is freed here.
inline bool Attach(QorUdmDocumentId document, const char* name, const std::string& bytes) {
  // One byte more than needed, so that empty input doesn't ask malloc for 0 bytes, which may
  // return null.
  uint8_t* copy = static_cast<uint8_t*>(std::malloc(bytes.size() + 1));
  bytes.copy(reinterpret_cast<char*>(copy), bytes.size());
  const uint32_t size = static_cast<uint32_t>(bytes.size());
  if (qor_udm_document_add_attachment_as_data(document, name, copy, size)) return true;
  std::free(copy);
  return false;
}

// Asks for the size first and extracts into a string of that length. A failed extraction gives
// "(none)", which a test can compare like any content.
inline std::string Attachment(QorUdmDocumentId document, const char* name) {
  std::string bytes(qor_udm_document_get_attachment_size(document, name), '\0');
  uint8_t* buffer = reinterpret_cast<uint8_t*>(bytes.data());
  const uint32_t size = static_cast<uint32_t>(bytes.size());
  return qor_udm_document_extract_attachment_as_data(document, name, buffer, size) ? bytes
                                                                                   : "(none)";
}

// Puts the sum of an archive's changed header right, so that only the change itself is wrong.
inline void SealHeader(char* block) {
  // The sum is defined with its own eight bytes counted as blanks, so they are blanked before
  // adding up.
  std::memset(block + 148, ' ', 8);
  unsigned sum = 0;
  // Bytes count as unsigned. As signed values, those above 127 would lower the sum.
  for (int i = 0; i < 512; ++i) sum += static_cast<unsigned char>(block[i]);
  // Writes six digits and a zero, and the eighth byte stays blank. The largest sum, 512 times 255,
  // is 377000 in octal and fits.
  std::snprintf(block + 148, 7, "%06o", sum);
}
