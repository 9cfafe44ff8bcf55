/*
 * Drives the sensor library's command calls against a scripted device: putting answers together,
 * repeating commands, late answers, unplugging and tracing. Each test gets an opened device whose
 * opening commands are already taken away, so TakeCommands lists just what the test caused.
 * Observers run as the device gets a command, and move the clock or inject packets there. That way
 * time limits of seconds are met without waiting for them.
 */
#include <deque>
#include <random>

#include "tests/fenio/Bench.h"
#include "tests/support/Repetitions.h"

namespace {

class Commands : public Bench {
 protected:
  void SetUp() override { PlugAndOpen(OlderDevice::Interface(40)); }

  // The last command and its status, then the last refused one and its status.
  Bytes Status() {
    Bytes s(4);
    EXPECT_EQ(FenIO_Sensor_GetLastCmdResponseStatus(handle, &s[0], &s[1], &s[2], &s[3]), 0);
    return s;
  }
};

TEST_F(Commands, AnswersArePutTogetherFromTheirPackets) {
  const std::string full = "47 01 02 03 04 05 06 07";
  const struct {
    // The packets the device sends, then the expected result, data and status. In the second row
    // aa, bb cc and dd come in three packets and are returned as one answer. The third row offers
    // 3 * 7 = 21 bytes, of which the caller's 16 are filled.
    std::vector<std::string> packets;
    int result;
    std::string data, status;
  } cases[] = {
      {{"5b 27 aa bb"}, 0, "aa bb", "27 00 00 00"},
      {{"4a 27 aa", "42 bb cc", "51 dd"}, 0, "aa bb cc dd", "27 00 00 00"},
      {{"49 27", full, full, full, "50"}, 0, "1 2 3 4 5 6 7 1 2 3 4 5 6 7 1 2", "27 00 00 00"},
      {{"51 cc", "58", "4a 27 dd", "7a 1c 31", "4a 1c dd", "51 ee", "5b 27 aa bb"},
       0,
       "aa bb",
       "27 00 00 00"},  // after what is left of other answers
      {{"4a 27 aa", "5a 27 bb"}, 0, "bb", "27 00 00 00"},
      {{"6a 27 03"}, -1, "03", "27 03 27 03"},
      {{"4b 27 aa bb", "6a 27 05"}, -1, "05", "27 05 27 05"},
      {{"71 06"}, -1, "06", "27 06 27 06"},
      {{"59 27"}, 0, "", "27 00 27 06"},
  };
  // The rows share one device and their order matters: the last command succeeds, but its status
  // still shows the refusal 06 of the row before.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.packets[0]);
    device->AnswerNext(0x27, c.packets);
    EXPECT_EQ(Exchange("27 00 02"), c.result);
    EXPECT_EQ(answer, Hex(c.data));
    EXPECT_EQ(Status(), Hex(c.status));
  }
}

TEST_F(Commands, MoreThanSevenParameterBytesAreNotSent) {
  EXPECT_EQ(Exchange("26 1 2 3 4 5 6 7 8"), -1);
  EXPECT_EQ(FenIO_Sensor_SendCmd(handle, 0x26, "12345678", 8), -1);
  EXPECT_EQ(FenIO_Sensor_SendCmd(handle, 0x26, "12345678", -1), -1);
  EXPECT_EQ(FenIO_Sensor_SendCmd(handle, 0x26, nullptr, 1), -1);
  EXPECT_EQ(Exchange("26 1 2 3 4 5 6 7"), 0);
  // Only the command with seven bytes is listed, so the refused ones, including the negative
  // length and the null data, did not reach the device.
  EXPECT_THAT(device->TakeCommands(), ElementsAre("26 01 02 03 04 05 06 07"));
}

TEST_F(Commands, ACommandWithoutASoundAnswerIsSentAgainWhenItsTimeIsUp) {
  const std::vector<std::string> harmed[] = {
      {}, {"58"}, {"5a 1c aa"}, {"4a 28 aa"}, {"1b 28 aa bb"}};
  for (const auto& packets : harmed) {
    SCOPED_TRACE(packets.empty() ? "lost" : packets.back());
    // The first answer is harmed, the second is missing and the third is the device's own, hence
    // three sendings.
    device->AnswerNext(0x28, packets);
    device->AnswerNext(0x28, {});
    // Advancing by 2.1 and then 0.6 seconds makes 2.7, which stays below the 3 that are checked.
    std::deque<double> silences = {2.1, 0.6};  // until it is asked again
    device->Observe([&](const Bytes&, bool) {
      if (silences.empty()) return;
      qor::Clock::Advance(silences.front());
      silences.pop_front();
    });
    const double start = qor::Clock::Seconds();
    EXPECT_EQ(Exchange("28"), 0);
    EXPECT_LT(qor::Clock::Seconds() - start, 3);
    EXPECT_EQ(answer, Hex("28 00 00 00"));
    EXPECT_THAT(device->TakeCommands(), ElementsAre("28", "28", "28"));
  }
  // The observer refers to the silences of the loop, which no longer exist, so it must go before
  // the next command.
  device->Observe(nullptr);
  socket->ScriptWrites({qor::UsbResult::kFailed, qor::UsbResult::kFailed});
  EXPECT_EQ(Exchange("10"), 0);
}

