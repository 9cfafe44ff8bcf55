#pragma once

#include <string>
#include <vector>

#include "document/qor_udm_page.h"
#include "src/experiment/UdmRecord.h"
#include "src/host/Var.h"

namespace qor {

// A meter of a document's page: its record, and the record's dictionary for the client. It shows
// one column or one sensor; what finds that sensor again on other hardware is kept with it.
//
// Every operation names the document; false or 0 when the document refuses.
class UdmMeterInfo {
 public:
  UdmMeterInfo() = default;
  UdmMeterInfo(const UdmMeterInfo& other) { Assign(other); }
  UdmMeterInfo& operator=(const UdmMeterInfo& other) {
    if (this != &other) Assign(other);
    return *this;
  }

  // All readable meters in the document's order. None when the experiment was imported without
  // meters.
  static std::vector<UdmMeterInfo> GetAllMeters(unsigned docId);

  // Takes over the keys that the dictionary has, with the right type; Store() then writes just
  // these. Always true.
  bool ApplyDictionary(const pp::VarDictionary& dictionary);
  pp::VarDictionary GetDictionary() const;

  // Adds the meter and takes its id.
  unsigned Add(unsigned docId);
  bool Remove(unsigned docId) const;
  bool Fetch(unsigned docId);
  // Writes what was set; after Fetch() with nothing set, the whole record.
  bool Store(unsigned docId) const;

  // Copies the record and the id.
  void Assign(const UdmMeterInfo& other);

  void SetColumnId(unsigned column) { Set(&Record::column_id, column, kQorUdmMeterMaskColumn); }
  void SetSensorId(unsigned sensor) { Set(&Record::sensor_id, sensor, kQorUdmMeterMaskSensor); }
  void SetSensorMatchAutoId(unsigned autoId) {
    Set(&Record::match_auto_id, autoId, kQorUdmMeterMaskMatch, kAutoId);
  }
  void SetSensorMatchName(const std::string& name);
  void SetMeterVisibility(bool visible) {
    Set(&Record::meter_visibility, visible, kQorUdmMeterMaskMeterVisibility, kMeterDefault);
  }
  void SetMeterUserVisibility(QorUdmMeterUserVisibility chosen) {
    Set(&Record::meter_visibility_override, chosen, kQorUdmMeterMaskMeterVisibility, kMeterChosen);
  }
  void SetBarVisibility(bool visible) {
    Set(&Record::bar_visibility, visible, kQorUdmMeterMaskBarVisibility, kBarDefault);
  }
  void SetBarUserVisibility(QorUdmMeterUserVisibility chosen) {
    Set(&Record::bar_visibility_override, chosen, kQorUdmMeterMaskBarVisibility, kBarChosen);
  }
  void SetSize(QorUdmMeterSize size) { Set(&Record::size, size, kQorUdmMeterMaskSize); }
  void SetIndex(int index) { Set(&Record::index, index, kQorUdmMeterMaskIndex); }

  unsigned id = 0;
  UdmRecord<_QorUdmMeterInfo, qor_udm_meter_info_destroy> info;

 private:
  using Record = _QorUdmMeterInfo;

  // Fields that the document writes two at a time. One that isn't known must not be written with
  // the other.
  enum Half : uint32_t {
    kAutoId = 1,
    kMeterDefault = 2,
    kMeterChosen = 4,
    kBarDefault = 8,
    kBarChosen = 16,
    kWhole = 31,
  };

  template <class Field, class Value>
  void Set(Field Record::*field, Value value, uint32_t mask, uint32_t half = 0) {
    (*info).*field = static_cast<Field>(value);
    info->mask |= mask;
    mKnown |= half;
  }

  uint32_t mKnown = 0;
};

}  // namespace qor
