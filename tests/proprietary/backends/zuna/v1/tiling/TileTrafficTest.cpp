#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr Block kBlocks[] = {{0, 8, 4, 16}, {2, 4, 4, 32}, {4, 4, 2, 64}, {8, 1, 4, 128}};

TileLayerInfo MakeConvolution(qir::DataType type, const TensorInfo& filter) {
  TileLayerInfo info;
  MemberInfo& member = info.members.emplace_back();
  member.kind = qir::LayerKind::Conv2DLayer;
  member.input.type = member.output.type = member.filter.type = type;
  member.filter.n = filter.n;
  member.filter.h = filter.h;
  member.filter.w = filter.w;
  member.filter.c = filter.c;
  return info;
}

// Goes over all tiles, one after the other.
class PlainWalk {
 public:
  PlainWalk(const TensorInfo& filter, bool isHalf, const TileEncodeConfig& config, double inputRate,
            double outputRate, double weightRate, double cycle)
      : f(filter),
        half(isHalf),
        t(config),
        in(inputRate),
        out(outputRate),
        wgt(weightRate),
        T(cycle) {}

  uint32_t Run() {
    const uint32_t X = t.tileCount.w, Y = t.tileCount.h, C = t.tileCount.c;
    inner = C > 1 && X * Y > 1 && t.tileWalkMode >= TileWalkMode::BCXY;
    const bool xFirst =
        t.tileWalkMode == TileWalkMode::XYBC || t.tileWalkMode == TileWalkMode::BCXY;
    struct Tile {
      uint32_t x, y, c;
    };
    std::vector<Tile> tiles;
    for (uint32_t i = 0; i < X * Y * C; ++i) {
      const uint32_t c = inner ? i % C : i / (X * Y), at = inner ? i / C : i % (X * Y);
      tiles.push_back({xFirst ? at % X : at / Y, xFirst ? at / X : at % Y, c});
    }
    uint64_t time = In(0, 0) + Wgt(Channels(0));
    for (size_t i = 0; i < tiles.size(); ++i) {
      const auto [x, y, c] = tiles[i];
      uint32_t w = W(x), h = H(y), channels = Channels(c);
      uint64_t transfer = 0;
      if (i + 1 < tiles.size()) {
        const Tile& n = tiles[i + 1];
        if (n.x == x + 1 && x > 0 && n.x + 1 < X) w = W(0);
        if (n.y == y + 1 && y > 0 && n.y + 1 < Y) h = H(0);
        if (n.x != x || n.y != y) transfer += In(n.x, n.y);
        if (n.c != c && !inner) {
          transfer += Wgt(Channels(n.c));
          if (!Uniform() && n.c + 1 == C) channels = Channels(n.c);
        }
        const bool isFirstPlace = n.x == 0 && n.y == 0;
        if (n.c != c && inner && (t.wgtWorkMode != 1 || isFirstPlace)) transfer += Wgt(t.cTile.c);
      }
      time += std::max(Compute(x, y, c), uint64_t(channels * w * h * Size() / out) + transfer);
    }
    return time / T;
  }

 private:
  uint32_t Size() const { return half ? 2 : 1; }
  uint32_t Inputs() const { return half ? f.c : (f.c + 1) / 2 * 2; }
  bool Uniform() const {
    return t.cTile.c * t.tileCount.c == f.n &&
           std::equal(t.blocks.begin(), t.blocks.begin() + 4, t.blocks.begin() + 4);
  }
  uint32_t Channels(uint32_t c) const {
    if (Uniform() || c + 1 < t.tileCount.c) return t.cTile.c;
    if (t.tileCount.c == 1) return f.n;
    return f.n % t.cTile.c ? f.n % t.cTile.c : t.cTile.c;
  }
  static uint32_t Cut(uint32_t size, uint32_t i, uint32_t count, uint32_t first, uint32_t last) {
    return size - (i == 0 ? first : 0) - (i + 1 == count ? last : 0);
  }
  uint32_t W(uint32_t x) const {
    return Cut(t.cTile.w, x, t.tileCount.w, t.cModifier.left, t.cModifier.right);
  }
  uint32_t H(uint32_t y) const {
    return Cut(t.cTile.h, y, t.tileCount.h, t.cModifier.top, t.cModifier.bottom);
  }
  uint64_t In(uint32_t x, uint32_t y) const {
    return Inputs() * Cut(t.iTile.w, x, t.tileCount.w, t.iModifier.left, t.iModifier.right) *
           Cut(t.iTile.h, y, t.tileCount.h, t.iModifier.top, t.iModifier.bottom) * Size() / in;
  }
  uint64_t Wgt(uint32_t channels) const { return Inputs() * channels * f.w * f.h * Size() / wgt; }
  uint64_t Compute(uint32_t x, uint32_t y, uint32_t c) const {
    const bool last = !Uniform() && c + 1 == t.tileCount.c;
    const Block& b = t.blocks[last * 4 + (y + 1 == t.tileCount.h) * 2 + (x + 1 == t.tileCount.w)];
    const auto up = [](uint32_t v, uint32_t unit) { return (v + unit - 1) / unit * unit; };
    const uint32_t taps = f.w * f.h * Inputs();
    const uint32_t perBlock = half ? std::max(32u, taps) : std::max(16u, taps / 2);
    return T *
           ((perBlock * up(Channels(c), b.c) * up(W(x), b.w) * up(H(y), b.h)) >> (half ? 8 : 9));
  }

