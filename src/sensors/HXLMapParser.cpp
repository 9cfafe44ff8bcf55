/*
 * Turns the XML text of a sensor map into the values for a device and into a SensorInfo, with its
 * calibration, units and calculated columns, for a channel. SetSensorMap parses the text into a
 * Document, which also indexes the elements that are looked up by id, and then reads the
 * device-wide values. ParseHXLMapForChannel comes after that, because those values are its
 * fallbacks. It reads through Element, which answers with a default for whatever the map lacks, so
 * a channel gets a usable description even without a map.
 */
#include "src/sensors/HXLMapParser.h"

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "src/host/Logger.h"
#include "src/platform/Numbers.h"
#include "src/sensors/CalcColumnInfo.h"
#include "src/sensors/Calibration.h"
#include "src/sensors/SensorInfo.h"

namespace qor {
namespace {

// Makes a deleter type from one of the C library's free functions, so that a unique_ptr can own
// what that library allocates without storing a function pointer.
template <auto Free>
struct Freeing {
  template <class T>
  void operator()(T* pointer) const {
    Free(pointer);
  }
};

constexpr const char* kPlotted = "cartesian_dependent";

// The built-in maps have an eighth of it.
constexpr size_t kLongestMap = 64 * 1024;

// What is looked up by an id, as the queries for all of its ids.
constexpr char kSensors[] = "/HXLMap/Channels/Sensor/@Channel";
// Sensors without an ID are left out, because a column found here stands for its sensor's ID.
constexpr char kColumnsOfSensors[] = "/HXLMap/Channels/Sensor[@ID]/Column/@ID";
constexpr char kUnits[] = "/HXLMap/Units/Unit/@ID";
constexpr char kConversions[] = "/HXLMap/Conversions/Conversion/@ID";
constexpr char kCalcColumns[] = "/HXLMap/CalcColumns/CalcColumn/@ID";

using Nodes = std::vector<xmlNodePtr>;

// A missing node and a text that is no number, for which libxml2 gives NaN, both yield
// `otherwise`.
double ToNumber(xmlNodePtr node, double otherwise) {
  const double value = node ? xmlXPathCastNodeToNumber(node) : otherwise;
  return std::isnan(value) ? otherwise : value;
}

// Only a missing node yields `otherwise`; one that is there but empty yields an empty string. The
// text from libxml2 is a copy that the caller must release with xmlFree.
std::string ToText(xmlNodePtr node, const std::string& otherwise = "") {
  if (!node) return otherwise;
  const std::unique_ptr<xmlChar, xmlFreeFunc> text(xmlXPathCastNodeToString(node), xmlFree);
  return text ? reinterpret_cast<const char*>(text.get()) : "";
}

// Words in their order, each once: what a map repeats would cost time and say nothing new.
std::vector<std::string> DistinctWords(const std::vector<std::string>& words) {
  std::set<std::string> seen;
  std::vector<std::string> distinct;
  std::ranges::copy_if(words, std::back_inserter(distinct),
                       [&](const std::string& word) { return seen.insert(word).second; });
  return distinct;
}

}  // namespace

// A parsed map. Its text comes from a device's memory, so it isn't trusted.
class HXLMapParser::Document {
 public:
  // Null when the text won't do.
  static std::unique_ptr<const Document> Parse(std::string_view text) {
    // The initialization of a local static runs once, even when several threads parse their first
    // map together.
    [[maybe_unused]] static const bool initialized = (xmlInitParser(), true);
    const std::unique_ptr<xmlParserCtxt, Freeing<xmlFreeParserCtxt>> parser(xmlNewParserCtxt());
    // The length limit also keeps the cast of the size to int below from overflowing.
    if (!parser || text.size() > kLongestMap) return nullptr;
    // Parsing stops at the first entity declaration, so a short map can't define entities that
    // expand into a huge text.
    parser->sax->entityDecl = [](void* context, const xmlChar*, int, const xmlChar*, const xmlChar*,
                                 xmlChar*) {
      xmlStopParser(static_cast<xmlParserCtxtPtr>(context));
    };
    // Parse errors show only in the result. The `auto` parameter fits the handler type whether or
    // not it takes the error as const.
    parser->sax->serror = [](void*, auto) {};

    auto document = std::make_unique<Document>();
    document->mTree.reset(
        xmlCtxtReadMemory(parser.get(), text.data(), static_cast<int>(text.size()), nullptr,
                          nullptr, XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
    if (!document->mTree || !xmlDocGetRootElement(document->mTree.get())) return nullptr;
    document->mContext.reset(xmlXPathNewContext(document->mTree.get()));
    if (!document->mContext) return nullptr;
    document->mContext->error = [](void*, auto) {};
    // Each query selects attributes, so the parent is the element that carries the id. Elements
    // that repeat an id are kept together in the order of the document. The keys only view the
    // query constants, which live as long as the program.
    for (const char* ids : {kSensors, kColumnsOfSensors, kUnits, kConversions, kCalcColumns}) {
      for (const xmlNodePtr id : document->Select(ids))
        document->mIndex[{ids, ToText(id)}].push_back(id->parent);
    }
    return document;
  }

  // What the query selects, in the order of the document; below the node if there is one.
  Nodes Select(const std::string& xpath, xmlNodePtr below = nullptr) const {
    // Evaluating a query sets the current node of the shared XPath context, although this method
    // is const. Queries on one Document must therefore run one at a time.
    const xmlNodePtr from = below ? below : reinterpret_cast<xmlNodePtr>(mTree.get());
    const std::unique_ptr<xmlXPathObject, Freeing<xmlXPathFreeObject>> result(
        xmlXPathNodeEval(from, reinterpret_cast<const xmlChar*>(xpath.c_str()), mContext.get()));
    if (!result || xmlXPathNodeSetIsEmpty(result->nodesetval)) return {};
    // The pointers are copied because the result frees its array on return. The nodes themselves
    // belong to mTree and are valid as long as the Document.
    Nodes nodes(result->nodesetval->nodeTab,
                result->nodesetval->nodeTab + result->nodesetval->nodeNr);
    // Of all nodes only namespaces belong to the result, and end with it.
    std::erase_if(nodes, [](xmlNodePtr node) { return !node || node->type == XML_NAMESPACE_DECL; });
    return nodes;
  }

  // The elements with this id, which should be one.
  Nodes Find(const char* ids, const std::string& id) const {
    const auto found = mIndex.find({ids, id});
    return found == mIndex.end() ? Nodes() : found->second;
  }

 private:
  // The tree comes first so that it is destroyed last: the context and the index both point into
  // it.
  std::unique_ptr<xmlDoc, Freeing<xmlFreeDoc>> mTree;
  std::unique_ptr<xmlXPathContext, Freeing<xmlXPathFreeContext>> mContext;
  std::map<std::pair<std::string_view, std::string>, Nodes> mIndex;
};

// An element of the map, which need not be there, and the values below it. Where there are several,
// the first that has the value gives it.
class HXLMapParser::Element {
 public:
  // Without a document the list of nodes stays empty, and every value read through the element is
  // its default.
  Element(const HXLMapParser& map, const std::string& xpath)
      : mDocument(map.mDocument.get()), mNodes(mDocument ? mDocument->Select(xpath) : Nodes()) {}
  // The element of a list that has the id. One with a quote in it is none.
  Element(const HXLMapParser& map, const char* ids, const std::string& id)
      : mDocument(map.mDocument.get()),
        mNodes(mDocument && id.find('"') == id.npos ? mDocument->Find(ids, id) : Nodes()) {}

  bool IsDefined() const { return !Text("@ID").empty(); }

  std::string Text(const char* path, const std::string& otherwise = "") const {
    return ToText(Find(path), otherwise);
  }
  double Number(const char* path, double otherwise) const {
    return ToNumber(Find(path), otherwise);
  }
  int Integer(const char* path, int otherwise) const {
    return SaturateCast<int>(Number(path, otherwise));
  }
  // Only the number 1 counts as set. So 0 and 2 are false, while a word such as "true" is no
  // number and gives `otherwise`.
  bool Flag(const char* path, bool otherwise) const { return Number(path, otherwise) == 1.0; }

  // Words are separated by any run of white space, including line breaks; a missing path gives an
  // empty list.
  std::vector<std::string> List(const char* path) const {
    std::istringstream text(Text(path));
    std::vector<std::string> words;
    for (std::string word; text >> word;) words.push_back(word);
    return words;
  }

  Range DisplayRange() const {
    return {Number("Display/Scaling/@Min", 0), Number("Display/Scaling/@Max", 10)};
  }
  int DisplayPrecision() const { return Integer("Display/Precision/@Number", 1); }

 private:
  xmlNodePtr Find(const char* path) const {
    for (const xmlNodePtr node : mNodes)
      if (const Nodes found = mDocument->Select(path, node); !found.empty()) return found[0];
    return nullptr;
  }

  // The constructors use mDocument to fill mNodes, so it has to be declared first.
  const Document* const mDocument;
  const Nodes mNodes;
};

HXLMapParser::HXLMapParser() = default;

// An order code without a row throws, so no parser comes into being for it. The masks are taken
// from the row only when its map could be parsed.
HXLMapParser::HXLMapParser(const std::string& orderCode) : mOrderCode(orderCode) {
  const SensorMapEntry* const row = FindRow();
  if (!row) throw std::out_of_range("map::at:  key not found");
  SetSensorMap(GetSoftSensorMap());
  if (!HasMap()) return;
  mDefaultChannelMask = row->defaultChannelMask;
  mChannelMask = row->channelMask;
}

HXLMapParser::~HXLMapParser() = default;

// Empty text leaves the present map in place. Text that can't be parsed removes it, because Parse
// then returns null, but the device values read from an earlier map remain.
void HXLMapParser::SetSensorMap(const std::string& text) {
  if (text.empty()) return;
  mDocument = Document::Parse(text);
  if (HasMap()) ParseHXLMapForDeviceInfo();
}

double HXLMapParser::ParseHXLMapForValueAtPath(const std::string& xpath,
                                               double defaultValue) const {
  const Nodes nodes = HasMap() ? mDocument->Select(xpath) : Nodes();
  return ToNumber(nodes.empty() ? nullptr : nodes[0], defaultValue);
}

std::string HXLMapParser::ParseHXLMapForStringAtPath(const std::string& xpath,
                                                     const std::string& defaultValue) const {
  const Nodes nodes = HasMap() ? mDocument->Select(xpath) : Nodes();
  return ToText(nodes.empty() ? nullptr : nodes[0], defaultValue);
}

// A map that names no mode counts as time based. For another mode the version and the mask flag
// are already set, but the deltas, the duration and the sample at zero keep their former values.
void HXLMapParser::ParseHXLMapForDeviceInfo() {
  const Element root(*this, "/HXLMap");
  mMapVersion = root.Number("@HXLMapVersion", 0);
  mHasStoreChanMask = root.Number("Device/StoreChanMask", 0) != 0;
  Log("HXLMap: MapVersion: %f", mMapVersion);

  const Element collection(*this, "/HXLMap/Device/DataCollection");
  if (const std::string mode = collection.Text("Mode"); !mode.empty() && mode != "time_based") {
    Log("HXLMap: UnSupported Data Collection Mode: %s", mode.c_str());
    return;
  }
  mDeltaMin = collection.Number("Delta/@Min", 0.001);
  mDeltaMax = collection.Number("Delta/@Max", 36000);
  mDeltaTypical = collection.Number("Delta/@Typical", 1);
  mDuration = collection.Number("Duration", 180);
  mSampleAtZero = collection.Flag("SampleAtZero", true);
}

// Builds the description of one channel. A channel that the map doesn't list is no error: its
// element is empty, so the defaults passed in and the device values fill the description.
std::shared_ptr<SensorInfo> HXLMapParser::ParseHXLMapForChannel(
    int channel, const std::string& baseUnitDefault, const std::string& columnNameDefault,
    std::optional<double> typicalPeriodDefault) const {
  const Element sensor(*this, kSensors, std::to_string(channel));
  auto info = SensorInfo::Create(sensor.Text("@ID"), SensorType::kAnalog,
                                 sensor.Text("Column/_Name"), sensor.Integer("@Number", 0));
  if (const std::string mode = sensor.Text("DataMode", "standard"); mode != "standard")
    info->dataMode = SensorInfo::GetSensorDataModeFromId(mode);
  // The caller's period counts only when there is no map. With 0.05 passed in, no map gives 0.05,
  // while a map whose sensor has no typical delta gives mDeltaTypical.
  info->typicalDelta = HasMap() ? sensor.Number("Delta/@Typical", mDeltaTypical)
                                : typicalPeriodDefault.value_or(mDeltaTypical);
  info->minimumDelta = sensor.Number("Delta/@Min", mDeltaMin);
  info->typicalDuration = sensor.Number("Duration", mDuration);
  info->liveReadouts = sensor.Flag("LiveReadouts", true);

  // ParseCalibration creates the object, and ParseUnits and the loop complete it. It goes to the
  // SensorInfo last, because conversions and columns may not change once it is shared.
  const auto calibration = ParseCalibration(sensor);
  ParseUnits(sensor, baseUnitDefault, columnNameDefault, *calibration);
  for (const std::string& id : DistinctWords(sensor.List("Column/CalcColumnIDs")))
    if (auto column = ParseHXLMapForCalcColumnInfo(id))
      calibration->AddCalcColumnInfo(std::move(column));
  info->SetCalibration(calibration);
  return info;
}

std::shared_ptr<Calibration> HXLMapParser::ParseCalibration(const Element& sensor) const {
  // A proportional transform has its factor in coefficient 0, which becomes the slope here: with
  // 2.5 a reading of 2 gives 5. Any other transform uses slope 1 and passes readings through
  // unchanged.
  const bool proportional = sensor.Text("Column/Transform/@Type") == "proportional";
  auto calibration = std::make_shared<LinearCalibration>(
      0.0, proportional ? sensor.Number("Column/Transform/Coeff[@N=\"0\"]", 0) : 1.0);
  // Calibration by the user is offered only for a proportional transform, and there unless the map
  // gives UserWritable a number other than 1.
  calibration->userCalibration =
      proportional && sensor.Flag("Column/Transform/@UserWritable", true);
  calibration->metered = sensor.Text("Column/MeterType", "digital") != "none";
  calibration->plotted = sensor.Text("Column/PlotConfig/@Type", kPlotted) == kPlotted;
  calibration->pointSymbols = sensor.Flag("Column/PlotConfig/@PointSymbols", false);
  calibration->connectLines = sensor.Flag("Column/PlotConfig/@ConnectLines", true);
  calibration->color = sensor.Text("Column/PlotConfig/@Color", "auto");
  calibration->reverse = sensor.Flag("Reverse", false);
  calibration->zero = sensor.Flag("Zero", false);
  return calibration;
}

void HXLMapParser::ParseUnits(const Element& sensor, const std::string& baseUnitDefault,
                              const std::string& columnNameDefault,
                              Calibration& calibration) const {
  std::vector<std::string> unitIds = sensor.List("Column/UnitConversions");
  // The base unit goes to the front, and DistinctWords below drops its later repetition. With base
  // unit a and conversions "b a c" the order becomes a, b, c.
  unitIds.insert(unitIds.begin(), sensor.Text("Column/BaseUnit", baseUnitDefault));
  const Element base(*this, kUnits, unitIds.front());
  // The calibration takes the conversion id of its base unit, and the conversion with the same id
  // is thereby recognized as the base one.
  calibration.id = base.Text("ConversionID");
  calibration.SMAXY = base.Number("Display/Scaling/@SMAXY", 0);

  const std::string columnName = sensor.Text("Column/_Name", columnNameDefault);
  for (const std::string& unitId : DistinctWords(unitIds)) {
    auto conversion = ParseHXLMapForConversionInfo(unitId, columnName, baseUnitDefault);
    // A unit that is undefined, or whose conversion type isn't supported, gets a conversion that
    // leaves values unchanged. It keeps the unit's conversion id, so that a base unit still
    // matches the id of the calibration.
    if (!conversion) {
      conversion = std::make_shared<Conversion>();
      conversion->id = Element(*this, kUnits, unitId).Text("ConversionID");
      conversion->columnName = columnName;
      conversion->units = conversion->internalUnits = baseUnitDefault;
      conversion->decimalPlaces = 3;
    }
    calibration.AddConversion(std::move(conversion));
  }
}

// Returns null for an undefined unit or an unsupported conversion type, and ParseUnits then
// supplies a substitute.
std::shared_ptr<Conversion> HXLMapParser::ParseHXLMapForConversionInfo(
    const std::string& unitId, const std::string& columnNameDefault,
    const std::string& unitsDefault) const {
  const Element unit(*this, kUnits, unitId);
  if (!unit.IsDefined()) return nullptr;
  auto conversion = std::make_shared<Conversion>();
  conversion->id = unit.Text("ConversionID");
  // A unit without a conversion id keeps the slope 1 and intercept 0 of a new Conversion.
  if (!conversion->id.empty()) {
    const Element line(*this, kConversions, conversion->id);
    const std::string type = line.Text(".//@Type");
    if (!type.empty() && type != "linear" && type != "position") {
      Log("*** HXLMap: Unsupported Conversion type: %s", type.c_str());
      return nullptr;
    }
    // Here coefficient 0 is the intercept and 1 the slope, unlike in a proportional transform.
    // With 32 and 1.8 a value of 25 is shown as 77.
    conversion->intercept = line.Number("Coeff[@N=\"0\"]", 0);
    conversion->slope = line.Number("Coeff[@N=\"1\"]", 1);
  }
  conversion->columnName = unit.Text("Display/_ColumnName", columnNameDefault);
  conversion->units = conversion->internalUnits = unit.Text("_Symbol", unitsDefault);
  conversion->SMAXY = unit.Number("Display/Scaling/@SMAXY", 0);
  conversion->decimalPlaces = unit.DisplayPrecision();
  conversion->range = unit.DisplayRange();
  return conversion;
}

// Null means that the column is undefined or its function has no known equation type; the caller
// then leaves it out and goes on with the next.
std::shared_ptr<CalcColumnInfo> HXLMapParser::ParseHXLMapForCalcColumnInfo(
    const std::string& calcColumnId) const {
  const Element element(*this, kCalcColumns, calcColumnId);
  if (!element.IsDefined()) return nullptr;
  auto column = std::make_shared<CalcColumnInfo>();
  column->functionName = element.Text("Equation/Form");
  column->eqType = GetEqTypeFromFunctionName(column->functionName, true);
  if (column->eqType == kQorUdmEqNone) return nullptr;

  column->id = calcColumnId;
  column->name = element.Text("_Name");
  column->units = element.Text("_UnitSymbol");
  column->precision.precision = element.DisplayPrecision();
  column->range = element.DisplayRange();
  // For any other mode the column keeps the scale mode that a new CalcColumnInfo has.
  if (element.Text("Display/Scaling/@Mode") == "scale_to_fit_show_origin")
    column->scaleMode = ScaleModeType::kAutoscaleFromZero;
  column->plotted = element.Text("PlotConfig/@Type", kPlotted) == kPlotted;
  column->pointSymbols = element.Flag(".//PlotConfig/@PointSymbols", false);
  column->connectLines = element.Flag(".//PlotConfig/@ConnectLines", true);
  column->color = element.Text(".//PlotConfig/@Color", "auto");
  column->replaceDependent = element.Flag("ReplaceDependent", false);
  column->metered = element.Text("MeterType", "digital") != "none";
  // A channel's column is known by its sensor's id; others, such as the time, keep their own.
  for (const std::string& id : element.List("Equation/Dependents")) {
    // If column C1 lies within the sensor S7, C1 becomes S7. An id that matches no such column
    // finds no element, so Text returns the id itself.
    const Element source(*this, kColumnsOfSensors, id);
    column->dependents.push_back(source.Text("ancestor::Sensor/@ID", id));
  }
  return column;
}

}  // namespace qor
