#pragma once

#include <fmt/core.h>

#include <iosfwd>

namespace quiren::util {

// The part of StreamFormatter that doesn't depend on the formatted type.
class StreamFormatterBase : public fmt::formatter<fmt::string_view> {
 protected:
  fmt::appender Format(void (*print)(std::ostream& os, const void* value), const void* value,
                       fmt::format_context& context) const;
};

// Lets the fmt library print a type that has an operator<< for streams. For a type Size:
//
//   template <>
//   struct fmt::formatter<Size> : quiren::util::StreamFormatter<Size> {};
//
// <fmt/ostream.h> has a similar class, but takes longer to compile.
template <typename T>
struct StreamFormatter : StreamFormatterBase {
  fmt::appender format(const T& value, fmt::format_context& context) const {
    const auto print = [](std::ostream& os, const void* printed) {
      os << *static_cast<const T*>(printed);
    };
    return Format(print, &value, context);
  }
};

}  // namespace quiren::util
