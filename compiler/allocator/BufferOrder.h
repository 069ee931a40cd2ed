#pragma once

#include <cstdint>
#include <map>

namespace quiren::compiler {

// How the codes of two buffers compare: the higher rank comes first, so the order is 4, 1, 2, 0.
// There are no other codes. Nothing reads it yet.
inline const std::map<int32_t, int32_t> kBufferCodeRanks = {{0, 1}, {1, 3}, {2, 2}, {4, 4}};

}  // namespace quiren::compiler
