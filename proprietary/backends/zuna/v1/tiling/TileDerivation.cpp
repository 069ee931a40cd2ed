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

// Returns `scale`, or a larger scale if `moves` steps of `scale` don't end beyond
// `lastPosition` in the input. For example, 8 steps of 0.5 end exactly at position 4. To get beyond
// 4, the resize needs the scale 0.5 + kEpsilon.
double GrowBeyond(float lastPosition, uint32_t moves, double scale) {
  const bool fallsShort = moves != 0 && scale * moves < lastPosition;
  if (fallsShort) scale = lastPosition / static_cast<float>(moves);
  return scale * moves > lastPosition ? scale : scale + kEpsilon;
}

// The extents from which the scale of a resize is calculated, along one axis.
struct ResizedExtents {
  uint32_t input;          // of the image that the command reads
  uint32_t layerOutput;    // of the layer's whole result
  uint32_t commandOutput;  // of what this command writes
};

// Returns the scale with which a whole image is resized, along one axis: how many pixels of the
// input the resize moves on for each pixel of its result.
double GetScaleOfImage(TargetId::Kind target, bool alignsCorners, const ResizedExtents& extents) {
  const auto& [input, layerOutput, commandOutput] = extents;
  const double exactScale = GetRatio(input, layerOutput, alignsCorners);
  if (!alignsCorners && input == 1) return exactScale;  // any scale reaches the only pixel
  if (IsImpossibleScale(target, exactScale)) return exactScale + kEpsilon;
  const uint32_t corner = alignsCorners ? 1 : 0;
  return GrowBeyond(static_cast<float>(input - corner), commandOutput - corner, exactScale);
}

// Returns whether a position is before a pixel, and not only because of rounding.
bool IsBefore(double position, float pixel) {
  constexpr double kRounding = 0x1p-10;
  return position < pixel - kRounding;
}

// Returns the scale of a crop along one axis: the distance in the image between neighbouring pixels
// of the result. It is about 2 if a box of 100 columns is resized to 50 columns, for example.
// `boxExtent` is the fraction of the image that the box takes.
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

// The areas that a layer reads for the tiles at the edges of its result: `first` for the top left
// tile, and `last` for the bottom right one.
struct EdgeTiles {
  // Most tiles read an area of the size `inner`. The tiles at the edges can read fewer rows or
  // columns. Returns how many fewer, for each edge. Padding doesn't count: if both `inner` and
  // `first` have 10 rows, but one row of `first` is padding, the difference at the top is 1.
  NNPadding GetModifier(const TileSize& inner) const {
    return {.top = inner.h - first.h + padding.top,
            .right = inner.w - last.w + padding.right,
            .bottom = inner.h - last.h + padding.bottom,
            .left = inner.w - first.w + padding.left};
  }

