#include "proprietary/backends/zuna/v1/tiling/TileDerivation.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/Transpose.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;

constexpr double kEpsilon = 0x1p-23;  // the smallest step of a scale

uint32_t CeilDiv(uint32_t a, uint32_t b) { return a == 0 ? 0 : (a - 1) / b + 1; }

// Returns the ratio of the extents of an image before and after a resize. With `keepsCorners`, the
// last pixel of the result lies on the last one of the input, like the first: then this is the
// ratio of the distances from the first pixel to the last.
double GetRatio(uint32_t input, uint32_t output, bool keepsCorners) {
  if (!keepsCorners) return static_cast<double>(input) / output;
  if (output == 1) return 0;
  return (input - 1.0) / (output - 1.0);
}

// Returns how many pixels of the input a resize moves on for each pixel of its result, along one
// axis. Where it is needed, the scale is a little larger than the exact quotient, so that the
// resize reaches the last pixel of the input. `boxExtent` is the fraction of the image that a crop
// takes. `output` is the extent that the command writes, `layerOutput` that of the layer's result.
double GetScale(TargetId::Kind target, const MemberInfo& resize, float boxExtent, uint32_t input,
                uint32_t output, uint32_t layerOutput) {
  const bool isCrop = resize.Is<qir::CropAndResizeLayer>();
  const float usedFraction = isCrop ? boxExtent : 1.0f;
  const bool keepsCorners = isCrop || resize.alignCorners;
  const double exactScale = GetRatio(input, layerOutput, keepsCorners) * usedFraction;

  if (!keepsCorners && input == 1) return exactScale;  // no pixel can be missed
  // The scale must not be 0, nor exactly 1 on ZUNA 1.5.
  if (exactScale == 0) return kEpsilon;
  if (exactScale == 1 && target == TargetId::ZUNA_1_5) return 1 + kEpsilon;

  // In `moves` steps of the scale, the resize must reach the position `lastPosition` in the input.
  const uint32_t corner = keepsCorners ? 1 : 0;
  const float lastPosition = std::ceil(usedFraction * static_cast<float>(input - corner));
  const uint32_t moves = output - corner;
  const double reached = exactScale * moves;
  // A box can end between two pixels. Then the resize needn't reach the second of them.
  constexpr double kRounding = 0x1p-10;
  if (isCrop && reached < lastPosition - kRounding) return exactScale + kEpsilon;
  const bool mustGrow = moves != 0 && reached < lastPosition;
  const double scale = mustGrow ? lastPosition / static_cast<float>(moves) : exactScale;
  return scale * moves > lastPosition ? scale : scale + kEpsilon;
}

// What the first and the last tiles along the rows and columns of a feature map read.
struct OuterTiles {
  // The tiles between the first and the last read an area of the size `inner`. Returns how much
  // less of the input the first and the last tiles read: they can be smaller, and padding can take
  // the place of a part of the input.
  NNPadding GetModifier(const TileSize& inner) const {
    return {.top = inner.h - first.h + padding.top,
            .right = inner.w - last.w + padding.right,
            .bottom = inner.h - last.h + padding.bottom,
            .left = inner.w - first.w + padding.left};
  }

  TileSize first, last;  // with the padding
  NNPadding padding;     // as much of it as they read
};

// Returns what the first and the last tiles along the rows and columns of a feature map read. The
// result of most tiles has the size `tile`. At the edges, it is smaller by `modifier`. `getWindow`
// returns the extents that a tile of a given size reads, `counts` is the number of tiles along each
// axis, and `step` the distance from one tile to the next in the input.
template <typename F>
OuterTiles GetOuterTiles(F&& getWindow, const TileSize& tile, const NNPadding& modifier,
                         const TileSize& counts, const TileSize& step, const NNPadding& padding,
                         uint32_t inputWidth, uint32_t inputHeight) {
  // Returns how far a tile reaches beyond the input.
  const auto getPaddingBehind = [](uint32_t endOfTile, uint32_t endOfInput) {
    return static_cast<uint32_t>(std::max(0, static_cast<int32_t>(endOfTile - endOfInput)));
  };

  // What the last tile reads, with its padding. If there is only one tile along an axis, it is also
  // the first, and its result is smaller by both modifiers.
  const uint32_t lastWidth = tile.w - (counts.w == 1 ? modifier.left : 0) - modifier.right;
  const uint32_t lastHeight = tile.h - (counts.h == 1 ? modifier.top : 0) - modifier.bottom;
  const TileSize lastWindow = getWindow({lastWidth, lastHeight, tile.c});

  // Where it ends, counted from the start of the padding.
  const uint32_t endX = (counts.w - 1) * step.w + lastWindow.w;
  const uint32_t endY = (counts.h - 1) * step.h + lastWindow.h;
  return {
      .first = getWindow({tile.w - modifier.left, tile.h - modifier.top, tile.c}),
      .last = getWindow({tile.w - modifier.right, tile.h - modifier.bottom, tile.c}),
      .padding = {.top = padding.top,
                  .right = getPaddingBehind(endX, inputWidth + padding.left),
                  .bottom = getPaddingBehind(endY, inputHeight + padding.top),
                  .left = padding.left},
  };
}

