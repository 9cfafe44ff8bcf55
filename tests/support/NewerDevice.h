#pragma once

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>
#include <map>
#include <optional>
#include <utility>

#include "src/sdk_shared/Identifiers.h"
#include "tests/support/ScriptedDevice.h"

namespace qor::testing {

// Writes a number or a text into a record, which grows as needed.
template <class Number>
void Put(Bytes& record, size_t at, Number value) {
  record.resize(std::max(record.size(), at + sizeof value));
  std::memcpy(&record[at], &value, sizeof value);
}
inline void PutText(Bytes& record, size_t at, const std::string& text) {
  record.resize(std::max(record.size(), at + text.size()));
  std::copy(text.begin(), text.end(), record.begin() + at);
}

template <class Number>
Number NumberAt(const Bytes& record, size_t at) {
  Number value{};
  if (at + sizeof value <= record.size()) std::memcpy(&value, &record[at], sizeof value);
  return value;
}

// The firmware of a device of the newer family. By itself it shakes hands, tells who it is, keeps a
// period and a memory, and starts and stops without measuring; it refuses every other command. A
// test replaces any of that with On, and sends the measurements. Any thread may use it.
class NewerDevice : public ScriptedDevice {
 public:
  struct Channel {
    std::string name = "Force";
    std::string unit = "N";
    uint32_t sensorId = 500;
    bool isInteger = false;
    bool isAperiodic = false;
    double minimum = -50;
    double maximum = 50;
    uint32_t minPeriod = 1000;  // microseconds
    uint32_t typicalPeriod = 500'000;
    uint32_t excludes = 0;  // a mask of channels
  };

  struct Model {
    std::map<int, Channel> channels = {{0, {}}, {1, {"Angle", "rad", 501}}};
    std::optional<uint32_t> defaultMask = {};  // all channels
    std::string orderCode = "HXL-FOR";
    std::string serialNumber = "0A1B2C3D";
    std::string name = "HXL-FOR 0A1B2C3D";
    std::string description = "Force and Angle";
    uint8_t statusFlags = 0;
    uint32_t memorySize = 65536;
    std::string map = {};  // stands in the memory's primary block, from address 16
    bool sendsByteByByte = false;
    size_t longestPiece = 247;  // of an answer, in one packet
    // What stands in byte 2 of a packet, which has 0 there; by itself it says nothing.
    std::function<uint8_t(const Bytes& packet)> numberOf = {};
  };

  struct Command {
    uint8_t code = 0;
    Bytes payload;
    bool operator==(const Command&) const = default;
  };

  struct Reply {
    enum Kind { kAnswer, kError, kSilence };
    Bytes payload = {};
    std::vector<Bytes> then = {};  // whole packets that follow it
    Kind kind = kAnswer;

    static Reply Error(uint8_t code) { return {{code}, {}, kError}; }
    static Reply Silence() { return {{}, {}, kSilence}; }
  };

  // Both run on the thread that delivers the command, under no lock of the device's. One that has
  // been replaced may still be running, so it must own what it uses or the device must be closed.
  using Handler = std::function<Reply(const Bytes& payload)>;
  // Sees every command first; what it returns, if anything, is the reply.
  using Interceptor = std::function<std::optional<Reply>(const Command&)>;

  NewerDevice() : NewerDevice(Model()) {}
  explicit NewerDevice(Model model) : mModel(std::move(model)), mMemory(16) {
    Put<uint32_t>(mMemory, 0, 16);
    Put<uint32_t>(mMemory, 4, mModel.map.size());
    PutText(mMemory, 16, mModel.map);
    mMemory.resize(mModel.memorySize);
    for (const auto& [number, channel] : mModel.channels) mAvailable |= 1u << number;
    mDefaultMask = mModel.defaultMask.value_or(mAvailable);
  }

  // An empty handler brings the device's own behaviour back.
  void On(uint8_t code, Handler handler) {
    MutexLock lock(mMutex);
    mHandlers[code] = std::move(handler);
  }
  void On(uint8_t code, Reply reply) {
    On(code, [reply](const Bytes&) { return reply; });
  }
  void Intercept(Interceptor interceptor) {
    MutexLock lock(mMutex);
    mInterceptor = std::move(interceptor);
  }

  // What has come so far: packets as they were on the wire, and the commands made of them.
  std::vector<Bytes> Packets() {
    MutexLock lock(mMutex);
    return mPackets;
  }
  std::vector<Command> Commands() {
    MutexLock lock(mMutex);
    return mCommands;
  }
  Bytes Codes() {
    Bytes codes;
    for (const Command& command : Commands()) codes.push_back(command.code);
    return codes;
  }
  std::vector<Bytes> PayloadsOf(uint8_t code) {
    std::vector<Bytes> payloads;
    for (const Command& command : Commands()) {
      if (command.code == code) payloads.push_back(command.payload);
    }
    return payloads;
  }
  void ForgetCommands() {
    MutexLock lock(mMutex);
    mPackets.clear();
    mCommands.clear();
  }

