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

// Takes the first free piece that is large enough, or can grow to that size. If there is none,
// makes a new one.
std::optional<uint32_t> MemoryPlanner::Region::Allocate(uint32_t size, uint32_t readers) {
  for (uint32_t i = 0; i < pieces.size(); ++i) {
    Piece& piece = pieces[i];
    if (piece.readers != 0 || uint64_t{free} + piece.size < size) continue;
    if (piece.size < size) {
      free -= size - piece.size;
      piece.size = size;
    }
    piece.readers = readers;
    return i;
  }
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
