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

constexpr uint64_t kUnit = 512;  // what a block counts, whatever it holds

uint64_t Refuse(const char* reason) {
  LogWarning("{}", reason);
  return kNoSize;
}

// How many blocks of `block` rows a window of `window` rows touches that begins `rest` behind one.
uint64_t CountSpan(uint64_t window, uint64_t block, uint64_t rest) {
  const uint64_t count = DivideCeil(window, block);
  const uint64_t left = block > window ? block % window : window % block;
  if (rest == 0) return count + (block > window && left != 0);
  const uint64_t start = rest % (block > window ? window : block);
  if (left == 0 && start == 0) return count;
  return count + !(block < window && left == 1);
}

// The size of one link, engine by engine.
class SizeRule {
 public:
  SizeRule(const SBCtx& context, const BlockLayout& layout, uint8_t producer,
           const EngineData& producerData)
      : context_(context),
        layout_(layout),
        producer_(producer),
        producerData_(producerData),
        block_(GetBlockInfo(layout.block)),
        mode_(layout.walkerMode),
        bytes_(context.is16Bit ? 2 : 1),
        isWide_(layout.block == kGBlk9),
        inC_(DivideCeil(layout.tile.c, block_.c)),
        inW_(DivideCeil(layout.tile.w, block_.w) + isWide_),
        inH_(DivideCeil(layout.tile.h, block_.h)) {}

  uint64_t GetTotal() const {
    if (context_.consumers == 0) return kNoSize;
    const uint64_t written = GetWritten();
    uint64_t read = 0;
    for (uint32_t bit = 0; bit < 8; ++bit) {
      if (context_.consumers >> bit & 1) read = std::max(read, GetRead(1u << bit, written));
    }
    const uint64_t most = std::max(producer_ == kTnps ? GetTransposed(read) : written, read);
    return context_.consumers & kResz ? RoundForResize(most) : most;
  }

 private:
  template <typename T>
  const T& Get() const {
    return *context_.FindConsumerData<T>();
  }
  // A row of blocks but for the last one, of which one channel block is enough.
  uint64_t GetRowOfBlocks() const { return inW_ * (inC_ - 1) * kUnit + kUnit; }

  uint64_t GetWritten() const;
  uint64_t GetRead(uint8_t engine, uint64_t written) const;

  // A transposer takes at least what the engine on the other side needs.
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
  const Mode mode_;
  const uint64_t bytes_;  // of an element
  const bool isWide_;
  const uint64_t inC_, inW_, inH_;  // blocks in the tile
};

uint64_t SizeRule::GetWritten() const {
  const TileSize& tile = layout_.tile;
  switch (producer_) {
    case kAdec: {
      if (mode_ == Mode::XYC)
        return Refuse("Unsupported block walker mode XYC in Adec as producer");
      if (mode_ == Mode::XCY) {
        const uint64_t channels = std::min<uint64_t>(tile.c, 16 / bytes_);
        return bytes_ * DivideCeil(channels, block_.c) * inW_ * kUnit;
      }
      const uint32_t columns = std::min(tile.w, 16u);
      return (columns == 0 ? 1 : (columns - 1) / block_.w + 2) * bytes_ * inC_ * kUnit;
    }
    case kConv:
      if (context_.isDirectLink) return 0;
      if (context_.isX2Mode && layout_.block == kGBlk11 && mode_ == Mode::CXY) {
        return DivideCeil(tile.c, 16) * bytes_ * 1024;
      }
      return bytes_ * 2048;
    case kEwe:
      return GetShareBufferSize(*std::get<EweData>(producerData_).firstInput, layout_);
    case kPool:
      if (std::get<PoolData>(producerData_).isGlobal) return kUnit;
      if (mode_ == Mode::XCY) return inW_ * inC_ * kUnit;
      if (mode_ == Mode::XYC) return inW_ * kUnit;
      return Refuse("Unknown status in Pool (producer) for SB size calculation");
    case kTnps:
      return 0;  // that depends on its readers
    case kResz:
      return bytes_ * kUnit;
    case kSbl:
      if (isWide_) return (tile.w / 16 + 1) * kUnit * bytes_;
      if (mode_ == Mode::XCY) return GetRowOfBlocks() * bytes_;
      if (mode_ == Mode::CXY) return bytes_ * inC_ * kUnit;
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
      if (Get<EweData>().broadcastsChannels) return bytes_ * DivideCeil(layout_.tile.w, 32) * 1024;
      return context_.isDirectLink ? 0 : bytes_ * (context_.isX2Mode ? 2 : 1) * 1024;
    case kPool:
      return GetReadByPool();
    case kTnps:
      return GetTransposed(written);
    case kResz:
      return GetReadByResize();
    case kHsfl: {
      const uint64_t bytes = producer_ == kPool ? 1 : bytes_;
      if (mode_ == Mode::XCY) return GetRowOfBlocks() * bytes;
      return (mode_ == Mode::XYC ? 1 : inC_) * kUnit * bytes;
    }
    default:
      return GetReadByStore();
  }
}

