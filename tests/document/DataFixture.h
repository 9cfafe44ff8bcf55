/*
 * Fills documents through the library's C interface and turns their contents and signals into
 * plain strings that a test can compare at once. The ids returned for data sets go into the column
 * helpers, and the column ids into Rows(). Heard collects signals as a callback, and SignalText()
 * builds the expected text for one of them.
 */
#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "document/qor_udm_data.h"
#include "tests/document/TestDocument.h"

inline uint32_t AddDataset(QorUdmDocumentId document, const char* name,
                           QorUdmDatasetType kind = kQorUdmDatasetOrdinary) {
  _QorUdmDatasetInfo info;
  info.name = name;
  info.kind = kind;
  return qor_udm_dataset_add(document, &info);
}

inline _QorUdmDatacolumnInfo ColumnInfo(const char* name,
                                        QorUdmStoreType type = kQorUdmStoreManual) {
  _QorUdmDatacolumnInfo info;
  info.name = name;
  info.store_type = type;
  return info;
}

inline uint32_t AddColumn(QorUdmDocumentId document, uint32_t dataset, const char* name,
                          const std::vector<double>& values = {}) {
  _QorUdmDatacolumnInfo info = ColumnInfo(name);
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  // Without values no cell call is made, so the column stays as the library created it.
  if (!values.empty()) {
    qor_udm_datacell_set_doubles(document, column, 0, values.data(),
                                 static_cast<uint32_t>(values.size()), true);
  }
  return column;
}

inline uint32_t AddTextColumn(QorUdmDocumentId document, uint32_t dataset,
                              const std::vector<const char*>& texts) {
  _QorUdmDatacolumnInfo info = ColumnInfo("Notes");
  // The type belongs to the description, so it has to be set before the column is added.
  info.data_type = kQorUdmDataText;
  const uint32_t column = qor_udm_datacolumn_add(document, dataset, &info);
  for (const char* text : texts) {
    _QorUdmDatacellValue value;
    value.is_text = 1;
    value.text = text;
    qor_udm_datacell_add(document, column, &value, nullptr, true);
  }
  return column;
}

// The rows as the document stores them, each followed by "|".
inline std::string Rows(QorUdmDocumentId document, uint32_t column) {
  // Two cells "a" and "b" give "a|b|". An empty cell still leaves its bar, and a null string from
  // the library shows as "(null)|".
  std::string rows;
  for (uint32_t row = 0; row < qor_udm_datacell_count(document, column); ++row)
    rows += Take(qor_udm_datacell_get_string(document, column, row)) + "|";
  return rows;
}

// What an element of the saved document holds; `nth` counts from 0. "(none)" without it.
inline std::string ElementText(const std::string& xml, const std::string& tag, int nth = 0) {
  size_t at = 0;
  for (int i = 0; i <= nth; ++i) {
    at = xml.find("<" + tag + ">", at);
    if (at == std::string::npos) return "(none)";
    // Moves past the opening tag, four characters for "ID", so that the next search finds a later
    // element and the text starts right behind the tag.
    at += tag.size() + 2;
  }
  // Nested elements are part of the result. Without a closing tag it runs to the end of the text.
  return xml.substr(at, xml.find("</" + tag + ">", at) - at);
}

// Signals in the order in which they arrive, as "5(11,12)".
struct Heard {
  std::string signals;
  // Static, so that it fits the library's callback type; the object arrives through the last
  // argument. The third number is left out of the text.
  static void Signal(QorUdmSignal signal, QorUdmDocumentId, uint32_t a, uint32_t b, uint32_t,
                     void* heard) {
    static_cast<Heard*>(heard)->signals +=
        std::to_string(signal) + "(" + std::to_string(a) + "," + std::to_string(b) + ")";
  }
};

inline std::string SignalText(QorUdmSignal signal, uint32_t a, uint32_t b) {
  // Goes through the same function as real signals, so both texts have one format.
  Heard heard;
  Heard::Signal(signal, 0, a, b, 0, &heard);
  return heard.signals;
}
