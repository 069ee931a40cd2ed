#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

#include <llvm/ADT/ArrayRef.h>

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::ConvWeightMode;

// Groups of similar blocks. They help to define the sets further below, such as kLoaderWrites,
// which say what blocks an engine can write or read.
constexpr BlockSet kBlocksOf16To64Channels = BlockRange(kGBlk0, kGBlk5);
constexpr BlockSet kBlockOf4Channels = BlockMask(kGBlk9);   // with 8 rows and 16 columns
constexpr BlockSet kBlockOf8Channels = BlockMask(kGBlk11);  // with 4 rows and 16 columns
constexpr BlockSet kBlockOf16Channels = BlockMask(kGBlk0);  // with 4 rows and 8 columns
constexpr BlockSet kFCBlocks = BlockRange(kFCBlk0, kFCBlk3);
constexpr BlockSet kPool8Blocks = BlockRange(kPool8Blk0, kPool8Blk2);
constexpr BlockSet kPool16Blocks = BlockRange(kPool16Blk0, kPool16Blk2);
constexpr BlockSet kPoolBlocks = BlockRange(kPool8Blk0, kPool16Blk3);
constexpr BlockSet kTransposedBlocks = BlockMask(kTnpsBlk0, kTnpsBlk1);

// The kinds of blocks that each engine can write or read (see Blocks.h).
constexpr BlockSet kLoaderWrites = kBlocksOf16To64Channels | kBlockOf4Channels;
constexpr BlockSet kAdecWrites = BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk4, kGBlk5);
constexpr BlockSet kPoolReads = kBlocksOf16To64Channels | BlockMask(kGBlk11) | kTransposedBlocks;
constexpr BlockSet kGlobalPool8Reads =
    kTransposedBlocks | BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk11);
constexpr BlockSet kGlobalPool16Reads = BlockMask(kGBlk0, kGBlk11, kTnpsBlk0);
constexpr BlockSet kConvReads = kPoolReads | kPoolBlocks | BlockMask(kPoolBlk4, kTnpsBlk2);
constexpr BlockSet kEweReads =
    kPoolReads | kBlockOf4Channels | kFCBlocks | kPoolBlocks | BlockMask(kPoolBlk4);
constexpr BlockSet kAencReads =
    kAdecWrites | kTransposedBlocks |
    BlockMask(kGBlk11, kPool8Blk1, kPool8Blk2, kPool16Blk1, kPool16Blk2, kPoolBlk4);
constexpr BlockSet kTnpsReads =
    kAdecWrites | kBlockOf4Channels | kPool8Blocks | BlockMask(kGBlk11, kPoolBlk4);
constexpr BlockSet kReszReads = BlockMask(kGBlk0, kGBlk9, kGBlk11, kPoolBlk4, kTnpsBlk0);
constexpr BlockSet kHsflReads = kPoolReads | kPool8Blocks | kPool16Blocks | BlockMask(kPoolBlk4);
constexpr BlockSet kSteReads = kEweReads | BlockMask(kTnpsBlk2);
// The kinds of blocks that the store engine can read in the order XCY while another engine computes
// a tensor from the same blocks. In all other cases, the store engine can read all kinds in
// kSteReads.
constexpr BlockSet kSteReadsXCYWithOthers =
    BlockMask(kGBlk0, kPool8Blk2, kPool16Blk2, kPoolBlk4, kTnpsBlk0);

// If the input of the element-wise engine has one of these kinds of blocks, the result has the same
// kind. For other kinds, see kElementWiseChanges.
constexpr BlockSet kEweKeeps = kLoaderWrites | kFCBlocks | kPoolBlocks;

// Some engines can write another kind of blocks than they read. If the input of such an engine has
// one of the kinds `read`, the result has the kind `written`.
struct BlockChange {
  Block written;
  BlockSet read;
};
constexpr BlockChange kTransposes[] = {
    {kTnpsBlk0, kPool8Blocks | BlockMask(kGBlk0, kGBlk2, kGBlk5, kGBlk11, kPoolBlk4)},
    {kTnpsBlk1, BlockMask(kGBlk1, kGBlk4)},
    {kTnpsBlk2, kBlockOf4Channels},
};
// The element-wise engine can read blocks of the kinds PoolBlk4, TnpsBlk0, TnpsBlk1 and GBlk11, but
// can't write them. Its result has blocks of the kind GBlk0 or GBlk1 instead, as this table tells.
constexpr BlockChange kElementWiseChanges[] = {
    {kGBlk0, BlockMask(kPoolBlk4, kTnpsBlk0) | kBlockOf8Channels},
    {kGBlk1, BlockMask(kTnpsBlk1)},
};
constexpr BlockChange kResizes[] = {
    {kGBlk0, BlockMask(kGBlk0, kGBlk11, kPoolBlk4, kTnpsBlk0)},
    {kGBlk9, kBlockOf4Channels},
};

