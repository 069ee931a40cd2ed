#pragma once

#include <array>
#include <vector>

#include "proprietary/backends/zuna/Tiles.h"
#include "qir/Parameters.h"

namespace quiren::zuna::V1_X::tile {

// The engines work through a tile in blocks of one shape.
struct Block {
  // Ids of all commands but depthwise and fully connected ones.
  enum Id : uint8_t {
    W8H4C16,
    W8H2C32,
    W4H4C32,
    W8H1C64,
    W4H2C64,
    W2H4C64,
    W4H1C128,
    W2H2C128,
    W1H4C128,
    W16H8C4,
    W32H16C1
  };

  bool IsWide() const { return w >= 16; }  // W16H8C4 or W32H16C1

  uint8_t id = 0;
  uint32_t w = 0, h = 0, c = 0;

  bool operator==(const Block&) const = default;
};

// Where each engine of a command reads and writes in the share buffer: banks of 4 KB.
struct ShrBufConfig {
  struct Banks {
    uint8_t first = 0, last = 0;
    bool operator==(const Banks&) const = default;
  };
  Banks convolutionLoad;  // into the convolution buffer, for the next command
  Banks convolution;
  Banks store;
  Banks load;
  Banks functionInput, functionResult;
  Banks poolInput, poolResult;  // or those of a resize
  Banks swapInput, swapResult;
  bool singleBuffered = false;
  bool inPlace = false;  // the function works where the convolution writes

  bool operator==(const ShrBufConfig&) const = default;
};

// How a command is cut into tiles, and what lies where on the chip while it runs.
//
// A tile of the output needs a tile of what is computed before the pool or the rearrangement, and
// that one a tile of the input. Steps lead from one tile to the next. Edges say how far the outer
// tiles reach beyond the tensor; they wrap below 0, which no rule lets through.
struct TileEncodeConfig {
  // For each class of tiles; bit 0 of the class: last in X, bit 1: in Y, bit 2: in C.
  std::array<Block, 8> blocks;
  TileSize iTile, cTile, oTile;
  TileSize iStep, cStep, oStep;
  NNPadding iModifier, cModifier, oModifier;
  TileSize tileCount;

  // Of transposed convolutions, in the input with its zeros: what a tile reads, and how many zeros
  // lie between its edges and the first and last real values.
  TileSize window, windowStep;
  NNPadding windowGaps;

  NNPadding convPadding, poolPadding;  // as far as windows reach into it
  NNSize blockFactor = {1, 1};         // the stride, enlarged by the block shape
  double scaleX = 0, scaleY = 0;       // source columns and rows for each of a resize's result

  // Convolution buffer: bytes for both inputs and both filters together, and their first pages.
  uint32_t inputBytes = 0, filterBytes = 0;
  uint16_t inputPage = 0, inputPage2 = 0;
  uint16_t filterPage = 0, filterPage2 = 0;
  uint16_t filterRows = 0;  // of 256 bytes, for the filter of a tile
  uint32_t packMark = 128;
  uint8_t packWidth = 0;     // the widest block
  uint8_t packChannels = 0;  // the deepest one: 128, 64, 32, 16 as 0 to 3

  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
  TileWalkMode tileWalkMode = TileWalkMode::Unset;
  uint8_t actWorkMode = 0;
  uint8_t wgtWorkMode = 0;

  ShrBufConfig shrBufConfig;
  std::array<uint32_t, 6> constantPlaces = {};  // in the configuration buffer

  bool operator==(const TileEncodeConfig&) const = default;
};

// What the search found for a command. Which tiling is the best depends on where its input and its
// output lie, and that is settled later.
struct TilingResult {
  const TileEncodeConfig& current() const { return candidates[indices[selector]]; }
  TileEncodeConfig& current() { return candidates[indices[selector]]; }
  bool operator==(const TilingResult&) const = default;

  std::vector<TileEncodeConfig> candidates;
  std::array<uint32_t, 4> indices = {};  // by 2 x input on chip + output on chip
  uint8_t selector = 0;
};

}  // namespace quiren::zuna::V1_X::tile
