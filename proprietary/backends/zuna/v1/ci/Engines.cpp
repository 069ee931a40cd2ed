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
constexpr uint64_t kUnit = 512;

// The blocks that the transpose engine writes, by the Block::Id of those that it reads. It can't
// read the last one, W32H16C1.
struct TransposedBlock {
  uint32_t w, c;
};
constexpr TransposedBlock kTransposedBlocks[] = {{8, 16}, {8, 32}, {8, 16}, {8, 16}, {8, 32},
                                                 {8, 16}, {8, 16}, {8, 32}, {8, 16}, {4, 16}};

uint64_t CeilDiv(uint32_t a, uint32_t b) { return a == 0 ? 0 : (a - 1) / b + 1; }

// An engine goes over a row of `columns` blocks with the first channels, then over the same pixels
// with the next channels, and so on, `channels` times in all. Returns after how many blocks the
// pixels of the first block have all of their channels.
uint64_t CountToLastChannels(uint64_t channels, uint64_t columns) {
  return (channels - 1) * columns + 1;
}

// Return the size of an element of the layer's input or result.
uint32_t GetInputBytes(const MemberInfo& member) { return GetElementByteSize(member.input.type); }
uint32_t GetOutputBytes(const MemberInfo& member) { return GetElementByteSize(member.output.type); }

// Whether the layer is a depthwise convolution with one result for each input channel.
bool IsPlainDepthwise(const MemberInfo* member) { return member && member->depthMultiplier == 1; }

// A block of a plain depthwise convolution is a row or a column of 8 pixels. Returns whether it is
// a row.
bool IsRow(const Block& block) { return block.w == 8 && block.h == 1; }

// Returns how many units the result of a plain depthwise convolution takes before it goes to
// memory. Two of its blocks share a unit.
uint64_t CountDepthwiseUnits(const TileSize& tile, const Block& block) {
  const uint64_t pairsOfBlocks =
      IsRow(block) ? CeilDiv(tile.h, 2 * block.h) : CeilDiv(tile.w, 2 * block.w);
  return CountToLastChannels(CeilDiv(tile.c, block.c), pairsOfBlocks);
}

