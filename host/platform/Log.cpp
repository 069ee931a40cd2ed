// The system log of a phone, for Linux machines: texts are kept for tests, and written to the error
// stream unless they are for debugging.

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
  // Never deleted, because destructors of static objects may still log something.
  static auto* log = new Log;
  return *log;
}
// Creates the log when the library is loaded. Later, it could be too late: the first text to log
// may say that there is no memory left.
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

// Writes a text to the log. It is kept for tests, and also printed to the error stream, unless its
// priority is that of debug texts or lower.
extern "C" int __android_log_write(int priority, const char* tag, const char* text) {
  auto& log = quiren::host::GetLog();
  std::lock_guard lock(log.mutex);
  try {
    log.records.push_back({priority, tag, text});
    if (log.records.size() > quiren::host::kMaxRecords) log.records.pop_front();
  } catch (const std::bad_alloc&) {
    // There is no memory left to keep the text for tests. Go on, since it can still be printed.
  }
  constexpr int kInfo = 4;  // the priority of informational texts; debug texts have a lower one
  if (priority >= kInfo) std::fprintf(stderr, "%s: %s\n", tag, text);
  return 1;
}
