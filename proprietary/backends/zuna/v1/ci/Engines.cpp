#include "proprietary/backends/zuna/v1/ci/Engines.h"

#include <algorithm>
#include <bit>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"

namespace quiren::zuna::V1_X::shrbuf {
namespace {

using tile::Block;
using tile::MemberInfo;

// The engines compute in blocks of pixels and channels, and hand them on through the share buffer.
// They use this buffer in units of 512 bytes. Most blocks have 512 elements: they take one unit if
// elements have 8 bits, and two units if elements have 16 bits.
constexpr uint64_t kUnitBytes = 512;
constexpr uint64_t kBlockElements = 512;  // of most blocks

// Between the loader and the next engine, a block takes twice as much room as its elements need.
constexpr uint64_t kLoadedBlockElements = 2 * kBlockElements;

// The blocks that the transpose engine writes. The index is the Block::Id of the block that the
// engine reads. There is no entry for W32H16C1, the last Id, since the engine can't read it.
struct TransposedBlock {
  uint32_t w, c;
};
constexpr TransposedBlock kTransposedBlocks[] = {{8, 16}, {8, 32}, {8, 16}, {8, 16}, {8, 32},
                                                 {8, 16}, {8, 16}, {8, 32}, {8, 16}, {4, 16}};

// Returns how many blocks an engine goes through until the first pixels have all of their channels.
// The engine begins with a row of `columns` blocks that have the first channels. Then come the next
// channels of the same pixels, and so on, in `channels` rows of blocks. With 5 columns and 2 rows,
// for example, the sixth block completes the pixels of the first one.
uint64_t CountBlocksUntilPixelsAreComplete(uint64_t channels, uint64_t columns) {
  return (channels - 1) * columns + 1;
}

// Return the size of an element of the layer's input or result.
uint32_t GetInputElementBytes(const MemberInfo& member) {
  return GetElementByteSize(member.input.type);
}
uint32_t GetOutputElementBytes(const MemberInfo& member) {
  return GetElementByteSize(member.output.type);
}

// Whether the layer is a depthwise convolution with one result for each input channel.
bool IsPlainDepthwise(const MemberInfo* member) { return member && member->depthMultiplier == 1; }

// A block of a plain depthwise convolution is a row or a column of 8 pixels. Returns whether it is
// a row.
bool IsRow(const Block& block) { return block.w == 8 && block.h == 1; }

// Returns how many units of the share buffer the result of a plain depthwise convolution needs on
// its way to memory. Two of its blocks share a unit.
uint64_t CountDepthwiseUnits(const TileSize& tile, const Block& block) {
  const uint64_t pairsOfBlocks =
      IsRow(block) ? DivideCeil(tile.h, 2 * block.h) : DivideCeil(tile.w, 2 * block.w);
  return CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, block.c), pairsOfBlocks);
}

// Returns how many bytes of the share buffer the result of a pool needs on its way to memory. It
// consists of units, which hold 32 pixels with 16 bytes of channels each or, if the pool is global,
// one pixel with 512 bytes.
uint64_t GetPoolResultBytes(const MemberInfo& pool, const TileSize& tile) {
  const uint32_t unitColumns = pool.isGlobalOnlyPool ? 1 : 32;
  const uint32_t unitChannels = (pool.isGlobalOnlyPool ? 512 : 16) / GetOutputElementBytes(pool);
  return kUnitBytes * CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, unitChannels),
                                                        DivideCeil(tile.w, unitColumns));
}

// Returns for how many blocks the share buffer needs room when the result of a transpose goes
// through it to memory. The transpose engine reads blocks like `block`, and writes blocks from
// kTransposedBlocks.
uint64_t CountTransposedBlocks(const TileSize& tile, const Block& block) {
  const auto [width, depth] = kTransposedBlocks[block.id];
  return CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, depth), DivideCeil(tile.w, width));
}

