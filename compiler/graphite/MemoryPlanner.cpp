#include "compiler/graphite/MemoryPlanner.h"

namespace quiren::compiler::graphite {

namespace {

constexpr uint32_t kKiB = 1024;
constexpr uint32_t kGranule = 256;  // bytes: results take multiples of it

}  // namespace

MemoryPlanner::MemoryPlanner(uint32_t l1Size, uint32_t l2Size)
    : regions_{{l1Size / kKiB * kKiB}, {l2Size / kKiB * kKiB}} {
  Reset();
}

void MemoryPlanner::Reset() {
  for (Region& region : regions_) {
    region.free = region.capacity;
    region.pieces.clear();
  }
}

std::optional<MemoryPlanner::Chunk> MemoryPlanner::Allocate(uint64_t size, uint32_t readers) {
  const uint64_t aligned = (size + kGranule - 1) / kGranule * kGranule;
  for (uint8_t i = 0; i < 2; ++i) {
    if (aligned > regions_[i].capacity) continue;
    if (const auto index = regions_[i].Allocate(aligned, readers)) return Chunk{i, *index};
  }
  return std::nullopt;
}

// Reserves `size` bytes of a memory until `readers` layers have read them, and returns the index of
// the piece. Cost models find out in this way which results would fit on the chip, but nothing is
// placed there yet.
std::optional<uint32_t> MemoryPlanner::Region::Allocate(uint32_t size, uint32_t readers) {
  // Take the first piece that is no longer in use and is large enough, or can grow to that size.
  // `free` counts the bytes that belong to no piece.
  for (uint32_t i = 0; i < pieces.size(); ++i) {
    Piece& piece = pieces[i];
    const bool isInUse = piece.readers != 0;
    const uint64_t largestSize = uint64_t{piece.size} + free;  // if it grows
    if (isInUse || largestSize < size) continue;
    if (piece.size < size) {
      free -= size - piece.size;
      piece.size = size;
    }
    piece.readers = readers;
    return i;
  }

  // Otherwise make a new piece. It may not take all free bytes: if exactly `size` bytes are free,
  // they aren't enough.
  if (free <= size) return std::nullopt;
  free -= size;
  pieces.push_back({size, readers});
  return pieces.size() - 1;
}

void MemoryPlanner::FreeOnce(Chunk chunk) {
  uint32_t& readers = regions_[chunk.region].pieces[chunk.index].readers;
  if (readers != 0) --readers;
}

}  // namespace quiren::compiler::graphite
