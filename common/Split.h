#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quiren::util {

// The pieces between any of the delimiter characters; empty pieces stay.
std::vector<std::string> Split(std::string_view text, std::string_view delimiters);

}  // namespace quiren::util
