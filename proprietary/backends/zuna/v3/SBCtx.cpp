#include "proprietary/backends/zuna/v3/SBCtx.h"

#include <fmt/format.h>

#include <bit>

#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// Ids of the blocks in which a pool reads and writes.
constexpr uint8_t kPool8Blocks = 25, kPool16Blocks = 29, kEndOfPoolBlocks = 33;

bool IsValid(const std::monostate&) { return true; }
bool IsValid(const AencData& data) { return data.dramBlkMode == 0 || data.dramBlkMode == 2; }
bool IsValid(const ConvData& data) {
  const auto isStride = [](uint8_t s) { return (s >= 1 && s <= 4) || s == 8; };
  return isStride(data.strideX) && isStride(data.strideY) &&
         !(data.isFullyConnected && data.isDepthwise);
}
bool IsValid(const EweData& data) {
  const char* problem = nullptr;
  if (data.broadcastsChannels && !data.isSecondInput) {
    problem = "Broadcasting C only happends on 2nd Ewe input";
  } else if (data.broadcastsPicture && !data.isSecondInput) {
    problem = "Broadcasting XY (height and width) only happends on 2nd Ewe input";
  } else if (data.isActivation && data.isSecondInput) {
    problem = "Activation should not have 2nd Ewe input";
  }
  if (problem) LogWarning("{}", problem);
  return !problem;
}
bool IsValid(const PoolData& data) { return data.filterHeight != 0 || data.isGlobal; }
bool IsValid(const ReszData&) { return true; }
bool IsValid(const SteData&) { return true; }

bool HasValidWidth(const SBCtx& c) {
  const bool has8BitBlock = c.block >= kPool8Blocks && c.block < kPool16Blocks;
  const bool has16BitBlock = c.block >= kPool16Blocks && c.block < kEndOfPoolBlocks;
  const char* problem = nullptr;
  if (c.is16Bit && has8BitBlock) {
    problem = "16Bit data cannot use 8Bit pool block.";
  } else if (!c.is16Bit && has16BitBlock) {
    problem = "8Bit data cannot use 16Bit pool block.";
  } else if (!c.is16Bit && c.isX2Mode) {
    problem = "X2 mode only for 16-bit";
  }
  if (problem) LogWarning("{}", problem);
  return !problem;
}

bool HasValidData(const SBCtx& c) {
  if (!IsValidEngineData(c.producerData)) return false;
  uint32_t seen = 0;
  for (const EngineData& data : c.consumerData) {
    const uint32_t bit = 1u << data.index();
    if ((seen & bit) || !IsValidEngineData(data)) return false;
    seen |= bit;
  }
  return true;
}

template <typename T>
bool IsConsumerDescribed(const SBCtx& c, Engine engine) {
  return !(c.consumers & engine) || c.FindConsumerData<T>();
}
template <typename T>
bool IsDescribed(const SBCtx& c, Engine engine) {
  return IsConsumerDescribed<T>(c, engine) &&
         (!(c.producer & engine) || std::holds_alternative<T>(c.producerData));
}

bool HasValidEngines(const SBCtx& c) {
  const size_t consumers = std::popcount(c.consumers);
  return IsDescribed<ConvData>(c, kConv) && IsDescribed<EweData>(c, kEwe) &&
         IsDescribed<PoolData>(c, kPool) && IsDescribed<ReszData>(c, kResz) &&
         IsConsumerDescribed<AencData>(c, kAenc) && IsConsumerDescribed<SteData>(c, kSte) &&
         std::has_single_bit(c.producer) && consumers != 0 && consumers >= c.consumerData.size();
}

bool HasValidLink(const SBCtx& c) {
  if (c.isFused && ((c.consumers & kSte) || c.FindConsumerData<SteData>())) return false;
  if (c.isDirectLink && (c.producer != kConv || c.consumers != kEwe)) return false;
  const EweData* ewe = c.FindConsumerData<EweData>();
  if (ewe && ewe->isSecondInput && (c.isDirectLink || !(c.producer & (kPool | kSbl)))) return false;
  if (c.producer != kEwe) return true;
  const SBCtx* input = std::get<EweData>(c.producerData).firstInput;
  return input && (input->consumers & kEwe);
}

struct Printer {
  template <typename... T>
  void Write(fmt::format_string<T...> format, T&&... args) {
    os << fmt::format(format, std::forward<T>(args)...);
  }
  void WriteIf(bool flag, const char* name) {
    if (flag) os << name << ' ';
  }

  void operator()(const std::monostate&) { os << "No data"; }
  void operator()(const AencData& data) { Write("AencData: DramBlkMode:{}", data.dramBlkMode); }
  void operator()(const ConvData& data) {
    Write("ConvData: actMode:{} ", data.actMode);
    WriteIf(data.isFullyConnected, "Fc");
    WriteIf(data.isDepthwise, "Dw");
    WriteIf(data.hasDynamicWeights, "DynWt");
    WriteIf(data.effX, "effX");
    WriteIf(data.effY, "effY");
    Write("fcBatch:{} stride:({}, {}) pad:({}, {}) hist:({}, {}) ", data.fcBatch, data.strideY,
          data.strideX, data.paddingY, data.paddingX, data.histY, data.histX);
  }
  void operator()(const EweData& data) {
    os << "EweData: ";
    WriteIf(data.isActivation, "ActiOp");
    WriteIf(data.isElementWise, "ElwOp");
    WriteIf(data.broadcastsChannels, "broadcasting C");
    WriteIf(data.broadcastsPicture, "broadcasting XY");
    Write("{} 1stPtr:{}", data.isSecondInput ? "2ndInput" : "1stInput", fmt::ptr(data.firstInput));
  }
  void operator()(const PoolData& data) {
    Write("PoolData: filterH:{} {} {} ", data.filterHeight, data.isProducer ? "AsProducer" : "",
          data.isGlobal ? "GlbPool" : "NormalPool");
    WriteIf(data.hasNoXyTiling, "NoXyTiling");
  }
  void operator()(const ReszData& data) { os << "ReszData: scaleFactorH:" << data.scaleFactorH; }
  void operator()(const SteData& data) {
    os << "SteData: ";
    WriteIf(data.movesDepthToSpace, "D2S16to4");
  }

  std::ostream& os;
};

}  // namespace

bool IsValidEngineData(const EngineData& data) {
  return std::visit([](const auto& alternative) { return IsValid(alternative); }, data);
}

bool IsValidSBCtx(const SBCtx& context, bool isComplete) {
  const TileSize& tile = context.tile;
  if (isComplete && (!tile.w || !tile.h || !tile.c || !context.block)) return false;
  return HasValidWidth(context) && HasValidData(context) && HasValidEngines(context) &&
         HasValidLink(context);
}

void PrintEngineData(std::ostream& os, const EngineData& data) {
  os << "[[";
  std::visit(Printer{os}, data);
  os << "]]";
}

}  // namespace quiren::zuna::V3_0
