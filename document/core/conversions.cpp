/*
 * Turns small values of a document into text and back: colours, number precisions, time units and
 * equation types. None of it needs a document or a lock, and the one state that lasts between
 * calls is the atomic counter behind get_column_color. Functions that return char* make a new text
 * for the caller, while those that return const char* hand out constant text that must not be
 * released. Colour components are doubles from 0 to 1 in the record and are scaled to 8 or 16 bits
 * only in the text.
 */
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "document/internal/Log.h"
#include "document/internal/Text.h"
#include "document/qor_udm_core.h"
#include "src/platform/Numbers.h"

using udm::kLogError;
using udm::new_text;

// ---- Colours ----

namespace {

// Components run from 0 to 255 and are divided by 255 on reading; a named colour is always opaque.
struct NamedColor {
  const char* name;
  int red, green, blue;
};
constexpr NamedColor kNamedColors[] = {
    {"black", 0, 0, 0},       {"silver", 192, 192, 192}, {"gray", 128, 128, 128},
    {"white", 255, 255, 255}, {"maroon", 128, 0, 0},     {"red", 255, 0, 0},
    {"purple", 128, 0, 128},  {"fuchsia", 255, 0, 255},  {"green", 0, 128, 0},
    {"lime", 0, 255, 0},      {"olive", 128, 128, 0},    {"yellow", 255, 255, 0},
    {"navy", 0, 0, 128},      {"blue", 0, 0, 255},       {"teal", 0, 128, 128},
    {"aqua", 0, 255, 255},    {"orange", 255, 165, 0},
};

// In the form that qor_udm_color_from_xmbl_string reads. The last two entries repeat the second
// and third.
constexpr const char* kColumnColors[] = {
    "0x0 0x0 0x0",       "0xffff 0x0 0x3333", "0x0 0x0 0xffff",    "0x0 0x8b8b 0x4545",
    "0xffff 0x7f7f 0x0", "0xcccc 0x0 0xffff", "0xffff 0x0 0x3333", "0x0 0x0 0xffff",
};

// A component from 0 to 1 as an integer up to `full`, which is all bits set.
uint32_t scale(double component, uint32_t full) {
  // `full` is the factor and the mask at once, so it must be all ones. The mask keeps the result
  // within its digits by wrapping, not clamping: a component of 2 with 0xff gives 510, which
  // becomes 254. The step through int64_t keeps negative and huge components defined.
  return static_cast<uint32_t>(qor::SaturateCast<int64_t>(component * full)) & full;
}

// Takes #rgb, #rgba, #rrggbb and #rrggbbaa, told apart by length with the # counted. The colour is
// written only on success.
bool read_hex_color(_QorUdmColor* color, const char* text) {
  const size_t length = std::strlen(text);
  const bool is_short = length == 4 || length == 5;
  if (!is_short && length != 7 && length != 9) return false;
  unsigned part[4] = {};
  const int count = std::sscanf(text, is_short ? "#%1x%1x%1x%1x" : "#%2x%2x%2x%2x", &part[0],
                                &part[1], &part[2], &part[3]);
  // Three components are enough; the fourth is alpha, which is 1 when absent.
  if (count < 3) return false;
  // One digit is divided by 15 and two by 255, so f and ff both give 1. For "#f80" the result is
  // 1, 8/15 and 0.
  const double full = is_short ? 15 : 255;
  *color = {part[0] / full, part[1] / full, part[2] / full, count > 3 ? part[3] / full : 1};
  return true;
}

// Red, green and blue are taken modulo 256, so 300 reads as 44, and then divided by 255. Alpha is
// used as it stands, since CSS already gives it from 0 to 1.
bool read_rgb_color(_QorUdmColor* color, const char* text) {
  // "rgba(" or "rgb("
  const size_t start = std::strlen(text) > 4 && text[4] == '(' ? 5 : 4;
  // A bare "rgb" has three characters, and a scan from the fourth on would start beyond its end.
  if (std::strlen(text) < start) return false;
  unsigned red, green, blue;
  int used = 0;
  // The %n stores how far the scan came and isn't counted in the result, so three means that all
  // the colours were read. The blank before it skips spaces, which leaves `rest` at the comma
  // before alpha, if there is one.
  if (std::sscanf(text + start, "%u ,%u ,%u %n", &red, &green, &blue, &used) < 3) return false;
  double alpha = 1;
  const char* rest = text + start + used;
  if (*rest == ',') {
    size_t digits = 0;
    const double value = qor::ParseDouble(rest + 1, &digits);
    // A comma with no number after it leaves the colour opaque.
    if (digits > 0) alpha = value;
  }
  *color = {red % 256 / 255.0, green % 256 / 255.0, blue % 256 / 255.0, alpha};
  return true;
}

// The match is exact and the table is in lower case, so "Red" is not found.
bool read_named_color(_QorUdmColor* color, const char* text) {
  for (const NamedColor& named : kNamedColors) {
    if (std::strcmp(named.name, text) != 0) continue;
    *color = {named.red / 255.0, named.green / 255.0, named.blue / 255.0, 1};
    return true;
  }
  return false;
}

}  // namespace

