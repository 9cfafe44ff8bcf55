// What may happen at any moment, and what the air may bring. These tests say most under the
// sanitizers.

#include <iterator>
#include <random>

#include "src/platform/Unicode.h"
#include "tests/ble/DeviceTest.h"
#include "tests/support/ConsoleLines.h"
#include "tests/support/CountThreads.h"
#include "tests/support/Repetitions.h"

namespace qor::testing {
namespace {

// Brings a device to a chosen call of the radio and then lets something happen to it. RunUntil
// does the first and Suffer the second, and the tests check what is left behind.
class Mishaps : public DeviceTest {
 protected:
  struct Kind {
    BleGadget gadget;
    uint32_t type;
    BleCharacteristicId reading;
    // Multiplied by the kinds of mishap this gives the number of steps, so it has to follow any
    // change in the calls that opening or a command makes. Too small a number leaves the last
    // calls untried.
    int calls;  // that the radio gets from the connection to the end of the commands
  };
  // The order matters: from kLostLink on, the radio causes the mishap and the device has to notice
  // by itself. The last entry is the count.
  enum Mishap { kClose, kUninit, kLostLink, kRadioOff, kMishapCount };

  void Place(const Kind& kind) {
    if (kind.type == RQ7IO_DEVTYPE_GENERIC) {
      // Not kind.gadget, because this also gives the device its firmware and tells Nudge that
      // there are pauses to end.
      PlaceNewerDevice();
    } else {
      radio->Place(kind.gadget);
    }
  }

  // Opens, sets the period, starts and measures, until the radio has had `calls` calls.
  void RunUntil(const Kind& kind, int calls) {
    BeginOpen(kind.type);
    const Bytes commands = {0x10, 0x1B, 0x18, 0x19, 0x18}, payload = Hex("ff 00 20 a1 07", 10);
    size_t sent = 0;
    ASSERT_TRUE(Eventually([&] {
      // Readings come on every turn, even before anything has subscribed to them, so that they
      // also fall into the opening and the closing.
      radio->Notify(kind.gadget.advertisement.identifier, kind.reading,
                    kind.type == RQ7IO_DEVTYPE_GENERIC ? Bytes() : Hex("00 48", 10));
      if (radio->Calls() >= calls) return true;
      Nudge();
      uint8_t command = 0, isError = 0;
      // Responses are fetched just to clear them away.
      RQ7IO_Device_GetNextResponse(device, nullptr, nullptr, &command, &isError);
      // Counts up only when the command was accepted, so a refused one is tried again on the next
      // turn. After the last command the list starts over.
      sent += RQ7IO_Device_SendCmd(device, commands[sent % commands.size()], payload.data(),
                                   payload.size(), nullptr, 8000) == 0;
      return false;
    }));
  }

  void Suffer(Mishap mishap, const std::string& identifier) {
    if (mishap == kLostLink) radio->LoseLink(identifier);
    if (mishap == kRadioOff) radio->SwitchRadio(false);
    // A newer device may be pausing between writes, and may leave its goodbye unanswered. For the
    // others the clock stands, so it isn't a time limit that ends them.
    Clock::Hurry(identifier == "force" ? 1000 : 0);
    if (mishap >= kLostLink) {
      // The error has to show before the close below, which would otherwise hide that the loss
      // went unnoticed.
      ASSERT_TRUE(Eventually([&] { return Status() == RQ7IO_DEVICE_OPEN_STATUS_ERROR; }));
    }
    // In the case of kUninit the device is still open, and the library has to end it.
    ASSERT_EQ(mishap == kUninit ? RQ7IO_Uninit(library) : RQ7IO_Device_Close(device), 0);
    Clock::Hurry(0);
  }

