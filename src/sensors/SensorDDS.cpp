/*
 * Presents the raw fields of a sensor's record as text, numbers and calibration pages, and edits
 * those pages in place. The number of pages and the active page come from the record's own bytes,
 * so the reader caps the count and the writers check the index before they touch the page array.
 * The log output goes through the same getters and so shows the same bounded values.
 */
#include "src/sensors/SensorDDS.h"

#include <algorithm>
#include <ostream>
#include <string_view>

#include "src/sdk_shared/GTextUtils.h"

namespace qor {
namespace {

using sdk_shared::GTextUtils;

// Cuts at the first blank before it looks for brackets, and removes at most one at each end.
// "(m/s) x" becomes "(m/s)" and then "m/s"; "(deg C)" becomes "(deg" and then "deg". Text that
// starts with a blank gives an empty string.
std::string CleanUnits(std::string_view text) {
  text = text.substr(0, text.find_first_of(" \t\n\v\f\r"));
  if (text.starts_with('(')) text.remove_prefix(1);
  if (text.ends_with(')')) text.remove_suffix(1);
  return std::string(text);
}

bool IsPage(int page) {
  return page >= 0 && page <= sdk_shared::kHighestCalPage;
}

}  // namespace

unsigned SensorDDS::GetSensorNumber() const {
  return SensorNumber;
}

std::string SensorDDS::GetSensorShortName() const {
  return GTextUtils::FieldText(ShortName, sizeof ShortName);
}

std::string SensorDDS::GetSensorLongName() const {
  return GTextUtils::FieldText(LongName, sizeof LongName);
}

double SensorDDS::GetMinSamplePeriod() const {
  return MinSamplePeriod;
}

double SensorDDS::GetTypicalSamplePeriod() const {
  return TypSamplePeriod;
}

EquationType SensorDDS::GetEquationType() const {
  return static_cast<EquationType>(CalibrationEquation);
}

int SensorDDS::GetNumCalibrations() const {
  // The field holds an index, hence the + 1: 0 means one page. A larger value than the highest
  // page is cut first, so 9 gives three pages.
  return std::min<int>(HighestValidCalPageIndex, sdk_shared::kHighestCalPage) + 1;
}

std::vector<DDSCalibration> SensorDDS::GetCalibrations() const {
  std::vector<DDSCalibration> pages;
  for (int index = 0; index < GetNumCalibrations(); ++index) {
    const GCalibrationPage page = CalPage[index];
    // When the active page lies beyond the valid ones, no entry is marked active.
    pages.push_back({index, index == ActiveCalPage, page.CalibrationCoefficientA,
                     page.CalibrationCoefficientB, page.CalibrationCoefficientC,
                     CleanUnits(GTextUtils::FieldText(page.Units, sizeof page.Units))});
  }
  return pages;
}

int SensorDDS::GetActiveCalPage() const {
  return ActiveCalPage;
}

void SensorDDS::SetActiveCalPage(unsigned char page) {
  // Stored unchecked. With an index outside the page array, SetDDSUnits and SetDDSCoeffs do
  // nothing until a page in range is set.
  ActiveCalPage = page;
}

void SensorDDS::SetDDSUnits(const char* units) {
  if (!IsPage(ActiveCalPage)) return;
  auto& field = CalPage[ActiveCalPage].Units;
  // Without this, shorter units would leave the tail of the old text behind them.
  std::ranges::fill(field, '\0');
  // Copies no more than the field holds and adds no terminator. Units of seven characters fill it
  // completely, so whoever reads the field must pass its size along, as GetCalibrations does.
  std::string_view(units ? units : "").copy(field, sizeof field);
}

void SensorDDS::SetDDSCoeffs(float a, float b, float c) {
  SetPageCoeffs(ActiveCalPage, {a, b, c});
}

void SensorDDS::SetPageCoeffs(int page, const std::vector<double>& coeffs) {
  // SetDDSCoeffs relies on this check too, as it passes the active page on as it stands.
  if (!IsPage(page)) return;
  // Coefficients that aren't given keep their old values: two values change A and B and leave C.
  // Those after the third are ignored. Each is narrowed to the record's float.
  if (coeffs.size() > 0) CalPage[page].CalibrationCoefficientA = static_cast<float>(coeffs[0]);
  if (coeffs.size() > 1) CalPage[page].CalibrationCoefficientB = static_cast<float>(coeffs[1]);
  if (coeffs.size() > 2) CalPage[page].CalibrationCoefficientC = static_cast<float>(coeffs[2]);
}

std::ostream& operator<<(std::ostream& out, const SensorDDS& record) {
  // The int{} conversions matter for byte-sized fields, which a stream would otherwise write as
  // characters instead of numbers.
  out << "Sensor DDS Record...\n"
      << " Sensor Number          : " << record.GetSensorNumber() << "\n"
      << " Sensor Short Name      : " << record.GetSensorShortName() << "\n"
      << " Sensor Long Name       : " << record.GetSensorLongName() << "\n"
      << " Current Requirement    : " << int{record.CurrentRequirement} << " mA (average)\n"
      << " Min Sample Period      : " << record.GetMinSamplePeriod() << " seconds\n"
      << " Typical Sample Period  : " << record.GetTypicalSamplePeriod() << " seconds\n"
      << " Typical Number Samples : " << int{record.TypNumberofSamples} << "\n"
      << " Warmup Time            : " << int{record.WarmUpTime} << " seconds\n"
      << " Calibration Equation   : " << record.GetEquationType() << "\n"
      << " Y MIN Value            : " << double{record.YminValue} << "\n"
      << " Y MAX Value            : " << double{record.YmaxValue} << "\n"
      << " Y Scale                : " << int{record.Yscale} << "\n"
      << " Calibrations: (" << record.GetNumCalibrations() << " calibrations)\n";
  for (const DDSCalibration& page : record.GetCalibrations()) {
    out << "   page " << page.index << (page.active ? "  (active)" : "") << "\n"
        << "     units : " << page.units << "\n"
        << "     coeffs: " << page.coefficientA << ", " << page.coefficientB << ", "
        << page.coefficientC << "\n";
  }
  return out;
}

}  // namespace qor
