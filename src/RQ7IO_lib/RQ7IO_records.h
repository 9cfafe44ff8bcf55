#pragma once

// The commands of the newer devices, and the records that travel as their payloads and responses.
// A record is laid out as on the wire, so its address and size go straight into
// RQ7IO_Device_SendCmdAndGetResponse. A response that is shorter leaves the rest as it was.

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

#include "src/sdk_shared/ByteOrder.h"

enum RQ7IOCommand : uint8_t {
#define RQ7IO_COMMAND(name, code) RQ7IO_CMD_ID_##name = code,
#include "src/RQ7IO_lib/RQ7IO_commands.inc"
#undef RQ7IO_COMMAND
};

// The one byte that a failed exchange leaves as its response, unless the device names its own.
enum RQ7IOFailure : uint8_t {
  RQ7IO_STATUS_BUSY = 0x30,
  RQ7IO_STATUS_CMD_FAILED = 0x32,
  RQ7IO_STATUS_NOT_COMPLETED =
      0x41,  // the device is well, but its answer, or the command, was lost
  RQ7IO_STATUS_TIMED_OUT = 0x50,
};

// The first byte of a notification. The last three are the library's own; a device sends 0x14 and
// 0x1A too, for a fault of its wireless link (second byte 1) and for a dropped measurement.
enum RQ7IONotification : uint8_t {
  RQ7IO_NOTIFICATION_OFFLINE_STATUS = 1,          // then RQ7IOOfflineStatus
  RQ7IO_NOTIFICATION_OFFLINE_STATUS_CHANGED = 2,  // the same
  RQ7IO_NOTIFICATION_OPEN_STATUS = 0x14,          // then the open status, one byte
  RQ7IO_NOTIFICATION_RESPONSE_READY = 0x19,       // then a zero byte
  RQ7IO_NOTIFICATION_COMM_ERROR = 0x1A,           // then the time of the error, 64 bits
};

namespace RQ7IO_wire {

// A little-endian number that needs no alignment; it reads and assigns like its type.
template <class T>
class Number {
 public:
  constexpr Number() = default;
  Number(T value) { sdk_shared::StoreLittleEndian(mBytes, value); }
  operator T() const { return Get(); }
  T Get() const { return sdk_shared::LoadLittleEndian<T>(mBytes); }

 private:
  uint8_t mBytes[sizeof(T)] = {};
};

// A text field, which ends at its first zero byte or fills its room.
template <size_t kSize>
class Text {
 public:
  std::string_view View() const {
    return {mBytes, static_cast<size_t>(std::find(mBytes, mBytes + kSize, '\0') - mBytes)};
  }
  // Keeps what fits before a closing zero byte.
  void Set(std::string_view text) {
    std::fill(mBytes + text.copy(mBytes, kSize - 1), mBytes + kSize, '\0');
  }

 private:
  char mBytes[kSize] = {};
};

using U16 = Number<uint16_t>;
using U32 = Number<uint32_t>;
using U64 = Number<uint64_t>;
using I32 = Number<int32_t>;
using I64 = Number<int64_t>;
using F32 = Number<float>;
using F64 = Number<double>;

// A record as the bytes that it is.
template <class Record>
auto BytesOf(Record& record) {
  static_assert(std::is_trivially_copyable_v<Record> && alignof(Record) == 1);
  using Byte = std::conditional_t<std::is_const_v<Record>, const uint8_t, uint8_t>;
  return std::span<Byte>(reinterpret_cast<Byte*>(&record), sizeof record);
}

// The record that `bytes` begin with. Where they end early, its fields are as they are made.
template <class Record>
Record RecordFrom(std::span<const uint8_t> bytes) {
  Record record;
  std::copy_n(bytes.begin(), std::min(bytes.size(), sizeof record), BytesOf(record).begin());
  return record;
}

}  // namespace RQ7IO_wire

// ---- Identity and measuring ----

