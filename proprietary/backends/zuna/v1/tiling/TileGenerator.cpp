#include "proprietary/backends/zuna/v1/tiling/TileGenerator.h"

#include <algorithm>
#include <numeric>

namespace quiren::zuna::V1_X::tile {
namespace {

constexpr uint32_t kMaxTileCount = 255;
constexpr uint32_t kReducedSize = 100;

uint32_t RoundUp(uint32_t value, uint32_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

uint32_t GetSmallest(uint32_t extent) { return (extent + kMaxTileCount - 1) / kMaxTileCount; }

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

TileGeneratorFactory::TileGeneratorFactory(const TileLayerInfo& info, bool isFused, uint32_t mode)
    : isReduced_(mode < 3) {
  const TensorInfo& output = info.output;
  if (const MemberInfo* layer = info.Find<qir::FullyConnectedLayer>()) {
    const uint32_t batch = layer->output.n == qir::kDynamic ? 1 : layer->output.n;
    c_.min = c_.max = std::max(512 / batch, 1u);
    return;
  }
  w_.max = output.w;
  w_.min = GetSmallest(output.w);
  h_.max = output.h;
  h_.min = GetSmallest(output.h);
  c_.min = c_.max = output.c;
  const bool cutsChannels = !isFused && !info.traits.isDepthwise && !info.traits.rearrangesBlocks;
  if (cutsChannels && output.c > 16) c_.min = RoundUp(GetSmallest(output.c), 16);

  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution) return;
  isConvolution_ = true;
  if (cutsChannels) c_.alignment = 16;
  w_.unit = convolution->inserted.width + 1;
  h_.unit = convolution->inserted.height + 1;
}

// Where a side begins that is going to be cut.
uint32_t TileGeneratorFactory::GetReduced(const Side& side, uint32_t step) const {
  const uint32_t half = isReduced_ ? std::min(side.max / 2, kReducedSize) : side.max / 2;
  return half > step ? RoundUp(half, step) : side.max;
}
TileAxis TileGeneratorFactory::ShrinkReduced(const Side& side, uint32_t step) const {
  const uint32_t last = RoundUp(side.min, step);
  return side.Make(std::max(GetReduced(side, step), last), last, step, /*isGrowing=*/false);
}
TileAxis TileGeneratorFactory::Shrink(const Side& side, uint32_t step) const {
  return side.Shrink(isReduced_ ? GetReduced(side, step) : side.max, step);
}

// Up to half of them, or to the smallest slice when that is more.
TileAxis TileGeneratorFactory::GrowChannels(uint32_t step) const {
  const uint32_t least = RoundUp(c_.min, step), half = c_.max / 2;
  return c_.Make(least, std::max(least, step < half ? RoundUp(half, step) : c_.max), step,
                 /*isGrowing=*/true);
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
