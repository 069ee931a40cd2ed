#include "proprietary/backends/zuna/v1/tiling/TileGenerator.h"

#include <algorithm>
#include <numeric>

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kMaxTileCount = 255;  // along each axis
constexpr uint32_t kReducedSize = 100;   // the largest extent when large tiles are left out

uint32_t RoundUp(uint32_t value, uint32_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

// Returns the smallest tile of which kMaxTileCount cover the extent.
uint32_t GetSmallestTile(uint32_t extent) { return (extent + kMaxTileCount - 1) / kMaxTileCount; }

}  // namespace

TileAxis TileGeneratorFactory::Side::Make(uint32_t start, uint32_t last, uint32_t step,
                                          bool isGrowing) const {
  const auto limit = [this](uint32_t size) {
    return std::clamp(RoundUp(size, alignment), min, max);
  };
  start = RoundUp(limit(start), unit);
  last = limit(last);
  if (isGrowing ? start > last : start < last) last = start;
  return {start, last, std::lcm(step, alignment), isGrowing};
}

// Finds out between which sizes the tile search has to look: along the width (w_), the height (h_)
// and the channels (c_). A tile is a part of the command's result that the accelerator computes at
// a time. `isFused` says that the command runs together with the one before it. If `mode` is below
// 3, the search should be fast, and leaves out many large tiles.
TileGeneratorFactory::TileGeneratorFactory(const TileLayerInfo& info, bool isFused, uint32_t mode)
    : isReduced_(mode < 3) {
  const TensorInfo& output = info.output;
  if (const MemberInfo* layer = info.Find<qir::FullyConnectedLayer>()) {
    // A tile is one block. It has 512 elements, for all elements of the batch together.
    const uint32_t batch = layer->output.n == qir::kDynamic ? 1 : layer->output.n;
    c_.min = c_.max = std::max(512 / batch, 1u);
    return;
  }

  // A tile can be as large as the whole result. How small it can be depends on the number of tiles,
  // which is limited.
  w_.max = output.w;
  w_.min = GetSmallestTile(output.w);
  h_.max = output.h;
  h_.min = GetSmallestTile(output.h);
  c_.min = c_.max = output.c;
  // Only some commands can cut their result along the channels.
  const bool cutsChannels = !isFused && !info.traits.isDepthwise && !info.traits.rearrangesBlocks;
  if (cutsChannels && output.c > 16) c_.min = RoundUp(GetSmallestTile(output.c), 16);

  // The tiles of a convolution have a multiple of 16 channels, unless they have all of them.
  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution) return;
  isConvolution_ = true;
  if (cutsChannels) c_.alignment = 16;
  // A transposed convolution inserts zeros between its pixels. The first size that is tried is a
  // multiple of the distance from one pixel to the next.
  w_.unit = convolution->inserted.width + 1;
  h_.unit = convolution->inserted.height + 1;
}

// Returns the size from which to search downwards if the largest tiles aren't worth trying: half of
// the extent, but at most kReducedSize if large tiles are left out. The size is rounded up to a
// multiple of `step`. If it is no more than a step, returns the whole extent.
uint32_t TileGeneratorFactory::GetReducedStart(const Side& side, uint32_t step) const {
  const uint32_t half = isReduced_ ? std::min(side.max / 2, kReducedSize) : side.max / 2;
  return half > step ? RoundUp(half, step) : side.max;
}

// Returns sizes from about half of the extent down, for an axis along which the result is to be
// cut.
TileAxis TileGeneratorFactory::ShrinkReduced(const Side& side, uint32_t step) const {
  const uint32_t last = RoundUp(side.min, step);
  return side.Make(std::max(GetReducedStart(side, step), last), last, step, /*isGrowing=*/false);
}

// Returns sizes from the whole extent down, or from GetReducedStart if large tiles are left out.
TileAxis TileGeneratorFactory::Shrink(const Side& side, uint32_t step) const {
  return side.Shrink(isReduced_ ? GetReducedStart(side, step) : side.max, step);
}

// Returns sizes from the smallest up to about half of the channels.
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
  TileGenerators generators = MakeShrinkAll(block);
  if (!isConvolution_) return generators;
  const TileAxis w = w_.Fix(w_.max), h = h_.Fix(h_.max), c = c_.Fix(c_.max);
  return {{w, ShrinkReduced(h_, block.h), c},
          {ShrinkReduced(w_, block.w), h, c},
          {w, h, GrowChannels(block.c)},
          {Shrink(w_, block.w), Shrink(h_, block.h), c},
          generators[0]};
}

TileGenerators TileGeneratorFactory::MakeForEnlarging() const {
  const TileAxis h = h_.Fix(h_.max);
  return {{ShrinkReduced(w_, 1), h, c_.Fix(c_.max)}, {w_.Fix(w_.max), h, GrowChannels(1)}};
}

}  // namespace quiren::zuna::V1_X::tile
