#include "proprietary/backends/zuna/Tiles.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

// Extents have 32 bits here, where AlignTo returns more.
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
    const uint32_t next = size % step == 0 ? size + step : RoundUp(size, step);
    return next <= last ? next : 0;
  }
  const uint32_t next = size % step == 0 ? size - step : size - size % step;
  return next >= last ? next : 0;
}

uint32_t TileAxis::GetSmallest() const {
  return isGrowing ? start : std::min(start, RoundUp(last, step));
}

void TileGenerator::Step() {
  tile_.h = h_.GetNext(tile_.h);
  Carry();
}

void TileGenerator::Step(const TileVerdict& verdict) {
  if (!verdict.failsW && !verdict.failsH && !verdict.failsC) return Step();
  if (verdict.failsW) tile_.w = w_.GetNext(tile_.w);
  if (verdict.failsH) tile_.h = h_.GetNext(tile_.h);
  if (verdict.failsC) tile_.c = c_.GetNext(tile_.c);
  if (tile_.c != 0) Carry();
}

// Goes on to the next width without trying the remaining heights of this one. If the sizes grow,
// the height of the whole feature map is still tried with the last width, since the whole map can
// fit where smaller tiles don't.
void TileGenerator::SkipHeights() {
  const bool isWholeMapLeft = h_.isGrowing && tile_.w == w_.last && tile_.h < h_.last;
  if (isWholeMapLeft) {
    tile_.h = h_.last;
    return;
  }
  tile_.h = 0;
  Carry();
}

// Goes on to another tile size, and skips many that can't fit the accelerator's memory. The search
// for tiles calls this when the current size needs too much. `mayFit` is a quick test. If it
// rejects a tile, it rejects all larger ones, too, except for the whole feature map.
void TileGenerator::StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit) {
  // If the sizes grow, and `mayFit` rejects this height, then it rejects all further ones, too.
  if (h_.isGrowing && w_.isGrowing) {
    if (mayFit(tile_)) return Step();  // the quick test can't tell which sizes to skip

    // Go on to the next width, or after the last one to the whole feature map.
    if (tile_.h != h_.start || tile_.w == w_.last) return SkipHeights();

    // Not even the first height fits this width, so no wider tile fits, either. Only the whole
    // feature map is left to try.
    tile_ = {w_.last, h_.last, tile_.c};
    return;
  }

  // If the sizes shrink, go on to the largest height that may fit this width.
  const uint32_t minHeight = h_.GetSmallest(), minWidth = w_.GetSmallest();
  if (minHeight < tile_.h && mayFit({tile_.w, minHeight, tile_.c})) {
    tile_.h = FindLargestHeight(tile_, minHeight, h_.step, mayFit);
    return;
  }

  // No height fits this width, so go on to the next width. If not even the smallest tile with these
  // channels fits, go on to the next number of channels. A size of 0 tells Carry that the axis has
  // run out of sizes.
  tile_.h = 0;
  if (minWidth < tile_.w && !mayFit({minWidth, minHeight, tile_.c})) tile_.w = 0;
  Carry();
}

// A height or width of 0 means that all sizes along this axis have been tried. Begins again with
// the first one, and goes on to the next width, or to the next number of channels.
void TileGenerator::Carry() {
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