bool IsEmpty(const TileSize& tile) { return tile == TileSize{}; }

}  // namespace

// Finds out which layers of a command decide what a tile of its result reads. A command can compute
// several layers one after the other. Those that matter are a convolution or a resize (`reader_`),
// a pool or a layer that moves blocks of pixels (`gatherer_`), and a transpose. Other layers, such
// as activations, read as much as they write.
TileDerivation::TileDerivation(TargetId::Kind target, const TileLayerInfo& info) : info_(info) {
  for (const MemberInfo& member : info.members) {
    if (member.Is<qir::ConvolutionBase, qir::ResizeBase>()) {
      reader_ = &member;
    } else if (member.IsPool() || member.block != NNSize{}) {
      gatherer_ = &member;
    } else if (member.transposeCode != 0) {
      // A transpose exchanges neighbouring axes in up to three steps. The code has a bit for each.
      swapsRows_ = member.transposeCode & kSwapsRowsLast;
      swapsChannels_ = member.transposeCode & kSwapsChannels;
      swapsGathered_ = gatherer_ && swapsChannels_;
    }
  }

  // How many pixels of the input a resize moves on for each pixel of its result.
  if (reader_ && reader_->Is<qir::ResizeBase>()) {
    scaleX_ = GetScale(target, *reader_, reader_->boxWidth, info.input.w, info.output.w,
                       reader_->output.w);
    scaleY_ = GetScale(target, *reader_, reader_->boxHeight, info.input.h, info.output.h,
                       reader_->output.h);
  }
}

// Returns how many columns, rows and channels the layer reads to compute a tile of its result. The
// tile search needs that to find out whether the data of a tile fits the accelerator's buffers.
TileSize TileDerivation::GetWindow(const MemberInfo& member, const TileSize& tile) const {
  const NNSize &window = member.window, &stride = member.stride, &block = member.block;
  // Returns the extent that a window covers if it takes `count` positions, each a step further.
  const auto slide = [](uint32_t windowExtent, uint32_t step, uint32_t count) {
    return windowExtent + (count - 1) * step;
  };

  if (member.IsPool()) {
    // A transpose behind the pool can have exchanged the columns and the channels of the tile.
    const uint32_t columns = swapsGathered_ ? tile.c : tile.w;
    const uint32_t pooledChannels = swapsGathered_ ? tile.w : tile.c;
    return {slide(window.width, stride.width, columns), slide(window.height, stride.height, tile.h),
            pooledChannels};
  }

  // Layers that move blocks of pixels into channels or into the batch, or back. These and all
  // convolutions read all channels of the input.
  const uint32_t channels = info_.input.c;
  if (member.Is<qir::DepthToSpaceLayer>()) {
    return {tile.w / block.width, tile.h / block.height, channels};
  }
  // Other layers that move blocks have a command for each row of a block. A tile then has as many
  // rows in the input as in the result.
  if (block != NNSize{}) return {tile.w * block.width, tile.h, channels};

  // A dilated convolution always has a stride of 1. Each tap of its window reads an area as large
  // as the tile, `dilation` columns or rows behind that of the tap before.
  if (member.dilation != NNSize{1, 1}) {
    return {slide(tile.w, member.dilation.width, window.width),
            slide(tile.h, member.dilation.height, window.height), channels};
  }
  return {slide(window.width, stride.width, tile.w), slide(window.height, stride.height, tile.h),
          channels};
}

