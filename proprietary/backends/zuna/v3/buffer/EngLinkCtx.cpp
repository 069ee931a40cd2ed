#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

#include <llvm/ADT/ArrayRef.h>

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::ConvWeightMode;

// Sets of blocks from which the sets for engines below are made.
constexpr BlockSet kGeneralBlocks = BlockRange(kGBlk0, kGBlk5);
constexpr BlockSet kFewChannelsBlock = BlockMask(kGBlk9);  // for at most 4 channels
constexpr BlockSet kFCBlocks = BlockRange(kFCBlk0, kFCBlk3);
constexpr BlockSet kPool8Blocks = BlockRange(kPool8Blk0, kPool8Blk2);
constexpr BlockSet kPool16Blocks = BlockRange(kPool16Blk0, kPool16Blk2);
constexpr BlockSet kPoolBlocks = BlockRange(kPool8Blk0, kPool16Blk3);
constexpr BlockSet kTransposedBlocks = BlockMask(kTnpsBlk0, kTnpsBlk1);

// The blocks that engines can write or read.
constexpr BlockSet kLoaderWrites = kGeneralBlocks | kFewChannelsBlock;
constexpr BlockSet kAdecWrites = BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk4, kGBlk5);
constexpr BlockSet kPoolReads = kGeneralBlocks | BlockMask(kGBlk11) | kTransposedBlocks;
constexpr BlockSet kGlobalPool8Reads =
    kTransposedBlocks | BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk11);
constexpr BlockSet kGlobalPool16Reads = BlockMask(kGBlk0, kGBlk11, kTnpsBlk0);
constexpr BlockSet kConvReads = kPoolReads | kPoolBlocks | BlockMask(kPoolBlk4, kTnpsBlk2);
constexpr BlockSet kEweReads =
    kPoolReads | kFewChannelsBlock | kFCBlocks | kPoolBlocks | BlockMask(kPoolBlk4);
constexpr BlockSet kAencReads =
    kAdecWrites | kTransposedBlocks |
    BlockMask(kGBlk11, kPool8Blk1, kPool8Blk2, kPool16Blk1, kPool16Blk2, kPoolBlk4);
constexpr BlockSet kTnpsReads =
    kAdecWrites | kFewChannelsBlock | kPool8Blocks | BlockMask(kGBlk11, kPoolBlk4);
constexpr BlockSet kReszReads = BlockMask(kGBlk0, kGBlk9, kGBlk11, kPoolBlk4, kTnpsBlk0);
constexpr BlockSet kHsflReads = kPoolReads | kPool8Blocks | kPool16Blocks | BlockMask(kPoolBlk4);
constexpr BlockSet kSteReads = kEweReads | BlockMask(kTnpsBlk2);
// The blocks that the store engine can read in the order XCY if other engines read the tensor, too.
constexpr BlockSet kSteReadsXCYWithOthers =
    BlockMask(kGBlk0, kPool8Blk2, kPool16Blk2, kPoolBlk4, kTnpsBlk0);

// The element-wise engine writes these blocks if its input has them. Otherwise it writes GBlk0 or
// GBlk1.
constexpr BlockSet kEweKeeps = kLoaderWrites | kFCBlocks | kPoolBlocks;

// The transposer and the resize write the block `written` if they read one of `read`.
struct BlockChange {
  Block written;
  BlockSet read;
};
constexpr BlockChange kTransposes[] = {
    {kTnpsBlk0, kPool8Blocks | BlockMask(kGBlk0, kGBlk2, kGBlk5, kGBlk11, kPoolBlk4)},
    {kTnpsBlk1, BlockMask(kGBlk1, kGBlk4)},
    {kTnpsBlk2, kFewChannelsBlock},
};
constexpr BlockChange kResizes[] = {
    {kGBlk0, BlockMask(kGBlk0, kGBlk11, kPoolBlk4, kTnpsBlk0)},
    {kGBlk9, kFewChannelsBlock},
};

