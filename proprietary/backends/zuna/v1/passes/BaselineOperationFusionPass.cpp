#include "common/Profiler.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Layer;

bool IsComputedIn(const qir::LayerList& layers, const qir::Tensor* tensor) {
  const Layer* producer = tensor->GetProducer();
  return producer && producer->GetOwner() == &layers;
}

// Finds layers that one command can compute together, and moves them into groups: CompositeLayers.
// A pattern says which kinds of layers can follow one another in a command.
class Fusion {
 public:
  Fusion(qir::Graph& graph, const PassSettings& settings) : graph_(graph), settings_(settings) {}

  // Groups the layers of the graph. Tries the longest patterns first, and patterns of the same
  // length in their order. A layer that belongs to a group is no longer free for other patterns.
  void Run() {
    std::vector<std::pair<Layer*, FusionPattern>> layers;
    for (Layer& layer : graph_) layers.emplace_back(&layer, GetChainStages(layer));

    const size_t maxLength = std::min(FusionPattern().size(), layers.size());
    for (size_t length = maxLength; length > 1; --length) {
      for (const FusionPattern& pattern : GetFusionPatterns(settings_.target)) {
        if (CountStages(pattern) != length) continue;
        for (const auto& [layer, stages] : layers) {
          if (std::equal(stages.begin(), stages.begin() + length, pattern.begin()) &&
              IsFree(*layer, length)) {
            Fuse(*layer, length);
          }
        }
      }
    }

    for (qir::CompositeLayer* group : swappedGroups_) MirrorSubtraction(*group);
  }

 private:
  // Returns whether none of the `length` layers from `first` on belongs to a group.
  bool IsFree(const Layer& first, size_t length) const {
    if (first.GetOwner() != &graph_) return false;
    const Layer* layer = &first;
    while (--length != 0) {
      layer = GetNextInChain(*layer);
      if (!layer || layer->Is<qir::CompositeLayer>()) return false;
    }
    return true;
  }

  // Moves `length` layers from `first` on into a group, or leaves them where they are if a command
  // can't compute the group.
  void Fuse(Layer& first, size_t length) {
    auto group = graph_.GetContext().CreateLayer<qir::CompositeLayer>({}, {});
    group->origin = first.origin;
    // `behind` is the position from which the layers were taken. Either the group is inserted
    // there, or the layers go back.
    const auto behind = SpliceLayers(*group, first, length);

    // In a command that begins with a convolution, the first operand of an element-wise layer must
    // be the one that the command computes itself.
    auto* function =
        first.Is<qir::ConvolutionBase>() ? qir::FindLayer<qir::ElementWiseBase>(*group) : nullptr;
    const bool mustSwap = function && !IsComputedIn(group->layers, function->GetFirstInput());
    if (mustSwap) std::swap(function->firstOperand, function->secondOperand);

    // Put the layers back if no command can compute the group.
    if ((function && !CanFollowConvolution(*function, first)) || ComputesOwnFactors(*group) ||
        !CanTile(*group)) {
      if (mustSwap) std::swap(function->firstOperand, function->secondOperand);
      graph_.SpliceAll(behind, group->layers);
      return;
    }

    // Put the group where its layers have been. For passes that follow tensors from layer to layer,
    // it now counts as a single layer.
    SetBackPointers(*group);
    qir::CompositeLayer* fused = graph_.InsertBefore(behind, std::move(group));
    if (mustSwap) swappedGroups_.push_back(fused);
  }

  // Returns whether `function` may be fused with the convolution `first`, if CanTile agrees.
  bool CanFollowConvolution(const qir::ElementWiseBase& function, const Layer& first) const {
    constexpr uint32_t kFewChannels = 4;  // up to this number, tensors have a layout of their own
    const qir::Shape &input = first.GetInput(0)->shape, &output = first.GetOutput()->shape;
    return first.Is<qir::Conv2DLayer>() && output.Back() > kFewChannels && !input.IsDynamic() &&
           !function.GetFirstInput()->shape.IsDynamic() &&
           !function.GetSecondInput()->shape.IsDynamic() && input.type == output.type;
  }

  bool CanTile(const qir::CompositeLayer& group) const {
    constexpr std::string_view kName = "Tiling API query";
    const auto timer = util::Profiler::StartTimer({kName, kName, "OperationFusionUtilityFunction"});
    return TilingApiQuery(settings_.target, settings_.options, group, {.excludeWideBlocks = true});
  }

  // Returns whether the group has a channel-wise layer and also computes the second operand of this
  // layer, such as the factors of a multiplication. No command can compute such a group: a command
  // loads this operand from memory before it starts.
  static bool ComputesOwnFactors(const qir::CompositeLayer& group) {
    const auto* channelWise = qir::FindLayer<qir::ChannelWiseBase>(group);
    return channelWise && IsComputedIn(group.layers, channelWise->GetInput(1));
  }

  // Call this if the operands of the group's element-wise layer have been exchanged. If the layer
  // computes a - b, this function replaces it by one that computes b - a, or the other way round,
  // so that the result stays the same. Other layers, such as an addition, stay as they are.
  void MirrorSubtraction(qir::CompositeLayer& group) const {
    auto& function = *qir::FindLayer<qir::ElementWiseBase>(group);
    const bool isSub = function.Is<qir::ElementWiseSubLayer>();
    if (!isSub && !function.Is<qir::ElementWiseRSubLayer>()) return;

    auto builder = qir::GraphBuilder::Before(graph_.GetContext(), function);
    const qir::Shape& result = function.GetOutput()->shape;
    const std::array operands{function.GetFirstInput(), function.GetSecondInput()};
    const Layer* mirrored =
        isSub ? static_cast<Layer*>(builder.Create<qir::ElementWiseRSubLayer>(result, operands))
              : builder.Create<qir::ElementWiseSubLayer>(result, operands);

    function.GetOutput()->ReplaceAllUsesWith(mirrored->GetOutput());
    group.layers.Erase(&function);
    SetBackPointers(group);
  }

  qir::Graph& graph_;
  const PassSettings& settings_;
  std::vector<qir::CompositeLayer*> swappedGroups_;  // whose function has exchanged operands
};

}  // namespace

bool BaselineOperationFusionPass::Run(qir::Graph& graph) {
  Fusion(graph, settings).Run();
  return true;
}

}  // namespace quiren::zuna::V1_X
