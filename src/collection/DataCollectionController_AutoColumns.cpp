// The calculated columns that sensors and photogates bring.

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <string_view>
#include <utility>

#include "src/collection/DataCollectionController.h"
#include "src/collection/photogate.h"
#include "src/dataworld/CalcStore.h"
#include "src/dataworld/CalcStoreConfig.h"
#include "src/dataworld/DataGroup.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/SensorStore.h"
#include "src/dataworld/StoreCollection.h"
#include "src/dataworld/TimeStore.h"
#include "src/dataworld/Units.h"
#include "src/devices/DeviceChild.h"
#include "src/devices/GateConstants.h"
#include "src/experiment/Experiment.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Sensor.h"

namespace qor {
namespace {

using Stores = StoreCollection::Stores;
using SensorStores = std::vector<std::shared_ptr<SensorStore>>;

bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != text.npos;
}

// The catalogue id of the column's sensor; empty without a sensor.
std::string KeyOf(const SensorStore& store) {
  const auto sensor = store.GetSensor();
  return sensor ? sensor->GetInfo()->id : "";
}

std::string SensorMapIdOf(const std::shared_ptr<DataStore>& store) {
  return store->GetGroup() ? store->GetGroup()->GetParams()->sensorMapId : "";
}

std::string UnitShownBy(const DataStore& store) {
  return store.GetGroup() ? store.GetGroup()->GetParams()->units : "";
}

bool IsGate(const std::shared_ptr<SensorStore>& store) {
  const auto sensor = store->GetSensor();
  return sensor && sensor->GetDataMode() == SensorDataMode::kGate;
}

// The number of the sensor's channel, also while the sensor isn't there.
uint32_t ChannelOf(const StoreCollection& dataSet, const SensorStore& store) {
  const auto sensor = store.GetSensor();
  if (const auto channel = sensor ? sensor->GetChannel() : nullptr)
    return static_cast<uint32_t>(channel->GetChannel());
  UdmRecord<_QorUdmSensorInfo, qor_udm_sensor_info_destroy> record;
  return qor_udm_sensor_get_info(dataSet.GetDocumentId(), store.GetSensorId(), record.Clear())
             ? record->channel
             : std::numeric_limits<uint32_t>::max();
}

// The gates' columns in the order of their channels. One whose gate isn't there is known by what is
// computed from it.
SensorStores GatesOf(const StoreCollection& dataSet) {
  std::set<uint32_t> inputs;
  for (const auto& column : dataSet.GetQPGCalcColumns())
    for (const uint32_t input : column->GetGroup()->GetParams()->calcDependentGroups)
      inputs.insert(input);
  std::vector<std::pair<uint32_t, std::shared_ptr<SensorStore>>> byChannel;
  for (const auto& store : dataSet.GetDataStores<SensorStore>()) {
    if (!IsGate(store) && (store->GetSensor() || !inputs.contains(store->GetGroupId()))) continue;
    Log("***************** PHOTOGATE FOUND!!!");
    byChannel.emplace_back(ChannelOf(dataSet, *store), store);
  }
  std::ranges::stable_sort(byChannel, {}, [](const auto& entry) { return entry.first; });
  SensorStores gates;
  for (const auto& entry : byChannel) gates.push_back(entry.second);
  return gates;
}

std::vector<uint32_t> GroupIdsOf(const Stores& stores) {
  std::vector<uint32_t> ids;
  for (const auto& store : stores) ids.push_back(store->GetGroupId());
  return ids;
}

// Makes the columns of one sensor, or of the gates. Later ones can be computed from earlier ones.
class ColumnBuilder {
 public:
  // The sensor's column for a name, or null.
  using SensorLookup = std::function<std::shared_ptr<DataStore>(const std::string& name)>;

  ColumnBuilder(StoreCollection& dataSet, SensorLookup findSensor)
      : mDataSet(dataSet), mFindSensor(std::move(findSensor)) {}

  // Fills `config` as for a formula of the user's own. False when an input is missing.
  bool Describe(const CalcColumnInfo& info, CalcStoreConfig& config) const {
    for (const std::string& name : info.dependents) {
      config.dependencies.push_back(Resolve(name));
      if (!config.dependencies.back()) return false;
    }
    config.name = info.name;
    config.units = UnitOf(info, config.dependencies);
    config.id = info.id;
    config.scaleMode = info.scaleMode;
    config.expression = info.GetExpressionStr(GroupIdsOf(config.dependencies));
    config.plotted = info.plotted;
    config.metered = info.metered;
    config.precision = info.precision;
    config.range = info.range;
    config.SMAXY = info.SMAXY;
    config.replaceDependent = info.replaceDependent;
    return true;
  }