struct PoolBlocks {
  BlockSet read, written;
};
PoolBlocks GetPoolBlocks(const SBCtx& sb, const PoolData& pool) {
  if (!pool.isGlobal) return {kPoolReads, sb.is16Bit ? kPool16Blocks : kPool8Blocks};
  if (sb.is16Bit) return {kGlobalPool16Reads, BlockMask(kPool16Blk3, kPoolBlk4)};
  return {kGlobalPool8Reads, BlockMask(kPool8Blk3, kPoolBlk4)};
}

// Engines pass on tensors in blocks, which can have several shapes. Returns the shapes in which
// this convolution can write its result. They depend on its kind and on its weight mode, which says
// how many outputs it computes at once. GBlk0, for example, is a block with 4 rows, 8 columns and
// 16 channels.
BlockSet GetConvolutionBlocks(const EngLinkCtx& connection) {
  const auto& data = std::get<ConvData>(connection.sb.producerData);
  if (data.isFullyConnected) return kFCBlocks;
  if (data.isDepthwise || data.hasDynamicWeights || !connection.weightMode)
    return BlockMask(kGBlk0);

  switch (*connection.weightMode) {
    case ConvWeightMode::Wgt4OC:  // can write several shapes
      return connection.sb.isDirectLink ? kGeneralBlocks : kGeneralBlocks | kFewChannelsBlock;
    case ConvWeightMode::WgtOC4:  // computes 2 x 2 pixels at once, with up to 4 channels
      return kFewChannelsBlock;
    case ConvWeightMode::WgtOC8:  // computes 2 pixels at once, in blocks of 8 channels
      return BlockMask(kGBlk11);
    default:
      return BlockMask(kGBlk0);
  }
}

// Returns a set with the block `written` if `incoming` contains one of the blocks `read`, else an
// empty set.
BlockSet GetWrittenIfRead(BlockSet incoming, BlockSet read, Block written) {
  return incoming & read ? BlockMask(written) : 0;
}

// Returns the blocks that an engine can write if its input can have the blocks `incoming`.
// `changes` tells which block it writes for which ones that it reads.
BlockSet ApplyChanges(llvm::ArrayRef<BlockChange> changes, BlockSet incoming) {
  BlockSet blocks = 0;
  for (const auto& [written, read] : changes) blocks |= GetWrittenIfRead(incoming, read, written);
  return blocks;
}

// Returns the blocks that the element-wise engine can write if its input can have the blocks
// `incoming`. It writes most blocks as it reads them, and a few as GBlk0 or GBlk1.
BlockSet GetElementWiseBlocks(BlockSet incoming) {
  return (incoming & kEweKeeps) |
         GetWrittenIfRead(incoming, BlockMask(kPoolBlk4, kTnpsBlk0, kGBlk11), kGBlk0) |
         GetWrittenIfRead(incoming, BlockMask(kTnpsBlk1), kGBlk1);
}

// Engines pass on tensors in blocks, which can have several shapes. Returns the shapes in which the
// producer, the engine that writes this connection, can write its result. `incoming` are the shapes
// that the blocks of its input can have.
BlockSet GetWritableBlocks(const EngLinkCtx& connection, BlockSet incoming) {
  const SBCtx& sb = connection.sb;
  switch (sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:  // decodes data from memory
      return kAdecWrites;
    case kConv:  // the convolution engine
      // It writes the same shapes for any input that it can read at all.
      return incoming & kConvReads ? GetConvolutionBlocks(connection) : 0;
    case kEwe:  // the element-wise engine
      return GetElementWiseBlocks(incoming);
    case kPool: {
      const PoolBlocks pool = GetPoolBlocks(sb, std::get<PoolData>(sb.producerData));
      return incoming & pool.read ? pool.written : 0;
    }
    case kTnps:  // the transposer
      return ApplyChanges(kTransposes, incoming);
    case kResz:  // the resize
      return ApplyChanges(kResizes, incoming);
    case kSbl:  // loads data from memory
      return kLoaderWrites;
    default:
      return incoming;
  }
}

// Replaces PoolBlk4, TnpsBlk0 and TnpsBlk1 by the general blocks that have the same extents.
BlockSet NormalizeInputBlocks(BlockSet blocks) {
  constexpr BlockSet kLikeGBlk0 = BlockMask(kPoolBlk4, kTnpsBlk0),
                     kLikeGBlk1 = BlockMask(kTnpsBlk1);
  return (blocks & ~(kLikeGBlk0 | kLikeGBlk1)) | GetWrittenIfRead(blocks, kLikeGBlk0, kGBlk0) |
         GetWrittenIfRead(blocks, kLikeGBlk1, kGBlk1);
}

