#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

#include "common/SlotBitmap.h"
#include "compiler/allocator/BufferMapping.h"

namespace quiren::compiler {

// Walks through the commands of the schedule's first sequence once. An object that a command writes
// gets a buffer in the fastest memory that has room and that the object may use: L1, L2, or else
// ordinary memory. After the last command that reads the object, later objects may use its buffer.
class TieredBufferMapping : public BufferMapping {
 public:
  explicit TieredBufferMapping(const BufferMappingRequest& request);
  AllocationResult Allocate() override;

 private:
  // One of the memories, and its buffers that no object uses at the moment.
  struct Pool {
    dla::MemoryAffinity affinity;
    uint64_t capacity;                             // bytes that don't belong to any buffer yet
    std::set<std::pair<uint64_t, uint32_t>> free;  // free buffers: size and id
  };
  // The memory that an object uses, and gives back when it has been read for the last time: a
  // buffer of a pool, or consecutive slots of `slots_`.
  struct Assignment {
    Pool* pool;             // null for slots
    uint32_t bufferOrSlot;  // the buffer's id, or the first slot
    uint32_t slotCount;
  };

  // Finds a place for an object that the current command writes.
  void PlaceOutput(uint64_t id);
  // Places an object in free slots of L1. Returns false if there aren't enough next to each other.
  bool PlaceInSlots(uint64_t id, const dla::ObjectDecl& object);
  // Returns the id of a buffer for an object, or std::nullopt if the pool has no room.
  std::optional<uint32_t> TakeBuffer(Pool& pool, const dla::ObjectDecl& object);
  // Gives back the memory of an object that no later command reads.
  void Release(uint64_t id);

  const dla::ObjectDeclTable& objects_;
  const OrderGraph& schedule_;
  const MemoryHints* hints_;
  Pool pools_[3];                                         // L1, L2, ordinary memory
  std::unordered_map<uint64_t, Assignment> assignments_;  // by object id
  AllocationResult result_;

  // If CompilerOptions::bufferMapping is kTieredWithSlots, and ZUNA doesn't have two cores, one
  // buffer takes the place of the L1 pool. It is cut into small slots of equal size, and an object
  // uses as many as it needs.
  SlotBitmap slots_;                    // has no slots in other cases
  std::optional<uint32_t> slotBuffer_;  // made for the first object that uses slots
};

}  // namespace quiren::compiler
