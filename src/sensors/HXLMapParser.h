#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "src/sensors/FuncType.h"

namespace qor {

struct CalcColumnInfo;
class Calibration;
class Conversion;
class SensorInfo;

// Reads a device map: the XML text in which a device of the newer family describes itself and its
// channels. A real device has the text in its memory; for simulated ones there are built-in maps
// (src/sensors/maps/). What a map doesn't say has a default, and so has everything without a map.
//
// One thread at a time may parse. The getters can be used beside that, except beside SetSensorMap.
class HXLMapParser {
 public:
  // How one channel of a built-in map is simulated. In a mask, bit n stands for channel n.
  struct Signal {
    int channel;
    FuncType function;
    std::vector<double> coefficients;
    uint32_t exclusivityMask = 0;  // the channels that enabling this one switches off
  };
  struct SensorMapEntry {
    std::string_view orderCode;
    uint32_t channelMask;
    uint32_t defaultChannelMask;
    std::vector<Signal> signals;
  };
  // The built-in maps.
  static const std::vector<SensorMapEntry>& SensorMaps();

  // Without a map, until SetSensorMap.
  HXLMapParser();
  // With a built-in map. Throws std::out_of_range when the order code has none.
  explicit HXLMapParser(const std::string& orderCode);
  virtual ~HXLMapParser();

  // Replaces the map and reads its device section. An empty text does nothing; one that isn't XML,
  // declares entities or is longer than 64 kB leaves no map.
  void SetSensorMap(const std::string& text);
  bool HasMap() const { return mDocument != nullptr; }

  // ---- the device; times are in seconds

  void ParseHXLMapForDeviceInfo();
  double GetMapVersion() const { return mMapVersion; }
  bool HasStoreChanMask() const { return mHasStoreChanMask; }
  double GetDeltaMin() const { return mDeltaMin; }
  double GetDeltaMax() const { return mDeltaMax; }
  double GetDeltaTypical() const { return mDeltaTypical; }
  double GetDuration() const { return mDuration; }
  bool SamplesAtZero() const { return mSampleAtZero; }

  // ---- its channels; each call makes new objects

  // Never null. The defaults are what the device itself says of the channel; its typical period
  // counts only without a map.
  std::shared_ptr<SensorInfo> ParseHXLMapForChannel(
      int channel, const std::string& baseUnitDefault, const std::string& columnNameDefault,
      std::optional<double> typicalPeriodDefault = std::nullopt) const;
  // Null when the map has no such unit, or converts it in an unknown way.
  std::shared_ptr<Conversion> ParseHXLMapForConversionInfo(const std::string& unitId,
                                                           const std::string& columnNameDefault,
                                                           const std::string& unitsDefault) const;
  // Null when the map has no such column, or its function is unknown.
  std::shared_ptr<CalcColumnInfo> ParseHXLMapForCalcColumnInfo(
      const std::string& calcColumnId) const;

  // The first node that an XPath query selects. One that is there but empty is the empty text.
  double ParseHXLMapForValueAtPath(const std::string& xpath, double defaultValue) const;

  // ---- the built-in row of the order code

  uint32_t GetChannelMask() const { return mChannelMask; }
  uint32_t GetDefaultChannelMask() const { return mDefaultChannelMask; }
  // What the row doesn't have is kAuto, NaN, empty or 0.
  FuncType GetFunctionForChannel(int channel) const;
  std::vector<double> GetCoefficients(int channel) const;
  uint32_t GetChannelExclusivityMask(int channel) const;
  std::string GetSoftSensorMap() const;

  // ---- offered, but not called here

  std::string ParseHXLMapForStringAtPath(const std::string& xpath,
                                         const std::string& defaultValue) const;
  double GetCoefficient(int channel, size_t index) const;

 private:
  class Document;
  class Element;

  // Null for no row, or no signal of the channel.
  const SensorMapEntry* FindRow() const;
  const Signal* FindSignal(int channel) const;

  std::shared_ptr<Calibration> ParseCalibration(const Element& sensor) const;
  void ParseUnits(const Element& sensor, const std::string& baseUnitDefault,
                  const std::string& columnNameDefault, Calibration& calibration) const;

  const std::string mOrderCode;
  std::unique_ptr<const Document> mDocument;
  bool mHasStoreChanMask = false;
  double mMapVersion = 0.0;
  double mDeltaMin = 0.0;
  double mDeltaMax = 1.0;
  double mDeltaTypical = 1.0;
  double mDuration = 180.0;
  bool mSampleAtZero = true;
  uint32_t mChannelMask = 2;
  uint32_t mDefaultChannelMask = 2;
};

}  // namespace qor
