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

AllocationResult IntervalColoringAllocator::Allocate() {
  AllocationResult result;
  const L1Area l1 = PlaceHinted(result);
  for (const auto& [id, object] : request_.objects) {
    if (!IsColorable(object)) result.PlaceInOwnBuffer(id, object);
  }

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
  if (!request_.emitRegion || rest.empty()) return result;

  const Coloring region = ColorBuffers(interference.Subgraph(rest), restSizes, /*base=*/0);
  const uint32_t buffer =
      result.AddBuffer(region.peak, dla::BufferType::kTemporary, dla::MemoryAffinity::kDram);
  for (uint32_t i = 0; i < rest.size(); ++i) {
    result.Place(candidates.ids[rest[i]], *candidates.objects[rest[i]], buffer,
                 region.ends[i] - restSizes[i]);
  }
  return result;
}

IntervalColoringAllocator::L1Area IntervalColoringAllocator::PlaceHinted(
    AllocationResult& result) const {
  const auto addL1Buffer = [&](uint8_t group) {
    return result.AddBuffer(request_.options.l1Size, dla::BufferType::kTemporary,
                            dla::MemoryAffinity::kL1, group);
  };
  std::map<uint8_t, uint32_t> groups;         // address group to buffer id
  L1Area l1 = {/*buffer=*/0, request_.base};  // the first buffer that is added below
  for (const auto& [id, object] : request_.objects) {
    const MemoryHint* hint = FindHint(id);
    if (!hint || !hint->FixesL1Placement()) continue;
    const auto [group, isNew] = groups.try_emplace(*hint->addressGroup);
    if (isNew) group->second = addL1Buffer(*hint->addressGroup);
    result.Place(id, object, group->second, *hint->offset);
    result.objects[id].objSize = *hint->size;
    // Other compiled pieces may use these bytes, too, and it isn't known when. So further objects
    // lie behind them.
    if (group->second == l1.buffer) l1.base = std::max(l1.base, *hint->offset + *hint->size);
  }
  if (groups.empty()) l1.buffer = addL1Buffer(kDefaultL1Group);
  if (groups.size() > 1) {
    LogWarning(
        "Different L1 address group ID are fed. Allocate for them anyway, but the memory hint may "
        "be problematic.");
  }
  return l1;
}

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

std::vector<std::optional<uint64_t>> IntervalColoringAllocator::SelectForL1(
    const Candidates& candidates, const Lifetimes& lifetimes, const AdjacencyGraph& interference,
    uint64_t base) const {
  const CompilerOptions& options = request_.options;
  const CostFunction defaultCost = [](std::span<const ProposedObject> proposal, uint32_t weight) {
    uint64_t bytes[2] = {};  // in ordinary memory, and in L1
    for (const ProposedObject& object : proposal) bytes[object.inL1] += object.size;
    return GetTransferCost(bytes[true], bytes[false], weight);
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
      .coverage = options.intervalColoringCoverage,
      .cost = request_.cost ? request_.cost : defaultCost};
  for (size_t i = 0; i < candidates.ids.size(); ++i) {
    const MemoryHint* hint = FindHint(candidates.ids[i]);
    l1.preferred[i] = hint && hint->affinity == dla::MemoryAffinity::kL1;
    l1.excluded[i] = (hint && hint->affinity == dla::MemoryAffinity::kDram) ||
                     lifetimes.IsLongLived(candidates.ids[i]);
  }
  return SelectL1(std::move(l1));
}

const MemoryHint* IntervalColoringAllocator::FindHint(uint64_t id) const {
  if (!request_.hints) return nullptr;
  const auto it = request_.hints->find(id);
  return it == request_.hints->end() ? nullptr : &it->second;
}

}  // namespace quiren::compiler