struct RQ7IOFirmwareVersion {
  uint8_t majorNumber = 0;
  uint8_t minorNumber = 0;
  RQ7IO_wire::U16 build = {};
};

struct RQ7IOStatus {
  enum Flag : uint8_t { kFiniteCollections = 1, kOfflineLogging = 2, kLoggingMemory = 4 };
  uint8_t status = 0;
  uint8_t flags = 0;
  RQ7IOFirmwareVersion primary = {};
  RQ7IOFirmwareVersion secondary = {};
  uint8_t batteryPercent = 0;
  uint8_t chargerState = 0;  // 1 while charging
};
static_assert(sizeof(RQ7IOStatus) == 12);

struct RQ7IOStart {
  int8_t channel = -1;  // -1: those of the mask
  uint8_t sampleAtZero = 1;
  RQ7IO_wire::U32 channelMask = 0xFFFFFFFFu;
  uint8_t reserved[8] = {};
};
static_assert(sizeof(RQ7IOStart) == 14);

struct RQ7IOPeriod {
  int8_t channel = -1;  // -1: all
  uint8_t reserved = 0;
  RQ7IO_wire::U64 microseconds = {};
};
static_assert(sizeof(RQ7IOPeriod) == 10);

struct RQ7IOMemoryRange {
  static constexpr uint32_t kMaxRead = 247;
  static constexpr uint32_t kMaxWrite = 242;
  static constexpr int8_t kDevicesOwn = 0x66;
  int8_t memory = kDevicesOwn;
  RQ7IO_wire::U32 address = {};
  uint8_t count = 0;
};
static_assert(sizeof(RQ7IOMemoryRange) == 6);

// The payload that writes the first of some bytes, as many as one command takes.
class RQ7IOMemoryWrite {
 public:
  RQ7IOMemoryWrite(int8_t memory, uint32_t address, std::span<const uint8_t> bytes)
      : mRange{memory, address, static_cast<uint8_t>(std::min(bytes.size(), sizeof mBytes))} {
    std::copy_n(bytes.begin(), mRange.count, mBytes);
  }
  std::span<const uint8_t> Payload() const {
    return RQ7IO_wire::BytesOf(*this).first(sizeof mRange + mRange.count);
  }

 private:
  RQ7IOMemoryRange mRange;
  uint8_t mBytes[RQ7IOMemoryRange::kMaxWrite] = {};
};

// Stands at address 0 of a device's memory. The primary block holds the device map.
struct RQ7IOMemoryHeader {
  RQ7IO_wire::U32 primaryAddress = {};
  RQ7IO_wire::U32 primaryLength = {};
  RQ7IO_wire::U32 secondaryAddress = {};
  RQ7IO_wire::U32 secondaryLength = {};
};
static_assert(sizeof(RQ7IOMemoryHeader) == 16);

struct RQ7IODeviceInfo {
  RQ7IO_wire::Text<16> orderCode = {};
  RQ7IO_wire::Text<16> serialNumber = {};
  RQ7IO_wire::Text<32> name = {};
  RQ7IO_wire::U16 manufacturerId = {};
  RQ7IO_wire::U16 year = {};
  uint8_t month = 0;  // 1 to 12
  uint8_t day = 0;
  RQ7IOFirmwareVersion primary = {};
  RQ7IOFirmwareVersion secondary = {};
  uint8_t bleAddress[6] = {};
  RQ7IO_wire::U32 memorySize = {};
  RQ7IO_wire::Text<64> description = {};
};
static_assert(sizeof(RQ7IODeviceInfo) == 152);

