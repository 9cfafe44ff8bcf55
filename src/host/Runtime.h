#pragma once

#include <string>

namespace qor {

// Names the calling thread, for the log and for debuggers.
void SetThreadName(const std::string& name);

// The UTF-8 form of a text whose elements are UTF-16 code units, as the device libraries store it.
// Throws std::range_error when a surrogate stands alone or an element is no code unit.
std::string wackstr_to_normstr(const std::wstring& text);

}  // namespace qor
