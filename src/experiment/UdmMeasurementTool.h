#pragma once

#include "src/experiment/UdmWrapperTemplate.h"

namespace qor {

inline constexpr UdmWrapperCalls<_QorUdmMeasurementTool> kMeasurementToolCalls = {
    qor_udm_page_measurement_tool_add, qor_udm_page_measurement_tool_remove,
    qor_udm_page_measurement_tool_get, qor_udm_page_measurement_tool_set,
    [](_QorUdmMeasurementTool*) {}};  // owns nothing

// A distance or an angle that is measured on a movie.
class UdmMeasurementTool
    : public UdmWrapperTemplate<_QorUdmMeasurementTool, kMeasurementToolCalls> {
 public:
  using UdmWrapperTemplate::UdmWrapperTemplate;

  // False, with nothing else read, for an unknown type of tool.
  bool ApplyDictionary(const pp::VarDictionary& dictionary) override;
  pp::VarDictionary GetDictionary() const override;
};

}  // namespace qor
