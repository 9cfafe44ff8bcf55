// Plays BlueZ on a private bus, as awkwardly as the real one over real hardware: a peripheral is
// heard once in each discovery, and connects only outside one; services come after the connection;
// a second write is refused while one runs; a read's value comes twice; the first notification
// comes along with another change; ending a link takes time.
//
//   reset                  the daemon runs, its adapter is powered, and nobody is in reach
//   daemon 0|1             ends or starts it
//   power 0|1              of the adapter
//   place NUMBER KIND      echo, newer, silent (it never connects), cached (out of reach) or left:
//                          linked since before, by an application that has crashed. Connect has
//                          nothing to do then, or fails with the error behind "left/"; or used:
//                          linked by an application that runs and listens
//   crowd COUNT            peripherals that are heard ten times a second
//   stream NUMBER COUNT    numbered notifications
//   drop NUMBER            its link is lost
//   linked NUMBER          answers "yes", "asked" or "no"
//   linger MILLISECONDS    how long Disconnect takes
//   hasty 0|1              whether services count as resolved before they are announced

#include <systemd/sd-bus.h>
#include <systemd/sd-event.h>

#include <list>
#include <optional>
#include <utility>

#include "src/sdk_shared/Identifiers.h"
#include "tests/rigs/Firmware.h"
#include "tests/rigs/Rig.h"

namespace qor::testing {
namespace {

constexpr char kAdapterPath[] = "/org/bluez/hci0";
constexpr char kAdapter[] = "org.bluez.Adapter1";
constexpr char kDevice[] = "org.bluez.Device1";
constexpr char kService[] = "org.bluez.GattService1";
constexpr char kCharacteristic[] = "org.bluez.GattCharacteristic1";
constexpr char kManager[] = "org.freedesktop.DBus.ObjectManager";
constexpr char kBatteryService[] = "0000180f-0000-1000-8000-00805f9b34fb";
constexpr char kBatteryLevel[] = "00002a19-0000-1000-8000-00805f9b34fb";

// Below a device's path.
constexpr char kBattery[] = "/service0010/char0011";
// The one characteristic that takes StartNotify; notifications and the "Notifying" property belong
// to it.
constexpr char kFromDevice[] = "/service0020/char0021";
constexpr char kToDevice[] = "/service0020/char0024";

using Message = std::shared_ptr<sd_bus_message>;

// Appends a variant.
using Value = std::function<void(sd_bus_message*)>;
using Properties = std::map<std::string, Value>;

// Content is captured by value, but a char pointer stays a pointer, so a text given here has to
// live as long as the Value does. Literals and the constants above do.
template <class... Content>
Value Plain(const char* type, Content... content) {
  return [=](sd_bus_message* message) { sd_bus_message_append(message, "v", type, content...); };
}
Value Text(std::string text, const char* type = "s") {
  // Keeps its own copy of the text and makes the pointer only when it appends, so temporaries may
  // be passed.
  return [=](sd_bus_message* message) { Plain(type, text.c_str())(message); };
}
Value Data(Bytes bytes) {
  return [=](sd_bus_message* message) {
    // The length is known only at run time, so the array is appended as a block and the variant
    // around it is opened by hand.
    sd_bus_message_open_container(message, 'v', "ay");
    sd_bus_message_append_array(message, 'y', bytes.data(), bytes.size());
    sd_bus_message_close_container(message);
  };
}

// Appends a dictionary whose keys are texts of the type that `entry` begins with.
template <class Map, class AppendValue>
void AppendMap(sd_bus_message* message, const std::string& entry, const Map& map,
               AppendValue appendValue) {
  // With "sv" this opens an array of "{sv}", and each entry below is opened as "sv" without the
  // braces. The first letter, 's' or 'o', is the key's type.
  sd_bus_message_open_container(message, 'a', ("{" + entry + "}").c_str());
  for (const auto& [key, value] : map) {
    sd_bus_message_open_container(message, 'e', entry.c_str());
    sd_bus_message_append_basic(message, entry[0], key.c_str());
    appendValue(message, value);
    sd_bus_message_close_container(message);
  }
  sd_bus_message_close_container(message);
}

void AppendProperties(sd_bus_message* message, const Properties& properties) {
  AppendMap(message, "sv", properties, [](sd_bus_message* to, const Value& value) { value(to); });
}

using Interfaces = std::map<std::string, Properties>;

void AppendInterfaces(sd_bus_message* message, const Interfaces& interfaces) {
  AppendMap(message, "sa{sv}", interfaces, AppendProperties);
}

// 258 gives ".../dev_0A_1B_2C_3D_01_02". All numbers from 0 to 65535 give paths of the same
// length, which Answer relies on to cut a characteristic's path down to its device.
std::string PathOf(int number) {
  char path[64];
  std::snprintf(path, sizeof path, "%s/dev_0A_1B_2C_3D_%02X_%02X", kAdapterPath, number >> 8,
                number & 255);
  return path;
}

// Lives in a std::map, whose elements don't move, so timers and the firmware's callback may hold
// references to it for as long as the Daemon lives.
struct Peripheral {
  std::string path;
  std::string kind;
  std::shared_ptr<ScriptedDevice> firmware;
  // The Connect call that is still to be answered. Holding the message keeps it valid after its
  // handler has returned.
  Message pendingConnect = nullptr;
  bool isLinked = false;
  bool isNotifying = false;
  // Whether a notification has gone out since the last StartNotify or StopNotify; the first one
  // carries an extra property.
  bool hasNotified = false;
  bool isWriting = false;
};

// One life of the daemon.
class Daemon {
 public:
  explicit Daemon(sd_event* loop) : mLoop(loop) {
    // Written straight into the map, since there is no bus yet to announce it on.
    mObjects[kAdapterPath][kAdapter] = {{"Powered", Plain("b", 1)}, {"Class", Plain("u", 0u)}};
    if (sd_bus_open_system(&mBus) < 0) std::abort();
    sd_bus_attach_event(mBus, mLoop, 0);
    // The filter sees each incoming message, so objects can come and go in mObjects without being
    // registered with sd-bus.
    sd_bus_add_filter(mBus, nullptr, OnMessage, this);
    // Comes last, so that whoever sees the name appear finds the adapter and the filter in place.
    sd_bus_request_name(mBus, "org.bluez", 0);
  }