// Returns for how many blocks the share buffer needs room when a command's result goes through it
// to memory. This is for commands that only use the loader and perhaps element-wise engines. `last`
// is the last layer of the command.
uint64_t CountLoadedBlocks(const MemberInfo& last, const TileSize& tile, const Block& block) {
  // A result with few channels needs room for a row of blocks. Any other result needs room for as
  // many blocks as the channels of one pixel take.
  const bool turns16ChannelsInto4 =
      last.Is<qir::DepthToSpaceLayer>() && last.input.c == 16 && last.output.c == 4;
  const bool hasFewChannels = block.IsWide() || turns16ChannelsInto4;
  return hasFewChannels ? DivideCeil(tile.w, block.w) : DivideCeil(tile.c, block.c);
}

// Returns how many rows a block of a resize's input has if the result has blocks like
// `resultBlock`.
uint32_t GetRowsOfInputBlock(const Block& resultBlock, uint32_t elementBytes) {
  return std::max((resultBlock.c == 4 ? 8 : 4) / elementBytes, 1u);
}

// Returns how many input blocks must lie one below the other so that a resize can compute a row of
// blocks of its result. `inputRowsPerRow` is the number of input rows for each row of the result.
uint64_t CountInputBlocksDown(float inputRowsPerRow, const Block& resultBlock,
                              uint32_t elementBytes) {
  if (inputRowsPerRow <= 1) return 1;  // the image isn't shrunk
  const uint32_t rowsOfInputBlock = GetRowsOfInputBlock(resultBlock, elementBytes);
  const uint32_t resultRows = resultBlock.h + rowsOfInputBlock - 1;
  const float inputRows = inputRowsPerRow * static_cast<float>(resultRows);
  return DivideCeil(SaturatingCast<uint32_t>(inputRows) + 1, rowsOfInputBlock);
}

// Returns how many bytes of the share buffer the result of a convolution needs on its way to
// memory. `bufferedResults` is 2 if there is room for the next result beside this one, and 1
// otherwise.
uint64_t GetConvolutionResultBytes(const MemberInfo& convolution, const TileSize& tile,
                                   const Block& block, uint64_t blockBytes,
                                   uint32_t bufferedResults) {
  if (IsPlainDepthwise(&convolution)) return kUnitBytes * CountDepthwiseUnits(tile, block);
  const uint64_t blocksOfPixel = DivideCeil(tile.c, block.c);
  if (convolution.Is<qir::FullyConnectedLayer>()) return blockBytes * blocksOfPixel;
  const uint64_t blocks = block.IsWide() ? DivideCeil(tile.w, block.w) : blocksOfPixel;
  return blockBytes * bufferedResults * blocks;
}

// Returns how many blocks of a command's result must lie side by side so that the next command can
// read `columns` columns. There is one additional block, since the columns can begin inside a
// block.
uint64_t CountBlocksAcross(uint32_t columns, const Block& block) {
  return DivideCeil(columns, block.w) + 1;
}

// Returns how many bytes a block of a command's result takes if the next command reads it on the
// chip. `producer` is the command's last engine that isn't element-wise, and `reader` the layer
// that reads the block.
uint64_t GetBlockBytesForNext(Engine producer, const MemberInfo& reader, uint32_t bufferedResults) {
  // By rule of the accelerator, a block takes 512 bytes behind a pool, whatever its elements are.
  if (producer == Engine::Pool) return kUnitBytes;
  // Otherwise the room depends on the size of the elements that `reader` writes, although the block
  // holds those that it reads.
  return kBlockElements * GetOutputElementBytes(reader) * bufferedResults;
}

// Returns how many columns of its input a convolution reads for each block of its result, without
// those that its window touches beside them.
uint32_t CountColumnsReadAtATime(const tile::TileEncodeConfig& convolution) {
  const uint32_t blockWidth = convolution.packWidth, stride = convolution.engineStride.width;
  return blockWidth * stride;
}

