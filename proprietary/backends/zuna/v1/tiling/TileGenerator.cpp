#include "proprietary/backends/zuna/v1/tiling/TileGenerator.h"

#include <algorithm>
#include <numeric>

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kMaxTileCount = 255;  // along each axis
constexpr uint32_t kReducedSize = 100;   // limits where a search begins if it skips large tiles
constexpr uint32_t kFullSearchMode = 3;  // the mode of TilingSettings that skips no large tiles

uint32_t RoundUp(uint32_t value, uint32_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

// Returns the smallest size of a tile with which no more than kMaxTileCount tiles cover the extent.
uint32_t GetSmallestTile(uint32_t extent) { return (extent + kMaxTileCount - 1) / kMaxTileCount; }

// Returns how many channels a tile of a fully connected layer has. It has 512 elements in total,
// for the whole batch.
uint32_t GetFullyConnectedChannels(const MemberInfo& layer) {
  constexpr uint32_t kTileElements = 512;
  const uint32_t batch = layer.output.n == qir::kDynamic ? 1 : layer.output.n;
  return std::max(kTileElements / batch, 1u);
}

}  // namespace

TileAxis TileGeneratorFactory::Side::Make(uint32_t start, uint32_t last, uint32_t step,
                                          bool isGrowing) const {
  const auto limit = [this](uint32_t size) {
    return std::clamp(RoundUp(size, alignment), min, max);
  };
  start = RoundUp(limit(start), firstSizeMultiple);
  last = limit(last);
  if (isGrowing ? start > last : start < last) last = start;
  return {start, last, std::lcm(step, alignment), isGrowing};
}

// Sets `c_`, the numbers of channels that a tile of the result can have.
void TileGeneratorFactory::SetChannels(const TileLayerInfo& info, bool isFused) {
  const uint32_t channels = info.output.c;
  c_.min = c_.max = channels;
  const bool needsAllChannels = isFused || info.traits.isDepthwise || info.traits.rearrangesBlocks;
  if (needsAllChannels) return;

  constexpr uint32_t kChannelUnit = 16;
  if (channels > kChannelUnit) c_.min = RoundUp(GetSmallestTile(channels), kChannelUnit);
  if (info.FindConvolution()) c_.alignment = kChannelUnit;
}

// Prepares a search for tiles of the command's result: sets which widths (w_), heights (h_) and
// numbers of channels (c_) a tile can have. In the modes 1 and 2, the search for good tiles skips
// many large ones, which makes it faster.
TileGeneratorFactory::TileGeneratorFactory(const TileLayerInfo& info, bool isFused, uint32_t mode)
    : skipsLargeTiles_(mode < kFullSearchMode) {
  if (const MemberInfo* layer = info.Find<qir::FullyConnectedLayer>()) {
    // The tiles of a fully connected layer only have one row and one column, so `w_` and `h_` keep
    // their default of 1.
    c_.min = c_.max = GetFullyConnectedChannels(*layer);
    return;
  }

  // Along each axis, there can be at most kMaxTileCount tiles, so they mustn't be too small.
  const TensorInfo& output = info.output;
  w_ = {.min = GetSmallestTile(output.w), .max = output.w};
  h_ = {.min = GetSmallestTile(output.h), .max = output.h};
  SetChannels(info, isFused);

  const MemberInfo* convolution = info.FindConvolution();
  isConvolution_ = convolution != nullptr;
  if (!isConvolution_) return;
  // A transposed convolution with a stride of 2, for example, needs tiles with an even width and
  // height, so the search begins with an even size. For other convolutions, this stride is 1.
  const NNSize stride = convolution->GetTransposedStride();
  w_.firstSizeMultiple = stride.width;
  h_.firstSizeMultiple = stride.height;
}

