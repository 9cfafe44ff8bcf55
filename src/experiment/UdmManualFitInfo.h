#pragma once

#include "src/experiment/UdmWrapperTemplate.h"

namespace qor {

inline constexpr UdmWrapperCalls<_QorUdmManualFitInfo> kManualFitCalls = {
    qor_udm_page_manual_fit_add, qor_udm_page_manual_fit_remove, qor_udm_page_manual_fit_get,
    qor_udm_page_manual_fit_set, qor_udm_manual_fit_destroy};

// A curve that the user has laid over a graph by hand, with its coefficients.
class UdmManualFitInfo : public UdmWrapperTemplate<_QorUdmManualFitInfo, kManualFitCalls> {
 public:
  using UdmWrapperTemplate::UdmWrapperTemplate;

  // Also takes the id, when there is one. There are always as many uncertainties as coefficients:
  // missing ones are NaN. Always true.
  bool ApplyDictionary(const pp::VarDictionary& dictionary) override;
  pp::VarDictionary GetDictionary() const override;

 private:
  void ApplyCoefficients(const pp::VarDictionary& dictionary);
};

}  // namespace qor
