#pragma once

#include <string>
#include <vector>

#include "src/experiment/UdmWrapperTemplate.h"

namespace qor {

inline constexpr UdmWrapperCalls<_QorUdmMeterInfo> kMeterCalls = {
    qor_udm_page_meter_add, qor_udm_page_meter_remove, qor_udm_page_meter_get_info,
    qor_udm_page_meter_set_info, qor_udm_meter_info_destroy};

// A meter of a document's page. It shows one column or one sensor; what finds that sensor again on
// other hardware is kept with it.
class UdmMeterInfo : public UdmWrapperTemplate<_QorUdmMeterInfo, kMeterCalls> {
 public:
  using UdmWrapperTemplate::UdmWrapperTemplate;

  // All meters in the document's order. None when the experiment was imported without
  // meters.
  static std::vector<UdmMeterInfo> GetAllMeters(unsigned docId);

  // Also takes the id; 0 when there is none. Always true.
  bool ApplyDictionary(const pp::VarDictionary& dictionary) override;
  pp::VarDictionary GetDictionary() const override;

  // Without anything to write this does nothing, and is true.
  bool Store(unsigned docId) override;

  // ---- offered, but not called here

  // Becomes a copy, with the other's id and what waits to be written there.
  void Assign(const UdmMeterInfo& other);

  // Store() writes what these have set. Fetch() first: the two halves of the sensor's match, and
  // those of each visibility, are written together.
  void SetColumnId(unsigned columnId);
  void SetSensorId(unsigned sensorId);
  void SetSensorMatchAutoId(unsigned autoId);
  void SetSensorMatchName(const std::string& name);
  void SetMeterVisibility(bool byDefault);
  void SetMeterUserVisibility(QorUdmMeterUserVisibility chosen);
  void SetBarVisibility(bool byDefault);
  void SetBarUserVisibility(QorUdmMeterUserVisibility chosen);
  void SetSize(QorUdmMeterSize size);
  void SetIndex(unsigned index);
};

}  // namespace qor