  ~Daemon() {
    // The pending work refers to this object and its peripherals, so none of it may run after
    // them.
    for (Timer& timer : mTimers) sd_event_source_disable_unref(timer.source);
    sd_bus_release_name(mBus, "org.bluez");
    sd_bus_close_unref(mBus);
  }

  void Power(bool on) {
    // A discovery ends with either change, and the next StartDiscovery is accepted instead of
    // being refused as in progress.
    mIsDiscovering = false;
    Change(kAdapterPath, kAdapter, {{"Powered", Plain("b", int{on})}});
  }

  void Place(int number, const std::string& kind) {
    // Placing a number again overwrites the same element, so references from earlier timers still
    // point to a live peripheral.
    Peripheral& peripheral = mPeripherals[PathOf(number)] = {PathOf(number), kind, nullptr};
    peripheral.firmware = std::make_shared<Echo>();
    if (kind == "newer") peripheral.firmware = MakeMeasuringDevice();
    // A long answer is cut into notifications of 20 bytes: 45 bytes go out as 20, 20 and 5. An
    // empty one sends nothing.
    peripheral.firmware->Attach([this, &peripheral](const Bytes& bytes) {
      constexpr size_t kNotificationSize = 20;
      for (size_t at = 0; at < bytes.size(); at += kNotificationSize) {
        const size_t end = std::min(at + kNotificationSize, bytes.size());
        Notify(peripheral, {bytes.data() + at, bytes.data() + end});
      }
    });
    const bool isLinked = kind.starts_with("left") || kind == "used";
    // These are known to the daemon without being heard. The others get their object from Hear, in
    // the first discovery that finds them.
    if (kind == "cached" || isLinked) Add(peripheral.path, kDevice, Identity(peripheral));
    if (isLinked) {
      // Has to be set before ResolveServices, which does nothing for a peripheral without a link.
      peripheral.isLinked = true;
      Change(peripheral.path, kDevice, {{"Connected", Plain("b", 1)}});
      ResolveServices(peripheral);
    }
    // Only the property on the bus says so. isNotifying stays false, so nothing is sent until
    // someone calls StartNotify here.
    if (kind == "used")
      Change(peripheral.path + kFromDevice, kCharacteristic, {{"Notifying", Plain("b", 1)}});
  }

