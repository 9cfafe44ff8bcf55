#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "src/FenIO_cpp/GDeviceIO.h"
#include "src/FenIO_cpp/PacketOrder.h"
#include "src/FenIO_cpp/VantleCommands.h"
#include "src/platform/Clock.h"
#include "src/sdk_shared/GCircularBuffer.h"
#include "src/sdk_shared/SensorRecord.h"

namespace fenio_sdk {

using sdk_shared::EProbeType;
using Parameters = std::span<const uint8_t>;

// How often a device is asked for something before the library gives up.
inline constexpr int kAttempts = 3;

// How long to wait from now on, by qor::Clock. Another thread may set the flag to cut the wait
// short.
class TimeLimit {
 public:
  TimeLimit(int milliseconds, const std::atomic<bool>* exitFlag = nullptr);

  // The time is up when more than so many whole milliseconds have passed, so a limit of 0 is enough
  // to collect an answer that waits already.
  bool HasPassed() const { return mEnd.HasPassed(); }
  int MillisecondsLeft() const;

  bool CanBeCutShort() const { return mExitFlag; }
  bool IsCutShort() const { return mExitFlag && *mExitFlag; }

  // From now on, with the same flag.
  TimeLimit Renewed(int milliseconds) const { return {milliseconds, mExitFlag}; }

 private:
  qor::Deadline mEnd;
  const std::atomic<bool>* mExitFlag;
};

// Receives the data of an answer; what doesn't fit into the buffer is dropped.
struct Response {
  std::span<uint8_t> buffer = {};
  size_t length = 0;
  bool isCut = false;     // something was dropped
  uint8_t echo = 0;       // the command that it answers
  bool isStatus = false;  // the device refused, and the data are its reason
};

// The facts of one product.
struct Product {
  const char* className;
  double tick;  // seconds
  double minimumPeriod;
  double maximumPeriod;
  int highestLocalAddress;
  int highestRemoteAddress;
};

// The protocol that all older devices speak: commands and their answers, measurements, memory and
// timing. GVantleProducts.h has the devices themselves.
class GVantleBaseDevice : public GDeviceIO {
 public:
  // What GetMeasurementPeriod answers when the device didn't.
  static constexpr double kUnknownPeriod = 1000000.0;

  struct CommandStatus {
    uint8_t lastCommand = 0;
    uint8_t lastCommandStatus = 0;  // 0 for success
    uint8_t lastStatusCommand = 0;  // the last command that the device refused, and why
    uint8_t lastStatus = 0;
  };

  // ---- Commands (GVantleBaseDevice.cpp)

  // Writes one command with up to 7 bytes of parameters.
  int SendCmd(uint8_t command, Parameters parameters);

  // Collects the next answer, or passes over all that don't answer `command`. A refusal is an
  // answer too.
  int GetNextResponse(Response& response, TimeLimit limit,
                      std::optional<uint8_t> command = std::nullopt);

  // One whole exchange. A command that stays unanswered until its time is up is sent again, twice
  // at most, with up to half a second more for each; a start behind a stop. A refusal is a failure.
  // When a memory command stays unanswered, the device is initialised again and measures on if it
  // did.
  virtual int SendCmdAndGetResponse(uint8_t command, Parameters parameters, Response& response,
                                    TimeLimit limit);

  // The same for a command whose answer holds no data.
  int Exchange(uint8_t command, Parameters parameters, TimeLimit limit);

  // The first command after opening, as this product wants it.
  virtual int Initialize() { return Exchange(VANTLE_CMD_ID_INIT, {}, VANTLE_TIMEOUT_MS_DEFAULT); }

  const CommandStatus& GetLastCmdResponseStatus() const { return mStatus; }

  // Whether a command ever went unanswered.
  bool HasCommunicationFailed() const { return mCommunicationFailed; }
  bool AreMeasurementsRunning() const { return mMeasurementsRunning; }

  // Drops all answers and measurements that wait.
  void ClearIO();

  // From now on the newest packets of each direction are kept. The rings are null before.
  void EnableIOTrace();
  sdk_shared::GCircularBuffer* InputTrace() { return mInputTrace.get(); }
  sdk_shared::GCircularBuffer* OutputTrace() { return mOutputTrace.get(); }

  // ---- Measurements, memory and timing (GVantleBaseDevice_Measurements.cpp)

  int MeasurementsAvailable();

  struct Measurement {
    int32_t raw;
    int32_t number;  // in its run, from 0 on; that of a lost one is left out
  };

  // Takes up to so many of the oldest values; all of them for a negative number.
  std::vector<Measurement> ReadRawMeasurements(int maximum);

  // Takes all values that wait and returns the newest one that was ever taken.
  int32_t GetLatestRawMeasurement();

  // The next one begins a run.
  void ClearMeasurements();

  // `calibrate` asks for the correction that the device itself stores, if it has one.
  virtual double ConvertToVoltage(int32_t raw, EProbeType type, bool calibrate) const = 0;

  int ReadNonVolatileMemory(bool local, std::span<uint8_t> bytes, int address, TimeLimit limit);
  // The limit is for all of it.
  int WriteNonVolatileMemory(bool local, Parameters bytes, int address, TimeLimit limit);

  // The memory that holds the sensor's record, wherever this product keeps it.
  virtual int ReadSensorDDSMemory(std::span<uint8_t> bytes, int address, TimeLimit limit) = 0;
  virtual int WriteSensorDDSMemory(Parameters bytes, int address, TimeLimit limit) = 0;

  // Periods are in seconds. One beyond the product's limits becomes the limit; NaN fails.
  int SetMeasurementPeriod(double period, TimeLimit limit);
  double GetMeasurementPeriod(TimeLimit limit);
  double GetMeasurementTickInSeconds() const { return mProduct.tick; }
  double GetMinimumMeasurementPeriodInSeconds() const { return mProduct.minimumPeriod; }
  double GetMaximumMeasurementPeriodInSeconds() const { return mProduct.maximumPeriod; }

  // ---- offered, but not called here

  double CalculateNearestLegalMeasurementPeriod(double period) const;

 protected:
  GVantleBaseDevice(const GPortRef& port, const Product& product)
      : GDeviceIO(port, product.className), mProduct(product) {}

  // Sends the init command and waits for its answer.
  virtual int SendInitCmdAndGetResponse(Parameters parameters, Response& response, TimeLimit limit);

  // Passes over all other answers. The data are one byte, also when the device says that it failed.
  int GetInitCmdResponse(Response& response, TimeLimit limit);

  virtual std::vector<int32_t> DecodeMeasurements(const Packet& packet) const;

  bool mMeasurementsRunning = false;
  bool mCommunicationFailed = false;

 private:
  bool AwaitPacket(Packet& packet, TimeLimit limit);
  int SendAndCheck(uint8_t command, Parameters parameters, Response& response, TimeLimit limit);
  void EndUnansweredStart(TimeLimit limit);
  void Recover();
  void AssertInMemory(bool local, int address, size_t count) const;

  const Product& mProduct;
  CommandStatus mStatus;
  PacketOrder mPacketOrder;
  std::deque<Measurement> mMeasurements;  // out of their packets, not yet taken
  int32_t mLastRawMeasurement = 0;
  std::unique_ptr<sdk_shared::GCircularBuffer> mInputTrace;
  std::unique_ptr<sdk_shared::GCircularBuffer> mOutputTrace;
};

}  // namespace fenio_sdk
