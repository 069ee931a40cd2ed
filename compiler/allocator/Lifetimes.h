#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "compiler/OrderGraph.h"
#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// Tells when memory objects are in use, so that the allocator knows which of them may share memory.
// A command uses the objects that it reads or writes.
class Lifetimes {
 public:
  explicit Lifetimes(const OrderGraph& schedule);

  // Returns whether only two commands use an object, far apart in one sequence, and one of them
  // writes it. In L1 such an object would mostly wait, and keep many others out.
  bool IsLongLived(uint64_t id) const;

  // Returns a graph in which node i stands for the object ids[i], with an edge between any two
  // objects that may not share memory. Objects may share memory if all uses of one run before all
  // uses of the other.
  AdjacencyGraph BuildInterference(std::span<const uint64_t> ids) const;

 private:
  // When one object is in use.
  struct Lifetime {
    std::vector<OrderGraph::Key> uses;  // the commands that use the object
    bool isWritten = false;

    // The next two members describe the uses by chains. OrderGraph has put each command into a
    // chain: a list in which each command runs after the one before.
    std::vector<OrderGraph::ChainPosition> lastUses;  // the last use in each chain that has one
    std::vector<uint32_t> predecessors;  // how many commands of each chain run before all uses

    // The next three members describe the uses by time. The time of a command is a number that is
    // larger than that of any command that runs before it.
    uint64_t begin = 0;              // time of the first use
    uint64_t end = 0;                // time of the last use
    uint64_t predecessorsBelow = 0;  // every command with a lower time runs before all uses
  };
  // Returns whether all uses of `a` run before all uses of `b`.
  static bool Precedes(const Lifetime& a, const Lifetime& b);
  void AddUse(uint64_t id, OrderGraph::Key command);
  // Updates `lastUses` and `predecessors` for one more use. `commandsUpToUse` tells how many
  // commands of each chain run no later than this use, which itself counts, too.
  static void AddUseToChains(Lifetime& lifetime, OrderGraph::ChainPosition use,
                             std::span<const uint32_t> commandsUpToUse);

  std::unordered_map<uint64_t, Lifetime> lifetimes_;  // by object id
};

}  // namespace quiren::compiler
