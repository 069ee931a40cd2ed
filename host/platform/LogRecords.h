#pragma once

#include <string>
#include <vector>

namespace quiren::host {

struct LogRecord {
  int priority;
  std::string tag;
  std::string text;
};

// The last records written to the log, oldest first, and an empty log afterwards: for tests.
std::vector<LogRecord> TakeLogRecords();

// The texts of TakeLogRecords alone.
std::vector<std::string> TakeLogTexts();

}  // namespace quiren::host
