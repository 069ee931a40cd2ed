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

// Returns the code that a command has for a number of channels: 0, 1, 2 and 3 stand for 128, 64, 32
// and 16.
uint8_t GetChannelCode(uint32_t channels) {
  uint8_t code = 0;
  for (uint32_t c = 128; c > channels; c /= 2) ++code;
  return code;
}

// Sets `packWidth` and `packChannels`, which say how the input of a plain or transposed convolution
// is packed. This depends on the blocks in which the engines compute the result: `packWidth` is the
// largest width of these blocks, and `packChannels` is the code for their largest number of
// channels. But if all blocks are W16H8C4, or all are W32H16C1, `packWidth` is 8, and
// `packChannels` stays 0.
void WriteConvolutionPacking(const CBCtx& context, TileEncodeConfig& config) {
  if (context.HasWideBlocks()) {
    config.packWidth = 8;  // not the width of the blocks, which have 16 or 32 columns
  } else {
    config.packWidth = context.GetWidestBlock();
    config.packChannels = GetChannelCode(context.GetDeepestBlock());
  }
}

// Sets `packWidth` and `packChannels`, which say in which blocks of pixels and channels the
// command's input is packed for the convolution. Both are 0 unless the case for the convolution's
// class sets them.
void WritePacking(TargetId::Kind target, const CBCtx& context, TileEncodeConfig& config) {
  config.packWidth = 0;
  config.packChannels = 0;
  switch (context.convClass) {
    case ConvClass::Nop:
    case ConvClass::Depthwise:
      return;
    case ConvClass::DepthMultiplied:
      config.packWidth = 8;  // the width of the only block that such layers can have
      return;
    case ConvClass::FullyConnected:
      // On ZUNA 1.5 and 1.7, `packChannels` is always the code for 16 channels. On later
      // versions, it stays 0.
      if (target < TargetId::ZUNA_2_0) config.packChannels = GetChannelCode(16);
      return;
    case ConvClass::Conv2D:
      return WriteConvolutionPacking(context, config);
  }
}

// Returns the value for TileEncodeConfig::filterRows, whose meaning depends on the command. If the
// filters of all tiles stay in the convolution buffer, it is how many rows of 256 bytes the filter
// of one tile takes. For a fully connected layer, it is the index of the last row in the filter's
// pages. For all other commands, it is 0.
uint32_t GetFilterRows(const CBCtx& context, const CBPageAssignment& pages) {
  constexpr uint32_t kRowBytes = 256;
  if (context.weightWorkMode == kAllFilters) {
    const uint32_t filterBytes = pages.weightBytes[0] / context.channelTiles;
    return (filterBytes + kRowBytes - 1) / kRowBytes;
  }
  if (context.convClass == ConvClass::FullyConnected) {
    return pages.weightEndPage * (kCBPageSize / kRowBytes) - 1;
  }
  return 0;
}

// Writes to `config` where the command's input and filter lie in the convolution buffer, from which
// a convolution reads. There can be two of each: for two tiles, or for two fused commands.
void WritePages(TargetId::Kind target, const CBCtx& context, const CBPageAssignment& pages,
                TileEncodeConfig& config) {
  config.inputBytes = pages.totalActivationBytes;
  config.filterBytes = pages.totalWeightBytes;
  config.inputPage = pages.activationPages[0];
  config.inputPage2 = pages.activationPages[1];
  config.filterPage = pages.weightPages[0];
  config.filterPage2 = pages.weightPages[1];
  config.filterRows = GetFilterRows(context, pages);
  WritePacking(target, context, config);
}

// The work modes that a command can have. A work mode says how tiles share the convolution buffer.
// The lists begin with the mode that needs the most room.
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