  TileSize first, last;  // with the padding
  NNPadding padding;     // how much padding these tiles read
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
TileSize GetLastTile(const Tiles& tiles) {
  TileSize size = tiles.size;
  size.w -= tiles.smallerBy.right;
  size.h -= tiles.smallerBy.bottom;
  // If there is only one tile along an axis, it lies at both edges. So it is also smaller by
  // `smallerBy.left` or `smallerBy.top`.
  if (tiles.counts.w == 1) size.w -= tiles.smallerBy.left;
  if (tiles.counts.h == 1) size.h -= tiles.smallerBy.top;
  return size;
}

// Returns how far a tile reaches beyond the input.
uint32_t GetOverhang(uint32_t endOfTile, uint32_t endOfInput) {
  return static_cast<uint32_t>(std::max(0, static_cast<int32_t>(endOfTile - endOfInput)));
}

// A layer reads its input, and the padding around it, to compute the tiles `results`. Returns how
// many rows and columns of the padding it reads at each edge. On the right and at the bottom, this
// can be less than the whole padding. `getArea` returns the area that the layer reads for a tile of
// a given size, and `inputStep` is the distance from one such area to the next.
template <typename F>
NNPadding GetPaddingRead(F&& getArea, const Tiles& results, const TileSize& inputStep,
                         const PaddedInput& input) {
  const TileSize lastArea = getArea(GetLastTile(results));
  const uint32_t endX = (results.counts.w - 1) * inputStep.w + lastArea.w;
  const uint32_t endY = (results.counts.h - 1) * inputStep.h + lastArea.h;
  const NNPadding& padding = input.padding;
  return {.top = padding.top,
          .right = GetOverhang(endX, padding.left + input.width),
          .bottom = GetOverhang(endY, padding.top + input.height),
          .left = padding.left};
}

// Returns what a layer reads to compute the top left and the bottom right tile of `results`.
// GetPaddingRead explains `getArea` and `inputStep`.
template <typename F>
EdgeTiles GetTilesAtEdges(F&& getArea, const Tiles& results, const TileSize& inputStep,
                          const PaddedInput& input) {
  // The first tile is smaller than most tiles by `smallerBy.left` and `smallerBy.top`, and the last
  // one by `smallerBy.right` and `smallerBy.bottom`. A single tile is both the first and the last
  // one. It also gets two areas here, since the callers look at each edge separately.
  const TileSize& size = results.size;
  const NNPadding& smallerBy = results.smallerBy;
  return {.first = getArea({size.w - smallerBy.left, size.h - smallerBy.top, size.c}),
          .last = getArea({size.w - smallerBy.right, size.h - smallerBy.bottom, size.c}),
          .padding = GetPaddingRead(getArea, results, inputStep, input)};
}

// The tiles of its input that a layer reads, and how much of the padding around the input is read.
struct TilesWithPadding {
  Tiles tiles;
  NNPadding padding;
};

// Returns which tiles of its input a layer reads to compute the tiles `results`. GetPaddingRead
// explains `getArea` and `inputStep`.
template <typename F>
TilesWithPadding GetInputTiles(F&& getArea, const Tiles& results, const TileSize& inputStep,
                               const PaddedInput& input) {
  const TileSize size = getArea(results.size);
  const EdgeTiles atEdges = GetTilesAtEdges(getArea, results, inputStep, input);
  return {.tiles = {.size = size,
                    .step = inputStep,
                    .smallerBy = atEdges.GetModifier(size),
                    .counts = results.counts},
          .padding = atEdges.padding};
}

// Returns the extent that a window covers if it takes `count` positions, each `step` pixels
// further.
uint32_t Slide(uint32_t window, uint32_t step, uint32_t count) {
  return window + (count - 1) * step;
}

// Returns the extents that a pool or a convolution reads to compute a tile.
TileSize GetSlidingArea(const MemberInfo& member, const TileSize& tile, uint32_t channels) {
  return {Slide(member.window.width, member.stride.width, tile.w),
          Slide(member.window.height, member.stride.height, tile.h), channels};
}

// Returns the step from one tile to the next in the input of a pool or a convolution. `step` is the
// step between the tiles of its result. For example, if these tiles begin 8 columns apart, and the
// stride is 2, the tiles of the input begin 16 columns apart.
TileSize GetSlidingStep(const MemberInfo& member, const TileSize& step) {
  return {member.stride.width * step.w, member.stride.height * step.h, step.c};
}

// Returns the extents that a dilated convolution reads to compute a tile. The pixels of its window
// lie `dilation` pixels apart, and its stride is always 1.
TileSize GetDilatedArea(const MemberInfo& member, const TileSize& tile, uint32_t channels) {
  const uint32_t windowWidth = (member.window.width - 1) * member.dilation.width + 1;
  const uint32_t windowHeight = (member.window.height - 1) * member.dilation.height + 1;
  return {Slide(windowWidth, /*step=*/1, tile.w), Slide(windowHeight, /*step=*/1, tile.h),
          channels};
}

// Returns the extents that a convolution reads to compute a tile. `channels` is the number of its
// input channels.
TileSize GetConvolutionArea(const MemberInfo& convolution, const TileSize& tile,
                            uint32_t channels) {
  const bool isDilated = convolution.dilation != NNSize{1, 1};
  return isDilated ? GetDilatedArea(convolution, tile, channels)
                   : GetSlidingArea(convolution, tile, channels);
}

// Returns the extents that a DepthToSpaceLayer, SpaceToDepthLayer or SpaceToBatchLayer reads to
// compute `tile`. `channels` is the number of its input channels.
TileSize GetRearrangedArea(const MemberInfo& member, const TileSize& tile, uint32_t channels) {
  const NNSize& block = member.block;
  if (member.Is<qir::DepthToSpaceLayer>()) {
    return {tile.w / block.width, tile.h / block.height, channels};
  }
  // A SpaceToDepthLayer or SpaceToBatchLayer has a command for each row of a block. With blocks of
  // 2 rows, for example, one command reads the rows 0, 2, 4 and so on, and another one the rows 1,
  // 3, 5 and so on. So each command reads as many rows as its result has.
  return {tile.w * block.width, tile.h, channels};
}

// Returns the step from one tile to the next in the input of a layer that moves blocks of pixels.
// `step` is the step between the tiles of its result.
TileSize GetRearrangedStep(const MemberInfo& member, const TileSize& step) {
  const NNSize& block = member.block;
  if (member.Is<qir::DepthToSpaceLayer>()) {
    return {step.w / block.width, step.h / block.height, 0};
  }
  // Each command reads only one row of each block, so `step.h` stays the same. `step.w` is
  // multiplied by `block.height`, although GetRearrangedArea multiplies the width of a tile by
  // `block.width`. These two numbers only differ for a SpaceToBatchLayer, whose blocks needn't be
  // square.
  return {step.w * block.height, step.h, 0};
}

bool IsEmpty(const TileSize& tile) { return tile == TileSize{}; }

}  // namespace

