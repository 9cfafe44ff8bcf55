/*
 * Holds the switches that the host hands over and answers questions about them by name. Init()
 * appends the usable entries to one list under a mutex, and IsFeatureEnabled() searches that list
 * from the front. Calls to Init() add up, and only Uninit() empties the list.
 */
#include "src/host/FeatureFlags.h"

#include <optional>

#include "src/host/Logger.h"

namespace qor {
namespace {

std::optional<Feature> ReadFeature(const pp::Var& element) {
  const pp::VarDictionary flag(element);
  const pp::Var name = flag.Get("name");
  const pp::Var description = flag.Get("description");
  const pp::Var enabled = flag.Get("enabled");
  if (!name.is_string() || !description.is_string()) return std::nullopt;
  if (!enabled.is_bool() && !enabled.is_string()) return std::nullopt;
  // The whole string must match, so "Y" and "y" switch a feature on while "Yes" is no match.
  const bool on =
      enabled.AsBool() || enabled.AsStringView() == "Y" || enabled.AsStringView() == "y";
  return Feature{name.AsString(), description.AsString(), on};
}

}  // namespace

FeatureFlags* FeatureFlags::Instance() {
  static FeatureFlags* const flags = new FeatureFlags();
  return flags;
}

bool FeatureFlags::Init(const pp::VarDictionary& flags) {
  const pp::VarArray elements(flags.Get("feature"));
  // Tells of this call alone; features from earlier calls don't make it true.
  bool added = false;
  MutexLock lock(mMutex);
  for (const pp::Var& element : elements.Elements()) {
    if (auto feature = ReadFeature(element)) {
      mFeatures.push_back(std::move(*feature));
      added = true;
    }
  }
  return added;
}

void FeatureFlags::Uninit() {
  MutexLock lock(mMutex);
  mFeatures.clear();
}

bool FeatureFlags::IsFeatureEnabled(const std::string& name) const {
  {
    // The inner block ends the lock before the message below is logged, so the logger never runs
    // under this mutex.
    MutexLock lock(mMutex);
    for (const Feature& feature : mFeatures)
      if (feature.name == name) return feature.enabled;
  }
  Log("[FeatureFlags::IsFeatureEnabled] ERROR: Invalid feature flag: \"" + name + "\"");
  return false;
}

}  // namespace qor