struct RQ7IOChannelInfo {
  enum NumericType : uint8_t { kReal64 = 0, kInt32 = 1 };
  uint8_t channel = 0;
  uint8_t reserved = 0;
  RQ7IO_wire::U32 sensorId = {};
  uint8_t numericType = kReal64;
  uint8_t samplingMode = 0;
  RQ7IO_wire::Text<60> description = {};
  RQ7IO_wire::Text<32> unit = {};
  RQ7IO_wire::F64 firstRangeValue = {};
  RQ7IO_wire::F64 minimum = {};
  RQ7IO_wire::F64 maximum = {};
  RQ7IO_wire::U32 minPeriod = {};  // the periods are microseconds
  RQ7IO_wire::U64 maxPeriod = {};
  RQ7IO_wire::U32 typicalPeriod = {};
  RQ7IO_wire::U32 periodStep = {};
  RQ7IO_wire::U32 incompatibilityMask = {};  // channels that can't measure beside this one
};
static_assert(sizeof(RQ7IOChannelInfo) == 148);

// ---- Finite collections: runs of a fixed length that a device records by itself ----

struct tagRQ7IOGetFiniteCollectionStatusCmdResponsePayload {
  enum State : uint8_t {
    kIdle = 0,
    kArmed = 1,
    kCollecting = 2,
    kCollectingRemotely = 3,
    kDataAvailable = 4,
    kArming = 5,
  };
  uint8_t state = kIdle;
  uint8_t channel = 0;
  uint8_t reserved1[2] = {};
  RQ7IO_wire::U32 channelMask = {};
  RQ7IO_wire::U32 measurements = {};
  RQ7IO_wire::U32 preTriggerCount = {};
  uint8_t reserved2[8] = {};
  RQ7IO_wire::U32 startMicroseconds = {};
  uint8_t reserved3[8] = {};
};
using RQ7IOFiniteStatus = tagRQ7IOGetFiniteCollectionStatusCmdResponsePayload;
static_assert(sizeof(RQ7IOFiniteStatus) == 36);

// Sent twice: first to learn how many samples the device will take, then to commit to them.
struct RQ7IOFiniteParams {
  uint8_t triggerChannel = 0;
  uint8_t triggerSlope = 0;  // 1 rising, 2 falling
  RQ7IO_wire::U32 channelMask = {};
  RQ7IO_wire::F64 triggerThreshold = {};
  uint8_t reserved1[8] = {};
  RQ7IO_wire::U32 samples = {};
  RQ7IO_wire::U32 preTriggerCount = {};
  uint8_t checkOnly = 0;
  uint8_t remote = 0;
  uint8_t reserved2[2] = {};
};
static_assert(sizeof(RQ7IOFiniteParams) == 34);

struct RQ7IORetrieval {
  RQ7IO_wire::U32 first = {};
  RQ7IO_wire::U32 count = 0xFFFFFFFFu;  // all
};
static_assert(sizeof(RQ7IORetrieval) == 8);

// ---- The scratch area, which a device keeps for the application ----

struct RQ7IOScratchSize {
  RQ7IO_wire::U32 bytes = {};
  uint8_t reserved[4] = {};
};
static_assert(sizeof(RQ7IOScratchSize) == 8);

struct RQ7IOScratchHeader {
  uint8_t block = 0;
  uint8_t reserved[7] = {};
};

struct RQ7IOScratchBlock {
  RQ7IOScratchHeader header = {};
  uint8_t data[128] = {};
};
static_assert(sizeof(RQ7IOScratchBlock) == 136);

// ---- Calibration procedures ----

struct RQ7IOSequenceInfo {
  static constexpr uint8_t kUserCalibration = 2;
  uint8_t reserved[2] = {};
  RQ7IO_wire::Text<60> name = {};
  uint8_t kind = 0;
  uint8_t steps = 0;
};
static_assert(sizeof(RQ7IOSequenceInfo) == 64);

struct RQ7IOStepAddress {
  uint8_t sequence = 0;
  uint8_t step = 0;
};

