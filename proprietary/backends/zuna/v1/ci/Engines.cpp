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

// Engines use the share buffer in units of this many bytes. Most blocks have 512 elements, and so
// take a unit for each byte of an element.
constexpr uint64_t kUnit = 512;

// The blocks that the transpose engine writes, by the Block::Id of those that it reads. It can't
// read the last one, W32H16C1.
struct TransposedBlock {
  uint32_t w, c;
};
constexpr TransposedBlock kTransposedBlocks[] = {{8, 16}, {8, 32}, {8, 16}, {8, 16}, {8, 32},
                                                 {8, 16}, {8, 16}, {8, 32}, {8, 16}, {4, 16}};

uint64_t CeilDiv(uint32_t a, uint32_t b) { return a == 0 ? 0 : (a - 1) / b + 1; }

// Returns how many blocks there are from the first one to the one with the last channels of the
// same pixels, if the engines walk over all columns before they go on to the next channels.
uint64_t CountToLastChannels(uint64_t channels, uint64_t columns) {
  return (channels - 1) * columns + 1;
}

// The size of an element.
uint32_t GetInputBytes(const MemberInfo& member) { return GetElementByteSize(member.input.type); }
uint32_t GetOutputBytes(const MemberInfo& member) { return GetElementByteSize(member.output.type); }

// Whether the layer is a depthwise convolution with one result for each input channel.
bool IsPlainDepthwise(const MemberInfo* member) { return member && member->depthMultiplier == 1; }

// The blocks of a plain depthwise convolution are rows of 8 pixels, or columns of 8.
bool IsRow(const Block& block) { return block.w == 8 && block.h == 1; }

}  // namespace

std::optional<Engine> GetEngine(const MemberInfo& member) {
  using namespace qir;  // NOLINT: ten kinds
  if (member.Is<ActivationBase, ExpLayer, RecipLayer, SqrtLayer>()) return Engine::Activation;
  if (member.Is<ChannelWiseBase, ElementWiseBase, UnaryMathBase>()) return Engine::Function;
  if (member.IsPool()) return Engine::Pool;
  if (member.Is<ResizeBase>()) return Engine::Resize;
  if (!member.Is<TransposeLayer>()) return std::nullopt;
  return member.transposeCode & kSwapsChannels ? Engine::Transpose : Engine::Loader;
}

ExecFlow::ExecFlow(const tile::TileLayerInfo& info, bool feedsNext) {
  std::array<bool, kEngines> isKnown = {};
  Step last;
  if (info.first().Is<qir::ConvolutionBase>()) last = {Engine::Convolution, &info.first()};
  const auto add = [&](Engine engine, const MemberInfo* member) {
    const size_t i = static_cast<size_t>(engine);
    if (!isKnown[i]) previous_[i] = last;
    isKnown[i] = true;
    last = {engine, member};
  };
  for (const MemberInfo& member : info.members) {
    if (const auto engine = GetEngine(member)) add(*engine, &member);
  }
  add(feedsNext ? Engine::ConvBufferLoader : Engine::Store, nullptr);
}

const ExecFlow::Step& ExecFlow::FindProducer(Engine engine) const {
  const Step* step = &GetPrevious(engine);
  while (IsElementWise(step->engine)) step = &GetPrevious(step->engine);
  return *step;
}

template <typename F>
uint64_t EngineSizes::GetLargest(F getBytes) const {
  const auto& blocks = config_.blocks;
  uint64_t largest = getBytes(blocks[0]);
  for (size_t i = 1; i < blocks.size(); ++i) {
    // Mostly all blocks are the same: the size is calculated once then.
    if (blocks[i] != blocks[i - 1]) largest = std::max(largest, getBytes(blocks[i]));
  }
  return largest;
}

