// Apart from the rest, so that formulas over plain numbers can be linked without the data model.
#include "src/calc/CalcCellChanges.h"
#include "src/dataworld/CalcStore.h"
#include "src/host/Logger.h"

namespace qor {

void CalcCellChanges::Log() const {
  Logger& logger = Logger::Instance();
  if (const auto calculated = std::dynamic_pointer_cast<CalcStore>(mStore))
    logger.Log("NM", LogLevel::kDebug, "    equation %u", calculated->GetEquationType());
  for (const auto& entry : mTriggerStores)
    logger.Log("NM", LogLevel::kDebug, "      trigger col %u", entry.first);
  logger.Log("NM", LogLevel::kDebug, "    CalcCellChanges:");
  for (const auto& [first, last] : mBlocks)
    logger.Log("NM", LogLevel::kDebug, "      rows <%lu,%lu>", first, last);
}

}  // namespace qor
