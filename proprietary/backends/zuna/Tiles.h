#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>

// A command computes its result tile by tile, and the accelerator computes each tile block by
// block. The tile search of each generation tries sizes of tiles until one fits the accelerator's
// buffers. These types say which sizes it tries, and in which order.

namespace quiren::zuna {

// The width, height and channels of a tile.
struct TileSize {
  uint32_t w = 0, h = 0, c = 0;

  bool operator==(const TileSize&) const = default;
};

// The order in which a tile's blocks are computed. The first letter is the axis of the innermost
// loop: CXY goes over channels (C), then columns (X), then rows (Y).
enum class BlkWalkerMode : uint8_t { CXY, XYC, XCY };
// The order in which a command's tiles are computed. The first letter stands for the innermost
// loop: X goes over the tiles of a row, Y over those of a column, C over the channels, and B over
// the batch.
enum class TileWalkMode : uint8_t { XYBC, YXBC, BCXY, BCYX, Unset };

// Whether a tile size can be used, and if not, which of its sides to change.
struct TileVerdict {
  bool isValid = true;
  // Whether the tile should get another width, height or number of channels. All three can be false
  // for an invalid tile, since some rules don't say which of them to change.
  bool failsW = false, failsH = false, failsC = false;

  TileVerdict& operator|=(const TileVerdict& other) {
    isValid &= other.isValid;
    failsW |= other.failsW;
    failsH |= other.failsH;
    failsC |= other.failsC;
    return *this;
  }
};

// The sizes to try for one side of a tile: first `start`, then the multiples of `step` up to `last`
// if `isGrowing`, else down to `last`.
struct TileAxis {
  // Returns the size to try after `size`, or 0 if there is none. The size after 0 is 0.
  uint32_t GetNext(uint32_t size) const;
  uint32_t GetSmallest() const;

  uint32_t start = 1, last = 1, step = 1;
  bool isGrowing = false;
};

// Goes through combinations of widths, heights and channels. When all heights have been tried, they
// begin again with the next width. When all widths have been tried, they begin again with the next
// number of channels.
class TileGenerator {
 public:
  TileGenerator(const TileAxis& w, const TileAxis& h, const TileAxis& c)
      : w_(w), h_(h), c_(c), tile_{w.start, h.start, c.start} {}

  bool isExhausted() const { return tile_.c == 0; }
  const TileSize& tile() const { return tile_; }

  void Step();
  // Goes on to the next width, height or number of channels, or several of them, as `verdict` says.
  // If `verdict` names none of the three, does the same as Step().
  void Step(const TileVerdict& verdict);
  // Goes on to the next width, and skips the remaining heights of this one. But in a search from
  // small tiles to large ones, never skips the whole feature map: some pools, for example, need
  // tiles with all rows and columns.
  void StepToNextWidth();
  // Call this if the current tile needs too much memory. Goes on to another tile, and skips many
  // that need too much memory as well. `mayFit` must return false only for such tiles. If it
  // rejects a tile, larger ones are skipped without a test, except for the whole feature map.
  void StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit);

 private:
  // The two cases of StepToFit. StepToFitGrowing is for a search in which both widths and heights
  // grow, and StepToFitShrinking for all other searches.
  void StepToFitGrowing(llvm::function_ref<bool(const TileSize&)> mayFit);
  void StepToFitShrinking(llvm::function_ref<bool(const TileSize&)> mayFit);

  // Go on to the first tile with the next width, or with the next number of channels. If there is
  // no further width, BeginNextWidth goes on to the next number of channels, too.
  void BeginNextWidth();
  void BeginNextChannelCount();

  // When all heights have been tried, begins again with the first height and the next width. When
  // all widths have been tried, begins again with the first width and the next number of channels.
  void RestartFinishedAxes();

  TileAxis w_, h_, c_;
  TileSize tile_;
};

}  // namespace quiren::zuna
