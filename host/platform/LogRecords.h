#pragma once

#include <string>
#include <vector>

namespace quiren::host {

struct LogRecord {
  int priority;
  std::string tag;
  std::string text;
};

// Returns the last records that were written to the log, oldest first, and removes them from it.
// Tests check with this what was logged.
std::vector<LogRecord> TakeLogRecords();

// Like TakeLogRecords, but returns only the texts.
std::vector<std::string> TakeLogTexts();

}  // namespace quiren::host