// Returns how many units the result of a pool takes before it goes to memory. A unit holds 32
// pixels with 16 bytes of channels each or, if the pool is global, one pixel with 512 bytes.
uint64_t CountPoolUnits(const MemberInfo& pool, const TileSize& tile) {
  const uint32_t unitColumns = pool.isGlobalOnlyPool ? 1 : 32;
  const uint32_t unitChannels = (pool.isGlobalOnlyPool ? 512 : 16) / GetOutputBytes(pool);
  return CountToLastChannels(CeilDiv(tile.c, unitChannels), CeilDiv(tile.w, unitColumns));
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

// Finds out in which order the engines of a command hand on their data, from the layers that the
// command computes. An engine is a unit of the accelerator that does one kind of work, such as
// loading or pooling. At the end, the result goes to memory or, with `feedsNext`, to the next
// command.
ExecFlow::ExecFlow(const tile::TileLayerInfo& info, bool feedsNext) {
  // The first engine is the convolution or, by default, the loader.
  EngineUse last;
  if (info.first().Is<qir::ConvolutionBase>()) last = {Engine::Convolution, &info.first()};

  // Notes in `previous_` which engine comes before each one. A command can use an engine twice:
  // then this is what comes before the first use.
  std::array<bool, kEngines> isUsed = {};
  const auto add = [&](Engine engine, const MemberInfo* member) {
    const size_t i = static_cast<size_t>(engine);
    if (!isUsed[i]) previous_[i] = last;
    isUsed[i] = true;
    last = {engine, member};
  };
  for (const MemberInfo& member : info.members) {
    if (const auto engine = GetEngine(member)) add(*engine, &member);
  }
  add(feedsNext ? Engine::ConvBufferLoader : Engine::Store, nullptr);
}

const ExecFlow::EngineUse& ExecFlow::FindProducer(Engine engine) const {
  const EngineUse* use = &GetPrevious(engine);
  while (IsElementWise(use->engine)) use = &GetPrevious(use->engine);
  return *use;
}

// Returns the largest result of `getBytes` for any block of the command.
template <typename F>
uint64_t EngineSizes::GetLargest(F getBytes) const {
  const auto& blocks = config_.blocks;
  uint64_t largest = getBytes(blocks[0]);
  for (size_t i = 1; i < blocks.size(); ++i) {
    // Usually all blocks are the same, and then the size is only calculated once.
    if (blocks[i] != blocks[i - 1]) largest = std::max(largest, getBytes(blocks[i]));
  }
  return largest;
}

// Returns how many bytes of the share buffer the loader needs. The loader is the engine that reads
// a tile from memory. It hands the tile on in blocks through the share buffer, which is memory on
// the chip. `tensors` is the number of inputs that it reads.
uint64_t EngineSizes::GetLoaderOutput(uint32_t tensors) const {
  const MemberInfo& member = info_.first();
  const bool walksChannelsFirst = config_.walkerMode == BlkWalkerMode::CXY;
  const uint64_t blocks = GetLargest([&](const Block& block) {
    // The wide blocks, which are for up to 4 channels, need room for a row of them.
    const uint64_t columns = CeilDiv(config_.cTile.w, block.w);
    if (block.IsWide()) return columns;

    // Other blocks need room until the pixels of the first one have all of their channels.
    const uint64_t channels = CeilDiv(config_.cTile.c, block.c);
    return walksChannelsFirst ? channels : CountToLastChannels(channels, columns);
  });
  constexpr uint64_t kUnitsPerByte = 2;  // the loader takes twice the room of a block
  const uint64_t bytes = blocks * kUnitsPerByte * kUnit * GetOutputBytes(member) * tensors;
  return member.Is<qir::ResizeBase>() ? std::bit_ceil(bytes) : bytes;
}

// Returns how many bytes of the share buffer a command's result needs, before the store engine
// writes it to memory. The share buffer is memory on the chip through which engines hand on their
// data. How much room a result needs there depends on which engine has computed it.
uint64_t EngineSizes::GetStoreInput() const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::Store);
  const MemberInfo& last = info_.last();
  const TileSize& tile = config_.oTile;
  const uint64_t blockBytes = kUnit * GetOutputBytes(last);  // of a block with 512 elements

  // The engines compute a tile in blocks of pixels and channels. If the command has several shapes
  // of blocks, the one that needs the most room counts.
  return GetLargest([&](const Block& block) -> uint64_t {
    const uint64_t columns = CeilDiv(tile.w, block.w), channels = CeilDiv(tile.c, block.c);
    switch (producer) {
      case Engine::Convolution:
        if (IsPlainDepthwise(layer)) return kUnit * CountDepthwiseUnits(tile, block);
        if (layer->Is<qir::FullyConnectedLayer>()) return blockBytes * channels;
        // `buffering_` is 2 if there is room for the next result beside this one, else 1.
        return blockBytes * buffering_ * (block.IsWide() ? columns : channels);
      case Engine::Pool:
        return kUnit * CountPoolUnits(*layer, tile);
      case Engine::Transpose: {
        // This engine writes other blocks than it reads.
        const auto [width, depth] = kTransposedBlocks[block.id];
        return blockBytes * CountToLastChannels(CeilDiv(tile.c, depth), CeilDiv(tile.w, width));
      }
      case Engine::Loader: {
        // Results of few channels need room for a row of blocks, others for all channels of a
        // block.
        const bool turns16ChannelsInto4 =
            last.Is<qir::DepthToSpaceLayer>() && last.input.c == 16 && last.output.c == 4;
        return blockBytes * (block.IsWide() || turns16ChannelsInto4 ? columns : channels);
      }
      default:  // a resize
        return blockBytes * channels;
    }
  });
}

// Returns how many bytes of the share buffer the result of the first of two fused commands needs.
// Fused commands run as one: the result goes through this buffer, which is memory on the chip, to
// the buffer from which the convolution of the second command, `next`, reads.
uint64_t EngineSizes::GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                               const tile::TileEncodeConfig& nextConfig) const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::ConvBufferLoader);
  const bool isDepthwise = IsPlainDepthwise(layer);
  // A unit has 512 bytes. Behind a pool, each block counts as one.
  const uint32_t unitsPerBlock =
      producer == Engine::Pool ? 1 : GetOutputBytes(next.first()) * buffering_;
  // The columns that the next convolution reads for a block of its result.
  const uint32_t packColumns = nextConfig.packWidth * nextConfig.blockFactor.width;

  return GetLargest([&](const Block& block) {
    // There must be room for these columns, or for twice as many if blocks have a single row.
    const uint32_t readColumns = isDepthwise || block.h != 1 ? packColumns : 2 * packColumns;
    const uint64_t columns = CeilDiv(readColumns, block.w) + 1;

    if (isDepthwise) {
      // A block is a row or a column of 8 pixels, and two of them share a unit.
      const uint32_t evenHeight = (nextConfig.iTile.h + 1) & ~1u;
      const uint32_t blocksOfColumn = IsRow(block) ? evenHeight : 1;
      return columns * blocksOfColumn * (kUnit / 2);
    }

    // If the engines compute all channels of some pixels before they go on to the next ones, there
    // must be room for these channels.
    const bool walksChannelsFirst = config_.walkerMode == BlkWalkerMode::CXY;
    const uint64_t channels = walksChannelsFirst ? CeilDiv(nextConfig.iTile.c, block.c) : 1;
    return columns * channels * kUnit * unitsPerBlock;
  });
}

