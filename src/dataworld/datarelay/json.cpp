/*
 * Builds JSON text by appending to one growing buffer. Each value goes through Add, where Begin
 * writes the comma and the member's name and Append makes room and copies. Whether a comma is due
 * is read off the last character written, so no stack of open brackets is kept. Starts and ends
 * also move two counters; a mismatch is logged, but the text is written all the same.
 */
#include "src/dataworld/datarelay/json.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>

#include "src/host/Logger.h"
#include "src/host/NaClJSON.h"
#include "src/platform/Numbers.h"

namespace {

constexpr size_t kFirstCapacity = 256;

void Reserve(json_t& json, size_t capacity) {
  // The length is taken first because realloc may move the block and leave the old cursor
  // dangling. If it fails, the old buffer is untouched and still belongs to the writer.
  const size_t length = json.cursor - json.buffer;
  char* const buffer = static_cast<char*>(std::realloc(json.buffer, capacity));
  if (!buffer) throw std::bad_alloc();
  json.buffer = buffer;
  json.capacity = capacity;
  json.cursor = buffer + length;
}

void Append(json_t& json, std::string_view text) {
  const size_t needed = json.cursor - json.buffer + text.size() + 1;
  if (needed > json.capacity) {
    // Growing by half, and by at least 256 bytes, keeps moves rare. With 250 characters in 256
    // bytes, 10 more need 261 with the ending zero, and the buffer becomes 512. A longer text gets
    // just what it needs.
    const size_t growth = std::max(json.capacity / 2, kFirstCapacity);
    Reserve(json, std::max(json.capacity + growth, needed));
  }
  std::memcpy(json.cursor, text.data(), text.size());
  json.cursor += text.size();
  *json.cursor = '\0';
}

std::string Quoted(const char* text) {
  return NaClJSON::ToJSON(pp::Var(text));
}

std::string Number(double value) {
  return std::isfinite(value) ? qor::FormatFixed(value, 6) : "null";
}

const char* Word(bool value) {
  return value ? "true" : "false";
}

// Begins a value: a comma where one is due, and the name of an object's member.
void Begin(json_t& json, const char* name) {
  // An empty buffer counts as an open bracket, so the first value gets no comma. A string ending
  // in a bracket can't mislead this test, since its closing quote comes last.
  const char last = json.cursor == json.buffer ? '[' : json.cursor[-1];
  if (last != '[' && last != '{') Append(json, ",");
  if (name && *name) {
    Append(json, Quoted(name));
    Append(json, ":");
  }
}

void Add(json_t& json, const char* name, std::string_view value) {
  Begin(json, name);
  Append(json, value);
}

void End(json_t& json, int& open, const char* kind, const char* bracket, const char* caller) {
  // An end without a start takes the count to -1 and still writes its bracket. Unless a later
  // start evens it out, json_get_string reports it too.
  if (--open < 0) {
    qor::Logger::Instance().Log("UDM", qor::LogLevel::kWarning,
                                "%s, %d: Missformed JSON: open %s count %d\n", caller, __LINE__,
                                kind, open);
  }
  Append(json, bracket);
}

void CheckClosed(int open, const char* kind) {
  if (open == 0) return;
  qor::Logger::Instance().Log("UDM", qor::LogLevel::kWarning,
                              "%s, %d: Missformed JSON -- open %s count is %d\n", "json_get_string",
                              __LINE__, kind, open);
}

}  // namespace

json_t* json_new() {
  auto* const json = new json_t{};
  // All fields are still zero, so realloc gets a null pointer and simply allocates, with a length
  // of 0.
  Reserve(*json, kFirstCapacity);
  *json->cursor = '\0';
  return json;
}

void json_free(json_t* json, bool free_buffer) {
  if (json && free_buffer) std::free(json->buffer);
  delete json;
}

void json_object_start(json_t* json, const char* name) {
  ++json->open_objects;
  Add(*json, name, "{");
}

void json_object_end(json_t* json) {
  End(*json, json->open_objects, "object", "}", __func__);
}

void json_array_start(json_t* json, const char* name) {
  ++json->open_arrays;
  Add(*json, name, "[");
}

void json_array_end(json_t* json) {
  End(*json, json->open_arrays, "array", "]", __func__);
}

void json_object_add_string(json_t* json, const char* name, const char* value) {
  Add(*json, name, Quoted(value));
}

void json_object_add_object(json_t* json, const char* name, const char* text) {
  Add(*json, name, text);
}

void json_object_add_int(json_t* json, const char* name, int value) {
  Add(*json, name, std::to_string(value));
}

void json_object_add_double(json_t* json, const char* name, double value) {
  Add(*json, name, Number(value));
}

void json_object_add_bool(json_t* json, const char* name, bool value) {
  Add(*json, name, Word(value));
}

void json_array_add_null(json_t* json) {
  Add(*json, nullptr, "null");
}

void json_array_add_string(json_t* json, const char* value) {
  Add(*json, nullptr, Quoted(value));
}

void json_array_add_int(json_t* json, int value) {
  Add(*json, nullptr, std::to_string(value));
}

void json_array_add_double(json_t* json, double value) {
  Add(*json, nullptr, Number(value));
}

void json_array_add_bool(json_t* json, bool value) {
  Add(*json, nullptr, Word(value));
}

char* json_get_string(json_t* json) {
  CheckClosed(json->open_objects, "object");
  CheckClosed(json->open_arrays, "array");
  // Later additions may move the buffer, so fetch this pointer after the last one.
  return json->buffer;
}