uint64_t SizeRule::GetTransposed(uint64_t other) const {
  if (isWide_) return bytes_ * kUnit;
  if (mode_ == Mode::XCY) {
    const uint64_t row = inW_ * bytes_ * kUnit;
    if (other == kNoSize) return kNoSize;
    return row * (other == 0 ? inC_ : DivideCeil(other, row));
  }
  if (mode_ == Mode::CXY) {
    return bytes_ * inC_ * ((context_.is16Bit ? 7 : 15) / block_.w + 1) * kUnit;
  }
  return Refuse(producer_ == kTnps ? "Unsupported block walker mode XYC in Tnps as producer"
                                   : "Unsupported block walker mode XYC in Tnps as consumer");
}

uint64_t SizeRule::GetReadByConvolution() const {
  const auto& d = Get<ConvData>();
  const uint32_t rows = 2 * (d.strideY << d.effY), columns = 2 * (d.strideX << d.effX);
  const uint64_t spanH = CountSpan(rows, block_.h, std::max(d.paddingY % rows, d.histY % rows));
  const uint64_t spanW =
      CountSpan(2 * columns, block_.w, std::max(d.paddingX % columns, d.histX % columns));
  const uint64_t unit = bytes_ * kUnit * (d.actMode == 1 ? 2 : 1);
  if (mode_ == Mode::XCY) return unit * ((spanH - 1) * inW_ * inC_ + spanW);
  if (mode_ == Mode::XYC) return unit * ((spanH - 1) * inW_ + spanW);
  return unit * (((spanH - 1) * inW_ + spanW - 1) * inC_ + 1);
}

uint64_t SizeRule::GetReadByPool() const {
  const auto& d = Get<PoolData>();
  if (d.isGlobal) {
    const bool needsAllChannels =
        d.hasNoXyTiling && mode_ == Mode::XCY && layout_.tile.c > block_.c;
    const uint64_t channels = needsAllChannels ? inC_ : 1;
    const bool isShared = !llvm::isPowerOf2_32(context_.consumers);
    const uint64_t plane = isShared || needsAllChannels ? inW_ * inH_ : 1;
    return plane * channels * bytes_ * kUnit;
  }
  if (mode_ == Mode::CXY)
    return Refuse("Unknown status in Pool (consumer) for SB size calculation");
  const uint64_t rows = d.filterHeight == 1 ? 1 : (d.filterHeight - 2) / block_.h + 2;
  if (mode_ == Mode::XYC) return (bytes_ * block_.c <= 16 ? rows : inH_) * inW_ * bytes_ * kUnit;
  const uint64_t channels = layout_.tile.c * bytes_ <= 16 ? 1 : inC_;
  return inW_ * channels * rows * bytes_ * kUnit;
}

uint64_t SizeRule::GetReadByResize() const {
  const float scale = Get<ReszData>().scaleFactorH;
  uint64_t rows = 1;
  if (scale > 1) {
    if (layout_.block == kGBlk11) {
      return Refuse("Invalid block channel mode in Resize engine for input SB.");
    }
    const float reach =
        (context_.is16Bit ? 5.0f : 7.0f) * (isWide_ ? 2 : 1) + (isWide_ ? 1.0f : 0.0f);
    const uint64_t needed = SaturatingCast<uint32_t>(scale * reach + 1);
    rows = DivideCeil(needed, (isWide_ ? 8 : 4) / bytes_);
  }
  return RoundForResize(bytes_ * inW_ * inC_ * rows * 1024);
}

