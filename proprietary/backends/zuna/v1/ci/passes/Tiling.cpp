#include "common/Log.h"
#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

// Passes that cut commands into tiles, and fuse two commands that can share their tiles.

namespace quiren::zuna::V1_X::ci {
namespace {

// Returns whether a command that begins with this layer can be the first of two fused ones.
bool CanHeadFusedCommand(const qir::Layer& layer) {
  using enum FusionStage;
  if (layer.Is<qir::Conv2DBase>()) return true;
  const FusionStage stage = GetFusionStage(layer);
  return stage != kNone && stage != kConv;
}

// Returns whether a command that begins with this layer can be the second of two fused ones.
bool CanTailFusedCommand(const qir::Layer& layer) {
  if (!layer.Is<qir::Conv2DLayer, qir::GroupConv2DLayer, qir::TransposeConv2DLayer>()) return false;
  const NNSize& stride = layer.As<qir::Conv2DBase>()->stride;
  const auto isOneOrTwo = [](uint32_t steps) { return steps - 1 < 2; };
  return isOneOrTwo(stride.width) && isOneOrTwo(stride.height);
}

// Returns whether the second command reads the whole result of the first one, and reads it as it
// was computed.
bool ReadsWholeResult(const CommandInfo& first, const CommandInfo& second) {
  const TensorView &written = first.output(), &read = second.input();
  if (read.tensor != written.tensor || second.second().tensor == written.tensor) return false;
  const bool isReshaped = first.reshapeShape.type != qir::DataType::Invalid;
  const bool beginsEarly = read.leadingChannels != 0 || read.leadingColumns != 0;
  if (isReshaped || beginsEarly) return false;
  if (!IsUnstepped(written) || !IsUnstepped(read) || !IsAtOrigin(read)) return false;
  CIShape readShape = second.inputShape;
  readShape.c = std::min(readShape.c, first.outputShape.c);  // EnlargeConvIC may have added some
  return readShape == first.outputShape;
}

// Returns whether the result of the first command needn't go to memory if both run as one. For
// that, the second command must read the whole result, as it is, and nothing else may need it.
bool HasPrivateResult(const CommandInfoList& commands, const CommandInfo& first,
                      const CommandInfo& second) {
  if (!ReadsWholeResult(first, second)) return false;
  const qir::Tensor& tensor = *first.output().tensor;
  const bool hasOtherUsers = commands.WritersOf(tensor).size() != 1 ||
                             commands.ReadersOf(tensor).size() != 1 ||
                             !commands.WeightUsersOf(tensor).empty() || tensor.IsGraphOutput();
  if (hasOtherUsers) return false;

  // Pixels that take less than 16 bytes, and the results of reshapes, have to go through memory.
  const uint32_t pixelBytes =
      commands.pitches.at(&tensor).c * GetElementByteSize(tensor.shape.type);
  const qir::Layer* producer = tensor.GetProducer();
  const bool isMadeByReshape = producer && producer->Is<qir::ReshapeLayer>();
  return pixelBytes >= 16 && !isMadeByReshape;
}

// Returns whether the command computes an element-wise layer together with others.
bool FusesElementWise(const CommandInfo& command) {
  return command.layer->Is<qir::CompositeLayer>() &&
         qir::FindLayer<qir::ElementWiseBase>(*command.layer);
}

// Returns whether the accelerator can run both commands as one, in which the first hands its result
// to the second on the chip. This looks only at their tensors and layers. The caller finds out
// whether there are tiles for both.
bool CanFuse(const CommandInfoList& commands, const CommandInfo& first, const CommandInfo& second) {
  if (!HasPrivateResult(commands, first, second)) return false;
  // The first one may not read columns that lie before those it needs.
  if (first.input().leadingColumns != 0 || first.second().leadingColumns != 0) return false;

  // A command can compute several layers. The first layer of each command must be of a kind that
  // allows it.
  const qir::Layer &head = GetFirstLayer(*first.layer), &tail = GetFirstLayer(*second.layer);
  if (!CanHeadFusedCommand(head) || !CanTailFusedCommand(tail)) return false;

  // After ZUNA 1.5, a command can't be the second one if it computes an element-wise layer among
  // others, and not the first one if a convolution is also among them.
  const bool hasExcludedElementWise =
      FusesElementWise(second) ||
      (FusesElementWise(first) && qir::FindLayer<qir::Conv2DBase>(*first.layer));
  if (commands.target != compiler::TargetId::ZUNA_1_5 && hasExcludedElementWise) return false;

  // The windows of a convolution behind a resize must lie side by side.
  if (qir::FindLayer<qir::ResizeLayer>(*first.layer)) {
    const qir::Shape& filter = tail.GetInput(1)->shape;
    const NNSize& stride = tail.As<qir::Conv2DBase>()->stride;
    if (stride != NNSize{filter[qir::Dimensions::W], filter[qir::Dimensions::H]}) return false;
  }

  // Both must compute elements of the same size.
  return GetElementByteSize(head.GetOutput()->shape.type) ==
         GetElementByteSize(tail.GetOutput()->shape.type);
}

// Returns whether the windows of a command's layers reach the last row and the last column of their
// input. The second of two fused commands needs that: the first one only computes what the second
// reads, and that must be its whole result.
bool ReadsToTheEnd(const tile::TileLayerInfo& info) {
  // Along one axis: only padding may lie behind the last window.
  const auto reachesEnd = [](uint32_t extent, uint32_t paddingBefore, uint32_t paddingBehind,
                             uint32_t taps, uint32_t dilation, uint32_t stride) {
    const uint32_t padded = extent + paddingBefore + paddingBehind;
    const uint32_t window = (taps - 1) * dilation + 1;
    // What the windows leave over at the end, since another step wouldn't fit.
    return (padded - window) % stride <= paddingBehind;
  };
  return llvm::all_of(info.members, [&](const tile::MemberInfo& member) {
    if (member.window == NNSize{}) return true;  // neither a convolution nor a pool
    const auto& [top, right, bottom, left] = member.padding;
    return reachesEnd(member.input.h, top, bottom, member.window.height, member.dilation.height,
                      member.stride.height) &&
           reachesEnd(member.input.w, left, right, member.window.width, member.dilation.width,
                      member.stride.width);
  });
}

}  // namespace

// Finds the best tiles for each command that has none yet, on all cores of the CPU. The accelerator
// computes a command tile by tile, and the data of a tile must fit its buffers. Returns false if
// there are no such tiles for a command.
bool Tiling(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> untiled;
  for (CommandInfo& command : commands) {
    if (!command.tiling) untiled.push_back(&command);
  }

  // The search reads a description of the command by plain values. There is none for a command that
  // the accelerator can't run.
  ParallelFor(untiled.size(), [&](size_t i) {
    const auto info = tile::MakeTileLayerInfo(*untiled[i]);
    auto tilings =
        info ? tile::FindTiles(context.tiling, {*info}) : std::vector<tile::TilingResult>();
    if (tilings.empty()) return;
    untiled[i]->tiling = std::make_unique<tile::TilingResult>(std::move(tilings[0]));
  });

  for (const CommandInfo* command : untiled) {
    if (command->tiling) continue;
    LogError("There are no tiles for {}", qir::GetLayerLabel(*command->layer));
    return false;
  }
  return true;
}

// Fuses neighbouring commands into pairs, where both have tiles that fit the buffers together. The
// first command of a pair hands each tile of its result to the second on the chip.
bool CommandFusion(CommandInfoList& commands, PassContext& context) {
  for (auto first = commands.begin(); first != commands.end(); ++first) {
    const auto second = std::next(first);
    if (second == commands.end()) break;
    // A command can belong to one pair only.
    if (first->isFusedWithPrevious || !CanFuse(commands, *first, *second)) continue;

    // Search for common tiles. If there are none, both commands keep their own.
    const auto firstInfo = tile::MakeTileLayerInfo(*first);
    const auto secondInfo = tile::MakeTileLayerInfo(*second);
    if (!firstInfo || !secondInfo || !ReadsToTheEnd(*secondInfo)) continue;
    auto tilings = tile::FindTiles(context.tiling, {*firstInfo, *secondInfo});
    if (tilings.size() != 2) continue;

    *first->tiling = std::move(tilings[0]);
    *second->tiling = std::move(tilings[1]);
    first->isFusedWithNext = second->isFusedWithPrevious = true;
  }
  return true;
}

// Chooses one of the tilings that the search has found for a convolution. Which one is the best
// depends on whether its input and its output lie in memory on the chip. The pass
// BufferMappingDrill has estimated that by now.
bool PostTiling(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    // Fused commands have a single tiling, and other layers keep the default.
    if (command.isFusedWithPrevious || command.isFusedWithNext ||
        command.tiling->candidates.size() < 2 ||
        !GetFirstLayer(*command.layer).Is<qir::Conv2DLayer>()) {
      continue;
    }
    // See TilingResult::selector. 0 is the default.
    const int selector = 2 * command.input().isOnChip + command.output().isOnChip;
    if (selector != 0) command.tiling->selector = selector;
  }
  return true;
}

// Corrects the tiles of commands that compute a fully connected layer and, directly behind it, an
// activation or a channel-wise layer. On ZUNA 1.5 and 1.7, the only versions for which this pass
// runs, the extents of such a tile (`cTile`) stand for the elements of the batch: a row for each of
// up to 4 elements, or 4 rows and 2 columns for a larger batch.
bool FixupFullyConnectedCTile(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* composite = command.layer->As<qir::CompositeLayer>();
    if (!composite || composite->layers.size() < 2) continue;
    const auto* layer = composite->layers.begin()->As<qir::FullyConnectedLayer>();
    const qir::Layer& next = *std::next(composite->layers.begin());
    if (!layer || !next.Is<qir::ActivationBase, qir::ChannelWiseBase>()) continue;

    // The batch is the last axis but one. A result with a single axis has none.
    constexpr uint32_t kMaxRows = 4;
    const qir::Dimensions& dims = layer->GetOutput()->shape;
    const uint32_t batch = dims.GetRank() < 2 ? 1 : dims[dims.GetRank() - 2];
    TileSize& tile = command.tiling->current().cTile;
    tile.h = std::min(batch, kMaxRows);
    if (batch > kMaxRows) tile.w = 2;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
