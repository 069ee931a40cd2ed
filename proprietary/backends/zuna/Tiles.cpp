#include "proprietary/backends/zuna/Tiles.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

// Extents have 32 bits here, where AlignTo returns more.
uint32_t RoundUp(uint32_t value, uint32_t multiple) { return AlignTo(value, multiple); }

}  // namespace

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

void TileGenerator::SkipHeights() {
  const bool isWholeMapLeft = h_.isGrowing && tile_.w == w_.last && tile_.h < h_.last;
  if (isWholeMapLeft) {
    tile_.h = h_.last;
    return;
  }
  tile_.h = 0;
  Carry();
}

void TileGenerator::StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit) {
  if (h_.isGrowing && w_.isGrowing) {
    if (mayFit(tile_)) return Step();
    if (tile_.h != h_.start || tile_.w == w_.last) return SkipHeights();
    // Not even the first height fits this width, so no wider tile does, except for the whole map.
    tile_ = {w_.last, h_.last, tile_.c};
    return;
  }

  const uint32_t minHeight = h_.GetSmallest(), minWidth = w_.GetSmallest();
  if (minHeight < tile_.h && mayFit({tile_.w, minHeight, tile_.c})) {
    // Find the largest height that fits by a binary search over the multiples of the step.
    uint32_t fitting = minHeight / h_.step, tooLarge = (tile_.h - 1) / h_.step + 1;
    while (fitting + 1 < tooLarge) {
      const uint32_t middle = (fitting + tooLarge) / 2;
      (mayFit({tile_.w, middle * h_.step, tile_.c}) ? fitting : tooLarge) = middle;
    }
    tile_.h = fitting * h_.step;
    return;
  }

  // No height fits this width. If none fits the smallest width either, the channels must change.
  tile_.h = 0;
  if (minWidth < tile_.w && !mayFit({minWidth, minHeight, tile_.c})) tile_.w = 0;
  Carry();
}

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