// Returns how many blocks of a command's result need room at a time, so that the next command can
// read `columns` columns. `order` is the order in which the blocks are computed.
uint64_t CountBlocksWithColumns(uint32_t columns, uint32_t channels, const Block& block,
                                BlkWalkerMode order) {
  // With blocks of a single row, twice as many columns need room.
  const uint64_t blocksAcross = CountBlocksAcross(block.h == 1 ? 2 * columns : columns, block);
  const bool walksChannelsFirst = order == BlkWalkerMode::CXY;
  return walksChannelsFirst ? blocksAcross * DivideCeil(channels, block.c) : blocksAcross;
}

// Returns how many bytes of the share buffer the result of a plain depthwise convolution needs if
// another convolution reads it on the chip: `columns` columns at a time, from tiles of `tileHeight`
// rows.
uint64_t GetDepthwiseBytesForNext(uint32_t columns, uint32_t tileHeight, const Block& block) {
  constexpr uint64_t kBlockBytes = kUnitBytes / 2;  // two blocks share a unit
  const uint64_t bytesAcross = CountBlocksAcross(columns, block) * kBlockBytes;
  // If a block is a row of 8 pixels, there must be room for all rows of the tile, and for an even
  // number of them.
  return IsRow(block) ? bytesAcross * AlignTo(tileHeight, 2) : bytesAcross;
}

// Return how many blocks the 16-bit side of an element-wise layer needs if the layer converts
// between 8 and 16 bits, and follows a pool or a plain depthwise convolution. That is the number of
// blocks in a row, in a column or in the whole tile, plus one.
uint64_t CountConvertedBlocksBehindPool(const TileSize& tile, const Block& block,
                                        BlkWalkerMode order) {
  const uint64_t columns = DivideCeil(tile.w, block.w), rows = DivideCeil(tile.h, block.h);
  const bool walksRowsBeforeChannels = order == BlkWalkerMode::XYC;
  return (walksRowsBeforeChannels ? columns * rows : columns) + 1;
}
uint64_t CountConvertedBlocksBehindDepthwise(const TileSize& tile, const Block& block,
                                             bool feedsNext) {
  const uint64_t columns = DivideCeil(tile.w, block.w), rows = DivideCeil(tile.h, block.h);
  if (feedsNext) return columns * rows + 1;
  return (IsRow(block) ? rows : columns) + 1;
}

}  // namespace

// Returns the engine, a unit of the accelerator, that a layer needs in the middle of a command.
// Returns std::nullopt for a convolution, whose engine is always the first, and for layers that
// only change where the command reads or writes.
std::optional<Engine> GetEngine(const MemberInfo& member) {
  using namespace qir;  // NOLINT: ten kinds
  if (member.Is<ActivationBase, ExpLayer, RecipLayer, SqrtLayer>()) return Engine::Activation;
  if (member.Is<ChannelWiseBase, ElementWiseBase, UnaryMathBase>()) return Engine::Function;
  if (member.IsPool()) return Engine::Pool;
  if (member.Is<ResizeBase>()) return Engine::Resize;
  if (!member.Is<TransposeLayer>()) return std::nullopt;
  return member.transposeCode & kSwapsChannels ? Engine::Transpose : Engine::Loader;
}

// Records from which engine each engine of the command gets its data.
ExecFlow::ExecFlow(const tile::TileLayerInfo& info, bool feedsNext) {
  llvm::SmallVector<EngineUse, 8> uses;  // in the order in which the engines run
  if (info.first().Is<qir::ConvolutionBase>()) {
    uses.push_back({Engine::Convolution, &info.first()});
  } else {
    uses.push_back({Engine::Loader});
  }
  for (const MemberInfo& member : info.members) {
    if (const auto engine = GetEngine(member)) uses.push_back({*engine, &member});
  }
  uses.push_back({feedsNext ? Engine::ConvBufferLoader : Engine::Store});

  // Go backwards, so that an engine that runs twice keeps what comes before its first run. In
  // Convolution, Activation, Function, Activation, for example, Convolution comes before
  // Activation. With Function instead, a search would go from Activation to Function and back
  // forever.
  for (size_t i = uses.size() - 1; i > 0; --i) {
    previous_[static_cast<size_t>(uses[i].engine)] = uses[i - 1];
  }
}

