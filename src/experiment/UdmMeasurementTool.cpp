/*
 * Translates a measuring tool on a movie between the client's dictionary and its record, through a
 * field table for the points and the movie and a name list for the type. The mask gathers what was
 * read, for the inherited Store() to write.
 */
#include "src/experiment/UdmMeasurementTool.h"

#include "src/experiment/UdmFields.h"
#include "src/host/Logger.h"

namespace qor {
namespace {

using Record = _QorUdmMeasurementTool;
// Both coordinates of a point share a bit, so a dictionary with x1 alone also has the record's y1
// written. That is why the record should be fetched before.
constexpr std::tuple kFields{
    UdmField{"x1", &Record::vertex1_x, kQorUdmMeasurementToolMaskVertex1},
    UdmField{"y1", &Record::vertex1_y, kQorUdmMeasurementToolMaskVertex1},
    UdmField{"x2", &Record::vertex2_x, kQorUdmMeasurementToolMaskVertex2},
    UdmField{"y2", &Record::vertex2_y, kQorUdmMeasurementToolMaskVertex2},
    UdmField{"cx", &Record::vertex3_x, kQorUdmMeasurementToolMaskVertex3},
    UdmField{"cy", &Record::vertex3_y, kQorUdmMeasurementToolMaskVertex3},
    UdmField{"movieId", &Record::movie_id, kQorUdmMeasurementToolMaskMovie},
};

constexpr const char* kTypes[] = {"distance", "angle"};

}  // namespace

bool UdmMeasurementTool::ApplyDictionary(const pp::VarDictionary& dictionary) {
  // Bits of an earlier call must not survive into this one, whichever way it ends.
  info->mask = 0;
  if (const pp::Var name = dictionary.Get("type"); name.is_string()) {
    const auto type = ValueOfName(name.AsStringView(), kTypes);
    if (!type) {
      Log(LogLevel::kError, "Unknown type of measurement tool: %s", name.AsString().c_str());
      return false;
    }
    info->type = *type;
    info->mask = kQorUdmMeasurementToolMaskType;
  }
  info->mask |= ReadFields(dictionary, *info, kFields);
  return true;
}

pp::VarDictionary UdmMeasurementTool::GetDictionary() const {
  pp::VarDictionary dictionary;
  dictionary.Set("id", static_cast<int32_t>(id));
  dictionary.Set("type", NameOfValue(info->type, kTypes, "unknown"));
  WriteFields(dictionary, *info, kFields);
  return dictionary;
}

}  // namespace qor
