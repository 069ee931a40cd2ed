#include "common/Profiler.h"
#include "proprietary/backends/zuna/v1/FusionStages.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Layer;

bool IsIn(const qir::LayerList& layers, const qir::Tensor* tensor) {
  const Layer* producer = tensor->GetProducer();
  return producer && producer->GetOwner() == &layers;
}

class Fusion {
 public:
  Fusion(qir::Graph& graph, const PassSettings& settings) : graph_(graph), settings_(settings) {}

  // Which groups there are depends on the order of the patterns: what one has taken, the next ones
  // can't.
  void Run() {
    std::vector<std::pair<Layer*, FusionPattern>> layers;
    for (Layer& layer : graph_) layers.emplace_back(&layer, GetStages(layer));
    for (size_t length = std::min<size_t>(4, layers.size()); length > 1; --length) {
      for (const FusionPattern& pattern : GetFusionPatterns(settings_.target)) {
        if (GetLength(pattern) != length) continue;
        for (const auto& [layer, stages] : layers) {
          if (std::equal(stages.begin(), stages.begin() + length, pattern.begin()) &&
              IsFree(*layer, length)) {
            Fuse(*layer, length);
          }
        }
      }
    }
    for (qir::CompositeLayer* group : turned_) Mirror(*group);
  }

 private:
  bool IsFree(const Layer& first, size_t length) const {
    if (first.GetOwner() != &graph_) return false;
    const Layer* layer = &first;
    while (--length != 0) {
      layer = GetNextInChain(*layer);
      if (!layer || layer->Is<qir::CompositeLayer>()) return false;  // another group has it
    }
    return true;
  }

  void Fuse(Layer& first, size_t length) {
    auto group = graph_.GetContext().CreateLayer<qir::CompositeLayer>({}, {});
    group->origin = first.origin;
    const auto behind = SpliceLayers(*group, first, length);
    // A command takes what the chain has computed as its first operand.
    auto* function =
        first.Is<qir::ConvolutionBase>() ? qir::FindLayer<qir::ElementWiseBase>(*group) : nullptr;
    const bool turns = function && !IsIn(group->layers, function->GetFirstInput());
    if (turns) std::swap(function->firstOperand, function->secondOperand);
    if ((function && !CanFollowConvolution(*function, first)) || ReadsItself(*group) ||
        !CanTile(*group)) {
      if (turns) std::swap(function->firstOperand, function->secondOperand);
      graph_.SpliceAll(behind, group->layers);
      return;
    }
    SetBackPointers(*group);
    qir::CompositeLayer* fused = graph_.InsertBefore(behind, std::move(group));
    if (turns) turned_.push_back(fused);
  }

  bool CanFollowConvolution(const qir::ElementWiseBase& function, const Layer& first) const {
    const qir::Shape &input = first.GetInput(0)->shape, &output = first.GetOutput()->shape;
    return first.Is<qir::Conv2DLayer>() && output.Back() > 4 && !input.IsDynamic() &&
           !function.GetFirstInput()->shape.IsDynamic() &&
           !function.GetSecondInput()->shape.IsDynamic() && input.type == output.type;
  }

  bool CanTile(const qir::CompositeLayer& group) const {
    constexpr std::string_view kName = "Tiling API query";
    const auto timer = util::Profiler::StartTimer({kName, kName, "OperationFusionUtilityFunction"});
    return TilingApiQuery(settings_.target, settings_.options, group, {.excludeSmallBlocks = true});
  }

  // Factors of a channel-wise layer come from memory, before the command starts.
  static bool ReadsItself(const qir::CompositeLayer& group) {
    const auto* channelWise = qir::FindLayer<qir::ChannelWiseBase>(group);
    return channelWise && IsIn(group.layers, channelWise->GetInput(1));
  }

  // Operands have changed places: subtractions turn around, too.
  void Mirror(qir::CompositeLayer& group) const {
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
  std::vector<qir::CompositeLayer*> turned_;
};

}  // namespace

bool BaselineOperationFusionPass::Run(qir::Graph& graph) {
  Fusion(graph, settings).Run();
  return true;
}

}  // namespace quiren::zuna::V1_X
