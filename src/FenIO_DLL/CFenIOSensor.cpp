/*
 * Opens a sensor device on a port, moves its data record between sensor memory and the object, and
 * shuts the device down. Open is the entry point: it hands out an object only after the device has
 * started and its sensor is identified or its record read. FetchRecord and WriteRecord repeat
 * transfers and compare bytes, since a transfer that reports success may still carry damaged data.
 */
#include "src/FenIO_DLL/CFenIOSensor.h"

#include <algorithm>
#include <array>
#include <bit>

#include "src/sdk_shared/Identifiers.h"

namespace fenio_sdk {
namespace {

using sdk_shared::kFirstSmartSensorNumber;
using RecordBytes = std::array<uint8_t, sizeof(tagGSensorDDSRec)>;

constexpr int kShortTimeoutMs = 1000;

// Only tells FetchRecord whether another read is worthwhile; accepting the record is left to
// VerifyDDSChecksum, which also heeds strict.
bool HasRightChecksum(const RecordBytes& bytes) {
  const auto record = std::bit_cast<tagGSensorDDSRec>(bytes);
  return record.Checksum == GMBLSensor::CalculateDDSDataChecksum(record);
}

}  // namespace

std::shared_ptr<CFenIOSensor> CFenIOSensor::Open(const GPortRef& port, bool strict, bool traceIO) {
  std::unique_ptr<GVantleBaseDevice> device = MakeDevice(port);
  if (!device) return nullptr;
  if (traceIO) device->EnableIOTrace();
  if (device->Open() != 0 || device->Initialize() != 0) return nullptr;
  device->ClearMeasurements();

  auto sensor = std::make_shared<CFenIOSensor>(std::move(device));
  GVantleDevice* const interface = sensor->Interface();
  // With no interface the record is read straight from the device; otherwise the plugged sensor's
  // number decides whether there is a record to read.
  const bool hasRecord = interface ? sensor->IdentifyPluggedSensor(*interface, strict)
                                   : sensor->FetchRecord(strict, VANTLE_TIMEOUT_MS_DEFAULT) == 0;
  if (!hasRecord) return nullptr;
  sensor->mLock.TryLock(0);
  sensor->mIsOpen = true;
  return sensor;
}

// Numbers below kFirstSmartSensorNumber skip the record read and still succeed. The probe type is
// asked for only once the number, and any record, is in place.
bool CFenIOSensor::IdentifyPluggedSensor(GVantleDevice& device, bool strict) {
  if (device.LoadFlashRecord(VANTLE_TIMEOUT_MS_DEFAULT) != 0) return false;
  const std::optional<uint8_t> number = device.ReadSensorNumber(kShortTimeoutMs);
  if (!number) return false;
  mSensor.SetSensorNumber(*number);
  if (*number >= kFirstSmartSensorNumber && FetchRecord(strict, VANTLE_TIMEOUT_MS_DEFAULT) != 0) {
    return false;
  }
  const bool is10V = mSensor.GetProbeType() == sdk_shared::kProbeTypeAnalog10V;
  const uint8_t range[] = {is10V ? VANTLE_INPUT_RANGE_10V : VANTLE_INPUT_RANGE_5V};
  return device.Exchange(VANTLE_CMD_ID_INPUT_RANGE_SELECT, range, kShortTimeoutMs) == 0;
}

void CFenIOSensor::Close() {
  // The atomic exchange lets one caller through, so a repeated Close does nothing.
  if (!mIsOpen.exchange(false)) return;
  // After a communication failure no more commands are sent, but the device is still closed.
  if (!mDevice->HasCommunicationFailed()) {
    mDevice->Exchange(VANTLE_CMD_ID_SET_LED_STATE, VANTLE_LED_IDLE, kShortTimeoutMs);
    if (mDevice->AreMeasurementsRunning()) mDevice->SendCmd(VANTLE_CMD_ID_STOP_MEASUREMENTS, {});
  }
  mDevice->Close();
}

bool CFenIOSensor::HasSensorMemory() {
  if (mDevice->GetPortRef().productId != sdk_shared::kSensorInterfaceProductId) return true;
  // Asks the device afresh instead of using the number found at opening; no answer counts as 0.
  return Interface()->ReadSensorNumber(kShortTimeoutMs).value_or(0) >= kFirstSmartSensorNumber;
}

int CFenIOSensor::FetchRecord(bool strict, int timeoutMs) {
  RecordBytes bytes;
  if (mDevice->ReadSensorDDSMemory(bytes, 0, timeoutMs) != 0) return -1;
  // A wrong checksum may be the sensor's own, or a byte was damaged on its way: what two reads
  // agree on is stored so. Each has the whole time.
  RecordBytes before = {};
  // The count starts at 1 for the read above. With bad checksums, reads of A, B, B stop at the
  // third, if kAttempts allows it, because the last two agree.
  for (int reads = 1; reads < kAttempts && bytes != before && !HasRightChecksum(bytes); ++reads) {
    before = bytes;
    if (mDevice->ReadSensorDDSMemory(bytes, 0, timeoutMs) != 0) return -1;
  }
  const auto stored = std::bit_cast<tagGSensorDDSRec>(bytes);
  // Record() stays untouched until this check passes, and the separate code tells a rejected
  // record from a failed transfer, -1.
  if (!GMBLSensor::VerifyDDSChecksum(stored, strict)) return kRecordRejected;
  GMBLSensor::UnMarshallDDSRec(&Record(), stored);
  return 0;
}

int CFenIOSensor::ReadRecord(bool strict, int timeoutMs) {
  return HasSensorMemory() ? FetchRecord(strict, timeoutMs) : -1;
}

int CFenIOSensor::WriteRecord(int timeoutMs) {
  if (mDevice->GetPortRef().productId == sdk_shared::kMotionDetectorProductId) return -1;
  if (!HasSensorMemory()) return -1;
  Record().Checksum = GMBLSensor::CalculateDDSDataChecksum(Record());
  tagGSensorDDSRec stored;
  GMBLSensor::MarshallDDSRec(&stored, Record());
  // Marshalling may have lowered the highest page index.
  stored.Checksum = GMBLSensor::CalculateDDSDataChecksum(stored);
  const auto bytes = std::bit_cast<RecordBytes>(stored);
  // The answers don't tell whether what came to the sensor is what was sent.
  RecordBytes written;
  // Only a mismatch leads to another write; a failed transfer ends the call. When attempts run
  // out, the last read-back still passes if it differs in nothing but its final byte.
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    if (mDevice->WriteSensorDDSMemory(bytes, 0, timeoutMs) != 0) return -1;
    // A chromatograph takes its record for commands, and answers in it.
    if (mDevice->GetPortRef().productId == sdk_shared::kChromatographProductId) return 0;
    if (mDevice->ReadSensorDDSMemory(written, 0, VANTLE_TIMEOUT_MS_DEFAULT) != 0) return -1;
    if (written == bytes) return 0;
  }
  // A sensor may keep a checksum of its own form.
  return std::equal(bytes.begin(), bytes.end() - 1, written.begin()) ? 0 : -1;
}

}  // namespace fenio_sdk