  // A column that the data set has from an earlier time is not made again. Null when it can't be
  // made.
  std::shared_ptr<DataStore> Build(const CalcColumnInfo& info, const CalcStoreConfig& config) {
    if (auto store = Find(info, config)) return store;
    return Keep(info, mDataSet.CreateCalcStore(config));
  }

  // The column if the data set has it: then later ones can be computed from it.
  std::shared_ptr<DataStore> Find(const CalcColumnInfo& info, const CalcStoreConfig& config) {
    return Keep(info, FindEqual(config));
  }

  bool HasBuilt(const std::shared_ptr<DataStore>& store) const {
    return std::ranges::find(mBuilt, store) != mBuilt.end();
  }

 private:
  std::shared_ptr<DataStore> Keep(const CalcColumnInfo& info, std::shared_ptr<DataStore> store) {
    if (!store) return nullptr;
    mBuilt.push_back(store);
    mStatedUnits[store.get()] = info.units;
    return store;
  }

  std::shared_ptr<DataStore> Resolve(const std::string& name) const {
    if (name == "TIME" || name == "c_TIME") return mDataSet.GetTimeStore();
    if (auto store = mFindSensor(name)) return store;
    const auto built = std::ranges::find(mBuilt, name, SensorMapIdOf);
    return built != mBuilt.end() ? *built : nullptr;
  }

  // A description states the unit for sensors in their base units and for times in seconds.
  std::string UnitOf(const CalcColumnInfo& info, const Stores& inputs) const {
    std::string unit = info.units;
    for (const auto& input : inputs) {
      const auto sensorStore = std::dynamic_pointer_cast<SensorStore>(input);
      const auto sensor = sensorStore ? sensorStore->GetSensor() : nullptr;
      if (const auto base = sensor ? sensor->GetBaseConversion() : nullptr) {
        unit = WithInputUnit(unit, base->GetUnits(), sensor->GetUnits());
      } else if (HasBuilt(input)) {
        unit = WithInputUnit(unit, mStatedUnits.at(input.get()), UnitShownBy(*input));
      }
    }
    const auto times = mDataSet.GetTimeStore();
    if (std::ranges::count(inputs, times) == 0) return unit;
    return WithTimeUnit(unit, TimeStore::UnitName(kQorUdmTimeUnitSeconds),
                        TimeStore::UnitName(times->GetTimeUnit()));
  }

  // The client, when it has parsed the formula, may have left only the inputs that this names.
  std::shared_ptr<DataStore> FindEqual(const CalcStoreConfig& config) const {
    const std::vector<uint32_t> inputs = GroupIdsOf(config.dependencies);
    const auto isEqual = [&](const std::vector<uint32_t>& present) {
      const auto isInput = [&](uint32_t id) { return std::ranges::count(inputs, id) > 0; };
      const auto isThere = [&](uint32_t id) {
        return std::ranges::count(present, id) > 0 ||
               !Contains(config.expression, '"' + std::to_string(id) + '"');
      };
      return std::ranges::all_of(present, isInput) && std::ranges::all_of(inputs, isThere);
    };
    for (const auto& store : mDataSet.GetDataStores<CalcStore>())
      if (store->GetGroup() && SensorMapIdOf(store) == config.id &&
          isEqual(store->GetGroup()->GetParams()->calcDependentGroups))
        return store;
    return nullptr;
  }

  StoreCollection& mDataSet;
  const SensorLookup mFindSensor;
  Stores mBuilt;
  std::map<const DataStore*, std::string> mStatedUnits;  // for each of them
};

void SetMissingConstants(CalcConstantStore& constants, const CalcStoreConfig& config) {
  for (const GateConstant& gate : kGateConstants) {
    double present;
    if (!Contains(config.expression, gate.name) ||
        constants.GetInternalConstant(gate.name, 0, 0, present))
      continue;
    if (gate.coefficient < config.coefficients.size()) {
      constants.SetInternalConstant(gate.name, 0, 0, config.coefficients[gate.coefficient]);
    } else {
      Log(LogLevel::kError, "cannot set variable '%s', not enough coeffs (%d needed)", gate.name,
          static_cast<int>(gate.coefficient) + 1);
    }
  }
}

// The gates' columns that use a measure, and those derived from them, take its unit of length and
// keep what follows it, such as "/s".
void SetUnitOfLength(DataWorld& world, const GateConstant& gate, const std::string& unit) {
  for (const auto& group : world.GetGroups().GetGroups()) {
    const auto params = group->GetParams();
    if (!IsGateColumn(params->sensorMapId)) continue;
    const std::string& formula = params->calcCustomEquation;
    const size_t per = std::min(params->units.find('/'), params->units.size());
    const bool isDerived = gate.subMode == PhotogateTimingParams::kMotion &&
                           per < params->units.size() &&
                           (Contains(formula, "firstDerivativeTimeShift") ||
                            Contains(formula, "secondDerivativeTimeShift"));
    if (isDerived || Contains(formula, gate.name))
      group->SetUnit(unit + params->units.substr(per), false, false);
  }
}

void UpdateGateMeasures(DataWorld& world, const PhotogateTimingParams& params) {
  for (const GateConstant& gate : kGateConstants) {
    if (gate.subMode != params.subMode) continue;
    world.GetConstants().SetInternalConstant(gate.name, 0, 0, params.*gate.measure);
    world.CheckCalcColumnsForConstant(gate.name);
    SetUnitOfLength(world, gate, (params.*gate.units).data());
  }
}

}  // namespace

