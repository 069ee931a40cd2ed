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
// The orders in which the blocks of a tile can lie in the share buffer. C stands for channels, X
// for columns and Y for rows, and the first letter changes fastest. XCY, for example, begins with
// the first channels of all columns. Then come the next channels of all columns, and at last the
// next row.
constexpr Mode kPositionByPosition = Mode::CXY, kRowByRow = Mode::XCY, kPlaneByPlane = Mode::XYC;

constexpr uint64_t kBlockBytes = 512;  // of a block of 8-bit data, whatever its extents
constexpr uint64_t kLineBytes = 16;    // of a line, which holds some channels of a pixel

// Logs why an engine can't use the layout, and returns kNoSize.
uint64_t LogNoSize(const char* reason) {
  LogWarning("{}", reason);
  return kNoSize;
}

// Returns whether each read lies in a single block or consists of whole blocks. The first read
// begins `firstStart` rows (or columns) after the start of a block.
bool AreReadsAligned(uint64_t rowsPerRead, uint64_t rowsPerBlock, uint64_t firstStart) {
  const uint64_t smaller = std::min(rowsPerRead, rowsPerBlock);
  const uint64_t larger = std::max(rowsPerRead, rowsPerBlock);
  return larger % smaller == 0 && firstStart % smaller == 0;
}