struct PoolBlocks {
  BlockSet read, written;
};
PoolBlocks GetPoolBlocks(const SBCtx& sb, const PoolData& pool) {
  if (!pool.isGlobal) return {kPoolReads, sb.is16Bit ? kPool16Blocks : kPool8Blocks};
  if (sb.is16Bit) return {kGlobalPool16Reads, BlockMask(kPool16Blk3, kPoolBlk4)};
  return {kGlobalPool8Reads, BlockMask(kPool8Blk3, kPoolBlk4)};
}

// Returns the shapes of blocks in which a convolution can write its result. For most convolutions,
// they depend on the weight mode, which says how many channels of how many pixels are computed at
// once. The modes that compute several pixels write blocks with few channels.
BlockSet GetConvolutionBlocks(const EngLinkCtx& connection) {
  const auto& data = std::get<ConvData>(connection.sb.producerData);
  if (data.isFullyConnected) return kFCBlocks;
  if (data.isDepthwise || data.hasDynamicWeights || !connection.weightMode)
    return kBlockOf16Channels;

  switch (*connection.weightMode) {
    case k4ChannelsOf4Pixels:  // for results with up to 4 channels
      return kBlockOf4Channels;
    case k16ChannelsOf2Pixels:  // for results with 8, 24, 40 or 56 channels: whole blocks of 8
      return kBlockOf8Channels;
    case k64ChannelsOfPixel:
      // If the element-wise engine takes the result directly from the convolution engine, without
      // the share buffer, blocks of 4 channels are impossible.
      if (connection.sb.isDirectLink) return kBlocksOf16To64Channels;
      // Through the share buffer, some results with up to 4 channels can have blocks of 4 channels.
      // For all other results, BlockCandidates removes `kBlockOf4Channels` from the set.
      return kBlocksOf16To64Channels | kBlockOf4Channels;
    default:  // computes 16 or 32 channels of a pixel
      return kBlockOf16Channels;
  }
}

// Returns a set with the block `written` if `incoming` contains one of the blocks `read`, else an
// empty set.
BlockSet GetWrittenIfRead(BlockSet incoming, BlockSet read, Block written) {
  return incoming & read ? BlockMask(written) : 0;
}

// Returns the kinds of blocks that an engine can write if its input can have the kinds `incoming`.
// Each element of `changes` has a kind that the engine writes, and the kinds from which it makes
// this kind.
BlockSet ApplyChanges(llvm::ArrayRef<BlockChange> changes, BlockSet incoming) {
  BlockSet blocks = 0;
  for (const auto& [written, read] : changes) blocks |= GetWrittenIfRead(incoming, read, written);
  return blocks;
}

// Returns the kinds of blocks that the element-wise engine can write if its input can have the
// kinds `incoming`. Normally, the result has the same kind of blocks as the input. The exceptions
// are in kElementWiseChanges.
BlockSet GetElementWiseBlocks(BlockSet incoming) {
  return (incoming & kEweKeeps) | ApplyChanges(kElementWiseChanges, incoming);
}

// Returns the shapes of blocks that a pool can write if its input can have the shapes `incoming`.
BlockSet GetBlocksOfPool(const SBCtx& sb, BlockSet incoming) {
  const PoolBlocks pool = GetPoolBlocks(sb, std::get<PoolData>(sb.producerData));
  return incoming & pool.read ? pool.written : 0;
}