  // With a count of 4 they are first heard after 0, 25, 50 and 75 ms, and from then on every 100
  // ms. Numbers start at 0 and replace peripherals placed under them before.
  void Crowd(int count) {
    for (int number = 0; number < count; ++number) Place(number, "echo");
    // Each in its own moment, as on the air.
    for (int number = 0; number < count; ++number)
      After(100.0 * number / count, [=, this] { Chatter(number); });
  }

  void Stream(int number, int count) {
    // Goes past the firmware, and all within one command, so the signals are queued back to back.
    // Nothing is sent unless notifications are on.
    for (int i = 0; i < count; ++i) Notify(At(number), NumberedPacket(i));
  }

  void Drop(Peripheral& peripheral) {
    // A second call does nothing. Disconnect drops the link by a timer, and a "drop" command may
    // have come first.
    if (!std::exchange(peripheral.isLinked, false)) return;
    // A write's timer may still feed the firmware after this. If notifications stayed on, Change
    // would then bring the removed characteristic back into mObjects.
    peripheral.isNotifying = false;
    Change(peripheral.path, kDevice,
           {{"ServicesResolved", Plain("b", 0)}, {"Connected", Plain("b", 0)}});
    // With the slash in the prefix only services and characteristics go. The device's own object
    // stays known, so the next Hear sends a change instead of a new object.
    std::erase_if(mObjects, [&](const auto& object) {
      if (!object.first.starts_with(peripheral.path + "/")) return false;
      // Each of these objects has a single interface, so naming the first one covers the whole
      // object.
      sd_bus_emit_signal(mBus, "/", kManager, "InterfacesRemoved", "oas", object.first.c_str(), 1,
                         object.second.begin()->first.c_str());
      return true;
    });
  }

  // Throws for a number that was never placed.
  Peripheral& At(int number) { return mPeripherals.at(PathOf(number)); }
  void SetLinger(int milliseconds) { mLinger = milliseconds; }
  void SetHasty(bool isHasty) { mIsHasty = isHasty; }

 private:
  struct Timer {
    Daemon* daemon;
    std::function<void()> work;
    sd_event_source* source = nullptr;
  };

  void After(double milliseconds, std::function<void()> work) {
    // sd-event keeps a pointer to the entry, which is why the timers are in a list: its elements
    // stay where they are as others come and go.
    Timer& timer = mTimers.emplace_back(Timer{this, std::move(work)});
    const auto onTime = [](sd_event_source* source, uint64_t, void* due) {
      // A copy, because the next line destroys the entry that `due` points to.
      const Timer timer = *static_cast<Timer*>(due);
      timer.daemon->mTimers.remove_if([&](const Timer& other) { return other.source == source; });
      sd_event_source_disable_unref(source);
      // Runs last, when the list is settled, so the work may start new timers, as Chatter does.
      timer.work();
      return 0;
    };
    // Takes microseconds. The accuracy is 1 because 0 would mean sd-event's default of 250 ms, far
    // coarser than delays of 5 or 20 ms.
    sd_event_add_time_relative(mLoop, &timer.source, CLOCK_MONOTONIC, milliseconds * 1000, 1,
                               onTime, &timer);
  }

  void Emit(const std::string& path, const char* interface, const char* member,
            const Value& append) {
    sd_bus_message* signal = nullptr;
    sd_bus_message_new_signal(mBus, &signal, path.c_str(), interface, member);
    append(signal);
    sd_bus_send(mBus, signal, nullptr);
    sd_bus_message_unref(signal);
  }

