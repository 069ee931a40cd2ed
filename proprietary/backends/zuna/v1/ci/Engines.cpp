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
// its way to memory. A unit holds two neighbouring blocks of the result: one below the other if a
// block is a row of 8 pixels, and side by side if it is a column.
uint64_t CountDepthwiseUnits(const TileSize& tile, const Block& block) {
  const uint64_t pairsOfBlocks =
      IsRow(block) ? DivideCeil(tile.h, 2 * block.h) : DivideCeil(tile.w, 2 * block.w);
  return CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, block.c), pairsOfBlocks);
}

// Returns how many bytes of the share buffer the result of a pool needs on its way to memory. The
// buffer holds this result in units of 512 bytes: 32 pixels with 16 bytes of channels each or, if
// the pool is global, one pixel with 512 bytes of channels.
uint64_t GetPoolResultBytes(const MemberInfo& pool, const TileSize& tile) {
  const uint32_t unitColumns = pool.isGlobalOnlyPool ? 1 : 32;
  const uint32_t unitChannels = (pool.isGlobalOnlyPool ? 512 : 16) / GetOutputElementBytes(pool);
  return kUnitBytes * CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, unitChannels),
                                                        DivideCeil(tile.w, unitColumns));
}

// The store engine copies the result of a transpose from the share buffer to memory. Returns how
// many blocks of this result the buffer must hold at a time. The transpose engine reads blocks like
// `block`, and writes blocks from kTransposedBlocks.
uint64_t CountTransposedBlocks(const TileSize& tile, const Block& block) {
  const auto [width, depth] = kTransposedBlocks[block.id];
  return CountBlocksUntilPixelsAreComplete(DivideCeil(tile.c, depth), DivideCeil(tile.w, width));
}

// The store engine copies a command's result from the share buffer to memory. Returns how many
// blocks of this result the buffer must hold at a time. This is for commands that only use the
// loader and perhaps element-wise engines. `last` is the last layer of the command.
uint64_t CountLoadedBlocks(const MemberInfo& last, const TileSize& tile, const Block& block) {
  // If the result has few channels, the buffer must hold a row of blocks, as wide as the tile.
  // Otherwise, it must hold all blocks that have channels of the same pixel.
  const bool turns16ChannelsInto4 =
      last.Is<qir::DepthToSpaceLayer>() && last.input.c == 16 && last.output.c == 4;
  const bool hasFewChannels = block.IsWide() || turns16ChannelsInto4;
  return hasFewChannels ? DivideCeil(tile.w, block.w) : DivideCeil(tile.c, block.c);
}

// Returns how many rows a block of a resize's input has. For 8-bit elements, it has 4 rows, or 8
// rows if the blocks of the result have 4 channels. For 16-bit elements, it has half as many.
uint32_t GetRowsOfInputBlock(const Block& resultBlock, uint32_t elementBytes) {
  return std::max((resultBlock.c == 4 ? 8 : 4) / elementBytes, 1u);
}

// Returns how many rows of input blocks a resize needs to compute one row of blocks of its result.
// `inputRowsPerRow` is the number of pixel rows in the input for each one in the result.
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
// chip. `producer` is the command's last engine, not counting element-wise engines and
// ConvBufferLoader. `reader` is the first layer of the next command.
uint64_t GetBlockBytesForNext(Engine producer, const MemberInfo& reader, uint32_t bufferedResults) {
  // A block takes 512 bytes if `producer` is a pool, whatever the type of its elements is.
  if (producer == Engine::Pool) return kUnitBytes;
  // The block is a part of the input of `reader`. Even so, its size is calculated from the element
  // type of the result of `reader`.
  return kBlockElements * GetOutputElementBytes(reader) * bufferedResults;
}

// Returns how many columns of its input a convolution reads at a time. For blocks of 8 columns and
// a stride of 2, for example, these are 16 columns. A window of 3 columns also touches the column
// behind them, but that one doesn't count here.
uint32_t CountColumnsReadAtATime(const tile::TileEncodeConfig& convolution) {
  const uint32_t blockWidth = convolution.packWidth, stride = convolution.engineStride.width;
  return blockWidth * stride;
}

// Returns how many blocks of a command's result the share buffer must hold at a time, so that the
// next command can read `columns` columns. `order` is the order in which the blocks are computed.
uint64_t CountBlocksThatNeedRoom(uint32_t columns, uint32_t channels, const Block& block,
                                 BlkWalkerMode order) {
  // If a block has a single row, the buffer must hold twice as many columns.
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
  // If a block is a row of 8 pixels, the buffer must hold blocks for all rows of the tile. An odd
  // number of rows is rounded up: for 5 rows, for example, there is room for 6. If a block is a
  // column of 8 pixels, a single row of blocks is enough.
  return IsRow(block) ? bytesAcross * AlignTo(tileHeight, 2) : bytesAcross;
}

// An element-wise layer that converts between 8 and 16 bits has a 16-bit tensor, its input or its
// result. Return how many blocks of this tensor the share buffer must hold if the layer follows a
// pool, or a plain depthwise convolution.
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

