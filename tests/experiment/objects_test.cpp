/*
 * Takes the objects of a document's page, such as fits, tools, meters, annotations, data marks,
 * layout flags and block texts, from client JSON through their wrappers into the document and
 * back. The fixture gives each test a new experiment and works on its document by id. A test
 * usually applies JSON to a wrapper, adds or stores it, fetches again and compares the exported
 * dictionary as text. Because Fetch lies between writing and comparing, the text shows what the
 * document kept and not what the wrapper remembered. Expected texts have their keys in
 * alphabetical order and leave out the object's id, which the document gives.
 */
#include <gtest/gtest.h>

#include "document/qor_udm.h"
#include "src/experiment/UdmAnnotation.h"
#include "src/experiment/UdmBlockInfo.h"
#include "src/experiment/UdmDataMark.h"
#include "src/experiment/UdmDataWorldInfo.h"
#include "src/experiment/UdmLayoutFlags.h"
#include "src/experiment/UdmMeterInfo.h"
#include "src/experiment/UdmWrapper.h"
#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

// What a document's page holds, beside graphs, as the client reads and writes it.
class PageObjects : public testing::Test {
 protected:
  PageObjects() : experiment(laboratory.Factory().NewExperiment()), document(experiment->GetId()) {}

  // Adds an object of a kind that the client names.
  unsigned Add(const std::string& kind, const std::string& json) const {
    // Id 0 is for an object that the document does not have yet; Add returns the id it got there.
    // The kind must be one that StringToType knows, since an unknown one yields a null wrapper and
    // the next line would dereference it.
    const auto object = UdmWrapper::MakeWrapperOfType(UdmWrapper::StringToType(kind), 0);
    EXPECT_TRUE(object->ApplyDictionary(Json(json)));
    return object->Add(document);
  }
  static bool Change(UdmWrapper& object, unsigned document, const std::string& json) {
    // Fetch fills the wrapper with the document's values before the JSON goes over them. The chain
    // stops at the first failure, so a dictionary that ApplyDictionary refuses does not reach
    // Store.
    return object.Fetch(document) && object.ApplyDictionary(Json(json)) && object.Store(document);
  }
  bool Change(const std::string& kind, unsigned id, const std::string& json) const {
    return Change(*UdmWrapper::MakeWrapperOfType(UdmWrapper::StringToType(kind), id), document,
                  json);
  }
  // The object as the document has it, without its id.
  std::string Stored(const std::string& kind, unsigned id) const {
    // A new wrapper is used, so nothing that an earlier call left in memory can get into the text.
    // "none" cannot be taken for an object, whose text begins with a brace.
    const auto object = UdmWrapper::MakeWrapperOfType(UdmWrapper::StringToType(kind), id);
    return object->Fetch(document) ? WithoutId(object->GetDictionary()) : "none";
  }
  static std::string WithoutId(const pp::VarDictionary& dictionary) {
    pp::VarDictionary rest;
    // Only the id at the top level is dropped. One inside a nested dictionary stays, as with the
    // sensorInfo of a meter.
    for (const auto& [key, value] : dictionary.Entries())
      if (key != "id") rest.Set(key, value);
    return Text(rest);
  }

  // The order of these members matters: they are initialised as declared, the experiment is made
  // by the laboratory's factory, and the document id is read from the experiment.
  Laboratory laboratory;
  const std::shared_ptr<Experiment> experiment;
  const unsigned document;
};

