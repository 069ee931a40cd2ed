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

// The unit of the buffer: the elements of a block, a byte each.
constexpr uint64_t kBlock = 512;

// What the blocks of a transposed tile are, by the id of those that are read. W32H16C1 has none.
struct TransposedBlock {
  uint32_t w, c;
};
constexpr TransposedBlock kTransposedBlocks[] = {{8, 16}, {8, 32}, {8, 16}, {8, 16}, {8, 32},
                                                 {8, 16}, {8, 16}, {8, 32}, {8, 16}, {4, 16}};

uint64_t CeilDiv(uint32_t a, uint32_t b) { return a == 0 ? 0 : (a - 1) / b + 1; }

uint32_t GetInputBytes(const MemberInfo& member) { return GetElementByteSize(member.input.type); }
uint32_t GetOutputBytes(const MemberInfo& member) { return GetElementByteSize(member.output.type); }

bool IsPlainDepthwise(const MemberInfo* member) { return member && member->depthMultiplier == 1; }

// Blocks of depthwise convolutions are a row or a column of pixels.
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
  std::array<bool, 9> isKnown = {};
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

// Most often all classes of tiles have the same block.
template <typename F>
uint64_t EngineSizes::GetLargest(F getBytes) const {
  const auto& blocks = config_.blocks;
  uint64_t largest = getBytes(blocks[0]);
  for (size_t i = 1; i < blocks.size(); ++i) {
    if (blocks[i] != blocks[i - 1]) largest = std::max(largest, getBytes(blocks[i]));
  }
  return largest;
}

uint64_t EngineSizes::GetLoaderOutput(uint32_t tensors) const {
  const MemberInfo& member = info_.first();
  const bool walksChannels = config_.walkerMode == BlkWalkerMode::CXY;
  const uint64_t blocks = GetLargest([&](const Block& block) {
    const uint64_t columns = CeilDiv(config_.cTile.w, block.w);
    if (block.IsWide()) return columns;
    const uint64_t channels = CeilDiv(config_.cTile.c, block.c);
    return walksChannels ? channels : (channels - 1) * columns + 1;
  });
  const uint64_t bytes = blocks * 2 * kBlock * GetOutputBytes(member) * tensors;
  return member.Is<qir::ResizeBase>() ? std::bit_ceil(bytes) : bytes;
}

uint64_t EngineSizes::GetStoreInput() const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::Store);
  const MemberInfo& last = info_.last();
  const TileSize& tile = config_.oTile;
  const uint64_t unit = kBlock * GetOutputBytes(last);
  return GetLargest([&](const Block& block) -> uint64_t {
    const uint64_t columns = CeilDiv(tile.w, block.w), channels = CeilDiv(tile.c, block.c);
    switch (producer) {
      case Engine::Convolution:
        if (IsPlainDepthwise(layer)) {
          const uint64_t pairs =
              IsRow(block) ? CeilDiv(tile.h, 2 * block.h) : CeilDiv(tile.w, 2 * block.w);
          return kBlock * ((channels - 1) * pairs + 1);
        }
        if (layer->Is<qir::FullyConnectedLayer>()) return unit * channels;
        return unit * buffering_ * (block.IsWide() ? columns : channels);
      case Engine::Pool: {
        const uint32_t depth = (layer->isGlobalOnlyPool ? 512 : 16) / GetOutputBytes(*layer);
        const uint64_t strips = layer->isGlobalOnlyPool ? tile.w : CeilDiv(tile.w, 32);
        return kBlock * ((CeilDiv(tile.c, depth) - 1) * strips + 1);
      }
      case Engine::Transpose: {
        const auto [width, depth] = kTransposedBlocks[block.id];
        return unit * ((CeilDiv(tile.c, depth) - 1) * CeilDiv(tile.w, width) + 1);
      }
      case Engine::Loader: {
        const bool makesNarrowPixels =
            last.Is<qir::DepthToSpaceLayer>() && last.input.c == 16 && last.output.c == 4;
        return unit * (block.IsWide() || makesNarrowPixels ? columns : channels);
      }
      default:
        return unit * channels;
    }
  });
}

uint64_t EngineSizes::GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                               const tile::TileEncodeConfig& nextConfig) const {
  const auto& [producer, layer] = flow_.FindProducer(Engine::ConvBufferLoader);
  const bool isDepthwise = IsPlainDepthwise(layer);
  const uint32_t unit = producer == Engine::Pool ? 1 : GetOutputBytes(next.first()) * buffering_;
  const uint32_t pack = nextConfig.packWidth * nextConfig.blockFactor.width;
  return GetLargest([&](const Block& block) {
    const uint32_t reach = isDepthwise || block.h != 1 ? pack : 2 * pack;
    const uint64_t columns = CeilDiv(reach, block.w) + 1;
    if (isDepthwise) {
      return columns * (IsRow(block) ? (nextConfig.iTile.h + 1) & ~1u : 1) * (kBlock / 2);
    }
    const bool walksChannels = config_.walkerMode == BlkWalkerMode::CXY;
    return columns * (walksChannels ? CeilDiv(nextConfig.iTile.c, block.c) : 1) * kBlock * unit;
  });
}

