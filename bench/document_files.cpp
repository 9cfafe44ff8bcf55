// A table of 5 million cells in 10 columns on its way out of a document and into one, against the
// bare work that nobody can avoid: formatting or reading the numbers, and libxml2.
//
// Prints the time for a cell, then the ratios. Aims: XML within 1.5 times, CSV within 2.

#include <libxml/parser.h>
#include <libxml/tree.h>

#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <limits>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "document/qor_udm.h"

namespace {

// Makes one random table and takes it through three comparisons: writing XML, opening XML and
// importing CSV. The callbacks given to Compare work as a set, because they share one document
// handle: either prepare builds the document and the timed call reads it, or the timed call
// creates it, and finish frees it in both cases. The XML and CSV texts to be read come from the
// library's own writers and are made once, off the clock.
constexpr uint32_t kColumns = 10;
constexpr uint32_t kRows = 500'000;

using Table = std::vector<std::vector<double>>;

// Lets a unique_ptr release the library's strings with std::free, where the default deleter would
// use delete.
struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
using Text = std::unique_ptr<char, Free>;

double NanosecondsPerCell(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  return time.count() / (kColumns * kRows);
}

// Both sides in turn, so that a busy machine slows both; the best of three. `prepare` and `finish`
// run before and after each round of ours, off the clock.
void Compare(const char* name, const std::function<void()>& prepare,
             const std::function<void()>& ours, const std::function<void()>& finish,
             const std::function<void()>& floor) {
  double best_ours = std::numeric_limits<double>::max();
  double best_floor = best_ours;
  for (int i = 0; i < 3; ++i) {
    prepare();
    best_ours = std::min(best_ours, NanosecondsPerCell(ours));
    finish();
    best_floor = std::min(best_floor, NanosecondsPerCell(floor));
  }
  std::printf("%-16s %8.1f ns %8.1f ns   ratio %5.2f\n", name, best_ours, best_floor,
              best_ours / best_floor);
}

// The caller owns the document and has to free it. Each column of the table must hold at least
// kRows values, because that count, not the vector's size, goes to the library.
QorUdmDocumentId NewDocument(const Table& table) {
  _QorUdmNewDocumentInfo info;
  info.path = "bench.xmbl";
  info.app_version = "1";
  info.build_date = "today";
  const QorUdmDocumentId document = qor_udm_document_new(&info);
  _QorUdmDatasetInfo dataset_info;
  const uint32_t dataset = qor_udm_dataset_add(document, &dataset_info);
  for (const std::vector<double>& values : table) {
    _QorUdmDatacolumnInfo column;
    column.name = "column";
    column.store_type = kQorUdmStoreManual;
    const uint32_t id = qor_udm_datacolumn_add(document, dataset, &column);
    qor_udm_datacell_set_doubles(document, id, 0, values.data(), kRows, true);
  }
  return document;
}

// Reads numbers that are each followed by one other character.
size_t ReadNumbers(const char* text, const char* end, std::vector<double>& values,
                   std::vector<uint8_t>& flags) {
  // With "1.5,2.5" and a line end, this reads 1.5, steps over the comma, reads 2.5 and steps over
  // the line end. It stops at the first place without a number, such as an empty cell, so the
  // result can be short.
  while (text < end) {
    double value;
    const auto [after, error] = std::from_chars(text, end, value);
    if (error != std::errc()) break;
    values.push_back(value);
    flags.push_back(0);
    text = after + 1;
  }
  return values.size();
}

}  // namespace

int main() {
  qor_udm_log_set_level(-1);
  Table table(kColumns);
  std::mt19937_64 random(1);
  std::uniform_real_distribution<> distribution(-100, 100);
  for (std::vector<double>& values : table) {
    for (uint32_t i = 0; i < kRows; ++i) values.push_back(distribution(random));
  }
  std::printf("%-16s %11s %11s\n", "", "document", "floor");

  QorUdmDocumentId document = 0;
  const auto free_document = [&] { qor_udm_document_free(document); };
  Text xml;
  document = NewDocument(table);
  xml.reset(qor_udm_document_to_string(document, nullptr));
  free_document();
  // A copy, because xml is replaced in every timed write, while this text is still needed for
  // opening.
  const std::string text = xml.get();
  const int length = static_cast<int>(text.size());
  const xmlDocPtr tree = xmlReadMemory(text.data(), length, nullptr, nullptr, XML_PARSE_HUGE);

  Compare(
      "write XML", [&] { document = NewDocument(table); },
      [&] { xml.reset(qor_udm_document_to_string(document, nullptr)); }, free_document,
      [&] {
        std::string column;
        for (const std::vector<double>& values : table) {
          // Room for 32 characters a number, 16,000,000 in all: up to 31 for to_chars and one for
          // the line end. At 17 digits a double takes at most 24, so to_chars does not run out of
          // room.
          column.resize(size_t{kRows} * 32);
          char* end = column.data();
          for (const double value : values) {
            end = std::to_chars(end, end + 31, value, std::chars_format::general, 17).ptr;
            *end++ = '\n';
          }
        }
        xmlChar* saved = nullptr;
        int size = 0;
        // The second half of the floor: the tree already holds the numbers as text, so the dump
        // does not format them again and the loop above has to stand in for that.
        xmlDocDumpFormatMemoryEnc(tree, &saved, &size, "utf-8", 1);
        xmlFree(saved);
      });

  Compare(
      "open XML", [] {},
      [&] { document = qor_udm_document_from_string(nullptr, text.data(), text.size()); },
      free_document,
      [&] {
        const xmlDocPtr parsed = xmlReadMemory(text.data(), length, nullptr, nullptr,
                                               XML_PARSE_HUGE | XML_PARSE_NOBLANKS);
        std::function<void(xmlNodePtr)> read = [&](xmlNodePtr node) {
          for (; node != nullptr; node = node->next) {
            read(node->children);
            // Elements have no content of their own, and of the text nodes only those that begin
            // with a line end count as cells.
            if (node->content == nullptr || node->content[0] != '\n') continue;
            const char* cells = reinterpret_cast<const char*>(node->content) + 1;
            std::vector<double> values;
            std::vector<uint8_t> flags;
            ReadNumbers(cells, cells + std::char_traits<char>::length(cells), values, flags);
          }
        };
        read(xmlDocGetRootElement(parsed));
        xmlFreeDoc(parsed);
      });
  xmlFreeDoc(tree);

  document = NewDocument(table);
  _QorUdmExportOptions export_options;
  export_options.format = kQorUdmFileCsv;
  export_options.decimal_mark = '.';
  export_options.column_separator = ',';
  const Text exported(qor_udm_document_export_to_string(document, nullptr, &export_options));
  const std::string csv = exported.get();
  free_document();
  _QorUdmImportOptions options;
  options.format = kQorUdmFileCsv;
  options.new_document = {"bench.xmbl", "1", "today", {}, {}, false};
  // The marks must match those of the export above, or the text would be split in other places.
  options.decimal_mark = '.';
  options.column_separator = ',';
  Compare(
      "read CSV", [] {},
      [&] { document = qor_udm_document_import_from_string(csv.data(), csv.size(), &options); },
      free_document,
      [&] {
        std::vector<double> values;
        std::vector<uint8_t> flags;
        // Starts after the first line. The numbers land in one vector row by row, since a comma
        // and a line end are both just one character to step over.
        ReadNumbers(csv.data() + csv.find('\n') + 1, csv.data() + csv.size(), values, flags);
      });
}