struct RQ7IOStepInfo {
  // The types 1 to 3 are further commands of the step before.
  enum Type : uint8_t {
    kInput = 0,
    kBlockingStart = 4,
    kBlockingStatus = 5,
    kBlockingResult = 6,
    kBlockingInput = 7,
  };
  enum InputKind : uint8_t { kValue = 1, kRange = 2, kValueInBounds = 3, kValueWithTolerances = 4 };
  uint8_t reserved1 = 0;
  uint8_t type = 0;
  RQ7IO_wire::U32 commandValue = {};
  RQ7IO_wire::Text<60> name = {};
  RQ7IO_wire::Text<16> unit = {};
  uint8_t inputKind = 0;
  RQ7IO_wire::F32 value = {};
  RQ7IO_wire::F32 lower = {};
  RQ7IO_wire::F32 upper = {};
  uint8_t reserved2[4] = {};
};
static_assert(sizeof(RQ7IOStepInfo) == 99);

enum RQ7IOSequenceAction : uint8_t {
  RQ7IO_PROCEDURE_SEQUENCE_CONTROL_START = 1,
  RQ7IO_PROCEDURE_SEQUENCE_CONTROL_STOP = 2,
  RQ7IO_PROCEDURE_SEQUENCE_CONTROL_STOP_AND_KEEP = 3,
  RQ7IO_PROCEDURE_SEQUENCE_CONTROL_RESTART_INPUT = 4,
  RQ7IO_PROCEDURE_SEQUENCE_CONTROL_RESTART_STATUS = 6,
};

struct RQ7IOSequenceControl {
  uint8_t sequence = 0;
  uint8_t action = 0;
  uint8_t reserved[16] = {};
  RQ7IO_wire::I64 secondsSinceEpoch = {};
};
static_assert(sizeof(RQ7IOSequenceControl) == 26);

struct RQ7IOStepResult {
  static constexpr uint8_t kPass = 1;
  enum Type : uint8_t { kShareOfSecondRange = 3, kStatus = 5, kResult = 6 };
  uint8_t status = 0;
  uint8_t reserved1[2] = {};
  uint8_t type = 0;
  uint8_t reserved2[64] = {};
  RQ7IO_wire::Text<17> unit = {};
  RQ7IO_wire::F32 value = {};
  RQ7IO_wire::F32 firstLow = {};
  RQ7IO_wire::F32 firstHigh = {};
  RQ7IO_wire::F32 secondLow = {};
  RQ7IO_wire::F32 secondHigh = {};
  RQ7IO_wire::F32 noisePeak = {};
  RQ7IO_wire::F32 noiseLimit = {};
};
static_assert(sizeof(RQ7IOStepResult) == 113);

struct RQ7IOStorageControl {
  enum Action : uint8_t { kCommit = 0, kFinishFactoryReset = 2, kBeginFactoryReset = 3 };
  uint8_t action = kCommit;
  uint8_t reserved[16] = {};
};
static_assert(sizeof(RQ7IOStorageControl) == 17);

struct RQ7IOStorageInfo {
  static constexpr uint8_t kFactory = 1, kUser = 2;
  uint8_t factoryState = 0;  // kFactory when there is such a calibration
  uint8_t userState = 0;     // kUser when there is one
  uint8_t inUse = 0;
  RQ7IO_wire::I64 factoryTime = {};  // seconds since 1970
  RQ7IO_wire::I64 userTime = {};
  RQ7IO_wire::I64 sessionTime = {};
};
static_assert(sizeof(RQ7IOStorageInfo) == 27);

// ---- Attributes: the settings that a device describes itself ----

struct RQ7IOAttributeInfo {
  enum Kind : uint8_t { kList = 0, kAction = 2 };  // any other is a value
  enum Flag : uint8_t { kWritable = 1, kThirdFlag = 2, kVisible = 4, kAvailable = 16 };
  uint8_t kind = 0;
  uint8_t reserved = 0;
  uint8_t flags = 0;
  RQ7IO_wire::Text<60> name = {};
  RQ7IO_wire::Text<20> units = {};
  RQ7IO_wire::F64 step = {};
  RQ7IO_wire::F64 minimum = {};
  RQ7IO_wire::F64 maximum = {};
};
static_assert(sizeof(RQ7IOAttributeInfo) == 107);

