#pragma once

#include <cstdint>
#include <ostream>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace qor {

// The model of a device. Clients and documents keep the numbers.
enum class DeviceType : uint32_t {
  DRAVIK = 0,
  DRAVIK2,
  DRAVIK3,
  DRAVIK_MINI,
  DRAVIK_STREAM,
  DRAVIK_STREAM_RFCOMM,
  FEN_TEMP,
  FEN_MOTION,
  FEN_LINK,
  BLE,
  FEN_DIRECT,
  FEN_DIRECT_BLE,
  FEN_DIRECT_INSTRUMENT,
  FEN_DIRECT_INSTRUMENT_BLE,
  SPEC,
  SPEC_BLE,
  GC_USB,
  GC_BLE,
  HXL_CVS_USB,
  HXL_CVS_BLE,
  SOFT,
};

enum class DeviceTransport : uint32_t { USB = 0, BLE, RFCOMM };

enum class DeviceState : uint32_t { DISCONNECTED = 0, CONNECTING, CONNECTED, DISCONNECTING };

// What the thread of a connected device is doing.
enum class DeviceRunState : uint32_t {
  IDLE = 0,
  CONFIGURING,       // another thread has the device
  QUERYING,          // detects sensors and shows live readings
  MEASURING,         // fills the sensors' rings
  CALIBRATING,       // executes the steps of a calibration process
  REMOTE_MEASURING,  // follows a run that the device logs on its own
  REMOTE_RETRIEVAL,  // another thread reads such a run back
  REMOTE_CHECK,      // right after connecting: is the device logging?
};

enum class DeviceCollectionState : uint32_t {
  NOT_COLLECTING = 0,
  NOT_READY,  // being prepared
  READY,
  STARTING,
  COLLECTING,
  STOPPING,
};

enum class DeviceError : uint32_t {
  NONE = 0,
  CONNECT_FAILED,
  DISCONNECT_FAILED,
  LOCK_FAILED,
  UNLOCK_FAILED,
  BUFFER_OVERFLOW,
  COMMUNICATION_FAILED,
  BLE_COMMUNICATION_ERROR,
  DROPPED_MEASUREMENT,
  BLE_INVALID_DEVICE,
  REMOTE_LOGGING_SETUP_FAILED,
  REMOTE_LOGGING_RETRIEVAL_FAILED,
  // The client hears of these as of another, with their own text:
  CONNECT_DENIED,  // CONNECT_FAILED
  RUN_REFUSED,     // DROPPED_MEASUREMENT: the run goes on without the device
};

// Logging that a device does on its own while it is away from the host.
enum class OfflineLoggingStatus : uint32_t {
  NOT_INITIALIZED = 0,
  NOT_SUPPORTED,
  NOT_SETUP,
  READY,      // a run is prepared
  WAITING,    // the run has started
  COMPLETED,  // its data wait on the device
  AWAITING_DEPLOYMENT,
};

// A fixed number of samples that a device records on its own, to be read back afterwards.
enum class FiniteCollectionStatus : uint32_t {
  FINITE_UNINITIALIZED = 0,
  FINITE_UNSUPPORTED,
  FINITE_IDLE,
  FINITE_PREPARED,
  FINITE_COLLECTING,
  FINITE_RETRIEVING,
  FINITE_DATA_AVAILABLE,
  FINITE_REMOTE_LOGGING,
};

// The family of a driver.
enum class DeviceInterfaceType : uint32_t {
  FENIO = 0,
  TRBO,
  BLE,
  SOFT,
  SOFT2,
  RQ7IO,
  SPECIO,
  SPECBLE,
  WEB,
  WEBSPEC,
};

enum class CVSElectrodeType : uint32_t { kInternal = 0, kExternal = 1 };

// USB for a type that there isn't.
DeviceTransport GetTransportForType(DeviceType type);

struct DeviceErrorName {
  const char* clientName;  // null for the errors that "init" doesn't list
  std::string_view text;
};

// Indexed by DeviceError.
std::span<const DeviceErrorName> GetDeviceErrorNames();

// The texts of logs and dictionaries; empty for a value that has none.
std::string_view NameOf(DeviceType value);
std::string_view NameOf(DeviceTransport value);
std::string_view NameOf(DeviceState value);
std::string_view NameOf(DeviceRunState value);
std::string_view NameOf(DeviceCollectionState value);
std::string_view NameOf(DeviceError value);
std::string_view NameOf(OfflineLoggingStatus value);
std::string_view NameOf(DeviceInterfaceType value);

template <class T>
concept NamedDeviceValue = std::is_enum_v<T> && requires(T value) {
  qor::NameOf(value);
};

template <NamedDeviceValue T>
std::string toString(const T& value) {
  return std::string(NameOf(value));
}

template <NamedDeviceValue T>
std::ostream& operator<<(std::ostream& stream, const T& value) {
  return stream << NameOf(value);
}

}  // namespace qor
