#include <cstdio>
#include <deque>
#include <mutex>
#include <new>

#include "common/Platform.h"
#include "host/platform/LogRecords.h"

namespace quiren::host {
namespace {

constexpr size_t kKeptRecords = 1000;

struct Log {
  std::mutex mutex;
  std::deque<LogRecord> records;
};

Log& GetLog() {
  static auto* log = new Log;  // never destroyed: other static objects log while they go
  return *log;
}
[[maybe_unused]] Log& early = GetLog();  // whoever logs first may have no memory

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
    if (log.records.size() > quiren::host::kKeptRecords) log.records.pop_front();
  } catch (const std::bad_alloc&) {  // which may be what the text tells of
  }
  constexpr int kInfo = 4;
  if (priority >= kInfo) std::fprintf(stderr, "%s: %s\n", tag, text);
  return 1;
}
