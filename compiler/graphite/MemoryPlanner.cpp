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

// Reserves a piece of at least `size` bytes until `readers` layers have read it, and returns its
// index, or std::nullopt if there is no room. This only counts bytes, for an estimate of what fits
// into the memory: pieces have no addresses, so a piece can grow by any bytes that are free.
std::optional<uint32_t> MemoryPlanner::Region::Allocate(uint32_t size, uint32_t readers) {
  // Take the first piece that is no longer in use and is large enough, or can grow to that size.
  for (uint32_t i = 0; i < pieces.size(); ++i) {
    Piece& piece = pieces[i];
    const bool isInUse = piece.readers != 0;
    if (isInUse) continue;

    const uint32_t missingBytes = size > piece.size ? size - piece.size : 0;
    if (missingBytes > free) continue;
    free -= missingBytes;
    piece.size += missingBytes;
    piece.readers = readers;
    return i;
  }

  // Otherwise make a new piece. It may not take the last free byte: the estimates of the cost
  // models depend on this rule.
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
