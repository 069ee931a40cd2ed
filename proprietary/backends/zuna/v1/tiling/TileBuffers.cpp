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

// Sets the fields of `config` that say in which blocks of pixels and channels the command's input
// is packed in the convolution buffer. That is the memory on the chip from which a convolution
// reads, and `context` describes what the command puts there.
void WritePacking(TargetId::Kind target, const CBCtx& context, TileEncodeConfig& config) {
  config.always128 = 128;
  config.packWidth = 0;
  config.packChannels = 0;

  // Each class of convolutions has its own values. With wide blocks, which are for up to 4
  // channels, a plain convolution has fixed ones.
  if (context.convClass == ConvClass::DepthMultiplied) {
    config.packWidth = 8;
  } else if (context.convClass == ConvClass::FullyConnected) {
    config.packChannels = target < TargetId::ZUNA_2_0 ? 3 : 0;
  } else if (context.convClass == ConvClass::Conv2D) {
    const bool hasWideBlocks = context.HasWideBlocks();
    config.packWidth = hasWideBlocks ? 8 : context.GetWidestBlock();
    if (!hasWideBlocks) {  // 0 to 3 stand for 128, 64, 32 and 16 channels
      for (uint32_t c = 128; c > context.GetDeepestBlock(); c /= 2) ++config.packChannels;
    }
  }
}

// Sets the fields of `config` that say where the command's input and filter lie in the convolution
// buffer, the memory on the chip from which a convolution reads, and in which blocks they are
// packed there. `pages` has their places. Two fused commands share the buffer, and get the same
// `pages`.
void WritePages(TargetId::Kind target, const CBCtx& context, const CBPageAssignment& pages,
                TileEncodeConfig& config) {
  constexpr uint32_t kRowBytes = 256;  // of the buffer

  // The second pages belong to the next tile or, of two fused commands, to the second.
  config.inputBytes = pages.totalActivationBytes;
  config.filterBytes = pages.totalWeightBytes;
  config.inputPage = pages.activationPages[0];
  config.inputPage2 = pages.activationPages[1];
  config.filterPage = pages.weightPages[0];
  config.filterPage2 = pages.weightPages[1];

  // The field has a number of rows in only two cases. For a fully connected layer it is the last
  // row that the filter takes. If the filters of all tiles stay in the buffer, it is the size of
  // one.
  config.filterRows = 0;
  if (context.convClass == ConvClass::FullyConnected) {
    config.filterRows = pages.weightEndPage * (kCBPageSize / kRowBytes) - 1;
  }
  if (context.weightWorkMode == kAllFilters) {
    const uint32_t tileBytes = pages.weightBytes[0] / context.channelTiles;
    config.filterRows = (tileBytes + kRowBytes - 1) / kRowBytes;
  }
  WritePacking(target, context, config);
}

