#pragma once

#include <cstdint>
#include <optional>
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

  // Returns whether only two commands use an object, one of them writes it, and many other commands
  // run between them in the same sequence. In L1, such an object would take up room all that time.
  bool IsLongLived(uint64_t id) const;

  // Returns a graph in which node i stands for the object ids[i], with an edge between any two
  // objects that must not share memory. Two objects can share memory if all uses of one have to run
  // before all uses of the other. Returns std::nullopt if there are more than `maxEdges` edges.
  std::optional<AdjacencyGraph> BuildInterference(std::span<const uint64_t> ids,
                                                  uint64_t maxEdges = UINT64_MAX) const;

 private:
  // When one object is in use.
  struct Lifetime {
    std::vector<OrderGraph::Key> uses;  // the commands that use the object
    bool isWritten = false;
    CommandSet predecessors;              // the commands that have to run before all uses
    std::vector<ChainPosition> lastUses;  // the last use in each chain that has one

    // Times of commands: see OrderGraph::GetTime.
    uint64_t begin = ~uint64_t{0};  // time of the first use
    uint64_t end = 0;               // time of the last use
    // All commands whose time is lower than `noConflictBefore` have to run before all uses of this
    // object. So this object can share memory with any object whose `end` is lower than
    // `noConflictBefore`.
    uint64_t noConflictBefore = 0;
  };
  // A command that uses objects.
  struct Use {
    OrderGraph::Key command;
    uint64_t time;
    ChainPosition position;
    CommandSet predecessors;  // the commands that have to run before this one
  };
  // An object that BuildInterference compares with others.
  struct Object {
    const Lifetime* lifetime;
    uint32_t index;  // in the list of ids
  };

  static Use MakeUse(const OrderGraph& schedule, OrderGraph::Key command);
  // Adds a command to the lifetime of an object that it uses. Does nothing if `lifetime.uses` ends
  // with this command already.
  static void AddUse(Lifetime& lifetime, const Use& use);
  // Sets `noConflictBefore` of all lifetimes.
  void FindConflictTimes(const OrderGraph& schedule);

  // Returns whether all uses of `a` have to run before all uses of `b`.
  static bool Precedes(const Lifetime& a, const Lifetime& b);
  // Returns the objects in `ids` that any command uses, sorted by the times of their first uses.
  std::vector<Object> SortByFirstUse(std::span<const uint64_t> ids) const;
  // Compares `objects` with a new object, whose lifetime is `lifetime`. Returns the indices of the
  // objects that must not share memory with the new one. `objects` must be sorted by the times of
  // their last uses. The first use of the new object must not be earlier than theirs.
  static std::vector<uint32_t> FindStillInUse(std::span<const Object> objects,
                                              const Lifetime& lifetime);
  // Inserts an object into a list that is sorted by the times of last uses.
  static void InsertByLastUse(const Object& object, std::vector<Object>& objects);

  std::unordered_map<uint64_t, Lifetime> lifetimes_;  // by object id
};

}  // namespace quiren::compiler