uint64_t EngineSizes::GetResizeInput(const MemberInfo& resize) const {
  const uint32_t bytes = GetOutputBytes(resize);
  const float scale = static_cast<float>(config_.scaleY);
  return std::bit_ceil(GetLargest([&](const Block& block) {
    const uint64_t blocks = CeilDiv(config_.iTile.w, block.w) * CeilDiv(config_.iTile.c, 16);
    uint64_t rows = 1;
    if (scale > 1) {
      const uint32_t together = std::max((block.c == 4 ? 8 : 4) / bytes, 1u);
      rows = CeilDiv(SaturatingCast<uint32_t>(scale * (together - 1.0f + block.h)) + 1, together);
    }
    return blocks * rows * 2 * kBlock * bytes;
  }));
}

uint64_t EngineSizes::GetElementWiseBytes(const MemberInfo& member, const TileSize& tile,
                                          uint32_t bytes, uint32_t otherBytes) const {
  const auto& [producer, layer] = flow_.FindProducer(*GetEngine(member));
  const uint64_t whole = 4 * kBlock * bytes;
  if (producer == Engine::Pool) {
    if (bytes == 1 || bytes == otherBytes) return 4 * kBlock;
    const bool walksRows = config_.walkerMode == BlkWalkerMode::XYC;
    return GetLargest([&](const Block& block) {
      return kBlock * (CeilDiv(tile.w, block.w) * (walksRows ? CeilDiv(tile.h, block.h) : 1) + 1);
    });
  }
  if (producer != Engine::Convolution) return whole;
  if (!IsPlainDepthwise(layer)) return whole * buffering_;
  if (bytes == 1 || bytes == otherBytes) return whole;
  return GetLargest([&](const Block& block) {
    const uint64_t columns = CeilDiv(tile.w, block.w), rows = CeilDiv(tile.h, block.h);
    return kBlock * ((feedsNext_ ? columns * rows : IsRow(block) ? rows : columns) + 1);
  });
}

uint64_t EngineSizes::GetElementWiseInput(const MemberInfo& member) const {
  const uint32_t bytes = GetInputBytes(member);
  const Engine producer = flow_.FindProducer(*GetEngine(member)).engine;
  if (!member.Is<qir::ElementWiseBase>() || producer == Engine::Pool) {
    return GetElementWiseBytes(member, config_.cTile, bytes, GetOutputBytes(member));
  }
  const bool hasOneOperand = producer == Engine::Convolution || producer == Engine::Resize;
  return (hasOneOperand ? 4 : 8) * kBlock * bytes;
}

uint64_t EngineSizes::GetElementWiseOutput(const MemberInfo& member) const {
  return GetElementWiseBytes(member, config_.oTile, GetOutputBytes(member), GetInputBytes(member));
}

uint64_t EngineSizes::GetPoolInput(const MemberInfo& pool) const {
  const uint32_t bytes = GetOutputBytes(pool);
  const TileSize& tile = config_.cTile;
  const bool walksColumns = config_.walkerMode == BlkWalkerMode::XCY;
  const bool isWhole = config_.tileCount.w == 1 && config_.tileCount.h == 1;
  return GetLargest([&](const Block& block) {
    const uint64_t unit = kBlock * bytes * buffering_;
    const uint32_t blockRows = block.h * buffering_;
    const uint64_t columns = CeilDiv(tile.w, block.w), rows = CeilDiv(tile.h, blockRows);
    const uint64_t channels = CeilDiv(tile.c, block.c);
    if (pool.isGlobalOnlyPool) {
      return walksColumns && channels > 1 && isWhole ? unit * columns * rows * channels : unit;
    }
    const uint32_t window = pool.window.height;
    const uint64_t windowRows = window == 1 ? 1 : (window - 2) / blockRows + 2;
    if (walksColumns) return unit * columns * windowRows * (bytes * tile.c > 16 ? channels : 1);
    return unit * columns * (bytes * block.c > 16 ? rows : windowRows);
  });
}

uint64_t EngineSizes::GetPoolOutput(const MemberInfo& pool) const {
  if (pool.isGlobalOnlyPool) return kBlock;
  const bool walksRows = config_.walkerMode == BlkWalkerMode::XYC;
  return GetLargest([&](const Block& block) {
    const uint32_t depth = block.c / GetOutputBytes(pool);
    return kBlock * CeilDiv(config_.oTile.w, block.w) *
           (walksRows ? 1 : CeilDiv(config_.oTile.c, depth));
  });
}

uint64_t EngineSizes::GetTransposeInput(const MemberInfo& transpose) const {
  const uint32_t bytes = GetOutputBytes(transpose);
  return kBlock * bytes * GetLargest([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           return (bytes == 2 ? 8 : 16) / block.w * CeilDiv(config_.cTile.c, block.c);
         });
}

uint64_t EngineSizes::GetTransposeOutput(const MemberInfo& transpose) const {
  return kBlock * GetOutputBytes(transpose) * GetLargest([&](const Block& block) -> uint64_t {
           if (block.id == Block::W16H8C4) return 1;
           const auto [width, depth] = kTransposedBlocks[block.id];
           return CeilDiv(config_.cTile.c, width) * CeilDiv(config_.cTile.w, depth);
         });
}

}  // namespace quiren::zuna::V1_X::shrbuf
