/*
 * Checks the settings that a document carries for the whole experiment: its version, deltas and
 * point counts, the data world's texts, instrument profiles and the subset flags. Each test that
 * needs a document makes its own laboratory and experiment, so nothing carries over. Some values
 * can be written only after SetCollectionMode has given the document its brain info, and tests
 * check the refusal before calling it. Getters are tried before and after writing to tell defaults
 * from stored values.
 */
#include <gtest/gtest.h>

#include "src/devices/InstrumentProfile.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

void SetCollectionMode(QorUdmDocumentId document) {
  // The mask tells which field of the info counts. A failing ASSERT_TRUE leaves only this helper,
  // so the calling test would go on.
  _QorUdmMBLBrainInfo brain;
  brain.mask = kQorUdmBrainMode;
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &brain));
}

TEST(DocumentVersion, ReadsEveryFormThatWasWritten) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  Udm& udm = experiment->GetUdm();
  const struct {
    const char* text;
    bool isValid;
    int major, minor, patch, build;
  } cases[] = {
      {"6.2.12-0", true, 6, 2, 12, 0}, {"1.2.3-45", true, 1, 2, 3, 45},
      {"1.2.3.45", true, 1, 2, 3, 45}, {"5", true, 5, 0, 0, 0},
      {"5.3", true, 5, 3, 0, 0},       {"0.9.1", false, 0, 9, 1, 0},
      {"none", false, 0, 0, 0, 0},
  };
  // A dash or a dot may stand before the build, and missing parts count as 0, so "5" is 5.0.0
  // build 0. The version must satisfy its own build and fail for the next one, which pins down the
  // number that was read, also for texts that are not valid.
  for (const auto& each : cases) {
    SCOPED_TRACE(each.text);
    qor_udm_document_set_app_version(udm.GetDocumentId(), each.text, "");
    EXPECT_EQ(udm.ParseDocumentVersion(), each.isValid);
    const auto isAtLeast = [&](int build) {
      return udm.CheckMinimumDocumentVersion(kQorUdmAppKelbrin, each.major, each.minor, each.patch,
                                             build);
    };
    EXPECT_TRUE(isAtLeast(each.build));
    EXPECT_FALSE(isAtLeast(each.build + 1));
    // A minimum stated for kQorUdmAppTennor does not hold this document back, even at 99.
    EXPECT_TRUE(udm.CheckMinimumDocumentVersion(kQorUdmAppTennor, 99, 0, 0, 0));
  }
}

TEST(Settings, FallBackToTheirDefaults) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  Udm& udm = experiment->GetUdm();

  EXPECT_EQ(udm.GetSmallerDelta(0.5), 0.5);
  EXPECT_FALSE(udm.SetSmallestActualDelta(0.25));  // nothing is collected in this document
  SetCollectionMode(udm.GetDocumentId());
  // While no delta is stored, the argument comes back. With 0.25 stored, 0.5 gives 0.25 and 0.125
  // stays, the smaller one each time.
  EXPECT_EQ(udm.GetSmallerDelta(0.5), 0.5);
  EXPECT_TRUE(udm.SetSmallestActualDelta(0.25));
  EXPECT_EQ(udm.GetSmallerDelta(0.5), 0.25);
  EXPECT_EQ(udm.GetSmallerDelta(0.125), 0.125);

  EXPECT_EQ(udm.GetDerivativePoints(), 7u);
  EXPECT_TRUE(udm.SetDerivativePoints(5));  // also makes the document's missing data world
  EXPECT_EQ(udm.GetDerivativePoints(), 5u);
  EXPECT_EQ(udm.GetSmoothingPoints(), 7u);
  // Zero is accepted, but reads as the default of 7 again.
  EXPECT_TRUE(udm.SetDerivativePoints(0));
  EXPECT_EQ(udm.GetDerivativePoints(), 7u);

  EXPECT_TRUE(udm.SetDataMarksEnabled(true));
  bool enabled = false;
  EXPECT_TRUE(udm.GetDataMarksEnabled(enabled));
  EXPECT_TRUE(enabled);
}

TEST(DataWorldInfo, WritesOnlyWhatWasSet) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  UdmDataWorldInfo first(experiment->GetId());
  first.SetExperimentName("first");
  first.SetBlockInfo("{}");
  EXPECT_TRUE(first.Store());

  // The second object fetches the old name before the first one changes it. Its Store must write
  // the GUID alone; writing all it had fetched would bring back "first".
  UdmDataWorldInfo second(experiment->GetId());
  EXPECT_TRUE(second.Fetch(0));
  EXPECT_STREQ(second->run_prefix, "Run");
  first.SetExperimentName("changed meanwhile");
  EXPECT_TRUE(first.Store());
  second.SetSessionGUID("guid");
  EXPECT_TRUE(second.Store());
  EXPECT_TRUE(second.Fetch(0));
  EXPECT_STREQ(second->experiment_name, "changed meanwhile");
  EXPECT_STREQ(second->session_guid, "guid");
  EXPECT_STREQ(second->block_info, "{}");
}

TEST(InstrumentProfiles, TravelWithTheDocument) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  Udm& udm = experiment->GetUdm();
  GCHeatProfile heat = HXL_GC_DEFAULT_PROFILE;
  EXPECT_FALSE(udm.GetInstrumentProfile(heat));
  // A failed read leaves the caller's profile as it was.
  EXPECT_EQ(heat, HXL_GC_DEFAULT_PROFILE);

  SetCollectionMode(udm.GetDocumentId());
  // Differs from the default, so that equality after reading cannot come from an untouched
  // profile.
  heat.useStandardSensitivity = false;
  EXPECT_TRUE(udm.SetInstrumentProfile(heat));
  GCHeatProfile readHeat;
  EXPECT_TRUE(udm.GetInstrumentProfile(readHeat));
  EXPECT_EQ(readHeat, heat);

  CVSProfile written[] = {CVSProfile::defaultCVProfile, CVSProfile::defaultBEProfile,
                          CVSProfile::defaultOCPProfile};
  written[0].currentRange = static_cast<CVSCurrentRange>(9);  // stored as the lowest
  written[1].currentRange = CVSCurrentRange::kMedium;
  EXPECT_TRUE(udm.SetInstrumentProfile(written[0], written[1], written[2]));
  // The expectation is changed after storing, since the range of the first profile is not expected
  // back as written.
  written[0].currentRange = CVSCurrentRange::kLowest;
  CVSProfile read[3];
  EXPECT_TRUE(udm.GetInstrumentProfile(read[0], read[1], read[2]));
  for (int i = 0; i < 3; ++i)
    EXPECT_EQ(Text(pp::Var(read[i].GetDictionary())), Text(pp::Var(written[i].GetDictionary())));
}

TEST(Subset, TakesOverWhatTheClientNames) {
  // A subset of null selects everything, while a missing one, or a number in its place, selects
  // nothing.
  const std::pair<const char*, uint32_t> cases[] = {
      {R"({"subset": null})", 0xFFFFFFFF},
      {R"({"subset": {"graphs": {"fft": true, "all": false}}})", 0x01000010},
      {R"({"subset": {"graphs": {"all": true}, "meters": {}}})", 0x03FFFFFF},
      {R"({"subset": {"graphs": true}})", 0},
      {R"({"subset": 5})", 0},
      {"{}", 0},
  };
  for (const auto& [text, flags] : cases)
    EXPECT_EQ(ExperimentSubset(Json(text).Get("subset")).Flags(), flags) << text;
}

}  // namespace
}  // namespace qor