uint64_t SizeRule::GetReadByEncoder() const {
  const uint64_t bytes = IsPoolBlock(layout_.block) ? 1 : bytes_;
  const uint64_t ahead = 16 / block_.w + 1;
  const uint8_t order = Get<AencData>().dramBlkMode;
  if (order == 2 && mode_ == Mode::XCY) return bytes * inW_ * kUnit;
  if (order == 2 && mode_ == Mode::CXY) return (inC_ * (inW_ - 1) * kUnit + kUnit) * bytes;
  if (order == 0 && mode_ == Mode::XCY) return bytes * (inW_ * (inC_ - 1) + ahead) * kUnit;
  if (order == 0 && mode_ == Mode::CXY) return bytes * inC_ * ahead * kUnit;
  return Refuse("Unknown status in Aenc for SB size calculation");
}

uint64_t SizeRule::GetReadByStore() const {
  // What the element-wise engine passes on has the form of its own input.
  uint8_t source = producer_;
  const EngineData* data = &producerData_;
  if (source == kEwe) {
    const SBCtx& input = *std::get<EweData>(producerData_).firstInput;
    source = input.producer;
    data = &input.producerData;
  }
  const bool isRow = isWide_ || Get<SteData>().movesDepthToSpace;
  switch (source) {
    case kAdec:
    case kTnps:
    case kResz:
    case kSbl:
      if (isRow) return inW_ * bytes_ * (source == kResz ? 2 : 1) * kUnit;
      if (mode_ == Mode::CXY) return inC_ * bytes_ * kUnit;
      if (mode_ == Mode::XCY) return bytes_ * GetRowOfBlocks();
      return Refuse("Unsupported block walker mode XYC in Tnps as consumer");
    case kConv: {
      const auto& convolution = std::get<ConvData>(*data);
      if (convolution.isFullyConnected) {
        return bytes_ * AlignTo(uint64_t{layout_.tile.c} * convolution.fcBatch, 512);
      }
      if (mode_ == Mode::XCY) return bytes_ * GetRowOfBlocks();
      return bytes_ * kUnit * (isRow ? inW_ : inC_);
    }
    case kEwe:
      return bytes_ * kUnit;
    case kPool:
      return GetRowOfBlocks() * (IsPoolBlock(layout_.block) ? 1 : bytes_);
    default:
      return Refuse("Unknown producer type");
  }
}

std::string_view GetProducerName(uint8_t producer) {
  constexpr std::string_view kNames[] = {"Adec", "Conv", "Ewe", "Pool", "Tnps", "Resz", "Sbl", ""};
  if (producer == 0) return "None";
  return llvm::isPowerOf2_32(producer) ? kNames[std::countr_zero(producer)] : "";
}

std::string Describe(const SBCtx& c) {
  constexpr const char* kConsumers[] = {"Aenc", "Conv", "Ewe",  "Pool",
                                        "Tnps", "Resz", "Hsfl", "Ste"};
  std::ostringstream os;
  const BlockInfo& block = GetBlockInfo(c.block);
  os << "==== SBCtx: ====\naddr: " << &c
     << fmt::format("\ntile: (H:{}, W:{}, C:{}))\n", c.tile.h, c.tile.w, c.tile.c)
     << fmt::format("blk:  Block({}, shape:(H:{}, W:{}, C:{}))\n", block.name, block.h, block.w,
                    block.c)
     << fmt::format("blkMode: {}\ncached size: {}\n{{ {} ==> ", static_cast<int>(c.walkerMode),
                    c.cachedSize * 4096, GetProducerName(c.producer));
  for (uint32_t bit = 0; bit < 8; ++bit) {
    if (c.consumers >> bit & 1) os << kConsumers[bit] << ", ";
  }
  os << "} \n"
     << (c.is16Bit ? "16Bit " : "8Bit ") << (c.isX2Mode ? "X2 mode" : "")
     << (c.isDirectLink ? "DirectLink " : "") << (c.isFused ? "Fused" : "") << "\nproducer data: ";
  PrintEngineData(os, c.producerData);
  os << "\nconsumer data: ";
  for (const EngineData& data : c.consumerData) PrintEngineData(os, data);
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
