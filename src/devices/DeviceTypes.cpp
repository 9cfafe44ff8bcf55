/*
 * Turns the device enumerations into names and finds the transport of a device type. Each lookup
 * uses the value as an index into a constant table through RowOf, so the order of the rows has to
 * follow the enumeration: a new value needs its row at the same position.
 */
#include "src/devices/DeviceTypes.h"

namespace qor {
namespace {

using enum DeviceTransport;

// Each table is indexed by its enumeration.
constexpr struct {
  // Not unique: rows 4 and 5 are both "Dravik Stream" and differ only in transport, USB and
  // RFCOMM. A name alone doesn't tell the type.
  std::string_view name;
  DeviceTransport transport;
} kTypes[] = {
    {"Dravik", USB},
    {"Dravik2", USB},
    {"Dravik3", USB},
    {"Dravik MINI", USB},
    {"Dravik Stream", USB},
    {"Dravik Stream", RFCOMM},
    {"Fen!Temp", USB},
    {"Fen!Motion", USB},
    {"Fen!Link", USB},
    {"BLE", BLE},
    {"Fen Direct", USB},
    {"Fen Direct-BLE", BLE},
    {"Fen Direct Instrument", USB},
    {"Fen Direct Instrument-BLE", BLE},
    {"Spec", USB},
    {"Spec-BLE", BLE},
    {"GC_USB", USB},
    {"GC_BLE", BLE},
    {"HXL-CVS USB", USB},
    {"HXL-CVS BLE", BLE},
    {"Soft", USB},
};

// Rows 10 to 13 have a text but a null name, so who goes through GetDeviceErrorNames has to check
// for null.
constexpr DeviceErrorName kErrors[] = {
    {"NONE", "No Error"},
    {"CONNECT_FAILED", "Connect Failed"},
    {"DISCONNECT_FAILED", "Disconnect Failed"},
    {"LOCK_FAILED", "Lock Failed"},
    {"UNLOCK_FAILED", "Unlock Failed"},
    {"BUFFER_OVERFLOW", "Buffer Overflow"},
    {"COMMUNICATION_FAILED", "Communication Failed"},
    {"BLE_COMMUNICATION_ERROR", "BLE Communication Error"},
    {"DROPPED_MEASUREMENT", "Dropped Measurement"},
    {"BLE_INVALID_DEVICE", "Invalid Device for BLE"},
    {nullptr, "Remote Logging Setup Failed"},
    {nullptr, "Remote Logging Data Retrieval Failed"},
    {nullptr, "Connect Failed: no right to open the USB device."},
    {nullptr, "Dropped Measurement: the device refuses the settings of this run."},
};

constexpr std::string_view kTransports[] = {"USB", "BLE", "RFCOMM"};
constexpr std::string_view kStates[] = {"DISCONNECTED", "CONNECTING", "CONNECTED", "DISCONNECTING"};
// In the order of the enumeration, which isn't the order in which the thread serves the states.
constexpr std::string_view kRunStates[] = {
    "IDLE",        "CONFIGURING",      "QUERYING",         "MEASURING",
    "CALIBRATING", "REMOTE_MEASURING", "REMOTE_RETRIEVAL", "REMOTE_CHECK"};
constexpr std::string_view kCollectionStates[] = {"NOT_COLLECTING", "NOT_READY",  "READY",
                                                  "STARTING",       "COLLECTING", "STOPPING"};
constexpr std::string_view kLoggingStatuses[] = {
    "not-initialized", "not-supported", "not-setup",          "ready",
    "waiting",         "completed",     "awaiting-deployment"};
constexpr std::string_view kInterfaceTypes[] = {"FenIO", "TRBO",   "BLE",     "SOFT", "SOFT2",
                                                "RQ7IO", "SPECIO", "SPECBLE", "WEB",  "WEBSPEC"};

// A blank row for a value beyond the table.
template <class Row, size_t N, class Value>
Row RowOf(const Row (&table)[N], Value value) {
  // A negative value becomes a huge index and so also gets the blank row. For kTransports, with 3
  // rows, 2 gives "RFCOMM" and 3 an empty name.
  const auto index = static_cast<size_t>(value);
  return index < N ? table[index] : Row{};
}

}  // namespace

DeviceTransport GetTransportForType(DeviceType type) {
  // For a type beyond the table this is the zero value of DeviceTransport, the one named "USB".
  return RowOf(kTypes, type).transport;
}

std::span<const DeviceErrorName> GetDeviceErrorNames() {
  // Refers to the constant table itself, so it stays valid as long as the program runs.
  return kErrors;
}

std::string_view NameOf(DeviceType value) {
  return RowOf(kTypes, value).name;
}

std::string_view NameOf(DeviceTransport value) {
  return RowOf(kTransports, value);
}

std::string_view NameOf(DeviceState value) {
  return RowOf(kStates, value);
}

std::string_view NameOf(DeviceRunState value) {
  return RowOf(kRunStates, value);
}

std::string_view NameOf(DeviceCollectionState value) {
  return RowOf(kCollectionStates, value);
}

std::string_view NameOf(DeviceError value) {
  // Gives the text for people, which the rows with a null name have as well.
  return RowOf(kErrors, value).text;
}

std::string_view NameOf(OfflineLoggingStatus value) {
  return RowOf(kLoggingStatuses, value);
}

std::string_view NameOf(DeviceInterfaceType value) {
  return RowOf(kInterfaceTypes, value);
}

}  // namespace qor
