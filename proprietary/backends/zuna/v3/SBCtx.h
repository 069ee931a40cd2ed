#pragma once

#include <cstdint>
#include <ostream>
#include <variant>
#include <vector>

#include "proprietary/backends/zuna/Tiles.h"

// The share buffer is memory on ZUNA's chip, through which its engines pass tiles to each other. An
// SBCtx describes one such connection: the engine that writes (the producer), the engines that read
// (the consumers), and the layout of the data between them.

namespace quiren::zuna::V3_0 {

struct SBCtx;

// A bit for each engine, so that a number can stand for a set of engines. Two engines can have the
// same bit if one of them is always a producer and the other one always a consumer. For example, 64
// is the loader in `SBCtx::producer`, but the shuffler in `SBCtx::consumers`.
enum Engine : uint8_t {
  kAdec = 1,   // producer; this compiler doesn't make use of ADEC and AENC
  kAenc = 1,   // consumer
  kConv = 2,   // convolution
  kEwe = 4,    // element-wise operations and activations
  kPool = 8,   // pooling
  kTnps = 16,  // transposer
  kResz = 32,  // resize
  kSbl = 64,   // producer: the loader, which brings tensors from memory
  kHsfl = 64,  // consumer: the shuffler, which keeps data for later
  kSte = 128   // consumer: the store engine, which writes to memory
};

// Each of the next structs has the parameters of one engine: ConvData, for example, has those of
// the convolution engine. The room that a connection needs in the share buffer depends on these
// parameters.
struct AencData {
  uint8_t dramBlkMode = 0;  // in which order AENC walks the blocks in memory
};
struct ConvData {
  // How the convolution's loader reads the share buffer. Mode 1 needs twice as much room.
  uint8_t actMode = 0;
  uint8_t strideX = 1, strideY = 1;
  uint8_t paddingY = 0, paddingX = 0;
  uint8_t histY = 0, histX = 0;  // for a consumer: rows and columns kept from the previous tile
  uint8_t fcBatch = 0;           // of a fully connected layer
  bool isFullyConnected = false;
  bool isDepthwise = false;
  bool hasDynamicWeights = false;
  // For a consumer: whether it computes two neighbouring columns, or rows, of its result at once.
  bool effX = false, effY = false;
};
struct EweData {
  const SBCtx* firstInput = nullptr;  // the connection that brings the first operand
  bool broadcastsChannel = false;     // the second operand has one channel, which serves all
  bool broadcastsPixel = false;       // the second operand has one pixel, which serves all
  // What the engine computes. In one pass, it can apply an activation function, do arithmetic, or
  // both. In `SBCtx::producerData`, the two flags describe the whole pass that writes the data. In
  // `SBCtx::consumerData`, they only describe the operation that reads the data.
  bool isActivation = false;   // an activation function
  bool isElementWise = false;  // arithmetic
  bool isSecondInput = false;  // this connection brings the second operand
};
struct PoolData {
  uint8_t filterHeight = 0;
  bool isGlobal = false;       // the window is the whole image, and the engine doesn't move it
  bool hasNoXyTiling = false;  // the image isn't cut into tiles; this compiler never sets it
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
  // Returns the parameters of the type `T`, such as PoolData, that a consumer has. Returns nullptr
  // if no consumer has such parameters.
  template <typename T>
  const T* FindConsumerData() const {
    for (const EngineData& data : consumerData) {
      if (const T* found = std::get_if<T>(&data)) return found;
    }
    return nullptr;
  }

  std::vector<EngineData> consumerData;  // an element for each consumer that has parameters
  EngineData producerData;
  uint8_t producer = 0;        // an Engine
  uint8_t consumers = 0;       // the bits of one or several Engines
  bool is16Bit = false;        // otherwise 8-bit data
  bool isNeverStored = false;  // a result that the store engine needn't write to memory
  bool isX2Mode = false;       // 16-bit data that needs more room; this compiler never sets it
  bool isDirectLink = false;  // the element-wise engine gets the data straight from the convolution
  TileSize tile;
  uint8_t block = 0;  // the kind of blocks in which the data lies, see buffer/Blocks.h
  BlkWalkerMode walkerMode = BlkWalkerMode::CXY;
  uint8_t cachedSize = 0;  // GetShareBufferSize's result in units of 4 KB; 0 if it isn't cached
};

// Returns false if the parameters contradict each other, or if the engine can't work with them.
bool IsValidEngineData(const EngineData& data);
// Returns false if the fields of `context` contradict each other, or if an engine can't work with
// them. With `isComplete`, the layout must already be chosen: `tile` and `block` mustn't be 0.
bool IsValidSBCtx(const SBCtx& context, bool isComplete);
// Writes the parameters to `os`, for the log.
void PrintEngineData(std::ostream& os, const EngineData& data);

}  // namespace quiren::zuna::V3_0
