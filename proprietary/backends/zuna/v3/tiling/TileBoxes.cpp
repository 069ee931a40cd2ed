#include "proprietary/backends/zuna/v3/tiling/TileBoxes.h"

#include <algorithm>
#include <numeric>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

uint32_t RoundUp(uint32_t value, uint32_t multiple) { return AlignTo(value, multiple); }

// Returns the alignment of a convolution's tiles: their width, height and number of channels should
// be multiples of it. `mode`, the weight mode, says how many outputs the engine computes at once,
// and `channels` is the number of channels of the whole output.
TileSize GetAlignmentOfConvolution(ConvWeightMode mode, uint32_t channels) {
  // These two modes compute several pixels at once, and write them in wider blocks. They are only
  // for certain numbers of channels. For others, the default mode takes their place.
  if (mode == ConvWeightMode::WgtOC4 && channels <= 4) return {/*w=*/16, /*h=*/8, /*c=*/4};
  if (mode == ConvWeightMode::WgtOC8 && channels % 16 == 8) return {/*w=*/16, /*h=*/4, /*c=*/8};

  // In all other modes, each of the 16 lanes of the engine computes 1, 2 or 4 channels of a pixel.
  if (mode == ConvWeightMode::Wgt2OC) return {1, 1, 32};
  if (mode == ConvWeightMode::Wgt4OC) return {1, 1, 64};
  return {1, 1, 16};
}

// Returns the alignment of a tile's channels: their number should be a multiple of it. Don't call
// this for layers whose alignment GetAlignmentOfConvolution returns.
uint32_t GetChannelAlignment(const TileCtx& layer) {
  if (IsDepthwise(layer.kind)) return layer.output.c;  // tiles must have all channels
  // A global pool computes 16 bytes at once, e.g. 8 channels of 16 bits. Tiles of other layers are
  // aligned to 16 channels, whatever the size of an element.
  return layer.kind == Kind::GlobalPool ? 16 / layer.elementSize : 16;
}

// Returns whether the alignment of a layer's tiles depends on the weight mode.
bool DependsOnWeightMode(Kind kind) {
  return IsConvolution(kind) && !IsDepthwise(kind) && !IsConv3D(kind);
}

// Returns the alignment of a layer's output tiles: their width, height and number of channels
// should be multiples of it. `mode` says how many outputs of a convolution are computed at once.
TileSize GetAlignmentOfLayer(const TileCtx& layer, ConvWeightMode mode) {
  if (!DependsOnWeightMode(layer.kind)) return {.w = 1, .h = 1, .c = GetChannelAlignment(layer)};

  TileSize alignment = GetAlignmentOfConvolution(mode, layer.output.c);
  if (layer.kind == Kind::TransposedConv) {
    // At each position of its window, a transposed convolution computes a block of output pixels
    // that is as wide and as high as the stride. Tiles must not cut these blocks.
    alignment.w = std::lcm(alignment.w, layer.stride.width);
    alignment.h = std::lcm(alignment.h, layer.stride.height);
  }
  return alignment;
}

// Returns the alignment of the last layer's output tiles: their width, height and number of
// channels should be multiples of it.
TileSize GetAlignment(const TileContext& context, ConvWeightMode mode) {
  TileSize alignment = GetAlignmentOfLayer(context.steps.back(), mode);
  // A transpose exchanges columns and channels, so the columns must be a multiple of 16, too.
  const bool hasTranspose =
      llvm::any_of(context.steps, [](const TileCtx& step) { return step.kind == Kind::Transpose; });
  if (hasTranspose) alignment.w = std::lcm(alignment.w, 16u);
  return alignment;
}

// What limits the sizes of tiles along one axis.
struct AxisLimits {
  uint32_t smallest;   // extent of the smallest tile
  uint32_t whole;      // extent of the whole output
  uint32_t alignment;  // all sizes are multiples of it, except for `smallest` and `whole`
  bool canBeCut;       // otherwise `whole` is the only size
};

// Returns the extent of a tile that should have about `size` rows, columns or channels.
uint32_t FitSize(uint32_t size, const AxisLimits& limits) {
  if (!limits.canBeCut) return limits.whole;
  const uint32_t aligned = RoundUp(size, limits.alignment);
  return std::min(std::max(aligned, limits.smallest), limits.whole);
}

// Returns the first width or height to try if the search goes from larger tiles to smaller ones.
// This is normally half of `whole`. A larger tile would also cut the output into two parts, but one
// part would be larger than the other.
uint32_t GetFirstExtent(uint32_t whole, uint32_t largest, uint32_t smallest, uint32_t step) {
  const uint32_t half = std::min(whole / 2, largest);
  const bool isHalfWorthTrying = half > step;
  return std::max(isHalfWorthTrying ? RoundUp(half, step) : largest, smallest);
}

