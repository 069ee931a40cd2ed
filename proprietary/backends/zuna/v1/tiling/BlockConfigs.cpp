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

// The engines compute a tile in blocks. For some layers, the number of input channels decides which
// shape the blocks must have. Returns the id of this shape. This rule applies to layers that move
// pixels into the channels or the batch, or channels into pixels. On ZUNA 1.5 and 1.7, it also
// applies to reshapes.
uint8_t GetBlockForChannels(uint32_t channels) {
  return channels == 1 ? Block::W32H16C1 : channels <= 4 ? Block::W16H8C4 : Block::W8H4C16;
}

// Tells in which shapes of blocks the engines can compute a command.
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

  // Returns whether the engines can compute the command in blocks of this shape.
  bool IsValid(const Block& block) const {
    if (!SkipsLeadingChannels(block.id)) return false;
    if (first_.Is<qir::FullyConnectedLayer>()) return IsValidForFullyConnected(block);
    if (IsPlainDepthwise()) return IsValidForDepthwise(block);

    const bool isValidForEngine = first_.Is<qir::Conv2DBase>()
                                      ? IsValidForConvolution(block)
                                      : IsValidWithoutConvolution(block.id);
    if (!isValidForEngine) return false;
    if (!rules_.skipPitches && info_.outputPitch != 0 && !FitsPitches(block.id)) return false;
    if (block.IsWide()) return FitsWideBlocks(block.id);
    // Some commands also read columns that lie before the first one they need. Such a command must
    // have wide blocks, and this block isn't wide.
    return info_.leadingColumns == 0 && info_.secondLeadingColumns == 0;
  }

 private:
  // Whether this is a depthwise convolution with one result for each input channel.
  bool IsPlainDepthwise() const { return first_.depthMultiplier == 1; }
  // Whether the store engine reshapes the result: it does so on ZUNA 1.5 and 1.7, and has its own
  // rules for pitches.
  bool IsStoredReshape() const { return info_.traits.isReshape && target_ < TargetId::ZUNA_2_0; }
  // Whether the layer moves pixels into channels or into the batch, or channels into pixels.
  bool RearrangesBlocks() const { return first_.block != NNSize{}; }

  // Whether the command can skip its leading channels if it has the block `id`. These are channels
  // that a command reads although they lie before the first one that it needs.
  bool SkipsLeadingChannels(uint8_t id) const {
    if (info_.leadingChannels == 0 || IsPlainDepthwise()) return true;
    if (!first_.Is<qir::ConvolutionBase>()) return true;
    return IsOneOf(id, {Block::W8H4C16, Block::W8H2C32, Block::W8H1C64});
  }

  // Whether a fully connected layer can have this block. It must have 512 elements in total, for
  // all images of the batch.
  bool IsValidForFullyConnected(const Block& block) const {
    constexpr uint32_t kElements = 512;
    const uint32_t batch = first_.output.n == qir::kDynamic ? 1 : first_.output.n;
    return batch * block.c == kElements;
  }

  // Whether a depthwise convolution with one result for each input channel can have this block,
  // which is a row or a column of 8 pixels. A row can't be combined with a pool in the same
  // command, and allows fewer input channels than a column.
  bool IsValidForDepthwise(const Block& block) const {
    const uint8_t rowId = rules_.isFused ? 0 : 2;
    constexpr uint32_t kMaxRowBytes = 4094, kMaxColumnBytes = 32752;  // of a pixel's channels
    if (block.id == rowId) {
      return !info_.Find<qir::Pool2DBase>() && info_.input.c <= kMaxRowBytes / outputBytes_;
    }
    return block.id == rowId + 1 && info_.input.c <= kMaxColumnBytes / outputBytes_;
  }

  // Whether this block suits a pool that the engine can only run as a global pooling, which
  // computes a single pixel from the whole feature map.
  bool IsValidForGlobalPool(uint8_t id, uint32_t elementBytes) const {
    return elementBytes == 1 ? id <= Block::W4H4C32 : id == Block::W8H4C16;
  }

  // Whether a command that doesn't begin with a convolution can have this block.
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

  // Whether pixels of a convolution's input have few enough channels for this block. Blocks with
  // fewer than 8 columns allow more channels.
  bool FitsChannels(const Block& block, uint32_t elementBytes) const {
    const uint32_t maxPixelBytes = block.w >= 8   ? 8190
                                   : block.w == 4 ? 16382
                                   : block.w == 2 ? 32766
                                                  : 65554;
    return first_.input.c <= maxPixelBytes / elementBytes;
  }

  // Whether the block suits the dilation. For most blocks, that depends on the largest power of two
  // that divides the horizontal dilation.
  bool FitsDilation(uint8_t id) const {
    if (first_.dilation == NNSize{1, 1}) return true;
    if (id == Block::W32H16C1) return false;
    const uint32_t dilation = first_.dilation.width;
    if (dilation % 16 == 8) return id <= Block::W8H2C32;
    if (dilation % 8 == 4) return !IsOneOf(id, {Block::W2H4C64, Block::W2H2C128, Block::W1H4C128});
    if (dilation % 4 == 2) return id != Block::W1H4C128;
    return true;
  }

  // Whether a command that begins with a convolution can have this block. Fully connected layers,
  // and depthwise convolutions with one result for each input channel, have rules of their own.
  bool IsValidForConvolution(const Block& block) const {
    const uint8_t id = block.id;
    const uint32_t resultBytes = GetElementByteSize(first_.output.type);
    if (!FitsChannels(block, resultBytes) || !FitsDilation(id)) return false;

    if (first_.Is<qir::TransposeConv2DVariant>() && id == Block::W32H16C1) return false;
    if (first_.Is<qir::DepthwiseConv2DLayer>() && id != Block::W8H4C16) return false;
    if (info_.traits.isElementWise && target_ == TargetId::ZUNA_1_7 && id != Block::W8H4C16 &&
        !block.IsWide()) {
      return false;
    }
    return !(info_.traits.isPool && block.IsWide()) &&
           !(info_.traits.isGlobalOnlyPool && !IsValidForGlobalPool(id, resultBytes));
  }

  // Whether the block suits the pitches, the distances between the pixels in memory. With most
  // blocks, a pitch must be a multiple of 16 bytes. With W16H8C4, the pitch of the result must be a
  // multiple of 4 elements, and that of the input exactly 4. With W32H16C1, the result can have any
  // pitch, and the input must have a pitch of 1. Convolutions, layers that rearrange blocks, and
  // reshapes on ZUNA 1.5 and 1.7 have rules of their own.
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

  // Whether the command can have the block `id`, which is one of the two wide ones: W16H8C4 for up
  // to 4 channels, or W32H16C1 for a single channel.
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

// Returns the shapes of blocks in which the engines can compute the command, in the order in which
// the tile search tries them.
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
