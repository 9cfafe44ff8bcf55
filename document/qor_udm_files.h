#pragma once

#include <cstddef>
#include <cstdint>

#include "document/qor_udm_core.h"

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

// Documents as files: opening, importing, saving and exporting them, the files that travel inside
// them (attachments), and the archive format that holds both.
//
// Any thread may call these functions. Texts and buffers handed out are malloc'ed and belong to
// the caller, who frees them with free().

// ---------------------------------------------------------------------------------------------
// Opening and importing

enum QorUdmFileKind : uint32_t {
  kQorUdmFileNative = 0,  // an archive or bare XML
  kQorUdmFileCsv = 1,
  kQorUdmFileJson = 2,  // import only
};

struct _QorUdmImportOptions {
  uint32_t format = kQorUdmFileNative;
  _QorUdmNewDocumentInfo new_document;  // what a document made from CSV or JSON starts as
  // CSV only, where both must be set. qor_udm_csv_find_marks finds them in the text.
  char decimal_mark = 0;
  char column_separator = 0;
};

// Opens a native document, an archive or bare XML. Returns its handle, which the caller frees with
// qor_udm_document_free, or 0.
QorUdmDocumentId qor_udm_document_open(const char* path);

// Opens native XML text. The path, which may be null, is remembered as the document's own: where
// it is written when a save names none.
QorUdmDocumentId qor_udm_document_from_string(const char* path, const char* bytes, uint32_t length);

// Looks at a CSV text to find those of its two marks that are 0. False, with nothing to go by, when
// it has no line end.
bool qor_udm_csv_find_marks(const char* bytes, uint32_t length, char* decimal_mark,
                            char* column_separator);

// Make a document from bytes or from a file in any of the three formats. `length` counts bytes.
QorUdmDocumentId qor_udm_document_import_from_string(const char* bytes, uint32_t length,
                                                     const _QorUdmImportOptions* options);
QorUdmDocumentId qor_udm_document_import(const char* path, const _QorUdmImportOptions* options);

// ---------------------------------------------------------------------------------------------
// Saving and exporting

struct _QorUdmExportOptions {
  uint32_t format = kQorUdmFileNative;
  char decimal_mark = '.';      // CSV only
  char column_separator = ',';  // CSV only
};

// Saves the document: as an archive when it was created for one or opened from one, else as bare
// XML. Without a path it goes where it came from. A path given here, or to the exports below,
// becomes the document's own path and file name.
//
// The file is replaced in one step once everything has been written: whatever goes wrong, the
// answer is false and the old file is still there, whole. Its mode, and a symbolic link that leads
// to it, stay. Attachments go along, also to a new path. While the archive that holds them is out
// of reach or damaged, the answer is false and the document stays where it lives; only where the
// path names no file yet, what can be saved is left there. But an attachment whose source is gone,
// or that somebody has taken out of the archive, holds nothing up: the rest is saved, and the
// answer is false.
bool qor_udm_document_write(QorUdmDocumentId document, const char* path);

// Writes bare XML (also for a document that lives in an archive) or CSV.
bool qor_udm_document_export(QorUdmDocumentId document, const char* path,
                             const _QorUdmExportOptions* options);

// The same as text; null on failure.
char* qor_udm_document_export_to_string(QorUdmDocumentId document, const char* path,
                                        const _QorUdmExportOptions* options);

// The number of the file format that the document is in; this library writes 2. The update raises
// an older document's number to it.
uint32_t qor_udm_document_get_file_format(QorUdmDocumentId document);
bool qor_udm_document_update_file_format(QorUdmDocumentId document);

// ---------------------------------------------------------------------------------------------
// Attachments: files that travel inside a document's archive, such as movies

// A name is stored with at most 92 bytes. A longer one is found by its whole text all the same,
// but two names that are stored alike cannot both be used. One that leads out of the archive's
// folder, by a step ".." or a leading "/", is refused.

// 0 when there is no such attachment.
uint32_t qor_udm_document_get_attachment_size(QorUdmDocumentId document, const char* name);

// Copy an attachment out, to a file or into a buffer of at least its size.
bool qor_udm_document_extract_attachment(QorUdmDocumentId document, const char* name,
                                         const char* output_path);
bool qor_udm_document_extract_attachment_as_data(QorUdmDocumentId document, const char* name,
                                                 uint8_t* buffer, uint32_t buffer_size);

// Add an attachment or replace the one of that name; the archive gets it with the next save.
// `bytes` come from malloc and belong to the document when the answer is true. A source file is
// read during that save and must still be there.
bool qor_udm_document_add_attachment_as_data(QorUdmDocumentId document, const char* name,
                                             uint8_t* bytes, uint32_t size);
bool qor_udm_document_add_attachment_as_path(QorUdmDocumentId document, const char* name,
                                             const char* source_path);

// ---------------------------------------------------------------------------------------------
// The archive: the classic tar layout with an owner mark of this library in every header

enum MtarError : int {
  MTAR_ESUCCESS = 0,
  MTAR_EFAILURE = -1,  // also: a size that is no octal number of 32 bits
  MTAR_EOPENFAIL = -2,
  MTAR_EREADFAIL = -3,  // also: a member that reaches past the end of its file
  MTAR_EWRITEFAIL = -4,
  MTAR_ESEEKFAIL = -5,
  MTAR_EBADCHKSUM = -6,
  MTAR_ENULLRECORD = -7,
  MTAR_ENOTFOUND = -8,
  MTAR_EFOREIGN = -9,  // no owner mark: not written by this library
};

