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

// Returns how many pixels of the input a resize moves on for each pixel of its result, along one
// axis. With `keepsCorners`, the first and the last pixel of the result lie exactly on the first
// and the last pixel of the input. Then the ratio is that of the distances between these pixels.
double GetRatio(uint32_t input, uint32_t output, bool keepsCorners) {
  if (!keepsCorners) return static_cast<double>(input) / output;
  if (output == 1) return 0;
  return (input - 1.0) / (output - 1.0);
}

// The scale of a resize says how many pixels of the input it moves on for each pixel of its result.
// Returns whether the accelerator can't have this scale. It can't have 0 and, on ZUNA 1.5, it can't
// have exactly 1. The callers then take the next larger scale.
bool IsImpossibleScale(TargetId::Kind target, double scale) {
  return scale == 0 || (scale == 1 && target == TargetId::ZUNA_1_5);
}

// Returns `scale`, or a slightly larger scale if `moves` steps of `scale` don't end beyond
// `lastPosition` in the input. For example, 8 steps of 0.5 end exactly at position 4. To get beyond
// 4, the resize needs the scale 0.5 + kEpsilon.
double GrowBeyond(float lastPosition, uint32_t moves, double scale) {
  const bool fallsShort = moves != 0 && scale * moves < lastPosition;
  if (fallsShort) scale = lastPosition / static_cast<float>(moves);
  return scale * moves > lastPosition ? scale : scale + kEpsilon;
}

// The extents of an image before and after a resize, along one axis.
struct ResizedExtents {
  uint32_t input;
  uint32_t layerOutput;    // of the layer's result, which decides the scale
  uint32_t commandOutput;  // of what the command writes
};

// Returns the scale with which a whole image is resized, along one axis: how many pixels of the
// input the resize moves on for each pixel of its result.
double GetScaleOfImage(TargetId::Kind target, bool alignsCorners, const ResizedExtents& extents) {
  const auto& [input, layerOutput, commandOutput] = extents;
  const double exactScale = GetRatio(input, layerOutput, alignsCorners);
  if (!alignsCorners && input == 1) return exactScale;  // no pixel can be missed
  if (IsImpossibleScale(target, exactScale)) return exactScale + kEpsilon;
  const uint32_t corner = alignsCorners ? 1 : 0;
  return GrowBeyond(static_cast<float>(input - corner), commandOutput - corner, exactScale);
}

// Returns whether a position is before a pixel, and not only because of rounding.
bool IsBefore(double position, float pixel) {
  constexpr double kRounding = 0x1p-10;
  return position < pixel - kRounding;
}

// Returns how many pixels of an image a crop moves on for each pixel of its result, along one axis.
// `boxExtent` is the fraction of the image that the cropped box takes.
double GetScaleOfBox(TargetId::Kind target, float boxExtent, const ResizedExtents& extents) {
  const auto& [input, layerOutput, commandOutput] = extents;
  const double exactScale = GetRatio(input, layerOutput, /*keepsCorners=*/true) * boxExtent;
  if (IsImpossibleScale(target, exactScale)) return exactScale + kEpsilon;
  const uint32_t moves = commandOutput - 1;
  const float lastPixel = std::ceil(boxExtent * static_cast<float>(input - 1));
  const bool endsBetweenPixels = IsBefore(exactScale * moves, lastPixel);
  return endsBetweenPixels ? exactScale + kEpsilon : GrowBeyond(lastPixel, moves, exactScale);
}

// Returns the scale of a resize, or of a crop with a resize, along one axis. `boxExtent` only
// matters for a crop.
double GetScale(TargetId::Kind target, const MemberInfo& resize, float boxExtent,
                const ResizedExtents& extents) {
  return resize.Is<qir::CropAndResizeLayer>()
             ? GetScaleOfBox(target, boxExtent, extents)
             : GetScaleOfImage(target, resize.alignCorners, extents);
}

