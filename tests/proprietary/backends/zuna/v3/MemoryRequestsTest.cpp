#include <gmock/gmock.h>

#include <random>
#include <set>

#include "proprietary/backends/zuna/v3/MemoryRequests.h"

namespace quiren::zuna {

void PrintTo(const UnitRange& range, std::ostream* os) {
  *os << "[" << range.begin << ", " << range.end << ")";
}

namespace {

using testing::ElementsAre;

constexpr uint32_t kUnitBytes = 256;

// Returns free regions that follow each other, with this many units each: for {4, 8}, the first
// region has the units 0 to 3, and the second one the units 4 to 11.
std::vector<MemoryRegion> MakeRegions(std::initializer_list<uint32_t> sizes) {
  std::vector<MemoryRegion> regions;
  uint32_t begin = 0;
  for (uint32_t size : sizes) {
    regions.push_back({size, kUnitBytes, {begin, begin + size}, std::nullopt});
    begin += size;
  }
  return regions;
}

// Returns a request for this many units, which can belong to a group: Request(3, 1) asks for 3
// units for group 1.
MemoryRequest Request(uint32_t units, std::optional<uint8_t> group = std::nullopt) {
  return {.size = units * kUnitBytes, .alignment = kUnitBytes, .group = group};
}

// The memory consists of regions, and requests of different groups mustn't share a region. The
// group that needs the most memory gets its place first. The results are ranges of units:
// UnitRange{12, 15} has the units 12, 13 and 14.
TEST(MemoryRequests, EachGroupGetsRegionsOfItsOwn) {
  const auto regions = MakeRegions({4, 8, 4, 8, 8});  // they begin with unit 0, 4, 12, 16 and 24

  // A group gets the smallest region that holds all of it, and the last one if several are equal.
  EXPECT_THAT(*AllocateRequests(regions, {Request(3, 0), Request(3, 1), Request(2, 1)}),
              ElementsAre(UnitRange{12, 15}, UnitRange{24, 27}, UnitRange{27, 29}));

  // One region with room to spare is better than two that would be filled exactly.
  EXPECT_THAT(*AllocateRequests(MakeRegions({8, 3, 4}), {Request(7)}),
              ElementsAre(UnitRange{0, 7}));

  // A request can span neighbouring regions.
  EXPECT_THAT(*AllocateRequests(regions, {Request(20, 0), Request(12, 1)}),
              ElementsAre(UnitRange{12, 32}, UnitRange{0, 12}));

  // There is enough room for the third request, but only in regions that belong to the two groups.
  // Without groups, all three fit.
  EXPECT_FALSE(AllocateRequests(regions, {Request(17, 0), Request(9, 1), Request(2)}));
  EXPECT_TRUE(AllocateRequests(regions, {Request(17), Request(9), Request(2)}));

  EXPECT_FALSE(AllocateRequests({}, {Request(1)}));  // there is no memory at all
}

// A unit has 256 bytes, so a request for 300 bytes gets two units.
TEST(MemoryRequests, SizesAreRoundedUpToUnits) {
  const auto places =
      AllocateRequests(MakeRegions({3}), {{.size = 300, .alignment = 1}, Request(1)});
  EXPECT_THAT(*places, ElementsAre(UnitRange{0, 2}, UnitRange{2, 3}));
}

// Random requests get places of their size that don't overlap, and no region holds two groups.
TEST(MemoryRequests, PlacesNeverOverlapAndGroupsNeverShareARegion) {
  std::mt19937 random(1);
  // Returns a random number below `end`.
  const auto pick = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  const auto regions = MakeRegions({4, 8, 4, 8, 8});
  uint32_t placed = 0;  // in how many rounds there was room for all requests
  for (int round = 0; round < 2000; ++round) {
    // Make up to 5 requests of up to 10 units. Most of them belong to one of three groups.
    MemoryRequests requests(1 + pick(5));
    for (MemoryRequest& request : requests) {
      request = Request(1 + pick(10));
      if (pick(4) != 0) request.group = pick(3);
    }
    const auto places = AllocateRequests(regions, requests);
    if (!places) continue;
    ++placed;

    std::vector<const MemoryRequest*> users(regions.back().free.end);  // of each unit
    for (size_t i = 0; i < requests.size(); ++i) {
      ASSERT_EQ((*places)[i].size() * kUnitBytes, requests[i].size);
      for (uint32_t unit = (*places)[i].begin; unit < (*places)[i].end; ++unit) {
        ASSERT_EQ(users.at(unit), nullptr);
        users[unit] = &requests[i];
      }
    }

    for (const MemoryRegion& region : regions) {
      std::set<uint8_t> groups;
      for (uint32_t unit = region.free.begin; unit < region.free.end; ++unit) {
        if (users[unit] && users[unit]->group) groups.insert(*users[unit]->group);
      }
      ASSERT_LE(groups.size(), 1);
    }
  }
  EXPECT_GT(placed, 500);  // otherwise, the checks above have hardly tested anything
}

}  // namespace
}  // namespace quiren::zuna
