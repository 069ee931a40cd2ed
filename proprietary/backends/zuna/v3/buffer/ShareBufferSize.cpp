#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

#include <fmt/format.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <bit>
#include <sstream>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Mode = BlkWalkerMode;

constexpr uint64_t kBlockBytes = 512;  // of a block of 8-bit data, whatever its extents

// Logs why an engine can't use the layout, and returns kNoSize.
uint64_t LogNoSize(const char* reason) {
  LogWarning("{}", reason);
  return kNoSize;
}

// A convolution reads `rowsAtOnce` rows at a time. They lie in blocks of `blockRows` rows in the
// share buffer, the memory between engines. Returns for how many blocks, one below the other, the
// buffer needs room. The very first row lies `firstStart` rows behind the start of a block. The
// same formula holds for columns.
uint64_t CountTouchedBlocks(uint64_t rowsAtOnce, uint64_t blockRows, uint64_t firstStart) {
  const uint64_t leastCount = DivideCeil(rowsAtOnce, blockRows);  // if they begin a block
  const uint64_t smaller = std::min(rowsAtOnce, blockRows);
  const uint64_t remainder = std::max(rowsAtOnce, blockRows) % smaller;

  // The rows lie in as few blocks as possible if one of the two extents is a multiple of the other
  // one, and the first row lies at a multiple of the smaller one.
  if (remainder == 0 && firstStart % smaller == 0) return leastCount;

  // Otherwise, the buffer needs room for one more block, except in two cases.
  const bool hasLargerBlocks = blockRows > rowsAtOnce;
  const bool needsNoMore = !hasLargerBlocks && (firstStart == 0 || remainder == 1);
  return needsNoMore ? leastCount : leastCount + 1;
}

// Computes the bytes that each engine of a connection needs in the share buffer. If an engine can't
// use the layout, the functions return kNoSize, usually with a warning in the log.
class SizeRule {
 public:
  SizeRule(const SBCtx& context, const BlockLayout& layout, uint8_t producer,
           const EngineData& producerData)
      : context_(context),
        layout_(layout),
        producer_(producer),
        producerData_(producerData),
        block_(GetBlockInfo(layout.block)),
        walker_(layout.walkerMode),
        elementBytes_(context.is16Bit ? 2 : 1),
        blockBytes_(elementBytes_ * kBlockBytes),
        hasWideBlocks_(layout.block == kGBlk9),
        blocksC_(DivideCeil(layout.tile.c, block_.c)),
        blocksW_(DivideCeil(layout.tile.w, block_.w) + hasWideBlocks_),
        blocksH_(DivideCeil(layout.tile.h, block_.h)) {}

  // Returns what the most demanding engine needs, rounded up if a resize reads the connection.
  uint64_t GetTotal() const {
    if (context_.consumers == 0) return kNoSize;

    // Ask the engine that writes, and then each engine that reads.
    const uint64_t written = GetWritten();
    uint64_t read = 0;
    for (uint32_t bit = 0; bit < 8; ++bit) {
      if (context_.consumers >> bit & 1) read = std::max(read, GetRead(1u << bit, written));
    }

    // The transposer (kTnps) adapts what it writes to what the others read.
    const uint64_t needed = std::max(producer_ == kTnps ? GetTransposed(read) : written, read);
    return context_.consumers & kResz ? RoundForResize(needed) : needed;
  }

 private:
  // Returns the parameters of the consumer that has the type `T`.
  template <typename T>
  const T& GetConsumer() const {
    return *context_.FindConsumerData<T>();
  }
  // Returns how many blocks an engine goes through in the order XCY until it has all channels of
  // the first columns.
  uint64_t CountBlocksToLastChannels() const { return blocksW_ * (blocksC_ - 1) + 1; }

  // Returns what the producer needs.
  uint64_t GetWritten() const;
  uint64_t GetWrittenByConvolution() const;
  uint64_t GetWrittenByDecoder() const;
  uint64_t GetWrittenByLoader() const;
  uint64_t GetWrittenByPool() const;
  // Returns what the consumer `engine` needs. `written` is what the producer needs.
  uint64_t GetRead(uint8_t engine, uint64_t written) const;

