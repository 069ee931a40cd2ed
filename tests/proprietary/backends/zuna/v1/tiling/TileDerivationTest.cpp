#include <random>

#include "proprietary/backends/zuna/v1/tiling/TileDerivation.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"
#include "tests/support/TileTest.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr auto kZuna20 = compiler::TargetId::ZUNA_2_0;
// CheckTileRules wants to know in which blocks a tile is computed. Any ordinary shape will do here.
constexpr Block kAnyBlock{Block::W8H4C16, /*w=*/8, /*h=*/4, /*c=*/16};

// Rows or columns of an image.
struct Range {
  int64_t begin = 0, end = 0;
  int64_t size() const { return end - begin; }
};

// A window that moves along the height or width of an image.
struct Sliding {
  uint32_t CountResults() const { return (before + input + behind - window) / stride + 1; }
  // Returns the part of the image that the window covers for the results in `range`.
  Range GetSource(Range range) const {
    return {std::max<int64_t>(range.begin * stride - before, 0),
            std::min<int64_t>((range.end - 1) * stride - before + window, input)};
  }

  uint32_t input = 1, window = 1, stride = 1;
  uint32_t before = 0, behind = 0;  // padding
};

// How one axis is cut into tiles: their size `tile`, and by how much the first one (`before`) and
// the last one (`behind`) are smaller.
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

// Copies the windows along the width and the height to the parameters of a convolution or a pool.
template <typename T>
void SetSliding(const Sliding& w, const Sliding& h, T& layer) {
  layer.stride = {w.stride, h.stride};
  layer.padding = {.top = h.before, .right = w.behind, .bottom = h.behind, .left = w.before};
}

// TileDerivation calculates which part of the input a command reads for each tile of its result.
// This must be exactly the part that the windows of its convolution and its pool cover, and not a
// row or column more. The test compares it for random layers and tile sizes, and skips tiles that
// the rules of the engines forbid.
TEST_F(TileDerivationTest, TilesReadWhatTheirWindowsCover) {
  uint32_t validTiles = 0;
  for (int i = 0; i < 2000 && !HasFailure(); ++i) {
    // Draw a convolution with a pool behind it, or one of them alone. The missing one has a window
    // of a single pixel, which changes nothing.
    const bool hasConv = i % 3 != 0, hasPool = i % 3 != 1;
    const Sliding convW = hasConv ? DrawSliding(Draw(1, 40)) : Sliding{.input = Draw(1, 40)};
    const Sliding convH = hasConv ? DrawSliding(Draw(1, 40)) : Sliding{.input = Draw(1, 40)};
    Sliding poolW{.input = convW.CountResults()}, poolH{.input = convH.CountResults()};
    if (hasPool) {
      poolW = DrawSliding(convW.CountResults());
      poolH = DrawSliding(convH.CountResults());
      // Behind a convolution, no command can run a pool with padding at the top or on the left.
      if (hasConv) poolW.before = poolH.before = 0;
    }

    // Make a command of these layers.
    auto& command = Make<qir::CompositeLayer>("->");
    if (hasConv) {
      auto& conv = Append<qir::Conv2DLayer>(
          command, fmt::format("f16[1,{},{},8] f16[8,{},{},8] f16[8] -> f16[1,{},{},8]",
                               convH.input, convW.input, convH.window, convW.window,
                               convH.CountResults(), convW.CountResults()));
      conv.dilationRate = {1, 1};
      SetSliding(convW, convH, conv);
    }
    if (hasPool) {
      auto& pool = Append<qir::MaxPool2DLayer>(
          command, fmt::format("f16[1,{},{},8] -> f16[1,{},{},8]", poolH.input, poolW.input,
                               poolH.CountResults(), poolW.CountResults()));
      pool.filterShape = {poolW.window, poolH.window};
      SetSliding(poolW, poolH, pool);
    }

    // Cut the result into tiles of a random size.
    const Info info = Describe(command);
    TileEncodeConfig config;
    const TileSize tile{Draw(1, poolW.CountResults()), Draw(1, poolH.CountResults()), 8};
    ASSERT_TRUE(TileDerivation(kZuna20, info).Derive(tile, config));
    config.blocks.fill(kAnyBlock);
    if (!CheckTileRules(kZuna20, info, config).isValid) continue;
    ++validTiles;

    // Checks the sizes of all tiles along one axis: of those that the convolution computes for the
    // pool (`computed`), and of those that the convolution reads (`read`). There are `count` tiles
    // of the result, with `size` rows or columns each.
    const auto check = [](const Sliding& conv, const Sliding& pool, uint32_t count, uint32_t size,
                          const Cut& computed, const Cut& read) {
      for (uint32_t i = 0; i < count; ++i) {
        const Range source =
            pool.GetSource({i * size, std::min((i + 1) * size, pool.CountResults())});
        const bool isFirst = i == 0, isLast = i == count - 1;
        EXPECT_EQ(computed.GetSize(isFirst, isLast), source.size());
        EXPECT_EQ(read.GetSize(isFirst, isLast), conv.GetSource(source).size());
      }
    };
    const NNPadding &computedEdges = config.cModifier, &readEdges = config.iModifier;
    check(convW, poolW, config.tileCount.w, tile.w,
          {config.cTile.w, computedEdges.left, computedEdges.right},
          {config.iTile.w, readEdges.left, readEdges.right});
    check(convH, poolH, config.tileCount.h, tile.h,
          {config.cTile.h, computedEdges.top, computedEdges.bottom},
          {config.iTile.h, readEdges.top, readEdges.bottom});
  }
  EXPECT_GT(validTiles, 500u);  // enough of the 2000 attempts must have been checked
}

