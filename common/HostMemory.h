#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <utility>

namespace quiren {

struct FreeHostMemory {
  void operator()(uint8_t* memory) const { std::free(memory); }
};
using HostMemory = std::unique_ptr<uint8_t[], FreeHostMemory>;

// Null when there isn't so much. Zeroed, since kernels may read padding that nobody writes, and
// networks are stored with it; of a large block only the pages that are used cost anything.
inline HostMemory MakeHostMemory(uint64_t size) {
  if (!std::in_range<size_t>(size)) return nullptr;
  return HostMemory(static_cast<uint8_t*>(std::calloc(std::max<size_t>(size, 1), 1)));
}

}  // namespace quiren
