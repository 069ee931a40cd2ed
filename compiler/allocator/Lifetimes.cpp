#include "compiler/allocator/Lifetimes.h"

#include <algorithm>
#include <numeric>

namespace quiren::compiler {
namespace {

// A time for each command: times[chain][rank - 1] belongs to the command that has this rank in this
// chain, since ranks begin with 1.
using CommandTimes = std::vector<std::vector<uint64_t>>;

// Returns the times of all commands. The time of a command is the number of commands that run no
// later than it. So if a command runs before another, its time is lower.
CommandTimes GetCommandTimes(const OrderGraph& schedule) {
  CommandTimes times(schedule.ChainCount());
  for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
    for (const OrderGraph::Command& command : sequence) {
      const auto [chain, rank] = schedule.GetChainPosition(command.key);
      if (times[chain].size() < rank) times[chain].resize(rank);
      const std::span<const uint32_t> commandsUpTo = schedule.CountCommandsUpTo(command.key);
      times[chain][rank - 1] =
          std::accumulate(commandsUpTo.begin(), commandsUpTo.end(), uint64_t{0});
    }
  }
  return times;
}

// Returns the lowest time of all commands, except for the first `numSkipped[chain]` commands of
// each chain. `numSkipped` can have fewer elements than there are chains. Then no command of the
// last chains is skipped.
uint64_t GetLowestTimeAfter(const CommandTimes& times, std::span<const uint32_t> numSkipped) {
  uint64_t lowest = ~uint64_t{0};
  for (uint32_t chain = 0; chain < times.size(); ++chain) {
    const size_t next = chain < numSkipped.size() ? numSkipped[chain] : 0;
    if (next < times[chain].size()) lowest = std::min(lowest, times[chain][next]);
  }
  return lowest;
}

}  // namespace

// Finds out when each memory object is in use. The schedule orders only some commands: they are
// divided into chains, in which each command runs after the one before, and commands of different
// chains may run at the same time.
Lifetimes::Lifetimes(const OrderGraph& schedule) {
  // Find the commands that use each object.
  for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
    for (const OrderGraph::Command& command : sequence) {
      for (uint64_t id : command.inputs) AddUse(id, command.key);
      for (uint64_t id : command.outputs) {
        AddUse(id, command.key);
        lifetimes_[id].isWritten = true;
      }
    }
  }

  // Sum up the uses of each object, so that BuildInterference can compare two objects fast. The
  // time of a command is the number of commands that run no later than it.
  const CommandTimes times = GetCommandTimes(schedule);
  for (auto& [id, lifetime] : lifetimes_) {
    lifetime.begin = ~uint64_t{0};
    for (const OrderGraph::Key& use : lifetime.uses) {
      const OrderGraph::ChainPosition position = schedule.GetChainPosition(use);
      const uint64_t time = times[position.chain][position.rank - 1];
      lifetime.begin = std::min(lifetime.begin, time);
      lifetime.end = std::max(lifetime.end, time);
      // Update the last use in each chain, and `predecessors`: how many commands of each chain run
      // before all uses.
      AddUseToChains(lifetime, position, schedule.CountCommandsUpTo(use));
    }

    // Find the lowest time of the commands that aren't such predecessors. Every command with a
    // lower time runs before all uses of the object.
    lifetime.predecessorsBelow = GetLowestTimeAfter(times, lifetime.predecessors);
  }
}