// Writes three words of 16 bits, and a second part only when the colour isn't opaque. Opaque red
// gives "0xffff 0x0000 0x0000"; with an alpha of 0 it is followed by "| 0x0000 0xffffffff".
char* qor_udm_color_to_xmbl_string(const _QorUdmColor* color) {
  if (color == nullptr) {
    UDM_LOG(kLogError, "clr parameter is mandatory");
    return nullptr;
  }
  constexpr uint32_t kFull = 0xffff;
  const uint32_t alpha = scale(color->alpha, kFull);
  // The longest text has 20 characters for the colour and 19 for alpha, as scale never gives more
  // than four hex digits.
  char text[64];
  const int length =
      std::snprintf(text, sizeof(text), "0x%.4x 0x%.4x 0x%.4x", scale(color->red, kFull),
                    scale(color->green, kFull), scale(color->blue, kFull));
  if (alpha != kFull) {
    std::snprintf(text + length, sizeof(text) - static_cast<size_t>(length), "| 0x%.4x 0xffffffff",
                  alpha);
  }
  return new_text(text);
}

bool qor_udm_color_from_xmbl_string(_QorUdmColor* color, const char* text) {
  if (color == nullptr || text == nullptr) {
    UDM_LOG(kLogError, "Missing require parameters");
    return false;
  }
  // The fifth number is scanned but not used. With three numbers the fourth is still unset, until
  // the line for a count of 3 makes the colour opaque.
  unsigned part[5];
  const int count =
      std::sscanf(text, "%x %x %x| %x %x", &part[0], &part[1], &part[2], &part[3], &part[4]);
  if (count < 3) {
    UDM_LOG(kLogError, "Failed to parse xmbl color string '%s'", text);
    return false;
  }
  if (count == 3) part[3] = 0xffff;
  // Only the low 16 bits count, so the result stays from 0 to 1 whatever the text holds.
  const auto component = [&](int i) { return (part[i] & 0xffff) / 65535.0; };
  *color = {component(0), component(1), component(2), component(3)};
  return true;
}

char* qor_udm_color_to_css_string(const _QorUdmColor* color) {
  if (color == nullptr) {
    UDM_LOG(kLogError, "clr parameter is mandatory");
    return nullptr;
  }
  std::string text = "rgba(";
  for (const double component : {color->red, color->green, color->blue}) {
    text += std::to_string(scale(component, 0xff)) + ",";
  }
  // An alpha of exactly 1 is written short; others get five decimals, such as 0.50000.
  text += (color->alpha == 1 ? "1" : qor::FormatFixed(color->alpha, 5)) + ")";
  // Just fits "rgba(255,255,255,0.50000)", the longest text for an alpha from 0 to 1. Anything
  // beyond that is cut off.
  constexpr size_t kLongest = 25;
  return new_text(std::string_view(text).substr(0, kLongest));
}

// The first characters choose the reader: # for hex, "rgb" for both rgb( and rgba(, and a name for
// all else, an empty text included. On failure the colour keeps its old value, because each reader
// writes it as its last step.
bool qor_udm_color_from_css_string(_QorUdmColor* color, const char* text) {
  if (color == nullptr || text == nullptr) {
    UDM_LOG(kLogError, "Missing require parameters");
    return false;
  }
  const bool done = text[0] == '#'                      ? read_hex_color(color, text)
                    : std::strncmp(text, "rgb", 3) == 0 ? read_rgb_color(color, text)
                                                        : read_named_color(color, text);
  if (!done) UDM_LOG(kLogError, "Failed to parse color '%s'", text);
  return done;
}

const char* get_column_color() {
  // Shared by all documents and threads; being atomic, it gives each call its own number without a
  // lock.
  static std::atomic<uint32_t> next{0};
  // The table's eight entries divide the counter's range evenly, so the cycle goes on unbroken
  // when the counter wraps to 0.
  return kColumnColors[next++ % std::size(kColumnColors)];
}

