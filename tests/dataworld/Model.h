#pragma once

#include <limits>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "src/dataworld/CalcStore.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/ManualStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/ExperimentFormulas.h"
#include "src/host/Logger.h"
#include "src/host/MessageLoop.h"
#include "tests/support/Sensors.h"

namespace qor {

inline constexpr double kEmpty = std::numeric_limits<double>::quiet_NaN();

// Returns the id of the new column group.
inline uint32_t CreateFormula(DataWorld& world, const std::string& name,
                              const Expression& formula) {
  DataGroupParams params = DefaultDataGroupParams(kQorUdmSessionNormal, StoreType::kCalc);
  params.name = name;
  params.calcEquation = CalcStoreEq::kCustom;
  params.expression = formula;
  return world.CreateCalcColumnGroup(params, 0);
}

// An experiment with one data set, and short ways to fill it.
class Model {
 public:
  Model() : experiment(Experiment::Create(loop)), world(experiment->GetDataWorld()) {
    Logger::Instance().SetGlobalLevel(LogLevel::kError);
    qor_udm_log_set_level(static_cast<int32_t>(LogLevel::kError));
    sCurrent = experiment;
    FormulaHost::SetFinder([](unsigned) -> std::shared_ptr<const FormulaHost> {
      return std::make_shared<ExperimentFormulas>(sCurrent.lock());
    });
    dataSet = world.CreateStoreCollection(nullptr, nullptr);
  }

  std::shared_ptr<DataStore> AddColumn(const std::string& name, std::vector<double> values = {}) {
    auto store = dataSet->CreateManualStore(name, "", false, true);
    Write(store, 0, values);
    return store;
  }

  // A connected sensor; its first unit is the base unit.
  std::shared_ptr<Sensor> MakeSensor(const std::string& name, std::vector<Conversion> units = {}) {
    return MakeLooseSensor(MakeEntry("", name, units),
                           qor_udm_document_new_id(experiment->GetId()));
  }

  // Writes cells as a client does.
  void Write(const std::shared_ptr<DataStore>& store, int row, const std::vector<double>& values) {
    std::vector<std::pair<int, pp::Var>> cells;
    for (const double value : values) cells.emplace_back(row++, value);
    world.UpdateData(store->GetColumnId(), cells, false);
  }

  std::shared_ptr<CalcStore> AddFormula(const std::string& name, const Expression& formula) {
    const uint32_t groupId = CreateFormula(world, name, formula);
    return std::dynamic_pointer_cast<CalcStore>(dataSet->GetDataStoreByGroupId(groupId));
  }

  // Computes what waits, and what that sets off.
  void Settle() { world.FinishCalculations(); }

  // The cells of a column, one for each row of its data set.
  std::vector<double> Values(const std::shared_ptr<DataStore>& store) const {
    std::vector<double> values(dataSet->GetRowCount());
    store->ReadValues(0, values, false);
    return values;
  }

  pp::MessageLoop loop;
  std::shared_ptr<Experiment> experiment;
  DataWorld& world;
  std::shared_ptr<StoreCollection> dataSet;

 private:
  static inline std::weak_ptr<Experiment> sCurrent;
};

// A formula's call of a function.
inline std::shared_ptr<_Symbol> Call(const std::string& name, std::vector<Expression> arguments) {
  return std::make_shared<Function>(name, std::move(arguments));
}
inline Expression Group(const std::shared_ptr<DataStore>& store) {
  return Expression() << store->GetGroupId();
}

}  // namespace qor
