#pragma once

#include <array>
#include <optional>

#include "proprietary/backends/zuna/Tiles.h"
#include "qir/DataType.h"
#include "qir/Parameters.h"

// Which part of its input each tile of a layer's output reads.

namespace quiren::zuna::V3_0 {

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
  WholePool = 10,  // its result is one pixel, whatever its consumer reads
  Pool = 11,
  Transpose = 12,  // of columns and channels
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

// One of the layers that are computed together, tile by tile.
struct TileCtx {
  // Channels that a convolution reads, and how many others lie before them in the same 16 bytes.
  struct Channels {
    uint32_t count = 0, leading = 0;
  };

  // What goes through the convolution buffer.
  bool UsesConvolutionBuffer() const {
    return IsConvolution(kind) || kind == TileComputationKind::FullyConnected;
  }

  bool IsConcatenated() const { return parts[1].count != 0; }

  TileComputationKind kind = TileComputationKind::Unset;
  NNSize kernel = {1, 1};
  NNSize stride = {1, 1};
  NNSize dilation = {1, 1};
  NNPadding padding = {};
  NNPadding outputPadding = {};  // around the output, for the consumer
  TileSize output = {};          // the whole of it
  uint32_t elementSize = 1;      // Transpose: 16 bytes must be whole channels

  double scaleX = 1, scaleY = 1;  // Resize: input columns and rows for each of the output
  TileSize input = {};
  bool readsExactly = false;  // only what the scale asks for, no columns and rows to spare

  uint32_t batch = 1;
  // Of a convolution or a fully connected layer. A fused concatenation has two parts.
  qir::DataType inputType = qir::DataType::Invalid, filterType = qir::DataType::Invalid;
  std::array<Channels, 2> parts = {};
  uint32_t filterDepth = 1;
  bool hasComputedFilter = false;
  bool hasCompressedFilter = false;
  bool hasPrunedFilter = false;
  uint32_t filterBytes = 0;  // of the whole filter, as the engine reads it
  uint32_t filterRows = 0;   // of 16 bytes, for a group of outputs
};

// Input columns and rows that a tile takes over from the one before it.
struct RBHistoryType {
  uint16_t w = 0, h = 0;
  bool operator==(const RBHistoryType&) const = default;
};

// Tiles along each axis: the first one, and those behind it, which have one size and one step. An
// axis on which the next size is 0 has one tile.
struct TileSeries {
  TileSize first, next;
  TileSize secondStart, step;

  bool operator==(const TileSeries&) const = default;
};

struct TileCfg {
  struct Traffic {
    uint64_t total() const { return activations + weights; }
    bool operator==(const Traffic&) const = default;

    uint64_t activations = 0, weights = 0;  // bytes
  };

  bool operator==(const TileCfg&) const = default;
  // Whether there is a first tile, an order, and a number of tiles that commands can hold.
  bool IsComplete() const;

  TileSeries input, output;
  TileWalkMode mode = TileWalkMode::Unset;
  TileSize counts = {};
  RBHistoryType history = {};  // the next tiles of `input` lack these rows and columns
  // What is read from memory when tiles of one picture follow each other, and when those of the
  // channels do.
  Traffic picturesFirst = {}, channelsFirst = {};
};

// For outputs in tiles of these sizes; `firstChannels` and `nextChannels` are those of the input.
// Nothing when the layer can't be cut like that.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstChannels,
                                     uint32_t nextChannels, const RBHistoryType& history);

// The same in steps, for a layer whose consumer has its tiles already: what this one reads is what
// the layer must make.
TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer);
TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstChannels, uint32_t nextChannels,
                                const RBHistoryType& history);
bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output);
TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode);
// Whether the outer tiles read more than padding.
bool CoversPadding(const TileCfg& cfg, const TileCtx& context);

}  // namespace quiren::zuna::V3_0
