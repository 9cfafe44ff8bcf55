/*
 * Converts the appearances of one object on its graphs between the library's counted array and the
 * client's list. Each direction has a helper for a single entry and a public method for the list
 * around it. Reading gathers the entries in a vector and touches the record afterwards, so that a
 * bad entry can't leave a half-read list behind.
 */
#include "src/experiment/UdmMultiGraph.h"

#include <span>
#include <vector>

#include "src/experiment/DHelper.h"
#include "src/host/Logger.h"
#include "src/host/UdmRecord.h"

namespace qor {
namespace {

constexpr char kListKey[] = "appearanceInfo";

// A value that DHelper refuses throws DHelper::Error, which ends the reading of the whole list.
_QorUdmMultiGraphAppearance ReadAppearance(const pp::Var& value) {
  const DHelper values(value);
  _QorUdmMultiGraphAppearance appearance;
  appearance.graph_id = static_cast<uint32_t>(values.GetInt("graphId", true));
  appearance.is_shown = values.GetBoolean("isShown", true);
  appearance.is_collapsed = values.GetBoolean("isCollapsed", true);
  const DHelper position(values.GetDictionary("position", true));
  appearance.x = position.GetDouble("x", true);
  appearance.y = position.GetDouble("y", true);
  return appearance;
}

pp::VarDictionary WriteAppearance(const _QorUdmMultiGraphAppearance& appearance) {
  pp::VarDictionary position;
  position.Set("x", appearance.x);
  position.Set("y", appearance.y);
  pp::VarDictionary dictionary;
  dictionary.Set("graphId", static_cast<int32_t>(appearance.graph_id));
  dictionary.Set("isShown", appearance.is_shown);
  dictionary.Set("isCollapsed", appearance.is_collapsed);
  dictionary.Set("position", position);
  return dictionary;
}

}  // namespace

pp::VarDictionary UdmMultiGraph::ConvertFromStruct(uint32_t count,
                                                   const _QorUdmMultiGraphAppearance* list) {
  pp::VarArray array;
  for (const auto& appearance : std::span(list, count)) array.Append(WriteAppearance(appearance));
  pp::VarDictionary dictionary;
  dictionary.Set(kListKey, array);
  return dictionary;
}

bool UdmMultiGraph::ConvertFromDictionary(const pp::Var& value, uint32_t& count,
                                          const _QorUdmMultiGraphAppearance*& list) {
  const pp::Var entry = pp::VarDictionary(value).Get(kListKey);
  if (!entry.is_array()) return false;
  const pp::VarArray array(entry);
  std::vector<_QorUdmMultiGraphAppearance> appearances;
  bool areRead = true;
  try {
    for (uint32_t i = 0; i < array.GetLength(); ++i)
      appearances.push_back(ReadAppearance(array.Get(i)));
  } catch (const DHelper::Error& error) {
    Log(LogLevel::kError, "Got error: %s", error.Description().c_str());
    // One bad entry discards all: if the third of three fails, the two already read go as well,
    // and the record ends up with a count of 0.
    appearances.clear();
    areRead = false;
  }
  // Runs after a failure too, to replace the old list. The count comes from the same vector, as
  // ConvertFromStruct() walks the list by it.
  SetUdmArray(list, std::span<const _QorUdmMultiGraphAppearance>(appearances));
  count = static_cast<uint32_t>(appearances.size());
  return areRead;
}

}  // namespace qor
