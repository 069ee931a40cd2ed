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

// The blocks that engines can write or read.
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
// The blocks that the store engine can read row by row (XCY) if other engines read the tensor, too.
constexpr BlockSet kSteReadsXCYWithOthers =
    BlockMask(kGBlk0, kPool8Blk2, kPool16Blk2, kPoolBlk4, kTnpsBlk0);

// If the element-wise engine reads one of these blocks, it writes the same one. It converts other
// blocks, see kElementWiseChanges.
constexpr BlockSet kEweKeeps = kLoaderWrites | kFCBlocks | kPoolBlocks;

// An engine that changes blocks writes the block `written` if it reads one of `read`.
struct BlockChange {
  Block written;
  BlockSet read;
};
constexpr BlockChange kTransposes[] = {
    {kTnpsBlk0, kPool8Blocks | BlockMask(kGBlk0, kGBlk2, kGBlk5, kGBlk11, kPoolBlk4)},
    {kTnpsBlk1, BlockMask(kGBlk1, kGBlk4)},
    {kTnpsBlk2, kBlockOf4Channels},
};
// The element-wise engine doesn't write all blocks as it reads them. PoolBlk4 and TnpsBlk0 are just
// other names for the shape of GBlk0, and TnpsBlk1 for that of GBlk1. GBlk11, which has 8 channels,
// becomes GBlk0, which has 16.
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
      // Blocks of 4 channels must go through the share buffer. So they are impossible if the
      // element-wise engine takes the result directly from the convolution engine.
      if (connection.sb.isDirectLink) return kBlocksOf16To64Channels;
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

// Returns the blocks that an engine can write if its input can have the blocks `incoming`.
// `changes` tells which blocks the engine converts into which.
BlockSet ApplyChanges(llvm::ArrayRef<BlockChange> changes, BlockSet incoming) {
  BlockSet blocks = 0;
  for (const auto& [written, read] : changes) blocks |= GetWrittenIfRead(incoming, read, written);
  return blocks;
}

// Returns the blocks that the element-wise engine can write if its input can have the blocks
// `incoming`. It writes most blocks as it reads them.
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

// Returns the largest extents of the tiles that go through the connection. If the first tile
// doesn't have more channels than the others, its channels beyond whole lines of 16 bytes are
// added. If it has 20 8-bit channels and the others have 32, for example, returns 36 channels.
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

// In memory, each pixel is normally filled up to a multiple of 4 channels, or to whole lines of 16
// bytes. Returns the shapes of blocks that suit what this connection requires.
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

  // Only use general blocks of 4 or 8 channels if they divide the tile into the fewest blocks.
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

// Returns the orders in which the convolution engine can write the blocks of its result. Returns an
// empty set if its input can only have the order of fully connected layers, which it can't read.
OrderSet GetOrdersOfConvolution(const ConvData& convolution, OrderSet inputOrders) {
  if (inputOrders == kOrderOfFullyConnected) return 0;
  return convolution.isFullyConnected ? kOrderOfFullyConnected : kNormalOrders;
}

// Returns the orders that `orders` become if columns (X) and channels (C) change places. Leaves out
// all but CXY and XCY.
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

// A convolution that writes its result in blocks of 4 or 8 channels counts as one that computes
// several neighbouring pixels at once. Such a convolution needs more of its input at a time.
// Records this in the connection `sb`, from which the convolution reads.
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

// In memory, each pixel is normally filled up to a multiple of 4 channels, or to whole lines of 16
// bytes. If the input of an engine requires one of these, its result normally requires it, too.
// Results of convolutions don't. If both are required for a result, the multiple of 4 normally
// counts.
void InheritChannelMultiple(EngLinkCtx& connection, const EngLinkCtx& input) {
  const uint32_t inherited = input.blockCModeRequirement, own = connection.blockCModeRequirement;
  if (connection.sb.producer == kConv || inherited == 0) return;
  SetBlockCModeRequirement(connection, own == 0 ? inherited : std::min(own, inherited));
}

// Returns the shapes of blocks that suit a connection from which an engine computes another tensor.
BlockSet GetBlocksForReaders(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  // The store engine supports fewer shapes if other engines read the connection, too, and the
  // blocks lie row by row (XCY).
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
  } kEngines[] = {{kAenc, kAencReads}, {kConv, kConvReads}, {kEwe, kEweReads}, {kTnps, kTnpsReads},
                  {kResz, kReszReads}, {kHsfl, kHsflReads}, {kSte, kSteReads}};
  BlockSet blocks = ~BlockSet{0};
  for (const auto& [engine, readable] : kEngines) {
    if (sb.consumers & engine) blocks &= readable;
  }
  if (sb.consumers & kPool) blocks &= GetPoolBlocks(sb, *FindPool(sb)).read;
  return blocks;
}

// Returns the shapes of blocks that all engines of the connection support, if the producer's own
// input can have the shapes `incoming`.
BlockSet BlockCandidates(const EngLinkCtx& connection, BlockSet incoming) {
  const BlockSet blocks =
      GetWritableBlocks(connection, incoming) & GetReadableBlocks(connection.sb);
  return CanUseBlockOf4Channels(connection) ? blocks : blocks & ~kBlockOf4Channels;
}