// Takes one more use of an object into account, the command at `use`. `lifetime` then has the last
// use in each chain, and how many commands of each chain run before all uses. `commandsUpToUse`
// tells how many commands of each chain run no later than this use, which itself counts, too.
void Lifetimes::AddUseToChains(Lifetime& lifetime, OrderGraph::ChainPosition use,
                               std::span<const uint32_t> commandsUpToUse) {
  const auto last = std::find_if(lifetime.lastUses.begin(), lifetime.lastUses.end(),
                                 [&](const auto& other) { return other.chain == use.chain; });
  if (last == lifetime.lastUses.end()) {
    lifetime.lastUses.push_back(use);
  } else {
    last->rank = std::max(last->rank, use.rank);
  }

  // Find out how many commands of each chain run before all uses. If 5 commands of a chain run
  // before the uses until now, but only 3 before this one, then 3 run before all.
  std::vector<uint32_t> beforeUse(commandsUpToUse.begin(), commandsUpToUse.end());
  --beforeUse[use.chain];  // without the use itself
  std::vector<uint32_t>& beforeAll = lifetime.predecessors;
  if (beforeAll.empty()) beforeAll = beforeUse;  // the object's first use
  beforeAll.resize(std::min(beforeAll.size(), beforeUse.size()));
  for (size_t chain = 0; chain < beforeAll.size(); ++chain) {
    beforeAll[chain] = std::min(beforeAll[chain], beforeUse[chain]);
  }
}

void Lifetimes::AddUse(uint64_t id, OrderGraph::Key command) {
  std::vector<OrderGraph::Key>& uses = lifetimes_[id].uses;
  if (uses.empty() || uses.back() != command) uses.push_back(command);
}

bool Lifetimes::Precedes(const Lifetime& a, const Lifetime& b) {
  const auto runsBeforeB = [&b](const OrderGraph::ChainPosition& use) {
    return use.chain < b.predecessors.size() && use.rank <= b.predecessors[use.chain];
  };
  return std::all_of(a.lastUses.begin(), a.lastUses.end(), runsBeforeB);
}

bool Lifetimes::IsLongLived(uint64_t id) const {
  constexpr uint32_t kFarApart = 16;  // commands
  const auto it = lifetimes_.find(id);
  if (it == lifetimes_.end() || !it->second.isWritten || it->second.uses.size() != 2) return false;
  const OrderGraph::Key& first = it->second.uses[0];
  const OrderGraph::Key& second = it->second.uses[1];
  return first.sequence == second.sequence && second.position - first.position >= kFarApart;
}

// Returns a graph with an edge between any two objects that may not share memory. They may share
// memory if all uses of one run before all uses of the other, so that the first precedes the
// second.
//
// Goes through the objects in the order of their first uses, and compares each with those already
// visited. An object can't precede one that came into use earlier, so only the other direction is
// tested.
AdjacencyGraph Lifetimes::BuildInterference(std::span<const uint64_t> ids) const {
  struct Object {
    const Lifetime* lifetime;
    uint32_t index;  // in `ids`
  };
  std::vector<Object> objects;
  for (uint32_t i = 0; i < ids.size(); ++i) {
    const auto it = lifetimes_.find(ids[i]);
    if (it != lifetimes_.end()) objects.push_back({&it->second, i});
  }
  std::stable_sort(objects.begin(), objects.end(), [](const Object& a, const Object& b) {
    return a.lifetime->begin < b.lifetime->begin;
  });

  std::vector<std::vector<uint32_t>> neighbors(ids.size());
  std::vector<Object> visited;  // in the order of their last uses
  for (const Object& object : objects) {
    // Begin with the object that was used last.
    for (size_t i = visited.size(); i-- > 0;) {
      const Lifetime& earlier = *visited[i].lifetime;

      // Every command with a time below `predecessorsBelow` runs before all uses of `object`. If
      // the last use of `earlier` is such a command, the two objects may share memory. So may
      // `object` and all objects that remain, since their last uses have no higher times.
      const bool endedLongBefore = earlier.end < object.lifetime->predecessorsBelow;
      if (endedLongBefore) break;

      // Otherwise compare the uses themselves.
      const bool mayShareMemory = Precedes(earlier, *object.lifetime);
      if (mayShareMemory) continue;
      neighbors[object.index].push_back(visited[i].index);
      neighbors[visited[i].index].push_back(object.index);
    }
    const auto position = std::upper_bound(
        visited.begin(), visited.end(), object,
        [](const Object& a, const Object& b) { return a.lifetime->end < b.lifetime->end; });
    visited.insert(position, object);
  }
  for (std::vector<uint32_t>& list : neighbors) std::sort(list.begin(), list.end());
  return AdjacencyGraph(neighbors);
}

}  // namespace quiren::compiler