// Returns the parameters of the pool that writes or reads the connection, or nullptr.
const PoolData* FindPool(const SBCtx& sb) {
  const auto* data = std::get_if<PoolData>(&sb.producerData);
  return data ? data : sb.FindConsumerData<PoolData>();
}

// Returns whether the whole image is one tile, or its tiles aren't known yet.
bool MayHaveOneTile(const TileCfg& cfg) {
  return !cfg.IsComplete() || (cfg.counts.h == 1 && cfg.counts.w == 1);
}

// Returns how large the tiles are that go through the connection: the largest extent along each
// axis. If the first tile has no more channels than the others, those that it has beyond whole
// lines of 16 bytes are added to theirs.
TileSize GetTileExtent(const EngLinkCtx& connection) {
  const TileSeries& tiles =
      connection.sb.producer == kSbl ? connection.cfg->input : connection.cfg->output;
  const TileSize &first = tiles.first, &next = tiles.next;
  const uint32_t channelsPerLine = connection.sb.is16Bit ? 8 : 16;  // a line has 16 bytes
  return {std::max(first.w, next.w), std::max(first.h, next.h),
          first.c > next.c ? first.c : next.c + first.c % channelsPerLine};
}

// Removes the first kind of blocks from the set, and returns it. The set must not be empty.
uint8_t TakeFirst(BlockSet& blocks) {
  const uint8_t first = std::countr_zero(blocks);
  blocks &= blocks - 1;
  return first;
}

// Returns how many blocks of the kind `block` the tile consists of.
uint64_t CountBlocks(const TileSize& tile, uint8_t block) {
  const BlockInfo& info = GetBlockInfo(block);
  return DivideCeil(tile.h, info.h) * DivideCeil(tile.w, info.w) * DivideCeil(tile.c, info.c);
}

// Returns the first kind of blocks in the set of which the tile has the fewest. The set must not be
// empty.
uint8_t FindBlockWithLeastCount(BlockSet blocks, const TileSize& tile) {
  uint8_t best = TakeFirst(blocks);
  while (blocks != 0) {
    const uint8_t block = TakeFirst(blocks);
    if (CountBlocks(tile, block) < CountBlocks(tile, best)) best = block;
  }
  return best;
}

// Returns the order in which the engines should go through the blocks of a tile, or std::nullopt if
// `allowed` is empty. An order is named by its axes: with XCY, blocks side by side come first, then
// those with the next channels, and then those below.
std::optional<BlkWalkerMode> SelectWalkerMode(const SBCtx& sb, WalkerSet allowed) {
  if (allowed & kWalksFully) return BlkWalkerMode::CXY;
  const bool prefersXYC = sb.consumers & (kConv | kHsfl) || sb.producer == kPool;
  if (prefersXYC && allowed & kWalksXYC) return BlkWalkerMode::XYC;
  if (allowed & kWalksCXY) return BlkWalkerMode::CXY;
  if (allowed & kWalksXYC) return BlkWalkerMode::XYC;
  if (allowed & kWalksXCY) return BlkWalkerMode::XCY;
  return std::nullopt;
}

// Engines pass on tensors in blocks, which can have several shapes. Returns the shapes that suit a
// tensor which goes to memory, and which no engine reads to compute another tensor. `tile` is the
// size of the part that is computed at a time.
BlockSet GetBlocksForMemory(const EngLinkCtx& connection, const TileSize& tile) {
  // In memory, the channels of a pixel are filled up to a multiple of 4 or of 16, and each needs
  // other shapes. `blockCModeRequirement` is the number that is required there, if there is one.
  constexpr BlockSet kBlocksOf4Channels = BlockMask(kGBlk9, kTnpsBlk2);
  BlockSet blocks = connection.blocks;
  if (connection.blockCModeRequirement == 16) blocks &= ~kBlocksOf4Channels;
  if (connection.blockCModeRequirement == 4 && blocks & kFewChannelsBlock)
    blocks = kBlocksOf4Channels;

  // Take a block for few channels only if the tile consists of fewer blocks then.
  constexpr BlockSet kNarrowBlocks = BlockMask(kGBlk9, kGBlk11);
  if (!(blocks & kNarrowBlocks)) return blocks;
  const BlockSet best = BlockMask(FindBlockWithLeastCount(blocks, tile));
  return best & kNarrowBlocks ? best : blocks & ~kNarrowBlocks;
}

