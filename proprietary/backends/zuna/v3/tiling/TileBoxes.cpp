#include "proprietary/backends/zuna/v3/tiling/TileBoxes.h"

#include <algorithm>
#include <numeric>

#include "common/Arithmetic.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;

uint32_t RoundUp(uint32_t value, uint32_t multiple) { return AlignTo(value, multiple); }

// Returns the width, the height and the number of channels of which the sizes of tiles must be
// multiples. They depend on what the engines compute at once.
TileSize GetAlignment(const TileContext& context, ConvWeightMode mode, const TilingFlags& flags) {
  const TileCtx& last = context.steps.back();
  const uint32_t channels = last.output.c;
  TileSize alignment = {1, 1, 16};
  const bool hasTranspose =
      llvm::any_of(context.steps, [](const TileCtx& step) { return step.kind == Kind::Transpose; });
  if (hasTranspose) alignment.w = 16;
  if (IsDepthwise(last.kind)) alignment.c = channels;
  if (last.kind == Kind::GlobalPool) alignment.c = 16 / last.elementSize;

  // For most convolutions, they also depend on the weight mode.
  const bool hasWeightMode = last.kind == Kind::Conv || last.kind == Kind::DilatedConv ||
                             last.kind == Kind::TransposedConv;
  if (!hasWeightMode) return alignment;
  // The engine computes several pixels at once in the modes WgtOC4 and WgtOC8, and more channels at
  // once in Wgt2OC and Wgt4OC.
  if (mode == ConvWeightMode::WgtOC4 && channels <= 4) {
    alignment = {16, 8, 4};
  } else if (mode == ConvWeightMode::WgtOC8 && channels % 16 == 8) {
    alignment = {16, 4, 8};
  } else if (flags.c && mode == ConvWeightMode::Wgt2OC) {
    alignment.c = 32;
  } else if (flags.c && mode == ConvWeightMode::Wgt4OC) {
    alignment.c = 64;
  }

  // The tiles of a transposed convolution consist of whole strides.
  if (last.kind == Kind::TransposedConv) {
    alignment.w = std::lcm(alignment.w, last.stride.width);
    alignment.h = std::lcm(alignment.h, last.stride.height);
  }
  return alignment;
}

}  // namespace

TileCandidateSpace::TileCandidateSpace(const TileContext& context, ConvWeightMode weightMode,
                                       const TileSize& smallest, const TileSize& largest)
    : last_(context.steps.back()),
      flags_(GetTilingFlags(context, weightMode)),
      smallest_(smallest),
      largest_(largest),
      alignment_(GetAlignment(context, weightMode, flags_)) {}

// Adds a box to the tile sizes that the search tries. A box is a range of sizes, here from `from`
// to `to`. Along each axis, sizes change by multiples of `steps`.
void TileCandidateSpace::AddBox(const TileSize& from, const TileSize& to, const TileSize& steps) {
  // Returns the sizes of the box along one axis. If the output can't be cut along this axis, its
  // whole extent is the only one.
  const auto makeAxis = [&](uint32_t TileSize::* axis, bool canBeCut) {
    const uint32_t whole = last_.output.*axis, unit = alignment_.*axis;

    // Rounds a size up to whole units of what the engines compute at once, and keeps it between the
    // smallest tile and the whole output.
    const auto limit = [&](uint32_t size) {
      return canBeCut ? std::min(whole, std::max(RoundUp(size, unit), smallest_.*axis)) : whole;
    };

    const uint32_t start = limit(from.*axis), last = limit(to.*axis);
    return TileAxis{start, last, std::lcm(steps.*axis, unit), /*isGrowing=*/start <= last};
  };
  boxes.emplace_back(makeAxis(&TileSize::w, flags_.w), makeAxis(&TileSize::h, flags_.h),
                     makeAxis(&TileSize::c, flags_.c));
}

void TileCandidateSpace::AddFullOutputBox() { AddBox(last_.output, last_.output); }

// Adds a box for a fully connected layer, whose output has a single pixel. The box has a single
// size, with as many channels as the engine computes at once.
void TileCandidateSpace::AddFCBox() {
  constexpr uint32_t kMaxResults = 512;  // that the engine computes at once, for the whole batch
  const uint32_t channels = std::max(kMaxResults / last_.batch, 1u);
  const TileAxis onePixel, allChannels = {channels, channels, 1, /*isGrowing=*/true};
  boxes.emplace_back(onePixel, onePixel, allChannels);
}

// Returns the first size to try in a box in which tiles get smaller. Its width and height are
// normally half of the output's: larger tiles would cut the output into just as many parts, but
// less even ones.
TileSize TileCandidateSpace::GetShrinkStart(const TileSize& steps) const {
  const auto get = [&](uint32_t TileSize::* axis) {
    const uint32_t half = std::min(last_.output.*axis / 2, largest_.*axis), step = steps.*axis;
    const bool isHalfWorthTrying = half > step;
    return std::max(isHalfWorthTrying ? RoundUp(half, step) : largest_.*axis, smallest_.*axis);
  };
  return {get(&TileSize::w), get(&TileSize::h), largest_.c};
}

void TileCandidateSpace::AddHeightShrinkBox(const TileSize& steps) {
  const uint32_t minHeight = std::min(largest_.h, RoundUp(smallest_.h, steps.h));
  AddBox({largest_.w, std::max(GetShrinkStart(steps).h, minHeight), largest_.c},
         {largest_.w, minHeight, largest_.c}, steps);
}

void TileCandidateSpace::AddWidthHeightShrinkBox(const TileSize& steps) {
  AddBox(GetShrinkStart(steps), {smallest_.w, smallest_.h, largest_.c}, steps);
}

void TileCandidateSpace::AddAllShrinkBox(const TileSize& steps) {
  AddBox(GetShrinkStart(steps), smallest_, steps);
}

// Adds boxes, which are ranges of tile sizes, for the search to try one after the other. In each
// box, the search takes the first tile that fits, so all boxes but one begin with large tiles.
void TileCandidateSpace::AddShrinkBoxes(const TileSize& steps) {
  if (IsConvolution(last_.kind) && !IsConv3D(last_.kind)) {
    // Try tiles that get smaller along both width and height, and then along only one of them.
    AddWidthHeightShrinkBox(steps);
    AddHeightShrinkBox(steps);

    const uint32_t minWidth = RoundUp(smallest_.w, steps.w);
    AddBox({std::max(GetShrinkStart(steps).w, minWidth), largest_.h, largest_.c},
           {minWidth, largest_.h, largest_.c}, steps);

    // In this box, only the number of channels changes, and it grows.
    const uint32_t minChannels = RoundUp(smallest_.c, steps.c), half = largest_.c / 2;
    const uint32_t maxChannels =
        std::max(steps.c < half ? RoundUp(half, steps.c) : largest_.c, minChannels);
    AddBox({largest_.w, largest_.h, minChannels}, {largest_.w, largest_.h, maxChannels}, steps);
  }
  AddAllShrinkBox(steps);
}

}  // namespace quiren::zuna::V3_0
