#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr Block kBlocks[] = {{Block::W8H4C16, 8, 4, 16},
                             {Block::W4H4C32, 4, 4, 32},
                             {Block::W4H2C64, 4, 2, 64},
                             {Block::W1H4C128, 1, 4, 128}};

// Returns the description of a command whose only layer is a convolution with this filter.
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

// Returns the same estimate as EstimateTilingCycles, but calculates it in a simple way: goes over
// all tiles, one after the other. While a tile is computed, a result is written and then the next
// tile is read. The step takes as long as the computation or as these transfers, whichever is
// longer.
class PlainWalk {
 public:
  // Rates are in bytes a nanosecond, the time of a cycle is in nanoseconds.
  PlainWalk(const TensorInfo& filter, bool isHalfPrecision, const TileEncodeConfig& config,
            double inputRate, double outputRate, double weightRate, double cycleTime)
      : filter_(filter),
        isHalfPrecision_(isHalfPrecision),
        config_(config),
        inputRate_(inputRate),
        outputRate_(outputRate),
        weightRate_(weightRate),
        cycleTime_(cycleTime) {}

  uint32_t CountCycles() {
    // List the tiles in the order in which they are computed. `countX`, `countY` and `countC` say
    // how many there are along the width, the height and the channels.
    const uint32_t countX = config_.tileCount.w, countY = config_.tileCount.h,
                   countC = config_.tileCount.c;
    const TileWalkMode mode = config_.tileWalkMode;
    isChannelInner_ = countC > 1 && countX * countY > 1 && mode >= TileWalkMode::BCXY;
    const bool goesAlongRows = mode == TileWalkMode::XYBC || mode == TileWalkMode::BCXY;
    struct Tile {
      uint32_t x, y, c;
    };
    std::vector<Tile> tiles;
    for (uint32_t i = 0; i < countX * countY * countC; ++i) {
      const uint32_t c = isChannelInner_ ? i % countC : i / (countX * countY);
      const uint32_t position = isChannelInner_ ? i / countC : i % (countX * countY);
      tiles.push_back({goesAlongRows ? position % countX : position / countY,
                       goesAlongRows ? position / countX : position % countY, c});
    }

    // Before the first tile can be computed, its input and its weights are read.
    uint64_t time = GetInputTime(0, 0) + GetWeightTime(GetChannels(0));
    for (size_t i = 0; i < tiles.size(); ++i) {
      const auto [x, y, c] = tiles[i];
      uint32_t width = GetWidth(x), height = GetHeight(y), channels = GetChannels(c);
      uint64_t readTime = 0;
      if (i + 1 < tiles.size()) {
        const Tile& next = tiles[i + 1];
        // Between two middle tiles, as much is written as for the first tile.
        if (next.x == x + 1 && x > 0 && next.x + 1 < countX) width = GetWidth(0);
        if (next.y == y + 1 && y > 0 && next.y + 1 < countY) height = GetHeight(0);

        // Only read what the next tile doesn't share with this one.
        if (next.x != x || next.y != y) readTime += GetInputTime(next.x, next.y);
        if (next.c != c && !isChannelInner_) {
          readTime += GetWeightTime(GetChannels(next.c));
          if (!HasEqualChannelTiles() && next.c + 1 == countC) channels = GetChannels(next.c);
        }
        // With the channels as the inner loop, the weights are needed again at each position. In
        // the mode kNextTileBeside, the estimate only counts them at the first one.
        const bool isFirstPosition = next.x == 0 && next.y == 0;
        const bool countsOnce = config_.wgtWorkMode == kNextTileBeside;
        if (next.c != c && isChannelInner_ && (!countsOnce || isFirstPosition)) {
          readTime += GetWeightTime(config_.cTile.c);
        }
      }
      const uint64_t writeTime = channels * width * height * GetElementBytes() / outputRate_;
      time += std::max(GetComputeTime(x, y, c), writeTime + readTime);
    }
    return time / cycleTime_;
  }

 private:
  uint32_t GetElementBytes() const { return isHalfPrecision_ ? 2 : 1; }
  // 8-bit channels come in pairs.
  uint32_t GetInputChannels() const {
    return isHalfPrecision_ ? filter_.c : (filter_.c + 1) / 2 * 2;
  }
  // Whether the last tile of the channels is like the others.
  bool HasEqualChannelTiles() const {
    return config_.cTile.c * config_.tileCount.c == filter_.n &&
           std::equal(config_.blocks.begin(), config_.blocks.begin() + 4,
                      config_.blocks.begin() + 4);
  }

