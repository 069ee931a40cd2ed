#include "proprietary/backends/zuna/v1/tiling/TileTraffic.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kNever = 0xFFFFFFFF;

// As they are packed into pixels.
uint32_t RoundTransferChannels(uint32_t channels) {
  return AlignTo(channels, channels <= 4 ? 4 : 16);
}

struct TileTransferBytes {
  uint32_t input = 0, weight = 0;
};

TileTransferBytes ComputeTileTransferBytes(const TileLayerInfo& info,
                                           const TileEncodeConfig& config) {
  const MemberInfo& first = info.first();
  TileTransferBytes bytes;
  bytes.input = config.iTile.h * config.iTile.w * GetElementByteSize(first.input.type) *
                RoundTransferChannels(config.iTile.c);
  if (!first.Is<qir::ConvolutionBase>()) return bytes;
  const TensorInfo& filter = first.filter;
  const uint32_t channels =
      first.Is<qir::DepthwiseConv2DLayer>() ? 1 : RoundTransferChannels(filter.c);
  bytes.weight = config.oTile.c * GetElementByteSize(filter.type) * filter.h * filter.w * channels;
  return bytes;
}

// The accelerator as a pipeline: while it computes a tile, it writes back the one before and
// fetches the next. Times are in whole nanoseconds.
class Pipeline {
 public:
  Pipeline(const MemberInfo& convolution, const TileEncodeConfig& config, uint32_t typeClass,
           Placement placement, ClockRates rates)
      : config_(config), filter_(convolution.filter) {
    const bool isWide = typeClass == 1 || typeClass == 3;
    elementBytes_ = isWide ? 2 : 1;
    inputChannels_ = isWide ? filter_.c : AlignTo(filter_.c, 2);
    const uint32_t products = filter_.h * filter_.w * inputChannels_;
    cyclesPerBlock_ = isWide ? std::max(32u, products) : std::max(16u, products >> 1);
    blockShift_ = typeClass == 3 ? 8 : 9;

    const double outside = std::max(1u, rates.bandwidth / 1000);  // bytes a nanosecond
    const double onChip = std::max<uint32_t>(1, uint64_t{rates.frequency} * 32 / 1000);
    weightRate_ = outside;
    inputRate_ = placement.inputOnChip ? onChip : outside;
    outputRate_ = placement.outputOnChip ? onChip : outside;
    cycleTime_ = 1000.0 / std::max(1u, rates.frequency);

    const TileSize& count = config.tileCount;
    hasUniformChannels_ =
        config.cTile.c * count.c == filter_.n &&
        std::equal(config.blocks.begin(), config.blocks.begin() + 4, config.blocks.begin() + 4);
    const uint32_t rest = DivOrZero(filter_.n, config.cTile.c);
    lastChannels_ = count.c == 1 ? filter_.n : filter_.n - rest * config.cTile.c;
    if (lastChannels_ == 0) lastChannels_ = config.cTile.c;

    const TileWalkMode mode = config.tileWalkMode;
    isChannelInner_ = count.c != 1 && !(count.w == 1 && count.h == 1) &&
                      (mode == TileWalkMode::BCXY || mode == TileWalkMode::BCYX);
    const bool isXFirst = mode != TileWalkMode::YXBC && mode != TileWalkMode::BCYX;
    order_ = {isXFirst ? kX : kY, isXFirst ? kY : kX, kC};
    if (isChannelInner_) std::rotate(order_.begin(), order_.end() - 1, order_.end());
    counts_ = {count.w, count.h, count.c};
  }

