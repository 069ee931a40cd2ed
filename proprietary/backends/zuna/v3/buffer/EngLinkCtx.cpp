#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::ConvWeightMode;

constexpr BlockSet kGeneral = BlockRange(kGBlk0, kGBlk5);
constexpr BlockSet kSmall = BlockMask(kGBlk9);  // for at most 4 channels
constexpr BlockSet kLoaded = kGeneral | kSmall;
constexpr BlockSet kFC = BlockRange(kFCBlk0, kFCBlk3);
constexpr BlockSet kPool8 = BlockRange(kPool8Blk0, kPool8Blk2);
constexpr BlockSet kPool16 = BlockRange(kPool16Blk0, kPool16Blk2);
constexpr BlockSet kPools = BlockRange(kPool8Blk0, kPool16Blk3);
constexpr BlockSet kTransposed = BlockMask(kTnpsBlk0, kTnpsBlk1);

// What an engine writes (Out), what it reads (In), and what it can write as it has read it (Keeps).
constexpr BlockSet kAdecOut = BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk4, kGBlk5);
constexpr BlockSet kPoolIn = kGeneral | BlockMask(kGBlk11) | kTransposed;
constexpr BlockSet kConvIn = kPoolIn | kPools | BlockMask(kPoolBlk4, kTnpsBlk2);
constexpr BlockSet kEweIn = kPoolIn | kSmall | kFC | kPools | BlockMask(kPoolBlk4);
constexpr BlockSet kEweKeeps = kLoaded | kFC | kPools;
constexpr BlockSet kAencIn =
    kAdecOut | kTransposed |
    BlockMask(kGBlk11, kPool8Blk1, kPool8Blk2, kPool16Blk1, kPool16Blk2, kPoolBlk4);
constexpr BlockSet kTnpsIn = kAdecOut | kSmall | kPool8 | BlockMask(kGBlk11, kPoolBlk4);
constexpr BlockSet kReszIn = BlockMask(kGBlk0, kGBlk9, kGBlk11, kPoolBlk4, kTnpsBlk0);
constexpr BlockSet kHsflIn = kPoolIn | kPool8 | kPool16 | BlockMask(kPoolBlk4);
constexpr BlockSet kSteIn = kEweIn | BlockMask(kTnpsBlk2);
constexpr BlockSet kGlobalPool8In = kTransposed | BlockMask(kGBlk0, kGBlk1, kGBlk2, kGBlk11);
constexpr BlockSet kGlobalPool16In = BlockMask(kGBlk0, kGBlk11, kTnpsBlk0);
// The transposer and the resize write the block `written` if they read one of `read`.
struct BlockChange {
  Block written;
  BlockSet read;
};
constexpr BlockChange kTransposes[] = {
    {kTnpsBlk0, kPool8 | BlockMask(kGBlk0, kGBlk2, kGBlk5, kGBlk11, kPoolBlk4)},
    {kTnpsBlk1, BlockMask(kGBlk1, kGBlk4)},
    {kTnpsBlk2, kSmall},
};
constexpr BlockChange kResizes[] = {
    {kGBlk0, BlockMask(kGBlk0, kGBlk11, kPoolBlk4, kTnpsBlk0)},
    {kGBlk9, kSmall},
};
// What a store can read in the order XCY while other engines read it, too.
constexpr BlockSet kStoredXCY = BlockMask(kGBlk0, kPool8Blk2, kPool16Blk2, kPoolBlk4, kTnpsBlk0);

struct PoolBlocks {
  BlockSet read, written;
};
PoolBlocks GetPoolBlocks(const SBCtx& sb, const PoolData& pool) {
  if (!pool.isGlobal) return {kPoolIn, sb.is16Bit ? kPool16 : kPool8};
  if (sb.is16Bit) return {kGlobalPool16In, BlockMask(kPool16Blk3, kPoolBlk4)};
  return {kGlobalPool8In, BlockMask(kPool8Blk3, kPoolBlk4)};
}

