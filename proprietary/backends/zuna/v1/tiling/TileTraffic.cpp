#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kNever = 0xFFFFFFFF;

// Rounds up the number of channels of a pixel, or of a tap of a filter, for the estimates below: 3
// channels count as 4, and 20 channels as 32. In memory, a pixel can take more or less room.
uint32_t RoundTransferChannels(uint32_t channels) {
  return AlignTo(channels, channels <= 4 ? 4 : 16);
}

// How many bytes of input and of weights a single tile reads.
struct TileTransferBytes {
  uint32_t input = 0, weight = 0;
};

// Estimates how many bytes of input and of weights the command reads for one tile of its result.
TileTransferBytes ComputeTileTransferBytes(const TileLayerInfo& info,
                                           const TileEncodeConfig& config) {
  const MemberInfo& first = info.first();
  TileTransferBytes bytes;
  // Input channels are rounded up: to 4, or to a multiple of 16.
  bytes.input = config.iTile.h * config.iTile.w * RoundTransferChannels(config.iTile.c) *
                GetElementByteSize(first.input.type);
  if (!first.Is<qir::ConvolutionBase>()) return bytes;  // has no filter

  // Each output channel has weights for all input channels, or for one if the layer is depthwise.
  const TensorInfo& filter = first.filter;
  const bool isDepthwise = first.Is<qir::DepthwiseConv2DLayer>();
  const uint32_t inputChannels = isDepthwise ? 1 : RoundTransferChannels(filter.c);
  bytes.weight =
      config.oTile.c * filter.h * filter.w * inputChannels * GetElementByteSize(filter.type);
  return bytes;
}

// Estimates how long a convolution takes. The accelerator works like a pipeline: while it computes
// a tile, it writes the result of the one before to memory and loads what the next one needs. Times
// are in nanoseconds.
class Pipeline {
 public:
  // Calculates what all tiles have in common: the cycles for a block, how fast data moves, and the
  // order of the tiles.
  Pipeline(const MemberInfo& convolution, const TileEncodeConfig& config, DataClass dataClass,
           Placement placement, ClockRates rates)
      : config_(config), filter_(convolution.filter) {
    // 8-bit elements are multiplied in pairs. So `cyclesPerBlock_` is normally half as large for
    // them as for 16-bit elements.
    const bool is16Bit = dataClass == DataClass::k16Bit || dataClass == DataClass::kHalf;
    elementBytes_ = is16Bit ? 2 : 1;
    inputChannels_ = is16Bit ? filter_.c : AlignTo(filter_.c, 2);
    const uint32_t products = filter_.h * filter_.w * inputChannels_;
    cyclesPerBlock_ = is16Bit ? std::max(32u, products) : std::max(16u, products >> 1);
    // Half precision takes twice as many cycles as 16-bit integers, so GetComputeTime divides the
    // cycles by 2^8 instead of 2^9.
    blockShift_ = dataClass == DataClass::kHalf ? 8 : 9;

    // Rates are in bytes per nanosecond. Memory on the chip moves 32 bytes in a cycle.
    const double outside = std::max(1u, rates.bandwidth / 1000);
    const double onChip = std::max<uint32_t>(1, uint64_t{rates.frequency} * 32 / 1000);
    weightRate_ = outside;
    inputRate_ = placement.inputOnChip ? onChip : outside;
    outputRate_ = placement.outputOnChip ? onChip : outside;
    cycleTime_ = 1000.0 / std::max(1u, rates.frequency);

    // The last tile along the channels can have fewer channels than the other tiles, and blocks of
    // another shape.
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

  // Returns up to four tiles that stand for all `count` tiles along an axis: the first one, one
  // from the middle, the last but one, and the last. All tiles in the middle take equally long. The
  // last but one can take another time, because the last tile is loaded meanwhile, and can have
  // another size.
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
  // Returns whether tiles with the index `c` along the channels are the last ones along this axis,
  // and differ from the others in their number of channels or in their blocks.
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

  // Returns the tile that is computed after this one, or std::nullopt if this is the last one.
  std::optional<Tile> FindNext(const Tile& tile) const {
    Tile next = tile;
    for (const uint32_t axis : order_) {
      if (!IsLast(tile, static_cast<Axis>(axis))) {
        ++next[axis];
        return next;
      }
      next[axis] = 0;
    }
    return std::nullopt;
  }

  // Returns how long it takes to load the input and the filter of the tile `next`. `tile` is the
  // tile before it. An input or a filter that both tiles share isn't loaded again.
  uint64_t GetLoadTime(const Tile& tile, const Tile& next) const {
    uint64_t time = 0;
    if (next[kX] != tile[kX] || next[kY] != tile[kY]) time += GetInputTime(next);
    if (next[kC] == tile[kC]) return time;
    if (!isChannelInner_) return time + GetWeightTime(next[kC]);

    // The inner loop goes over the channels: the command computes all channels of the first rows
    // and columns, then all channels of the next ones, and so on. Each time, it needs the whole
    // filter. In the mode kNextTileBeside, the estimate only counts the first time.
    const bool isFirstPass = next[kX] == 0 && next[kY] == 0;
    if (config_.wgtWorkMode == kNextTileBeside && !isFirstPass) return time;
    return time + GetTime(inputChannels_ * config_.cTile.c * filter_.w * filter_.h * elementBytes_,
                          weightRate_);
  }

  // Returns how long the step takes in which this tile is computed. Meanwhile, a result is written,
  // and the next tile is loaded if there is one.
  uint64_t GetStepTime(const Tile& tile) const {
    uint32_t width = GetWidth(tile, config_.cTile, config_.cModifier);
    uint32_t height = GetHeight(tile, config_.cTile, config_.cModifier);
    uint32_t channels = GetChannels(tile[kC]);
    const std::optional<Tile> next = FindNext(tile);
    if (!next) return std::max(GetComputeTime(tile), GetOutputTime(channels, width, height));

    // The time to write a result depends on its width and height. Normally, the estimate uses those
    // of `tile`. There is an exception if the next tile lies behind `tile` along x, and neither of
    // them is the first or the last one along x. Then the estimate uses the width of the first
    // tile: that of tile 0 if the command goes from tile 1 to tile 2 of 4, for example. The same
    // goes for y and the height.
    const auto staysInMiddle = [&](Axis axis) {
      return (*next)[axis] == tile[axis] + 1 && IsMiddle(tile, axis) && IsMiddle(*next, axis);
    };
    if (staysInMiddle(kX)) width = GetWidth({}, config_.cTile, config_.cModifier);
    if (staysInMiddle(kY)) height = GetHeight({}, config_.cTile, config_.cModifier);
    // The time to write a result also depends on its number of channels. Normally, the estimate
    // uses the number of channels of `tile`. There is an exception if an outer loop goes over the
    // channels, and the next tile is the first one with the last channels. Then the estimate uses
    // the number of channels of the next tile.
    const uint32_t nextC = (*next)[kC];
    if (!isChannelInner_ && nextC != tile[kC] && IsRest(nextC)) channels = lastChannels_;

    const uint64_t transferTime = GetOutputTime(channels, width, height) + GetLoadTime(tile, *next);
    return std::max(GetComputeTime(tile), transferTime);
  }

  const TileEncodeConfig& config_;
  const TensorInfo& filter_;
  uint32_t elementBytes_, inputChannels_, cyclesPerBlock_, blockShift_, lastChannels_;
  double inputRate_, outputRate_, weightRate_, cycleTime_;
  bool hasUniformChannels_, isChannelInner_;
  Tile counts_;
  std::array<uint32_t, 3> order_;  // of the axes, the fastest first
};

// Returns the class of `type`, the element type of a command's result. The class decides how many
// cycles a multiplication takes. Returns std::nullopt for types that EstimateTilingCycles doesn't
// support.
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
    case qir::DataType::Float32:  // the accelerator stores it in half precision
      return DataClass::kHalf;
    default:
      return std::nullopt;
  }
}

}  // namespace

