/*
 * Checks that a meter goes from its dictionary into a bare document and back, without an
 * experiment around it. Read builds a meter from JSON, Add or Store writes it, and Stored fetches
 * it by id into a new object. A meter that carries only some keys must leave the rest of the
 * stored one alone.
 */
#include <gtest/gtest.h>

#include "document/qor_udm.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/host/NaClJSON.h"

namespace qor {
namespace {

class Meter : public testing::Test {
 protected:
  Meter() {
    qor_udm_log_set_level(0);
    _QorUdmNewDocumentInfo info;
    info.path = "";
    info.app_version = info.build_date = "1";
    document = qor_udm_document_new(&info);
  }
  // The fixture owns the document, so each test starts with an empty one and meters need no
  // cleaning up.
  ~Meter() override { qor_udm_document_free(document); }

  static UdmMeterInfo Read(const char* json) {
    UdmMeterInfo meter;
    // EXPECT_TRUE and not ASSERT_TRUE, which can't be used in a function that returns a value.
    EXPECT_TRUE(meter.ApplyDictionary(pp::VarDictionary(NaClJSON::ToVar(json))));
    return meter;
  }
  // The meter as the document has it.
  std::string Stored(unsigned id) const {
    UdmMeterInfo meter;
    meter.id = id;
    return meter.Fetch(document) ? NaClJSON::ToJSON(meter.GetDictionary()) : "";
  }

  uint32_t document;
};

TEST_F(Meter, IsStoredAsItsDictionarySays) {
  const auto expect = [&](const std::string& given, const std::string& stored) {
    const unsigned id = Read(given.c_str()).Add(document);
    const std::string all = R"({"id": )" + std::to_string(id) + ", " + stored + "}";
    // The expected text is parsed and written again, so its spacing and the order of its keys do
    // not matter.
    EXPECT_EQ(Stored(id), NaClJSON::ToJSON(NaClJSON::ToVar(all)));
    return id;
  };
  expect(R"({"columnId": 12})", R"("columnId": 12, "position": 0, "size": "medium",
            "sensorInfo": {"autoId": 0, "id": 0, "name": ""},
            "meterVisibility": {"default": false, "override": "none"},
            "barVisibility": {"default": false, "override": "none"})");
  const std::string everything = R"("columnId": 0, "position": 3, "size": "large",
            "sensorInfo": {"autoId": 61, "id": 5, "name": "Force"},
            "meterVisibility": {"default": true, "override": "hidden"},
            "barVisibility": {"default": true, "override": "shown"})";
  UdmMeterInfo meter;
  // The lambda returns the id of the meter it added, which is all that Remove and Fetch need to
  // find it.
  meter.id = expect("{" + everything + "}", everything);
  EXPECT_TRUE(meter.Remove(document));
  EXPECT_FALSE(meter.Fetch(document));
}

TEST_F(Meter, KeepsWhatAChangeDoesNotName) {
  const unsigned id = Read(R"({"columnId": 7, "position": 2, "sensorInfo": {"autoId": 61},
                               "meterVisibility": {"default": true}})")
                          .Add(document);
  const std::string before = Stored(id);
  const auto change = [&](const std::string& keys) {
    // There is no Fetch before Store here: the meter knows its id and the given keys, so it is
    // Store that must keep the rest.
    return Read((R"({"id": )" + std::to_string(id) + keys + "}").c_str()).Store(document);
  };
  EXPECT_TRUE(change(""));
  // Every value here has the wrong type and is skipped, which makes this the same as the empty
  // change before it.
  EXPECT_TRUE(change(R"(, "size": 1, "position": "x", "meterVisibility": {"default": 1})"));
  EXPECT_EQ(Stored(id), before);

  EXPECT_TRUE(change(R"(, "meterVisibility": {"override": "shown"}, "sensorInfo": {"name": "F"})"));
  UdmMeterInfo meter;
  meter.id = id;
  ASSERT_TRUE(meter.Fetch(document));
  // The default of true was set when the meter was added; the change named just the override, its
  // other half.
  EXPECT_TRUE(meter.info->meter_visibility);
  EXPECT_EQ(meter.info->meter_visibility_override, kQorUdmMeterUserVisibilityShown);
  EXPECT_EQ(meter.info->match_auto_id, 61u);
  EXPECT_STREQ(meter.info->match_name, "F");
  EXPECT_EQ(meter.info->index, 2u);
  // Storing under an id that the document does not have fails and does not add a meter.
  EXPECT_FALSE(Read(R"({"id": 4711})").Store(document));
}

}  // namespace
}  // namespace qor
