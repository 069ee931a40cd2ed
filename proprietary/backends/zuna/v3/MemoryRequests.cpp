#include "proprietary/backends/zuna/v3/MemoryRequests.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using Regions = llvm::MutableArrayRef<MemoryRegion>;

uint64_t GetRoundedSize(const MemoryRequest& request) {
  return AlignTo(request.size, request.alignment);
}

// Takes the first `bytes` bytes that are free in `run`, and reserves its regions for `group`. `run`
// must have enough room.
UnitRange TakeUnits(Regions run, uint64_t bytes, std::optional<uint8_t> group) {
  UnitRange taken = {run.front().free.begin, 0};
  for (MemoryRegion& region : run) {
    const uint64_t part = std::min(bytes, region.GetCapacity());
    region.free.begin += DivideCeil(part, region.unitSize);
    region.group = group;
    bytes -= part;
    taken.end = region.free.begin;
  }
  return taken;
}

enum class RunChoice { First, Best };
// Returns neighbouring regions where `group` can put `bytes` bytes in one piece, so that all but
// the first region must be wholly free. With RunChoice::First, these are the first ones. With
// RunChoice::Best, a later run replaces an earlier one if it has neither more regions nor more room
// to spare. The result is empty if there are no such regions.
Regions FindFreeRun(Regions regions, uint64_t bytes, std::optional<uint8_t> group,
                    RunChoice choice) {
  Regions best;
  uint64_t leastSurplus = 0;
  for (size_t begin = 0; begin < regions.size(); ++begin) {
    uint64_t room = 0;
    size_t end = begin;
    for (; room < bytes && end < regions.size(); ++end) {
      const MemoryRegion& region = regions[end];
      const bool isReserved = region.group && region.group != group;
      const bool isReachable = end == begin || region.IsFree();
      if (isReserved || region.free.size() == 0 || !isReachable) break;
      room += region.GetCapacity();
    }
    if (room < bytes) continue;
    const size_t count = end - begin;
    const uint64_t surplus = room - bytes;
    if (best.empty() || (count <= best.size() && surplus <= leastSurplus)) {
      best = regions.slice(begin, count);
      leastSurplus = surplus;
    }
    if (choice == RunChoice::First) break;
  }
  return best;
}

}  // namespace

std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests) {
  // The groups, the largest one first.
  struct Group {
    std::optional<uint8_t> id;
    uint64_t bytes = 0;
  };
  llvm::SmallVector<Group, 4> groups;
  for (const MemoryRequest& request : requests) {
    Group* group = llvm::find_if(groups, [&](const Group& g) { return g.id == request.group; });
    if (group == groups.end()) group = &groups.emplace_back(Group{request.group});
    group->bytes += GetRoundedSize(request);
  }
  std::ranges::stable_sort(groups, std::greater(), &Group::bytes);

  llvm::SmallVector<MemoryRegion, 8> remaining(regions.begin(), regions.end());
  llvm::SmallVector<UnitRange, 8> places(requests.size());
  for (const Group& group : groups) {
    // The requests of a group go into one run of regions if there is one, else wherever each fits.
    Regions candidates = FindFreeRun(remaining, group.bytes, group.id, RunChoice::Best);
    if (candidates.empty()) candidates = remaining;
    for (size_t i = 0; i < requests.size(); ++i) {
      if (requests[i].group != group.id) continue;
      const uint64_t bytes = GetRoundedSize(requests[i]);
      const Regions run = FindFreeRun(candidates, bytes, group.id, RunChoice::First);
      if (run.empty()) return std::nullopt;
      places[i] = TakeUnits(run, bytes, group.id);
    }
  }
  return places;
}

}  // namespace quiren::zuna
