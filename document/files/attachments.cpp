#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/Archive.h"
#include "document/qor_udm_files.h"
#include "src/platform/Files.h"

namespace udm {

namespace {

constexpr std::string_view kPrefix = "qorudm/";
constexpr size_t kLongestMemberName = 99;
constexpr uint32_t kChunk = 512 * 1024;

using Sink = std::function<bool(const void* bytes, uint32_t size)>;

std::string stored_name(std::string_view name) {
  std::string stored(kPrefix);
  stored += name;
  if (stored.size() > kLongestMemberName) stored.resize(kLongestMemberName);
  return stored;
}

// Whether a tool that unpacks the archive would leave its folder for this member.
bool leads_outside(std::string member) {
  std::replace(member.begin(), member.end(), '\\', '/');
  member += '/';
  const bool is_absolute = member.size() > kPrefix.size() + 1 && member[kPrefix.size()] == '/';
  return is_absolute || member.find("/../") != member.npos;
}

// Whether the attachment is the one of that name, of which the archive may hold only a part.
bool is_called(const QorUdmAttachment& attachment, std::string_view name) {
  return attachment.given_name.empty() || attachment.given_name == name;
}

struct Member {
  uint32_t start;
  uint32_t size;
  uint64_t End() const { return start + archive_member_length(size); }
};

// Calls `visit(header, member)` for all members from the first on. Answers why it ended:
// MTAR_ENULLRECORD at the end of a sound archive or at a zeroed header, else what is wrong with the
// next one.
template <class Visit>
int for_each_member(MtarArchive* archive, Visit visit) {
  MtarHeader header;
  int error = mtar_rewind(archive);
  while (error == MTAR_ESUCCESS) {
    error = mtar_read_header(archive, &header);
    if (error != MTAR_ESUCCESS) break;
    visit(header, Member{archive->position, header.size});
    error = mtar_next(archive);
  }
  return error;
}

// Whether nothing but zeros lies at the header that was read last and behind it.
bool is_at_end(MtarArchive* archive) {
  constexpr std::array<char, 512> zeros = {};
  std::array<char, 512> block;
  if (mtar_seek(archive, archive->last_header) != MTAR_ESUCCESS) return false;
  while (archive->read(archive, block.data(), block.size()) == MTAR_ESUCCESS)
    if (block != zeros) return false;
  return true;
}

// Where an attachment that isn't in the archive yet comes from: memory or a file.
class Source {
 public:
  explicit Source(const QorUdmAttachment& attachment) : mAttachment(attachment) {
    if (attachment.data != nullptr) {
      mSize = attachment.size;
    } else if (qor::GetFileSize(attachment.source_path, &mSize)) {
      mFile.reset(std::fopen(attachment.source_path.c_str(), "rb"));
    }
  }

  bool IsReadable() const { return mAttachment.data != nullptr || mFile != nullptr; }
  uint64_t Size() const { return mSize; }

  // A file that has grown meanwhile is cut; one that has shrunk fails.
  bool Read(const Sink& sink) const {
    if (mAttachment.data != nullptr) {
      return mSize == 0 || sink(mAttachment.data.get(), mAttachment.size);
    }
    std::vector<char> buffer(static_cast<size_t>(std::min<uint64_t>(mSize, kChunk)));
    for (uint64_t left = mSize; left > 0;) {
      const uint32_t size = static_cast<uint32_t>(std::min<uint64_t>(left, kChunk));
      if (std::fread(buffer.data(), 1, size, mFile.get()) != size) return false;
      if (!sink(buffer.data(), size)) return false;
      left -= size;
    }
    return true;
  }

