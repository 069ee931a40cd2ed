#include "compiler/allocator/IntervalColoringAllocator.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "compiler/allocator/Coloring.h"

namespace quiren::compiler {
namespace {

constexpr uint8_t kDefaultL1Group = 254;  // L1 that no other compiled piece looks into

// Returns whether an object can share memory with others.
bool IsColorable(const dla::ObjectDecl& object) {
  return object.kind == dla::ObjectKind::kTemporary && !object.dims.IsDynamic();
}

}  // namespace

// Finds places for the objects. Those that can't share memory get buffers of their own. Of the
// others, the most useful ones go to L1, and the rest into one buffer of ordinary memory, if the
// request wants that. In both, objects that are never in use at the same time may overlap.
AllocationResult IntervalColoringAllocator::Allocate() {
  // Begin with the objects that have a fixed place in L1 by a hint, and with those that can't share
  // memory.
  AllocationResult result;
  const L1Area l1 = PlaceHinted(result);
  for (const auto& [id, object] : request_.objects) {
    if (!IsColorable(object)) result.PlaceInOwnBuffer(id, object);
  }

  // Choose objects for L1. Neighbours in the interference graph are in use at the same time.
  const Candidates candidates = FindCandidates(result);
  const Lifetimes lifetimes(request_.schedule);
  const AdjacencyGraph interference = lifetimes.BuildInterference(candidates.ids);
  const auto starts = SelectForL1(candidates, lifetimes, interference, l1.base);

  std::vector<uint32_t> rest;  // candidates that don't go to L1
  std::vector<uint64_t> restSizes;
  for (uint32_t i = 0; i < starts.size(); ++i) {
    if (starts[i]) {
      result.Place(candidates.ids[i], *candidates.objects[i], l1.buffer, *starts[i]);
    } else {
      rest.push_back(i);
      restSizes.push_back(candidates.sizes[i]);
    }
  }
  if (!request_.placeRestInDram || rest.empty()) return result;

  // Lay the rest out in ordinary memory.
  const Coloring region = ColorBuffers(interference.Subgraph(rest), restSizes, /*base=*/0);
  const uint32_t buffer =
      result.AddBuffer(region.peak, dla::BufferType::kTemporary, dla::MemoryAffinity::kDram);
  for (uint32_t i = 0; i < rest.size(); ++i) {
    result.Place(candidates.ids[rest[i]], *candidates.objects[rest[i]], buffer,
                 region.ends[i] - restSizes[i]);
  }
  return result;
}

// Places the objects whose hints give an exact place in L1, and returns the part of L1 that is left
// for others. Hints name L1 buffers by address groups.
IntervalColoringAllocator::L1Area IntervalColoringAllocator::PlaceHinted(
    AllocationResult& result) const {
  const auto addL1Buffer = [&](uint8_t group) {
    return result.AddBuffer(request_.options.l1Size, dla::BufferType::kTemporary,
                            dla::MemoryAffinity::kL1, group);
  };
  std::map<uint8_t, uint32_t> groups;  // address group to buffer id

  // Objects without a fixed place go to the first buffer that is added below, from the offset
  // `l1.base` on. That buffer gets the id 0, since `result` has no buffers yet.
  L1Area l1 = {.buffer = 0, .base = request_.base};
  for (const auto& [id, object] : request_.objects) {
    const MemoryHint* hint = FindHint(id);
    if (!hint || !hint->FixesL1Placement()) continue;
    const uint8_t group = *hint->addressGroup;
    if (!groups.contains(group)) groups[group] = addL1Buffer(group);
    const uint32_t buffer = groups[group];
    result.Place(id, object, buffer, *hint->offset);
    result.objects[id].objSize = *hint->size;

    // Other compiled pieces may use these bytes, too, at times that aren't known here. So the
    // objects without a fixed place only get bytes behind them.
    const uint64_t end = *hint->offset + *hint->size;
    if (buffer == l1.buffer) l1.base = std::max(l1.base, end);
  }
  const bool hasL1Buffer = !groups.empty();
  if (!hasL1Buffer) l1.buffer = addL1Buffer(kDefaultL1Group);
  if (groups.size() > 1) {
    LogWarning(
        "Different L1 address group ID are fed. Allocate for them anyway, but the memory hint may "
        "be problematic.");
  }
  return l1;
}

// Returns the objects that can share memory with others and have no place yet, but for empty ones.
// Each can go to L1 or to ordinary memory.
IntervalColoringAllocator::Candidates IntervalColoringAllocator::FindCandidates(
    const AllocationResult& result) const {
  Candidates candidates;
  for (const auto& [id, object] : request_.objects) {
    if (!IsColorable(object) || object.size == 0 || result.objects.count(id)) continue;
    candidates.ids.push_back(id);
    candidates.objects.push_back(&object);
    candidates.sizes.push_back(AlignTo(object.size, request_.alignment));
  }
  return candidates;
}

// Returns the offset in L1 for each candidate, or std::nullopt if it goes to ordinary memory.
// Collects what SelectL1 needs for that choice: the wishes of the hints, and a function that rates
// choices.
std::vector<std::optional<uint64_t>> IntervalColoringAllocator::SelectForL1(
    const Candidates& candidates, const Lifetimes& lifetimes, const AdjacencyGraph& interference,
    uint64_t base) const {
  const CompilerOptions& options = request_.options;
  // If the request has no function that rates choices, rate them by the time that it takes to move
  // each object once. SelectL1 wants this time multiplied by `weight`.
  const CostFunction defaultCost = [](std::span<const ProposedObject> proposal, uint32_t weight) {
    uint64_t bytesInL1 = 0, otherBytes = 0;
    for (const ProposedObject& object : proposal) {
      (object.inL1 ? bytesInL1 : otherBytes) += object.size;
    }
    return GetTransferCost(bytesInL1, otherBytes, weight);
  };

  L1Request l1 = {
      .graph = interference,
      .ids = candidates.ids,
      .sizes = candidates.sizes,
      .excluded = std::vector<bool>(candidates.ids.size()),
      .preferred = std::vector<bool>(candidates.ids.size()),
      .base = base,
      .limit = options.l1Size,
      .exhaustive = options.optimizationLevel >= 3 && !options.parsed.Given("intval-color-fast"),
      // If very many objects could be taken out of L1, only this share of them is compared.
      .coverage = options.intervalColoringCoverage,
      .cost = request_.cost ? request_.cost : defaultCost};

  // Hints can ask for L1 or for ordinary memory. An object also stays out of L1 if it is read only
  // once, long after it was written.
  for (size_t i = 0; i < candidates.ids.size(); ++i) {
    const MemoryHint* hint = FindHint(candidates.ids[i]);
    const bool wantsL1 = hint && hint->affinity == dla::MemoryAffinity::kL1;
    const bool wantsDram = hint && hint->affinity == dla::MemoryAffinity::kDram;
    l1.preferred[i] = wantsL1;
    l1.excluded[i] = wantsDram || lifetimes.IsLongLived(candidates.ids[i]);
  }
  return SelectL1(std::move(l1));
}

const MemoryHint* IntervalColoringAllocator::FindHint(uint64_t id) const {
  if (!request_.hints) return nullptr;
  const auto it = request_.hints->find(id);
  return it == request_.hints->end() ? nullptr : &it->second;
}

}  // namespace quiren::compiler
