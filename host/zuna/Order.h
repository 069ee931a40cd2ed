// Checks that commands of ZUNA 1.5 to 2.1 wait for each other where they use the same memory. The
// simulator executes one command after the other. On a chip, a core can begin with a command before
// the previous one has ended. Besides, several cores can work at the same time. What they execute
// together is called a pack.
//
// On the same core, the fields nextDepends and depends let a group of commands wait for the group
// before it. Between cores, the fields signals and waits do that: a core sends a signal at the end
// of a group, and the other core takes it before it begins with a group that needs the first one.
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

// Checks the order of all groups of a pack. The caller passes the groups in the order in which the
// simulator executes them. The first command of a group tells for which signals of other cores the
// group waits, and to which cores it sends one in the end.
class Order {
 public:
  // Counts the signals of a group. Must be called for all groups of the pack before the first runs.
  void CountSignals(uint32_t core, const zuna1::CommandRecord& first);

  // Refuses a group if it waits for a signal that no core ever sends, or sends a signal for which
  // no core ever waits.
  void CheckSignals(uint32_t core, const Command& first) const;

  // Adds the next group of a core. The core must have got all signals for which the group waits.
  // Refuses the group if it reads or writes memory that another group may still be using. `second`
  // is nullptr if the group has a single command.
  void AddGroup(uint32_t core, const Command& first, const Command* second);

 private:
  // The accesses of a core to memory, in the order of its groups. An access is numbered by its
  // index in this list.
  class AccessList {
   public:
    size_t size() const { return accesses_.size(); }
    void Add(const MemoryAccess& access);
    // Returns an access that must have ended before `later` begins, because one of the two writes
    // memory that the other one uses. Only looks at the accesses from number `first` on, and
    // returns nullptr if there is none among them.
    const MemoryAccess* FindConflict(const MemoryAccess& later, size_t first) const;

   private:
    std::vector<MemoryAccess> accesses_;
    // The numbers of the accesses to each chunk of memory. FindConflict only compares `later` with
    // accesses to the same chunks, since a core can have thousands of accesses.
    std::unordered_map<int64_t, std::vector<size_t>> byChunk_;
  };

  // For each core, how many of its accesses have certainly ended. A core learns this from signals.
  using Progress = std::map<uint32_t, size_t>;

  struct Core {
    AccessList accesses;  // of all groups so far; unused if the pack has a single core
    std::vector<MemoryAccess> previous;  // the accesses of the core's last group
    bool nextDepends = false;            // whether the last group says that the next one needs it
    Progress others;                     // what this core knows about the other cores
  };

  // The signals from one core to another.
  struct Channel {
    // How many signals all groups together send and await, including groups that haven't run yet.
    size_t sent = 0, awaited = 0;
    size_t taken = 0;  // how many signals the receiver has taken so far
    // The signals that the receiver hasn't taken yet. Each holds what the sender knew when it sent
    // the signal, so that the receiver learns it, too.
    std::deque<Progress> waiting;
  };

  // Refuses the next group of a core if `access`, one of its accesses, conflicts with a group that
  // can still be running. `first` is the first command of the refused group.
  void CompareWithRunning(uint32_t core, const Command& first, const MemoryAccess& access);

  std::map<uint32_t, Core> cores_;
  std::map<std::pair<uint32_t, uint32_t>, Channel> channels_;  // by {sender, receiver}
};

}  // namespace quiren::host::zuna