const ExecFlow::EngineUse& ExecFlow::FindProducer(Engine engine) const {
  const EngineUse* use = &GetPrevious(engine);
  while (IsElementWise(use->engine)) use = &GetPrevious(use->engine);
  return *use;
}

// Returns the largest result of `getBytes` for any block of the command.
template <typename F>
uint64_t EngineSizes::GetMaxForAnyBlock(F getBytes) const {
  const auto& blocks = config_.blocks;
  uint64_t largest = getBytes(blocks[0]);
  for (size_t i = 1; i < blocks.size(); ++i) {
    // Usually all blocks are the same, and then the size is only calculated once.
    if (blocks[i] != blocks[i - 1]) largest = std::max(largest, getBytes(blocks[i]));
  }
  return largest;
}

// Returns how many blocks of its tile the loader needs room for at a time.
static uint64_t CountBlocksAtATime(const tile::TileEncodeConfig& config, const Block& block) {
  const uint64_t columns = DivideCeil(config.cTile.w, block.w);
  if (block.IsWide()) return columns;
  const uint64_t channels = DivideCeil(config.cTile.c, block.c);
  const bool walksChannelsFirst = config.walkerMode == BlkWalkerMode::CXY;
  return walksChannelsFirst ? channels : CountBlocksUntilPixelsAreComplete(channels, columns);
}

// Returns how many bytes of the share buffer the loader needs for what it has read from memory.
// `tensors` is the number of inputs that it reads.
uint64_t EngineSizes::GetLoaderOutput(uint32_t tensors) const {
  const MemberInfo& member = info_.first();
  const uint64_t blocks =
      GetMaxForAnyBlock([&](const Block& block) { return CountBlocksAtATime(config_, block); });
  const uint64_t bytes = blocks * kLoadedBlockElements * GetOutputElementBytes(member) * tensors;
  // For a resize, the size of this buffer must be a power of two.
  return member.Is<qir::ResizeBase>() ? std::bit_ceil(bytes) : bytes;
}

// Returns how many bytes of the share buffer the store engine needs for its input, which it writes
// to memory: the command's result.
uint64_t EngineSizes::GetStoreInput() const {
  // Tiles at the edges can have other blocks than the rest. There must be room for any of them.
  return GetMaxForAnyBlock([&](const Block& block) { return GetStoreInputOf(block); });
}

// Returns how many bytes of the share buffer the store engine needs for its input, the result of
// the command, if that is computed in blocks like `block`.
uint64_t EngineSizes::GetStoreInputOf(const Block& block) const {
  // The last engine of the command that isn't element-wise, and the layer that it runs.
  const auto& [producer, layer] = flow_.FindProducer(Engine::Store);
  const MemberInfo& last = info_.last();
  const TileSize& tile = config_.oTile;
  const uint64_t blockBytes = kBlockElements * GetOutputElementBytes(last);

  // In general, there must be room for all channels of the pixels in a block. How many blocks that
  // takes depends on the engine: a pool, for example, writes blocks of another shape than `block`.
  switch (producer) {
    case Engine::Convolution:
      return GetConvolutionResultBytes(*layer, tile, block, blockBytes, bufferedResults_);
    case Engine::Pool:
      return GetPoolResultBytes(*layer, tile);
    case Engine::Transpose:
      return blockBytes * CountTransposedBlocks(tile, block);
    case Engine::Loader:
      return blockBytes * CountLoadedBlocks(last, tile, block);
    default:  // Engine::Resize, the only other one that FindProducer can return here
      return blockBytes * DivideCeil(tile.c, block.c);
  }
}