// What the first and the last tiles along the rows and columns of a feature map read.
struct EdgeTiles {
  // Returns how much less of the input the first and the last tiles read than other tiles, which
  // read the area `inner`. The padding that a tile reads doesn't count as input.
  NNPadding GetModifier(const TileSize& inner) const {
    return {.top = inner.h - first.h + padding.top,
            .right = inner.w - last.w + padding.right,
            .bottom = inner.h - last.h + padding.bottom,
            .left = inner.w - first.w + padding.left};
  }

  TileSize first, last;  // with the padding
  NNPadding padding;     // as much of it as they read
};

// The tiles of a feature map.
struct TileGrid {
  const TileSize& size;        // of most tiles
  const NNPadding& smallerBy;  // how much smaller the first and the last tiles are
  const TileSize& counts;
  const TileSize& inputStep;  // from what a tile reads to what the next one reads
};

// The feature map that a layer reads.
struct PaddedInput {
  const NNPadding& padding;
  uint32_t width, height;  // without the padding
};

PaddedInput GetPaddedInput(const MemberInfo& member) {
  return {member.padding, member.input.w, member.input.h};
}

// Returns the size of the tile in the last row and column.
TileSize GetLastTile(const TileGrid& tiles) {
  TileSize size = tiles.size;
  size.w -= tiles.smallerBy.right;
  size.h -= tiles.smallerBy.bottom;
  // A tile that is the only one is also the first one.
  if (tiles.counts.w == 1) size.w -= tiles.smallerBy.left;
  if (tiles.counts.h == 1) size.h -= tiles.smallerBy.top;
  return size;
}

// Returns how far a tile reaches beyond the input.
uint32_t GetOverhang(uint32_t endOfTile, uint32_t endOfInput) {
  return static_cast<uint32_t>(std::max(0, static_cast<int32_t>(endOfTile - endOfInput)));
}

// Returns how much of the padding around a feature map its tiles read. The last ones needn't reach
// the end of the padding. `getWindow` returns the area that a tile of a given size reads.
template <typename F>
NNPadding GetPaddingRead(F&& getWindow, const TileGrid& tiles, const PaddedInput& input) {
  const TileSize lastWindow = getWindow(GetLastTile(tiles));
  const uint32_t endX = (tiles.counts.w - 1) * tiles.inputStep.w + lastWindow.w;
  const uint32_t endY = (tiles.counts.h - 1) * tiles.inputStep.h + lastWindow.h;
  const NNPadding& padding = input.padding;
  return {.top = padding.top,
          .right = GetOverhang(endX, padding.left + input.width),
          .bottom = GetOverhang(endY, padding.top + input.height),
          .left = padding.left};
}

// Returns what the first and the last tiles along the rows and columns of a feature map read.
// `getWindow` returns the area that a tile of a given size reads.
template <typename F>
EdgeTiles GetTilesAtEdges(F&& getWindow, const TileGrid& tiles, const PaddedInput& input) {
  // A command describes each edge on its own, even if a single tile lies at two opposite ones.
  const TileSize& size = tiles.size;
  const NNPadding& smallerBy = tiles.smallerBy;
  return {.first = getWindow({size.w - smallerBy.left, size.h - smallerBy.top, size.c}),
          .last = getWindow({size.w - smallerBy.right, size.h - smallerBy.bottom, size.c}),
          .padding = GetPaddingRead(getWindow, tiles, input)};
}

// Returns the extent that a window covers if it takes `count` positions, each `step` pixels
// further.
uint32_t Slide(uint32_t window, uint32_t step, uint32_t count) {
  return window + (count - 1) * step;
}

// Returns the extents that a pool or a convolution reads to compute the given numbers of columns
// and rows.
TileSize GetSlidingWindow(const MemberInfo& member, uint32_t columns, uint32_t rows,
                          uint32_t channels) {
  return {Slide(member.window.width, member.stride.width, columns),
          Slide(member.window.height, member.stride.height, rows), channels};
}