// Returns the blocks that a convolution writes, which depend on how many outputs it computes at
// once.
BlockSet GetConvolutionBlocks(const EngLinkCtx& link) {
  const auto& data = std::get<ConvData>(link.sb.producerData);
  if (data.isFullyConnected) return kFC;
  if (data.isDepthwise || data.hasDynamicWeights || !link.weightMode) return BlockMask(kGBlk0);
  switch (*link.weightMode) {
    case ConvWeightMode::Wgt4OC:
      return link.sb.isDirectLink ? kGeneral : kLoaded;
    case ConvWeightMode::WgtOC4:
      return kSmall;
    case ConvWeightMode::WgtOC8:
      return BlockMask(kGBlk11);
    default:
      return BlockMask(kGBlk0);
  }
}

// Returns the block that an engine writes if it has read one of `from`.
BlockSet Translate(BlockSet incoming, BlockSet from, Block to) {
  return incoming & from ? BlockMask(to) : 0;
}

// Returns the blocks that the link's producer can write if it reads one of `incoming`.
BlockSet GetWritableBlocks(const EngLinkCtx& link, BlockSet incoming) {
  const SBCtx& sb = link.sb;
  BlockSet blocks = 0;
  switch (sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:
      return kAdecOut;
    case kConv:
      return incoming & kConvIn ? GetConvolutionBlocks(link) : 0;
    case kEwe:
      return (incoming & kEweKeeps) |
             Translate(incoming, BlockMask(kPoolBlk4, kTnpsBlk0, kGBlk11), kGBlk0) |
             Translate(incoming, BlockMask(kTnpsBlk1), kGBlk1);
    case kPool: {
      const PoolBlocks pool = GetPoolBlocks(sb, std::get<PoolData>(sb.producerData));
      return incoming & pool.read ? pool.written : 0;
    }
    case kTnps:
      for (const auto& [written, read] : kTransposes) blocks |= Translate(incoming, read, written);
      return blocks;
    case kResz:
      for (const auto& [written, read] : kResizes) blocks |= Translate(incoming, read, written);
      return blocks;
    case kSbl:
      return kLoaded;
    default:
      return incoming;
  }
}

// Some blocks of pools and transposers have the form of a general block, and engines read them as
// such. Replaces them by that one.
BlockSet NormalizeInputBlocks(BlockSet blocks) {
  constexpr BlockSet kLikeGBlk0 = BlockMask(kPoolBlk4, kTnpsBlk0),
                     kLikeGBlk1 = BlockMask(kTnpsBlk1);
  return (blocks & ~(kLikeGBlk0 | kLikeGBlk1)) | Translate(blocks, kLikeGBlk0, kGBlk0) |
         Translate(blocks, kLikeGBlk1, kGBlk1);
}

const PoolData* FindPool(const SBCtx& sb) {
  const auto* data = std::get_if<PoolData>(&sb.producerData);
  return data ? data : sb.FindConsumerData<PoolData>();
}

// Returns whether the image is computed in one tile, as far as is known.
bool HasOneTile(const TileCfg& cfg) {
  return !cfg.IsComplete() || (cfg.counts.h == 1 && cfg.counts.w == 1);
}

// Returns the largest extent along each axis of the tiles that go through the link.
TileSize GetTileExtent(const EngLinkCtx& link) {
  const TileSeries& tiles = link.sb.producer == kSbl ? link.cfg->input : link.cfg->output;
  const TileSize &first = tiles.first, &next = tiles.next;
  const uint32_t channelsPerLine = link.sb.is16Bit ? 8 : 16;  // a line has 16 bytes
  return {std::max(first.w, next.w), std::max(first.h, next.h),
          first.c > next.c ? first.c : next.c + first.c % channelsPerLine};
}

uint64_t CountBlocks(const TileSize& tile, uint8_t block) {
  const BlockInfo& info = GetBlockInfo(block);
  return DivideCeil(tile.h, info.h) * DivideCeil(tile.w, info.w) * DivideCeil(tile.c, info.c);
}