TEST_F(PageObjects, OfNamedKindsAreMadeByName) {
  // Names must match in case too, so a capital M is enough to make the kind unknown.
  EXPECT_EQ(UdmWrapper::StringToType("Manual-fit"), UdmObjectType::kNone);
  EXPECT_EQ(UdmWrapper::StringToType(""), UdmObjectType::kNone);
  EXPECT_EQ(UdmWrapper::TypeToString(UdmWrapper::StringToType("manual-fit")), "manual-fit");
  EXPECT_EQ(UdmWrapper::TypeToString(UdmObjectType::kNone), "unknown");
  EXPECT_EQ(UdmWrapper::MakeWrapperOfType(UdmObjectType::kNone, 5), nullptr);
  EXPECT_TRUE(UdmWrapper::GetAllObjectsOfType(UdmObjectType::kNone, document).empty());

  // Two kinds are on the page at once, so a list with one entry shows that GetAllObjectsOfType
  // filters by type, and the last check shows that Remove leaves the other object alone.
  const unsigned fit = Add("manual-fit", "{}");
  const unsigned tool = Add("measurement-tool", "{}");
  const auto tools = UdmWrapper::GetAllObjectsOfType(UdmObjectType::kMeasurementTool, document);
  ASSERT_EQ(tools.size(), 1u);
  EXPECT_EQ(tools.front()->GetId(), tool);
  EXPECT_TRUE(tools.front()->Remove(document));
  EXPECT_EQ(Stored("measurement-tool", tool), "none");
  EXPECT_NE(Stored("manual-fit", fit), "none");
}

// The coefficients decide the length of both lists: missing uncertainties are filled up with null
// and surplus ones are cut off.
TEST_F(PageObjects, ManualFitsHaveAnUncertaintyForEachCoefficient) {
  const auto pairs = [&](unsigned id) {
    const auto fit = UdmWrapper::MakeWrapperOfType(UdmObjectType::kManualFit, id);
    EXPECT_TRUE(fit->Fetch(document));
    const pp::VarDictionary dictionary = fit->GetDictionary();
    return Text(dictionary.Get("coefficients")) + Text(dictionary.Get("uncertainties"));
  };
  // The "x" is not a number but keeps its place as null, so the later entries of a list do not
  // move up. With three coefficients and no uncertainties, three nulls are expected.
  const unsigned id = Add("manual-fit", R"({"coefficients": [1, 2.5, "x"]})");
  EXPECT_EQ(pairs(id), "[1,2.5,null][null,null,null]");
  // Only the uncertainties are named here, so the three coefficients stay, and the single 0.5 is
  // followed by two nulls.
  EXPECT_TRUE(Change("manual-fit", id, R"({"uncertainties": [0.5]})"));
  EXPECT_EQ(pairs(id), "[1,2.5,null][0.5,null,null]");
  // Shortening to one coefficient keeps one of the three uncertainties, which gives [7] and [1].
  EXPECT_TRUE(Change("manual-fit", id, R"({"coefficients": [7], "uncertainties": [1, 2, 3]})"));
  EXPECT_EQ(pairs(id), "[7][1]");
  // Without coefficients there is nothing for the two uncertainties to belong to, and both lists
  // are empty.
  EXPECT_EQ(pairs(Add("manual-fit", R"({"uncertainties": [1, 2]})")), "[][]");
}

