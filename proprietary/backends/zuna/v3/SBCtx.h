#pragma once

#include <cstdint>
#include <ostream>
#include <variant>
#include <vector>

#include "proprietary/backends/zuna/Tiles.h"

// A region of the share buffer, which one engine writes and others read.

namespace quiren::zuna::V3_0 {

struct SBCtx;

// Two names for one bit: the first is a producer, the second a consumer.
enum Engine : uint8_t {
  kAdec = 1,
  kAenc = 1,
  kConv = 2,
  kEwe = 4,
  kPool = 8,
  kTnps = 16,
  kResz = 32,
  kSbl = 64,
  kHsfl = 64,
  kSte = 128
};

// What the size of the region depends on, by engine.
struct AencData {
  uint8_t dramBlkMode = 0;
};
struct ConvData {
  uint8_t actMode = 0;
  uint8_t strideX = 1, strideY = 1;
  uint8_t paddingY = 0, paddingX = 0;
  uint8_t histY = 0, histX = 0;  // rows and columns that a tile has from the one before it
  uint8_t fcBatch = 0;
  bool isFullyConnected = false;
  bool isDepthwise = false;
  bool hasDynamicWeights = false;
  bool effX = false, effY = false;
};
struct EweData {
  const SBCtx* firstInput = nullptr;
  bool broadcastsChannels = false;
  bool broadcastsPicture = false;
  bool isActivation = false;
  bool isElementWise = false;
  bool isSecondInput = false;
};
struct PoolData {
  uint8_t filterHeight = 0;
  bool isGlobal = false;
  bool hasNoXyTiling = false;
  bool isProducer = false;
};
struct ReszData {
  float scaleFactorH = 0;
};
struct SteData {
  bool movesDepthToSpace = false;  // with 16 channels in and 4 out
};
using EngineData =
    std::variant<std::monostate, AencData, ConvData, EweData, PoolData, ReszData, SteData>;

struct SBCtx {
  // The first consumer's data of this type, or null.
  template <typename T>
  const T* FindConsumerData() const {
    for (const EngineData& data : consumerData) {
      if (const T* found = std::get_if<T>(&data)) return found;
    }
    return nullptr;
  }

  std::vector<EngineData> consumerData;
  EngineData producerData;
  uint8_t producer = 0;   // an Engine
  uint8_t consumers = 0;  // one or several
  bool is16Bit = false;
  bool isFused = false;
  bool isX2Mode = false;
  bool isDirectLink = false;
  TileSize tile;
  uint8_t block = 0;
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
  uint8_t cachedSize = 0;  // in units of 4 KB, 0 when it isn't known
};

bool IsValidEngineData(const EngineData& data);
// Whether the description contradicts itself. Tile and block are known once it `isComplete`.
bool IsValidSBCtx(const SBCtx& context, bool isComplete);
void PrintEngineData(std::ostream& os, const EngineData& data);

}  // namespace quiren::zuna::V3_0
