#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

#include <fmt/format.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <bit>
#include <sstream>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Mode = BlkWalkerMode;

constexpr uint64_t kBlockBytes = 512;  // of a block of 8-bit data, whatever its extents

uint64_t Refuse(const char* reason) {
  LogWarning("{}", reason);
  return kNoSize;
}

// Returns how many blocks of `block` rows a window of `window` rows touches at most. The windows
// follow each other without gaps, and the first one begins `rest` rows behind the start of a block.
uint64_t CountSpan(uint64_t window, uint64_t block, uint64_t rest) {
  const uint64_t count = DivideCeil(window, block);
  const uint64_t remainder = block > window ? block % window : window % block;
  if (rest == 0) return count + (block > window && remainder != 0);
  const uint64_t start = rest % (block > window ? window : block);
  if (remainder == 0 && start == 0) return count;
  return count + !(block < window && remainder == 1);
}

// Computes the size of a link, engine by engine. Where an engine can't use the layout, the
// functions log why and return kNoSize.
class SizeRule {
 public:
  SizeRule(const SBCtx& context, const BlockLayout& layout, uint8_t producer,
           const EngineData& producerData)
      : context_(context),
        layout_(layout),
        producer_(producer),
        producerData_(producerData),
        block_(GetBlockInfo(layout.block)),
        walker_(layout.walkerMode),
        elementBytes_(context.is16Bit ? 2 : 1),
        blockBytes_(elementBytes_ * kBlockBytes),
        hasWideBlocks_(layout.block == kGBlk9),
        blocksC_(DivideCeil(layout.tile.c, block_.c)),
        blocksW_(DivideCeil(layout.tile.w, block_.w) + hasWideBlocks_),
        blocksH_(DivideCeil(layout.tile.h, block_.h)) {}

  uint64_t GetTotal() const {
    if (context_.consumers == 0) return kNoSize;
    const uint64_t written = GetWritten();
    uint64_t read = 0;
    for (uint32_t bit = 0; bit < 8; ++bit) {
      if (context_.consumers >> bit & 1) read = std::max(read, GetRead(1u << bit, written));
    }
    const uint64_t needed = std::max(producer_ == kTnps ? GetTransposed(read) : written, read);
    return context_.consumers & kResz ? RoundForResize(needed) : needed;
  }

 private:
  template <typename T>
  const T& Get() const {
    return *context_.FindConsumerData<T>();
  }
  // Returns the blocks up to the one with the last channels of the first columns, in the order XCY.
  uint64_t CountBlocksToLastChannels() const { return blocksW_ * (blocksC_ - 1) + 1; }

  // Return what the producer needs, and what a consumer needs.
  uint64_t GetWritten() const;
  uint64_t GetRead(uint8_t engine, uint64_t written) const;

  // Returns what the transposer needs if the engine on the other side of the link needs `other`.
  uint64_t GetTransposed(uint64_t other) const;
  uint64_t GetReadByConvolution() const;
  uint64_t GetReadByPool() const;
  uint64_t GetReadByResize() const;
  uint64_t GetReadByEncoder() const;
  uint64_t GetReadByStore() const;

  const SBCtx& context_;
  const BlockLayout& layout_;
  const uint8_t producer_;
  const EngineData& producerData_;
  const BlockInfo& block_;
  const Mode walker_;
  const uint64_t elementBytes_, blockBytes_;
  const bool hasWideBlocks_;                    // GBlk9, for at most 4 channels
  const uint64_t blocksC_, blocksW_, blocksH_;  // of the tile, along each axis
};