TEST_F(PageObjects, KeepWhatAChangeDoesNotName) {
  // A text of 5000 characters has to come back whole, also after a change that does not mention
  // it.
  const std::string equation(5000, 'x');
  const std::string fit =
      R"({"baseColumnId":7,"coefficients":[1,2],"correlation":0.5,"customEq":")" + equation +
      R"(","fitType":6,"graphId":5,)"
      R"("infoBox":{"isCollapsed":true,"x":3,"y":4},"rmse":%,)"
      R"("showUncertainty":true,"uncertainties":[0.1,0.2],"yColumnId":8})";
  // Puts a value in the place of the first percent sign. The equation consists of x alone, so that
  // sign is the one behind "rmse".
  const auto withRmse = [&](const char* rmse) {
    return std::string(fit).replace(fit.find('%'), 1, rmse);
  };
  const unsigned fitId = Add("manual-fit", withRmse("0.25"));
  EXPECT_EQ(Stored("manual-fit", fitId), withRmse("0.25"));
  // A number for the flag and a text for the graph id have the wrong type. Both are passed over
  // without failing the change, so the result differs from the first text in rmse alone.
  EXPECT_TRUE(Change("manual-fit", fitId, R"({"rmse": 3, "showUncertainty": 1, "graphId": "x"})"));
  EXPECT_EQ(Stored("manual-fit", fitId), withRmse("3"));

  const unsigned tool =
      Add("measurement-tool", R"({"type": "angle", "x1": 1, "y1": 2, "x2": 3, "y2": 4,
                                  "cx": 5, "cy": 6, "movieId": 9})");
  const std::string before = Stored("measurement-tool", tool);
  EXPECT_EQ(before, R"({"cx":5,"cy":6,"movieId":9,"type":"angle","x1":1,"x2":3,"y1":2,"y2":4})");
  // An unknown name for the type fails the whole change, and the x1 of 50 beside it is not stored
  // either. A type that is no text at all, as in the next change, is merely skipped. After both,
  // the tool must read as before.
  EXPECT_FALSE(Change("measurement-tool", tool, R"({"type": "ANGLE", "x1": 50})"));
  EXPECT_TRUE(Change("measurement-tool", tool, R"({"type": 0})"));
  EXPECT_EQ(Stored("measurement-tool", tool), before);
  // Turning an angle into a distance does not clear cx and cy, although the change names neither.
  EXPECT_TRUE(Change("measurement-tool", tool, R"({"type": "distance", "x1": 1.5})"));
  EXPECT_EQ(Stored("measurement-tool", tool),
            R"({"cx":5,"cy":6,"movieId":9,"type":"distance","x1":1.5,"x2":3,"y1":2,"y2":4})");
}

// The document writes the halves of a meter's visibility, and of its sensor's match, together.
TEST_F(PageObjects, MetersKeepTheOtherHalfOfAPair) {
  const auto stored = [&](unsigned id) {
    UdmMeterInfo meter(id);
    return meter.Fetch(document) ? WithoutId(meter.GetDictionary()) : "none";
  };
  const auto add = [&](const char* json) {
    UdmMeterInfo meter;
    meter.ApplyDictionary(Json(json));
    return meter.Add(document);
  };
  // The size must be a name, so 1 leaves it at "medium", and "Hidden" with a capital is no known
  // override, so it stays "none". Neither keeps the meter from being added with its column.
  EXPECT_EQ(stored(add(R"({"columnId": 12, "size": 1, "barVisibility": {"override": "Hidden"}})")),
            R"({"barVisibility":{"default":false,"override":"none"},"columnId":12,)"
            R"("meterVisibility":{"default":false,"override":"none"},"position":0,)"
            R"("sensorInfo":{"autoId":0,"id":0,"name":""},"size":"medium"})");

  const unsigned id = add(R"({"position": 2, "size": "large", "sensorInfo": {"autoId": 61, "id": 5},
                              "meterVisibility": {"default": true, "override": "hidden"},
                              "barVisibility": {"default": true, "override": "shown"}})");
  const std::string before = stored(id);
  // The age is compared after two changes that hold nothing usable: one names just the id, the
  // other has values of the wrong type. An equal age shows that such a Store leaves the document
  // unmodified, beyond leaving the meter's text the same.
  const uint32_t age = qor_udm_document_age(document);
  UdmMeterInfo meter(id);
  // The brace is left open on purpose; each change appends its own keys and closes it.
  const std::string key = "{\"id\": " + std::to_string(id);
  EXPECT_TRUE(Change(meter, document, key + "}"));
  EXPECT_TRUE(Change(meter, document, key + R"(, "position": "x", "sensorInfo": 5})"));
  EXPECT_EQ(stored(id), before);
  EXPECT_EQ(qor_udm_document_age(document), age);

  // One half of each pair is named: the override for the meter, the default for the bar, the name
  // for the sensor. The other halves, such as the meter's default of true and the autoId of 61,
  // must come out of the document again.
  EXPECT_TRUE(Change(meter, document, key + R"(, "meterVisibility": {"override": "shown"},
                              "barVisibility": {"default": false}, "sensorInfo": {"name": "F"}})"));
  EXPECT_EQ(stored(id), R"({"barVisibility":{"default":false,"override":"shown"},"columnId":0,)"
                        R"("meterVisibility":{"default":true,"override":"shown"},"position":2,)"
                        R"("sensorInfo":{"autoId":61,"id":5,"name":"F"},"size":"large"})");
}