// Returns the shapes of blocks in which the producer, the engine that writes the connection, can
// write its result, if the blocks of its input can have the shapes `incoming`.
BlockSet GetWritableBlocks(const EngLinkCtx& connection, BlockSet incoming) {
  switch (connection.sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:  // decodes data from memory
      return kAdecWrites;
    case kConv:
      return incoming & kConvReads ? GetConvolutionBlocks(connection) : 0;
    case kEwe:  // the element-wise engine
      return GetElementWiseBlocks(incoming);
    case kPool:
      return GetBlocksOfPool(connection.sb, incoming);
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

// Returns whether the rows and columns of the image aren't cut into tiles, or the tiles aren't
// known yet.
bool MayHaveOneTile(const TileCfg& cfg) {
  return !cfg.IsComplete() || (cfg.counts.h == 1 && cfg.counts.w == 1);
}

// Returns the tile size from which the room in the share buffer is computed. The result has the
// largest width and height of all tiles. If the first tile has more channels than the others, the
// result has `first.c` channels. Otherwise, the result has `next.c` channels, plus the rest of
// `first.c` that doesn't fill a line of 16 bytes. If the first tile has 20 channels of 8 bits, for
// example, and the others have 32, the result has 32 + 20 % 16 = 36 channels.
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

// Returns the kind of blocks that divides the tile into the fewest blocks, or the first one of
// several such kinds. `blocks` must not be empty.
uint8_t FindBlockWithLeastCount(BlockSet blocks, const TileSize& tile) {
  uint8_t best = TakeFirst(blocks);
  while (blocks != 0) {
    const uint8_t block = TakeFirst(blocks);
    if (CountBlocks(tile, block) < CountBlocks(tile, best)) best = block;
  }
  return best;
}

// Returns the order in which the engines should go through the blocks of a tile, or std::nullopt if
// `allowed` is empty.
std::optional<BlkWalkerMode> SelectWalkerMode(const SBCtx& sb, OrderSet allowed) {
  if (allowed & kOrderOfFullyConnected) return BlkWalkerMode::CXY;
  const bool prefersXYC = sb.consumers & (kConv | kHsfl) || sb.producer == kPool;
  if (prefersXYC && allowed & kOrderXYC) return BlkWalkerMode::XYC;
  if (allowed & kOrderCXY) return BlkWalkerMode::CXY;
  if (allowed & kOrderXYC) return BlkWalkerMode::XYC;
  if (allowed & kOrderXCY) return BlkWalkerMode::XCY;
  return std::nullopt;
}

// Returns the shapes of blocks that suit `connection.blockCModeRequirement`:
// - 16: all shapes that the engines support, except GBlk9 and TnpsBlk2
// - 4: only GBlk9 and TnpsBlk2, or all supported shapes if GBlk9 isn't among them
// - 0: all shapes that the engines support
BlockSet GetBlocksForFilledChannels(const EngLinkCtx& connection) {
  constexpr BlockSet kFilledUpTo4 = kBlockOf4Channels | BlockMask(kTnpsBlk2);
  const BlockSet blocks = connection.blockShapes;
  if (connection.blockCModeRequirement == 16) return blocks & ~kFilledUpTo4;
  if (connection.blockCModeRequirement == 4 && blocks & kBlockOf4Channels) return kFilledUpTo4;
  return blocks;
}

// Returns the shapes of blocks that suit a tensor which goes to memory, and which no engine reads
// to compute another tensor.
BlockSet GetBlocksForMemory(const EngLinkCtx& connection, const TileSize& tile) {
  constexpr BlockSet kBlocksOf4Or8Channels = kBlockOf4Channels | kBlockOf8Channels;
  const BlockSet blocks = GetBlocksForFilledChannels(connection);
  if (!(blocks & kBlocksOf4Or8Channels)) return blocks;

  // Only use GBlk9 (with 4 channels) or GBlk11 (with 8 channels) if this kind divides the tile into
  // the fewest blocks.
  const BlockSet best = BlockMask(FindBlockWithLeastCount(blocks, tile));
  const bool areWorthIt = best & kBlocksOf4Or8Channels;
  return areWorthIt ? best : blocks & ~kBlocksOf4Or8Channels;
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

// A shape of blocks for a tile in the share buffer, and the room that the tile needs with it.
struct BlockChoice {
  uint8_t block = kNoBlock;
  uint64_t bytes = 0;  // rounded up to a multiple of 8 KB
  uint64_t count = 0;  // blocks
};

// Returns the shape of `blocks` with which a tile needs the least room in the share buffer, or
// kNoBlock if the tile doesn't fit with any of them.
BlockChoice FindSmallestBlock(const SBCtx& sb, BlockSet blocks, const TileSize& tile) {
  constexpr uint64_t kRegionBytes = 8192;
  constexpr uint64_t kMaxBytes = kShareBufferSize - kRegionBytes;  // a region must stay free
  BlockChoice best;
  while (blocks != 0) {
    const uint8_t block = TakeFirst(blocks);
    const uint64_t bytes = GetShareBufferSize(sb, {tile, block, sb.walkerMode});
    if (bytes > kMaxBytes) continue;

    const BlockChoice choice = {block, AlignTo(bytes, kRegionBytes), CountBlocks(tile, block)};
    const bool isFirst = best.block == kNoBlock;
    const bool needsLess = choice.bytes < best.bytes;
    const bool hasFewerBlocks = choice.bytes == best.bytes && choice.count < best.count;
    if (isFirst || needsLess || hasFewerBlocks) best = choice;
  }
  return best;
}

// Returns `shapes` without the shapes that are for pools with the other type of data: 8-bit data if
// `is16Bit` is set, else 16-bit data.
BlockSet RemovePoolShapesOfOtherType(BlockSet shapes, bool is16Bit) {
  constexpr BlockSet kFor8Bit = BlockRange(kPool8Blk0, kPool8Blk3),
                     kFor16Bit = BlockRange(kPool16Blk0, kPool16Blk3);
  return shapes & ~(is16Bit ? kFor8Bit : kFor16Bit);
}

// A tile lies in the share buffer in blocks, such as 4 rows of 8 pixels with 16 channels. Chooses
// the shape of the blocks from `shapes`, so that the tile needs the least room. Records the choice
// in `connection`, or returns false if the tile doesn't fit with any of them.
bool ChooseBlock(SBCtx& connection, BlockSet shapes, const TileSize& tile) {
  // Some shapes are only for pools with 8-bit data, or only for pools with 16-bit data.
  const BlockSet possible = RemovePoolShapesOfOtherType(shapes, connection.is16Bit);
  const BlockChoice best = FindSmallestBlock(connection, possible, tile);
  if (best.block == kNoBlock) return false;

  connection.tile = tile;
  connection.block = best.block;
  constexpr uint64_t kSizeUnit = 4096;
  connection.cachedSize = best.bytes / kSizeUnit;  // leaves no rest: `bytes` is a multiple of 8192
  return true;
}

// Returns whether a global pool writes or reads the connection, while the image is cut into tiles.
bool HasTiledGlobalPool(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  const bool hasPool = sb.producer == kPool || sb.consumers & kPool;
  return hasPool && FindPool(sb)->isGlobal && !MayHaveOneTile(*connection.cfg);
}

// Returns the orders in which a pool that writes or reads the connection can go through the blocks
// of a tile.
OrderSet GetOrdersOfPool(const EngLinkCtx& connection) {
  if (HasTiledGlobalPool(connection)) return kOrderXYC;
  return kOrderXYC | kOrderXCY;
}

// Returns the orders in which the convolution engine can write the blocks of its result. The engine
// can't read the order kOrderOfFullyConnected, not even for another fully connected layer. So this
// returns an empty set if `inputOrders` only has this order.
OrderSet GetOrdersOfConvolution(const ConvData& convolution, OrderSet inputOrders) {
  if (inputOrders == kOrderOfFullyConnected) return 0;
  return convolution.isFullyConnected ? kOrderOfFullyConnected : kNormalOrders;
}

// Exchanges columns (X) and channels (C) in each of `orders`: XCY becomes CXY, and CXY becomes XCY.
// Leaves out all other orders.
OrderSet SwapColumnsAndChannels(OrderSet orders) {
  OrderSet swapped = 0;
  if (orders & kOrderXCY) swapped |= kOrderCXY;
  if (orders & kOrderCXY) swapped |= kOrderXCY;
  return swapped;
}

// Returns the orders in which the engine that writes the connection can go through the blocks of a
// tile. They can depend on the orders that are possible for its own input, `inputOrders`. CXY, for
// example, goes over all channels (C), then to the next column (X), and at last to the next row.
OrderSet GetWritableOrders(const EngLinkCtx& connection, OrderSet inputOrders) {
  const SBCtx& sb = connection.sb;
  switch (sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:
    case kSbl:  // both bring data from memory
      return kOrderCXY | kOrderXCY;
    case kConv:
      return GetOrdersOfConvolution(std::get<ConvData>(sb.producerData), inputOrders);
    case kPool:
      return inputOrders & GetOrdersOfPool(connection);
    case kTnps:  // the transposer
      return SwapColumnsAndChannels(inputOrders);
    case kResz:  // the resize writes in the order in which it reads, but doesn't support XYC
      return inputOrders & (kOrderCXY | kOrderXCY);
    default:  // the element-wise engine writes in the order in which it reads
      return inputOrders;
  }
}

// Returns whether the element-wise engine reads a single channel from the connection, and repeats
// it for each channel of its other operand.
bool IsChannelRepeated(const SBCtx& sb) {
  const auto* ewe = sb.FindConsumerData<EweData>();
  return ewe && ewe->broadcastsChannel;
}

// Returns the orders in which `engine` can read the blocks of a tile from the connection. CXY, for
// example, goes over all channels (C), then to the next column (X), and at last to the next row.
OrderSet GetReadableOrders(const EngLinkCtx& connection, uint8_t engine) {
  switch (engine) {
    case kConv:
    case kHsfl:  // the shuffler, which keeps data for later
      return kNormalOrders;
    case kEwe:  // the element-wise engine
      // If the engine repeats a single channel for all channels of the other operand, it can only
      // read the order CXY.
      if (IsChannelRepeated(connection.sb)) return kOrderCXY;
      return kNormalOrders | kOrderOfFullyConnected;
    case kPool:
      return GetOrdersOfPool(connection);
    case kSte:  // the store engine, which writes to memory
      return kOrderCXY | kOrderXCY | kOrderOfFullyConnected;
    default:  // the transposer, the resize, and the encoder
      return kOrderCXY | kOrderXCY;
  }
}

// A convolution that computes several pixels at once needs more of its input at a time. This
// function assumes 2 x 2 pixels if the convolution writes its result in blocks of 4 channels
// (GBlk9), 2 pixels of a row for blocks of 8 channels (GBlk11), and otherwise one pixel. Records
// this in `sb`, the connection from which the convolution reads.
void SetEffectiveStride(SBCtx& sb, uint8_t resultBlock) {
  for (EngineData& data : sb.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->effX = resultBlock == kGBlk9 || resultBlock == kGBlk11;
      convolution->effY = resultBlock == kGBlk9;
    }
  }
}

// The engine that writes the connection `sb` must write its blocks in the order `sb.walkerMode`.
// Returns the orders in which this engine can then read its own input. To write in the order CXY,
// for example, the transposer must read in the order XCY.
OrderSet GetSourceOrders(const SBCtx& sb) {
  const bool isCXY = sb.walkerMode == BlkWalkerMode::CXY;
  if (sb.producer == kConv) return kNormalOrders;
  if (sb.producer == kTnps) return isCXY ? kOrderXCY : kOrderCXY;
  return isCXY ? kOrderCXY | kOrderOfFullyConnected : 1u << static_cast<uint8_t>(sb.walkerMode);
}

// Returns whether the element-wise engine can take the data from the convolution without the share
// buffer. It must be the only consumer, take the data as its first operand, and get one pixel at a
// time.
bool CanBeDirect(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  const auto* ewe = sb.FindConsumerData<EweData>();
  const ConvWeightMode* mode = connection.weightMode;
  return mode && *mode != k4ChannelsOf4Pixels && *mode != k16ChannelsOf2Pixels &&
         sb.consumers == kEwe && ewe && ewe->firstInput == &sb;
}

// Returns whether the data of the connection can lie in blocks of 4 channels.
bool CanUseBlockOf4Channels(const EngLinkCtx& connection) {
  const bool isLoaded = connection.sb.producer == kSbl;
  const uint32_t channels = isLoaded ? connection.step->input.c : connection.step->output.c;
  const bool needs16Channels = connection.blockCModeRequirement == 16;
  return channels <= 4 && !needs16Channels && !IsChannelRepeated(connection.sb);
}

// The data of `connection` is computed from the data of `input`. If `input` has a
// `blockCModeRequirement`, which is 4 or 16, sets it for `connection`, too. If `connection` already
// has one, sets the smaller one of the two. But if a resize shrinks the height a lot,
// SetBlockCModeRequirement sets 16 instead of 4. Does nothing if the convolution engine writes
// `connection`.
void InheritChannelMultiple(EngLinkCtx& connection, const EngLinkCtx& input) {
  const uint32_t inherited = input.blockCModeRequirement, own = connection.blockCModeRequirement;
  if (connection.sb.producer == kConv || inherited == 0) return;
  SetBlockCModeRequirement(connection, own == 0 ? inherited : std::min(own, inherited));
}

// Returns the possible shapes of blocks for data from which an engine computes another tensor. For
// data that only goes to memory, GetBlocksForMemory is used instead.
BlockSet GetBlocksForReaders(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  // If the store engine reads the data, too, and the blocks have the order XCY, the store engine
  // supports fewer shapes.
  const bool isAlsoStored = sb.consumers & kSte;
  const bool hasFewerShapes = isAlsoStored && sb.walkerMode == BlkWalkerMode::XCY;
  const BlockSet blocks = connection.remainingShapes;
  return hasFewerShapes ? blocks & kSteReadsXCYWithOthers : blocks;
}

// Returns the shapes of blocks that suit the connection's tiles. They depend on whether an engine
// computes another tensor from the tiles, or whether the tiles only go to memory.
BlockSet GetSuitableBlocks(const EngLinkCtx& connection, const TileSize& tile) {
  const BlockSet blocks = connection.feedsAnotherConnection ? GetBlocksForReaders(connection)
                                                            : GetBlocksForMemory(connection, tile);
  // If a fully connected layer writes the data, its blocks must have as many channels as the tile.
  return RestrictFcBlock(connection.sb, blocks, tile);
}

// Engines pass on each tile in blocks, such as 4 rows of 8 pixels with 16 channels. Chooses the
// order of the blocks, called the walker, and their shape for this connection between engines.
// Returns false if nothing is left to choose from, or if the tile doesn't fit.
bool SelectLayout(EngLinkCtx& connection) {
  SBCtx& sb = connection.sb;
  const auto blockOrder = SelectWalkerMode(sb, connection.remainingOrders);
  if (!blockOrder) return false;
  sb.walkerMode = *blockOrder;

  const TileSize tile = GetTileExtent(connection);
  const bool isEmpty = tile.w == 0 || tile.h == 0 || tile.c == 0;
  return !isEmpty && ChooseBlock(sb, GetSuitableBlocks(connection, tile), tile);
}

}  // namespace

void SetBlockCModeRequirement(EngLinkCtx& connection, uint32_t value) {
  constexpr float kMaxScaleFor4Channels = 2.5f;  // input rows for each row of a resize's result
  const ReszData* resize = connection.sb.FindConsumerData<ReszData>();
  if (!resize) resize = std::get_if<ReszData>(&connection.sb.producerData);
  const bool shrinksTooMuch = resize && resize->scaleFactorH > kMaxScaleFor4Channels;
  connection.blockCModeRequirement = value == 4 && shrinksTooMuch ? 16 : value;
}

// Returns the shapes of blocks that all consumers, the engines that read the connection, can read.
static BlockSet GetReadableBlocks(const SBCtx& sb) {
  constexpr struct {
    Engine engine;
    BlockSet readable;
  } kEngines[] = {
      {kAenc, kAencReads},  // the encoder
      {kConv, kConvReads},  // the convolution engine
      {kEwe, kEweReads},    // the element-wise engine
      {kTnps, kTnpsReads},  // the transposer
      {kResz, kReszReads},  // the resize
      {kHsfl, kHsflReads},  // the shuffler, which keeps data for later
      {kSte, kSteReads},    // the store engine, which writes to memory
  };
  BlockSet blocks = ~BlockSet{0};
  for (const auto& [engine, readable] : kEngines) {
    if (sb.consumers & engine) blocks &= readable;
  }
  // What the pool engine can read depends on the kind of pool, so it isn't in the table.
  if (sb.consumers & kPool) blocks &= GetPoolBlocks(sb, *FindPool(sb)).read;
  return blocks;
}

// Returns the shapes of blocks that the connection's producer can write and all of its consumers
// can read. What the producer can write may depend on its own input, which can have the shapes
// `incoming`.
BlockSet BlockCandidates(const EngLinkCtx& connection, BlockSet incoming) {
  const BlockSet blocks =
      GetWritableBlocks(connection, incoming) & GetReadableBlocks(connection.sb);
  return CanUseBlockOf4Channels(connection) ? blocks : blocks & ~kBlockOf4Channels;
}

// Returns the orders in which all engines of `connection` can go through the blocks of a tile.
// `incoming` has the orders that are possible for the input of the writing engine.
OrderSet AllowedWalkerModes(const EngLinkCtx& connection, OrderSet incoming) {
  OrderSet orders = GetWritableOrders(connection, incoming);
  for (uint32_t bit = 0; bit < 8; ++bit) {
    const uint8_t engine = 1u << bit;
    if (connection.sb.consumers & engine) orders &= GetReadableOrders(connection, engine);
  }
  return orders;
}

// Returns the kinds of blocks from which an engine can make the kind `written`, or an empty set if
// `changes` has none.
static BlockSet GetBlocksThatBecome(uint8_t written, llvm::ArrayRef<BlockChange> changes) {
  for (const BlockChange& change : changes) {
    if (change.written == written) return change.read;
  }
  return 0;
}

// Returns the kinds of blocks that the element-wise engine can read if it must write the kind
// `written`. It writes most kinds as it reads them, and converts those in kElementWiseChanges.
static BlockSet GetSourcesOfElementWise(uint8_t written) {
  const BlockSet unchanged = BlockMask(written) & kEweKeeps;
  return unchanged | GetBlocksThatBecome(written, kElementWiseChanges);
}

// The engine that writes `connection` must write blocks of the shape `connection.sb.block`. Returns
// the shapes of blocks that this engine can then read as its input. To write TnpsBlk1, for example,
// the transposer must read GBlk1 or GBlk4.
BlockSet GetSourceBlocks(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  const uint8_t written = sb.block;
  switch (sb.producer) {
    // The shapes that a convolution or a pool can read don't depend on `written`, the shape of its
    // result.
    case kConv:
      return kConvReads;
    case kPool:
      return GetPoolBlocks(sb, std::get<PoolData>(sb.producerData)).read;

    // The element-wise engine, the transposer and the resize must read certain shapes to write the
    // shape `written`.
    case kEwe:  // the element-wise engine
      return GetSourcesOfElementWise(written);
    case kTnps:  // the transposer
      return GetBlocksThatBecome(written, kTransposes);
    case kResz:  // the resize
      return GetBlocksThatBecome(written, kResizes);

    default:  // not used: the loader and the decoder read from memory, and not in blocks
      return BlockMask(written);
  }
}

// The data of `connection` is computed from `connection.inputs`. Returns the shapes of blocks that
// all of these inputs can have.
static BlockSet GetShapesOfInputs(const EngLinkCtx& connection) {
  BlockSet shapes = kAllBlocks;
  for (const EngLinkCtx* input : connection.inputs) {
    shapes &= NormalizeInputBlocks(input->blockShapes);
  }
  return shapes;
}

// The data of `connection` is computed from `connection.inputs`. Returns the orders of blocks that
// all of these inputs can have. If there are no inputs, because the engine reads memory instead,
// returns kNormalOrders.
static OrderSet GetOrdersOfInputs(const EngLinkCtx& connection) {
  const bool readsMemory = connection.inputs.empty();
  if (readsMemory) return kNormalOrders;
  OrderSet orders = kNormalOrders | kOrderOfFullyConnected;
  for (const EngLinkCtx* input : connection.inputs) orders &= input->blockOrders;
  return orders;
}

// Finds out which shapes of blocks all engines of the connection support, and in which orders they
// can go through the blocks (the walker modes). What an engine can write can depend on its inputs,
// so these must be set up before.
static void SetSupportedLayouts(EngLinkCtx& connection) {
  connection.blockShapes = BlockCandidates(connection, GetShapesOfInputs(connection));
  connection.blockOrders = AllowedWalkerModes(connection, GetOrdersOfInputs(connection));
}

// A connection passes data from one engine to others, in blocks. Finds out which shapes and orders
// of blocks are possible for each connection. Returns false if a connection has no possible shape
// or order, or if its `sb` isn't valid (see IsValidSBCtx).
bool SetUpConnections(ConnectionList& connections) {
  // Data flows from the first connection to the last. Set them up in this order, since what an
  // engine can write depends on what it reads.
  for (EngLinkCtx& connection : connections) {
    // The element-wise engine can get some results of convolutions without the share buffer.
    if (connection.mayBeDirect) connection.sb.isDirectLink = CanBeDirect(connection);
    // The tile and the blocks needn't be chosen yet.
    if (!IsValidSBCtx(connection.sb, /*isComplete=*/false)) return false;

    // If an input has a `blockCModeRequirement`, it can also apply to this connection. Set it
    // first, since SetSupportedLayouts depends on it.
    for (const EngLinkCtx* input : connection.inputs) InheritChannelMultiple(connection, *input);
    SetSupportedLayouts(connection);
    const bool hasLayout = connection.blockShapes != 0 && connection.blockOrders != 0;
    if (!hasLayout) return false;
  }
  return true;
}

// A tensor was written in the tiles `written`, and a layer reads it in the tiles `read`. Returns
// whether the second tile of `read` lies within the second tile of `written`, along one axis. The
// layer can read a part of the tensor, which begins at row (or column) `partStart`. Positions in
// `read` count from there: 0 is row `partStart` of the tensor.
static bool ContainsSecondTile(const TileSeries& written, const TileSeries& read,
                               uint32_t TileSize::* axis, uint32_t partStart) {
  const uint64_t readStart = partStart + uint64_t{read.secondStart.*axis};
  const uint64_t readEnd = readStart + read.next.*axis;
  const uint64_t writtenStart = written.secondStart.*axis;
  const uint64_t writtenEnd = writtenStart + written.next.*axis;
  return readStart >= writtenStart && readEnd <= writtenEnd;
}

// A tensor was written in the tiles `written`, and a layer reads it in `count` tiles, `read`.
// Returns whether the first tile of `read` lies within the first tile of `written`, the second one
// within the second one, and so on, along one axis. The layer can read a part of the tensor, which
// begins at row (or column) `partStart`. Positions in `read` count from there: 0 is row `partStart`
// of the tensor.
static bool ContainsReadTiles(const TileSeries& written, const TileSeries& read, uint32_t count,
                              uint32_t TileSize::* axis, uint32_t partStart) {
  const uint32_t endOfFirstRead = partStart + read.first.*axis;  // in the whole tensor
  if (endOfFirstRead > written.first.*axis) return false;
  if (count == 1) return true;
  if (!ContainsSecondTile(written, read, axis, partStart)) return false;
  // The second tile of `read` lies within the second tile of `written`. This also holds for the
  // third tiles, and so on, if both series have the same distance from each tile to the next one.
  return count == 2 || read.step.*axis == written.step.*axis;
}

// Returns whether the first tile of `connection` contains the first tile that a later layer reads,
// the second tile contains the second one, and so on. The shuffler engine keeps the tensor of
// `connection` for this later layer, which can cut the tensor into other tiles.
bool HoldsKeptTensor(const EngLinkCtx& connection) {
  const KeptTensor& kept = *connection.kept;
  const TileSeries& written =
      connection.sb.producer == kSbl ? connection.cfg->input : connection.cfg->output;
  const TileSeries& read = kept.reader->input;
  const TileSize& counts = kept.reader->counts;
  return ContainsReadTiles(written, read, counts.h, &TileSize::h, kept.top) &&
         ContainsReadTiles(written, read, counts.w, &TileSize::w, kept.left);
}

// After a layout was chosen for `connection`, updates the connections from which its producer
// reads. They keep only those layouts that suit this choice.
static void RestrictInputs(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  for (EngLinkCtx* input : connection.inputs) {
    input->feedsAnotherConnection = true;
    input->remainingShapes &= GetSourceBlocks(connection);
    input->remainingOrders &= GetSourceOrders(sb);
    if (sb.producer == kConv) SetEffectiveStride(input->sb, sb.block);
  }
}

// A connection passes data from one engine to others, in blocks. Chooses the shape and the order of
// the blocks for each connection. Returns false if one of the connections has no possible shape or
// order, or if its data doesn't fit.
bool SelectLayouts(ConnectionList& connections) {
  // At first, each connection can have all shapes and orders of blocks that its engines support.
  // RestrictInputs can remove some of them later.
  for (EngLinkCtx& connection : connections) {
    connection.remainingShapes = connection.blockShapes;
    connection.remainingOrders = connection.blockOrders;
    connection.feedsAnotherConnection = false;  // RestrictInputs can set this
  }

  // Begin with the last connection. What an engine must write can restrict what it can read, so
  // each choice can leave fewer layouts for earlier connections.
  for (auto connection = connections.rbegin(); connection != connections.rend(); ++connection) {
    if (!SelectLayout(*connection)) return false;
    RestrictInputs(*connection);
  }
  return true;
}

}  // namespace quiren::zuna::V3_0
