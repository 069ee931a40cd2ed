#pragma once

#include <array>
#include <cstdint>
#include <optional>

// The buffer that a convolution reads its input and its filter from: 128 pages of 4 KB in five
// banks. Two commands can share it.

namespace quiren::zuna {

inline constexpr uint32_t kCBPageSize = 4096;

enum class ConvClass : uint8_t { Nop, Conv2D, Depthwise, DepthMultiplied, FullyConnected };

// What a command puts there, as the size formulas see it.
struct CBCtx {
  struct BlockShape {
    uint16_t w = 8, h = 4, c = 16;
    bool operator==(const BlockShape&) const = default;
  };

  uint32_t GetWidestBlock() const;
  uint32_t GetDeepestBlock() const;
  // All blocks are 16 x 8 x 4, or all are 32 x 16 x 1.
  bool HasSmallBlocks() const;

  ConvClass convClass = ConvClass::Nop;
  // How tiles share the buffer. 1: while the engine reads one, the next one is loaded beside it.
  uint8_t activationWorkMode = 1;
  uint8_t weightWorkMode = 1;
  uint32_t elementBytes = 1;
  uint32_t batch = 1;  // 1, 2, 4 or 8 when fully connected
  uint32_t filterWidth = 1, filterHeight = 1;
  uint32_t strideX = 1, strideY = 1;
  uint32_t depthMultiplier = 1;
  uint32_t tileWidth = 0, tileHeight = 0, tileChannels = 0;  // of the input
  uint32_t weightInputs = 0, weightOutputs = 0;              // channels
  uint32_t channelTiles = 1;
  bool needsExtraRows = false;  // one stride of them
  std::array<BlockShape, 8> blocks = {};
};

// In bytes, without the room for a second tile.
uint64_t GetActivationCBSize(const CBCtx& context);
uint64_t GetWeightCBSize(const CBCtx& context);

// Where activations and weights lie. The second ones belong to the second command, or to the next
// tile of the only one.
struct CBPageAssignment {
  std::array<uint32_t, 2> weightBytes = {};
  uint32_t totalActivationBytes = 0;  // in whole pages
  uint32_t totalWeightBytes = 0;
  std::array<uint32_t, 2> activationPages = {};  // the first ones
  std::array<uint32_t, 2> weightPages = {};
  uint32_t weightEndPage = 0;

  bool operator==(const CBPageAssignment&) const = default;
};

// Nothing when they don't fit.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& command);
std::optional<CBPageAssignment> AllocateCB(const CBCtx& first, const CBCtx& second);

}  // namespace quiren::zuna