  void Add(const std::string& path, const char* interface, Properties properties) {
    // Stored before it is announced, so the signal is built from the same map that answers calls
    // to the object manager.
    mObjects[path][interface] = std::move(properties);
    Emit("/", kManager, "InterfacesAdded", [&](sd_bus_message* signal) {
      sd_bus_message_append(signal, "o", path.c_str());
      AppendInterfaces(signal, mObjects[path]);
    });
  }

  // Updates the stored object and tells the bus in one step. `voided` names a property that is
  // removed and listed as invalidated, without a value.
  void Change(const std::string& path, const char* interface, const Properties& changed,
              const char* voided = nullptr) {
    for (const auto& [name, value] : changed) mObjects[path][interface][name] = value;
    if (voided) mObjects[path][interface].erase(voided);
    Emit(path, "org.freedesktop.DBus.Properties", "PropertiesChanged", [&](sd_bus_message* signal) {
      sd_bus_message_append(signal, "s", interface);
      AppendProperties(signal, changed);
      // With a count of 0 sd-bus reads no further argument, so the null pointer isn't looked at.
      sd_bus_message_append(signal, "as", voided ? 1 : 0, voided);
    });
  }

  // The advertised battery level, 87, is the one that ReadValue gives too. "Connected" starts as
  // false even for linked kinds; Place changes it right after adding the object.
  static Properties Identity(const Peripheral& peripheral) {
    return {{"Adapter", Text(kAdapterPath, "o")},
            {"Name", Text(peripheral.kind == "newer" ? "HXL-FOR 0A1B2C3D" : "Probe µ°")},
            {"Connected", Plain("b", 0)},
            {"ServiceData", Plain("a{sv}", 1, kBatteryService, "ay", 1, 87)},
            {"UUIDs", Plain("as", 1, kBatteryService)},
            {"ManufacturerData", Plain("a{qv}", 1, 0xFEFF, "ay", 3, 1, 2, 3)}};
  }

  void Hear(const Peripheral& peripheral) {
    if (!mIsDiscovering || peripheral.isLinked || peripheral.kind == "cached") return;
    Properties heard = {{"RSSI", Plain("n", -61)}};
    // A device that is already known sends only its signal strength; the full identity goes out
    // once, with the new object.
    if (mObjects.contains(peripheral.path)) return Change(peripheral.path, kDevice, heard);
    heard.merge(Identity(peripheral));
    Add(peripheral.path, kDevice, heard);
  }

  // Starts itself again without end, whether or not a discovery runs; Hear decides if anything is
  // sent. The chain stops with the Daemon's timers.
  void Chatter(int number) {
    Hear(At(number));
    After(100, [=, this] { Chatter(number); });
  }

  void Notify(Peripheral& peripheral, const Bytes& value) {
    if (!peripheral.isNotifying) return;
    Properties changed = {{"Value", Data(value)}};
    // The first value after StartNotify shares its signal with "Notifying", so a client has to
    // pick "Value" out of several changes.
    if (!std::exchange(peripheral.hasNotified, true)) changed["Notifying"] = Plain("b", 1);
    Change(peripheral.path + kFromDevice, kCharacteristic, changed);
  }

  static int OnMessage(sd_bus_message* message, void* daemon, sd_bus_error*) {
    if (!sd_bus_message_is_method_call(message, nullptr, nullptr)) return 0;
    // Takes a reference of its own, since Connect, Disconnect and Write answer from timers, long
    // after this callback has returned.
    static_cast<Daemon*>(daemon)->Answer({sd_bus_message_ref(message), sd_bus_message_unref});
    // Tells sd-bus that the call is dealt with, so it adds no answer of its own. Replies and
    // signals get 0 above and go on to their usual handling.
    return 1;
  }

