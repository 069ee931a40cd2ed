#include "common/StreamFormatter.h"

#include <fmt/format.h>

#include <sstream>

namespace quiren::util {

fmt::appender StreamFormatterBase::Format(void (*print)(std::ostream& os, const void* value),
                                          const void* value, fmt::format_context& context) const {
  std::ostringstream text;
  print(text, value);
  return fmt::formatter<fmt::string_view>::format(text.view(), context);
}

}  // namespace quiren::util
