#pragma once

#include <array>
#include <optional>

#include "proprietary/backends/zuna/Tiles.h"
#include "qir/DataType.h"
#include "qir/Parameters.h"

// ZUNA computes a layer in tiles, that is, one part of its output after another. The functions here
// find out which part of the input each tile reads.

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

// What the search for tiles must know about a layer. Several layers can be computed together, tile
// by tile. The search calls each of them a step.
struct TileCtx {
  // The channels that a convolution reads from a tensor. Memory is read in pieces of 16 bytes. If
  // the first of the `count` channels lies inside of such a piece, the convolution normally also
  // gets the `leading` channels before it.
  struct Channels {
    uint32_t count = 0, leading = 0;
  };

  // Returns whether the convolution engine computes the step. It reads its input and its filter
  // from the convolution buffer.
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
  uint32_t elementSize = 1;      // of the input, in bytes

  // Only for resizes: input columns and rows for each column and row of the output.
  double scaleX = 1, scaleY = 1;
  // The size of the layer's input, not of a tile. All kinds of layers have it. If a convolution
  // reads two concatenated tensors, one of them on the chip, `c` only counts the channels of that
  // one.
  TileSize input = {};
  // Only for resizes: whether each tile reads just the columns and rows that it needs. Otherwise
  // each tile reads as many as a tile of its size can need.
  bool readsExactly = false;

  uint32_t batch = 1;
  // The members from here on are only for convolutions and fully connected layers.
  qir::DataType inputType = qir::DataType::Invalid, filterType = qir::DataType::Invalid;
  std::array<Channels, 2> parts = {};  // the second one for an input of two tensors
  uint32_t filterDepth = 1;            // of a 3-D filter
  bool hasComputedFilter = false;      // the network computes the filter
  bool hasCompressedFilter = false;    // the filter lacks a value, normally the most frequent one
  // Whether compression leaves out the filter's zeros, even if another value is more frequent.
  bool hasPrunedFilter = false;
  uint32_t filterBytes = 0;  // of the whole filter, as the engine reads it
  // How many lines of 16 bytes are loaded at once from each part of the filter, see WeightSize.
  uint32_t filterRows = 0;
};

// The history of a tile: how many columns and rows of its input are kept from the previous tile,
// which needs them, too.
struct RBHistoryType {
  uint16_t w = 0, h = 0;
  bool operator==(const RBHistoryType&) const = default;
};

// The sizes and positions of all tiles of a tensor, along each axis. The last tile can reach beyond
// the end of the tensor. In `TileCfg::input`, the first tile includes the padding before the
// tensor, but positions don't count this padding.
struct TileSeries {
  TileSize first;        // the size of the first tile
  TileSize next;         // the size of each further tile, or 0 along an axis with a single tile
  TileSize secondStart;  // where the second tile begins
  TileSize step;         // the distance from the beginning of each further tile to the next one

  bool operator==(const TileSeries&) const = default;
};

// The tiles of a layer.
struct TileCfg {
  // The estimated bytes that all tiles together read from memory, or 0 for a 3-D convolution.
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
  TileSize counts = {};                     // tiles of the output along each axis
  RBHistoryType history = {};               // `input.next` doesn't include these rows and columns
  // The traffic depends on the order of the tiles. `imageFirstTraffic` applies if tiles with the
  // same output channels follow each other, so that their weights stay on the chip.
  // `channelsFirstTraffic` applies if tiles at the same place of the image do, so that their input
  // stays.
  Traffic imageFirstTraffic = {}, channelsFirstTraffic = {};
};

// Returns the tiles of a layer if the first tile of its output has the size `first` and each
// further one the size `next`, or std::nullopt if the layer can't be computed in such tiles. The
// caller must check the result with IsTileCfgRealisable, too, and set its history.
//
// Along the channel axis, the first input tile has `firstInputChannels` channels, and each further
// one `nextInputChannels`. Only a transpose ignores these numbers. For a convolution, the channels
// of `next` are rounded up to a multiple of 16.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstInputChannels,
                                     uint32_t nextInputChannels, const RBHistoryType& history);

// If several layers are computed together, the tiles of a layer follow from those of its consumer,
// which is the next step. Then the next four functions take the place of DeriveTileCfg.

// Returns the output tiles that the layer must compute so that its consumer can read its own tiles.
TileSeries InitDerivationFromTileCfg(const TileCtx& context, const TileCfg& consumer);
// Returns the input tiles that the layer reads for the tiles of its `output`. See DeriveTileCfg for
// `firstInputChannels` and `nextInputChannels`.
TileSeries RunTileCfgDerivation(const TileCtx& context, const TileSeries& output,
                                uint32_t firstInputChannels, uint32_t nextInputChannels,
                                const RBHistoryType& history);
// Returns whether the tiles satisfy the rules that only some kinds of layers have, such as
// transposed convolutions. Returns true for all other kinds.
bool IsValidDerivation(const TileCtx& context, const TileSeries& input, const TileSeries& output);
// Returns a TileCfg with the tiles of a layer, and counts them along each axis. `whole` is the size
// of the whole output. The caller must set `history`, the rows and columns that tiles keep from the
// tile before.
TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode);
// Returns false if a tile at the edge of the image would read nothing but padding. Doesn't check
// the last tile along an axis if there are more than two.
bool CoversPadding(const TileCfg& cfg, const TileCtx& context);

}  // namespace quiren::zuna::V3_0