// ---- Precisions and time units ----

char* qor_udm_precision_to_str(const _QorUdmPrecision* precision) {
  if (precision == nullptr) return nullptr;
  // Scientific wins when both flags are set. Three digits give "%.3E", "%.3g" or "%.3f".
  const char kind = precision->scientific ? 'E' : precision->significant_figures ? 'g' : 'f';
  return new_text("%." + std::to_string(precision->digits) + kind);
}

// Sets flags but doesn't clear them, so the caller has to pass a cleared record: "%.3f" changes
// only the digits. A text that doesn't fit returns false and leaves the record alone.
bool qor_udm_precision_from_str(_QorUdmPrecision* precision, const char* text) {
  if (precision == nullptr) return false;
  // "%", a point, digits and a letter; more points before the first piece don't matter.
  const std::string_view whole = text != nullptr ? text : "";
  // In "%.3f" the first piece is at 0, the point at 1 and the digits at 2.
  const size_t first = whole.find_first_not_of('.');
  const size_t point = whole.find('.', std::min(first, whole.size()));
  // The bounds keep the search inside the text when no point was found. For an empty text the sum
  // wraps to 0 and nothing is found.
  const size_t digits = whole.find_first_not_of("fgE", std::min(point, whole.size() - 1) + 1);
  // Also keeps a null text from reaching atoi, as it was turned into an empty one above.
  if (first == whole.npos || point == whole.npos || digits == whole.npos) return false;
  constexpr int kMostDigits = 99;  // a text from outside must not ask for megabytes of digits
  precision->digits = static_cast<uint32_t>(std::clamp(std::atoi(text + digits), 0, kMostDigits));
  // Tested in the same order as in qor_udm_precision_to_str, so E goes before g here too.
  if (whole.find('E') != whole.npos) {
    precision->scientific = true;
  } else if (whole.find('g') != whole.npos) {
    precision->significant_figures = true;
  }
  return true;
}

// Only the start of the text counts, so "s" and "seconds" are the same. Units with m need more
// letters to be told apart, and a lone "m" is logged and read as seconds.
QorUdmTimeUnit qor_udm_time_unit_from_string(const char* text) {
  const std::string_view unit = text != nullptr ? text : "";
  // Must come first, since the tests below read the first character.
  if (unit.empty()) {
    UDM_LOG(kLogError, "expected valid unit string");
    return kQorUdmTimeUnitSeconds;
  }
  if (unit[0] == 's') return kQorUdmTimeUnitSeconds;
  if (unit[0] == 'h') return kQorUdmTimeUnitHours;
  if (unit.starts_with("ms")) return kQorUdmTimeUnitMilliseconds;
  if (unit.starts_with("min")) return kQorUdmTimeUnitMinutes;
  UDM_LOG(kLogError, "Unsupported time unit '%s'", text);
  return kQorUdmTimeUnitSeconds;
}

const char* qor_udm_time_unit_to_string(QorUdmTimeUnit unit) {
  switch (unit) {
    case kQorUdmTimeUnitMilliseconds:
      return "ms";
    case kQorUdmTimeUnitSeconds:
      return "s";
    case kQorUdmTimeUnitMinutes:
      return "min";
    case kQorUdmTimeUnitHours:
      return "h";
  }
  // Reached by a number cast to the enum that is none of the four units.
  UDM_LOG(kLogError, "Unknown unit %d", static_cast<int>(unit));
  return "s";
}

// ---- Equations ----

