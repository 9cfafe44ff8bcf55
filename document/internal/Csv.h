#pragma once

// Comma-separated values: a document's numbers as text, and a document made from such text.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "document/internal/TextBuffer.h"
#include "document/qor_udm_core.h"
#include "document/qor_udm_csv.h"

namespace udm {

// The ordinary data sets' columns as they are at one moment, with the numbers that `show` makes of
// the stored ones. With `text`, the CSV text goes there (released with free()) and its length in
// bytes to `length`; without, it takes the file's place. Without any column a file isn't written,
// and the answer is false.
// Don't call it inside the document's lock.
bool qor_udm_document_as_csv_internal(QorUdmDocumentId document, const char* path,
                                      char decimal_mark, char separator, char** text,
                                      uint32_t* length, const ShowNumbers& show = {});

// Fill a new document that nobody else uses yet. When they answer false the document is partly
// filled, and the caller frees it. Only the buffer reader adds a graph. Quotes are read as RFC 4180
// has them, and a field without a number is an empty cell. Text that holds a NUL or ends inside
// quotes is refused.
bool parse_csv_buffer(QorUdmDocumentId document, const char* buffer, uint32_t length,
                      char decimal_mark, char separator);
bool parse_csv_file(QorUdmDocumentId document, const char* path, char decimal_mark, char separator);

// Split one row. A field that is still inside quotes at the end of the text is dropped.
std::vector<std::string> csv_split_row(std::string_view line, char separator);
void csv_split_row(std::string_view line, char decimal_mark, char separator,
                   std::vector<double>& numbers);

// Append one field.
void csv_escape_string(std::string_view text, char separator, TextBuffer& out);
void csv_escape_double(char decimal_mark, char separator, TextBuffer& out, double value);

// Append a whole line; a NaN leaves its field empty.
void csv_header_row(std::span<const std::string> texts, char separator, TextBuffer& out);
void csv_number_row(std::span<const double> numbers, char decimal_mark, char separator,
                    TextBuffer& out);

}  // namespace udm
