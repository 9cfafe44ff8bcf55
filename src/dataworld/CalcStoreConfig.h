/*
 * A plain record of the settings for one calculated column: its names, formula, inputs,
 * coefficients and display options.
 */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "document/qor_udm_core.h"
#include "src/dataworld/StoreType.h"
#include "src/host/DisplayFormat.h"

namespace qor {

class DataStore;

// A calculated column that comes with a sensor.
struct CalcStoreConfig {
  std::string name;
  std::string units;
  std::string id;  // becomes the group's sensorMapId
  ScaleModeType scaleMode = ScaleModeType::kScaleToFit;
  // The same number as CalcStoreEq::kCustom, so a configuration that sets no type counts as a
  // custom formula.
  QorUdmEqType equationType = static_cast<QorUdmEqType>(1000);
  std::string expression;
  std::vector<std::shared_ptr<DataStore>> dependencies;
  std::vector<double> coefficients;
  bool plotted = false;
  bool metered = false;
  Precision precision;
  Range range;
  double SMAXY = 0.0;
  bool replaceDependent = false;
  bool userEditable = false;
  bool deletable = false;
};

}  // namespace qor