struct RQ7IOAttributeElement {
  RQ7IO_wire::U32 id = {};
  RQ7IO_wire::I32 index = {};
};

struct RQ7IOAttributeWrite {
  RQ7IO_wire::U32 id = {};
  RQ7IO_wire::F64 value = {};
};
static_assert(sizeof(RQ7IOAttributeWrite) == 12);

struct RQ7IOAttributeValue {
  static constexpr uint8_t kSuccess = 1;
  uint8_t status = 0;
  RQ7IO_wire::F64 value = {};
};
static_assert(sizeof(RQ7IOAttributeValue) == 9);

// ---- Offline logging ----
// These records begin with their size. A device of feature version 1 knows no triggering, and is
// told the size that ends before those fields.

struct tagRQ7IOGetOfflineLoggingStatus_v2 {
  static constexpr uint8_t kSizeOfVersion1 = 29;
  enum State : uint8_t { kNotSetUp = 0, kReady = 1, kLogging = 2, kCompleted = 3 };
  enum Trigger : uint8_t { kConfigured = 2, kPreFill = 3, kArmed = 4, kPostFill = 5, kDone = 6 };
  uint8_t size = 0;
  uint8_t state = kNotSetUp;
  uint8_t bytesPerSample = 0;
  uint8_t runId = 0;
  RQ7IO_wire::U32 channelMask = {};
  RQ7IO_wire::U32 bufferBytes = {};
  RQ7IO_wire::U32 currentSamples = {};
  RQ7IO_wire::U32 totalSamples = {};
  RQ7IO_wire::U64 periodMicroseconds = {};
  uint8_t featureVersion = 0;
  uint8_t triggerStatus = 0;
  RQ7IO_wire::U32 storedRecords = {};
};
using RQ7IOOfflineStatus = tagRQ7IOGetOfflineLoggingStatus_v2;
static_assert(sizeof(RQ7IOOfflineStatus) == 34);

struct RQ7IOOfflineStart {
  uint8_t size = 10;
  uint8_t sampleAtZero = 1;
  uint8_t reserved[8] = {};
};
static_assert(sizeof(RQ7IOOfflineStart) == 10);

struct RQ7IOOfflineClear {
  uint8_t size = 2;
  uint8_t reset = 0;
};

struct RQ7IOOfflineTrigger {
  uint8_t channel = 0;    // 0: none
  uint8_t direction = 0;  // 1 rising, 2 falling
  RQ7IO_wire::I32 preStore = {};
  RQ7IO_wire::F32 threshold = {};  // in the channel's raw units
};

struct RQ7IOSetOfflineParams {
  static constexpr uint8_t kSizeOfVersion1 = 17;
  uint8_t size = 0;
  RQ7IO_wire::U32 channelMask = {};
  RQ7IO_wire::U32 measurements = {};
  RQ7IO_wire::U64 periodMicroseconds = {};
  RQ7IOOfflineTrigger trigger = {};
};
static_assert(sizeof(RQ7IOSetOfflineParams) == 27);

struct RQ7IOGetOfflineParams {
  static constexpr uint8_t kSizeOfVersion1 = 21;
  uint8_t size = 0;
  RQ7IO_wire::U32 channelMask = {};
  RQ7IO_wire::U32 measurements = {};
  RQ7IO_wire::U64 periodMicroseconds = {};
  uint8_t reserved[4] = {};
  RQ7IOOfflineTrigger trigger = {};
};
static_assert(sizeof(RQ7IOGetOfflineParams) == 31);

struct RQ7IOPlayback {
  uint8_t size = 9;
  RQ7IO_wire::U32 first = {};
  RQ7IO_wire::U32 count = {};
};
static_assert(sizeof(RQ7IOPlayback) == 9);
