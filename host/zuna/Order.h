// Checks that commands of ZUNA 1.5 to 2.1 wait for each other where they use the same memory. The
// simulator executes one command after the other. On a chip, a core can begin with a command before
// the previous one has ended, and all cores of a pack work at the same time.
#pragma once

#include <deque>
#include <map>
#include <unordered_map>

#include "host/zuna/Operands.h"

namespace quiren::host::zuna {

// Calls f(core) for each core whose bit is set in `mask`, the value of the field `signals` or
// `waits`.
template <class F>
void ForEachCore(int64_t mask, F f) {
  for (uint32_t core = 0; mask != 0; mask >>= 1, ++core) {
    if (mask & 1) f(core);
  }
}

// Follows the groups of all cores of a pack. The first command of a group tells for which signals
// of other cores it waits, and to which cores it sends one in the end.
class Order {
 public:
  // Counts the signals of a group. Must be called for all groups of the pack before the first runs.
  void CountSignals(uint32_t core, const zuna1::CommandRecord& first);

  // Refuses a group if it waits for a signal that is never sent, or sends one that is never taken.
  void CheckSignals(uint32_t core, const Command& first) const;

  // Adds the next group of a core, which has got the signals for which it waits. Refuses it if it
  // reads or writes memory that another group may still be using. `second` is nullptr if the group
  // has a single command.
  void AddGroup(uint32_t core, const Command& first, const Command* second);

 private:
  // The accesses of a core, in their order.
  class AccessList {
   public:
    size_t size() const { return accesses_.size(); }
    void Add(const MemoryAccess& access);
    // Returns an access from number `first` on that must have ended before `later` begins, or
    // nullptr if there is none.
    const MemoryAccess* FindConflict(const MemoryAccess& later, size_t first) const;

   private:
    std::vector<MemoryAccess> accesses_;
    // The numbers of the accesses to each chunk of memory, so that only few must be compared.
    std::unordered_map<int64_t, std::vector<size_t>> byChunk_;
  };

  // For each core, how many of its accesses have certainly ended.
  using Progress = std::map<uint32_t, size_t>;

  struct Core {
    AccessList accesses;                 // of all groups so far, if the pack has several cores
    std::vector<MemoryAccess> previous;  // those of the last group
    bool nextDepends = false;            // whether the last group says that the next one needs it
    Progress others;                     // what this core knows about the others from their signals
  };

  // The signals from one core to another.
  struct Channel {
    size_t sent = 0, awaited = 0;  // by all groups, including those that haven't run yet
    size_t taken = 0;              // so far
    std::deque<Progress> waiting;  // signals that weren't taken yet, with what the sender knew
  };

  // Refuses a group, whose first command is `first`, if another one that can still be running uses
  // the same memory.
  void CompareWithRunning(uint32_t core, const Command& first, const MemoryAccess& access);

  std::map<uint32_t, Core> cores_;
  std::map<std::pair<uint32_t, uint32_t>, Channel> channels_;  // by {sender, receiver}
};

}  // namespace quiren::host::zuna