// Returns the most suitable walker of `allowed`, or std::nullopt if there is none.
std::optional<BlkWalkerMode> SelectWalkerMode(const SBCtx& sb, WalkerSet allowed) {
  if (allowed & kWalksFully) return BlkWalkerMode::CXY;
  const bool prefersXYC = sb.consumers & (kConv | kHsfl) || sb.producer == kPool;
  if (prefersXYC && allowed & kWalksXYC) return BlkWalkerMode::XYC;
  if (allowed & kWalksCXY) return BlkWalkerMode::CXY;
  if (allowed & kWalksXYC) return BlkWalkerMode::XYC;
  if (allowed & kWalksXCY) return BlkWalkerMode::XCY;
  return std::nullopt;
}

// For data that only goes to memory. `blockCModeRequirement` tells whether 4 or 16 channels lie
// side by side there, which depends on the block. Blocks for few channels are only left if the tile
// consists of fewer of them than of others.
BlockSet GetBlocksForMemory(const EngLinkCtx& link, const TileSize& tile) {
  BlockSet blocks = link.blocks;
  if (link.blockCModeRequirement == 16) blocks &= ~BlockMask(kGBlk9, kTnpsBlk2);
  if (link.blockCModeRequirement == 4 && blocks & kSmall) blocks = BlockMask(kGBlk9, kTnpsBlk2);
  constexpr BlockSet kNarrow = BlockMask(kGBlk9, kGBlk11);
  if (!(blocks & kNarrow)) return blocks;
  uint8_t best = kNoBlock;
  for (BlockSet remaining = blocks; remaining; remaining &= remaining - 1) {
    const uint8_t block = std::countr_zero(remaining);
    if (!best || CountBlocks(tile, block) < CountBlocks(tile, best)) best = block;
  }
  return BlockMask(best) & kNarrow ? BlockMask(best) : blocks & ~kNarrow;
}

// The result of a fully connected layer needs the block that has as many channels as its tile.
BlockSet RestrictFcBlock(const SBCtx& sb, BlockSet blocks, const TileSize& tile) {
  const auto* data = std::get_if<ConvData>(&sb.producerData);
  if (!data || !data->isFullyConnected) return blocks;
  for (const Block block : {kFCBlk0, kFCBlk1, kFCBlk2, kFCBlk3}) {
    if (tile.c == GetBlockInfo(block).c) return blocks & BlockMask(block);
  }
  return 0;
}

// Chooses the block of `blocks` for which the tile needs the fewest regions of 8 KB. If there are
// several, it is the one of which the tile has the fewest. Returns false if the tile needs more
// than 56 KB with each of them.
bool ChooseBlock(SBCtx& sb, BlockSet blocks, const TileSize& tile) {
  constexpr uint64_t kRegionBytes = 8192;  // of the smallest regions of the share buffer
  uint64_t leastSize = kShareBufferSize, leastCount = 0;
  uint8_t best = kNoBlock;
  const BlockSet forOtherType =
      sb.is16Bit ? BlockRange(kPool8Blk0, kPool8Blk3) : BlockRange(kPool16Blk0, kPool16Blk3);
  for (BlockSet remaining = blocks & ~forOtherType; remaining; remaining &= remaining - 1) {
    const uint8_t block = std::countr_zero(remaining);
    const uint64_t size = GetShareBufferSize(sb, {tile, block, sb.walkerMode});
    if (size > leastSize) continue;
    const uint64_t rounded = AlignTo(size, kRegionBytes), count = CountBlocks(tile, block);
    if (rounded < leastSize || (best && rounded == leastSize && count < leastCount)) {
      leastSize = rounded;
      leastCount = count;
      best = block;
    }
  }
  sb.tile = tile;
  sb.block = best;
  sb.cachedSize = leastSize / 4096;
  return best != kNoBlock;
}

// Tells the convolution that reads `sb` whether it computes several pixels of its result at once,
// as it does for blocks with few channels.
void SetEffectiveStride(SBCtx& sb, uint8_t resultBlock) {
  for (EngineData& data : sb.consumerData) {
    if (auto* convolution = std::get_if<ConvData>(&data)) {
      convolution->effX = resultBlock == kGBlk9 || resultBlock == kGBlk11;
      convolution->effY = resultBlock == kGBlk9;
    }
  }
}

