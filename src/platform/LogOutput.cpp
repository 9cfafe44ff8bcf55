/*
 * Hands each log line to the sink or, with its line feed in the same write, to standard error,
 * under one lock.
 */
#include "src/platform/LogOutput.h"

#include <cstdio>
#include <string>

#include "src/platform/Mutex.h"

namespace qor {
namespace {

struct Output {
  Mutex mutex;
  LogOutputSink sink GUARDED_BY(mutex);
};

// Never destroyed: threads may log until the process has ended.
Output& TheOutput() {
  static Output* output = new Output;
  return *output;
}

}  // namespace

void WriteLogLine(std::string_view line) {
  Output& output = TheOutput();
  MutexLock lock(output.mutex);
  if (output.sink) {
    output.sink(line);
    return;
  }
  std::string whole(line);
  whole += '\n';
  std::fwrite(whole.data(), 1, whole.size(), stderr);
}

void SetLogOutputSink(LogOutputSink sink) {
  Output& output = TheOutput();
  MutexLock lock(output.mutex);
  // The old sink is destroyed with the parameter, after the lock is released.
  output.sink.swap(sink);
}

}  // namespace qor
