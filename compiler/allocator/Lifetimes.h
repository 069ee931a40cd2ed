#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "compiler/OrderGraph.h"
#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// Tells when the objects of a schedule are in use. A step that reads or writes an object uses it.
class Lifetimes {
 public:
  explicit Lifetimes(const OrderGraph& schedule);

  // Returns whether only two steps use an object, far apart in one sequence, and one of them writes
  // it. In L1 such an object would mostly wait, and keep many others out.
  bool IsLongLived(uint64_t id) const;

  // Returns a graph in which node i stands for the object ids[i], with an edge between any two
  // objects that may not share memory. Objects may share memory if all uses of one run before all
  // uses of the other.
  AdjacencyGraph BuildInterference(std::span<const uint64_t> ids) const;

 private:
  // When one object is in use. A chain is a row of steps of which each runs after the one before:
  // OrderGraph has put every step into a chain.
  struct Lifetime {
    std::vector<OrderGraph::Key> uses;
    bool isWritten = false;
    std::vector<OrderGraph::Place> lastUses;  // the last use in each chain that has one
    std::vector<uint32_t> stepsBefore;        // by chain: how many steps run before all uses

    // The time of a step is a number that is larger than that of any step which runs before it.
    uint64_t begin = 0;           // time of the first use
    uint64_t end = 0;             // time of the last use
    uint64_t firstNotBefore = 0;  // time of the first step that doesn't run before all uses
  };
  // Returns whether all uses of `a` run before all uses of `b`.
  static bool Precedes(const Lifetime& a, const Lifetime& b);
  void AddUse(uint64_t id, OrderGraph::Key step);
  // Brings `lastUses` and `stepsBefore` up to date for a use at `place`. `reachedFrom` has the
  // steps that run no later than the use: how many of each chain.
  static void UpdateChains(Lifetime& lifetime, OrderGraph::Place place,
                           std::span<const uint32_t> reachedFrom);

  std::unordered_map<uint64_t, Lifetime> lifetimes_;  // by object id
};

}  // namespace quiren::compiler