// Returns the sizes that the search should try along one axis, from `from` to `to`. They shrink if
// `from` is larger than `to`.
TileAxis MakeAxis(uint32_t from, uint32_t to, uint32_t step, const AxisLimits& limits) {
  const uint32_t first = FitSize(from, limits), last = FitSize(to, limits);
  return {.start = first,
          .last = last,
          .step = std::lcm(step, limits.alignment),
          .isGrowing = first <= last};
}

}  // namespace

TileCandidateSpace::TileCandidateSpace(const TileContext& context, ConvWeightMode weightMode,
                                       const TileSize& smallest, const TileSize& largest)
    : last_(context.steps.back()),
      canBeCut_(GetTilingFlags(context, weightMode)),
      smallest_(smallest),
      largest_(largest),
      alignment_(GetAlignment(context, weightMode)) {}

// Adds tile sizes that the search should try, from `from` to `to`. Along each axis, the sizes
// after the first one are normally multiples of `increments`.
void TileCandidateSpace::AddBox(const TileSize& from, const TileSize& to,
                                const TileSize& increments) {
  const TileSize& whole = last_.output;
  const TileAxis widths =
      MakeAxis(from.w, to.w, increments.w, {smallest_.w, whole.w, alignment_.w, canBeCut_.w});
  const TileAxis heights =
      MakeAxis(from.h, to.h, increments.h, {smallest_.h, whole.h, alignment_.h, canBeCut_.h});
  const TileAxis channels =
      MakeAxis(from.c, to.c, increments.c, {smallest_.c, whole.c, alignment_.c, canBeCut_.c});
  boxes.emplace_back(widths, heights, channels);
}

void TileCandidateSpace::AddFullOutputBox() { AddBox(last_.output, last_.output); }

// Adds a box, which is a range of tile sizes, for a fully connected layer. It only has one size:
// the single pixel of the output, with as many channels as the engine computes at once.
void TileCandidateSpace::AddFCBox() {
  constexpr uint32_t kMaxResults = 512;  // that the engine computes at once, for the whole batch
  const uint32_t channels = std::max(kMaxResults / last_.batch, 1u);
  const TileAxis onePixel, allChannels = {channels, channels, 1, /*isGrowing=*/true};
  boxes.emplace_back(onePixel, onePixel, allChannels);
}

// Returns the tile size with which the search should begin if it goes from larger tiles to smaller
// ones.
TileSize TileCandidateSpace::GetShrinkStart(const TileSize& increments) const {
  const TileSize& whole = last_.output;
  return {GetFirstExtent(whole.w, largest_.w, smallest_.w, increments.w),
          GetFirstExtent(whole.h, largest_.h, smallest_.h, increments.h), largest_.c};
}

void TileCandidateSpace::AddHeightShrinkBox(const TileSize& increments) {
  const uint32_t minHeight = std::min(largest_.h, RoundUp(smallest_.h, increments.h));
  AddBox({largest_.w, std::max(GetShrinkStart(increments).h, minHeight), largest_.c},
         {largest_.w, minHeight, largest_.c}, increments);
}

void TileCandidateSpace::AddWidthHeightShrinkBox(const TileSize& increments) {
  AddBox(GetShrinkStart(increments), {smallest_.w, smallest_.h, largest_.c}, increments);
}

void TileCandidateSpace::AddAllShrinkBox(const TileSize& increments) {
  AddBox(GetShrinkStart(increments), smallest_, increments);
}

void TileCandidateSpace::AddWidthShrinkBox(const TileSize& increments) {
  const uint32_t minWidth = RoundUp(smallest_.w, increments.w);
  AddBox({std::max(GetShrinkStart(increments).w, minWidth), largest_.h, largest_.c},
         {minWidth, largest_.h, largest_.c}, increments);
}

// Adds tile sizes that differ only in their number of channels. The search begins with few
// channels, and normally goes up to about half of `largest_.c`.
void TileCandidateSpace::AddChannelGrowBox(const TileSize& increments) {
  const uint32_t half = largest_.c / 2;
  const uint32_t end = half > increments.c ? RoundUp(half, increments.c) : largest_.c;
  const uint32_t minChannels = RoundUp(smallest_.c, increments.c);
  AddBox({largest_.w, largest_.h, minChannels},
         {largest_.w, largest_.h, std::max(end, minChannels)}, increments);
}

// Adds boxes, which are ranges of tile sizes, for the search to try one after the other. In each
// box, the search takes the first tile that fits. The boxes begin with large tiles, except for that
// of AddChannelGrowBox, which begins with few channels.
void TileCandidateSpace::AddShrinkBoxes(const TileSize& increments) {
  if (IsConvolution(last_.kind) && !IsConv3D(last_.kind)) {
    AddWidthHeightShrinkBox(increments);
    AddHeightShrinkBox(increments);
    AddWidthShrinkBox(increments);
    AddChannelGrowBox(increments);
  }
  AddAllShrinkBox(increments);
}

}  // namespace quiren::zuna::V3_0