  // The extents of the tile at this position along an axis.
  uint32_t GetChannels(uint32_t c) const {
    if (HasEqualChannelTiles() || c + 1 < config_.tileCount.c) return config_.cTile.c;
    if (config_.tileCount.c == 1) return filter_.n;
    return filter_.n % config_.cTile.c ? filter_.n % config_.cTile.c : config_.cTile.c;
  }
  uint32_t GetWidth(uint32_t x) const {
    const NNPadding& edges = config_.cModifier;
    return GetExtent(config_.cTile.w, x, config_.tileCount.w, edges.left, edges.right);
  }
  uint32_t GetHeight(uint32_t y) const {
    const NNPadding& edges = config_.cModifier;
    return GetExtent(config_.cTile.h, y, config_.tileCount.h, edges.top, edges.bottom);
  }
  // The first and the last of `count` tiles are smaller by these edges.
  static uint32_t GetExtent(uint32_t size, uint32_t i, uint32_t count, uint32_t firstEdge,
                            uint32_t lastEdge) {
    return size - (i == 0 ? firstEdge : 0) - (i + 1 == count ? lastEdge : 0);
  }

  uint64_t GetInputTime(uint32_t x, uint32_t y) const {
    const NNPadding& edges = config_.iModifier;
    const uint32_t width =
        GetExtent(config_.iTile.w, x, config_.tileCount.w, edges.left, edges.right);
    const uint32_t height =
        GetExtent(config_.iTile.h, y, config_.tileCount.h, edges.top, edges.bottom);
    return GetInputChannels() * width * height * GetElementBytes() / inputRate_;
  }
  uint64_t GetWeightTime(uint32_t channels) const {
    return GetInputChannels() * channels * filter_.w * filter_.h * GetElementBytes() / weightRate_;
  }
  uint64_t GetComputeTime(uint32_t x, uint32_t y, uint32_t c) const {
    const bool isLastX = x + 1 == config_.tileCount.w, isLastY = y + 1 == config_.tileCount.h;
    const bool isLastC = !HasEqualChannelTiles() && c + 1 == config_.tileCount.c;
    const Block& block = config_.blocks[isLastC * 4 + isLastY * 2 + isLastX];
    const auto roundUp = [](uint32_t extent, uint32_t unit) {
      return (extent + unit - 1) / unit * unit;
    };

    // 256 elements in half precision take a cycle for each product, but at least 32 cycles. 512
    // 8-bit elements take a cycle for every two products, but at least 16 cycles.
    const uint32_t products = filter_.w * filter_.h * GetInputChannels();
    const uint32_t cyclesPerBlock =
        isHalfPrecision_ ? std::max(32u, products) : std::max(16u, products / 2);
    const uint32_t elements = roundUp(GetChannels(c), block.c) * roundUp(GetWidth(x), block.w) *
                              roundUp(GetHeight(y), block.h);
    return cycleTime_ * ((cyclesPerBlock * elements) >> (isHalfPrecision_ ? 8 : 9));
  }

  const TensorInfo& filter_;
  const bool isHalfPrecision_;
  bool isChannelInner_ = false;  // all channels of a position come before the next position
  const TileEncodeConfig& config_;
  const double inputRate_, outputRate_, weightRate_, cycleTime_;
};

// EstimateTilingCycles only looks at a few tiles, since many take equally long. For random filters
// and tiles, it must return the same number of cycles as PlainWalk, which looks at every tile.
TEST(TileTraffic, EstimateEqualsAWalkOverAllTiles) {
  std::mt19937 random(1);
  const auto draw = [&](uint32_t low, uint32_t high) {
    return uint32_t(low + random() % (high - low + 1));
  };
  for (int i = 0; i < 5000; ++i) {
    const bool isHalfPrecision = random() % 2;
    TensorInfo filter;
    filter.n = draw(1, 200);
    filter.h = draw(1, 3);
    filter.w = draw(1, 3);
    filter.c = draw(1, 100);

    // In every third round, all tiles have blocks of the same shape.
    TileEncodeConfig config;
    const bool hasOneShape = i % 3 == 0;
    for (Block& block : config.blocks) block = kBlocks[random() % 4 * !hasOneShape];
    // The tiles of the input needn't suit the filter: the estimate takes all sizes as they are.
    config.cTile = {draw(4, 20), draw(4, 20), draw(1, filter.n)};
    config.iTile = {config.cTile.w + 2, config.cTile.h + 2, filter.c};
    config.tileCount = {draw(1, 6), draw(1, 6), (filter.n - 1) / config.cTile.c + 1};
    config.iModifier = config.cModifier = {draw(0, 1), draw(0, 1), draw(0, 1), draw(0, 1)};
    config.tileWalkMode = static_cast<TileWalkMode>(random() % 4);
    config.wgtWorkMode = draw(1, 3);

    // With `kRates`, ordinary memory moves 10 bytes a nanosecond. Memory on the chip moves 32 bytes
    // a cycle, which are 30 bytes a nanosecond. Both rates are rounded down.
    constexpr ClockRates kRates{.bandwidth = 10240, .frequency = 960};
    const Placement placement{.inputOnChip = random() % 2 == 0, .outputOnChip = random() % 2 == 0};
    const double inputRate = placement.inputOnChip ? 30 : 10;
    const double outputRate = placement.outputOnChip ? 30 : 10;

    const TileLayerInfo info = MakeConvolution(
        isHalfPrecision ? qir::DataType::Float16 : qir::DataType::UInt8Asymmetric, filter);
    PlainWalk walk(filter, isHalfPrecision, config, inputRate, outputRate, /*weightRate=*/10,
                   /*cycleTime=*/1000.0 / kRates.frequency);
    ASSERT_EQ(EstimateTilingCycles(info, config, placement, kRates), walk.CountCycles()) << i;
  }
}

