/*
 * Checks how experiments travel between the model and text or files: native documents, the older
 * format and CSV go in, native text or CSV comes out. Laboratory supplies the factory for the
 * experiments; its Import turns a text into a new experiment, and Export writes one as text. The
 * round trips look up ids from the first experiment in the second, because ids inside a document
 * survive an import. The last test also changes the device list behind USBDeviceList::Instance and
 * has to tidy it up.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

#include "src/devices/USBDeviceList.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "tests/document/temporary_folder.h"
#include "tests/experiment/Laboratory.h"

using testing::HasSubstr;
using testing::Not;

namespace qor {
namespace {

// The format word is compared with its case: "xmbl" reads the native text, "XMBL" doesn't. CSV
// takes nearly anything, even the native text, but needs a line end, so "a,b" alone fails and the
// same header with a row below it succeeds.
TEST(Import, TriesTheFormatsThatTheWordAllows) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  experiment->GetUdm().SetUpExperiment(kQorUdmSessionManualEntry, kQorUdmSessionSubtypeNone);
  const std::string native = Export(*experiment);

  const struct {
    const char* format;
    std::string content;
    bool isRead;
  } cases[] = {
      {"", native, true},
      {"xmbl", native, true},
      {"XMBL", native, false},
      {"kbw2", native, false},
      {"csv", native, true},  // any text with a line end has a header
      {"", "a,b\n1.5,2.5\n", false},
      {"xmbl", "a,b\n1.5,2.5\n", false},
      {"csv", "a,b\n1.5,2.5\n", true},
      {"csv", "a,b", false},
      {"csv", "", false},
      {"", "hello", false},
      {"", "<?xml version=\"1.0\"?><html><body/></html>", false},
  };
  for (const auto& each : cases) {
    pp::VarDictionary params;
    params.Set("path", "x");
    params.Set("format", each.format);
    params.Set("content", each.content);
    // Zero stands for a text that couldn't be read. Any other value is a document that the caller
    // owns, so the loop frees it.
    const QorUdmDocumentId document = Udm::DeserializeStandalone(params);
    EXPECT_EQ(document != 0, each.isRead) << each.format << ": " << each.content.substr(0, 20);
    if (document != 0) qor_udm_document_free(document);
  }
}

// A client hands over the text of a file. What the file says of its own bytes is out of date then.
TEST(Import, ReadsTextsFromFilesInAnyEncoding) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  experiment->SetExperimentName("Größe");
  const std::string native = Export(*experiment);
  // The five characters of this name are swapped below for another encoding, while the bytes of
  // the text stay UTF-8. An importer that believed the header would garble "Größe".
  const size_t name = native.find("utf-8");
  ASSERT_NE(name, native.npos);
  for (const char* encoding : {"ISO-8859-1", "UTF-16"}) {
    std::string text = native;
    const auto opened = laboratory.Import(text.replace(name, 5, encoding));
    EXPECT_EQ(opened->GetDictionary().Get("sessionName").AsString(), "Größe") << encoding;
  }

  // The older format, from a file with two bytes for each character.
  const std::string datasets = R"([{"id": 1, "name": "Größe"}])";
  // ö and ß take two bytes each in UTF-8, so the 30 bytes of this text are 28 characters. In a
  // file with two bytes for each, the table of contents has to state a size of 56.
  const size_t characters = datasets.size() - 2;
  const std::string toc =
      R"({"datasets": {"offset": 0, "size": )" + std::to_string(2 * characters) + "}}";
  std::string older = R"({"tocSize": )" + std::to_string(2 * toc.size()) + "}";
  older.resize(512, ' ');
  EXPECT_THAT(Export(*laboratory.Import(older + toc + datasets)),
              HasSubstr("<DataSetName>Größe</DataSetName>"));
}

// Each text goes in as CSV and comes out with the default marks, a comma between columns and a
// point in numbers. For "0,0;1,5" the semicolon is taken as the separator and the commas as
// decimal marks, which gives "0,1.5". A cell that is no number under the marks found stays empty
// but keeps its place: "12 34" has a group of only two digits, so its row ends in a bare comma.
TEST(Import, FindsOutHowCsvIsWritten) {
  Laboratory laboratory;
  // Numbers are written with up to 17 significant digits, enough to get the same double back,
  // hence 0.10000000000000001 for 0.1.
  const std::string rows = "\n0,1.5\n0.10000000000000001,1.6000000000000001\n";
  const struct {
    std::string content;
    // More members for the JSON of the import parameters, so a fragment that isn't empty begins
    // with a comma.
    std::string marks;
    std::string expected;
  } cases[] = {
      {"t,y\n0.0,1.5\n0.1,1.6\n", "", rows},
      {"t;y\n0,0;1,5\n0,1;1,6\n", "", rows},
      // Given marks win, but a comma can't be both.
      {"t;y\n0,0;1,5\n0,1;1,6\n", R"(, "decimal": ",", "columnSeparator": ",")", rows},
      {"t|y\n0.0|1.5\n0.1|1.6\n", R"(, "decimal": ".", "columnSeparator": "|")", rows},
      // The header corrects the guess.
      {"t,y,note\n0,10,\"ok; fine\"\n", "", "\n0,10,\n"},
      {"t;y\n0.5;1.5\n", "", "\n0.5,1.5\n"},
      {"t\ty\n0.5\t1.5\n", "", "\n0.5,1.5\n"},
      {"t\ty\n0,5\t1,5\n", "", "\n0.5,1.5\n"},
      {"t;\"y,\nz\"\n0.5;1.5\n", "", "\n0.5,1.5\n"},
      {"size 5\";y\n0.5;1.5\n", "", "\n0.5,1.5\n"},
      {"Datum;t;y\n01.02.2024;0;1,5\n02.02.2024;1;2,5\n", "", ",0,1.5\n"},
      {"y\n1,5\n2,5\n", "", "\n1.5\n2.5\n"},
      // Names may hold separators, but then not all rows do.
      {"Time, s\tVoltage, V\n0.5\t1.5\n", "", ":Voltage, V\"\n0.5,1.5\n"},
      {"Time, s;Voltage, V\n0,5;1,5\n", "", ":Voltage, V\"\n0.5,1.5\n"},
      {"Force; N,x\n1,2\n", "", ":x\n1,2\n"},
      {"Length, m\n1\n2\n", "", ":Length, m\"\n1\n2\n"},
      {"y\n1,234.50\n", "", "\n1234.5\n"},
      {"Report\n0.5,1.5\n2.5,3.5\n", "", "\n0.5\n2.5\n"},
      {"Report\nt,y\n0,1\n1,2\n", "", "\n\n0\n1\n"},
      {"Report\nLength, m\n0,5\n1,5\n", "", "\n\n0.5\n1.5\n"},
      {"Report\nTime (s), Length (m)\n0,12\n1,15\n", "", "\n\n0\n1\n"},
      // Digits as other countries write them.
      {"t;y\n1 234,5;\u22121,5\n12\u202F345\u202F678;1\u00A0000 m\n", "",
       "\n1234.5,-1.5\n12345678,1000\n"},
      {"t,y\n1'234.5,12 34\n", "", "\n1234.5,\n"},
      // Whole numbers tell the decimal mark; dates, and thousands beside points, don't.
      {"day,y\n01.02.2024,\"39,27\"\n02.02.2024,\"40,1\"\n", "", "\n,39.27"},
      {"day;y\n01.02;1,234\n02.02;0,5\n", "", ",1.234\n"},
      {"n\ty\n1,234\t0.5\n", "", "\n,0.5\n"},
      {"y,list\n0.5,\"1,5\"\n", "", "\n0.5,\n"},
      // What spreadsheets write besides.
      {"\"t\", \"y\"\n\"0,5\", \"1,5\"\n", "", ":t,CSV dataset:y\n0.5,1.5\n"},
      {"t;y\r0,5;1,5\r", "", "\n0.5,1.5\n"},
      {"sep=;\r\nt, s;y\r\n1;2\r\n", "", ":t, s\",CSV dataset:y\n1,2\n"},
      {"sep=|\nt|y\n1|2\n", R"(, "decimal": ".")", ":t,CSV dataset:y\n1,2\n"},
  };
  for (const auto& each : cases) {
    const auto experiment = laboratory.Import(each.content, R"(, "format": "csv")" + each.marks);
    EXPECT_THAT(Export(*experiment, R"({"format": "csv"})"), HasSubstr(each.expected))
        << each.content << each.marks;
    laboratory.Factory().CloseExperiment(experiment);
  }
}

// The table has what is hard to carry over: separators and a quote inside names, an empty cell, a
// number with an exponent. Three decimal marks and three separators give nine texts. Each is read
// once with the marks left to be guessed and once with them given.
TEST(Export, WritesTablesThatAreReadBackWhole) {
  Laboratory laboratory;
  const auto experiment =
      laboratory.Import("\"Time, s\";\"Force; N\";\"Size 5\"\"\"\n0.125;-1e-7;1\n1234.5;;2\n",
                        R"(, "format": "csv")");
  const std::string table = Export(*experiment, R"({"format": "csv"})");
  EXPECT_THAT(table, HasSubstr("\n0.125,-9.9999999999999995e-08,1\n1234.5,,2\n"));
  for (const std::string decimal : {".", ",", "\u066B"}) {
    // The tab is a backslash and a t because it goes into JSON, whose parser makes one character
    // of it.
    for (const std::string separator : {",", ";", "\\t"}) {
      const std::string marks =
          R"(, "decimal": ")" + decimal + R"(", "columnSeparator": ")" + separator + "\"";
      const std::string text = Export(*experiment, R"({"format": "csv")" + marks + "}");
      for (const std::string& given : {std::string(), marks}) {
        const auto again = laboratory.Import(text, R"(, "format": "csv")" + given);
        std::string copy = Export(*again, R"({"format": "csv"})");
        // Exported names begin with "CSV dataset:", so a table that was read back has it twice.
        // Erasing 12 characters turns "CSV dataset:CSV dataset:y" into "CSV dataset:y", after
        // which the table can be compared whole.
        for (size_t i = 0; (i = copy.find("CSV dataset:CSV", i)) != copy.npos;) copy.erase(i, 12);
        EXPECT_EQ(copy, table) << text;
        laboratory.Factory().CloseExperiment(again);
      }
    }
  }
}

// The age tells Serialize which text the caller already has. It is brought up to date when a text
// is returned and left alone otherwise, so a caller has to keep the variable between calls.
TEST(Export, GivesTextOnlyWhenSomethingChanged) {
  const Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  unsigned age = 0;
  EXPECT_TRUE(experiment->Serialize(Json("{}"), age));
  const unsigned first = age;
  EXPECT_NE(first, 0u);
  EXPECT_FALSE(experiment->Serialize(Json("{}"), age));
  EXPECT_EQ(age, first);

  // Notes don't raise the age. An export as CSV in between must not hide them.
  _QorUdmNotesPageInfo notes;
  notes.text = "watch the bubbles";
  EXPECT_TRUE(qor_udm_page_notes_set(experiment->GetId(), &notes));
  // Starts at zero apart from the other age, so that the CSV export really writes a text and the
  // native one is still asked for with the old age.
  unsigned csvAge = 0;
  experiment->Serialize(Json(R"({"format": "csv"})"), csvAge);
  const UdmOwnedText text = experiment->Serialize(Json("{}"), age);
  ASSERT_TRUE(text);
  EXPECT_THAT(text.get(), HasSubstr("watch the bubbles"));
  EXPECT_FALSE(experiment->Serialize(Json("{}"), age));
}

// The imported experiment gets an id of its own, but columns keep theirs. That is why the trace id
// of the first experiment finds the store and the value 40 in the second.
TEST(Import, BringsBackWhatWasExported) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  experiment->GetUdm().SetUpExperiment(kQorUdmSessionManualEntry, kQorUdmSessionSubtypeKinetics);
  EXPECT_TRUE(experiment->SetExperimentName("Rates"));
  const Plot plot(*experiment);
  const auto again = laboratory.Import(Export(*experiment));

  EXPECT_TRUE(again->IsImported());
  EXPECT_NE(again->GetId(), experiment->GetId());
  const pp::VarDictionary description = again->GetDictionary();
  EXPECT_EQ(description.Get("sessionName").AsString(), "Rates");
  EXPECT_EQ(description.Get("sessionType").AsString(), "ManualEntry");
  EXPECT_EQ(description.Get("sessionSubtype").AsString(), "qz-pol-ki");
  EXPECT_TRUE(again->GetDataWorld().FindStoreForColumn(plot.trace));
  EXPECT_EQ(qor_udm_datacell_get_double(again->GetId(), plot.trace, 3), 40);

  pp::VarDictionary params = Json(R"({"path": "p"})");
  // A path alone isn't enough: the content has to be there, or the call throws. The path is only
  // handed back as it was given.
  EXPECT_THROW(ExperimentFactory::ImportMetaData(params), std::runtime_error);
  params.Set("content", Export(*experiment));
  const pp::VarDictionary metaData = ExperimentFactory::ImportMetaData(params);
  EXPECT_EQ(metaData.Get("experimentName").AsString(), "Rates");
  EXPECT_EQ(metaData.Get("path").AsString(), "p");
  EXPECT_FALSE(metaData.Get("experimentId").AsString().empty());
}

TEST(Files, OpenAsTheyWereSaved) {
  const Laboratory laboratory;
  const TemporaryFolder folder;
  const std::string path = folder / "rates.xmbl";
  const auto saved = Experiment::Create(pp::MessageLoop::GetCurrent());
  ASSERT_TRUE(saved->GetUdm().SetUp(kQorUdmOsLinux, "3.1.4-1", "QZ", kQorUdmSessionManualEntry,
                                    kQorUdmSessionSubtypeKinetics));
  laboratory.Factory().AddExperiment(saved);
  const Plot plot(*saved);
  EXPECT_FALSE(saved->GetUdm().Save(folder / "no/such/folder.xmbl"));
  ASSERT_TRUE(saved->GetUdm().Save(path));

  const auto opened = Experiment::Create(pp::MessageLoop::GetCurrent());
  Udm& udm = opened->GetUdm();
  // After a failed Open there is no valid document, and Save refuses. The file written before must
  // survive that refused call, as it is opened next.
  EXPECT_FALSE(udm.Open(folder / "missing.xmbl"));
  EXPECT_FALSE(udm.IsDocumentValid());
  EXPECT_FALSE(udm.Save(path));
  ASSERT_TRUE(udm.Open(path));
  laboratory.Factory().AddExperiment(opened);
  EXPECT_EQ(opened->GetDictionary().Get("sessionSubtype").AsString(), "qz-pol-ki");
  // The version "3.1.4-1" from the setup is compared as 3, 1, 4 and 1, so a last number of 1 is
  // met and 2 is not.
  EXPECT_TRUE(udm.CheckMinimumDocumentVersion(kQorUdmAppLowdry, 3, 1, 4, 1));
  EXPECT_FALSE(udm.CheckMinimumDocumentVersion(kQorUdmAppLowdry, 3, 1, 4, 2));
  EXPECT_TRUE(opened->GetDataWorld().FindStoreForColumn(plot.trace));
  EXPECT_EQ(qor_udm_datacell_get_double(opened->GetId(), plot.trace, 3), 40);
}

// ClaimRequiredDevice returns the id of a source that fits the name, or 0. The first source is
// found by its own name, compared with its case, the spectrometer by "SPEC" although it was given
// no name. Ids in the second argument count as taken, so one source can't serve two devices.
TEST(Import, ListsTheDevicesThatADocumentNeeds) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  _QorUdmSourceInfo source;
  source.type = kQorUdmSourceFenDirect;
  source.name = "Fen!Link";
  const uint32_t named = qor_udm_source_add(experiment->GetId(), &source);
  source = {};
  source.type = kQorUdmSourceOceanOptics;
  const uint32_t spectrometer = qor_udm_source_add(experiment->GetId(), &source);

  const auto again = laboratory.Import(Export(*experiment));
  Udm& udm = again->GetUdm();
  EXPECT_EQ(udm.ClaimRequiredDevice("Fen!Link"), named);
  EXPECT_EQ(udm.ClaimRequiredDevice("Fen!Link", {named}), 0u);
  EXPECT_EQ(udm.ClaimRequiredDevice("SPEC"), spectrometer);
  EXPECT_EQ(udm.ClaimRequiredDevice("fen!link"), 0u);
  EXPECT_EQ(udm.ClaimRequiredDevice(""), 0u);
}

// The same text is imported before and after the application type changes. Only the second import
// offers the source as "SPEC" and adds a device, so the order of the two matters.
TEST(Import, BringsTheSimulatedSpectrometerOnlyToTheApplicationForSpectra) {
  Laboratory laboratory;
  const auto experiment = laboratory.Factory().NewExperiment();
  _QorUdmSourceInfo source;
  source.type = kQorUdmSourceSoft;
  const uint32_t simulated = qor_udm_source_add(experiment->GetId(), &source);
  const std::string saved = Export(*experiment);
  const auto devices = USBDeviceList::Instance();

  EXPECT_EQ(laboratory.Import(saved)->GetUdm().ClaimRequiredDevice("SPEC"), 0u);
  EXPECT_TRUE(devices->GetDeviceList().empty());
  SetApplicationTypeByName("XJ");
  EXPECT_EQ(laboratory.Import(saved)->GetUdm().ClaimRequiredDevice("SPEC"), simulated);
  EXPECT_EQ(devices->GetDeviceList().size(), 1u);
  // The list is shared by the whole process, and the entry would otherwise still be there for
  // tests that run later.
  devices->Remove(kSoftDeviceDesc);
}

}  // namespace
}  // namespace qor
