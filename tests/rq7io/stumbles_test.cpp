// Messages that are lost, late, doubled or damaged on their way.

#include <atomic>
#include <cmath>
#include <map>
#include <random>

#include "src/RQ7IO_lib/GMBLTRBBlobSource.h"
#include "tests/rq7io/LibraryTest.h"
#include "tests/support/IdleTime.h"
#include "tests/support/Repetitions.h"

namespace qor::testing {
namespace {

using RQ7IO_sdk::BlobAssembler;
using RQ7IO_sdk::GMBLTRBBlobSource;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// As from a device that counts its packets.
Bytes Counted(Bytes packet, uint8_t counter) {
  packet[2] += counter;
  // Byte 3 has to rise along with byte 2, which it covers by a sum; both wrap at 256, so the
  // header still fits.
  packet[3] += counter;
  return packet;
}

Bytes Join(const std::vector<Bytes>& packets) {
  Bytes stream;
  for (const Bytes& packet : packets) stream.insert(stream.end(), packet.begin(), packet.end());
  return stream;
}

// Each round sends eight packets as one stream, with the third one harmed, and compares what the
// assembler finds with what was meant. The other seven have to come through, and nothing may be
// found that was never sent.
TEST(HarmedStream, LosesOnlyThePacketThatWasHarmed) {
  enum Harm { kFlipByte, kLoseNotification, kDoubleNotification, kHarms };
  std::mt19937 random(7);
  std::normal_distribution<float> value(20, 5);
  const int rounds = Repetitions(3000, 300'000);
  int lost = 0, invented = 0;
  for (int round = 0; round < rounds; ++round) {
    std::vector<Bytes> packets(8);
    for (Bytes& packet : packets) {
      // The length changes with each round and the harm with every fourth, so twelve rounds bring
      // each length together with each harm. Round 5, for example, has 5 values per packet and
      // loses a notification.
      std::vector<float> values(std::array{1, 5, 20, 61}[round % 4]);
      for (float& each : values) each = value(random);
      packet = NewerDevice::Floats(random() % 2, values)[0];
    }
    std::vector<Bytes> sent = packets;
    Bytes& harmed = sent[2];
    // Picks one of the pieces of 20 bytes in which the packet would travel. A packet of 45 bytes
    // has (45 + 19) / 20 = 3 of them, at 0, 20 and 40, and the last is only 5 bytes long, hence
    // the min below.
    const auto piece = harmed.begin() + random() % ((harmed.size() + 19) / 20) * 20;
    const auto end = piece + std::min<ptrdiff_t>(20, harmed.end() - piece);
    switch (round / 4 % kHarms) {
      case kFlipByte:
        // The mask is from 1 to 255 and never 0, so the byte certainly changes.
        harmed[random() % harmed.size()] ^= 1 + random() % 255;
        break;
      case kLoseNotification:
        harmed.erase(piece, end);
        break;
      case kDoubleNotification:
        // The copy is needed because a vector must not be given a range of its own elements to
        // insert.
        const Bytes twice(piece, end);
        harmed.insert(end, twice.begin(), twice.end());
    }

    BlobAssembler assembler;
    std::vector<Bytes> found;
    const Bytes stream = Join(sent);
    // The loop relies on Next to move on through the stream and ends when it has no further blob.
    // Blobs that are not sound are skipped here and count neither as found nor as invented.
    for (std::span<const uint8_t> rest = stream; const auto blob = assembler.Next(rest);) {
      if (blob->IsSound()) found.emplace_back(blob->Bytes().begin(), blob->Bytes().end());
    }
    // This goes before the erase below: the third packet may still arrive whole, for instance when
    // only its last piece was doubled, and must not count as invented then.
    for (const Bytes& each : found) invented += std::ranges::count(packets, each) == 0;
    packets.erase(packets.begin() + 2);
    // With 3000 rounds this looks for 21000 unharmed packets, of which fewer than 60 may be
    // missing.
    for (const Bytes& each : packets) lost += std::ranges::count(found, each) == 0;
  }
  // Random values do look like a packet now and then.
  EXPECT_LT(lost, rounds / 50);
  EXPECT_LT(invented, rounds / 50);
}

// One channel of integers, a tick apart, that is being measured.
struct Measuring : GMBLTRBBlobSource {
  Measuring() : GMBLTRBBlobSource(0x1E, nullptr) {
    RQ7IO_Diags_SetDebugTraceThreshold(nullptr, 0);
    // The second argument is a mask of the channels that hold integers: 1 stands for channel 0
    // alone, 3 for the first two, and 0 for none, as the tests below use it.
    SetNumChannels(1, 1);
  }

  // As "value@time" for each.
  std::string Drain() {
    std::ostringstream text;
    int32_t value = 0;
    int64_t time = 0;
    // Reads one value per call until there are none left or a call fails, so a second Drain shows
    // only what has arrived since the first.
    for (int count = 0; ReadRawMeasurements(0, &value, &time, 1, &count) == 0 && count > 0;) {
      text << value << '@' << time << ' ';
    }
    return text.str();
  }

  // A negative time means that no error was pending. Taking an error also clears it, so the next
  // call tells only of a later one.
  bool TakeError() { return TakeErrorTimestamp() >= 0; }
};

TEST(HarmedMeasurements, KeepTheirTimesBehindADamagedPacketWhichIsReported) {
  Measuring source;
  Bytes damaged = NewerDevice::Integers(0, {2, 3})[0];
  damaged.back() ^= 1;
  source.Receive(Join({NewerDevice::Integers(0, {1})[0], damaged}));
  EXPECT_TRUE(source.TakeError());
  source.Receive(NewerDevice::Integers(0, {4})[0]);
  // The damaged packet held two values, which are gone but keep their ticks 1 and 2. The value 4
  // therefore stands at 3; without this, everything after a loss would be too early.
  EXPECT_EQ(source.Drain(), "1@0 4@3 ");
  EXPECT_FALSE(source.TakeError());

  Bytes answer = NewerDevice::Packet(0x98, Hex("10 f7"));
  answer.back() ^= 1;
  source.Receive(answer);
  EXPECT_FALSE(source.TakeError()) << "an answer is asked for again";
}

// For each way of counting, a run of 20 packets first shows the source what the numbers mean. Then
// come a repeated, a missing and a damaged packet, and the source has to judge each by what it has
// learned.
TEST(HarmedMeasurements, AreMissedOrPassedOverByTheirCounter) {
  const auto packet = [](int value) { return NewerDevice::Integers(0, {value})[0]; };
  const auto answer = NewerDevice::Packet(0x98, Hex("10 f7"));
  enum Counting { kNone, kDown, kUp, kByType };
  for (const Counting counting : {kNone, kDown, kUp, kByType}) {
    SCOPED_TRACE(counting);
    Measuring source;
    uint8_t counter = 3, answers = 100;
    // Gives the present number and then moves on, except with kNone, where it stays 3. With
    // kByType only measurements use this, counting up, while the answers count on their own from
    // 100.
    const auto next = [&] {
      if (counting == kNone) return counter;
      return counting == kDown ? counter-- : counter++;
    };
    for (int i = 0; i < 20; ++i) {
      source.Receive(Counted(packet(i), next()));
      if (i % 4 == 0) source.Receive(Counted(answer, counting == kByType ? answers++ : next()));
    }
    EXPECT_FALSE(source.TakeError());
    source.Drain();

    const Bytes last = Counted(packet(20), next());
    source.Receive(last);
    source.Receive(last);
    // The same packet twice is a repetition if its number should have changed, and its value is
    // dropped. Where the number is constant nothing tells the two apart, so both values are kept,
    // at ticks 20 and 21.
    EXPECT_EQ(source.Drain(), counting == kNone ? "20@20 20@21 " : "20@20 ");
    EXPECT_FALSE(source.TakeError());
    // Uses up one number without sending it, as if packet 21 had been lost. With kNone there is no
    // gap to see, so no error is expected then.
    next();
    source.Receive(Counted(packet(22), next()));
    EXPECT_EQ(source.TakeError(), counting != kNone);
    Bytes damaged = Counted(packet(23), next());
    damaged.back() ^= 1;
    source.Receive(damaged);
    EXPECT_TRUE(source.TakeError());
    source.Receive(Counted(packet(24), next()));
    // The number of packet 24 is two beyond that of packet 22, the last one that was whole. The
    // damaged packet explains the gap and has been reported, so it must not be reported again.
    EXPECT_FALSE(source.TakeError()) << "the same loss";
  }
}

TEST(HarmedMeasurements, AreMissedFromTheFirstOnWhenAnswersShareTheirCount) {
  Measuring source;
  uint8_t counter = 100;
  const auto receive = [&](const Bytes& packet) { source.Receive(Counted(packet, counter--)); };
  for (const bool isLost : {false, true}) {
    for (int i = 0; i < 5; ++i) receive(NewerDevice::Packet(0x98, Hex("10 f7")));
    // In the first round the answers have 100 to 96 and the measurement 95, so nothing is missing.
    // In the second the answers have 94 to 90, 89 is left out, and the measurement has 88.
    counter -= isLost;
    receive(NewerDevice::Integers(0, {2})[0]);
    EXPECT_EQ(source.TakeError(), isLost);
  }
}

// What has risen with each packet of a slow run may be a clock.
TEST(HarmedMeasurements, AreNotPassedOverAgainAndAgain) {
  Measuring source;
  const auto receive = [&](uint8_t number) {
    source.Receive(Counted(NewerDevice::Integers(0, {7})[0], number));
  };
  for (uint8_t second = 0; second < 20; ++second) receive(second);
  source.Drain();
  for (int i = 0; i < 4; ++i) receive(20);
  // Four packets had the number 20, but one value is missing and took no tick. The first repeat of
  // a number may be a doubled packet; when the number goes on standing still it can't be a
  // counter, so the others are kept and the dropped one is reported.
  EXPECT_EQ(source.Drain(), "7@20 7@21 7@22 ");
  EXPECT_TRUE(source.TakeError()) << "one was taken for a repetition";
}

TEST(HarmedMeasurements, AreNotMissedWhereANotificationHappensToHaveTheirNumber) {
  Measuring source;
  uint8_t number = 0;
  for (int i = 0; i < 300; ++i) source.Receive(Counted(NewerDevice::Integers(0, {1})[0], ++number));
  source.Receive(Counted(NewerDevice::Notification({2}), ++number));
  // After 300 packets the number has wrapped to 44. The notification has 45, and so has this
  // measurement, which is simply the next in its own count; it is neither a repetition nor a sign
  // of a shared count.
  source.Receive(Counted(NewerDevice::Integers(0, {1})[0], number));
  EXPECT_FALSE(source.TakeError());
}

TEST(HarmedMeasurements, AreNotMissedWhereTheirValuesAreCountedAndAPacketHoldsMore) {
  Measuring source;
  source.SetNumChannels(2, 3);
  uint8_t number = 0;
  for (const int values : {1, 2}) {
    for (int i = 0; i < 20; ++i) {
      // The number grows by the values in the packet, not by one per packet. The first packet with
      // two values goes from 20 to 22, which looks like a gap unless its size is considered.
      number += values;
      source.Receive(Counted(NewerDevice::Integers(i % 2, std::vector(values, 1))[0], number));
    }
  }
  EXPECT_FALSE(source.TakeError());
}

TEST(HarmedMeasurements, AreNotMissedWhereTheirChannelsAreCountedAndStandInAMaskOfTwoBytes) {
  Measuring source;
  source.SetNumChannels(2, 0);
  uint8_t numbers[] = {0, 0};
  for (int i = 0; i < 600; ++i) {
    // Channel 1 gets every twelfth packet, 50 of the 600, and each channel has its own number. The
    // number of channel 0 wraps twice in its 550 packets.
    const uint8_t channel = i % 12 == 11;
    // The mask takes the second and third byte. The last four bytes are 1.0f, low byte first,
    // which is why no channel was declared to hold integers.
    const Bytes body = {6, static_cast<uint8_t>(1 << channel), 0, 1, 0, 0, 0, 0x80, 0x3F};
    source.Receive(Counted(NewerDevice::Packet(0x20, body), ++numbers[channel]));
  }
  EXPECT_FALSE(source.TakeError());
}

TEST(HarmedMeasurements, MayBeginACountOfTheirOwn) {
  Measuring source;
  for (uint8_t counter = 100; counter > 80; --counter) {
    source.Receive(Counted(NewerDevice::Packet(0x98, Hex("10 f7")), counter));
  }
  // The answers went from 100 down to 81, so 80 would be next if the count were shared. A jump to
  // 3 is taken for the start of a separate count, not for 77 lost packets.
  source.Receive(Counted(NewerDevice::Integers(0, {2})[0], 3));
  EXPECT_FALSE(source.TakeError());
}

// What a device may put into its packets where others have a counter.
struct Numbering {
  const char* name;
  // Is called for one packet after another in the order of sending, as most of these keep their
  // count within themselves. A copy of the function continues from the state that it was copied
  // with.
  std::function<uint8_t(const Bytes& packet)> numberOf;
};

std::vector<Numbering> Numberings() {
  // The upper three bits of the first byte tell the type: 0x20 gives 1 for measurements, and both
  // 0x98 and 0x9C give 4 for answers and refusals.
  const auto type = [](const Bytes& packet) { return packet[0] >> 5; };
  const auto measures = [](const Bytes& packet) { return packet[0] >> 5 == 1; };
  // Whatever is no measurement gets 0xFF for its channel and so shares one count apart from the
  // channels.
  const auto channel = [=](const Bytes& packet) { return measures(packet) ? packet[6] : 0xFF; };
  // The packets that have the same key share a count.
  const auto countBy = [](auto key, int step = 1) {
    // Each call of countBy makes a map of its own, so the schemes don't disturb one another. The
    // counts are bytes and wrap: with a step of -1 the first packet has 255.
    return [=, last = std::map<int, uint8_t>()](const Bytes& packet) mutable {
      return last[key(packet)] += step;
    };
  };
  const auto all = [](const Bytes&) { return 0; };
  return {
      {"a constant", [](const Bytes&) { return uint8_t{7}; }},
      {"anything", [random = std::mt19937(3)](const Bytes&) mutable { return uint8_t(random()); }},
      {"all, up", countBy(all)},
      {"all, down", countBy(all, -1)},
      {"each type", countBy(type)},
      {"measurements, others", countBy(measures, -1)},
      {"notifications, others", countBy([=](const Bytes& packet) { return type(packet) == 6; })},
      {"each channel", countBy(channel)},
      {"up to 15", [last = 0](const Bytes&) mutable { return static_cast<uint8_t>(++last % 16); }},
      {"from 1 to 255",
       [last = 0](const Bytes&) mutable { return static_cast<uint8_t>(1 + last++ % 255); }},
      {"the command's",
       [=, last = uint8_t{0}](const Bytes& packet) mutable {
         // In an answer byte 5 repeats the number of the command that it belongs to, so these
         // numbers follow the commands and not the packets.
         return type(packet) == 4 || type(packet) == 5 ? packet[5] : ++last;
       }},
      {"values",
       [=, last = std::map<int, uint8_t>()](const Bytes& packet) mutable {
         return last[channel(packet)] += measures(packet) ? packet[7] : 1;
       }},
      {"from each start on",
       [=, last = uint8_t{0}](const Bytes& packet) mutable {
         // The reset comes before the increment, so the answer to the start command itself has the
         // number 1 and the first packet after it 2.
         if (type(packet) == 4 && packet[4] == 0x18) last = 0;
         return ++last;
       }},
      {"measurements from each start on",
       [=, last = std::map<bool, uint8_t>()](const Bytes& packet) mutable {
         // Only the count of the measurements starts again, and their first packet has 1; answers
         // and notifications go on counting.
         if (type(packet) == 4 && packet[4] == 0x18) last[true] = 0;
         return ++last[measures(packet)];
       }},
  };
}

class Stumbling : public LibraryTest {
 protected:
  long CountErrors() {
    // Counts all that has been notified up to now, so a test that opens several devices has to
    // compare with the count from before.
    return std::ranges::count(Notifications(), uint8_t{RQ7IO_NOTIFICATION_COMM_ERROR},
                              [](const Bytes& notification) { return notification[0]; });
  }

  // Every answer to this command but the third comes to nothing.
  void AnswerTheThird(uint8_t code) {
    mFirmware->On(code, [this, code](const Bytes&) {
      // The command being answered is already among the payloads, so the first two get silence and
      // the third an answer. ForgetCommands starts this count again.
      return mFirmware->PayloadsOf(code).size() < 3 ? Reply::Silence() : Reply{{7}};
    });
  }
};

TEST_F(Stumbling, AnOrdinaryRunIsWholeWhateverADeviceCounts) {
  for (const auto& [name, numberOf] : Numberings()) {
    SCOPED_TRACE(name);
    const auto errors = CountErrors();
    // Each scheme is copied out of a const list, so the device begins with fresh counts.
    Open({.longestPiece = 20, .numberOf = numberOf});
    for (int run = 0; run < 4; ++run) {
      ASSERT_EQ(Ask(0x18), 0);
      // The second channel is slow, and all values are the same.
      int fast = 0, slow = 0;
      // Even runs have 10 rounds and odd ones 100. In a long run rounds 29, 59 and 89 bring two
      // values, which makes 103 for the fast channel, and the slow one gets 8, in rounds 11 to 95.
      for (int i = 0; i < 10 + 90 * (run % 2); ++i, ++fast) {
        std::vector<Bytes> packets = NewerDevice::Floats(0, {1});
        if (i % 30 == 29) packets = NewerDevice::Floats(0, std::vector<float>(2, 1)), ++fast;
        if (i % 12 == 11) packets.push_back(NewerDevice::Floats(1, {1})[0]), ++slow;
        if (i % 40 == 39) packets.push_back(NewerDevice::Notification({2}));
        Deliver(packets);
        if (i % 25 == 24) {
          EXPECT_EQ(Ask(0x10), 0);
        }
      }
      EXPECT_EQ(Ask(0x19), 0);
      // Nothing is read between the runs, yet only the values of this run are expected: a start
      // drops what the last run left behind.
      EXPECT_EQ(RQ7IO_Device_GetNumMeasurementsAvailable(mDevice, 0), fast);
      EXPECT_EQ(RQ7IO_Device_GetNumMeasurementsAvailable(mDevice, 1), slow);
    }
    EXPECT_EQ(CountErrors(), errors);
    RQ7IO_Device_Close(mDevice);
  }
}

TEST_F(Stumbling, AnUnansweredCommandIsSentAgainUnlessThatWouldDoItTwice) {
  for (const Road road : {kHid, kBulk}) {
    Open({}, road);
    AnswerTheThird(0x10);
    // Without such an object the clock of the tests stands still, and no time limit would ever
    // pass.
    const IdleTime time;
    EXPECT_EQ(Ask(0x10, Hex("01 02")), 0);
    EXPECT_THAT(mFirmware->PayloadsOf(0x10), ElementsAre(Hex("01 02"), Hex("01 02"), Hex("01 02")));
    RQ7IO_Device_Close(mDevice);
  }
  for (const uint8_t code : Hex("39 63 64 65 6b 6d 72")) {
    Open();
    AnswerTheThird(code);
    mFirmware->ForgetCommands();
    {
      const IdleTime time;
      EXPECT_EQ(Ask(code), -1);
    }
    // A repeat of one of these commands could be carried out as a second one. So it is sent once,
    // the device is asked 0x10 once instead, and the caller learns that the command wasn't
    // completed.
    EXPECT_EQ(mFirmware->PayloadsOf(code).size(), 1u);
    EXPECT_THAT(mResponse, ElementsAre(RQ7IO_STATUS_NOT_COMPLETED));
    EXPECT_EQ(mFirmware->PayloadsOf(0x10).size(), 1u);
    EXPECT_EQ(Ask(0x10), 0) << "only its answer was lost";
    RQ7IO_Device_Close(mDevice);
  }
}

// It works them off in turn: what it is asked meanwhile is answered afterwards.
TEST_F(Stumbling, ASlowDeviceIsGivenNoCommandTwice) {
  const IdleTime time;
  for (const uint8_t code : Hex("63 6f 1b")) {
    Open();
    Bytes questions;
    mFirmware->On(code, Reply::Silence());
    mFirmware->On(0x10, [&](const Bytes&) {
      questions.push_back(mFirmware->Packets().back()[2]);
      if (questions.size() < 2) return Reply::Silence();
      // The library counts its commands downwards, so the command sent just before the first
      // question has a number one higher. The answer needs that number to be matched with its
      // command.
      const auto signature = static_cast<uint8_t>(questions[0] + 1);
      return Reply{{},
                   {NewerDevice::Packet(0x98, Join({{code, signature}, Hex("ff 00 e8 03", 10)})),
                    NewerDevice::Packet(0x98, {0x10, questions[0]}),
                    NewerDevice::Packet(0x98, {0x10, questions[1]})},
                   Reply::kSilence};
    });
    mFirmware->ForgetCommands();
    EXPECT_EQ(Ask(code, Hex("ff 00 20 a1 07", 10)), 0);
    EXPECT_EQ(mFirmware->PayloadsOf(code).size(), 1u) << int{code};
    EXPECT_THAT(mResponse, ::testing::SizeIs(10));
    double value = 0;
    int64_t time = 0;
    Deliver(NewerDevice::Floats(0, {1, 2}));
    while (RQ7IO_Device_ReadMeasurements(mDevice, 0, &value, &time, 1) > 0) {
    }
    // The loop leaves the time of the second value, which is one period. For 0x1B the late answer
    // holds e8 03, or 1000, which counts in place of the 500000 asked for (20 a1 07); the other
    // codes leave the period at 1.
    EXPECT_EQ(time, code == 0x1B ? 1000 : 1) << "a period counts also when it is late";
    RQ7IO_Device_Close(mDevice);
  }
}

TEST_F(Stumbling, ADeviceThatIsAtWorkOnACommandIsWaitedFor) {
  const std::pair<const char*, Reply> kStatuses[] = {
      {"busy", Reply::Error(0x30)}, {"a refusal", Reply::Error(0)}, {"its status", Reply{{7}}}};
  for (const auto& [status, answer] : kStatuses) {
    for (const uint8_t code : Hex("6f 6b")) {  // the second mustn't be carried out twice
      SCOPED_TRACE(status + std::string(", ") + std::to_string(code));
      Open();
      mFirmware->On(0x10, answer);
      // INFINITY means that no work is going on. The first command sets the end 2.5 seconds ahead,
      // and until then a repeated command is told 0x30.
      std::atomic<double> endOfWork = INFINITY;
      mFirmware->On(code, [&](const Bytes&) {
        if (endOfWork < INFINITY) return Reply::Error(0x30);
        endOfWork = Clock::Seconds() + 2.5;
        return Reply::Silence();
      });
      // This has to come right before Ask, since the late answer below takes its number from the
      // first packet recorded.
      mFirmware->ForgetCommands();
      {
        const IdleTime time([&] {
          if (Clock::Seconds() < endOfWork) return;
          endOfWork = INFINITY;
          mFirmware->SendPackets({NewerDevice::Packet(0x98, {code, mFirmware->Packets()[0][2]})});
        });
        EXPECT_EQ(Ask(code), 0);
      }
      // An ordinary answer to the question suggests that the device is free and the command was
      // lost, so 0x6F is sent once more. The 0x30 which that brings must not end the wait for the
      // first answer. 0x6B isn't repeated in any case.
      EXPECT_EQ(mFirmware->PayloadsOf(code).size(),
                answer.kind == Reply::kAnswer && code == 0x6F ? 2 : 1);
      EXPECT_EQ(Status(), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
      RQ7IO_Device_Close(mDevice);
    }
  }
}

// It may know no status.
TEST_F(Stumbling, ALostCommandIsSentAgainAlsoWhenTheQuestionIsRefused) {
  Open();
  mFirmware->On(0x10, Reply::Error(0));
  AnswerTheThird(0x58);
  const IdleTime time;
  EXPECT_EQ(Ask(0x58), 0);

  mFirmware->On(0x58, Reply::Silence());
  const double start = Clock::Seconds();
  // Now no answer ever comes, and all the attempts and questions together have to end within the
  // limit below.
  EXPECT_NE(Ask(0x58), 0);
  EXPECT_LT(Clock::Seconds() - start, 8.5) << "others wait for the device no longer";
}

TEST_F(Stumbling, ALateAnswerCountsAndTheNextCommandIsNotConfusedByIt) {
  Open();
  Bytes first;
  mFirmware->On(0x10, [&](const Bytes&) {
    const Bytes packet = mFirmware->Packets().back();
    if (first.empty()) {
      first = packet;
      return Reply::Silence();
    }
    // The second sending is answered twice, first under the old number and then under its own. The
    // payloads 1 and 2 show which of them was used.
    return Reply{{},
                 {NewerDevice::Packet(0x98, {0x10, first[2], 1}),
                  NewerDevice::Packet(0x98, {0x10, packet[2], 2})},
                 Reply::kSilence};
  });
  {
    const IdleTime time;
    EXPECT_EQ(Ask(0x10), 0);
  }
  EXPECT_THAT(mResponse, ElementsAre(1));
  mFirmware->On(0x58, Reply{{3}});
  EXPECT_EQ(Ask(0x58), 0);
  // The answer with payload 2 is left over from the command before and must not be taken for this
  // one's.
  EXPECT_THAT(mResponse, ElementsAre(3));
}

TEST_F(Stumbling, ARefusalThatWasDamagedIsAskedForAgain) {
  Open();
  mFirmware->On(0x58, [this](const Bytes&) {
    Bytes refusal = NewerDevice::Packet(0x9C, {0x58, mFirmware->Packets().back()[2], 0x30});
    // Only the first refusal is damaged. The command goes out again, and the whole refusal then
    // ends it with its own error code.
    if (mFirmware->PayloadsOf(0x58).size() == 1) refusal.back() ^= 1;
    return Reply{{}, {refusal}, Reply::kSilence};
  });
  const IdleTime time;
  EXPECT_EQ(Ask(0x58), -1);
  EXPECT_THAT(mResponse, ElementsAre(0x30));
  EXPECT_EQ(Ask(0x10), 0);
}

TEST_F(Stumbling, ADeviceThatMeasuresIsNotStartedAgain) {
  Open({.channels = {{0, {}}}});
  const IdleTime time;
  int available = 0;
  for (const uint8_t code : Hex("18 39 72")) {
    mFirmware->On(code, Reply{{}, NewerDevice::Floats(0, {1, 2}), Reply::kSilence});
    // The device never answers, but values arrive, which is proof enough that it has started.
    // Sending the command again would start it a second time.
    EXPECT_EQ(Ask(code), 0);
    EXPECT_EQ(mFirmware->PayloadsOf(code).size(), 1u);
    EXPECT_EQ(RQ7IO_Device_GetNumMeasurementsAvailable(mDevice, 0), available += 2);
  }
}

TEST_F(Stumbling, OpeningOutlastsAnyOneAnswerThatIsLostOrDamaged) {
  const Bytes commands = Hex("51 56 55 50 27");
  for (const Road road : {kHid, kBulk}) {
    for (const uint8_t code : commands) {
      for (const bool isLost : {true, false}) {
        Plug({.defaultMask = 2}, road);
        mFirmware->Intercept([&](const NewerDevice::Command& command) -> std::optional<Reply> {
          // Only the first sending of this one command is spoilt; everything else gets the usual
          // answer.
          if (command.code != code || mFirmware->PayloadsOf(code).size() > 1) return std::nullopt;
          Bytes wrong = NewerDevice::Packet(0x98, Bytes(100, code));
          // The packet has 104 bytes with its header but claims 200, so a reader that believed it
          // would wait for 96 bytes more.
          wrong[1] = 200;  // which would swallow the next answers
          return Reply{
              {}, isLost ? std::vector<Bytes>() : std::vector<Bytes>{wrong}, Reply::kSilence};
        });
        BeginOpen({}, 60'000);
        const IdleTime time;
        EXPECT_EQ(Outcome(), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS) << int{code} << isLost;
        uint32_t active = 0;
        RQ7IO_GetMeasurementChannelDefaultActivationMask(mDevice, &active);
        // The mask 2 was set at Plug, so finding it here shows that opening got the real answer
        // and didn't just carry on without it.
        EXPECT_EQ(active, 2u);
        RQ7IO_Device_Close(mDevice);
      }
    }
  }
}

// The clock stands still: nothing of this waits for a time limit.
TEST_F(Stumbling, AWriteThatFailsIsTriedAgainAtOnceAndAnUnpluggedDeviceEndsTheWait) {
  for (const Road road : {kHid, kBulk}) {
    Open({}, road);
    // Both failures fall to the one command below, which succeeds only if it is written a third
    // time.
    mSocket->ScriptWrites({UsbResult::kFailed, UsbResult::kTimedOut});
    EXPECT_EQ(Ask(0x10), 0);
    mFirmware->On(0x58, [this](const Bytes&) {
      // The device goes away while its answer is awaited. Ask has to notice this by itself, later
      // commands fail too, and closing still succeeds.
      mUsb->Unplug(0x1a);
      return Reply::Silence();
    });
    EXPECT_EQ(Ask(0x58), -1);
    EXPECT_EQ(Ask(0x10), -1);
    EXPECT_EQ(RQ7IO_Device_Close(mDevice), 0);
  }
  EXPECT_THAT(Notifications(), Each(::testing::Ne(Hex("14 01")))) << "no failure to tell of";
}

}  // namespace
}  // namespace qor::testing