// To compute a tile of its result, a command reads a part of its input. Finds the layers that
// decide which part this is, such as a convolution or a pool. A ReLU, for example, doesn't matter:
// it computes each value from the one at the same place. The command has at most one layer for each
// of the three cases below.
TileDerivation::TileDerivation(TargetId::Kind target, const TileLayerInfo& info) : info_(info) {
  for (const MemberInfo& member : info.members) {
    const bool isResize = member.Is<qir::ResizeBase>();
    const bool isRearranger = member.block != NNSize{};    // such as a DepthToSpaceLayer
    const bool exchangesAxes = member.transposeCode != 0;  // only a transpose does

    if (isResize || member.Is<qir::ConvolutionBase>()) {
      convolutionOrResize_ = &member;
      if (isResize) CalculateScales(target, member);
    } else if (member.IsPool() || isRearranger) {
      poolOrRearranger_ = &member;
    } else if (exchangesAxes) {
      SetExchangedAxes(member.transposeCode);
    }
  }
}

// Calculates `scaleX_` and `scaleY_`: the distances in the input of a resize between neighbouring
// pixels of its result. They are about 0.5 if the image becomes twice as large, for example.
void TileDerivation::CalculateScales(TargetId::Kind target, const MemberInfo& resize) {
  const ResizedExtents columns = {
      .input = info_.input.w, .layerOutput = resize.output.w, .commandOutput = info_.output.w};
  const ResizedExtents rows = {
      .input = info_.input.h, .layerOutput = resize.output.h, .commandOutput = info_.output.h};
  scaleX_ = GetScale(target, resize, resize.boxWidth, columns);
  scaleY_ = GetScale(target, resize, resize.boxHeight, rows);
}

// Notes which axes a transpose exchanges, and whether a pool or rearranging layer runs before it.
// The constructor goes over the layers in the order in which they run, so `poolOrRearranger_` is
// already set in this case. The transpose can also have the step kSwapsRowsFirst. It is ignored
// here, since it takes place while the command reads its input.
void TileDerivation::SetExchangedAxes(uint8_t transposeCode) {
  swapsChannels_ = transposeCode & kSwapsChannels;  // columns with channels
  swapsRows_ = transposeCode & kSwapsRowsLast;      // columns with rows
  swapsAfterPool_ = swapsChannels_ && poolOrRearranger_ != nullptr;
}