// ---- sensors

std::shared_ptr<SensorStore> DataCollectionController::FindSensorStore(
    const std::string& key) const {
  if (const auto dataSet = GetStoreCollection())
    for (const auto& store : dataSet->GetDataStores<SensorStore>())
      if (store->GetSensor() && KeyOf(*store) == key) return store;
  return nullptr;
}

void DataCollectionController::CheckAutoCalcColumns(std::shared_ptr<TimeStore> timeStore) {
  const auto dataSet = GetStoreCollection();
  if (!dataSet || !timeStore) return;
  const SensorStores sensorStores = dataSet->GetDataStores<SensorStore>();
  if (!sensorStores.empty()) RefreshDigitalEventsState(GatesOf(*dataSet));
  for (const auto& store : sensorStores) AddAutoCalcColumns(*dataSet, store, timeStore);
}

void DataCollectionController::CheckAutoCalcColumns(std::shared_ptr<SensorStore> sensorStore,
                                                    std::shared_ptr<DataStore> newStore) {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return;
  RefreshDigitalEventsState(GatesOf(*dataSet));
  if (!sensorStore->GetSensor() || IsGate(sensorStore)) return;
  AddAutoCalcColumns(*dataSet, sensorStore, newStore);
  // Other sensors may have waited for this one. Nothing can wait for what they make now: a column
  // names sensors, and columns of its own sensor.
  for (const auto& other : dataSet->GetDataStores<SensorStore>())
    if (KeyOf(*other) != KeyOf(*sensorStore)) AddAutoCalcColumns(*dataSet, other, sensorStore);
}

// With `newStore`, only the columns that have waited for that one.
void DataCollectionController::AddAutoCalcColumns(StoreCollection& dataSet,
                                                  const std::shared_ptr<SensorStore>& sensorStore,
                                                  const std::shared_ptr<DataStore>& newStore) {
  const auto sensor = sensorStore->GetSensor();
  if (!sensor || IsGate(sensorStore)) return;
  ColumnBuilder builder(dataSet, [&](const std::string& key) {
    return key == sensor->GetInfo()->id ? sensorStore : FindSensorStore(key);
  });
  const auto isNew = [&](const auto& input) {
    return input == newStore || builder.HasBuilt(input);
  };
  for (const auto& info : sensor->GetCalcColumns()) {
    CalcStoreConfig config;
    if (builder.Describe(*info, config) &&
        (!newStore || std::ranges::any_of(config.dependencies, isNew))) {
      builder.Build(*info, config);
    } else {
      Log("Couldn't create calculated column: " + info->id + ", missing dependent column(s)");
    }
  }
}

// Whether a formula of the user's is computed from the column, also by way of automatic ones. It
// would go with it.
bool DataCollectionController::IsReadByUser(const std::shared_ptr<DataStore>& store) const {
  const auto dataSet = GetStoreCollection();
  const auto formulas = dataSet->GetDataStores<CalcStore>();
  Stores read{store};
  for (size_t n = 0; n < read.size(); ++n) {
    for (const auto& formula : formulas) {
      if (!formula->NeedsColumn(read[n]->GetColumnId())) continue;
      if (SensorMapIdOf(formula).empty()) return true;
      if (std::ranges::find(read, formula) == read.end()) read.push_back(formula);
    }
  }
  return false;
}

// Calculated columns follow. Nothing happens during a run, or once there are times.
void DataCollectionController::SetTimeUnit(StoreCollection& dataSet, QorUdmTimeUnit unit) {
  const auto times = dataSet.GetTimeStore();
  if (!times || mDataCollection.IsRunning()) return;
  const std::string before = TimeStore::UnitName(times->GetTimeUnit());
  if (times->SetUnitIfEmpty(unit))
    dataSet.OnStoreUnitChanged(times->GetColumnId(), before, TimeStore::UnitName(unit));
}

