#include "src/adapters/DeviceInterfaceRQ7IO.h"
#include "src/adapters/DeviceRQ7IO.h"
#include "src/host/FeatureFlags.h"

namespace qor {
namespace {

using Finite = FiniteCollectionStatus;
using RQ7IO_wire::BytesOf;

constexpr int kRemoteRunWaitMs = 60000;

constexpr struct {
  RQ7IOFiniteStatus::State state;
  Finite status;
} kStatusOfState[] = {
    {RQ7IOFiniteStatus::kIdle, Finite::FINITE_IDLE},
    {RQ7IOFiniteStatus::kArmed, Finite::FINITE_PREPARED},
    {RQ7IOFiniteStatus::kCollecting, Finite::FINITE_COLLECTING},
    {RQ7IOFiniteStatus::kDataAvailable, Finite::FINITE_DATA_AVAILABLE},
    {RQ7IOFiniteStatus::kArming, Finite::FINITE_COLLECTING},
};

}  // namespace

bool DeviceInterfaceRQ7IO::ReadFiniteState(DeviceRQ7IO& device) {
  device.EndRemoteFiniteCollection();
  RQ7IOFiniteStatus status;
  if (!device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, {}, BytesOf(status))) return true;
  device.CacheFiniteStatus(status);
  if (status.measurements != 0) {
    TraceLog("\n\nDEVICE HAS %d LOGGED MEASUREMENTS!!!!\n\n", status.measurements.Get());
  }
  if (!FeatureFlags::Instance()->IsFeatureEnabled("ff-enable-logging")) return true;

  if (status.state == RQ7IOFiniteStatus::kCollectingRemotely) {
    TraceLog("RQ7IO Connect -- device is currently collecting remote data. We will wait a minute.");
    const auto isStillRunning = [&](const RQ7IOFiniteStatus& latest) {
      status = latest;
      return status.state != RQ7IOFiniteStatus::kArmed &&
             status.state != RQ7IOFiniteStatus::kDataAvailable;
    };
    if (BusyWait<RQ7IOFiniteStatus>(device, RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS,
                                    kRemoteRunWaitMs, isStillRunning) != 0) {
      return false;
    }
    device.CacheFiniteStatus(status);
  }
  for (const auto& row : kStatusOfState) {
    if (row.state == status.state) device.UpdateFiniteCollectionStatus(row.status);
  }
  return true;
}

bool DeviceInterfaceRQ7IO::ClearFiniteCollection(Device& anyDevice) {
  DeviceRQ7IO* const device = DeviceRQ7IO::IfOpen(anyDevice);
  if (!device) return false;
  const Finite status = device->GetFiniteCollectionStatus();
  if (status == Finite::FINITE_UNSUPPORTED || status == Finite::FINITE_IDLE ||
      status == Finite::FINITE_REMOTE_LOGGING) {
    return true;
  }
  TraceLog(
      "DeviceInterfaceRQ7IO::ClearFiniteCollection() -- issuing "
      "RQ7IO_CMD_ID_CLEAR_FINITE_COLLECTION_PARAMS command.");
  if (!device->Ask(RQ7IO_CMD_ID_CLEAR_FINITE_COLLECTION_PARAMS)) {
    TraceLog("*** Unable to clear FINITE COLLECTION PARAMS. I am disappoint.");
    return false;
  }
  device->ResetLoggedMeasurementCount();
  device->UpdateFiniteCollectionStatus(Finite::FINITE_IDLE);  // or reads would wait for that run
  return true;
}

bool DeviceInterfaceRQ7IO::FetchFiniteRunIfComplete(DeviceRQ7IO& device) {
  RQ7IOFiniteStatus status;
  if (!device.Ask(RQ7IO_CMD_ID_GET_FINITE_COLLECTION_STATUS, {}, BytesOf(status))) return true;
  if (status.state != RQ7IOFiniteStatus::kCollectingRemotely &&
      status.state != RQ7IOFiniteStatus::kDataAvailable) {
    return false;
  }
  const RQ7IORetrieval all;
  if (!device.Ask(RQ7IO_CMD_ID_START_FINITE_COLLECTION_RETRIEVAL, BytesOf(all))) return false;
  device.UpdateFiniteCollectionStatus(Finite::FINITE_RETRIEVING);
  return true;
}

}  // namespace qor