 private:
  const QorUdmAttachment& mAttachment;
  File mFile;
  uint64_t mSize = 0;
};

// One attachment on its way into a new archive: from its source, or else as the member that the
// old archive has.
struct Part {
  const QorUdmAttachment* attachment = nullptr;
  std::unique_ptr<Source> source = nullptr;
  Member old_member = {};
  uint64_t Size() const { return source != nullptr ? source->Size() : old_member.size; }
};

int write_from_source(const Part& part, MtarArchive* archive) {
  const uint32_t size = static_cast<uint32_t>(part.Size());
  const char* name = part.attachment->name.c_str();
  int error = mtar_write_file_header(archive, name, size);
  if (error != MTAR_ESUCCESS) return error;
  const bool read = part.source->Read([&](const void* bytes, uint32_t length) {
    error = mtar_write_data(archive, bytes, length);
    return error == MTAR_ESUCCESS;
  });
  return read || error != MTAR_ESUCCESS ? error : MTAR_EREADFAIL;
}

// Members that stay as they are and lie side by side are copied in one stretch.
int write_parts(const std::vector<Part>& parts, MtarArchive* old_archive, MtarArchive* archive) {
  for (size_t i = 0; i < parts.size(); ++i) {
    int error;
    if (parts[i].source != nullptr) {
      error = write_from_source(parts[i], archive);
    } else {
      const uint32_t start = parts[i].old_member.start;
      uint64_t end = parts[i].old_member.End();
      while (i + 1 < parts.size() && parts[i + 1].source == nullptr &&
             parts[i + 1].old_member.start == end) {
        end = parts[++i].old_member.End();
      }
      error = copy_archive_members(old_archive, start, static_cast<uint32_t>(end), archive);
    }
    if (error != MTAR_ESUCCESS) return error;
  }
  return MTAR_ESUCCESS;
}

struct SavePlan {
  std::vector<Part> parts = {};
  std::vector<const QorUdmAttachment*> lost = {};
  bool out_of_reach = false;  // the lost ones may still be in the old archive
  bool complete = true;       // every attachment is written as it should be
  uint64_t length = 0;
};

using Members = std::map<std::string, Member>;

// Finds an attachment's bytes: in its source when they aren't in the archive yet, else there.
bool find_bytes(const QorUdmAttachment& attachment, const Members& old_members, Part* part) {
  part->attachment = &attachment;
  if (attachment.dirty) {
    part->source = std::make_unique<Source>(attachment);
    if (part->source->IsReadable()) return true;
    UDM_LOG(kLogError, "cannot read '%s'", attachment.source_path.c_str());
    part->source = nullptr;
  }
  const auto old_member = old_members.find(attachment.name);
  if (old_member == old_members.end()) return false;
  part->old_member = old_member->second;
  return true;
}

// Finds the archive's members; true when there can't be any others. A header that is zeroed looks
// like the end, but more follows it; and where the whole rest is, the document is missing, too.
bool read_members(OpenArchive* archive, Members* members) {
  if (archive->Error() != MTAR_ESUCCESS) return false;
  const int end = for_each_member(archive, [&](const MtarHeader& header, const Member& member) {
    members->emplace(header.name, member);
  });
  return end == MTAR_ENULLRECORD && members->contains(kDocumentMember) && is_at_end(archive);
}

// Plans where each attachment comes from.
void plan_parts(const std::vector<QorUdmAttachment>& attachments, OpenArchive* old_archive,
                SavePlan* plan) {
  Members old_members;
  const bool old_is_whole = read_members(old_archive, &old_members);
  for (const QorUdmAttachment& attachment : attachments) {
    Part part;
    const bool found = find_bytes(attachment, old_members, &part);
    if (!found || (attachment.dirty && part.source == nullptr)) plan->complete = false;
    if (found) {
      plan->length += archive_member_length(part.Size());
      plan->parts.push_back(std::move(part));
    } else if (!attachment.dirty) {
      UDM_LOG(kLogError, "'%s' is no longer in the archive", attachment.name.c_str());
      plan->out_of_reach = !old_is_whole;
      plan->lost.push_back(&attachment);
    }
  }
}

bool write_members(const SavePlan& plan, MtarArchive* old_archive, std::string_view xml,
                   MtarArchive* archive) {
  const uint32_t size = static_cast<uint32_t>(xml.size());
  return write_parts(plan.parts, old_archive, archive) == MTAR_ESUCCESS &&
         mtar_write_file_header(archive, kDocumentMember, size) == MTAR_ESUCCESS &&
         mtar_write_data(archive, xml.data(), size) == MTAR_ESUCCESS &&
         mtar_finalize(archive) == MTAR_ESUCCESS;
}

// Opens an archive at the path, and closes it when `write(archive)` has filled it.
template <class Write>
bool write_archive(const std::string& path, Write write) {
  OpenArchive archive(path, "w");
  if (archive.Error() != MTAR_ESUCCESS) {
    UDM_LOG(kLogError, "mtar_open() failed");
    return false;
  }
  const bool written = write(&archive);
  return archive.Close() == MTAR_ESUCCESS && written;
}

bool replace_archive(const std::string& target, const SavePlan& plan, OpenArchive* old_archive,
                     std::string_view xml) {
  qor::FileReplacement replacement(target);
  return replacement.IsReady() &&
         write_archive(replacement.WritingPath(),
                       [&](MtarArchive* archive) {
                         return write_members(plan, old_archive, xml, archive);
                       }) &&
         replacement.Commit();
}

// A program's own output knows no place beside the target. So everything is gathered in memory
// before the target, which may be the old archive, is opened.
bool overwrite_archive(const std::string& target, const SavePlan& plan, OpenArchive* old_archive,
                       std::string_view xml) {
  std::string bytes;
  bytes.reserve(plan.length);
  MtarArchive gathered;
  gathered.stream = &bytes;
  gathered.write = [](MtarArchive* self, const void* piece, uint32_t size) -> int {
    static_cast<std::string*>(self->stream)->append(static_cast<const char*>(piece), size);
    return MTAR_ESUCCESS;
  };
  if (!write_members(plan, old_archive, xml, &gathered)) return false;
  old_archive->Close();
  return write_archive(target, [&](MtarArchive* archive) {
    return archive->write(archive, bytes.data(), gathered.position) == MTAR_ESUCCESS;
  });
}

// The attachment as it was when the save began; the end when it was replaced meanwhile and is still
// to be written.
std::vector<QorUdmAttachment>::iterator find_unchanged(std::vector<QorUdmAttachment>& attachments,
                                                       const QorUdmAttachment& saved) {
  return std::find_if(attachments.begin(), attachments.end(), [&](const QorUdmAttachment& now) {
    return now.name == saved.name && now.dirty == saved.dirty && now.data == saved.data &&
           now.source_path == saved.source_path;
  });
}

}  // namespace

void adopt_archive(QorUdmDocument& document, const std::string& path, MtarArchive* archive) {
  std::vector<QorUdmAttachment> found;
  for_each_member(archive, [&](const MtarHeader& header, const Member&) {
    if (std::strcmp(header.name, kDocumentMember) == 0) return;
    const auto same_name = [&](const auto& other) { return other.name == header.name; };
    if (std::any_of(found.begin(), found.end(), same_name)) return;
    UDM_LOG(kLogProgress, "found attachment %s (%u bytes)", header.name, header.size);
    found.emplace_back();
    found.back().name = header.name;
    found.back().size = header.size;
  });
  qor::WriterLock lock(document.lock);
  document.archive_path = path;
  document.attachments = std::move(found);
}

bool save_archive(QorUdmDocument& document, const std::string& target, std::string_view xml) {
  std::vector<QorUdmAttachment> attachments;
  std::string old_path;
  {
    qor::ReaderLock lock(document.lock);
    attachments = document.attachments;
    old_path = document.archive_path;
  }

  if (std::ranges::any_of(attachments, &QorUdmAttachment::dirty)) {
    UDM_LOG(kLogProgress, "dirty attachments");
  }
  SavePlan plan = {.length = archive_member_length(xml.size()) + 2 * archive_member_length(0)};
  OpenArchive old_archive(old_path, "r");
  plan_parts(attachments, &old_archive, &plan);
  const bool has_own_io = has_own_archive_io();
  uint64_t target_size = 0;
  if (plan.out_of_reach &&
      (has_own_io || target == old_path || qor::GetFileSize(target, &target_size))) {
    return false;
  }
  if (plan.length > std::numeric_limits<uint32_t>::max()) {
    UDM_LOG(kLogError, "an archive cannot hold 4 GiB or more");
    return false;
  }
  if (!(has_own_io ? overwrite_archive : replace_archive)(target, plan, &old_archive, xml)) {
    UDM_LOG(kLogError, "mtar write failed");
    return false;
  }
  if (plan.out_of_reach) return false;

  qor::WriterLock lock(document.lock);
  document.archive_path = target;
  for (const Part& part : plan.parts) {
    const auto saved = find_unchanged(document.attachments, *part.attachment);
    if (part.source == nullptr || saved == document.attachments.end()) continue;
    saved->size = static_cast<uint32_t>(part.Size());
    saved->data = nullptr;
    saved->dirty = false;
  }
  for (const QorUdmAttachment* attachment : plan.lost) {
    const auto lost = find_unchanged(document.attachments, *attachment);
    if (lost != document.attachments.end()) document.attachments.erase(lost);
  }
  return plan.complete;
}

}  // namespace udm