namespace {

// %X, %Y and %Z stand for columns, %A to %E for coefficients. Documents store the names.
struct Equation {
  const char* name;
  const char* formula;
};
// The position in the table is the type's number, so entries can't be moved or taken out; numbers
// without an equation hold nulls.
constexpr Equation kEquations[] = {
    /*  0 */ {nullptr, nullptr},
    /*  1 */ {"XaddA()", "%X+%A"},
    /*  2 */ {"XsubA()", "%X-%A"},
    /*  3 */ {"XdotA()", "%A*%X"},
    /*  4 */ {"XdivA()", "%X/%A"},
    /*  5 */ {"AdivX()", "%A/%X"},
    /*  6 */ {"AdotXaddB()", "%A*%X+%B"},
    /*  7 */ {"QUADRATIC()", "%A*%X^2+%B*%X+%C"},
    /*  8 */ {"CUBIC()", "%A*%X^3+%B*%X^2+%C*%X+%D"},
    /*  9 */ {"AdotBdotX()", "%A*%B*%X"},
    /* 10 */ {"AdotXpowB()", "%A*%X^%B"},
    /* 11 */ {"AdotBdotXpowC()", "%A*%B*%X^%C"},
    /* 12 */ {"AdivXpowB()", "%A/%X^%B"},
    /* 13 */ {"AdivBaddX()", "%A/(%B+%X)"},
    /* 14 */ {"XaddY()", "%X+%Y"},
    /* 15 */ {"XsubY()", "%X-%Y"},
    /* 16 */ {"XdotY()", "%X*%Y"},
    /* 17 */ {"XdivY()", "%X/%Y"},
    /* 18 */ {"sqrtXXaddYYaddZZ()", "sqrt(%X*%X+%Y*%Y+%Z*%Z)"},
    /* 19 */ {"AabsX()", "%A*abs(%X)"},
    /* 20 */ {"AlnX()", "%A*ln(%X)"},
    /* 21 */ {"AlogX()", "%A*log(%X)"},
    /* 22 */ {"log100divX()", "log(100/%X)"},
    /* 23 */ {"AeX()", "%A*exp(%X)"},
    /* 24 */ {"AeCdotXaddB()", "%A*exp(-%C*%X)+%B"},
    /* 25 */ {"Adot10powX()", "%A*10^%X"},
    /* 26 */ {"AsinX()", "%A*sin(%X)"},
    /* 27 */ {"AcosX()", "%A*cos(%X)"},
    /* 28 */ {"AtanX()", "%A*tan(%X)"},
    /* 29 */ {"AarcsinX()", "%A*arcsin(%X)"},
    /* 30 */ {"AarccosX()", "%A*arccos(%X)"},
    /* 31 */ {"AarctanX()", "%A*arctan(%X)"},
    /* 32 */ {"DaddAsinBdotXaddC()", "%A*sin(%B*%X+%C)+%D"},
    /* 33 */ {"DaddAcosBdotXaddC()", "%A*cos(%B*%X+%C)+%D"},
    /* 34 */ {"BaddAcosXpow2()", "%A*(cos(%X))^2+%B"},
    /* 35 */ {"derivative()", "derivative(%X,%Y)"},
    /* 36 */ {"secondDerivative()", "secondDerivative(%X,%Y)"},
    /* 37 */ {"derivativeTimeShift()", "derivativeTimeShift(%X,%Y)"},
    /* 38 */ {"secondDerivativeTimeShift()", "secondDerivativeTimeShift(%X,%Y)"},
    /* 39 */ {"integralStandard()", "integral(%X,%Y)"},
    /* 40 */ {"delta()", "delta(%X)"},
    /* 41 */ {"rms()", "rms(%X)"},
    /* 42 */ {"rate()", "rate(%X,%Y,%A,%B,%C,%D,%E)"},
    /* 43 */ {"lowPassFilter()", "lowPassFilter(%Y,%X,%A,%B)"},
    /* 44 */ {"highPassFilter()", "highPassFilter(%Y,%X,%A,%B)"},
    /* 45 */ {"bandPassFilter()", "bandPassFilter(%Y,%X,%A,%B)"},
    /* 46 */ {"bandStopFilter()", "bandStopFilter(%Y,%X,%A,%B)"},
    /* 47 */ {"timeDecayFilter()", "timeDecayFilter(%Y,%X,%A)"},
    /* 48 */ {"sqrtXXaddYY()", "sqrt(%X^2+%Y^2)"},
    /* 49 */ {"arctan2YX()", "arctan2(%Y,%X)"},
    /* 50 */ {"centerofmass()", "centerofmass()"},
    /* 51 */ {"polar_radius()", "polar_radius(%X,%Y)"},
    /* 52 */ {"polar_theta()", "polar_theta(%X,%Y)"},
    /* 53 */ {nullptr, nullptr},
    /* 54 */ {"log100divX()", "log(100/%X)"},
    /* 55 */ {"derivative()", "derivative(%X,%Y)"},
    /* 56 */ {"secondDerivative()", "secondDerivative(%X,%Y)"},
    /* 57 */ {"beatsPerMinute()", "beatsPerMinute(%X,%Y,%A,%B,%C,%D,%E)"},
    /* 58 */ {"integral()", "-1*integral(%X+%A,%Y)"},
    /* 59 */ {"systolic()", "systolic(%X,%Y)"},
    /* 60 */ {"diastolic()", "diastolic(%X,%Y)"},
    /* 61 */ {"pulse()", "pulse(%X,%Y)"},
    /* 62 */ {"meanArterialPressure()", "meanArterialPressure(%X,%Y)"},
    /* 63 */ {"resistance()", "1000.0*%X/%Y"},
    /* 64 */ {"power()", "%X*%Y"},
    /* 65 */ {"energy()", "integral(%X,%Y)/1000.0"},
    /* 66 */ {"lowPassFilter()", "lowPassFilter(%Y,%X,%A,%B)"},
    /* 67 */ {"highPassFilter()", "highPassFilter(%Y,%X,%A,%B)"},
    /* 68 */ {nullptr, nullptr},
    /* 69 */ {"BlockedToBlocked()", "BlockedToBlocked(%X,%Y,%Z)"},
    /* 70 */ {"BlockedToUnblocked()", "BlockedToUnblocked(%X,%Y,%Z)"},
    /* 71 */ {"PendulumPeriod()", "PendulumPeriod(%X,%Y)"},
    /* 72 */ {"AdivX()", "%A/%X"},
    /* 73 */ {"stepColumnBased()", "stepColumnBased(%X,%A,%B,%C,%D)"},
    /* 74 */ {"derivativeTimeShift()", "derivativeTimeShift(%X,%Y)"},
    /* 75 */ {"secondDerivativeTimeShift()", "secondDerivativeTimeShift(%X,%Y)"},
    /* 76 */ {"BlockedToUnblockedMidTimes()", "BlockedToUnblockedMidTimes(%X,%Y,%Z)"},
    /* 77 */ {"XsubY()", "%X-%Y"},
    /* 78 */ {"XdivYsubZ()", "%X/(%Y-%Z)"},
    /* 79 */ {"PL_PULSE_TIME", "PL_PULSE_TIME"},
    /* 80 */ {"PL_LAUNCH_SPEED", "PL_LAUNCH_SPEED"},
    /* 81 */ {"PL_GATE_TIME", "PL_GATE_TIME"},
    /* 82 */ {"PL_TIME_OF_FLIGHT", "PL_TIME_OF_FLIGHT"},
    /* 83 */ {nullptr, nullptr},
    /* 84 */ {"AsubX()", "%A-%X"},
    /* 85 */ {"AsublogX()", "%A-log(%X)"},
    /* 86 */ {"AdotXpowBdotYpowC", "%A*%X^%B*%Y^%C"},
    /* 87 */ {"AdotXaddBdotY", "%A*%X+%B*%Y"},
    /* 88 */ {"BaddexpsubCdotX", "%A*exp(-%C*%X)+%B"},
};
// Kept apart from the table because its type is not a position in it.
constexpr Equation kCustomEquation = {"CUSTOM", "CUSTOM"};

// The pointer to member picks the name or the formula, so one lookup serves both. A gap such as 53
// gives null without a log entry, unlike a number past the end.
const char* text_of_type(QorUdmEqType type, const char* Equation::*text) {
  if (type == kQorUdmEqCustom) return kCustomEquation.*text;
  if (type < std::size(kEquations)) return kEquations[type].*text;
  UDM_LOG(kLogError, "equation_type %u is out of range", static_cast<unsigned>(type));
  return nullptr;
}

// The lowest type when several have the text.
QorUdmEqType type_of_text(const char* wanted, const char* Equation::*text) {
  // Null, like an unknown text, gives kQorUdmEqNone.
  if (wanted == nullptr) return kQorUdmEqNone;
  if (std::strcmp(wanted, kCustomEquation.*text) == 0) return kQorUdmEqCustom;
  for (const Equation& equation : kEquations) {
    // The gaps have null texts, which strcmp can't take.
    if (equation.*text != nullptr && std::strcmp(wanted, equation.*text) == 0) {
      // The distance from the start of the table is the type. As the first match wins, a type may
      // not survive the way to text and back: 72 is named "AdivX()" and comes back as 5.
      return static_cast<QorUdmEqType>(&equation - kEquations);
    }
  }
  return kQorUdmEqNone;
}

}  // namespace

const char* eq_func_name_from_type(QorUdmEqType type) {
  return text_of_type(type, &Equation::name);
}

const char* eq_func_from_type(QorUdmEqType type) {
  return text_of_type(type, &Equation::formula);
}

// The whole name has to match, with its parentheses where the table has them: "XaddA" is not
// found.
QorUdmEqType eq_func_type_from_name(const char* name) {
  return type_of_text(name, &Equation::name);
}

// Compares character by character, not as mathematics, so "%X + %A" doesn't match "%X+%A".
QorUdmEqType eq_func_type_from_func(const char* formula) {
  return type_of_text(formula, &Equation::formula);
}
