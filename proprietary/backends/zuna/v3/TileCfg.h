#pragma once

#include <array>
#include <optional>

#include "proprietary/backends/zuna/Tiles.h"
#include "qir/DataType.h"
#include "qir/Parameters.h"

// The accelerator computes a layer in tiles of its output. This file finds out which part of the
// input each of these tiles reads.

namespace quiren::zuna::V3_0 {

// How the output of a layer depends on its input.
enum class TileComputationKind : uint8_t {
  ElementWise = 0,
  Conv = 1,
  Depthwise = 2,
  DilatedConv = 3,
  DilatedDepthwise = 4,
  Conv3D = 5,
  DilatedConv3D = 6,
  ElementWiseOfTwo = 7,
  FullyConnected = 8,
  GlobalPool = 9,
  WholePool = 10,  // a global pool whose consumer applies the one pixel to a whole image
  Pool = 11,
  Transpose = 12,  // exchanges columns and channels
  TransposedConv = 14,
  Resize = 15,
  Unset = 17
};

constexpr bool IsConvolution(TileComputationKind kind) {
  return (kind >= TileComputationKind::Conv && kind <= TileComputationKind::DilatedConv3D) ||
         kind == TileComputationKind::TransposedConv;
}
constexpr bool IsDepthwise(TileComputationKind kind) {
  return kind == TileComputationKind::Depthwise || kind == TileComputationKind::DilatedDepthwise;
}
constexpr bool IsConv3D(TileComputationKind kind) {
  return kind == TileComputationKind::Conv3D || kind == TileComputationKind::DilatedConv3D;
}

// What a search for tiles must know of a layer. Several layers can be computed together, tile by
// tile. Then each of them is a step.
struct TileCtx {
  // Memory is read in pieces of 16 bytes. So a convolution that reads `count` channels of a tensor
  // may also get `leading` channels before them.
  struct Channels {
    uint32_t count = 0, leading = 0;
  };

  bool UsesConvolutionBuffer() const {
    return IsConvolution(kind) || kind == TileComputationKind::FullyConnected;
  }

  // Returns whether the input consists of two tensors, whose channels lie one behind the other.
  bool IsConcatenated() const { return parts[1].count != 0; }

  TileComputationKind kind = TileComputationKind::Unset;
  NNSize kernel = {1, 1};
  NNSize stride = {1, 1};
  NNSize dilation = {1, 1};
  NNPadding padding = {};
  NNPadding outputPadding = {};  // the padding that the next step puts around the output
  TileSize output = {};          // of the whole layer
  uint32_t elementSize = 1;      // in bytes

  // Only for resizes: input columns and rows for each column and row of the output.
  double scaleX = 1, scaleY = 1;
  TileSize input = {};
  bool readsExactly = false;  // only for resizes: tiles read no columns and rows to spare

  uint32_t batch = 1;
  // Only for convolutions and fully connected layers.
  qir::DataType inputType = qir::DataType::Invalid, filterType = qir::DataType::Invalid;
  std::array<Channels, 2> parts = {};  // the second one for an input of two tensors
  uint32_t filterDepth = 1;            // of a 3-D filter
  bool hasComputedFilter = false;      // the network computes the filter
  bool hasCompressedFilter = false;    // the filter lacks its most frequent value
  bool hasPrunedFilter = false;        // the filter lacks its zeros
  uint32_t filterBytes = 0;            // of the whole filter, as the engine reads it
  uint32_t filterRows = 0;             // rows of 16 bytes for the outputs that are computed at once
};

// The history of a tile: columns and rows of the input that it takes over from the tile before it.
struct RBHistoryType {
  uint16_t w = 0, h = 0;
  bool operator==(const RBHistoryType&) const = default;
};

// All tiles of a tensor. Along each axis, the first tile begins at 0 and the second one at
// `secondStart`. Each further tile begins by `step` behind the tile before it. The first tile has
// the size `first`, all others have the size `next`, which is 0 on an axis with a single tile. The
// last tile can reach beyond the end of the tensor.
struct TileSeries {
  TileSize first, next;
  TileSize secondStart, step;

  bool operator==(const TileSeries&) const = default;
};

// The tiles of a layer.
struct TileCfg {
  // Bytes that all tiles together read from memory.
  struct Traffic {
    uint64_t total() const { return activations + weights; }
    bool operator==(const Traffic&) const = default;

    uint64_t activations = 0, weights = 0;
  };

  bool operator==(const TileCfg&) const = default;
  // Returns whether there is a first tile, an order, and a number of tiles that commands can hold.
  bool IsComplete() const;

  TileSeries input, output;
  TileWalkMode mode = TileWalkMode::Unset;  // the order of the tiles
  TileSize counts = {};                     // tiles along each axis
  RBHistoryType history = {};               // `input.next` doesn't include these rows and columns
  // `picturesFirst` applies if tiles with the same channels follow each other. Then their weights
  // stay on the chip. `channelsFirst` applies if tiles at the same place of the image do. Then
  // their input stays.
  Traffic picturesFirst = {}, channelsFirst = {};
};

// Returns the tiles of a layer whose output is cut into tiles of the sizes `first` and `next`, or
// std::nullopt if the layer can't be cut like that. The first tile reads `firstChannels` channels
// of the input, and further tiles along the channels read `nextChannels`.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstChannels,
                                     uint32_t nextChannels, const RBHistoryType& history);

// Below are InitDerivationFromTileCfg and the parts of DeriveTileCfg. With these, the tiles of a
// layer can also be derived from those of its consumer, the next step.

// Returns the tiles of the output that the layer must make for the tiles of its consumer.
TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer);
// Returns the tiles of the input that the layer reads for these tiles of its output.
TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstChannels, uint32_t nextChannels,
                                const RBHistoryType& history);
// Returns whether the engine can make these tiles of the output from those of the input.
bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output);
// Returns a TileCfg with these tiles, and with their number for an output of the size `whole`.
TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode);
// Returns whether the tiles at the edges read more than padding.
bool CoversPadding(const TileCfg& cfg, const TileCtx& context);

}  // namespace quiren::zuna::V3_0
