#include "proprietary/backends/zuna/Tiles.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

// Returns `value`, rounded up to a multiple of `multiple`. Like all extents here, the result has 32
// bits, while AlignTo returns 64.
uint32_t RoundUp(uint32_t value, uint32_t multiple) { return AlignTo(value, multiple); }

// Returns the largest height below `tile.h` with which `mayFit` accepts the tile. Only tries
// multiples of `step`. The caller knows that `mayFit` accepts `minHeight`, which is one of them.
uint32_t FindLargestHeight(TileSize tile, uint32_t minHeight, uint32_t step,
                           llvm::function_ref<bool(const TileSize&)> mayFit) {
  // A binary search, which counts heights in steps.
  uint32_t fitting = minHeight / step, tooLarge = RoundUp(tile.h, step) / step;
  while (fitting + 1 < tooLarge) {
    const uint32_t middle = (fitting + tooLarge) / 2;
    tile.h = middle * step;
    (mayFit(tile) ? fitting : tooLarge) = middle;
  }
  return fitting * step;
}

}  // namespace

// Returns the size to try after `size`, or 0 if there is none. All sizes after the first one are
// multiples of `step`.
uint32_t TileAxis::GetNext(uint32_t size) const {
  if (size == 0) return 0;
  if (isGrowing) {
    const uint32_t nextMultiple = (size / step + 1) * step;
    return nextMultiple <= last ? nextMultiple : 0;
  }
  const uint32_t previousMultiple = (size - 1) / step * step;
  return previousMultiple >= last ? previousMultiple : 0;
}

uint32_t TileAxis::GetSmallest() const {
  return isGrowing ? start : std::min(start, RoundUp(last, step));
}

void TileGenerator::Step() {
  tile_.h = h_.GetNext(tile_.h);
  RestartFinishedAxes();
}

void TileGenerator::Step(const TileVerdict& verdict) {
  if (!verdict.failsW && !verdict.failsH && !verdict.failsC) return Step();
  if (verdict.failsW) tile_.w = w_.GetNext(tile_.w);
  if (verdict.failsH) tile_.h = h_.GetNext(tile_.h);
  if (verdict.failsC) tile_.c = c_.GetNext(tile_.c);
  if (tile_.c != 0) RestartFinishedAxes();
}

// Goes on to the next width without trying the remaining heights of this one. If the sizes grow,
// the height of the whole feature map is still tried with the last width, since the whole map can
// fit where smaller tiles don't.
void TileGenerator::StepToNextWidth() {
  const bool isWholeMapLeft = h_.isGrowing && tile_.w == w_.last && tile_.h < h_.last;
  if (isWholeMapLeft) {
    tile_.h = h_.last;
    return;
  }
  BeginNextWidth();
}

// Goes on from a tile that needs too much memory, and can skip many others that `mayFit` rejects.
// `mayFit` can be a rough test: a tile that it accepts may still need too much.
void TileGenerator::StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit) {
  if (h_.isGrowing && w_.isGrowing) {
    StepToFitGrowing(mayFit);
  } else {
    StepToFitShrinking(mayFit);
  }
}

// Goes on from a tile that needs too much memory, in a search from small tiles to large ones.
// If `mayFit` rejects a tile, larger ones need too much memory as well, so this skips many of them.
// It doesn't skip the whole feature map, which can fit where smaller tiles don't.
void TileGenerator::StepToFitGrowing(llvm::function_ref<bool(const TileSize&)> mayFit) {
  // The present tile needs too much memory. Larger tiles can only be skipped if `mayFit` rejects
  // this one, too. But `mayFit` is a rough test: if it accepts the tile, just try the next one.
  if (mayFit(tile_)) {
    Step();
    return;
  }

  // If even the lowest tile of this width is too large, all wider tiles are, too, except perhaps
  // the whole feature map. So try that next.
  const bool isFirstHeight = tile_.h == h_.start, isLastWidth = tile_.w == w_.last;
  if (isFirstHeight && !isLastWidth) {
    tile_ = {w_.last, h_.last, tile_.c};
    return;
  }
  StepToNextWidth();  // skips higher tiles of this width, but not the whole feature map
}

// Goes on from a tile that needs too much memory, in a search from large tiles to small ones. Goes
// on to a lower tile if `mayFit` accepts one, and otherwise to another width or number of channels.
// Skips many tiles that `mayFit` rejects, since these certainly need too much memory.
void TileGenerator::StepToFitShrinking(llvm::function_ref<bool(const TileSize&)> mayFit) {
  const uint32_t minHeight = h_.GetSmallest(), minWidth = w_.GetSmallest();

  // Go on with the highest tile that has this width, is lower than the present one, and is accepted
  // by `mayFit`. There is none if `mayFit` rejects the lowest tile.
  const TileSize lowest{tile_.w, minHeight, tile_.c};
  if (minHeight < tile_.h && mayFit(lowest)) {
    tile_.h = FindLargestHeight(tile_, minHeight, h_.step, mayFit);
    return;
  }

  // If `mayFit` rejects even the narrowest and lowest tile, no other width helps.
  const TileSize smallest{minWidth, minHeight, tile_.c};
  const bool hasNarrowerTiles = minWidth < tile_.w;
  if (hasNarrowerTiles && !mayFit(smallest)) {
    BeginNextChannelCount();
    return;
  }
  BeginNextWidth();  // or the next number of channels, if this was the last width
}

void TileGenerator::BeginNextWidth() {
  tile_.h = 0;  // as if all heights had been tried
  RestartFinishedAxes();
}
void TileGenerator::BeginNextChannelCount() {
  tile_.w = tile_.h = 0;  // as if all widths and heights had been tried
  RestartFinishedAxes();
}

// A height or width of 0 means that all sizes along this axis have been tried. Begins again with
// the first one, and goes on to the next width, or to the next number of channels.
void TileGenerator::RestartFinishedAxes() {
  if (tile_.h == 0) {
    tile_.h = h_.start;
    tile_.w = w_.GetNext(tile_.w);
  }
  if (tile_.w == 0) {
    tile_.w = w_.start;
    tile_.c = c_.GetNext(tile_.c);
  }
}

}  // namespace quiren::zuna