// Returns the walkers in which the producer of `sb` can read if it writes in the chosen one.
WalkerSet GetSourceWalkers(const SBCtx& sb) {
  const bool isCXY = sb.walkerMode == BlkWalkerMode::CXY;
  if (sb.producer == kConv) return kWalksAll;
  if (sb.producer == kTnps) return isCXY ? kWalksXCY : kWalksCXY;
  return isCXY ? kWalksCXY | kWalksFully : 1u << static_cast<uint8_t>(sb.walkerMode);
}

}  // namespace

void SetBlockCModeRequirement(EngLinkCtx& link, uint32_t value) {
  const ReszData* resize = link.sb.FindConsumerData<ReszData>();
  if (!resize) resize = std::get_if<ReszData>(&link.sb.producerData);
  link.blockCModeRequirement = value == 4 && resize && resize->scaleFactorH > 2.5f ? 16 : value;
}

BlockSet BlockCandidates(const EngLinkCtx& link, BlockSet incoming) {
  const SBCtx& sb = link.sb;
  BlockSet blocks = GetWritableBlocks(link, incoming);

  const struct {
    Engine engine;
    BlockSet read;
  } readers[] = {{kAenc, kAencIn}, {kConv, kConvIn}, {kEwe, kEweIn}, {kTnps, kTnpsIn},
                 {kResz, kReszIn}, {kHsfl, kHsflIn}, {kSte, kSteIn}};
  for (const auto& [engine, read] : readers) {
    if (sb.consumers & engine) blocks &= read;
  }
  if (const auto* ewe = sb.FindConsumerData<EweData>(); ewe && ewe->broadcastsChannels) {
    blocks &= ~kSmall;
  }
  if (sb.consumers & kPool) blocks &= GetPoolBlocks(sb, *FindPool(sb)).read;

  const uint32_t channels = sb.producer == kSbl ? link.step->input.c : link.step->output.c;
  return channels > 4 || link.blockCModeRequirement == 16 ? blocks & ~kSmall : blocks;
}

WalkerSet AllowedWalkerModes(const EngLinkCtx& link, WalkerSet incoming) {
  const SBCtx& sb = link.sb;
  const bool hasPool = sb.producer == kPool || sb.consumers & kPool;
  const bool isGlobal = hasPool && FindPool(sb)->isGlobal && !HasOneTile(*link.cfg);
  // What the producer can write.
  WalkerSet walkers = incoming;
  switch (sb.producer) {
    case 0:  // no engine
      return 0;
    case kAdec:
    case kSbl:
      walkers = kWalksCXY | kWalksXCY;
      break;
    case kConv:
      if (incoming == kWalksFully) return 0;
      walkers = std::get<ConvData>(sb.producerData).isFullyConnected ? kWalksFully : kWalksAll;
      break;
    case kPool:
      walkers &= ~(kWalksCXY | kWalksFully | (isGlobal ? kWalksXCY : 0));
      break;
    case kTnps:  // exchanges columns and channels
      walkers = (incoming & kWalksXCY ? kWalksCXY : 0) | (incoming & kWalksCXY ? kWalksXCY : 0);
      break;
    case kResz:
      walkers &= ~(kWalksXYC | kWalksFully);
      break;
  }

  // What the consumers can read.
  if (sb.consumers & (kAenc | kConv | kPool | kTnps | kResz | kHsfl)) walkers &= ~kWalksFully;
  if (sb.consumers & (kAenc | kTnps | kResz | kSte)) walkers &= ~kWalksXYC;
  if (sb.consumers & kPool) walkers &= ~(kWalksCXY | (isGlobal ? kWalksXCY : 0));
  const auto* ewe = sb.FindConsumerData<EweData>();
  return ewe && ewe->broadcastsChannels ? walkers & kWalksCXY : walkers;
}

BlockSet GetSourceBlocks(const EngLinkCtx& link) {
  const uint8_t block = link.sb.block;
  const auto findSources = [&](const auto& table) -> BlockSet {
    for (const auto& [written, read] : table) {
      if (written == block) return read;
    }
    return 0;
  };
  switch (link.sb.producer) {
    case kConv:
      return kConvIn;
    case kEwe:
      if (block == kGBlk0) return BlockMask(kGBlk0, kGBlk11, kPoolBlk4, kTnpsBlk0);
      if (block == kGBlk1) return BlockMask(kGBlk1, kTnpsBlk1);
      return BlockMask(block) & kEweKeeps;
    case kPool:
      return GetPoolBlocks(link.sb, std::get<PoolData>(link.sb.producerData)).read;
    case kTnps:
      return findSources(kTransposes);
    case kResz:
      return findSources(kResizes);
    default:
      return BlockMask(block);
  }
}

