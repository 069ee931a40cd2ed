#include "common/Log.h"

#include <fmt/format.h>

#include <cstdlib>

#include "host/platform/android.h"

namespace quiren {
namespace {

constexpr const char* kTag = "quiren";
constexpr int kAndroidPriority[] = {2, 3, 4, 5, 6, 7, 7};

const char* LevelWord(Severity severity) {
  switch (severity) {
    case Severity::kInfo:
      return "INFO: ";
    case Severity::kWarning:
      return "WARNING: ";
    case Severity::kError:
      return "ERROR: ";
    case Severity::kFatal:
      return "FATAL: ";
    default:
      return "";
  }
}

}  // namespace

LogMessage::~LogMessage() {
  if (severity_ < Severity::kInfo) return;
  __android_log_write(kAndroidPriority[static_cast<int>(severity_)], kTag, text_.str().c_str());
  if (severity_ == Severity::kFatal) std::abort();
}

std::ostream& LogMessage::stream() {
  static NullStream null;
  if (severity_ < Severity::kInfo) return null;
  return text_;
}

void WriteLog(Severity severity, fmt::string_view format, fmt::format_args args) {
  LogMessage(severity).stream() << LevelWord(severity) << fmt::vformat(format, args);
}

void WriteFatalLog(fmt::string_view format, fmt::format_args args) {
  WriteLog(Severity::kFatal, format, args);
  std::abort();
}

}  // namespace quiren