// Returns for how many blocks, one below the other, the share buffer needs room if a convolution
// reads `rowsPerRead` rows at a time. The first read begins `firstStart` rows after the start of a
// block. Reads of 4 rows, for example, touch one block of 4 rows if `firstStart` is 0, but two
// blocks if it is 1. The same rule holds for columns.
uint64_t CountTouchedBlocks(uint64_t rowsPerRead, uint64_t rowsPerBlock, uint64_t firstStart) {
  const uint64_t leastCount = DivideCeil(rowsPerRead, rowsPerBlock);
  const bool beginsWithLargeRead = firstStart == 0 && rowsPerRead >= rowsPerBlock;
  if (AreReadsAligned(rowsPerRead, rowsPerBlock, firstStart) || beginsWithLargeRead) {
    return leastCount;
  }
  return leastCount + 1;  // since reads can begin in the middle of a block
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
        hasBlocksOf4Channels_(layout.block == kGBlk9),
        blocksC_(DivideCeil(layout.tile.c, block_.c)),
        blocksW_(DivideCeil(layout.tile.w, block_.w) + hasBlocksOf4Channels_),
        blocksH_(DivideCeil(layout.tile.h, block_.h)) {}

  // Returns how many bytes the most demanding engine needs, rounded up if a resize reads the
  // connection.
  uint64_t GetTotal() const {
    if (context_.consumers == 0) return kNoSize;

    // Compute how many bytes the writing engine needs, and then the most that a reading engine
    // needs.
    const uint64_t written = GetWritten();
    uint64_t read = 0;
    for (uint32_t bit = 0; bit < 8; ++bit) {
      const bool isConsumer = context_.consumers >> bit & 1;
      if (isConsumer) read = std::max(read, GetNeedOfConsumer(1u << bit, written));
    }

    // GetWritten returns 0 for the transposer (kTnps), since the bytes that the transposer needs
    // can depend on `read`. Now that `read` is known, GetTransposed computes them.
    const uint64_t needed = std::max(producer_ == kTnps ? GetTransposed(read) : written, read);
    return context_.consumers & kResz ? RoundForResize(needed) : needed;
  }

 private:
  // Returns the parameters of the type `T`, such as PoolData. One of the consumers must have them.
  template <typename T>
  const T& GetConsumer() const {
    return *context_.FindConsumerData<T>();
  }
  // Returns the bytes of a block. The blocks with names like Pool8Blk0 and Pool16Blk0 always have
  // 512 bytes, since those for 16-bit data have half as many elements.
  uint64_t GetBytesOfBlock() const {
    return IsPoolBlock(layout_.block) ? kBlockBytes : blockBytes_;
  }
  // Returns how many blocks lie before a certain block in the share buffer, plus 1 for the block
  // itself. This block is in the first row of blocks. `column` is its column, and `channels` is its
  // place along the channels. Both are counted in blocks, from 0. The order of the blocks mustn't
  // be kPlaneByPlane.
  uint64_t CountBlocksUpToPosition(uint64_t column, uint64_t channels) const {
    const uint64_t blocksBefore =
        walker_ == kRowByRow ? channels * blocksW_ + column : column * blocksC_ + channels;
    return blocksBefore + 1;
  }
  // Returns whether `channels` channels of a pixel fit into a line of the share buffer.
  bool DoChannelsFitLine(uint32_t channels) const { return elementBytes_ * channels <= kLineBytes; }
  // In a row of blocks, an engine can go through the first channels of all columns, then through
  // the next channels of all columns, and so on. Returns after how many blocks it has all channels
  // of the first columns: after 3 + 1 if the row has 3 blocks along the width and 2 along the
  // channels.
  uint64_t CountBlocksToLastChannels() const { return blocksW_ * (blocksC_ - 1) + 1; }

  // Returns how many bytes the producer needs for its result, or 0 for the transposer.
  uint64_t GetWritten() const;
  uint64_t GetWrittenByConvolution() const;
  uint64_t GetWrittenByDecoder() const;
  uint64_t CountBlocksOfDecodedRow() const;
  uint64_t CountBlocksOfDecodedColumns() const;
  uint64_t GetWrittenByLoader() const;
  uint64_t GetWrittenByPool() const;
  // Returns how many bytes of the share buffer the consumer `engine` needs for what it reads. The
  // producer needs `written` bytes.
  uint64_t GetNeedOfConsumer(uint8_t engine, uint64_t written) const;

  // Returns how many bytes the transposer needs. The transposer can be the engine that writes the
  // connection, or one that reads it. `other` is how many bytes the engine at the other end needs,
  // or 0 if this isn't known yet. If several engines read what the transposer writes, the one that
  // needs the most bytes counts.
  uint64_t GetTransposed(uint64_t other) const;
  uint64_t GetTransposedRowByRow(uint64_t other) const;
  uint64_t CountBlocksUpTo(uint64_t rows, uint64_t columns) const;
  uint64_t GetReadByConvolution() const;
  uint64_t GetReadByElementWise() const;
  uint64_t GetReadByPool() const;
  uint64_t GetReadByGlobalPool(bool hasNoXyTiling) const;
  uint64_t GetReadByResize() const;
  uint64_t CountRowGroupsOfResize(float scale) const;
  uint64_t GetReadByShuffler() const;
  uint64_t GetReadByEncoder() const;
  uint64_t CountBlocksToBeginWithRow() const;
  uint64_t CountBlocksToBeginWithChannels() const;
  uint64_t GetReadByStore() const;
  uint64_t GetStored(uint8_t writer, const EngineData& writerData) const;
  uint64_t GetStoredFromConvolution(const ConvData& convolution) const;
  uint64_t GetStoredFromPool() const;
  uint64_t GetStoredFromLoaderTransposerOrResize(uint8_t writer) const;
  // Returns whether the store engine normally needs room for whole rows of blocks. It does for
  // blocks of 4 channels, and if it moves channels to neighbouring pixels. The results of some
  // engines, such as the pool, have rules of their own.
  bool StoresRowsOfBlocks() const {
    return hasBlocksOf4Channels_ || GetConsumer<SteData>().movesDepthToSpace;
  }

  const SBCtx& context_;
  const BlockLayout& layout_;
  const uint8_t producer_;
  const EngineData& producerData_;
  const BlockInfo& block_;
  const Mode walker_;
  const uint64_t elementBytes_, blockBytes_;
  const bool hasBlocksOf4Channels_;  // GBlk9, for tensors with at most 4 channels
  // How many blocks the tile has along each axis. With GBlk9, `blocksW_` is this number plus 1.
  const uint64_t blocksC_, blocksW_, blocksH_;
};

// Returns how many bytes the producer, the engine that writes a tensor, needs in the share buffer.
uint64_t SizeRule::GetWritten() const {
  switch (producer_) {
    case kAdec:  // the decoder, which brings data from memory
      return GetWrittenByDecoder();
    case kConv:
      return GetWrittenByConvolution();
    case kEwe:  // the element-wise engine needs as much as its first operand would in this layout
      return GetShareBufferSize(*std::get<EweData>(producerData_).firstInput, layout_);
    case kPool:
      return GetWrittenByPool();
    case kTnps:  // what the transposer needs depends on the readers, so GetTotal computes it later
      return 0;
    case kResz:  // the resize needs a single block
      return blockBytes_;
    case kSbl:  // the loader, which also brings data from memory
      return GetWrittenByLoader();
    default:
      return kNoSize;
  }
}