  // The identifier of the first has to match that of PlaceNewerDevice, and Suffer recognizes the
  // device by it.
  const std::vector<Kind> kinds = {
      {BleGadget::NewerDevice("force", ""), RQ7IO_DEVTYPE_GENERIC, gatt::kFromDevice, 16},
      {BleGadget::HeartRateMonitor("h"), RQ7IO_DEVTYPE_HEART_RATE, gatt::kHeartRate, 5},
      {BleGadget::Amplifier("a"), RQ7IO_DEVTYPE_WIRELESS_PH, gatt::kAmplifier.reading, 10},
      {BleGadget::TemperatureProbe("t"), RQ7IO_DEVTYPE_WIRELESS_TEMP, gatt::kProbe.reading, 8}};
  ConsoleLines console;
};

TEST_F(Mishaps, EndADeviceCleanlyAtEveryStep) {
  // Taken while the library is running, so its own threads are included.
  const long threads = CountThreads();
  for (int round = 0; round < Repetitions(2, 8); ++round) {
    for (const Kind& kind : kinds) {
      const std::string& identifier = kind.gadget.advertisement.identifier;
      for (int step = 0; step < kind.calls * kMishapCount; ++step) {
        const auto mishap = static_cast<Mishap>(step % kMishapCount);
        // Each call is tried with all mishaps before the next one. For step 13 that is 13 % 4 = 1,
        // kUninit, at the fourth call from here, as 13 / 4 is 3.
        const int lastCall = radio->Calls() + 1 + step / kMishapCount;
        SCOPED_TRACE(identifier + ", step " + std::to_string(step));
        // In one round the last call goes unanswered, in the next the mishap races with its answer.
        if (round % 2 == 0) radio->StallAfter(lastCall - 1);
        Place(kind);
        ASSERT_NO_FATAL_FAILURE(RunUntil(kind, lastCall));
        ASSERT_NO_FATAL_FAILURE(Suffer(mishap, identifier));
        ASSERT_EQ(radio->LinkOf(identifier), 0u);

        const Bytes reports = Reports();
        // Reports are never cleared and pile up over all steps, so just the last one belongs to
        // this end for certain.
        ASSERT_EQ(reports.back(), RQ7IO_DEVICE_OPEN_STATUS_CLOSED);
        // Answers that were held back now reach a device that has gone. Together with the 11
        // seconds, which exceed the 8000 ms limit of the commands, they must not lead to another
        // report.
        radio->ReleaseAnswers();
        radio->SwitchRadio(true);
        if (mishap == kUninit) Init();
        Pass(11);
        ASSERT_EQ(Reports(), reports);
        ASSERT_THAT(BLECentral::ExistingCentral()->ActivePeripherals(), IsEmpty());
      }
    }
  }
  RQ7IO_Uninit(library);
  // At least one thread must have gone with the library. The bound can't fall below zero, should
  // the count have been zero.
  EXPECT_TRUE(Eventually([&] { return CountThreads() <= std::max(threads - 1, 0L); }));
}

TEST_F(Mishaps, NoiseIsIgnoredOrDecodedAndTheNextDeviceWorks) {
  // A fixed seed, so a failure can be repeated.
  std::mt19937 random(18);
  const auto below = [&](size_t end) { return random() % end; };
  const auto noise = [&] {
    // Half of them are shorter than 20 bytes, where the length checks of the decoders matter. The
    // rest go up to 512.
    Bytes bytes(below(2) ? below(20) : below(513));
    std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random()); });
    return bytes;
  };
  for (const Kind& kind : kinds) {
    Place(kind);
    ASSERT_EQ(Open(kind.type), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
    // Measuring has to be on for the noise to get as far as the decoding of readings.
    Ask(0x18);
    const BleLinkId link = radio->LinkOf(kind.gadget.advertisement.identifier);
    const auto& values = kind.gadget.values;
    for (int i = 0; i < Repetitions(500, 20000); ++i) {
      // A characteristic that the device really has, as others might be dropped before their value
      // is looked at.
      const auto id = std::next(values.begin(), below(values.size()))->first;
      const Bytes name = noise();
      // With 300 identifiers some come again and change what is known of them. The signal is 1e300
      // or -9e300, far outside the range of an int.
      radio->Inject(ble_event::Advertisement{std::to_string(below(300)),
                                             {name.begin(), name.end()},
                                             noise(),
                                             {},
                                             below(9) > 0,
                                             1e300 - below(2) * 1e301});
      radio->Inject(ble_event::Value{link, id, noise(), below(9) > 0});
      radio->Inject(ble_event::Written{link, id, below(2) > 0});
      radio->Inject(ble_event::NotifyState{link, id, below(2) > 0});
      // Half of these are for the link in use, half for one that isn't.
      radio->Inject(ble_event::Characteristics{link + below(2), {{id, 0}}});
      radio->Inject(ble_event::Connected{link + below(2)});
      radio->Inject(ble_event::ConnectFailed{link + below(2)});
      // Never for the link in use, since the device has to be open at the end.
      radio->Inject(ble_event::Disconnected{link + 1, true});
    }
    // Names from the air must come out as valid UTF-8, which a further repair leaves as it is.
    for (const auto& [name, signal] : List(RQ7IO_DEVTYPE_GENERIC))
      EXPECT_EQ(name, MakeValidUtf8(name));
    Read();
    EXPECT_EQ(Status(), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
    Suffer(kClose, kind.gadget.advertisement.identifier);
    // Placed anew, because Open takes the device of its type that was heard last, and the noise
    // may have brought others.
    Place(kind);
    ASSERT_EQ(Open(kind.type), RQ7IO_DEVICE_OPEN_STATUS_SUCCESS);
    EXPECT_EQ(Ask(0x10).size(), 12u);
    RQ7IO_Device_Close(device);
  }
}

}  // namespace
}  // namespace qor::testing