  // Returns what the transposer needs if the engine on the other side of the connection needs
  // `other`.
  uint64_t GetTransposed(uint64_t other) const;
  uint64_t GetReadByConvolution() const;
  uint64_t GetReadByElementWise() const;
  uint64_t GetReadByPool() const;
  uint64_t GetReadByGlobalPool(bool hasNoXyTiling) const;
  uint64_t GetReadByResize() const;
  uint64_t GetReadByShuffler() const;
  uint64_t GetReadByEncoder() const;
  uint64_t GetReadByStore() const;
  uint64_t GetStoredFromConvolution(const ConvData& convolution) const;
  // Returns whether the store engine takes whole rows of blocks from most engines.
  bool StoresRowsOfBlocks() const {
    return hasWideBlocks_ || GetConsumer<SteData>().movesDepthToSpace;
  }

  const SBCtx& context_;
  const BlockLayout& layout_;
  const uint8_t producer_;
  const EngineData& producerData_;
  const BlockInfo& block_;
  const Mode walker_;
  const uint64_t elementBytes_, blockBytes_;
  const bool hasWideBlocks_;                    // GBlk9: 16 columns wide, for at most 4 channels
  const uint64_t blocksC_, blocksW_, blocksH_;  // of the tile, along each axis
};

// Returns how many bytes the producer, the engine that writes a tensor, needs in the share buffer,
// the memory between engines. The buffer usually doesn't hold the whole tensor, but only the blocks
// that the engine works on at a time.
uint64_t SizeRule::GetWritten() const {
  switch (producer_) {
    case kAdec:  // decodes data from memory
      return GetWrittenByDecoder();
    case kConv:
      return GetWrittenByConvolution();
    case kEwe:  // the element-wise engine needs as much for its result as for its first operand
      return GetShareBufferSize(*std::get<EweData>(producerData_).firstInput, layout_);
    case kPool:
      return GetWrittenByPool();
    case kTnps:  // the transposer
      return 0;  // GetTotal asks GetTransposed, which must know what the consumers need
    case kResz:  // the resize
      return blockBytes_;
    case kSbl:  // loads data from memory
      return GetWrittenByLoader();
    default:
      return kNoSize;
  }
}

// Returns the bytes that a convolution needs for what it writes: usually four blocks.
uint64_t SizeRule::GetWrittenByConvolution() const {
  constexpr uint64_t kUsualBlocks = 4;
  if (context_.isDirectLink) return 0;  // it doesn't write the share buffer
  const bool needsAllChannels =
      context_.isX2Mode && layout_.block == kGBlk11 && walker_ == Mode::CXY;
  if (!needsAllChannels) return kUsualBlocks * blockBytes_;
  const uint64_t blockPairs = DivideCeil(layout_.tile.c, 2 * block_.c);
  return blockPairs * 2 * blockBytes_;
}

// Returns the bytes that a pool needs for what it writes: one block for a global pool, otherwise a
// row of blocks. In the order XCY, this row has all channels.
uint64_t SizeRule::GetWrittenByPool() const {
  if (std::get<PoolData>(producerData_).isGlobal) return kBlockBytes;
  if (walker_ == Mode::XCY) return blocksW_ * blocksC_ * kBlockBytes;
  if (walker_ == Mode::XYC) return blocksW_ * kBlockBytes;
  return LogNoSize("Unknown status in Pool (producer) for SB size calculation");
}

// Returns the bytes that the loader needs for the tensor that it brings from memory.
uint64_t SizeRule::GetWrittenByLoader() const {
  if (hasWideBlocks_) return (layout_.tile.w / block_.w + 1) * blockBytes_;
  if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
  if (walker_ == Mode::CXY) return blocksC_ * blockBytes_;
  return LogNoSize("Unknown status in Sbl for SB size calculation");
}

