#include "proprietary/backends/zuna/v1/tiling/TileBuffers.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"
#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using compiler::TargetId;

ConvClass GetConvClass(const MemberInfo* convolution) {
  if (!convolution) return ConvClass::Nop;
  if (convolution->Is<qir::FullyConnectedLayer>()) return ConvClass::FullyConnected;
  if (!convolution->Is<qir::DepthwiseConv2DLayer>()) return ConvClass::Conv2D;
  return convolution->depthMultiplier == 1 ? ConvClass::Depthwise : ConvClass::DepthMultiplied;
}

// Sets the members of `config` for the convolution buffer. Both of two fused commands get the same
// `pages`.
void WritePages(TargetId::Kind target, const CBCtx& context, const CBPageAssignment& pages,
                TileEncodeConfig& config) {
  constexpr uint32_t kRowBytes = 256;
  config.inputBytes = pages.totalActivationBytes;
  config.filterBytes = pages.totalWeightBytes;
  config.inputPage = pages.activationPages[0];
  config.inputPage2 = pages.activationPages[1];
  config.filterPage = pages.weightPages[0];
  config.filterPage2 = pages.weightPages[1];
  config.filterRows = 0;
  if (context.convClass == ConvClass::FullyConnected) {
    config.filterRows = pages.weightEndPage * (kCBPageSize / kRowBytes) - 1;
  }
  if (context.weightWorkMode == kAllFilters) {
    const uint32_t tileBytes = pages.weightBytes[0] / context.channelTiles;
    config.filterRows = (tileBytes + kRowBytes - 1) / kRowBytes;
  }

  config.packMark = 128;
  config.packWidth = 0;
  config.packChannels = 0;
  if (context.convClass == ConvClass::DepthMultiplied) {
    config.packWidth = 8;
  } else if (context.convClass == ConvClass::FullyConnected) {
    config.packChannels = target < TargetId::ZUNA_2_0 ? 3 : 0;
  } else if (context.convClass == ConvClass::Conv2D) {
    const bool hasSmallBlocks = context.HasSmallBlocks();
    config.packWidth = hasSmallBlocks ? 8 : context.GetWidestBlock();
    if (!hasSmallBlocks) {
      for (uint32_t c = 128; c > context.GetDeepestBlock(); c /= 2) ++config.packChannels;
    }
  }
}

// The work modes that a command can have, those that need the most room first.
struct WorkModes {
  WorkModes(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config) {
    const bool isFullyConnected = info.first().Is<qir::FullyConnectedLayer>();
    const bool isCut = config.tileCount.w != 1 || config.tileCount.h != 1;
    if (!isFullyConnected && isCut) {
      activation = {kNextTileBeside};
      if (target == TargetId::ZUNA_2_1) activation.push_back(kInputReplaced);
    }
    if (isFullyConnected || config.tileCount.c == 1) return;

    // There is a filter for each tile along the channels. If channels are the inner loop, all
    // filters are needed again for the next rows and columns.
    weight.clear();
    const bool isChannelInner =
        config.tileWalkMode == TileWalkMode::BCXY || config.tileWalkMode == TileWalkMode::BCYX;
    if (!info.first().Is<qir::DepthwiseConv2DLayer>() && isCut && isChannelInner) {
      weight.push_back(kAllFilters);
    }
    weight.push_back(kNextTileBeside);
    if (target == TargetId::ZUNA_2_1) weight.push_back(kFilterReplaced);
  }

  llvm::SmallVector<uint8_t, 2> activation = {kLoadedOnce};
  llvm::SmallVector<uint8_t, 3> weight = {kLoadedOnce};
};

// Uses the first pair of work modes for which there is enough room.
bool AllocateConvolutionBuffer(TargetId::Kind target, const TileLayerInfo& info,
                               TileEncodeConfig& config) {
  const WorkModes modes(target, info, config);
  CBCtx context = MakeCBCtx(info, config);
  for (const uint8_t weightMode : modes.weight) {
    for (const uint8_t activationMode : modes.activation) {
      config.actWorkMode = context.activationWorkMode = activationMode;
      config.wgtWorkMode = context.weightWorkMode = weightMode;
      if (const auto pages = AllocateCB(context)) {
        WritePages(target, context, *pages, config);
        return true;
      }
    }
  }
  return false;
}

}  // namespace

