#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/BufferMapping.h"
#include "compiler/allocator/Lifetimes.h"

namespace quiren::compiler {

// Places temporary objects in L1, or in one buffer of ordinary memory that they share. Objects that
// are never in use at the same time may lie at the same addresses. Inputs, outputs, constants and
// objects without a fixed size get buffers of their own, unless a hint fixes their place in L1.
//
// If there are too many temporary objects to lay out together, only the largest ones are placed
// like that. The others form groups, each with a further buffer of ordinary memory.
class IntervalColoringAllocator : public BufferMapping {
 public:
  explicit IntervalColoringAllocator(const BufferMappingRequest& request) : request_(request) {}
  AllocationResult Allocate() override;

 private:
  // The part of L1 that is left for objects without a fixed place.
  struct L1Area {
    uint32_t buffer;  // id of the L1 buffer
    uint64_t base;    // the first free byte in that buffer
  };
  // The objects to lay out, either in L1 or in ordinary memory.
  struct Candidates {
    // Keeps the `count` largest candidates, and returns the others.
    Candidates TakeSmallest(size_t count);
    void Add(uint64_t id, const dla::ObjectDecl& object, uint64_t size);

    std::vector<uint64_t> ids;
    std::vector<const dla::ObjectDecl*> objects;
    std::vector<uint64_t> sizes;  // in bytes, rounded up to the alignment
  };

  // Places the objects whose hints fix their place in L1, each in the buffer of its address group.
  void PlaceHinted(AllocationResult& result) const;
  // Returns the part of L1 where objects without a fixed place can go. Adds an L1 buffer if
  // `result` has none yet.
  L1Area GetOrAddFreeL1(AllocationResult& result) const;
  // Returns the objects that can share memory and have no place yet.
  Candidates FindCandidates(const AllocationResult& result) const;
  // Places a group of objects that can share memory with each other. `l1` is the part of L1 that
  // they can have.
  void PlaceGroup(const Candidates& group, const Lifetimes& lifetimes,
                  const AdjacencyGraph& interference, const L1Area& l1,
                  AllocationResult& result) const;
  // Returns the offset in L1 for each candidate, or std::nullopt if it goes to ordinary memory.
  std::vector<std::optional<uint64_t>> SelectForL1(const Candidates& candidates,
                                                   const Lifetimes& lifetimes,
                                                   const AdjacencyGraph& interference,
                                                   uint64_t base) const;
  // Places some of the candidates in one new buffer of ordinary memory. `rest` has their indices in
  // `candidates`.
  void PlaceInDram(const Candidates& candidates, std::span<const uint32_t> rest,
                   const AdjacencyGraph& interference, AllocationResult& result) const;
  // Returns nullptr if the caller gave no hint for this object.
  const MemoryHint* FindHint(uint64_t id) const;

  const BufferMappingRequest request_;
};

}  // namespace quiren::compiler