// Returns how many bytes of the share buffer a resize needs for the rows of its input that it reads
// to compute a row of blocks of its result.
uint64_t EngineSizes::GetResizeInput(const MemberInfo& resize) const {
  const uint32_t elementBytes = GetOutputBytes(resize);
  const float inputRowsPerRow = static_cast<float>(config_.scaleY);

  const auto getBytes = [&](const Block& block) {
    // The blocks that cover a row of the input tile, with 16 channels each.
    const uint64_t blocks = CeilDiv(config_.iTile.w, block.w) * CeilDiv(config_.iTile.c, 16);

    uint64_t rowGroups = 1;
    if (inputRowsPerRow > 1) {
      // Shrinking needs more input rows than the result has. The engine reads them in groups: 4
      // rows of 8-bit elements, or 2 of 16-bit ones, and twice as many in blocks of 4 channels.
      const uint32_t groupRows = std::max((block.c == 4 ? 8 : 4) / elementBytes, 1u);
      const float inputRows = inputRowsPerRow * (groupRows - 1.0f + block.h);
      rowGroups = CeilDiv(SaturatingCast<uint32_t>(inputRows) + 1, groupRows);
    }
    return blocks * rowGroups * 2 * kUnit * elementBytes;
  };
  return std::bit_ceil(GetLargest(getBytes));
}

// Returns how many bytes of the share buffer an element-wise layer, such as an activation, needs
// for its input or for its result. `bytes` is the size of an element on that side, and `otherBytes`
// the size on the other side. Most layers need room for four blocks. How much others need depends
// on the engine before them.
uint64_t EngineSizes::GetElementWiseBytes(const MemberInfo& member, const TileSize& tile,
                                          uint32_t bytes, uint32_t otherBytes) const {
  const auto& [producer, layer] = flow_.FindProducer(*GetEngine(member));
  const uint64_t fourBlocks = 4 * kUnit * bytes;

  // A layer that converts between 8 and 16 bits needs other room on its 16-bit side if it follows a
  // pool or a plain depthwise convolution: for a row or a column of blocks or for all blocks of the
  // tile, and for one block more.
  const bool isWideSideOfConversion = bytes != 1 && bytes != otherBytes;

  if (producer == Engine::Pool) {
    if (!isWideSideOfConversion) return 4 * kUnit;
    const bool walksRowsBeforeChannels = config_.walkerMode == BlkWalkerMode::XYC;
    return GetLargest([&](const Block& block) {
      const uint64_t rows = walksRowsBeforeChannels ? CeilDiv(tile.h, block.h) : 1;
      return kUnit * (CeilDiv(tile.w, block.w) * rows + 1);
    });
  }

  // Behind a convolution, there can be room for two results: `buffering_` is 2 then.
  if (producer != Engine::Convolution) return fourBlocks;
  if (!IsPlainDepthwise(layer)) return fourBlocks * buffering_;

  // Behind a depthwise convolution with one result for each input channel.
  if (!isWideSideOfConversion) return fourBlocks;
  return GetLargest([&](const Block& block) {
    const uint64_t columns = CeilDiv(tile.w, block.w), rows = CeilDiv(tile.h, block.h);
    uint64_t blocks = IsRow(block) ? rows : columns;
    if (feedsNext_) blocks = columns * rows;  // the whole tile
    return kUnit * (blocks + 1);
  });
}

// Returns how many bytes of the share buffer an element-wise layer needs for what it reads. Engines
// pass their data on through this buffer.
uint64_t EngineSizes::GetElementWiseInput(const MemberInfo& member) const {
  const uint32_t bytes = GetInputBytes(member);
  const Engine producer = flow_.FindProducer(*GetEngine(member)).engine;
  if (!member.Is<qir::ElementWiseBase>() || producer == Engine::Pool) {
    return GetElementWiseBytes(member, config_.cTile, bytes, GetOutputBytes(member));
  }
  // The loader delivers both operands here, or one if a convolution or a resize computes the other:
  // four blocks of each.
  const bool hasOneOperand = producer == Engine::Convolution || producer == Engine::Resize;
  return (hasOneOperand ? 4 : 8) * kUnit * bytes;
}