  // Until a command has come that often; false after a minute. Its reply may still be to come.
  bool WaitFor(uint8_t code, long times = 1) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    MutexLock lock(mMutex);
    while (std::ranges::count(mCommands, code, &Command::code) < times) {
      if (mCommandCame.WaitUntil(lock, end) == std::cv_status::timeout) return false;
    }
    return true;
  }

  // A packet with its length and checksum; `body` begins at byte 4.
  static Bytes Packet(uint8_t firstByte, const Bytes& body) {
    Bytes packet = {firstByte, static_cast<uint8_t>(body.size() + 4), 0, 0};
    packet.insert(packet.end(), body.begin(), body.end());
    packet[3] = Checksum(packet);
    return packet;
  }
  static Bytes Notification(const Bytes& payload) { return Packet(0xD8, payload); }

  // Measurement packets for one channel, which the host's clock stamps; as many as it takes.
  static std::vector<Bytes> Floats(uint8_t channel, const std::vector<float>& values) {
    return Samples(8, channel, values);
  }
  static std::vector<Bytes> Integers(uint8_t channel, const std::vector<int32_t>& values) {
    return Samples(9, channel, values);
  }

  void SendPackets(const std::vector<Bytes>& packets) EXCLUDES(mSendMutex) {
    MutexLock lock(mSendMutex);
    for (Bytes packet : packets) {
      if (mModel.numberOf) {
        const uint8_t number = mModel.numberOf(packet);
        packet[2] += number;
        packet[3] += number;
      }
      if (!mModel.sendsByteByByte) {
        Send(packet);
        continue;
      }
      for (const uint8_t byte : packet) Send({byte});
    }
  }

  void Receive(const Bytes& bytes) override {
    if (IsSoundCommand(bytes)) DropInput();  // the rest of one that was harmed
    for (const uint8_t byte : bytes) {
      if (const auto whole = Take(byte)) Answer(whole->command, whole->signature);
    }
  }

 private:
  struct Arrival {
    Command command;
    uint8_t signature = 0;
  };

  static uint8_t Checksum(const Bytes& packet) {
    unsigned sum = 0;
    for (size_t i = 0; i < packet.size(); ++i) sum += i == 3 ? 0 : packet[i];
    return static_cast<uint8_t>(sum);
  }

  static bool IsSoundCommand(const Bytes& packet) {
    return packet.size() >= 5 && (packet[0] & 0xE7) == 0x40 && packet[1] == packet.size() &&
           packet[3] == Checksum(packet);
  }