// Returns how many bytes of the share buffer a command's result needs if the next command, a
// convolution, reads it on the chip. The convolution reads a few columns at a time. So there must
// be room for at least as many blocks side by side as these columns can touch.
uint64_t EngineSizes::GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                               const tile::TileEncodeConfig& nextConfig) const {
  const uint32_t columns = CountColumnsReadAtATime(nextConfig);
  const TileSize& tileToRead = nextConfig.iTile;  // by the convolution, for a tile of its result
  // The last engine before ConvBufferLoader that isn't element-wise, and the layer that it runs.
  // ConvBufferLoader copies the command's result to the convolution buffer.
  const auto& [producer, producerLayer] = flow_.FindProducer(Engine::ConvBufferLoader);

  // A depthwise convolution with one result for each input channel writes smaller blocks.
  if (IsPlainDepthwise(producerLayer)) {
    return GetMaxForAnyBlock([&](const Block& resultBlock) {
      return GetDepthwiseBytesForNext(columns, tileToRead.h, resultBlock);
    });
  }

  // Otherwise, count the blocks that need room at a time, and multiply by the size of a block.
  const uint64_t blocks = GetMaxForAnyBlock([&](const Block& resultBlock) {
    return CountBlocksWithColumns(columns, tileToRead.c, resultBlock, config_.walkerMode);
  });
  const MemberInfo& reader = next.first();
  const uint64_t blockBytes = GetBlockBytesForNext(producer, reader, bufferedResults_);
  return blocks * blockBytes;
}

// Returns how many bytes of the share buffer a resize needs for its input. There must be room for
// the part of the input from which it computes a row of blocks of its result.
uint64_t EngineSizes::GetResizeInput(const MemberInfo& resize) const {
  const TileSize& input = config_.iTile;
  const uint32_t elementBytes = GetOutputElementBytes(resize);
  const float inputRowsPerResultRow = static_cast<float>(config_.scaleY);

  // The input has blocks of its own. They are as wide as those of the result, but always have 16
  // channels, and can have another height. Count the input blocks that the share buffer must hold
  // at a time: all blocks across the tile and through its channels, and as many one below the other
  // as the scale demands.
  constexpr uint32_t kInputBlockChannels = 16;
  const uint64_t inputBlocks = GetMaxForAnyBlock([&](const Block& resultBlock) {
    const uint64_t blocksAcross = DivideCeil(input.w, resultBlock.w);
    const uint64_t blocksDown =
        CountInputBlocksDown(inputRowsPerResultRow, resultBlock, elementBytes);
    const uint64_t blocksDeep = DivideCeil(input.c, kInputBlockChannels);
    return blocksAcross * blocksDown * blocksDeep;
  });
  const uint64_t inputBlockBytes = kLoadedBlockElements * elementBytes;
  // The size of this buffer must be a power of two.
  return std::bit_ceil(inputBlocks * inputBlockBytes);
}

// Returns how many bytes of the share buffer the 16-bit side of an element-wise layer needs if the
// layer converts between 8 and 16 bits, and follows a pool or a plain depthwise convolution.
uint64_t EngineSizes::GetConvertedBytes(const TileSize& tile, bool followsPool) const {
  return kUnitBytes * GetMaxForAnyBlock([&](const Block& block) {
           return followsPool ? CountConvertedBlocksBehindPool(tile, block, config_.walkerMode)
                              : CountConvertedBlocksBehindDepthwise(tile, block, feedsNext_);
         });
}

// Returns how many bytes of the share buffer a block takes that an element-wise layer reads or
// writes. `producer` is the last engine before the layer that isn't element-wise. If it is a
// convolution, there can be room for two results: one is written while the other is read.
static uint64_t GetElementWiseBlockBytes(const ExecFlow::EngineUse& producer, uint32_t elementBytes,
                                         uint32_t bufferedResults) {
  // By rule of the accelerator, a block takes 512 bytes behind a pool, whatever its elements are.
  if (producer.engine == Engine::Pool) return kUnitBytes;

  const uint64_t blockBytes = kBlockElements * elementBytes;
  const bool isBuffered =
      producer.engine == Engine::Convolution && !IsPlainDepthwise(producer.member);
  return isBuffered ? blockBytes * bufferedResults : blockBytes;
}