struct MtarArchive;

// Input and output that an archive runs over. Each returns an MtarError; reads and writes are
// whole or fail. `open` leaves what it opened in the archive's `stream`.
using MtarOpen = int (*)(MtarArchive*, const char* path, const char* mode);
using MtarRead = int (*)(MtarArchive*, void* buffer, uint32_t size);
using MtarWrite = int (*)(MtarArchive*, const void* bytes, uint32_t size);
using MtarSeek = int (*)(MtarArchive*, uint32_t offset);
using MtarClose = int (*)(MtarArchive*);

// An open archive, used by one thread at a time. Start with a zeroed one; null callbacks become
// the standard stream functions when it is opened. Programs declare it by these nine fields.
struct MtarArchive {
  MtarOpen open = nullptr;
  MtarRead read = nullptr;
  MtarWrite write = nullptr;
  MtarSeek seek = nullptr;
  MtarClose close = nullptr;
  void* stream = nullptr;
  uint32_t position = 0;
  uint32_t remaining_data = 0;  // of the member being read or written
  uint32_t last_header = 0;
};

enum MtarType : uint32_t { MTAR_TREG = '0', MTAR_TDIR = '5' };

struct MtarHeader {
  uint32_t mode = 0;
  uint32_t owner = 0;
  uint32_t size = 0;
  uint32_t mtime = 0;
  uint32_t type = 0;
  char name[101] = {};
  char linkname[101] = {};
};

// Mode "r" needs an archive whose first header is sound, and allows updating it where the file
// does; "w" starts a new file; "a" appends.
int mtar_open(MtarArchive* archive, const char* path, const char* mode);
int mtar_close(MtarArchive* archive);

int mtar_seek(MtarArchive* archive, uint32_t offset);
int mtar_rewind(MtarArchive* archive);
int mtar_next(MtarArchive* archive);

// Leaves the archive at the member's header. `header` may be null.
int mtar_find(MtarArchive* archive, const char* name, MtarHeader* header);

// Reads the header at the present place and stays there.
int mtar_read_header(MtarArchive* archive, MtarHeader* header);

// Reads the member at the present place, piece by piece; after its last byte the archive is back
// at its header.
int mtar_read_data(MtarArchive* archive, void* buffer, uint32_t size);

// A member is a header, then as many bytes as it announces, in any number of pieces.
int mtar_write_header(MtarArchive* archive, const MtarHeader* header);
int mtar_write_file_header(MtarArchive* archive, const char* name, uint32_t size);
int mtar_write_dir_header(MtarArchive* archive, const char* name);
int mtar_write_data(MtarArchive* archive, const void* bytes, uint32_t size);
int mtar_finalize(MtarArchive* archive);

const char* mtar_strerror(int error);

// The callbacks that every archive of the library starts with from now on; null ones mean the
// standard stream functions. Call it before documents are used. With callbacks of its own a program
// also answers for what a failed save leaves: the target is opened with the path that the save was
// given, once all that belongs into it has been read, and is written over.
void qor_udm_setup_mtar_io(MtarOpen open, MtarRead read, MtarWrite write, MtarSeek seek,
                           MtarClose close);

// ---------------------------------------------------------------------------------------------
// The imported JSON document format

// Fills a document that has just been created from the bytes of such a file, in 8-bit text or in
// UTF-16. False when header, table of contents, data sets or columns can't be read; what else can't
// be read is logged and left out. The caller frees the document when the answer is false.
bool kbw_parse_document(QorUdmDocumentId document, const void* bytes, uint32_t length);

enum JsonTokenType : uint32_t {
  kJsonObject = 1,
  kJsonArray = 2,
  kJsonString = 3,
  kJsonPrimitive = 4,
};

// One piece of a JSON text. The tokens of a text lie in an array in the order of the text, so the
// tokens below an object or array follow it directly. A program may build them itself.
struct JsonToken {
  uint32_t type;
  uint32_t start;  // where the token's text starts and ends; the quotes of a string don't count
  uint32_t end;
  uint32_t size;          // members, elements, or 1 for a member's key
  uint32_t subtree_size;  // what token_real_size answers; 0 where it hasn't been counted
};

// How many tokens belong to an object or array, itself included; 1 for any other.
uint32_t token_real_size(const JsonToken* token);

// Look into objects and arrays. What isn't there gives null, NaN, 0 or false; what is of the wrong
// type does too and is logged. Escapes in the texts are left as they are.
const JsonToken* json_object_property(const char* text, const JsonToken* object, const char* name);
double json_object_property_as_double(const char* text, const JsonToken* object, const char* name);
uint32_t json_object_property_as_id(const char* text, const JsonToken* object, const char* name);
char* json_object_property_as_string_id(const char* text, const JsonToken* object,
                                        const char* name);
char* json_object_property_as_string(const char* text, const JsonToken* object, const char* name);
bool json_object_property_as_bool(const char* text, const JsonToken* object, const char* name);
const JsonToken* json_object_nth(const char* text, const JsonToken* object, int n);
double json_object_nth_as_double(const char* text, const JsonToken* object, int n);
const JsonToken* json_array_nth(const char* text, const JsonToken* array, int n);
uint32_t json_array_nth_as_id(const char* text, const JsonToken* array, int n);
char* json_array_nth_as_string_id(const char* text, const JsonToken* array, int n);
double json_array_nth_as_double(const char* text, const JsonToken* array, int n);

}  // extern "C"
#pragma GCC visibility pop