// Returns how many bytes ADEC, an engine that decodes data from memory, needs in the share buffer
// for what it writes. The data consists of blocks, which lie there in the order `walker_`. With
// XCY, for example, blocks side by side come first, then those with the next channels, and then
// those below.
uint64_t SizeRule::GetWrittenByDecoder() const {
  if (walker_ == Mode::XYC) {
    return LogNoSize("Unsupported block walker mode XYC in Adec as producer");
  }
  if (walker_ == Mode::XCY) {
    // Whole rows of blocks, with the channels that a line of 16 bytes holds.
    constexpr uint64_t kLineBytes = 16;
    const uint64_t channels = std::min(uint64_t{layout_.tile.c}, kLineBytes / elementBytes_);
    return DivideCeil(channels, block_.c) * blocksW_ * blockBytes_;
  }
  // All channels of the blocks in which up to 16 neighbouring columns can lie.
  constexpr uint32_t kMaxColumns = 16;
  const uint32_t columns = std::min(layout_.tile.w, kMaxColumns);
  const uint64_t touchedBlocks = columns == 0 ? 1 : (columns - 1) / block_.w + 2;
  return touchedBlocks * blocksC_ * blockBytes_;
}

// Returns how many bytes `engine`, which reads a tensor, needs in the share buffer, the memory
// between engines. The buffer usually doesn't hold the whole tensor, but only the blocks that the
// engine works on at a time. `written` is what the engine that writes the tensor needs.
uint64_t SizeRule::GetRead(uint8_t engine, uint64_t written) const {
  switch (engine) {
    case kAenc:  // encodes data for memory
      return GetReadByEncoder();
    case kConv:
      return GetReadByConvolution();
    case kEwe:
      return GetReadByElementWise();
    case kPool:
      return GetReadByPool();
    case kTnps:  // the transposer
      return GetTransposed(written);
    case kResz:  // the resize
      return GetReadByResize();
    case kHsfl:  // the shuffler, which keeps parts of tiles for later
      return GetReadByShuffler();
    default:  // the store engine, which writes to memory
      return GetReadByStore();
  }
}

// Returns the bytes that the element-wise engine needs for what it reads: usually two blocks.
uint64_t SizeRule::GetReadByElementWise() const {
  if (GetConsumer<EweData>().broadcastsChannel) {
    constexpr uint32_t kColumnsOfTwoBlocks = 32;  // of an operand with a single channel
    return DivideCeil(layout_.tile.w, kColumnsOfTwoBlocks) * 2 * blockBytes_;
  }
  if (context_.isDirectLink) return 0;  // its input doesn't go through the share buffer
  return (context_.isX2Mode ? 4 : 2) * blockBytes_;
}

// Returns the bytes that the shuffler, which keeps parts of tiles for later, needs for what it
// reads.
uint64_t SizeRule::GetReadByShuffler() const {
  const uint64_t bytes = producer_ == kPool ? kBlockBytes : blockBytes_;  // of a block
  if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * bytes;
  return (walker_ == Mode::XYC ? 1 : blocksC_) * bytes;
}

// Returns how many bytes the transposer, which exchanges columns and channels, needs in the share
// buffer, for what it writes or for what it reads. `other` is what the engine on the other side
// needs there. The data consists of blocks, which lie there in the order `walker_`.
uint64_t SizeRule::GetTransposed(uint64_t other) const {
  if (hasWideBlocks_) return blockBytes_;
  if (walker_ == Mode::XCY) {
    // Blocks side by side come first. Take whole rows of them, enough for the other engine, or all
    // channels if `other` is 0.
    const uint64_t rowBytes = blocksW_ * blockBytes_;
    if (other == kNoSize) return kNoSize;
    return rowBytes * (other == 0 ? blocksC_ : DivideCeil(other, rowBytes));
  }
  if (walker_ == Mode::CXY) {
    // All channels come first. Take the blocks for as many columns as there are elements in 16
    // bytes.
    const uint32_t columns = context_.is16Bit ? 8 : 16;
    return blocksC_ * DivideCeil(columns, block_.w) * blockBytes_;
  }
  return LogNoSize(producer_ == kTnps ? "Unsupported block walker mode XYC in Tnps as producer"
                                      : "Unsupported block walker mode XYC in Tnps as consumer");
}

