#include "src/experiment/UdmWrapper.h"

#include <algorithm>
#include <iterator>

#include "src/experiment/UdmManualFitInfo.h"
#include "src/experiment/UdmMeasurementTool.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

template <class Wrapper>
std::unique_ptr<UdmWrapper> Make(unsigned id) {
  return std::make_unique<Wrapper>(id);
}

struct Kind {
  const char* name;
  UdmObjectType type;
  std::unique_ptr<UdmWrapper> (*make)(unsigned id);
};
constexpr Kind kKinds[] = {
    {"manual-fit", UdmObjectType::ManualFit, Make<UdmManualFitInfo>},
    {"measurement-tool", UdmObjectType::MeasurementTool, Make<UdmMeasurementTool>},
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
  const auto found = std::ranges::find(kKinds, name, &Kind::name);
  return found != std::end(kKinds) ? found->type : UdmObjectType::None;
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
  std::list<std::unique_ptr<UdmWrapper>> objects;
  const Kind* const kind = FindKind(type, "GetAllObjectsOfType");
  if (!kind) return objects;
  for (const unsigned id : kind->make(0)->GetAllObjectIds(docId)) {
    auto object = kind->make(id);
    if (object->Fetch(docId)) {
      objects.push_back(std::move(object));
    } else {
      Log(LogLevel::kWarning,
          "UdmWrapper::GetAllObjectsOfType unable to fetch type %d, with id %d from doc id %d. "
          "Ignoring.",
          static_cast<int>(type), static_cast<int>(id), static_cast<int>(docId));
    }
  }
  return objects;
}

}  // namespace qor
