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

// Returns whether the second command reads the whole result of the first one, without a reshape in
// between, and only as its first input.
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

  // The first command must write `tensor` to memory if a pixel of `tensor` takes less than 16
  // bytes, or if a ReshapeLayer computes `tensor`.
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

// Returns whether the two commands can't be fused because of an element-wise layer. ZUNA 1.5 has no
// such rule. On later versions, `second` must not compute an element-wise layer together with any
// other layer, and `first` must not compute one together with a convolution.
bool HasUnfusableElementWise(compiler::TargetId::Kind target, const CommandInfo& first,
                             const CommandInfo& second) {
  if (target == compiler::TargetId::ZUNA_1_5) return false;
  if (FusesElementWise(second)) return true;
  return FusesElementWise(first) && qir::FindLayer<qir::Conv2DBase>(*first.layer);
}

// Returns whether the convolution's strides equal the extents of its filter. Without dilation, its
// windows then lie side by side.
bool HasAdjacentWindows(const qir::Layer& convolution) {
  const qir::Shape& filter = convolution.GetInput(1)->shape;
  const NNSize& stride = convolution.As<qir::Conv2DBase>()->stride;
  return stride == NNSize{filter[qir::Dimensions::W], filter[qir::Dimensions::H]};
}

// Returns whether the command begins to read at columns that it doesn't need, because reads should
// begin at a multiple of 16 bytes.
bool ReadsLeadingColumns(const CommandInfo& command) {
  return command.input().leadingColumns != 0 || command.second().leadingColumns != 0;
}

// Returns whether the two commands may run as one, so that `producer` hands its result to
// `consumer` on the chip. Doesn't check whether there are tiles for the two: the caller does that
// afterwards.
bool CanFuse(const CommandInfoList& commands, const CommandInfo& producer,
             const CommandInfo& consumer) {
  // The producer's result stays on the chip, so no other command may need it.
  if (!HasPrivateResult(commands, producer, consumer)) return false;

  // Fused commands have these further rules.
  if (ReadsLeadingColumns(producer)) return false;
  if (HasUnfusableElementWise(commands.target, producer, consumer)) return false;

  // `producer` can begin with various kinds of layers, but `consumer` must begin with a
  // convolution.
  const qir::Layer& head = GetFirstLayer(*producer.layer);
  const qir::Layer& convolution = GetFirstLayer(*consumer.layer);
  if (!CanHeadFusedCommand(head) || !CanTailFusedCommand(convolution)) return false;

  // Behind a resize, the windows of this convolution must lie side by side.
  const bool hasResize = qir::FindLayer<qir::ResizeLayer>(*producer.layer);
  if (hasResize && !HasAdjacentWindows(convolution)) return false;

  // Both layers must compute elements of the same size.
  return GetElementByteSize(head.GetOutput()->shape.type) ==
         GetElementByteSize(convolution.GetOutput()->shape.type);
}

// How the window of a convolution or a pool moves over its input, along one axis.
struct WindowMoves {
  uint32_t input, paddingBefore, paddingBehind;  // rows or columns
  uint32_t window, dilation, stride;
};

// Returns whether the windows reach the last row or column of the input. For example, an input has
// 8 columns with its padding. Windows of 3 columns with a stride of 2 begin at the columns 0, 2 and
// 4. The last window ends with column 6, so no window reads column 7. This function then returns
// true if column 7 is padding, and false if it belongs to the input itself.
bool ReachEndOfInput(const WindowMoves& moves) {
  const uint32_t paddedInput = moves.input + moves.paddingBefore + moves.paddingBehind;
  // A dilation spreads out the rows and columns of a window.
  const uint32_t spreadWindow = (moves.window - 1) * moves.dilation + 1;
  const uint32_t unreadAtEnd = (paddedInput - spreadWindow) % moves.stride;
  return unreadAtEnd <= moves.paddingBehind;
}

// Returns whether the convolutions and pools of a command read their input up to the last row and
// column. If not, the command can't be fused with the one before it, which would then compute only
// a part of its result.
bool ReadsToTheEnd(const tile::TileLayerInfo& info) {
  for (const tile::MemberInfo& member : info.members) {
    const NNSize &window = member.window, &dilation = member.dilation, &stride = member.stride;
    const NNPadding& padding = member.padding;
    if (window == NNSize{}) continue;  // neither a convolution nor a pool

    const WindowMoves rows = {.input = member.input.h,
                              .paddingBefore = padding.top,
                              .paddingBehind = padding.bottom,
                              .window = window.height,
                              .dilation = dilation.height,
                              .stride = stride.height};
    const WindowMoves columns = {.input = member.input.w,
                                 .paddingBefore = padding.left,
                                 .paddingBehind = padding.right,
                                 .window = window.width,
                                 .dilation = dilation.width,
                                 .stride = stride.width};
    if (!ReachEndOfInput(rows) || !ReachEndOfInput(columns)) return false;
  }
  return true;
}

}  // namespace