TEST_F(Commands, AnUnansweredMemoryCommandStartsTheDeviceAgain) {
  device->Ignore(0x27);
  EXPECT_EQ(Exchange("27 00 02"), -1);
  EXPECT_THAT(device->TakeCommands(), ElementsAre("27 00 02", "27 00 02", "27 00 02", "1a 01"));

  // With a measurement running, the start command 18 is sent again after the restart. An
  // unanswered 28 is tried three times as well, but no restart follows it. The value that had
  // arrived before is not there to be read afterwards.
  ASSERT_EQ(Exchange("18"), 0);
  Arrive({"01 00 07 00"});
  device->Ignore(0x27);
  device->Ignore(0x28);
  EXPECT_EQ(Exchange("27 00 02"), -1);
  EXPECT_EQ(Exchange("28"), -1);
  EXPECT_THAT(device->TakeCommands(), ElementsAre("18", "27 00 02", "27 00 02", "27 00 02", "1a 01",
                                                  "18", "28", "28", "28"));
  EXPECT_THAT(Read(), IsEmpty());
}

TEST_F(Commands, AnAnswerToTheSameCommandThatComesTooLateIsDropped) {
  device->Ignore(0x28);
  EXPECT_EQ(Exchange("28"), -1);
  EXPECT_EQ(Status(), Hex("28 f0 00 00"));
  // The late answer holds 07, so getting 28 00 00 00 next shows that it was not taken for the new
  // one.
  Arrive({"5d 28 07 00 00 00"});
  EXPECT_EQ(Exchange("28"), 0);
  EXPECT_EQ(answer, Hex("28 00 00 00"));
}

// It would work off every repetition too, and answer the next commands with them.
TEST_F(Commands, ASlowDeviceIsAskedOnce) {
  device->Ignore(0x28, 1);
  device->Observe([&](const Bytes&, bool isAnswered) {
    if (isAnswered) return;
    // 1.9 seconds is just within the limit of 2000 milliseconds, so the answer counts and no
    // second 28 goes out.
    qor::Clock::Advance(1.9);
    Arrive({"5d 28 07 00 00 00"});
  });
  EXPECT_EQ(Exchange("28"), 0);
  EXPECT_EQ(answer, Hex("07 00 00 00"));
  EXPECT_THAT(device->TakeCommands(), ElementsAre("28"));
}

TEST_F(Commands, AStartIsRepeatedOnlyBehindAStop) {
  device->MeasureAfterStart({"01 00 07 00"});
  for (const bool isSlow : {true, false}) {
    device->Ignore(0x18, 1);
    device->Observe([&](const Bytes&, bool isAnswered) {
      if (isAnswered) return;
      // A slow device confirms the start at 1.9 seconds and its value 5 is kept. At 2.1 seconds
      // without a confirmation, the library sends stop and start again; the 5 is dropped, and the
      // 7 comes from the repeated start.
      qor::Clock::Advance(isSlow ? 1.9 : 2.1);
      if (isSlow) Arrive({"59 18"});
      Arrive({"01 00 05 00"});
    });
    EXPECT_EQ(Exchange("18"), 0);
    ASSERT_TRUE(socket->WaitUntilDrained());
    EXPECT_THAT(Read(), ElementsAre(isSlow ? 5 : 7));
    EXPECT_EQ(device->TakeCommands(), isSlow ? std::vector<std::string>{"18"}
                                             : std::vector<std::string>({"18", "19", "18"}));
  }
}

TEST_F(Commands, SendingAndCollectingAreAlsoSeparateSteps) {
  device->AnswerNext(0x10, {"6a 10 03"});
  uint8_t data[4], echo = 0;
  int length = sizeof data, isStatus = 0;
  ASSERT_EQ(FenIO_Sensor_SendCmd(handle, 0x10, nullptr, 0), 0);
  EXPECT_EQ(FenIO_Sensor_GetNextResponse(handle, data, &length, &echo, &isStatus, kLimit), 0);
  EXPECT_EQ(std::tuple(length, data[0], echo, isStatus), std::tuple(1, 3, 0x10, 1));
  // No second answer is on its way, so the clock is hurried to let the time limit pass at once.
  Race();
  EXPECT_EQ(FenIO_Sensor_GetNextResponse(handle, data, &length, &echo, &isStatus, kLimit), -1);
}