uint64_t EngineSizes::GetLoaderOutput(uint32_t tensors) const {
  const MemberInfo& member = info_.first();
  const bool walksChannelsFirst = config_.walkerMode == BlkWalkerMode::CXY;
  const uint64_t blocks = GetLargest([&](const Block& block) {
    const uint64_t columns = CeilDiv(config_.cTile.w, block.w);
    if (block.IsWide()) return columns;
    const uint64_t channels = CeilDiv(config_.cTile.c, block.c);
    return walksChannelsFirst ? channels : CountToLastChannels(channels, columns);
  });
  constexpr uint64_t kUnitsPerByte = 2;  // the loader takes twice the room of a block
  const uint64_t bytes = blocks * kUnitsPerByte * kUnit * GetOutputBytes(member) * tensors;
  return member.Is<qir::ResizeBase>() ? std::bit_ceil(bytes) : bytes;
}

uint64_t EngineSizes::GetStoreInput() const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::Store);
  const MemberInfo& last = info_.last();
  const TileSize& tile = config_.oTile;
  const uint64_t blockBytes = kUnit * GetOutputBytes(last);
  return GetLargest([&](const Block& block) -> uint64_t {
    const uint64_t columns = CeilDiv(tile.w, block.w), channels = CeilDiv(tile.c, block.c);
    switch (producer) {
      case Engine::Convolution:
        if (IsPlainDepthwise(layer)) {
          // A depthwise block takes half a unit.
          const uint64_t pairsOfBlocks =
              IsRow(block) ? CeilDiv(tile.h, 2 * block.h) : CeilDiv(tile.w, 2 * block.w);
          return kUnit * CountToLastChannels(channels, pairsOfBlocks);
        }
        if (layer->Is<qir::FullyConnectedLayer>()) return blockBytes * channels;
        return blockBytes * buffering_ * (block.IsWide() ? columns : channels);
      case Engine::Pool: {
        // A unit holds 32 pixels with 16 bytes of channels, or one with 512 if the pool is global.
        const uint32_t depth = (layer->isGlobalOnlyPool ? 512 : 16) / GetOutputBytes(*layer);
        const uint64_t strips = layer->isGlobalOnlyPool ? tile.w : CeilDiv(tile.w, 32);
        return kUnit * CountToLastChannels(CeilDiv(tile.c, depth), strips);
      }
      case Engine::Transpose: {
        const auto [width, depth] = kTransposedBlocks[block.id];
        return blockBytes * CountToLastChannels(CeilDiv(tile.c, depth), CeilDiv(tile.w, width));
      }
      case Engine::Loader: {
        const bool makesNarrowPixels =
            last.Is<qir::DepthToSpaceLayer>() && last.input.c == 16 && last.output.c == 4;
        return blockBytes * (block.IsWide() || makesNarrowPixels ? columns : channels);
      }
      default:
        return blockBytes * channels;
    }
  });
}

uint64_t EngineSizes::GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                               const tile::TileEncodeConfig& nextConfig) const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::ConvBufferLoader);
  const bool isDepthwise = IsPlainDepthwise(layer);
  const uint32_t unitsPerBlock =
      producer == Engine::Pool ? 1 : GetOutputBytes(next.first()) * buffering_;
  // The columns that the next convolution needs for a block of its result.
  const uint32_t packColumns = nextConfig.packWidth * nextConfig.blockFactor.width;
  return GetLargest([&](const Block& block) {
    const uint32_t readColumns = isDepthwise || block.h != 1 ? packColumns : 2 * packColumns;
    const uint64_t columns = CeilDiv(readColumns, block.w) + 1;
    if (isDepthwise) {
      const uint32_t evenHeight = (nextConfig.iTile.h + 1) & ~1u;
      return columns * (IsRow(block) ? evenHeight : 1) * (kUnit / 2);
    }
    const bool walksChannelsFirst = config_.walkerMode == BlkWalkerMode::CXY;
    const uint64_t channels = walksChannelsFirst ? CeilDiv(nextConfig.iTile.c, block.c) : 1;
    return columns * channels * kUnit * unitsPerBlock;
  });
}

