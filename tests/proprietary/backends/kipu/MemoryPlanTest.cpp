#include <gtest/gtest.h>

#include <random>

#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

// A request for `size` bytes of memory while the layers `first` to `last` run. `type` is a
// RequestType: it tells which memory the request prefers.
struct Request {
  uint32_t type, size;
  int32_t first, last;
};

class MemoryPlanTest : public testing::Test {
 protected:
  ~MemoryPlanTest() override { host::ResetSystemProperties(); }

  // Plans the memory for `requests`, and stores their ids in `ids`. `l1` and `l2` are the
  // capacities of L1 and L2 in bytes.
  MemoryPlan Plan(const std::vector<Request>& requests, uint32_t l1, uint32_t l2) {
    MemCtrl memory(network, config);
    ids.clear();
    for (const Request& request : requests) {
      ids.push_back(memory.CreateMemoryRequest(request.size, request.first, request.last,
                                               request.type, kReadWrite, /*name=*/"",
                                               /*leadingShift=*/0));
    }
    return RunMemoryPlan(memory, l1, l2);
  }
  // Returns the place of each request: "L1+128" (memory and offset), "DRAM#0" (index of the place
  // in `plan.places`) or "none". A "!" at the end means that at least one request isn't in the
  // memory that it prefers.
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
  // Each request shares a layer with the next one. The first and the third one share none.
  const std::vector<Request> chain = {
      {kL1First, 100, 0, 1}, {kL1First, 150, 1, 2}, {kL1First, 100, 2, 3}};
  // Returns a request that gets the first 64 bytes of L1, and one of `type` for the same layers. In
  // L1, the second request needs the bytes 64 to 128, so a capacity of 129.
  const auto pair = [](uint32_t type) {
    return std::vector<Request>{{kL1Only, 64, 0, 1}, {type, 65, 0, 1}};
  };
  struct Case {
    std::vector<Request> requests;
    uint32_t l1, l2;     // capacities in bytes
    const char* places;  // as Describe() returns them
  };
  for (const Case& c : std::vector<Case>{
           // Offsets are multiples of 64, so the second request gets the bytes from 128 on, and L1
           // needs 128 + 150 = 278 bytes. With one byte less, this request has to go to L2.
           {chain, 278, kUnlimited, "L1+0 L1+128 L1+0"},
           {chain, 277, kUnlimited, "L1+0 L2+0 L1+0 !"},
           {chain, kUnlimited, 0, "L1+0 L1+128 L1+0"},
           // The last two requests get the buffers of the first two. Buffer 1 is enlarged to 300
           // bytes, since it is the larger one.
           {{{kDramOnly, 100, 0, 1},
             {kDramOnly, 200, 0, 1},
             {kDramOnly, 300, 2, 3},
             {kDramOnly, 50, 2, 3}},
            0,
            0,
            "DRAM#0 DRAM#1 DRAM#1 DRAM#0"},
           // The memory that the second request prefers is always one byte too small for it, except
           // in the last of these cases. Its type decides where it goes instead.
           {pair(kL1First), 128, 64, "L1+0 DRAM#1 !"},
           {pair(kL2First), 200, 64, "L1+0 DRAM#1 !"},
           {pair(kL1Only), 128, 200, "L1+0 none !"},
           {pair(kL2Only), 200, 64, "L1+0 none !"},
           {pair(kL2ThenL1), 200, 64, "L1+0 L1+64 !"},
           {pair(kL2ThenL1), 200, 65, "L1+0 L2+0"},
           // A request of an unknown type prefers DRAM. An empty request gets no place, which is
           // the reason for the "!".
           {{{/*type=*/9, 8, 0, 1}, {kL1First, /*size=*/0, 0, 1}}, 64, 64, "DRAM#0 none !"},
           // A lifespan that ends before it begins lasts to the end of the network. So the second
           // request can't have the memory of the first one.
           {{{kL1First, 64, 2, 1}, {kL1First, 64, 3, 3}}, 128, 0, "L1+0 L1+64"},
           // The second offset is 2^32, which doesn't fit in 32 bits.
           {{{kL1First, 0xFFFFFFFF, 0, 0}, {kL1First, 0xFFFFFFFF, 0, 0}},
            kUnlimited,
            0,
            "L1+0 L1+4294967296"},
       }) {
    EXPECT_EQ(Describe(Plan(c.requests, c.l1, c.l2)), c.places);
  }
}