  void DropInput() EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mInput.clear();
  }

  template <class Number>
  static std::vector<Bytes> Samples(uint8_t subType, uint8_t channel,
                                    const std::vector<Number>& values) {
    std::vector<Bytes> packets;
    for (size_t at = 0; at < values.size(); at += 61) {
      const auto count = static_cast<uint8_t>(std::min<size_t>(61, values.size() - at));
      Bytes body = {subType, 0, channel, count};
      for (size_t i = 0; i < count; ++i) Put(body, body.size(), values[at + i]);
      packets.push_back(Packet(0x38, body));
    }
    return packets;
  }

  // The command that this byte completes. Packets that aren't sound commands are ignored.
  std::optional<Arrival> Take(uint8_t byte) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    mInput.push_back(byte);
    // What can't begin a command is the rest of one that was lost.
    while (!mInput.empty() && (mInput[0] & 0xE7) != 0x40) mInput.erase(mInput.begin());
    if (mInput.size() < 5 || mInput.size() < mInput[1]) return std::nullopt;
    const Bytes& packet = mPackets.emplace_back(std::exchange(mInput, {}));
    if (packet[3] != Checksum(packet)) return std::nullopt;
    if (packet[0] & 0x08) mArrival = {{packet[4], {}}, packet[2]};
    Bytes& payload = mArrival.command.payload;
    payload.insert(payload.end(), packet.begin() + 5, packet.end());
    if (!(packet[0] & 0x10)) return std::nullopt;
    mCommands.push_back(mArrival.command);
    mCommandCame.NotifyAll();
    return mArrival;
  }

  Reply ReplyTo(const Command& command) EXCLUDES(mMutex) {
    MutexLock lock(mMutex);
    const Interceptor interceptor = mInterceptor;
    const Handler handler = mHandlers[command.code];
    lock.Unlock();
    if (const auto reply = interceptor ? interceptor(command) : std::nullopt) return *reply;
    if (handler) return handler(command.payload);
    lock.Lock();
    return OwnReplyTo(command.code, command.payload);
  }

  void Answer(const Command& command, uint8_t signature) {
    const Reply reply = ReplyTo(command);
    const Bytes& payload = reply.payload;
    std::vector<Bytes> packets;
    for (size_t at = 0; reply.kind != Reply::kSilence && (at == 0 || at < payload.size());
         at += mModel.longestPiece) {
      const size_t end = std::min(at + mModel.longestPiece, payload.size());
      Bytes body = {command.code, signature};
      body.insert(body.end(), payload.begin() + at, payload.begin() + end);
      const int type = command.code == 0x1A ? 0xA0 : 0x80;
      const int flags = (at == 0 ? 0x08 : 0) | (end == payload.size() ? 0x10 : 0) |
                        (reply.kind == Reply::kError ? 0x04 : 0);
      packets.push_back(Packet(static_cast<uint8_t>(type | flags), body));
    }
    packets.insert(packets.end(), reply.then.begin(), reply.then.end());
    SendPackets(packets);
  }

  Reply OwnReplyTo(uint8_t code, const Bytes& payload) REQUIRES(mMutex) {
    Bytes record;
    switch (code) {
      case 0x10:  // status: firmware 2.5.7 and 1.3.9, battery at 80 %
        return {{0, mModel.statusFlags, 2, 5, 7, 0, 1, 3, 9, 0, 80, 0}};
      case 0x1A:  // handshake
        if (!std::ranges::equal(payload, sdk_shared::kInitCommandPayload)) return Reply::Silence();
        return {{sdk_shared::kInitResponsePayload.begin(), sdk_shared::kInitResponsePayload.end()}};
      case 0x1B:  // set the period
        return {mPeriodRecord = payload};
      case 0x1C:
        return {mPeriodRecord};
      case 0x26:
      case 0x27:
        return AccessMemory(payload, code == 0x26);
      case 0x50: {
        const auto channel = mModel.channels.find(NumberAt<uint8_t>(payload, 0));
        if (channel == mModel.channels.end()) return Reply::Error(0);
        return {ChannelRecord(channel->first, channel->second)};
      }
      case 0x51:
      case 0x56:
        Put(record, 0, code == 0x51 ? mAvailable : mDefaultMask);
        return {record};
      case 0x55:
        return {DeviceRecord()};
      case 0x57:
        mDefaultMask = NumberAt<uint32_t>(payload, 0);
        return {};
      case 0x18:  // start
      case 0x19:  // stop
      case 0x54:  // goodbye
      case 0x58:  // blink
        return {};
      default:
        return Reply::Error(0);
    }
  }

  Reply AccessMemory(const Bytes& payload, bool writes) REQUIRES(mMutex) {
    const size_t address = NumberAt<uint32_t>(payload, 1), count = NumberAt<uint8_t>(payload, 5);
    if (payload.size() != 6 + (writes ? count : 0)) return Reply::Error(0);
    if (address + count > mMemory.size()) return Reply::Error(0);
    const auto place = mMemory.begin() + address;
    if (!writes) return {Bytes(place, place + count)};
    std::copy_n(payload.begin() + 6, count, place);
    return {};
  }

  Bytes DeviceRecord() const {
    Bytes record(152);
    PutText(record, 0, mModel.orderCode);
    PutText(record, 16, mModel.serialNumber);
    PutText(record, 32, mModel.name);
    // Made on 2024-03-09; the firmware of the status; a Bluetooth address.
    std::ranges::copy(Hex("e8 07 03 09 02 05 07 00 01 03 09 00 11 22 33 44 55 66"), &record[66]);
    Put(record, 84, mModel.memorySize);
    PutText(record, 88, mModel.description);
    return record;
  }

  static Bytes ChannelRecord(int number, const Channel& channel) {
    Bytes record(148);
    record[0] = static_cast<uint8_t>(number);
    Put(record, 2, channel.sensorId);
    record[6] = channel.isInteger;
    record[7] = channel.isAperiodic;
    PutText(record, 8, channel.name);
    PutText(record, 68, channel.unit);
    Put(record, 100, 0.01);
    Put(record, 108, channel.minimum);
    Put(record, 116, channel.maximum);
    Put(record, 124, channel.minPeriod);
    Put<uint64_t>(record, 128, 3'600'000'000);
    Put(record, 136, channel.typicalPeriod);
    Put<uint32_t>(record, 140, 1000);
    Put(record, 144, channel.excludes);
    return record;
  }

  const Model mModel;
  uint32_t mAvailable = 0;
  Mutex mSendMutex;  // keeps packets of several threads apart, and their numbers in order

  Mutex mMutex;
  Condition mCommandCame;
  Bytes mMemory GUARDED_BY(mMutex);
  Bytes mPeriodRecord GUARDED_BY(mMutex) = Hex("ff 00 20 a1 07", 10);  // half a second
  uint32_t mDefaultMask GUARDED_BY(mMutex) = 0;
  Bytes mInput GUARDED_BY(mMutex);
  Arrival mArrival GUARDED_BY(mMutex);
  std::vector<Bytes> mPackets GUARDED_BY(mMutex);
  std::vector<Command> mCommands GUARDED_BY(mMutex);
  std::map<uint8_t, Handler> mHandlers GUARDED_BY(mMutex);
  Interceptor mInterceptor GUARDED_BY(mMutex);
};

}  // namespace qor::testing
