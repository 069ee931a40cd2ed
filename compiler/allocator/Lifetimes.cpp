#include "compiler/allocator/Lifetimes.h"

#include <algorithm>
#include <numeric>

namespace quiren::compiler {

Lifetimes::Lifetimes(const OrderGraph& schedule) {
  // The clock counts the steps that lead to a step. For each chain it ticks at each of its steps.
  std::vector<std::vector<uint64_t>> clock(schedule.ChainCount());
  const auto getTime = [&](const OrderGraph::Place& place) -> uint64_t& {
    std::vector<uint64_t>& ticks = clock[place.chain];
    if (ticks.size() < place.rank) ticks.resize(place.rank);
    return ticks[place.rank - 1];
  };
  for (const OrderGraph::Sequence& sequence : schedule.sequences()) {
    for (const OrderGraph::Step& step : sequence) {
      const std::span<const uint32_t> reachedFrom = schedule.ReachedFrom(step.key);
      getTime(schedule.PlaceOf(step.key)) =
          std::accumulate(reachedFrom.begin(), reachedFrom.end(), uint64_t{0});
      for (uint64_t id : step.inputs) AddUse(id, step.key);
      for (uint64_t id : step.outputs) {
        AddUse(id, step.key);
        lifetimes_[id].isWritten = true;
      }
    }
  }

  for (auto& [id, lifetime] : lifetimes_) {
    lifetime.begin = lifetime.firstNotBefore = ~uint64_t{0};
    for (const OrderGraph::Key& use : lifetime.uses) {
      const OrderGraph::Place place = schedule.PlaceOf(use);
      const uint64_t time = getTime(place);
      lifetime.begin = std::min(lifetime.begin, time);
      lifetime.end = std::max(lifetime.end, time);
      AddPlace(lifetime, place, schedule.ReachedFrom(use));
    }
    for (uint32_t chain = 0; chain < clock.size(); ++chain) {
      const size_t before = chain < lifetime.stepsBefore.size() ? lifetime.stepsBefore[chain] : 0;
      if (before >= clock[chain].size()) continue;
      lifetime.firstNotBefore = std::min(lifetime.firstNotBefore, clock[chain][before]);
    }
  }
}

void Lifetimes::AddPlace(Lifetime& lifetime, OrderGraph::Place place,
                         std::span<const uint32_t> reachedFrom) {
  const auto last = std::find_if(lifetime.lastUses.begin(), lifetime.lastUses.end(),
                                 [&](const auto& other) { return other.chain == place.chain; });
  if (last == lifetime.lastUses.end()) {
    lifetime.lastUses.push_back(place);
  } else {
    last->rank = std::max(last->rank, place.rank);
  }

  std::vector<uint32_t> before(reachedFrom.begin(), reachedFrom.end());
  --before[place.chain];  // not the step itself
  std::vector<uint32_t>& common = lifetime.stepsBefore;
  if (common.empty()) common = before;
  common.resize(std::min(common.size(), before.size()));
  for (size_t chain = 0; chain < common.size(); ++chain) {
    common[chain] = std::min(common[chain], before[chain]);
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
  constexpr uint32_t kFarApart = 16;
  const auto it = lifetimes_.find(id);
  if (it == lifetimes_.end() || !it->second.isWritten || it->second.uses.size() != 2) return false;
  const OrderGraph::Key& first = it->second.uses[0];
  const OrderGraph::Key& second = it->second.uses[1];
  return first.sequence == second.sequence && second.position - first.position >= kFarApart;
}

// Goes through the objects by their first use. Of those met before, the ones that ended in time are
// passed over without a look.
AdjacencyGraph Lifetimes::BuildInterference(std::span<const uint64_t> ids) const {
  struct Object {
    const Lifetime* lifetime;
    uint32_t index;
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
  std::vector<Object> earlier;  // by last use
  for (const Object& object : objects) {
    for (size_t i = earlier.size(); i-- > 0;) {
      if (earlier[i].lifetime->end < object.lifetime->firstNotBefore) break;
      if (Precedes(*earlier[i].lifetime, *object.lifetime)) continue;
      neighbors[object.index].push_back(earlier[i].index);
      neighbors[earlier[i].index].push_back(object.index);
    }
    const auto place = std::upper_bound(
        earlier.begin(), earlier.end(), object,
        [](const Object& a, const Object& b) { return a.lifetime->end < b.lifetime->end; });
    earlier.insert(place, object);
  }
  for (std::vector<uint32_t>& list : neighbors) std::sort(list.begin(), list.end());
  return AdjacencyGraph(neighbors);
}

}  // namespace quiren::compiler