// A transposed convolution along the height or width of an image: its window moves over the values
// of the input, which lie `rate` apart with zeros between them.
struct Spread {
  uint32_t CountResults() const { return before + (input - 1) * rate + 1 + behind - window + 1; }
  // Returns where a value lies if the padding and the zeros are counted, too.
  uint32_t GetPosition(int64_t value) const { return before + value * rate; }
  // Returns the values that the window covers for the results in `range`.
  Range GetSource(Range range) const {
    Range values;
    while (values.begin < input && GetPosition(values.begin) < range.begin) ++values.begin;
    values.end = values.begin;
    while (values.end < input && GetPosition(values.end) < range.end - 1 + window) ++values.end;
    return values;
  }

  uint32_t input, window, rate;
  uint32_t before, behind;  // padding
};

// The zeros that a transposed convolution inserts aren't in memory, so a tile must only read the
// values. The command also has to know how many zeros there are in front of the first value of a
// tile and behind the last one. The test checks both for random layers and tile sizes, with and
// without a pool behind the convolution.
TEST_F(TileDerivationTest, TilesOfTransposedConvolutionsReadOnlyTheValuesBetweenZeros) {
  const auto draw = [&] {
    const uint32_t window = Draw(1, 5), before = Draw(0, window - 1);
    // A quarter of the inputs has few values, so that all padding lies in a single small tile.
    // There must still be room for a window.
    const uint32_t input = Draw(1, Draw(0, 3) ? 40 : 4);
    const uint32_t minBehind = input < window ? window - 1 - before : 0;
    return Spread{.input = input,
                  .window = window,
                  .rate = Draw(1, 4),
                  .before = before,
                  .behind = Draw(minBehind, window - 1)};
  };
  uint32_t validTiles = 0;
  for (int i = 0; i < 2000 && !HasFailure(); ++i) {
    const Spread w = draw(), h = draw();
    Sliding poolW{.input = w.CountResults()}, poolH{.input = h.CountResults()};
    auto& command = Make<qir::CompositeLayer>("->");
    auto& layer = Append<qir::TransposeConv2DVariant>(
        command, fmt::format("f16[1,{},{},8] f16[8,{},{},8] f16[8] -> f16[1,{},{},8]", h.input,
                             w.input, h.window, w.window, h.CountResults(), w.CountResults()));
    layer.stride = layer.dilationRate = {1, 1};
    layer.padding = {.top = h.before, .right = w.behind, .bottom = h.behind, .left = w.before};
    layer.deconvRate = {w.rate - 1, h.rate - 1};  // the numbers of zeros between two values
    if (i % 2 == 1) {
      for (Sliding* pool : {&poolW, &poolH}) {
        // Let the pool have no padding, and read all results of the convolution.
        const uint32_t window = Draw(1, std::min(pool->input, 5u)), stride = Draw(1, window);
        const bool readsAll = (pool->input - window) % stride == 0;
        *pool = {.input = pool->input, .window = window, .stride = readsAll ? stride : 1};
      }
      auto& pool = Append<qir::MaxPool2DLayer>(
          command, fmt::format("f16[1,{},{},8] -> f16[1,{},{},8]", poolH.input, poolW.input,
                               poolH.CountResults(), poolW.CountResults()));
      pool.filterShape = {poolW.window, poolH.window};
      SetSliding(poolW, poolH, pool);
    }

    // Cut the result into tiles of a random size. Skip sizes that a command can't have.
    const Info info = Describe(command);
    TileEncodeConfig config;
    const TileSize tile{Draw(1, poolW.CountResults()), Draw(1, poolH.CountResults()), 8};
    if (!TileDerivation(kZuna20, info).Derive(tile, config)) continue;
    config.blocks.fill(kAnyBlock);
    if (!CheckTileRules(kZuna20, info, config).isValid) continue;
    ++validTiles;
    EXPECT_EQ(config.convPadding, layer.padding);

    // Checks all tiles along one axis: how many values they read, where these begin, and how many
    // zeros lie before them (`gapBefore`) and behind them (`gapBehind`). There are `count` tiles of
    // the result, with `size` rows or columns each. What they read begins `step` values apart.
    const auto check = [](const Spread& side, const Sliding& pool, uint32_t count, uint32_t size,
                          uint32_t step, const Cut& read, uint32_t gapBefore, uint32_t gapBehind) {
      for (uint32_t i = 0; i < count; ++i) {
        const Range results =
            pool.GetSource({i * size, std::min((i + 1) * size, pool.CountResults())});
        const Range source = side.GetSource(results);
        const bool isFirst = i == 0, isLast = i == count - 1;
        EXPECT_EQ(read.GetSize(isFirst, isLast), source.size());

        // The gaps are those of inner tiles. The first and the last tile can also cover padding.
        if (isFirst) continue;
        EXPECT_EQ(int64_t{i} * step - read.before, source.begin);
        EXPECT_EQ(side.GetPosition(source.begin) - results.begin, gapBefore);
        if (isLast) continue;
        const int64_t lastPosition = (results.end - 1) + (side.window - 1);  // of the window
        EXPECT_EQ(lastPosition - side.GetPosition(source.end - 1), gapBehind);
      }
    };
    const NNPadding &readEdges = config.iModifier, &gaps = config.windowGaps;
    check(w, poolW, config.tileCount.w, tile.w, config.iStep.w,
          {config.iTile.w, readEdges.left, readEdges.right}, gaps.left, gaps.right);
    check(h, poolH, config.tileCount.h, tile.h, config.iStep.h,
          {config.iTile.h, readEdges.top, readEdges.bottom}, gaps.top, gaps.bottom);
  }
  EXPECT_GT(validTiles, 300u);  // enough of the 2000 attempts must have been checked
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