// If the data is the result of a fully connected layer, returns the block that has as many channels
// as the tile, or an empty set if `blocks` has none. Returns `blocks` for other data.
BlockSet RestrictFcBlock(const SBCtx& sb, BlockSet blocks, const TileSize& tile) {
  const auto* data = std::get_if<ConvData>(&sb.producerData);
  if (!data || !data->isFullyConnected) return blocks;
  for (const Block block : {kFCBlk0, kFCBlk1, kFCBlk2, kFCBlk3}) {
    if (tile.c == GetBlockInfo(block).c) return blocks & BlockMask(block);
  }
  return 0;
}

// Chooses a shape for the blocks in which a tile lies in the share buffer, the memory between
// engines. Takes the shape that needs the least room, counted in regions of 8 KB. If several need
// equally little, takes the one with which the tile has the fewest blocks. Returns false if no
// shape suits the width of the data and leaves at least one region free.
bool ChooseBlock(SBCtx& sb, BlockSet blocks, const TileSize& tile) {
  constexpr uint64_t kRegionBytes = 8192;  // of the smallest regions of the share buffer
  constexpr uint64_t kMaxBytes = kShareBufferSize - kRegionBytes;  // leaves one region free
  const BlockSet blocksForOtherWidth =
      sb.is16Bit ? BlockRange(kPool8Blk0, kPool8Blk3) : BlockRange(kPool16Blk0, kPool16Blk3);
  BlockSet candidates = blocks & ~blocksForOtherWidth;

  // The size and the number of blocks with the best shape so far. Any shape that fits needs less
  // than the whole share buffer, so the first one replaces these values.
  uint8_t best = kNoBlock;
  uint64_t leastBytes = kShareBufferSize, leastCount = 0;
  while (candidates != 0) {
    const uint8_t block = TakeFirst(candidates);
    const uint64_t bytes = GetShareBufferSize(sb, {tile, block, sb.walkerMode});
    if (bytes > kMaxBytes) continue;  // also if it is kNoSize: an engine can't use this shape

    const uint64_t roundedBytes = AlignTo(bytes, kRegionBytes);
    const uint64_t count = CountBlocks(tile, block);
    const bool isBetter =
        roundedBytes < leastBytes || (roundedBytes == leastBytes && count < leastCount);
    if (isBetter) {
      leastBytes = roundedBytes;
      leastCount = count;
      best = block;
    }
  }

  // Record the choice in the connection.
  constexpr uint64_t kSizeUnit = 4096;  // of `cachedSize`
  sb.tile = tile;
  sb.block = best;
  sb.cachedSize = leastBytes / kSizeUnit;
  return best != kNoBlock;
}

// Returns the orders in which the engine that writes a connection (the producer) can go through the
// blocks of a tile. With XCY, for example, blocks side by side come first, then those with the next
// channels, and then those below. `incoming` are the orders in which the producer can get its own
// input. `hasTiledGlobalPool` tells whether the connection belongs to a global pool, whose window
// covers the whole image, while the image is cut into several tiles.
WalkerSet GetWritableWalkers(const SBCtx& sb, WalkerSet incoming, bool hasTiledGlobalPool) {
  switch (sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:
    case kSbl:  // both bring data from memory
      return kWalksCXY | kWalksXCY;
    case kConv:
      // kWalksFully stands for the results of fully connected layers, which it can't read.
      if (incoming == kWalksFully) return 0;
      return std::get<ConvData>(sb.producerData).isFullyConnected ? kWalksFully : kWalksAll;
    case kPool:
      return incoming & ~(kWalksCXY | kWalksFully | (hasTiledGlobalPool ? kWalksXCY : 0));
    case kTnps:  // the transposer exchanges columns and channels
      return (incoming & kWalksXCY ? kWalksCXY : 0) | (incoming & kWalksCXY ? kWalksXCY : 0);
    case kResz:  // the resize
      return incoming & ~(kWalksXYC | kWalksFully);
    default:
      return incoming;
  }
}

