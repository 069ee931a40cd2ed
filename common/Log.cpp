#include "common/Log.h"

#include <fmt/format.h>

#include <cstdlib>
#include <new>
#include <utility>

#include "common/Platform.h"

namespace quiren {
namespace {

constexpr const char* kTag = "quiren";

// Where the errors of this thread go: to the innermost HeldErrors, or to the log if it is nullptr.
thread_local std::vector<std::string>* heldErrors = nullptr;

// The priorities of Android's log: `kAndroidPriority[i]` is for the Severity with the value i. The
// entry at index 5 isn't used, because no Severity has this value.
constexpr int kAndroidPriority[] = {2, 3, 4, 5, 6, 7, 7};

// Returns the text with which WriteLog begins a record of this severity.
const char* GetPrefix(Severity severity) {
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

// Writes the text to the log, and then ends the process if `severity` is kFatal.
void WriteRecord(Severity severity, const char* text) {
  __android_log_write(kAndroidPriority[static_cast<int>(severity)], kTag, text);
  if (severity == Severity::kFatal) std::abort();
}

}  // namespace

// Writes the collected text to the log, and then ends the process if the severity is kFatal. Texts
// below kInfo are dropped.
LogMessage::~LogMessage() {
  if (severity_ < Severity::kInfo) return;
  std::string text;
  try {
    text = text_.str();
  } catch (const std::bad_alloc&) {
    // There isn't enough memory for the text. Still call WriteRecord, with an empty text: if
    // `severity_` is kFatal, it must end the process.
  }
  WriteRecord(severity_, text.c_str());
}

std::ostream& LogMessage::stream() {
  // Never destroyed, since other threads may still write to it while the process ends.
  static NullStream& null = *new NullStream;
  if (severity_ < Severity::kInfo) return null;
  return text_;
}

// Formats a text and writes it to the log, as LogInfo, LogWarning and LogError do. If there isn't
// enough memory for the text, it is lost. An error goes to HeldErrors instead, if there is one.
void WriteLog(Severity severity, fmt::string_view format, fmt::format_args args) {
  // Compilations write many lines. Unlike a stream, this buffer needs no heap memory for short
  // ones.
  fmt::memory_buffer text;
  try {
    if (severity == Severity::kError && heldErrors) {
      heldErrors->push_back(fmt::vformat(format, args));
      return;
    }
    text.append(std::string_view(GetPrefix(severity)));
    fmt::vformat_to(fmt::appender(text), format, args);
    text.push_back('\0');
  } catch (const std::bad_alloc&) {  // a long text needs heap memory
    return;
  }
  WriteRecord(severity, text.data());
}

void WriteFatalLog(fmt::string_view format, fmt::format_args args) {
  WriteLog(Severity::kFatal, format, args);
  std::abort();
}

HeldErrors::HeldErrors() : outer_(std::exchange(heldErrors, &texts_)) {}

std::vector<std::string> HeldErrors::Release() {
  if (heldErrors == &texts_) heldErrors = outer_;
  return std::exchange(texts_, {});
}

}  // namespace quiren