// Returns the engine, a unit of the accelerator, that runs a layer. Returns std::nullopt for layers
// that need no engine of their own, such as LoadLayer. Also returns std::nullopt for convolutions:
// the callers handle Engine::Convolution separately.
std::optional<Engine> GetEngine(const MemberInfo& member) {
  using namespace qir;  // NOLINT: many kinds of layers are named below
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

  // Record for each engine which one runs before it. An engine can run twice, such as Activation in
  // a command that runs Convolution, Activation, Function and Activation. The entry of Activation
  // must then be Convolution, which comes before its first run. With the entry Function,
  // FindProducer would go back from Activation to Function, from Function to Activation, and so on
  // forever. This loop begins with the last run, so the entry for the first run overwrites that for
  // the second.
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

// The loader copies a tile from memory to the share buffer. Returns how many blocks of the tile the
// buffer must hold at a time.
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

// Returns how many bytes of the share buffer the command's result needs if the store engine copies
// it from there to memory.
uint64_t EngineSizes::GetStoreInput() const {
  // Tiles at the edges can have other blocks than the rest. There must be room for any of them.
  return GetMaxForAnyBlock([&](const Block& block) { return GetStoreInputOf(block); });
}

// Returns how many bytes of the share buffer the store engine needs for its input, the result of
// the command, if that is computed in blocks like `block`.
uint64_t EngineSizes::GetStoreInputOf(const Block& block) const {
  // `producer` is the engine before Store, not counting element-wise engines. `layer` is the layer
  // that it runs.
  const auto& [producer, layer] = flow_.FindProducer(Engine::Store);
  const MemberInfo& last = info_.last();
  const TileSize& tile = config_.oTile;
  const uint64_t blockBytes = kBlockElements * GetOutputElementBytes(last);

  // In general, the buffer must hold a block of pixels with all of their channels. The room for
  // that depends on `producer`: a pool, for example, doesn't write blocks of the shape `block`.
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
// be room for at least as many blocks side by side as these columns can touch. Tiles at the edges
// can have other blocks than the rest, and there must be room for any of them.
uint64_t EngineSizes::GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                               const tile::TileEncodeConfig& nextConfig) const {
  const uint32_t columns = CountColumnsReadAtATime(nextConfig);
  const TileSize& tileToRead = nextConfig.iTile;  // by the convolution, for a tile of its result
  // ConvBufferLoader copies the command's result to the convolution buffer. `producer` is the
  // engine before ConvBufferLoader, not counting element-wise engines.
  const auto& [producer, producerLayer] = flow_.FindProducer(Engine::ConvBufferLoader);

  // A depthwise convolution with one result for each input channel writes smaller blocks.
  if (IsPlainDepthwise(producerLayer)) {
    return GetMaxForAnyBlock([&](const Block& resultBlock) {
      return GetDepthwiseBytesForNext(columns, tileToRead.h, resultBlock);
    });
  }

  const uint64_t blocks = GetMaxForAnyBlock([&](const Block& resultBlock) {
    return CountBlocksThatNeedRoom(columns, tileToRead.c, resultBlock, config_.walkerMode);
  });
  const uint64_t blockBytes = GetBlockBytesForNext(producer, next.first(), bufferedResults_);
  return blocks * blockBytes;
}

// Returns how many bytes of the share buffer a resize needs for its input. There must be room for
// the part of the input from which it computes a row of blocks of its result.
uint64_t EngineSizes::GetResizeInput(const MemberInfo& resize) const {
  const TileSize& input = config_.iTile;
  const uint32_t elementBytes = GetOutputElementBytes(resize);
  const float inputRowsPerResultRow = static_cast<float>(config_.scaleY);

  // The input has blocks of its own. They are as wide as those of the result, but always have 16
  // channels, and can have another height. The share buffer must hold `blocksDown` rows of input
  // blocks at a time, with all columns and channels of the tile.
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

// If an element-wise layer converts between 8 and 16 bits, either its input or its result has 16
// bits. Returns how many bytes of the share buffer this 16-bit tensor needs. The layer follows a
// pool if `followsPool` is true, and a plain depthwise convolution otherwise.
uint64_t EngineSizes::GetConvertedBytes(const TileSize& tile, bool followsPool) const {
  return kUnitBytes * GetMaxForAnyBlock([&](const Block& block) {
           return followsPool ? CountConvertedBlocksBehindPool(tile, block, config_.walkerMode)
                              : CountConvertedBlocksBehindDepthwise(tile, block, feedsNext_);
         });
}

// Returns how many bytes of the share buffer a block of an element-wise layer's input or result
// takes. `producer` is the engine before this layer, not counting other element-wise engines. If
// `producer` is a convolution, there can be room for two results: one is written while the other is
// read.
static uint64_t GetElementWiseBlockBytes(const ExecFlow::EngineUse& producer, uint32_t elementBytes,
                                         uint32_t bufferedResults) {
  // Behind a pool, a block takes 512 bytes, whatever the type of its elements is.
  if (producer.engine == Engine::Pool) return kUnitBytes;

  const uint64_t blockBytes = kBlockElements * elementBytes;
  const bool isBuffered =
      producer.engine == Engine::Convolution && !IsPlainDepthwise(producer.member);
  return isBuffered ? blockBytes * bufferedResults : blockBytes;
}

// Returns how many bytes of the share buffer an element-wise layer needs for its input, or for its
// result. For the input, `bytes` is the size of an element of the input, and `otherBytes` that of
// an element of the result. For the result, it is the other way round.
uint64_t EngineSizes::GetElementWiseBytes(const MemberInfo& member, const TileSize& tile,
                                          uint32_t bytes, uint32_t otherBytes) const {
  // The engine before this layer, not counting other element-wise engines.
  const ExecFlow::EngineUse& producer = flow_.FindProducer(*GetEngine(member));
  const bool followsPool = producer.engine == Engine::Pool;
  const bool followsDepthwise = IsPlainDepthwise(producer.member);

  // If the layer converts between 8 and 16 bits, either its input or its result has 16 bits. Behind
  // a pool or a plain depthwise convolution, the room for this 16-bit tensor depends on the size of
  // the tile.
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
    // If `bufferedResults_` is 2, the functions below count blocks in pairs, one below the other. A
    // pair is twice as high as a block, and takes twice as many bytes.
    block.h *= bufferedResults_;
    return pool.isGlobalOnlyPool ? GetGlobalPoolInput(pool, block)
                                 : GetMovingPoolInput(pool, block);
  });
}

