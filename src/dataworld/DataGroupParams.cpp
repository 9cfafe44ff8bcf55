/*
 * Supplies the parameters that a new group starts from, chosen by the kind of its columns and, for
 * some kinds, by the session. The structs only switch on flags in their constructors and add no
 * members, so copying one through the returned base reference loses nothing. The objects are built
 * on the first call and shared by all callers.
 */
#include "src/dataworld/DataGroupParams.h"

namespace qor {
namespace {

struct TimeDataGroupParams : DataGroupParams {
  TimeDataGroupParams() { base = plotted = true; }
};
struct SensorDataGroupParams : DataGroupParams {
  SensorDataGroupParams() { metered = plotted = true; }
};
struct CalcDataGroupParams : DataGroupParams {
  CalcDataGroupParams() { plotted = deletable = calcUserEditable = true; }
};
struct ManualDataGroupParams : DataGroupParams {
  ManualDataGroupParams() { editable = plotted = precision.automatic = true; }
};
struct DataRelayGroupParams : DataGroupParams {
  DataRelayGroupParams() { plotted = true; }
};
using EventDataGroupParams = ManualDataGroupParams;
using WavelengthDataGroupParams = TimeDataGroupParams;

}  // namespace

const DataGroupParams& DefaultDataGroupParams(QorUdmSessionType session, StoreType type) {
  static const TimeDataGroupParams timeParams;
  static const SensorDataGroupParams sensorParams;
  static const CalcDataGroupParams calcParams;
  static const ManualDataGroupParams manualParams;
  static const DataRelayGroupParams dataRelayParams;
  static const EventDataGroupParams eventParams;
  static const WavelengthDataGroupParams wavelengthParams;

  switch (type) {
    case StoreType::kTime:
    case StoreType::kOffsetTime:
      return timeParams;
    case StoreType::kSensor:
      return sensorParams;
    case StoreType::kCalc:
      return calcParams;
    case StoreType::kEvent:
      return eventParams;
    case StoreType::kWavelength:
      return wavelengthParams;
    default:
      // Only kinds without a case of their own depend on the session: kManual gets parameters that
      // aren't editable in a data sharing session, and editable ones elsewhere.
      if (session == kQorUdmSessionDataSharing) return dataRelayParams;
      return manualParams;
  }
}

}  // namespace qor
