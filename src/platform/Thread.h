#pragma once

#include <string_view>

namespace qor {

// Names the calling thread for debuggers and profilers. Where the system limits the length, the
// end of the name is kept: it is what tells our threads apart.
void NameCurrentThread(std::string_view name);

// Whether the caller is the thread with which the process began.
bool IsFirstThreadOfProcess();

}  // namespace qor