  const TensorInfo& f;
  bool half, inner = false;
  const TileEncodeConfig& t;
  double in, out, wgt, T;
};

TEST(TileTraffic, EstimateEqualsAWalkOverAllTiles) {
  std::mt19937 random(1);
  const auto from = [&](uint32_t low, uint32_t high) {
    return uint32_t(low + random() % (high - low + 1));
  };
  for (int i = 0; i < 5000; ++i) {
    const bool isHalf = random() % 2;
    TensorInfo filter;
    filter.n = from(1, 200);
    filter.h = from(1, 3);
    filter.w = from(1, 3);
    filter.c = from(1, 100);
    TileEncodeConfig config;
    for (Block& block : config.blocks) block = kBlocks[random() % 4 * (i % 3 != 0)];
    config.cTile = {from(4, 20), from(4, 20), from(1, filter.n)};
    config.iTile = {config.cTile.w + 2, config.cTile.h + 2, filter.c};
    config.tileCount = {from(1, 6), from(1, 6), (filter.n - 1) / config.cTile.c + 1};
    config.iModifier = config.cModifier = {from(0, 1), from(0, 1), from(0, 1), from(0, 1)};
    config.tileWalkMode = static_cast<TileWalkMode>(random() % 4);
    config.wgtWorkMode = from(1, 3);
    const Placement placement{random() % 2 == 0, random() % 2 == 0};
    // 10 bytes a nanosecond outside, 30 on the chip.
    const double inputRate = placement.inputOnChip ? 30 : 10;
    const double outputRate = placement.outputOnChip ? 30 : 10;
    const TileLayerInfo info =
        MakeConvolution(isHalf ? qir::DataType::Float16 : qir::DataType::UInt8Asymmetric, filter);
    ASSERT_EQ(EstimateTilingCycles(info, config, placement, {10240, 960}),
              PlainWalk(filter, isHalf, config, inputRate, outputRate, 10, 1000.0 / 960).Run())
        << i;
  }
}

TEST(TileTraffic, RatesOfNothingAreNoDivisor) {
  TensorInfo filter;
  filter.n = filter.h = filter.w = filter.c = 1;
  const TileLayerInfo info = MakeConvolution(qir::DataType::Float16, filter);
  TileEncodeConfig config;
  config.blocks.fill(kBlocks[0]);
  config.cTile = config.iTile = config.tileCount = {1, 1, 1};
  const auto estimate = [&] { return EstimateTilingCycles(info, config, {}, {500, 0}); };
  EXPECT_LT(estimate(), 1000);
  config.tileCount.w = 2;  // without an order
  EXPECT_EQ(estimate(), 0xFFFFFFFF);
}

TEST(TileTraffic, NeighbouringTilesReadTheSamePixels) {
  TensorInfo filter;
  filter.n = 48;
  filter.h = filter.w = 3;
  filter.c = 16;
  const TileLayerInfo info = MakeConvolution(qir::DataType::Int8Symmetric, filter);
  TileEncodeConfig config;
  config.iTile = {12, 10, 16};
  config.oTile = {10, 8, 16};
  const uint32_t input = 12 * 10 * 16, weight = 16 * 9 * 16;
  const auto check = [&](TileSize count, double outer, double inner) {
    config.tileCount = count;
    const WalkTransferSizes sizes = ScaleSizesByTileOverlap(info, config);
    EXPECT_EQ(sizes.outerInput, uint32_t(outer * input));
    EXPECT_EQ(sizes.innerWeight, uint32_t(inner * weight));
    EXPECT_EQ(sizes.innerInput, input);
    EXPECT_EQ(sizes.outerWeight, weight);
  };
  check({1, 1, 3}, 1, 1);
  check({2, 1, 1}, 1 + 2. / 12, 1);
  check({2, 2, 1}, 1 + 2. / 12 + 2. / 10, 7);
  check({2, 2, 3}, 3 * (1 + 2. / 12 + 2. / 10), 28);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
