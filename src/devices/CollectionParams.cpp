/*
 * Turns the client's settings dictionaries into typed records and back. A record's constructor
 * checks that it was given a dictionary, reads each key through the GetDictValue overload that
 * fits the field, and throws through Refuse when something it demands is absent or of the wrong
 * type; GetDictionary goes the other way. Enumerations pass through name tables that Find searches
 * in either direction, so one table row serves both reading and writing. The photogate record has
 * a nested form that depends on its sub mode, so Marshall and Unmarshall handle it. The functions
 * share nothing but constant tables.
 */
#include "src/devices/CollectionParams.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <stdexcept>
#include <string_view>
#include <type_traits>

#include "src/host/Logger.h"
#include "src/platform/Numbers.h"

namespace qor {
namespace {

// One row of a name table. The text is only a view, so it has to point at something that outlives
// the table, as the literals below do.
template <class Value>
struct Name {
  Value value;
  std::string_view text;
};

constexpr Name<CollectionMode> kModes[] = {
    {CollectionMode::kTimeBased, "time-based"},
    {CollectionMode::kEventsWithEntry, "events-with-entry"},
    {CollectionMode::kSelectedEvents, "selected-events"},
    {CollectionMode::kDropCounting, "drop-counting"},
    {CollectionMode::kFullSpectrum, "full-spectrum"},
    {CollectionMode::kManual, "manual"},
    {CollectionMode::kPhotogateTiming, "photogate-timing"},
};

constexpr Name<SpectrumDataMode> kSpectrumModes[] = {
    {SpectrumDataMode::kRaw, "raw"},
    {SpectrumDataMode::kAbsorbance, "absorbance"},
    {SpectrumDataMode::kTransmittance, "transmittance"},
    {SpectrumDataMode::kIntensity, "intensity"},
    {SpectrumDataMode::kFluorescence, "fluorescence"},
};

// The rows hold int32_t and not SubMode because the record's field is an int32_t, and Find by
// value needs both types to be the same. kNone has no row, so a record left at its defaults can't
// be written as a dictionary.
constexpr Name<int32_t> kSubModes[] = {
    {PhotogateTimingParams::kMotion, "motion"},
    {PhotogateTimingParams::kGate, "gate"},
    {PhotogateTimingParams::kPulse, "pulse"},
    {PhotogateTimingParams::kPendulum, "pendulum"},
    {PhotogateTimingParams::kProjectile, "projectile"},
};

constexpr Name<QorUdmMotionDevice> kMotionDevices[] = {
    {QorUdmMotionDevice::kTarvishPicketFence, "tarvish_picket_fence"},
    {QorUdmMotionDevice::kCartPicketFence, "cart_picket_fence"},
    {QorUdmMotionDevice::kBarTape, "bar_tape"},
    {QorUdmMotionDevice::kBrennPulleyInGroove, "brenn_pulley_in_groove"},
    {QorUdmMotionDevice::kBrennPulleyOutsideEdge, "brenn_pulley_outside_edge"},
    {QorUdmMotionDevice::kUserDefined, "user_defined"},
};

// Compares the whole text, case included, and answers a pointer into the table, or null. A
// std::string argument ends up here as well: the overload below drops out, since its Value can't
// be both the table's type and a string.
template <class Value, size_t N>
const Name<Value>* Find(const Name<Value> (&names)[N], std::string_view text) {
  const auto* found =
      std::find_if(names, names + N, [&](const auto& name) { return name.text == text; });
  return found == names + N ? nullptr : found;
}

template <class Value, size_t N>
const Name<Value>* Find(const Name<Value> (&names)[N], Value value) {
  const auto* found =
      std::find_if(names, names + N, [&](const auto& name) { return name.value == value; });
  return found == names + N ? nullptr : found;
}

// The client's logs are searched for these numbers.
[[noreturn]] void Refuse(const char* record, int number, const std::string& fault) {
  // Yields, for instance, EventsModeParams, 151: Incomplete input: "delta" must be a number.
  throw std::invalid_argument(std::string(record) + ", " + std::to_string(number) + ": " + fault);
}

pp::VarDictionary RequireDictionary(const pp::Var& value, const char* record, int number) {
  if (!value.is_dictionary()) Refuse(record, number, "Input is not a dictionary");
  return pp::VarDictionary(value);
}

// Demands a key. The type of `out` selects the GetDictValue overload and, on failure, the wording
// of the message.
template <class Value>
void Require(const pp::VarDictionary& dictionary, const std::string& key, Value& out,
             const char* record, int number) {
  if (GetDictValue(dictionary, key, out)) return;
  // bool has to be asked about first: it is an arithmetic type too, and would otherwise be
  // reported as a number.
  const char* type = std::is_same_v<Value, bool>          ? "a bool"
                     : std::is_arithmetic_v<Value>        ? "a number"
                     : std::is_same_v<Value, std::string> ? "a text"
                                                          : "an object";
  Refuse(record, number, "Incomplete input: \"" + key + "\" must be " + type);
}

// Angular motion has no bar that passes a gate once, and so fewer settings.
bool IsAngular(const PhotogateTimingParams::TrivialString& unit) {
  // Built from the pointer, the view ends at the first zero. A view of the whole array would count
  // its ten bytes and never equal "rad".
  const std::string_view text(unit.data());
  return text == "rad" || text == "rev" || text == "°";
}

// Reads the keys that belong to out.subMode, which must be set beforehand. The key "units" goes to
// a different field in each sub mode, and the fields of the other sub modes keep their values. On
// false, some fields may already have been overwritten.
bool ReadSubMode(const pp::VarDictionary& params, PhotogateTimingParams& out) {
  std::string type;
  switch (out.subMode) {
    case PhotogateTimingParams::kMotion:
      // The unit is needed first because it decides what else is demanded: with "rad" a barWidth
      // completes the input, with "m" objectId and endAfterTrial must be there too.
      if (!GetDictValue(params, "units", out.barWidthUnits) ||
          !GetDictValue(params, "barWidth", out.barWidth))
        return false;
      return IsAngular(out.barWidthUnits) ||
             (GetDictValue(params, "objectId", out.objectId) &&
              GetDictValue(params, "endAfterTrial", out.endAfterTrial));
    case PhotogateTimingParams::kGate:
      return GetDictValue(params, "flagWidth", out.flagWidth) &&
             GetDictValue(params, "units", out.flagWidthUnits);
    case PhotogateTimingParams::kPulse:
      return GetDictValue(params, "gateSeparation", out.gateSeparation) &&
             GetDictValue(params, "units", out.gateSeparationUnits);
    case PhotogateTimingParams::kProjectile:
      if (!GetDictValue(params, "type", type) ||
          !GetDictValue(params, "units", out.projectileUnits) ||
          !GetDictValue(params, "value", out.projectileValue))
        return false;
      // Any other text selects the diameter, without a complaint.
      out.projectileUsesGateSeparation = type == "gate-separation";
      return true;
    // A pendulum has no settings of its own, so whatever its params hold is ignored.
    default:
      return true;
  }
}

}  // namespace

CollectionMode CollectionModeFromString(const std::string& name) {
  if (const auto* mode = Find(kModes, name)) return mode->value;
  Log(LogLevel::kWarning, "unknown mode '%s'", name.c_str());
  return CollectionMode::kTimeBased;
}

std::string_view CollectionModeToString(CollectionMode mode) {
  const auto* name = Find(kModes, mode);
  return name ? name->text : std::string_view();
}

// Unlike an unknown collection mode, an unknown name is replaced here without a warning.
SpectrumDataMode SpectrumDataModeFromString(const std::string& name) {
  const auto* mode = Find(kSpectrumModes, name);
  return mode ? mode->value : SpectrumDataMode::kAbsorbance;
}

std::string_view SpectrumDataModeToString(SpectrumDataMode mode) {
  const auto* name = Find(kSpectrumModes, mode);
  return name ? name->text : std::string_view();
}

CollectionTrigger::CollectionTrigger(const pp::Var& value) {
  const pp::VarDictionary dictionary(value);
  const pp::Var on = dictionary.Get("enabled");
  // A missing flag passes this check; one that is present but isn't a bool, such as the number 1,
  // is refused.
  if (!on.is_undefined() && !on.is_bool())
    Refuse("CollectionTrigger", 129, "Invalid triggering configuration");
  enabled = on.AsBool();
  // A disabled trigger needs no further keys, and its other fields stay at their defaults.
  if (!enabled) return;

  // All four are checked before the first is read, so the reads below can count on numbers.
  for (const char* key : {"prestore", "sensor", "slope", "threshold"})
    if (!dictionary.Get(key).is_number())
      Refuse("CollectionTrigger", 163, "Incomplete triggering configuration");
  prestore = dictionary.Get("prestore").AsInt();
  sensor = static_cast<uint32_t>(dictionary.Get("sensor").AsInt());
  slope = dictionary.Get("slope").AsInt();
  threshold = dictionary.Get("threshold").AsDouble();
}

pp::VarDictionary CollectionTrigger::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("enabled", enabled);
  dictionary.Set("prestore", prestore);
  // The id crosses the dictionary as a signed number and the constructor casts it back, so large
  // ids survive: 3000000000 is written as -1294967296 and read as 3000000000 again.
  dictionary.Set("sensor", static_cast<int32_t>(sensor));
  dictionary.Set("slope", slope);
  dictionary.Set("threshold", threshold);
  return dictionary;
}