TEST_F(PageObjects, MetersStoreWhatTheirSettersSet) {
  UdmMeterInfo meter;
  // The meter is in the document before any setter runs, so the values below can get there only
  // through Store. An id of 0 would mean that adding failed.
  ASSERT_NE(meter.Add(document), 0u);
  const Plot plot(*experiment);
  meter.SetColumnId(plot.trace);
  meter.SetSensorId(5);
  meter.SetSensorMatchAutoId(61);
  meter.SetSensorMatchName("F");
  meter.SetMeterVisibility(true);
  meter.SetMeterUserVisibility(kQorUdmMeterUserVisibilityHidden);
  meter.SetBarVisibility(true);
  meter.SetBarUserVisibility(kQorUdmMeterUserVisibilityShown);
  meter.SetSize(kQorUdmMeterSizeLarge);
  meter.SetIndex(2);
  // Fetch after Store replaces what the setters left in the wrapper, so the comparison is with the
  // document's values.
  ASSERT_TRUE(meter.Store(document) && meter.Fetch(document));
  EXPECT_EQ(WithoutId(meter.GetDictionary()), Text(plot.With(R"({
      "columnId": $Y, "position": 2, "size": "large",
      "sensorInfo": {"autoId": 61, "id": 5, "name": "F"},
      "meterVisibility": {"default": true, "override": "hidden"},
      "barVisibility": {"default": true, "override": "shown"}})")));
}

TEST_F(PageObjects, CopiesOutliveTheirOriginals) {
  // One dictionary serves three types; each takes the keys it knows, such as sensorInfo for the
  // meter and targetRecords for the annotation.
  const pp::VarDictionary all = Json(R"({"id": 3, "text": "note", "sensorInfo": {"name": "F"},
      "targetRecords": [{"columnId": 7}], "appearanceInfo": [
          {"graphId": 4, "isShown": true, "isCollapsed": false, "position": {"x": 1, "y": 2}}]})");
  // The copies are made for document 0 or for none at all, so whatever they hold later comes from
  // Assign.
  UdmAnnotation annotation(0);
  UdmDataMark mark(0);
  UdmMeterInfo meter;
  UdmDataWorldInfo settings(0);
  const auto describe = [](const auto& note, const auto& row, const auto& readout) {
    return Text(note.Export()) + Text(row.Export()) + Text(readout.GetDictionary());
  };
  // The text is taken while the originals live and compared after the inner block has destroyed
  // them. A copy that merely pointed to its original's texts or lists would then read freed
  // memory.
  std::string originals;
  {
    UdmAnnotation firstAnnotation(document);
    UdmDataMark firstMark(document);
    UdmMeterInfo firstMeter;
    UdmDataWorldInfo firstSettings(document);
    firstAnnotation.Import(all);
    firstMark.Import(all, true);
    firstMeter.ApplyDictionary(all);
    firstSettings.SetExperimentName("Rates");
    originals = describe(firstAnnotation, firstMark, firstMeter);
    annotation.Assign(firstAnnotation);
    mark.Assign(*firstMark.info);
    meter.Assign(firstMeter);
    settings.Assign(firstSettings);
  }
  EXPECT_EQ(describe(annotation, mark, meter), originals);
  // These settings were made for document 0. That the name reaches the experiment shows that
  // Assign takes over the document along with the values.
  EXPECT_TRUE(settings.Store());
  EXPECT_EQ(experiment->GetDictionary().Get("sessionName").AsString(), "Rates");
}