// Returns the extents that a dilated convolution reads to compute a tile. The pixels of its window
// lie `dilation` pixels apart, and its stride is always 1.
TileSize GetDilatedWindow(const MemberInfo& member, const TileSize& tile, uint32_t channels) {
  const uint32_t windowWidth = (member.window.width - 1) * member.dilation.width + 1;
  const uint32_t windowHeight = (member.window.height - 1) * member.dilation.height + 1;
  return {Slide(windowWidth, /*step=*/1, tile.w), Slide(windowHeight, /*step=*/1, tile.h),
          channels};
}

// Returns the extents that a layer reads to compute `tile`, if the layer moves blocks of pixels
// into channels or into the batch, or back.
TileSize GetRearrangedWindow(const MemberInfo& member, const TileSize& tile, uint32_t channels) {
  const NNSize& block = member.block;
  if (member.Is<qir::DepthToSpaceLayer>()) {
    return {tile.w / block.width, tile.h / block.height, channels};
  }
  // SpaceToDepth and SpaceToBatch layers have a command for each row of a block. So a tile has as
  // many rows in the input as in the result.
  return {tile.w * block.width, tile.h, channels};
}

// A gatherer is a pool, or a layer that moves pixels into channels or the batch, or back. Returns
// the step from one tile of its input to the next, if the tiles of its result have the step
// `oStep`.
TileSize GetGathererStep(const MemberInfo& gatherer, const TileSize& oStep) {
  const NNSize &stride = gatherer.stride, &block = gatherer.block;
  if (gatherer.IsPool()) return {stride.width * oStep.w, stride.height * oStep.h, oStep.c};
  if (gatherer.Is<qir::DepthToSpaceLayer>()) {
    return {oStep.w / block.width, oStep.h / block.height, 0};
  }
  // By rule, the columns are multiplied by the height of the block, even if its width differs.
  return {oStep.w * block.height, oStep.h, 0};
}

bool IsEmpty(const TileSize& tile) { return tile == TileSize{}; }

}  // namespace

// Finds the layers that decide what a tile of the command's result reads: a convolution or a resize
// (`reader_`), a pool or a layer that moves blocks of pixels (`gatherer_`), and a transpose.
TileDerivation::TileDerivation(TargetId::Kind target, const TileLayerInfo& info) : info_(info) {
  for (const MemberInfo& member : info.members) {
    if (member.Is<qir::ConvolutionBase, qir::ResizeBase>()) {
      reader_ = &member;
    } else if (member.IsPool() || member.block != NNSize{}) {
      gatherer_ = &member;
    } else if (member.transposeCode != 0) {
      SetTranspose(member.transposeCode);
    }
  }
  if (reader_ && reader_->Is<qir::ResizeBase>()) {
    // The scale follows from the extents of the layer's result. It can grow slightly, so that the
    // pixels that the command writes reach the end of the input.
    const TensorInfo &input = info.input, &layerOutput = reader_->output;
    const TensorInfo& commandOutput = info.output;
    scaleX_ =
        GetScale(target, *reader_, reader_->boxWidth, {input.w, layerOutput.w, commandOutput.w});
    scaleY_ =
        GetScale(target, *reader_, reader_->boxHeight, {input.h, layerOutput.h, commandOutput.h});
  }
}

// Notes which axes a transpose exchanges. Its step kSwapsRowsFirst doesn't matter here, since it
// takes place while the command reads its input. The constructor goes over the layers in the order
// in which they run. So if `gatherer_` is known already, that layer runs before the transpose.
void TileDerivation::SetTranspose(uint8_t transposeCode) {
  swapsChannels_ = transposeCode & kSwapsChannels;  // columns with channels
  swapsRows_ = transposeCode & kSwapsRowsLast;      // columns with rows
  hasGathererBeforeSwap_ = swapsChannels_ && gatherer_ != nullptr;
}