// A convolution that writes its result in blocks for few channels can compute several neighbouring
// pixels at once. Then it needs more of its input at a time. Records this in the connection `sb`,
// from which the convolution reads.
void SetEffectiveStride(SBCtx& sb, uint8_t resultBlock) {
  for (EngineData& data : sb.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->effX = resultBlock == kGBlk9 || resultBlock == kGBlk11;
      convolution->effY = resultBlock == kGBlk9;
    }
  }
}

// Returns the orders of blocks in which the producer of `sb` can read its own input, if it writes
// in the order that was chosen for `sb`.
WalkerSet GetSourceWalkers(const SBCtx& sb) {
  const bool isCXY = sb.walkerMode == BlkWalkerMode::CXY;
  if (sb.producer == kConv) return kWalksAll;
  if (sb.producer == kTnps) return isCXY ? kWalksXCY : kWalksCXY;
  return isCXY ? kWalksCXY | kWalksFully : 1u << static_cast<uint8_t>(sb.walkerMode);
}

// Returns whether the element-wise engine can take the data from the convolution without the share
// buffer. It must be the only consumer, take the data as its first operand, and get one pixel at a
// time.
bool CanBeDirect(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  const auto* ewe = sb.FindConsumerData<EweData>();
  const ConvWeightMode* mode = connection.weightMode;
  return mode && *mode != ConvWeightMode::WgtOC4 && *mode != ConvWeightMode::WgtOC8 &&
         sb.consumers == kEwe && ewe && ewe->firstInput == &sb;
}

}  // namespace

void SetBlockCModeRequirement(EngLinkCtx& connection, uint32_t value) {
  constexpr float kMaxScaleFor4Channels = 2.5f;  // input rows for each row of a resize's result
  const ReszData* resize = connection.sb.FindConsumerData<ReszData>();
  if (!resize) resize = std::get_if<ReszData>(&connection.sb.producerData);
  const bool shrinksTooMuch = resize && resize->scaleFactorH > kMaxScaleFor4Channels;
  connection.blockCModeRequirement = value == 4 && shrinksTooMuch ? 16 : value;
}

// A connection is a tensor that one engine, the producer, passes to others, the consumers. It
// consists of blocks. Returns the shapes of blocks that the producer can write and all consumers
// can read. `incoming` are the shapes that the blocks of the producer's own input can have. The
// result is empty if the engines don't suit each other.
BlockSet BlockCandidates(const EngLinkCtx& connection, BlockSet incoming) {
  const SBCtx& sb = connection.sb;
  BlockSet blocks = GetWritableBlocks(connection, incoming);

  // Keep only those that each consumer can read.
  const struct {
    Engine engine;
    BlockSet readable;
  } consumers[] = {{kAenc, kAencReads}, {kConv, kConvReads}, {kEwe, kEweReads}, {kTnps, kTnpsReads},
                   {kResz, kReszReads}, {kHsfl, kHsflReads}, {kSte, kSteReads}};
  for (const auto& [engine, readable] : consumers) {
    if (sb.consumers & engine) blocks &= readable;
  }
  if (sb.consumers & kPool) blocks &= GetPoolBlocks(sb, *FindPool(sb)).read;

  // There is a shape for tensors with at most four channels.
  const auto* ewe = sb.FindConsumerData<EweData>();
  const uint32_t channels =
      sb.producer == kSbl ? connection.step->input.c : connection.step->output.c;
  const bool canUseBlockForFewChannels =
      channels <= 4 && connection.blockCModeRequirement != 16 && !(ewe && ewe->broadcastsChannel);
  return canUseBlockForFewChannels ? blocks : blocks & ~kFewChannelsBlock;
}