uint64_t EngineSizes::GetElementWiseOutput(const MemberInfo& member) const {
  return GetElementWiseBytes(member, config_.oTile, GetOutputBytes(member), GetInputBytes(member));
}

// Returns how many bytes of the share buffer a pool needs for its input. A moving window needs at
// least the rows of blocks that it can touch. A global pool, whose window is the whole feature map,
// needs a single block, or the whole tile if `needsWholeTile`.
uint64_t EngineSizes::GetPoolInput(const MemberInfo& pool) const {
  const uint32_t bytes = GetOutputBytes(pool);
  const TileSize& tile = config_.cTile;
  const bool walksChannelsBeforeRows = config_.walkerMode == BlkWalkerMode::XCY;
  const bool isOneTile = config_.tileCount.w == 1 && config_.tileCount.h == 1;
  constexpr uint32_t kChannelBytes = 16;  // of each pixel, pooled at a time

  return GetLargest([&](const Block& block) {
    // If there is room for two results (`buffering_` is 2), two blocks, one below the other, count
    // as one.
    const uint64_t blockBytes = kUnit * bytes * buffering_;
    const uint32_t blockRows = block.h * buffering_;
    const uint64_t columns = CeilDiv(tile.w, block.w), rows = CeilDiv(tile.h, blockRows);
    const uint64_t channels = CeilDiv(tile.c, block.c);

    if (pool.isGlobalOnlyPool) {
      const bool needsWholeTile = walksChannelsBeforeRows && channels > 1 && isOneTile;
      return needsWholeTile ? blockBytes * columns * rows * channels : blockBytes;
    }

    // The most rows of blocks that a window can touch.
    const uint32_t window = pool.window.height;
    const uint64_t windowRows = window == 1 ? 1 : (window - 2) / blockRows + 2;
    const uint64_t rowBytes = blockBytes * columns;  // of a row of blocks

    // How many blocks lie between the first and the last row of a window depends on the order in
    // which the engines go over the blocks: first over all channels of a row, or first over all
    // rows.
    if (walksChannelsBeforeRows) {
      const bool poolsAllChannelsAtOnce = bytes * tile.c <= kChannelBytes;
      return rowBytes * windowRows * (poolsAllChannelsAtOnce ? 1 : channels);
    }
    const bool poolsWholeBlockAtOnce = bytes * block.c <= kChannelBytes;
    return rowBytes * (poolsWholeBlockAtOnce ? windowRows : rows);
  });
}

// Returns how many bytes of the share buffer a pool needs for its result. If the window moves, that
// is a row of blocks, with all of their channels unless the channels are the outermost loop.
uint64_t EngineSizes::GetPoolOutput(const MemberInfo& pool) const {
  if (pool.isGlobalOnlyPool) return kUnit;
  const bool walksChannelsLast = config_.walkerMode == BlkWalkerMode::XYC;
  return GetLargest([&](const Block& block) {
    const uint32_t unitDepth = block.c / GetOutputBytes(pool);
    return kUnit * CeilDiv(config_.oTile.w, block.w) *
           (walksChannelsLast ? 1 : CeilDiv(config_.oTile.c, unitDepth));
  });
}

// Returns how many bytes of the share buffer the engine that exchanges columns and channels needs
// for its input.
uint64_t EngineSizes::GetTransposeInput(const MemberInfo& transpose) const {
  const uint32_t bytes = GetOutputBytes(transpose);
  // How many columns the engine turns into channels at a time: as many elements as make 16 bytes.
  const uint32_t columns = bytes == 2 ? 8 : 16;
  return kUnit * bytes * GetLargest([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           return columns / block.w * CeilDiv(config_.cTile.c, block.c);
         });
}

uint64_t EngineSizes::GetTransposeOutput(const MemberInfo& transpose) const {
  return kUnit * GetOutputBytes(transpose) * GetLargest([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           const auto [width, depth] = kTransposedBlocks[block.id];
           // The channels of cTile become the columns of the result, and its columns the channels.
           return CeilDiv(config_.cTile.c, width) * CeilDiv(config_.cTile.w, depth);
         });
}

}  // namespace quiren::zuna::V1_X::shrbuf
