#pragma once

// The archive that a document lives in, with the files that travel along in it.

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "document/internal/Document.h"
#include "document/qor_udm_files.h"

// Starts a handle with the process-wide callbacks.
void qor_udm_mtar_init(MtarArchive* archive);

namespace udm {

// Whether a program has put its own input or output below the archives.
bool has_own_archive_io();

// A plain file that closes itself.
struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// An archive that closes itself.
class OpenArchive : public MtarArchive {
 public:
  OpenArchive(const std::string& path, const char* mode) {
    qor_udm_mtar_init(this);
    mError = mtar_open(this, path.c_str(), mode);
  }
  ~OpenArchive() { Close(); }
  OpenArchive(const OpenArchive&) = delete;
  OpenArchive& operator=(const OpenArchive&) = delete;

  // Why it is not open; MTAR_ESUCCESS when it is.
  int Error() const { return mError; }
  int Close() {
    if (mError != MTAR_ESUCCESS) return mError;
    mError = MTAR_EFAILURE;
    return mtar_close(this);
  }

 private:
  int mError;
};

// The bytes that a member of `size` bytes takes up: its header, its data and their padding.
uint64_t archive_member_length(uint64_t size);

// Appends a stretch of whole members of one archive to another.
int copy_archive_members(MtarArchive* from, uint32_t start, uint32_t end, MtarArchive* to);

// The member that holds the document itself. It is always the last one.
inline constexpr char kDocumentMember[] = "qorudm/data.udm";

// The document was opened from this archive: it lives there from now on, with the attachments that
// are found in it.
void adopt_archive(QorUdmDocument& document, const std::string& path, MtarArchive* archive)
    EXCLUDES(document.lock);

// Writes the document's attachments and its XML to `target`, where it lives from then on.
bool save_archive(QorUdmDocument& document, const std::string& target, std::string_view xml)
    REQUIRES(document.save_mutex) EXCLUDES(document.lock);

}  // namespace udm
