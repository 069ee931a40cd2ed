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

std::vector<MemoryRegion> MakeRegions(std::initializer_list<uint32_t> sizes) {
  std::vector<MemoryRegion> regions;
  uint32_t begin = 0;
  for (uint32_t size : sizes) {
    regions.push_back({size, 256, {begin, begin + size}, std::nullopt});
    begin += size;
  }
  return regions;
}

MemoryRequest Request(uint32_t units, std::optional<uint8_t> group = std::nullopt) {
  return {.size = units * 256, .alignment = 256, .group = group};
}

TEST(MemoryRequests, GroupsKeepTheirRegions) {
  const auto regions = MakeRegions({4, 8, 4, 8, 8});
  // The smallest region that holds the group, and the last one of equal ones.
  EXPECT_THAT(*AllocateRequests(regions, {Request(3, 0), Request(3, 1), Request(2, 1)}),
              ElementsAre(UnitRange{12, 15}, UnitRange{24, 27}, UnitRange{27, 29}));
  // One region rather than two that would be full.
  EXPECT_THAT(*AllocateRequests(MakeRegions({8, 3, 4}), {Request(7)}),
              ElementsAre(UnitRange{0, 7}));
  // A run goes on into the next region.
  EXPECT_THAT(*AllocateRequests(regions, {Request(20, 0), Request(12, 1)}),
              ElementsAre(UnitRange{12, 32}, UnitRange{0, 12}));
  // There is room, but in regions of the other group.
  EXPECT_FALSE(AllocateRequests(regions, {Request(17, 0), Request(9, 1), Request(2)}));
  EXPECT_TRUE(AllocateRequests(regions, {Request(17), Request(9), Request(2)}));
  EXPECT_FALSE(AllocateRequests({}, {Request(1)}));
}

TEST(MemoryRequests, SizesAreWholeUnits) {
  const auto places =
      AllocateRequests(MakeRegions({3}), {{.size = 300, .alignment = 1}, Request(1)});
  EXPECT_THAT(*places, ElementsAre(UnitRange{0, 2}, UnitRange{2, 3}));
}

TEST(MemoryRequests, NeverShareARegionAcrossGroups) {
  std::mt19937 random(1);
  const auto pick = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  const auto regions = MakeRegions({4, 8, 4, 8, 8});
  uint32_t placed = 0;
  for (int round = 0; round < 2000; ++round) {
    MemoryRequests requests(1 + pick(5));
    for (MemoryRequest& request : requests) {
      request = Request(1 + pick(10));
      if (pick(4) != 0) request.group = pick(3);
    }
    const auto places = AllocateRequests(regions, requests);
    if (!places) continue;
    ++placed;
    std::vector<const MemoryRequest*> users(32);
    for (size_t i = 0; i < requests.size(); ++i) {
      ASSERT_EQ((*places)[i].size() * 256, requests[i].size);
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
  EXPECT_GT(placed, 500);
}

}  // namespace
}  // namespace quiren::zuna
