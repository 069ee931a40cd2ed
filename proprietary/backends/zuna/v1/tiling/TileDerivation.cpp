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
// axis. The scale is a little larger than the exact quotient where the engine would otherwise round
// down and miss the last pixel of the input. `boxExtent` is the fraction of the image that a crop
// takes. `output` is the extent that the command writes, `layerOutput` that of the layer's result.
double GetScale(TargetId::Kind target, const MemberInfo& resize, float boxExtent, uint32_t input,
                uint32_t output, uint32_t layerOutput) {
  const bool isCrop = resize.Is<qir::CropAndResizeLayer>();
  const bool keepsCorners = isCrop || resize.alignCorners;
  double scale = !keepsCorners      ? static_cast<double>(input) / layerOutput
                 : layerOutput == 1 ? 0
                                    : (input - 1.0) / (layerOutput - 1.0);
  if (isCrop) scale *= boxExtent;

  if (!keepsCorners && input == 1) return scale;
  if (scale == 0) return kEpsilon;
  if (scale == 1 && target == TargetId::ZUNA_1_5) return 1 + kEpsilon;

  // The steps of the whole result must lead to this position in the input.
  const uint32_t corner = keepsCorners ? 1 : 0;
  const float lastPosition =
      std::ceil((isCrop ? boxExtent : 1.0f) * static_cast<float>(input - corner));
  const uint32_t steps = output - corner;
  // A box can end between two pixels. Then it needn't reach the second.
  constexpr double kRounding = 0x1p-10;
  if (isCrop && scale * steps < lastPosition - kRounding) return scale + kEpsilon;
  if (steps != 0 && scale * steps < lastPosition) scale = lastPosition / static_cast<float>(steps);
  return scale * steps > lastPosition ? scale : scale + kEpsilon;
}

// What the first and the last tile along rows and columns read.
struct OuterTiles {
  // Returns how much less of the input these tiles read than the others, of size `inner`: they have
  // padding in its place.
  NNPadding GetModifier(const TileSize& inner) const {
    return {.top = inner.h - first.h + padding.top,
            .right = inner.w - last.w + padding.right,
            .bottom = inner.h - last.h + padding.bottom,
            .left = inner.w - first.w + padding.left};
  }

  TileSize first, last;  // with the padding
  NNPadding padding;     // as much of it as they read
};

// Calculates what the outer tiles read so that they can compute `tile`, which is smaller for them
// by `modifier`. `getWindow` returns what a tile of a given size reads, and `step` is the distance
// to the next tile in the input.
template <typename F>
OuterTiles GetOuterTiles(F&& getWindow, const TileSize& tile, const NNPadding& modifier,
                         const TileSize& counts, const TileSize& step, const NNPadding& padding,
                         uint32_t inputWidth, uint32_t inputHeight) {
  // A single tile along an axis is the first and the last.
  const TileSize end =
      getWindow({tile.w - (counts.w == 1 ? modifier.left : 0) - modifier.right,
                 tile.h - (counts.h == 1 ? modifier.top : 0) - modifier.bottom, tile.c});
  const auto getPaddingBehind = [](uint32_t endOfTile, uint32_t endOfInput) {
    return static_cast<uint32_t>(std::max(0, static_cast<int32_t>(endOfTile - endOfInput)));
  };
  return {
      .first = getWindow({tile.w - modifier.left, tile.h - modifier.top, tile.c}),
      .last = getWindow({tile.w - modifier.right, tile.h - modifier.bottom, tile.c}),
      .padding = {.top = padding.top,
                  .right =
                      getPaddingBehind(end.w + (counts.w - 1) * step.w, inputWidth + padding.left),
                  .bottom =
                      getPaddingBehind(end.h + (counts.h - 1) * step.h, inputHeight + padding.top),
                  .left = padding.left},
  };
}

bool IsEmpty(const TileSize& tile) { return tile == TileSize{}; }

}  // namespace