// An engine goes through the blocks of a tile in a certain order, its walker mode. With XCY, for
// example, blocks side by side come first, then those with the next channels, and then those below.
// Returns the orders that the engine which writes this connection (the producer) and all that read
// it (the consumers) support. `incoming` are the orders in which the producer can get its input.
WalkerSet AllowedWalkerModes(const EngLinkCtx& connection, WalkerSet incoming) {
  const SBCtx& sb = connection.sb;
  const bool hasPool = sb.producer == kPool || sb.consumers & kPool;
  const bool hasTiledGlobalPool =
      hasPool && FindPool(sb)->isGlobal && !MayHaveOneTile(*connection.cfg);

  // Begin with the orders in which the producer can write, and remove those in which one of the
  // consumers can't read.
  WalkerSet walkers = GetWritableWalkers(sb, incoming, hasTiledGlobalPool);
  if (sb.consumers & (kAenc | kConv | kPool | kTnps | kResz | kHsfl)) walkers &= ~kWalksFully;
  if (sb.consumers & (kAenc | kTnps | kResz | kSte)) walkers &= ~kWalksXYC;
  if (sb.consumers & kPool) walkers &= ~(kWalksCXY | (hasTiledGlobalPool ? kWalksXCY : 0));

  // The element-wise engine can repeat the only channel of its second operand for all channels of
  // the first one. Then only one order is left.
  const auto* ewe = sb.FindConsumerData<EweData>();
  return ewe && ewe->broadcastsChannel ? walkers & kWalksCXY : walkers;
}

// Engines pass on tensors in blocks, which can have several shapes. The shape of the blocks in this
// connection has been chosen. Returns the shapes from which the engine that writes them, the
// producer, can make them. So this restricts the connection that brings the producer's input.
BlockSet GetSourceBlocks(const EngLinkCtx& connection) {
  const uint8_t outputBlock = connection.sb.block;
  // Returns the shapes `read` of the element of `blockChanges` that writes the chosen one.
  const auto findSources = [&](const auto& blockChanges) -> BlockSet {
    for (const auto& [written, read] : blockChanges) {
      if (written == outputBlock) return read;
    }
    return 0;
  };
  switch (connection.sb.producer) {
    case kConv:  // what it writes doesn't depend on the shape that it reads
      return kConvReads;
    case kEwe:  // writes most shapes as it reads them, but some become GBlk0 or GBlk1
      if (outputBlock == kGBlk0) return BlockMask(kGBlk0, kGBlk11, kPoolBlk4, kTnpsBlk0);
      if (outputBlock == kGBlk1) return BlockMask(kGBlk1, kTnpsBlk1);
      return BlockMask(outputBlock) & kEweKeeps;
    case kPool:
      return GetPoolBlocks(connection.sb, std::get<PoolData>(connection.sb.producerData)).read;
    case kTnps:  // the transposer
      return findSources(kTransposes);
    case kResz:  // the resize
      return findSources(kResizes);
    default:
      return BlockMask(outputBlock);
  }
}

// Each connection is a tensor that one engine passes to others on the chip. Finds out in which
// shapes of blocks, and in which orders (walkers), all engines of each connection can handle it.
// What an engine can write depends on what it reads, so this begins with the first connection.
// Returns false if the engines of a connection don't suit each other, or if its description isn't
// valid.
bool SetUpConnections(ConnectionList& connections) {
  for (EngLinkCtx& connection : connections) {
    SBCtx& sb = connection.sb;
    if (connection.mayBeDirect) sb.isDirectLink = CanBeDirect(connection);
    if (!IsValidSBCtx(sb, /*isComplete=*/false)) return false;

    // Find out which blocks and orders the producer's input can have. Only another connection can
    // bring the result of a fully connected layer, which has an order of its own (kWalksFully).
    BlockSet inputBlocks = kAllBlocks;
    WalkerSet inputWalkers = kWalksAll | (connection.inputs.empty() ? 0 : kWalksFully);
    for (const EngLinkCtx* input : connection.inputs) {
      inputBlocks &= NormalizeInputBlocks(input->blocks);
      inputWalkers &= input->walkers;
      // If 4 or 16 channels of the input must lie side by side in memory, the same applies to this
      // connection, except for the result of a convolution. The smaller number counts.
      const uint32_t wanted = input->blockCModeRequirement, own = connection.blockCModeRequirement;
      if (sb.producer != kConv && wanted != 0) {
        SetBlockCModeRequirement(connection, own == 0 ? wanted : std::min(own, wanted));
      }
    }

    // Keep what all engines of this connection support.
    connection.blocks = BlockCandidates(connection, inputBlocks);
    connection.walkers = AllowedWalkerModes(connection, inputWalkers);
    if (connection.blocks == 0 || connection.walkers == 0) return false;
  }
  return true;
}