// Sets `config` to tiles whose results have the size `oTile`: how many there are, and what they
// read. Returns false if such a tile reads nothing.
bool TileDerivation::Derive(const TileSize& oTile, TileEncodeConfig& config) const {
  config = {};
  config.oTile = config.oStep = oTile;
  TileSize& counts = config.tileCount;
  counts = {CeilDiv(info_.output.w, oTile.w), CeilDiv(info_.output.h, oTile.h),
            CeilDiv(info_.output.c, oTile.c)};
  // The last tiles can reach beyond the result.
  config.oModifier.right = counts.w * oTile.w - info_.output.w;
  config.oModifier.bottom = counts.h * oTile.h - info_.output.h;
  return DeriveInputs(config);
}

// Sets `config` to the tiles of the first of two fused commands. They compute what the tiles of the
// second one, `consumer`, read. Returns false if such a tile reads nothing.
bool TileDerivation::DeriveProducer(const TileEncodeConfig& consumer,
                                    TileEncodeConfig& config) const {
  if (consumer.iTile.w == 0 || consumer.iTile.h == 0 || consumer.iTile.c == 0) return false;
  config = {};
  config.oTile = consumer.iTile;
  config.oStep = consumer.iStep;
  config.oModifier = consumer.iModifier;
  config.tileCount = consumer.tileCount;
  return DeriveInputs(config);
}

// Goes back from the tiles of the result (oTile) to what the convolution must compute for them
// (cTile), and to what it reads for that (iTile). Returns false if a tile reads nothing.
bool TileDerivation::DeriveInputs(TileEncodeConfig& config) const {
  // Behind a transpose, exchange the axes back.
  TileSize& counts = config.tileCount;
  if (swapsRows_) {
    std::swap(config.oTile.w, config.oTile.h);
    std::swap(config.oStep.w, config.oStep.h);
    std::swap(counts.w, counts.h);
    std::swap(config.oModifier.right, config.oModifier.bottom);
  }
  if (swapsChannels_) {
    config.oModifier.right = counts.c * config.oTile.c - info_.output.c;
    std::swap(counts.w, counts.c);
  }

  // From oTile to cTile.
  config.cTile = config.oTile;
  config.cStep = config.oStep;
  config.cModifier = config.oModifier;
  if (gatherer_) DeriveGathererInput(config);
  if (IsEmpty(config.cTile)) return false;
  if (swapsChannels_ && !swapsGathered_) {
    std::swap(config.cTile.w, config.cTile.c);
    std::swap(config.cStep.w, config.cStep.c);
  }

  // From cTile to iTile.
  config.iTile = config.cTile;
  config.iStep = config.cStep;
  config.iModifier = config.cModifier;
  if (!reader_) return true;
  if (reader_->Is<qir::TransposeConv2DVariant>()) return DeriveTransposedInput(config);
  if (reader_->Is<qir::FullyConnectedLayer>()) {
    config.iTile.c = reader_->filter.c;
    config.iModifier = {};
  } else if (reader_->Is<qir::ResizeBase>()) {
    // The distance between the input positions of the first and the last pixel, rounded down, and
    // three pixels more, since a position can lie between two pixels and needs both.
    const auto getInputExtent = [](double scale, uint32_t extent) {
      return SaturatingCast<uint32_t>(std::floor(scale * (extent - 1)) + 3);
    };
    config.iTile.w = getInputExtent(scaleX_, config.cTile.w);
    config.iTile.h = getInputExtent(scaleY_, config.cTile.h);
    config.scaleX = scaleX_;
    config.scaleY = scaleY_;
  } else {
    DeriveConvolutionInput(config);
  }
  return !IsEmpty(config.iTile);
}

// Calculates which tiles the gatherer reads (cTile) to compute tiles of the result (oTile), and how
// far they lie apart (cStep). The gatherer is a pool, or a layer that moves blocks of pixels into
// channels or into the batch, or back. If a transpose behind it exchanges columns with channels
// (swapsGathered_), `w` and `c` are exchanged in oTile.
void TileDerivation::DeriveGathererInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *gatherer_;
  const TileSize oStep = config.oStep;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.cTile = getWindow(config.oTile);

  // The step from one tile to the next in the gatherer's input.
  if (member.IsPool()) {
    config.cStep = {member.stride.width * oStep.w, member.stride.height * oStep.h, oStep.c};
    if (swapsGathered_) {
      config.cStep.w = member.stride.width * oStep.c;
      config.cStep.c = oStep.w;
    }
  } else if (member.Is<qir::DepthToSpaceLayer>()) {
    config.cStep = {oStep.w / member.block.width, oStep.h / member.block.height, 0};
  } else {
    // Along the columns, the step is a multiple of the block's height, but cTile is a multiple of
    // its width. Only the blocks of a SpaceToBatchLayer can have another width than height.
    config.cStep = {member.block.height * oStep.w, oStep.h, 0};
  }

  // Tiles at the edges read less than cTile: they can be smaller, and reach into the padding.
  const OuterTiles outer =
      GetOuterTiles(getWindow, config.oTile, config.oModifier, config.tileCount, config.cStep,
                    member.padding, member.input.w, member.input.h);
  config.cModifier = outer.GetModifier(config.cTile);
  if (member.IsPool()) config.poolPadding = outer.padding;
}

