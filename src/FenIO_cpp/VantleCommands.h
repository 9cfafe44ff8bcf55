#pragma once

// The commands of the older devices. A command is one packet of 8 bytes: its code, then its
// parameters, then zeros. Numbers are little-endian. "Local" memory is the device's own, "remote"
// memory that of the sensor that is plugged into it.

#include <cstdint>

enum : uint8_t {
  VANTLE_CMD_ID_GET_STATUS = 0x10,
  VANTLE_CMD_ID_LOCAL_NVMEM_WRITE_1 = 0x11,  // address, 1 byte; up to 0x16 for 6 bytes
  VANTLE_CMD_ID_LOCAL_NVMEM_READ = 0x17,     // address, count
  VANTLE_CMD_ID_START_MEASUREMENTS = 0x18,
  VANTLE_CMD_ID_STOP_MEASUREMENTS = 0x19,
  VANTLE_CMD_ID_INIT = 0x1A,
  VANTLE_CMD_ID_PERIOD_WRITE = 0x1B,  // 32 bits of ticks
  VANTLE_CMD_ID_PERIOD_READ = 0x1C,
  VANTLE_CMD_ID_SET_LED_STATE = 0x1D,  // two bytes, see below
  VANTLE_CMD_ID_GET_SERIAL_NUMBER = 0x20,
  VANTLE_CMD_ID_REMOTE_NVMEM_WRITE_1 = 0x21,  // as the local ones
  VANTLE_CMD_ID_REMOTE_NVMEM_READ = 0x27,
  VANTLE_CMD_ID_SENSOR_NUMBER_READ = 0x28,  // answers 32 bits
  VANTLE_CMD_ID_INPUT_RANGE_SELECT = 0x29,  // one of the two below
};

inline constexpr uint8_t VANTLE_INPUT_RANGE_10V = 1;
inline constexpr uint8_t VANTLE_INPUT_RANGE_5V = 2;

// The parameters of VANTLE_CMD_ID_SET_LED_STATE.
inline constexpr uint8_t VANTLE_LED_CONNECTED[] = {0x80, 0x10};
inline constexpr uint8_t VANTLE_LED_IDLE[] = {0x00, 0x04};

// In place of a device's own status, when a command failed without one.
inline constexpr uint8_t VANTLE_STATUS_ERROR_COMMUNICATION = 0xF0;

inline constexpr int VANTLE_TIMEOUT_MS_DEFAULT = 2000;