// Returns the bytes that a convolution needs for what it reads from the share buffer. It reads the
// rows of two strides and the columns of four strides at a time. The buffer must hold all blocks
// from the first one to the last one in which they lie.
uint64_t SizeRule::GetReadByConvolution() const {
  // With `effY` or `effX`, the convolution computes two neighbouring rows or columns of its result
  // at once, so that the stride counts twice.
  const auto& convolution = GetConsumer<ConvData>();
  const uint32_t twoStridesY = 2 * (convolution.strideY << convolution.effY);
  const uint32_t twoStridesX = 2 * (convolution.strideX << convolution.effX);

  // Padding, and rows and columns of earlier tiles, move the first ones away from the start of a
  // block.
  const uint32_t firstRow =
      std::max(convolution.paddingY % twoStridesY, convolution.histY % twoStridesY);
  const uint32_t firstColumn =
      std::max(convolution.paddingX % twoStridesX, convolution.histX % twoStridesX);
  const uint64_t touchedH = CountTouchedBlocks(twoStridesY, block_.h, firstRow);
  const uint64_t touchedW = CountTouchedBlocks(2 * twoStridesX, block_.w, firstColumn);

  // Count the blocks from the first one to the last one. This depends on the order in which they
  // lie in the buffer. XCY, for example, means that blocks side by side come first, then those with
  // the next channels, and then those below.
  const uint64_t rowsBefore = touchedH - 1;  // rows of blocks before the last one
  uint64_t blocks = 0;
  if (walker_ == Mode::XCY) {
    blocks = rowsBefore * blocksW_ * blocksC_ + touchedW;
  } else if (walker_ == Mode::XYC) {
    blocks = rowsBefore * blocksW_ + touchedW;
  } else {
    const uint64_t positionsBefore =
        rowsBefore * blocksW_ + touchedW - 1;  // each with all channels
    blocks = positionsBefore * blocksC_ + 1;
  }

  // In one of the ways in which the convolution's loader reads the buffer, it needs double room.
  return blocks * blockBytes_ * (convolution.actMode == 1 ? 2 : 1);
}

// Returns the bytes that a global pool, whose window covers the whole image, needs for what it
// reads: a single block, or all blocks of the tile or of its first channels.
uint64_t SizeRule::GetReadByGlobalPool(bool hasNoXyTiling) const {
  const bool needsWholeTile = hasNoXyTiling && walker_ == Mode::XCY && layout_.tile.c > block_.c;
  if (needsWholeTile) return blocksW_ * blocksH_ * blocksC_ * blockBytes_;
  const bool isOnlyConsumer = llvm::isPowerOf2_32(context_.consumers);
  return (isOnlyConsumer ? 1 : blocksW_ * blocksH_) * blockBytes_;
}

// Returns how many bytes a pool needs for what it reads from the share buffer: usually all rows of
// blocks that its window can touch. The blocks lie there in the order `walker_`. With XYC, blocks
// side by side come first, then those below, and then those with the next channels.
uint64_t SizeRule::GetReadByPool() const {
  const auto& pool = GetConsumer<PoolData>();
  if (pool.isGlobal) return GetReadByGlobalPool(pool.hasNoXyTiling);
  if (walker_ == Mode::CXY) {
    return LogNoSize("Unknown status in Pool (consumer) for SB size calculation");
  }

  // A window of several rows touches the most blocks if its first row is the last one of a block.
  const uint64_t touchedRows = pool.filterHeight == 1 ? 1 : (pool.filterHeight - 2) / block_.h + 2;

  constexpr uint32_t kLineBytes = 16;
  if (walker_ == Mode::XYC) {
    // If the channels of a block take more than 16 bytes, the pool needs all rows of the tile.
    const bool hasNarrowBlocks = elementBytes_ * block_.c <= kLineBytes;
    const uint64_t rowsOfBlocks = hasNarrowBlocks ? touchedRows : blocksH_;
    return rowsOfBlocks * blocksW_ * blockBytes_;
  }
  // In the order XCY, the rows have blocks for all channels.
  const bool hasSingleLine = layout_.tile.c * elementBytes_ <= kLineBytes;  // for each pixel
  const uint64_t blocksForChannels = hasSingleLine ? 1 : blocksC_;
  return touchedRows * blocksW_ * blocksForChannels * blockBytes_;
}