// Returns how many bytes of the share buffer a convolution needs for its result: usually four
// blocks.
uint64_t SizeRule::GetWrittenByConvolution() const {
  constexpr uint64_t kUsualBlocks = 4;
  if (context_.isDirectLink) return 0;  // it doesn't write the share buffer
  const bool needsAllChannels =
      context_.isX2Mode && layout_.block == kGBlk11 && walker_ == kPositionByPosition;
  if (!needsAllChannels) return kUsualBlocks * blockBytes_;
  const uint64_t blockPairs = DivideCeil(layout_.tile.c, 2 * block_.c);
  return blockPairs * 2 * blockBytes_;
}

// Returns how many bytes of the share buffer a pool needs for its result.
uint64_t SizeRule::GetWrittenByPool() const {
  if (std::get<PoolData>(producerData_).isGlobal) return kBlockBytes;
  if (walker_ == kRowByRow) return blocksW_ * blocksC_ * kBlockBytes;
  if (walker_ == kPlaneByPlane) return blocksW_ * kBlockBytes;
  return LogNoSize("Unknown status in Pool (producer) for SB size calculation");
}

// Returns how many bytes of the share buffer the loader needs for the tensor that it brings from
// memory.
uint64_t SizeRule::GetWrittenByLoader() const {
  if (hasBlocksOf4Channels_) return (layout_.tile.w / block_.w + 1) * blockBytes_;
  if (walker_ == kRowByRow) return CountBlocksToLastChannels() * blockBytes_;
  if (walker_ == kPositionByPosition) return blocksC_ * blockBytes_;
  return LogNoSize("Unknown status in Sbl for SB size calculation");
}

// Returns for how many blocks the decoder needs room if the blocks lie row by row. There must be
// room for a whole row of blocks, but only for its first 16 channels, or for the first 8 channels
// of 16-bit data.
uint64_t SizeRule::CountBlocksOfDecodedRow() const {
  const uint64_t channels = std::min(uint64_t{layout_.tile.c}, kLineBytes / elementBytes_);
  return blocksW_ * DivideCeil(channels, block_.c);
}

// Returns for how many blocks the decoder needs room if all channels of a position lie together.
// There must be room for 16 columns of a row of blocks, with all their channels. If the tile has
// fewer columns, there must only be room for these.
uint64_t SizeRule::CountBlocksOfDecodedColumns() const {
  constexpr uint32_t kMaxColumns = 16;
  const uint32_t columns = std::min(layout_.tile.w, kMaxColumns);
  // Count one more block, since the columns can begin in the middle of a block.
  const uint64_t touchedBlocks = DivideCeil(columns, block_.w) + 1;
  return touchedBlocks * blocksC_;
}

// Returns how many bytes of the share buffer the decoder (ADEC) needs for the data that it brings
// from memory. Depending on the order of the blocks, it needs room for a row of them, or for some
// columns.
uint64_t SizeRule::GetWrittenByDecoder() const {
  if (walker_ == kPlaneByPlane) {
    return LogNoSize("Unsupported block walker mode XYC in Adec as producer");
  }
  const uint64_t blocks =
      walker_ == kRowByRow ? CountBlocksOfDecodedRow() : CountBlocksOfDecodedColumns();
  return blocks * blockBytes_;
}

// Returns how many bytes the consumer `engine`, which reads a tensor, needs in the share buffer.
// The engine that writes the tensor needs `written` bytes.
uint64_t SizeRule::GetNeedOfConsumer(uint8_t engine, uint64_t written) const {
  switch (engine) {
    case kAenc:  // encodes data for memory
      return GetReadByEncoder();
    case kConv:
      return GetReadByConvolution();
    case kEwe:
      return GetReadByElementWise();
    case kPool:
      return GetReadByPool();
    case kTnps:  // the transposer: its need can depend on that of the writing engine
      return GetTransposed(written);
    case kResz:  // the resize
      return GetReadByResize();
    case kHsfl:  // the shuffler, which keeps data for later
      return GetReadByShuffler();
    default:  // the store engine, which writes to memory
      return GetReadByStore();
  }
}

