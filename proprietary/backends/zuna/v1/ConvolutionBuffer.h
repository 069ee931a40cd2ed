#pragma once

#include <array>
#include <cstdint>
#include <optional>

// The convolution buffer is the on-chip memory from which a convolution reads its activations (a
// tile of its input) and its weights (its filter): 128 pages of 4 KB in five banks. Two commands
// that run as a group share it.

namespace quiren::zuna {

inline constexpr uint32_t kCBPageSize = 4096;

enum class ConvClass : uint8_t { Nop, Conv2D, Depthwise, DepthMultiplied, FullyConnected };

// How the tiles of a command share the convolution buffer. A command has one mode for its
// activations and one for its weights. V1_X::tile::WorkMode has the same values.
enum WorkMode : uint8_t {
  kTwoTiles = 1,  // the next tile is loaded while the engine reads the current one
  // The mode of the activations if the input isn't cut along rows or columns, and the mode of the
  // weights if the filter isn't cut along the output channels. Fully connected layers always have
  // kSingleTile as both modes.
  kSingleTile = 2,
  kReusedTiles = 3,  // the weights of all tiles along the channels have room, and stay
  // Each tile takes the place of the one before. Only ZUNA 2.1 can do that.
  kReplacedWeights = 4,
  kReplacedActivations = 5,
};

// What the convolution buffer must know of a command: which tiles it reads, and in which blocks.
struct CBCtx {
  struct BlockShape {
    uint16_t w = 8, h = 4, c = 16;
    bool operator==(const BlockShape&) const = default;
  };

  uint32_t GetWidestBlock() const;
  uint32_t GetDeepestBlock() const;
  // Returns whether the command computes its result in one of the wide blocks, which are for up to
  // 4 channels: 16 x 8 x 4 (width, height, channels) or 32 x 16 x 1.
  bool HasWideBlocks() const;

  ConvClass convClass = ConvClass::Nop;
  uint8_t activationWorkMode = kTwoTiles;
  uint8_t weightWorkMode = kTwoTiles;
  uint32_t elementBytes = 1;
  uint32_t batch = 1;  // if dynamic: kDynamic, or 1 for a fully connected layer
  uint32_t filterWidth = 1, filterHeight = 1;
  uint32_t strideX = 1, strideY = 1;
  uint32_t depthMultiplier = 1;
  // The extents of a tile of the input, with the zeros that a transposed convolution inserts.
  uint32_t tileWidth = 0, tileHeight = 0, tileChannels = 0;
  uint32_t weightInputs = 0, weightOutputs = 0;  // channels of the filter in a tile
  uint32_t channelTiles = 1;                     // into how many tiles the output channels are cut
  bool hasOddResultWidth = false;                // whether a tile of the result has an odd width
  std::array<BlockShape, 8> blocks = {};  // for each class of tiles, see TileEncodeConfig::blocks
};

// Return how many bytes one tile takes. AllocateCB adds the room for a second tile. For a fully
// connected layer, the second function returns a single page, the least that the weights need.
uint64_t GetActivationCBSize(const CBCtx& context);
uint64_t GetWeightCBSize(const CBCtx& context);

// Where activations and weights lie in the buffer. Each array has two values: for the first and the
// second command of a group or, if a command runs alone, for its current and its next tile.
struct CBPageAssignment {
  std::array<uint32_t, 2> weightBytes = {};
  uint32_t totalActivationBytes = 0;             // of both, in whole pages
  uint32_t totalWeightBytes = 0;                 // of both, in whole pages
  std::array<uint32_t, 2> activationPages = {};  // the first page of each
  std::array<uint32_t, 2> weightPages = {};      // the first page of each
  uint32_t weightEndPage = 0;                    // the page behind all weights

  bool operator==(const CBPageAssignment&) const = default;
};

// Find room in the convolution buffer for the activations and the weights of a command that runs
// alone, or of two commands that run as a group. Return std::nullopt if the buffer is too small.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& command);
std::optional<CBPageAssignment> AllocateCB(const CBCtx& first, const CBCtx& second);

}  // namespace quiren::zuna
