// The log of a Linux machine: texts go to the error stream, and are kept for tests.

#include <cstdio>
#include <deque>
#include <mutex>
#include <new>

#include "common/Platform.h"
#include "host/platform/LogRecords.h"

namespace quiren::host {
namespace {

constexpr size_t kMaxRecords = 1000;  // for tests; older ones are dropped

struct Log {
  std::mutex mutex;
  std::deque<LogRecord> records;
};

Log& GetLog() {
  // Never deleted, since destructors of static objects may still log.
  static auto* log = new Log;
  return *log;
}
// Creates the log when the library is loaded: the first text could tell that there is no memory
// left.
[[maybe_unused]] Log& createdEarly = GetLog();

}  // namespace

std::vector<LogRecord> TakeLogRecords() {
  Log& log = GetLog();
  std::lock_guard lock(log.mutex);
  std::vector<LogRecord> records(log.records.begin(), log.records.end());
  log.records.clear();
  return records;
}

std::vector<std::string> TakeLogTexts() {
  std::vector<std::string> texts;
  for (LogRecord& record : TakeLogRecords()) texts.push_back(std::move(record.text));
  return texts;
}

}  // namespace quiren::host

extern "C" int __android_log_write(int priority, const char* tag, const char* text) {
  auto& log = quiren::host::GetLog();
  std::lock_guard lock(log.mutex);
  try {
    log.records.push_back({priority, tag, text});
    if (log.records.size() > quiren::host::kMaxRecords) log.records.pop_front();
  } catch (const std::bad_alloc&) {
    // Without memory, the text isn't kept for tests but still printed below.
  }
  constexpr int kInfo = 4;  // the priority of informational texts; debug texts have a lower one
  if (priority >= kInfo) std::fprintf(stderr, "%s: %s\n", tag, text);
  return 1;
}
