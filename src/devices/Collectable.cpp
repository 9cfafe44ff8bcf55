/*
 * Guards the status of finite and of offline collections. Each status is first settled by an
 * Enable call, and from then on the Update calls let it move only along the tables below. A
 * refused move is logged and changes nothing. A successful one that ends in the idle or not-set-up
 * status also clears the caches, and an offline move then has the host update the device.
 */
#include "src/devices/Collectable.h"

#include <algorithm>

#include "src/devices/Contained.h"
#include "src/devices/DeviceHost.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using enum FiniteCollectionStatus;
using enum OfflineLoggingStatus;

template <class... Status>
constexpr uint32_t AnyOf(Status... statuses) {
  // Sets one bit per status: values 1 and 3 give 0b1010. Values must therefore stay below 32.
  return ((1u << static_cast<uint32_t>(statuses)) | ...);
}

template <class Status>
struct Moves {
  Status from;
  uint32_t to;
};

// Rows name the status left and those it may go to. A status without a row, such as
// FINITE_REMOTE_LOGGING, can't be left through this table. No row lists itself, so repeating a
// status is refused.
constexpr Moves<FiniteCollectionStatus> kFiniteMoves[] = {
    {FINITE_IDLE, AnyOf(FINITE_PREPARED, FINITE_RETRIEVING, FINITE_DATA_AVAILABLE)},
    {FINITE_PREPARED, AnyOf(FINITE_IDLE, FINITE_COLLECTING, FINITE_RETRIEVING)},
    {FINITE_COLLECTING, AnyOf(FINITE_IDLE, FINITE_RETRIEVING, FINITE_REMOTE_LOGGING)},
    {FINITE_RETRIEVING, AnyOf(FINITE_IDLE, FINITE_PREPARED, FINITE_DATA_AVAILABLE)},
    {FINITE_DATA_AVAILABLE,
     AnyOf(FINITE_IDLE, FINITE_PREPARED, FINITE_RETRIEVING, FINITE_REMOTE_LOGGING)},
};

// Here rows do list themselves: asking for NOT_SETUP again succeeds, and clears the caches again.
constexpr Moves<OfflineLoggingStatus> kOfflineMoves[] = {
    {NOT_SETUP, AnyOf(NOT_SETUP, READY, WAITING, COMPLETED)},
    {READY, AnyOf(NOT_SETUP, READY, WAITING)},
    {WAITING, AnyOf(NOT_SETUP, WAITING, COMPLETED, AWAITING_DEPLOYMENT)},
    {COMPLETED, AnyOf(NOT_SETUP, READY, COMPLETED, AWAITING_DEPLOYMENT)},
};

// Checks and moves in one step. `from` receives the status against which the move was judged.
template <class Status, size_t N>
bool Move(std::atomic<Status>& status, const Moves<Status> (&table)[N], Status to, Status& from) {
  const auto allows = [&](const Moves<Status>& moves) {
    // The range is tested before AnyOf, because shifting by 32 or more is undefined.
    return moves.from == from && static_cast<uint32_t>(to) < 32 && (moves.to & AnyOf(to));
  };
  from = status;
  // When the exchange fails, `from` takes the present status, and `allows` sees it by reference,
  // so the move is judged afresh. From FINITE_COLLECTING to FINITE_PREPARED no row fits, and the
  // loop ends.
  while (std::ranges::any_of(table, allows))
    if (status.compare_exchange_weak(from, to)) return true;
  return false;
}

}  // namespace

bool FiniteCollectable::EnableFiniteCollections(bool supported) {
  auto unknown = FINITE_UNINITIALIZED;
  // Works once: after the first call the status is no longer uninitialized, and later calls return
  // false. The strong form is needed as there is no loop to retry a spurious failure.
  return mFiniteCollectionStatus.compare_exchange_strong(
      unknown, supported ? FINITE_IDLE : FINITE_UNSUPPORTED);
}

bool FiniteCollectable::UpdateFiniteCollectionStatus(FiniteCollectionStatus to) {
  FiniteCollectionStatus from;
  if (!Move(mFiniteCollectionStatus, kFiniteMoves, to, from)) {
    Log("\n\t***\n\t*** Illegal state transition ignored for now: from = 0x%x, to = 0x%x\n\t***",
        static_cast<unsigned>(from), static_cast<unsigned>(to));
    return false;
  }
  Log("FINITE STATUS CHANGED FROM 0x%x to 0x%x", static_cast<unsigned>(from),
      static_cast<unsigned>(to));
  // Reads the status again instead of trusting `to`, as another thread may have moved it on
  // meanwhile.
  if (mFiniteCollectionStatus == FINITE_IDLE) ClearFiniteCaches();
  return true;
}

bool OfflineCollectable::EnableOfflineCollections(bool supported) {
  auto unknown = NOT_INITIALIZED;
  return mOfflineLoggingStatus.compare_exchange_strong(unknown,
                                                       supported ? NOT_SETUP : NOT_SUPPORTED);
}

bool OfflineCollectable::UpdateOfflineCollectionStatus(std::shared_ptr<Device> device,
                                                       OfflineLoggingStatus to) {
  OfflineLoggingStatus from;
  if (!Move(mOfflineLoggingStatus, kOfflineMoves, to, from)) {
    Log("Illegal offline state transition from = 0x%x, to = 0x%x\n\t***",
        static_cast<unsigned>(from), static_cast<unsigned>(to));
    return false;
  }
  // Asks first, so that the text isn't put together for nothing.
  if (WouldLog()) Log("OFFLINE STATUS CHANGED FROM " + toString(from) + " to " + toString(to));
  if (mOfflineLoggingStatus == NOT_SETUP) ClearOfflineCaches();
  // Comes last, so the host is called with the new status set and the caches already cleared.
  // Without a device this is skipped, and the move still counts.
  if (device) Contained(__func__, [&] { DeviceHost::Get()->UpdateDevice(device); });
  return true;
}

}  // namespace qor
