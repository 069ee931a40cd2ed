#include "qir/serialization/BlockStreamWriter.h"

#include <cstring>

#include "common/Log.h"

namespace quiren {

void BlockStreamWriter::BeginBlock() {
  WriteU32(0);
  openBlocks_.push_back(size_);
}

void BlockStreamWriter::EndBlock() {
  QUIREN_CHECK(!openBlocks_.empty());
  const size_t length = size_ - openBlocks_.back();
  openBlocks_.pop_back();
  if (!out_) return;
  // Readers skip the length, so that one that wraps at 4 GiB loses nothing.
  const auto stored = static_cast<uint32_t>(length);
  std::memcpy(out_->data() + out_->size() - length - sizeof(stored), &stored, sizeof(stored));
}

void BlockStreamWriter::WriteBytes(const void* data, size_t size) {
  size_ += size;
  if (!out_) return;
  const auto* bytes = static_cast<const uint8_t*>(data);
  out_->insert(out_->end(), bytes, bytes + size);
}

}  // namespace quiren