// Returns how many bytes of the share buffer the element-wise engine needs for an operand: usually
// two blocks.
uint64_t SizeRule::GetReadByElementWise() const {
  if (GetConsumer<EweData>().broadcastsChannel) {
    constexpr uint32_t kColumnsOfTwoBlocks = 32;  // of an operand with a single channel
    return DivideCeil(layout_.tile.w, kColumnsOfTwoBlocks) * 2 * blockBytes_;
  }
  if (context_.isDirectLink) return 0;  // its input doesn't go through the share buffer
  return (context_.isX2Mode ? 4 : 2) * blockBytes_;
}

// Returns how many bytes of the share buffer the shuffler, which keeps data for later, needs for
// its input.
uint64_t SizeRule::GetReadByShuffler() const {
  const uint64_t bytes = producer_ == kPool ? kBlockBytes : blockBytes_;  // of a block
  if (walker_ == kRowByRow) return CountBlocksToLastChannels() * bytes;
  return (walker_ == kPlaneByPlane ? 1 : blocksC_) * bytes;
}

// Returns how many bytes the transposer needs if the blocks lie row by row. It needs as many as the
// engine at the other end of the connection, which needs `other` bytes, but rounded up to a
// multiple of `rowBytes`. If `other` is 0, the transposer needs room for all channels of a row of
// blocks.
uint64_t SizeRule::GetTransposedRowByRow(uint64_t other) const {
  if (other == kNoSize) return kNoSize;
  const uint64_t rowBytes = blocksW_ * blockBytes_;  // of a row of blocks with the same channels
  const bool isOtherKnown = other != 0;
  const uint64_t rows = isOtherKnown ? DivideCeil(other, rowBytes) : blocksC_;
  return rows * rowBytes;
}

// Returns how many bytes of the share buffer the transposer needs. The transposer can be the engine
// that writes the connection, or one that reads it. `other` is how many bytes the engine at the
// other end needs, or 0 if this isn't known yet.
uint64_t SizeRule::GetTransposed(uint64_t other) const {
  if (hasBlocksOf4Channels_) return blockBytes_;
  if (walker_ == kRowByRow) return GetTransposedRowByRow(other);
  if (walker_ == kPositionByPosition) {
    const uint64_t columns = kLineBytes / elementBytes_;
    return blocksC_ * DivideCeil(columns, block_.w) * blockBytes_;
  }
  return LogNoSize(producer_ == kTnps ? "Unsupported block walker mode XYC in Tnps as producer"
                                      : "Unsupported block walker mode XYC in Tnps as consumer");
}

// Returns how many blocks of a tile the share buffer holds up to the block in row `rows` and column
// `columns`, including this block. Rows and columns are counted in blocks, from 1. If there are
// several blocks at this position, with different channels, the one with the first channels counts.
uint64_t SizeRule::CountBlocksUpTo(uint64_t rows, uint64_t columns) const {
  const uint64_t wholeRows = rows - 1;
  if (walker_ == kRowByRow) return wholeRows * blocksW_ * blocksC_ + columns;
  if (walker_ == kPlaneByPlane) return wholeRows * blocksW_ + columns;
  const uint64_t positionsBefore = wholeRows * blocksW_ + columns - 1;
  return positionsBefore * blocksC_ + 1;
}

// The parameters of a convolution along one axis, which is either the height or the width.
struct ConvolutionAxis {
  uint32_t stride;   // of the layer, times the rows (or columns) that are computed at once
  uint32_t padding;  // before the input
  uint32_t history;  // rows (or columns) that a tile takes over from the one before it
};
ConvolutionAxis GetHeight(const ConvData& convolution) {
  const uint32_t rowsAtOnce = convolution.effY ? 2 : 1;
  return {convolution.strideY * rowsAtOnce, convolution.paddingY, convolution.histY};
}
ConvolutionAxis GetWidth(const ConvData& convolution) {
  const uint32_t columnsAtOnce = convolution.effX ? 2 : 1;
  return {convolution.strideX * columnsAtOnce, convolution.paddingX, convolution.histX};
}

// Returns for how many blocks along one axis the share buffer needs room if a convolution reads
// `strides * axis.stride` rows (or columns) at a time. A block has `blockExtent` rows (or columns).
uint64_t CountBlocksOfStrides(uint32_t strides, const ConvolutionAxis& axis, uint32_t blockExtent) {
  // The first read begins `startInBlock` rows (or columns) after the start of a block. This is 0 if
  // the tile has no padding and takes over no rows (or columns) from the tile before it.
  const uint32_t twoStrides = 2 * axis.stride;
  const uint32_t startInBlock = std::max(axis.padding % twoStrides, axis.history % twoStrides);
  return CountTouchedBlocks(strides * axis.stride, blockExtent, startInBlock);
}