// Cuts the command's result into tiles of the size `oTile`, and calculates what each of them reads
// of the input. Sets `config` to these tiles. Returns false if the input can't be cut accordingly.
bool TileDerivation::Derive(const TileSize& oTile, TileEncodeConfig& config) const {
  config = {};
  config.oTile = oTile;
  config.oStep = oTile;  // from the start of one tile to the start of the next
  TileSize& counts = config.tileCount;
  counts = {CeilDiv(info_.output.w, oTile.w), CeilDiv(info_.output.h, oTile.h),
            CeilDiv(info_.output.c, oTile.c)};
  // The last tiles can be smaller than the others: by 4 columns if tiles of 8 columns cover 20.
  config.oModifier.right = counts.w * oTile.w - info_.output.w;
  config.oModifier.bottom = counts.h * oTile.h - info_.output.h;

  // `config` has the tiles of the result now. If a transpose has exchanged axes of the result, such
  // as columns and rows, exchange them back. Then calculate which part of the input the command
  // reads for each tile.
  ExchangeAxesBack(config);
  return DeriveInputs(config);
}

// Sets `config` to the tiles of the first of two fused commands. `consumer` has the tiles of the
// second command. What the second command reads for a tile is a tile of the first command's result.
// Returns false if the input of the first command can't be cut accordingly.
bool TileDerivation::DeriveProducer(const TileEncodeConfig& consumer,
                                    TileEncodeConfig& config) const {
  if (consumer.iTile.w == 0 || consumer.iTile.h == 0 || consumer.iTile.c == 0) return false;
  config = {};
  config.oTile = consumer.iTile;
  config.oStep = consumer.iStep;
  config.oModifier = consumer.iModifier;
  config.tileCount = consumer.tileCount;
  ExchangeAxesBack(config);  // does nothing unless the command has a transpose
  return DeriveInputs(config);
}

// A tile has three stages: what the command reads of its input (iTile), what its convolution or
// resize computes from that (cTile), and a part of the result (oTile). Goes back from oTile, which
// `config` has already, to cTile and iTile. Returns false for some tiles of transposed
// convolutions, which a command can't describe.
bool TileDerivation::DeriveInputs(TileEncodeConfig& config) const {
  const Tiles results = {.size = config.oTile,
                         .step = config.oStep,
                         .smallerBy = config.oModifier,
                         .counts = config.tileCount};
  const Tiles computed = GetComputedTiles(results, config);
  if (IsEmpty(computed.size)) return false;
  const Tiles read = GetReadTiles(computed, config);
  if (IsEmpty(read.size)) return false;

  config.cTile = computed.size;
  config.cStep = computed.step;
  config.cModifier = computed.smallerBy;
  config.iTile = read.size;
  config.iStep = read.step;
  config.iModifier = read.smallerBy;
  return true;
}

// Exchanges the columns and the rows of a command's tiles.
static void ExchangeColumnsAndRows(TileEncodeConfig& config) {
  std::swap(config.oTile.w, config.oTile.h);
  std::swap(config.oStep.w, config.oStep.h);
  std::swap(config.tileCount.w, config.tileCount.h);
  std::swap(config.oModifier.right, config.oModifier.bottom);
}

// Exchanges the number of tiles along the columns with the number of tiles along the channels.
// GetComputedTiles later exchanges the extents of the tiles. `channels` is the number of channels
// of the result.
static void ExchangeColumnAndChannelCounts(uint32_t channels, TileEncodeConfig& config) {
  // `oModifier.right` says how much smaller the last tile is than the others. It was calculated for
  // the columns of the result, but now it must say this for the channels.
  config.oModifier.right = config.tileCount.c * config.oTile.c - channels;
  std::swap(config.tileCount.w, config.tileCount.c);
}

