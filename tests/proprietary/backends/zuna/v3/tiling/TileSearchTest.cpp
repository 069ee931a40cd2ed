#include <gtest/gtest.h>

#include <functional>

#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"
#include "tests/support/ZunaFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

TEST(DoTile, FindsTilesAndPlaces) {
  const struct {
    const char* name;
    std::function<void(Flows&)> add;
    const char* text;
  } cases[] = {
      {"convolution", [](Flows& f) { f.Convolve(3, 1, 1, 64); },
       "1x2x1 tiles of 56x28x64, input 1024-1535 1536-2047, filter 256-399 400-543\n0-15\n"},
      {"ReLU", [](Flows& f) { f.Activate(); }, "1x1x1 tiles of 56x56x64\n0-1, 2-15\n"},
      {"sum of two", [](Flows& f) { f.Add(); }, "1x1x1 tiles of 56x56x64\n2-3, 0-1, 4-15\n"},
      {"pool", [](Flows& f) { f.Pool(3, 2, 1); }, "1x1x1 tiles of 28x28x64\n0-3, 4-15\n"},
      {"convolution and ReLU",
       [](Flows& f) {
         f.Convolve(3, 1, 1, 64);
         f.Activate();
       },
       "1x1x1 tiles of 56x56x64, input 1024-2047, filter 256-399 400-543\n"
       "1x1x1 tiles of 56x56x64\n"
       "direct, 0-15\n"},
      {"convolution, sum, pool",
       [](Flows& f) {
         f.Convolve(3, 1, 1, 64);
         f.Add();
         f.Pool(2, 2, 0);
       },
       "1x1x1 tiles of 56x56x64, input 1024-2047, filter 256-399 400-543\n"
       "1x1x1 tiles of 56x56x64\n"
       "1x1x1 tiles of 28x28x64\n"
       "direct, 4-7, 8-15, 0-3\n"},
  };
  for (const auto& c : cases) {
    TileContext context;
    Flows flows(context, {56, 56, 64}, DataType::Int8Symmetric);
    c.add(flows);
    context.SetLinksInFlow(true);
    ASSERT_TRUE(DoTile(context)) << c.name;
    EXPECT_EQ(DescribeTiles(context), c.text) << c.name;
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
