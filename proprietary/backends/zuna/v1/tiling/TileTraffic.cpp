#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kNever = 0xFFFFFFFF;

// Rounds up the channels of a pixel, or of a tap of a filter, as the estimates below count them. In
// memory, a pixel with few channels can also have room for 16 of them, or for only one.
uint32_t RoundTransferChannels(uint32_t channels) {
  return AlignTo(channels, channels <= 4 ? 4 : 16);
}

// How many bytes of input and of weights a single tile reads.
struct TileTransferBytes {
  uint32_t input = 0, weight = 0;
};

// Returns how many bytes of input and of weights the command reads for one tile of its result.
// Tiles at the edge of the feature map can read less.
TileTransferBytes ComputeTileTransferBytes(const TileLayerInfo& info,
                                           const TileEncodeConfig& config) {
  const MemberInfo& first = info.first();
  // What a tile reads of the input (iTile), with the padding behind the channels of each pixel.
  TileTransferBytes bytes;
  bytes.input = config.iTile.h * config.iTile.w * GetElementByteSize(first.input.type) *
                RoundTransferChannels(config.iTile.c);
  if (!first.Is<qir::ConvolutionBase>()) return bytes;

  // A depthwise filter has a single input channel for each output channel.
  const TensorInfo& filter = first.filter;
  const uint32_t inputChannels =
      first.Is<qir::DepthwiseConv2DLayer>() ? 1 : RoundTransferChannels(filter.c);
  bytes.weight =
      config.oTile.c * GetElementByteSize(filter.type) * filter.h * filter.w * inputChannels;
  return bytes;
}

// Estimates how long a convolution takes. The accelerator works like a pipeline: while it computes
// a tile, it writes the result of the one before to memory and loads what the next one needs. Times
// are whole nanoseconds.
class Pipeline {
 public:
  // Calculates what all tiles have in common: the cycles for a block, how fast data moves, and the
  // order of the tiles.
  Pipeline(const MemberInfo& convolution, const TileEncodeConfig& config, DataClass dataClass,
           Placement placement, ClockRates rates)
      : config_(config), filter_(convolution.filter) {
    // 8-bit elements are multiplied in pairs, so that a block takes half the cycles. In half
    // precision, each block counts twice.
    const bool is16Bit = dataClass == DataClass::k16Bit || dataClass == DataClass::kHalf;
    elementBytes_ = is16Bit ? 2 : 1;
    inputChannels_ = is16Bit ? filter_.c : AlignTo(filter_.c, 2);
    const uint32_t products = filter_.h * filter_.w * inputChannels_;
    cyclesPerBlock_ = is16Bit ? std::max(32u, products) : std::max(16u, products >> 1);
    blockShift_ = dataClass == DataClass::kHalf ? 8 : 9;

    // Rates are in bytes per nanosecond. Memory on the chip moves 32 bytes in a cycle.
    const double outside = std::max(1u, rates.bandwidth / 1000);
    const double onChip = std::max<uint32_t>(1, uint64_t{rates.frequency} * 32 / 1000);
    weightRate_ = outside;
    inputRate_ = placement.inputOnChip ? onChip : outside;
    outputRate_ = placement.outputOnChip ? onChip : outside;
    cycleTime_ = 1000.0 / std::max(1u, rates.frequency);

    // The last tile along the channels can have fewer of them, and other blocks.
    const TileSize& count = config.tileCount;
    hasUniformChannels_ =
        config.cTile.c * count.c == filter_.n &&
        std::equal(config.blocks.begin(), config.blocks.begin() + 4, config.blocks.begin() + 4);
    const uint32_t rest = DivOrZero(filter_.n, config.cTile.c);
    lastChannels_ = count.c == 1 ? filter_.n : filter_.n - rest * config.cTile.c;
    if (lastChannels_ == 0) lastChannels_ = config.cTile.c;

    // The order of the tiles.
    const TileWalkMode mode = config.tileWalkMode;
    isChannelInner_ = count.c != 1 && !(count.w == 1 && count.h == 1) &&
                      (mode == TileWalkMode::BCXY || mode == TileWalkMode::BCYX);
    const bool isXFirst = mode != TileWalkMode::YXBC && mode != TileWalkMode::BCYX;
    order_ = {isXFirst ? kX : kY, isXFirst ? kY : kX, kC};
    if (isChannelInner_) std::rotate(order_.begin(), order_.end() - 1, order_.end());
    counts_ = {count.w, count.h, count.c};
  }

