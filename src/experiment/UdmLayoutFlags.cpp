/*
 * Carries the pane flags of a page between the library's record and the client's dictionary, with
 * one table of keys and members that both directions walk, so a new pane needs just a row.
 */
#include "src/experiment/UdmLayoutFlags.h"

#include "src/host/Logger.h"

namespace qor {
namespace {

constexpr struct {
  const char* key;
  bool _QorUdmLayoutFlags::*flag;
} kPanes[] = {
    {"graph_1", &_QorUdmLayoutFlags::graph1}, {"graph_2", &_QorUdmLayoutFlags::graph2},
    {"graph_3", &_QorUdmLayoutFlags::graph3}, {"table", &_QorUdmLayoutFlags::table},
    {"meter", &_QorUdmLayoutFlags::meter},    {"notes", &_QorUdmLayoutFlags::notes},
    {"video", &_QorUdmLayoutFlags::video},    {"configurator", &_QorUdmLayoutFlags::configurator},
};

}  // namespace

bool UdmLayoutFlags::Import(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  for (const auto& pane : kPanes) {
    const pp::Var flag = dictionary.Get(pane.key);
    if (!flag.is_bool()) {
      Log(LogLevel::kError, "Missing key %s for bool value in layout flags dictionary.", pane.key);
      return false;
    }
    // Each flag is taken over as soon as it is read. When "meter" is missing, the three graphs and
    // the table have already changed by the time this returns false.
    this->*pane.flag = flag.AsBool();
  }
  return true;
}

pp::VarDictionary UdmLayoutFlags::Export() const {
  pp::VarDictionary dictionary;
  for (const auto& pane : kPanes) dictionary.Set(pane.key, this->*pane.flag);
  return dictionary;
}

}  // namespace qor