// Returns how many bytes of the share buffer an element-wise layer, such as an activation, needs
// for its input or its result. `bytes` is the size of an element in the one that is asked for, and
// `otherBytes` its size in the other one.
uint64_t EngineSizes::GetElementWiseBytes(const MemberInfo& member, const TileSize& tile,
                                          uint32_t bytes, uint32_t otherBytes) const {
  // The last engine before this layer that isn't element-wise.
  const ExecFlow::EngineUse& producer = flow_.FindProducer(*GetEngine(member));
  const bool followsPool = producer.engine == Engine::Pool;
  const bool followsDepthwise = IsPlainDepthwise(producer.member);

  // Some layers convert between 8 and 16 bits. If such a layer follows a pool or a plain depthwise
  // convolution, its 16-bit side needs room for a number of blocks that depends on the tile.
  const bool is16BitSideOfConversion = bytes != 1 && bytes != otherBytes;
  if (is16BitSideOfConversion && (followsPool || followsDepthwise)) {
    return GetConvertedBytes(tile, followsPool);
  }

  // In all other cases, there is room for four blocks.
  return 4 * GetElementWiseBlockBytes(producer, bytes, bufferedResults_);
}

// Returns how many bytes of the share buffer an element-wise layer needs for what it reads. Engines
// pass their data on through this buffer.
uint64_t EngineSizes::GetElementWiseInput(const MemberInfo& member) const {
  const uint32_t bytes = GetInputElementBytes(member);
  const Engine producer = flow_.FindProducer(*GetEngine(member)).engine;
  if (!member.Is<qir::ElementWiseBase>() || producer == Engine::Pool) {
    return GetElementWiseBytes(member, config_.cTile, bytes, GetOutputElementBytes(member));
  }
  // The loader reads both operands, unless a convolution or a resize computes one of them. Each
  // operand that the loader reads needs four blocks.
  const bool hasOneOperand = producer == Engine::Convolution || producer == Engine::Resize;
  return (hasOneOperand ? 4 : 8) * kBlockElements * bytes;
}

uint64_t EngineSizes::GetElementWiseOutput(const MemberInfo& member) const {
  return GetElementWiseBytes(member, config_.oTile, GetOutputElementBytes(member),
                             GetInputElementBytes(member));
}

// Returns how many bytes of the share buffer a pool needs for its input.
uint64_t EngineSizes::GetPoolInput(const MemberInfo& pool) const {
  return GetMaxForAnyBlock([&](Block block) {
    // If there is room for two results, a block counts as twice as high.
    block.h *= bufferedResults_;
    return pool.isGlobalOnlyPool ? GetGlobalPoolInput(pool, block)
                                 : GetMovingPoolInput(pool, block);
  });
}

// Returns how many bytes of the share buffer a pool of the whole feature map needs for its input:
// those of a single block or of the whole tile.
uint64_t EngineSizes::GetGlobalPoolInput(const MemberInfo& pool, const Block& block) const {
  const TileSize& tile = config_.cTile;
  const uint64_t blockBytes = kBlockElements * GetOutputElementBytes(pool) * bufferedResults_;
  const uint64_t channels = DivideCeil(tile.c, block.c);

  const bool isFeatureMapCut = config_.tileCount.w != 1 || config_.tileCount.h != 1;
  const bool walksChannelsBeforeRows = config_.walkerMode == BlkWalkerMode::XCY;
  const bool needsWholeTile = !isFeatureMapCut && channels > 1 && walksChannelsBeforeRows;
  if (!needsWholeTile) return blockBytes;
  return blockBytes * DivideCeil(tile.w, block.w) * DivideCeil(tile.h, block.h) * channels;
}

