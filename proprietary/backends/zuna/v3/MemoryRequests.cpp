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

// Takes the first `bytes` free bytes of neighbouring regions, which must have enough room. Reserves
// these regions for `group`, unless it is std::nullopt. Returns the units that were taken.
UnitRange TakeUnits(Regions neighbours, uint64_t bytes, std::optional<uint8_t> group) {
  UnitRange taken = {neighbours.front().free.begin, 0};
  for (MemoryRegion& region : neighbours) {
    const uint64_t bytesHere = std::min(bytes, region.GetFreeBytes());
    region.free.begin += DivideCeil(bytesHere, region.unitSize);
    region.group = group;
    bytes -= bytesHere;
    taken.end = region.free.begin;
  }
  return taken;
}

// Returns whether the free units of the region are reserved for another group than `group`.
bool IsReservedForOthers(const MemoryRegion& region, std::optional<uint8_t> group) {
  return region.group && region.group != group;
}

// Returns as many of the first regions as it takes to store `bytes` bytes in one piece. The piece
// begins in the first region, and can extend into the next ones. Returns no regions if there isn't
// enough room for the piece. The bytes can belong to a `group` of data, such as all weights.
// Regions that are reserved for another group can't store them.
Regions FindRoomAtFront(Regions regions, uint64_t bytes, std::optional<uint8_t> group) {
  uint64_t room = 0;  // free bytes in the first `count` regions
  size_t count = 0;
  while (room < bytes) {
    if (count == regions.size()) return {};
    const MemoryRegion& region = regions[count];
    if (region.IsFull() || IsReservedForOthers(region, group)) return {};
    // Data always lies at the start of a region. The first region can already have some, since the
    // new piece then begins behind it. Each further region must be unused: data at its start would
    // split the new piece in two.
    const bool isFirst = count == 0;
    if (!isFirst && !region.IsUnused()) return {};

    room += region.GetFreeBytes();
    ++count;
  }
  return regions.take_front(count);
}

uint64_t GetTotalFreeBytes(Regions regions) {
  uint64_t sum = 0;
  for (const MemoryRegion& region : regions) sum += region.GetFreeBytes();
  return sum;
}

// Returns the first neighbouring regions that can store `bytes` bytes in one piece, or no regions
// if there are none. The bytes can belong to a `group` of data, such as all weights. Regions that
// are reserved for another group can't store them.
Regions FindFirstFit(Regions regions, uint64_t bytes, std::optional<uint8_t> group) {
  for (size_t begin = 0; begin < regions.size(); ++begin) {
    const Regions run = FindRoomAtFront(regions.drop_front(begin), bytes, group);
    if (!run.empty()) return run;
  }
  return {};
}

// Returns whether the run `a` is larger than `b`: it has more regions, or more free bytes.
bool IsLarger(Regions a, Regions b) {
  return a.size() > b.size() || GetTotalFreeBytes(a) > GetTotalFreeBytes(b);
}

// Returns neighbouring regions that can store `bytes` bytes in one piece, or no regions if there
// are none. Prefers small runs of regions, and the last one of several equal runs. The bytes can
// belong to a `group` of data, such as all weights. Regions that are reserved for another group
// can't store them.
Regions FindBestFit(Regions regions, uint64_t bytes, std::optional<uint8_t> group) {
  Regions best;
  for (size_t begin = 0; begin < regions.size(); ++begin) {
    const Regions run = FindRoomAtFront(regions.drop_front(begin), bytes, group);
    if (run.empty()) continue;
    if (best.empty() || !IsLarger(run, best)) best = run;
  }
  return best;
}

// Requests of the same group, or all requests without a group if `id` is std::nullopt.
struct Group {
  std::optional<uint8_t> id;
  uint64_t bytes = 0;  // the sum of GetRoundedSize for all its requests
};

// Returns the groups to which the requests belong, the largest one first.
llvm::SmallVector<Group, 4> GetGroupsBySize(llvm::ArrayRef<MemoryRequest> requests) {
  llvm::SmallVector<Group, 4> groups;
  for (const MemoryRequest& request : requests) {
    Group* group = llvm::find_if(groups, [&](const Group& g) { return g.id == request.group; });
    if (group == groups.end()) group = &groups.emplace_back(Group{request.group});
    group->bytes += GetRoundedSize(request);
  }
  std::ranges::stable_sort(groups, std::greater(), &Group::bytes);
  return groups;
}

}  // namespace

// Gives each request of one group its place in the buffer, and writes this place to the element of
// `places` with the same index. Also marks these places as taken in `regions`. Returns false if a
// request doesn't fit.
static bool PlaceGroup(const Group& group, llvm::ArrayRef<MemoryRequest> requests, Regions regions,
                       llvm::MutableArrayRef<UnitRange> places) {
  // If the whole group fits into neighbouring regions, only use these, to keep it together.
  // Otherwise, use all regions.
  const Regions roomForGroup = FindBestFit(regions, group.bytes, group.id);
  const Regions candidates = roomForGroup.empty() ? regions : roomForGroup;

  for (size_t i = 0; i < requests.size(); ++i) {
    if (requests[i].group != group.id) continue;
    const uint64_t bytes = GetRoundedSize(requests[i]);
    const Regions room = FindFirstFit(candidates, bytes, group.id);
    if (room.empty()) return false;
    // Mark the place as taken, so that the next requests don't get it.
    places[i] = TakeUnits(room, bytes, group.id);
  }
  return true;
}

// Finds room in a buffer for all requests. Requests can belong to groups, such as all weights, and
// the group that needs the most memory comes first. Returns the units of each request, or
// std::nullopt if it finds no room for one of them.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests) {
  llvm::SmallVector<MemoryRegion, 8> remainingRegions(regions.begin(), regions.end());
  llvm::SmallVector<UnitRange, 8> places(requests.size());
  for (const Group& group : GetGroupsBySize(requests)) {
    if (!PlaceGroup(group, requests, remainingRegions, places)) return std::nullopt;
  }
  return places;
}

}  // namespace quiren::zuna