TEST_F(Commands, UnpluggingEndsTheWaitForAnAnswer) {
  device->Observe([&](const Bytes&, bool) { usb->Unplug(0x1a); });
  // The limit is ten minutes, so the failure has to come from the unplugging. Closing the handle
  // still succeeds afterwards.
  EXPECT_EQ(FenIO_Sensor_SendCmdAndGetResponse(handle, 0x27, "", 0, nullptr, nullptr, 600000), -1);
  EXPECT_EQ(Exchange("10"), -1);
  EXPECT_EQ(FenIO_Sensor_Close(handle), 0);
}

// Global because the log function gets no context to keep its lines in.
std::vector<std::string> gTraced;

void KeepTrace(const char* domain, int level, const char*, ...) {
  gTraced.push_back(domain + std::to_string(level));
}

TEST_F(Commands, AreTracedToTheLogFunctionOrElseUpToTheThreshold) {
  Exchange("1d 80 10");
  EXPECT_THAT(console.Take(), IsEmpty());
  FenIO_Diags_SetDebugTraceThreshold(7);
  Exchange("1d 80 10");
  // Threshold, log function and filter belong to the library and not to the sensor, so they are
  // set back for the tests that follow.
  FenIO_Diags_SetDebugTraceThreshold(1);
  EXPECT_THAT(console.Take(),
              ElementsAre(::testing::EndsWith(") : Vantle cmd sent: 1dh 80h 10h 0h 0h 0h 0h 0h ")));

  gTraced.clear();
  FENIO_Log_SetFunc(KeepTrace);
  Exchange("10");
  // The filter passes levels below 6, so the level 6 trace of the second command is dropped and
  // one entry remains.
  FENIO_Log_SetFilter([](const char*, int level) { return level < 6; });
  Exchange("10");
  FENIO_Log_SetFilter(nullptr);
  EXPECT_EQ(FENIO_Log_SetFunc(nullptr), KeepTrace);
  EXPECT_THAT(gTraced, ElementsAre("FENIO6"));
}

TEST_F(Commands, PacketsAreKeptForSensorsThatWereOpenedWithTracingOn) {
  EXPECT_EQ(FenIO_Diags_GetNumOutputTraceBytesAvailable(handle), 0);
  // The flag counts at the time of opening: the sensor opened before has no bytes, and this one
  // keeps its packets although the flag is cleared right after.
  FenIO_Diags_SetIOTraceEnableFlag(1);
  PlugAndOpen(OlderDevice::MotionDetector());
  FenIO_Diags_SetIOTraceEnableFlag(0);
  Bytes bytes(8);
  EXPECT_EQ(FenIO_Diags_ReadOutputTraceBytes(handle, bytes.data(), 100), 8);
  EXPECT_EQ(bytes, Hex("1a 02", 8));
  // Reading takes the bytes out, so nothing is left to read.
  EXPECT_EQ(FenIO_Diags_GetNumOutputTraceBytesAvailable(handle), 0);
  EXPECT_EQ(FenIO_Diags_ReadInputTraceBytes(handle, bytes.data(), 100), 8);
  EXPECT_EQ(bytes, Hex("9a 1a", 8));
}

TEST_F(Commands, RandomReportsNeverSpoilTheNextGoodPacket) {
  // A fixed seed gives the same reports on every run, so a failing round can be repeated.
  std::mt19937 random(19);
  const auto sendNoise = [&] {
    for (int reports = random() % 8; reports > 0; --reports) {
      Bytes report(random() % 2 ? 8 : random() % 65);
      for (uint8_t& byte : report) byte = random();
      socket->Inject(report);
    }
  };
  for (int round = 0; round < Repetitions(200, 20000); ++round) {
    device->Observe([&](const Bytes&, bool) {
      sendNoise();
      socket->WaitUntilDrained();
      Race();
    });
    Exchange(round % 2 ? "27 00 10" : "28");
    Read(random() % 8);

    // Ends the noise and slows the clock again, before the leftovers are drained and cleared.
    // Otherwise old reports could mix with the good packet.
    device->Observe([](const Bytes&, bool) { Crawl(); });
    ASSERT_TRUE(socket->WaitUntilDrained());
    ASSERT_EQ(FenIO_Sensor_ClearIO(handle), 0);
    // Reports of 9 to 64 and of 0 to 7 bytes have the wrong size for a packet and must leave no
    // trace. The good packet then gives exactly two values: 34 12 is 0x1234 with the low byte
    // first, and ff ff is -1.
    socket->Inject(Bytes(9 + random() % 56, 0x01));
    socket->Inject(Bytes(random() % 8, 0x5A));
    Arrive({"02 00 34 12 ff ff"});
    ASSERT_THAT(Read(), ElementsAre(0x1234, -1));
    ASSERT_EQ(Exchange("28"), 0);
    ASSERT_EQ(answer, Hex("28 00 00 00"));
  }
}

}  // namespace
