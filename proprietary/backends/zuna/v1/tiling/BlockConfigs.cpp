#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"

#include <algorithm>
#include <initializer_list>

#include "proprietary/backends/zuna/ElementSize.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;

constexpr Block kBlocks[] = {
    {Block::W8H4C16, 8, 4, 16},   {Block::W8H2C32, 8, 2, 32},   {Block::W4H4C32, 4, 4, 32},
    {Block::W8H1C64, 8, 1, 64},   {Block::W4H2C64, 4, 2, 64},   {Block::W2H4C64, 2, 4, 64},
    {Block::W4H1C128, 4, 1, 128}, {Block::W2H2C128, 2, 2, 128}, {Block::W1H4C128, 1, 4, 128},
    {Block::W16H8C4, 16, 8, 4},   {Block::W32H16C1, 32, 16, 1},
};
constexpr Block kFullyConnectedBlocks[] = {
    {0, 1, 1, 512}, {1, 1, 1, 256}, {2, 1, 1, 128}, {3, 1, 1, 64}};
// The ids 0 and 1 are for two commands that share their tiles. One is as wide as the other is high.
constexpr Block kDepthwiseBlocks8Bit[] = {
    {1, 1, 8, 32}, {0, 8, 1, 32}, {3, 1, 8, 32}, {2, 8, 1, 32}};
constexpr Block kDepthwiseBlocks16Bit[] = {
    {1, 1, 8, 16}, {0, 8, 1, 16}, {3, 1, 8, 16}, {2, 8, 1, 16}};

