#include "compiler/allocator/IntervalColoringAllocator.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "compiler/allocator/Coloring.h"

namespace quiren::compiler {
namespace {

constexpr uint8_t kDefaultL1Group = 254;  // L1 that no other compiled piece looks into

// Adds a buffer that stands for L1, and returns its id. `addressGroup` is the number by which a
// MemoryHint can name this buffer.
uint32_t AddL1Buffer(uint8_t addressGroup, const CompilerOptions& options,
                     AllocationResult& result) {
  return result.AddBuffer(options.l1Size, dla::BufferType::kTemporary, dla::MemoryAffinity::kL1,
                          addressGroup);
}

// Edges join objects that are in use at the same time. With more edges than kMaxEdges, it would
// take minutes and gigabytes to lay out all objects together. Groups of kMaxGroup objects have
// fewer.
constexpr uint64_t kMaxEdges = 10'000'000;
constexpr size_t kMaxGroup = 4096;
static_assert(kMaxGroup * (kMaxGroup - 1) / 2 <= kMaxEdges);

// Returns whether an object can share memory with others.
bool IsColorable(const dla::ObjectDecl& object) {
  return object.kind == dla::ObjectKind::kTemporary && !object.dims.IsDynamic();
}

// Rates a choice of objects for L1 by the time that it takes to move each object once. SelectL1
// wants this time multiplied by `weight`, which is above 1 for choices that don't fit into L1.
double GetCostOfMovingAll(std::span<const ProposedObject> proposal, uint32_t weight) {
  uint64_t bytesInL1 = 0, otherBytes = 0;
  for (const ProposedObject& object : proposal) {
    (object.inL1 ? bytesInL1 : otherBytes) += object.size;
  }
  return GetTransferCost(bytesInL1, otherBytes, weight);
}

}  // namespace

void IntervalColoringAllocator::Candidates::Add(uint64_t id, const dla::ObjectDecl& object,
                                                uint64_t size) {
  ids.push_back(id);
  objects.push_back(&object);
  sizes.push_back(size);
}

IntervalColoringAllocator::Candidates IntervalColoringAllocator::Candidates::TakeSmallest(
    size_t count) {
  std::vector<uint32_t> largestFirst(ids.size());
  std::iota(largestFirst.begin(), largestFirst.end(), 0);
  std::stable_sort(largestFirst.begin(), largestFirst.end(),
                   [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });

  Candidates largest, smallest;
  for (const uint32_t i : largestFirst) {
    (largest.ids.size() < count ? largest : smallest).Add(ids[i], *objects[i], sizes[i]);
  }
  *this = std::move(largest);
  return smallest;
}

// Finds places for the objects. Hints can fix places in L1. Other objects that can't share memory
// get buffers of their own. The remaining non-empty objects can lie at the same addresses if they
// are never in use at the same time.
AllocationResult IntervalColoringAllocator::Allocate() {
  // Begin with the objects that have a fixed place in L1 by a hint, and with those that can't share
  // memory.
  AllocationResult result;
  PlaceHinted(result);
  L1Area l1 = GetOrAddFreeL1(result);
  for (const auto& [id, object] : request_.objects) {
    if (!IsColorable(object)) result.PlaceInOwnBuffer(id, object);
  }

  // Lay out all other objects together or, if there are too many edges, group by group.
  const Lifetimes lifetimes(request_.schedule);
  Candidates group = FindCandidates(result), others;
  for (; !group.ids.empty(); group = std::exchange(others, {})) {
    // Neighbours in the interference graph are in use at the same time.
    auto interference = lifetimes.BuildInterference(group.ids, kMaxEdges);
    if (!interference) {
      others = group.TakeSmallest(kMaxGroup);
      interference = lifetimes.BuildInterference(group.ids);
    }
    PlaceGroup(group, lifetimes, *interference, l1, result);
    l1.base = request_.options.l1Size;  // only the first group, with the largest objects, gets L1
  }
  return result;
}

// SelectL1 chooses which objects of the group go to L1. Those that it doesn't choose go to a buffer
// of ordinary memory, or get no place if `request_.placeRestInDram` is false.
void IntervalColoringAllocator::PlaceGroup(const Candidates& group, const Lifetimes& lifetimes,
                                           const AdjacencyGraph& interference, const L1Area& l1,
                                           AllocationResult& result) const {
  const std::vector<std::optional<uint64_t>> offsetsInL1 =
      SelectForL1(group, lifetimes, interference, l1.base);

  std::vector<uint32_t> rest;  // candidates that don't go to L1
  for (uint32_t i = 0; i < group.ids.size(); ++i) {
    if (offsetsInL1[i]) {
      result.Place(group.ids[i], *group.objects[i], l1.buffer, *offsetsInL1[i]);
    } else {
      rest.push_back(i);
    }
  }
  if (request_.placeRestInDram && !rest.empty()) PlaceInDram(group, rest, interference, result);
}

// Places the objects whose hints give an exact place in L1. Hints with different address groups
// mean different L1 buffers, so there is a buffer for each group.
void IntervalColoringAllocator::PlaceHinted(AllocationResult& result) const {
  std::map<uint8_t, uint32_t> bufferOfGroup;  // buffer ids by address group
  for (const auto& [id, object] : request_.objects) {
    const MemoryHint* hint = FindHint(id);
    if (!hint || !hint->FixesL1Placement()) continue;

    const uint8_t group = *hint->addressGroup;
    if (!bufferOfGroup.contains(group)) {
      bufferOfGroup[group] = AddL1Buffer(group, request_.options, result);
    }
    result.Place(id, object, bufferOfGroup[group], *hint->offset);
    result.objects[id].objSize = *hint->size;  // what the hint reserves for the object
  }

  if (bufferOfGroup.size() > 1) {
    LogWarning(
        "Different L1 address group ID are fed. Allocate for them anyway, but the memory hint may "
        "be problematic.");
  }
}

// Returns the part of L1 that is left for objects without a fixed place. So far, `result` has only
// the objects with a fixed place in L1.
IntervalColoringAllocator::L1Area IntervalColoringAllocator::GetOrAddFreeL1(
    AllocationResult& result) const {
  if (result.buffers.empty()) AddL1Buffer(kDefaultL1Group, request_.options, result);

  // Use the first L1 buffer, from the end of the last object that has a fixed place in it. Objects
  // with a fixed place can't share their bytes with objects that are placed later: other compiled
  // pieces may use these bytes, too, and it isn't known here when.
  L1Area freeArea = {.buffer = result.buffers.front().id, .base = request_.base};
  for (const auto& [id, placed] : result.objects) {
    const uint64_t end = placed.offsetInBuffer + placed.objSize;
    if (placed.bufferId == freeArea.buffer) freeArea.base = std::max(freeArea.base, end);
  }
  return freeArea;
}

// Returns the objects that can share memory with others and have no place yet. Leaves out empty
// objects.
IntervalColoringAllocator::Candidates IntervalColoringAllocator::FindCandidates(
    const AllocationResult& result) const {
  Candidates candidates;
  for (const auto& [id, object] : request_.objects) {
    if (!IsColorable(object) || object.size == 0 || result.objects.count(id)) continue;
    candidates.Add(id, object, AlignTo(object.size, request_.alignment));
  }
  return candidates;
}

// Returns the offset in L1 for each candidate, or std::nullopt if it goes to ordinary memory.
std::vector<std::optional<uint64_t>> IntervalColoringAllocator::SelectForL1(
    const Candidates& candidates, const Lifetimes& lifetimes, const AdjacencyGraph& interference,
    uint64_t base) const {
  // Find out which objects should go to L1, and which must not.
  std::vector<bool> preferred, excluded;
  for (uint64_t id : candidates.ids) {
    const MemoryHint* hint = FindHint(id);
    const bool wantsL1 = hint && hint->affinity == dla::MemoryAffinity::kL1;
    const bool wantsDram = hint && hint->affinity == dla::MemoryAffinity::kDram;
    preferred.push_back(wantsL1);
    // IsLongLived returns true if only two commands use the object, with many other commands
    // between these two. In L1, the object would take up room all that time.
    excluded.push_back(wantsDram || lifetimes.IsLongLived(id));
  }

  // At -O3, SelectL1 searches exhaustively, which takes longer.
  const CompilerOptions& options = request_.options;
  const bool searchExhaustively =
      options.optimizationLevel >= 3 && !options.parsed.Given("intval-color-fast");

  const CostFunction defaultCost = GetCostOfMovingAll;
  return SelectL1({.graph = interference,
                   .ids = candidates.ids,
                   .sizes = candidates.sizes,
                   .excluded = std::move(excluded),
                   .preferred = std::move(preferred),
                   .base = base,
                   .limit = options.l1Size,
                   .exhaustive = searchExhaustively,
                   .coverage = options.intervalColoringCoverage,  // of an exhaustive search
                   .cost = request_.cost ? request_.cost : defaultCost});
}

// Lays out the candidates whose numbers are in `rest` in a new buffer of ordinary memory. Those
// that are never in use at the same time may overlap.
void IntervalColoringAllocator::PlaceInDram(const Candidates& candidates,
                                            std::span<const uint32_t> rest,
                                            const AdjacencyGraph& interference,
                                            AllocationResult& result) const {
  std::vector<uint64_t> sizes;
  for (uint32_t candidate : rest) sizes.push_back(candidates.sizes[candidate]);
  const Coloring layout = ColorBuffers(interference.Subgraph(rest), sizes, /*base=*/0);

  const uint32_t buffer =
      result.AddBuffer(layout.peak, dla::BufferType::kTemporary, dla::MemoryAffinity::kDram);
  for (uint32_t i = 0; i < rest.size(); ++i) {
    const uint32_t candidate = rest[i];
    const uint64_t offset = layout.ends[i] - sizes[i];
    result.Place(candidates.ids[candidate], *candidates.objects[candidate], buffer, offset);
  }
}

const MemoryHint* IntervalColoringAllocator::FindHint(uint64_t id) const {
  if (!request_.hints) return nullptr;
  const auto it = request_.hints->find(id);
  return it == request_.hints->end() ? nullptr : &it->second;
}

}  // namespace quiren::compiler
