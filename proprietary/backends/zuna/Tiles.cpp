#include "proprietary/backends/zuna/Tiles.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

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
  if (h_.isGrowing && tile_.w == w_.last && tile_.h < h_.last) {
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
    tile_ = {w_.last, h_.last, tile_.c};
    return;
  }
  const uint32_t lowest = h_.GetSmallest(), narrowest = w_.GetSmallest();
  if (lowest < tile_.h && mayFit({tile_.w, lowest, tile_.c})) {
    // Heights in between are multiples of the step: halve the way to the first that is small
    // enough.
    uint32_t small = lowest / h_.step, large = (tile_.h - 1) / h_.step + 1;
    while (small + 1 < large) {
      const uint32_t middle = (small + large) / 2;
      (mayFit({tile_.w, middle * h_.step, tile_.c}) ? small : large) = middle;
    }
    tile_.h = small * h_.step;
    return;
  }
  tile_.h = 0;
  if (narrowest < tile_.w && !mayFit({narrowest, lowest, tile_.c})) tile_.w = 0;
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
