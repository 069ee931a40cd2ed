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
  // The size of the layer's whole input. All kinds of layers have it. If a convolution reads one
  // tensor on the chip and a second one from memory, `input.c` only counts the channels of the
  // tensor on the chip.
  TileSize input = {};
  // Only for resizes. How many input rows a tile needs depends on its position: with a scale of
  // 1.5, for example, 2 output rows need 3 or 4 input rows. If `readsExactly` is true, each tile
  // reads just the rows and columns that it needs. Otherwise, each tile reads a number of them that
  // is enough at any position.
  bool readsExactly = false;

  uint32_t batch = 1;
  // The members from here on are only for convolutions and fully connected layers.
  qir::DataType inputType = qir::DataType::Invalid, filterType = qir::DataType::Invalid;
  std::array<Channels, 2> parts = {};  // the second one for an input of two tensors
  uint32_t filterDepth = 1;            // of a 3-D filter
  bool hasComputedFilter = false;      // the network computes the filter
  // Compression leaves out one value of the filter: 0 if `hasPrunedFilter` is true, and otherwise
  // the most frequent value.
  bool hasCompressedFilter = false;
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
// the end of the tensor.
//
// If a layer puts padding before its input, the first input tile includes this padding, but
// positions don't count it. With 1 row of padding, for example, a first tile of 10 rows has the
// padding and rows 0 to 8 of the input. A second tile that begins right behind has the position 9.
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
  // The traffic depends on the order of the tiles. `imageFirstTraffic` is for the order that goes
  // over the whole image before it moves on to the next output channels. Each weight is then loaded
  // only once. `channelsFirstTraffic` is for the order that goes over all output channels before it
  // moves on to the next part of the image. Each tile of the input is then loaded only once.
  Traffic imageFirstTraffic = {}, channelsFirstTraffic = {};
};

// Returns the tiles of a layer if the first tile of its output has the size `first` and each
// further one the size `next`, or std::nullopt if the layer can't be computed in such tiles. The
// caller must also check the result with IsTileCfgRealisable, and copy `history` to
// `TileCfg::history`, which isn't set yet.
//
// Along the channel axis, the first input tile has `firstInputChannels` channels, and each further
// one `nextInputChannels`. Only a transpose ignores these numbers. For a convolution, the channels
// of `next` are rounded up to a multiple of 16.
std::optional<TileCfg> DeriveTileCfg(const TileCtx& context, const TileSize& first,
                                     const TileSize& next, uint32_t firstInputChannels,
                                     uint32_t nextInputChannels, const RBHistoryType& history);

// Several layers can be computed together, tile by tile. DeriveTileCfg then only finds the tiles of
// the last layer. The next four functions are for the earlier layers. The output tiles of an
// earlier layer follow from the input tiles of its consumer, which is the layer behind it.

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
// of the whole output. The caller must set `TileCfg::history`, the rows and columns that tiles keep
// from the tile before.
TileCfg MakeTileCfg(const TileSeries& input, const TileSeries& output, const TileSize& whole,
                    TileWalkMode mode);
// Returns whether the tiles at the edges of the image are larger than the padding there. If there
// are more than two tiles along an axis, the last one isn't checked.
bool CoversPadding(const TileCfg& cfg, const TileCtx& context);

}  // namespace quiren::zuna::V3_0
