#pragma once

#include <algorithm>
#include <functional>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "document/qor_udm_data.h"
#include "document/qor_udm_files.h"
#include "tests/document/TestDocument.h"

// The texts of all elements of that name, in document order, as they stand in the native XML.
inline std::vector<std::string> Elements(const std::string& xml, const std::string& name) {
  std::vector<std::string> texts;
  const std::string start = "<" + name + ">";
  for (size_t at = xml.find(start); at != std::string::npos; at = xml.find(start, at + 1)) {
    const size_t from = at + start.size();
    texts.push_back(xml.substr(from, xml.find("</" + name + ">", from) - from));
  }
  return texts;
}

// The names of the elements whose own text a change rewrote; "?" when it added or removed some.
inline std::string ChangedBy(const TestDocument& document, const std::function<void()>& change) {
  std::istringstream before(document.Text());
  change();
  std::istringstream after(document.Text());
  std::set<std::string> names;
  std::string old_line, new_line;
  while (std::getline(before, old_line)) {
    if (!std::getline(after, new_line)) return "?";
    const size_t from = new_line.find('<') + 1;
    const std::string name = new_line.substr(from, new_line.find('>') - from);
    if (old_line.find("<" + name + ">") == std::string::npos) return "?";
    if (old_line != new_line) names.insert(name);
  }
  std::string all;
  for (const std::string& name : names) all += (all.empty() ? "" : " ") + name;
  return std::getline(after, new_line) ? "?" : all;
}

// A data set with columns, for what needs some.
struct SomeRun {
  explicit SomeRun(QorUdmDocumentId document, int count = 3) {
    _QorUdmDatasetInfo info;
    info.name = "Run";
    dataset = qor_udm_dataset_add(document, &info);
    for (int i = 0; i < count; ++i) {
      _QorUdmDatacolumnInfo column;
      column.name = "Column";
      columns.push_back(qor_udm_datacolumn_add(document, dataset, &column));
    }
  }
  uint32_t dataset;
  std::vector<uint32_t> columns;
};

// The document as somebody reads it who opens the saved text.
inline QorUdmDocumentId Reopen(const TestDocument& document) {
  const std::string text = document.Text();
  return qor_udm_document_from_string(nullptr, text.data(), static_cast<uint32_t>(text.size()));
}