using namespace udm;

namespace {

constexpr char kOnlyArchives[] = "Attachments can only be added to archives";

// An attachment as it is now, or nothing when the document has none of that name.
std::optional<QorUdmAttachment> find_attachment(QorUdmDocument& document, const char* name) {
  const std::string stored = stored_name(name);
  qor::ReaderLock lock(document.lock);
  if (document.archive_path.empty()) {
    UDM_LOG(kLogError, "%s", kOnlyArchives);
    return std::nullopt;
  }
  for (const QorUdmAttachment& attachment : document.attachments) {
    if (attachment.name.size() < kPrefix.size()) {
      UDM_LOG(kLogError, "all archive files should have 'qorudm/' prefix");
    } else if (attachment.name == stored && is_called(attachment, name)) {
      return attachment;
    }
  }
  return std::nullopt;
}

std::string archive_path(QorUdmDocument& document) {
  qor::ReaderLock lock(document.lock);
  return document.archive_path;
}

// Hands an attachment's bytes to `sink` piece by piece.
bool extract(QorUdmDocument& document, const QorUdmAttachment& attachment, const Sink& sink) {
  if (attachment.dirty) {
    const Source source(attachment);
    return source.IsReadable() && source.Read(sink);
  }
  OpenArchive archive(archive_path(document), "r");
  MtarHeader header;
  if (archive.Error() != MTAR_ESUCCESS ||
      mtar_find(&archive, attachment.name.c_str(), &header) != MTAR_ESUCCESS) {
    return false;
  }
  std::vector<char> buffer(std::min(header.size, kChunk));
  for (uint32_t left = header.size; left > 0;) {
    const uint32_t size = std::min(left, kChunk);
    if (mtar_read_data(&archive, buffer.data(), size) != MTAR_ESUCCESS) return false;
    if (!sink(buffer.data(), size)) return false;
    left -= size;
  }
  return true;
}

bool add_attachment(QorUdmDocumentId id, const char* name, QorUdmAttachment attachment) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || name == nullptr) return false;
  attachment.name = stored_name(name);
  attachment.given_name = name;
  attachment.dirty = true;
  qor::WriterLock lock(document->lock);
  if (document->archive_path.empty()) {
    UDM_LOG(kLogError, "%s", kOnlyArchives);
    return false;
  }
  if (attachment.name == kDocumentMember) {
    UDM_LOG(kLogError, "'%s' is the document itself", kDocumentMember);
    return false;
  }
  if (leads_outside(attachment.name)) {
    UDM_LOG(kLogError, "'%s' leads out of the archive", name);
    return false;
  }
  const auto old = std::find_if(document->attachments.begin(), document->attachments.end(),
                                [&](const auto& other) { return other.name == attachment.name; });
  if (old == document->attachments.end()) {
    document->attachments.push_back(std::move(attachment));
    return true;
  }
  if (!is_called(*old, name)) {
    UDM_LOG(kLogError, "another attachment is stored as '%s' already", attachment.name.c_str());
    return false;
  }
  const bool same_source =
      !attachment.source_path.empty() && old->source_path == attachment.source_path;
  if (!same_source) *old = std::move(attachment);
  return true;
}

}  // namespace