// Returns how many columns, rows and channels the layer reads to compute a tile of its result.
TileSize TileDerivation::GetWindow(const MemberInfo& member, const TileSize& tile) const {
  if (member.IsPool()) return GetSlidingWindow(member, tile.w, tile.h, tile.c);
  const uint32_t channels = info_.input.c;  // all other layers read all channels
  if (member.block != NNSize{}) return GetRearrangedWindow(member, tile, channels);
  if (member.dilation != NNSize{1, 1}) return GetDilatedWindow(member, tile, channels);
  return GetSlidingWindow(member, tile.w, tile.h, channels);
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
  ExchangeAxesBack(config);
  return DeriveComputedTiles(config) && DeriveReadTiles(config);
}

// Exchanges the columns and the rows of a command's tiles.
static void ExchangeColumnsAndRows(TileEncodeConfig& config) {
  std::swap(config.oTile.w, config.oTile.h);
  std::swap(config.oStep.w, config.oStep.h);
  std::swap(config.tileCount.w, config.tileCount.h);
  std::swap(config.oModifier.right, config.oModifier.bottom);
}

// Exchanges two numbers of tiles: along the columns, and along the channels. DeriveComputedTiles
// later exchanges the extents of the tiles. `channels` is the number of channels of the result.
static void ExchangeColumnAndChannelCounts(uint32_t channels, TileEncodeConfig& config) {
  // `oModifier.right` says how much smaller the last tile is than the others. It was calculated for
  // the columns of the result, but now it must say this for the channels.
  config.oModifier.right = config.tileCount.c * config.oTile.c - channels;
  std::swap(config.tileCount.w, config.tileCount.c);
}

// If the command has a transpose, gives its tiles the axes that they have before the transpose. The
// step kSwapsRowsFirst is left out, since it takes place while the command reads its input.
void TileDerivation::ExchangeAxesBack(TileEncodeConfig& config) const {
  if (swapsRows_) ExchangeColumnsAndRows(config);
  if (swapsChannels_) ExchangeColumnAndChannelCounts(info_.output.c, config);
}

// Calculates which tiles the convolution or the resize must compute (cTile) for the tiles of the
// result (oTile). Returns false if these tiles are empty.
bool TileDerivation::DeriveComputedTiles(TileEncodeConfig& config) const {
  config.cTile = config.oTile;
  config.cStep = config.oStep;
  config.cModifier = config.oModifier;
  if (gatherer_) DeriveGathererInput(config);
  if (IsEmpty(config.cTile)) return false;

  // If a pool runs before the transpose, DeriveGathererInput has already exchanged columns and
  // channels.
  if (swapsChannels_ && !hasGathererBeforeSwap_) {
    std::swap(config.cTile.w, config.cTile.c);
    std::swap(config.cStep.w, config.cStep.c);
  }
  return true;
}

// Calculates which tiles of its input the command reads (iTile) to compute the tiles cTile. Returns
// false if the tiles of the input are empty, or if a transposed convolution reads more values in
// tiles at the edges than in others.
bool TileDerivation::DeriveReadTiles(TileEncodeConfig& config) const {
  config.iTile = config.cTile;
  config.iStep = config.cStep;
  config.iModifier = config.cModifier;
  if (!reader_) return true;
  if (reader_->Is<qir::TransposeConv2DVariant>()) return DeriveTransposedInput(config);

  if (reader_->Is<qir::FullyConnectedLayer>()) {
    config.iTile.c = reader_->filter.c;
    config.iModifier = {};
  } else if (reader_->Is<qir::ResizeBase>()) {
    DeriveResizeInput(config);
  } else {
    DeriveConvolutionInput(config);
  }
  return !IsEmpty(config.iTile);
}

// Calculates how many columns and rows a resize reads (iTile) to compute a tile of its result
// (cTile).
void TileDerivation::DeriveResizeInput(TileEncodeConfig& config) const {
  const auto getInputExtent = [](double scale, uint32_t extent) {
    // By rule, three more than the distance between the positions of the first and the last pixel.
    return SaturatingCast<uint32_t>(std::floor(scale * (extent - 1)) + 3);
  };
  config.iTile.w = getInputExtent(scaleX_, config.cTile.w);
  config.iTile.h = getInputExtent(scaleY_, config.cTile.h);
  config.scaleX = scaleX_;
  config.scaleY = scaleY_;
}