bool IsOneOf(uint32_t value, std::initializer_list<uint32_t> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

// Engines that only move the channels of a picture work with blocks as deep as these are.
uint8_t GetBlockForChannels(uint32_t channels) {
  return channels == 1 ? Block::W32H16C1 : channels <= 4 ? Block::W16H8C4 : Block::W8H4C16;
}

class Validator {
 public:
  Validator(TargetId::Kind target, const TileLayerInfo& info, BlockRules rules)
      : target_(target),
        info_(info),
        rules_(rules),
        first_(info.first()),
        outputBytes_(GetElementByteSize(info.last().output.type)) {}

  llvm::ArrayRef<Block> GetCandidates() const {
    if (first_.Is<qir::FullyConnectedLayer>()) return kFullyConnectedBlocks;
    if (!IsPlainDepthwise()) return kBlocks;
    if (outputBytes_ == 2) return kDepthwiseBlocks16Bit;
    return kDepthwiseBlocks8Bit;
  }

  bool IsValid(const Block& block) const {
    const uint8_t id = block.id;
    if (info_.invalidC != 0 && first_.Is<qir::ConvolutionBase>() && !IsPlainDepthwise() &&
        !IsOneOf(id, {Block::W8H4C16, Block::W8H2C32, Block::W8H1C64})) {
      return false;
    }
    if (first_.Is<qir::FullyConnectedLayer>()) {
      const uint32_t batch = first_.output.n == qir::kDynamic ? 1 : first_.output.n;
      return batch * block.c == 512;
    }
    if (IsPlainDepthwise()) return IsValidForDepthwise(block);
    return (first_.Is<qir::Conv2DBase>() ? IsValidForConvolution(block) : IsValidForOthers(id)) &&
           (rules_.skipPitches || info_.outputPitch == 0 || FitsPitches(id)) &&
           (!block.IsWide() || FitsWideBlocks(id)) &&
           (block.IsWide() || (info_.invalidX == 0 && info_.secondInvalidX == 0));
  }

 private:
  bool IsPlainDepthwise() const { return first_.depthMultiplier == 1; }
  // The engine that stores results does a reshape of these generations, and pads on its own.
  bool IsStoredReshape() const { return info_.traits.isReshape && target_ < TargetId::ZUNA_2_0; }
  bool RearrangesBlocks() const { return first_.block != NNSize{}; }

  bool IsValidForDepthwise(const Block& block) const {
    const uint8_t wideId = rules_.isFused ? 0 : 2;
    if (block.id == wideId) {
      return !info_.Find<qir::Pool2DBase>() && info_.input.c <= 4094 / outputBytes_;
    }
    return block.id == wideId + 1 && info_.input.c <= 32752 / outputBytes_;
  }

  bool IsValidForGlobalPool(uint8_t id, uint32_t elementBytes) const {
    return elementBytes == 1 ? id <= Block::W4H4C32 : id == Block::W8H4C16;
  }

  bool IsValidForOthers(uint8_t id) const {
    const bool isWide = id >= Block::W16H8C4;
    const uint32_t channels = first_.input.c;
    if (RearrangesBlocks() && id != GetBlockForChannels(channels)) return false;
    if (target_ < TargetId::ZUNA_2_0) {
      if (info_.traits.isPool && id != Block::W8H4C16) return false;
      if (IsStoredReshape() && id != GetBlockForChannels(channels)) return false;
      if (info_.traits.isResize && id != Block::W8H4C16 &&
          (id != Block::W16H8C4 || target_ == TargetId::ZUNA_1_5)) {
        return false;
      }
      return isWide || id == Block::W8H4C16;
    }
    return !(info_.traits.isPool && isWide) &&
           !(info_.traits.isGlobalOnlyPool && !IsValidForGlobalPool(id, outputBytes_)) &&
           !(info_.traits.isResize && !IsOneOf(id, {Block::W8H4C16, Block::W16H8C4})) &&
           !(info_.traits.movesLastAxis &&
             IsOneOf(id, {Block::W8H1C64, Block::W4H1C128, Block::W32H16C1}));
  }

  bool IsValidForConvolution(const Block& block) const {
    const uint8_t id = block.id;
    // What the engine reads of a row counts its channels in 16 bits.
    const uint32_t limit = block.w >= 8   ? 8190
                           : block.w == 4 ? 16382
                           : block.w == 2 ? 32766
                                          : 65554;
    const uint32_t sumBytes = GetElementByteSize(first_.output.type);
    if (first_.input.c > limit / sumBytes) return false;
    if (first_.dilation != NNSize{1, 1}) {
      if (id == Block::W32H16C1) return false;
      // Columns of a dilated convolution lie apart: the block must hold some of each.
      const uint32_t dilation = first_.dilation.width;
      if (dilation % 16 == 8 && id > Block::W8H2C32) return false;
      if (dilation % 8 == 4 && IsOneOf(id, {Block::W2H4C64, Block::W2H2C128, Block::W1H4C128})) {
        return false;
      }
      if (dilation % 4 == 2 && id == Block::W1H4C128) return false;
    }
    if (first_.Is<qir::TransposeConv2DVariant>() && id == Block::W32H16C1) return false;
    if (first_.Is<qir::DepthwiseConv2DLayer>() && id != Block::W8H4C16) return false;
    if (info_.traits.isElementWise && target_ == TargetId::ZUNA_1_7 && id != Block::W8H4C16 &&
        !block.IsWide()) {
      return false;
    }
    return !(info_.traits.isPool && block.IsWide()) &&
           !(info_.traits.isGlobalOnlyPool && !IsValidForGlobalPool(id, sumBytes));
  }

  // Blocks of 4 channels or 1 need pixels that lie just so far apart in memory.
  bool FitsPitches(uint8_t id) const {
    const bool is4 = id == Block::W16H8C4, is1 = id == Block::W32H16C1;
    const uint32_t unit = is1 ? 1 : is4 ? 4 : 16 / outputBytes_;
    const auto fitsOutput = [&](uint32_t pitch) {
      if (IsStoredReshape()) {
        const uint32_t channels = info_.last().output.c;
        return channels == 1   ? pitch == 1
               : channels <= 4 ? pitch == 4
                               : pitch % (16 / outputBytes_) == 0;
      }
      if (first_.Is<qir::SpaceToDepthLayer>()) return is1 ? pitch == 4 : is4 && pitch == 16;
      if (first_.Is<qir::DepthToSpaceLayer>()) return is4 ? pitch == 1 : !is1 && pitch == 4;
      return pitch % unit == 0;
    };
    const auto fitsInput = [&](uint32_t pitch) {
      const bool isWhole = pitch % (16 / GetElementByteSize(first_.input.type)) == 0;
      if (first_.Is<qir::ConvolutionBase>()) {
        return isWhole || (first_.Is<qir::Conv2DLayer>() && pitch == 4);
      }
      if (is1 || is4) return pitch == unit;
      return RearrangesBlocks() ? pitch == 16 : isWhole;
    };
    return fitsOutput(info_.outputPitch) && fitsInput(info_.inputPitch) &&
           (!info_.hasSecondInput ||
            (first_.Is<qir::ElementWiseBase>() ? fitsInput(info_.secondPitch)
                                               : fitsOutput(info_.secondPitch)));
  }

  bool FitsWideBlocks(uint8_t id) const {
    const bool is1 = id == Block::W32H16C1;
    if (is1 && !RearrangesBlocks()) return false;
    const bool readsWide = RearrangesBlocks() || (info_.traits.isReshape && !IsStoredReshape());
    const uint32_t channels = readsWide ? first_.input.c : info_.last().output.c;
    if (channels > (is1 ? 1 : 4)) return false;
    if (!first_.Is<qir::Conv2DBase>()) return true;
    return IsOneOf(first_.stride.width, {1, 2, 4}) && IsOneOf(first_.stride.height, {1, 2, 4}) &&
           uint64_t{first_.window.width} * first_.window.height <= 64;
  }

  const TargetId::Kind target_;
  const TileLayerInfo& info_;
  const BlockRules rules_;
  const MemberInfo& first_;
  const uint32_t outputBytes_;
};

}  // namespace

llvm::SmallVector<Block, 11> GetValidBlockConfigs(TargetId::Kind target, const TileLayerInfo& info,
                                                  BlockRules rules) {
  const Validator validator(target, info, rules);
  llvm::SmallVector<Block, 11> blocks;
  for (const Block& block : validator.GetCandidates()) {
    if (validator.IsValid(block)) blocks.push_back(block);
  }
  return blocks;
}

}  // namespace quiren::zuna::V1_X::tile
