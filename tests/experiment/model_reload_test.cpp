// The data model of an experiment comes back from its document.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/dataworld/CalcStore.h"
#include "src/experiment/UdmMeterInfo.h"
#include "tests/experiment/Laboratory.h"

namespace qor {
namespace {

using testing::HasSubstr;

// What the model holds, as text.
std::string Describe(const DataWorld& world) {
  // Ids, order, names, formulas, values and strikes all go into the text, so two models with equal
  // texts agree in each of them.
  std::string text;
  for (const auto& dataSet : world.GetStoreCollections()) {
    text += "data set " + std::to_string(dataSet->GetId()) + ", " +
            std::to_string(dataSet->GetRowCount()) + " rows";
    if (dataSet == world.GetLatestStoreCollection()) text += ", the latest";
    for (const auto& store : dataSet->GetStores()) {
      const auto params = store->GetGroup()->GetParams();
      text += "\n  " + std::to_string(store->GetColumnId()) + " of " +
              std::to_string(store->GetGroupId()) + " " + params->name + " " + params->units + " " +
              params->calcCustomEquation + (params->base ? " base" : "") +
              (params->editable ? " editable" : "") + ":";
      // Goes by the count of the column, not of the data set, so a difference between the two
      // shows up in the text.
      for (uint32_t row = 0; row < store->GetCount(); ++row)
        text += " " + std::to_string(store->_GetNth(static_cast<int>(row))) +
                (store->IsCellStruck(static_cast<int>(row)) ? "struck" : "");
    }
    text += "\n";
  }
  return text;
}

// The members depend on each other in the order they are declared: laboratory, experiment, plot.
// The constructor adds a calculated column "Twice", so that each test has a formula to save and
// read back.
struct Reload : testing::Test {
  Reload() : experiment(laboratory.Factory().NewExperiment()), plot(*experiment) {
    DataGroupParams params = DefaultDataGroupParams(kQorUdmSessionNormal, StoreType::kCalc);
    params.name = "Twice";
    params.units = "m";
    params.calcEquation = CalcStoreEq::kCustom;
    params.calcCustomEquation = "\"y\"*2";
    // The formula is given in two forms: the text above names "y", while this expression refers to
    // the group by its id.
    params.expression = Expression()
                        << World().GetGroups().GetGroupByName("y")->GetGroupId() << "*" << 2.0;
    World().CreateCalcColumnGroup(params, 0);
    plot.dataSet->SetRowCount(4);
  }
  DataWorld& World() const { return experiment->GetDataWorld(); }

