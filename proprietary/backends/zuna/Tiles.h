#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>

// Tiles into which commands cut their results: how the searches of all generations walk over them.

namespace quiren::zuna {

struct TileSize {
  uint32_t w = 0, h = 0, c = 0;

  bool operator==(const TileSize&) const = default;
};

// In which order the blocks of a tile are walked, the innermost axis first.
enum class BlkWalkerMode : uint8_t { CXY, XYC, XCY };
// In which order the tiles of a command are, likewise; B is the batch.
enum class TileWalkMode : uint8_t { XYBC, YXBC, BCXY, BCYX, Unset };

// What is wrong with a tile.
struct TileVerdict {
  bool isValid = true;
  // Along which axes the tile should get another size. None may be at fault.
  bool failsW = false, failsH = false, failsC = false;

  TileVerdict& operator|=(const TileVerdict& other) {
    isValid &= other.isValid;
    failsW |= other.failsW;
    failsH |= other.failsH;
    failsC |= other.failsC;
    return *this;
  }
};

// Sizes along one side of a tile, from `start` to `last`, upwards or downwards. Those between are
// multiples of `step`.
struct TileAxis {
  // 0 when none is left, and behind that.
  uint32_t GetNext(uint32_t size) const;
  uint32_t GetSmallest() const;

  uint32_t start = 1, last = 1, step = 1;
  bool isGrowing = false;
};

// Walks over all tiles with sides on three axes: heights first, then widths, then channels.
class TileGenerator {
 public:
  TileGenerator(const TileAxis& w, const TileAxis& h, const TileAxis& c)
      : w_(w), h_(h), c_(c), tile_{w.start, h.start, c.start} {}

  bool isExhausted() const { return tile_.c == 0; }
  const TileSize& tile() const { return tile_; }

  void Step();
  // The next size along every axis at fault.
  void Step(const TileVerdict& verdict);
  // Leaves out the other heights of this width. The whole picture is an exception.
  void SkipHeights();
  // Leaves out sizes for which the answer is no. It must be no for all larger ones, too, but for
  // the whole picture.
  void StepToFit(llvm::function_ref<bool(const TileSize&)> mayFit);

 private:
  void Carry();

  TileAxis w_, h_, c_;
  TileSize tile_;
};

}  // namespace quiren::zuna
