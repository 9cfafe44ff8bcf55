/*
 * Holds the table from which simulated devices take their channels and signals, and looks things
 * up in it by order code and channel. The getters that take a channel go through FindSignal, which
 * goes through FindRow, so their answers come from one row. When nothing is found they return a
 * neutral value, after deciding whether that deserves a warning, a plain log line or silence. The
 * map texts are a second table with the same kind of key, searched separately. Neither table
 * changes once it is built, so the lookups take no lock.
 */
#include <algorithm>
#include <functional>
#include <limits>
#include <utility>

#include "src/host/Logger.h"
#include "src/sensors/HXLMapParser.h"

namespace qor {
namespace {

// The files of src/sensors/maps/, by order code. The build writes the rows.
constexpr std::pair<std::string_view, std::string_view> kMapTexts[] = {
#include "src/sensors/maps.inc"
};

// Separates rows whose signals carry numbers from rows like HXL-TMP, whose only signal has none,
// so that a missing coefficient there isn't logged.
bool HasCoefficients(const HXLMapParser::Signal& signal) {
  return !signal.coefficients.empty();
}

}  // namespace

// Built at the first call and never freed, so the pointers that FindRow and FindSignal hand out
// stay valid even while other statics are destroyed. As an example of the masks, 0xE for HXL-CO2
// means channels 1, 2 and 3. For HXL-MD, 0x20 switches on channel 5, whose own mask 0xC0 switches
// off 6 and 7.
const std::vector<HXLMapParser::SensorMapEntry>& HXLMapParser::SensorMaps() {
  using enum FuncType;
  // clang-format off
  static const auto* const maps = new std::vector<SensorMapEntry>{
      // order code   channels, on   channel, function, coefficients, what it excludes
      {"HXL-TMP",     0x2,    0x2,  {{1, kX3FirstDerivative, {}}}},
      {"HXL-FOR",     0xFE,   0x2,  {{1, kSin, {100, 0.1, 0}},
                                     {2, kSin, {12, 0.1, 0}},
                                     {4, kConst, {9.8}}}},
      {"HXL-FP",      0xFFE,  0x2,  {{1, kSin, {100, 0.1, 0}}}},
      {"HXL-QPG",     0x3A7A, 0x2,  {{4, kPulse, {0, 3}},
                                     {5, kPulse, {0, 4}},
                                     {6, kPulse, {0, 5}}}},
      {"HXL-DC",      0x2,    0x2,  {}},
      {"HXL-RAD",     0x20,   0x20, {}},
      {"HXL-CART-G",  0x1FE,  0x2,  {{1, kCartPosConstA, {12}},
                                     {2, kConst, {100}},
                                     {3, kConst, {12}}}},
      {"HXL-CART-Y",  0x1FE,  0x2,  {{1, kCartPosConstA, {12}},
                                     {2, kConst, {100}},
                                     {3, kConst, {12}}}},
      {"HXL-CO2",     0xE,    0x2,  {{1, kSin, {4580, 0.0004167, 418}},
                                     {2, kPolynomial, {21.5, 0.01}},
                                     {3, kConst, {67}}}},
      {"HXL-VOLT",    0x6,    0x2,  {{1, kSin, {1, 0.25}, 0x4},
                                     {2, kSin, {10, 0.25}, 0x2}}},
      {"HXL-CUR",     0x2,    0x2,  {{1, kSin, {1.5, 0.25}}}},
      {"HXL-GP",      0x2,    0x2,  {{1, kPolynomial, {-50, 0.5}},
                                     {2, kPolynomial, {21.5, 0.01}}}},
      {"HXL-CON",     0xE,    0x2,  {{1, kPolynomial, {7.1, 100}},
                                     {2, kPolynomial, {7.1, 100}},
                                     {3, kPolynomial, {21.5, 0.1}}}},
      {"HXL-EA",      0x6,    0x4,  {{1, kPolynomial, {-500, 13.88}},
                                     {2, kPolynomial, {0, 0.077}}}},
      {"HXL-MD",      0xE0,   0x20, {{5, kSin, {1, 0.25, 1}, 0xC0},
                                     {6, kSin, {1, 0.25, 1}, 0xA0},
                                     {7, kSin, {1, 0.25, 1}, 0x60}}},
      {"HXL-LC",      0xE6,   0x2,  {{1, kAbsCos, {800, 0.25, 0}},
                                     {2, kAbsCos, {4200, 0.25, 0}},
                                     {5, kAbsCos, {420, 0.25, 0}},
                                     {6, kAbsCos, {420, 0.25, 0}},
                                     {7, kAbsCos, {420, 0.25, 0}}}},
      {"HXL-ODO",     0x3E,   0x2,  {{1, kPolynomial, {9, -0.01}},
                                     {2, kPolynomial, {90, -0.1}},
                                     {3, kConst, {20.1}},
                                     {4, kConst, {101}},
                                     {5, kConst, {7.5}}}},
      {"HXL-COL",     0x2,    0x2,  {{1, kInvLog100Div, {-1100}}}},
  };
  // clang-format on
  return *maps;
}

// The text must match exactly. The empty order code of a parser without a built-in map matches no
// row.
const HXLMapParser::SensorMapEntry* HXLMapParser::FindRow() const {
  const auto row = std::ranges::find(SensorMaps(), mOrderCode, &SensorMapEntry::orderCode);
  return row != SensorMaps().end() ? &*row : nullptr;
}

// Null doesn't say which of the two lookups failed; the getters find out afterwards by testing
// whether mOrderCode is empty.
const HXLMapParser::Signal* HXLMapParser::FindSignal(int channel) const {
  const SensorMapEntry* const row = FindRow();
  if (!row) return nullptr;
  const auto signal = std::ranges::find(row->signals, channel, &Signal::channel);
  return signal != row->signals.end() ? &*signal : nullptr;
}

// FindRow is dereferenced unchecked here and in the getters below. That relies on the constructor
// refusing an order code without a row, and on mOrderCode being const. A row without signals, such
// as HXL-DC, gives kAuto silently.
FuncType HXLMapParser::GetFunctionForChannel(int channel) const {
  if (const Signal* const signal = FindSignal(channel)) return signal->function;
  if (mOrderCode.empty()) {
    Log(LogLevel::kWarning, "%s, %d: have neither map nor order code!", __func__, __LINE__);
  } else if (!FindRow()->signals.empty()) {
    Log("%s: %d: function for channel %d in  %s not found", __func__, __LINE__, channel,
        mOrderCode.c_str());
  }
  return FuncType::kAuto;
}

// An index past the end of a signal's list gives NaN without logging: channel 1 of HXL-VOLT has
// {1, 0.25}, so index 1 gives 0.25 and index 2 gives NaN.
double HXLMapParser::GetCoefficient(int channel, size_t index) const {
  if (const Signal* const signal = FindSignal(channel)) {
    if (index < signal->coefficients.size()) return signal->coefficients[index];
  } else if (mOrderCode.empty()) {
    Log(LogLevel::kWarning, "%s, %d: no order code set!", __func__, __LINE__);
  } else if (std::ranges::any_of(FindRow()->signals, HasCoefficients)) {
    Log("%s: %d: coeff for channel %d index %lu in  %s not found", __func__, __LINE__, channel,
        index, mOrderCode.c_str());
  }
  return std::numeric_limits<double>::quiet_NaN();
}

// An empty result may also come from a signal that was found, as for channel 1 of HXL-TMP, and
// then nothing is logged.
std::vector<double> HXLMapParser::GetCoefficients(int channel) const {
  if (const Signal* const signal = FindSignal(channel)) return signal->coefficients;
  if (mOrderCode.empty()) {
    Log(LogLevel::kWarning, "%s, %d: no order code set!", __func__, __LINE__);
  } else if (std::ranges::any_of(FindRow()->signals, HasCoefficients)) {
    Log("%s: %d: coeffs for channel %d in %s not found", __func__, __LINE__, channel,
        mOrderCode.c_str());
  }
  return {};
}

// A nonzero mask counts as true in the search, so a missing signal is logged only for rows where
// some channel excludes another. Channel 3 of HXL-VOLT is logged and gives 0; channel 2 of HXL-CUR
// gives 0 silently.
uint32_t HXLMapParser::GetChannelExclusivityMask(int channel) const {
  if (const Signal* const signal = FindSignal(channel)) return signal->exclusivityMask;
  if (mOrderCode.empty()) {
    Log(LogLevel::kWarning, "%s, %d: no order code!", __func__, __LINE__);
  } else if (std::ranges::any_of(FindRow()->signals, std::identity(), &Signal::exclusivityMask)) {
    Log("%s: %d: mask for %s not found", __func__, __LINE__, mOrderCode.c_str());
  }
  return 0;
}

// Searches kMapTexts and not the rows above, so an order code needs an entry in both tables to
// have signals and a text.
std::string HXLMapParser::GetSoftSensorMap() const {
  for (const auto& [orderCode, text] : kMapTexts)
    if (orderCode == mOrderCode) return std::string(text);
  // Also reached when an order code is set but has no text.
  Log(LogLevel::kWarning, "%s, %d: have neither map nor order code!", __func__, __LINE__);
  return "";
}

}  // namespace qor
