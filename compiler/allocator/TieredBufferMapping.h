#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>

#include "common/SlotBitmap.h"
#include "compiler/allocator/BufferMapping.h"

namespace quiren::compiler {

// Walks through the commands of the schedule's first sequence. A temporary object of fixed size
// that a command writes gets a place in the fastest memory that has room and that the object may
// use: L1, L2, or else ordinary memory. After the last of these commands that reads the object,
// later objects may use this place.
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
  // Memory that an object gives back when it has been read for the last time: a buffer of a pool,
  // or consecutive slots of `slots_`.
  struct ReusableMemory {
    Pool* pool;             // null for slots
    uint32_t bufferOrSlot;  // the buffer's id, or the first slot
    uint32_t slotCount;
  };

  // Finds a place for an object that the current command writes.
  void PlaceOutput(uint64_t id);
  // Places an object in a free or new buffer of a pool. Returns false if the pool has no room.
  bool PlaceInPool(uint64_t id, const dla::ObjectDecl& object, Pool& pool);
  // Places an object in free slots of L1. Returns false if there aren't enough next to each other.
  bool PlaceInSlots(uint64_t id, const dla::ObjectDecl& object);
  // Makes a new buffer for an object and returns its id, or std::nullopt if the pool has no room.
  std::optional<uint32_t> MakeBuffer(Pool& pool, const dla::ObjectDecl& object);
  // Returns the id of a free or new buffer for an object, or std::nullopt if the pool has no room.
  std::optional<uint32_t> TakeBuffer(Pool& pool, const dla::ObjectDecl& object);
  // Frees the memory of an object that no later command reads, so that other objects can use it.
  // Does nothing if the object isn't in `reusable_`.
  void Release(uint64_t id);

  const dla::ObjectDeclTable& objects_;
  const OrderGraph& schedule_;
  const MemoryHints* hints_;
  Pool pools_[3];  // L1, L2, ordinary memory
  // By object id: the memory that Release can give back. Inputs, constants, outputs and objects
  // without a fixed size aren't here, since they keep their memory.
  std::unordered_map<uint64_t, ReusableMemory> reusable_;
  AllocationResult result_;

  // If CompilerOptions::bufferMapping is kTieredWithSlots, and ZUNA doesn't have two cores, one
  // buffer takes the place of the L1 pool. It is cut into small slots of equal size, and an object
  // uses as many as it needs.
  SlotBitmap slots_;                    // has no slots in other cases
  std::optional<uint32_t> slotBuffer_;  // made for the first object that uses slots
};

}  // namespace quiren::compiler
