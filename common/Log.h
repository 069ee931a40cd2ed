#pragma once

#include <fmt/core.h>

#include <cstdint>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace quiren {

enum class Severity : int32_t {
  kVerbose = 0,
  kDebug = 1,
  kInfo = 2,
  kWarning = 3,
  kError = 4,
  kFatal = 6
};

// A stream that discards all that is written to it.
class NullStream : public std::ostream {
 public:
  NullStream() : std::ostream(&buffer_) {}

 private:
  struct Buffer : std::streambuf {
    int overflow(int c) override { return traits_type::not_eof(c); }
  };
  Buffer buffer_;
};

// Collects text and writes it to the log, as one record, when it is destroyed. With kFatal it then
// ends the process. With a severity below kInfo it writes nothing. Most code calls LogInfo,
// LogWarning or LogError below instead.
class LogMessage {
 public:
  explicit LogMessage(Severity severity) : severity_(severity) {}
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;
  ~LogMessage();

  std::ostream& stream();

 private:
  std::ostringstream text_;
  Severity severity_;
};

// LogInfo, LogWarning, LogError and LogFatal below call these.
void WriteLog(Severity severity, fmt::string_view format, fmt::format_args args);
[[noreturn]] void WriteFatalLog(fmt::string_view format, fmt::format_args args);

// Each of these functions writes one record to the log, for instance "ERROR: <text>". LogFatal then
// ends the process.
template <typename... Args>
void LogInfo(fmt::format_string<Args...> format, Args&&... args) {
  WriteLog(Severity::kInfo, format, fmt::make_format_args(args...));
}
template <typename... Args>
void LogWarning(fmt::format_string<Args...> format, Args&&... args) {
  WriteLog(Severity::kWarning, format, fmt::make_format_args(args...));
}
template <typename... Args>
void LogError(fmt::format_string<Args...> format, Args&&... args) {
  WriteLog(Severity::kError, format, fmt::make_format_args(args...));
}
template <typename... Args>
[[noreturn]] void LogFatal(fmt::format_string<Args...> format, Args&&... args) {
  WriteFatalLog(format, fmt::make_format_args(args...));
}

// Keeps errors out of the log while it exists. This is for an attempt that may fail: as long as
// there is another way, an error in the log would be misleading.
//
//   HeldErrors errors;
//   const bool hasFailed = !TryThis() && !TryThat();
//   for (const std::string& text : errors.Release()) {
//     hasFailed ? LogError("{}", text) : LogInfo("{}", text);
//   }
//
// Only holds the errors that LogError gets from the thread that created the object. If there are
// several objects, the innermost one holds them.
class HeldErrors {
 public:
  HeldErrors();
  HeldErrors(const HeldErrors&) = delete;
  HeldErrors& operator=(const HeldErrors&) = delete;
  // Drops the errors that Release hasn't returned.
  ~HeldErrors() { Release(); }

  // Returns the texts of the errors so far. Later errors go to the log again.
  std::vector<std::string> Release();

 private:
  std::vector<std::string> texts_;
  std::vector<std::string>* const outer_;  // where errors went before, or nullptr for the log
};

namespace log_internal {

// Ends the process when it is destroyed, with a log record that tells which check failed. For
// QUIREN_CHECK that is at the end of the statement, which can first add text to the record:
//
//   QUIREN_CHECK(buffer != nullptr) << "no buffer " << id;
class CheckFailure {
 public:
  explicit CheckFailure(std::string_view expression) { stream() << expression << " "; }
  template <typename L, typename R>
  CheckFailure(std::string_view left, std::string_view op, std::string_view right, const L& l,
               const R& r) {
    stream() << "Check failed: " << left << " " << op << " " << right << " (" << left << "=" << l
             << ", " << right << "=" << r << ") ";
  }
  std::ostream& stream() { return message_.stream(); }

 private:
  LogMessage message_{Severity::kFatal};
};

}  // namespace log_internal

// Ends the process unless the condition holds. Only for conditions that are false because of a
// mistake in this library. When a caller's argument or a file is wrong, return an error instead.
#define QUIREN_CHECK(condition) \
  if (condition) [[likely]] {   \
  } else                        \
    ::quiren::log_internal::CheckFailure("Check failed: " #condition).stream()

#define QUIREN_CHECK_OP(op, left, right) \
  if ((left)op(right)) [[likely]] {      \
  } else                                 \
    ::quiren::log_internal::CheckFailure(#left, #op, #right, (left), (right)).stream()
#define QUIREN_CHECK_EQ(left, right) QUIREN_CHECK_OP(==, left, right)
#define QUIREN_CHECK_NE(left, right) QUIREN_CHECK_OP(!=, left, right)
#define QUIREN_CHECK_LT(left, right) QUIREN_CHECK_OP(<, left, right)
#define QUIREN_CHECK_LE(left, right) QUIREN_CHECK_OP(<=, left, right)

}  // namespace quiren