// Calculates which tiles a convolution reads of the command's input (iTile) to compute tiles of its
// result (cTile). They are larger and overlap, since windows reach beyond a tile.
void TileDerivation::DeriveConvolutionInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *reader_;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.iTile = getWindow(config.cTile);
  // From the start of one tile to the start of the next, in the input.
  config.iStep = {member.stride.width * config.cStep.w, member.stride.height * config.cStep.h,
                  config.cStep.c};

  // Tiles at the edges read less than iTile (iModifier): they can be smaller, and reach into the
  // padding.
  const OuterTiles outer =
      GetOuterTiles(getWindow, config.cTile, config.cModifier, config.tileCount, config.iStep,
                    member.padding, member.input.w, member.input.h);
  config.iModifier = outer.GetModifier(config.iTile);
  config.convPadding = outer.padding;
  config.blockFactor = member.stride;
}

// A transposed convolution moves its window over the input with zeros inserted between its values,
// and padding around them. The command only reads the values: there is one every `rate` columns or
// rows.
bool TileDerivation::DeriveTransposedInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *reader_;
  const uint32_t rateX = member.inserted.width + 1, rateY = member.inserted.height + 1;
  const NNPadding& padding = member.padding;
  const TileSize& step = config.cStep;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  const auto getExtentWithZeros = [](uint32_t extent, uint32_t rate) {
    return (extent - 1) * rate + 1;
  };
  // The zeros between the edges of a tile and its first and last value. The tile takes the
  // positions from `begin` to before `end`. Values lie at `first`, `first + rate`, and so on.
  const auto getGapBefore = [](uint32_t first, uint32_t rate, uint32_t begin) {
    return first >= begin ? first - begin : (rate - (begin - first) % rate) % rate;
  };
  const auto getGapBehind = [](uint32_t first, uint32_t rate, uint32_t end) {
    return end > first ? (end - 1 - first) % rate : end - 1 - first + rate;
  };

  // The command has one set of gaps for all tiles: those of the second tile, which stands for all
  // tiles between the first and the last.
  const TileSize window = getWindow(config.cTile);
  config.window = window;
  config.windowStep = step;
  config.windowGaps = {.top = getGapBefore(padding.top, rateY, step.h),
                       .right = getGapBehind(padding.left, rateX, step.w + window.w),
                       .bottom = getGapBehind(padding.top, rateY, step.h + window.h),
                       .left = getGapBefore(padding.left, rateX, step.w)};

  // How many values there are in an extent that begins with one.
  const auto countValues = [](uint32_t extent, uint32_t rate) {
    return extent == 0 ? 0 : (extent - 1) / rate + 1;
  };
  config.iTile = {countValues(window.w - config.windowGaps.left, rateX),
                  countValues(window.h - config.windowGaps.top, rateY), window.c};
  config.iStep = {step.w / rateX, step.h / rateY, step.c};

  const OuterTiles outer = GetOuterTiles(
      getWindow, config.cTile, config.cModifier, config.tileCount, step, padding,
      getExtentWithZeros(member.input.w, rateX), getExtentWithZeros(member.input.h, rateY));
  config.convPadding = outer.padding;
  config.iModifier = {
      .top = config.iTile.h - countValues(outer.first.h - outer.padding.top, rateY),
      .right = config.iTile.w - countValues(outer.last.w - outer.padding.right, rateX),
      .bottom = config.iTile.h - countValues(outer.last.h - outer.padding.bottom, rateY),
      .left = config.iTile.w - countValues(outer.first.w - outer.padding.left, rateX)};
  const auto isNegative = [](uint32_t value) { return static_cast<int32_t>(value) < 0; };
  return !IsEmpty(config.iTile) && !isNegative(config.iModifier.top) &&
         !isNegative(config.iModifier.right) && !isNegative(config.iModifier.bottom) &&
         !isNegative(config.iModifier.left);
}

}  // namespace quiren::zuna::V1_X::tile
