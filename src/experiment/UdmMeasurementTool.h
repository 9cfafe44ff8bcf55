#pragma once

#include "src/experiment/UdmWrapperTemplate.h"

namespace qor {

inline void ReleaseNothing(_QorUdmMeasurementTool*) {}

// A distance or an angle that is measured on a movie.
class UdmMeasurementTool : public UdmWrapperTemplate<_QorUdmMeasurementTool, ReleaseNothing> {
 public:
  using UdmWrapperTemplate::UdmWrapperTemplate;

  // False, with nothing else read, for an unknown type of tool.
  bool ApplyDictionary(const pp::VarDictionary& dictionary) override;
  pp::VarDictionary GetDictionary() const override;
};

}  // namespace qor
