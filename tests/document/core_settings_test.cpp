/*
 * Checks that settings written to a document come back as they were, and how they appear in the
 * saved text. The tests fill an info record, choose by its mask which groups to write, call the
 * setter and then read through the getter or the document's text. In the setters tested here a
 * mask of 0 writes the whole record. Several tests also watch the age, which accepted changes
 * raise, and the log, which tells why a call was refused.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "document/qor_udm_data.h"
#include "tests/document/TestDocument.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// A failed read is reported but does not end the test; the record is then returned as it stands.
_QorUdmMBLBrainInfo GetBrain(QorUdmDocumentId document) {
  _QorUdmMBLBrainInfo info;
  EXPECT_TRUE(qor_udm_mbl_brain_get_info(document, &info));
  return info;
}

// The mask limits the write to the mode, so the defaults in the rest of the fresh record do not
// replace settings made before.
void SetMode(QorUdmDocumentId document, uint32_t mode) {
  _QorUdmMBLBrainInfo info;
  info.collection_mode = mode;
  info.mask = kQorUdmBrainMode;
  EXPECT_TRUE(qor_udm_mbl_brain_set_info(document, &info));
}

}  // namespace

TEST(CollectionSettings, MarkTheModesThatAreStoredAsOthers) {
  const TestDocument document;
  SetMode(document, 7);
  EXPECT_THAT(document.Text(), AllOf(HasSubstr("<MBLCollectionUserCollectMode>1<"),
                                     HasSubstr("<MBLCollectionMatrixMode>1<")));
  // The order matters: a plain mode follows a marked one, as 1 follows 7. A mark left over from
  // the mode before would make the next one read back wrong.
  for (const uint32_t mode : {7, 1, 6, 3, 7, 6, 2}) {
    SetMode(document, mode);
    EXPECT_EQ(GetBrain(document).collection_mode, mode);
  }
}

TEST(CollectionSettings, CountSamples) {
  const TestDocument document;
  // 10 / 0.25 gives 40 steps and, with the sample at the start, 41 samples. A step of 0 or NaN
  // gives 0, and a quotient too large for a double ends at 2147483647, the largest signed 32-bit
  // number. The brackets in the expected texts keep 41 from matching 410.
  const struct {
    double duration, delta;
    const char* samples;
  } cases[] = {
      {10, 0.25, ">41<"}, {10, 0, ">0<"}, {10, NAN, ">0<"}, {1e300, 1e-300, ">2147483647<"}};
  for (const auto& [duration, delta, samples] : cases) {
    _QorUdmMBLBrainInfo info;
    info.max_duration = duration;
    info.delta_t = delta;
    info.time_unit = kQorUdmTimeUnitMinutes;
    ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &info));
    EXPECT_THAT(document.Text(), HasSubstr(std::string("<MBLCollectionNumSamples") + samples));
  }
  EXPECT_EQ(qor_udm_mbl_brain_get_time_unit(document), kQorUdmTimeUnitMinutes);
}

TEST(CollectionSettings, KeepTheTimeUnitOfEachDataSet) {
  const TestDocument document;
  _QorUdmMBLBrainInfo info;
  info.time_unit = kQorUdmTimeUnitMinutes;
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &info));
  const _QorUdmDatasetInfo run;
  const uint32_t datasets[] = {qor_udm_dataset_add(document, &run),
                               qor_udm_dataset_add(document, &run)};
  const QorUdmTimeUnit units[] = {kQorUdmTimeUnitHours, kQorUdmTimeUnitMilliseconds};
  // The same record is used again with another unit for each dataset, so a unit kept in one shared
  // place would show up in the checks below.
  for (int i = 0; i < 2; ++i) {
    info.time_unit = units[i];
    ASSERT_TRUE(qor_udm_dataset_mbl_brain_set_info(document, datasets[i], &info));
  }
  // Both ways of asking must still give the document's own unit, although the datasets were
  // written later.
  EXPECT_EQ(GetBrain(document).time_unit, kQorUdmTimeUnitMinutes);
  EXPECT_EQ(qor_udm_mbl_brain_get_time_unit(document), kQorUdmTimeUnitMinutes);
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(qor_udm_dataset_mbl_brain_get_info(document, datasets[i], &info));
    EXPECT_EQ(info.time_unit, units[i]);
  }
}

TEST(CollectionSettings, KeepTheColumnsOfEvents) {
  const TestDocument document;
  // The third column has brackets in its name, which XML must escape, and an empty unit, which
  // must come back as empty text.
  const _QorUdmEventcolumnInfo columns[] = {{"Mass", "g"}, {"Length", "m"}, {"<Name>", ""}};
  _QorUdmMBLBrainInfo info;
  info.event_columns = columns;
  // Writing 3 columns and then 2 shows that a shorter list replaces the longer one and leaves no
  // third column behind.
  for (const uint32_t count : {3, 2}) {
    info.event_column_count = count;
    ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &info));
    _QorUdmMBLBrainInfo read = GetBrain(document);
    ASSERT_EQ(read.event_column_count, count);
    for (uint32_t i = 0; i < count; ++i) {
      EXPECT_STREQ(read.event_columns[i].name, columns[i].name);
      EXPECT_STREQ(read.event_columns[i].units, columns[i].units);
    }
    qor_udm_mbl_brain_info_destroy(&read);
    // Destroying a record twice must do no harm, so the first call has to leave nothing in it that
    // the second would free again.
    qor_udm_mbl_brain_info_destroy(&read);
  }
}

TEST(CollectionSettings, KeepEveryGroup) {
  const TestDocument document;
  const LogLines log;
  _QorUdmMBLBrainInfo info;
  // One group alone is refused while the core settings have not been written. The full write with
  // mask 0 further down includes them and therefore succeeds on the same document.
  info.mask = kQorUdmBrainDigital;
  EXPECT_FALSE(qor_udm_mbl_brain_set_info(document, &info));
  EXPECT_TRUE(log.Contain("Core MBL parameters must be set."));

  info.average_data = true;
  info.end_digital_after_number = true;
  info.gate_separation = 0.1;
  info.cv_current_range = QorUdmCVSCurrentRange{3};
  info.sensitivity = 4;
  // A tiny negative number has to come back exactly, which a format with a few fixed decimals
  // would not manage.
  info.trigger_value = -1e-9;
  info.mask = 0;
  ASSERT_TRUE(qor_udm_mbl_brain_set_info(document, &info));
  const _QorUdmMBLBrainInfo read = GetBrain(document);
  EXPECT_TRUE(read.average_data);
  EXPECT_TRUE(read.end_digital_after_number);
  EXPECT_EQ(read.gate_separation, 0.1);
  EXPECT_EQ(read.cv_current_range, 3u);
  EXPECT_EQ(read.sensitivity, 4u);
  EXPECT_EQ(read.trigger_value, -1e-9);
}

TEST(DataWorldSettings, AreAddedOnceThenSetByMask) {
  const TestDocument document;
  const LogLines log;
  _QorUdmDataWorldInfo info;
  // Setting needs a data world that was added before, and adding needs a run prefix. Both calls
  // fail here and leave the document without one, so the later add still counts as the first.
  EXPECT_FALSE(qor_udm_dataworld_set_info(document, &info));
  EXPECT_FALSE(qor_udm_dataworld_add(document, &info)) << "without a run prefix";
  info.run_prefix = "Run";
  info.matrix_preference = -1;
  ASSERT_TRUE(qor_udm_dataworld_add(document, &info));
  EXPECT_FALSE(qor_udm_dataworld_add(document, &info));
  EXPECT_TRUE(log.Contain("already called on this document"));
  // The new element must follow directly after the version. An empty session id is written as an
  // empty element, while the session type and the experiment name are left out until they are set.
  EXPECT_THAT(document.Text(),
              AllOf(HasSubstr("</AbsoluteVersion>\n  <DataWorld>\n    <DataWorldRunPrefix>Run<"),
                    HasSubstr("<SessionGUID></SessionGUID>"), Not(HasSubstr("UDMSessionType")),
                    Not(HasSubstr("UDMExperimentName"))));

  const uint32_t age = qor_udm_document_age(document);
  info.mask = kQorUdmDataWorldSessionType;
  info.session_type = kQorUdmSessionManualEntry;
  EXPECT_TRUE(qor_udm_dataworld_set_info(document, &info));
  EXPECT_EQ(qor_udm_document_age(document), age + 1);
  info.mask = kQorUdmDataWorldExperimentName | kQorUdmDataWorldRunPrefix;
  info.run_prefix = "Trial";
  // A false result does not mean that the document is unchanged: the prefix is written before the
  // missing name stops the call.
  EXPECT_FALSE(qor_udm_dataworld_set_info(document, &info)) << "without a name";

  _QorUdmDataWorldInfo read;
  read.mask = kQorUdmDataWorldSessionType | kQorUdmDataWorldRunPrefix;
  ASSERT_TRUE(qor_udm_dataworld_get_info(document, &read));
  EXPECT_EQ(read.session_type, kQorUdmSessionManualEntry);
  EXPECT_STREQ(read.run_prefix, "Trial") << "what came before the failure stays written";
  // The document was given -1, but the mask of the read leaves this field out, so the record keeps
  // its default of 0.
  EXPECT_EQ(read.matrix_preference, 0) << "not asked for";
  qor_udm_dataworld_info_destroy(&read);
  qor_udm_dataworld_info_destroy(&read);
}

TEST(DocumentSettings, SessionTextsStayInMemory) {
  const TestDocument document;
  // The id is 64 lowercase hexadecimal digits, and asking for a new one must give a different
  // text.
  const std::string first = Take(qor_udm_document_get_session_id(document));
  EXPECT_EQ(first.size(), 64u);
  EXPECT_EQ(first.find_first_not_of("0123456789abcdef"), first.npos);
  EXPECT_TRUE(qor_udm_document_new_session_id(document));
  EXPECT_NE(Take(qor_udm_document_get_session_id(document)), first);

  const uint32_t age = qor_udm_document_age(document);
  const LogLines log;
  EXPECT_FALSE(qor_udm_document_set_session_id(document, ""));
  EXPECT_TRUE(log.Contain("Missing required parameter session_id"));
  EXPECT_TRUE(qor_udm_document_set_session_id(document, "one"));
  EXPECT_TRUE(qor_udm_document_set_session_desc(document, "two"));
  // The age was taken before the refused empty id. That call adds nothing, and the two accepted
  // ones add one each.
  EXPECT_EQ(qor_udm_document_age(document), age + 2);
  EXPECT_EQ(Take(qor_udm_document_get_session_desc(document)), "two");
  EXPECT_THAT(document.Text(), Not(HasSubstr("one")));
}

TEST(DocumentSettings, InfoRecordsStayReadable) {
  const TestDocument document;
  const _QorUdmDocumentInfo* old = qor_udm_document_get_info(document);
  EXPECT_TRUE(qor_udm_document_set_app_version(document, "7.0", "2021"));
  EXPECT_TRUE(qor_udm_document_set_app_type(document, kQorUdmAppLowdry));
  // The old pointer is read after two changes on purpose. A setter must not write into a record
  // that was handed out before, nor free it while the document lives.
  EXPECT_STREQ(old->app_version, "6.1.2");
  const _QorUdmDocumentInfo* current = qor_udm_document_get_info(document);
  EXPECT_STREQ(current->app_version, "7.0");
  EXPECT_STREQ(current->build_date, "2021");
  EXPECT_EQ(current->creator_app, kQorUdmAppLowdry);
  EXPECT_THAT(document.Text(), AllOf(HasSubstr("<Version>7.0<"), HasSubstr("<AbsoluteVersion>7.0<"),
                                     HasSubstr("<CreatorApp>7<")));
}

TEST(Notes, KeepTextThatXmlAllows) {
  const TestDocument document;
  // The text is copied before the record is destroyed, because the pointer is not valid after
  // that. Building a string from it also requires that empty notes give an empty text and not
  // null.
  const auto read = [&] {
    _QorUdmNotesPageInfo info;
    EXPECT_TRUE(qor_udm_page_notes_get(document, &info));
    const std::string text = info.text;
    qor_udm_notes_page_info_destroy(&info);
    return text + (info.visible ? " shown" : " hidden");
  };
  EXPECT_EQ(read(), " hidden");

  _QorUdmNotesPageInfo info;
  info.text = "first";
  info.visible = true;
  info.mask = kQorUdmNotesText;
  EXPECT_TRUE(qor_udm_page_notes_set(document, &info));
  // The record says visible, but the mask names only the text, so the notes stay hidden.
  EXPECT_EQ(read(), "first hidden");
  info.text = "a < b && \"c\"\n\x01\xC3\xA9\xFF\xE2\x82 &#38;";
  info.mask = 0;
  EXPECT_TRUE(qor_udm_page_notes_set(document, &info));
  // The control character is dropped and the two bytes of the accented letter are kept. The stray
  // byte FF and both bytes of the cut-off sequence E2 82 each become the replacement character EF
  // BF BD, which makes three. The typed character reference stays the five characters it was and
  // is not decoded.
  EXPECT_EQ(read(), "a < b && \"c\"\n\xC3\xA9\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD &#38; shown");
  info.text = nullptr;
  EXPECT_TRUE(qor_udm_page_notes_set(document, &info));
  // Null clears the text. The record still says visible, and with mask 0 that is written as well.
  EXPECT_EQ(read(), " shown");
}
