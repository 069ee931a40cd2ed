#pragma once

#include <fmt/format.h>

#include <exception>
#include <utility>

#include "common/Platform.h"

namespace quiren::host {

// What a stand-in has to say about a call, under the name of its library.
template <class... Args>
void LogError(const char* library, fmt::format_string<Args...> format, Args&&... args) {
  constexpr int kErrorPriority = 6;
  fmt::memory_buffer text;  // there may be no memory
  fmt::format_to(fmt::appender(text), "ERROR: ");
  fmt::format_to(fmt::appender(text), format, std::forward<Args>(args)...);
  text.push_back('\0');
  __android_log_write(kErrorPriority, library, text.data());
}

// Runs an entry point's body; what it throws, running out of memory above all, becomes `failure`.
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
