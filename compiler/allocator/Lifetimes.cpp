#include "compiler/allocator/Lifetimes.h"

#include <algorithm>
#include <numeric>

namespace quiren::compiler {

Lifetimes::Lifetimes(const OrderGraph& schedule) {
  // The time of a step is the number of steps that run no later than it.
  std::vector<std::vector<uint64_t>> times(schedule.ChainCount());  // by chain, then by step
  const auto timeAt = [&](const OrderGraph::Place& place) -> uint64_t& {
    std::vector<uint64_t>& chainTimes = times[place.chain];
    if (chainTimes.size() < place.rank) chainTimes.resize(place.rank);
    return chainTimes[place.rank - 1];  // ranks begin with 1
  };

  // Collect the uses of each object.
  for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
    for (const OrderGraph::Step& step : sequence) {
      const std::span<const uint32_t> reachedFrom = schedule.ReachedFrom(step.key);
      timeAt(schedule.PlaceOf(step.key)) =
          std::accumulate(reachedFrom.begin(), reachedFrom.end(), uint64_t{0});
      for (uint64_t id : step.inputs) AddUse(id, step.key);
      for (uint64_t id : step.outputs) {
        AddUse(id, step.key);
        lifetimes_[id].isWritten = true;
      }
    }
  }

  // Derive from them when each object is in use.
  for (auto& [id, lifetime] : lifetimes_) {
    lifetime.begin = lifetime.firstNotBefore = ~uint64_t{0};
    for (const OrderGraph::Key& use : lifetime.uses) {
      const OrderGraph::Place place = schedule.PlaceOf(use);
      const uint64_t time = timeAt(place);
      lifetime.begin = std::min(lifetime.begin, time);
      lifetime.end = std::max(lifetime.end, time);
      UpdateChains(lifetime, place, schedule.ReachedFrom(use));
    }
    for (uint32_t chain = 0; chain < times.size(); ++chain) {
      const size_t before = chain < lifetime.stepsBefore.size() ? lifetime.stepsBefore[chain] : 0;
      if (before >= times[chain].size()) continue;
      lifetime.firstNotBefore = std::min(lifetime.firstNotBefore, times[chain][before]);
    }
  }
}

void Lifetimes::UpdateChains(Lifetime& lifetime, OrderGraph::Place place,
                             std::span<const uint32_t> reachedFrom) {
  const auto last = std::find_if(lifetime.lastUses.begin(), lifetime.lastUses.end(),
                                 [&](const auto& other) { return other.chain == place.chain; });
  if (last == lifetime.lastUses.end()) {
    lifetime.lastUses.push_back(place);
  } else {
    last->rank = std::max(last->rank, place.rank);
  }

  // What runs before all uses runs before this one, too: keep the smaller number for each chain.
  std::vector<uint32_t> before(reachedFrom.begin(), reachedFrom.end());
  --before[place.chain];  // `reachedFrom` counts the step itself
  std::vector<uint32_t>& beforeAll = lifetime.stepsBefore;
  if (beforeAll.empty()) beforeAll = before;
  beforeAll.resize(std::min(beforeAll.size(), before.size()));
  for (size_t chain = 0; chain < beforeAll.size(); ++chain) {
    beforeAll[chain] = std::min(beforeAll[chain], before[chain]);
  }
}

void Lifetimes::AddUse(uint64_t id, OrderGraph::Key step) {
  std::vector<OrderGraph::Key>& uses = lifetimes_[id].uses;
  if (uses.empty() || uses.back() != step) uses.push_back(step);
}

bool Lifetimes::Precedes(const Lifetime& a, const Lifetime& b) {
  return std::all_of(a.lastUses.begin(), a.lastUses.end(), [&](const OrderGraph::Place& use) {
    return use.chain < b.stepsBefore.size() && use.rank <= b.stepsBefore[use.chain];
  });
}

bool Lifetimes::IsLongLived(uint64_t id) const {
  constexpr uint32_t kFarApart = 16;  // steps
  const auto it = lifetimes_.find(id);
  if (it == lifetimes_.end() || !it->second.isWritten || it->second.uses.size() != 2) return false;
  const OrderGraph::Key& first = it->second.uses[0];
  const OrderGraph::Key& second = it->second.uses[1];
  return first.sequence == second.sequence && second.position - first.position >= kFarApart;
}

// Goes through the objects in the order of their first uses, and compares each with those before
// it. An object can't precede one whose first use is earlier, so only the other direction is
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
  std::vector<Object> earlier;  // in the order of their last uses
  for (const Object& object : objects) {
    for (size_t i = earlier.size(); i-- > 0;) {
      // From here on, all uses of the earlier objects run before those of this one.
      if (earlier[i].lifetime->end < object.lifetime->firstNotBefore) break;
      if (Precedes(*earlier[i].lifetime, *object.lifetime)) continue;
      neighbors[object.index].push_back(earlier[i].index);
      neighbors[earlier[i].index].push_back(object.index);
    }
    const auto position = std::upper_bound(
        earlier.begin(), earlier.end(), object,
        [](const Object& a, const Object& b) { return a.lifetime->end < b.lifetime->end; });
    earlier.insert(position, object);
  }
  for (std::vector<uint32_t>& list : neighbors) std::sort(list.begin(), list.end());
  return AdjacencyGraph(neighbors);
}

}  // namespace quiren::compiler