  // Returns how many cycles all tiles take together.
  uint32_t GetCycles() const {
    // Before the first tile can be computed, its input and its filter are loaded.
    uint64_t time = GetInputTime({}) + GetWeightTime(0);
    // Many tiles take equally long, so that only a few have to be looked at. See GetPositions.
    std::array<llvm::SmallVector<Position, 4>, 3> positions;
    for (uint32_t axis : {kX, kY, kC}) positions[axis] = GetPositions(counts_[axis]);
    for (const Position& x : positions[kX]) {
      for (const Position& y : positions[kY]) {
        for (const Position& c : positions[kC]) {
          time += GetStepTime({x.index, y.index, c.index}) * x.times * y.times * c.times;
        }
      }
    }
    const double whole = SaturatingCast<uint32_t>(static_cast<double>(time));
    return SaturatingCast<uint32_t>(whole / cycleTime_);
  }

 private:
  enum Axis : uint32_t { kX, kY, kC };
  using Tile = std::array<uint32_t, 3>;  // its index along each axis
  struct Position {
    uint32_t index;
    uint64_t times;  // how many tiles along the axis take as long as this one
  };

  // Returns the tiles along an axis that differ in time. The time of a tile depends on whether the
  // tile itself and the next one are the first, the last, or between them. So these differ: the
  // first tile, those in the middle, the last but one, and the last.
  static llvm::SmallVector<Position, 4> GetPositions(uint32_t count) {
    llvm::SmallVector<Position, 4> positions = {{0, 1}};
    if (count > 3) positions.push_back({1, count - 3});
    if (count > 2) positions.push_back({count - 2, 1});
    if (count > 1) positions.push_back({count - 1, 1});
    return positions;
  }

  bool IsLast(const Tile& tile, Axis axis) const { return tile[axis] + 1 == counts_[axis]; }
  bool IsMiddle(const Tile& tile, Axis axis) const {
    return tile[axis] != 0 && !IsLast(tile, axis);
  }
  // Returns whether tiles with the index `c` along the channels are the last ones there, and have
  // other channels or blocks than the rest.
  bool IsRest(uint32_t c) const { return !hasUniformChannels_ && c + 1 == counts_[kC]; }
  uint32_t GetChannels(uint32_t c) const { return IsRest(c) ? lastChannels_ : config_.cTile.c; }

  // Return the extents of a tile. Most tiles have the size `size`. Those at the edges of the
  // feature map are smaller by `edge`.
  uint32_t GetWidth(const Tile& tile, const TileSize& size, const NNPadding& edge) const {
    return size.w - (tile[kX] == 0 ? edge.left : 0) - (IsLast(tile, kX) ? edge.right : 0);
  }
  uint32_t GetHeight(const Tile& tile, const TileSize& size, const NNPadding& edge) const {
    return size.h - (tile[kY] == 0 ? edge.top : 0) - (IsLast(tile, kY) ? edge.bottom : 0);
  }

  static uint64_t GetTime(uint32_t bytes, double rate) {
    return SaturatingCast<uint32_t>(bytes / rate);
  }
  uint64_t GetInputTime(const Tile& tile) const {
    return GetTime(inputChannels_ * GetWidth(tile, config_.iTile, config_.iModifier) *
                       GetHeight(tile, config_.iTile, config_.iModifier) * elementBytes_,
                   inputRate_);
  }
  uint64_t GetWeightTime(uint32_t c) const {
    return GetTime(inputChannels_ * GetChannels(c) * filter_.w * filter_.h * elementBytes_,
                   weightRate_);
  }
  uint64_t GetOutputTime(uint32_t channels, uint32_t width, uint32_t height) const {
    return GetTime(channels * width * height * elementBytes_, outputRate_);
  }
  // Returns how long it takes to compute a tile. That is done in blocks, so the extents of the tile
  // are rounded up to whole ones.
  uint64_t GetComputeTime(const Tile& tile) const {
    const Block& block =
        config_.blocks[4 * IsRest(tile[kC]) + 2 * IsLast(tile, kY) + IsLast(tile, kX)];
    const auto align = [](uint32_t size, uint32_t unit) { return uint32_t(AlignTo(size, unit)); };
    const uint32_t cycles = (cyclesPerBlock_ * align(GetChannels(tile[kC]), block.c) *
                             align(GetWidth(tile, config_.cTile, config_.cModifier), block.w) *
                             align(GetHeight(tile, config_.cTile, config_.cModifier), block.h)) >>
                            blockShift_;
    return SaturatingCast<uint32_t>(cycleTime_ * cycles);
  }