uint64_t SizeRule::GetWritten() const {
  const TileSize& tile = layout_.tile;
  switch (producer_) {
    case kAdec: {
      if (walker_ == Mode::XYC) {
        return Refuse("Unsupported block walker mode XYC in Adec as producer");
      }
      if (walker_ == Mode::XCY) {
        const uint64_t channels = std::min<uint64_t>(tile.c, 16 / elementBytes_);
        return DivideCeil(channels, block_.c) * blocksW_ * blockBytes_;
      }
      const uint32_t columns = std::min(tile.w, 16u);
      return (columns == 0 ? 1 : (columns - 1) / block_.w + 2) * blocksC_ * blockBytes_;
    }
    case kConv:
      if (context_.isDirectLink) return 0;
      if (context_.isX2Mode && layout_.block == kGBlk11 && walker_ == Mode::CXY) {
        return DivideCeil(tile.c, 16) * 2 * blockBytes_;
      }
      return 4 * blockBytes_;
    case kEwe:
      return GetShareBufferSize(*std::get<EweData>(producerData_).firstInput, layout_);
    case kPool:
      if (std::get<PoolData>(producerData_).isGlobal) return kBlockBytes;
      if (walker_ == Mode::XCY) return blocksW_ * blocksC_ * kBlockBytes;
      if (walker_ == Mode::XYC) return blocksW_ * kBlockBytes;
      return Refuse("Unknown status in Pool (producer) for SB size calculation");
    case kTnps:
      return 0;  // GetTotal asks GetTransposed, which must know what the consumers need
    case kResz:
      return blockBytes_;
    case kSbl:
      if (hasWideBlocks_) return (tile.w / 16 + 1) * blockBytes_;
      if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
      if (walker_ == Mode::CXY) return blocksC_ * blockBytes_;
      return Refuse("Unknown status in Sbl for SB size calculation");
    default:
      return kNoSize;
  }
}

uint64_t SizeRule::GetRead(uint8_t engine, uint64_t written) const {
  switch (engine) {
    case kAenc:
      return GetReadByEncoder();
    case kConv:
      return GetReadByConvolution();
    case kEwe:
      if (Get<EweData>().broadcastsChannels)
        return DivideCeil(layout_.tile.w, 32) * 2 * blockBytes_;
      return context_.isDirectLink ? 0 : (context_.isX2Mode ? 4 : 2) * blockBytes_;
    case kPool:
      return GetReadByPool();
    case kTnps:
      return GetTransposed(written);
    case kResz:
      return GetReadByResize();
    case kHsfl: {
      const uint64_t bytes = producer_ == kPool ? kBlockBytes : blockBytes_;
      if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * bytes;
      return (walker_ == Mode::XYC ? 1 : blocksC_) * bytes;
    }
    default:
      return GetReadByStore();
  }
}

uint64_t SizeRule::GetTransposed(uint64_t other) const {
  if (hasWideBlocks_) return blockBytes_;
  if (walker_ == Mode::XCY) {
    const uint64_t row = blocksW_ * blockBytes_;
    if (other == kNoSize) return kNoSize;
    return row * (other == 0 ? blocksC_ : DivideCeil(other, row));
  }
  if (walker_ == Mode::CXY) {
    const uint32_t columnsAhead = context_.is16Bit ? 7 : 15;
    return blocksC_ * (columnsAhead / block_.w + 1) * blockBytes_;
  }
  return Refuse(producer_ == kTnps ? "Unsupported block walker mode XYC in Tnps as producer"
                                   : "Unsupported block walker mode XYC in Tnps as consumer");
}

uint64_t SizeRule::GetReadByConvolution() const {
  const auto& convolution = Get<ConvData>();
  const uint32_t rows = 2 * (convolution.strideY << convolution.effY);
  const uint32_t columns = 2 * (convolution.strideX << convolution.effX);
  const uint64_t spanH =
      CountSpan(rows, block_.h, std::max(convolution.paddingY % rows, convolution.histY % rows));
  const uint64_t spanW = CountSpan(
      2 * columns, block_.w, std::max(convolution.paddingX % columns, convolution.histX % columns));

  // All blocks from the first one of the window to its last one, in the order of the walker.
  const uint64_t unit = blockBytes_ * (convolution.actMode == 1 ? 2 : 1);
  if (walker_ == Mode::XCY) return unit * ((spanH - 1) * blocksW_ * blocksC_ + spanW);
  if (walker_ == Mode::XYC) return unit * ((spanH - 1) * blocksW_ + spanW);
  return unit * (((spanH - 1) * blocksW_ + spanW - 1) * blocksC_ + 1);
}