// If the command has a transpose, `config` has tiles of the transposed result. This function
// exchanges their axes back. For the step kSwapsRowsLast, it exchanges columns and rows. For the
// step kSwapsChannels, it exchanges the numbers of tiles along columns and channels, and
// GetComputedTiles later exchanges the extents of the tiles. The step kSwapsRowsFirst isn't
// reversed, since it takes place while the command reads its input.
void TileDerivation::ExchangeAxesBack(TileEncodeConfig& config) const {
  if (swapsRows_) ExchangeColumnsAndRows(config);
  if (swapsChannels_) ExchangeColumnAndChannelCounts(info_.output.c, config);
}

// Returns `size` with its columns and channels exchanged.
static TileSize ExchangeColumnsAndChannels(const TileSize& size) {
  return {size.c, size.h, size.w};
}

// Returns which tiles of its input a pool reads to compute `results`, the tiles of the command's
// result. With `isTransposed`, a transpose behind the pool exchanges columns and channels. This
// function then exchanges them back.
static TilesWithPadding GetPoolInput(const MemberInfo& pool, bool isTransposed,
                                     const Tiles& results) {
  const auto getArea = [&](const TileSize& tile) {
    const TileSize pooled = isTransposed ? ExchangeColumnsAndChannels(tile) : tile;
    return GetSlidingArea(pool, pooled, /*channels=*/pooled.c);
  };
  const TileSize pooledStep =
      isTransposed ? ExchangeColumnsAndChannels(results.step) : results.step;
  const TileSize inputStep = GetSlidingStep(pool, pooledStep);
  return GetInputTiles(getArea, results, inputStep, GetPaddedInput(pool));
}

// Returns which tiles of its input `layer` reads to compute the tiles `results`. It must be a
// DepthToSpaceLayer, SpaceToDepthLayer or SpaceToBatchLayer.
static Tiles GetRearrangerInput(const MemberInfo& layer, uint32_t inputChannels,
                                const Tiles& results) {
  const auto getArea = [&](const TileSize& tile) {
    return GetRearrangedArea(layer, tile, inputChannels);
  };
  const TileSize step = GetRearrangedStep(layer, results.step);
  return GetInputTiles(getArea, results, step, GetPaddedInput(layer)).tiles;
}

// Returns the tiles that the command's convolution or resize must compute, so that the layers
// behind it can compute `results`, the tiles of the command's result. If one of these layers is a
// pool, also sets `config.poolPadding`.
Tiles TileDerivation::GetComputedTiles(const Tiles& results, TileEncodeConfig& config) const {
  // Go back through these layers, from the last one to the first.
  Tiles tiles = results;
  if (poolOrRearranger_ && poolOrRearranger_->IsPool()) {
    // If a transpose of columns and channels runs after the pool, GetPoolInput also reverses it.
    const TilesWithPadding poolInput =
        GetPoolInput(*poolOrRearranger_, /*isTransposed=*/swapsAfterPool_, results);
    tiles = poolInput.tiles;
    config.poolPadding = poolInput.padding;
  } else if (poolOrRearranger_) {
    tiles = GetRearrangerInput(*poolOrRearranger_, info_.input.c, results);
  }

  // If a transpose has exchanged columns and channels, exchange them back. Skip this if the
  // transpose runs after `poolOrRearranger_`: for a pool, GetPoolInput has already done it.
  const bool mustReverseTranspose = swapsChannels_ && !swapsAfterPool_;
  if (mustReverseTranspose) {
    tiles.size = ExchangeColumnsAndChannels(tiles.size);
    tiles.step = ExchangeColumnsAndChannels(tiles.step);
  }
  return tiles;
}

// Returns which tiles of its input a resize reads to compute the tiles `results`. `scaleX` and
// `scaleY` are the distances in the input between neighbouring pixels of the result: about 0.5 if
// the image becomes twice as large. Only the width and height of the tiles are converted to the
// input. Everything else, such as `step`, is copied from `results`.
static Tiles GetResizeInput(double scaleX, double scaleY, const Tiles& results) {
  const auto getInputExtent = [](double scale, uint32_t extent) {
    // In the input, the first and the last pixel of the tile are `scale * (extent - 1)` rows or
    // columns apart. The tile reads this many, rounded down, and three more.
    return SaturatingCast<uint32_t>(std::floor(scale * (extent - 1)) + 3);
  };
  Tiles tiles = results;
  tiles.size.w = getInputExtent(scaleX, results.size.w);
  tiles.size.h = getInputExtent(scaleY, results.size.h);
  return tiles;
}

