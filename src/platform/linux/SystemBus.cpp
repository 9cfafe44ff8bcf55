/*
 * Runs a D-Bus connection from a poll loop and turns its messages into C++ values. The caller
 * polls Descriptor for Events until NextProcess and then calls Process, from which sd-bus enters
 * OnSignal and OnReply, and these pass a BusMessage to the stored handler. sd-bus keeps the
 * addresses of the Receivers, so they live in lists, whose elements never move. The Read methods
 * advance one shared position in the message and must follow the order of its contents. An error
 * in sending or processing sets mBroken, which nothing resets.
 */
#include "src/platform/linux/SystemBus.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "src/platform/LogOutput.h"

namespace qor {
namespace {

// sd-bus returns null for a field that a message lacks, and a string_view can't be made from null.
std::string_view TextOrNothing(const char* text) {
  return text ? text : "";
}

// No exception may pass through the bus library.
void HandOn(const SystemBus::Handler& handler, sd_bus_message* native) {
  try {
    BusMessage message(native);
    // Empty when Call was given no handler for its reply.
    if (handler) handler(message);
  } catch (const std::exception& error) {
    WriteLogLine(std::string("A message from the system bus was dropped: ") + error.what());
  }
}

}  // namespace

// The view points into the message, as do those of the three methods below, and must not outlive
// it.
std::string_view BusMessage::Error() const {
  const sd_bus_error* error = sd_bus_message_get_error(mMessage);
  return error ? TextOrNothing(error->name) : "";
}

std::string_view BusMessage::Sender() const {
  return TextOrNothing(sd_bus_message_get_sender(mMessage));
}

std::string_view BusMessage::Path() const {
  return TextOrNothing(sd_bus_message_get_path(mMessage));
}

std::string_view BusMessage::Member() const {
  return TextOrNothing(sd_bus_message_get_member(mMessage));
}

// `readEntry` must read both the key and the value, since sd-bus refuses to leave a container that
// isn't read to its end. If it refuses, reading stops there and the entries so far are kept.
template <class ReadEntry>
void BusMessage::ReadDictionary(ReadEntry readEntry) {
  if (sd_bus_message_enter_container(mMessage, SD_BUS_TYPE_ARRAY, nullptr) <= 0) return;
  while (sd_bus_message_enter_container(mMessage, SD_BUS_TYPE_DICT_ENTRY, nullptr) > 0) {
    readEntry();
    if (sd_bus_message_exit_container(mMessage) < 0) return;
  }
  sd_bus_message_exit_container(mMessage);
}

// `readContent` gets the signature of what is inside, and says whether it has read it.
template <class ReadContent>
void BusMessage::ReadVariant(ReadContent readContent) {
  if (sd_bus_message_enter_container(mMessage, SD_BUS_TYPE_VARIANT, nullptr) <= 0) return;
  // Content of an unwanted type is skipped, as the variant couldn't be left otherwise.
  if (!readContent(TextOrNothing(sd_bus_message_get_signature(mMessage, 0))))
    sd_bus_message_skip(mMessage, nullptr);
  sd_bus_message_exit_container(mMessage);
}

std::string BusMessage::ReadString() {
  const char* text = nullptr;
  // A read of the wrong type fails without moving on, so the same place can be tried as an object
  // path. If both fail, `text` is still null and the result empty.
  if (sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_STRING, &text) < 0)
    sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_OBJECT_PATH, &text);
  return std::string(TextOrNothing(text));
}

std::vector<std::string> BusMessage::ReadStrings() {
  std::vector<std::string> texts;
  if (sd_bus_message_enter_container(mMessage, SD_BUS_TYPE_ARRAY, "s") <= 0) return texts;
  for (const char* text; sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_STRING, &text) > 0;)
    texts.emplace_back(text);
  sd_bus_message_exit_container(mMessage);
  return texts;
}

std::vector<uint8_t> BusMessage::ReadBytes() {
  const void* start = nullptr;
  size_t size = 0;
  // `start` points into the message, so the bytes are copied out.
  if (sd_bus_message_read_array(mMessage, SD_BUS_TYPE_BYTE, &start, &size) <= 0) return {};
  const auto* bytes = static_cast<const uint8_t*>(start);
  return {bytes, bytes + size};
}

BusProperties BusMessage::ReadProperties() {
  // Number 0x1234 with the bytes AA BB becomes 34 12 AA BB. Each entry of bytes replaces the one
  // before; an empty dictionary gives an empty vector.
  const auto readNumberedBytes = [this] {
    std::vector<uint8_t> last;
    ReadDictionary([&] {
      uint16_t number = 0;
      sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_UINT16, &number);
      ReadVariant([&](std::string_view type) {
        if (type != "ay") return false;
        last = ReadBytes();
        last.insert(last.begin(),
                    {static_cast<uint8_t>(number), static_cast<uint8_t>(number >> 8)});
        return true;
      });
    });
    return last;
  };

  BusProperties properties;
  ReadDictionary([&] {
    const std::string name = ReadString();
    ReadVariant([&](std::string_view type) {
      if (type == "b") {
        // sd-bus writes a boolean as an int, which would overrun a bool.
        int flag = 0;
        sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_BOOLEAN, &flag);
        properties[name] = flag != 0;
      } else if (type == "n") {
        // Puts a 0 of the right type into the variant and lets sd-bus write over it.
        sd_bus_message_read_basic(mMessage, SD_BUS_TYPE_INT16,
                                  &properties[name].emplace<int16_t>());
      } else if (type == "s" || type == "o") {
        properties[name] = ReadString();
      } else if (type == "as") {
        properties[name] = ReadStrings();
      } else if (type == "ay") {
        properties[name] = ReadBytes();
      } else if (type == "a{qv}") {
        properties[name] = readNumberedBytes();
      } else {
        // Makes ReadVariant skip the value; the property then doesn't appear in the map at all.
        return false;
      }
      return true;
    });
  });
  return properties;
}