  // Returns the time from the start of this tile's computation to the start of the next one's.
  uint64_t GetStepTime(const Tile& tile) const {
    // Find the next tile. `isEnd` is true if there is none.
    Tile next = tile;
    bool isEnd = true;
    for (uint32_t axis : order_) {
      isEnd = IsLast(tile, static_cast<Axis>(axis));
      next[axis] = isEnd ? 0 : next[axis] + 1;
      if (!isEnd) break;
    }

    uint32_t width = GetWidth(tile, config_.cTile, config_.cModifier);
    uint32_t height = GetHeight(tile, config_.cTile, config_.cModifier);
    uint32_t channels = GetChannels(tile[kC]);
    if (isEnd) return std::max(GetComputeTime(tile), GetOutputTime(channels, width, height));

    // If both this tile and the next one lie in the middle of an axis, the estimate takes the
    // extent of the first tile along this axis for the result that is written.
    const auto staysInMiddle = [&](Axis axis) {
      return next[axis] == tile[axis] + 1 && IsMiddle(tile, axis) && IsMiddle(next, axis);
    };
    if (staysInMiddle(kX)) width = GetWidth({}, config_.cTile, config_.cModifier);
    if (staysInMiddle(kY)) height = GetHeight({}, config_.cTile, config_.cModifier);

    // Load the input and the filter of the next tile, unless they are those of this tile.
    uint64_t loadTime = 0;
    if (next[kX] != tile[kX] || next[kY] != tile[kY]) loadTime += GetInputTime(next);
    if (next[kC] != tile[kC]) {
      // If the channels are the inner loop, they are gone over again for each tile along rows and
      // columns. In the mode kNextTileBeside, the estimate only counts filters in the first pass.
      const bool isFirstPass = next[kX] == 0 && next[kY] == 0;
      if (!isChannelInner_) {
        loadTime += GetWeightTime(next[kC]);
        if (IsRest(next[kC])) channels = lastChannels_;
      } else if (config_.wgtWorkMode != kNextTileBeside || isFirstPass) {
        loadTime += GetTime(
            inputChannels_ * config_.cTile.c * filter_.w * filter_.h * elementBytes_, weightRate_);
      }
    }
    return std::max(GetComputeTime(tile), GetOutputTime(channels, width, height) + loadTime);
  }

  const TileEncodeConfig& config_;
  const TensorInfo& filter_;
  uint32_t elementBytes_, inputChannels_, cyclesPerBlock_, blockShift_, lastChannels_;
  double inputRate_, outputRate_, weightRate_, cycleTime_;
  bool hasUniformChannels_, isChannelInner_;
  Tile counts_;
  std::array<uint32_t, 3> order_;  // of the axes, the fastest first
};

// Returns how the accelerator classifies the element type of a convolution's result, or
// std::nullopt for types that the estimate of its time doesn't know. The class decides how long a
// product takes.
std::optional<DataClass> GetDataTypeClass(qir::DataType type) {
  switch (type) {
    case qir::DataType::Int8Symmetric:
      return DataClass::kSymmetric8Bit;
    case qir::DataType::Int16Symmetric:
      return DataClass::k16Bit;
    case qir::DataType::Int8Asymmetric:
    case qir::DataType::UInt8Asymmetric:
      return DataClass::kAsymmetric8Bit;
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      return DataClass::kHalf;
    default:
      return std::nullopt;
  }
}

}  // namespace