TEST_F(PageObjects, AnnotationsMarkWhatADictionaryNames) {
  UdmAnnotation annotation(document);
  EXPECT_FALSE(annotation.Import(pp::Var(5)));
  // An index of 3.9 is cut to 3, and the 5, which is no dictionary, still counts as a target, with
  // zeros throughout.
  EXPECT_TRUE(annotation.Import(
      Json(R"({"type": "range", "targetRecords": [{"columnId": 7, "rangeStartIndex": 3.9}, 5]})")));
  // The mask records which keys the dictionary had, so a later Set can leave text and appearances
  // as they are.
  EXPECT_EQ(annotation.info->mask, kQorUdmAnnotationMaskType | kQorUdmAnnotationMaskTargets);
  const unsigned id = annotation.Add();
  EXPECT_EQ(WithoutId(annotation.Export()),
            R"({"appearanceInfo":[],"targetRecords":[)"
            R"({"columnId":7,"pointIndex":0,"rangeEndIndex":0,"rangeStartIndex":3},)"
            R"({"columnId":0,"pointIndex":0,"rangeEndIndex":0,"rangeStartIndex":0}],)"
            R"("text":"","type":"range"})");

  const std::string look = R"({"graphId":4,"isCollapsed":true,"isShown":true,"position":%})";
  const auto change = [&](const std::string& json) {
    // The annotation starts empty with just the id, unlike one that was fetched first. What Set
    // does not write must therefore survive in the document, and Get reads it back before the
    // export.
    UdmAnnotation changed(document);
    changed.info->id = id;
    EXPECT_TRUE(changed.Import(Json(json)));
    EXPECT_TRUE(changed.Set());
    EXPECT_TRUE(changed.Get(0));
    return WithoutId(changed.Export());
  };
  const auto with = [&](const char* position) {
    return std::string(look).replace(look.find('%'), 1, position);
  };
  // Positions are cut towards zero: 12.7 becomes 12 and -3.2 becomes -3, not -4. The empty list of
  // targets is named, so it clears the stored ones, whereas the type is not named and stays
  // "range".
  const std::string marked = change(R"({"text": "peak", "targetRecords": [], "appearanceInfo": [)" +
                                    with(R"({"x": 12.7, "y": -3.2})") + "]}");
  EXPECT_EQ(marked, R"({"appearanceInfo":[)" + with(R"({"x":12,"y":-3})") +
                        R"(],"targetRecords":[],"text":"peak","type":"range"})");
  // One appearance that can't be read spoils the list, and the document keeps its own.
  EXPECT_EQ(change(R"({"type": "Point", "appearanceInfo": [)" + with(R"({"x": 1, "y": 2})") + "," +
                   with("5") + "]}"),
            marked);
  EXPECT_TRUE(annotation.Remove(0));
  EXPECT_FALSE(annotation.Remove(0));
}

TEST_F(PageObjects, DataMarksNeedEveryKeyForAChange) {
  UdmDataMark mark(document);
  EXPECT_FALSE(mark.Import(pp::Var("x"), true));
  // The second argument is true for a new mark, which may lack keys: the text and the data set get
  // defaults. The appearance has nothing but a graph id, so the list is stored empty, yet the
  // import succeeds.
  EXPECT_TRUE(mark.Import(Json(R"({"rowIndex": 4, "appearanceInfo": [{"graphId": 3}]})"), true));
  const unsigned id = mark.Add();
  const std::string stored = R"({"appearanceInfo":[],"dataSetId":0,"id":)" + std::to_string(id) +
                             R"(,"rowIndex":4,"text":"","type":"collected"})";
  ASSERT_TRUE(mark.Fetch(id));
  EXPECT_EQ(Text(mark.Export()), stored);

  // Leaves out one key at a time, so each of the six is shown to be needed on its own when the
  // second argument is false.
  for (const char* key : {"id", "dataSetId", "type", "rowIndex", "text", "appearanceInfo"}) {
    pp::VarDictionary some;
    const pp::VarDictionary all = Json(stored);
    for (const auto& [name, value] : all.Entries())
      if (name != key) some.Set(name, value);
    EXPECT_FALSE(mark.Import(some, false)) << key;
  }
  pp::VarDictionary changed = Json(stored);
  changed.Set("type", "user-tagged");
  changed.Set("text", std::string(5000, 'x'));
  ASSERT_TRUE(mark.Import(changed, false));
  EXPECT_TRUE(mark.Update());
  // One mark in the list shows that Update changed the existing mark and did not add a second.
  const auto marks = UdmDataMark::GetAllDataMarks(document);
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ(Text(marks[0].Export()), Text(changed));
}

