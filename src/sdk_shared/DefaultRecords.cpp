/*
 * Builds complete sensor records from two compact tables, one for analog and one for digital
 * sensors. MakeRecord expands a row into a record and seals it with a checksum, and the two public
 * functions put each record at the index of its sensor number. Numbers without a row keep a zeroed
 * record, with no checksum computed. The analog records are built once and shared, while the
 * digital ones are built on each call, because one name in them comes from the caller.
 */
#include "src/sdk_shared/DefaultRecords.h"

#include <string_view>

namespace sdk_shared {
namespace {

// The row with this number in kDigital has empty names, which DigitalDefaultRecords fills in.
constexpr int kControlUnitNumber = 3;

// Holds just what differs between sensors; MakeRecord adds the values that are the same for all.
// Fields are given by position in the tables, so a new or moved field means changing every row.
struct Row {
  uint8_t number;
  std::string_view longName, shortName;
  uint8_t uncertainty, significantFigures, current, averaging;
  float minPeriod, typicalPeriod;
  uint16_t typicalCount, warmUp;
  uint8_t operation;
  int8_t equation;
  float yMin, yMax;
  uint8_t yScale;
  // Pages that a row leaves out are zero, and a B of 0 is what marks them as unused.
  GCalibrationPage pages[3];  // A, B, C, units; a page that is in use has a B
};

// clang-format off
constexpr Row kAnalog[] = {
  // no.  long name              short name   unc  sig  mA   avg  min s    typ s    count  warm  op  eq  ymin   ymax  scale
    {1,   "Thermocouple",        "Temp",      0,   34,  1,   255, 0.005,   0.5,     360,   0,    14, 1,  -200,  1400, 5,
         {{-27.6, 552.6, 0, "(C)"}, {-17.68, 1026.7, 0, "(F)"}, {245.573, 552.6, 0, "(K)"}}},
    {2,   "Voltage (+/-10V)",    "Voltage",   0,   69,  1,   255, 0.00002, 0.1,     150,   0,    2,  1,  -10,   10,   5,
         {{0, 1, 0, "(V)"}}},
    {3,   "Current Probe",       "Current",   0,   69,  255, 255, -1,      0.00002, 180,   0,    14, 1,  -10,   10,   5,
         {{0, 1, 0, "(A)"}}},
    {8,   "Diff. Voltage",       "Voltage",   0,   69,  7,   255, 0.00002, 0.1,     180,   0,    14, 1,  -6.6,  6.6,  5,
         {{6.25, -2.5, 0, "(V)"}}},
    {9,   "Current",             "Current",   0,   86,  7,   255, 0.00002, 0.1,     180,   0,    14, 1,  -0.6,  0.6,  5,
         {{0.625, -0.25, 0, "(A)"}}},
    {10,  "Stainless Temp",      "Temp",      0,   51,  1,   1,   0.5,     0.5,     360,   0,    14, 12, -20,   125,  10,
         {{0.00102119, 0.000222468, 0.000000133342, "(C)"}}},
    {11,  "Voltage (+/-30V)",    "Voltage",   0,   69,  1,   255, 0.00002, 0.1,     150,   0,    2,  1,  -30,   30,   5,
         {{0, 3, 0, "(V)"}}},
    {12,  "TI Light Probe",      "Light",     0,   85,  5,   255, 0.001,   0.05,    200,   0,    14, 1,  0,     1,    5,
         {{0.0006, 0.2, 0, ""}}},
    {13,  "Heart Rate",          "Heart Rt",  0,   68,  1,   1,   0.01,    0.02,    30000, 1,    14, 1,  0,     3,    5,
         {{0, 1, 0, "(v)"}}},
    {14,  "Raw Voltage (0-5V)",  "Voltage",   1,   102, 50,  1,   0.00002, 0.1,     150,   0,    14, 1,  0,     5,    10,
         {{0, 1, 0, "(V)"}}},
    {15,  "EKG",                 "EKG",       0,   85,  255, 255, 0.005,   0.01,    200,   2,    14, 1,  -0.5,  4,    5,
         {{0, 1, 0, "(mV)"}}},
    {16,  "Extra Long Temp",     "Temp",      0,   51,  7,   255, 0.01,    0.5,     360,   0,    14, 1,  -50,   150,  5,
         {{-53.073, 58.341, 0, "(C)"}, {-63.65, 105.15, 0, "(F)"}, {220.1, 58.341, 0, "(K)"}}},
    {17,  "CO2 Gas",             "CO2 Gas",   0,   18,  47,  255, 4,       4,       150,   90,   14, 1,  0,     5000, 5,
         {{0, 2000, 0, "(ppm)"}, {0, 2, 0, "(ppt)"}, {0, 0.2, 0, "(%)"}}},
    {18,  "Oxygen Gas",          "O2 Gas",    0,   52,  2,   255, 1,       1,       300,   2,    14, 1,  15,    25,   5,
         {{0, 6.769, 0, "(%)"}, {0, 67.69, 0, "(ppt)"}, {0, 676.9, 0, "(ppm)"}}},
};

// Digital sensors are numbered apart from analog ones: 2 is the Motion Detector here and a voltage
// probe above, so the tables can't be merged. The order of rows doesn't matter, but each number
// must be unique, or the later row wins, and below kFirstSmartSensorNumber, since it is used as an
// index without a check. Rows 6 and 8 have a second page in the same unit, with a quarter of the
// first one's B.
constexpr Row kDigital[] = {
  // no.  long name              short name   unc  sig  mA   avg  min s    typ s    count  warm  op  eq  ymin   ymax  scale
    {2,   "Motion Detector",     "Pos",       1,   34,  50,  1,   0.02,    0.05,    100,   0,    6,  1,  0,     5,    1,
         {{0, 1, 0, ""}}},
    {3,   "",                    "",          0,   85,  40,  255, 0.001,   1,       500,   0,    12, 1,  0,     525,  25,
         {{0, 1, 0, ""}}},
    {4,   "Photogate",           "Photogate", 0,   34,  30,  255, 0.0001,  0.1,     180,   0,    7,  1,  0,     1,    25,
         {{0, 1, 0, ""}}},
    {5,   "Drop Counter",        "Drop",      0,   34,  40,  255, 0.0001,  1,       1800,  0,    10, 1,  0,     1000, 10,
         {{0, 1, 0, ""}}},
    {6,   "Rotary Motion",       "Pos",       0,   34,  21,  255, 0.01,    0.05,    200,   0,    11, 1,  -1000, 1000, 10,
         {{0, 1, 0, "(deg)"}, {0, 0.25, 0, "(deg)"}}},
    {7,   "Radiation",           "Rad",       0,   34,  0,   255, 0.01,    10,      60,    0,    10, 1,  0,     1000, 10,
         {{0, 1, 0, ""}}},
    {8,   "Linear Position",     "Pos",       0,   34,  21,  255, 0.01,    0.05,    200,   0,    11, 1,  -1000, 1000, 10,
         {{0, 0.006666667, 0, "(in)"}, {0, 0.0016666667, 0, "(in)"}}},
    {9,   "Projectile Launcher", "Launcher",  0,   34,  30,  255, 0.0001,  0.1,     180,   0,    7,  1,  0,     1,    25,
         {{0, 1, 0, ""}}},
};
// clang-format on

tagGSensorDDSRec MakeRecord(const Row& row) {
  // Zeroed first, so fields that aren't set below, and the unused ends of the names, are 0.
  tagGSensorDDSRec record{};
  record.MemMapVersion = 1;
  record.SensorNumber = row.number;
  // Copies no terminator and cuts what doesn't fit. A name is followed by a zero only if it is
  // shorter than its field.
  row.longName.copy(record.LongName, sizeof record.LongName);
  row.shortName.copy(record.ShortName, sizeof record.ShortName);
  record.Uncertainty = row.uncertainty;
  record.SignificantFigures = row.significantFigures;
  record.CurrentRequirement = row.current;
  record.Averaging = row.averaging;
  record.MinSamplePeriod = row.minPeriod;
  record.TypSamplePeriod = row.typicalPeriod;
  record.TypNumberofSamples = row.typicalCount;
  record.WarmUpTime = row.warmUp;
  record.ExperimentType = 1;
  record.OperationType = row.operation;
  record.CalibrationEquation = row.equation;
  record.YminValue = row.yMin;
  record.YmaxValue = row.yMax;
  record.Yscale = row.yScale;
  for (uint8_t page = 0; page <= kHighestCalPage; ++page) {
    // kHighestCalPage must stay below 3, the number of pages in a Row.
    record.CalPage[page] = row.pages[page];
    // Ends at the last page with a B, which may be negative. The Thermocouple has three and gets
    // 2, Rotary Motion has 1 and 0.25 and gets 1, and a sensor with one page gets 0.
    if (row.pages[page].CalibrationCoefficientB != 0) record.HighestValidCalPageIndex = page;
  }
  // Must come last, as it is calculated from the filled record. Whoever changes a field afterwards
  // has to calculate it again.
  record.Checksum = SensorRecord::CalculateDDSDataChecksum(record);
  return record;
}

}  // namespace

const DefaultRecords& AnalogDefaultRecords() {
  // Built on the first call, which C++ makes safe even when several threads come at once. The
  // reference stays good until the program ends.
  static const DefaultRecords kRecords = [] {
    // The braces zero every record, which is what numbers without a row are left with.
    DefaultRecords records{};
    for (const Row& row : kAnalog) records[row.number] = MakeRecord(row);
    return records;
  }();
  return kRecords;
}

// Returns a new array each time, so callers with different names don't affect each other.
// `controlUnitName` must not be null, as its length is taken. It need only last for the call,
// since its characters are copied into the record.
DefaultRecords DigitalDefaultRecords(const char* controlUnitName) {
  DefaultRecords records{};
  // A copy, because the table is constant and the name has to be in place before MakeRecord
  // calculates the checksum.
  for (Row row : kDigital) {
    // Both fields get the same text, each cut to its own size.
    if (row.number == kControlUnitNumber) row.longName = row.shortName = controlUnitName;
    records[row.number] = MakeRecord(row);
  }
  return records;
}

}  // namespace sdk_shared
