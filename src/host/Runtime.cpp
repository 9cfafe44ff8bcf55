/*
 * Logs and applies a name for the calling thread and turns wide text into UTF-8, both through
 * platform helpers.
 */
#include "src/host/Runtime.h"

#include "src/host/Logger.h"
#include "src/platform/Thread.h"
#include "src/platform/Unicode.h"

namespace qor {

void SetThreadName(const std::string& name) {
  Log("Setting Thread Name: " + name);
  NameCurrentThread(name);
}

std::string wackstr_to_normstr(const std::wstring& text) {
  return Utf8FromWide(text);
}

}  // namespace qor
