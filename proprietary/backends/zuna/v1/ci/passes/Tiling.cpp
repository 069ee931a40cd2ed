#include "common/Log.h"
#include "common/ParallelFor.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {
namespace {

bool CanHeadFusedCommand(const qir::Layer& layer) {
  using enum FusionStage;
  if (layer.Is<qir::Conv2DBase>()) return true;
  const FusionStage stage = GetFusionStage(layer);
  return stage != kNone && stage != kConv;
}

bool CanTailFusedCommand(const qir::Layer& layer) {
  if (!layer.Is<qir::Conv2DLayer, qir::GroupConv2DLayer, qir::TransposeConv2DLayer>()) return false;
  const NNSize& stride = layer.As<qir::Conv2DBase>()->stride;
  return stride.width - 1 < 2 && stride.height - 1 < 2;
}

// Whether nothing but the second command needs what the first one computes, and the second one
// needs all of it.
bool HasPrivateResult(const CommandInfoList& commands, const CommandInfo& first,
                      const CommandInfo& second) {
  const TensorView &written = first.output(), &read = second.input();
  const qir::Tensor& tensor = *written.tensor;
  if (read.tensor != &tensor || second.second().tensor == &tensor) return false;
  if (first.reshapeShape.type != qir::DataType::Invalid || !IsUnstepped(written) ||
      !IsUnstepped(read) || !IsAtOrigin(read) || read.invalidC != 0 || read.invalidX != 0) {
    return false;
  }
  CIShape whole = second.inputShape;
  whole.c = std::min(whole.c, first.outputShape.c);  // it may have been widened
  if (whole != first.outputShape) return false;
  if (commands.WritersOf(tensor).size() != 1 || commands.ReadersOf(tensor).size() != 1 ||
      !commands.WeightUsersOf(tensor).empty() || tensor.IsGraphOutput()) {
    return false;
  }
  const qir::Layer* producer = tensor.GetProducer();
  return commands.pitches.at(&tensor).c * GetElementByteSize(tensor.shape.type) >= 16 &&
         !(producer && producer->Is<qir::ReshapeLayer>());
}

bool CanFuse(const CommandInfoList& commands, const CommandInfo& first, const CommandInfo& second) {
  if (!HasPrivateResult(commands, first, second)) return false;
  if (first.input().invalidX != 0 || first.second().invalidX != 0) return false;
  const qir::Layer &head = GetFirstLayer(*first.layer), &tail = GetFirstLayer(*second.layer);
  if (!CanHeadFusedCommand(head) || !CanTailFusedCommand(tail)) return false;
  if (commands.target != compiler::TargetId::ZUNA_1_5) {
    const auto hasFunction = [](const CommandInfo& command) {
      return command.layer->Is<qir::CompositeLayer>() &&
             qir::FindLayer<qir::ElementWiseBase>(*command.layer);
    };
    if (hasFunction(second) ||
        (hasFunction(first) && qir::FindLayer<qir::Conv2DBase>(*first.layer))) {
      return false;
    }
  }
  if (qir::FindLayer<qir::ResizeLayer>(*first.layer)) {
    const qir::Shape& filter = tail.GetInput(1)->shape;
    const NNSize& stride = tail.As<qir::Conv2DBase>()->stride;
    if (stride != NNSize{filter[2], filter[1]}) return false;
  }
  return GetElementByteSize(head.GetOutput()->shape.type) ==
         GetElementByteSize(tail.GetOutput()->shape.type);
}

// Whether the windows of the layers reach the last row and column of what they read. The first
// command of a pair computes only what the second one's tiles need, and that must be all of it.
bool ReadsToTheEnd(const tile::TileLayerInfo& info) {
  return llvm::all_of(info.members, [](const tile::MemberInfo& member) {
    const auto reaches = [](uint32_t extent, uint32_t before, uint32_t behind, uint32_t taps,
                            uint32_t dilation, uint32_t stride) {
      return (extent + before + behind - (taps - 1) * dilation - 1) % stride <= behind;
    };
    const auto& [top, right, bottom, left] = member.padding;
    return member.window == NNSize{} || (reaches(member.input.h, top, bottom, member.window.height,
                                                 member.dilation.height, member.stride.height) &&
                                         reaches(member.input.w, left, right, member.window.width,
                                                 member.dilation.width, member.stride.width));
  });
}

}  // namespace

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

bool CommandFusion(CommandInfoList& commands, PassContext& context) {
  for (auto first = commands.begin(); first != commands.end(); ++first) {
    const auto second = std::next(first);
    if (second == commands.end()) break;
    if (first->isFusedWithPrevious || !CanFuse(commands, *first, *second)) continue;
    const auto a = tile::MakeTileLayerInfo(*first), b = tile::MakeTileLayerInfo(*second);
    if (!a || !b || !ReadsToTheEnd(*b)) continue;
    auto tilings = tile::FindTiles(context.tiling, {*a, *b});
    if (tilings.size() != 2) continue;
    *first->tiling = std::move(tilings[0]);
    *second->tiling = std::move(tilings[1]);
    first->isFusedWithNext = second->isFusedWithPrevious = true;
  }
  return true;
}

// Which tiles are the best depends on where input and output lie.
bool PostTiling(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    if (command.isFusedWithPrevious || command.isFusedWithNext ||
        command.tiling->candidates.size() < 2 ||
        !GetFirstLayer(*command.layer).Is<qir::Conv2DLayer>()) {
      continue;
    }
    const int place = 2 * command.input().isOnChip + command.output().isOnChip;
    if (place != 0) command.tiling->selector = place;
  }
  return true;
}

bool FixupFullyConnectedCTile(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* composite = command.layer->As<qir::CompositeLayer>();
    if (!composite || composite->layers.size() < 2) continue;
    const auto* layer = composite->layers.begin()->As<qir::FullyConnectedLayer>();
    const qir::Layer& next = *std::next(composite->layers.begin());
    if (!layer || !next.Is<qir::ActivationBase, qir::ChannelWiseBase>()) continue;
    const qir::Dimensions& dims = layer->GetOutput()->shape;
    const uint32_t rows = dims.GetRank() < 2 ? 1 : dims[dims.GetRank() - 2];
    TileSize& tile = command.tiling->current().cTile;
    tile.h = std::min(rows, 4u);
    if (rows > 4) tile.w = 2;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