// Returns the tilings that the search finds for the command, or nullptr if there are none.
static std::unique_ptr<tile::TilingResult> FindBestTiles(const PassContext& context,
                                                         const CommandInfo& command) {
  const auto info = tile::MakeTileLayerInfo(command);
  if (!info) return nullptr;
  auto tilings = tile::FindTiles(context.tiling, {*info});
  if (tilings.empty()) return nullptr;
  return std::make_unique<tile::TilingResult>(std::move(tilings[0]));
}

// Finds the best tiles for each command that has none yet. Returns false if there are no tiles for
// a command. Several threads search at the same time, each for another command.
bool Tiling(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> untiled;
  for (CommandInfo& command : commands) {
    if (!command.tiling) untiled.push_back(&command);
  }
  ParallelFor(untiled.size(),
              [&](size_t i) { untiled[i]->tiling = FindBestTiles(context, *untiled[i]); });

  for (const CommandInfo* command : untiled) {
    if (command->tiling) continue;
    LogError("There are no tiles for {}", qir::GetLayerLabel(*command->layer));
    return false;
  }
  return true;
}

// Returns the best tiles for two commands that run as one: first those of the first command, then
// those of the second. Returns an empty vector if there are none.
static std::vector<tile::TilingResult> FindTilesForPair(const PassContext& context,
                                                        const CommandInfo& first,
                                                        const CommandInfo& second) {
  const auto firstInfo = tile::MakeTileLayerInfo(first);
  const auto secondInfo = tile::MakeTileLayerInfo(second);
  if (!firstInfo || !secondInfo) return {};
  // Two commands can only be fused if the second one reads the result of the first one up to the
  // last row and column.
  if (!ReadsToTheEnd(*secondInfo)) return {};
  return tile::FindTiles(context.tiling, {*firstInfo, *secondInfo});
}

// Fuses pairs of neighbouring commands, so that the first one hands its result to the second on the
// chip, tile by tile.
bool CommandFusion(CommandInfoList& commands, PassContext& context) {
  for (auto first = commands.begin(); first != commands.end(); ++first) {
    const auto second = std::next(first);
    if (second == commands.end()) break;
    if (first->isFusedWithPrevious) continue;  // a command can belong to one pair only
    if (!CanFuse(commands, *first, *second)) continue;

    auto tilings = FindTilesForPair(context, *first, *second);
    if (tilings.size() != 2) continue;  // there are none, so both commands keep their own tiles
    *first->tiling = std::move(tilings[0]);
    *second->tiling = std::move(tilings[1]);
    first->isFusedWithNext = second->isFusedWithPrevious = true;
  }
  return true;
}

// The search can find several tilings for a command. Which one is the best can depend on whether
// the command's input and output lie in memory on the chip. This pass chooses the best one for
// commands that begin with a Conv2DLayer and aren't fused. `selector` is 0 if neither tensor lies
// on the chip, 1 if only the output does, 2 if only the input does, and 3 if both do.
bool PostTiling(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const bool isFused = command.isFusedWithPrevious || command.isFusedWithNext;
    if (isFused || command.tiling->candidates.size() < 2) continue;
    if (!GetFirstLayer(*command.layer).Is<qir::Conv2DLayer>()) continue;

    const int selector = (command.input().isOnChip ? 2 : 0) + (command.output().isOnChip ? 1 : 0);
    if (selector != 0) command.tiling->selector = selector;
  }
  return true;
}

// Returns the fully connected layer of a command that also computes an activation or a channel-wise
// layer directly behind it. Returns nullptr for other commands.
static const qir::Layer* FindFusedFullyConnected(const CommandInfo& command) {
  const auto* composite = command.layer->As<qir::CompositeLayer>();
  if (!composite || composite->layers.size() < 2) return nullptr;
  const qir::Layer& first = *composite->layers.begin();
  const qir::Layer& next = *std::next(composite->layers.begin());
  const bool isFollowed = next.Is<qir::ActivationBase, qir::ChannelWiseBase>();
  return isFollowed && first.Is<qir::FullyConnectedLayer>() ? &first : nullptr;
}

// Corrects the tiles of commands that compute a fully connected layer and, behind it, an activation
// or a channel-wise layer. Their tiles have a single pixel at first, but need one for each element
// of the batch.
bool FixupFullyConnectedCTile(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const qir::Layer* layer = FindFusedFullyConnected(command);
    if (!layer) continue;
    const qir::Dimensions& dims = layer->GetOutput()->shape;
    const uint32_t batch = dims.GetRank() < 2 ? 1 : dims[dims.GetRank() - 2];

    // For a batch of 1, 2 or 4, the tile gets 1, 2 or 4 rows of one pixel. For a batch of 8, it
    // gets 4 rows of 2 pixels. RewriteFullyConnected replaces layers with other batches by
    // convolutions.
    TileSize& computedTile = command.tiling->current().cTile;
    computedTile.h = std::min(batch, 4u);
    if (batch > 4) computedTile.w = 2;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
