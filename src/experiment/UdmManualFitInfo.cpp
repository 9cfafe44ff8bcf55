/*
 * Translates a hand-made curve fit between the client's dictionary and the library's record. A
 * field table covers the plain values in both directions, while the two number arrays and the info
 * box are handled separately. Reading collects in the mask what the dictionary contained, and the
 * inherited Store() passes record and mask to the document. Both arrays share one count, which the
 * reading side keeps true by fitting the uncertainties to the coefficients.
 */
#include "src/experiment/UdmManualFitInfo.h"

#include <limits>
#include <span>
#include <vector>

#include "src/experiment/Udm.h"
#include "src/experiment/UdmFields.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Record = _QorUdmManualFitInfo;
constexpr std::tuple kFields{
    UdmField{"graphId", &Record::graph_id, kQorUdmManualFitMaskGraph},
    UdmField{"baseColumnId", &Record::base_column_id, kQorUdmManualFitMaskColumns},
    UdmField{"yColumnId", &Record::trace_column_id, kQorUdmManualFitMaskColumns},
    UdmField{"fitType", &Record::fit_type, kQorUdmManualFitMaskType},
    UdmField{"customEq", &Record::custom_equation, kQorUdmManualFitMaskCustomEquation},
    UdmField{"rmse", &Record::rmse, kQorUdmManualFitMaskRmse},
    UdmField{"correlation", &Record::correlation, kQorUdmManualFitMaskCorrelation},
    UdmField{"showUncertainty", &Record::show_uncertainty, kQorUdmManualFitMaskShowUncertainty},
};

constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();

// Empty for anything but an array.
std::vector<double> ExtractDoubles(const pp::Var& value) {
  const pp::VarArray array(value);
  // Starts out as NaN so that an element of another type keeps its place: [1, "a", 3] becomes 1,
  // NaN, 3.
  std::vector<double> numbers(array.GetLength(), kNoNumber);
  for (uint32_t i = 0; i < numbers.size(); ++i)
    if (const pp::Var element = array.Get(i); element.is_number()) numbers[i] = element.AsDouble();
  return numbers;
}

pp::VarArray ToArray(std::span<const double> numbers) {
  pp::VarArray array;
  for (const double number : numbers) array.Append(number);
  return array;
}

}  // namespace

bool UdmManualFitInfo::ApplyDictionary(const pp::VarDictionary& dictionary) {
  if (const pp::Var value = dictionary.Get("id"); value.is_number())
    id = static_cast<unsigned>(value.AsInt());
  // Assigned rather than added, so bits from an earlier call are dropped. The coefficients and the
  // info box add theirs afterwards and must stay below this line.
  info->mask = ReadFields(dictionary, *info, kFields);
  ApplyCoefficients(dictionary);
  if (Udm::ImportInfoBoxFromDictionary(dictionary, info->info_box))
    info->mask |= kQorUdmManualFitMaskInfoBox;
  return true;
}

void UdmManualFitInfo::ApplyCoefficients(const pp::VarDictionary& dictionary) {
  const std::vector<double> coefficients = ExtractDoubles(dictionary.Get("coefficients"));
  std::vector<double> uncertainties = ExtractDoubles(dictionary.Get("uncertainties"));
  if (coefficients.size() != uncertainties.size()) {
    Log(LogLevel::kWarning,
        "Manual fit n_coefs (%d) != n_uncerts (%d). These should be in pairs and the same size.",
        static_cast<int>(coefficients.size()), static_cast<int>(uncertainties.size()));
  }
  // Two empty arrays count as nothing sent: the record keeps its coefficients, and their bit stays
  // off.
  if (coefficients.empty() && uncertainties.empty()) return;

  if (!coefficients.empty()) {
    SetUdmArray(info->coefficients, std::span(coefficients));
    info->coefficient_count = static_cast<uint32_t>(coefficients.size());
  }
  // With uncertainties alone, the count is the one already in the record, hence the need to fetch
  // first. Three coefficients with one uncertainty u give u, NaN, NaN; two stored coefficients
  // with three uncertainties lose the third.
  uncertainties.resize(info->coefficient_count, kNoNumber);
  SetUdmArray(info->uncertainties, std::span<const double>(uncertainties));
  info->mask |= kQorUdmManualFitMaskCoefficients;
}

pp::VarDictionary UdmManualFitInfo::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("id", static_cast<int32_t>(id));
  WriteFields(dictionary, *info, kFields);
  dictionary.Set("coefficients", ToArray({info->coefficients, info->coefficient_count}));
  dictionary.Set("uncertainties", ToArray({info->uncertainties, info->coefficient_count}));
  Udm::ExportInfoBoxToDictionary(dictionary, info->info_box);
  return dictionary;
}

}  // namespace qor