// Returns the orders in which all engines of the connection can go through the blocks of a tile, if
// the producer can get its own input in the orders `incoming`.
OrderSet AllowedWalkerModes(const EngLinkCtx& connection, OrderSet incoming) {
  OrderSet orders = GetWritableOrders(connection, incoming);
  for (uint32_t bit = 0; bit < 8; ++bit) {
    const uint8_t engine = 1u << bit;
    if (connection.sb.consumers & engine) orders &= GetReadableOrders(connection, engine);
  }
  return orders;
}

// Returns the blocks from which an engine can make the block `written`, or an empty set if there
// are none. `changes` tells which blocks the engine converts into which.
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

// The producer, the engine that writes the connection, must write blocks of the shape `sb.block`.
// Returns the shapes of blocks from which it can compute these.
BlockSet GetSourceBlocks(const EngLinkCtx& connection) {
  const SBCtx& sb = connection.sb;
  switch (sb.producer) {
    // A convolution or a pool can read any shape that it supports, whatever it must write.
    case kConv:
      return kConvReads;
    case kPool:
      return GetPoolBlocks(sb, std::get<PoolData>(sb.producerData)).read;

    // The other engines can only write a certain shape if they read one that suits it.
    case kEwe:  // the element-wise engine
      return GetSourcesOfElementWise(sb.block);
    case kTnps:  // the transposer
      return GetBlocksThatBecome(sb.block, kTransposes);
    case kResz:  // the resize
      return GetBlocksThatBecome(sb.block, kResizes);
    default:  // not used: the loader and the decoder read from memory, and not in blocks
      return BlockMask(sb.block);
  }
}

// Returns the shapes of blocks that are possible for all inputs of the engine that writes the
// connection.
static BlockSet GetShapesOfInputs(const EngLinkCtx& connection) {
  BlockSet shapes = kAllBlocks;
  for (const EngLinkCtx* input : connection.inputs) {
    shapes &= NormalizeInputBlocks(input->blockShapes);
  }
  return shapes;
}

// Returns the orders of blocks that are possible for all inputs of the engine that writes the
// connection.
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
// of blocks are possible for each connection. Returns false if there are none for one of them, or
// if its description isn't valid.
bool SetUpConnections(ConnectionList& connections) {
  // Begin with the first connection, since what an engine can write depends on what it reads.
  for (EngLinkCtx& connection : connections) {
    // The element-wise engine can get some results of convolutions without the share buffer.
    if (connection.mayBeDirect) connection.sb.isDirectLink = CanBeDirect(connection);
    // The layout may not be chosen yet, so the description needn't be complete.
    if (!IsValidSBCtx(connection.sb, /*isComplete=*/false)) return false;

    // If the pixels of an input must be filled up to whole lines in memory, for example, this
    // normally holds for the result, too. Then it can't have blocks of 4 channels.
    for (const EngLinkCtx* input : connection.inputs) InheritChannelMultiple(connection, *input);

    SetSupportedLayouts(connection);
    if (connection.blockShapes == 0 || connection.blockOrders == 0) return false;
  }
  return true;
}

// Returns whether the second tile that a layer reads lies within the second tile that was written.
// If the layer only reads a part of the tensor, `read` counts from the start of this part.
static bool ContainsSecondTile(const TileSeries& written, const TileSeries& read,
                               uint32_t TileSize::* axis, uint32_t partStart) {
  const uint64_t readStart = partStart + uint64_t{read.secondStart.*axis};
  const uint64_t readEnd = readStart + read.next.*axis;
  const uint64_t writtenStart = written.secondStart.*axis;
  const uint64_t writtenEnd = writtenStart + written.next.*axis;
  return readStart >= writtenStart && readEnd <= writtenEnd;
}

// Returns whether each of the `count` tiles that a layer reads lies within the written tile with
// the same number, along one axis. If the layer only reads a part of the tensor, the tiles `read`
// are counted from row (or column) `partStart` of the tensor.
static bool ContainsReadTiles(const TileSeries& written, const TileSeries& read, uint32_t count,
                              uint32_t TileSize::* axis, uint32_t partStart) {
  const uint32_t endOfFirstRead = partStart + read.first.*axis;  // in the whole tensor
  if (endOfFirstRead > written.first.*axis) return false;
  if (count == 1) return true;
  if (!ContainsSecondTile(written, read, axis, partStart)) return false;
  // If there are more than two tiles, `read` and `written` must have the same step. Then each
  // further tile that is read also lies within the written one with the same number.
  return count == 2 || read.step.*axis == written.step.*axis;
}

// The shuffler engine keeps a tensor for a later layer, which reads it in tiles of its own. Returns
// whether each tile that this layer reads lies within the written tile with the same number.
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
// the blocks for each connection. Returns false if there is no possible choice for one of them.
bool SelectLayouts(ConnectionList& connections) {
  // At first, there is a choice of everything that the engines support.
  for (EngLinkCtx& connection : connections) {
    connection.remainingShapes = connection.blockShapes;
    connection.remainingOrders = connection.blockOrders;
    connection.feedsAnotherConnection = false;  // until RestrictInputs finds one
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