uint32_t qor_udm_document_get_attachment_size(QorUdmDocumentId id, const char* name) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || name == nullptr) return 0;
  const auto attachment = find_attachment(*document, name);
  return attachment ? attachment->size : 0;
}

bool qor_udm_document_extract_attachment(QorUdmDocumentId id, const char* name,
                                         const char* output_path) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || name == nullptr || output_path == nullptr) return false;
  const auto attachment = find_attachment(*document, name);
  if (!attachment || qor::IsSameFile(archive_path(*document), output_path)) return false;
  // The file that is there may be the attachment's own source, so it stays until all is copied.
  qor::FileReplacement replacement(output_path);
  if (!replacement.IsReady()) return false;
  File output(std::fopen(replacement.WritingPath().c_str(), "wb"));
  if (output == nullptr) return false;
  const bool copied = extract(*document, *attachment, [&](const void* bytes, uint32_t size) {
    return std::fwrite(bytes, 1, size, output.get()) == size;
  });
  return std::fclose(output.release()) == 0 && copied && replacement.Commit();
}

bool qor_udm_document_extract_attachment_as_data(QorUdmDocumentId id, const char* name,
                                                 uint8_t* buffer, uint32_t buffer_size) {
  const DocumentRef document = get_document(id);
  if (document == nullptr || name == nullptr || buffer == nullptr) return false;
  const auto attachment = find_attachment(*document, name);
  if (!attachment) return false;
  uint32_t used = 0;
  return extract(*document, *attachment, [&](const void* bytes, uint32_t size) {
    if (size > buffer_size - used) {
      UDM_LOG(kLogError, "Buffer not big enough to extract attachment.");
      return false;
    }
    std::memcpy(buffer + used, bytes, size);
    used += size;
    return true;
  });
}

bool qor_udm_document_add_attachment_as_data(QorUdmDocumentId id, const char* name, uint8_t* bytes,
                                             uint32_t size) {
  if (bytes == nullptr) return false;
  auto release_if_added = std::make_shared<bool>(false);
  QorUdmAttachment attachment;
  attachment.size = size;
  attachment.data = {bytes, [release_if_added](uint8_t* data) {
                       if (*release_if_added) std::free(data);
                     }};
  // A copy: ours keeps the bytes until the flag is set, though another thread may replace them.
  return *release_if_added = add_attachment(id, name, attachment);
}

bool qor_udm_document_add_attachment_as_path(QorUdmDocumentId id, const char* name,
                                             const char* source_path) {
  if (source_path == nullptr) return false;
  QorUdmAttachment attachment;
  attachment.source_path = source_path;
  uint64_t size = 0;
  if (qor::GetFileSize(source_path, &size)) {
    attachment.size = static_cast<uint32_t>(std::min<uint64_t>(size, UINT32_MAX));
  }
  return add_attachment(id, name, std::move(attachment));
}