bool SetUpLinks(EngLinks& links) {
  for (EngLinkCtx& link : links) {
    SBCtx& sb = link.sb;
    if (link.mayBeDirect) {
      // The element-wise engine must be the only reader, and can't take several pixels at once.
      const auto* ewe = sb.FindConsumerData<EweData>();
      const ConvWeightMode* mode = link.weightMode;
      sb.isDirectLink = mode && *mode != ConvWeightMode::WgtOC4 &&
                        *mode != ConvWeightMode::WgtOC8 && sb.consumers == kEwe && ewe &&
                        ewe->firstInput == &sb;
    }
    if (!IsValidSBCtx(sb, /*isComplete=*/false)) return false;

    // What the producer can read depends on the links before.
    BlockSet blocks = kAllBlocks;
    WalkerSet walkers = kWalksAll | (link.inputs.empty() ? 0 : kWalksFully);
    for (const EngLinkCtx* input : link.inputs) {
      blocks &= NormalizeInputBlocks(input->blocks);
      walkers &= input->walkers;
      const uint32_t wanted = input->blockCModeRequirement, own = link.blockCModeRequirement;
      if (sb.producer != kConv && wanted != 0) {
        SetBlockCModeRequirement(link, own == 0 ? wanted : std::min(own, wanted));
      }
    }
    link.blocks = BlockCandidates(link, blocks);
    link.walkers = AllowedWalkerModes(link, walkers);
    if (link.blocks == 0 || link.walkers == 0) return false;
  }
  return true;
}

bool HoldsKeptTensor(const EngLinkCtx& link) {
  const KeptTensor& kept = *link.kept;
  const TileSeries& made = link.sb.producer == kSbl ? link.cfg->input : link.cfg->output;
  const TileSeries& read = kept.reader->input;
  const auto holds = [&](uint32_t TileSize::*axis, uint32_t offset) {
    if (offset + read.first.*axis > made.first.*axis) return false;
    const uint32_t count = kept.reader->counts.*axis;
    if (count == 1) return true;
    const uint64_t begin = offset + uint64_t{read.secondStart.*axis};
    return begin >= made.secondStart.*axis &&
           begin + read.next.*axis <= uint64_t{made.secondStart.*axis} + made.next.*axis &&
           (count == 2 || read.step.*axis == made.step.*axis);  // two tiles take no step
  };
  return holds(&TileSize::h, kept.top) && holds(&TileSize::w, kept.left);
}

bool SelectLayouts(EngLinks& links) {
  for (EngLinkCtx& link : links) {
    link.blocksForReaders = link.blocks;
    link.walkersForReaders = link.walkers;
    link.isRead = false;
  }

  for (auto link = links.rbegin(); link != links.rend(); ++link) {
    SBCtx& sb = link->sb;
    const auto mode = SelectWalkerMode(sb, link->walkersForReaders);
    if (!mode) return false;
    sb.walkerMode = *mode;
    const TileSize tile = GetTileExtent(*link);
    if (tile.w == 0 || tile.h == 0 || tile.c == 0) return false;
    BlockSet blocks = link->isRead ? link->blocksForReaders : GetBlocksForMemory(*link, tile);
    if (link->isRead && sb.consumers & kSte && *mode == BlkWalkerMode::XCY) blocks &= kStoredXCY;
    if (!ChooseBlock(sb, RestrictFcBlock(sb, blocks, tile), tile)) return false;

    // The links that this one's producer reads must suit the choice.
    for (EngLinkCtx* input : link->inputs) {
      input->isRead = true;
      input->blocksForReaders &= GetSourceBlocks(*link);
      input->walkersForReaders &= GetSourceWalkers(sb);
      if (sb.producer == kConv) SetEffectiveStride(input->sb, sb.block);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V3_0
