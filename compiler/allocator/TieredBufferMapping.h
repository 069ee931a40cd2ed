#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

#include "common/SlotBitmap.h"
#include "compiler/allocator/BufferMapping.h"

namespace quiren::compiler {

// Walks the steps of the first sequence once. What a step writes goes to the fastest memory that
// has room, L1, L2 or ordinary memory, and leaves its buffer to others after the last step that
// reads it.
class TieredBufferMapping : public BufferMapping {
 public:
  explicit TieredBufferMapping(const BufferMappingRequest& request);
  AllocationResult Allocate() override;

 private:
  struct Pool {
    dla::MemoryAffinity affinity;
    uint64_t capacity;                             // left to make buffers of
    std::set<std::pair<uint64_t, uint32_t>> free;  // size and id
  };
  // What an object gives back when it has been read for the last time.
  struct Assignment {
    Pool* pool;  // null for a run of slots
    uint32_t bufferOrSlot;
    uint32_t slotCount;
  };

  void PlaceOutput(uint64_t id);
  bool PlaceInSlots(uint64_t id, const dla::ObjectDecl& object);
  std::optional<uint32_t> TakeBuffer(Pool& pool, const dla::ObjectDecl& object);
  void Release(uint64_t id);

  const dla::ObjectDeclTable& objects_;
  const OrderGraph& schedule_;
  const MemoryHints* hints_;
  Pool pools_[3];
  std::unordered_map<uint64_t, Assignment> assignments_;
  AllocationResult result_;

  // In place of the L1 pool: one buffer whose slots objects share.
  SlotBitmap slots_;
  std::optional<uint32_t> slotBuffer_;
};

}  // namespace quiren::compiler
