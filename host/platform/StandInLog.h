#pragma once

#include <fmt/format.h>

#include <exception>
#include <utility>

#include "common/Platform.h"

namespace quiren::host {

// Logs an error in a stand-in, or in the way it is called. `library` is a short name for the
// stand-in, such as "kolvex".
template <class... Args>
void LogError(const char* library, fmt::format_string<Args...> format, Args&&... args) {
  constexpr int kErrorPriority = 6;
  fmt::memory_buffer text;  // needs no allocation for a short text, since memory may have run out
  fmt::format_to(fmt::appender(text), "ERROR: ");
  fmt::format_to(fmt::appender(text), format, std::forward<Args>(args)...);
  text.push_back('\0');
  __android_log_write(kErrorPriority, library, text.data());
}

// Calls the body of a library's entry point and returns its result. If it throws an exception, for
// example because memory has run out, logs that and returns `failure`: callers in C can't catch it.
template <class Result, class F>
Result Guard(const char* library, Result failure, F&& body) {
  try {
    return body();
  } catch (const std::exception& error) {
    LogError(library, "{}", error.what());
    return failure;
  }
}

}  // namespace quiren::host