// Returns how many bytes of the share buffer a pool of the whole feature map needs for its input.
// Room for a single block is enough unless `needsWholeTile` is true.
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

  // If a pixel has at most this many bytes of channels, the share buffer needs room for fewer
  // blocks. In the order XCY, all channels of the tile are counted, and otherwise only those of one
  // block.
  constexpr uint32_t kFewBytes = 16;

  const bool walksChannelsBeforeRows = config_.walkerMode == BlkWalkerMode::XCY;
  if (walksChannelsBeforeRows) {
    // The engines go through all channels of a row of blocks before they begin the next row. The
    // buffer must hold all rows of blocks that the window can touch, with all channels of the tile.
    // If the tile has few channels, they count as a single block.
    const bool hasTileFewChannels = elementBytes * tile.c <= kFewBytes;
    const uint64_t blocksDeep = hasTileFewChannels ? 1 : DivideCeil(tile.c, block.c);
    return blocksAcross * touchedRows * blocksDeep * blockBytes;
  }

  // In the order XYC, the engines go through all rows of the tile before they begin the next
  // channels. The buffer must hold all rows of blocks. Only if a block has few channels, the rows
  // that the window can touch are enough.
  const bool hasBlockFewChannels = elementBytes * block.c <= kFewBytes;
  const uint64_t rows = hasBlockFewChannels ? touchedRows : DivideCeil(tile.h, block.h);
  return blocksAcross * rows * blockBytes;
}

// Returns how many bytes of the share buffer a pool needs for its result. If the window moves over
// the feature map, the buffer must hold a row of blocks, as wide as the tile. In the order XYC,
// this row only has the channels of a single block. Otherwise, it has all channels of the tile.
uint64_t EngineSizes::GetPoolOutput(const MemberInfo& pool) const {
  if (pool.isGlobalOnlyPool) return kUnitBytes;
  const bool walksChannelsLast = config_.walkerMode == BlkWalkerMode::XYC;
  return GetMaxForAnyBlock([&](const Block& block) {
    const uint32_t unitDepth = block.c / GetOutputElementBytes(pool);
    return kUnitBytes * DivideCeil(config_.oTile.w, block.w) *
           (walksChannelsLast ? 1 : DivideCeil(config_.oTile.c, unitDepth));
  });
}

// Returns how many bytes of the share buffer the transpose engine needs for its input. This engine
// exchanges columns and channels.
uint64_t EngineSizes::GetTransposeInput(const MemberInfo& transpose) const {
  const uint32_t bytes = GetOutputElementBytes(transpose);
  // The buffer must hold 16 columns of the tile, or 8 if an element has 2 bytes, with all of their
  // channels.
  const uint32_t columns = bytes == 2 ? 8 : 16;
  return kBlockElements * bytes * GetMaxForAnyBlock([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           return columns / block.w * DivideCeil(config_.cTile.c, block.c);
         });
}

// Returns how many bytes of the share buffer the transpose engine needs for its result. This engine
// exchanges columns and channels. It can write blocks of another width and depth than it reads.
uint64_t EngineSizes::GetTransposeOutput(const MemberInfo& transpose) const {
  return kBlockElements * GetOutputElementBytes(transpose) *
         GetMaxForAnyBlock([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           const auto [width, depth] = kTransposedBlocks[block.id];
           // The transpose turns the channels of `cTile` into columns, and the columns into
           // channels.
           return DivideCeil(config_.cTile.c, width) * DivideCeil(config_.cTile.w, depth);
         });
}

}  // namespace quiren::zuna::V1_X::shrbuf
