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

// Returns whether the second command reads the whole result of the first, as it is, and nothing
// else needs that result. Fused commands don't write it to memory.
bool HasPrivateResult(const CommandInfoList& commands, const CommandInfo& first,
                      const CommandInfo& second) {
  const TensorView &written = first.output(), &read = second.input();
  const qir::Tensor& tensor = *written.tensor;
  if (read.tensor != &tensor || second.second().tensor == &tensor) return false;
  if (first.reshapeShape.type != qir::DataType::Invalid || !IsUnstepped(written) ||
      !IsUnstepped(read) || !IsAtOrigin(read) || read.invalidC != 0 || read.invalidX != 0) {
    return false;
  }
  CIShape readShape = second.inputShape;
  readShape.c = std::min(readShape.c, first.outputShape.c);  // EnlargeConvIC may have added some
  if (readShape != first.outputShape) return false;
  if (commands.WritersOf(tensor).size() != 1 || commands.ReadersOf(tensor).size() != 1 ||
      !commands.WeightUsersOf(tensor).empty() || tensor.IsGraphOutput()) {
    return false;
  }
  const qir::Layer* producer = tensor.GetProducer();
  return commands.pitches.at(&tensor).c * GetElementByteSize(tensor.shape.type) >= 16 &&
         !(producer && producer->Is<qir::ReshapeLayer>());
}

// Returns whether the accelerator can run both commands as one, if there are common tiles for them.
bool CanFuse(const CommandInfoList& commands, const CommandInfo& first, const CommandInfo& second) {
  if (!HasPrivateResult(commands, first, second)) return false;
  if (first.input().invalidX != 0 || first.second().invalidX != 0) return false;
  const qir::Layer &head = GetFirstLayer(*first.layer), &tail = GetFirstLayer(*second.layer);
  if (!CanHeadFusedCommand(head) || !CanTailFusedCommand(tail)) return false;
  if (commands.target != compiler::TargetId::ZUNA_1_5) {
    const auto fusesElementWise = [](const CommandInfo& command) {
      return command.layer->Is<qir::CompositeLayer>() &&
             qir::FindLayer<qir::ElementWiseBase>(*command.layer);
    };
    if (fusesElementWise(second) ||
        (fusesElementWise(first) && qir::FindLayer<qir::Conv2DBase>(*first.layer))) {
      return false;
    }
  }
  // The windows behind a resize must not overlap.
  if (qir::FindLayer<qir::ResizeLayer>(*first.layer)) {
    const qir::Shape& filter = tail.GetInput(1)->shape;
    const NNSize& stride = tail.As<qir::Conv2DBase>()->stride;
    if (stride != NNSize{filter[qir::Dimensions::W], filter[qir::Dimensions::H]}) return false;
  }
  return GetElementByteSize(head.GetOutput()->shape.type) ==
         GetElementByteSize(tail.GetOutput()->shape.type);
}

// Returns whether the windows of the layers reach the last row and the last column of the input.
// The first of two fused commands only computes what the tiles of the second one read, and that
// must be its whole result.
bool ReadsToTheEnd(const tile::TileLayerInfo& info) {
  // Along one axis: what the stride leaves over at the end must be padding.
  const auto reachesEnd = [](uint32_t extent, uint32_t paddingBefore, uint32_t paddingBehind,
                             uint32_t taps, uint32_t dilation, uint32_t stride) {
    const uint32_t padded = extent + paddingBefore + paddingBehind;
    const uint32_t window = (taps - 1) * dilation + 1;
    return (padded - window) % stride <= paddingBehind;
  };
  return llvm::all_of(info.members, [&](const tile::MemberInfo& member) {
    if (member.window == NNSize{}) return true;
    const auto& [top, right, bottom, left] = member.padding;
    return reachesEnd(member.input.h, top, bottom, member.window.height, member.dilation.height,
                      member.stride.height) &&
           reachesEnd(member.input.w, left, right, member.window.width, member.dilation.width,
                      member.stride.width);
  });
}

}  // namespace

// Searches tiles for all commands.
bool Tiling(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> untiled;
  for (CommandInfo& command : commands) {
    if (!command.tiling) untiled.push_back(&command);
  }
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
    if (first->isFusedWithPrevious || !CanFuse(commands, *first, *second)) continue;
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

// Chooses among the tilings of a convolution. Which one is the best depends on whether its input
// and its output lie in memory on the chip.
bool PostTiling(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    if (command.isFusedWithPrevious || command.isFusedWithNext ||
        command.tiling->candidates.size() < 2 ||
        !GetFirstLayer(*command.layer).Is<qir::Conv2DLayer>()) {
      continue;
    }
    const int selector = 2 * command.input().isOnChip + command.output().isOnChip;
    if (selector != 0) command.tiling->selector = selector;
  }
  return true;
}

// Corrects the cTile of fully connected layers that are followed by an activation or a channel-wise
// layer. On ZUNA 1.5 and 1.7 its rows are up to four elements of the batch.
bool FixupFullyConnectedCTile(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* composite = command.layer->As<qir::CompositeLayer>();
    if (!composite || composite->layers.size() < 2) continue;
    const auto* layer = composite->layers.begin()->As<qir::FullyConnectedLayer>();
    const qir::Layer& next = *std::next(composite->layers.begin());
    if (!layer || !next.Is<qir::ActivationBase, qir::ChannelWiseBase>()) continue;
    const qir::Dimensions& dims = layer->GetOutput()->shape;
    const uint32_t batch = dims.GetRank() < 2 ? 1 : dims[dims.GetRank() - 2];
    TileSize& tile = command.tiling->current().cTile;
    tile.h = std::min(batch, 4u);
    if (batch > 4) tile.w = 2;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