// Calculates which tiles (cTile) a pool, or a layer that moves blocks of pixels, reads to compute
// tiles of the command's result (oTile).
void TileDerivation::DeriveGathererInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *gatherer_;
  // If a transpose behind a pool exchanges columns with channels, the columns of the pool's own
  // tiles are the channels of oTile, and the other way round.
  const bool isExchanged = member.IsPool() && hasGathererBeforeSwap_;
  const auto toAxesOfLayer = [isExchanged](const TileSize& size) {
    return isExchanged ? TileSize{size.c, size.h, size.w} : size;
  };
  const auto getWindow = [&](const TileSize& tile) {
    return GetWindow(member, toAxesOfLayer(tile));
  };
  config.cTile = getWindow(config.oTile);
  config.cStep = GetGathererStep(member, toAxesOfLayer(config.oStep));

  const TileGrid tiles = {.size = config.oTile,
                          .smallerBy = config.oModifier,
                          .counts = config.tileCount,
                          .inputStep = config.cStep};
  const EdgeTiles atEdges = GetTilesAtEdges(getWindow, tiles, GetPaddedInput(member));
  config.cModifier = atEdges.GetModifier(config.cTile);  // how much less they read than cTile
  if (member.IsPool()) config.poolPadding = atEdges.padding;
}

// Calculates which tiles of its input (iTile) a convolution reads to compute tiles of its result
// (cTile).
void TileDerivation::DeriveConvolutionInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *reader_;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.iTile = getWindow(config.cTile);
  config.iStep = {member.stride.width * config.cStep.w, member.stride.height * config.cStep.h,
                  config.cStep.c};

  const TileGrid tiles = {.size = config.cTile,
                          .smallerBy = config.cModifier,
                          .counts = config.tileCount,
                          .inputStep = config.iStep};
  const EdgeTiles atEdges = GetTilesAtEdges(getWindow, tiles, GetPaddedInput(member));
  config.iModifier = atEdges.GetModifier(config.iTile);  // how much less they read than iTile
  config.convPadding = atEdges.padding;
  config.blockFactor = member.stride;  // SetBlockFactor enlarges it for wide blocks
}

// A transposed convolution reads its input with zeros inserted between the values, so that there is
// one value every `rate` columns or rows. Returns the extent of a row or column with `values`
// values and the zeros between them.
static uint32_t GetExtentWithZeros(uint32_t values, uint32_t rate) {
  return (values - 1) * rate + 1;
}

// Returns how many values of the input lie in a row or column of length `extent`. It begins with a
// value, and then has another value every `rate` positions, with zeros between them.
static uint32_t CountValues(uint32_t extent, uint32_t rate) {
  return extent == 0 ? 0 : (extent - 1) / rate + 1;
}

// Return how many zeros a tile has before its first value, and behind its last one. The tile has
// the positions from `begin` to `end - 1`. There is a value at `first`, and then one every `rate`
// positions.
static uint32_t GetGapBefore(uint32_t first, uint32_t rate, uint32_t begin) {
  return first >= begin ? first - begin : (rate - (begin - first) % rate) % rate;
}
static uint32_t GetGapBehind(uint32_t first, uint32_t rate, uint32_t end) {
  return end > first ? (end - 1 - first) % rate : end - 1 - first + rate;
}

// The values of the input that a tile of a transposed convolution reads along one axis.
struct ValuesInTile {
  uint32_t count;
  // How many zeros lie between the edges of the tile and its first and last value.
  uint32_t gapBefore, gapBehind;
};

// Returns which values of the input a tile reads. The first position of the tile is `begin`, and
// the last one is `end - 1`. Values lie at `first`, `first + rate`, and so on, with zeros between
// them. For example, if they lie at 1, 3, 5, 7 and so on, a tile from 4 to 8 reads two values, at 5
// and 7, with a gap of 1 on each side.
static ValuesInTile FindValues(uint32_t first, uint32_t rate, uint32_t begin, uint32_t end) {
  const uint32_t gapBefore = GetGapBefore(first, rate, begin);
  return {.count = CountValues(end - begin - gapBefore, rate),
          .gapBefore = gapBefore,
          .gapBehind = GetGapBehind(first, rate, end)};
}