// Returns the lower 16 bits of the number of tiles along the channels. EstimateInputReads and
// EstimateFilterReads use this instead of the whole number.
static uint32_t CountChannelTiles(const TileEncodeConfig& config) {
  return config.tileCount.c & 0xFFFF;
}

// Neighbouring tiles can overlap in the input: with a window of 3 columns and a stride of 1, for
// example, both read 2 of the same columns. Returns how many columns or rows overlap in total along
// an axis, divided by the `extent` that a single tile reads. Assumes a stride of 1 for all layers.
static double GetSharedPart(uint32_t window, uint32_t tiles, uint32_t extent) {
  return double((window - 1) * (tiles - 1)) / extent;
}

// Estimates how often a convolution reads its input if the outer loop goes over the tiles along the
// channels. With 3 tiles along the channels, for example, it normally reads the input 3 times, and
// some columns and rows more often.
static double EstimateInputReads(const TensorInfo& filter, const TileEncodeConfig& config) {
  const TileSize &tiles = config.tileCount, &read = config.iTile;
  const bool hasAllPixelsInOneTile = tiles.w == 1 && tiles.h == 1;
  if (hasAllPixelsInOneTile) return 1;  // the input is read once for all channels

  // Neighbouring tiles share some columns and rows, which are read more than once. For example, if
  // two tiles read 12 columns each, and share 2 of them, the input counts as read 1 + 2 / 12 times.
  const double sharedColumns = GetSharedPart(filter.w, tiles.w, read.w);
  const double sharedRows = GetSharedPart(filter.h, tiles.h, read.h);
  const double readsPerChannelTile = sharedColumns + sharedRows + 1;
  return readsPerChannelTile * CountChannelTiles(config);
}