// A tensor was written in tiles, and another layer reads a part of it in tiles of its own. Returns
// whether each tile that is read lies within the written tile with the same number, along one axis.
// `count` is the number of tiles that are read, and `offset` tells how many rows, or columns, lie
// before the part in the tensor.
static bool ContainsReadTiles(const TileSeries& written, const TileSeries& read, uint32_t count,
                              uint32_t TileSize::* axis, uint32_t offset) {
  // Compare the first tiles. Both begin at 0 in their tensor.
  if (offset + read.first.*axis > written.first.*axis) return false;
  if (count == 1) return true;

  // Compare the second tiles.
  const uint64_t readStart = offset + uint64_t{read.secondStart.*axis};
  const uint64_t readEnd = readStart + read.next.*axis;
  const uint64_t writtenStart = written.secondStart.*axis;
  const uint64_t writtenEnd = writtenStart + written.next.*axis;
  if (readStart < writtenStart || readEnd > writtenEnd) return false;

  // Further tiles lie in the same way if both series have the same step.
  return count == 2 || read.step.*axis == written.step.*axis;
}

// The shuffler engine keeps a tensor for a later layer, which reads it in tiles of its own. Returns
// whether each of these tiles lies within the tile that was written, so that all of its rows and
// columns are there.
bool HoldsKeptTensor(const EngLinkCtx& connection) {
  const KeptTensor& kept = *connection.kept;
  const TileSeries& written =
      connection.sb.producer == kSbl ? connection.cfg->input : connection.cfg->output;
  const TileSeries& read = kept.reader->input;
  const TileSize& counts = kept.reader->counts;
  return ContainsReadTiles(written, read, counts.h, &TileSize::h, kept.top) &&
         ContainsReadTiles(written, read, counts.w, &TileSize::w, kept.left);
}

// Chooses for each connection, which is a tensor that one engine passes to others, the shape of its
// blocks, and the order in which engines go through them (the walker). Begins with the last
// connection, because each choice restricts the earlier connections that the same engine reads.
// Returns false if nothing is left to choose from.
bool SelectLayouts(ConnectionList& connections) {
  for (EngLinkCtx& connection : connections) {
    connection.blocksForReaders = connection.blocks;
    connection.walkersForReaders = connection.walkers;
    connection.isRead = false;
  }

  for (auto connection = connections.rbegin(); connection != connections.rend(); ++connection) {
    // Choose the walker.
    SBCtx& sb = connection->sb;
    const auto mode = SelectWalkerMode(sb, connection->walkersForReaders);
    if (!mode) return false;
    sb.walkerMode = *mode;

    // Choose the block. If another connection depends on this one, its choice has already
    // restricted the blocks that are possible here.
    const TileSize tile = GetTileExtent(*connection);
    if (tile.w == 0 || tile.h == 0 || tile.c == 0) return false;
    BlockSet blocks =
        connection->isRead ? connection->blocksForReaders : GetBlocksForMemory(*connection, tile);
    if (connection->isRead && sb.consumers & kSte && *mode == BlkWalkerMode::XCY)
      blocks &= kSteReadsXCYWithOthers;
    if (!ChooseBlock(sb, RestrictFcBlock(sb, blocks, tile), tile)) return false;

    // Restrict the connections that this one's producer reads.
    for (EngLinkCtx* input : connection->inputs) {
      input->isRead = true;
      input->blocksForReaders &= GetSourceBlocks(*connection);
      input->walkersForReaders &= GetSourceWalkers(sb);
      // The shape of its result's blocks decides how much input a convolution needs at a time.
      if (sb.producer == kConv) SetEffectiveStride(input->sb, sb.block);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V3_0