  static void Reply(const Message& call) { sd_bus_reply_method_return(call.get(), ""); }
  static void Refuse(const Message& call, const char* error) {
    sd_bus_reply_method_errorf(call.get(), error, "Refused by the rig");
  }
  static void Reply(const Message& call, const Value& append) {
    sd_bus_message* reply = nullptr;
    sd_bus_message_new_method_return(call.get(), &reply);
    append(reply);
    // Without a bus given, sd-bus sends the reply on the one that the message belongs to.
    sd_bus_send(nullptr, reply, nullptr);
    sd_bus_message_unref(reply);
  }

  void Answer(const Message& call) {
    const std::string path = sd_bus_message_get_path(call.get());
    const std::string interface = sd_bus_message_get_interface(call.get());
    const std::string member = sd_bus_message_get_member(call.get());
    if (interface == kManager) {
      return Reply(
          call, [&](auto* reply) { AppendMap(reply, "oa{sa{sv}}", mObjects, AppendInterfaces); });
    }
    // Checked with contains, as plain indexing would create the object. Calls to characteristics
    // that went with their link end here, and so do those to the Properties interface: clients
    // learn properties from the manager and the signals.
    if (!mObjects.contains(path) || !mObjects[path].contains(interface))
      return Refuse(call, SD_BUS_ERROR_UNKNOWN_OBJECT);
    if (interface == kAdapter) return AnswerAdapter(call, member);
    // Cuts "/service0020/char0021" and the like off, by the fixed length of device paths.
    Peripheral& peripheral = mPeripherals.at(path.substr(0, PathOf(0).size()));
    if (member == "Connect") return Connect(call, peripheral);
    if (member == "Disconnect") return Disconnect(call, peripheral);
    if (member == "WriteValue") return Write(call, peripheral);
    if (member == "ReadValue") {
      // The value goes out as a property change first and then as the reply, so a listening client
      // gets it twice.
      Change(path, kCharacteristic, {{"Value", Data({87})}});
      return Reply(call, [](auto* reply) { sd_bus_message_append(reply, "ay", 1, 87); });
    }
    if (!path.ends_with(kFromDevice)) return Refuse(call, "org.bluez.Error.NotSupported");
    // Only StartNotify and StopNotify are expected here; any member but the first turns
    // notifications off.
    peripheral.isNotifying = member == "StartNotify";
    peripheral.hasNotified = false;
    Reply(call);
  }

  void AnswerAdapter(const Message& call, const std::string& member) {
    if (member == "SetDiscoveryFilter") {
      const char *name = "", *transport = "";
      // Only the filter's first entry is read. An empty filter leaves both texts empty, which
      // counts as not seeking low energy.
      sd_bus_message_enter_container(call.get(), 'a', "{sv}");
      sd_bus_message_read(call.get(), "{sv}", &name, "s", &transport);
      mSeeksLowEnergy = std::string(name) == "Transport" && std::string(transport) == "le";
      return Reply(call);
    }
    const bool start = member == "StartDiscovery";
    // Refuses a start while discovering and also a stop while not. Any member but StartDiscovery
    // counts as a stop.
    if (start == mIsDiscovering) return Refuse(call, "org.bluez.Error.InProgress");
    mIsDiscovering = start;
    Reply(call);
    // A start lets each peripheral be heard once, after the reply. A stop takes the signal
    // strength away again, so its presence means "heard in this discovery".
    for (const auto& [path, peripheral] : mPeripherals) {
      if (start && mSeeksLowEnergy) Hear(peripheral);
      if (!start && mObjects.contains(path) && mObjects[path][kDevice].contains("RSSI"))
        Change(path, kDevice, {}, "RSSI");
    }
  }