static bool HasNegativeSide(const NNPadding& sides) {
  const auto isNegative = [](uint32_t value) { return static_cast<int32_t>(value) < 0; };
  return isNegative(sides.top) || isNegative(sides.right) || isNegative(sides.bottom) ||
         isNegative(sides.left);
}

// Sets how many values of the input a tile of a transposed convolution reads. The tile covers the
// area `window`, which consists of values and of zeros between them. For example, the row 0 v 0 v 0
// has two values, and a gap of one zero on each side.
static void SetValuesInWindow(const NNPadding& padding, uint32_t rateX, uint32_t rateY,
                              TileEncodeConfig& config) {
  // A command describes only one tile. By rule, this is the second tile along each axis, which
  // begins one step behind the first one. `iModifier` says how much less the tiles at the edges
  // read.
  const TileSize &window = config.window, &begin = config.windowStep;
  const ValuesInTile columns = FindValues(padding.left, rateX, begin.w, begin.w + window.w);
  const ValuesInTile rows = FindValues(padding.top, rateY, begin.h, begin.h + window.h);
  config.iTile = {columns.count, rows.count, window.c};
  config.iStep = {begin.w / rateX, begin.h / rateY, begin.c};
  config.windowGaps = {.top = rows.gapBefore,
                       .right = columns.gapBehind,
                       .bottom = rows.gapBehind,
                       .left = columns.gapBefore};
}

// Returns how many fewer values the tiles at the edges read than the other tiles, which read
// `inner`.
static NNPadding GetDifferenceToEdgeTiles(const TileSize& inner, const EdgeTiles& atEdges,
                                          uint32_t rateX, uint32_t rateY) {
  const auto& [first, last, padding] = atEdges;
  return {.top = inner.h - CountValues(first.h - padding.top, rateY),
          .right = inner.w - CountValues(last.w - padding.right, rateX),
          .bottom = inner.h - CountValues(last.h - padding.bottom, rateY),
          .left = inner.w - CountValues(first.w - padding.left, rateX)};
}

// Returns the input of a transposed convolution with the zeros between its values.
static PaddedInput GetInputWithZeros(const MemberInfo& member, uint32_t rateX, uint32_t rateY) {
  return {member.padding, GetExtentWithZeros(member.input.w, rateX),
          GetExtentWithZeros(member.input.h, rateY)};
}

// Calculates what a transposed convolution reads (iTile) to compute tiles of its result (cTile).
// Its window moves over the input with zeros between the values, and only the values are read.
// Returns false if a tile reads nothing, or if one at an edge would read more than the others.
bool TileDerivation::DeriveTransposedInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *reader_;
  // With the zeros, there is a value every `rateX` columns and `rateY` rows.
  const auto [rateX, rateY] = member.GetTransposedStride();
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.window = getWindow(config.cTile);
  config.windowStep = config.cStep;
  SetValuesInWindow(member.padding, rateX, rateY, config);

  const TileGrid tiles = {.size = config.cTile,
                          .smallerBy = config.cModifier,
                          .counts = config.tileCount,
                          .inputStep = config.windowStep};
  const EdgeTiles atEdges =
      GetTilesAtEdges(getWindow, tiles, GetInputWithZeros(member, rateX, rateY));
  config.convPadding = atEdges.padding;

  // A command can say that tiles at the edges read fewer values than the others, but not more.
  config.iModifier = GetDifferenceToEdgeTiles(config.iTile, atEdges, rateX, rateY);
  const bool readMoreAtEdges = HasNegativeSide(config.iModifier);
  return !IsEmpty(config.iTile) && !readMoreAtEdges;
}

}  // namespace quiren::zuna::V1_X::tile