// Returns how many bytes a resize needs for what it reads from the share buffer: all blocks of the
// input rows from which it computes a few rows of its result. It needs more of them if it shrinks
// the image.
uint64_t SizeRule::GetReadByResize() const {
  const float scale = GetConsumer<ReszData>().scaleFactorH;  // input rows for each result row
  uint64_t rowGroups = 1;
  if (scale > 1) {
    if (layout_.block == kGBlk11) {
      return LogNoSize("Invalid block channel mode in Resize engine for input SB.");
    }
    // The buffer holds the input for so many rows of the result, and one row more.
    float resultRows = hasWideBlocks_ ? 15 : 7;
    if (context_.is16Bit) resultRows = hasWideBlocks_ ? 11 : 5;
    const uint64_t inputRows = SaturatingCast<uint32_t>(scale * resultRows + 1);
    // The engine reads input rows in groups.
    const uint64_t rowsPerGroup = (hasWideBlocks_ ? 8 : 4) / elementBytes_;
    rowGroups = DivideCeil(inputRows, rowsPerGroup);
  }
  return RoundForResize(blocksW_ * blocksC_ * rowGroups * 2 * blockBytes_);
}

// Returns how many bytes AENC, an engine that encodes data for memory, needs in the share buffer
// for what it reads. It takes the blocks in an order of its own, `order`. With 2, it first takes a
// whole row of blocks with the first channels, with 0 all channels of the first few blocks of a
// row. The share buffer must hold all blocks up to the last one of these.
uint64_t SizeRule::GetReadByEncoder() const {
  const uint64_t bytes = IsPoolBlock(layout_.block) ? kBlockBytes : blockBytes_;
  const uint64_t blocksAhead = 16 / block_.w + 1;  // the whole blocks in 16 columns, and one more
  const uint8_t order = GetConsumer<AencData>().dramBlkMode;
  if (order == 2 && walker_ == Mode::XCY) return blocksW_ * bytes;
  if (order == 2 && walker_ == Mode::CXY) return (blocksC_ * (blocksW_ - 1) + 1) * bytes;
  if (order == 0 && walker_ == Mode::XCY) return (blocksW_ * (blocksC_ - 1) + blocksAhead) * bytes;
  if (order == 0 && walker_ == Mode::CXY) return blocksC_ * blocksAhead * bytes;
  return LogNoSize("Unknown status in Aenc for SB size calculation");
}

// Returns the bytes that the store engine needs for the result of a convolution or of a fully
// connected layer.
uint64_t SizeRule::GetStoredFromConvolution(const ConvData& convolution) const {
  if (convolution.isFullyConnected) {
    return elementBytes_ * AlignTo(uint64_t{layout_.tile.c} * convolution.fcBatch, kBlockBytes);
  }
  if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
  return (StoresRowsOfBlocks() ? blocksW_ : blocksC_) * blockBytes_;
}

