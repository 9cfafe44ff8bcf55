/*
 * Opens, imports, saves and exports documents by choosing the handler that suits the format and
 * the container. Opening tries a file as an archive first and as bare XML next; both routes feed
 * parse_document_text through a callback, and qor_udm_document_load makes the document from the
 * tree. Imports of CSV and JSON create a document first and then fill it by its id. A save turns
 * the document into text and writes it to the archive or the bare file. Saves to a file hold
 * save_mutex throughout, while lock covers short reads of paths and attachments.
 */
#include "document/qor_udm_files.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/Archive.h"
#include "document/internal/Csv.h"
#include "document/internal/CsvText.h"
#include "document/internal/Document.h"
#include "document/internal/Load.h"
#include "src/platform/Files.h"

using namespace udm;

namespace {

// Text takes over the buffers that document_to_text returns and releases them with std::free, also
// on an early return.
struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
using Text = std::unique_ptr<char, Free>;

// ---- Opening ----

// The document in an archive. It is loaded without a path: the name that it goes by is in its text.
QorUdmDocumentId open_archive(MtarArchive* archive, const char* path) {
  MtarHeader header;
  const int error = mtar_find(archive, kDocumentMember, &header);
  if (error != MTAR_ESUCCESS) {
    UDM_LOG(kLogError, "'%s' holds no document: %s", path, mtar_strerror(error));
    return 0;
  }
  // Counts down the bytes of the member still to be read, so that no read goes past its end. A
  // member of 10000 bytes with a 4000-byte buffer gives reads of 4000, 4000 and 2000, and then a 0
  // for the end.
  uint32_t left = header.size;
  const xmlDocPtr tree = parse_document_text([&](std::span<char> buffer) -> int {
    const uint32_t size = static_cast<uint32_t>(std::min<size_t>(buffer.size(), left));
    if (size > 0 && mtar_read_data(archive, buffer.data(), size) != MTAR_ESUCCESS) return -1;
    left -= size;
    return static_cast<int>(size);
  });
  if (tree == nullptr) {
    UDM_LOG(kLogError, "Failed to parse document '%s'", path);
    return 0;
  }
  const QorUdmDocumentId id = qor_udm_document_load(tree, nullptr);
  if (const DocumentRef document = get_document(id)) adopt_archive(*document, path, archive);
  return id;
}

// Fallback for a path that didn't open as an archive. A file that can't be opened leaves tree null
// and ends in the same message as one that doesn't parse.
QorUdmDocumentId open_bare_xml(const char* path) {
  const File file(std::fopen(path, "rb"));
  xmlDocPtr tree = nullptr;
  if (file != nullptr) {
    tree = parse_document_text([&](std::span<char> buffer) -> int {
      const size_t size = std::fread(buffer.data(), 1, buffer.size(), file.get());
      // fread gives a short count both at the end of the file and on an error; ferror tells the
      // two apart.
      return std::ferror(file.get()) != 0 ? -1 : static_cast<int>(size);
    });
  }
  if (tree == nullptr) {
    UDM_LOG(kLogError, "Failed to parse document '%s'", path);
    return 0;
  }
  return qor_udm_document_load(tree, path);
}

bool qor_udm_document_from_kbw2_string(QorUdmDocumentId id, const char* bytes, uint32_t length) {
  if (kbw_parse_document(id, bytes, length)) return true;
  UDM_LOG(kLogError, "Parsing of KBW2 document failed");
  return false;
}

// Reads the whole file into memory, because kbw_parse_document jumps between offsets in it.
bool qor_udm_document_from_kbw2_file(QorUdmDocumentId id, const char* path) {
  const File file(path != nullptr ? std::fopen(path, "rb") : nullptr);
  if (file == nullptr) {
    UDM_LOG(kLogError, "Failed to open '%s' for reading", path != nullptr ? path : "");
    return false;
  }
  uint64_t size = 0;
  // kbw_parse_document takes a 32-bit length, so a file of 4 GiB or more is refused here instead
  // of having its size cut by the cast below.
  if (!qor::GetFileSize(path, &size) || size > std::numeric_limits<uint32_t>::max()) {
    UDM_LOG(kLogError, "Failed to read '%s' size", path);
    return false;
  }
  if (size == 0) {
    UDM_LOG(kLogError, "File '%s' has zero size", path);
    return false;
  }
  UDM_LOG(kLogProgress, "allocating %lld bytes for kbw document", static_cast<long long>(size));
  std::vector<char> bytes(size);
  // A short read counts as a failure; otherwise the zero bytes left in the vector would be parsed
  // as part of the file.
  if (std::fread(bytes.data(), 1, size, file.get()) != size) {
    UDM_LOG(kLogError, "Failed to read contents of '%s'", path);
    return false;
  }
  return kbw_parse_document(id, bytes.data(), static_cast<uint32_t>(size));
}

// What the two import functions do with each format.
struct Importers {
  std::function<QorUdmDocumentId()> open_native;
  std::function<bool(QorUdmDocumentId)> fill_from_csv;
  std::function<bool(QorUdmDocumentId)> fill_from_json;
};

// Picks the importer for the format. The check for null options comes first, because the callers'
// lambdas read the decimal mark and the separator through that pointer.
QorUdmDocumentId import_document(const _QorUdmImportOptions* options, const Importers& importers) {
  if (options == nullptr) {
    UDM_LOG(kLogError, "Invalid parameters");
    return 0;
  }
  if (options->format == kQorUdmFileNative) return importers.open_native();
  if (options->format != kQorUdmFileCsv && options->format != kQorUdmFileJson) {
    UDM_LOG(kLogError, "Unsupported import format %u", options->format);
    return 0;
  }
  const QorUdmDocumentId id = qor_udm_document_new(&options->new_document);
  if (id == 0) return 0;
  const bool is_csv = options->format == kQorUdmFileCsv;
  // If the importer fails, the new document is freed with whatever it had received, and the caller
  // gets 0.
  if ((is_csv ? importers.fill_from_csv : importers.fill_from_json)(id)) return id;
  qor_udm_document_free(id);
  return 0;
}

// ---- Saving ----

// Anything but an archive in the archive's place would destroy the attachments that only the
// archive holds.
bool would_lose_attachments(QorUdmDocument& document, const std::string& path) {
  qor::ReaderLock lock(document.lock);
  // An attachment that isn't dirty counts as stored in the archive. A document whose attachments
  // are all dirty, or that has none, passes whatever the path is.
  const bool has_stored = std::any_of(document.attachments.begin(), document.attachments.end(),
                                      [](const auto& attachment) { return !attachment.dirty; });
  if (!has_stored || !qor::IsSameFile(document.archive_path, path)) return false;
  UDM_LOG(kLogError, "'%s' holds the document's attachments", path.c_str());
  return true;
}

// Writes the document as XML with no archive around it. path goes to document_to_text alone; the
// file that is written is the one that data_path names after that call.
bool write_bare_xml(QorUdmDocument& document, const char* path) REQUIRES(document.save_mutex) {
  size_t length = 0;
  const Text text(document_to_text(document, path, &length));
  if (text == nullptr) return false;
  std::string target;
  {
    // The block ends the lock before would_lose_attachments takes the same lock again.
    qor::ReaderLock lock(document.lock);
    target = document.data_path;
  }
  if (would_lose_attachments(document, target)) return false;
  if (qor::ReplaceFile(target, {text.get(), length})) return true;
  UDM_LOG(kLogError, "Failed to write '%s'", target.c_str());
  return false;
}

}  // namespace