  Laboratory laboratory;
  std::shared_ptr<Experiment> experiment;
  Plot plot;
};

TEST_F(Reload, BringsBackDataSetsColumnsAndGroups) {
  plot.dataSet->CreateTimeStore(0.1, kQorUdmTimeUnitSeconds, 0);
  const auto copy = World().CreateStoreCollection(nullptr, plot.dataSet.get());
  World().StrikeRows(plot.dataSet->GetId(), true, 1, 2);
  // Brings the calculated column up to date first, since the comparison covers its values too.
  plot.dataSet->PerformCalcColumnUpdate();
  const auto again = laboratory.Import(Export(*experiment));
  EXPECT_EQ(Describe(again->GetDataWorld()), Describe(World()));
}

TEST_F(Reload, TellsOfMetersUnlessTheyWereLeftOut) {
  UdmMeterInfo meter;
  meter.info->column_id = plot.trace;
  meter.Add(experiment->GetId());
  const std::string text = Export(*experiment);
  const std::string expected = "\"meters\":[" + Text(meter.GetDictionary()) + "]";
  EXPECT_THAT(Text(World().GetPageAttributes()), HasSubstr(expected));
  const auto again = laboratory.Import(text);
  EXPECT_THAT(Text(again->GetDataWorld().GetPageAttributes()), HasSubstr(expected));
  // The subset is set only after the import, and the next call for the page attributes already
  // follows it. The list of meters stays in the text but is empty.
  again->SetSubset(ExperimentSubset(0));
  EXPECT_THAT(Text(again->GetDataWorld().GetPageAttributes()), HasSubstr("\"meters\":[]"));
}

TEST_F(Reload, OldFormulasAreWrittenAnewOnce) {
  const uint32_t document = experiment->GetId();
  const auto group =
      "\"" + std::to_string(World().GetGroups().GetGroupByName("y")->GetGroupId()) + "\"*2";
  // Marks the document as written by an older version. The import then puts the group id in place
  // of the name: if the group of y had the id 7, "y"*2 would become "7"*2.
  qor_udm_document_set_app_version(document, "6.1.0", "then");
  const auto equation = [](const std::shared_ptr<Experiment>& which) {
    return which->GetDataWorld()
        .GetGroups()
        .GetGroupByName("Twice")
        ->GetParams()
        ->calcCustomEquation;
  };
  const auto fixed = laboratory.Import(Export(*experiment));
  EXPECT_EQ(equation(fixed), group);
  // True means that there was something to write to the document. This comes before the export, so
  // that the second import meets the new formula and has nothing left to write.
  EXPECT_TRUE(fixed->GetDataWorld().UpdateDocument());

  const auto current = laboratory.Import(Export(*fixed));
  EXPECT_EQ(equation(current), group);
  EXPECT_FALSE(current->GetDataWorld().UpdateDocument());
}

TEST_F(Reload, ANamedEquationOutlivesDataSetsThatLackItsInputs) {
  // Data sets of these types lack the columns that the sum below needs. An import must not drop or
  // change the equation because of them.
  for (const char* type : {"spectrum", "histogram", "prediction", "fft"}) {
    const pp::VarDictionary description = Json(std::string(R"({"type": ")") + type + "\"}");
    World().CreateStoreCollection(&description, plot.dataSet.get());
  }
  DataGroupParams params = DefaultDataGroupParams(kQorUdmSessionNormal, StoreType::kCalc);
  params.name = "Sum";
  params.calcEquation = static_cast<QorUdmEqType>(14);  // X + Y
  for (const char* input : {"t", "y"})
    params.calcDependentGroups.push_back(World().GetGroups().GetGroupByName(input)->GetGroupId());
  params.calcCustomEqNeedsParsing = true;
  World().CreateCalcColumnGroup(params, 0);

  auto again = experiment;
  // The second turn reads what the first one saved, which brings out a loss that shows only after
  // repeated saving.
  for (int saving = 0; saving < 2; ++saving) {
    again = laboratory.Import(Export(*again));
    const auto sum = again->GetDataWorld().GetGroups().GetGroupByName("Sum")->GetParams();
    EXPECT_EQ(sum->calcDependentGroups, params.calcDependentGroups);
    // The formula's text is expected to be the one that MakeExpression builds from the original
    // params, with the inputs in the order t, y.
    EXPECT_EQ(sum->calcCustomEquation, DataWorld::MakeExpression(params));
    EXPECT_TRUE(sum->calcCustomEqNeedsParsing);
  }
}

TEST_F(Reload, TheLatestDataSetStaysTheLatest) {
  const auto latestOf = [](const std::shared_ptr<Experiment>& which) {
    return which->GetDataWorld().GetLatestStoreCollection()->GetId();
  };
  const uint32_t first = plot.dataSet->GetId();
  const uint32_t second = World().CreateStoreCollection(nullptr, plot.dataSet.get())->GetId();
  auto again = laboratory.Import(Export(*experiment));
  EXPECT_EQ(latestOf(again), second);
  // Makes the older data set the latest, against the order of creation. After the next import only
  // a stored choice can tell this.
  again->GetDataWorld().ForceSetLatestDataSet(first);
  again = laboratory.Import(Export(*again));
  EXPECT_EQ(latestOf(again), first);
  // A choice that was forced doesn't last: the next data set to be created becomes the latest
  // again.
  const uint32_t third = again->GetDataWorld().CreateStoreCollection(nullptr, nullptr)->GetId();
  EXPECT_EQ(latestOf(laboratory.Import(Export(*again))), third);
}

}  // namespace
}  // namespace qor