TimeGraphParams::TimeGraphParams(const pp::Var& value) {
  const pp::VarDictionary dictionary = RequireDictionary(value, "TimeGraphParams", 60);
  // Optional: the answer is ignored, so a missing key or a wrong type leaves the default, true.
  GetDictValue(dictionary, "waitForArm", waitForArm);

  std::string unit;
  pp::VarDictionary trigger;
  // Generic, so that one helper serves doubles, bools, the text and the nested dictionary, each
  // with its own overload and message.
  const auto require = [&](const char* key, auto& out) {
    Require(dictionary, key, out, "TimeGraphParams", 108);
  };
  require("delta", delta);
  require("duration", duration);
  require("continuous", continuous);
  require("remoteLogging", remoteLogging);
  require("triggering", trigger);
  require("units", unit);
  units = qor_udm_time_unit_from_string(unit.c_str());
  // May throw as well, and then the message names CollectionTrigger instead of this record.
  triggering = CollectionTrigger(trigger);
}

// Writes every key that the constructor demands, so that the result can be read back.
pp::VarDictionary TimeGraphParams::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("delta", delta);
  dictionary.Set("duration", duration);
  dictionary.Set("continuous", continuous);
  dictionary.Set("remoteLogging", remoteLogging);
  dictionary.Set("units", qor_udm_time_unit_to_string(units));
  dictionary.Set("triggering", triggering.GetDictionary());
  return dictionary;
}