CBCtx MakeCBCtx(const TileLayerInfo& info, const TileEncodeConfig& config) {
  const MemberInfo* convolution = info.FindConvolution();
  CBCtx context;
  context.convClass = GetConvClass(convolution);
  context.activationWorkMode = config.actWorkMode;
  context.weightWorkMode = config.wgtWorkMode;
  context.elementBytes = GetElementByteSize(info.input.type);
  // A dynamic batch counts as more than one element, except for a fully connected layer.
  context.batch =
      context.convClass == ConvClass::FullyConnected ? info.output.n : info.last().output.n;
  if (convolution) {
    context.filterWidth = convolution->filter.w;
    context.filterHeight = convolution->filter.h;
    context.strideX = convolution->stride.width;
    context.strideY = convolution->stride.height;
    context.depthMultiplier = convolution->depthMultiplier;
  }
  const TileSize& read = info.Find<qir::TransposeConv2DVariant>() ? config.window : config.iTile;
  context.tileWidth = read.w;
  context.tileHeight = read.h;
  context.tileChannels = read.c;
  context.weightInputs = config.iTile.c;
  context.weightOutputs = config.cTile.c;
  context.channelTiles = config.tileCount.c;
  context.needsExtraRows = config.oTile.w % 2 != 0;
  for (size_t i = 0; i < config.blocks.size(); ++i) {
    const Block& block = config.blocks[i];
    context.blocks[i] = {uint16_t(block.w), uint16_t(block.h), uint16_t(block.c)};
  }
  return context;
}

bool AllocateBuffers(TargetId::Kind target, const TileLayerInfo& info, TileEncodeConfig& config) {
  if (!AllocateConvolutionBuffer(target, info, config)) return false;

  const auto banks = shrbuf::PlanSingle(target, info, config);
  if (!banks) return false;
  config.shrBufConfig = *banks;

  const auto places = LookupConfigBuffer(info, config.cTile.c, /*isCut=*/config.tileCount.c != 1);
  if (places) config.constantPlaces = *places;
  return places.has_value();
}

bool AllocateFusedBuffers(TargetId::Kind target, const TileLayerInfo& producer,
                          TileEncodeConfig& producerConfig, const TileLayerInfo& consumer,
                          TileEncodeConfig& consumerConfig) {
  for (TileEncodeConfig* config : {&producerConfig, &consumerConfig}) {
    config->actWorkMode = config->wgtWorkMode = kNextTileBeside;
  }
  const CBCtx first = MakeCBCtx(producer, producerConfig);
  const CBCtx second = MakeCBCtx(consumer, consumerConfig);
  const auto pages = AllocateCB(first, second);
  if (!pages) return false;
  WritePages(target, first, *pages, producerConfig);
  WritePages(target, second, *pages, consumerConfig);

  const auto banks =
      shrbuf::PlanFusedPair(target, producer, producerConfig, consumer, consumerConfig);
  if (!banks) return false;
  std::tie(producerConfig.shrBufConfig, consumerConfig.shrBufConfig) = *banks;

  const auto places =
      LookupFusedCfgBufConfig(producer, producerConfig.cTile.c, consumer, consumerConfig.cTile.c);
  if (!places) return false;
  producerConfig.constantPlaces = *places;
  consumerConfig.constantPlaces = {};
  return true;
}

bool MayFitConvolutionBuffer(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
                             llvm::ArrayRef<TileEncodeConfig> configs) {
  llvm::SmallVector<CBCtx, 2> contexts;
  for (size_t i = 0; i < commands.size(); ++i) {
    CBCtx& context = contexts.emplace_back(MakeCBCtx(commands[i], configs[i]));
    // Only tiles of an odd width need extra rows. A tile that is one column wider doesn't.
    context.needsExtraRows = false;
    context.activationWorkMode = context.weightWorkMode = kNextTileBeside;
  }
  if (contexts.size() == 2) return AllocateCB(contexts[0], contexts[1]).has_value();

  // The last modes need the least room.
  const WorkModes modes(target, commands[0], configs[0]);
  contexts[0].activationWorkMode = modes.activation.back();
  contexts[0].weightWorkMode = modes.weight.back();
  return AllocateCB(contexts[0]).has_value();
}

bool MayFitConfigurationBuffer(llvm::ArrayRef<TileLayerInfo> commands,
                               llvm::ArrayRef<TileEncodeConfig> configs) {
  const uint32_t channels = configs[0].cTile.c;
  const auto places =
      commands.size() == 1
          ? LookupConfigBuffer(commands[0], channels, configs[0].tileCount.c != 1)
          : LookupFusedCfgBufConfig(commands[0], channels, commands[1], configs[1].cTile.c);
  return places.has_value();
}

}  // namespace quiren::zuna::V1_X::tile