// Places the command's input and filter in the buffer from which a convolution reads. Returns false
// if there isn't enough room. Each has a work mode, which says how tiles share the buffer.
bool AllocateConvolutionBuffer(TargetId::Kind target, const TileLayerInfo& info,
                               TileEncodeConfig& config) {
  const WorkModes modes(target, info, config);
  CBCtx context = MakeCBCtx(info, config);
  // Both lists begin with the mode that needs the most room, which is preferred if it fits.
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

// Copies to `context` how much a tile reads of the command's input and of its filter.
static void SetTileExtents(const TileLayerInfo& info, const TileEncodeConfig& config,
                           CBCtx& context) {
  // A transposed convolution inserts zeros between the values of its input. These zeros count here.
  // `config.window` includes them, but `config.iTile` doesn't.
  const bool insertsZeros = info.Find<qir::TransposeConv2DVariant>() != nullptr;
  const TileSize& input = insertsZeros ? config.window : config.iTile;
  context.tileWidth = input.w;
  context.tileHeight = input.h;
  context.tileChannels = input.c;

  // A tile needs the weights for the channels that it reads, and for those that it computes.
  const TileSize &read = config.iTile, &computed = config.cTile;
  context.weightInputs = read.c;
  context.weightOutputs = computed.c;
}

// Copies the size of the filter, the stride and the depth multiplier to `context`.
static void SetConvolution(const MemberInfo& convolution, CBCtx& context) {
  context.filterWidth = convolution.filter.w;
  context.filterHeight = convolution.filter.h;
  context.strideX = convolution.stride.width;
  context.strideY = convolution.stride.height;
  context.depthMultiplier = convolution.depthMultiplier;
}

// Returns the size of the batch. It decides how much room the input needs in the convolution
// buffer. A dynamic batch counts as 1 for a fully connected layer, and as more than 1 for others.
static uint32_t GetBatch(const TileLayerInfo& info, ConvClass convClass) {
  // For a fully connected layer, the exact number matters: up to 8 elements of the batch share each
  // row of the buffer. If the batch is dynamic, `info.output.n` is 1.
  if (convClass == ConvClass::FullyConnected) return info.output.n;
  // For other layers, it only matters whether the number is above 1. Then the buffer can also need
  // room for the input of the next image. If the batch is dynamic, `info.last().output.n` is
  // kDynamic, which is a very large number.
  return info.last().output.n;
}

// Copies the extents of the blocks in which the engines work through a tile. Each class of tiles
// has blocks of its own, since the last tiles along an axis can be smaller than the others.
static void CopyBlockExtents(const TileEncodeConfig& config, CBCtx& context) {
  for (size_t i = 0; i < config.blocks.size(); ++i) {
    const Block& block = config.blocks[i];
    context.blocks[i] = {uint16_t(block.w), uint16_t(block.h), uint16_t(block.c)};
  }
}

// Returns what AllocateCB must know of a command to place its input and its filter in the
// convolution buffer, from which a convolution reads. `config` has the command's tiles.
CBCtx MakeCBCtx(const TileLayerInfo& info, const TileEncodeConfig& config) {
  const MemberInfo* convolution = info.FindConvolution();  // nullptr if the command has none
  CBCtx context;
  context.convClass = GetConvClass(convolution);
  context.elementBytes = GetElementByteSize(info.input.type);
  context.batch = GetBatch(info, context.convClass);
  if (convolution) SetConvolution(*convolution, context);

  SetTileExtents(info, config, context);
  CopyBlockExtents(config, context);  // the engines work through a tile block by block
  context.channelTiles = config.tileCount.c;
  context.hasOddResultWidth = config.oTile.w % 2 != 0;

  // A work mode says how tiles share the buffer. With kNextTileBeside, for example, the next tile
  // is loaded while the current one is computed. The input and the filter have a mode each.
  context.activationWorkMode = config.actWorkMode;
  context.weightWorkMode = config.wgtWorkMode;
  return context;
}

// Places the data of a command in the accelerator's three buffers, and writes the places to
// `config`. Returns false if there is no place for some of it.
bool AllocateBuffers(TargetId::Kind target, const TileLayerInfo& info, TileEncodeConfig& config) {
  if (!AllocateConvolutionBuffer(target, info, config)) return false;

  const auto banks = shrbuf::PlanSingle(target, info, config);
  if (!banks) return false;
  config.shrBufConfig = *banks;

  const auto places = LookupConfigBuffer(info, config.cTile.c, /*isCut=*/config.tileCount.c != 1);
  if (places) config.constantPlaces = *places;
  return places.has_value();
}

// The work mode that fused commands always have, for their inputs and for their filters.
static constexpr WorkMode kFusedWorkMode = kNextTileBeside;

// Places the inputs and filters of two fused commands in the convolution buffer (CB), from which
// convolutions read, and writes the places to the commands' configurations. Returns false if there
// isn't enough room. Then only the work modes in the configurations are set.
static bool AllocateFusedConvolutionBuffer(TargetId::Kind target, const TileLayerInfo& producer,
                                           TileEncodeConfig& producerConfig,
                                           const TileLayerInfo& consumer,
                                           TileEncodeConfig& consumerConfig) {
  // A work mode says how tiles share the buffer. Fused commands always have the same one.
  producerConfig.actWorkMode = producerConfig.wgtWorkMode = kFusedWorkMode;
  consumerConfig.actWorkMode = consumerConfig.wgtWorkMode = kFusedWorkMode;

  // Describe what each command puts into the buffer, and then find pages for all of it.
  const CBCtx ofProducer = MakeCBCtx(producer, producerConfig);
  const CBCtx ofConsumer = MakeCBCtx(consumer, consumerConfig);
  const std::optional<CBPageAssignment> pages = AllocateCB(ofProducer, ofConsumer);
  if (!pages) return false;
  WritePages(target, ofProducer, *pages, producerConfig);
  WritePages(target, ofConsumer, *pages, consumerConfig);
  return true;
}

// Places the data of two fused commands in the accelerator's three buffers. Returns false if there
// is no place for some of it. `producer` hands its result to `consumer` on the chip.
bool AllocateFusedBuffers(TargetId::Kind target, const TileLayerInfo& producer,
                          TileEncodeConfig& producerConfig, const TileLayerInfo& consumer,
                          TileEncodeConfig& consumerConfig) {
  // The convolution buffer holds the inputs and the filters.
  if (!AllocateFusedConvolutionBuffer(target, producer, producerConfig, consumer, consumerConfig)) {
    return false;
  }

  // The share buffer holds what the engines of the commands hand on to each other.
  const auto banks =
      shrbuf::PlanFusedPair(target, producer, producerConfig, consumer, consumerConfig);
  if (!banks) return false;
  producerConfig.shrBufConfig = banks->first;
  consumerConfig.shrBufConfig = banks->second;

  // The configuration buffer holds the constants for each channel. The producer's configuration
  // says where those of both commands lie.
  const auto places =
      LookupFusedCfgBufConfig(producer, producerConfig.cTile.c, consumer, consumerConfig.cTile.c);
  if (!places) return false;
  producerConfig.constantPlaces = *places;
  consumerConfig.constantPlaces = {};
  return true;
}

// Describes what the tiles of `config` put into the convolution buffer, but leaves out the extra
// room for odd widths. `inputMode` and `filterMode` say how the tiles of the input and of the
// filter share the buffer.
static CBCtx MakeCBCtxIgnoringOddWidth(const TileLayerInfo& info, const TileEncodeConfig& config,
                                       uint8_t inputMode, uint8_t filterMode) {
  CBCtx context = MakeCBCtx(info, config);
  context.activationWorkMode = inputMode;
  context.weightWorkMode = filterMode;
  // If MayFitConvolutionBuffer refuses a tile, the search can also skip larger tiles. But a tile
  // whose result has an odd width can need extra room, and then 7 columns may need more room
  // than 8. Ignore this extra room here.
  context.hasOddResultWidth = false;
  return context;
}

// A quick test for the tiles of one command, or of two fused ones. If it returns false, these tiles
// are too large for the convolution buffer. Larger tiles are then too large as well if they cut the
// result along the same axes. For example, if 4 of 16 rows are too large, so are 8 rows. But all 16
// rows may fit, since there is no next tile to load. If the test returns true, the tiles can still
// be too large: it ignores the extra room that odd widths need.
bool MayFitConvolutionBuffer(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
                             llvm::ArrayRef<TileEncodeConfig> configs) {
  if (commands.size() == 2) {
    const CBCtx first =
        MakeCBCtxIgnoringOddWidth(commands[0], configs[0], kFusedWorkMode, kFusedWorkMode);
    const CBCtx second =
        MakeCBCtxIgnoringOddWidth(commands[1], configs[1], kFusedWorkMode, kFusedWorkMode);
    return AllocateCB(first, second).has_value();
  }

  // A work mode says how tiles share the buffer. A single command can have one of several modes for
  // its input, and for its filter. Test the last mode of each list, which needs the least room.
  const WorkModes modes(target, commands[0], configs[0]);
  const CBCtx command = MakeCBCtxIgnoringOddWidth(commands[0], configs[0], modes.activation.back(),
                                                  modes.weight.back());
  return AllocateCB(command).has_value();
}

// Returns whether the constants of one command, or of two fused ones, can be placed in the
// configuration buffer. Tiles with more channels have more constants.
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