// ---- photogates

namespace {

using Infos = std::vector<std::shared_ptr<CalcColumnInfo>>;
using ColumnUse =
    std::function<void(ColumnBuilder&, const CalcColumnInfo& info, CalcStoreConfig& config)>;

// Hands on, one after the other, the columns whose inputs are all there. Each that names a gate
// takes the next one; a column between two gates takes both.
ColumnBuilder ForEachGateColumn(StoreCollection& dataSet, const SensorStores& gates,
                                const Infos& infos, const ColumnUse& use) {
  size_t nextGate = 0;
  const auto gate = [&](size_t index) { return gates[std::min(index, gates.size() - 1)]; };
  ColumnBuilder builder(dataSet, [&](const std::string& name) -> std::shared_ptr<DataStore> {
    return name == "QPG"     ? gate(nextGate)
           : name == "QPG_A" ? gate(0)
           : name == "QPG_B" ? gate(1)
                             : nullptr;
  });
  for (const auto& info : infos) {
    CalcStoreConfig config;
    const bool isComplete = builder.Describe(*info, config);
    nextGate += std::ranges::count(info->dependents, "QPG") > 0;
    if (!isComplete) continue;
    config.equationType = info->eqType;
    config.coefficients = info->coefficients;
    use(builder, *info, config);
  }
  return builder;
}

// Columns that are still asked for stay, with all that the user has made of them.
void FitGateColumns(StoreCollection& dataSet, CalcConstantStore& constants,
                    const SensorStores& gates, const Infos& infos) {
  const ColumnBuilder present = ForEachGateColumn(
      dataSet, gates, infos,
      [](auto& builder, const auto& info, const auto& config) { builder.Find(info, config); });
  for (const auto& store : dataSet.GetQPGCalcColumns())
    if (!present.HasBuilt(store)) dataSet.RemoveDataStore(store);

  ForEachGateColumn(dataSet, gates, infos, [&](auto& builder, const auto& info, auto& config) {
    SetMissingConstants(constants, config);
    const auto store = builder.Build(info, config);
    // Angles need another range than lengths.
    if (store && UnitShownBy(*store) != config.units)
      store->GetGroup()->SetRange(config.range, false, false);
  });
}

}  // namespace

// Also in an imported document. The columns may be empty while they wait for the client to parse
// their formulas.
bool DataCollectionController::HasGateData() const {
  const auto dataSet = GetStoreCollection();
  if (!dataSet) return false;
  std::set<uint32_t> measured;
  for (const auto& store : dataSet->GetDataStores<SensorStore>())
    if (GroupHasData(store)) measured.insert(store->GetGroupId());
  return std::ranges::any_of(dataSet->GetQPGCalcColumns(), [&](const auto& column) {
    return GroupHasData(column) ||
           std::ranges::any_of(column->GetGroup()->GetParams()->calcDependentGroups,
                               [&](uint32_t input) { return measured.contains(input); });
  });
}

bool DataCollectionController::MustKeepPhotogateColumns() const {
  return mDataCollection.IsRunning() || HasGateData();
}

void DataCollectionController::RemoveDigitalEventsCalcColumns() {
  const auto dataSet = GetStoreCollection();
  if (!dataSet || MustKeepPhotogateColumns()) return;
  // A start without the gate leaves its mode, too.
  const auto isRead = [this](const auto& store) { return IsReadByUser(store); };
  if (std::ranges::none_of(dataSet->GetQPGCalcColumns(), isRead)) dataSet->RemoveQPGCalcColumns();
}

void DataCollectionController::RefreshDigitalEventsState(const SensorStores& gates) {
  Log("****************************************");
  Log("***** REFRESH DIGITAL EVENTS STATE *****");
  Log("****************************************");
  Log("***: %d photogates found\n", static_cast<int>(gates.size()));
  DataWorld& world = mExperiment.GetDataWorld();
  const auto dataSet = world.GetLatestStoreCollection();
  PhotogateTimingParams params;
  if (!dataSet || !mDataCollection.GetModeParams(params)) return RemoveDigitalEventsCalcColumns();
  if (!MustKeepPhotogateColumns()) {
    Infos infos;
    photogate::GetCalcColumnInfo(static_cast<int>(gates.size()), params, infos);
    FitGateColumns(*dataSet, world.GetConstants(), gates, infos);
  }
  UpdateGateMeasures(world, params);
  FlushUpdateCaches();
}

}  // namespace qor