TEST_F(MemoryPlanTest, TheTuningKeyDecidesWhichGapIsUsed) {
  // The first and the third request end with layer 0. So when layer 1 begins, L1 has gaps of 192
  // bytes at offset 0, and of 128 bytes at offset 256.
  const std::vector<Request> requests = {
      {kL1First, 192, 0, 0},
      {kL1First, 64, 0, 9},
      {kL1First, 128, 0, 0},
      {kL1First, 1, 0, 9},
      // These two begin with layer 1. The second one only fits in the gap of 192 bytes. If the
      // first one has taken a part of it, the second one goes behind all others. These end at 385,
      // and the next multiple of 64 is 448.
      {kL1First, 64, 1, 1},
      {kL1First, 192, 1, 1}};
  for (const auto& [algorithm, places] : {
           // 0: the smallest gap that is large enough
           std::pair("0", "L1+0 L1+192 L1+256 L1+384 L1+256 L1+0"),
           // 1: the first gap that is large enough
           std::pair("1", "L1+0 L1+192 L1+256 L1+384 L1+0 L1+448"),
           // 2: the largest gap
           std::pair("2", "L1+0 L1+192 L1+256 L1+384 L1+0 L1+448"),
           // Unknown numbers count as 0.
           std::pair("7", "L1+0 L1+192 L1+256 L1+384 L1+256 L1+0"),
       }) {
    host::SetSystemProperty("debug.quiren.kipu.KIPUMemoryPlanAlgorithm", algorithm);
    EXPECT_EQ(Describe(Plan(requests, kUnlimited, 0)), places) << algorithm;
  }
}

// Plans the memory for random requests, with random capacities of L1 and L2.
TEST_F(MemoryPlanTest, RequestsOfTheSameLayerNeverOverlap) {
  std::mt19937 random(/*seed=*/5);
  // Returns a random number below `end`.
  const auto roll = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  for (int round = 0; round < 1000; ++round) {
    // Use the three algorithms in turn.
    host::SetSystemProperty("debug.quiren.kipu.KIPUMemoryPlanAlgorithm", std::to_string(round % 3));
    std::vector<Request> requests(1 + roll(40));
    for (Request& request : requests) {
      const auto first = static_cast<int32_t>(roll(12));
      request = {std::array{kL1First, kL2First, kDramOnly, kL2ThenL1}[roll(4)], 1 + roll(300),
                 first, first + static_cast<int32_t>(roll(4))};
    }
    const uint32_t l1 = roll(2000), l2 = roll(2000);
    const MemoryPlan plan = Plan(requests, l1, l2);
    const std::string places = Describe(plan);

    const auto isPlaced = [&](size_t i) { return plan.placeOfRequest.count(ids[i]); };
    for (size_t i = 0; i < ids.size(); ++i) {
      if (!isPlaced(i)) continue;
      // The place must be large enough, and lie within L1 or L2 if it isn't in DRAM.
      const uint32_t a = plan.placeOfRequest.at(ids[i]);
      const MemoryPlan::Place& one = plan.places[a];
      ASSERT_GE(one.size, requests[i].size);
      ASSERT_TRUE(one.level == MemoryObject::kDram ||
                  one.offset + one.size <= (one.level == MemoryObject::kL1 ? l1 : l2));

      // The place mustn't overlap those of earlier requests that share a layer with this one.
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

    // The same requests must get the same places again.
    ASSERT_EQ(Describe(Plan(requests, l1, l2)), places);
  }
}

TEST_F(MemoryPlanTest, PeaksAreAsLargeAsTheBuffersHaveToBe) {
  const MemoryPlan plan = Plan({{kL1First, 100, 0, 1}, {kL2First, 30, 1, 9}, {kDramOnly, 5, 0, 9}},
                               /*l1=*/500, /*l2=*/500);
  EXPECT_EQ(plan.l1Peak, 100);
  EXPECT_EQ(plan.l2Peak, 30);
  EXPECT_EQ(plan.dramTotal, 5);
}

}  // namespace
}  // namespace quiren::kipu