  uint32_t GetCycles() const {
    uint64_t time = GetInputTime({}) + GetWeightTime(0);
    // Tiles of one kind that are followed by tiles of one kind take equally long: an axis has at
    // most four that differ.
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
  using Tile = std::array<uint32_t, 3>;
  struct Position {
    uint32_t index;
    uint64_t times;
  };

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
  // A last channel tile that differs from the others.
  bool IsRest(uint32_t c) const { return !hasUniformChannels_ && c + 1 == counts_[kC]; }
  uint32_t GetChannels(uint32_t c) const { return IsRest(c) ? lastChannels_ : config_.cTile.c; }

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

  // From the start of this tile's computation to that of the next one.
  uint64_t GetStepTime(const Tile& tile) const {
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

    // Between two middle positions the write-back is as large as that of the first one.
    const auto staysInMiddle = [&](Axis axis) {
      return next[axis] == tile[axis] + 1 && IsMiddle(tile, axis) && IsMiddle(next, axis);
    };
    if (staysInMiddle(kX)) width = GetWidth({}, config_.cTile, config_.cModifier);
    if (staysInMiddle(kY)) height = GetHeight({}, config_.cTile, config_.cModifier);

    uint64_t transfer = 0;
    if (next[kX] != tile[kX] || next[kY] != tile[kY]) transfer += GetInputTime(next);
    if (next[kC] != tile[kC]) {
      if (!isChannelInner_) {
        transfer += GetWeightTime(next[kC]);
        if (IsRest(next[kC])) channels = lastChannels_;
      } else if (config_.wgtWorkMode != 1 || (next[kX] == 0 && next[kY] == 0)) {
        transfer += GetTime(
            inputChannels_ * config_.cTile.c * filter_.w * filter_.h * elementBytes_, weightRate_);
      }
    }
    return std::max(GetComputeTime(tile), GetOutputTime(channels, width, height) + transfer);
  }

  const TileEncodeConfig& config_;
  const TensorInfo& filter_;
  uint32_t elementBytes_, inputChannels_, cyclesPerBlock_, blockShift_, lastChannels_;
  double inputRate_, outputRate_, weightRate_, cycleTime_;
  bool hasUniformChannels_, isChannelInner_;
  Tile counts_;
  std::array<uint32_t, 3> order_;  // of the axes, the fastest first
};

// 8-bit symmetric, 16-bit, 8-bit with a zero point, halves.
std::optional<uint32_t> GetDataTypeClass(qir::DataType type) {
  switch (type) {
    case qir::DataType::Int8Symmetric:
      return 0;
    case qir::DataType::Int16Symmetric:
      return 1;
    case qir::DataType::Int8Asymmetric:
    case qir::DataType::UInt8Asymmetric:
      return 2;
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      return 3;
    default:
      return std::nullopt;
  }
}

}  // namespace

WalkTransferSizes ScaleSizesByTileOverlap(const TileLayerInfo& info,
                                          const TileEncodeConfig& config) {
  const auto [input, weight] = ComputeTileTransferBytes(info, config);
  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution || info.Find<qir::FullyConnectedLayer>()) return {input, weight, input, weight};
  const uint32_t x = config.tileCount.w, y = config.tileCount.h, c = config.tileCount.c & 0xFFFF;
  const uint32_t width = config.iTile.w, height = config.iTile.h;
  const uint32_t filterWidth = convolution->filter.w, filterHeight = convolution->filter.h;
  // The columns and rows that neighbouring tiles both read.
  const double columns = double((filterWidth - 1) * (x - 1)) / width;
  const double rows = double((filterHeight - 1) * (y - 1)) / height;
  double outer = 1, inner = 1;
  if (x == 1 && y == 1) {
  } else if (y == 1 && c == 1) {
    outer = columns + 1;
  } else if (x == 1 && c == 1) {
    outer = rows + 1;
  } else {
    outer = columns + rows + 1;
    inner = double(DivOrZero((width - 1) * (x - 1), filterWidth)) +
            DivOrZero((height - 1) * (y - 1), filterHeight) + 1;
    if (c != 1) {
      outer *= c;
      inner *= y * x;
    }
  }
  return {SaturatingCast<uint32_t>(outer * input), weight, input,
          SaturatingCast<uint32_t>(inner * weight)};
}

uint32_t EstimateTilingCycles(const TileLayerInfo& info, const TileEncodeConfig& config,
                              Placement placement, ClockRates rates) {
  const MemberInfo* convolution = info.FindConvolution();
  const std::optional<uint32_t> typeClass = GetDataTypeClass(info.last().output.type);
  if (!convolution || !typeClass) {
    LogError("Unrecognized dataType:{}", info.last().output.type);
    return kNever;
  }
  const TileSize& count = config.tileCount;
  const bool isSingle = count.w == 1 && count.h == 1;
  if (count.w == 0 || count.h == 0 || count.c == 0 ||
      (config.tileWalkMode == TileWalkMode::Unset && !isSingle)) {
    LogError(
        "Oops! this case ({}) is not considered, mreg_cmd_tile_cnt_x= {}, mreg_cmd_tile_cnt_y = {}",
        static_cast<uint32_t>(config.tileWalkMode), count.w, count.h);
    return kNever;
  }
  for (const Block& block : config.blocks) {
    if (block.id < Block::W32H16C1 && block.w != 0) continue;
    LogError("Unsupported output block shape {}", block.id);
    return kNever;
  }
  return Pipeline(*convolution, config, *typeClass, placement, rates).GetCycles();
}

}  // namespace quiren::zuna::V1_X::tile