TEST_F(PageObjects, LayoutNeedsEveryFlag) {
  UdmLayoutFlags flags;
  // A new document has no layout yet, so Fetch fails. The export of the untouched flags then
  // serves as a complete dictionary to start from.
  EXPECT_FALSE(flags.Fetch(document));
  pp::VarDictionary all = flags.Export();
  EXPECT_EQ(all.Entries().size(), 8u);
  // A number does not pass for a flag. One bad entry among eight is enough to refuse the whole
  // import.
  all.Set("notes", 1);
  EXPECT_FALSE(flags.Import(all));
  all.Set("notes", true);
  ASSERT_TRUE(flags.Import(all));
  EXPECT_TRUE(flags.Store(document));
  UdmLayoutFlags stored;
  ASSERT_TRUE(stored.Fetch(document));
  EXPECT_EQ(Text(stored.Export()), Text(all));
}

TEST_F(PageObjects, BlocksNeedBothTexts) {
  UdmBlockInfo block;
  EXPECT_FALSE(block.Assign(Json(R"({"blockId": "a"})")));
  // The refused dictionary did have a blockId, but nothing of it is taken over unless both texts
  // are there.
  EXPECT_EQ(block.blockId, "");
  ASSERT_TRUE(block.Assign(Json(R"({"blockId": "a", "info": "x"})")));
  EXPECT_TRUE(block.Add(document));
  // Adding the same block twice makes two entries; equal block ids are not merged.
  EXPECT_TRUE(block.Add(document));
  std::vector<UdmBlockInfo> blocks;
  ASSERT_TRUE(UdmBlockInfo::GetAllBlockInfos(blocks, document));
  EXPECT_EQ(blocks.size(), 2u);
  EXPECT_FALSE(UdmBlockInfo::GetAllBlockInfos(blocks, 0));
}

// An import may leave parts of its document aside.
TEST_F(PageObjects, AreListedAsFarAsTheExperimentHasThem) {
  UdmMeterInfo().Add(document);
  UdmAnnotation(document).Add();
  // The first number counts meters and the second annotations.
  const auto counts = [](unsigned id) {
    return std::pair(UdmMeterInfo::GetAllMeters(id).size(),
                     UdmAnnotation::GetAllAnnotations(id).size());
  };
  EXPECT_EQ(counts(document), std::pair(size_t{1}, size_t{1}));
  // The subset hides objects from the lists without deleting them: the annotation is gone under
  // kMeters and back under kAnnotations. An id that belongs to no experiment gives empty lists.
  experiment->SetSubset(ExperimentSubset(ExperimentSubset::kMeters));
  EXPECT_EQ(counts(document), std::pair(size_t{1}, size_t{0}));
  experiment->SetSubset(ExperimentSubset(ExperimentSubset::kAnnotations));
  EXPECT_EQ(counts(document), std::pair(size_t{0}, size_t{1}));
  EXPECT_EQ(counts(4711), std::pair(size_t{0}, size_t{0}));
}

}  // namespace
}  // namespace qor