  void Connect(const Message& call, Peripheral& peripheral) {
    // A kind of "left/Failed" is refused with "org.bluez.Error.Failed"; 5 is the length of
    // "left/".
    if (peripheral.isLinked && peripheral.kind.starts_with("left/"))
      return Refuse(call, ("org.bluez.Error." + peripheral.kind.substr(5)).c_str());
    if (peripheral.isLinked) return Reply(call);  // also while that link is ending
    if (peripheral.pendingConnect) return Refuse(call, "org.bluez.Error.InProgress");
    peripheral.pendingConnect = call;
    // The call stays unanswered until a Disconnect refuses it.
    if (peripheral.kind == "silent" || peripheral.kind == "cached") return;
    After(20, [this, call, &peripheral] {
      // The call is compared because a Disconnect and another Connect may have come within the 20
      // ms; that one has its own timer. If a discovery runs at this moment, the call stays pending
      // and isn't tried again.
      if (peripheral.pendingConnect != call || mIsDiscovering) return;
      peripheral.isLinked = true;
      // The property changes before the reply, and the services follow 50 ms after both, so a
      // client has to wait for "ServicesResolved".
      Change(peripheral.path, kDevice, {{"Connected", Plain("b", 1)}});
      Reply(std::exchange(peripheral.pendingConnect, nullptr));
      After(50, [this, &peripheral] { ResolveServices(peripheral); });
    });
  }

  void ResolveServices(const Peripheral& peripheral) {
    // The link may have been lost while the timer ran.
    if (!peripheral.isLinked) return;
    const auto add = [&](const char* below, const char* serviceUuid, const char* uuid,
                         Value flags) {
      const std::string path = peripheral.path + below;
      // "/service0020/char0021" belongs to "/service0020". The service is added along with its
      // first characteristic, and the second one finds it there.
      const std::string service = path.substr(0, path.rfind('/'));
      if (!mObjects.contains(service)) Add(service, kService, {{"UUID", Text(serviceUuid)}});
      Add(path, kCharacteristic,
          {{"UUID", Text(uuid)}, {"Service", Text(service, "o")}, {"Flags", flags}});
    };
    const auto resolve = [&] {
      Change(peripheral.path, kDevice, {{"ServicesResolved", Plain("b", 1)}});
    };
    // When hasty, the property turns true while no service is on the bus yet; otherwise it comes
    // after all of them.
    if (mIsHasty) resolve();
    namespace uuid = sdk_shared::uuid;
    add(kBattery, kBatteryService, kBatteryLevel, Plain("as", 1, "read"));
    add(kFromDevice, uuid::kBlobService, uuid::kBlobInput, Plain("as", 2, "read", "notify"));
    add(kToDevice, uuid::kBlobService, uuid::kBlobOutput,
        Plain("as", 2, "write-without-response", "write"));
    if (!mIsHasty) resolve();
  }

  void Disconnect(const Message& call, Peripheral& peripheral) {
    // The waiting Connect fails at once, before the Disconnect itself is answered.
    if (const Message connect = std::exchange(peripheral.pendingConnect, nullptr))
      Refuse(connect, "org.bluez.Error.Failed");
    // By default a linked device's call is answered after 100 ms and the link goes 10 ms later.
    // Without a link the answer still comes through a timer, of 0 ms.
    After(peripheral.isLinked ? mLinger : 0, [this, call, &peripheral] {
      Reply(call);
      After(10, [this, &peripheral] { Drop(peripheral); });
    });
  }

  void Write(const Message& call, Peripheral& peripheral) {
    if (peripheral.isWriting) return Refuse(call, "org.bluez.Error.InProgress");
    const void* start = nullptr;
    size_t size = 0;
    sd_bus_message_read_array(call.get(), 'y', &start, &size);
    // Copied, as the array lies inside the message. The options behind it aren't read, so writes
    // with and without response go the same way.
    const Bytes bytes(static_cast<const uint8_t*>(start),
                      static_cast<const uint8_t*>(start) + size);
    peripheral.isWriting = true;
    After(5, [call, bytes, &peripheral] {
      // Cleared before the reply, so a client that writes again on getting it isn't refused. The
      // firmware comes last, which puts its notifications after the reply.
      peripheral.isWriting = false;
      Reply(call);
      peripheral.firmware->Receive(bytes);
    });
  }

