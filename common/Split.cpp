#include "common/Split.h"

#include "common/Log.h"

namespace quiren::util {

std::vector<std::string> Split(std::string_view text, std::string_view delimiters) {
  QUIREN_CHECK_NE(delimiters.size(), 0U);
  std::vector<std::string> pieces;
  for (size_t begin = 0;;) {
    const size_t end = text.find_first_of(delimiters, begin);
    pieces.emplace_back(text.substr(begin, end - begin));
    if (end == std::string_view::npos) return pieces;
    begin = end + 1;  // skip the delimiter
  }
}

}  // namespace quiren::util
