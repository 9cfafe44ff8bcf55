#include "src/FenIO_cpp/GVantleBaseDevice.h"

#include <algorithm>

#include "src/FenIO_cpp/GUtils.h"
#include "src/platform/Numbers.h"

// A line for those who look for a fault; it is built only when somebody does.
#define TRACE_DETAIL(...)                                           \
  do {                                                              \
    if (GUtils::WantsTrace(kTraceDetail)) {                         \
      GUtils::Trace(kTraceDetail, GTextUtils::Format(__VA_ARGS__)); \
    }                                                               \
  } while (false)

namespace fenio_sdk {
namespace {

// The first byte of each packet of an answer.
constexpr uint8_t kCountMask = 0x07;    // how many bytes follow
constexpr uint8_t kFirstPacket = 0x08;  // the first of them is the echo of the command
constexpr uint8_t kLastPacket = 0x10;
constexpr uint8_t kStatusPacket = 0x20;
constexpr uint8_t kInitResponse = 0x80;

constexpr int kTraceCapacity = 10000;
constexpr int kExitFlagPollMs = 10;
constexpr int kRecoveryInitTimeoutMs = 6000;
constexpr int kRecoveryStartTimeoutMs = 1000;

bool IsMemoryCommand(uint8_t command) {
  return (command >= VANTLE_CMD_ID_LOCAL_NVMEM_WRITE_1 &&
          command <= VANTLE_CMD_ID_LOCAL_NVMEM_READ) ||
         (command >= VANTLE_CMD_ID_REMOTE_NVMEM_WRITE_1 &&
          command <= VANTLE_CMD_ID_REMOTE_NVMEM_READ);
}

void Append(Response& response, Parameters data) {
  const size_t count = std::min(data.size(), response.buffer.size() - response.length);
  std::copy_n(data.begin(), count, response.buffer.begin() + response.length);
  response.length += count;
  response.isCut |= count < data.size();
}

// Until an attempt succeeds. The first has the whole time: a device that is merely slow works off
// every repetition too, and keeps all that follows waiting.
template <class Ask>
int AskAgain(TimeLimit limit, Ask ask) {
  constexpr int kLongestRepetitionMs = 500;
  const int repetition = std::min(limit.MillisecondsLeft() / 4, kLongestRepetitionMs);
  int result = ask(limit);
  for (int left = kAttempts - 1; result != 0 && left > 0 && !limit.IsCutShort(); --left) {
    result = ask(limit.Renewed(repetition));
  }
  return result == 0 ? 0 : -1;
}

}  // namespace

TimeLimit::TimeLimit(int milliseconds, const std::atomic<bool>* exitFlag)
    : mEnd(qor::Deadline::InMilliseconds(std::max(milliseconds, 0) + 1.0)), mExitFlag(exitFlag) {}

int TimeLimit::MillisecondsLeft() const {
  return qor::SaturateCast<int>(std::max(mEnd.SecondsLeft() * 1000, 0.0));
}

int GVantleBaseDevice::SendCmd(uint8_t command, Parameters parameters) {
  Packet packet = {command};
  if (parameters.size() >= packet.size()) return -1;
  std::ranges::copy(parameters, packet.begin() + 1);

  if (command == VANTLE_CMD_ID_START_MEASUREMENTS && parameters.empty()) {
    GUtils::Assert(MeasurementsAvailable() == 0);
  }
  if (command == VANTLE_CMD_ID_STOP_MEASUREMENTS || command == VANTLE_CMD_ID_INIT) {
    mMeasurementsRunning = false;
  }
  const int result = OSWriteCmdPacket(packet);
  if (mOutputTrace) mOutputTrace->AddBytes(packet.data(), packet.size());
  TRACE_DETAIL("Vantle cmd sent: %xh %xh %xh %xh %xh %xh %xh %xh ", packet[0], packet[1], packet[2],
               packet[3], packet[4], packet[5], packet[6], packet[7]);
  if (result != 0) TRACE_DETAIL("Error writing %xh cmd to vantle.", command);
  return result;
}

bool GVantleBaseDevice::AwaitPacket(Packet& packet, TimeLimit limit) {
  int read = 0;
  while (read == 0 && !limit.IsCutShort()) {
    const int left = limit.MillisecondsLeft();
    read =
        OSReadCmdRespPacket(packet, limit.CanBeCutShort() ? std::min(left, kExitFlagPollMs) : left);
    if (left == 0) break;
  }
  if (read == 1 && mInputTrace) mInputTrace->AddBytes(packet.data(), packet.size());
  return read == 1;
}

int GVantleBaseDevice::GetNextResponse(Response& response, TimeLimit limit,
                                       std::optional<uint8_t> command) {
  response = {response.buffer};
  bool hadFirst = false;
  for (Packet packet; AwaitPacket(packet, limit);) {
    const uint8_t header = packet[0];
    Parameters data(&packet[1], header & kCountMask);
    if (header & kFirstPacket) {
      // The rest of the answer before it is lost, or never was for us.
      if (hadFirst && !command && !(header & kStatusPacket)) break;
      response = {response.buffer};
      hadFirst = true;
      response.echo = data.empty() ? 0 : data[0];
      if (!data.empty()) data = data.subspan(1);
    }
    // Whose a status without an echo is can't be told, so it counts as ours.
    const bool isOurs =
        !command || (hadFirst ? response.echo == *command : (header & kStatusPacket) != 0);
    if (isOurs) {
      if (header & kStatusPacket) {
        response.length = 0;
        response.isStatus = true;
        mStatus.lastCommandStatus = mStatus.lastStatus = data.empty() ? 0 : data[0];
        mStatus.lastStatusCommand = mStatus.lastCommand;
      }
      Append(response, data);
      if (header & (kStatusPacket | kLastPacket)) return 0;
    } else {
      if (hadFirst) {
        TRACE_DETAIL("Vantle reported cmd response mismatch. cmd sent = %xh. cmd returned = %xh.",
                     *command, response.echo);
      }
      hadFirst = false;
    }
    if (limit.HasPassed()) break;
  }
  return -1;
}

int GVantleBaseDevice::GetInitCmdResponse(Response& response, TimeLimit limit) {
  response = {response.buffer};
  for (Packet packet; AwaitPacket(packet, limit);) {
    if (packet[0] & kInitResponse) {
      Append(response, {&packet[2], 1});
      if (!(packet[0] & kStatusPacket)) return 0;
      TRACE_DETAIL("VANTLE_CMD_ID_INIT failed with response %xh.", packet[2]);
      break;
    }
    if (limit.HasPassed()) break;
  }
  TRACE_DETAIL("Error waiting for response to VANTLE_CMD_ID_INIT.");
  return -1;
}

int GVantleBaseDevice::SendInitCmdAndGetResponse(Parameters parameters, Response& response,
                                                 TimeLimit limit) {
  return AskAgain(limit, [&](TimeLimit share) {
    return SendCmd(VANTLE_CMD_ID_INIT, parameters) == 0 ? GetInitCmdResponse(response, share) : -1;
  });
}

int GVantleBaseDevice::SendCmdAndGetResponse(uint8_t command, Parameters parameters,
                                             Response& response, TimeLimit limit) {
  mStatus.lastCommand = command;
  mStatus.lastCommandStatus = 0;
  response = {response.buffer};
  // An answer that came too late would otherwise be taken for this one's, if both have the same
  // command.
  OSClearCmdRespPacketQueue();
  const int result = command == VANTLE_CMD_ID_INIT
                         ? SendInitCmdAndGetResponse(parameters, response, limit)
                         : SendAndCheck(command, parameters, response, limit);
  if (result != 0 && mStatus.lastCommandStatus == 0) {
    mStatus.lastCommandStatus = VANTLE_STATUS_ERROR_COMMUNICATION;
  }
  return result;
}

int GVantleBaseDevice::SendAndCheck(uint8_t command, Parameters parameters, Response& response,
                                    TimeLimit limit) {
  bool wasSent = false;
  const auto ask = [&](TimeLimit share) {
    if (wasSent && command == VANTLE_CMD_ID_START_MEASUREMENTS) EndUnansweredStart(share);
    if (SendCmd(command, parameters) != 0) return -1;
    wasSent = true;
    return GetNextResponse(response, share, command);
  };
  const int result = AskAgain(limit, ask);
  if (!wasSent) return -1;
  if (result != 0) {
    mCommunicationFailed = true;
    TRACE_DETAIL("Error waiting for response to %xh cmd from Vantle. Timeout??", command);
    response.length = 0;
    if (IsMemoryCommand(command)) Recover();
    return -1;
  }
  if (response.isStatus) {
    TRACE_DETAIL("Vantle reported an error over the wire. cmd sent = %xh. Error returned = %xh.",
                 command, mStatus.lastStatus);
    return -1;
  }
  if (command == VANTLE_CMD_ID_START_MEASUREMENTS) mMeasurementsRunning = true;
  return 0;
}

// It may have been carried out, and only its answer is lost.
void GVantleBaseDevice::EndUnansweredStart(TimeLimit limit) {
  Response none;
  if (SendCmd(VANTLE_CMD_ID_STOP_MEASUREMENTS, {}) == 0)
    GetNextResponse(none, limit, VANTLE_CMD_ID_STOP_MEASUREMENTS);
  mStatus.lastCommandStatus = 0;  // one that doesn't measure may refuse it
  ClearMeasurements();
}

void GVantleBaseDevice::Recover() {
  const bool wasRunning = mMeasurementsRunning;
  if (Exchange(VANTLE_CMD_ID_INIT, {}, kRecoveryInitTimeoutMs) != 0 || !wasRunning) return;
  ClearMeasurements();
  Exchange(VANTLE_CMD_ID_START_MEASUREMENTS, {}, kRecoveryStartTimeoutMs);
}

int GVantleBaseDevice::Exchange(uint8_t command, Parameters parameters, TimeLimit limit) {
  Response none;
  return SendCmdAndGetResponse(command, parameters, none, limit);
}

void GVantleBaseDevice::ClearIO() {
  ClearMeasurements();
  OSClearCmdRespPacketQueue();
}

void GVantleBaseDevice::EnableIOTrace() {
  mInputTrace = std::make_unique<GCircularBuffer>(kTraceCapacity);
  mOutputTrace = std::make_unique<GCircularBuffer>(kTraceCapacity);
}

}  // namespace fenio_sdk
