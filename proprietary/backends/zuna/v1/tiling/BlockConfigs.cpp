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
// A depthwise block is a column of 8 pixels (ids 1 and 3) or a row of 8 pixels (ids 0 and 2). Fused
// commands use the ids 0 and 1, others 2 and 3.
constexpr Block kDepthwiseBlocks8Bit[] = {
    {1, 1, 8, 32}, {0, 8, 1, 32}, {3, 1, 8, 32}, {2, 8, 1, 32}};
constexpr Block kDepthwiseBlocks16Bit[] = {
    {1, 1, 8, 16}, {0, 8, 1, 16}, {3, 1, 8, 16}, {2, 8, 1, 16}};

bool IsOneOf(uint32_t value, std::initializer_list<uint32_t> values) {
  return std::find(values.begin(), values.end(), value) != values.end();
}

// Returns the only block for layers that rearrange an input with this number of channels.
uint8_t GetBlockForChannels(uint32_t channels) {
  return channels == 1 ? Block::W32H16C1 : channels <= 4 ? Block::W16H8C4 : Block::W8H4C16;
}

// Tells which blocks a command can have. Most rules are limits of the engines.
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
    // Only some blocks can skip channels that the command reads without needing them.
    if (info_.invalidC != 0 && first_.Is<qir::ConvolutionBase>() && !IsPlainDepthwise() &&
        !IsOneOf(id, {Block::W8H4C16, Block::W8H2C32, Block::W8H1C64})) {
      return false;
    }
    if (first_.Is<qir::FullyConnectedLayer>()) {
      constexpr uint32_t kElements = 512;  // in a block
      const uint32_t batch = first_.output.n == qir::kDynamic ? 1 : first_.output.n;
      return batch * block.c == kElements;
    }
    if (IsPlainDepthwise()) return IsValidForDepthwise(block);

    const bool isValidForEngine =
        first_.Is<qir::Conv2DBase>() ? IsValidForConvolution(block) : IsValidWithoutConvolution(id);
    if (!isValidForEngine) return false;
    if (!rules_.skipPitches && info_.outputPitch != 0 && !FitsPitches(id)) return false;
    if (block.IsWide()) return FitsWideBlocks(id);
    // Only wide blocks can skip columns that the command reads without needing them.
    return info_.invalidX == 0 && info_.secondInvalidX == 0;
  }

 private:
  // Whether this is a depthwise convolution with one result for each input channel.
  bool IsPlainDepthwise() const { return first_.depthMultiplier == 1; }
  // Whether the store engine reshapes the result: it does so on ZUNA 1.5 and 1.7, and has its own
  // rules for pitches.
  bool IsStoredReshape() const { return info_.traits.isReshape && target_ < TargetId::ZUNA_2_0; }
  // Whether the layer moves pixels into channels or into the batch, or back.
  bool RearrangesBlocks() const { return first_.block != NNSize{}; }

  bool IsValidForDepthwise(const Block& block) const {
    const uint8_t rowId = rules_.isFused ? 0 : 2;
    constexpr uint32_t kMaxRowBytes = 4094, kMaxColumnBytes = 32752;  // of a pixel's channels
    if (block.id == rowId) {
      return !info_.Find<qir::Pool2DBase>() && info_.input.c <= kMaxRowBytes / outputBytes_;
    }
    return block.id == rowId + 1 && info_.input.c <= kMaxColumnBytes / outputBytes_;
  }

  bool IsValidForGlobalPool(uint8_t id, uint32_t elementBytes) const {
    return elementBytes == 1 ? id <= Block::W4H4C32 : id == Block::W8H4C16;
  }

  // For commands that don't begin with a convolution.
  bool IsValidWithoutConvolution(uint8_t id) const {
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
    // The engine counts the bytes that it reads for a row of a block in 16 bits. So the wider the
    // block is, the fewer channels a pixel can have.
    const uint32_t maxPixelBytes = block.w >= 8   ? 8190
                                   : block.w == 4 ? 16382
                                   : block.w == 2 ? 32766
                                                  : 65554;
    const uint32_t resultBytes = GetElementByteSize(first_.output.type);
    if (first_.input.c > maxPixelBytes / resultBytes) return false;

    if (first_.dilation != NNSize{1, 1}) {
      if (id == Block::W32H16C1) return false;
      // The further the columns that a window reads lie apart, the wider the block has to be. What
      // counts is the largest power of two that divides the dilation.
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
           !(info_.traits.isGlobalOnlyPool && !IsValidForGlobalPool(id, resultBytes));
  }

  // Whether the block suits the distances between the pixels in memory. For most blocks, these are
  // multiples of 16 bytes. With W16H8C4 or W32H16C1, a command writes pixels at multiples of 4
  // elements or 1. It reads them at exactly this distance, unless it begins with a convolution.
  // Layers that rearrange blocks, and reshapes on ZUNA 1.5 and 1.7, have rules of their own.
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

  // Whether the command can have W16H8C4 or W32H16C1, the blocks for up to 4 channels.
  bool FitsWideBlocks(uint8_t id) const {
    const bool is1 = id == Block::W32H16C1;
    if (is1 && !RearrangesBlocks()) return false;
    const bool readsWide = RearrangesBlocks() || (info_.traits.isReshape && !IsStoredReshape());
    const uint32_t channels = readsWide ? first_.input.c : info_.last().output.c;
    if (channels > (is1 ? 1 : 4)) return false;

    if (!first_.Is<qir::Conv2DBase>()) return true;
    constexpr uint64_t kMaxTaps = 64;
    return IsOneOf(first_.stride.width, {1, 2, 4}) && IsOneOf(first_.stride.height, {1, 2, 4}) &&
           uint64_t{first_.window.width} * first_.window.height <= kMaxTaps;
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
