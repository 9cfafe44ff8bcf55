#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/support/UsbGadget.h"

namespace qor::testing {

// The firmware of the four older devices: it answers each command of 8 bytes at once. Any thread.
class OlderDevice : public ScriptedDevice, public std::enable_shared_from_this<OlderDevice> {
 public:
  // Sees each command before it is answered, on the thread that sent it.
  using Observer = std::function<void(const Bytes& command, bool isAnswered)>;

  static std::shared_ptr<OlderDevice> Probe();  // sensor number 60
  static std::shared_ptr<OlderDevice> MotionDetector();
  // From number 20 on, the sensor has Record(number) in its memory.
  static std::shared_ptr<OlderDevice> Interface(uint32_t sensorNumber);
  static std::shared_ptr<OlderDevice> Chromatograph(uint8_t modelByte);  // sensor number 80

  // The 128 bytes of a sensor for the 5 V input, serial number 197121, lot "45 23". Its only page
  // says 1 + 2 x in "(N)".
  static Bytes Record(uint8_t sensorNumber);
  // The record with these bytes written over it, and a new checksum.
  static Bytes Patched(Bytes record, size_t offset, const Bytes& bytes);

  // Measurement packets of one value each, which are numbered from 0 on. With 257 of them a device
  // has shown that it counts its packets.
  static std::vector<std::string> CountedPackets(int count);

  explicit OlderDevice(uint16_t productId) : mProductId(productId) {}
  UsbGadget Gadget(uint32_t location);

  void Receive(const Bytes& command) override;

  // Takes the place of the sensor that was plugged in; 0 is none.
  void PlugSensor(uint32_t number);
  void SetOwnMemory(Bytes bytes);
  void SetSensorMemory(Bytes bytes);
  Bytes OwnMemory();
  Bytes SensorMemory();

  // The next such command isn't carried out: these packets, or nothing, come in its answer's place.
  // Several calls script several commands.
  void AnswerNext(uint8_t command, const std::vector<std::string>& packets);
  // Neither carries out nor answers the next such commands. Three in a row are one that the library
  // gives up.
  void Ignore(uint8_t command, int count = 3);
  // The measurement packets that follow the answer to each start command.
  void MeasureAfterStart(const std::vector<std::string>& packets);
  void Observe(Observer observer);

  // The commands since the last call, each without the zeros at its end: "1a 01".
  std::vector<std::string> TakeCommands();
  // How often a command has come. The wait gives up after a minute.
  int Count(uint8_t command);
  bool WaitForCount(uint8_t command, int count);

 private:
  std::vector<Bytes> CarryOut(const Bytes& command) REQUIRES(mMutex);

  const uint16_t mProductId;
  Mutex mMutex;
  Condition mCommandCame;
  uint32_t mSensorNumber GUARDED_BY(mMutex) = 0;
  Bytes mOwnMemory GUARDED_BY(mMutex) = Bytes(128);
  Bytes mSensorMemory GUARDED_BY(mMutex) = Bytes(128);
  Bytes mPeriod GUARDED_BY(mMutex) = Bytes(4);
  std::vector<Bytes> mMeasurements GUARDED_BY(mMutex);
  std::map<uint8_t, std::deque<std::vector<Bytes>>> mScript GUARDED_BY(mMutex);
  Observer mObserver GUARDED_BY(mMutex);
  std::vector<std::string> mCommands GUARDED_BY(mMutex);
  std::map<uint8_t, int> mCounts GUARDED_BY(mMutex);
};

}  // namespace qor::testing