// Returns the size from which to search downwards if the search shouldn't begin with the whole
// extent. This is half of the extent, and with `skipsLargeTiles_` at most kReducedSize. The size is
// rounded up to a multiple of `step`. If it is no more than one `step`, returns the whole extent.
uint32_t TileGeneratorFactory::GetReducedStart(const Side& side, uint32_t step) const {
  const uint32_t half = skipsLargeTiles_ ? std::min(side.max / 2, kReducedSize) : side.max / 2;
  return half > step ? RoundUp(half, step) : side.max;
}

// Returns the sizes to try along an axis that should be cut into several tiles. The first size is
// that of GetReducedStart, normally about half of the extent or less. Then come smaller multiples
// of `step`, down to `side.min`.
TileAxis TileGeneratorFactory::ShrinkReduced(const Side& side, uint32_t step) const {
  const uint32_t last = RoundUp(side.min, step);
  return side.Make(std::max(GetReducedStart(side, step), last), last, step, /*isGrowing=*/false);
}

// Returns sizes from the whole extent down, or from GetReducedStart down if `skipsLargeTiles_`.
TileAxis TileGeneratorFactory::Shrink(const Side& side, uint32_t step) const {
  return side.Shrink(skipsLargeTiles_ ? GetReducedStart(side, step) : side.max, step);
}

// Returns sizes from the smallest up to about half of the channels, or up to all channels if half
// of them are no more than `step`.
TileAxis TileGeneratorFactory::GrowChannels(uint32_t step) const {
  const uint32_t first = RoundUp(c_.min, step), half = c_.max / 2;
  const uint32_t last = step < half ? RoundUp(half, step) : c_.max;
  return c_.Make(first, std::max(first, last), step, /*isGrowing=*/true);
}

TileGenerators TileGeneratorFactory::MakeGeneral() const {
  const TileAxis w = w_.Fix(w_.max), h = h_.Fix(h_.max), c = c_.Fix(c_.max);
  if (w_.min == w_.max && h_.min == h_.max && c_.min == c_.max) return {{w, h, c}};
  return {{w, h, c_.Fix(c_.min)},
          {w_.Fix(w_.min), h_.Fix(h_.min), c},
          {w_.Grow(), h_.Grow(), c_.Grow()}};
}

TileGenerators TileGeneratorFactory::MakeShrinkAll(const TileSize& block) const {
  return {{Shrink(w_, block.w), Shrink(h_, block.h), c_.Shrink(c_.max, block.c)}};
}

TileGenerators TileGeneratorFactory::MakeForFewChannels(const TileSize& block) const {
  const TileAxis w = w_.Fix(w_.max), c = c_.Fix(c_.max);
  return {{w, ShrinkReduced(h_, block.h), c},
          {Shrink(w_, block.w), Shrink(h_, block.h), c},
          MakeShrinkAll(block)[0]};
}

// Returns generators of tile sizes, for a search for good tiles. A convolution has several, each of
// which cuts the result along other axes. Other commands have a single one.
TileGenerators TileGeneratorFactory::MakeByKind(const TileSize& block) const {
  TileGenerators cutsAllAxes = MakeShrinkAll(block);
  if (!isConvolution_) return cutsAllAxes;
  const TileAxis fullWidth = w_.Fix(w_.max), fullHeight = h_.Fix(h_.max);
  const TileAxis allChannels = c_.Fix(c_.max);
  return {{fullWidth, ShrinkReduced(h_, block.h), allChannels},
          {ShrinkReduced(w_, block.w), fullHeight, allChannels},
          {fullWidth, fullHeight, GrowChannels(block.c)},
          {Shrink(w_, block.w), Shrink(h_, block.h), allChannels},
          cutsAllAxes[0]};
}

TileGenerators TileGeneratorFactory::MakeForEnlarging() const {
  const TileAxis h = h_.Fix(h_.max);
  return {{ShrinkReduced(w_, 1), h, c_.Fix(c_.max)}, {w_.Fix(w_.max), h, GrowChannels(1)}};
}

}  // namespace quiren::zuna::V1_X::tile
