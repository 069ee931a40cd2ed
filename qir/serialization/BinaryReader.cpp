#include "qir/serialization/BinaryReader.h"

namespace quiren {

// Returns the next `size` bytes, or none if the reader has stopped. It stops here if fewer bytes
// are left, since the data is damaged then.
std::span<const uint8_t> BinaryReader::ReadBytes(uint64_t size) {
  if (stopped_) return {};
  if (size > rest_.size()) {
    Fail();
    return {};
  }
  const auto bytes = rest_.first(size);
  rest_ = rest_.subspan(size);
  return bytes;
}

uint64_t BinaryReader::ReadCount(size_t minElementSize) {
  const uint64_t count = Read64();
  if (count <= rest_.size() / minElementSize) return count;
  Fail();
  return 0;
}

void BinaryReader::CallHook(std::string_view name, const void* value) {
  const HookAnswer answer = hook_(name, value);
  if (!answer.valid) Fail();
  if (!answer.goOn) stopped_ = true;
}

}  // namespace quiren
