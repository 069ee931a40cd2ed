#include <gtest/gtest.h>

#include <random>

#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

struct Asked {
  uint32_t type, size;
  int32_t first, last;
};

class MemoryPlanTest : public testing::Test {
 protected:
  ~MemoryPlanTest() override { host::ResetSystemProperties(); }

  MemoryPlan Plan(const std::vector<Asked>& requests, uint32_t l1, uint32_t l2) {
    MemCtrl memory(network, config);
    ids.clear();
    for (const Asked& asked : requests) {
      ids.push_back(
          memory.CreateMemoryRequest(asked.size, asked.first, asked.last, asked.type, 0, "", 0));
    }
    return RunMemoryPlan(memory, l1, l2);
  }
  // Returns the place of each request: "L1+128" (memory and offset), "DRAM#0" (number of the
  // buffer) or "none". A "!" at the end means that a request isn't in the memory that it prefers.
  std::string Describe(const MemoryPlan& plan) const {
    std::string text;
    for (const Id id : ids) {
      const auto found = plan.placeOfRequest.find(id);
      if (!text.empty()) text += ' ';
      if (found == plan.placeOfRequest.end()) {
        text += "none";
        continue;
      }
      const MemoryPlan::Place& place = plan.places[found->second];
      const bool isArena = place.level != MemoryObject::kDram;
      text += fmt::format("{}{}{}", GetLevelName(place.level), isArena ? '+' : '#',
                          isArena ? place.offset : found->second);
    }
    return text + (plan.meetsPreference ? "" : " !");
  }

  NetworkInfo network;
  KIPURuntimeConfig config = [] {
    KIPURuntimeConfig made;
    made.l1Alignment = made.l2Alignment = 64;
    return made;
  }();
  std::vector<Id> ids;
};

TEST_F(MemoryPlanTest, EachRequestGetsThePlaceThatItsTypeAsksFor) {
  const std::vector<Asked> chain = {{1, 100, 0, 1}, {1, 150, 1, 2}, {1, 100, 2, 3}};
  const auto pair = [](uint32_t type) {
    return std::vector<Asked>{{4, 64, 0, 1}, {type, 65, 0, 1}};
  };
  struct Case {
    std::vector<Asked> requests;
    uint32_t l1, l2;
    const char* places;
  };
  for (const Case& c : std::vector<Case>{
           {chain, 278, kUnlimited, "L1+0 L1+128 L1+0"},
           {chain, 277, kUnlimited, "L1+0 L2+0 L1+0 !"},
           {chain, kUnlimited, 0, "L1+0 L1+128 L1+0"},
           {{{3, 100, 0, 1}, {3, 200, 0, 1}, {3, 300, 2, 3}, {3, 50, 2, 3}},
            0,
            0,
            "DRAM#0 DRAM#1 DRAM#1 DRAM#0"},
           {pair(1), 128, 64, "L1+0 DRAM#1 !"},
           {pair(2), 200, 64, "L1+0 DRAM#1 !"},
           {pair(4), 128, 200, "L1+0 none !"},
           {pair(5), 200, 64, "L1+0 none !"},
           {pair(6), 200, 64, "L1+0 L1+64 !"},
           {pair(6), 200, 65, "L1+0 L2+0"},
           {{{9, 8, 0, 1}, {1, 0, 0, 1}}, 64, 64, "DRAM#0 none !"},
           // A lifespan that ends before it begins lasts to the end of the network.
           {{{1, 64, 2, 1}, {1, 64, 3, 3}}, 128, 0, "L1+0 L1+64"},
           // Neither sum fits in 32 bits.
           {{{1, 0xFFFFFFFF, 0, 0}, {1, 0xFFFFFFFF, 0, 0}}, kUnlimited, 0, "L1+0 L1+4294967296"},
       }) {
    EXPECT_EQ(Describe(Plan(c.requests, c.l1, c.l2)), c.places);
  }
}

TEST_F(MemoryPlanTest, TheTuningKeyDecidesWhichGapIsUsed) {
  // When layer 1 begins, there are gaps of 192 and of 128 bytes.
  const std::vector<Asked> requests = {{1, 192, 0, 0}, {1, 64, 0, 9}, {1, 128, 0, 0},
                                       {1, 1, 0, 9},   {1, 64, 1, 1}, {1, 192, 1, 1}};
  for (const auto& [algorithm, places] :
       {std::pair("0", "L1+0 L1+192 L1+256 L1+384 L1+256 L1+0"),
        std::pair("1", "L1+0 L1+192 L1+256 L1+384 L1+0 L1+448"),
        std::pair("2", "L1+0 L1+192 L1+256 L1+384 L1+0 L1+448"),
        std::pair("7", "L1+0 L1+192 L1+256 L1+384 L1+256 L1+0")}) {
    host::SetSystemProperty("debug.quiren.kipu.KIPUMemoryPlanAlgorithm", algorithm);
    EXPECT_EQ(Describe(Plan(requests, kUnlimited, 0)), places) << algorithm;
  }
}

TEST_F(MemoryPlanTest, RequestsOfTheSameLayerNeverOverlap) {
  std::mt19937 random(5);
  const auto roll = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  for (int round = 0; round < 1000; ++round) {
    host::SetSystemProperty("debug.quiren.kipu.KIPUMemoryPlanAlgorithm", std::to_string(round % 3));
    std::vector<Asked> requests(1 + roll(40));
    for (Asked& asked : requests) {
      const auto first = static_cast<int32_t>(roll(12));
      asked = {std::array{kL1First, kL2First, kDramOnly, kL2ThenL1}[roll(4)], 1 + roll(300), first,
               first + static_cast<int32_t>(roll(4))};
    }
    const uint32_t l1 = roll(2000), l2 = roll(2000);
    const MemoryPlan plan = Plan(requests, l1, l2);
    const std::string places = Describe(plan);
    const auto isPlaced = [&](size_t i) { return plan.placeOfRequest.count(ids[i]); };
    for (size_t i = 0; i < ids.size(); ++i) {
      if (!isPlaced(i)) continue;
      const uint32_t a = plan.placeOfRequest.at(ids[i]);
      const MemoryPlan::Place& one = plan.places[a];
      ASSERT_GE(one.size, requests[i].size);
      ASSERT_TRUE(one.level == MemoryObject::kDram ||
                  one.offset + one.size <= (one.level == MemoryObject::kL1 ? l1 : l2));
      for (size_t j = 0; j < i; ++j) {
        if (!isPlaced(j) || requests[i].last < requests[j].first ||
            requests[j].last < requests[i].first) {
          continue;
        }
        const uint32_t b = plan.placeOfRequest.at(ids[j]);
        const MemoryPlan::Place& other = plan.places[b];
        const bool isApart =
            one.level != other.level ||
            (one.level == MemoryObject::kDram ? a != b
                                              : one.offset + one.size <= other.offset ||
                                                    other.offset + other.size <= one.offset);
        ASSERT_TRUE(isApart) << round << ": " << places;
      }
    }
    ASSERT_EQ(Describe(Plan(requests, l1, l2)), places);
  }
}

TEST_F(MemoryPlanTest, PeaksAreAsLargeAsTheBuffersHaveToBe) {
  const MemoryPlan plan = Plan({{1, 100, 0, 1}, {2, 30, 1, 9}, {3, 5, 0, 9}}, 500, 500);
  EXPECT_EQ(plan.l1Peak, 100);
  EXPECT_EQ(plan.l2Peak, 30);
  EXPECT_EQ(plan.dramTotal, 5);
}

}  // namespace
}  // namespace quiren::kipu