EventsModeParams::EventsModeParams(const pp::Var& value) {
  const pp::VarDictionary dictionary = RequireDictionary(value, "EventsModeParams", 132);
  average = dictionary.Get("average").AsBool();
  Require(dictionary, "delta", delta, "EventsModeParams", 151);
}

pp::VarDictionary EventsModeParams::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("delta", delta);
  dictionary.Set("average", average);
  return dictionary;
}

DropCountingParams::DropCountingParams(const pp::Var& value) {
  const pp::VarDictionary dictionary = RequireDictionary(value, "DropCountingParams", 169);
  Require(dictionary, "delta", delta, "DropCountingParams", 187);
}

pp::VarDictionary DropCountingParams::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("delta", delta);
  return dictionary;
}

PhotogateTimingParams::PhotogateTimingParams(const pp::Var& value) {
  const pp::VarDictionary dictionary = RequireDictionary(value, "PhotogateTimingParams", 204);
  // Marshall may have filled part of the record when it fails; the exception discards it. delta
  // and keepCollecting aren't among the keys read and keep their defaults.
  if (!Marshall(dictionary, *this)) Refuse("PhotogateTimingParams", 213, "Invalid input");
}

pp::VarDictionary PhotogateTimingParams::GetDictionary() const {
  pp::VarDictionary dictionary;
  // Unmarshall touches the dictionary only once it can't fail any more, so after a failure the
  // caller gets an empty one.
  if (!Unmarshall(dictionary, *this)) Log("Failed to unmarshall PhotogateTimingParams");
  return dictionary;
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, int32_t& out) {
  const pp::Var value = dictionary.Get(key);
  if (value.is_int()) out = value.AsInt();
  return value.is_int();
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, double& out) {
  const pp::Var value = dictionary.Get(key);
  if (value.is_number()) out = value.AsDouble();
  return value.is_number();
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, bool& out) {
  const pp::Var value = dictionary.Get(key);
  if (value.is_bool()) out = value.AsBool();
  return value.is_bool();
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, std::string& out) {
  const pp::Var value = dictionary.Get(key);
  if (value.is_string()) out = value.AsString();
  return value.is_string();
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  PhotogateTimingParams::TrivialString& out) {
  std::string text;
  if (!GetDictValue(dictionary, key, text)) return false;
  // One byte must remain for the terminating zero: nine bytes fit into the ten, ten don't. Bytes
  // count here, not characters, so a degree sign in UTF-8 takes two.
  if (text.size() >= out.size()) {
    Log(LogLevel::kError,
        "'%s' exceeds max length of DataCollection::PhotogateTimingParams::TrivialString (%lu)",
        text.c_str(), static_cast<unsigned long>(out.size() - 1));
    return false;
  }
  // Clears what a longer unit left behind. Without this, "m" copied over "rad" would read "mad".
  out.fill('\0');
  std::copy(text.begin(), text.end(), out.begin());
  return true;
}

bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  pp::VarDictionary& out) {
  const pp::Var value = dictionary.Get(key);
  if (value.is_dictionary()) out = pp::VarDictionary(value);
  return value.is_dictionary();
}

// A missing key or a value that is no text fails silently; only an unknown name is logged. `out`
// changes on success alone.
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  QorUdmMotionDevice& out) {
  std::string text;
  if (!GetDictValue(dictionary, key, text)) return false;
  const auto* device = Find(kMotionDevices, text);
  if (device)
    out = device->value;
  else
    Log(LogLevel::kError, "'%s' is not known device type", text.c_str());
  return device != nullptr;
}

bool Marshall(const pp::VarDictionary& dictionary, PhotogateTimingParams& out) {
  const pp::Var events = dictionary.Get("numEvents");
  const pp::Var name = dictionary.Get("subMode");
  const auto* subMode = Find(kSubModes, name.AsStringView());
  // Up to here `out` is untouched. A failure further down, in the params, leaves the new sub mode
  // and event count in it.
  if (!events.is_number() || !subMode) return false;
  // Must come before ReadSubMode, which switches on it.
  out.subMode = subMode->value;
  out.numEvents = events.AsInt();
  return ReadSubMode(pp::VarDictionary(dictionary.Get("params")), out);
}

// The counterpart of Marshall. False for a sub mode or motion device without a name.
bool Unmarshall(pp::VarDictionary& dictionary, const PhotogateTimingParams& in) {
  const auto* subMode = Find(kSubModes, in.subMode);
  if (!subMode) return false;

  pp::VarDictionary params;
  switch (in.subMode) {
    case PhotogateTimingParams::kMotion: {
      // The device is looked up for angular units too, although ReadSubMode doesn't ask for it
      // there.
      const auto* device = Find(kMotionDevices, in.objectId);
      if (!device) {
        Log(LogLevel::kError, "unknown motion device type %d", static_cast<int>(in.objectId));
        return false;
      }
      params.Set("barWidth", in.barWidth);
      params.Set("units", in.barWidthUnits.data());
      params.Set("endAfterTrial", in.endAfterTrial);
      params.Set("objectId", device->text);
      break;
    }
    case PhotogateTimingParams::kGate:
      params.Set("flagWidth", in.flagWidth);
      params.Set("units", in.flagWidthUnits.data());
      break;
    case PhotogateTimingParams::kPulse:
      params.Set("gateSeparation", in.gateSeparation);
      params.Set("units", in.gateSeparationUnits.data());
      break;
    case PhotogateTimingParams::kProjectile:
      params.Set("type",
                 in.projectileUsesGateSeparation ? "gate-separation" : "projectile-diameter");
      params.Set("units", in.projectileUnits.data());
      params.Set("value", in.projectileValue);
      break;
    // A pendulum gets an empty params dictionary, which Marshall accepts.
    default:
      break;
  }
  // Written last, so that the failures above leave the caller's dictionary as it was.
  dictionary.Set("subMode", subMode->text);
  dictionary.Set("numEvents", in.numEvents);
  dictionary.Set("params", params);
  return true;
}

// Blanks at both ends don't count. For two blanks, "12.5", a blank and a newline, first is 2 and
// the last other character is at 5, so 5 + 1 - 2 = 4 characters remain to be parsed. A text of
// nothing but blanks is kEmpty and leaves `out` alone.
ParseResult ParseDouble(const std::string& text, double& out) {
  constexpr std::string_view kBlanks = " \t\n\v\f\r";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string::npos) return ParseResult::kEmpty;
  const std::string_view trimmed =
      std::string_view(text).substr(first, text.find_last_not_of(kBlanks) + 1 - first);
  size_t used = 0;
  // Overwrites `out` before the outcome is known, so the caller has to look at the result before
  // using it.
  out = ParseDouble(trimmed, &used);
  if (used == 0) return ParseResult::kNone;
  // Had the trailing blanks been kept, they would count as unused text here and turn a good number
  // into kPartial.
  return used == trimmed.size() ? ParseResult::kComplete : ParseResult::kPartial;
}

// On kEmpty, `out` keeps its value. A bool ends there too, as it is neither text nor number.
ParseResult ParseVarDouble(const pp::Var& value, double& out) {
  if (value.is_string()) return ParseDouble(value.AsString(), out);
  if (!value.is_number()) return ParseResult::kEmpty;
  out = value.AsDouble();
  return ParseResult::kComplete;
}

}  // namespace qor
