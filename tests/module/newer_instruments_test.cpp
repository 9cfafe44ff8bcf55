// The profiles of the newer instruments, from JSON-RPC down to the attributes that carry them.

#include <gmock/gmock.h>

#include "src/host/NaClJSON.h"
#include "tests/module/NewerDevices.h"
#include "tests/support/Eventually.h"

namespace qor::testing {
namespace {

using Writes = std::vector<std::pair<uint32_t, double>>;

class NewerInstruments : public NewerDevices {
 protected:
  NewerInstruments() : NewerDevices({.application = "QZ"}) {}

  // The order code has to be in the model before the device is made, and the attributes have to be
  // there before it is plugged in, since both are read while connecting.
  void PlugInstrument(const std::string& orderCode,
                      const std::vector<ScriptedAttribute>& attributes) {
    NewerDevice::Model model = TwoChannelModel();
    model.orderCode = orderCode;
    Make(model);
    AddAttributes(*firmware, attributes);
    Plug();
  }

  // Those since the last call.
  Writes TakeWrites() {
    Writes writes;
    for (const Bytes& payload : firmware->PayloadsOf(0x6B)) {
      // The number of the attribute takes four bytes, and its value follows as a double.
      writes.emplace_back(NumberAt<uint32_t>(payload, 0), NumberAt<double>(payload, 4));
    }
    firmware->ForgetCommands();
    return writes;
  }

  pp::Var Reported(const std::string& path) {
    // The latest event counts, because each change of a profile is reported anew.
    return At(session.Heard("devmgr:usb-device-updated").back(), path);
  }
};

TEST_F(NewerInstruments, AVoltammetryProfileIsWrittenAndReportedAsItWasSet) {
  std::vector<ScriptedAttribute> attributes(16, {.minimum = -2000, .maximum = 2000});
  // Attribute 7 has a range of its own because it holds the number of segments less one: three
  // segments are written as 2.
  attributes[7] = {.minimum = 0, .maximum = 2};
  PlugInstrument("HXL-CVS", attributes);
  // Connecting alone writes attribute 15 with 1, which selects the external electrode; 0 is the
  // internal one.
  EXPECT_EQ(TakeWrites(), (Writes{{15, 1}}));

  // Attribute 0 holds the mode: 2 for "mode-cv", 1 for "mode-be" and 0 for "mode-ocp". The
  // potentials, rates and durations within a profile all differ, so two swapped fields would show.
  // "low" is written as 2 and "lowest" as 3.
  const struct {
    const char* profile;
    Writes writes;
  } kCases[] = {
      {R"({"mode": "mode-cv", "numSegments": 3, "initialPotential": 1.5, "sweepRate": 5.5,
           "switchingPotential1": 2.5, "switchingPotential2": -3.5, "finalPotential": 4.5,
           "currentRange": "low"})",
       {{0, 2}, {7, 2}, {9, 1.5}, {10, 2.5}, {11, -3.5}, {12, 4.5}, {13, 5.5}, {14, 2}}},
      {R"({"mode": "mode-be", "sampleRate": 2.5, "duration": 30.5, "potential": -7.5,
           "currentRange": "lowest"})",
       {{0, 1}, {3, 2.5}, {4, 30.5}, {5, -7.5}, {6, 3}}},
      {R"({"mode": "mode-ocp", "sampleRate": 4.5, "duration": 60.5})",
       {{0, 0}, {1, 4.5}, {2, 60.5}}},
  };
  for (const auto& [profile, writes] : kCases) {
    session.Call("set-cvs-profile", ForDevice(R"({"profile": $})", Json(profile)));
    EXPECT_EQ(TakeWrites(), writes);
    EXPECT_EQ(NaClJSON::ToJSON(Reported("cvsProfile")), NaClJSON::ToJSON(Json(profile)));
  }
  // The limit is converted like the value: the attribute's maximum of 2 stands for three segments.
  EXPECT_EQ(Reported("cvsProfileRanges.cv.numSegments.max").AsDouble(), 3);
  EXPECT_EQ(Reported("cvsProfileRanges.be.duration.min").AsDouble(), -2000);
  EXPECT_EQ(Reported("cvsElectrodeType").AsString(), "external");

  session.Call("set-cvs-electrode-type", ForDevice(R"({"electrodeType": "internal"})"));
  EXPECT_EQ(TakeWrites(), (Writes{{15, 0}}));
  EXPECT_EQ(Reported("cvsElectrodeType").AsString(), "internal");
  // A question about an oven's profile must fail on an instrument of another kind.
  EXPECT_NE(session.ErrorOf("check-gc-temp-profile-ready", ForDevice()), "");
}

TEST_F(NewerInstruments, AnOvenIsWatchedFromItsProfileUntilItIsReady) {
  std::vector<ScriptedAttribute> attributes(9, {.value = 2, .maximum = 100});
  attributes[4].flags = 0;  // this model has no final hold
  PlugInstrument("HXL-GC", attributes);
  const auto report = [&](double state) {
    firmware->On(0x6A, [state](const Bytes& id) {
      Bytes record = {1};
      // Attribute 8 gives the state, and each other one gives ten times its number. So 6 reads as
      // 60 and 7 as 70, which shows below where temperature and pressure come from.
      Put(record, 1, id[0] == 8 ? state : id[0] * 10);
      return Reply{record};
    });
  };
  const auto check = [&] { return session.Call("check-gc-temp-profile-ready", ForDevice()); };

  report(1);
  session.Call("set-gc-temp-profile", ForDevice(R"({"profile": {"startTemp": 40, "rampRate": 3,
      "startHoldTime": 1, "finalTemp": 150, "finalHoldTime": 4, "pressure": 5}})"));
  // The final temperature of 150 is cut to the attribute's maximum of 100. Attribute 4 is missing
  // from the writes, because this model lacks it, and that doesn't make the request fail.
  EXPECT_EQ(TakeWrites(), (Writes{{0, 40}, {1, 1}, {2, 3}, {3, 100}, {5, 5}}));
  EXPECT_FALSE(At(check(), "ready").AsBool());

  // The readings follow the profile with some delay, so the test asks until the pressure has
  // arrived.
  ASSERT_TRUE(Eventually([&] { return At(check(), "currentPressure").AsDouble() == 70; }));
  report(2);
  // State 1 meant not ready, and state 2 means ready. The change must be noticed without the
  // profile being set again.
  ASSERT_TRUE(Eventually([&] { return At(check(), "ready").AsBool(); }));
  EXPECT_EQ(At(check(), "currentTemp").AsDouble(), 60);
}

}  // namespace
}  // namespace qor::testing
