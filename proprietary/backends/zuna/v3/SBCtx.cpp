#include "proprietary/backends/zuna/v3/SBCtx.h"

#include <fmt/format.h>

#include <bit>

#include "common/Log.h"

namespace quiren::zuna::V3_0 {
namespace {

// The kinds of blocks that pools write only for 8-bit or only for 16-bit data, by their numbers in
// buffer/Blocks.h. The kinds for 8-bit data begin with kFirstPool8Block, the kinds for 16-bit data
// with kFirstPool16Block.
constexpr uint8_t kFirstPool8Block = 25, kFirstPool16Block = 29, kEndOfPoolBlocks = 33;
bool IsPoolBlockFor8Bit(uint8_t block) {
  return block >= kFirstPool8Block && block < kFirstPool16Block;
}
bool IsPoolBlockFor16Bit(uint8_t block) {
  return block >= kFirstPool16Block && block < kEndOfPoolBlocks;
}

// Return whether an engine can work with these parameters.
bool IsValid(const std::monostate&) { return true; }
bool IsValid(const AencData& data) { return data.dramBlkMode == 0 || data.dramBlkMode == 2; }
bool IsValid(const ConvData& data) {
  const auto isSupported = [](uint8_t stride) {
    return (stride >= 1 && stride <= 4) || stride == 8;
  };
  return isSupported(data.strideX) && isSupported(data.strideY) &&
         !(data.isFullyConnected && data.isDepthwise);
}
// `data` says how the element-wise engine (EWE) uses a tensor. Returns whether the engine can do
// that, and logs why it can't.
bool IsValid(const EweData& data) {
  const char* problem = nullptr;
  if (data.isSecondInput) {
    if (data.isActivation) problem = "Activation should not have 2nd Ewe input";
  } else if (data.broadcastsChannel) {
    problem = "Broadcasting C only happends on 2nd Ewe input";
  } else if (data.broadcastsPixel) {
    problem = "Broadcasting XY (height and width) only happends on 2nd Ewe input";
  }
  if (problem) LogWarning("{}", problem);
  return !problem;
}
bool IsValid(const PoolData& data) { return data.filterHeight != 0 || data.isGlobal; }
bool IsValid(const ReszData&) { return true; }
bool IsValid(const SteData&) { return true; }

// Engines pass on data in blocks. Some kinds of blocks are only for 8-bit data, and some only for
// 16-bit data. Returns whether the kind of block and the X2 mode suit the data, and logs what is
// wrong.
bool HasValidWidth(const SBCtx& context) {
  const char* problem = nullptr;
  if (context.is16Bit) {
    if (IsPoolBlockFor8Bit(context.block)) problem = "16Bit data cannot use 8Bit pool block.";
  } else if (IsPoolBlockFor16Bit(context.block)) {
    problem = "8Bit data cannot use 16Bit pool block.";
  } else if (context.isX2Mode) {  // changes how much room 16-bit data gets
    problem = "X2 mode only for 16-bit";
  }
  if (problem) LogWarning("{}", problem);
  return !problem;
}

// Returns whether the parameters of all engines are valid. No two consumers may have parameters of
// the same type.
bool HasValidData(const SBCtx& context) {
  if (!IsValidEngineData(context.producerData)) return false;
  uint32_t seenTypes = 0;
  for (const EngineData& data : context.consumerData) {
    const uint32_t typeBit = 1u << data.index();
    if ((seenTypes & typeBit) || !IsValidEngineData(data)) return false;
    seenTypes |= typeBit;
  }
  return true;
}

// Returns whether `consumerData` has the parameters of `engine`, which have the type `T`. Always
// returns true if `engine` isn't a consumer of the connection.
template <typename T>
bool IsConsumerDescribed(const SBCtx& context, Engine engine) {
  return !(context.consumers & engine) || context.FindConsumerData<T>();
}
// Returns whether the connection has the parameters of `engine`, which have the type `T`. If the
// engine is a consumer, `consumerData` must have them. If it is the producer, `producerData` must.
// Returns true if the engine is neither.
template <typename T>
bool IsDescribed(const SBCtx& context, Engine engine) {
  return IsConsumerDescribed<T>(context, engine) &&
         (!(context.producer & engine) || std::holds_alternative<T>(context.producerData));
}

// Returns whether the connection has one producer and at least one consumer, and whether
// `producerData` and `consumerData` have the parameters of these engines. Some engines have no
// parameters, so `consumerData` can have fewer elements than there are consumers, but not more.
bool HasValidEngines(const SBCtx& context) {
  const bool areDescribed =
      IsDescribed<ConvData>(context, kConv) && IsDescribed<EweData>(context, kEwe) &&
      IsDescribed<PoolData>(context, kPool) && IsDescribed<ReszData>(context, kResz) &&
      IsConsumerDescribed<AencData>(context, kAenc) && IsConsumerDescribed<SteData>(context, kSte);
  const size_t consumers = std::popcount(context.consumers);
  return areDescribed && std::has_single_bit(context.producer) && consumers != 0 &&
         consumers >= context.consumerData.size();
}

// Returns whether the store engine, which writes to memory, reads the connection. It is enough if
// either the set of consumers or the list of their parameters says so.
bool IsStored(const SBCtx& context) {
  return (context.consumers & kSte) || context.FindConsumerData<SteData>();
}

// The element-wise engine can take data without the share buffer, but only from the convolution,
// and only if no other engine reads the data.
bool HasValidDirectLink(const SBCtx& context) {
  const bool isFromConvolutionToEwe = context.producer == kConv && context.consumers == kEwe;
  return !context.isDirectLink || isFromConvolutionToEwe;
}

// In the share buffer, the element-wise engine can only read a second operand that a pool or the
// loader has written.
bool HasValidSecondOperand(const SBCtx& context) {
  const EweData* ewe = context.FindConsumerData<EweData>();
  const bool isSecondOperand = ewe && ewe->isSecondInput;
  return !isSecondOperand || context.producer == kPool || context.producer == kSbl;
}

// If the element-wise engine is the producer of a connection, `firstInput` must point to the
// connection from which the engine reads its first operand.
bool HasValidFirstOperand(const SBCtx& context) {
  if (context.producer != kEwe) return true;
  const SBCtx* firstOperand = std::get<EweData>(context.producerData).firstInput;
  return firstOperand && (firstOperand->consumers & kEwe);
}

// Returns whether the producer and the consumers suit the connection. The store engine mustn't read
// it if `isNeverStored` is set. There are also rules for direct links, and for the operands of the
// element-wise engine.
bool HasValidConnection(const SBCtx& context) {
  const bool isStoredNevertheless = context.isNeverStored && IsStored(context);
  return !isStoredNevertheless && HasValidDirectLink(context) && HasValidSecondOperand(context) &&
         HasValidFirstOperand(context);
}

// Writes the parameters of an engine to `os`, for the log.
struct EngineDataPrinter {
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
    WriteIf(data.broadcastsChannel, "broadcasting C");
    WriteIf(data.broadcastsPixel, "broadcasting XY");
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
         HasValidConnection(context);
}

void PrintEngineData(std::ostream& os, const EngineData& data) {
  os << "[[";
  std::visit(EngineDataPrinter{os}, data);
  os << "]]";
}

}  // namespace quiren::zuna::V3_0