uint64_t EngineSizes::GetResizeInput(const MemberInfo& resize) const {
  const uint32_t bytes = GetOutputBytes(resize);
  const float scale = static_cast<float>(config_.scaleY);
  return std::bit_ceil(GetLargest([&](const Block& block) {
    const uint64_t blocks = CeilDiv(config_.iTile.w, block.w) * CeilDiv(config_.iTile.c, 16);
    uint64_t rowGroups = 1;
    if (scale > 1) {
      // Shrinking needs more source rows than the result has. The engine reads them in groups.
      const uint32_t groupRows = std::max((block.c == 4 ? 8 : 4) / bytes, 1u);
      const float sourceRows = scale * (groupRows - 1.0f + block.h);
      rowGroups = CeilDiv(SaturatingCast<uint32_t>(sourceRows) + 1, groupRows);
    }
    return blocks * rowGroups * 2 * kUnit * bytes;
  }));
}

uint64_t EngineSizes::GetElementWiseBytes(const MemberInfo& member, const TileSize& tile,
                                          uint32_t bytes, uint32_t otherBytes) const {
  const auto& [producer, layer] = flow_.FindProducer(*GetEngine(member));
  const uint64_t fourBlocks = 4 * kUnit * bytes;
  // A layer that converts from or to 8 bits needs more room on its 16-bit side if it follows a pool
  // or a plain depthwise convolution: that of a whole row or column of blocks.
  const bool isWideSideOfConversion = bytes != 1 && bytes != otherBytes;
  if (producer == Engine::Pool) {
    if (!isWideSideOfConversion) return 4 * kUnit;
    const bool walksRowsBeforeChannels = config_.walkerMode == BlkWalkerMode::XYC;
    return GetLargest([&](const Block& block) {
      const uint64_t rows = walksRowsBeforeChannels ? CeilDiv(tile.h, block.h) : 1;
      return kUnit * (CeilDiv(tile.w, block.w) * rows + 1);
    });
  }
  if (producer != Engine::Convolution) return fourBlocks;
  if (!IsPlainDepthwise(layer)) return fourBlocks * buffering_;
  if (!isWideSideOfConversion) return fourBlocks;
  return GetLargest([&](const Block& block) {
    const uint64_t columns = CeilDiv(tile.w, block.w), rows = CeilDiv(tile.h, block.h);
    return kUnit * ((feedsNext_ ? columns * rows : IsRow(block) ? rows : columns) + 1);
  });
}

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

uint64_t EngineSizes::GetPoolInput(const MemberInfo& pool) const {
  const uint32_t bytes = GetOutputBytes(pool);
  const TileSize& tile = config_.cTile;
  const bool walksChannelsBeforeRows = config_.walkerMode == BlkWalkerMode::XCY;
  const bool isOneTile = config_.tileCount.w == 1 && config_.tileCount.h == 1;
  constexpr uint32_t kChannelBytes = 16;  // of each pixel, pooled at a time
  return GetLargest([&](const Block& block) {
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
    if (walksChannelsBeforeRows) {
      return blockBytes * columns * windowRows * (bytes * tile.c > kChannelBytes ? channels : 1);
    }
    return blockBytes * columns * (bytes * block.c > kChannelBytes ? rows : windowRows);
  });
}

uint64_t EngineSizes::GetPoolOutput(const MemberInfo& pool) const {
  if (pool.isGlobalOnlyPool) return kUnit;
  const bool walksChannelsLast = config_.walkerMode == BlkWalkerMode::XYC;
  return GetLargest([&](const Block& block) {
    const uint32_t unitDepth = block.c / GetOutputBytes(pool);
    return kUnit * CeilDiv(config_.oTile.w, block.w) *
           (walksChannelsLast ? 1 : CeilDiv(config_.oTile.c, unitDepth));
  });
}

uint64_t EngineSizes::GetTransposeInput(const MemberInfo& transpose) const {
  const uint32_t bytes = GetOutputBytes(transpose);
  // The engine turns this many columns into channels at a time: 16 bytes of them.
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
           // Channels become columns, and columns become channels.
           return CeilDiv(config_.cTile.c, width) * CeilDiv(config_.cTile.w, depth);
         });
}

}  // namespace quiren::zuna::V1_X::shrbuf
