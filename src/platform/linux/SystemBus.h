#pragma once

#include <systemd/sd-bus.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace qor {

// A property, as far as BlueZ uses the type. A dictionary of numbered bytes is its last entry: the
// number in two bytes, low one first, and then the bytes.
using BusValue =
    std::variant<bool, int16_t, std::string, std::vector<std::string>, std::vector<uint8_t>>;
using BusProperties = std::map<std::string, BusValue, std::less<>>;
using BusInterfaces = std::map<std::string, BusProperties, std::less<>>;
using BusObjects = std::map<std::string, BusInterfaces, std::less<>>;

// A message that has come, read from front to back. What isn't there, or has another type, is read
// as empty.
class BusMessage {
 public:
  explicit BusMessage(sd_bus_message* message) : mMessage(message) {}

  // The name of the error that answers a call; empty for success and for signals.
  std::string_view Error() const;
  std::string_view Sender() const;
  std::string_view Path() const;
  std::string_view Member() const;

  std::string ReadString();  // or an object path
  std::vector<std::string> ReadStrings();
  std::vector<uint8_t> ReadBytes();
  BusProperties ReadProperties();
  BusInterfaces ReadInterfaces();
  BusObjects ReadObjects();

 private:
  template <class ReadEntry>
  void ReadDictionary(ReadEntry readEntry);
  template <class ReadContent>
  void ReadVariant(ReadContent readContent);

  sd_bus_message* const mMessage;
};

// A connection to the system's D-Bus that belongs to one thread. None of its calls waits.
class SystemBus {
 public:
  using Time = std::chrono::steady_clock::time_point;
  using Handler = std::function<void(BusMessage& message)>;

  struct Request {
    const char* service = nullptr;
    std::string path = {};
    const char* interface = nullptr;
    const char* member = nullptr;
    std::function<int(sd_bus_message*)> appendArguments = {};
    bool hasTimeLimit = true;
  };

  // Null when there is no bus.
  static std::unique_ptr<SystemBus> Open();

  // Hands the signals that fit a match rule to `handler`, for as long as the bus lives.
  void Listen(const char* rule, Handler handler);

  // The service is not started for it. `onReply`, if any, is called once, inside a later Process;
  // not at all when the bus has broken down.
  void Call(const Request& request, Handler onReply = {});

  // No reply to any call so far will be handed on.
  void ForgetCalls() { mCalls.clear(); }

  // Deals with some of what has come. False when the bus has broken down, for good.
  bool Process();

  // What to poll for, and until when at most, before the next Process.
  int Descriptor() const { return sd_bus_get_fd(mBus.get()); }
  short Events() const;
  Time NextProcess() const;

 private:
  template <auto release>
  struct Release {
    void operator()(auto* object) const { release(object); }
  };

  struct Receiver {
    SystemBus* bus = nullptr;
    Handler handler;
    std::unique_ptr<sd_bus_slot, Release<sd_bus_slot_unref>> slot = nullptr;
  };

  explicit SystemBus(sd_bus* bus) : mBus(bus) {}

  static int OnSignal(sd_bus_message* message, void* receiver, sd_bus_error*);
  static int OnReply(sd_bus_message* message, void* receiver, sd_bus_error*);

  std::unique_ptr<sd_bus, Release<sd_bus_close_unref>> mBus;
  std::list<Receiver> mListeners;
  std::list<Receiver> mCalls;
  bool mBroken = false;
  bool mHasMore = true;
};

}  // namespace qor
