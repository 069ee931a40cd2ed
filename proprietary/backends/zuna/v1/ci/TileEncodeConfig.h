#pragma once

#include <array>
#include <vector>

#include "proprietary/backends/zuna/Tiles.h"
#include "qir/Parameters.h"

namespace quiren::zuna::V1_X::tile {

// The shape of the blocks in which the engines work through a tile.
struct Block {
  // The ids of the blocks that most commands use. Fully connected layers, and depthwise
  // convolutions with one result for each input channel, use other blocks, whose ids also begin
  // with 0. BlockConfigs.cpp lists all blocks.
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

  // Whether this is W16H8C4 or W32H16C1, the blocks for up to 4 channels.
  bool IsWide() const { return w >= 16; }

  uint8_t id = 0;
  uint32_t w = 0, h = 0, c = 0;

  bool operator==(const Block&) const = default;
};

// The banks of the share buffer, of 4 KB each, that the engines of a command read and write.
struct ShrBufConfig {
  struct Banks {
    uint8_t first = 0, last = 0;
    bool operator==(const Banks&) const = default;
  };
  Banks convolutionLoad;  // what goes into the convolution buffer, for the next command
  Banks convolution;      // what the convolution writes
  Banks store;            // what goes to memory
  Banks load;             // what the loader writes
  Banks functionInput, functionResult;  // of element-wise layers
  Banks poolInput, poolResult;          // of a pool or a resize
  Banks swapInput, swapResult;          // of a transpose that moves the channels
  bool singleBuffered = false;          // there is no room for two results between two engines
  bool inPlace = false;                 // element-wise layers overwrite the convolution's result

  bool operator==(const ShrBufConfig&) const = default;
};

// How the tiles of a command share the convolution buffer: values of actWorkMode, for the input,
// and of wgtWorkMode, for the filter.
enum WorkMode : uint8_t {
  kNextTileBeside = 1,  // the next tile is loaded while the current one is computed
  // If `actWorkMode` has this value, the input isn't cut along rows or columns. If `wgtWorkMode`
  // has this value, the filter isn't cut along the output channels. Fully connected layers are an
  // exception: they always have this value for both.
  kLoadedOnce = 2,
  kAllFilters = 3,      // the filters of all tiles stay in the buffer
  kFilterReplaced = 4,  // a tile's filter overwrites the filter of the previous tile
  kInputReplaced = 5,   // a tile's input overwrites the input of the previous tile
};

// How a command is cut into tiles, and where their data lies in the buffers on the chip.
//
// A tile goes through three stages. Its extents in each of them are:
//
//   iTile   what is read of the command's input
//   cTile   what the convolution or the resize computes from that
//   oTile   what a pool, or a layer that rearranges blocks, then makes of it: a part of the result
//
// A stage that the command doesn't have changes nothing: without a pool, cTile is oTile.
struct TileEncodeConfig {
  // The blocks of each class of tiles. Only the last tiles along an axis differ from the others:
  // bit 0 of the index is set for the last ones along the width, bit 1 along the height, and bit 2
  // along the channels.
  std::array<Block, 8> blocks;
  TileSize iTile, cTile, oTile;
  TileSize iStep, cStep, oStep;  // from the start of one tile to the start of the next
  // How much smaller the tiles at each edge are than iTile, cTile or oTile, in rows or columns. For
  // example, `oModifier.bottom` is 2 if oTile has 8 rows, and the last tiles have only 6. If a
  // transpose exchanges columns and channels, oModifier.right counts channels. CheckTileRules
  // refuses negative numbers, which wrap around. For a resize, iStep and iModifier equal cStep and
  // cModifier.
  NNPadding iModifier, cModifier, oModifier;
  TileSize tileCount;

  // Only for transposed convolutions, which read their input with zeros inserted between its
  // values. `window` is the area that a tile reads, and `windowStep` the step to the next tile.
  // Both include the inserted zeros. `windowGaps` says how many zeros lie between the edges of a
  // tile and its first and last value.
  TileSize window, windowStep;
  NNPadding windowGaps;

  // The padding around the input of the convolution and of the pool. Rows and columns of padding
  // that no window reaches don't count.
  NNPadding convPadding, poolPadding;
  NNSize engineStride = {1, 1};   // of the convolution engine; larger for wide blocks
  double scaleX = 0, scaleY = 0;  // resize: input columns and rows for each one of the result

  // Where inputs and filters lie in the convolution buffer: bytes in total, and first pages.
  // `inputPage2` and `filterPage2` belong to the next tile or, if two commands are fused, to the
  // second command.
  uint32_t inputBytes = 0, filterBytes = 0;
  uint16_t inputPage = 0, inputPage2 = 0;
  uint16_t filterPage = 0, filterPage2 = 0;
  // A number whose meaning depends on the command. Rows are those of the convolution buffer, of 256
  // bytes each.
  //
  //   `wgtWorkMode` is kAllFilters   how many rows the filter of one tile takes
  //   fully connected layer          the index of the last row in the filter's pages
  //   any other command              0
  uint16_t filterRows = 0;
  uint32_t always128 = 128;  // the command field of this name
  // In which blocks the input of a convolution is packed. Normally, `packWidth` is the width of the
  // widest of `blocks`, and `packChannels` is a code for the channels of the deepest one: 0, 1, 2
  // and 3 stand for 128, 64, 32 and 16 channels. WritePacking has other values for wide blocks, and
  // for depthwise and fully connected layers.
  uint8_t packWidth = 0;
  uint8_t packChannels = 0;

  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;    // the order of the blocks in a tile
  TileWalkMode tileWalkMode = TileWalkMode::Unset;  // the order of the tiles
  uint8_t actWorkMode = 0;                          // a WorkMode
  uint8_t wgtWorkMode = 0;                          // a WorkMode

  ShrBufConfig shrBufConfig;
  // Where the constants for each channel lie in the configuration buffer, see ConstantPlaces.h.
  std::array<uint32_t, 6> constantPlaces = {};

  bool operator==(const TileEncodeConfig&) const = default;
};

// The tilings that the search found for a command. Which one is the best can depend on whether the
// command's input and output will lie in memory on the chip. Once this is known, the pass
// PostTiling chooses for commands that begin with a Conv2DLayer.
struct TilingResult {
  const TileEncodeConfig& current() const { return candidates[indices[selector]]; }
  TileEncodeConfig& current() { return candidates[indices[selector]]; }
  bool operator==(const TilingResult&) const = default;

  std::vector<TileEncodeConfig> candidates;
  std::array<uint32_t, 4> indices = {};  // the best candidate for each value of `selector`
  uint8_t selector = 0;  // by PostTiling: 2 if the input is on the chip, +1 if the output is
};

}  // namespace quiren::zuna::V1_X::tile
