#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quiren::util {

// Cuts `text` at every character that is one of `delimiters`, and returns the pieces without these
// characters. A piece can be empty: "a,,b" has three.
std::vector<std::string> Split(std::string_view text, std::string_view delimiters);

}  // namespace quiren::util