QorUdmDocumentId qor_udm_document_open(const char* path) {
  if (path == nullptr) {
    UDM_LOG(kLogError, "missing required argument");
    return 0;
  }
  // A path that doesn't open as an archive, a missing file included, goes on to open_bare_xml,
  // which then reports the failure.
  OpenArchive archive(path, "r");
  return archive.Error() == MTAR_ESUCCESS ? open_archive(&archive, path) : open_bare_xml(path);
}

QorUdmDocumentId qor_udm_document_from_string(const char* path, const char* bytes,
                                              uint32_t length) {
  // The first byte is checked too, so a buffer that starts with a terminator counts as empty
  // whatever its length says.
  if (bytes == nullptr || length == 0 || bytes[0] == '\0') {
    UDM_LOG(kLogError, "content not supplied");
    return 0;
  }
  std::string_view rest(bytes, length);
  const xmlDocPtr tree = parse_document_text([&](std::span<char> buffer) -> int {
    const size_t size = rest.copy(buffer.data(), buffer.size());
    rest.remove_prefix(size);
    return static_cast<int>(size);
  });
  if (tree == nullptr) {
    UDM_LOG(kLogError, "Failed to parse document from string");
    return 0;
  }
  return qor_udm_document_load(tree, path);
}

bool qor_udm_csv_find_marks(const char* bytes, uint32_t length, char* decimal_mark,
                            char* column_separator) {
  if (bytes == nullptr || decimal_mark == nullptr || column_separator == nullptr) return false;
  return find_csv_marks({bytes, length}, decimal_mark, column_separator);
}