// Returns which tiles of its input a convolution reads to compute the tiles `results`. Also writes
// to `config` the stride, and how much of the padding around the input these tiles read.
static Tiles GetConvolutionInput(const MemberInfo& convolution, uint32_t inputChannels,
                                 const Tiles& results, TileEncodeConfig& config) {
  // Returns the extents that the convolution reads for a tile. With a filter of 3 columns and a
  // stride of 1, for example, it reads 10 columns for a tile of 8.
  const auto getArea = [&](const TileSize& tile) {
    return GetConvolutionArea(convolution, tile, inputChannels);
  };
  const TileSize inputStep = GetSlidingStep(convolution, results.step);
  const TilesWithPadding input =
      GetInputTiles(getArea, results, inputStep, GetPaddedInput(convolution));
  config.convPadding = input.padding;
  config.engineStride = convolution.stride;  // for wide blocks, enlarged later
  return input.tiles;
}

// Returns which tiles of its input a fully connected layer reads to compute the tiles `results`.
// Each of them has all input channels.
static Tiles GetFullyConnectedInput(const MemberInfo& layer, const Tiles& results) {
  const uint32_t inputChannels = layer.filter.c;
  return {.size = {results.size.w, results.size.h, inputChannels},
          .step = results.step,
          .smallerBy = {},
          .counts = results.counts};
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
// the positions from `begin` to `end - 1`. There are values at `first`, `first + rate`, and so on,
// and zeros between them. For example, if there are values at 1, 4, 7 and 10, a tile with the
// positions 5, 6, 7 and 8 has two zeros before the value at 7, and one behind it.
static uint32_t GetGapBefore(uint32_t first, uint32_t rate, uint32_t begin) {
  return first >= begin ? first - begin : (rate - (begin - first) % rate) % rate;
}
static uint32_t GetGapBehind(uint32_t first, uint32_t rate, uint32_t end) {
  return end > first ? (end - 1 - first) % rate : end - 1 - first + rate;
}

// What a tile of a transposed convolution reads along one axis. The convolution inserts zeros
// between the values of its input. If a tile reads 0 0 v 0 0 v 0, for example, `count` is 2,
// `gapBefore` is 2, and `gapBehind` is 1.
struct ValuesInTile {
  uint32_t count;                 // of the values v
  uint32_t gapBefore, gapBehind;  // zeros before the first value, and behind the last one
};

// Returns which values of the input a tile reads. The tile has the positions from `begin` to
// `end - 1`. There are values at `first`, `first + rate`, and so on, and zeros between them. For
// example, if there are values at 1, 3, 5, 7 and 9, a tile with the positions 4, 5, 6, 7 and 8 has
// two values, at 5 and 7, with one zero before them and one behind them.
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

// The values of the input that a tile of a transposed convolution reads along both axes.
struct ValuesInArea {
  ValuesInTile columns, rows;
};

// Returns which values of its input a transposed convolution reads for a tile that isn't at an
// edge. It reads an area with the extents `area`, which include the zeros that it inserts between
// the values. If an area has the columns 0 v 0 v 0, for example, it has two columns of values.
static ValuesInArea FindValuesInArea(const MemberInfo& convolution, const TileSize& area) {
  // The first value of the input lies right behind the padding: in column 2 if there are 2 columns
  // of padding. Then there is a value every `rateX` columns and `rateY` rows, and zeros between.
  const NNPadding& padding = convolution.padding;
  const auto [rateX, rateY] = convolution.GetTransposedStride();

  // The first tile begins at position 0, where the padding starts, and all tiles begin at multiples
  // of the rates. Look at the first such position behind the padding.
  const uint32_t beginX = AlignTo(padding.left, rateX), beginY = AlignTo(padding.top, rateY);
  return {.columns = FindValues(/*first=*/padding.left, rateX, beginX, /*end=*/beginX + area.w),
          .rows = FindValues(/*first=*/padding.top, rateY, beginY, /*end=*/beginY + area.h)};
}

// Tiles at the edges can read fewer values of the input than the other tiles, which read `inner`.
// Returns the difference for each edge, in rows or columns. If a pool skips the last results of the
// convolution, the last tile can end with inserted zeros. It then may also read the value behind
// them, which is always a part of the input.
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

// Returns how many zeros lie between the edges of an area and the nearest values: one on each side
// if it has the columns 0 v 0 v 0, for example.
static NNPadding GetGaps(const ValuesInArea& values) {
  return {.top = values.rows.gapBefore,
          .right = values.columns.gapBehind,
          .bottom = values.rows.gapBehind,
          .left = values.columns.gapBefore};
}

// Returns which tiles of its input a transposed convolution reads to compute the tiles `results`,
// or empty tiles if a command can't describe them. The convolution inserts zeros between the values
// of its input. The returned tiles only count the values: 3 columns for v 0 v 0 v. But
// `config.window` also counts the zeros, and has 5 columns then.
static Tiles GetTransposedInput(const MemberInfo& convolution, uint32_t inputChannels,
                                const Tiles& results, TileEncodeConfig& config) {
  // Find out how large an area of the input most tiles read. Its extents include the zeros that the
  // convolution inserts between the values of the input. Then find the values in this area.
  const auto getArea = [&](const TileSize& tile) {
    return GetConvolutionArea(convolution, tile, inputChannels);
  };
  const TileSize area = getArea(results.size), step = results.step;
  const ValuesInArea values = FindValuesInArea(convolution, area);
  config.window = area;
  config.windowStep = step;
  config.windowGaps = GetGaps(values);

  // Tiles at the edges can read smaller areas than most tiles, and a part of such an area can be
  // padding. Find these areas in the input with the inserted zeros. It has a value every `rateX`
  // columns and `rateY` rows, and zeros between the values.
  const auto [rateX, rateY] = convolution.GetTransposedStride();
  const PaddedInput inputWithZeros = GetInputWithZeros(convolution, rateX, rateY);
  const EdgeTiles areasAtEdges = GetTilesAtEdges(getArea, results, step, inputWithZeros);
  config.convPadding = areasAtEdges.padding;

  // The returned tiles only count the values of the input, without the inserted zeros.
  const TileSize size = {values.columns.count, values.rows.count, area.c};
  const NNPadding smallerBy = GetDifferenceToEdgeTiles(size, areasAtEdges, rateX, rateY);
  if (HasNegativeSide(smallerBy)) return {};  // tiles at the edges can't read more than others
  const TileSize stepInValues = {step.w / rateX, step.h / rateY, step.c};
  return {.size = size, .step = stepInValues, .smallerBy = smallerBy, .counts = results.counts};
}

// Returns which tiles of its input the command reads, so that its convolution or resize can compute
// the tiles `computed`. Returns empty tiles if that is impossible. Also writes to `config` what
// else the command must know of this layer: for example, the scales of a resize, or the stride of a
// convolution.
Tiles TileDerivation::GetReadTiles(const Tiles& computed, TileEncodeConfig& config) const {
  if (!convolutionOrResize_) return computed;  // then the input has the same tiles

  const MemberInfo& layer = *convolutionOrResize_;
  if (layer.Is<qir::ResizeBase>()) {
    config.scaleX = scaleX_;
    config.scaleY = scaleY_;
    return GetResizeInput(scaleX_, scaleY_, computed);
  }
  if (layer.Is<qir::FullyConnectedLayer>()) return GetFullyConnectedInput(layer, computed);
  if (layer.Is<qir::TransposeConv2DVariant>()) {
    return GetTransposedInput(layer, info_.input.c, computed, config);
  }
  return GetConvolutionInput(layer, info_.input.c, computed, config);
}

}  // namespace quiren::zuna::V1_X::tile
