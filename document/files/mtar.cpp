/*
 * Reads and writes tar archives through five callbacks in the handle, with the C file functions as
 * defaults. When mtar_read_header succeeds, it leaves the place at the header's start, from where
 * mtar_read_data and mtar_next each begin. For writing, a header promises a size, mtar_write_data
 * delivers it in pieces and pads the last block, and mtar_finalize ends the archive. Both
 * directions share position, the place in the archive, and remaining_data, what the current member
 * still has to come.
 */
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <limits>
#include <optional>
#include <string_view>
#include <vector>

#include "document/internal/Archive.h"
#include "document/qor_udm_files.h"
#include "src/platform/Files.h"

// Offsets are 32 bits wide in the interface, so an archive ends below 4 GiB. Everything that a
// header says is added up in 64 bits and compared with that limit and with the file's length: a
// damaged size must neither wrap round nor make anybody allocate memory for bytes that aren't
// there.

namespace {

constexpr uint32_t kBlock = 512;
constexpr std::string_view kOwnerMark = "qorudm";

struct Field {
  uint32_t offset;
  uint32_t length;
};
constexpr Field kName = {0, 100};
constexpr Field kMode = {100, 8};
constexpr Field kOwner = {108, 8};
constexpr Field kSize = {124, 12};
constexpr Field kTime = {136, 12};
constexpr Field kChecksum = {148, 8};
constexpr Field kType = {156, 1};
constexpr Field kLinkName = {157, 100};
constexpr Field kOwnerName = {265, 32};

struct Callbacks {
  MtarOpen open;
  MtarRead read;
  MtarWrite write;
  MtarSeek seek;
  MtarClose close;
};
// Process-wide defaults that qor_udm_mtar_init copies into a handle. A null entry is no error:
// mtar_open puts the matching file function in its place.
Callbacks mtar_callbacks = {};

std::FILE* Stream(MtarArchive* archive) {
  return static_cast<std::FILE*>(archive->stream);
}

int file_open(MtarArchive* archive, const char* path, const char* mode) {
  std::FILE* file = std::fopen(path, mode);
  if (file == nullptr) return MTAR_EOPENFAIL;
  archive->stream = file;
  return MTAR_ESUCCESS;
}

int file_read(MtarArchive* archive, void* buffer, uint32_t size) {
  return std::fread(buffer, 1, size, Stream(archive)) == size ? MTAR_ESUCCESS : MTAR_EREADFAIL;
}

int file_write(MtarArchive* archive, const void* bytes, uint32_t size) {
  return std::fwrite(bytes, 1, size, Stream(archive)) == size ? MTAR_ESUCCESS : MTAR_EWRITEFAIL;
}

int file_seek(MtarArchive* archive, uint32_t offset) {
  return std::fseek(Stream(archive), offset, SEEK_SET) == 0 ? MTAR_ESUCCESS : MTAR_ESEEKFAIL;
}

int file_close(MtarArchive* archive) {
  // What was still buffered may not fit on the disk: that is a failed write, not a detail.
  return std::fclose(Stream(archive)) == 0 ? MTAR_ESUCCESS : MTAR_EWRITEFAIL;
}

// The file's length, and a limit that nothing reaches where it isn't known. Moves the place in the
// file.
uint64_t Length(MtarArchive* archive) {
  constexpr uint64_t kUnknown = std::numeric_limits<uint64_t>::max();
  // With another open callback the stream need not be a FILE, so the length stays unknown and the
  // size check in mtar_read_header lets everything pass.
  if (archive->open != file_open || std::fseek(Stream(archive), 0, SEEK_END) != 0) return kUnknown;
  const long length = std::ftell(Stream(archive));
  return length < 0 ? kUnknown : static_cast<uint64_t>(length);
}

using Block = std::array<char, kBlock>;

uint32_t Checksum(const Block& block) {
  uint32_t sum = 0;
  for (uint32_t i = 0; i < kBlock; ++i) {
    const bool counted = i < kChecksum.offset || i >= kChecksum.offset + kChecksum.length;
    // The checksum field counts as eight blanks, so the sum is the same before and after it is
    // filled in. Bytes are added as unsigned, whatever the sign of char is on the platform.
    sum += counted ? static_cast<unsigned char>(block[i]) : ' ';
  }
  return sum;
}

// A number field: octal digits up to a blank, a zero byte or the field's end. An empty one is 0.
std::optional<uint32_t> ReadOctal(const Block& block, Field field) {
  uint64_t value = 0;
  for (uint32_t i = 0; i < field.length; ++i) {
    const char c = block[field.offset + i];
    if (c == '\0' || c == ' ') break;
    if (c < '0' || c > '7') return std::nullopt;
    value = value * 8 + static_cast<uint64_t>(c - '0');
    // Checked after each digit: value is below 2^32 whenever it is multiplied by 8, so the 64 bits
    // can't wrap.
    if (value > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  }
  return static_cast<uint32_t>(value);
}

void WriteOctal(Block& block, Field field, uint32_t value) {
  char text[16];
  const int length = std::snprintf(text, sizeof text, "%o", value);
  // The zero byte goes in where there is room. The greatest size, 4294967295, is 37777777777 in
  // octal: eleven digits and the zero fill its 12 bytes exactly.
  std::memcpy(&block[field.offset], text, std::min<size_t>(length + 1, field.length));
}

void ReadText(const Block& block, Field field, char* out) {
  const size_t length = strnlen(&block[field.offset], field.length);
  std::memcpy(out, &block[field.offset], length);
  out[length] = '\0';
}

void WriteText(Block& block, Field field, const char* text) {
  // No zero byte is written. A text shorter than its field ends properly only because the block
  // was zeroed before.
  std::memcpy(&block[field.offset], text, strnlen(text, field.length));
}

// Moves the archive's idea of its place along with what was read or written.
int Advance(MtarArchive* archive, uint32_t size) {
  const uint64_t position = uint64_t{archive->position} + size;
  if (position > std::numeric_limits<uint32_t>::max()) return MTAR_EFAILURE;
  archive->position = static_cast<uint32_t>(position);
  return MTAR_ESUCCESS;
}

int Write(MtarArchive* archive, const void* bytes, uint32_t size) {
  // Counting comes first, so that bytes which would pass the 32-bit limit never reach the
  // callback.
  if (const int error = Advance(archive, size)) return error;
  return archive->write(archive, bytes, size);
}

}  // namespace

void qor_udm_setup_mtar_io(MtarOpen open, MtarRead read, MtarWrite write, MtarSeek seek,
                           MtarClose close) {
  // Handles that were initialised earlier keep the callbacks they have.
  mtar_callbacks = {open, read, write, seek, close};
}

void qor_udm_mtar_init(MtarArchive* archive) {
  *archive = {};
  archive->open = mtar_callbacks.open;
  archive->read = mtar_callbacks.read;
  archive->write = mtar_callbacks.write;
  archive->seek = mtar_callbacks.seek;
  archive->close = mtar_callbacks.close;
}

const char* mtar_strerror(int error) {
  switch (error) {
    case MTAR_ESUCCESS:
      return "success";
    case MTAR_EFAILURE:
      return "failure";
    case MTAR_EOPENFAIL:
      return "could not open";
    case MTAR_EREADFAIL:
      return "could not read";
    case MTAR_EWRITEFAIL:
      return "could not write";
    case MTAR_ESEEKFAIL:
      return "could not seek";
    case MTAR_EBADCHKSUM:
      return "bad checksum";
    case MTAR_ENULLRECORD:
      return "null record";
    case MTAR_ENOTFOUND:
      return "file not found";
    default:
      return "unknown error";
  }
}

int mtar_open(MtarArchive* archive, const char* path, const char* mode) {
  if (archive->open == nullptr) archive->open = file_open;
  if (archive->read == nullptr) archive->read = file_read;
  if (archive->write == nullptr) archive->write = file_write;
  if (archive->seek == nullptr) archive->seek = file_seek;
  if (archive->close == nullptr) archive->close = file_close;
  if (path == nullptr || mode == nullptr) return MTAR_EOPENFAIL;

  const bool reading = std::strchr(mode, 'r') != nullptr;
  if (reading) {
    // A file that may not be changed can still be read.
    if (archive->open(archive, path, "r+b") != MTAR_ESUCCESS &&
        archive->open(archive, path, "rb") != MTAR_ESUCCESS) {
      return MTAR_EOPENFAIL;
    }
    // Reading one header right away turns down what is no usable archive, including one that
    // begins with a null record. After success the place is the start again. After a failure the
    // archive is already closed and must not be closed again; OpenArchive keeps to that through
    // mError.
    MtarHeader first;
    const int error = mtar_read_header(archive, &first);
    if (error != MTAR_ESUCCESS) mtar_close(archive);
    return error;
  }
  const char* update = std::strchr(mode, 'w') != nullptr   ? "w+b"
                       : std::strchr(mode, 'a') != nullptr ? "a+b"
                                                           : mode;
  return archive->open(archive, path, update) == MTAR_ESUCCESS ? MTAR_ESUCCESS : MTAR_EOPENFAIL;
}

int mtar_close(MtarArchive* archive) {
  return archive->close(archive);
}

int mtar_seek(MtarArchive* archive, uint32_t offset) {
  const int error = archive->seek(archive, offset);
  archive->position = offset;
  return error;
}

int mtar_rewind(MtarArchive* archive) {
  // Otherwise mtar_read_data would go on with the previous member's data instead of reading a
  // header.
  archive->remaining_data = 0;
  archive->last_header = 0;
  return mtar_seek(archive, 0);
}

int mtar_next(MtarArchive* archive) {
  MtarHeader header;
  if (const int error = mtar_read_header(archive, &header)) return error;
  // The place is the header's start again, so the step covers the header and the padded data: 1000
  // bytes of data make it 512 + 1024 = 1536.
  const uint64_t next = archive->position + udm::archive_member_length(header.size);
  if (next > std::numeric_limits<uint32_t>::max()) return MTAR_ESEEKFAIL;
  return mtar_seek(archive, static_cast<uint32_t>(next));
}

int mtar_find(MtarArchive* archive, const char* name, MtarHeader* header) {
  // The search starts at the front, so the first of several members with the same name is found.
  int error = mtar_rewind(archive);
  MtarHeader found;
  while (error == MTAR_ESUCCESS) {
    error = mtar_read_header(archive, &found);
    if (error != MTAR_ESUCCESS) break;
    if (std::strcmp(found.name, name) == 0) {
      if (header != nullptr) *header = found;
      // The place is now the header of this member and remaining_data is 0, so mtar_read_data can
      // follow directly.
      return MTAR_ESUCCESS;
    }
    error = mtar_next(archive);
  }
  // A null record is the regular end. A file that stops before one still gives a read error.
  return error == MTAR_ENULLRECORD ? MTAR_ENOTFOUND : error;
}

int mtar_read_header(MtarArchive* archive, MtarHeader* header) {
  archive->last_header = archive->position;
  Block block;
  if (const int error = archive->read(archive, block.data(), kBlock)) return error;
  if (const int error = Advance(archive, kBlock)) return error;
  // A checksum written here begins with a digit, so a zero byte means the zero block that ends an
  // archive. This return and the foreign one leave the place behind the block.
  if (block[kChecksum.offset] == '\0') return MTAR_ENULLRECORD;
  if (std::string_view(&block[kOwnerName.offset], kOwnerMark.size()) != kOwnerMark) {
    return MTAR_EFOREIGN;
  }
  // Length moves the place in the file, so it has to come before the seek back to the header.
  const uint64_t length = Length(archive);
  if (const int error = mtar_seek(archive, archive->last_header)) return error;
  if (ReadOctal(block, kChecksum) != Checksum(block)) return MTAR_EBADCHKSUM;

  const auto mode = ReadOctal(block, kMode);
  const auto owner = ReadOctal(block, kOwner);
  const auto size = ReadOctal(block, kSize);
  const auto time = ReadOctal(block, kTime);
  if (!mode || !owner || !size || !time) return MTAR_EFAILURE;
  // The position is the header's start again. Padding isn't counted, so a last member with all its
  // data but no padding is accepted.
  const uint64_t end = uint64_t{archive->position} + kBlock + *size;
  if (end > length) return MTAR_EREADFAIL;

  *header = {.mode = *mode, .owner = *owner, .size = *size, .mtime = *time};
  header->type = static_cast<unsigned char>(block[kType.offset]);
  ReadText(block, kName, header->name);
  ReadText(block, kLinkName, header->linkname);
  return MTAR_ESUCCESS;
}

int mtar_read_data(MtarArchive* archive, void* buffer, uint32_t size) {
  // Nothing remaining means that a member begins: its header is read and stepped over. If 1000
  // bytes are read as 600 and 400, only the first call does this.
  if (archive->remaining_data == 0) {
    MtarHeader header;
    if (const int error = mtar_read_header(archive, &header)) return error;
    if (const int error = mtar_seek(archive, archive->position + kBlock)) return error;
    archive->remaining_data = header.size;
  }
  if (size > archive->remaining_data) return MTAR_EREADFAIL;
  if (const int error = archive->read(archive, buffer, size)) return error;
  if (const int error = Advance(archive, size)) return error;
  archive->remaining_data -= size;
  // At the end of the data the place returns to this member's header: reading again repeats the
  // member, and mtar_next goes on to the following one.
  return archive->remaining_data == 0 ? mtar_seek(archive, archive->last_header) : MTAR_ESUCCESS;
}

int mtar_write_header(MtarArchive* archive, const MtarHeader* header) {
  Block block = {};
  WriteText(block, kName, header->name);
  WriteOctal(block, kMode, header->mode);
  WriteOctal(block, kOwner, header->owner);
  WriteOctal(block, kSize, header->size);
  WriteOctal(block, kTime, header->mtime);
  block[kType.offset] = static_cast<char>(header->type != 0 ? header->type : MTAR_TREG);
  WriteText(block, kLinkName, header->linkname);
  std::copy(kOwnerMark.begin(), kOwnerMark.end(), &block[kOwnerName.offset]);
  block[kOwnerName.offset + kOwnerMark.size()] = 4;
  block[kOwnerName.offset + kOwnerMark.size() + 2] = 1;

  char checksum[kChecksum.length + 1];
  // Six digits, a zero byte and a blank. Six are enough: 504 bytes of 255 and eight blanks add up
  // to 128776, octal 373410.
  std::snprintf(checksum, sizeof checksum, "%06o%c ", Checksum(block), '\0');
  std::memcpy(&block[kChecksum.offset], checksum, kChecksum.length);

  // mtar_write_data must now deliver exactly this many bytes before the next header, since the
  // padding is written only when the count reaches 0.
  archive->remaining_data = header->size;
  return Write(archive, block.data(), kBlock);
}

int mtar_write_file_header(MtarArchive* archive, const char* name, uint32_t size) {
  MtarHeader header = {.mode = 0664, .size = size, .type = MTAR_TREG};
  std::memcpy(header.name, name, strnlen(name, kName.length));
  return mtar_write_header(archive, &header);
}

int mtar_write_dir_header(MtarArchive* archive, const char* name) {
  MtarHeader header = {.mode = 0775, .type = MTAR_TDIR};
  std::memcpy(header.name, name, strnlen(name, kName.length));
  return mtar_write_header(archive, &header);
}

int mtar_write_data(MtarArchive* archive, const void* bytes, uint32_t size) {
  if (size > archive->remaining_data) return MTAR_EWRITEFAIL;
  if (const int error = Write(archive, bytes, size)) return error;
  archive->remaining_data -= size;
  if (archive->remaining_data != 0) return MTAR_ESUCCESS;

  constexpr char zeros[kBlock / 2] = {};
  // The outer remainder turns 512 into 0 when the data ends on a block's boundary.
  const uint32_t padding = (kBlock - archive->position % kBlock) % kBlock;
  // The binary digits of the padding choose the pieces, so 256 zeros serve for up to 511 bytes:
  // after 1000 bytes of data, the missing 24 are written as 16 and 8.
  for (uint32_t piece = kBlock / 2; piece > 0; piece /= 2) {
    if ((padding & piece) == 0) continue;
    if (const int error = Write(archive, zeros, piece)) return error;
  }
  return MTAR_ESUCCESS;
}

int mtar_finalize(MtarArchive* archive) {
  // mtar_read_header takes the first of these blocks for the null record, as its checksum field
  // starts with a zero byte.
  constexpr Block zeros = {};
  for (int i = 0; i < 2; ++i) {
    if (const int error = Write(archive, zeros.data(), kBlock)) return error;
  }
  return MTAR_ESUCCESS;
}

namespace udm {

bool has_own_archive_io() {
  const Callbacks& own = mtar_callbacks;
  return own.open != nullptr || own.read != nullptr || own.write != nullptr ||
         own.seek != nullptr || own.close != nullptr;
}

uint64_t archive_member_length(uint64_t size) {
  // Rounds the data up to whole blocks: with the header, 0 bytes take 512, 1 byte takes 1024 and
  // 513 take 1536.
  return kBlock + (size + kBlock - 1) / kBlock * kBlock;
}

// start must not lie behind end, as their difference is unsigned. The position of `from` doesn't
// follow the bytes read here, so it needs mtar_seek or mtar_rewind before it is read further. The
// direct way is open only when both streams are plain files.
int copy_archive_members(MtarArchive* from, uint32_t start, uint32_t end, MtarArchive* to) {
  if (from->read == file_read && to->write == file_write) {
    if (const int error = Advance(to, end - start)) return error;
    const bool copied = qor::CopyFileBytes(Stream(from), start, end - start, Stream(to));
    return copied ? MTAR_ESUCCESS : MTAR_EFAILURE;
  }
  constexpr uint32_t kChunk = 512 * 1024;
  std::vector<char> buffer(std::min(end - start, kChunk));
  int error = mtar_seek(from, start);
  while (error == MTAR_ESUCCESS && start < end) {
    const uint32_t size = std::min(end - start, kChunk);
    error = from->read(from, buffer.data(), size);
    if (error == MTAR_ESUCCESS) error = Write(to, buffer.data(), size);
    start += size;
  }
  return error;
}

}  // namespace udm
