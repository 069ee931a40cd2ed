#pragma once

#include <cstdint>
#include <ostream>
#include <variant>
#include <vector>

#include "proprietary/backends/zuna/Tiles.h"

// The share buffer is memory on the chip in which engines hand tiles to each other. An SBCtx
// describes one such hand-over: the engine that writes, its producer, the engines that read, its
// consumers, and how the data lies there.

namespace quiren::zuna::V3_0 {

struct SBCtx;

// A bit for each engine. Some engines only write and others only read, so that two can have the
// same bit: the producer 64 is the loader, the consumer 64 the shuffler.
enum Engine : uint8_t {
  kAdec = 1,   // producer; no operation of this compiler uses ADEC and AENC
  kAenc = 1,   // consumer
  kConv = 2,   // convolution
  kEwe = 4,    // element-wise operations and activations
  kPool = 8,   // pooling
  kTnps = 16,  // transposer
  kResz = 32,  // resize
  kSbl = 64,   // producer: the loader, which brings tensors from memory
  kHsfl = 64,  // consumer: the shuffler, which keeps data for later tiles
  kSte = 128   // consumer: the store engine, which writes to memory
};

// Parameters of an engine that decide how much room its data needs in the share buffer.
struct AencData {
  uint8_t dramBlkMode = 0;  // in which order AENC walks the blocks in memory
};
struct ConvData {
  uint8_t actMode = 0;
  uint8_t strideX = 1, strideY = 1;
  uint8_t paddingY = 0, paddingX = 0;
  uint8_t histY = 0, histX = 0;  // rows and columns that a tile takes over from the one before it
  uint8_t fcBatch = 0;           // of a fully connected layer
  bool isFullyConnected = false;
  bool isDepthwise = false;
  bool hasDynamicWeights = false;
  // Whether the convolution computes two neighbouring columns, or rows, of its result at once.
  bool effX = false, effY = false;
};
struct EweData {
  const SBCtx* firstInput = nullptr;  // where the first operand comes from
  bool broadcastsChannels = false;    // repeats the only channel of the second operand
  bool broadcastsPicture = false;     // repeats the only pixel of the second operand
  bool isActivation = false;          // applies an activation function
  bool isElementWise = false;         // does arithmetic, maybe besides an activation
  bool isSecondInput = false;         // the data is the second operand
};
struct PoolData {
  uint8_t filterHeight = 0;
  bool isGlobal = false;       // the window covers the whole image
  bool hasNoXyTiling = false;  // the image isn't cut into several tiles
  bool isProducer = false;
};
struct ReszData {
  float scaleFactorH = 0;  // rows of the input for each row of the result
};
struct SteData {
  bool movesDepthToSpace = false;  // stores 16 channels as 2 x 2 pixels of 4 channels
};
using EngineData =
    std::variant<std::monostate, AencData, ConvData, EweData, PoolData, ReszData, SteData>;

struct SBCtx {
  // Returns the first element of `consumerData` that has this type, or nullptr.
  template <typename T>
  const T* FindConsumerData() const {
    for (const EngineData& data : consumerData) {
      if (const T* found = std::get_if<T>(&data)) return found;
    }
    return nullptr;
  }

  std::vector<EngineData> consumerData;  // one element for each consumer that has parameters
  EngineData producerData;
  uint8_t producer = 0;       // an Engine
  uint8_t consumers = 0;      // the bits of one or several Engines
  bool is16Bit = false;       // otherwise 8-bit data
  bool isFused = false;       // the data is never stored in memory
  bool isX2Mode = false;      // a mode for 16-bit data that needs more room
  bool isDirectLink = false;  // the element-wise engine gets the data straight from the convolution
  TileSize tile;
  uint8_t block = 0;  // the Block in which the data lies, see buffer/Blocks.h
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
  uint8_t cachedSize = 0;  // that the data needs, in units of 4 KB; 0 if it isn't known yet
};

bool IsValidEngineData(const EngineData& data);
// Returns false if the fields of `context` contradict each other. `isComplete` tells that `tile`
// and `block` are set, and must be valid, too.
bool IsValidSBCtx(const SBCtx& context, bool isComplete);
void PrintEngineData(std::ostream& os, const EngineData& data);

}  // namespace quiren::zuna::V3_0