  sd_event* const mLoop;
  sd_bus* mBus = nullptr;
  std::list<Timer> mTimers;
  // What the bus shows, by path and then interface. mPeripherals holds what is in the air, known
  // to clients or not.
  std::map<std::string, Interfaces> mObjects;
  std::map<std::string, Peripheral> mPeripherals;
  bool mSeeksLowEnergy = false;
  bool mIsDiscovering = false;
  int mLinger = 100;
  bool mIsHasty = false;
};

// A bus that ends with this program, in the place of the system's.
void StartBus() {
  int ends[2];
  if (pipe(ends) != 0) std::abort();
  // The session configuration lets an ordinary process own any name, while the system's would need
  // a policy for org.bluez. The process number in the address keeps rigs that run side by side
  // apart.
  std::string words[] = {"dbus-daemon",
                         "--session",
                         "--nofork",
                         "--nosyslog",
                         "--address=unix:abstract=qor-rig-" + std::to_string(getpid()),
                         "--print-address=" + std::to_string(ends[1])};
  std::vector<char*> command;
  for (std::string& word : words) command.push_back(word.data());
  command.push_back(nullptr);
  Spawn(command.data());
  // With this end open here, the read below would wait forever if dbus-daemon ended without
  // printing an address.
  close(ends[1]);
  std::string address;
  for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) address += c;
  close(ends[0]);
  if (address.empty()) std::abort();
  // Both the Daemon's sd_bus_open_system and the child, which inherits the environment, find the
  // private bus by this.
  setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
}

int Run(char** command) {
  StartBus();
  sd_event* loop = nullptr;
  sd_event_new(&loop);
  // Needs StartBus to have run. Emplacing destroys the old Daemon before it makes the new one, so
  // the name is free again by then.
  std::optional<Daemon> daemon(std::in_place, loop);
  // Reads the leading number of a command. "reset" has none and gets 0, which it ignores.
  const auto withNumber = [](auto action) {
    return [action](std::istream& words) {
      const int number = Next<int>(words);
      action(number, words);
      return "";
    };
  };
  // Apart from "reset" and "daemon", these use the Daemon directly and are meant for when it runs.
  const RigChild::Commands commands = {
      {"reset", withNumber([&](int, auto&) { daemon.emplace(loop); })},
      {"daemon",
       withNumber([&](int on, auto&) { on ? void(daemon.emplace(loop)) : daemon.reset(); })},
      {"power", withNumber([&](int on, auto&) { daemon->Power(on); })},
      {"place",
       withNumber([&](int n, auto& words) { daemon->Place(n, Next<std::string>(words)); })},
      {"crowd", withNumber([&](int count, auto&) { daemon->Crowd(count); })},
      {"stream", withNumber([&](int n, auto& words) { daemon->Stream(n, Next<int>(words)); })},
      {"drop", withNumber([&](int n, auto&) { daemon->Drop(daemon->At(n)); })},
      {"linger", withNumber([&](int milliseconds, auto&) { daemon->SetLinger(milliseconds); })},
      {"hasty", withNumber([&](int on, auto&) { daemon->SetHasty(on); })},
      {"linked",
       [&](auto& words) {
         const Peripheral& peripheral = daemon->At(Next<int>(words));
         return peripheral.isLinked ? "yes" : peripheral.pendingConnect ? "asked" : "no";
       }},
  };

  // Started only now, so the child finds a daemon on the bus from its first moment.
  RigChild child(command);
  bool hasCommand = false;
  // Only raises a flag. The loop below serves the command between two rounds of sd-event, so a
  // command may destroy the Daemon and its timers without one of their callbacks being under way.
  // The end of the child wakes it too, and Serve then returns false.
  const auto onCommand = [](sd_event_source*, int, uint32_t, void* flag) {
    *static_cast<bool*>(flag) = true;
    return 0;
  };
  sd_event_add_io(loop, nullptr, child.Socket(), EPOLLIN, onCommand, &hasCommand);
  while (!std::exchange(hasCommand, false) || child.Serve(commands)) sd_event_run(loop, UINT64_MAX);
  return child.ExitCode();
}

}  // namespace
}  // namespace qor::testing

int main(int, char** argv) {
  return qor::testing::Run(argv + 1);
}
