// The methods that collect: here, on devices that log on their own, and with instruments.

#include <cmath>
#include <string>
#include <type_traits>
#include <variant>

#include "Node/Method.h"
#include "Node/Module_Instance.h"
#include "src/collection/DataCollectionController.h"
#include "src/collection/DeviceManager.h"
#include "src/dataworld/DataWorld.h"
#include "src/dataworld/StoreCollection.h"
#include "src/devices/Device.h"
#include "src/devices/InstrumentProfile.h"
#include "src/experiment/Experiment.h"
#include "src/experiment/Udm.h"
#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace remote {
namespace {

using qor::CollectionMode;
using qor::Log;

// ---- settings

struct Settings {
  // As the client sent it. The log line needs it, because the mode can be a fallback for a name
  // that isn't known.
  std::string name;
  CollectionMode mode;
  // Nothing for the modes without parameters.
  std::variant<std::monostate, qor::TimeGraphParams, qor::EventsModeParams, qor::DropCountingParams,
               qor::PhotogateTimingParams>
      params;
};

// The mode comes first, since it decides which record "params" is read as. The record's type then
// travels in the variant, and SetSettings picks its call by that type without looking at the mode
// again.
Settings ReadSettings(const pp::VarDictionary& request) {
  const std::string name = Text("mode")(request);
  // Called for its check alone, the result is dropped. It runs for every mode, also for those that
  // read nothing from "params".
  Dictionary("params")(request);
  const CollectionMode mode = qor::CollectionModeFromString(name);
  // The reader's return type selects the alternative of the variant, so each case below only names
  // its record.
  const auto with = [&](const auto& reader) { return Settings{name, mode, reader(request)}; };
  switch (mode) {
    // An unknown name can arrive here as kTimeBased. Turning the mode back into its name tells the
    // two apart: if the names differ, default parameters are used and those of the request are
    // left unread.
    case CollectionMode::kTimeBased:
      // A name that there isn't says nothing about what its parameters mean.
      if (name != qor::CollectionModeToString(mode))
        return Settings{name, mode, qor::TimeGraphParams()};
      return with(Record<qor::TimeGraphParams>("params"));
    case CollectionMode::kEventsWithEntry:
    case CollectionMode::kSelectedEvents:
      return with(Record<qor::EventsModeParams>("params"));
    case CollectionMode::kDropCounting:
      return with(Record<qor::DropCountingParams>("params"));
    case CollectionMode::kPhotogateTiming:
      return with(Record<qor::PhotogateTimingParams>("params"));
    default:
      // The empty braces give the variant's first alternative, std::monostate, which SetSettings
      // takes as "no parameters".
      return Settings{name, mode, {}};
  }
}

pp::Var SetSettings(const InExperiment& in, const Settings& settings) {
  Log("DataCollection: mode: " + settings.name);
  qor::DataCollectionController& controller = in.Controller();
  // Called by std::visit with whichever alternative is held. The branch is chosen at compile time,
  // because SetModeAndParams can't be called with a std::monostate.
  const auto set = [&]<class Params>(const Params& params) {
    if constexpr (std::is_same_v<Params, std::monostate>) {
      // SetCollectionMode takes only the mode here, and SettingsChanged has to be called
      // separately. This path reports no failure.
      controller.SetCollectionMode(settings.mode);
      controller.SettingsChanged();
      return true;
    } else {
      return controller.SetModeAndParams(settings.mode, params);
    }
  };
  return DoneOr(std::visit(set, settings.params), "Could not set collection parameters.");
}

pp::Var EnableDataMarks(const InExperiment& in, const pp::Var& enabled) {
  // The table lets a missing value through as an undefined one, so that it ends here and is
  // answered with this method's own text.
  if (!enabled.is_bool())
    return Module_Instance::ErrorVar(
        "Could not set datamarks enabled: missing `dataMarksEnabled` boolean value.");
  return DoneOr(in.udm.SetDataMarksEnabled(enabled.AsBool()),
                "Could not set datamarks enabled. Something is wrong and sad.");
}

double ReadFactor(const pp::VarDictionary& params) {
  // The comparison is also false for NaN, which is therefore refused together with 0 and negative
  // numbers. A factor below 1, such as 0.5, passes.
  if (const double factor = params.Get("factor").AsDouble(); factor > 0) return factor;
  throw RefusedParameters("extend-collection-duration: factor must be > 0.");
}

pp::Var Extend(const InExperiment& in, double factor) {
  return DoneOr(in.Controller().ExtendCollectionDuration(factor),
                "Could not extend collection duration");
}

// ---- runs

// Behind an error that the user can do something about.
constexpr char kRunInTheWay[] = " A device holds a logged run: retrieve or delete it first.";

// Does the work when no stopped run goes on: a device that records a fast one hands over first what
// it has.
void GuardAfterRun(const Reply& reply, const InExperiment& in, const std::function<void()>& work) {
  // Holds the experiment itself and not the context, because the question may be asked after this
  // call has returned. An experiment without a controller has no run to wait for and counts as
  // over.
  const auto isOver = [experiment = in.experiment] {
    const auto controller = experiment->GetController();
    return !controller || !controller->GetDataCollection().IsEnding();
  };
  GuardWhen(reply, isOver, work);
}

void Start(const Reply& reply, const InExperiment& in, const pp::VarDictionary&) {
  Log("Starting Measurements...");
  GuardAfterRun(reply, in, [reply, experiment = in.experiment] {
    // Makes a context of its own: the work may run after Start has returned, when the reference
    // passed to it is no longer valid.
    const InExperiment in(experiment);
    if (in.Controller().StartCollection()) return reply(pp::Var::kNull);
    std::string error = "Could not start collection.";
    // Asked only after a failed start, so the advice appears just when a logged run is there to be
    // retrieved or deleted.
    if (in.Controller().HasLoggedRunInTheWay()) error += kRunInTheWay;
    reply(Module_Instance::ErrorVar(error));
  });
}

void Stop(const Reply& reply, const InExperiment& in, const pp::VarDictionary&) {
  Log("Stopping Measurements...");
  // Must come before the guard. Only a run that has been told to stop can be ending, and it is
  // this state that holds back the answer until the last data is in.
  in.Controller().StopCollection();
  GuardAfterRun(reply, in, [reply, experiment = in.experiment] {
    // Formulas lag behind their inputs. With the answer the client has the run's final table.
    const InExperiment in(experiment);
    // The order counts: calculations first, then the rows, then the reply. Flushing earlier would
    // leave out results that were still being computed.
    in.dataWorld.FinishCalculations();
    // Without a controller there is nothing to flush, and the stop is still answered as done.
    if (in.controller) in.controller->FlushRows();
    reply(pp::Var::kNull);
  });
}

// On the host's thread: the moment that the user means must not wait for the loop.
bool KeepEvent(RPCMessageServer& server, const pp::VarDictionary& params, int64_t id,
               std::shared_ptr<qor::Experiment> experiment) {
  // All three values are read before anything is kept, so a refused parameter leaves no event
  // behind.
  const double timestamp = Number("timestamp")(params);
  const int accumulate = Integer("accumulate", Strength::kNumbers)(params);
  const bool average = Boolean("average")(params);
  // A plain cast of a double that doesn't fit into uint64_t, such as a negative one, is undefined
  // behaviour, hence SaturateCast. Without a controller nothing is kept, and the answer is the
  // same null.
  if (const auto controller = experiment->GetController())
    controller->KeepValues(qor::SaturateCast<uint64_t>(timestamp), {accumulate, average});
  server.SendResponse(id, pp::Var::kNull);
  return true;
}

void CancelKeep(const InExperiment& in) {
  in.Controller().CancelKeep();
}

// Turns [[12, 3.5], [13, null]] into the pairs (12, 3.5) and (13, NaN). The first number is a
// column's id here, while ReadUpdate in the column methods fills the same type with rows.
qor::DataWorld::RowValues ReadReadings(const pp::VarDictionary& params) {
  const pp::VarArray readings = Array("readings")(params);
  qor::DataWorld::RowValues values;
  for (const pp::Var& reading : readings.Elements()) {
    if (!reading.is_array())
      throw RefusedParameters("\"readings\" must be pairs of a column's id and a number");
    const pp::VarArray pair(reading);
    const pp::Var value = pair.Get(1);
    // A sensor out of range had none, which is not 0.
    values.emplace_back(pair.Get(0).AsInt(), value.is_number() ? value.AsDouble() : std::nan(""));
  }
  return values;
}

pp::Var AddEvent(const InExperiment& in, int columnId, const pp::Var& entry,
                 const qor::DataWorld::RowValues& readings) {
  qor::DataCollectionController& controller = in.Controller();
  // The column has to take texts before one is appended. If the change fails, the method ends with
  // nothing added.
  if (entry.is_string() && !in.dataWorld.ChangeColumnDataType(columnId, kQorUdmDataText))
    return Module_Instance::ErrorVar(
        "The call to automatically select 'text/categorical' column data type failed.");
  // A null entry selects the overload without an entry, which gets only the readings.
  const bool isAdded = entry.is_null() ? in.dataWorld.AppendEventData(columnId, readings)
                                       : in.dataWorld.AppendEventData(columnId, entry, readings);
  // Flushed before the result is returned, and only when there is a new row to send.
  if (isAdded) controller.FlushDirtyRows();
  return DoneOr(isAdded, "Failed to add event data.");
}

// ---- logging on devices

pp::Var PrepareLogging(const InExperiment& in, const qor::TimeGraphParams& config, int deviceId) {
  if (in.Controller().PrepareRemoteLogging(config, deviceId)) return pp::Var::kNull;
  std::string error = "Failed to prepare remote logging.";
  // The device is looked up only after the failure, to find out whether a logged run is the likely
  // reason. An id without a device leaves the plain error text.
  const auto device = qor::DeviceManager::Instance()->GetDeviceForId(deviceId);
  if (device && (device->IsReservedForLoggedRun() || device->IsOfflineRunInTheWay()))
    error += kRunInTheWay;
  return Module_Instance::ErrorVar(error);
}

pp::Var Retrieve(const InExperiment& in, int deviceId, int runNumber, bool deleteAfterwards) {
  if (!in.Controller().RetrieveRemoteData(deviceId, runNumber, deleteAfterwards))
    return Module_Instance::ErrorVar("DataCollectionController::RetrieveRemoteData() failed.");
  pp::VarArray filled;
  // A retrieval that brought no data is not an error: the client then gets an empty list of ids.
  if (const auto dataSet = in.Controller().GetStoreCollection(); dataSet && dataSet->HasData())
    filled.Append(static_cast<int32_t>(dataSet->GetId()));
  pp::VarDictionary result;
  result.Set("newDataSetIDs", filled);
  return result;
}

pp::Var DeleteLog(const InExperiment& in, int deviceId) {
  return DoneOr(in.Controller().DeleteRemoteData(deviceId), "Failed to delete remote data.");
}

void Detach(const Reply& reply, const InExperiment& in, const pp::VarDictionary&) {
  // The answer is left to the callback, which the controller calls with the outcome. Nothing is
  // replied here.
  in.Controller().DetachRemoteDevices(ReplyDoneOr(reply, "Failed to detach remote devices."));
}

// ---- instruments

pp::Var SetHeatProfile(const InExperiment& in, int deviceId, const qor::GCHeatProfile& profile) {
  return DoneOr(in.Controller().SetGCHeatProfile(deviceId, profile),
                "Could not set GC heat profile.");
}

pp::Var ClearHeatProfile(const InExperiment& in, int deviceId) {
  return DoneOr(in.Controller().ClearGCHeatProfile(deviceId), "Could not clear GC temp profile.");
}

pp::Var CheckOven(const InExperiment& in, int deviceId) {
  bool ready = false;
  double temperature = 0;
  double pressure = 0;
  // The three variables are filled by the call and count only when it returns true. After a
  // failure the error is sent instead of their starting values.
  if (!in.Controller().IsGCReadyToCollect(deviceId, ready, temperature, pressure))
    return Module_Instance::ErrorVar("Failed to check GC temp profile.");
  pp::VarDictionary result;
  result.Set("ready", ready);
  result.Set("currentTemp", temperature);
  result.Set("currentPressure", pressure);
  return result;
}

// Runs while the parameters are being read, so a profile that can't be parsed is refused before
// SetVoltammetryProfile is called. The parser's own exception is translated, because
// RefusedParameters is what the readers here throw.
qor::CVSProfile ReadVoltammetryProfile(const pp::VarDictionary& params) {
  try {
    return qor::CVSProfile(params.Get("profile"));
  } catch (qor::CVSError) {
    throw RefusedParameters("*** Got error parsing CVS profile.");
  }
}

pp::Var SetVoltammetryProfile(const InExperiment& in, int deviceId,
                              const qor::CVSProfile& profile) {
  return DoneOr(in.Controller().SetCVSProfile(deviceId, profile), "Could not set CVS profile.");
}

pp::Var SetElectrodeType(const InExperiment& in, int deviceId, const std::string& type) {
  return DoneOr(in.Controller().SetCVSElectrodeType(deviceId, type),
                "Could not set CVS electrode type.");
}

pp::Var GetProfiles(const InExperiment& in, int deviceId) {
  pp::VarDictionary profiles;
  // The dictionary is filled in place and returned as the call leaves it. A request without
  // "deviceId" arrives here as -1.
  in.Controller().GetInstrumentProfiles(deviceId, profiles);
  return profiles;
}

// A row holds the method's name, what happens before "init", the readers and the function. The
// readers' results become the function's arguments after the context, matched by position, so a
// changed signature needs the same change in Takes. For "retrieve-logged-data" these are the
// device, the run's number and the flag for deleting.
Methods DataCollectionMethods() {
  constexpr BeforeInit kFails = BeforeInit::kFails;
  constexpr BeforeInit kWorks = BeforeInit::kWorks;
  constexpr Strength kAnything = Strength::kAnything;
  // Shared by the rows that act on one device, each with its own log line, and demands an id of at
  // least 0. "get-instrument-profiles" reads its id without it, as it uses -1 for a missing one.
  const auto deviceId = [](const char* logLine) {
    return Logged(logLine, Integer("deviceId").AtLeast(0));
  };
  return {
      {"set-collection-params", kFails, Takes(Logged("RPC: set-collection-params", ReadSettings)),
       SetSettings},
      {"keep-cancel", kFails, Takes(), CancelKeep},
      {"start-measurements", kFails,
       Takes(Logged("DataCollection: start-measurements", Everything)), Start},
      {"stop-measurements", kFails, Takes(Logged("DataCollection: stop-measurements", Everything)),
       Stop},
      {"add-event-data", kFails, Takes(Integer("id", kAnything), Any("value"), ReadReadings),
       AddEvent},
      {"set-datamarks-enabled", kWorks, Takes(Any("dataMarksEnabled").Or({})), EnableDataMarks},
      {"extend-collection-duration", kWorks, Takes(ReadFactor), Extend},

      {"prepare-remote-logging", kWorks,
       Takes(Logged("DataCollection: Received prepare-remote-logging!",
                    Record<qor::TimeGraphParams>("config")),
             Integer("deviceId", kAnything)),
       PrepareLogging},
      {"retrieve-logged-data", kWorks,
       Takes(deviceId("Called: retrieve-logged-data. Will fetch data from device."),
             Integer("runNumber"), Boolean("deleteDataAfterRetrieval").Or(false)),
       Retrieve},
      {"delete-logged-data", kWorks,
       Takes(deviceId("Called: delete-logged-data. Will delete remote data stored on the device.")),
       DeleteLog},
      {"detach-remote-devices", kWorks, Takes(Logged("RPC: detach-remote-devices.", Everything)),
       Detach},

      {"set-gc-temp-profile", kWorks,
       Takes(deviceId("Called: set-gc-temp-profile"), Record<qor::GCHeatProfile>("profile")),
       SetHeatProfile},
      {"clear-gc-temp-profile", kWorks, Takes(deviceId("Called: clear-gc-temp-profile")),
       ClearHeatProfile},
      {"check-gc-temp-profile-ready", kWorks,
       Takes(deviceId("Called: check-gc-temp-profile-ready")), CheckOven},
      {"set-cvs-profile", kWorks,
       Takes(deviceId("Called: set-cvs-profile"), ReadVoltammetryProfile), SetVoltammetryProfile},
      {"set-cvs-electrode-type", kWorks,
       Takes(deviceId("Called: set-cvs-electrode-type"), Text("electrodeType")), SetElectrodeType},
      {"get-instrument-profiles", kWorks, Takes(Integer("deviceId").Or(-1)), GetProfiles},
  };
}

}  // namespace
}  // namespace remote

void Module_Instance::InitDataCollectionMethods(RPCMessageServer& server) {
  AddMethods(server, remote::DataCollectionMethods());
  // Stands outside the table because KeepEvent takes the server and replies through it directly,
  // instead of returning a result to be sent from the loop.
  server.AddMethod("keep-event", remote::KeepEvent);
}