// Estimates how often a convolution reads its filter if an inner loop goes over the tiles along the
// channels. Normally, the estimate is higher if there are more tiles along the rows and columns.
// The formula is only a rule of thumb.
static double EstimateFilterReads(const TensorInfo& filter, const TileEncodeConfig& config) {
  const TileSize &tiles = config.tileCount, &read = config.iTile;
  const bool hasSeveralChannelTiles = CountChannelTiles(config) != 1;
  if (tiles.w == 1 && tiles.h == 1) return 1;
  if (!hasSeveralChannelTiles && (tiles.w == 1 || tiles.h == 1)) return 1;

  const uint32_t alongWidth = DivOrZero((read.w - 1) * (tiles.w - 1), filter.w);
  const uint32_t alongHeight = DivOrZero((read.h - 1) * (tiles.h - 1), filter.h);
  const double reads = double(alongWidth) + alongHeight + 1;
  return hasSeveralChannelTiles ? reads * (tiles.w * tiles.h) : reads;
}

// Estimates how many bytes of input and of weights a command reads. This serves to compare tiles of
// different sizes, and different orders of the tiles. In the result, `outerInput` and `outerWeight`
// are for orders whose outermost loop goes over the channels. `innerInput` and `innerWeight` are
// for all other orders. Each estimate is the number of bytes for one tile, multiplied by how often
// they are read.
WalkTransferSizes ScaleSizesByTileOverlap(const TileLayerInfo& info,
                                          const TileEncodeConfig& config) {
  const auto [inputBytes, weightBytes] = ComputeTileTransferBytes(info, config);  // for one tile
  WalkTransferSizes sizes = {.outerInput = inputBytes,
                             .outerWeight = weightBytes,
                             .innerInput = inputBytes,
                             .innerWeight = weightBytes};
  // The estimate only counts repeated reads for convolutions.
  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution || convolution->Is<qir::FullyConnectedLayer>()) return sizes;

  // Scale the bytes by how often they are read. With the channels as the outermost loop, the input
  // can be read several times. With the channels as an inner loop, the weights can.
  const double inputReads = EstimateInputReads(convolution->filter, config);
  const double weightReads = EstimateFilterReads(convolution->filter, config);
  sizes.outerInput = SaturatingCast<uint32_t>(inputReads * inputBytes);
  sizes.innerWeight = SaturatingCast<uint32_t>(weightReads * weightBytes);
  return sizes;
}

// Returns whether EstimateTilingCycles supports blocks of this shape. It doesn't support W32H16C1,
// the last one in the list, nor blocks that have no extents because no shape was chosen.
static bool IsSupportedBlock(const Block& block) {
  return block.id < Block::W32H16C1 && block.w != 0;
}

// Returns whether it is known how many tiles there are and, if there are several along the rows or
// columns, in which order they come.
static bool HasCountAndOrder(const TileEncodeConfig& config) {
  const TileSize& count = config.tileCount;
  if (count.w == 0 || count.h == 0 || count.c == 0) return false;
  const bool isSingle = count.w == 1 && count.h == 1;
  return isSingle || config.tileWalkMode != TileWalkMode::Unset;
}

// Returns whether EstimateTilingCycles can estimate the time for these tiles, and logs an error if
// it can't. It must know the number and the order of the tiles, and the shapes of the blocks in
// which they are computed. It doesn't support the shape W32H16C1.
static bool CanEstimateCycles(const TileEncodeConfig& config) {
  if (!HasCountAndOrder(config)) {
    LogError(
        "Oops! this case ({}) is not considered, mreg_cmd_tile_cnt_x= {}, mreg_cmd_tile_cnt_y = {}",
        static_cast<uint32_t>(config.tileWalkMode), config.tileCount.w, config.tileCount.h);
    return false;
  }
  for (const Block& block : config.blocks) {
    if (IsSupportedBlock(block)) continue;
    LogError("Unsupported output block shape {}", block.id);
    return false;
  }
  return true;
}

// Estimates how many cycles a convolution takes with the tiles of `config`. Returns kNever, the
// largest number, for commands and tiles that the estimate doesn't support.
uint32_t EstimateTilingCycles(const TileLayerInfo& info, const TileEncodeConfig& config,
                              Placement placement, ClockRates rates) {
  const MemberInfo* convolution = info.FindConvolution();
  const std::optional<DataClass> dataClass = GetDataTypeClass(info.last().output.type);
  if (!convolution || !dataClass) {
    LogError("Unrecognized dataType:{}", info.last().output.type);
    return kNever;
  }
  if (!CanEstimateCycles(config)) return kNever;
  return Pipeline(*convolution, config, *dataClass, placement, rates).GetCycles();
}

}  // namespace quiren::zuna::V1_X::tile
