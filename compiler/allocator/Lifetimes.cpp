#include "compiler/allocator/Lifetimes.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

namespace quiren::compiler {
namespace {

// Adds a use to the list of an object's last uses, which has at most one for each chain.
void AddLastUse(std::vector<ChainPosition>& lastUses, ChainPosition use) {
  const auto last = std::find_if(lastUses.begin(), lastUses.end(),
                                 [&](const auto& other) { return other.chain == use.chain; });
  if (last == lastUses.end()) {
    lastUses.push_back(use);
  } else {
    last->rank = std::max(last->rank, use.rank);
  }
}

// Returns the lowest time of all commands that aren't in the set. timesByChain[chain] has the times
// of a chain's commands. These rise, since each command has to run after the one before.
uint64_t GetLowestTimeOutside(const CommandSet& commands,
                              const std::vector<std::vector<uint64_t>>& timesByChain) {
  uint64_t lowest = ~uint64_t{0};
  for (uint32_t chain = 0; chain < timesByChain.size(); ++chain) {
    // If `commands` has three commands of a chain, these are the numbers 0, 1 and 2. So number 3 is
    // the first one that isn't in `commands`.
    const uint32_t next = commands.CountInChain(chain);
    const std::vector<uint64_t>& times = timesByChain[chain];
    if (next < times.size()) lowest = std::min(lowest, times[next]);
  }
  return lowest;
}

}  // namespace

// Finds out when each memory object is in use: which commands read or write it, and which commands
// have to run before all of these.
Lifetimes::Lifetimes(const OrderGraph& schedule) {
  for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
    for (const OrderGraph::Command& command : sequence) {
      // Find out when the command runs, and which commands have to run before it.
      const Use use = MakeUse(schedule, command.key);

      // Add the command to the lifetime of each object that it reads or writes.
      for (uint64_t id : command.inputs) AddUse(lifetimes_[id], use);
      for (uint64_t id : command.outputs) {
        AddUse(lifetimes_[id], use);
        lifetimes_[id].isWritten = true;
      }
    }
  }

  // Find `noConflictBefore` for each object: any other object whose last use has a lower time may
  // share memory with it. This spares BuildInterference many comparisons.
  FindConflictTimes(schedule);
}

// Describes when a command runs, for the lifetimes of the objects that it uses.
Lifetimes::Use Lifetimes::MakeUse(const OrderGraph& schedule, OrderGraph::Key command) {
  const ChainPosition position = schedule.GetChainPosition(command);
  CommandSet predecessors = schedule.GetCommandsUpTo(command);
  predecessors.RemoveFrom(position);  // the command isn't its own predecessor
  return {.command = command,
          .time = schedule.GetTime(command),
          .position = position,
          .predecessors = std::move(predecessors)};
}

// Updates the lifetime of an object for one more command that uses it.
void Lifetimes::AddUse(Lifetime& lifetime, const Use& use) {
  const bool isFirst = lifetime.uses.empty();
  // A command can name an object twice, for instance if it reads and writes it.
  if (!isFirst && lifetime.uses.back() == use.command) return;

  lifetime.uses.push_back(use.command);
  lifetime.begin = std::min(lifetime.begin, use.time);
  lifetime.end = std::max(lifetime.end, use.time);
  AddLastUse(lifetime.lastUses, use.position);  // at most one for each chain of commands

  // `lifetime.predecessors` has the commands that have to run before all uses of the object. So
  // keep only those that have to run before this use, too.
  if (isFirst) {
    lifetime.predecessors = use.predecessors;
  } else {
    lifetime.predecessors.IntersectWith(use.predecessors);
  }
}

// Sets `noConflictBefore` for each object. E.g. if it is 7, all commands with times below 7 have to
// run before the first use of the object. So the object can share memory with any object whose last
// use has a time below 7.
void Lifetimes::FindConflictTimes(const OrderGraph& schedule) {
  const std::vector<std::vector<uint64_t>> timesByChain = schedule.GetTimesByChain();
  for (auto& [id, lifetime] : lifetimes_) {
    lifetime.noConflictBefore = GetLowestTimeOutside(lifetime.predecessors, timesByChain);
  }
}

