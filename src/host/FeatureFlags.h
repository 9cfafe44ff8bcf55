#pragma once

#include <string>
#include <vector>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

struct Feature {
  std::string name;
  std::string description;
  bool enabled = false;
};

// The features that the host switches on and off with "init". Any thread may ask.
class FeatureFlags {
 public:
  static FeatureFlags* Instance();

  // Adds the flags of {"feature": [{"name", "description", "enabled"}, ...]}, passing over what
  // lacks one of the three. True when there was at least one. A name given twice keeps its first
  // value until Uninit().
  bool Init(const pp::VarDictionary& flags) EXCLUDES(mMutex);
  void Uninit() EXCLUDES(mMutex);

  // False for a name that was never given.
  bool IsFeatureEnabled(const std::string& name) const EXCLUDES(mMutex);

 private:
  FeatureFlags() = default;

  mutable Mutex mMutex;
  std::vector<Feature> mFeatures GUARDED_BY(mMutex);
};

}  // namespace qor
