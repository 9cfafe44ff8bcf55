/*
 * Finds the class that handles a kind of document object, from the client's name or the enum
 * value. The lookups go through one table, whose rows hold the functions that build a single
 * wrapper or a list of all in a document. Callers then work with the UdmWrapper interface alone. A
 * new kind needs an enum value and a row here.
 */
#include "src/experiment/UdmWrapper.h"

#include <algorithm>
#include <iterator>

#include "document/qor_udm_lists.h"
#include "src/experiment/UdmManualFitInfo.h"
#include "src/experiment/UdmMeasurementTool.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

template <class Wrapper>
std::unique_ptr<UdmWrapper> Make(unsigned id) {
  return std::make_unique<Wrapper>(id);
}

using Wrappers = std::list<std::unique_ptr<UdmWrapper>>;

// The library's listing function is a template argument, not a parameter, so that each instance
// has the plain signature that Kind::list asks for.
template <class Wrapper, auto kGetAll>
Wrappers List(unsigned docId) {
  Wrappers objects;
  for (const auto& [id, record] : kGetAll(docId))
    objects.push_back(std::make_unique<Wrapper>(id, record));
  return objects;
}

struct Kind {
  const char* name;
  UdmObjectType type;
  std::unique_ptr<UdmWrapper> (*make)(unsigned id);
  Wrappers (*list)(unsigned docId);
};
// kNone has no row, so a lookup for it fails like one for an unknown value.
constexpr Kind kKinds[] = {
    {"manual-fit", UdmObjectType::kManualFit, Make<UdmManualFitInfo>,
     List<UdmManualFitInfo, udm::AllManualFits>},
    {"measurement-tool", UdmObjectType::kMeasurementTool, Make<UdmMeasurementTool>,
     List<UdmMeasurementTool, udm::AllMeasurementTools>},
};

const Kind* FindKind(UdmObjectType type, const char* caller) {
  const auto found = std::ranges::find(kKinds, type, &Kind::type);
  if (found != std::end(kKinds)) return found;
  Log(LogLevel::kError, "UdmWrapper::%s failed: cannot find type %d.", caller,
      static_cast<int>(type));
  return nullptr;
}

}  // namespace

UdmObjectType UdmWrapper::StringToType(const std::string& name) {
  // Compares characters, not pointers, as one side is a std::string.
  const auto found = std::ranges::find(kKinds, name, &Kind::name);
  return found != std::end(kKinds) ? found->type : UdmObjectType::kNone;
}

std::string UdmWrapper::TypeToString(UdmObjectType type) {
  const auto found = std::ranges::find(kKinds, type, &Kind::type);
  return found != std::end(kKinds) ? found->name : "unknown";
}

std::unique_ptr<UdmWrapper> UdmWrapper::MakeWrapperOfType(UdmObjectType type, unsigned id) {
  const Kind* const kind = FindKind(type, "MakeWrapperOfType");
  return kind ? kind->make(id) : nullptr;
}

std::list<std::unique_ptr<UdmWrapper>> UdmWrapper::GetAllObjectsOfType(UdmObjectType type,
                                                                       unsigned docId) {
  const Kind* const kind = FindKind(type, "GetAllObjectsOfType");
  return kind ? kind->list(docId) : Wrappers();
}

}  // namespace qor
