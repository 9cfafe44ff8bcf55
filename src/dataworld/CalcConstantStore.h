#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <tuple>

#include "src/host/Var.h"
#include "src/platform/Mutex.h"

namespace qor {

class DataWorld;

// The values behind the names in formulas. User constants belong to the document; internal ones,
// whose names begin with "$__", are kept here for a data set and column, or for all (id 0).
// Any thread.
class CalcConstantStore {
 public:
  explicit CalcConstantStore(DataWorld& world) : mWorld(world) {}

  // ---- user constants, as dictionaries with "constantId", "name", "value", "increment", "digits",
  // "editable" and "units"

  pp::Var GetUserConstants() const;
  // The new constant's id; 0 when it was refused or is an internal one.
  uint32_t AddUserConstant(const pp::VarDictionary& constant);
  // Writes every field; a key that is missing resets it.
  bool ChangeUserConstant(const pp::VarDictionary& constant);
  bool DeleteUserConstant(uint32_t constantId);
  // NaN for an unknown name.
  double GetUserConstant(const std::string& name) const;
  std::string GetUserConstantName(uint32_t constantId) const;

  // ---- internal constants

  // False when the name lacks the prefix.
  bool SetInternalConstant(const std::string& name, uint32_t dataSetId, uint32_t columnId,
                           double value);
  // Looks for the column's own value, the data set's, then the one for all. NaN when it fails.
  bool GetInternalConstant(const std::string& name, uint32_t dataSetId, uint32_t columnId,
                           double& value) const;
  void ClearInternalConstants();
  // The measures of gates and projectiles that formulas use until somebody sets others.
  void SetGateDefaults();
  // Also drops what was read of another document's constants.
  void ClearUserConstantCache();

  // ---- both; an internal constant wins. NaN for an unknown name.
  double GetConstant(const std::string& name, uint32_t dataSetId, uint32_t columnId) const;

  // Keeps "$__rateBasedDerivativePts" in step with the sampling interval.
  void AdjustRateBasedDerivativePoints(uint32_t dataSetId, double interval);
  void UpdateRateBasedDerivativePoints();

 private:
  using Key = std::tuple<std::string, uint32_t, uint32_t>;  // name, data set, column

  DataWorld& mWorld;
  mutable Mutex mMutex;
  mutable std::map<std::string, double> mUserConstants GUARDED_BY(mMutex);
  std::map<Key, double> mInternalConstants GUARDED_BY(mMutex);
};

}  // namespace qor
