#pragma once

#include <cstddef>

// Writes JSON text from front to back into a buffer from malloc. Names may be null where an element
// of an array is written. Null texts are written as empty ones, numbers that JSON can't say as
// null.
struct json_t {
  char* buffer;  // always ends with a zero
  size_t capacity;
  char* cursor;  // the end of the text
  int open_objects;
  int open_arrays;
};

json_t* json_new();
// Without `free_buffer` the text stays with whoever has got it; free() releases it.
void json_free(json_t* json, bool free_buffer);

void json_object_start(json_t* json, const char* name);
void json_object_end(json_t* json);
void json_array_start(json_t* json, const char* name);
void json_array_end(json_t* json);

void json_object_add_string(json_t* json, const char* name, const char* value);
// `text` is JSON already.
void json_object_add_object(json_t* json, const char* name, const char* text);
void json_object_add_int(json_t* json, const char* name, int value);
void json_object_add_double(json_t* json, const char* name, double value);
void json_object_add_bool(json_t* json, const char* name, bool value);

void json_array_add_null(json_t* json);
void json_array_add_string(json_t* json, const char* value);
void json_array_add_int(json_t* json, int value);
void json_array_add_double(json_t* json, double value);
void json_array_add_bool(json_t* json, bool value);

// The text so far, which stays the writer's. The log says when something is still open.
char* json_get_string(json_t* json);