// A convolution reads several rows and columns of pixels at a time: 2 * ConvolutionAxis::stride
// rows and 4 * ConvolutionAxis::stride columns. Return how many rows, or columns, of blocks must be
// in the share buffer for that.
uint64_t CountRowsOfBlocks(const ConvData& convolution, const BlockInfo& block) {
  return CountBlocksOfStrides(/*strides=*/2, GetHeight(convolution), block.h);
}
uint64_t CountColumnsOfBlocks(const ConvData& convolution, const BlockInfo& block) {
  return CountBlocksOfStrides(/*strides=*/4, GetWidth(convolution), block.w);
}

// Returns how many bytes of the share buffer a convolution needs for its input. The pixels that it
// reads at a time can lie in `rowsOfBlocks` rows and `columnsOfBlocks` columns of blocks. There
// must be room for the blocks with the first channels of these pixels, and for all blocks in
// between.
uint64_t SizeRule::GetReadByConvolution() const {
  const auto& convolution = GetConsumer<ConvData>();
  const uint64_t rowsOfBlocks = CountRowsOfBlocks(convolution, block_);
  const uint64_t columnsOfBlocks = CountColumnsOfBlocks(convolution, block_);
  const uint64_t bytes = CountBlocksUpTo(rowsOfBlocks, columnsOfBlocks) * blockBytes_;

  // The convolution can read its input in several modes. Mode 1 needs twice as much room.
  const bool needsDoubleRoom = convolution.actMode == 1;
  return needsDoubleRoom ? 2 * bytes : bytes;
}

// Returns how many bytes of the share buffer a global pool, whose window covers the whole image,
// needs for its input. With `needsWholeTile`, there must be room for all blocks of the tile.
// Otherwise, room for a single block is enough if only the pool reads the tile. If other engines
// read it, too, there must be room for its whole height and width, but only for the channels of one
// block.
uint64_t SizeRule::GetReadByGlobalPool(bool hasNoXyTiling) const {
  const bool needsWholeTile = hasNoXyTiling && walker_ == kRowByRow && layout_.tile.c > block_.c;
  if (needsWholeTile) return blocksW_ * blocksH_ * blocksC_ * blockBytes_;
  const bool isOnlyConsumer = llvm::isPowerOf2_32(context_.consumers);
  return (isOnlyConsumer ? 1 : blocksW_ * blocksH_) * blockBytes_;
}

// Returns how many blocks, one below the other, the window of a pool can touch. It touches the most
// if its first row is the last one of a block: 3 rows, for example, can touch two blocks of 4 rows.
uint64_t CountBlocksTouchedByWindow(uint8_t windowRows, uint32_t rowsPerBlock) {
  return 1 + DivideCeil(windowRows - 1, rowsPerBlock);
}

// Returns how many bytes of the share buffer a pool needs for its input: usually room for the rows
// of blocks that its window touches.
uint64_t SizeRule::GetReadByPool() const {
  const auto& pool = GetConsumer<PoolData>();
  if (pool.isGlobal) return GetReadByGlobalPool(pool.hasNoXyTiling);

  const uint64_t touchedRows = CountBlocksTouchedByWindow(pool.filterHeight, block_.h);
  const uint64_t rowBytes = blocksW_ * blockBytes_;  // of a row of blocks with the same channels
  if (walker_ == kRowByRow) {
    // There must be room for all channels of the touched rows. If the channels of the tile fit into
    // a line of 16 bytes, they count as one block.
    const uint64_t blocksOfChannels = DoChannelsFitLine(layout_.tile.c) ? 1 : blocksC_;
    return touchedRows * blocksOfChannels * rowBytes;
  }
  if (walker_ == kPlaneByPlane) {
    // Here, there must only be room for the channels of a single block. Normally, the rows that the
    // window touches are enough. If the channels of a block don't fit into a line of 16 bytes,
    // there must be room for all rows of the tile.
    const uint64_t neededRows = DoChannelsFitLine(block_.c) ? touchedRows : blocksH_;
    return neededRows * rowBytes;
  }
  return LogNoSize("Unknown status in Pool (consumer) for SB size calculation");
}

