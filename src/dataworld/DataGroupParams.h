#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "document/qor_udm_core.h"
#include "document/qor_udm_data.h"
#include "src/calc/Expression.h"
#include "src/dataworld/StoreType.h"
#include "src/host/DisplayFormat.h"

namespace qor {

// Everything that the columns of one quantity share in all data sets: how they are named and shown,
// and the equation of calculated ones.
struct DataGroupParams {
  std::string name;
  std::string units;
  ScaleModeType scaleMode = ScaleModeType::kScaleToFit;
  bool metered = false;
  bool base = false;  // time, wavelength and the like: stands before the other columns
  bool editable = false;
  Precision precision;
  Range range;
  bool replaceDependent = false;
  bool plotted = false;
  bool deletable = false;
  double SMAXY = 0.0;          // smallest maximum of the y axis
  std::string color = "auto";  // "auto", "#rrggbb" or a CSS colour
  int32_t sensorId = 0;
  std::string sensorMapId;
  uint32_t meterId = 0;

  // The equation: a type with its groups and coefficients, the parsed formula, and its text.
  QorUdmEqType calcEquation = {};
  std::vector<uint32_t> calcDependentGroups;
  std::vector<double> calcCoefficients;
  Expression expression;
  std::string calcCustomEquation;
  bool calcCustomEqNeedsParsing = false;  // the client is to send the text back as a parsed formula
  bool calcUserEditable = false;

  QorUdmErrorBarType errorBarType = {};
  double errorBarValue = 0.0;
  uint32_t errorBarColumnId = 0;
  double wavelength = 0.0;  // selected on a spectrum sensor; 0: none
  QorUdmDatacolumnDirection direction = {};

  bool allowDuplicateName = false;
  bool oneDataSetOnly = false;  // the column is not copied into the other data sets
};

// What a new group of this kind starts from. Lives as long as the program; copy it to change it.
const DataGroupParams& DefaultDataGroupParams(QorUdmSessionType session, StoreType type);

}  // namespace qor