// The estimate divides by rates in whole bytes a nanosecond. A bandwidth of 500 MB/s is less than
// one byte a nanosecond, and must not lead to a division by 0. Neither must a frequency of 0.
TEST(TileTraffic, HandlesRatesOfZeroAndTilesWithoutAnOrder) {
  TensorInfo filter;
  filter.n = filter.h = filter.w = filter.c = 1;
  const TileLayerInfo info = MakeConvolution(qir::DataType::Float16, filter);
  TileEncodeConfig config;
  config.blocks.fill(kBlocks[0]);
  config.cTile = config.iTile = config.tileCount = {1, 1, 1};
  const auto estimate = [&] {
    return EstimateTilingCycles(info, config, {}, {.bandwidth = 500, .frequency = 0});
  };
  EXPECT_LT(estimate(), 1000);  // a single tile of one element takes few cycles

  // For several tiles, the estimate needs their order, but `config.tileWalkMode` isn't set.
  constexpr uint32_t kNoEstimate = 0xFFFFFFFF;
  config.tileCount.w = 2;
  EXPECT_EQ(estimate(), kNoEstimate);
}

// ScaleSizesByTileOverlap estimates how many bytes a convolution reads: the bytes for one tile,
// multiplied by how often they are read. Which data can be read several times depends on the
// outermost loop over the tiles:
//
// - If it goes over the channels, the input is read again for each tile along the channels. Also,
//   neighbouring tiles share two rows or columns, since the filter is 3 x 3.
// - Otherwise, the weights are read again. The estimate of how often is only a rule of thumb.
TEST(TileTraffic, CountsInputAndWeightsThatAreReadSeveralTimes) {
  TensorInfo filter;
  filter.n = 48;
  filter.h = filter.w = 3;
  filter.c = 16;
  const TileLayerInfo info = MakeConvolution(qir::DataType::Int8Symmetric, filter);
  TileEncodeConfig config;
  config.iTile = {12, 10, 16};  // width, height, channels
  config.oTile = {10, 8, 16};
  // Bytes that one tile reads: width * height * channels of the input, and output channels * pixels
  // of the window * input channels of the filter.
  const uint32_t input = 12 * 10 * 16, weight = 16 * 9 * 16;

  // Expects that the input counts as read `inputReads` times if the outermost loop goes over the
  // channels, and the weights as read `weightReads` times if it doesn't. `count` says how many
  // tiles there are along the width, the height and the channels.
  const auto check = [&](TileSize count, double inputReads, double weightReads) {
    config.tileCount = count;
    const WalkTransferSizes sizes = ScaleSizesByTileOverlap(info, config);
    EXPECT_EQ(sizes.outerInput, uint32_t(inputReads * input));
    EXPECT_EQ(sizes.innerWeight, uint32_t(weightReads * weight));
    EXPECT_EQ(sizes.innerInput, input);
    EXPECT_EQ(sizes.outerWeight, weight);
  };

  // Each of the three tiles has all rows and columns, so nothing is read again.
  check({1, 1, 3}, 1, 1);
  // The two tiles share 2 of the 12 columns that each reads.
  check({2, 1, 1}, 1 + 2. / 12, 1);

  // Here, the rule of thumb for the weights is 1 + (12 - 1) / 3 + (10 - 1) / 3, rounded down: the
  // columns and rows that a tile reads, less one, divided by those of the filter.
  const double weightReads = 1 + 3 + 3;
  check({2, 2, 1}, 1 + 2. / 12 + 2. / 10, weightReads);
  // With several tiles along the channels, the number is multiplied by the 2 * 2 tiles along the
  // width and the height.
  check({2, 2, 3}, 3 * (1 + 2. / 12 + 2. / 10), 2 * 2 * weightReads);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