// A resize that shrinks the image reads its input in groups of rows. Returns how many groups must
// be in the share buffer at once. `scale` is the number of input rows for each row of the result.
uint64_t SizeRule::CountRowGroupsOfResize(float scale) const {
  // The share buffer must have the input for this many rows of the result.
  float resultRows = context_.is16Bit ? 5 : 7;
  if (hasBlocksOf4Channels_) resultRows = context_.is16Bit ? 11 : 15;
  const uint64_t inputRows = SaturatingCast<uint32_t>(scale * resultRows + 1);
  const uint64_t rowsPerGroup = (hasBlocksOf4Channels_ ? 8 : 4) / elementBytes_;
  return DivideCeil(inputRows, rowsPerGroup);
}

// Returns how many bytes of the share buffer a resize needs for its input. A resize that shrinks
// the height needs several groups of rows at once, see CountRowGroupsOfResize. Any other resize
// needs one group. A group takes as much room as two rows of blocks with all channels.
uint64_t SizeRule::GetReadByResize() const {
  const float scale = GetConsumer<ReszData>().scaleFactorH;  // input rows for each result row
  const bool shrinks = scale > 1;
  if (shrinks && layout_.block == kGBlk11) {
    return LogNoSize("Invalid block channel mode in Resize engine for input SB.");
  }
  const uint64_t rowGroups = shrinks ? CountRowGroupsOfResize(scale) : 1;
  constexpr uint64_t kBlocksPerGroup = 2;
  return RoundForResize(blocksW_ * blocksC_ * rowGroups * kBlocksPerGroup * blockBytes_);
}

// If the encoder (AENC) encodes a whole row first, it can begin when the first channels of all
// columns are in the share buffer. Returns how many blocks are in the share buffer by then.
uint64_t SizeRule::CountBlocksToBeginWithRow() const {
  return CountBlocksUpToPosition(/*column=*/blocksW_ - 1, /*channels=*/0);
}

// If the encoder (AENC) encodes all channels of some columns first, it can begin when all channels
// of the columns 0 to 16 are in the share buffer. Returns how many blocks are in the share buffer
// by then.
uint64_t SizeRule::CountBlocksToBeginWithChannels() const {
  constexpr uint32_t kLastColumn = 16;
  return CountBlocksUpToPosition(/*column=*/kLastColumn / block_.w, /*channels=*/blocksC_ - 1);
}

// Returns how many bytes of the share buffer the encoder (AENC) needs for its input. There must be
// room for the blocks that it needs before it can begin. Their number depends on what it encodes
// first: a whole row, or all channels of some columns.
uint64_t SizeRule::GetReadByEncoder() const {
  constexpr uint8_t kBeginsWithChannels = 0, kBeginsWithRow = 2;
  const uint8_t order = GetConsumer<AencData>().dramBlkMode;
  const bool isOrderSupported = order == kBeginsWithChannels || order == kBeginsWithRow;
  if (!isOrderSupported || walker_ == kPlaneByPlane) {
    return LogNoSize("Unknown status in Aenc for SB size calculation");
  }
  const uint64_t blocks =
      order == kBeginsWithRow ? CountBlocksToBeginWithRow() : CountBlocksToBeginWithChannels();
  return blocks * GetBytesOfBlock();
}

// Returns the bytes that the store engine needs for the result of a convolution or of a fully
// connected layer.
uint64_t SizeRule::GetStoredFromConvolution(const ConvData& convolution) const {
  if (convolution.isFullyConnected) {
    return elementBytes_ * AlignTo(uint64_t{layout_.tile.c} * convolution.fcBatch, kBlockBytes);
  }
  if (walker_ == kRowByRow) return CountBlocksToLastChannels() * blockBytes_;
  return (StoresRowsOfBlocks() ? blocksW_ : blocksC_) * blockBytes_;
}

