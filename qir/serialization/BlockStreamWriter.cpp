#include "qir/serialization/BlockStreamWriter.h"

#include <cstring>

#include "common/Log.h"

namespace quiren {

void BlockStreamWriter::BeginBlock() {
  WriteU32(0);  // the length, which EndBlock fills in
  openBlocks_.push_back(size_);
}

// Ends the innermost open block, and writes its length in front of it.
void BlockStreamWriter::EndBlock() {
  QUIREN_CHECK(!openBlocks_.empty());
  const size_t length = size_ - openBlocks_.back();
  openBlocks_.pop_back();
  if (!out_) return;
  // The length of a block of 4 GiB or more is stored modulo 2^32. That does no harm where
  // BinaryReader::Read reads the block, because it ignores the length.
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