uint64_t SizeRule::GetReadByPool() const {
  const auto& pool = Get<PoolData>();
  if (pool.isGlobal) {
    const bool needsAllChannels =
        pool.hasNoXyTiling && walker_ == Mode::XCY && layout_.tile.c > block_.c;
    const uint64_t channels = needsAllChannels ? blocksC_ : 1;
    const bool isShared = !llvm::isPowerOf2_32(context_.consumers);
    const uint64_t plane = isShared || needsAllChannels ? blocksW_ * blocksH_ : 1;
    return plane * channels * blockBytes_;
  }

  if (walker_ == Mode::CXY) {
    return Refuse("Unknown status in Pool (consumer) for SB size calculation");
  }
  constexpr uint32_t kLineBytes = 16;
  const uint64_t rows = pool.filterHeight == 1 ? 1 : (pool.filterHeight - 2) / block_.h + 2;
  if (walker_ == Mode::XYC) {
    return (elementBytes_ * block_.c <= kLineBytes ? rows : blocksH_) * blocksW_ * blockBytes_;
  }
  const uint64_t channels = layout_.tile.c * elementBytes_ <= kLineBytes ? 1 : blocksC_;
  return blocksW_ * channels * rows * blockBytes_;
}

uint64_t SizeRule::GetReadByResize() const {
  const float scale = Get<ReszData>().scaleFactorH;
  uint64_t rows = 1;
  if (scale > 1) {
    if (layout_.block == kGBlk11) {
      return Refuse("Invalid block channel mode in Resize engine for input SB.");
    }
    // The input rows that two rows of the result span which lie `resultRows` apart.
    const float resultRows =
        context_.is16Bit ? (hasWideBlocks_ ? 11.0f : 5.0f) : (hasWideBlocks_ ? 15.0f : 7.0f);
    const uint64_t inputRows = SaturatingCast<uint32_t>(scale * resultRows + 1);
    rows = DivideCeil(inputRows, (hasWideBlocks_ ? 8 : 4) / elementBytes_);
  }
  return RoundForResize(blocksW_ * blocksC_ * rows * 2 * blockBytes_);
}

uint64_t SizeRule::GetReadByEncoder() const {
  const uint64_t bytes = IsPoolBlock(layout_.block) ? kBlockBytes : blockBytes_;
  const uint64_t blocksAhead = 16 / block_.w + 1;
  const uint8_t order = Get<AencData>().dramBlkMode;
  if (order == 2 && walker_ == Mode::XCY) return blocksW_ * bytes;
  if (order == 2 && walker_ == Mode::CXY) return (blocksC_ * (blocksW_ - 1) + 1) * bytes;
  if (order == 0 && walker_ == Mode::XCY) return (blocksW_ * (blocksC_ - 1) + blocksAhead) * bytes;
  if (order == 0 && walker_ == Mode::CXY) return blocksC_ * blocksAhead * bytes;
  return Refuse("Unknown status in Aenc for SB size calculation");
}

