#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "document/qor_udm.h"
#include "src/host/Var.h"
#include "src/sensors/SpectrumDataMode.h"

namespace qor {

enum class CollectionMode : int32_t {
  kTimeBased = 0,
  kEventsWithEntry = 1,
  kSelectedEvents = 2,
  kDropCounting = 3,
  kFullSpectrum = 4,
  kManual = 5,
  kPhotogateTiming = 6,
  kLiveReadouts = 7,  // nothing is collected; it has no name for the client
};

// "time-based" and the other names; any other text is time-based, with a warning.
CollectionMode CollectionModeFromString(const std::string& name);

// Any text that is no name means absorbance.
SpectrumDataMode SpectrumDataModeFromString(const std::string& name);

// Empty for a value without a name.
std::string_view CollectionModeToString(CollectionMode mode);
std::string_view SpectrumDataModeToString(SpectrumDataMode mode);

// The records below carry a collection's settings between the client, the engine, the devices and
// the document. Each reads a client's dictionary, starting from the defaults given here, and throws
// std::invalid_argument when the dictionary won't do. They are trivially copyable, so that the
// collection thread can take a whole copy at any time.

// Starts a run when a sensor's value crosses a threshold.
struct CollectionTrigger {
  CollectionTrigger() = default;
  explicit CollectionTrigger(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  bool enabled = false;
  int32_t prestore = 0;  // measurements kept from before the trigger
  uint32_t sensor = 0;
  int32_t slope = 0;  // above 0: rising through the threshold; below: falling; 0: never
  double threshold = 0;
};

struct TimeGraphParams {
  TimeGraphParams() = default;
  explicit TimeGraphParams(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  double delta = 0.5;  // seconds between samples
  bool continuous = false;
  bool remoteLogging = false;                     // the device logs on its own
  double duration = 10;                           // seconds
  QorUdmTimeUnit units = kQorUdmTimeUnitSeconds;  // of the time column, not of these numbers
  CollectionTrigger triggering;
  bool waitForArm = true;
  bool stopAtDuration = true;
};

struct EventsModeParams {
  EventsModeParams() = default;
  explicit EventsModeParams(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  double delta = 0.25;
  bool average = false;
};

struct DropCountingParams {
  DropCountingParams() = default;
  explicit DropCountingParams(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  double delta = 0.1;
};

// What passes the photogate in its motion mode.
enum class QorUdmMotionDevice : int32_t {
  kTarvishPicketFence = 0,
  kCartPicketFence = 1,
  kBarTape = 2,
  kBrennPulleyInGroove = 3,
  kBrennPulleyOutsideEdge = 4,
  kUserDefined = 5,
};

struct PhotogateTimingParams {
  // A unit's text: at most nine bytes and a terminating zero.
  using TrivialString = std::array<char, 10>;
  enum SubMode : int32_t { kNone, kMotion, kGate, kPulse, kPendulum, kProjectile };

  PhotogateTimingParams() = default;
  explicit PhotogateTimingParams(const pp::Var& value);
  pp::VarDictionary GetDictionary() const;

  double delta = 0.1;
  int32_t subMode = kNone;
  int32_t numEvents = -1;  // no limit
  bool keepCollecting = false;
  QorUdmMotionDevice objectId = QorUdmMotionDevice::kTarvishPicketFence;
  double barWidth = 0.05;
  TrivialString barWidthUnits{"m"};
  bool endAfterTrial = true;
  double flagWidth = 0.05;
  TrivialString flagWidthUnits{"m"};
  double gateSeparation = 0.02;
  TrivialString gateSeparationUnits{"m"};
  bool projectileUsesGateSeparation = true;
  double projectileValue = 0.05;
  TrivialString projectileUnits{"m"};
};

// Reads one key of a client's dictionary. False, and `out` as it was, unless the value has the
// type: int takes integers only, double any number, a unit at most nine bytes.
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, int32_t& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, double& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, bool& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key, std::string& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  PhotogateTimingParams::TrivialString& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  pp::VarDictionary& out);
bool GetDictValue(const pp::VarDictionary& dictionary, const std::string& key,
                  QorUdmMotionDevice& out);

// How much of a text is a number. Only kComplete gives one to use.
enum class ParseResult { kEmpty = 0, kComplete = 1, kPartial = 2, kNone = 3 };
ParseResult ParseDouble(const std::string& text, double& out);
// The same for a client's value: a number counts as complete; what is no text either, as empty.
ParseResult ParseVarDouble(const pp::Var& value, double& out);

// The dictionary form of the photogate record. Marshall reads it, Unmarshall writes it.
bool Marshall(const pp::VarDictionary& dictionary, PhotogateTimingParams& out);
bool Unmarshall(pp::VarDictionary& dictionary, const PhotogateTimingParams& in);

// What the engine hands to the devices.
struct CollectionParams {
  double delta = 0.5;
  double duration = -1;
  CollectionMode mode = CollectionMode::kTimeBased;
  CollectionTrigger trigger;
  bool remoteLogging = false;
  QorUdmTimeUnit units = kQorUdmTimeUnitSeconds;
};

}  // namespace qor