TileDerivation::TileDerivation(TargetId::Kind target, const TileLayerInfo& info) : info_(info) {
  for (const MemberInfo& member : info.members) {
    if (member.Is<qir::ConvolutionBase, qir::ResizeBase>()) {
      reader_ = &member;
    } else if (member.IsPool() || member.block != NNSize{}) {
      gatherer_ = &member;
    } else if (member.transposeCode != 0) {
      swapsRows_ = member.transposeCode & kSwapsRowsLast;
      swapsChannels_ = member.transposeCode & kSwapsChannels;
      swapsGathered_ = gatherer_ && swapsChannels_;
    }
  }
  if (reader_ && reader_->Is<qir::ResizeBase>()) {
    scaleX_ = GetScale(target, *reader_, reader_->boxWidth, info.input.w, info.output.w,
                       reader_->output.w);
    scaleY_ = GetScale(target, *reader_, reader_->boxHeight, info.input.h, info.output.h,
                       reader_->output.h);
  }
}

TileSize TileDerivation::GetWindow(const MemberInfo& member, const TileSize& tile) const {
  const NNSize &window = member.window, &stride = member.stride, &block = member.block;
  // The extent that a window covers in `count` positions.
  const auto slide = [](uint32_t windowExtent, uint32_t step, uint32_t count) {
    return windowExtent + (count - 1) * step;
  };

  if (member.IsPool()) {
    const uint32_t height = slide(window.height, stride.height, tile.h);
    return swapsGathered_ ? TileSize{slide(window.width, stride.width, tile.c), height, tile.w}
                          : TileSize{slide(window.width, stride.width, tile.w), height, tile.c};
  }
  const uint32_t channels = info_.input.c;
  if (member.Is<qir::DepthToSpaceLayer>()) {
    return {tile.w / block.width, tile.h / block.height, channels};
  }
  // Each row of a block has a command of its own, so that a tile has as many rows in the input.
  if (block != NNSize{}) return {tile.w * block.width, tile.h, channels};
  // The stride of a dilated convolution is always 1.
  if (member.dilation != NNSize{1, 1}) {
    return {slide(tile.w, member.dilation.width, window.width),
            slide(tile.h, member.dilation.height, window.height), channels};
  }
  return {slide(window.width, stride.width, tile.w), slide(window.height, stride.height, tile.h),
          channels};
}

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
    // The distance between the input positions of the first and the last pixel, and three more: the
    // input pixel at the last position, its neighbour for the interpolation, and one because the
    // first position can lie between two input pixels.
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

void TileDerivation::DeriveGathererInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *gatherer_;
  const TileSize oStep = config.oStep;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.cTile = getWindow(config.oTile);
  if (member.IsPool()) {
    config.cStep = {member.stride.width * oStep.w, member.stride.height * oStep.h, oStep.c};
    if (swapsGathered_) {
      config.cStep.w = member.stride.width * oStep.c;
      config.cStep.c = oStep.w;
    }
  } else if (member.Is<qir::DepthToSpaceLayer>()) {
    config.cStep = {oStep.w / member.block.width, oStep.h / member.block.height, 0};
  } else {
    // The engine only rearranges square blocks, so their height is also their width.
    config.cStep = {member.block.height * oStep.w, oStep.h, 0};
  }
  const OuterTiles outer =
      GetOuterTiles(getWindow, config.oTile, config.oModifier, config.tileCount, config.cStep,
                    member.padding, member.input.w, member.input.h);
  config.cModifier = outer.GetModifier(config.cTile);
  if (member.IsPool()) config.poolPadding = outer.padding;
}

void TileDerivation::DeriveConvolutionInput(TileEncodeConfig& config) const {
  const MemberInfo& member = *reader_;
  const auto getWindow = [&](const TileSize& tile) { return GetWindow(member, tile); };
  config.iTile = getWindow(config.cTile);
  config.iStep = {member.stride.width * config.cStep.w, member.stride.height * config.cStep.h,
                  config.cStep.c};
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

  // The gaps are those of the second tile, which stands for all between the first and the last.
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
