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

// Goes on to the next width, and skips the remaining heights of this one. There is one exception:
// if the heights grow and this is the last width, goes on to the last height. This tile is the
// whole feature map, which can be valid even if smaller tiles of this width aren't. For example,
// some pools need tiles with all rows and columns.
void TileGenerator::StepToNextWidth() {
  const bool isWholeMapLeft = h_.isGrowing && tile_.w == w_.last && tile_.h < h_.last;
  if (isWholeMapLeft) {
    tile_.h = h_.last;
    return;
  }
  BeginNextWidth();
}

// Call this if the current tile needs too much memory. Goes on to another tile, and can skip many
// that `mayFit` rejects. `mayFit` can be a rough test: a tile that it accepts may still need too
// much memory.
void TileGenerator::StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit) {
  if (h_.isGrowing && w_.isGrowing) {
    StepToFitGrowing(mayFit);
  } else {
    StepToFitShrinking(mayFit);
  }
}

// Goes on from a tile that needs too much memory, in a search from small tiles to large ones. If
// `mayFit` rejects the tile, skips many larger ones, but not the one with the largest width and
// height. That tile can be the whole feature map, which can fit even if smaller tiles don't:
// smaller tiles can need memory for the input of two tiles at a time, the current and the next one.
void TileGenerator::StepToFitGrowing(llvm::function_ref<bool(const TileSize&)> mayFit) {
  // The caller has found that this tile needs too much memory. But `mayFit` can be a rough test,
  // and accept the tile all the same. Then `mayFit` can't tell which tiles to skip, so just try the
  // next one.
  if (mayFit(tile_)) {
    Step();
    return;
  }

  // A tile with the next width can still fit if it has fewer rows than this one.
  const bool isLowest = tile_.h == h_.start, isWidest = tile_.w == w_.last;
  if (!isLowest && !isWidest) {
    BeginNextWidth();
    return;
  }

  // The next tiles have as many channels as this one, and are higher or wider. Skip them, except
  // for the tile with the largest height and width, which can be the whole feature map.
  const bool isLast = isWidest && tile_.h >= h_.last;
  if (isLast) {
    BeginNextChannelCount();
  } else {
    tile_ = {w_.last, h_.last, tile_.c};
  }
}

// Goes on from a tile that needs too much memory, in a search from large tiles to small ones. First
// looks for a tile with fewer rows, then for one with another width, and then for one with another
// number of channels. Skips many tiles that `mayFit` rejects.
void TileGenerator::StepToFitShrinking(llvm::function_ref<bool(const TileSize&)> mayFit) {
  const uint32_t minHeight = h_.GetSmallest(), minWidth = w_.GetSmallest();

  // If `mayFit` accepts a tile of this width with the smallest height, go on with the largest
  // accepted height below the present one.
  const bool hasLowerTiles = minHeight < tile_.h;
  if (hasLowerTiles && mayFit({tile_.w, minHeight, tile_.c})) {
    tile_.h = FindLargestHeight(tile_, minHeight, h_.step, mayFit);
    return;
  }

  // Otherwise, go on with the next width. But if `mayFit` rejects even the tile with the smallest
  // width and height, no width helps, so go on with the next number of channels.
  const bool hasNarrowerTiles = minWidth < tile_.w;
  if (hasNarrowerTiles && !mayFit({minWidth, minHeight, tile_.c})) {
    BeginNextChannelCount();
  } else {
    BeginNextWidth();
  }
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