uint64_t SizeRule::GetReadByStore() const {
  // The element-wise engine writes data in the same way as the engine that it reads from.
  uint8_t source = producer_;
  const EngineData* data = &producerData_;
  if (source == kEwe) {
    const SBCtx& input = *std::get<EweData>(producerData_).firstInput;
    source = input.producer;
    data = &input.producerData;
  }

  const bool storesRows = hasWideBlocks_ || Get<SteData>().movesDepthToSpace;
  switch (source) {
    case kAdec:
    case kTnps:
    case kResz:
    case kSbl:
      if (storesRows) return blocksW_ * (source == kResz ? 2 : 1) * blockBytes_;
      if (walker_ == Mode::CXY) return blocksC_ * blockBytes_;
      if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
      return Refuse("Unsupported block walker mode XYC in Tnps as consumer");
    case kConv: {
      const auto& convolution = std::get<ConvData>(*data);
      if (convolution.isFullyConnected) {
        return elementBytes_ * AlignTo(uint64_t{layout_.tile.c} * convolution.fcBatch, kBlockBytes);
      }
      if (walker_ == Mode::XCY) return CountBlocksToLastChannels() * blockBytes_;
      return (storesRows ? blocksW_ : blocksC_) * blockBytes_;
    }
    case kEwe:
      return blockBytes_;
    case kPool:
      return CountBlocksToLastChannels() * (IsPoolBlock(layout_.block) ? kBlockBytes : blockBytes_);
    default:
      return Refuse("Unknown producer type");
  }
}

std::string_view GetProducerName(uint8_t producer) {
  constexpr std::string_view kNames[] = {"Adec", "Conv", "Ewe", "Pool", "Tnps", "Resz", "Sbl", ""};
  if (producer == 0) return "None";
  return llvm::isPowerOf2_32(producer) ? kNames[std::countr_zero(producer)] : "";
}

std::string Describe(const SBCtx& context) {
  constexpr const char* kConsumers[] = {"Aenc", "Conv", "Ewe",  "Pool",
                                        "Tnps", "Resz", "Hsfl", "Ste"};
  std::ostringstream os;
  const BlockInfo& block = GetBlockInfo(context.block);
  os << "==== SBCtx: ====\naddr: " << &context
     << fmt::format("\ntile: (H:{}, W:{}, C:{}))\n", context.tile.h, context.tile.w, context.tile.c)
     << fmt::format("blk:  Block({}, shape:(H:{}, W:{}, C:{}))\n", block.name, block.h, block.w,
                    block.c)
     << fmt::format("blkMode: {}\ncached size: {}\n{{ {} ==> ",
                    static_cast<int>(context.walkerMode), context.cachedSize * 4096,
                    GetProducerName(context.producer));
  for (uint32_t bit = 0; bit < 8; ++bit) {
    if (context.consumers >> bit & 1) os << kConsumers[bit] << ", ";
  }
  os << "} \n"
     << (context.is16Bit ? "16Bit " : "8Bit ") << (context.isX2Mode ? "X2 mode" : "")
     << (context.isDirectLink ? "DirectLink " : "") << (context.isFused ? "Fused" : "")
     << "\nproducer data: ";
  PrintEngineData(os, context.producerData);
  os << "\nconsumer data: ";
  for (const EngineData& data : context.consumerData) PrintEngineData(os, data);
  return os.str();
}

}  // namespace

uint64_t RoundForResize(uint64_t size) {
  for (const uint64_t step : {4096, 8192, 16384, 32768}) {
    if (size <= step) return step;
  }
  return kNoSize;
}

uint64_t GetShareBufferSize(const SBCtx& context, const BlockLayout& layout) {
  return SizeRule(context, layout, context.producer, context.producerData).GetTotal();
}

uint64_t GetShareBufferSize(const SBCtx& context, Engine producer, const EngineData& data) {
  return SizeRule(context, {context.tile, context.block, context.walkerMode}, producer, data)
      .GetTotal();
}

uint64_t GetShareBufferSize(const SBCtx& context) {
  if (!IsValidSBCtx(context, /*isComplete=*/true)) {
    LogError("The given SBCtx is invalid{}", Describe(context));
    return kNoSize;
  }
  if (context.cachedSize != 0) return context.cachedSize * 4096;
  return GetShareBufferSize(context, {context.tile, context.block, context.walkerMode});
}

}  // namespace quiren::zuna::V3_0
