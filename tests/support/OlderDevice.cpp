/*
 * Plays the device's end of a protocol with 8-byte commands. Receive takes a scripted answer if
 * one is queued and otherwise lets CarryOut act on the two memories, the sensor number and the
 * period. It then logs and counts the command, wakes those who wait for it and sends the packets.
 * Access reads and writes both memories, and Answer cuts replies into packets. mMutex guards all
 * this state, but the observer and the sending run after it is released.
 */
#include "tests/support/OlderDevice.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <utility>

namespace qor::testing {
namespace {

std::vector<Bytes> Packets(const std::vector<std::string>& texts) {
  std::vector<Bytes> packets;
  for (const std::string& text : texts) packets.push_back(Hex(text, 8));
  return packets;
}

// At least one byte stays, so eight zeros become "00". The command must not be empty, because
// substr(1) cuts off the leading space.
std::string Describe(Bytes command) {
  while (command.size() > 1 && command.back() == 0) command.pop_back();
  std::string text;
  for (const uint8_t byte : command) {
    char digits[4];
    std::snprintf(digits, sizeof digits, " %02x", byte);
    text += digits;
  }
  return text.substr(1);
}

// The echo and the data, seven bytes to a packet. 0x08 marks the first one and 0x10 the last.
std::vector<Bytes> Answer(uint8_t command, Bytes data = {}) {
  data.insert(data.begin(), command);
  std::vector<Bytes> packets;
  for (size_t at = 0; at < data.size(); at += 7) {
    const size_t count = std::min<size_t>(data.size() - at, 7);
    Bytes packet(8);
    // The low bits count the bytes in use. The echo and 5 bytes make one packet headed 0x40 | 6 |
    // 0x18 = 0x5e. The echo and 128 bytes make 19: 0x4f, then seventeen times 0x47, then 0x53 for
    // the last 3 bytes.
    packet[0] = 0x40 | count | (at == 0 ? 0x08 : 0) | (at + count == data.size() ? 0x10 : 0);
    std::copy_n(&data[at], count, &packet[1]);
    packets.push_back(packet);
  }
  return packets;
}

std::vector<Bytes> Refusal(uint8_t command) {
  return {{0x7A, command, 0x31, 0, 0, 0, 0, 0}};
}

// The low digit of the command: 1 to 6 write so many bytes, 7 reads.
std::vector<Bytes> Access(Bytes& memory, const Bytes& command) {
  const bool reads = (command[0] & 0x0F) == 7;
  const size_t count = reads ? command[2] : command[0] & 0x0F;
  // The range must end within the memory. A read of 16 bytes at 120 would end at 136, past 128,
  // and is refused before anything is touched.
  if (command[1] + count > memory.size()) return Refusal(command[0]);
  const auto first = memory.begin() + command[1];
  if (reads) return Answer(command[0], {first, first + count});
  // The checksum in byte 127 isn't renewed here; it changes only if the write covers it.
  std::copy_n(&command[2], count, first);
  return Answer(command[0]);
}

}  // namespace

std::shared_ptr<OlderDevice> OlderDevice::Probe() {
  auto device = std::make_shared<OlderDevice>(2);
  device->SetOwnMemory(Record(60));
  return device;
}

std::shared_ptr<OlderDevice> OlderDevice::MotionDetector() {
  return std::make_shared<OlderDevice>(4);
}

std::shared_ptr<OlderDevice> OlderDevice::Interface(uint32_t sensorNumber) {
  auto device = std::make_shared<OlderDevice>(3);
  device->PlugSensor(sensorNumber);
  return device;
}

std::shared_ptr<OlderDevice> OlderDevice::Chromatograph(uint8_t modelByte) {
  auto device = std::make_shared<OlderDevice>(7);
  // Plugging comes first, since it fills the sensor memory with the plain record and would
  // overwrite the patched one.
  device->PlugSensor(80);
  device->SetSensorMemory(Patched(Record(80), 4, {modelByte}));
  return device;
}

Bytes OlderDevice::Record(uint8_t sensorNumber) {
  Bytes record = Patched(Bytes(128), 0, {1, sensorNumber, 0x01, 0x02, 0x03, 0x23, 0x45});
  record = Patched(record, 8, {'F', 'o', 'r', 'c', 'e'});
  record = Patched(record, 57, {14, 1});
  // The floats 1, 2 and 0, low byte first, and then the text "(N)".
  return Patched(record, 70, Hex("00 00 80 3f  00 00 00 40  00 00 00 00  28 4e 29"));
}

Bytes OlderDevice::Patched(Bytes record, size_t offset, const Bytes& bytes) {
  std::ranges::copy(bytes, record.begin() + offset);
  record[127] = 0;
  // The XOR of bytes 0 to 126, so that all 128 together give 0. It is stored last, so a patch of
  // byte 127 itself doesn't survive. The record needs at least 128 bytes.
  for (size_t i = 0; i < 127; ++i) record[127] ^= record[i];
  return record;
}

std::vector<std::string> OlderDevice::CountedPackets(int count) {
  std::vector<std::string> packets;
  // The second byte is the number, which wraps: packet 256 says 00 again. The 7 keeps Describe
  // from cutting off the zeros before it.
  for (int i = 0; i < count; ++i) packets.push_back(Describe({1, static_cast<uint8_t>(i), 0, 7}));
  return packets;
}

UsbGadget OlderDevice::Gadget(uint32_t location) {
  // shared_from_this needs a device that a shared_ptr already owns, as the factory functions
  // return it.
  return UsbGadget::Hid(mProductId, location, shared_from_this(), UsbGadget::Framing::kNone);
}

void OlderDevice::Receive(const Bytes& command) {
  if (command.size() != 8) return;
  MutexLock lock(mMutex);
  std::vector<Bytes> packets;
  // An entry without packets is still an entry: it is used up, and the command has neither effect
  // nor answer.
  if (auto& script = mScript[command[0]]; script.empty()) {
    packets = CarryOut(command);
  } else {
    packets = std::move(script.front());
    script.pop_front();
  }
  mCommands.push_back(Describe(command));
  ++mCounts[command[0]];
  mCommandCame.NotifyAll();
  // Copied under the lock and called without it, so that the observer may use methods that lock.
  // The count has risen by then, so WaitForCount can return before the answer is sent.
  const Observer observer = mObserver;
  lock.Unlock();

  if (observer) observer(command, !packets.empty());
  for (const Bytes& packet : packets) Send(packet);
}

std::vector<Bytes> OlderDevice::CarryOut(const Bytes& command) {
  const uint8_t code = command[0];
  if (code >= 0x11 && code <= 0x17) return Access(mOwnMemory, command);
  if (code >= 0x21 && code <= 0x27) return Access(mSensorMemory, command);
  // Low byte first: 501, which is 0x1f5, goes out as f5 01 00 00.
  const auto numberByte = [number = mSensorNumber](int i) -> uint8_t { return number >> 8 * i; };
  switch (code) {
    case 0x10:
      return Answer(code, Hex("00 05 02 00 00"));
    case 0x18: {
      std::vector<Bytes> packets = Answer(code);
      packets.insert(packets.end(), mMeasurements.begin(), mMeasurements.end());
      return packets;
    }
    case 0x1A:
      return Packets({"9a 1a 00"});
    case 0x1B:
      mPeriod.assign(&command[1], &command[5]);
      return Answer(code);
    case 0x1C:
      return Answer(code, mPeriod);
    case 0x20:
      return Answer(code, Hex("05 12 78 56 34 12"));
    case 0x28:
      return Answer(code, {numberByte(0), numberByte(1), numberByte(2), numberByte(3)});
    case 0x19:
    case 0x1D:
    case 0x29:
      return Answer(code);
    default:
      return Refusal(code);
  }
}

void OlderDevice::PlugSensor(uint32_t number) {
  MutexLock lock(mMutex);
  mSensorNumber = number;
  // Below 20, and without a sensor, the memory reads as 0xFF throughout.
  mSensorMemory = number >= 20 ? Record(number) : Bytes(128, 0xFF);
}

void OlderDevice::SetOwnMemory(Bytes bytes) {
  MutexLock lock(mMutex);
  mOwnMemory = std::move(bytes);
}

void OlderDevice::SetSensorMemory(Bytes bytes) {
  MutexLock lock(mMutex);
  mSensorMemory = std::move(bytes);
}

Bytes OlderDevice::OwnMemory() {
  MutexLock lock(mMutex);
  return mOwnMemory;
}

Bytes OlderDevice::SensorMemory() {
  MutexLock lock(mMutex);
  return mSensorMemory;
}

void OlderDevice::AnswerNext(uint8_t command, const std::vector<std::string>& packets) {
  MutexLock lock(mMutex);
  mScript[command].push_back(Packets(packets));
}

void OlderDevice::Ignore(uint8_t command, int count) {
  for (int i = 0; i < count; ++i) AnswerNext(command, {});
}

void OlderDevice::MeasureAfterStart(const std::vector<std::string>& packets) {
  MutexLock lock(mMutex);
  mMeasurements = Packets(packets);
}

void OlderDevice::Observe(Observer observer) {
  MutexLock lock(mMutex);
  mObserver = std::move(observer);
}

std::vector<std::string> OlderDevice::TakeCommands() {
  MutexLock lock(mMutex);
  // The counts stay, so Count still covers the commands taken here.
  return std::exchange(mCommands, {});
}

int OlderDevice::Count(uint8_t command) {
  MutexLock lock(mMutex);
  return mCounts[command];
}

bool OlderDevice::WaitForCount(uint8_t command, int count) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  MutexLock lock(mMutex);
  // Compares the total so far, so earlier commands count too. The fixed end keeps other commands,
  // which also wake this loop, from prolonging the wait.
  while (mCounts[command] < count) {
    if (mCommandCame.WaitUntil(lock, end) == std::cv_status::timeout) return false;
  }
  return true;
}

}  // namespace qor::testing
