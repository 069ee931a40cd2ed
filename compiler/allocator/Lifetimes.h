#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "compiler/OrderGraph.h"
#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// When the objects of a schedule are in use.
class Lifetimes {
 public:
  explicit Lifetimes(const OrderGraph& schedule);

  // Whether an object is written and read in one sequence, once each, and the two steps lie so far
  // apart that it would only keep others out of L1.
  bool IsLongLived(uint64_t id) const;

  // An edge between any two of the objects that may not share memory: unless all uses of one run
  // before any use of the other.
  AdjacencyGraph BuildInterference(std::span<const uint64_t> ids) const;

 private:
  struct Lifetime {
    std::vector<OrderGraph::Key> uses;
    bool isWritten = false;
    std::vector<OrderGraph::Place> lastUses;  // one for each chain with a use
    std::vector<uint32_t> stepsBefore;        // for each chain, how many steps run before all uses

    // On a clock that never runs backwards: the first and the last use, and the first step that
    // doesn't run before them all.
    uint64_t begin = 0;
    uint64_t end = 0;
    uint64_t firstNotBefore = 0;
  };
  static bool Precedes(const Lifetime& a, const Lifetime& b);
  void AddUse(uint64_t id, OrderGraph::Key step);
  static void AddPlace(Lifetime& lifetime, OrderGraph::Place place,
                       std::span<const uint32_t> reachedFrom);

  std::unordered_map<uint64_t, Lifetime> lifetimes_;
};

}  // namespace quiren::compiler
