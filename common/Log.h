#pragma once

#include <fmt/core.h>

#include <cstdint>
#include <ostream>
#include <sstream>
#include <string_view>

namespace quiren {

enum class Severity : int32_t {
  kVerbose = 0,
  kDebug = 1,
  kInfo = 2,
  kWarning = 3,
  kError = 4,
  kFatal = 6
};

// Accepts every character and drops it.
class NullStream : public std::ostream {
 public:
  NullStream() : std::ostream(&buffer_) {}

 private:
  struct Buffer : std::streambuf {
    int overflow(int c) override { return traits_type::not_eof(c); }
  };
  Buffer buffer_;
};

// Collects text and writes it as one log record when it is destroyed; a fatal one then aborts.
// Severities below kInfo are dropped. Most code calls LogError and its siblings below instead.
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

void WriteLog(Severity severity, fmt::string_view format, fmt::format_args args);
[[noreturn]] void WriteFatalLog(fmt::string_view format, fmt::format_args args);

// One record "ERROR: <text>" (or INFO, WARNING, FATAL) each; LogFatal ends the process.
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

namespace log_internal {

// Lives until the end of the statement, so that further text can be streamed into a failed check.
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

// For broken invariants of our own only; what a caller or a file got wrong is answered, not
// checked.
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