// Estimates how much the command reads if it is cut into the tiles of `config`, to compare them
// with others: the bytes of one tile, times a factor for what several tiles read again. The result
// has two numbers each for the input and for the weights: one if the loop over the tiles along the
// channels is the outer one, and one if it is the inner one.
WalkTransferSizes ScaleSizesByTileOverlap(const TileLayerInfo& info,
                                          const TileEncodeConfig& config) {
  const auto [input, weight] = ComputeTileTransferBytes(info, config);
  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution || info.Find<qir::FullyConnectedLayer>()) return {input, weight, input, weight};

  // The number of tiles along each axis, and what a tile reads of the input.
  const uint32_t tilesX = config.tileCount.w, tilesY = config.tileCount.h;
  const uint32_t tilesC = config.tileCount.c & 0xFFFF;
  const uint32_t width = config.iTile.w, height = config.iTile.h;
  const uint32_t filterWidth = convolution->filter.w, filterHeight = convolution->filter.h;

  // How many columns and rows two neighbouring tiles both read, in total, divided by the extents of
  // a tile.
  const double sharedColumns = double((filterWidth - 1) * (tilesX - 1)) / width;
  const double sharedRows = double((filterHeight - 1) * (tilesY - 1)) / height;

  // If the channels are the outer loop, the input is read again for each tile along them. If they
  // are the inner loop, the filter is read again for each tile along rows and columns.
  double inputFactor = 1, weightFactor = 1;
  if (tilesX == 1 && tilesY == 1) {
    // All rows and columns are in one tile, so nothing is read twice.
  } else if (tilesY == 1 && tilesC == 1) {
    inputFactor = sharedColumns + 1;
  } else if (tilesX == 1 && tilesC == 1) {
    inputFactor = sharedRows + 1;
  } else {
    // The result is cut along several axes. The factor for the filter is a rough estimate that
    // grows with the number of tiles.
    inputFactor = sharedColumns + sharedRows + 1;
    weightFactor = double(DivOrZero((width - 1) * (tilesX - 1), filterWidth)) +
                   DivOrZero((height - 1) * (tilesY - 1), filterHeight) + 1;
    if (tilesC != 1) {
      inputFactor *= tilesC;
      weightFactor *= tilesY * tilesX;
    }
  }
  return {.outerInput = SaturatingCast<uint32_t>(inputFactor * input),
          .outerWeight = weight,
          .innerInput = input,
          .innerWeight = SaturatingCast<uint32_t>(weightFactor * weight)};
}

// Estimates how many cycles a convolution takes with the tiles of `config`, so that the fastest
// ones can be chosen. `placement` says whether its input and its output lie in fast memory on the
// chip. Returns kNever, the largest number, for commands and tiles that the estimate doesn't know.
uint32_t EstimateTilingCycles(const TileLayerInfo& info, const TileEncodeConfig& config,
                              Placement placement, ClockRates rates) {
  const MemberInfo* convolution = info.FindConvolution();
  const std::optional<DataClass> dataClass = GetDataTypeClass(info.last().output.type);
  if (!convolution || !dataClass) {
    LogError("Unrecognized dataType:{}", info.last().output.type);
    return kNever;
  }

  // If there are several tiles, their order must be known.
  const TileSize& count = config.tileCount;
  const bool isSingle = count.w == 1 && count.h == 1;
  if (count.w == 0 || count.h == 0 || count.c == 0 ||
      (config.tileWalkMode == TileWalkMode::Unset && !isSingle)) {
    LogError(
        "Oops! this case ({}) is not considered, mreg_cmd_tile_cnt_x= {}, mreg_cmd_tile_cnt_y = {}",
        static_cast<uint32_t>(config.tileWalkMode), count.w, count.h);
    return kNever;
  }

  // A tile is computed in blocks. The estimate knows all shapes of blocks but W32H16C1.
  for (const Block& block : config.blocks) {
    if (block.id < Block::W32H16C1 && block.w != 0) continue;
    LogError("Unsupported output block shape {}", block.id);
    return kNever;
  }
  return Pipeline(*convolution, config, *dataClass, placement, rates).GetCycles();
}

}  // namespace quiren::zuna::V1_X::tile
