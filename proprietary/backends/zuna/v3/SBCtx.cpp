#include "proprietary/backends/zuna/v3/SBCtx.h"

#include <fmt/format.h>

#include <bit>

#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// The blocks that buffer/Blocks.h lists for results of pools: the first one for 8-bit data, the
// first one for 16-bit data, and the one behind these.
constexpr uint8_t kPool8Blocks = 25, kPool16Blocks = 29, kEndOfPoolBlocks = 33;

bool IsValid(const std::monostate&) { return true; }
bool IsValid(const AencData& data) { return data.dramBlkMode == 0 || data.dramBlkMode == 2; }
bool IsValid(const ConvData& data) {
  const auto isSupported = [](uint8_t stride) {
    return (stride >= 1 && stride <= 4) || stride == 8;
  };
  return isSupported(data.strideX) && isSupported(data.strideY) &&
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

bool HasValidWidth(const SBCtx& context) {
  const bool has8BitBlock = context.block >= kPool8Blocks && context.block < kPool16Blocks;
  const bool has16BitBlock = context.block >= kPool16Blocks && context.block < kEndOfPoolBlocks;
  const char* problem = nullptr;
  if (context.is16Bit && has8BitBlock) {
    problem = "16Bit data cannot use 8Bit pool block.";
  } else if (!context.is16Bit && has16BitBlock) {
    problem = "8Bit data cannot use 16Bit pool block.";
  } else if (!context.is16Bit && context.isX2Mode) {
    problem = "X2 mode only for 16-bit";
  }
  if (problem) LogWarning("{}", problem);
  return !problem;
}

bool HasValidData(const SBCtx& context) {
  if (!IsValidEngineData(context.producerData)) return false;
  uint32_t seenTypes = 0;  // each type occurs once at most
  for (const EngineData& data : context.consumerData) {
    const uint32_t bit = 1u << data.index();
    if ((seenTypes & bit) || !IsValidEngineData(data)) return false;
    seenTypes |= bit;
  }
  return true;
}

// Return whether there are parameters for `engine`, if it takes part.
template <typename T>
bool IsConsumerDescribed(const SBCtx& context, Engine engine) {
  return !(context.consumers & engine) || context.FindConsumerData<T>();
}
template <typename T>
bool IsDescribed(const SBCtx& context, Engine engine) {
  return IsConsumerDescribed<T>(context, engine) &&
         (!(context.producer & engine) || std::holds_alternative<T>(context.producerData));
}

bool HasValidEngines(const SBCtx& context) {
  const size_t consumers = std::popcount(context.consumers);
  return IsDescribed<ConvData>(context, kConv) && IsDescribed<EweData>(context, kEwe) &&
         IsDescribed<PoolData>(context, kPool) && IsDescribed<ReszData>(context, kResz) &&
         IsConsumerDescribed<AencData>(context, kAenc) &&
         IsConsumerDescribed<SteData>(context, kSte) && std::has_single_bit(context.producer) &&
         consumers != 0 && consumers >= context.consumerData.size();
}

// Returns whether the producer can hand its data to the consumers in the way that the flags say.
bool HasValidLink(const SBCtx& context) {
  const bool isStored = (context.consumers & kSte) || context.FindConsumerData<SteData>();
  if (context.isFused && isStored) return false;
  if (context.isDirectLink && (context.producer != kConv || context.consumers != kEwe))
    return false;

  // The element-wise engine takes its second operand from a pool or from the loader.
  const EweData* ewe = context.FindConsumerData<EweData>();
  const bool canBeSecondInput = !context.isDirectLink && (context.producer & (kPool | kSbl));
  if (ewe && ewe->isSecondInput && !canBeSecondInput) return false;

  if (context.producer != kEwe) return true;
  const SBCtx* input = std::get<EweData>(context.producerData).firstInput;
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
