/*
 * Joins the changed rows of one column and records, by column id, the columns that caused them.
 * Each added trigger also renews the single-trigger mark of the base class.
 */
#include "src/dataworld/StoreChanges.h"

#include "src/dataworld/CalcStore.h"
#include "src/host/Logger.h"

namespace qor {

void StoreChanges::AddTriggerStore(std::shared_ptr<DataStore> store) {
  const uint32_t columnId = store->GetColumnId();
  mTriggerStores[columnId] = std::move(store);
  // The id is passed on while there is one trigger, otherwise 0: column 7 gives 7, adding 7 again
  // keeps 7, adding 9 gives 0. Joins add their triggers through here, so they renew it too.
  SetOnlyTrigger(mTriggerStores.size() == 1 ? columnId : 0);
}

StoreChanges& StoreChanges::operator+=(const StoreChanges& other) {
  if (mStore->GetDocumentId() != other.mStore->GetDocumentId() ||
      mStore->GetColumnId() != other.mStore->GetColumnId()) {
    qor::Log(LogLevel::kWarning, "Attempting to join cell chages for different columns (%u x %u)",
             mStore->GetColumnId(), other.mStore->GetColumnId());
    return *this;
  }
  *this << other;
  for (const auto& entry : other.mTriggerStores) AddTriggerStore(entry.second);
  return *this;
}

void StoreChanges::Log() const {
  if (const auto calculated = std::dynamic_pointer_cast<CalcStore>(mStore))
    qor::Log("    equation %u", calculated->GetEquationType());
  for (const auto& entry : mTriggerStores) qor::Log("      trigger col %u", entry.first);
  qor::Log("    CalcCellChanges:");
  for (const auto& [first, last] : GetBlocks()) qor::Log("      rows <%lu,%lu>", first, last);
}

}  // namespace qor
