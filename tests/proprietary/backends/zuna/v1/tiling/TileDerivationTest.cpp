#include <random>

#include "proprietary/backends/zuna/v1/tiling/TileDerivation.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr auto kZuna20 = compiler::TargetId::ZUNA_2_0;

// Positions along one side of a picture.
struct Range {
  int64_t begin = 0, end = 0;
  int64_t size() const { return end - begin; }
};

// A window that moves over one side.
struct Sliding {
  uint32_t results() const { return (before + input + behind - window) / stride + 1; }
  // What it covers of the picture while it makes these results.
  Range GetSource(Range range) const {
    return {std::max<int64_t>(range.begin * stride - before, 0),
            std::min<int64_t>((range.end - 1) * stride - before + window, input)};
  }

  uint32_t input = 1, window = 1, stride = 1, before = 0, behind = 0;
};

// How a side is cut: the tile, and how much less the outer tiles have.
struct Cut {
  int64_t GetSize(bool isFirst, bool isLast) const {
    return int64_t{tile} - (isFirst ? before : 0) - (isLast ? behind : 0);
  }
  uint32_t tile, before, behind;
};

class TileDerivationTest : public test::TileTest {
 protected:
  uint32_t Draw(uint32_t from, uint32_t to) {
    return std::uniform_int_distribution<uint32_t>(from, to)(random_);
  }
  Sliding DrawSliding(uint32_t input) {
    const uint32_t window = Draw(1, std::min(input, 5u));
    return {.input = input,
            .window = window,
            .stride = Draw(1, window),
            .before = Draw(0, window - 1),
            .behind = Draw(0, window - 1)};
  }

  std::mt19937 random_{24};
};

template <typename T>
void SetSliding(const Sliding& w, const Sliding& h, T& layer) {
  layer.stride = {w.stride, h.stride};
  layer.padding = {.top = h.before, .right = w.behind, .bottom = h.behind, .left = w.before};
}

// Of tiles that pass the rules each reads what its results are made of, and not a column more.
TEST_F(TileDerivationTest, TilesReadWhatTheirWindowsCover) {
  uint32_t valid = 0;
  for (int i = 0; i < 2000 && !HasFailure(); ++i) {
    // A convolution with a pool behind it, or one of them alone.
    const bool hasConv = i % 3 != 0, hasPool = i % 3 != 1;
    const Sliding convW = hasConv ? DrawSliding(Draw(1, 40)) : Sliding{.input = Draw(1, 40)};
    const Sliding convH = hasConv ? DrawSliding(Draw(1, 40)) : Sliding{.input = Draw(1, 40)};
    Sliding poolW{.input = convW.results()}, poolH{.input = convH.results()};
    if (hasPool) {
      poolW = DrawSliding(convW.results());
      poolH = DrawSliding(convH.results());
      if (hasConv) poolW.before = poolH.before = 0;  // the search leaves these out
    }
    auto& command = Make<qir::CompositeLayer>("->");
    if (hasConv) {
      auto& conv = Append<qir::Conv2DLayer>(
          command,
          fmt::format("f16[1,{},{},8] f16[8,{},{},8] f16[8] -> f16[1,{},{},8]", convH.input,
                      convW.input, convH.window, convW.window, convH.results(), convW.results()));
      conv.dilationRate = {1, 1};
      SetSliding(convW, convH, conv);
    }
    if (hasPool) {
      auto& pool = Append<qir::MaxPool2DLayer>(
          command, fmt::format("f16[1,{},{},8] -> f16[1,{},{},8]", poolH.input, poolW.input,
                               poolH.results(), poolW.results()));
      pool.filterShape = {poolW.window, poolH.window};
      SetSliding(poolW, poolH, pool);
    }

    const Info info = Describe(command);
    TileEncodeConfig config;
    const TileSize tile{Draw(1, poolW.results()), Draw(1, poolH.results()), 8};
    ASSERT_TRUE(TileDerivation(kZuna20, info).Derive(tile, config));
    config.blocks.fill({Block::W8H4C16, 8, 4, 16});
    if (!CheckTileRules(kZuna20, info, config).isValid) continue;
    ++valid;

    const auto check = [](const Sliding& conv, const Sliding& pool, uint32_t count, uint32_t step,
                          const Cut& computed, const Cut& read) {
      for (uint32_t i = 0; i < count; ++i) {
        const Range source = pool.GetSource({i * step, std::min((i + 1) * step, pool.results())});
        const bool isFirst = i == 0, isLast = i == count - 1;
        EXPECT_EQ(computed.GetSize(isFirst, isLast), source.size());
        EXPECT_EQ(read.GetSize(isFirst, isLast), conv.GetSource(source).size());
      }
    };
    const NNPadding &c = config.cModifier, &r = config.iModifier;
    check(convW, poolW, config.tileCount.w, tile.w, {config.cTile.w, c.left, c.right},
          {config.iTile.w, r.left, r.right});
    check(convH, poolH, config.tileCount.h, tile.h, {config.cTile.h, c.top, c.bottom},
          {config.iTile.h, r.top, r.bottom});
  }
  EXPECT_GT(valid, 500u);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
