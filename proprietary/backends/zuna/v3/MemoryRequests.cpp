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

// Takes the first `bytes` free bytes of neighbouring regions, and reserves these regions for
// `group`, if it isn't std::nullopt. The regions must have enough room. Returns the units that were
// taken.
UnitRange TakeUnits(Regions neighbours, uint64_t bytes, std::optional<uint8_t> group) {
  UnitRange taken = {neighbours.front().free.begin, 0};
  for (MemoryRegion& region : neighbours) {
    const uint64_t bytesHere = std::min(bytes, region.GetCapacity());
    region.free.begin += DivideCeil(bytesHere, region.unitSize);
    region.group = group;
    bytes -= bytesHere;
    taken.end = region.free.begin;
  }
  return taken;
}

// Returns the first ones of `regions`, as many as it takes to have room for `bytes` bytes in one
// piece, or no regions if these don't have that room. `group` is the group that wants the room. It
// can't use regions that are reserved for another group.
Regions FindRoomAtFront(Regions regions, uint64_t bytes, std::optional<uint8_t> group) {
  uint64_t room = 0;  // bytes in the first `count` regions
  size_t count = 0;
  while (room < bytes) {
    if (count == regions.size()) return {};
    const MemoryRegion& region = regions[count];
    const bool isReservedForOthers = region.group && region.group != group;
    const bool isFull = region.free.size() == 0;
    // The used units of a region are its first ones. In any region but the first, they would
    // interrupt the piece.
    const bool interruptsPiece = count != 0 && !region.IsFree();
    if (isReservedForOthers || isFull || interruptsPiece) return {};

    room += region.GetCapacity();
    ++count;
  }
  return regions.take_front(count);
}

uint64_t GetTotalCapacity(Regions regions) {
  uint64_t sum = 0;
  for (const MemoryRegion& region : regions) sum += region.GetCapacity();
  return sum;
}

// Which neighbouring regions to take if there are several possibilities: the first one, or the best
// one. The best one leaves little room unused and takes few regions.
enum class Fit { First, Best };

// Finds neighbouring regions of a buffer whose free units, taken together, have room for `bytes`
// bytes of `group` in one piece. Returns no regions if there are none. `fit` says which ones to
// take if there are several possibilities: the first ones, or the best ones, which leave little
// room unused.
Regions FindNeighbours(Regions regions, uint64_t bytes, std::optional<uint8_t> group, Fit fit) {
  Regions best;
  for (size_t begin = 0; begin < regions.size(); ++begin) {
    const Regions found = FindRoomAtFront(regions.drop_front(begin), bytes, group);
    if (found.empty()) continue;
    if (fit == Fit::First) return found;

    // Prefer fewer regions with less room. Of equally good ones, take the last ones.
    const bool isAsGood =
        found.size() <= best.size() && GetTotalCapacity(found) <= GetTotalCapacity(best);
    if (best.empty() || isAsGood) best = found;
  }
  return best;
}

// Requests of the same group. They can share regions with each other, but not with other groups.
struct Group {
  std::optional<uint8_t> id;
  uint64_t bytes = 0;  // of all its requests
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

// Finds room for data in one of the buffers on the chip. The buffer consists of `regions`, and each
// region of several units, which are the smallest parts that have an address. Requests of different
// groups, such as weights and activations, mustn't share a region. Returns the units for each
// request, in the order of `requests`, or std::nullopt if there isn't enough room.
std::optional<llvm::SmallVector<UnitRange, 8>> AllocateRequests(
    llvm::ArrayRef<MemoryRegion> regions, llvm::ArrayRef<MemoryRequest> requests) {
  llvm::SmallVector<MemoryRegion, 8> remaining(regions.begin(), regions.end());
  llvm::SmallVector<UnitRange, 8> places(requests.size());
  for (const Group& group : GetGroupsBySize(requests)) {  // the largest one chooses first
    // Keep the group together in neighbouring regions if they have room for all of it. Otherwise
    // place each request wherever it fits.
    Regions candidates = FindNeighbours(remaining, group.bytes, group.id, Fit::Best);
    if (candidates.empty()) candidates = remaining;

    for (size_t i = 0; i < requests.size(); ++i) {
      if (requests[i].group != group.id) continue;
      const uint64_t bytes = GetRoundedSize(requests[i]);
      const Regions neighbours = FindNeighbours(candidates, bytes, group.id, Fit::First);
      if (neighbours.empty()) return std::nullopt;
      places[i] = TakeUnits(neighbours, bytes, group.id);
    }
  }
  return places;
}

}  // namespace quiren::zuna