bool Lifetimes::Precedes(const Lifetime& a, const Lifetime& b) {
  return llvm::all_of(a.lastUses, [&b](ChainPosition use) { return b.predecessors.Contains(use); });
}

bool Lifetimes::IsLongLived(uint64_t id) const {
  constexpr uint32_t kFarApart = 16;  // commands
  const auto it = lifetimes_.find(id);
  if (it == lifetimes_.end() || !it->second.isWritten || it->second.uses.size() != 2) return false;
  const OrderGraph::Key& first = it->second.uses[0];
  const OrderGraph::Key& second = it->second.uses[1];
  return first.sequence == second.sequence && second.position - first.position >= kFarApart;
}

// Returns a graph with an edge between any two objects that must not share memory. Two objects can
// share memory if all uses of one have to run before all uses of the other. Returns std::nullopt if
// there are more than `maxEdges` edges.
std::optional<AdjacencyGraph> Lifetimes::BuildInterference(std::span<const uint64_t> ids,
                                                           uint64_t maxEdges) const {
  std::vector<std::vector<uint32_t>> neighbors(ids.size());
  uint64_t edges = 0;

  // Go through the objects in the order in which they are first used, and compare each with those
  // before it. It may share memory with any of them that can't be in use any more.
  std::vector<Object> earlierObjects;
  for (const Object& object : SortByFirstUse(ids)) {
    neighbors[object.index] = FindStillInUse(earlierObjects, *object.lifetime);
    edges += neighbors[object.index].size();
    if (edges > maxEdges) return std::nullopt;
    for (uint32_t neighbor : neighbors[object.index]) neighbors[neighbor].push_back(object.index);
    InsertByLastUse(object, earlierObjects);
  }

  for (std::vector<uint32_t>& list : neighbors) std::sort(list.begin(), list.end());
  return AdjacencyGraph(neighbors);
}

std::vector<Lifetimes::Object> Lifetimes::SortByFirstUse(std::span<const uint64_t> ids) const {
  std::vector<Object> objects;
  for (uint32_t i = 0; i < ids.size(); ++i) {
    const auto it = lifetimes_.find(ids[i]);
    if (it != lifetimes_.end()) objects.push_back({.lifetime = &it->second, .index = i});
  }
  std::stable_sort(objects.begin(), objects.end(), [](const Object& a, const Object& b) {
    return a.lifetime->begin < b.lifetime->begin;
  });
  return objects;
}

// Compares `objects` with a new object, whose lifetime is `lifetime`. Returns the indices of the
// objects that must not share memory with the new one. An object can share memory with it if all
// uses of the object have to run before all uses of the new one. `objects` must be sorted by the
// times of their last uses.
std::vector<uint32_t> Lifetimes::FindStillInUse(std::span<const Object> objects,
                                                const Lifetime& lifetime) {
  std::vector<uint32_t> found;
  for (const Object& other : llvm::reverse(objects)) {  // begin with the one that is used last
    // If the last use of `other` has a lower time than `noConflictBefore`, `other` can share memory
    // with the new object. The last uses of all remaining `objects` aren't later than that of
    // `other`, so these objects can share memory with the new one, too.
    if (other.lifetime->end < lifetime.noConflictBefore) break;
    if (!Precedes(*other.lifetime, lifetime)) found.push_back(other.index);
  }
  return found;
}

void Lifetimes::InsertByLastUse(const Object& object, std::vector<Object>& objects) {
  const auto endsEarlier = [](const Object& a, const Object& b) {
    return a.lifetime->end < b.lifetime->end;
  };
  objects.insert(std::upper_bound(objects.begin(), objects.end(), object, endsEarlier), object);
}

}  // namespace quiren::compiler