// Returns how many rows of blocks a window can touch at most. It touches the most if only the first
// row of the window lies in the first row of blocks.
static uint32_t CountTouchedRows(uint32_t windowHeight, const Block& block) {
  return 1 + DivideCeil(windowHeight - 1, block.h);
}

// Returns how many bytes of the share buffer a pool needs for its input if its window moves over
// the feature map. The input comes in blocks of pixels and channels, and their order decides how
// many blocks need room at a time.
uint64_t EngineSizes::GetMovingPoolInput(const MemberInfo& pool, const Block& block) const {
  const TileSize& tile = config_.cTile;
  const uint32_t elementBytes = GetOutputElementBytes(pool);
  const uint64_t blockBytes = kBlockElements * elementBytes * bufferedResults_;
  const uint64_t blocksAcross = DivideCeil(tile.w, block.w);
  const uint64_t touchedRows = CountTouchedRows(pool.window.height, block);

  // The accelerator can do with fewer blocks if the channels take at most 16 bytes. Depending on
  // the order, these are the channels of the tile or those of a block.
  constexpr uint32_t kFewBytes = 16;

  const bool walksChannelsBeforeRows = config_.walkerMode == BlkWalkerMode::XCY;
  if (walksChannelsBeforeRows) {
    // All channels of a row of blocks come before the next row. So the pool needs the rows that its
    // window can touch, with all channels of the tile.
    const bool hasTileFewChannels = elementBytes * tile.c <= kFewBytes;
    const uint64_t blocksDeep = hasTileFewChannels ? 1 : DivideCeil(tile.c, block.c);
    return blocksAcross * touchedRows * blocksDeep * blockBytes;
  }

  // Here, the blocks of all rows come before those with the next channels. In this order, the pool
  // needs room for all rows of the tile. If a block has few channels, the rows that the window can
  // touch are enough.
  const bool hasBlockFewChannels = elementBytes * block.c <= kFewBytes;
  const uint64_t rows = hasBlockFewChannels ? touchedRows : DivideCeil(tile.h, block.h);
  return blocksAcross * rows * blockBytes;
}

// Returns how many bytes of the share buffer a pool needs for its result. If the window moves, that
// is a row of blocks, with all of their channels unless the channels are the outermost loop.
uint64_t EngineSizes::GetPoolOutput(const MemberInfo& pool) const {
  if (pool.isGlobalOnlyPool) return kUnitBytes;
  const bool walksChannelsLast = config_.walkerMode == BlkWalkerMode::XYC;
  return GetMaxForAnyBlock([&](const Block& block) {
    const uint32_t unitDepth = block.c / GetOutputElementBytes(pool);
    return kUnitBytes * DivideCeil(config_.oTile.w, block.w) *
           (walksChannelsLast ? 1 : DivideCeil(config_.oTile.c, unitDepth));
  });
}

// Returns how many bytes of the share buffer the engine that exchanges columns and channels needs
// for its input.
uint64_t EngineSizes::GetTransposeInput(const MemberInfo& transpose) const {
  const uint32_t bytes = GetOutputElementBytes(transpose);
  // How many columns the engine turns into channels at a time: 16 bytes of elements.
  const uint32_t columns = bytes == 2 ? 8 : 16;
  return kBlockElements * bytes * GetMaxForAnyBlock([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           return columns / block.w * DivideCeil(config_.cTile.c, block.c);
         });
}

// Returns how many bytes of the share buffer the engine that exchanges columns and channels needs
// for its result. The blocks that it writes can have another width and depth than those it reads.
uint64_t EngineSizes::GetTransposeOutput(const MemberInfo& transpose) const {
  return kBlockElements * GetOutputElementBytes(transpose) *
         GetMaxForAnyBlock([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           const auto [width, depth] = kTransposedBlocks[block.id];
           // The channels of cTile become the columns of the result, and its columns the channels.
           return DivideCeil(config_.cTile.c, width) * DivideCeil(config_.cTile.w, depth);
         });
}

}  // namespace quiren::zuna::V1_X::shrbuf