// Returns the bytes that the store engine needs for a tensor that comes from the engine `writer`,
// either directly or through the element-wise engine. `writer` is the transposer, the resize, or an
// engine that brings tensors from memory.
uint64_t SizeRule::GetStoredFromLoaderTransposerOrResize(uint8_t writer) const {
  if (StoresRowsOfBlocks()) {
    const uint64_t rowsOfBlocks = writer == kResz ? 2 : 1;
    return rowsOfBlocks * blocksW_ * blockBytes_;
  }
  if (walker_ == kPositionByPosition) return blocksC_ * blockBytes_;
  if (walker_ == kRowByRow) return CountBlocksToLastChannels() * blockBytes_;
  // This message names the transposer (Tnps), but means the store engine.
  return LogNoSize("Unsupported block walker mode XYC in Tnps as consumer");
}

// Returns how many bytes of the share buffer the store engine needs for the result of a pool. There
// must be room for a row of blocks, but a single block is enough for the last channels. If a row
// has 3 blocks with the first channels and 3 with the last channels, for example, there must be
// room for 3 + 1 blocks.
uint64_t SizeRule::GetStoredFromPool() const {
  return CountBlocksToLastChannels() * GetBytesOfBlock();
}

// Returns how many bytes of the share buffer the store engine, which copies tensors to memory,
// needs for a tensor that comes from the engine `writer`, either directly or through the
// element-wise engine. `writerData` are the parameters of `writer`.
uint64_t SizeRule::GetStored(uint8_t writer, const EngineData& writerData) const {
  switch (writer) {
    case kConv:
      return GetStoredFromConvolution(std::get<ConvData>(writerData));
    case kPool:
      return GetStoredFromPool();
    case kEwe:  // the tensor went through several element-wise operations in a row
      return blockBytes_;
    case kAdec:  // decodes data from memory
    case kTnps:  // the transposer
    case kResz:  // the resize
    case kSbl:   // loads data from memory
      return GetStoredFromLoaderTransposerOrResize(writer);
    default:
      return LogNoSize("Unknown producer type");
  }
}

// Returns how many bytes of the share buffer the store engine, which copies tensors to memory,
// needs for its input.
uint64_t SizeRule::GetReadByStore() const {
  if (producer_ != kEwe) return GetStored(producer_, producerData_);
  // The element-wise engine has written the tensor. If its first operand came from a convolution,
  // for example, the store engine needs as many bytes as for a result of that convolution.
  const SBCtx& firstOperand = *std::get<EweData>(producerData_).firstInput;
  return GetStored(firstOperand.producer, firstOperand.producerData);
}

// Returns the name of the engine that writes a connection, for the log.
std::string_view GetProducerName(uint8_t producer) {
  constexpr std::string_view kNames[] = {"Adec", "Conv", "Ewe", "Pool", "Tnps", "Resz", "Sbl", ""};
  if (producer == 0) return "None";
  return llvm::isPowerOf2_32(producer) ? kNames[std::countr_zero(producer)] : "";
}

// Writes the layout of a connection's data to `os`, for the log.
void PrintLayout(std::ostream& os, const SBCtx& context) {
  const BlockInfo& block = GetBlockInfo(context.block);
  os << fmt::format("tile: (H:{}, W:{}, C:{}))\n", context.tile.h, context.tile.w, context.tile.c)
     << fmt::format("blk:  Block({}, shape:(H:{}, W:{}, C:{}))\n", block.name, block.h, block.w,
                    block.c)
     << fmt::format("blkMode: {}\ncached size: {}\n", static_cast<int>(context.walkerMode),
                    context.cachedSize * 4096);
}

// Prints the names of a connection's engines for the log: first the engine that writes the
// connection, then those that read it.
void PrintEngines(std::ostream& os, const SBCtx& context) {
  constexpr const char* kConsumers[] = {"Aenc", "Conv", "Ewe",  "Pool",
                                        "Tnps", "Resz", "Hsfl", "Ste"};
  os << "{ " << GetProducerName(context.producer) << " ==> ";
  for (uint32_t bit = 0; bit < 8; ++bit) {
    if (context.consumers >> bit & 1) os << kConsumers[bit] << ", ";
  }
  os << "} \n";
}

// Returns a description of a connection between engines for the log.
std::string Describe(const SBCtx& context) {
  std::ostringstream os;
  os << "==== SBCtx: ====\naddr: " << &context << '\n';
  PrintLayout(os, context);
  PrintEngines(os, context);
  os << (context.is16Bit ? "16Bit " : "8Bit ") << (context.isX2Mode ? "X2 mode" : "")
     << (context.isDirectLink ? "DirectLink " : "") << (context.isNeverStored ? "Fused" : "");
  os << "\nproducer data: ";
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