BusInterfaces BusMessage::ReadInterfaces() {
  BusInterfaces interfaces;
  ReadDictionary([&] {
    // A statement of its own, because in a single assignment the right side, the value, would be
    // read before the name.
    const std::string name = ReadString();
    interfaces[name] = ReadProperties();
  });
  return interfaces;
}

// Three nested dictionaries: object path, interface name, property name. A path that occurs twice
// keeps its last value.
BusObjects BusMessage::ReadObjects() {
  BusObjects objects;
  ReadDictionary([&] {
    const std::string path = ReadString();
    objects[path] = ReadInterfaces();
  });
  return objects;
}

std::unique_ptr<SystemBus> SystemBus::Open() {
  sd_bus* bus = nullptr;
  if (sd_bus_open_system(&bus) < 0) return nullptr;
  return std::unique_ptr<SystemBus>(new SystemBus(bus));
}

void SystemBus::Listen(const char* rule, Handler handler) {
  // Stored before the match is added, since sd-bus is given its address. Releasing the slot later
  // removes the match.
  Receiver& listener = mListeners.emplace_back(Receiver{this, std::move(handler)});
  sd_bus_slot* slot = nullptr;
  if (sd_bus_add_match_async(mBus.get(), &slot, rule, OnSignal, nullptr, &listener) < 0)
    mBroken = true;
  listener.slot.reset(slot);
}

void SystemBus::Call(const Request& request, Handler onReply) {
  sd_bus_message* message = nullptr;
  sd_bus_slot* slot = nullptr;
  // Stays in the list until its reply comes or ForgetCalls drops it, and dropping the slot cancels
  // the call.
  Receiver& call = mCalls.emplace_back(Receiver{this, std::move(onReply)});
  const uint64_t limit = request.hasTimeLimit ? 0 : UINT64_MAX;  // 0: the bus's usual one
  // Stops at the first step that fails. The bus then counts as broken, which the next Process
  // reports.
  if (sd_bus_message_new_method_call(mBus.get(), &message, request.service, request.path.c_str(),
                                     request.interface, request.member) < 0 ||
      sd_bus_message_set_auto_start(message, 0) < 0 ||
      (request.appendArguments && request.appendArguments(message) < 0) ||
      sd_bus_call_async(mBus.get(), &slot, message, OnReply, &call, limit) < 0) {
    mBroken = true;
  }
  call.slot.reset(slot);
  // Gives up only this reference; the bus holds its own while the message is under way.
  sd_bus_message_unref(message);
}

bool SystemBus::Process() {
  // A flood of signals must not keep the thread from its other work.
  constexpr int kMostMessages = 64;
  // Lets the loop start. It stays true if all 64 rounds found work, and NextProcess then asks to
  // be called again at once.
  mHasMore = true;
  for (int i = 0; i < kMostMessages && mHasMore && !mBroken; ++i) {
    const int result = sd_bus_process(mBus.get(), nullptr);
    mHasMore = result > 0;
    if (result < 0) mBroken = true;
  }
  return !mBroken;
}

short SystemBus::Events() const {
  // An error counts as nothing to poll for.
  return static_cast<short>(std::max(sd_bus_get_events(mBus.get()), 0));
}

SystemBus::Time SystemBus::NextProcess() const {
  uint64_t microseconds = 0;
  // The clock's epoch is long past, so the poll doesn't wait. Otherwise the limit is INT64_MAX /
  // 1000 microseconds, as more would overflow when turned into nanoseconds; sd-bus gives
  // UINT64_MAX for no timeout, which becomes Time::max().
  if (mBroken || mHasMore || sd_bus_get_timeout(mBus.get(), &microseconds) < 0) return Time();
  // The bus counts on the monotonic clock, as the steady clock does.
  return microseconds > INT64_MAX / 1000 ? Time::max()
                                         : Time(std::chrono::microseconds(microseconds));
}

int SystemBus::OnSignal(sd_bus_message* message, void* receiver, sd_bus_error*) {
  HandOn(static_cast<Receiver*>(receiver)->handler, message);
  // 0 lets other matches see the same signal.
  return 0;
}

int SystemBus::OnReply(sd_bus_message* message, void* receiver, sd_bus_error*) {
  auto* call = static_cast<Receiver*>(receiver);
  // Moved out, and the Receiver removed, before it runs: the handler may then make new calls or
  // forget all of them without destroying itself. `call` is dangling after the removal.
  const Handler handler = std::move(call->handler);
  call->bus->mCalls.remove_if([call](const Receiver& other) { return &other == call; });
  HandOn(handler, message);
  return 1;
}

}  // namespace qor