QorUdmDocumentId qor_udm_document_import_from_string(const char* bytes, uint32_t length,
                                                     const _QorUdmImportOptions* options) {
  // The lambdas capture by reference, which holds because import_document runs them before it
  // returns. JSON here means the KBW2 format.
  return import_document(
      options,
      {[&] { return qor_udm_document_from_string(nullptr, bytes, length); },
       [&](QorUdmDocumentId id) {
         return parse_csv_buffer(id, bytes, length, options->decimal_mark,
                                 options->column_separator);
       },
       [&](QorUdmDocumentId id) { return qor_udm_document_from_kbw2_string(id, bytes, length); }});
}

QorUdmDocumentId qor_udm_document_import(const char* path, const _QorUdmImportOptions* options) {
  return import_document(
      options, {[&] { return qor_udm_document_open(path); },
                [&](QorUdmDocumentId id) {
                  return parse_csv_file(id, path, options->decimal_mark, options->column_separator);
                },
                [&](QorUdmDocumentId id) { return qor_udm_document_from_kbw2_file(id, path); }});
}

// Saves a document in the form that it has: with an archive_path an archive is written, without
// one the bare XML. save_mutex is held from choosing the target to the end of the write.
bool qor_udm_document_write(QorUdmDocumentId id, const char* path) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return false;
  qor::MutexLock saving(document->save_mutex);
  std::string target;
  {
    qor::ReaderLock lock(document->lock);
    target = document->archive_path;
  }
  if (target.empty()) return write_bare_xml(*document, path);

  // A null path saves over the document's own archive; a given path sends the archive there.
  if (path != nullptr) target = path;
  UDM_LOG(kLogProgress, "Archive to be written to %s", target.c_str());
  size_t length = 0;
  const Text xml(document_to_text(*document, target.c_str(), &length));
  if (xml == nullptr) {
    UDM_LOG(kLogError, "QorUdmDocument: failed to export XMBL string (file_name '%s')",
            target.c_str());
    return false;
  }
  return save_archive(*document, target, {xml.get(), length});
}

bool qor_udm_document_export(QorUdmDocumentId id, const char* path,
                             const _QorUdmExportOptions* options) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || options == nullptr) return false;
  switch (options->format) {
    case kQorUdmFileNative: {
      qor::MutexLock saving(document->save_mutex);
      return write_bare_xml(*document, path);
    }
    case kQorUdmFileCsv:
      if (path != nullptr && would_lose_attachments(*document, path)) return false;
      return qor_udm_document_as_csv_internal(id, path, options->decimal_mark,
                                              options->column_separator, nullptr, nullptr);
    default:
      UDM_LOG(kLogError, "Export type %u not supported", options->format);
      return false;
  }
}

// Hands the text to the caller instead of a file. The native buffer comes straight from
// document_to_text, so it has to be released with std::free.
char* qor_udm_document_export_to_string(QorUdmDocumentId id, const char* path,
                                        const _QorUdmExportOptions* options) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || options == nullptr) return nullptr;
  switch (options->format) {
    case kQorUdmFileNative: {
      size_t length = 0;
      char* text = document_to_text(*document, path, &length);
      if (text == nullptr) {
        UDM_LOG(kLogError, "QorUdmDocument: failed to export XMBL string (file_name '%s')",
                path != nullptr ? path : "");
      }
      return text;
    }
    case kQorUdmFileCsv:
      return ExportCsv(id, path, *options, {});
    default:
      UDM_LOG(kLogError, "Export type %u not supported", options->format);
      return nullptr;
  }
}

uint32_t qor_udm_document_get_file_format(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return 0;
  qor::ReaderLock lock(document->lock);
  return document->info().file_format;
}

bool qor_udm_document_update_file_format(QorUdmDocumentId id) {
  const DocumentRef document = get_document(id);
  if (document == nullptr) return false;
  Change change(*document);
  if (document->info().file_format == kFileFormat) return true;
  set_tag_int(document->root, Tag::UDMFileFormat, kFileFormat);
  // The tag in the tree and the info record both hold the format, so both are set within the same
  // change. Starting from a copy keeps the other fields of the record.
  _QorUdmDocumentInfo info = document->info();
  info.file_format = kFileFormat;
  document->set_info(info);
  change.BumpAge();
  return true;
}
