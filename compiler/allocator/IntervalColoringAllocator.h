#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "compiler/allocator/BufferMapping.h"
#include "compiler/allocator/Lifetimes.h"

namespace quiren::compiler {

// Gives all objects of a schedule that live for a while a place in L1 or in one region of ordinary
// memory. Objects that are never in use at the same time may share bytes. Inputs, outputs,
// constants and what has no fixed size get buffers of their own.
class IntervalColoringAllocator : public BufferMapping {
 public:
  explicit IntervalColoringAllocator(const BufferMappingRequest& request) : request_(request) {}
  AllocationResult Allocate() override;

 private:
  struct L1Area {
    uint32_t buffer;
    uint64_t base;  // free from here
  };
  struct Candidates {
    std::vector<uint64_t> ids;
    std::vector<const dla::ObjectDecl*> objects;
    std::vector<uint64_t> sizes;  // aligned
  };

  L1Area PlaceHinted(AllocationResult& result) const;
  Candidates FindCandidates(const AllocationResult& result) const;
  std::vector<std::optional<uint64_t>> SelectForL1(const Candidates& candidates,
                                                   const Lifetimes& lifetimes,
                                                   const AdjacencyGraph& interference,
                                                   uint64_t base) const;
  const MemoryHint* FindHint(uint64_t id) const;

  const BufferMappingRequest request_;
};

}  // namespace quiren::compiler
