#include "common/Hash.h"

// The FarmHash library exports these two functions, but its header doesn't declare them. The header
// declares util::Hash64, but what that returns depends on how the library was built.
namespace farmhashxo {
uint64_t Hash64(const char* bytes, size_t length);
}
namespace farmhashcc {
std::pair<uint64_t, uint64_t> Fingerprint128(const char* bytes, size_t length);
}

namespace quiren::util {

uint64_t FarmHash64(const void* bytes, size_t length) {
  return farmhashxo::Hash64(static_cast<const char*>(bytes), length);
}

std::pair<uint64_t, uint64_t> FarmHash128(const void* bytes, size_t length) {
  return farmhashcc::Fingerprint128(static_cast<const char*>(bytes), length);
}

}  // namespace quiren::util