// The work modes that a command can have, those that need the most room first.
struct WorkModes {
  WorkModes(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config) {
    const bool isFullyConnected = info.first().Is<qir::FullyConnectedLayer>();
    const bool isCut = config.tileCount.w != 1 || config.tileCount.h != 1;
    // If there are several tiles along the rows or columns, the input of the next one can be loaded
    // while the current one is computed.
    if (!isFullyConnected && isCut) {
      activation = {kNextTileBeside};
      if (target == TargetId::ZUNA_2_1) activation.push_back(kInputReplaced);
    }
    if (isFullyConnected || config.tileCount.c == 1) return;

    // There is a filter for each tile along the channels. If the channels are the inner loop, all
    // filters are needed again for the next rows and columns, and so they should stay in the
    // buffer.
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

// Places the command's input and filter in the convolution buffer, the memory on the chip from
// which a convolution reads. Returns false if there isn't enough room. A work mode says how the
// tiles share the buffer: for instance, the next tile can be loaded while the current one is
// computed, if there is room for both. The input and the filter have a mode each.
bool AllocateConvolutionBuffer(TargetId::Kind target, const TileLayerInfo& info,
                               TileEncodeConfig& config) {
  const WorkModes modes(target, info, config);
  CBCtx context = MakeCBCtx(info, config);

  // The modes that need the most room come first. Take the first pair that fits.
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

// Returns what the convolution buffer must know of a command to place its input and its filter:
// which tiles the command reads, and in which blocks. The buffer is the memory on the chip from
// which a convolution reads. `config` has the command's tiles.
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

  // The extents of a tile: what it reads of the input (iTile) and what the convolution computes
  // from that (cTile). A transposed convolution reads its input with zeros inserted: config.window.
  const TileSize& read = info.Find<qir::TransposeConv2DVariant>() ? config.window : config.iTile;
  context.tileWidth = read.w;
  context.tileHeight = read.h;
  context.tileChannels = read.c;
  context.weightInputs = config.iTile.c;
  context.weightOutputs = config.cTile.c;
  context.channelTiles = config.tileCount.c;
  context.needsExtraRows = config.oTile.w % 2 != 0;  // tiles of an odd width do

  for (size_t i = 0; i < config.blocks.size(); ++i) {
    const Block& block = config.blocks[i];
    context.blocks[i] = {uint16_t(block.w), uint16_t(block.h), uint16_t(block.c)};
  }
  return context;
}

// Places the data of a command in the accelerator's three buffers, and writes the places to
// `config`. Returns false if there is no place for some of it.
bool AllocateBuffers(TargetId::Kind target, const TileLayerInfo& info, TileEncodeConfig& config) {
  // The convolution buffer, with the input and the filter.
  if (!AllocateConvolutionBuffer(target, info, config)) return false;

  // The share buffer, through which the engines hand on their results.
  const auto banks = shrbuf::PlanSingle(target, info, config);
  if (!banks) return false;
  config.shrBufConfig = *banks;

  // The configuration buffer, with constants.
  const auto places = LookupConfigBuffer(info, config.cTile.c, /*isCut=*/config.tileCount.c != 1);
  if (places) config.constantPlaces = *places;
  return places.has_value();
}

// Places the data of two fused commands in the accelerator's three buffers. Returns false if there
// is no place for some of it. Fused commands run as one: `producer` hands each tile of its result
// to `consumer`.
bool AllocateFusedBuffers(TargetId::Kind target, const TileLayerInfo& producer,
                          TileEncodeConfig& producerConfig, const TileLayerInfo& consumer,
                          TileEncodeConfig& consumerConfig) {
  // The convolution buffer, with inputs and filters. How tiles share it is fixed for fused
  // commands.
  for (TileEncodeConfig* config : {&producerConfig, &consumerConfig}) {
    config->actWorkMode = config->wgtWorkMode = kNextTileBeside;
  }
  const CBCtx first = MakeCBCtx(producer, producerConfig);
  const CBCtx second = MakeCBCtx(consumer, consumerConfig);
  const auto pages = AllocateCB(first, second);
  if (!pages) return false;
  WritePages(target, first, *pages, producerConfig);
  WritePages(target, second, *pages, consumerConfig);

  // The share buffer, through which the engines hand on their results.
  const auto banks =
      shrbuf::PlanFusedPair(target, producer, producerConfig, consumer, consumerConfig);
  if (!banks) return false;
  std::tie(producerConfig.shrBufConfig, consumerConfig.shrBufConfig) = *banks;

  // The configuration buffer, with constants. The first command names the places of both.
  const auto places =
      LookupFusedCfgBufConfig(producer, producerConfig.cTile.c, consumer, consumerConfig.cTile.c);
  if (!places) return false;
  producerConfig.constantPlaces = *places;
  consumerConfig.constantPlaces = {};
  return true;
}

// Returns false if the convolution buffer is certainly too small for the inputs and filters of one
// command, or of two fused ones. It is the memory on the chip from which convolutions read. This is
// a quick test: if it fails, the tile search skips larger tiles, too.
bool MayFitConvolutionBuffer(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
                             llvm::ArrayRef<TileEncodeConfig> configs) {
  llvm::SmallVector<CBCtx, 2> contexts;
  for (size_t i = 0; i < commands.size(); ++i) {
    CBCtx& context = contexts.emplace_back(MakeCBCtx(commands[i], configs[i]));
    // Don't count the extra rows that tiles of an odd width need: a tile that is one column wider
    // can fit without them.
    context.needsExtraRows = false;
    context.activationWorkMode = context.weightWorkMode = kNextTileBeside;
  }
  if (contexts.size() == 2) return AllocateCB(contexts[0], contexts[1]).has_value();

  // A single command can have several modes in which its tiles share the buffer. The last ones need
  // the least room.
  const WorkModes modes(target, commands[0], configs[0]);
  contexts[0].activationWorkMode = modes.activation.back();
  contexts[0].weightWorkMode = modes.weight.back();
  return AllocateCB(contexts[0]).has_value();
}

// Returns whether the constants of one command, or of two fused ones, have places in the
// configuration buffer. That depends on the number of channels of the tiles.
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