// Returns how many bytes the store engine, which writes results to memory, needs in the share
// buffer for what it reads. That depends on the engine that wrote the data, and on the order in
// which both go through the blocks of the data (`walker_`). With XCY, blocks side by side come
// first, then those with the next channels, and then those below. With CXY, all channels come
// first.
uint64_t SizeRule::GetReadByStore() const {
  // The element-wise engine writes data in the same way as the engine that it reads from.
  uint8_t writer = producer_;
  const EngineData* writerData = &producerData_;
  if (writer == kEwe) {
    const SBCtx& input = *std::get<EweData>(producerData_).firstInput;
    writer = input.producer;
    writerData = &input.producerData;
  }

  switch (writer) {
    case kAdec:  // decodes data from memory
    case kTnps:  // the transposer
    case kResz:  // the resize
    case kSbl:   // loads data from memory
      if (StoresRowsOfBlocks()) return blocksW_ * (writer == kResz ? 2 : 1) * blockBytes_;
      if (walker_ == Mode::CXY) return blocksC_ * blockBytes_;
      if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
      // The text names the transposer, but means the store engine.
      return LogNoSize("Unsupported block walker mode XYC in Tnps as consumer");
    case kConv:
      return GetStoredFromConvolution(std::get<ConvData>(*writerData));
    case kEwe:  // an element-wise operation that reads the result of another one
      return blockBytes_;
    case kPool:
      return CountBlocksToLastChannels() * (IsPoolBlock(layout_.block) ? kBlockBytes : blockBytes_);
    default:
      return LogNoSize("Unknown producer type");
  }
}

// Returns the name of the engine for the log.
std::string_view GetProducerName(uint8_t producer) {
  constexpr std::string_view kNames[] = {"Adec", "Conv", "Ewe", "Pool", "Tnps", "Resz", "Sbl", ""};
  if (producer == 0) return "None";
  return llvm::isPowerOf2_32(producer) ? kNames[std::countr_zero(producer)] : "";
}

// Returns a description of a connection for the log. A connection is a tensor that one engine (the
// producer) passes to others (the consumers). The text has its layout, its engines and their
// parameters.
std::string Describe(const SBCtx& context) {
  // By the bits of `consumers`.
  constexpr const char* kConsumers[] = {"Aenc", "Conv", "Ewe",  "Pool",
                                        "Tnps", "Resz", "Hsfl", "Ste"};

  std::ostringstream os;
  const BlockInfo& block = GetBlockInfo(context.block);
  os << "==== SBCtx: ====\naddr: " << &context
     << fmt::format("\ntile: (H:{}, W:{}, C:{}))\n", context.tile.h, context.tile.w, context.tile.c)
     << fmt::format("blk:  Block({}, shape:(H:{}, W:{}, C:{}))\n", block.name, block.h, block.w,
                    block.c)
     << fmt::format("blkMode: {}\ncached size: {}\n{{ {} ==> ",
                    static_cast<int>(context.walkerMode), context.cachedSize * 4096,
                    GetProducerName(context.producer));
  for (uint32_t bit = 0; bit < 8; ++bit) {
    if (context.consumers >> bit & 1) os << kConsumers[bit] << ", ";
  }
  os << "} \n"
     << (context.is16Bit ? "16Bit " : "8Bit ") << (context.isX2Mode ? "X2 mode" : "")
     << (context.isDirectLink ? "DirectLink " : "") << (context.isFused ? "Fused" : "")
     << "\nproducer data: ";
  PrintEngineData(os, context.producerData);
  os << "\nconsumer data: ";
  for (const EngineData& data : context.consumerData) PrintEngineData(os, data);
  return os.str();
}

}  // namespace

uint64_t RoundForResize(uint64_t size) {
  for (const uint64_t step : {4096, 8192, 16384, 32768}) {
    if (size <= step) return step;
  }
  return kNoSize;
}

uint64_t GetShareBufferSize(const SBCtx& context, const BlockLayout& layout) {
  return SizeRule(context, layout, context.producer, context.producerData).GetTotal();
}

uint64_t GetShareBufferSize(const SBCtx& context, Engine producer, const EngineData& data) {
  return SizeRule(context, {context.tile, context.block, context.walkerMode}, producer, data)
      .GetTotal();
}

uint64_t GetShareBufferSize(const SBCtx& context) {
  if (!IsValidSBCtx(context, /*isComplete=*/true)) {
    LogError("The given SBCtx is invalid{}", Describe(context));
    return kNoSize;
  }
  if (context.cachedSize != 0) return context.cachedSize * 4096;
  return GetShareBufferSize(context, {context.tile, context.block, context.walkerMode});
}

}  // namespace quiren::zuna::V3_0
