#pragma once

#include <functional>
#include <string_view>

namespace qor {

// Where finished log lines go: standard error, unless a sink is set. Any thread may write; lines
// never mix.
using LogOutputSink = std::function<void(std::string_view line)>;

// Writes one whole line; the line feed is added here.
void WriteLogLine(std::string_view line);

// Sends lines to `sink` from now on; an empty one restores standard error. The sink is called
// under the output's lock, so it must not log itself. For tests and for other hosts.
void SetLogOutputSink(LogOutputSink sink);

}  // namespace qor
