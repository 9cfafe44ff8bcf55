#pragma once

// What a data-sharing client sees of an experiment, as JSON text. Document ids name the experiment.
// One thread at a time may ask for a status.

#pragma GCC visibility push(default)  // the module exports these functions by name
extern "C" {

// The views of the page, all columns and their data sets, and whether data is being collected. Time
// stamps say what has changed since an earlier status of the same session. Released with free().
char* data_get_status(unsigned int document);

// {"values": [...]} with all cells of a column. Released with free().
char* data_get_col(unsigned int document, unsigned int column);

// Who answers. Released with free().
char* data_get_info();

// Ask the document to start or stop collecting: {"result":1}, or {"result":0} when it does so
// already. Null when clients may not control it. The texts are not released.
const char* data_start(unsigned int document);
const char* data_stop(unsigned int document);

// Appends a value to the column.
bool data_set_col(unsigned int document, unsigned int column, double value);

}  // extern "C"
#pragma GCC visibility pop
